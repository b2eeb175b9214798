#include "module5/flash/brenq_flash_programming.h"

#include <algorithm>
#include <cstring>

#include "module5/flash/brenq_flash.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/flash/brenq_integrated_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/shadow_ram/brenq_mac_preservation.h"
#include "storage/image_helpers.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kBytesThatTellOfData = 10;
constexpr uint32_t kProgressStep = 10'000;
constexpr uint32_t kEraseTries = 10;
constexpr uint32_t kPauseAfterEraseUs = 100;
constexpr uint32_t kDwordTries = 4;
constexpr uint32_t kErasedDword = 0xFFFF'FFFF;

template <typename Attempt>
VEK_STATUS TryUpTo(uint32_t tries, Attempt attempt) {
    VEK_STATUS status = attempt();
    for (uint32_t made = 1; status != VEK_SUCCESS && made < tries; ++made) status = attempt();
    return status;
}

// ---- Before and after

// Whether there are MAC addresses to keep. An erased flash has none, but an erased first bank may
// have the shadow RAM behind it.
VEK_STATUS DecideOnKeeping(VEK_ADAPTER_HANDLE handle, uint32_t options, bool* keeps) {
    *keeps = false;
    if ((options & VEK_FLASH_OVERWRITE_MAC) != 0) return VEK_SUCCESS;
    for (uint32_t offset = 0; offset < kBytesThatTellOfData; ++offset) {
        uint8_t byte = 0;
        const VEK_STATUS status = VekReadFlash8(handle, offset, &byte);
        if (status != VEK_SUCCESS) return status;
        if (byte != ERASED_FLASH_BYTE) *keeps = true;
    }
    uint16_t control = 0;  // out of reach of a small window, which is no reason to refuse
    if (!*keeps && VekReadFlash16(handle, BRENQ_NVM_BANK_SIZE, &control) == VEK_SUCCESS) {
        *keeps = _VekBrenqIsValidBank(control);
    }
    return VEK_SUCCESS;
}

void UpdateChecksum(uint16_t* words, uint32_t word_count) {
    uint16_t sum = 0;
    for (uint32_t word = 0; word < word_count; ++word) {
        if (brenq_nvm_word_is_summed(word, words[BRENQ_NVM_WORD_FIRST_UNSUMMED_POINTER],
                                     words[BRENQ_NVM_WORD_SECOND_UNSUMMED_POINTER])) {
            sum += words[word];
        }
    }
    words[BRENQ_NVM_WORD_CHECKSUM] = BRENQ_NVM_CHECKSUM_TOTAL - sum;
}

// With the addresses the image gets its checksum, so that it is complete before the flash is
// erased, and a repeat after a failure finds both in it.
VEK_STATUS KeepMacAddresses(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                            const char* message_without_shadow_ram) {
    uint8_t* shadow_ram = nullptr;
    uint32_t size = 0;
    VEK_STATUS status = _VekBrenqGetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM, image,
                                                         length, &shadow_ram, &size);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", message_without_shadow_ram);
    if (_VekBrenqIsValidBank(ImageWord(image, 0)) &&
        _VekBrenqIsValidBank(ImageWord(image + BRENQ_NVM_BANK_SIZE, 0))) {
        return VekTraceFailure(VEK_FLASH_INDEX_BAD, VEK_TRACE_FLASH,
                               "ERROR: Failed to update checksum\n");
    }
    status = WithCopyOfWords(shadow_ram, size, [&](uint16_t* words, uint32_t word_count) {
        const VEK_STATUS patched = _VekBrenqWriteMacAddressToImage(handle, words, word_count);
        if (patched != VEK_SUCCESS) return patched;
        UpdateChecksum(words, word_count);
        std::memcpy(shadow_ram, words, size);
        return VEK_SUCCESS;
    });
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Can not update image to write");
}

VEK_STATUS Erase(VEK_ADAPTER_HANDLE handle, uint32_t tries) {
    return VekTraceFailure(TryUpTo(tries, [&] { return VekEraseFlashImage(handle); }),
                           VEK_TRACE_FLASH, "ERROR: Flash erase failed\n");
}

// ---- The order of programming

// What makes a flash count as holding data comes last, beginning with the marks of the banks:
// before them an unfinished flash is blank to a repeat, and behind them it has all addresses.
constexpr struct {
    uint32_t Start;
    uint32_t End;
} kProgrammingOrder[] = {
    {12, BRENQ_NVM_BANK_SIZE},
    {BRENQ_NVM_BANK_SIZE + 4, UINT32_MAX},
    {BRENQ_NVM_BANK_SIZE, BRENQ_NVM_BANK_SIZE + 4},
    {0, 12},
};

