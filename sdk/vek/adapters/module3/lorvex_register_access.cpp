#include "module3/lorvex_register_access.h"

#include "adapter.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr uint32_t kMethodIoPorts = 1;
constexpr uint32_t kDataPort = 4;  // behind the address port

bool IsInWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return offset <= _VekLorvexGetRegisterWindowSize(handle) - sizeof(uint32_t);
}

// Null: not reachable.
void* MappedRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->Registers.Address == nullptr || !IsInWindow(handle, offset)) return nullptr;
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

VEK_STATUS SelectByPort(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->IoBase == 0) return VEK_IO_FAILURE;
    if (!IsInWindow(handle, offset)) return VEK_INVALID_MAC_REGISTER;
    VekWritePort32(handle->IoBase, offset);
    return VEK_SUCCESS;
}

}  // namespace

uint32_t _VekLorvexGetRegisterWindowSize(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType < VEK_MAC_V345 ? 0x2'0000 : 0x4'0000;
}

VEK_STATUS _VekLorvexReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const void* address = MappedRegister(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(address);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                        uint32_t value) {
    void* address = MappedRegister(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    VekWriteMappedRegister32(address, value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = SelectByPort(handle, offset);
    if (status == VEK_SUCCESS) *value = VekReadPort32(handle->IoBase + kDataPort);
    return status;
}

VEK_STATUS _VekLorvexWriteMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint32_t value) {
    const VEK_STATUS status = SelectByPort(handle, offset);
    if (status == VEK_SUCCESS) VekWritePort32(handle->IoBase + kDataPort, value);
    return status;
}

VEK_STATUS _VekLorvexChangeRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear,
                                    uint32_t set) {
    return VekWriteMacRegister32(handle, offset,
                                 (_VekReadMacRegister32Value(handle, offset) & ~clear) | set);
}

VEK_STATUS _VekLorvexSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                             uint32_t flash_method) {
    if (handle == nullptr) return VEK_NOT_IMPLEMENTED;
    const bool by_ports = register_method == kMethodIoPorts;
    handle->Table.ReadMacRegister32 =
        by_ports ? _VekLorvexReadMacRegister32ViaIo : _VekLorvexReadMacRegister32;
    handle->Table.WriteMacRegister32 =
        by_ports ? _VekLorvexWriteMacRegister32ViaIo : _VekLorvexWriteMacRegister32;
    return flash_method == kMethodIoPorts ? VEK_NOT_IMPLEMENTED : VEK_SUCCESS;
}

void* _VekLorvexGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

uint64_t _VekLorvexGetIoBaseAddress(VEK_ADAPTER_HANDLE handle) { return handle->IoBase; }

uint32_t _VekLorvexGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle) {
    return LORVEX_AUXILIARY_REGION_SIZE;
}
