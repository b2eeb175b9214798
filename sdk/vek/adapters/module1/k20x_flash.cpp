#include "module1/k20x_flash.h"

#include <algorithm>

#include "module1/k20x_register_access.h"
#include "storage/flash_generic.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t FLASH_BAR_DWORD = 6;
constexpr uint32_t EXPANSION_ROM_DWORD = 12;
constexpr BIT_FIELD EXPANSION_ROM_ON = Bits(0, 0);
constexpr uint32_t kExpansionRomMs = 100;

constexpr uint32_t kProbeBytes = 0x6000;  // the identification writes at 0x5555
constexpr uint32_t LARGEST_WINDOW = 0x1'0000;

template <uint32_t SWITCH>
VEK_STATUS SwitchFlashWrites(VEK_ADAPTER_HANDLE handle) {
    _VekK20xUpdate8(handle, K20X_FLASH_CONTROL, K20X_FLASH_WRITES, SWITCH);
    return VEK_SUCCESS;
}

// After a failed read nothing is written: the ROM would appear at some other address.
void SwitchExpansionRomOn(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    VekDebugPrint(VEK_TRACE_INIT, "Reading PCI expansion BAR\n");
    if (VekReadPciConfig32(handle->Location, EXPANSION_ROM_DWORD, &flash.SavedExpansionRom) !=
        VEK_SUCCESS)
        return;
    if (GetBits(flash.SavedExpansionRom, EXPANSION_ROM_ON) != 0) return;
    uint32_t address = 0;
    if (VekReadPciConfig32(handle->Location, FLASH_BAR_DWORD, &address) != VEK_SUCCESS) return;
    flash.ExpansionRomEnabled = 1;
    VekDebugPrint(VEK_TRACE_INIT, "Writing PCI expansion BAR\n");
    (void)VekWritePciConfig32(handle->Location, EXPANSION_ROM_DWORD,
                              PutBits(address, EXPANSION_ROM_ON, 1));
    VekDelayMilliseconds(kExpansionRomMs);
}

// Without a window afterwards, the ID and the window's length are 0.
bool MapWindow(VEK_FLASH_INFO& flash, uint32_t length) {
    const bool mapped =
        length != 0 &&
        VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &length) == VEK_SUCCESS;
    flash.FlashSize = mapped ? length : 0;
    if (!mapped) flash.FlashId = 0;
    return mapped;
}

void UnmapWindow(VEK_FLASH_INFO& flash) {
    if (flash.FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, flash.FlashSize);
    flash.FlashWindow = nullptr;
}

}  // namespace

void _VekK20xFillFlashSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadFlash32 = _VekMemReadFlash32;
    table->ReadFlash16 = _VekMemReadFlash16;
    table->ReadFlash8 = _VekMemReadFlash8;
    table->FlashWriteEnable = SwitchFlashWrites<1>;
    table->FlashWriteDisable = SwitchFlashWrites<2>;
    table->WriteFlash32 = _VekMemWriteFlash32;
    table->WriteFlash16 = _VekMemWriteFlash16;
    table->WriteFlash8 = _VekMemWriteFlash8;
    table->EraseFlashImage = _VekParallelFlashEraseImage;
    table->WriteFlashImage = _VekGenericWriteFlashImage;
    table->VerifyFlash = _VekGenericVerifyFlash;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
}

VEK_STATUS _VekK20xDetectFlash(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    VEK_FLASH_INFO& flash = handle->Flash;
    flash.ExpansionRomEnabled = 0;
    const uint16_t board = handle->Ids.SubsystemId;
    if (board >= VEK_SUBSYSTEM_MINI_PCI_FIRST && board <= VEK_SUBSYSTEM_MINI_PCI_LAST) {
        VekDebugPrint(VEK_TRACE_INIT, "_VekK20xDetectFlash - Mini PCI Flash ROM detection\n");
        if ((handle->InitFlags & VEK_INIT_PCI_COMMAND) != 0) SwitchExpansionRomOn(handle);
    }
    flash.FlashBarAddress = VekGetDeviceResourceAddress(device, 1, VEK_RESOURCE_MEMORY);

    VekDebugPrint(VEK_TRACE_INIT, "Reading EEPROM for LOM mode\n");
    uint16_t options = 0;
    (void)VekReadEeprom16(handle, K20X_EEPROM_OPTIONS, &options);
    if (GetBits(options, K20X_OPTION_ON_MOTHERBOARD) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "_VekK20xDetectFlash - Flash LOM detection\n");
        uint32_t rom = 0;
        (void)VekReadPciConfig32(handle->Location, EXPANSION_ROM_DWORD, &rom);
        if (PutBits(rom, EXPANSION_ROM_ON, 0) == 0) flash.FlashBarAddress = 0;
    }
    return flash.FlashBarAddress != 0 ? VEK_SUCCESS : VEK_NO_FLASH;
}

VEK_STATUS _VekK20xMapAndIdFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    VekDebugPrint(VEK_TRACE_INIT, "%s: FlashAddress = %llx\n", __func__,
                  static_cast<unsigned long long>(flash.FlashBarAddress));
    if (flash.FlashBarAddress == 0) return VEK_NO_FLASH;
    VekDebugPrint(VEK_TRACE_INIT, "%s: Mapping Flash\n", __func__);
    flash.FlashDeviceSize = 0;
    if (!MapWindow(flash, kProbeBytes)) return VEK_MEMORY_MAPPING_FAILED;
    VekDebugPrint(VEK_TRACE_INIT, "%s: Get Flash ID & Size\n", __func__);
    uint16_t id = 0;
    (void)_VekGetFlashIdAndSize(handle, &flash.FlashDeviceSize, &id);
    VekDebugPrint(VEK_TRACE_INIT, "%s: UnMapping Flash\n", __func__);
    UnmapWindow(flash);

    const uint32_t length = std::min(flash.FlashDeviceSize, LARGEST_WINDOW);
    VekDebugPrint(VEK_TRACE_INIT, "%s: ReMapping Flash for size %d\n", __func__, length);
    if (MapWindow(flash, length)) flash.FlashId = id;
    return VEK_SUCCESS;
}

void _VekK20xReleaseFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    UnmapWindow(flash);
    if (flash.ExpansionRomEnabled == 0) return;
    (void)VekWritePciConfig32(handle->Location, EXPANSION_ROM_DWORD,
                              PutBits(flash.SavedExpansionRom, EXPANSION_ROM_ON, 0));
    flash.ExpansionRomEnabled = 0;
}
