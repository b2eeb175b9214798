#include "module0/k30x_adapter.h"

#include <algorithm>

#include "module0/flash/k30x_flash_access.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/flash/k461_flash.h"
#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_function_table.h"
#include "module0/k30x_life_cycle.h"
#include "module0/k30x_packet_buffer_split.h"
#include "module0/k30x_register_access.h"
#include "module0/k30x_set_up.h"
#include "module0/link/k30x_link_modes.h"
#include "module0/link/k30x_link_settings.h"
#include "module0/link/k30x_loopback.h"
#include "module0/module0.h"
#include "module0/phy/k30x_mphy.h"
#include "module0/phy/k30x_phy.h"
#include "module0/traffic/k30x_rings.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

constexpr VEK_INIT_FLAGS kVirtualFunctionFlags = 0xFF;
constexpr VEK_INIT_FLAGS kBothRegisterPaths =
    VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_REGISTERS_BY_CONFIG_SPACE;

constexpr uint32_t POWER_CONTROL_DWORD = 51;  // of a ZWBD
constexpr BIT_FIELD POWER_STATE = Bits(1, 0);

constexpr uint32_t PHY_MAC_PAGE = 2;
constexpr uint32_t PHY_MAC_CONTROL = 16;
constexpr BIT_FIELD PHY_MAC_CONTROL_MODE = Bits(9, 7);
constexpr uint32_t kUnsupportedPhyMode = 1;

constexpr uint32_t kLargestFrame = 0x4000;
constexpr uint32_t kSavedControlBytes = 8;
constexpr uint32_t kStopSettleMs = 10;

bool Has(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    return (handle->InitFlags & flags) != 0;
}

uint32_t High(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
uint32_t Low(uint64_t address) { return static_cast<uint32_t>(address); }

void FreeInterface(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

bool IsPoweredDown(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    if (handle->MacType != K30X_ZWBD) return false;
    uint32_t control = 0;
    (void)VekReadPciConfig32(location, POWER_CONTROL_DWORD, &control);
    return GetBits(control, POWER_STATE) != 0;
}

void ChooseRegisterPath(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device) {
    if (Has(handle, VEK_INIT_REGISTERS_BY_CONFIG_SPACE)) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to the CSR via PCI I/O Configuration Space is forced\n");
        return;
    }
    VEK_MAPPED_REGION& registers = handle->Registers;
    _VekK30xMapRegisters(handle, device, &registers.Address, &registers.PhysicalAddress);
    VekGetPciVendorId(handle, device, &handle->IoBase);
    _VekK30xMapAuxiliaryRegion(handle, device);

    if (Has(handle, VEK_INIT_REGISTERS_BY_PORTS) && handle->IoBase == 0) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Device could not get PortIO address, try CSR via PCI I/O access.\n");
        handle->InitFlags &= ~VEK_INIT_REGISTERS_BY_PORTS;
        handle->InitFlags |= VEK_INIT_REGISTERS_BY_CONFIG_SPACE;
    } else if (registers.Address == nullptr) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Device could not get mapped memory address, try CSR via PCI I/O access.\n");
        handle->InitFlags |= VEK_INIT_REGISTERS_BY_CONFIG_SPACE;
    }
}

void DescribeHardware(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    dovra_hw* hw = _VekK30xHw(handle);
    hw->hw_addr = handle->Registers.Address;
    hw->io_base = Low(handle->IoBase);
    if (handle->MacType == K30X_K302 && Has(handle, VEK_INIT_PCI_COMMAND)) {
        uint32_t command = 0;
        (void)VekReadPciConfig32(location, PCI_COMMAND_DWORD, &command);
        hw->bus.pci_cmd_word = static_cast<uint16_t>(command);
    }
}

