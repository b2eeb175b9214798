#include "module4/moxel_registers.h"

#include "module4/moxel_adapter.h"

namespace {

// Every port has a pair of its own, so that two programs do not disturb each other.
constexpr uint32_t INDIRECT_ADDRESS = 0x50;
constexpr uint32_t INDIRECT_DATA = 0x54;
constexpr uint32_t INDIRECT_STRIDE = 8;

bool IsInWindow(uint32_t offset) { return offset <= MOXEL_WINDOW_BYTES - sizeof(uint32_t); }

uint8_t* InWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

// Gives the offset of the data register that now shows `reg`.
uint32_t SelectIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    const uint32_t pair = reg == MOXEL_MDIO ? 0 : INDIRECT_STRIDE * _VekMoxelPort(handle);
    _VekMoxelWrite(handle, INDIRECT_ADDRESS + pair, reg);
    return INDIRECT_DATA + pair;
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
    VekWriteMappedRegister32(InWindow(handle, offset), value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelReadIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value) {
    (void)VekReadMacRegister32(handle, SelectIndirect(handle, reg), value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelWriteIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    _VekMoxelWriteIndirect(handle, reg, value);
    return VEK_SUCCESS;
}

uint32_t _VekMoxelRead(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return _VekReadMacRegister32Value(handle, offset);
}

void _VekMoxelWrite(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    (void)VekWriteMacRegister32(handle, offset, value);
}

uint32_t _VekMoxelReadIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    return _VekMoxelRead(handle, SelectIndirect(handle, reg));
}

void _VekMoxelWriteIndirect(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    _VekMoxelWrite(handle, SelectIndirect(handle, reg), value);
}

void _VekMoxelResetPort(VEK_ADAPTER_HANDLE handle) {
    const uint32_t bits = _VekMoxelPort(handle) == 0 ? MOXEL_RESET_PORT_0 : MOXEL_RESET_OTHER_PORTS;
    _VekMoxelWrite(handle, MOXEL_RESET, _VekMoxelRead(handle, MOXEL_RESET) | bits);
}
