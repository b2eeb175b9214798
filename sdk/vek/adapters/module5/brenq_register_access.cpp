#include "module5/brenq_register_access.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_registers.h"
#include "registers/confirmed_read.h"

namespace {

constexpr uint32_t kRegisterResource = 0;
constexpr uint32_t kMsixResource = 1;
constexpr uint32_t kMsixBarSize = 0x8000;

constexpr uint32_t kConfigAddressDword = 38;
constexpr uint32_t kConfigDataDword = 39;
constexpr uint32_t kConfigWindowEnable = 0x8000'0000;

bool FitsWindow(uint32_t offset) { return offset <= BRENQ_REGISTER_WINDOW_SIZE - sizeof(uint32_t); }

// Null without a window, which the access primitives accept.
void* RegisterAddress(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    auto* window = static_cast<uint8_t*>(handle->Registers.Address);
    return window != nullptr ? window + offset : nullptr;
}

bool MapRegisters(VEK_ADAPTER_HANDLE handle, void** address, uint64_t physical_address) {
    const uint32_t length = BRENQ_REGISTER_WINDOW_SIZE;
    if (VekMapPhysicalAddress(address, physical_address, &length) != VEK_SUCCESS) return false;
    if (_VekBrenqTestRegisterAccess(handle) == VEK_SUCCESS) return true;
    (void)VekUnmapPhysicalAddress(*address, physical_address, length);
    return false;
}

}  // namespace

void* _VekBrenqGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

VEK_STATUS _VekBrenqReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (!FitsWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(RegisterAddress(handle, offset));
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!FitsWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    return VekWriteMappedRegister32(RegisterAddress(handle, offset), value) ? VEK_SUCCESS
                                                                            : VEK_IO_FAILURE;
}

VEK_STATUS _VekBrenqReadRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value) {
    if (!FitsWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    if (_VekBrenqBypassesFirmware(handle)) {
        return _VekReadConfirmedMacRegister32(handle, offset, value);
    }
    uint64_t wide = 0;
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        return brenq_aq_debug_read_register(_VekBrenqHw(handle), offset, &wide);
    });
    if (status == VEK_SUCCESS) *value = static_cast<uint32_t>(wide);
    return status;
}

VEK_STATUS _VekBrenqWriteRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t value) {
    if (!FitsWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    if (_VekBrenqBypassesFirmware(handle)) return VekWriteMacRegister32(handle, offset, value);
    return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        return brenq_aq_debug_write_register(_VekBrenqHw(handle), offset, value);
    });
}

void _VekBrenqGetMemoryAddress(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device, void** address,
                               uint64_t* physical_address) {
    *physical_address = VekGetDeviceResourceAddress(device, kRegisterResource, VEK_RESOURCE_MEMORY);
    if (*address == nullptr && *physical_address != 0 &&
        !MapRegisters(handle, address, *physical_address)) {
        *address = nullptr;
        *physical_address = 0;
    }
    VekDebugPrint(VEK_TRACE_INIT, "%s:%d: PhysicalAddress=%p (0x%llx), VirtualAddress=0x%llx\n",
                  __func__, __LINE__, static_cast<void*>(physical_address),
                  static_cast<unsigned long long>(*physical_address),
                  static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(*address)));
}

VEK_STATUS _VekBrenqTestRegisterAccess(VEK_ADAPTER_HANDLE handle) {
    uint32_t value = 0;
    const VEK_STATUS status = _VekBrenqReadMacRegister32(handle, BRENQ_RESET_STATE, &value);
    if (status != VEK_SUCCESS || value != BRENQ_REGISTER_UNREADABLE) return status;
    VekDebugPrint(VEK_TRACE_INIT,
                  "%s: Cannot access to registers - the read register value is 0x%X\n", __func__,
                  value);
    return VEK_REGISTERS_UNREACHABLE;
}

uint8_t _VekBrenqTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT,
                  "Checking if the access to CSR via PCI I/O Configuration Space is allowed\n");
    VEK_CONFIG_WINDOW& window = handle->ConfigWindow;
    window.AddressDword = kConfigAddressDword;
    window.DataDword = kConfigDataDword;
    window.EnableMask = kConfigWindowEnable;
    VekInitializeSpinLock(&window.Lock);

    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, BRENQ_DEVICE_STATUS, &value);
    VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: STATUS #%08X\n", value);
    if (status == VEK_SUCCESS && value != 0 && value != BRENQ_REGISTER_UNREADABLE) return 1;
    VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: STATUS RD error (#%08x)\n", value);
    return 0;
}

uint32_t _VekBrenqGetMsixBarSize(VEK_ADAPTER_HANDLE handle) { return kMsixBarSize; }

void _VekBrenqMapMsixBar(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device) {
    VEK_MAPPED_REGION& table = handle->Auxiliary;
    table.PhysicalAddress = VekGetDeviceResourceAddress(device, kMsixResource, VEK_RESOURCE_MEMORY);
    if (table.PhysicalAddress == 0) return;
    const uint32_t length = _VekBrenqGetMsixBarSize(handle);
    (void)VekMapPhysicalAddress(&table.Address, table.PhysicalAddress, &length);
}
