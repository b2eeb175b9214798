// Whole-memory operations on one-time-programmable memory, made of a family's word operations.
#include "storage/otp.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "storage/otp_generic.h"

namespace {

constexpr uint32_t kWordBytes = 4;
constexpr uint32_t kReservedTail = 16;

struct PROGRESS {
    uint32_t Bytes;
    uint32_t LockBits;
};

VEK_STATUS GetWordMemorySize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const VEK_STATUS status = VekGetOtpSize(handle, size);
    if (status != VEK_SUCCESS) return status;
    return handle->Otp.AccessUnitSizeInBytes == kWordBytes ? VEK_SUCCESS : VEK_NOT_ENABLED;
}

bool IsSpanBoundary(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    const uint32_t span = OtpLockSpan(handle->Otp);
    return span != 0 && offset % span == 0;
}

VEK_STATUS ReadAll(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint8_t* lock_bits, uint32_t lock_room,
                   PROGRESS* done) {
    uint32_t size = 0;
    VEK_STATUS status = GetWordMemorySize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    while (done->Bytes < size) {
        const uint32_t offset = done->Bytes;
        uint32_t word = 0;
        status = VekReadOtp32(handle, offset, &word);
        if (status != VEK_SUCCESS) return status;
        if (done->LockBits < lock_room && IsSpanBoundary(handle, offset)) {
            status = VekGetOtpLockBit(handle, offset, &lock_bits[done->LockBits]);
            if (status != VEK_SUCCESS) return status;
            ++done->LockBits;
        }
        const uint32_t count = std::min(kWordBytes, size - offset);
        memcpy(data + offset, &word, count);
        done->Bytes += count;
    }
    return VEK_SUCCESS;
}

// The rest of a word that the data end in stays what it is.
VEK_STATUS WriteWord(VEK_ADAPTER_HANDLE handle, uint32_t offset, const uint8_t* bytes,
                     uint32_t count) {
    uint32_t word = 0;
    if (count < kWordBytes) {
        const VEK_STATUS status = VekReadOtp32(handle, offset, &word);
        if (status != VEK_SUCCESS) return status;
    }
    memcpy(&word, bytes, count);
    return VekWriteOtp32(handle, offset, word);
}

// A span is locked only when all of it has been written.
VEK_STATUS WriteAll(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                    const uint8_t* lock_bits, uint32_t lock_count, PROGRESS* done) {
    uint32_t size = 0;
    VEK_STATUS status = GetWordMemorySize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    while (done->Bytes < length) {
        const uint32_t count = std::min(kWordBytes, length - done->Bytes);
        status = WriteWord(handle, done->Bytes, data + done->Bytes, count);
        if (status != VEK_SUCCESS) return status;
        done->Bytes += count;
        if (done->LockBits < lock_count && IsSpanBoundary(handle, done->Bytes)) {
            status = VekSetOtpLockBit(handle, done->Bytes - 1, lock_bits[done->LockBits]);
            if (status != VEK_SUCCESS) return status;
            ++done->LockBits;
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS HandOut(VEK_STATUS status, PROGRESS done, uint32_t* length, uint32_t* lock_count) {
    *length = done.Bytes;
    if (lock_count != nullptr) *lock_count = done.LockBits;
    return ReportOtpResult(status);
}

uint32_t MeasureFirstFreeRun(const uint8_t* data, uint32_t size, const uint8_t* lock_bits,
                             uint32_t span) {
    const auto is_free = [&](uint32_t offset) {
        if (span != 0 && lock_bits[offset / span] == 1) return false;
        return std::count(data + offset, data + offset + kWordBytes, 0) == kWordBytes;
    };
    const uint32_t end = size > kReservedTail ? size - kReservedTail : 0;
    uint32_t start = 0;
    while (start < end && !is_free(start)) start += kWordBytes;
    uint32_t stop = start;
    while (stop < end && is_free(stop)) stop += kWordBytes;
    return stop - start;
}

VEK_STATUS FindAvailableSize(VEK_ADAPTER_HANDLE handle, uint32_t* available) {
    uint32_t size = 0;
    if (VekGetOtpSize(handle, &size) != VEK_SUCCESS || size == 0) return VEK_NOT_ENABLED;
    const uint32_t span = OtpLockSpan(handle->Otp);
    uint32_t lock_count = span != 0 ? size / span + 1 : 0;  // the last span may be a short one
    uint8_t* data = VekAllocate<uint8_t>(uint64_t{size} + lock_count);
    if (data == nullptr) return VEK_ALLOCATION_FAILED;

    uint8_t* lock_bits = data + size;
    uint32_t length = size;
    const VEK_STATUS status = VekReadOtp(handle, data, &length, lock_bits, &lock_count);
    if (status == VEK_SUCCESS) *available = MeasureFirstFreeRun(data, size, lock_bits, span);
    VekFreeMemory(data);
    return status;
}

}  // namespace

VEK_STATUS ReportOtpResult(VEK_STATUS status) {
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%08x - %s\n", status, VekDescribeStatus(status));
    }
    return status;
}

VEK_STATUS _VekGetOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter _VekGetOtpSize funtion\n");
    uint8_t available = 0;
    const VEK_STATUS status = VekIsOtpAvailable(handle, &available);
    if (status != VEK_SUCCESS) return status;
    if (available != 1) return VEK_NOT_ENABLED;
    *size = uint32_t{handle->Otp.SizeInAccessUnits} * handle->Otp.AccessUnitSizeInBytes;
    return VEK_SUCCESS;
}

VEK_STATUS _VekReadOtp(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length,
                       uint8_t* lock_bits, uint32_t* lock_count) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter _VekReadOtp funtion\n");
    PROGRESS done = {};
    const uint32_t lock_room = lock_bits != nullptr ? *lock_count : 0;
    const VEK_STATUS status = ReadAll(handle, data, lock_bits, lock_room, &done);
    return HandOut(status, done, length, lock_count);
}

VEK_STATUS _VekWriteOtp(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
                        const uint8_t* lock_bits, uint32_t* lock_count) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter _VekWriteOtp funtion\n");
    PROGRESS done = {};
    const uint32_t locks_given = lock_bits != nullptr ? *lock_count : 0;
    const VEK_STATUS status = WriteAll(handle, data, *length, lock_bits, locks_given, &done);
    return HandOut(status, done, length, lock_count);
}

VEK_STATUS _VekGetAvailableOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekDebugPrint(VEK_TRACE_ENTRY, "_Enter VekGetAvailableOtpSize funtion\n");
    *size = 0;
    return ReportOtpResult(FindAvailableSize(handle, size));
}
