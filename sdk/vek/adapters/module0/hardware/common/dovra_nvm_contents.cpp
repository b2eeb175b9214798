#include "module0/hardware/common/dovra_nvm_contents.h"

#include <algorithm>
#include <cstdio>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_families.h"
#include "storage/eeprom_generic.h"

namespace {

constexpr uint16_t NVM_VERSION = 0x05;
constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_MINOR = Bits(11, 4);
constexpr BIT_FIELD VERSION_BUILD = Bits(3, 0);
constexpr BIT_FIELD VERSION_THIRD_DIGIT = Bits(11, 8);

constexpr uint16_t NVM_PBA = 0x08;
constexpr uint16_t NVM_PBA_WORDS = 2;

constexpr uint16_t NVM_OPTION_ROM_POINTER = 0x3D;
constexpr uint32_t OPTION_ROM_VERSION_HIGH = 0x83;
constexpr uint32_t OPTION_ROM_VERSION_LOW = 0x84;

constexpr uint16_t NVM_TRACKING_FIRST = 0x42;
constexpr uint16_t NVM_TRACKING_SECOND = 0x43;
constexpr BIT_FIELD TRACKING_FORM = Bits(15, 12);
constexpr uint16_t TRACKING_FORM_NEW = 8;

constexpr BIT_FIELD HIGH_BYTE = Bits(15, 8);
constexpr BIT_FIELD LOW_BYTE = Bits(7, 0);

constexpr uint32_t kPbaNumberBytes = sizeof "123456-078";
constexpr uint32_t kBeforeReloadUs = 10;

dovra_status CalculateChecksum(dovra_hw* hw, uint32_t section, uint16_t* checksum) {
    *checksum = DOVRA_NVM_SUM;
    dovra_status status = DOVRA_SUCCESS;
    for (uint32_t i = 0; i < DOVRA_NVM_CHECKSUM && status == DOVRA_SUCCESS; ++i) {
        uint16_t word = 0;
        status = dovra_read_nvm_word(hw, section + i, &word);
        *checksum -= word;
    }
    return status;
}

dovra_status ReadOrTrace(dovra_hw* hw, uint32_t offset, uint16_t* word,
                         const char* function = __builtin_FUNCTION()) {
    return dovra_fail(dovra_read_nvm_word(hw, offset, word), "NVM Read Error", function);
}

dovra_status ReadPbaWordsSingly(dovra_hw* hw, uint16_t* words,
                                const char* function = __builtin_FUNCTION()) {
    const dovra_status status = ReadOrTrace(hw, NVM_PBA, &words[0], function);
    return status != DOVRA_SUCCESS ? status : ReadOrTrace(hw, NVM_PBA + 1, &words[1], function);
}

dovra_status ReadPbaBlockLength(dovra_hw* hw, uint16_t block, uint16_t* length,
                                const char* function = __builtin_FUNCTION()) {
    const dovra_status status = ReadOrTrace(hw, block, length, function);
    if (status != DOVRA_SUCCESS || !dovra_is_nvm_word_unset(*length)) return status;
    return dovra_fail(DOVRA_FAIL_PBA_SECTION, "NVM PBA number section invalid length", function);
}

// The length word gives way to the terminating zero.
uint32_t TextBytesOfBlock(uint16_t block_words) { return 2 * uint32_t{block_words} - 1; }

dovra_status Fetch(dovra_hw* hw, const uint16_t* image, uint32_t image_words, uint16_t offset,
                   uint16_t count, uint16_t* words) {
    if (image == nullptr) return dovra_read_nvm(hw, offset, count, words);
    if (uint32_t{offset} + count > image_words) return DOVRA_FAIL_PARAM;
    std::copy_n(image + offset, count, words);
    return DOVRA_SUCCESS;
}

dovra_status Store(dovra_hw* hw, uint16_t* image, uint32_t image_words, uint16_t offset,
                   uint16_t count, uint16_t* words) {
    if (image == nullptr) return dovra_write_nvm(hw, offset, count, words);
    if (uint32_t{offset} + count > image_words) return DOVRA_FAIL_PARAM;
    std::copy_n(words, count, image + offset);
    return DOVRA_SUCCESS;
}

// A PBA block may not take an image's last word.
uint32_t WordsForBlock(uint32_t image_words) { return image_words - 1; }

// A number that does not fit is refused before any of it is stored.
dovra_status CheckPlaceOfPba(const dovra_hw* hw, const uint16_t* image, uint32_t image_words,
                             const dovra_pba& pba) {
    const bool is_string = pba.word[0] == DOVRA_PBA_IS_STRING;
    if (is_string && pba.pba_block == nullptr) return DOVRA_FAIL_PARAM;
    const uint16_t length = is_string ? pba.pba_block[0] : 0;
    if (image == nullptr) {
        return is_string ? dovra_check_nvm_bounds(hw, pba.word[1], length) : DOVRA_SUCCESS;
    }
    const bool fits = image_words >= NVM_PBA + NVM_PBA_WORDS &&
                      (!is_string || uint32_t{pba.word[1]} + length <= WordsForBlock(image_words));
    return fits ? DOVRA_SUCCESS : DOVRA_FAIL_PARAM;
}

uint16_t WordOrZero(dovra_hw* hw, uint32_t offset) {
    uint16_t word = 0;
    (void)dovra_read_nvm_word(hw, offset, &word);
    return word;
}

void ReadOptionRomVersion(dovra_hw* hw, dovra_fw_version* version) {
    const uint16_t block = WordOrZero(hw, NVM_OPTION_ROM_POINTER);
    if (dovra_is_nvm_word_unset(block)) return;
    const uint16_t low = WordOrZero(hw, block + OPTION_ROM_VERSION_LOW);
    const uint16_t high = WordOrZero(hw, block + OPTION_ROM_VERSION_HIGH);
    if (dovra_is_nvm_word_unset(low) || dovra_is_nvm_word_unset(high)) return;
    version->option_rom_valid = true;
    version->option_rom_major = GetBits(high, HIGH_BYTE);
    version->option_rom_build = GetBits(high, LOW_BYTE) << 8 | GetBits(low, HIGH_BYTE);
    version->option_rom_patch = GetBits(low, LOW_BYTE);
}

// The minor version is two decimal digits, which stand one digit higher in older images.
uint16_t DecimalMinor(uint16_t word) {
    const uint16_t digits =
        GetBits(word, GetBits(word, VERSION_THIRD_DIGIT) != 0 ? VERSION_MINOR : LOW_BYTE);
    return digits / 16 * 10 + digits % 16;
}

}  // namespace

