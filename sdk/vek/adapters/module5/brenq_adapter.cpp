#include "module5/brenq_adapter.h"

#include "adapter.h"
#include "identity.h"
#include "module5/brenq_discovery.h"
#include "module5/brenq_function_table.h"
#include "module5/brenq_register_access.h"
#include "module5/firmware/brenq_firmware.h"
#include "module5/flash/brenq_flash.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/link/brenq_loopback.h"
#include "module5/phy/brenq_phy.h"
#include "module5/rdma/wardel_device.h"
#include "module5/traffic/brenq_filters.h"
#include "module5/traffic/brenq_queue_resources.h"
#include "module5/traffic/brenq_queue_setup.h"
#include "module5/traffic/brenq_rss.h"
#include "module5/virtual/brenq_virtual_function.h"
#include "vek/os.h"

namespace {

constexpr VEK_INIT_FLAGS kNvmAccess = VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH;
constexpr uint16_t kAdminQEntries = 32;
constexpr uint16_t kAdminQBufferSize = 4096;

VEK_MAC_TYPE LibraryMacType(brenq_mac_type type) {
    switch (type) {
        case BRENQ_MAC_DISCRETE:
            return VEK_MAC_BRENQ_DISCRETE;
        case BRENQ_MAC_DISCRETE_VF:
            return VEK_MAC_BRENQ_VF;
        case BRENQ_MAC_INTEGRATED:
            return VEK_MAC_BRENQ_INTEGRATED;
        case BRENQ_MAC_NONE:
        case BRENQ_MAC_INTEGRATED_VF:
        case BRENQ_MAC_UNRECOGNISED:
            break;
    }
    return 0;
}

void CopyIds(const VEK_DEVICE_IDS& ids, brenq_hw* hw) {
    hw->vendor_id = ids.VendorId;
    hw->device_id = ids.DeviceId;
    hw->subsystem_vendor_id = ids.SubsystemVendorId;
    hw->subsystem_device_id = ids.SubsystemId;
    hw->revision_id = ids.RevisionId;
}

VEK_STATUS AllocatePrivateArea(VEK_ADAPTER_HANDLE handle) {
    auto* brenq = VekAllocate<VEK_BRENQ_ADAPTER_INTERFACE>();
    handle->PrivateData = brenq;
    if (brenq == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_INIT,
                               "Failed to allocate adapter interface\n");
    }
    brenq->RdmaDevice = VekAllocate<wardel_sc_dev>();
    if (brenq->RdmaDevice == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_INIT,
                               "Failed to allocate RDMA SC interface\n");
    }
    brenq->RdmaDevice->hw = VekAllocate<wardel_hw>();
    if (brenq->RdmaDevice->hw == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_INIT,
                               "Failed to allocate RDMA SC (HW part) interface\n");
    }
    brenq->RdmaDevice->hw->adapter = handle;
    return VEK_SUCCESS;
}

void ChooseRegisterPath(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device) {
    if ((handle->InitFlags & VEK_INIT_REGISTERS_BY_CONFIG_SPACE) != 0) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to the CSR via PCI Configuration Space I/O is forced\n");
        return;
    }
    VEK_MAPPED_REGION& registers = handle->Registers;
    _VekBrenqGetMemoryAddress(handle, device, &registers.Address, &registers.PhysicalAddress);
    if (registers.Address != nullptr) return;
    VekDebugPrint(VEK_TRACE_INIT,
                  "Device could not get mapped memory address, we switch to PCI Configuration "
                  "Space I/O mode\n");
    handle->InitFlags |= VEK_INIT_REGISTERS_BY_CONFIG_SPACE;
}

VEK_STATUS ReachRegisters(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device) {
    ChooseRegisterPath(handle, device);
    _VekBrenqFillFunctionTable(handle, handle->InitFlags);

    if ((handle->InitFlags & VEK_INIT_REGISTERS_BY_CONFIG_SPACE) == 0) {
        const uint64_t physical = handle->Registers.PhysicalAddress;
        VekDebugPrint(VEK_TRACE_INIT, "Hardware physical address: 0x%08x'%08x\n",
                      static_cast<uint32_t>(physical >> 32), static_cast<uint32_t>(physical));
        _VekBrenqMapMsixBar(handle, device);
        return VEK_SUCCESS;
    }
    if (VekTestCsrAccessViaPciIo(handle) != 0) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "PCI CSR access not supported\n");
    return VekIsDriverlessMode() ? VEK_SUCCESS : VEK_ADAPTER_INITIALIZATION_FAILED;
}

