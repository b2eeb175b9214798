#include "module0/firmware/k30x_firmware.h"

#include "module0/flash/k30x_flash_identification.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_registers.h"
#include "module0/k30x_adapter.h"

namespace {

constexpr size_t kTextSize = 64;

constexpr BIT_FIELD HIGH_BYTE = Bits(15, 8);
constexpr BIT_FIELD LOW_BYTE = Bits(7, 0);

// The second word of the firmware's section points to the patch that tells the version.
constexpr uint32_t NVM_FIRMWARE_SECTION = 0x51;
constexpr uint32_t PATCH_DATE = 5;
constexpr uint32_t PATCH_YEAR = 6;
constexpr uint32_t PATCH_REVISION = 7;

constexpr uint32_t K461_NVM_FIRMWARE_POINTER = 0x10;
constexpr BIT_FIELD POINTER_SECTORS = Bits(14, 0);
constexpr uint32_t SECTOR_BYTES = 4096;
constexpr uint32_t K461_FIRMWARE_REVISION = 0x290;  // bytes from its start

}  // namespace

VEK_STATUS _VekK30xGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    VEK_STATUS status = VEK_SUCCESS;
    const auto read = [&](uint32_t word) -> uint32_t {
        uint16_t value = 0;
        if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, word, &value);
        return value;
    };
    const uint32_t patch = read(read(NVM_FIRMWARE_SECTION) + 1);
    const uint32_t date = read(patch + PATCH_DATE);
    const uint32_t year = read(patch + PATCH_YEAR);
    const uint32_t revision = read(patch + PATCH_REVISION);
    if (status == VEK_SUCCESS) {
        FormatText(text, kTextSize, "DATE:%d-%d-%d REV:%d.%d", GetBits(date, HIGH_BYTE),
                   GetBits(date, LOW_BYTE), GetBits(year, LOW_BYTE), GetBits(revision, HIGH_BYTE),
                   GetBits(revision, LOW_BYTE));
    }
    return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_EEPROM, "Failed to read EEPROM.");
}

VEK_STATUS _VekK461GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (VekGetFlashAccessMode(handle) == K461_FLASH_ABSENT) {
        return VekTraceFailure(VEK_NO_FLASH, VEK_TRACE_ERROR | VEK_TRACE_FLASH,
                               "Flash not present");
    }
    uint16_t pointer = 0;
    VEK_STATUS status = VekReadEeprom16(handle, K461_NVM_FIRMWARE_POINTER, &pointer);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_EEPROM, "Error reading EEPROM");
    }
    const uint32_t start = GetBits(pointer, POINTER_SECTORS) * SECTOR_BYTES;
    uint16_t revision = 0;
    status = VekReadFlash16(handle, start + K461_FIRMWARE_REVISION, &revision);
    if (status == VEK_SUCCESS) {
        FormatText(text, kTextSize, "REV:%d.%d", GetBits(revision, HIGH_BYTE),
                   GetBits(revision, LOW_BYTE));
    }
    return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_FLASH, "Error reading FLASH");
}

VEK_STATUS _VekK461LoadFirmware(VEK_ADAPTER_HANDLE handle, const void* image, uint32_t length) {
    const dovra_status status =
        dovra_load_firmware(_VekK30xHw(handle), static_cast<const uint32_t*>(image), length);
    if (status == DOVRA_SUCCESS) return VEK_SUCCESS;
    if (status == DOVRA_FAIL_ARGUMENT) return VEK_INVALID_PARAMETER;
    return status == DOVRA_FAIL_CONFIG ? VEK_NOT_ENABLED : VEK_HOST_INTERFACE_COMMAND_FAILURE;
}

VEK_STATUS _VekK461GetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* corrupted) {
    if (corrupted == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t state = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, DOVRA_FWSM, &state);
    *corrupted = status != VEK_SUCCESS || (state & DOVRA_FWSM_VALID) == 0;
    VekDebugPrint(VEK_TRACE_FLASH, "Firmware is %s.\n", *corrupted ? "corrupted!" : "valid");
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: _VekK461GetFirmwareStatus returned %x\n", status);
}

uint8_t _VekK30xIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_MANAGEABILITY_QUERY) != 0 &&
           (_VekReadMacRegister32Value(handle, DOVRA_MANC) & DOVRA_MANC_BLOCK_PHY_RESET) != 0;
}
