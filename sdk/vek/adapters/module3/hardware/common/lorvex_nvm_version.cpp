/*
 * Gathers the version words of the EEPROM and the PHY into one structure. A failed read becomes
 * 0xFFFF instead of an error, so the caller gets fields of all ones and no status. The generation
 * decides which words give the NVM and image versions; the option ROM comes last because its
 * section may be absent.
 */
#include "module3/hardware/common/lorvex_nvm_version.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"

namespace {

constexpr uint32_t OPTION_ROM_POINTER = 0x17;
constexpr uint32_t OPTION_ROM_VERSION = 0x83;  // two words of its section
constexpr uint32_t NVM_VERSION = 0x18;
constexpr uint32_t NVM_VERSION_V128 = 0x2A;
constexpr uint32_t IMAGE_VERSION = 0x19;
constexpr uint32_t OEM_VERSION = 0x29;
constexpr uint32_t OEM_RELEASE = 0x2A;
constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_MINOR = Bits(11, 4);
constexpr BIT_FIELD VERSION_ID = Bits(3, 0);
constexpr uint32_t ETRACK_ID = 0x2D;  // two words
constexpr uint16_t ETRACK_SECOND_WORD_IS_HIGH = 1u << 15;

constexpr uint16_t kUnreadable = 0xFFFF;

// The status can be dropped because the word is preset: a read that stores nothing leaves 0xFFFF.
uint16_t Word(lorvex_hw* hw, uint32_t offset) {
    uint16_t word = kUnreadable;
    (void)lorvex_read_word(hw, offset, &word);
    return word;
}

// The minor number has 8 bits, the others 4: 0x1234 gives 1, 0x23 and 4.
void Split(uint16_t word, uint8_t* major, uint16_t* minor, uint8_t* id) {
    *major = GetBits(word, VERSION_MAJOR);
    *minor = GetBits(word, VERSION_MINOR);
    *id = GetBits(word, VERSION_ID);
}

// Decides about the NVM version in word 0x18 as well as the image version.
bool HasImageVersion(lorvex_mac_type type) {
    return type == lorvex_mac_V344 || type == lorvex_mac_V345 || type == lorvex_mac_V345EM_x ||
           type == lorvex_mac_V345EM_a;
}

}  // namespace

void lorvex_get_nvm_version(lorvex_hw* hw, lorvex_nvm_version* version) {
    VekTraceEntry();
    *version = {};
    const uint32_t first = Word(hw, ETRACK_ID);
    const uint32_t second = Word(hw, ETRACK_ID + 1);
    // The flag stays in the result: words 1 and 0x8002 give 0x80020001, while 1 and 2 give
    // 0x00010002.
    version->etrack_id =
        second & ETRACK_SECOND_WORD_IS_HIGH ? second << 16 | first : first << 16 | second;

    if (hw->mac.type == lorvex_mac_V128) {
        Split(Word(hw, NVM_VERSION_V128), &version->nvm_major, &version->nvm_minor,
              &version->nvm_id);
    } else if (HasImageVersion(hw->mac.type)) {
        Split(Word(hw, NVM_VERSION), &version->nvm_major, &version->nvm_minor, &version->nvm_id);
        Split(Word(hw, IMAGE_VERSION), &version->image_major, &version->image_minor,
              &version->image_id);
    }

    const uint16_t oem = Word(hw, OEM_VERSION);
    version->oem_major = GetBits(oem, VERSION_MAJOR);
    // The OEM minor number sits in the lowest 4 bits, unlike in Split: 0x9ABC gives 9 and 0xC.
    version->oem_minor = GetBits(oem, VERSION_ID);
    version->oem_release = Word(hw, OEM_RELEASE);

    uint16_t phy = 0;
    if (lorvex_get_phy_firmware_version(hw, &phy) != LORVEX_SUCCESS) phy = kUnreadable;
    version->phy_firmware_major = phy >> 8;
    version->phy_firmware_minor = static_cast<uint8_t>(phy);

    const uint16_t section = Word(hw, OPTION_ROM_POINTER);
    // The option ROM fields then keep the zeros from the start.
    if (lorvex_is_pointer_unset(section)) return;
    const uint16_t high = Word(hw, section + OPTION_ROM_VERSION);
    const uint16_t low = Word(hw, section + OPTION_ROM_VERSION + 1);
    version->option_rom_present = high != 0 && low != 0;
    version->option_rom_major = high >> 8;
    // The build number spans both words: 0x0102 and 0x0304 give major 1, build 0x0203 and patch 4.
    // The cast drops the major number.
    version->option_rom_build = static_cast<uint16_t>(high << 8 | low >> 8);
    version->option_rom_patch = static_cast<uint8_t>(low);
}