void DescribeHardware(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    brenq_hw* hw = _VekBrenqHw(handle);
    hw->register_base = handle->Registers.Address;
    hw->adapter = handle;
    hw->adapter_stopped = true;
    CopyIds(handle->Ids, hw);
    hw->pci_device = static_cast<uint8_t>(GetBits(location.Slot, PCI_SLOT_DEVICE));
    hw->pci_function = static_cast<uint8_t>(GetBits(location.Slot, PCI_SLOT_FUNCTION));
    hw->link.refresh = true;
    hw->debug_mask = BRENQ_DEBUG_ALL;
    hw->aq.receive_entries = kAdminQEntries;
    hw->aq.send_entries = kAdminQEntries;
    hw->aq.receive_buffer_size = kAdminQBufferSize;
    hw->aq.send_buffer_size = kAdminQBufferSize;

    // Unless it was stopped for us, the base driver is using the function's own admin queue.
    if ((handle->InitFlags & kNvmAccess) != 0 && (handle->InitFlags & VEK_INIT_EXCLUSIVE) == 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Switch to Tools AQ for EEPROM/NVM access\n");
        hw->aq.tools_queue = true;
    }
}

VEK_STATUS StartHardwareCode(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    DescribeHardware(handle, location);
    const brenq_status started = brenq_init_shared_code(&brenq->Hw);
    if (started == BRENQ_UNSUPPORTED_DEVICE) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Device not supported by SharedCode.\n");
    }
    if (started == BRENQ_FAILED) return VEK_REGISTERS_UNREACHABLE;  // a blank NVM is no failure
    // Direct access overrides refused NVM locks, so a failed read must not pass for it.
    const uint32_t mode = brenq_read_register(&brenq->Hw, BRENQ_DEBUG_MODE);
    brenq->DirectRegisterAccess =
        mode != BRENQ_REGISTER_UNREADABLE && GetBits(mode, BRENQ_DEBUG_MODE_DIRECT_ACCESS) != 0;
    _VekBrenqFillFunctionTable(handle, handle->InitFlags);
    return VEK_SUCCESS;
}

VEK_STATUS SetUpFlash(VEK_ADAPTER_HANDLE handle) {
    if ((handle->InitFlags & VEK_INIT_FLASH) == 0) return VEK_SUCCESS;
    _VekBrenqStoreFlashAddress(handle);
    _VekBrenqInitSerialFlashInterface(handle);
    const VEK_STATUS status = _VekBrenqMapAndIdFlash(handle);
    if (status == VEK_SUCCESS || VekIsDriverlessMode()) return VEK_SUCCESS;
    return VekTraceFailure(status, VEK_TRACE_INIT, "ERROR: Flash init/mapping failed.\n");
}

VEK_STATUS SetUpQueues(VEK_ADAPTER_HANDLE handle) {
    if (VekIsDriverlessMode()) return VEK_SUCCESS;
    if ((handle->InitFlags & VEK_INIT_ANY_USE) != 0) {
        const VEK_STATUS status = _VekBrenqInitializeAdminQAndCapabilities(handle);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_INIT,
                                   "ERROR: Failed to initialized AQ or get capabilities.\n");
        }
    }
    const VEK_STATUS status = _VekBrenqInitializeQueueStructures(handle);
    if (status == VEK_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(status, VEK_TRACE_INIT,
                           "ERROR: Failed to initialized Tx/Rx structures.\n");
}

// Most devices have none.
VEK_STATUS LookForExternalPhy(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status =
        VekTraceFailure(_VekBrenqFillExternalPhyInfo(handle), VEK_TRACE_INIT,
                        "Warning: Unable to retrieve external PHY information.\n");
    return status == VEK_REGISTERS_UNREACHABLE ? status : VEK_SUCCESS;
}

// What it has done by the time of a failure is left for TearDown.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device,
                VEK_INIT_FLAGS flags) {
    VEK_STATUS status = AllocatePrivateArea(handle);
    if (status != VEK_SUCCESS) return status;

    if ((flags & VEK_INIT_PCI_COMMAND) != 0) {
        (void)VekUpdatePciCommandRegister(&handle->Location, 1);
    }
    // The shadow RAM is part of the flash: one kind of access brings the other.
    handle->InitFlags = (flags & kNvmAccess) != 0 ? flags | kNvmAccess : flags;
    if (!_VekBrenqSetMacTypeFromIds(handle)) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Mac not supported\n");
    }
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) handle->SidebandAccess = 1;

    status = ReachRegisters(handle, device);
    if (status == VEK_SUCCESS) status = StartHardwareCode(handle, location);
    if (status == VEK_SUCCESS) status = SetUpFlash(handle);
    if (status == VEK_SUCCESS) status = SetUpQueues(handle);
    if (status == VEK_SUCCESS) status = LookForExternalPhy(handle);
    return status;
}