// The outside PHY of a K476 can be strapped for either media.
VEK_STATUS FollowPhyMode(VEK_ADAPTER_HANDLE handle) {
    if (!Has(handle, VEK_INIT_TRANSMIT_RECEIVE) || handle->MacType != K30X_K476 ||
        _VekK30xHw(handle)->phy.id != VEK_PHY_ID_M88_C90) {
        return VEK_SUCCESS;
    }
    uint16_t control = 0;
    (void)VekReadPhyRegister16Ex(handle, PHY_MAC_PAGE, PHY_MAC_CONTROL, &control);
    const uint32_t mode = GetBits(control, PHY_MAC_CONTROL_MODE);
    if (mode == K30X_PHY_MODE_BY_PARTNER || mode == K30X_PHY_MODE_BY_STATUS) {
        return _VekK30xDetectMediaFromPhyMode(handle, mode);
    }
    return mode == kUnsupportedPhyMode ? VEK_PHY_MODE_NOT_SUPPORTED : VEK_SUCCESS;
}

VEK_STATUS StartHardwareCode(VEK_ADAPTER_HANDLE handle) {
    const bool chipset = K30xIsChipset(handle->MacType);
    if (chipset && Has(handle, VEK_INIT_SHADOW_RAM | VEK_INIT_TRANSMIT_RECEIVE)) {
        const VEK_STATUS status = VekK30xMapAndIdFlash(handle);
        if (status != VEK_SUCCESS) return status;
    }
    (void)_VekK30xInitSharedCode(handle, handle->InitFlags);
    (void)_VekK30xGetBusInfo(handle);
    const VEK_STATUS status = FollowPhyMode(handle);
    if (status != VEK_SUCCESS) return status;

    _VekK30xLinkSettingsToSharedCode(_VekK30xGetDefaultLinkSettings(handle, &handle->LinkSettings),
                                     _VekK30xHw(handle));
    if (chipset && Has(handle, VEK_INIT_TRANSMIT_RECEIVE)) {
        uint32_t word_count = 0;
        (void)CallSlot(handle->Table.GetEepromSize, handle, &word_count);
    }
    return VEK_SUCCESS;
}

void IdentifyFlash(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT, "FLASH init specified. Detecting FLASH registers\n");
    _VekK30xSetupSerialFlashRegisters(handle);
    _VekK461SetupFlswRegisters(handle);
    uint32_t size = 0;
    (void)CallSlot(handle->Table.GetFlashSize, handle, &size);
    if (handle->MacType == K30X_K461) _VekK461InstallFlashOperations(handle);
}

void SkipFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    VekDebugPrint(VEK_TRACE_INIT, "Skipping flash identification. FLASH BAR = 0x%08X'%08X.\n",
                  High(flash.FlashBarAddress), Low(flash.FlashBarAddress));
    flash.FlashWindow = nullptr;
    flash.FlashId = 0;
    flash.FlashSize = 0;
    flash.FlashDeviceSize = 0;
}

void TraceResources(VEK_ADAPTER_HANDLE handle) {
    const uint64_t memory = handle->Registers.PhysicalAddress;
    const uint64_t flash = handle->Flash.FlashBarAddress;
    VekDebugPrint(VEK_TRACE_INIT, "  PCI-X mode = %s\n", handle->PciXMode ? "TRUE" : "FALSE");
    VekDebugPrint(VEK_TRACE_INIT, "  Memory BAR = 0x%08X'%08X\n", High(memory), Low(memory));
    VekDebugPrint(VEK_TRACE_INIT, "  IO BAR     = 0x%04X\n", Low(handle->IoBase));
    VekDebugPrint(VEK_TRACE_INIT, "  Flash BAR  = 0x%08X'%08X\n", High(flash), Low(flash));
}

VEK_STATUS PrepareForTraffic(VEK_ADAPTER_HANDLE handle) {
    (void)_VekK30xSetDriverLoaded(handle, 1);
    VekDebugPrint(VEK_TRACE_INIT, "TXRX init flag specified. Repartitioning FIFO\n");
    {
        const K30X_EXTRA_TRACE trace(VEK_TRACE_INIT, VEK_TRACE_MAC_WRITE);
        (void)_VekK30xRepartitionFifo(handle, K30X_FIFO_DEFAULT);
    }
    if (handle->MacType == K30X_K390) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Storing EXT Status register for Velmosk loopback restoration\n");
        handle->SavedExtendedControl =
            static_cast<uint32_t*>(VekAllocateMemory(kSavedControlBytes));
        if (handle->SavedExtendedControl == nullptr) return VEK_ALLOCATION_FAILED;
        *handle->SavedExtendedControl = _VekReadMacRegister32Value(handle, DOVRA_CTRL_EXT);
    }
    (void)_VekK30xInitializeCapabilities(handle);
    handle->EnabledOffloads = handle->Capabilities & K30X_OFFLOADS_AFTER_RESET;
    _VekK30xInitDefaultOffloads(handle);
    return VEK_SUCCESS;
}

