#include "module3/hardware/v345/lorvex_V345_eeprom.h"

#include <algorithm>
#include <iterator>

#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/v344/lorvex_V344_eeprom.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/hardware/v345/lorvex_V345_firmware.h"

namespace {

constexpr uint16_t HEADER_WORDS = 66;
constexpr uint32_t kWindowWords = 256;

// Words 4 and 5 point to modules in the flash, outside the shadow RAM.
constexpr struct {
    uint16_t PointerWord;
    uint16_t FixedSize;
} kSections[] = {
    {2, 0}, {3, 0}, {6, 36}, {7, 8}, {8, 8}, {9, 0}, {10, 0}, {11, 0}, {12, 0}, {13, 0}, {14, 0},
};

// Word, kind, behind a pointer, offset in the section, size, mask.
constexpr lorvex_protected_block kProtectedBlocks[] = {
    {0x07, 0x0008, 1, 0x01, 1, 0x0100, nullptr}, {0x08, 0x0008, 1, 0x01, 1, 0x0100, nullptr},
    {0x09, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr}, {0x0A, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr},
    {0x09, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr}, {0x0A, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr},
    {0x17, 0x0080, 1, 0x00, 0, 0xFFFF, nullptr}, {0x28, 0x0800, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x27, 0x0400, 1, 0x00, 8, 0xFFFF, nullptr}, {0x30, 0x0040, 0, 0x00, 2, 0xFFFF, nullptr},
    {0x33, 0x0040, 0, 0x00, 3, 0xFFFF, nullptr}, {0x37, 0x0002, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x38, 0x0020, 0, 0x00, 1, 0x0003, nullptr}, {0x06, 0x0100, 1, 0x07, 1, 0x2000, nullptr},
    {0x00, 0x0100, 0, 0x00, 1, 0x0700, nullptr}, {0x06, 0x0020, 1, 0x11, 3, 0xFFFF, nullptr},
    {0x20, 0x1000, 1, 0x00, 0, 0xFFFF, nullptr}, {0x06, 0x0020, 1, 0x04, 3, 0xFFFF, nullptr},
};

// The part of a section that is at hand: all the rest of an image, or what was read last.
struct WINDOW {
    uint32_t First;
    uint32_t End;
    const uint16_t* Words;
    uint16_t Copy[kWindowWords];
};

// The firmware may refuse a read that runs past the shadow RAM, so the window ends with it.
lorvex_status MoveWindow(lorvex_hw* hw, uint32_t first, uint32_t wanted, WINDOW* window,
                         const char* function = __builtin_FUNCTION()) {
    if (first >= hw->eeprom.word_size) return LORVEX_FAIL_RANGE;
    const uint32_t count = std::min({wanted, kWindowWords, hw->eeprom.word_size - first});
    window->First = first;
    window->End = first + count;
    window->Words = window->Copy;
    const lorvex_status status = lorvex_read_ee_hostif_buffer_V345(
        hw, static_cast<uint16_t>(first), static_cast<uint16_t>(count), window->Copy);
    return lorvex_fail(status, "Failed to read EEPROM image", function);
}

}  // namespace

lorvex_status lorvex_init_eeprom_params_V345(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_measure_shadow_ram(hw);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_ee_hostif_data_V345(lorvex_hw* hw, uint32_t offset, uint16_t* value) {
    VekTraceEntry();
    return lorvex_firmware_read_words(hw, offset, 1, value);
}

lorvex_status lorvex_write_ee_hostif_data_V345(lorvex_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return lorvex_firmware_write_word(hw, offset, value);
}

lorvex_status lorvex_read_ee_hostif_V345(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    VekTraceEntry();
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM, [&] {
        return lorvex_read_ee_hostif_data_V345(hw, offset, value);
    });
}

lorvex_status lorvex_read_ee_hostif_buffer_V345(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                                uint16_t* words) {
    VekTraceEntry();
    lorvex_status status = hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    if (status != LORVEX_SUCCESS) {
        return lorvex_fail(status, "EEPROM read buffer - semaphore failed");
    }
    for (uint32_t done = 0; done < count && status == LORVEX_SUCCESS;) {
        const uint32_t chunk = std::min(count - done, LORVEX_SHADOW_RAM_READ_WORDS);
        status = lorvex_fail(lorvex_firmware_read_words(hw, offset + done, chunk, words + done),
                             "Host interface command failed");
        done += chunk;
    }
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    return status;
}

lorvex_status lorvex_write_ee_hostif_V345(lorvex_hw* hw, uint16_t offset, uint16_t value) {
    VekTraceEntry();
    if (hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_EEPROM) != LORVEX_SUCCESS) {
        return VekTraceFailure(LORVEX_FAIL_SEMAPHORE, VEK_TRACE_HARDWARE_CODE,
                               "%s: write ee hostif failed to get semaphore", __func__);
    }
    const lorvex_status status = lorvex_write_ee_hostif_data_V345(hw, offset, value);
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    return status;
}

