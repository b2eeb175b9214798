#include "module0/k30x_io_registers.h"

#include "adapter.h"
#include "vek/os.h"

namespace {

constexpr uint64_t DATA_PORT = 4;
constexpr uint32_t kLastOffset = 0x1'FFFF;

VEK_STATUS SelectRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->IoBase == 0) return VEK_IO_FAILURE;
    if (offset > kLastOffset) return VEK_INVALID_MAC_REGISTER;
    VekWritePort32(handle->IoBase, offset);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekK30xReadMacRegisterIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = SelectRegister(handle, offset);
    if (status == VEK_SUCCESS) *value = VekReadPort32(handle->IoBase + DATA_PORT);
    return status;
}

VEK_STATUS _VekK30xWriteMacRegisterIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                        uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = SelectRegister(handle, offset);
    if (status == VEK_SUCCESS) VekWritePort32(handle->IoBase + DATA_PORT, value);
    return status;
}
