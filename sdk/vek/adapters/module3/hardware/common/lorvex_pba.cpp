/*
 * Reads and writes the board number, whose first word, 0x15, decides the layout: 0xFAFA makes the
 * next word a pointer to a text block, anything else makes the two words the number. The string
 * and number readers work on the adapter's EEPROM word by word and give a message with each
 * failure. The raw functions move the two words and the block unchanged, from or to the EEPROM or
 * an image in memory. They test lengths and limits before they copy a block.
 */
#include "module3/hardware/common/lorvex_pba.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"

namespace {

constexpr uint16_t PBA_WORD = 0x15;
constexpr uint16_t PBA_WORD_COUNT = 2;
constexpr uint16_t PBA_IS_TEXT = 0xFAFA;

// 11, as sizeof counts the terminating NUL.
constexpr uint32_t kNumberTextSize = sizeof "123456-078";

// The default argument is evaluated at the call, so the message names the calling function. A
// successful status passes through lorvex_fail unchanged.
lorvex_status ReadWord(lorvex_hw* hw, uint16_t offset, uint16_t* word,
                       const char* function = __builtin_FUNCTION()) {
    return lorvex_fail(lorvex_read_eeprom(hw, offset, word), "NVM Read Error", function);
}

bool IsValidLength(uint16_t length) { return length != 0 && length != 0xFFFF; }

// The words are 0x15 and 0x16, so an image needs at least 23 words.
bool HasPbaWords(uint32_t image_size) { return image_size >= PBA_WORD + PBA_WORD_COUNT; }

// The parameters are 32 bits wide so that the sum cannot wrap: 0xFFFF + 2 is 0x10001, not 1.
bool HasBlock(uint32_t image_size, uint32_t pointer, uint32_t length) {
    return pointer + length < image_size;
}

lorvex_status ReadPbaWords(lorvex_hw* hw, const uint16_t* image, uint32_t image_size,
                           uint16_t* words) {
    if (image == nullptr) return lorvex_read_eeprom_buffer(hw, PBA_WORD, PBA_WORD_COUNT, words);
    if (!HasPbaWords(image_size)) return LORVEX_FAIL_RANGE;
    std::copy_n(image + PBA_WORD, PBA_WORD_COUNT, words);
    return LORVEX_SUCCESS;
}

// Not every generation's write tests the end of a run, and one past the end may land on word 0.
lorvex_status CheckBlockOfEeprom(lorvex_hw* hw, uint32_t pointer, uint32_t length) {
    (void)lorvex_init_eeprom_params(hw);
    // A block counts its own length word, so 0 cannot be a length.
    if (length == 0) return LORVEX_FAIL_ARGUMENT;
    // Unlike in an image, the block may reach the last word: with 512 words, 0x1FE + 2 = 0x200
    // passes and 0x1FF + 2 fails. The call above has to come first, as it provides word_size.
    return pointer + length > hw->eeprom.word_size ? LORVEX_FAIL_EEPROM : LORVEX_SUCCESS;
}

// 0x12AF5678 becomes 12AF56-078; the 0 after the dash is fixed. The text needs room for
// kNumberTextSize bytes, which the caller tests.
void SpellNumber(uint32_t number, uint8_t* text) {
    const auto digit = [number](uint32_t n) { return "0123456789ABCDEF"[number >> 4 * n & 0xF]; };
    // The eleventh element is left out and therefore 0, which supplies the NUL.
    const char spelled[kNumberTextSize] = {digit(7), digit(6), digit(5), digit(4), digit(3),
                                           digit(2), '-',      '0',      digit(1), digit(0)};
    std::ranges::copy(spelled, text);
}

}  // namespace

lorvex_status lorvex_read_pba_string_generic(lorvex_hw* hw, uint8_t* text, uint32_t size) {
    VekTraceEntry();
    if (text == nullptr) return lorvex_fail(LORVEX_FAIL_ARGUMENT, "PBA string buffer was null");
    uint16_t first = 0;
    uint16_t second = 0;
    lorvex_status status = ReadWord(hw, PBA_WORD, &first);
    if (status == LORVEX_SUCCESS) status = ReadWord(hw, PBA_WORD + 1, &second);
    if (status != LORVEX_SUCCESS) return status;

    if (first != PBA_IS_TEXT) {
        lorvex_trace("NVM PBA number is not stored as string");
        if (size < kNumberTextSize) {
            return lorvex_fail(LORVEX_FAIL_NO_SPACE, "PBA string buffer too small");
        }
        SpellNumber(uint32_t{first} << 16 | second, text);
        return LORVEX_SUCCESS;
    }

    uint16_t length = 0;
    status = ReadWord(hw, second, &length);
    if (status != LORVEX_SUCCESS) return status;
    if (!IsValidLength(length)) {
        return lorvex_fail(LORVEX_FAIL_PBA_BLOCK, "NVM PBA number section invalid length");
    }
    // The length word holds no text, so there are 2 * (length - 1) characters and a NUL: length 3
    // needs 5 bytes. The 2u keeps the sum in 32 bits, so length 0x8001 needs 65537 bytes and not
    // 1.
    if (size < 2u * length - 1) {
        return lorvex_fail(LORVEX_FAIL_NO_SPACE, "PBA string buffer too small");
    }
    for (uint32_t i = 1; i < length; ++i) {
        uint16_t word = 0;
        status = ReadWord(hw, second + i, &word);
        // Leaves the loop instead of returning, so that the text read so far still gets its NUL.
        if (status != LORVEX_SUCCESS) break;
        *text++ = static_cast<uint8_t>(word >> 8);
        *text++ = static_cast<uint8_t>(word);
    }
    *text = '\0';
    return status;
}

