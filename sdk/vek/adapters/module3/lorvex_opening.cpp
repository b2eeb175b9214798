#include "module3/lorvex_opening.h"

#include <algorithm>

#include "adapter.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/link/lorvex_bypass_adapter.h"
#include "module3/link/lorvex_link_modes.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_function_table.h"
#include "module3/lorvex_life_cycle.h"
#include "module3/lorvex_queries.h"
#include "module3/lorvex_register_access.h"
#include "module3/traffic/lorvex_features.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t SEMAPHORE_PROBE = 0x5010;  // read only, where the EEPROM's semaphore works

// The size of the flash window; with all these bits 0 there is none.
constexpr uint32_t BAR_CONTROL = 0x1'10F4;
constexpr uint32_t BAR_CONTROL_FLASH = 0x2700;
constexpr uint32_t BAR_CONTROL_V345 = 0x1'1048;
constexpr uint32_t BAR_CONTROL_V345_FLASH = 0x1C4;

constexpr VEK_INIT_FLAGS kFlagsOfVfDevice = 0xFF;
constexpr VEK_INIT_FLAGS kBothRegisterPaths =
    VEK_INIT_REGISTERS_BY_CONFIG_SPACE | VEK_INIT_REGISTERS_BY_PORTS;
constexpr VEK_INIT_FLAGS kNvmAccess = VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH;
constexpr uint32_t kSmartSpeedOff = 2;
constexpr uint32_t kMaxFrameSize = 0x4000;
constexpr uint32_t kStopDelayMs = 10;

