#include "module7/qelt_shadow_ram.h"

#include <algorithm>

#include "module7/hardware/qelt_nvm.h"
#include "module7/qelt_adapter.h"
#include "module7/qelt_flash.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_MINOR = Bits(7, 0);
constexpr size_t kVersionTextBytes = 13;

constexpr uint32_t kModuleIds[] = {4,  5,  6,  7,  8,  9,  11, 12, 13, 14, 15, 22, 23, 39, 40, 47,
                                   48, 49, 55, 56, 58, 59, 60, 61, 62, 64, 65, 66, 68, 72, 77, 78};

void TraceEntry(VEK_DEBUG_MASK categories = VEK_TRACE_ENTRY | VEK_TRACE_EEPROM,
                const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(categories, "Entering %s.\n", function);
}

bool IsOpenedForShadowRam(VEK_ADAPTER_HANDLE handle) {
    if (handle->InitFlags & VEK_INIT_SHADOW_RAM) return true;
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "ERROR: Access to the Shadow RAM (aka EEPROM) was not initialized. Use the "
                  "proper init level.\n");
    return false;
}

// Runs hardware code under read ownership; any failure of it becomes `failure`.
template <typename Work>
VEK_STATUS RunRead(VEK_ADAPTER_HANDLE handle, VEK_STATUS failure, Work work) {
    return _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_READ, [&] {
        return work(_VekQeltHw(handle)) == QELT_SUCCESS ? VEK_SUCCESS : failure;
    });
}

VEK_STATUS WaitForWords(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t count) {
    return _VekQeltWaitForNvmCommand(handle, QELT_NVM_TYPE_FLAT, 2 * word, 2 * count);
}

bool KeepsLock(VEK_ADAPTER_HANDLE handle, const uint16_t* image, const uint16_t* current,
               uint32_t end) {
    bool waited = false;
    if (qelt_keep_nvm(_VekQeltHw(handle), &waited) != QELT_SUCCESS) return false;
    return !waited || HoldsShadowRamWords(handle, image, current, end);
}

VEK_STATUS WriteWordByWord(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                           const uint16_t* current, uint32_t first, uint32_t count) {
    for (uint32_t word = first; word < first + count; ++word) {
        if (current[word] == image[word]) continue;
        if (!KeepsLock(handle, image, current, first + count)) return VEK_FLASH_WRITE_FAILED;
        const VEK_STATUS status = _VekQeltWriteShadowRam16(handle, word, image[word]);
        if (status != VEK_SUCCESS && status != VEK_READ_ONLY_WORD) return status;
    }
    return VEK_SUCCESS;
}

// The firmware refuses a whole chunk for one read-only word in it.
VEK_STATUS WriteChunk(VEK_ADAPTER_HANDLE handle, const uint16_t* image, const uint16_t* current,
                      uint32_t first, uint32_t count, uint16_t* bounce) {
    if (!KeepsLock(handle, image, current, first + count)) return VEK_FLASH_WRITE_FAILED;
    std::copy_n(image + first, count, bounce);
    bool refused = false;
    const auto write_at_once = [&] {
        refused =
            qelt_aq_update_nvm(_VekQeltHw(handle), QELT_NVM_TYPE_FLAT, 2 * first,
                               static_cast<uint16_t>(2 * count), bounce, false) != QELT_SUCCESS;
        return refused ? VEK_SUCCESS : WaitForWords(handle, first, count);
    };
    const VEK_STATUS status = _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE,
                                                    write_at_once, VEK_FLASH_WRITE_FAILED);
    return refused ? WriteWordByWord(handle, image, current, first, count) : status;
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t word_count,
                      uint16_t* bounce) {
    if (!IsOpenedForShadowRam(handle)) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t size = 0;
    const VEK_STATUS size_status = VekGetEepromSize(handle, &size);
    if (size_status != VEK_SUCCESS) return size_status;
    const uint32_t end = std::min(word_count, size);
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        // The old words go back whatever another agent has changed meanwhile.
        bool waited = false;
        if (words != image && qelt_keep_nvm(_VekQeltHw(handle), &waited) != QELT_SUCCESS) {
            return VEK_FLASH_WRITE_FAILED;
        }
        for (uint32_t first = 0; first < end; first += QELT_NVM_SECTOR_WORDS) {
            const uint32_t count = std::min(QELT_NVM_SECTOR_WORDS, end - first);
            const VEK_STATUS status = WriteChunk(handle, words, current, first, count, bounce);
            if (status != VEK_SUCCESS) return status;
        }
        // For the checksum.
        return KeepsLock(handle, words, current, end) ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
    };
    return _VekQeltWithNvmLock(handle, [&] {
        return WriteShadowRamWords(handle, image, end, write,
                                   [&] { return VekUpdateEepromChecksum(handle); });
    });
}

}  // namespace

VEK_STATUS _VekQeltGetShadowRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    TraceEntry();
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = 0;
    if (!IsOpenedForShadowRam(handle)) return VEK_SUCCESS;
    VEK_EEPROM_INFO& eeprom = handle->Eeprom;
    *word_count = eeprom.WordCount = _VekQeltHw(handle)->nvm.shadow_ram_words;
    eeprom.Kind = VEK_EEPROM_KIND_SHADOW_RAM;
    eeprom.Present[0] = eeprom.Present[1] = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReadShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    TraceEntry();
    qelt_hw* hw = _VekQeltHw(handle);
    if (word >= hw->nvm.shadow_ram_words) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM,
                               "ERROR: Offset is beyond Shadow RAM limit.\n");
    }
    return _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_READ, [&] {
        if (qelt_read_nvm_word_held(hw, word, value) == QELT_SUCCESS) return VEK_SUCCESS;
        return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                               "ERROR: Failed to read the Shadow RAM word 0x%x\n", word);
    });
}

