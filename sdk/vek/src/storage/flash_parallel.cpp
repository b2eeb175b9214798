// Byte-wide flash parts, whose commands are writes into the window. A command that was not written
// shows when the result is read back, so the statuses of those writes are not looked at.
#include <algorithm>
#include <iterator>

#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t KB = 1024;
constexpr FLASH_IMAGE_WRITER SETUP = _VekParallelFlashWriteWithVerifyCommand;
constexpr FLASH_IMAGE_WRITER PAGES = _VekParallelFlashWritePages;
constexpr FLASH_IMAGE_WRITER BYTES = _VekParallelFlashWriteBytes;
constexpr uint32_t USUAL_PAGE_SIZE = 128;

struct PARALLEL_PART {
    uint16_t Id;
    uint32_t Size;
    FLASH_IMAGE_WRITER Writer;
    uint32_t PageSize = USUAL_PAGE_SIZE;
};

// clang-format off
constexpr PARALLEL_PART kParts[] = {
    {0x012A, 256 * KB, SETUP},
    {0x2002, 64 * KB, SETUP},
    {0x31B4, 128 * KB, SETUP},
    {0x31B8, 64 * KB, SETUP},
    {0x31B9, 32 * KB, SETUP},
    {0x31BD, 256 * KB, SETUP},
    {0x89B4, 128 * KB, SETUP},
    {0x89BD, 256 * KB, SETUP},
    {0x1F35, 128 * KB, PAGES},
    {0x1FBA, 256 * KB, PAGES, 256},
    {0x1FDC, 32 * KB, PAGES, 64},
    {0xBF3D, 64 * KB, PAGES},
    {0x1F03, 64 * KB, BYTES},
    {0x1F05, 128 * KB, BYTES},
    {0x1F07, 256 * KB, BYTES},
    {0x1F13, 512 * KB, BYTES},
    {0x1F17, 128 * KB, BYTES},
    {0x1F3D, 64 * KB, BYTES},
    {0x2027, 64 * KB, BYTES},
    {0xBFB4, 64 * KB, BYTES},
    {0xBFD4, 64 * KB, BYTES},
    {0xBFD5, 128 * KB, BYTES},
    {0xBFD6, 256 * KB, BYTES},
    {0xBFD7, 512 * KB, BYTES},
    {0xEF40, 16'000 * KB, nullptr},
};
// clang-format on

// JEDEC parts: a command follows two keys.
constexpr uint32_t FIRST_KEY_OFFSET = 0x5555;
constexpr uint32_t SECOND_KEY_OFFSET = 0x2AAA;
constexpr uint8_t FIRST_KEY = 0xAA;
constexpr uint8_t SECOND_KEY = 0x55;
constexpr uint8_t JEDEC_ERASE_CHIP = 0x10;
constexpr uint8_t JEDEC_PREPARE_ERASE = 0x80;
constexpr uint8_t JEDEC_SHOW_ID = 0x90;
constexpr uint8_t JEDEC_PROGRAM = 0xA0;
constexpr uint8_t JEDEC_SHOW_DATA = 0xF0;
constexpr uint8_t TOGGLE_BIT = 0x40;  // changes with every read while the part is busy

// Parts with setup commands: software times every pulse, and repeats it until the result verifies.
constexpr uint8_t SETUP_ERASE = 0x20;
constexpr uint8_t SETUP_PROGRAM = 0x40;
constexpr uint8_t VERIFY_ERASE = 0xA0;
constexpr uint8_t VERIFY_PROGRAM = 0xC0;

constexpr uint32_t kCommandUs = 10;
constexpr uint32_t kProgramPulseUs = 20;
constexpr uint32_t kErasePulseMs = 20;
constexpr uint32_t kJedecPauseUs = 50;

constexpr uint32_t kTogglePolls = 1000;
constexpr uint32_t ERASE_PASSES = 10;
constexpr uint32_t kChipEraseWaits = 100'000;
constexpr uint32_t kPageWaits = 100;
constexpr uint32_t PAGE_VERIFY_PASSES = 10;
constexpr uint32_t kByteWaits = 200;

const PARALLEL_PART* FindPart(uint16_t id) {
    const PARALLEL_PART* part = std::ranges::find(kParts, id, &PARALLEL_PART::Id);
    return part != std::end(kParts) ? part : nullptr;
}

void Put(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t byte) {
    (void)VekWriteFlash8(handle, offset, byte);
}

bool Holds(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t expected) {
    uint8_t found = 0;
    return VekReadFlash8(handle, offset, &found) == VEK_SUCCESS && found == expected;
}

void SendJedecCommand(VEK_ADAPTER_HANDLE handle, uint8_t command) {
    Put(handle, FIRST_KEY_OFFSET, FIRST_KEY);
    Put(handle, SECOND_KEY_OFFSET, SECOND_KEY);
    Put(handle, FIRST_KEY_OFFSET, command);
}

// Each toggle-bit wait comes after a pause. False: the part is still busy after the last one.
bool Settles(VEK_ADAPTER_HANDLE handle, uint32_t waits) {
    return VekPoll(POLL_ORDER::PAUSE_THEN_READ, waits, kJedecPauseUs,
                   [&] { return _VekParallelFlashWaitToggle(handle) == VEK_SUCCESS; });
}

// The offset of the first byte that does not read as erased, else `size`.
uint32_t CountErasedBytes(VEK_ADAPTER_HANDLE handle, uint32_t size) {
    uint32_t offset = 0;
    while (offset < size && Holds(handle, offset, ERASED_FLASH_BYTE)) offset++;
    return offset;
}

bool RunErasePass(VEK_ADAPTER_HANDLE handle, uint32_t size) {
    Put(handle, 0, SETUP_ERASE);
    Put(handle, 0, SETUP_ERASE);
    VekDelayMilliseconds(kErasePulseMs);
    for (uint32_t offset = 0; offset < size; offset++) {
        Put(handle, offset, VERIFY_ERASE);
        VekDelayMicroseconds(kCommandUs);
        if (!Holds(handle, offset, ERASED_FLASH_BYTE)) return false;
    }
    return true;
}

bool ProgramWithPulses(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    for (uint32_t tries = 0; tries < FLASH_PROGRAM_TRIES; tries++) {
        Put(handle, 0, SETUP_PROGRAM);
        Put(handle, offset, value);
        VekDelayMicroseconds(kProgramPulseUs);
        Put(handle, 0, VERIFY_PROGRAM);
        VekDelayMicroseconds(kCommandUs);
        if (Holds(handle, offset, value)) return true;
    }
    return false;
}

bool ProgramJedecByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (value == ERASED_FLASH_BYTE) return true;
    SendJedecCommand(handle, JEDEC_PROGRAM);
    Put(handle, offset, value);
    if (!Settles(handle, kByteWaits)) return false;
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, FLASH_PROGRAM_TRIES, kJedecPauseUs,
                   [&] { return Holds(handle, offset, value); });
}