dovra_status dovra_validate_nvm_section(dovra_hw* hw, uint32_t offset, const char* function) {
    uint16_t checksum = 0;
    uint16_t stored = 0;
    dovra_status status = CalculateChecksum(hw, offset, &checksum);
    if (status == DOVRA_SUCCESS) {
        status = dovra_read_nvm_word(hw, offset + DOVRA_NVM_CHECKSUM, &stored);
    }
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error", function);
    return stored == checksum ? DOVRA_SUCCESS
                              : dovra_fail(DOVRA_FAIL_NVM, "NVM Checksum Invalid", function);
}

dovra_status dovra_seal_nvm_section(dovra_hw* hw, uint32_t offset, const char* function) {
    constexpr char kReadError[] = "NVM Read Error while updating checksum.";
    const auto calculate = [&](dovra_hw*, uint16_t* checksum) {
        return dovra_fail(CalculateChecksum(hw, offset, checksum), kReadError, function);
    };
    const auto write = [&](dovra_hw*, uint32_t word, uint16_t checksum) {
        return dovra_fail(dovra_write_nvm(hw, word, 1, &checksum),
                          "NVM Write Error while updating checksum.", function);
    };
    const auto read = [&](dovra_hw*, uint32_t word, uint16_t* stored) {
        return dovra_fail(dovra_read_nvm_word(hw, word, stored), kReadError, function);
    };
    return _VekSealEeprom(hw, offset + DOVRA_NVM_CHECKSUM, calculate, write, read, DOVRA_FAIL_NVM);
}