VEK_STATUS _VekQeltReadShadowRamBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                         uint32_t word_count, uint16_t* buffer) {
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    if (buffer == nullptr || word_count == 0 || !RangeFits(word, word_count, size)) {
        return VEK_INVALID_PARAMETER;
    }
    return RunRead(handle, VEK_EEPROM_READ_FAILED, [&](qelt_hw* hw) {
        return qelt_read_nvm_buffer_held(hw, word, &word_count, buffer);
    });
}

VEK_STATUS _VekQeltWriteShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    TraceEntry();
    qelt_hw* hw = _VekQeltHw(handle);
    if (word >= hw->nvm.shadow_ram_words) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM,
                               "ERROR: Incorect word offset \n");
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "Working in the normal NVM programming mode\n");
    return _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        if (__qelt_write_nvm_word(hw, word, value) == QELT_SUCCESS) {
            return WaitForWords(handle, word, 1);
        }
        if (hw->admin_queue.last_send_error == QELT_CQ_RETVAL_READ_ONLY) {
            return VekTraceFailure(VEK_READ_ONLY_WORD, VEK_TRACE_EEPROM,
                                   "ERROR: Failed to write the Shadow RAM RO word 0x%x\n", word);
        }
        return VekTraceFailure(VEK_EEPROM_WRITE_FAILED, VEK_TRACE_EEPROM,
                               "ERROR: Failed to write the Shadow RAM word 0x%x\n", word);
    });
}

VEK_STATUS _VekQeltUpdateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    const auto update = [&] {
        if (qelt_update_nvm_checksum(_VekQeltHw(handle)) == QELT_SUCCESS) {
            return WaitForWords(handle, QELT_NVM_WORD_CHECKSUM, 1);
        }
        return VekTraceFailure(VEK_CHECKSUM_CALCULATION_FAILED, VEK_TRACE_EEPROM,
                               "ERROR: Failed to update checksum\n");
    };
    // Under the lock, or an older sum could replace the one that another port has just written.
    return _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE,
                                 [&] { return _VekQeltWithNvmLock(handle, update); });
}

VEK_STATUS _VekQeltCalculateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    TraceEntry();
    return RunRead(handle, VEK_CHECKSUM_CALCULATION_FAILED,
                   [&](qelt_hw* hw) { return qelt_calc_nvm_checksum(hw, checksum); });
}

VEK_STATUS _VekQeltVerifyShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    return RunRead(handle, VEK_CHECKSUM_CALCULATION_FAILED,
                   [](qelt_hw* hw) { return qelt_validate_nvm_checksum(hw, nullptr); });
}

VEK_STATUS _VekQeltGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    uint16_t version = 0;
    uint16_t map = 0;
    VEK_STATUS status = VekReadEeprom16(handle, QELT_NVM_WORD_VERSION, &version);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, QELT_NVM_WORD_MAP_VERSION, &map);
    if (status != VEK_SUCCESS) return status;
    FormatText(text, kVersionTextBytes, "%.1x.%02x MAP%.1x.%02x", GetBits(version, VERSION_MAJOR),
               GetBits(version, VERSION_MINOR), GetBits(map, VERSION_MAJOR),
               GetBits(map, VERSION_MINOR));
    return VEK_SUCCESS;
}

uint8_t _VekQeltIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return std::ranges::count(kModuleIds, module) != 0;
}

VEK_STATUS _VekQeltReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    uint16_t low = 0;
    uint16_t high = 0;
    const VEK_STATUS first = VekReadEeprom16(handle, QELT_NVM_WORD_TRACKING_LOW, &low);
    const VEK_STATUS second = VekReadEeprom16(handle, QELT_NVM_WORD_TRACKING_HIGH, &high);
    *id = uint32_t{high} << 16 | low;
    return VekFirstFailure(first, second);
}

VEK_STATUS _VekQeltWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    VEK_STATUS status =
        VekWriteEeprom16(handle, QELT_NVM_WORD_TRACKING_LOW, static_cast<uint16_t>(id));
    if (status != VEK_SUCCESS) return status;
    status = VekWriteEeprom16(handle, QELT_NVM_WORD_TRACKING_HIGH, static_cast<uint16_t>(id >> 16));
    return status != VEK_SUCCESS ? status : VekUpdateEepromChecksum(handle);
}

VEK_STATUS _VekQeltReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    if (qelt_read_pba_string(_VekQeltHw(handle), text, *length, length) == QELT_SUCCESS) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                           "ERROR: Failed to read Part Number string.\n");
}

VEK_STATUS _VekQeltWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac,
                                       const uint16_t* current) {
    return VekWriteSharedEepromImage(handle, image, word_count, overwrite_mac, 0, current);
}

VEK_STATUS _VekQeltWriteSharedShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count, uint8_t overwrite_mac,
                                             uint8_t overwrite_shared, const uint16_t* current) {
    TraceEntry(VEK_TRACE_ENTRY);
    if (!overwrite_mac) return VEK_NOT_IMPLEMENTED;  // no word is known to hold an address
    // A command's buffer is written back, and the caller's image must stay as it is.
    auto* bounce = VekAllocate<uint16_t>(QELT_NVM_SECTOR_WORDS);
    if (bounce == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const VEK_STATUS status = WriteImage(handle, image, word_count, bounce);
    VekFreeMemory(bounce);
    return status;
}