lorvex_status lorvex_read_pba_num_generic(lorvex_hw* hw, uint32_t* number) {
    VekTraceEntry();
    uint16_t word = 0;
    lorvex_status status = ReadWord(hw, PBA_WORD, &word);
    if (status != LORVEX_SUCCESS) return status;
    if (word == PBA_IS_TEXT) return lorvex_fail(LORVEX_NOT_IMPLEMENTED, "NVM Not supported");
    *number = uint32_t{word} << 16;
    // *number already holds the upper half here, so it counts only together with LORVEX_SUCCESS.
    status = ReadWord(hw, PBA_WORD + 1, &word);
    if (status == LORVEX_SUCCESS) *number |= word;
    return status;
}

lorvex_status lorvex_get_pba_block_size(lorvex_hw* hw, const uint16_t* image, uint32_t image_size,
                                        uint16_t* block_size) {
    VekTraceEntry();
    uint16_t words[PBA_WORD_COUNT] = {};
    lorvex_status status = ReadPbaWords(hw, image, image_size, words);
    if (status != LORVEX_SUCCESS) return status;

    uint16_t length = 0;
    if (words[0] == PBA_IS_TEXT) {
        if (image == nullptr) {
            status = lorvex_read_eeprom(hw, words[1], &length);
            if (status != LORVEX_SUCCESS) return status;
        } else {
            // Covers just the length word that is read next; whether the whole block fits is left
            // to the caller.
            if (words[1] >= image_size) return LORVEX_FAIL_RANGE;
            length = image[words[1]];
        }
        if (!IsValidLength(length)) return LORVEX_FAIL_PBA_BLOCK;
    }
    if (block_size != nullptr) *block_size = length;
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_pba_raw(lorvex_hw* hw, const uint16_t* image, uint32_t image_size,
                                  uint16_t max_block_size, lorvex_pba* pba) {
    VekTraceEntry();
    if (pba == nullptr) return LORVEX_FAIL_RANGE;
    lorvex_status status = ReadPbaWords(hw, image, image_size, pba->word);
    // A number ends here with success, and pba_block may then be null.
    if (status != LORVEX_SUCCESS || pba->word[0] != PBA_IS_TEXT) return status;
    if (pba->pba_block == nullptr) return LORVEX_FAIL_RANGE;

    uint16_t length = 0;
    status = lorvex_get_pba_block_size(hw, image, image_size, &length);
    if (status != LORVEX_SUCCESS) return status;
    // Has to precede both copies, as max_block_size is the room, in words, behind pba_block.
    if (length > max_block_size) return LORVEX_FAIL_RANGE;
    const uint16_t pointer = pba->word[1];
    if (image == nullptr) return lorvex_read_eeprom_buffer(hw, pointer, length, pba->pba_block);
    if (!HasBlock(image_size, pointer, length)) return LORVEX_FAIL_RANGE;
    std::copy_n(image + pointer, length, pba->pba_block);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_pba_raw(lorvex_hw* hw, uint16_t* image, uint32_t image_size,
                                   const lorvex_pba* pba) {
    VekTraceEntry();
    if (pba == nullptr) return LORVEX_FAIL_RANGE;
    const bool is_text = pba->word[0] == PBA_IS_TEXT;
    if (is_text && pba->pba_block == nullptr) return LORVEX_FAIL_RANGE;
    const uint16_t pointer = pba->word[1];
    // The block states its own length, so pba_block must really hold that many words.
    const uint16_t length = is_text ? pba->pba_block[0] : 0;

    if (image == nullptr) {
        // Comes before the first write; otherwise words 0x15 and 0x16 could already point to a
        // block that is then refused.
        lorvex_status status = is_text ? CheckBlockOfEeprom(hw, pointer, length) : LORVEX_SUCCESS;
        if (status != LORVEX_SUCCESS) return status;
        status = lorvex_write_eeprom_buffer(hw, PBA_WORD, PBA_WORD_COUNT, pba->word);
        if (status != LORVEX_SUCCESS || !is_text) return status;
        return lorvex_write_eeprom_buffer(hw, pointer, length, pba->pba_block);
    }
    if (!HasPbaWords(image_size)) return LORVEX_FAIL_RANGE;
    // Both limits are tested before the first copy, so a refused image stays as it was.
    if (is_text && !HasBlock(image_size, pointer, length)) return LORVEX_FAIL_RANGE;
    std::copy_n(pba->word, PBA_WORD_COUNT, image + PBA_WORD);
    if (is_text) std::copy_n(pba->pba_block, length, image + pointer);
    return LORVEX_SUCCESS;
}