// The table is filled: what this has done by the time of a failure is left for the release.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location,
                VEK_DEVICE* device) {
    if (Has(handle, VEK_INIT_REGISTERS_BY_CONFIG_SPACE) && VekTestCsrAccessViaPciIo(handle) == 0) {
        return VEK_ADAPTER_INITIALIZATION_FAILED;
    }
    (void)_VekK30xFindFlashBar(handle, device);
    (void)VekDetectOtp(handle);
    DescribeHardware(handle, location);
    handle->Stopped = 1;
    if (Has(handle, VEK_INIT_TRANSMIT_RECEIVE)) handle->InitFlags |= VEK_INIT_FLASH;

    VEK_STATUS status = StartHardwareCode(handle);
    if (status != VEK_SUCCESS) return status;
    if (Has(handle, VEK_INIT_FLASH)) {
        IdentifyFlash(handle);
    } else {
        SkipFlash(handle);
    }
    _VekK30xSetQueueCounts(handle, handle->InitFlags);
    status = _VekK30xAllocateQueueRecords(handle);
    if (status != VEK_SUCCESS) return status;
    TraceResources(handle);

    handle->MaxFrameSize = std::min(VekGetMaximumContiguousAllocationSize(), kLargestFrame);
    if (Has(handle, VEK_INIT_TRANSMIT_RECEIVE)) status = PrepareForTraffic(handle);
    if (status == VEK_SUCCESS && handle->MacType == K30X_K476) {
        (void)_VekK30xSetMphyGbeMode(handle);
        handle->MphyReady = 1;
    }
    return status;
}

void ShutDown(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Stopping the adapter\n");
    (void)_VekK30xStopAdapter(handle);
    VekDelayMilliseconds(kStopSettleMs);
    _VekK30xEndLoopback(handle);
    _VekK30xRestoreLinkMode(handle);
    if (hw->phy.id != 0) {
        VekDebugPrint(VEK_TRACE_RELEASE, "Resetting the PHY\n");
        (void)dovra_phy_hw_reset(hw);
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "Resetting the hardware\n");
    (void)_VekK30xPerformHardwareReset(handle, K30X_RESET_AT_RELEASE);
    handle->HardwareInitialized = 0;
    (void)_VekK30xSetDriverLoaded(handle, 0);
    if (handle->MacType == K30X_K366) dovra_shutdown_serdes_link(hw);
}

void UnmapFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(
        flash.FlashWindow, flash.FlashBarAddress,
        K30xIsChipset(handle->MacType) ? K30X_CHIPSET_FLASH_WINDOW_BYTES : flash.FlashSize);
    flash.FlashWindow = nullptr;
}

}  // namespace

VEK_STATUS _VekK30xCreateInterface(VEK_ADAPTER_HANDLE handle) {
    handle->PrivateData = VekAllocate<VEK_K30X_ADAPTER_INTERFACE>();
    if (handle->PrivateData == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_INIT,
                               "Failed to allocate memory for adapter interface\n");
    }
    _VekK30xHw(handle)->back = handle;
    if (_VekK30xFillMacIndex(handle)) return VEK_SUCCESS;
    FreeInterface(handle);
    return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                           "Device appears to not be a supported 1gb device\n");
}