uint32_t HighHalf(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
uint32_t LowHalf(uint64_t address) { return static_cast<uint32_t>(address); }

uint64_t MemoryResource(const VEK_DEVICE* device, uint32_t n) {
    return VekGetDeviceResourceAddress(device, n, VEK_RESOURCE_MEMORY);
}

uint64_t FindFlashWindow(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    if (handle->MacType == VEK_MAC_V128) return MemoryResource(device, 1);
    const uint32_t size_bits =
        handle->MacType >= VEK_MAC_V345
            ? _VekReadMacRegister32Value(handle, BAR_CONTROL_V345) & BAR_CONTROL_V345_FLASH
            : _VekReadMacRegister32Value(handle, BAR_CONTROL) & BAR_CONTROL_FLASH;
    // Without the registers' address the sum would name the computer's own memory.
    if (size_bits == 0 || handle->Registers.PhysicalAddress == 0) return 0;
    return handle->Registers.PhysicalAddress + _VekLorvexGetRegisterWindowSize(handle);
}

// Changes *flags when only configuration space is left.
VEK_STATUS ReachRegisters(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device,
                          VEK_INIT_FLAGS* flags) {
    VEK_MAPPED_REGION& registers = handle->Registers;
    if ((*flags & VEK_INIT_REGISTERS_BY_CONFIG_SPACE) == 0) {
        _VekLorvexMapRegisters(handle, device, &registers.Address, &registers.PhysicalAddress);
    } else {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to the CSR via PCI I/O Configuration Space is forced\n");
    }

    if (registers.Address == nullptr) {
        VekDebugPrint(
            VEK_TRACE_INIT,
            "Device could not get mapped memory address or access CSR via PCI I/O was forced\n");
        *flags = (*flags & ~VEK_INIT_REGISTERS_BY_PORTS) | VEK_INIT_REGISTERS_BY_CONFIG_SPACE;
        handle->InitFlags = *flags;
        _VekLorvexFillFunctionTable(handle, *flags);
        return VekTestCsrAccessViaPciIo(handle) ? VEK_SUCCESS : VEK_ADAPTER_INITIALIZATION_FAILED;
    }

    VekDebugPrint(VEK_TRACE_INIT, "Hardware physical address: 0x%08x'%08x\n",
                  HighHalf(registers.PhysicalAddress), LowHalf(registers.PhysicalAddress));
    _VekLorvexMapAuxiliaryRegion(handle, device);
    const uint16_t port = VekGetPciVendorId(handle, device, &handle->IoBase);
    VekDebugPrint(VEK_TRACE_INIT, "Hardware Port I/O address: 0x%04x\n", port);
    return VEK_SUCCESS;
}

void StartHardwareCode(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    *hw = {};
    hw->reg_base = handle->Registers.Address;
    hw->adapter = handle;
    hw->adapter_stopped = true;
    hw->device_id = handle->Ids.DeviceId;
    hw->vendor_id = handle->Ids.VendorId;
    hw->subsystem_device_id = handle->Ids.SubsystemId;
    hw->subsystem_vendor_id = handle->Ids.SubsystemVendorId;
    hw->revision_id = handle->Ids.RevisionId;
    hw->fc.fc_autoneg_off = true;
    hw->phy.smartspeed_mode = kSmartSpeedOff;
    hw->reset_without_link_check = true;

    (void)lorvex_init_shared_code(hw);
    if (hw->phy.ops.init != nullptr) (void)hw->phy.ops.init(hw);
    lorvex_init_mbx_params_pf(hw);
    hw->eeprom.semaphore_delay = 0;
    hw->accept_untested_modules = true;
}

void ProbeEepromSemaphore(VEK_ADAPTER_HANDLE handle) {
    const uint32_t before = _VekReadMacRegister32Value(handle, SEMAPHORE_PROBE);
    (void)VekWriteMacRegister32(handle, SEMAPHORE_PROBE, ~before);
    if (_VekReadMacRegister32Value(handle, SEMAPHORE_PROBE) == before) return;
    _VekLorvexHw(handle)->mac.semaphore_bypass = true;
    (void)VekWriteMacRegister32(handle, SEMAPHORE_PROBE, before);
}

void SetUpFlash(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    handle->Flash = {};
    (void)_VekLorvexSetFlashAddress(handle, device);
    if ((flags & VEK_INIT_FLASH) == 0) return;
    VekDebugPrint(VEK_TRACE_INIT, "Mapping the flash\n");
    _VekLorvexInitSerialFlashAccess(handle);
    (void)_VekLorvexSetupFlash(handle);
}

void SetUpQueues(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    area->TxQueueCount = lorvex_get_max_tx_queues(&area->Hw);
    area->RxQueueCount = lorvex_get_max_rx_queues(&area->Hw);
    VekDebugPrint(VEK_TRACE_INIT, "Queue Counts: Tx = %d, Rx = %d\n", area->TxQueueCount,
                  area->RxQueueCount);
    // Without its records a direction has no resources; the rest of the adapter works.
    area->TxRings = VekAllocate<lorvex_queue_ring>(area->TxQueueCount);
    area->RxRings = VekAllocate<lorvex_queue_ring>(area->RxQueueCount);
    _VekLorvexSetMemorySizes(area, handle->MacType);
    handle->MaxFrameSize = std::min(VekGetMaximumContiguousAllocationSize(), kMaxFrameSize);
}

void SetUpPort(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    StartHardwareCode(handle);
    if ((flags & VEK_INIT_FLASH) != 0 && handle->MacType == VEK_MAC_V344) {
        ProbeEepromSemaphore(handle);
    }
    _VekLorvexInitializeLinkSettings(handle, &handle->LinkSettings);
    SetUpFlash(handle, device, flags);
    SetUpQueues(handle);

    const bool for_traffic = (flags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
    if (for_traffic) {
        (void)_VekLorvexSetExtendedControlFlag(handle, 1);
        (void)lorvex_set_phy_power(_VekLorvexHw(handle), true);
    }
    (void)_VekLorvexSetAdapterCapabilities(handle);
    if (for_traffic) _VekLorvexInitializeOffloadConfigurations(handle);

    _VekLorvexInitBypassPinMap(handle);
    if (handle->MacType == VEK_MAC_V345EM_X || handle->MacType == VEK_MAC_V345EM_A) {
        handle->SidebandAccess = 1;
    }
}

void FreePrivateArea(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

void StopTraffic(VEK_ADAPTER_HANDLE handle) {
    if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) == 0) {
        // A program that only reads must not disturb the base driver.
        if (_VekLorvexHasRings(handle)) (void)_VekLorvexStopAdapter(handle);
        return;
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "Stopping adapter\n");
    (void)_VekLorvexStopAdapter(handle);
    VekDelayMilliseconds(kStopDelayMs);
    VekDebugPrint(VEK_TRACE_RELEASE, "Resetting adapter\n");
    _VekLorvexForgetLinkMode(handle);
    (void)VekResetAdapter(handle);
    (void)_VekLorvexStopAdapter(handle);  // a reset ends in a start, and the rings are about to go
    (void)_VekLorvexSetExtendedControlFlag(handle, 0);
}

void FreeRings(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekLorvexFreeTransmitResources(handle);
    (void)_VekLorvexFreeReceiveResources(handle);
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    VekFreeMemory(area->TxRings);
    VekFreeMemory(area->RxRings);
}

void FreeOffloadTables(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->FiveTuple.Filters);
    handle->FiveTuple.Filters = nullptr;
    VekFreeMemory(handle->FlowFilter.Filters);
    handle->FlowFilter.Filters = nullptr;
    if (handle->IpSec.Associations == nullptr) return;
    VekFreeMemory(handle->IpSec.Associations);
    handle->IpSec.Associations = nullptr;
    VekDebugPrint(VEK_TRACE_RELEASE, "Freed IpSec Sa Info structures.\n");
}

void Unmap(void** address, uint64_t physical_address, uint32_t length) {
    if (*address != nullptr) (void)VekUnmapPhysicalAddress(*address, physical_address, length);
    *address = nullptr;
}

