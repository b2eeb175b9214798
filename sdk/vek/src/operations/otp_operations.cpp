// The public operations on one-time-programmable memory. They keep from the family whatever the
// memory cannot take, since no mistake there can be undone.
#include "adapter.h"
#include "storage/otp.h"

namespace {

constexpr uint32_t kWordBytes = 4;
constexpr uint32_t kUnwritableTail = 8;

// The frame of every operation in this file.
template <typename Work>
VEK_STATUS Run(VEK_ADAPTER_HANDLE handle, bool arguments_good, Work work,
               const char* operation = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter %s function\n", operation);
    const bool accepted = _VekIsAdapterHandleValid(handle) && arguments_good;
    return ReportOtpResult(accepted ? work() : VEK_INVALID_PARAMETER);
}

VEK_STATUS CheckAvailable(VEK_ADAPTER_HANDLE handle) {
    uint8_t available = 0;
    const VEK_STATUS status = VekIsOtpAvailable(handle, &available);
    if (status != VEK_SUCCESS) return status;
    return available == 1 ? VEK_SUCCESS : VEK_NOT_ENABLED;
}

VEK_STATUS CheckOffset(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetOtpSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    return offset < size ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

bool IsTransferWellFormed(const void* data, const uint32_t* length, const void* lock_bits,
                          const uint32_t* lock_count) {
    return data != nullptr && length != nullptr &&
           (lock_bits == nullptr) == (lock_count == nullptr);
}

bool HasRoomForLockBits(VEK_ADAPTER_HANDLE handle, const uint32_t* lock_count) {
    return lock_count == nullptr || *lock_count >= OtpLockCount(handle->Otp);
}

}  // namespace

VEK_STATUS VekDetectOtp(VEK_ADAPTER_HANDLE handle) {
    return Run(handle, true, [&] { return CallSlot(handle->Table.DetectOtp, handle); });
}

VEK_STATUS VekIsOtpAvailable(VEK_ADAPTER_HANDLE handle, uint8_t* available) {
    return Run(handle, available != nullptr,
               [&] { return CallSlot(handle->Table.IsOtpAvailable, handle, available); });
}

VEK_STATUS VekGetOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    return Run(handle, size != nullptr,
               [&] { return CallSlot(handle->Table.GetOtpSize, handle, size); });
}

VEK_STATUS VekGetOtpInfoStructure(VEK_ADAPTER_HANDLE handle, VEK_OTP_INFO* information) {
    return Run(handle, information != nullptr, [&] {
        uint8_t available = 0;
        const VEK_STATUS status = VekIsOtpAvailable(handle, &available);
        if (status == VEK_SUCCESS && available == 1) *information = handle->Otp;
        return status;
    });
}

VEK_STATUS VekReadOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return Run(handle, value != nullptr && offset % kWordBytes == 0, [&] {
        VEK_STATUS status = CheckAvailable(handle);
        if (status != VEK_SUCCESS) return status;
        status = CheckOffset(handle, offset);
        if (status != VEK_SUCCESS) return status;
        return CallSlot(handle->Table.ReadOtp32, handle, offset, value);
    });
}

VEK_STATUS VekWriteOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return Run(handle, offset % kWordBytes == 0, [&] {
        VEK_STATUS status = CheckAvailable(handle);
        if (status != VEK_SUCCESS) return status;
        uint32_t current = 0;
        status = VekReadOtp32(handle, offset, &current);
        if (status != VEK_SUCCESS || current == value) return status;
        if ((current & ~value) != 0) return VEK_OTP_NOT_UPDATABLE;
        return CallSlot(handle->Table.WriteOtp32, handle, offset, value);
    });
}

VEK_STATUS VekGetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit) {
    return Run(handle, bit != nullptr, [&] {
        const VEK_STATUS status = CheckOffset(handle, offset);
        if (status != VEK_SUCCESS) return status;
        return CallSlot(handle->Table.GetOtpLockBit, handle, offset, bit);
    });
}

VEK_STATUS VekSetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit) {
    return Run(handle, true, [&] {
        uint8_t current = 0;
        const VEK_STATUS status = VekGetOtpLockBit(handle, offset, &current);
        if (status != VEK_SUCCESS) return status;
        if (current == 1 && bit == 0) return VEK_OTP_NOT_UPDATABLE;
        if (current != 0 || bit != 1) return VEK_SUCCESS;
        return CallSlot(handle->Table.SetOtpLockBit, handle, offset, bit);
    });
}

VEK_STATUS VekReadOtp(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length,
                      uint8_t* lock_bits, uint32_t* lock_count) {
    return Run(handle, IsTransferWellFormed(data, length, lock_bits, lock_count), [&] {
        uint32_t size = 0;
        const VEK_STATUS status = VekGetOtpSize(handle, &size);
        if (status != VEK_SUCCESS) return status;
        if (*length < size || !HasRoomForLockBits(handle, lock_count)) return VEK_NOT_ENOUGH_SPACE;
        return CallSlot(handle->Table.ReadOtp, handle, data, length, lock_bits, lock_count);
    });
}

VEK_STATUS VekWriteOtp(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
                       const uint8_t* lock_bits, uint32_t* lock_count) {
    return Run(handle, IsTransferWellFormed(data, length, lock_bits, lock_count), [&] {
        uint32_t size = 0;
        VEK_STATUS status = VekGetOtpSize(handle, &size);
        if (status != VEK_SUCCESS) return status;
        if (size < kUnwritableTail || *length > size - kUnwritableTail) return VEK_NOT_ENOUGH_SPACE;
        if (!HasRoomForLockBits(handle, lock_count)) return VEK_NOT_ENOUGH_SPACE;
        status = CallSlot(handle->Table.WriteOtp, handle, data, length, lock_bits, lock_count);
        if (status != VEK_SUCCESS) return status;
        return CallSlotOr(VEK_SUCCESS, handle->Table.UpdateOtpShadow, handle, data, *length);
    });
}

VEK_STATUS VekGetOtpProtectionStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    return Run(handle, status != nullptr, [&] {
        const VEK_STATUS available = CheckAvailable(handle);
        if (available != VEK_SUCCESS) return available;
        return CallSlot(handle->Table.GetOtpProtectionStatus, handle, status);
    });
}

VEK_STATUS VekGetAvailableOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    return Run(handle, size != nullptr, [&] {
        if (CheckAvailable(handle) != VEK_SUCCESS) return VEK_NOT_ENABLED;
        return CallSlot(handle->Table.GetAvailableOtpSize, handle, size);
    });
}
