#include "module1/k20x_register_access.h"

namespace {

constexpr uint32_t kAcceptPolls = 100;
constexpr uint32_t kAcceptPollUs = 5;
constexpr uint32_t kInterruptUs = 20;
constexpr uint32_t kIdlePolls = 100;
constexpr uint32_t kIdlePollUs = 100;
constexpr uint32_t kStatusPolls = 1000;
constexpr uint32_t kStatusPollUs = 10;

template <typename T>
bool LiesInside(uint32_t offset) {
    return offset <= K20X_REGISTER_SPACE - sizeof(T);
}

uint8_t* AddressOf(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

template <typename T, T (*READ)(const void*)>
VEK_STATUS ReadByMemory(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (!LiesInside<T>(offset)) return VEK_INVALID_MAC_REGISTER;
    *value = READ(AddressOf(handle, offset));
    return VEK_SUCCESS;
}

template <typename T, uint8_t (*WRITE)(void*, T)>
VEK_STATUS WriteByMemory(VEK_ADAPTER_HANDLE handle, uint32_t offset, T value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!LiesInside<T>(offset)) return VEK_INVALID_MAC_REGISTER;
    return WRITE(AddressOf(handle, offset), value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

template <typename T, T (*READ)(uint64_t)>
VEK_STATUS ReadByPorts(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    if (handle == nullptr || value == nullptr) return VEK_INVALID_PARAMETER;
    if (!LiesInside<T>(offset)) return VEK_INVALID_MAC_REGISTER;
    *value = READ(handle->IoBase + offset);
    return VEK_SUCCESS;
}

template <typename T, uint8_t (*WRITE)(uint64_t, T)>
VEK_STATUS WriteByPorts(VEK_ADAPTER_HANDLE handle, uint32_t offset, T value) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (!LiesInside<T>(offset)) return VEK_INVALID_MAC_REGISTER;
    return WRITE(handle->IoBase + offset, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

void* GetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = 0;
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

uint64_t GetIoBaseAddress(VEK_ADAPTER_HANDLE handle) {
    return handle != nullptr ? handle->IoBase : 0;
}

void PutRegister1CBit2(VEK_ADAPTER_HANDLE handle, uint8_t bit) {
    const uint8_t control = _VekK20xRead8(handle, K20X_GENERAL_CONTROL);
    if (GetBits(control, K20X_GENERAL_CONTROL_BIT_2) == bit) return;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kIdlePolls, kIdlePollUs,
                  [&] { return _VekK20xIsCommandUnitIdle(handle); });
    _VekK20xWrite8(handle, K20X_GENERAL_CONTROL, PutBits(control, K20X_GENERAL_CONTROL_BIT_2, bit));
}

}  // namespace

void _VekK20xFillRegisterSlots(VEK_ADAPTER_FUNCTION_TABLE* table, bool by_ports) {
    table->GetRegisterBaseAddress = GetRegisterBaseAddress;
    table->GetIoBaseAddress = GetIoBaseAddress;
    table->SetInterrupts = _VekK20xSetInterrupts;
    if (by_ports) {
        table->ReadMacRegister32 = ReadByPorts<uint32_t, VekReadPort32>;
        table->ReadMacRegister16 = ReadByPorts<uint16_t, VekReadPort16>;
        table->ReadMacRegister8 = ReadByPorts<uint8_t, VekReadPort8>;
        table->WriteMacRegister32 = WriteByPorts<uint32_t, VekWritePort32>;
        table->WriteMacRegister16 = WriteByPorts<uint16_t, VekWritePort16>;
        table->WriteMacRegister8 = WriteByPorts<uint8_t, VekWritePort8>;
    } else {
        table->ReadMacRegister32 = ReadByMemory<uint32_t, VekReadMappedRegister32>;
        table->ReadMacRegister16 = ReadByMemory<uint16_t, VekReadMappedRegister16>;
        table->ReadMacRegister8 = ReadByMemory<uint8_t, VekReadMappedRegister8>;
        table->WriteMacRegister32 = WriteByMemory<uint32_t, VekWriteMappedRegister32>;
        table->WriteMacRegister16 = WriteByMemory<uint16_t, VekWriteMappedRegister16>;
        table->WriteMacRegister8 = WriteByMemory<uint8_t, VekWriteMappedRegister8>;
    }
}

uint8_t _VekK20xRead8(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint8_t value = 0;
    (void)VekReadMacRegister8(handle, offset, &value);
    return value;
}

void _VekK20xWrite8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    (void)VekWriteMacRegister8(handle, offset, value);
}

void _VekK20xUpdate8(VEK_ADAPTER_HANDLE handle, uint32_t offset, BIT_FIELD field, uint32_t bits) {
    _VekK20xWrite8(handle, offset, PutBits(_VekK20xRead8(handle, offset), field, bits));
}

VEK_STATUS _VekK20xIssueUnitCommand(VEK_ADAPTER_HANDLE handle, VEK_K20X_UNIT_COMMAND command,
                                    uint64_t operand) {
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kAcceptPolls, kAcceptPollUs,
                 [&] { return _VekK20xRead8(handle, K20X_COMMAND) == 0; })) {
        return VekTraceFailure(VEK_TIMEOUT, VEK_TRACE_DESCRIPTORS,
                               "Command failed and timed out (this should not happen)\n");
    }
    if (operand != 0) {
        // With the pointer lost, the controller would use the one of the command before.
        const VEK_STATUS status =
            VekWriteMacRegister32(handle, K20X_POINTER, static_cast<uint32_t>(operand));
        if (status != VEK_SUCCESS) return status;
    }
    return VekWriteMacRegister8(handle, K20X_COMMAND, command);
}

bool _VekK20xIsCommandUnitIdle(VEK_ADAPTER_HANDLE handle) {
    return GetBits(_VekK20xRead8(handle, K20X_STATUS), K20X_COMMAND_UNIT_STATE) == 0;
}

VEK_STATUS _VekK20xSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    _VekK20xUpdate8(handle, K20X_INTERRUPT_MASK, K20X_MASK_ALL, enable != 1);
    return VEK_SUCCESS;
}

bool _VekK20xIsInterruptPending(VEK_ADAPTER_HANDLE handle) {
    VekDelayMicroseconds(kInterruptUs);
    return _VekK20xRead8(handle, K20X_INTERRUPT_STATUS) != 0;
}

void _VekK20xSetRegister1CBit2(VEK_ADAPTER_HANDLE handle) { PutRegister1CBit2(handle, 1); }
void _VekK20xClearRegister1CBit2(VEK_ADAPTER_HANDLE handle) { PutRegister1CBit2(handle, 0); }

bool _VekK20xWaitForRegister1DBit6(VEK_ADAPTER_HANDLE handle) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kStatusPolls, kStatusPollUs, [&] {
        return GetBits(_VekK20xRead8(handle, K20X_GENERAL_STATUS), K20X_GENERAL_STATUS_BIT_6) != 0;
    });
}