VEK_STATUS _VekK30xAllocateQueueRecords(VEK_ADAPTER_HANDLE handle) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    k30x->TxQueues = VekAllocate<VEK_K30X_TX_CONTROL>(k30x->TxQueueCount);
    k30x->RxQueues = VekAllocate<VEK_K30X_RX_CONTROL>(k30x->RxQueueCount);
    const bool complete = k30x->TxQueues != nullptr && k30x->RxQueues != nullptr;
    return complete ? VEK_SUCCESS : VEK_ALLOCATION_FAILED;
}

void _VekK30xUnmapRegion(VEK_MAPPED_REGION* region, uint32_t length) {
    if (region->Address != nullptr) {
        (void)VekUnmapPhysicalAddress(region->Address, region->PhysicalAddress, length);
    }
    *region = {};
}

VEK_STATUS _VekK30xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, uint32_t init_flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (handle == nullptr || device == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_INIT, "  DeviceInfo      = 0x%p\n", static_cast<void*>(device));
    VekDebugPrint(VEK_TRACE_INIT, "  Handle          = 0x%p\n", static_cast<void*>(handle));
    VekDebugPrint(VEK_TRACE_INIT, "  InitFlags       = 0x%08X\n", init_flags);
    if (_VekK30xIsVirtualFunctionDeviceId(device->DeviceId)) init_flags &= kVirtualFunctionFlags;

    VEK_ADAPTER_HANDLE adapter = *handle;
    if (!_VekIsAdapterHandleValid(adapter)) return VEK_INVALID_HANDLE;
    if ((init_flags & kBothRegisterPaths) == kBothRegisterPaths) return VEK_INVALID_PARAMETER;
    adapter->InitFlags = init_flags;

    const VEK_STATUS status = _VekK30xCreateInterface(adapter);
    if (status != VEK_SUCCESS) return status;
    if (IsPoweredDown(adapter, location)) {
        FreeInterface(adapter);
        return VekTraceFailure(VEK_PCI_DEVICE_IN_D3_STATE, VEK_TRACE_INIT,
                               "Resources not available - D3 state\n");
    }
    if (Has(adapter, VEK_INIT_PCI_COMMAND)) {
        VekDebugPrint(VEK_TRACE_INIT, "Setting up command register through PCI\n");
        _VekK30xEnablePciCommand(adapter);
    }
    ChooseRegisterPath(adapter, device);
    VekDebugPrint(VEK_TRACE_INIT, "Setting up default function mappings ...\n");
    _VekK30xFillFunctionTable(adapter, adapter->InitFlags);
    return Open(adapter, location, device);
}

VEK_STATUS _VekK30xReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    if (k30x == nullptr) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_RELEASE, "_VekK30xReleaseAdapter: Begin ");
    _VekK30xUnmapRegion(&handle->Auxiliary, K30X_AUXILIARY_REGION_SIZE);
    if (Has(handle, VEK_INIT_TRANSMIT_RECEIVE)) {
        ShutDown(handle);
    } else {
        // The next start would leave both as they are.
        _VekK30xEndLoopback(handle);
        _VekK30xRestoreLinkMode(handle);
    }

    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekK30xFreeTransmitResources(handle);
    (void)_VekK30xFreeReceiveResources(handle);
    VekFreeMemory(handle->FiveTuple.Filters);
    handle->FiveTuple.Filters = nullptr;
    VekFreeMemory(k30x->TxQueues);
    VekFreeMemory(k30x->RxQueues);

    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping registerset and flash\n");
    _VekK30xUnmapRegion(&handle->Registers, K30X_REGISTER_WINDOW_SIZE);
    UnmapFlash(handle);
    FreeInterface(handle);

    if (handle->IpSec.Associations != nullptr) {
        VekFreeMemory(handle->IpSec.Associations);
        handle->IpSec.Associations = nullptr;
        VekDebugPrint(VEK_TRACE_RELEASE, "Freed up IpSec SA Info structures.\n");
    }
    VekFreeMemory(handle->SavedExtendedControl);
    handle->SavedExtendedControl = nullptr;
    if (handle->ConfigWindow.Lock.Held != 0) VekReleaseSpinLock(&handle->ConfigWindow.Lock);
    return VEK_SUCCESS;
}
