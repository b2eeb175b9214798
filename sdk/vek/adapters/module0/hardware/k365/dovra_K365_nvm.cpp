/*
 * Checks and renews the NVM checksums of ports with one section or four, looks up protected
 * blocks, and supplies the default LED word. The checksum functions of a type decide how many
 * sections there are and pass a function for one section to ForEachSection, which runs it port by
 * port. The protected-block functions differ only in the table they hand to LookUp. Everything
 * reaches the NVM through the given dovra_hw, and no state is kept here between calls.
 */
#include "module0/hardware/k365/dovra_K365_nvm.h"

#include <span>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_protected_blocks.h"
#include "module0/hardware/dovra_api.h"

namespace {

// When this bit is clear, only the first port's section is taken to have a checksum.
constexpr uint16_t COMPATIBILITY_FOUR_CHECKSUMS = 0x8000;

constexpr uint32_t kPorts = 4;
constexpr uint16_t kUsualLeds = 0x8911;
constexpr uint16_t kUsualSerdesLeds = 0x1118;

// Offset, kind, is a pointer, offset in the section, size, mask.
// clang-format off
constexpr dovra_protected_block kBlocksOfK366[] = {
    {0x00, 0x0001, false, 0, 3, 0xFFFF, nullptr},
    {0x14, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x24, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x30, 0x0040, false, 0, 7, 0xFFFF, nullptr},
    {0x38, 0x0040, false, 0, 4, 0xFFFF, nullptr},
    {0x37, 0x0002, true, 0, 3, 0xFFFF, nullptr},
    {0x3D, 0x0080, true, 0, 0, 0xFFFF, nullptr},
    {0x14, 0x0100, false, 0, 1, 0x2000, nullptr},
    {0x24, 0x0100, false, 0, 1, 0x2000, nullptr},
    {0x0F, 0x0100, false, 0, 1, 0x0700, nullptr},
    {0x3C, 0x1000, true, 0, 0, 0xFFFF, nullptr},
};

// The sections of the four ports start at 0, 80, C0 and 100, so a block that each port has appears
// four times: 24 comes back as A4, E4 and 124. A mask narrower than FFFF covers only some bits of
// the word; 0480 stands for bits 10 and 7.
constexpr dovra_protected_block kBlocksOfK330[] = {
    {0x000, 0x0001, false, 0, 3, 0xFFFF, nullptr},
    {0x080, 0x0001, false, 0, 3, 0xFFFF, nullptr},
    {0x0C0, 0x0001, false, 0, 3, 0xFFFF, nullptr},
    {0x100, 0x0001, false, 0, 3, 0xFFFF, nullptr},
    {0x024, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x0A4, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x0E4, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x124, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x030, 0x0040, false, 0, 7, 0xFFFF, nullptr},
    {0x038, 0x0040, false, 0, 4, 0xFFFF, nullptr},
    {0x037, 0x0002, true, 0, 12, 0xFFFF, nullptr},
    {0x03D, 0x0080, true, 0, 0, 0xFFFF, nullptr},
    {0x00F, 0x0100, false, 0, 1, 0x0720, nullptr},
    {0x03C, 0x1000, true, 0, 0, 0xFFFF, nullptr},
};
// clang-format on

dovra_status ForEachSection(dovra_hw* hw, uint32_t sections,
                            dovra_status (*work)(dovra_hw* hw, uint16_t offset)) {
    // Stops at the first section that fails and returns its status. Later sections are then
    // neither checked nor written, so an update can end with only some of the checksums renewed.
    dovra_status status = DOVRA_SUCCESS;
    for (uint32_t port = 0; port < sections && status == DOVRA_SUCCESS; ++port)
        status = work(hw, dovra_nvm_section_of_port(port));
    return status;
}

dovra_status LookUp(dovra_hw* hw, std::span<const dovra_protected_block> table,
                    dovra_protected_block* blocks, uint16_t* count, uint32_t kinds,
                    const uint16_t* image, uint32_t image_words) {
    // Only the count is checked here; the other arguments go on to the common lookup as they are.
    if (count == nullptr) return DOVRA_FAIL_ARGUMENT;
    return dovra_get_protected_blocks_from_table(hw, table.data(), table.size(), blocks, count,
                                                 kinds, image, image_words);
}

}  // namespace