dovra_status dovra_validate_nvm_checksum_generic(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_validate_nvm_section(hw, 0);
}

dovra_status dovra_update_nvm_checksum_generic(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_seal_nvm_section(hw, 0);
}

void dovra_reload_nvm_generic(dovra_hw* hw) {
    VekTraceEntry();
    VekDelayMicroseconds(kBeforeReloadUs);
    dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_RELOAD_NVM);
    dovra_flush(hw);
}

dovra_status dovra_read_pba_string_generic(dovra_hw* hw, uint8_t* text, uint32_t size) {
    VekTraceEntry();
    if (hw->mac.type >= dovra_K461 && !dovra_get_flash_presence_k461(hw)) {
        return dovra_fail(DOVRA_FAIL_PBA_SECTION, "Flashless no PBA string");
    }
    if (text == nullptr) return dovra_fail(DOVRA_FAIL_ARGUMENT, "PBA string buffer was null");
    uint16_t pba[NVM_PBA_WORDS] = {};
    dovra_status status = ReadPbaWordsSingly(hw, pba);
    if (status != DOVRA_SUCCESS) return status;

    if (pba[0] != DOVRA_PBA_IS_STRING) {
        dovra_trace("NVM PBA number is not stored as string");
        if (size < kPbaNumberBytes)
            return dovra_fail(DOVRA_FAIL_NO_SPACE, "PBA string buffer too small");
        std::snprintf(reinterpret_cast<char*>(text), kPbaNumberBytes, "%04X%02X-0%02X", pba[0],
                      static_cast<uint8_t>(pba[1] >> 8), static_cast<uint8_t>(pba[1]));
        return DOVRA_SUCCESS;
    }

    uint16_t length = 0;
    status = ReadPbaBlockLength(hw, pba[1], &length);
    if (status != DOVRA_SUCCESS) return status;
    if (size < TextBytesOfBlock(length))
        return dovra_fail(DOVRA_FAIL_NO_SPACE, "PBA string buffer too small");
    for (uint32_t i = 1; i < length; ++i) {
        uint16_t word = 0;
        status = ReadOrTrace(hw, pba[1] + i, &word);
        if (status != DOVRA_SUCCESS) break;
        *text++ = GetBits(word, HIGH_BYTE);
        *text++ = GetBits(word, LOW_BYTE);
    }
    *text = 0;
    return status;
}

dovra_status dovra_read_pba_length_generic(dovra_hw* hw, uint32_t* length) {
    VekTraceEntry();
    if (length == nullptr) return dovra_fail(DOVRA_FAIL_ARGUMENT, "PBA buffer size was null");
    uint16_t pba[NVM_PBA_WORDS] = {};
    dovra_status status = ReadPbaWordsSingly(hw, pba);
    if (status != DOVRA_SUCCESS) return status;
    if (pba[0] != DOVRA_PBA_IS_STRING) {
        *length = kPbaNumberBytes;
        return DOVRA_SUCCESS;
    }
    uint16_t block_words = 0;
    status = ReadPbaBlockLength(hw, pba[1], &block_words);
    if (status == DOVRA_SUCCESS) *length = TextBytesOfBlock(block_words);
    return status;
}

dovra_status dovra_read_pba_num_generic(dovra_hw* hw, uint32_t* number) {
    VekTraceEntry();
    uint16_t high = 0;
    uint16_t low = 0;
    dovra_status status = ReadOrTrace(hw, NVM_PBA, &high);
    if (status != DOVRA_SUCCESS) return status;
    if (high == DOVRA_PBA_IS_STRING)
        return dovra_fail(DOVRA_FAIL_NOT_SUPPORTED, "NVM Not Supported");
    status = ReadOrTrace(hw, NVM_PBA + 1, &low);
    if (status == DOVRA_SUCCESS) *number = uint32_t{high} << 16 | low;
    return status;
}

