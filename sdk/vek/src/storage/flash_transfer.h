// What the generic flash services share among themselves: ranges, progress reports and ownership.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "vek/registers.h"

constexpr uint8_t ERASED_FLASH_BYTE = 0xFF;
constexpr uint32_t FLASH_PAGE_SIZE = 256;  // programming wraps within a page
constexpr uint32_t FLASH_PROGRAM_TRIES = 25;

constexpr bool RangeFits(uint32_t offset, uint32_t length, uint32_t size) {
    return offset <= size && length <= size - offset;
}

// How much of a range lies below `limit`.
constexpr uint32_t LengthBelow(uint32_t offset, uint32_t length, uint32_t limit) {
    if (offset >= limit) return 0;
    return length < limit - offset ? length : limit - offset;
}

// How much of a range lies in the page of its first byte.
constexpr uint32_t LengthInPage(uint32_t offset, uint32_t length) {
    return LengthBelow(offset % FLASH_PAGE_SIZE, length, FLASH_PAGE_SIZE);
}

// Whatever the size query answers: it calls every parallel part unknown, and still knows its size.
inline uint32_t UsableFlashSize(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 0;
    (void)VekGetFlashSize(handle, &size);
    return size;
}

// A read whose value nobody needs, before or after programming.
inline void TouchFlash(VEK_ADAPTER_HANDLE handle) {
    uint8_t unused = 0;
    (void)VekReadFlash8(handle, 0, &unused);
}

// Writes a value through a window or port, behind which the controller programs it. A serial part
// that is busy with the last value misses the next one, so the write is repeated until `holds`
// finds it there. A parallel part takes such writes as commands, which go out once.
template <typename Write, typename Holds>
VEK_STATUS ProgramByController(VEK_ADAPTER_HANDLE handle, Write write, Holds holds) {
    constexpr uint32_t kProgramUs = 20;
    constexpr uint32_t kRetryUs = 100;
    if (!handle->Flash.PartApplied) return write() ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
    const bool written = VekPoll(POLL_ORDER::READ_THEN_PAUSE, FLASH_PROGRAM_TRIES, kRetryUs, [&] {
        if (!write()) return false;
        VekDelayMicroseconds(kProgramUs);
        return holds();
    });
    return written ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
}

constexpr bool IsProgrammedOverPins(VEK_FLASH_KIND kind) {
    return kind == VEK_FLASH_KIND_PAGES || kind == VEK_FLASH_KIND_AUTO_INCREMENT;
}

// For an operation that a family is free to lack.
constexpr bool IsFailureOfFamily(VEK_STATUS status) {
    return status != VEK_SUCCESS && status != VEK_NOT_IMPLEMENTED;
}

// ---- Progress; `total` is not 0

inline void ReportProgress(VEK_FLASH_PROGRESS_CALLBACK progress, uint64_t done, uint64_t total) {
    if (progress != nullptr) progress(done * 100 / total, done * 100 % total);
}

inline void ReportEveryKilobyte(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t done,
                                uint32_t total) {
    if (done % 1024 == 0) ReportProgress(progress, done, total);
}

// Reports 100 percent after a success, and hands the status on.
inline VEK_STATUS ReportEnd(VEK_FLASH_PROGRESS_CALLBACK progress, VEK_STATUS status) {
    if (status == VEK_SUCCESS) ReportProgress(progress, 1, 1);
    return status;
}

// ---- Ownership

inline bool OwnsFlash(VEK_ADAPTER_HANDLE handle) {
    return handle->Flash.ReadOwned || handle->Flash.WriteOwned;
}

inline VEK_STATUS WarnOfStrayRelease() {
    VekDebugPrint(VEK_TRACE_FLASH,
                  "Warning! Trying to release flash ownership that was not acquired!\n");
    return VEK_SUCCESS;
}

// Whether a family that keeps no flash ownership gets the work done without it.
enum class FLASH_OWNERSHIP { REQUIRED, IF_KEPT };

// Runs `work` under ownership of at least this mode, and gives back only what it took itself.
// Read ownership is given up for write ownership, and not taken again. A refusal is the result.
template <typename Work>
VEK_STATUS WithFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t mode, FLASH_OWNERSHIP need,
                              Work work, const char* refusal_trace = nullptr) {
    if (mode == VEK_FLASH_OWNERSHIP_WRITE ? handle->Flash.WriteOwned : OwnsFlash(handle)) {
        return work();
    }
    VEK_STATUS status = VekAcquireFlashOwnership(handle, mode);
    if (status == VEK_NOT_IMPLEMENTED && need == FLASH_OWNERSHIP::IF_KEPT) return work();
    if (status != VEK_SUCCESS) {
        if (refusal_trace != nullptr) VekDebugPrint(VEK_TRACE_FLASH, "%s", refusal_trace);
        return status;
    }
    status = work();
    if (OwnsFlash(handle)) (void)VekReleaseFlashOwnership(handle);
    return status;
}

constexpr char kFlashOwnershipRefused[] = "VekAcquireFlashOwnership failed";

// For work that changes the flash: it is not begun while another agent owns that.
template <typename Work>
VEK_STATUS WithFlashToChange(VEK_ADAPTER_HANDLE handle, Work work) {
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::IF_KEPT, work,
                              kFlashOwnershipRefused);
}

// A long transfer lets the firmware at the flash after every so many bytes.
constexpr bool IsFirmwaresTurn(uint32_t bytes_done) {
    return bytes_done != 0 && bytes_done % 4096 == 0;
}

// Gives up the ownership that is held and takes it again; after a failure none is held.
inline VEK_STATUS LetFirmwareAtFlash(VEK_ADAPTER_HANDLE handle) {
    constexpr uint32_t kPauseMs = 5;
    const uint8_t mode =
        handle->Flash.WriteOwned ? VEK_FLASH_OWNERSHIP_WRITE : VEK_FLASH_OWNERSHIP_READ;
    (void)VekReleaseFlashOwnership(handle);
    VekDelayMilliseconds(kPauseMs);
    const VEK_STATUS status = VekAcquireFlashOwnership(handle, mode);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_ERROR, "Lost flash access!\n");
    }
    return status;
}

// ---- Modules

struct FLASH_MODULE_LIST {
    uint32_t Modules[VEK_FLASH_MODULE_LAST_IN_IMAGE + 1];
    uint32_t Count;
};

// The modules of a combined image that the family has, in ascending order. `left_out` has a bit for
// each module that is of no interest.
inline FLASH_MODULE_LIST ListFlashModules(VEK_ADAPTER_HANDLE handle, uint32_t left_out = 0) {
    FLASH_MODULE_LIST list = {};
    for (uint32_t module = 0; module <= VEK_FLASH_MODULE_LAST_IN_IMAGE; module++) {
        if ((left_out >> module & 1) == 0 && VekIsFlashModuleSupported(handle, module)) {
            list.Modules[list.Count++] = module;
        }
    }
    return list;
}

// ---- Parallel parts

using FLASH_IMAGE_WRITER = VEK_STATUS (*)(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                          uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);

// Null for an ID that is no programmable parallel part's.
FLASH_IMAGE_WRITER _VekFindParallelFlashWriter(uint16_t id);