void UnmapWindows(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping register set\n");
    Unmap(&handle->Registers.Address, handle->Registers.PhysicalAddress,
          _VekLorvexGetRegisterWindowSize(handle));
    Unmap(&handle->Auxiliary.Address, handle->Auxiliary.PhysicalAddress,
          LORVEX_AUXILIARY_REGION_SIZE);
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping flash BAR\n");
    Unmap(&handle->Flash.FlashWindow, handle->Flash.FlashBarAddress, handle->Flash.FlashSize);
}

}  // namespace

void _VekLorvexMapRegisters(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device,
                            void** address, uint64_t* physical_address) {
    VEK_MAPPED_REGION& registers = adapter->Registers;
    const uint32_t size = _VekLorvexGetRegisterWindowSize(adapter);
    registers.PhysicalAddress = MemoryResource(device, 0);
    if (registers.Address == nullptr && registers.PhysicalAddress != 0 &&
        (VekMapPhysicalAddress(&registers.Address, registers.PhysicalAddress, &size) !=
             VEK_SUCCESS ||
         _VekLorvexTestRegisterAccess(adapter) != VEK_SUCCESS)) {
        Unmap(&registers.Address, registers.PhysicalAddress, size);
        registers.PhysicalAddress = 0;
    }
    *address = registers.Address;
    *physical_address = registers.PhysicalAddress;
}

VEK_STATUS _VekLorvexTestRegisterAccess(VEK_ADAPTER_STRUCTURE* adapter) {
    uint32_t value = 0;
    const VEK_STATUS status = _VekLorvexReadMacRegister32(adapter, LORVEX_STATUS, &value);
    if (status != VEK_SUCCESS || value != UINT32_MAX) return status;
    return VekTraceFailure(VEK_REGISTERS_UNREACHABLE, VEK_TRACE_INIT,
                           "%s: Cannot access to registers - the read register value is 0x%X\n",
                           __func__, value);
}

void _VekLorvexMapAuxiliaryRegion(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& region = adapter->Auxiliary;
    // The V128's flash window, if it has one, is a resource of its own and comes first.
    region.PhysicalAddress = adapter->MacType == VEK_MAC_V128 ? MemoryResource(device, 2) : 0;
    if (region.PhysicalAddress == 0) region.PhysicalAddress = MemoryResource(device, 1);
    if (region.PhysicalAddress == 0) return;
    (void)VekMapPhysicalAddress(&region.Address, region.PhysicalAddress,
                                &LORVEX_AUXILIARY_REGION_SIZE);
}

VEK_STATUS _VekLorvexSetFlashAddress(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device) {
    const uint64_t address = FindFlashWindow(adapter, device);
    adapter->Flash.FlashBarAddress = address;
    VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_INIT, "Flash Physical Address: %08X'%08X\n",
                  HighHalf(address), LowHalf(address));
    return address != 0 ? VEK_SUCCESS : VEK_NO_FLASH;
}

VEK_STATUS _VekLorvexInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                       VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (device == nullptr || handle == nullptr) return VEK_INVALID_PARAMETER;
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return VEK_INVALID_HANDLE;
    if (_VekLorvexIsVfDeviceId(device->DeviceId)) flags &= kFlagsOfVfDevice;
    if ((flags & kBothRegisterPaths) == kBothRegisterPaths) return VEK_INVALID_PARAMETER;

    adapter->PrivateData = VekAllocate<VEK_LORVEX_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) return VEK_ALLOCATION_FAILED;
    if (!_VekLorvexSetAdapterMacType(adapter)) {
        FreePrivateArea(adapter);  // there is no release slot yet
        return VEK_ADAPTER_INITIALIZATION_FAILED;
    }

    if ((flags & VEK_INIT_PCI_COMMAND) != 0) {
        (void)VekUpdatePciCommandRegister(&adapter->Location, 1);
    }
    const VEK_STATUS status = ReachRegisters(adapter, device, &flags);
    if (status != VEK_SUCCESS) return status;
    _VekLorvexFillFunctionTable(adapter, flags);

    // The shadow RAM is part of the flash: one kind of access brings the other.
    if (adapter->MacType >= VEK_MAC_V344 && (flags & kNvmAccess) != 0) {
        flags |= kNvmAccess;
        adapter->InitFlags = flags;
    }
    SetUpPort(adapter, device, flags);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    if (_VekLorvexInterface(handle) == nullptr) return VEK_SUCCESS;
    StopTraffic(handle);
    FreeRings(handle);
    UnmapWindows(handle);
    FreeOffloadTables(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing Adapter Interface\n");
    FreePrivateArea(handle);
    VekReleaseSpinLock(&handle->ConfigWindow.Lock);
    return VEK_SUCCESS;
}