dovra_status dovra_get_pba_block_size(dovra_hw* hw, const uint16_t* image, uint32_t image_words,
                                      uint16_t* size) {
    VekTraceEntry();
    uint16_t pba[NVM_PBA_WORDS] = {};
    dovra_status status = Fetch(hw, image, image_words, NVM_PBA, NVM_PBA_WORDS, pba);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t length = 0;
    if (pba[0] == DOVRA_PBA_IS_STRING) {
        status = Fetch(hw, image, image_words, pba[1], 1, &length);
        if (status != DOVRA_SUCCESS) return status;
        if (dovra_is_nvm_word_unset(length)) return DOVRA_FAIL_PBA_SECTION;
    }
    if (size != nullptr) *size = length;
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_pba_block(dovra_hw* hw, const uint16_t* image, uint32_t image_words,
                                  uint16_t max_block_words, dovra_pba* pba) {
    VekTraceEntry();
    if (pba == nullptr) return DOVRA_FAIL_PARAM;
    dovra_status status = Fetch(hw, image, image_words, NVM_PBA, NVM_PBA_WORDS, pba->word);
    if (status != DOVRA_SUCCESS || pba->word[0] != DOVRA_PBA_IS_STRING) return status;
    if (pba->pba_block == nullptr) return DOVRA_FAIL_PARAM;
    uint16_t size = 0;
    status = dovra_get_pba_block_size(hw, image, image_words, &size);
    if (status != DOVRA_SUCCESS) return status;
    if (size > max_block_words) return DOVRA_FAIL_PARAM;
    return Fetch(hw, image, WordsForBlock(image_words), pba->word[1], size, pba->pba_block);
}

dovra_status dovra_write_pba_block(dovra_hw* hw, uint16_t* image, uint32_t image_words,
                                   const dovra_pba* pba) {
    VekTraceEntry();
    if (pba == nullptr) return DOVRA_FAIL_PARAM;
    dovra_status status = CheckPlaceOfPba(hw, image, image_words, *pba);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t words[] = {pba->word[0], pba->word[1]};
    status = Store(hw, image, image_words, NVM_PBA, NVM_PBA_WORDS, words);
    if (status != DOVRA_SUCCESS || pba->word[0] != DOVRA_PBA_IS_STRING) return status;
    return Store(hw, image, WordsForBlock(image_words), pba->word[1], pba->pba_block[0],
                 pba->pba_block);
}

void dovra_get_fw_version(dovra_hw* hw, dovra_fw_version* version) {
    VekTraceEntry();
    *version = {};
    const dovra_mac_type type = hw->mac.type;
    if (type < dovra_K365 || type > dovra_K462) return;
    if (type == dovra_K462 || (type == dovra_K461 && !dovra_get_flash_presence_k461(hw))) {
        (void)dovra_read_invm_version(hw, version);
        return;
    }

    const uint16_t second = WordOrZero(hw, NVM_TRACKING_SECOND);
    const uint16_t form = GetBits(second, TRACKING_FORM);
    const bool has_option_rom = type == dovra_K475 || type == dovra_K461;
    if (has_option_rom) ReadOptionRomVersion(hw, version);

    const uint16_t word = WordOrZero(hw, NVM_VERSION);
    version->image_major = GetBits(word, VERSION_MAJOR);
    if (has_option_rom || form == TRACKING_FORM_NEW) {
        version->image_minor = DecimalMinor(word);
    } else {
        version->image_minor = GetBits(word, VERSION_MINOR);
        version->image_build = GetBits(word, VERSION_BUILD);
    }

    if (form > TRACKING_FORM_NEW) return;
    const uint32_t first = WordOrZero(hw, NVM_TRACKING_FIRST);
    version->etrack_id =
        form == TRACKING_FORM_NEW ? uint32_t{second} << 16 | first : first << 16 | second;
}