// Has the signature that ForEachSection takes, so it serves both as a function for one section and
// as the step for all of them.
dovra_status dovra_validate_nvm_checksum_with_offset(dovra_hw* hw, uint16_t offset) {
    VekTraceEntry();
    return dovra_validate_nvm_section(hw, offset);
}

dovra_status dovra_update_nvm_checksum_with_offset(dovra_hw* hw, uint16_t offset) {
    VekTraceEntry();
    return dovra_seal_nvm_section(hw, offset);
}

dovra_status dovra_validate_nvm_checksum_K330(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_COMPATIBILITY, &word);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error");
    // A word with the top bit set, such as 8000, has four sections checked, and one without it has
    // only the first.
    return ForEachSection(hw, word & COMPATIBILITY_FOUR_CHECKSUMS ? kPorts : 1,
                          dovra_validate_nvm_checksum_with_offset);
}

// Leaves an NVM with four checksums whatever it had before: the bit is set if need be, and then
// all sections are sealed.
dovra_status dovra_update_nvm_checksum_K330(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_COMPATIBILITY, &word);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "NVM Read Error while updating checksum compatibility bit.");
    // The bit is written before the checksums are made, so that a checksum covering this word
    // includes its new value. If the write fails, no checksum has been touched. An NVM that
    // already has the bit is spared the write.
    if ((word & COMPATIBILITY_FOUR_CHECKSUMS) == 0) {
        word |= COMPATIBILITY_FOUR_CHECKSUMS;
        status = dovra_write_nvm(hw, DOVRA_NVM_COMPATIBILITY, 1, &word);
        if (status != DOVRA_SUCCESS)
            return dovra_fail(status, "NVM Write Error while updating checksum compatibility bit.");
    }
    return ForEachSection(hw, kPorts, dovra_update_nvm_checksum_with_offset);
}

// This type always has four sections, so unlike the K330 variant it does not read the
// compatibility word first.
dovra_status dovra_validate_nvm_checksum_k475(dovra_hw* hw) {
    VekTraceEntry();
    return ForEachSection(hw, kPorts, dovra_validate_nvm_checksum_with_offset);
}

// The compatibility word is neither read nor changed here.
dovra_status dovra_update_nvm_checksum_k475(dovra_hw* hw) {
    VekTraceEntry();
    return ForEachSection(hw, kPorts, dovra_update_nvm_checksum_with_offset);
}

dovra_status dovra_get_protected_blocks_K366(dovra_hw* hw, dovra_protected_block* blocks,
                                             uint16_t* count, uint32_t kinds, const uint16_t* image,
                                             uint32_t image_words) {
    VekTraceEntry();
    return LookUp(hw, kBlocksOfK366, blocks, count, kinds, image, image_words);
}

dovra_status dovra_get_protected_blocks_K330(dovra_hw* hw, dovra_protected_block* blocks,
                                             uint16_t* count, uint32_t kinds, const uint16_t* image,
                                             uint32_t image_words) {
    VekTraceEntry();
    return LookUp(hw, kBlocksOfK330, blocks, count, kinds, image, image_words);
}

// Fills in a usable word even when the read fails, but still returns the failure, so a caller may
// go on with the default or report the error.
dovra_status dovra_valid_led_default_K365(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_LED_DEFAULTS, word);
    // The status is tested first, so the word is not judged after a failed read. The choice goes
    // by the media type alone: 1118 for a SerDes and 8911 for anything else, including a copper
    // port that uses SGMII.
    if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(*word))
        *word = hw->phy.media_type == dovra_media_serdes ? kUsualSerdesLeds : kUsualLeds;
    return status;
}