bool ProgramJedecPage(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t start,
                      uint32_t end) {
    SendJedecCommand(handle, JEDEC_PROGRAM);
    VekDelayMicroseconds(kCommandUs);
    for (uint32_t offset = start; offset < end; offset++) Put(handle, offset, data[offset]);
    if (!Settles(handle, kPageWaits)) return false;
    for (uint32_t pass = 0; pass < PAGE_VERIFY_PASSES; pass++) {
        uint32_t offset = start;
        while (offset < end && Holds(handle, offset, data[offset])) offset++;
        if (offset == end) return true;
    }
    return false;
}

VEK_STATUS WriteEachByte(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                         VEK_FLASH_PROGRESS_CALLBACK progress,
                         bool (*program)(VEK_ADAPTER_HANDLE, uint32_t, uint8_t)) {
    for (uint32_t offset = 0; offset < length; offset++) {
        ReportEveryKilobyte(progress, offset, length);
        if (!program(handle, offset, data[offset])) return VEK_FLASH_WRITE_FAILED;
    }
    return VEK_SUCCESS;
}

}  // namespace

FLASH_IMAGE_WRITER _VekFindParallelFlashWriter(uint16_t id) {
    const PARALLEL_PART* part = FindPart(id);
    return part != nullptr ? part->Writer : nullptr;
}

uint32_t _VekGetParallelFlashSize(uint16_t id) {
    if (const PARALLEL_PART* part = FindPart(id)) return part->Size;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash ID 0x%04x not recognized\n", id);
    return 0;
}