void StopTraffic(VEK_ADAPTER_HANDLE handle) {
    // A loopback that outlives the release leaves the port without a link, so one failure is not
    // the end of it.
    if (!_VekBrenqHw(handle)->simulated_link &&
        !_VekBrenqSetLoopbackMode(handle, VEK_LOOPBACK_NONE)) {
        _VekBrenqSetLoopbackMode(handle, VEK_LOOPBACK_NONE);
    }
    // Both outlive the release, too: the next program would miss frames, and find old time stamps.
    (void)VekSetChecksumOffload(handle, 0);
    // VekSetupRss needs no offload.
    if (_VekBrenqInterface(handle)->HashesPackets) (void)_VekBrenqSetupRss(handle, 0);
    _VekBrenqEndVlanFiltering(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Stopping adapter\n");
    (void)VekStopAdapter(handle);
    // The next program would get foreign frames, and damaged ones.
    if (_VekBrenqInterface(handle)->IsPromiscuous) (void)VekSetPromiscuousMode(handle, 0);
    if (_VekBrenqInterface(handle)->StoresBadPackets) (void)VekSetStoreBadPacket(handle, 0);
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekBrenqFreeTransmitResources(handle);
    (void)_VekBrenqFreeReceiveResources(handle);
}

void Unmap(VEK_MAPPED_REGION* region, uint32_t length) {
    if (region->Address != nullptr) {
        (void)VekUnmapPhysicalAddress(region->Address, region->PhysicalAddress, length);
    }
    *region = {};
}

// Undoes an opening, however far it came. The admin queue needs the registers to stop.
void TearDown(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq == nullptr) return;
    _VekBrenqFreeQueueRecords(handle);
    VekFreeMemory(brenq->SwitchConfiguration);
    if (brenq->AdminQInitialized) {
        VekDebugPrint(VEK_TRACE_RELEASE, "Shutting down AQ\n");
        (void)VekStopAdminQ(handle);
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping register set\n");
    Unmap(&handle->Registers, BRENQ_REGISTER_WINDOW_SIZE);
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping Msi-x BAR\n");
    Unmap(&handle->Auxiliary, _VekBrenqGetMsixBarSize(handle));
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping flash BAR\n");
    _VekBrenqUnmapFlash(handle);

    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing PE SC structure\n");
    if (brenq->RdmaDevice != nullptr) VekFreeMemory(brenq->RdmaDevice->hw);
    VekFreeMemory(brenq->RdmaDevice);
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing Adapter Interface\n");
    VekFreeMemory(brenq);
    handle->PrivateData = nullptr;
    if (handle->ConfigWindow.Lock.Initialized != 0) {
        VekUninitializeSpinLock(&handle->ConfigWindow.Lock);
    }

    // The handle stays valid, but the operations cannot work without the private area.
    handle->Table = {};
    *handle->Extension = {};
}

}  // namespace

VEK_BRENQ_ADAPTER_INTERFACE* _VekBrenqInterface(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_BRENQ_ADAPTER_INTERFACE*>(handle->PrivateData);
}

bool _VekBrenqUsesBaseDriver(VEK_ADAPTER_HANDLE handle) {
    return VekIsDriverlessMode() && handle->BaseDriverIndex >= 0;
}

VEK_MAC_TYPE _VekBrenqGetMacTypeFromPci(const PCI_DEVICE* header) {
    brenq_hw hw{};
    CopyIds(_VekIdsFromHeader(*header), &hw);
    return brenq_set_mac_type(&hw) == BRENQ_SUCCESS ? LibraryMacType(hw.mac_type) : 0;
}

bool _VekBrenqIsDeviceSupported(const PCI_DEVICE* header) {
    return _VekBrenqGetMacTypeFromPci(header) != 0;
}

bool _VekBrenqSetMacTypeFromIds(VEK_ADAPTER_HANDLE handle) {
    const PCI_DEVICE header = _VekHeaderFromIds(handle->Ids);
    handle->MacType = _VekBrenqGetMacTypeFromPci(&header);
    return handle->MacType != 0;
}

VEK_STATUS _VekBrenqInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, uint32_t init_flags) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "Entering %s: PF%d\n", __func__,
                  GetBits(location.Slot, PCI_SLOT_FUNCTION));
    if (handle == nullptr || !_VekIsAdapterHandleValid(*handle)) {
        return VekTraceFailure(VEK_INVALID_HANDLE, VEK_TRACE_INIT, "Invalid adapter handle\n");
    }
    if ((init_flags & VEK_INIT_REGISTERS_BY_PORTS) != 0) return VEK_INVALID_PARAMETER;

    const VEK_STATUS status = Open(*handle, location, device, init_flags);
    if (status != VEK_SUCCESS) TearDown(*handle);
    return status;
}

VEK_STATUS _VekBrenqReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (_VekBrenqInterface(handle) == nullptr) return VEK_SUCCESS;
    _VekBrenqTakeDownVirtualFunctions(handle);
    // The next program would receive nothing.
    if (_VekBrenqInterface(handle)->LineLooped) (void)VekSetLineLoopback(handle, 0);
    // The firmware has room for a few, and keeps them.
    _VekBrenqDeleteOwnUdpTunnels(handle);
    if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0) StopTraffic(handle);
    TearDown(handle);
    return VEK_SUCCESS;
}