lorvex_status lorvex_write_ee_hostif_buffer_V345(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                                 const uint16_t* words) {
    VekTraceEntry();
    lorvex_status status = hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    if (status != LORVEX_SUCCESS) {
        return lorvex_fail(status, "EEPROM write buffer - semaphore failed");
    }
    for (uint32_t i = 0; i < count && status == LORVEX_SUCCESS; i++) {
        status = lorvex_fail(lorvex_write_ee_hostif_data_V345(hw, offset + i, words[i]),
                             "Eeprom buffered write failed");
    }
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    return status;
}

lorvex_status lorvex_update_flash_V345(lorvex_hw* hw) {
    VekTraceEntry();
    return lorvex_firmware_commit(hw);
}

lorvex_status lorvex_checksum_ptr_v345(lorvex_hw* hw, uint16_t pointer, uint16_t fixed_size,
                                       uint16_t* sum, const uint16_t* image, uint32_t image_words) {
    WINDOW window = {0, image_words, image, {}};
    if (image == nullptr) {
        const lorvex_status status = MoveWindow(hw, pointer, kWindowWords, &window);
        if (status != LORVEX_SUCCESS) return status;
    } else if (pointer >= image_words) {
        return LORVEX_FAIL_RANGE;
    }

    uint32_t at = pointer;
    uint32_t length = fixed_size;
    if (fixed_size == 0) {
        length = window.Words[at++ - window.First];
        if (length == 0xFFFF || pointer + length >= hw->eeprom.word_size) return LORVEX_SUCCESS;
    }
    const uint32_t end = at + length;
    if (image != nullptr && end > image_words) return LORVEX_FAIL_RANGE;

    for (; at < end; at++) {
        if (at == window.End) {
            const lorvex_status status = MoveWindow(hw, at, end - at, &window);
            if (status != LORVEX_SUCCESS) return status;
        }
        *sum += window.Words[at - window.First];
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_calc_checksum_V345(lorvex_hw* hw, const uint16_t* image,
                                        uint32_t image_words) {
    VekTraceEntry();
    (void)hw->eeprom.ops.init_params(hw);
    uint16_t copy[HEADER_WORDS] = {};
    if (image == nullptr) {
        const lorvex_status status = hw->eeprom.ops.read_buffer(hw, 0, HEADER_WORDS, copy);
        if (status != LORVEX_SUCCESS) return lorvex_fail(status, "Failed to read EEPROM image");
    } else if (image_words < HEADER_WORDS) {
        return LORVEX_FAIL_RANGE;
    }
    const uint16_t* header = image != nullptr ? image : copy;

    uint16_t sum = 0;
    for (uint32_t i = 0; i < HEADER_WORDS; i++) {
        if (i != LORVEX_EEPROM_CHECKSUM_WORD) sum += header[i];
    }
    for (const auto& section : kSections) {
        const uint16_t pointer = header[section.PointerWord];
        if (pointer == 0 || pointer == 0xFFFF || pointer >= hw->eeprom.word_size) continue;
        const lorvex_status status =
            lorvex_checksum_ptr_v345(hw, pointer, section.FixedSize, &sum, image, image_words);
        if (status != LORVEX_SUCCESS) return status;
    }
    return lorvex_status{static_cast<uint16_t>(LORVEX_EEPROM_SUM - sum)};
}

lorvex_status lorvex_calc_eeprom_checksum_V345(lorvex_hw* hw) {
    return lorvex_calc_checksum_V345(hw, nullptr, 0);
}

lorvex_status lorvex_validate_eeprom_checksum_V345(lorvex_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    uint16_t word = 0;
    lorvex_status status = hw->eeprom.ops.read(hw, 0, &word);
    if (status != LORVEX_SUCCESS) return lorvex_fail(status, "EEPROM read failed");
    const lorvex_status computed = hw->eeprom.ops.calc_checksum(hw);
    if (computed < 0) return computed;
    status = lorvex_read_ee_hostif_V345(hw, LORVEX_EEPROM_CHECKSUM_WORD, &word);
    if (status != LORVEX_SUCCESS) return status;
    if (checksum != nullptr) *checksum = static_cast<uint16_t>(computed);
    if (word == computed) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_CHECKSUM, "Invalid EEPROM checksum");
}

lorvex_status lorvex_update_eeprom_checksum_V345(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    lorvex_status status = lorvex_read_ee_hostif_V345(hw, 0, &word);
    if (status != LORVEX_SUCCESS) return lorvex_fail(status, "EEPROM read failed");
    // Or the other port's checksum, of newer words, would be overwritten.
    status = lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM, [&] {
        const lorvex_status computed = lorvex_calc_eeprom_checksum_V345(hw);
        if (computed < 0) return computed;
        return lorvex_write_ee_hostif_V345(hw, LORVEX_EEPROM_CHECKSUM_WORD,
                                           static_cast<uint16_t>(computed));
    });
    return status != LORVEX_SUCCESS ? status : lorvex_update_flash_V345(hw);
}

lorvex_status lorvex_get_protected_blocks_V345(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (count == nullptr) return LORVEX_FAIL_ARGUMENT;
    // The embedded variants have no address in the last one.
    const uint32_t rows = std::size(kProtectedBlocks) - (hw->mac.type != lorvex_mac_V345);
    return lorvex_get_protected_blocks_from_table(hw, kProtectedBlocks, rows, blocks, count, kinds,
                                                  image, image_words);
}