VEK_STATUS _VekGetFlashIdAndSize(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT,
                  "Entering _VekGetFlashIdAndSize - Issuing Parallel Flash ID Command\n");
    if (size == nullptr || id == nullptr) return VEK_INVALID_PARAMETER;
    uint8_t maker = 0;  // a flash that cannot be read has the ID 0: there is none
    uint8_t device = 0;
    (void)VekFlashWriteEnable(handle);
    SendJedecCommand(handle, JEDEC_SHOW_ID);
    VekDelayMicroseconds(kCommandUs);
    (void)VekReadFlash8(handle, 0, &maker);
    (void)VekReadFlash8(handle, 1, &device);
    SendJedecCommand(handle, JEDEC_SHOW_DATA);
    VekDelayMicroseconds(kCommandUs);
    (void)VekFlashWriteDisable(handle);
    *id = static_cast<uint16_t>(maker << 8 | device);
    *size = _VekGetParallelFlashSize(*id);
    return VEK_SUCCESS;
}

bool _VekIsFlashNotBlank(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return true;
    const uint32_t size = UsableFlashSize(handle);
    return CountErasedBytes(handle, size) < size;
}

VEK_STATUS _VekParallelFlashWaitToggle(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kTogglePolls, kCommandUs, [&] {
        uint8_t first = 0;
        uint8_t second = 0;
        status = VekReadFlash8(handle, 0, &first);
        if (status == VEK_SUCCESS) status = VekReadFlash8(handle, 0, &second);
        return status != VEK_SUCCESS || ((first ^ second) & TOGGLE_BIT) == 0;
    });
    return over ? status : VEK_FLASH_WRITE_FAILED;
}

VEK_STATUS _VekParallelFlashEraseImage(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (UsableFlashSize(handle) == 0) return VEK_NO_FLASH;
    if (!_VekIsFlashNotBlank(handle)) return VEK_SUCCESS;
    return WithFlashToChange(handle, [&] {
        return _VekFindParallelFlashWriter(handle->Flash.FlashId) == SETUP
                   ? _VekParallelFlashEraseWithVerify(handle)
                   : _VekParallelFlashChipErase(handle);
    });
}

VEK_STATUS _VekParallelFlashEraseWithVerify(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = UsableFlashSize(handle);
    bool erased = false;
    (void)VekFlashWriteEnable(handle);
    for (uint32_t pass = 0; pass < ERASE_PASSES && !erased; pass++) {
        erased = RunErasePass(handle, size);
    }
    (void)VekFlashWriteDisable(handle);
    return erased ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekParallelFlashChipErase(VEK_ADAPTER_HANDLE handle) {
    (void)VekFlashWriteEnable(handle);
    SendJedecCommand(handle, JEDEC_PREPARE_ERASE);
    SendJedecCommand(handle, JEDEC_ERASE_CHIP);
    const bool settled = Settles(handle, kChipEraseWaits);
    (void)VekFlashWriteDisable(handle);
    if (!settled) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash polling didnt work. Checking flash manually\n");
    }

    // A part that never got the command looks as settled as one that has finished.
    const uint32_t size = UsableFlashSize(handle);
    const uint32_t erased = CountErasedBytes(handle, size);
    if (erased == size) return VEK_SUCCESS;
    uint8_t found = 0;
    (void)VekReadFlash8(handle, erased, &found);
    VekDebugPrint(VEK_TRACE_FLASH, "Byte %d did not erase. Contains: %02x\n", erased, found);
    return VEK_FLASH_WRITE_FAILED;
}

VEK_STATUS _VekParallelFlashWriteWithVerifyCommand(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                                   uint32_t length,
                                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = WriteEachByte(handle, data, length, progress, ProgramWithPulses);
    // A part that misses a data byte programs the verify command in its place, into byte 0.
    if (status != VEK_SUCCESS || length == 0 || Holds(handle, 0, data[0])) return status;
    return VEK_FLASH_WRITE_FAILED;
}

VEK_STATUS _VekParallelFlashWritePages(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    const PARALLEL_PART* part = FindPart(handle->Flash.FlashId);
    const uint32_t page_size = part != nullptr ? part->PageSize : USUAL_PAGE_SIZE;
    for (uint32_t start = 0; start < length; start += page_size) {
        ReportEveryKilobyte(progress, start, length);
        const uint32_t end = start + LengthBelow(start, page_size, length);
        if (!ProgramJedecPage(handle, data, start, end)) return VEK_FLASH_WRITE_FAILED;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekParallelFlashWriteBytes(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status =
        ReportEnd(progress, WriteEachByte(handle, data, length, progress, ProgramJedecByte));
    TouchFlash(handle);
    return status;
}
