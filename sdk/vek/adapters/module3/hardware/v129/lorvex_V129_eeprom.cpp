// The EEPROM of the second generation: the way to it, its firmware's settings, its protected words.
#include <iterator>

#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/v129/lorvex_V129.h"

namespace {

constexpr uint32_t FIRMWARE_POINTER = 0xF;
constexpr uint32_t LINK_MANAGER_POINTER = 2;  // these two in the firmware's section
constexpr uint32_t PATCH_POINTER = 4;
constexpr uint32_t LINK_MANAGER_STATE = 1;
constexpr uint16_t LINK_MANAGER_ENABLED = 1u << 15;
constexpr uint32_t PATCH_VERSION = 7;
constexpr uint16_t kLastUnfitPatch = 5;

// Word, kind, behind a pointer, offset in the section, size, protected bits.
// clang-format off
constexpr lorvex_protected_block kProtectedBlocks[] = {
    {0x07, 0x0008, 1, 0x01, 1, 0x0100, nullptr},
    {0x08, 0x0008, 1, 0x01, 1, 0x0100, nullptr},
    {0x09, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr},
    {0x0A, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr},
    {0x09, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr},
    {0x0A, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr},
    {0x17, 0x0080, 1, 0x00, 0, 0xFFFF, nullptr},
    {0x28, 0x0800, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x27, 0x0400, 1, 0x00, 8, 0xFFFF, nullptr},
    {0x30, 0x0040, 0, 0x00, 7, 0xFFFF, nullptr},
    {0x37, 0x0002, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x38, 0x0020, 0, 0x00, 1, 0x0003, nullptr},
    {0x06, 0x0100, 1, 0x07, 1, 0x2700, nullptr},
    {0x06, 0x0020, 1, 0x11, 3, 0xFFFF, nullptr},
    {0x20, 0x1000, 1, 0x00, 0, 0xFFFF, nullptr},
};
// clang-format on

bool IsInReachOfEerd(const lorvex_hw* hw, uint32_t offset, uint32_t count) {
    return hw->eeprom.type == LORVEX_EEPROM_SPI && offset + count <= LORVEX_EERD_REACH;
}

struct FIRMWARE_WORD {
    uint16_t Value = 0;  // 0 also when it is absent or unreadable
    bool Unreadable = false;
    uint32_t Offset = 0;  // of the last word that was tried
};

// A word of the module that the firmware's section points to at `module_pointer`.
FIRMWARE_WORD ReadFirmwareWord(lorvex_hw* hw, uint32_t module_pointer, uint32_t index) {
    FIRMWARE_WORD word;
    const auto read = [&](uint32_t offset) {
        word.Offset = offset;
        word.Unreadable = lorvex_read_word(hw, offset, &word.Value) != LORVEX_SUCCESS;
        return !word.Unreadable;
    };
    const auto follow = [&](uint32_t offset) {
        return !lorvex_is_pointer_unset(word.Value) && read(word.Value + offset);
    };
    if (!read(FIRMWARE_POINTER) || !follow(module_pointer) || !follow(index)) word.Value = 0;
    return word;
}

}  // namespace

lorvex_status lorvex_read_eeprom_V129(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    VekTraceEntry();
    return IsInReachOfEerd(hw, offset, 1) ? lorvex_read_eerd_generic(hw, offset, value)
                                          : lorvex_read_eeprom_bit_bang_generic(hw, offset, value);
}

lorvex_status lorvex_read_eeprom_buffer_V129(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                             uint16_t* words) {
    VekTraceEntry();
    return IsInReachOfEerd(hw, offset, count)
               ? lorvex_read_eerd_buffer_generic(hw, offset, count, words)
               : lorvex_read_eeprom_buffer_bit_bang_generic(hw, offset, count, words);
}

bool lorvex_verify_lesm_fw_enabled_V129(lorvex_hw* hw) {
    VekTraceEntry();
    return ReadFirmwareWord(hw, LINK_MANAGER_POINTER, LINK_MANAGER_STATE).Value &
           LINK_MANAGER_ENABLED;
}

lorvex_status lorvex_verify_fw_version_V129(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->phy.media_type != LORVEX_MEDIA_FIBER) return LORVEX_SUCCESS;
    const FIRMWARE_WORD version = ReadFirmwareWord(hw, PATCH_POINTER, PATCH_VERSION);
    if (version.Unreadable) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: eeprom read at offset %d failed\n", __func__,
                      version.Offset);
    }
    return version.Value > kLastUnfitPatch ? LORVEX_SUCCESS : LORVEX_FAIL_FIRMWARE_VERSION;
}

lorvex_status lorvex_get_protected_blocks_V129(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (count == nullptr) return LORVEX_FAIL_ARGUMENT;
    return lorvex_get_protected_blocks_from_table(hw, kProtectedBlocks, std::size(kProtectedBlocks),
                                                  blocks, count, kinds, image, image_words);
}