// Calls `program(offset)` for every `step` bytes.
template <typename Program>
VEK_STATUS ProgramInOrder(uint32_t length, uint32_t step, VEK_FLASH_PROGRESS_CALLBACK progress,
                          Program program) {
    ReportProgress(progress, 0, length);
    for (const auto& [start, end] : kProgrammingOrder) {
        for (uint32_t offset = start; offset < std::min(end, length); offset += step) {
            if (offset != 0 && offset % kProgressStep == 0) {
                ReportProgress(progress, offset, length);
            }
            const VEK_STATUS status = program(offset);
            if (status != VEK_SUCCESS) return status;
        }
    }
    return VEK_SUCCESS;
}

// ---- The embedded processor

VEK_STATUS ProgramBytes(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                        VEK_FLASH_PROGRESS_CALLBACK progress) {
    return ProgramInOrder(length, 1, progress, [&](uint32_t offset) {
        if (image[offset] == ERASED_FLASH_BYTE) return VEK_SUCCESS;
        return _VekBrenqProgramFlashByte(handle, offset, image[offset]) == VEK_SUCCESS
                   ? VEK_SUCCESS
                   : VEK_FLASH_WRITE_FAILED;
    });
}

VEK_STATUS EraseAndProgramBytes(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if ((options & VEK_FLASH_SKIP_ERASE) == 0) {
        const VEK_STATUS erased = Erase(handle, kEraseTries);
        if (erased != VEK_SUCCESS) return erased;
        VekDelayMicroseconds(kPauseAfterEraseUs);
    }
    TouchFlash(handle);
    (void)VekFlashWriteEnable(handle);
    const VEK_STATUS status = ProgramBytes(handle, image, length, progress);
    (void)VekFlashWriteDisable(handle);
    return status;
}

// ---- The SPI controller

VEK_STATUS EraseAndProgramDwords(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                 uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if ((options & VEK_FLASH_SKIP_ERASE) == 0) {
        const VEK_STATUS erased = Erase(handle, 1);
        if (erased != VEK_SUCCESS) return erased;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash write started.\n");
    const auto program = [&](uint32_t offset) {
        uint32_t dword = kErasedDword;
        std::memcpy(&dword, image + offset, LengthBelow(offset, sizeof dword, length));
        if (dword == kErasedDword) return VEK_SUCCESS;
        const VEK_STATUS status = TryUpTo(
            kDwordTries, [&] { return _VekWqkWriteFlash(handle, offset, &dword, sizeof dword); });
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR: Flash write failed on offset 0x%X (Status: 0x%X).\n", offset,
                               status);
    };
    const VEK_STATUS status = ProgramInOrder(length, sizeof(uint32_t), progress, program);
    if (status == VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "Flash write done.\n");
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekBrenqWriteFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS _VekBrenqWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    if (length == 0 || length > _VekBrenqProgrammableFlashSize(handle)) return VEK_FLASH_IMAGE_BAD;
    bool keeps = false;
    VEK_STATUS status = DecideOnKeeping(handle, options, &keeps);
    if (status == VEK_SUCCESS && keeps) {
        status =
            KeepMacAddresses(handle, image, length, "ERROR: Problem geting SR module pointer\n");
    }
    if (status != VEK_SUCCESS) return status;
    return EraseAndProgramBytes(handle, image, length, options, progress);
}

VEK_STATUS _VekWqkWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekWqkWriteFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS _VekWqkWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    uint32_t erasable = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &erasable);
    if (status != VEK_SUCCESS) return status;
    if (length == 0 || length > erasable) return VEK_FLASH_IMAGE_BAD;
    bool keeps = false;
    status = DecideOnKeeping(handle, options, &keeps);
    if (status == VEK_SUCCESS && keeps) {
        VekDebugPrint(VEK_TRACE_FLASH, "Valid image found in flash - preserve MAC addresses\n");
        status =
            KeepMacAddresses(handle, image, length, "ERROR: Problem getting SR module pointer\n");
    }
    if (status != VEK_SUCCESS) return status;

    const auto write = [&] {
        const VEK_STATUS written = EraseAndProgramDwords(handle, image, length, options, progress);
        if (written == VEK_SUCCESS) ReportProgress(progress, 1, 1);
        return written;
    };
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, write,
                              "ERROR: Failed to acquire flash ownership\n");
}
