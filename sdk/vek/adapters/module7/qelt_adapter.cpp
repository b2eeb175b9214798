#include "module7/qelt_adapter.h"

#include "module7/hardware/qelt_common.h"
#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "module7/module7.h"
#include "module7/qelt_flash.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kPhyType = 7;
constexpr uint16_t kQueueEntries = 32;
constexpr uint16_t kQueueBufferBytes = 4096;

VEK_STATUS Traced(VEK_STATUS status, const char* message) {
    return VekTraceFailure(status, VEK_TRACE_INIT, "%s", message);
}

void FillRecord(VEK_ADAPTER_HANDLE adapter, const VEK_DEVICE_LOCATION& location) {
    qelt_hw* hw = _VekQeltHw(adapter);
    hw->adapter = adapter;
    hw->device_id = adapter->Ids.DeviceId;
    hw->vendor_id = adapter->Ids.VendorId;
    hw->subsystem_id = adapter->Ids.SubsystemId;
    hw->subsystem_vendor_id = adapter->Ids.SubsystemVendorId;
    hw->revision = adapter->Ids.RevisionId;
    hw->function_number = static_cast<uint8_t>(PciFunction(location.Slot));
    hw->debug_mask = UINT64_MAX;
    for (qelt_cq_info* queue : {&hw->admin_queue, &hw->second_queue, &hw->mailbox_queue}) {
        queue->receive_entries = queue->send_entries = kQueueEntries;
        queue->receive_buffer_size = queue->send_buffer_size = kQueueBufferBytes;
    }
}

VEK_STATUS MapRegisters(VEK_ADAPTER_HANDLE adapter, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& window = adapter->Registers;
    _VekQeltGetMemoryAddress(adapter, device, &window.Address, &window.PhysicalAddress);
    if (window.Address == nullptr) {
        return Traced(VEK_ADAPTER_INITIALIZATION_FAILED, "ERROR: No PCIe resources assigned\n");
    }
    VekDebugPrint(VEK_TRACE_INIT, "Hardware physical address: 0x%08x'%08x\n",
                  static_cast<uint32_t>(window.PhysicalAddress >> 32),
                  static_cast<uint32_t>(window.PhysicalAddress));
    return VEK_SUCCESS;
}

VEK_STATUS Open(const VEK_DEVICE_LOCATION& location, const VEK_DEVICE* device,
                VEK_ADAPTER_HANDLE adapter, VEK_INIT_FLAGS flags) {
    if (flags & VEK_INIT_PCI_COMMAND) (void)VekUpdatePciCommandRegister(&location, 1);
    if (!_VekQeltSetMacTypeFromDeviceIds(adapter)) {
        return Traced(VEK_ADAPTER_INITIALIZATION_FAILED, "Mac not supported\n");
    }
    const VEK_STATUS status = MapRegisters(adapter, device);
    if (status != VEK_SUCCESS) return status;

    _VekQeltFillFunctionTable(adapter, flags);  // the hardware code needs the register slots
    FillRecord(adapter, location);
    qelt_hw* hw = _VekQeltHw(adapter);
    // After any other failure the adapter is still of use. Until the shadow RAM's size is known it
    // is 0, and every write is refused.
    if (qelt_init_hw(hw) == QELT_UNSUPPORTED_DEVICE) {
        return Traced(VEK_ADAPTER_INITIALIZATION_FAILED, "Device not supported by SharedCode.\n");
    }
    uint32_t debug = 0;
    hw->flash_debug_mode = qelt_read_confirmed(hw, QELT_FLASH_DEBUG, &debug) == QELT_SUCCESS &&
                           GetBits(debug, QELT_FLASH_DEBUG_ON) != 0;
    _VekQeltFillFunctionTable(adapter, flags);  // now the flash access mode is known

    if (flags & VEK_INIT_FLASH) {
        _VekQeltStoreFlashAddress(adapter);
        (void)_VekQeltMapAndIdFlash(adapter);  // the flash can be reached without its window
    }
    if ((adapter->InitFlags & VEK_INIT_ANY_USE) == 0) return VEK_SUCCESS;
    hw->skip_api_check = (flags & VEK_INIT_ACCEPT_NEWER_FIRMWARE) != 0;
    return Traced(VekInitializeAdminQ(adapter, kQueueEntries),
                  "ERROR: Failed to initialized AQ or get capabilities.\n");
}

void FreeRecord(VEK_ADAPTER_HANDLE adapter) {
    VekFreeMemory(adapter->PrivateData);
    adapter->PrivateData = nullptr;
}

// Null unless all four bytes lie in the window.
void* RegisterAddress(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (offset > QELT_REGISTER_WINDOW_SIZE - sizeof(uint32_t)) return nullptr;
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

}  // namespace

VEK_STATUS _VekQeltInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "Entering %s: PF%d\n", __func__,
                  PciFunction(location.Slot));
    if (flags & (VEK_INIT_REGISTERS_BY_CONFIG_SPACE | VEK_INIT_REGISTERS_BY_PORTS)) {
        return VEK_INVALID_PARAMETER;
    }
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return Traced(VEK_INVALID_HANDLE, "Invalid adapter handle\n");
    adapter->PrivateData = VekAllocate<qelt_hw>();
    if (adapter->PrivateData == nullptr) {
        return Traced(VEK_ALLOCATION_FAILED, "Failed to allocate adapter interface\n");
    }
    const VEK_STATUS status = Open(location, device, adapter, flags);
    if (status != VEK_SUCCESS) FreeRecord(adapter);
    return status;
}

VEK_STATUS _VekQeltReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const qelt_hw* hw = _VekQeltHw(handle);
    if (hw != nullptr && hw->admin_queue_running) {
        VekDebugPrint(VEK_TRACE_RELEASE, "Shutting down AQ\n");
        (void)VekStopAdminQ(handle);
    }
    _VekQeltUnmapFlash(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping register set\n");
    VEK_MAPPED_REGION& window = handle->Registers;
    if (window.Address != nullptr) {
        (void)VekUnmapPhysicalAddress(window.Address, window.PhysicalAddress,
                                      QELT_REGISTER_WINDOW_SIZE);
        window.Address = nullptr;
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing Adapter Interface\n");
    FreeRecord(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltStartAdapter(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekQeltStopAdapter(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekQeltResetAdapter(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

uint32_t _VekQeltGetPhyType(VEK_ADAPTER_HANDLE handle) { return kPhyType; }

void _VekQeltGetMemoryAddress(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, void** address,
                              uint64_t* physical_address) {
    *physical_address = VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_MEMORY);
    if (*address == nullptr && *physical_address != 0) {
        (void)VekMapPhysicalAddress(address, *physical_address, &QELT_REGISTER_WINDOW_SIZE);
    }
    VekDebugPrint(VEK_TRACE_INIT, "PhysicalAddress=%p (0x%llx), VirtualAddress=0x%llx\n",
                  reinterpret_cast<void*>(*physical_address),
                  static_cast<unsigned long long>(*physical_address),
                  reinterpret_cast<unsigned long long>(*address));
}

void* _VekQeltGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

VEK_STATUS _VekQeltReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const void* address = RegisterAddress(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(address);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    void* address = RegisterAddress(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    return VekWriteMappedRegister32(address, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}
