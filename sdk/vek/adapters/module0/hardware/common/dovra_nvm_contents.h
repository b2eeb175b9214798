// What the NVM of every 1 GbE controller holds: checksum, board (PBA) number and versions.
// All words go through nvm.ops. Where a routine takes an `image` of `image_words` words, it works
// on that; null means the adapter's own NVM.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint16_t DOVRA_NVM_COMPATIBILITY = 0x03;
constexpr uint16_t DOVRA_NVM_LED_DEFAULTS = 0x04;
constexpr uint16_t DOVRA_NVM_INIT_CONTROL_2 = 0x0F;
constexpr uint16_t DOVRA_NVM_ALTERNATE_ADDRESS_POINTER = 0x37;
constexpr uint16_t DOVRA_NVM_CHECKSUM = 0x3F;  // makes words 0 to 0x3F add up to DOVRA_NVM_SUM
constexpr uint16_t DOVRA_NVM_SUM = 0xBABA;

// Where a port's own words begin, on a controller that has a section for each.
constexpr uint32_t dovra_nvm_section_of_port(uint32_t function) {
    return function == 0 ? 0 : 0x40 * (function + 1);
}

// In the first PBA word: the second one points to a block of a length word and text.
constexpr uint16_t DOVRA_PBA_IS_STRING = 0xFAFA;

struct dovra_pba {
    uint16_t word[2];
    uint16_t* pba_block;  // the caller's; its first word is its length, that word included
};

struct dovra_fw_version {
    uint32_t etrack_id;
    uint16_t image_major;
    uint16_t image_minor;
    uint16_t image_build;
    uint8_t invm_major;
    uint8_t invm_minor;
    uint8_t invm_image_type;
    bool option_rom_valid;
    uint16_t option_rom_major;
    uint16_t option_rom_build;
    uint16_t option_rom_patch;
};

dovra_status dovra_validate_nvm_checksum_generic(dovra_hw* hw);
dovra_status dovra_update_nvm_checksum_generic(dovra_hw* hw);
// The same for the 64 words from `offset` on, with the caller's name in the messages.
dovra_status dovra_validate_nvm_section(dovra_hw* hw, uint32_t offset,
                                        const char* function = __builtin_FUNCTION());
dovra_status dovra_seal_nvm_section(dovra_hw* hw, uint32_t offset,
                                    const char* function = __builtin_FUNCTION());
void dovra_reload_nvm_generic(dovra_hw* hw);

// `size` and *length count bytes, with the terminating zero.
dovra_status dovra_read_pba_string_generic(dovra_hw* hw, uint8_t* text, uint32_t size);
dovra_status dovra_read_pba_length_generic(dovra_hw* hw, uint32_t* length);
dovra_status dovra_read_pba_num_generic(dovra_hw* hw, uint32_t* number);
// Words; 0 for a board number without a block. `size` may be null.
dovra_status dovra_get_pba_block_size(dovra_hw* hw, const uint16_t* image, uint32_t image_words,
                                      uint16_t* size);
dovra_status dovra_read_pba_block(dovra_hw* hw, const uint16_t* image, uint32_t image_words,
                                  uint16_t max_block_words, dovra_pba* pba);
// The two words are stored first, also when the block is then refused.
dovra_status dovra_write_pba_block(dovra_hw* hw, uint16_t* image, uint32_t image_words,
                                   const dovra_pba* pba);

// All zeros before the K365. A word that cannot be read counts as 0.
void dovra_get_fw_version(dovra_hw* hw, dovra_fw_version* version);
