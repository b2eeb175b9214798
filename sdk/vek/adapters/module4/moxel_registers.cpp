#include "module4/moxel_registers.h"

#include "module4/moxel_adapter.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"

namespace {

// Every port has a pair of its own, so that two programs do not disturb each other.
constexpr uint32_t INDIRECT_ADDRESS = 0x50;
constexpr uint32_t INDIRECT_DATA = 0x54;
constexpr uint32_t INDIRECT_STRIDE = 8;

bool IsInWindow(uint32_t offset) { return offset <= MOXEL_WINDOW_BYTES - sizeof(uint32_t); }

uint8_t* InWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

// Gives the offset of the data register that now shows `reg`. With the address lost, it still shows
// the register of the access before.
VEK_STATUS SelectIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* data) {
    const uint32_t pair = reg == MOXEL_MDIO ? 0 : INDIRECT_STRIDE * _VekMoxelPort(handle);
    *data = INDIRECT_DATA + pair;
    return VekWriteMacRegister32(handle, INDIRECT_ADDRESS + pair, reg);
}

}  // namespace

uint32_t _VekMoxelMacRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    return reg + MOXEL_PORT_STRIDE * _VekMoxelPort(handle);
}

uint32_t _VekMoxelLaneRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    return _VekMoxelPort(handle) == 0 ? reg : reg + MOXEL_PORT_STRIDE;
}

void* _VekMoxelGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

VEK_STATUS _VekMoxelReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (!IsInWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(InWindow(handle, offset));
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!IsInWindow(offset)) return VEK_INVALID_MAC_REGISTER;
    return VekWriteMappedRegister32(InWindow(handle, offset), value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekMoxelReadIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value) {
    uint32_t data = 0;
    const VEK_STATUS status = SelectIndirect(handle, reg, &data);
    return status != VEK_SUCCESS ? status : VekReadMacRegister32(handle, data, value);
}

VEK_STATUS _VekMoxelWriteIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    uint32_t data = 0;
    const VEK_STATUS status = SelectIndirect(handle, reg, &data);
    return status != VEK_SUCCESS ? status : VekWriteMacRegister32(handle, data, value);
}

VEK_STATUS _VekMoxelReadConfirmedIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                          uint32_t* value) {
    uint32_t data = 0;
    VEK_STATUS status = SelectIndirect(handle, reg, &data);
    if (status != VEK_SUCCESS) status = SelectIndirect(handle, reg, &data);
    if (status == VEK_SUCCESS) status = _VekReadConfirmedMacRegister32(handle, data, value);
    return status == VEK_SUCCESS && *value == UINT32_MAX ? VEK_REGISTERS_UNREACHABLE : status;
}

uint32_t _VekMoxelRead(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return _VekReadMacRegister32Value(handle, offset);
}

void _VekMoxelWrite(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    (void)_VekWriteRepeatedMacRegister32(handle, offset, value);
}

uint32_t _VekMoxelReadIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint32_t value = 0;
    return _VekMoxelReadIndirectRegister(handle, reg, &value) == VEK_SUCCESS ? value : 0;
}

void _VekMoxelWriteIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    if (_VekMoxelWriteIndirectRegister(handle, reg, value) == VEK_SUCCESS) return;
    (void)_VekMoxelWriteIndirectRegister(handle, reg, value);
}

void _VekMoxelUpdateIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t cleared,
                             uint32_t set) {
    uint32_t value = 0;
    if (_VekMoxelReadConfirmedIndirect(handle, reg, &value) != VEK_SUCCESS) return;
    _VekMoxelWriteIndirect(handle, reg, (value & ~cleared) | set);
}

void _VekMoxelResetPort(VEK_ADAPTER_HANDLE handle) {
    const uint32_t bits = _VekMoxelPort(handle) == 0 ? MOXEL_RESET_PORT_0 : MOXEL_RESET_OTHER_PORTS;
    uint32_t value = 0;
    if (_VekReadConfirmedMacRegister32(handle, MOXEL_RESET, &value) != VEK_SUCCESS) return;
    _VekMoxelWrite(handle, MOXEL_RESET, value | bits);
}
