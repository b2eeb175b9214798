/*
 * Keeps the NVM of a chipset LAN in two flash banks, one of them valid at a time, with a shadow
 * RAM in front. Writes stay in the shadow RAM, and reads take the modified words from there and
 * the others from the valid bank. An update completes the checksum and then moves everything into
 * the other bank: erase, copy, compare, mark the new bank valid, mark the old one invalid, and
 * only then forget the shadow words. The initialisation must run first, since it places the banks
 * and installs the operations, which differ for dovra_zwb_rqk because it is accessed in dwords.
 */
#include "module0/hardware/qxv8lan/dovra_qxv8lan_nvm.h"

#include <algorithm>
#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"

namespace {

constexpr uint32_t RQK_FLASH_REGISTERS = 0xE000;

constexpr uint16_t NVM_COMPATIBILITY_CHECKSUM_VALID = 0x0001;  // from the DMK on
constexpr uint16_t NVM_INITIALISATION = 0x19;
constexpr uint16_t NVM_INITIALISATION_CHECKSUM_VALID = 0x0040;  // before the DMK

// Programming only clears bits, so a signature goes from "being written" to "valid" to 0.
constexpr uint32_t NVM_SIGNATURE = 0x13;
constexpr BIT_FIELD NVM_SIGNATURE_STATE = Bits(15, 14);
// Clearing bit 14 alone turns 3, binary 11, into 2, binary 10, with no erase needed.
constexpr BIT_FIELD NVM_SIGNATURE_UNFINISHED = Bits(14, 14);
constexpr uint32_t SIGNATURE_BEING_WRITTEN = 3;
constexpr uint32_t SIGNATURE_VALID = 2;

constexpr BIT_FIELD PAIR_HIGH_BYTE = Bits(31, 24);
constexpr BIT_FIELD HIGH_WORD = Bits(31, 16);
constexpr BIT_FIELD LOW_WORD = Bits(15, 0);
constexpr BIT_FIELD HIGH_BYTE = Bits(15, 8);
constexpr BIT_FIELD LOW_BYTE = Bits(7, 0);

constexpr uint16_t kUsualLedCodes = 0x1981;
constexpr uint32_t kBeforeWriteUs = 100;
constexpr uint32_t kAfterReloadMs = 10;
constexpr uint32_t kSignatureLooks = 3;  // before the write, behind it, and behind a second one

// Banks are named by the offset of their first word.
uint32_t BaseOf(const dovra_hw* hw, uint32_t bank) {
    return bank != 0 ? hw->nvm.flash_bank_size : 0;
}

// The state bits are in the high byte of the word, which is the second of its two bytes: for base
// 0 that is 2 * 0x13 + 1 = 0x27.
uint32_t SignatureByteOf(uint32_t base) { return 2 * (base + NVM_SIGNATURE) + 1; }

const dovra_shadow_word& Shadow(const dovra_hw* hw, uint32_t word) {
    return hw->dev_spec.qxv8lan.shadow_ram[word];
}

// The modified mark is what decides between shadow and flash, so clearing it makes reads go to the
// flash again.
void ClearShadowRam(dovra_hw* hw) {
    std::ranges::fill(hw->dev_spec.qxv8lan.shadow_ram, dovra_shadow_word{0xFFFF, false});
}

// Only the high byte of *word is sure to be the flash's.
dovra_status ReadSignature(dovra_hw* hw, uint32_t base, uint16_t* word) {
    if (hw->mac.type == dovra_zwb_rqk) {
        uint32_t pair = 0;
        // This read starts at the signature word itself, which therefore arrives in the low half.
        // The accesses through kSignaturePair start one word earlier and find it in the high half.
        const dovra_status status = dovra_read_flash_dword_qxv8lan(hw, base + NVM_SIGNATURE, &pair);
        *word = static_cast<uint16_t>(GetBits(pair, LOW_WORD));
        return status;
    }
    uint8_t byte = 0;
    const dovra_status status = dovra_read_flash_byte_qxv8lan(hw, SignatureByteOf(base), &byte);
    *word = PutBits(uint16_t{0}, HIGH_BYTE, byte);
    return status;
}

// A flash without a signature is used from bank 0. One whose signature cannot be read is not used
// at all: bank 0 may hold an outdated image, and an update would erase the only valid one.
dovra_status ChooseBank(dovra_hw* hw, uint32_t* bank, const char* function) {
    bool none_valid = false;
    const dovra_status status = dovra_valid_nvm_bank_detect_qxv8lan(hw, bank, &none_valid);
    // none_valid is set only after both signatures were read and neither was valid, and *bank is 0
    // by then. A failed read leaves it false, so its status goes to the caller.
    if (!none_valid) return status;
    dovra_trace("Could not detect valid bank, assuming bank 0", function);
    return DOVRA_SUCCESS;
}

// ---- Reading

dovra_status ReadWord(dovra_hw* hw, uint32_t base, uint32_t offset, uint16_t* word) {
    if (!Shadow(hw, offset).modified) return dovra_read_flash_word_qxv8lan(hw, base + offset, word);
    *word = Shadow(hw, offset).value;
    return DOVRA_SUCCESS;
}

// Stops at the first word that fails; the words before it have already been stored.
dovra_status ReadWords(dovra_hw* hw, uint32_t base, uint32_t offset, uint32_t count,
                       uint16_t* words) {
    for (uint32_t i = 0; i < count; ++i) {
        const dovra_status status = ReadWord(hw, base, offset + i, &words[i]);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

// The words `offset` and `offset` + 1 as the flash has them in `pair`, with the written ones
// instead.
uint32_t WithShadowWords(const dovra_hw* hw, uint32_t offset, uint32_t pair) {
    if (Shadow(hw, offset).modified) pair = PutBits(pair, LOW_WORD, Shadow(hw, offset).value);
    if (Shadow(hw, offset + 1).modified)
        pair = PutBits(pair, HIGH_WORD, Shadow(hw, offset + 1).value);
    return pair;
}

dovra_status ReadHalfOfDword(dovra_hw* hw, uint32_t base, uint32_t offset, uint16_t* word) {
    if (Shadow(hw, offset).modified) {
        *word = Shadow(hw, offset).value;
        return DOVRA_SUCCESS;
    }
    // The dword is fetched from an even place, and the half that was asked for is picked out. For
    // place 5, the dword at 4 is read and its high word taken; for place 4, the low word of the
    // same dword.
    const uint32_t place = base + offset;
    uint32_t pair = 0;
    const dovra_status status = dovra_read_flash_dword_qxv8lan(hw, place - place % 2, &pair);
    if (status != DOVRA_SUCCESS) return status;
    *word = static_cast<uint16_t>(GetBits(pair, place % 2 != 0 ? HIGH_WORD : LOW_WORD));
    return DOVRA_SUCCESS;
}

dovra_status ReadDwords(dovra_hw* hw, uint32_t base, uint32_t offset, uint32_t count,
                        uint16_t* words) {
    // A count of 5 takes two rounds here and leaves one word for ReadHalfOfDword.
    for (; count >= 2; count -= 2, offset += 2, words += 2) {
        uint32_t pair = 0;
        // If both words were written, the flash is not read at all, and the 0 in pair is replaced
        // completely.
        if (!Shadow(hw, offset).modified || !Shadow(hw, offset + 1).modified) {
            const dovra_status status = dovra_read_flash_dword_qxv8lan(hw, base + offset, &pair);
            if (status != DOVRA_SUCCESS) return status;
        }
        pair = WithShadowWords(hw, offset, pair);
        words[0] = static_cast<uint16_t>(GetBits(pair, LOW_WORD));
        words[1] = static_cast<uint16_t>(GetBits(pair, HIGH_WORD));
    }
    return count != 0 ? ReadHalfOfDword(hw, base, offset, words) : DOVRA_SUCCESS;
}

// The default argument yields the name of the calling operation, so messages name that one and not
// this helper. `read` decides between word and dword access; the rest is the same for both.
dovra_status ReadValidBank(dovra_hw* hw, decltype(ReadWords) read, uint16_t offset, uint16_t count,
                           uint16_t* words, const char* function = __builtin_FUNCTION()) {
    // Checked before the acquire, so this return owes no release. From the acquire on, there is a
    // single way out, through the release.
    dovra_status status = dovra_check_nvm_bounds(hw, offset, count, function);
    if (status != DOVRA_SUCCESS) return status;
    (void)hw->nvm.ops.acquire(hw);
    uint32_t bank = 0;
    status = ChooseBank(hw, &bank, function);
    if (status == DOVRA_SUCCESS) status = read(hw, BaseOf(hw, bank), offset, count, words);
    hw->nvm.ops.release(hw);
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: NVM read error: %d\n", function,
                           status);
}

// ---- Changing banks

dovra_status WriteByte(dovra_hw* hw, uint32_t offset, uint16_t byte) {
    return dovra_retry_write_flash_byte_qxv8lan(hw, offset, static_cast<uint8_t>(byte));
}

// Builds the new bank word by word from the old one, with the shadow words merged in by ReadWord.
// Each word goes out as two bytes, the low one at the even address.
dovra_status CopyInBytes(dovra_hw* hw, uint32_t old_base, uint32_t new_base) {
    for (uint32_t i = 0; i < hw->nvm.word_size; ++i) {
        uint16_t word = 0;
        dovra_status status = ReadWord(hw, old_base, i, &word);
        if (status != DOVRA_SUCCESS) return status;
        // Whatever state the old signature had, the copy gets 3, which does not count as valid. A
        // copy that is cut short is therefore never chosen by its signature.
        if (i == NVM_SIGNATURE) word = PutBits(word, NVM_SIGNATURE_STATE, SIGNATURE_BEING_WRITTEN);

        VekDelayMicroseconds(kBeforeWriteUs);
        status = WriteByte(hw, 2 * (new_base + i), GetBits(word, LOW_BYTE));
        if (status != DOVRA_SUCCESS) return status;
        VekDelayMicroseconds(kBeforeWriteUs);
        status = WriteByte(hw, 2 * (new_base + i) + 1, GetBits(word, HIGH_BYTE));
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

// The signature is the high word of its pair.
constexpr uint32_t kSignaturePair = NVM_SIGNATURE - 1;

// `field` counts from bit 0 of the signature word, not of the pair. Clearing
// NVM_SIGNATURE_UNFINISHED in 0xC000'1234 takes the high word from 0xC000 to 0x8000 and gives
// 0x8000'1234.
uint32_t WithSignatureBits(uint32_t pair, BIT_FIELD field, uint32_t bits) {
    return PutBits(pair, HIGH_WORD, PutBits(GetBits(pair, HIGH_WORD), field, bits));
}

// Does the work of CopyInBytes for parts that are written in dwords. Both must produce what
// CompareWithCopy expects, so a change to the merged content belongs in all three.
dovra_status CopyInDwords(dovra_hw* hw, uint32_t old_base, uint32_t new_base) {
    for (uint32_t i = 0; i < hw->nvm.word_size; i += 2) {
        uint32_t pair = 0;
        dovra_status status = dovra_read_flash_dword_qxv8lan(hw, old_base + i, &pair);
        if (status != DOVRA_SUCCESS) return status;
        pair = WithShadowWords(hw, i, pair);
        if (i == kSignaturePair)
            pair = WithSignatureBits(pair, NVM_SIGNATURE_STATE, SIGNATURE_BEING_WRITTEN);

        VekDelayMicroseconds(kBeforeWriteUs);
        status = dovra_retry_write_flash_dword_qxv8lan(hw, new_base + i, pair);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

dovra_status ReadPair(dovra_hw* hw, uint32_t place, uint32_t* pair) {
    if (hw->mac.type == dovra_zwb_rqk) return dovra_read_flash_dword_qxv8lan(hw, place, pair);
    // Two word reads are put together in the layout of a dword read, the lower place in the low
    // word, so that the comparison needs only one form.
    uint16_t low = 0;
    uint16_t high = 0;
    dovra_status status = dovra_read_flash_word_qxv8lan(hw, place, &low);
    if (status == DOVRA_SUCCESS) status = dovra_read_flash_word_qxv8lan(hw, place + 1, &high);
    *pair = PutBits(uint32_t{low}, HIGH_WORD, high);
    return status;
}

// A lost access may have left a word out, or sent it to another place.
dovra_status CompareWithCopy(dovra_hw* hw, uint32_t old_base, uint32_t new_base) {
    for (uint32_t i = 0; i < hw->nvm.word_size; i += 2) {
        uint32_t pair = 0;
        uint32_t copy = 0;
        dovra_status status = ReadPair(hw, old_base + i, &pair);
        if (status == DOVRA_SUCCESS) status = ReadPair(hw, new_base + i, &copy);
        if (status != DOVRA_SUCCESS) return status;
        pair = WithShadowWords(hw, i, pair);
        if (i == kSignaturePair)
            pair = WithSignatureBits(pair, NVM_SIGNATURE_STATE, SIGNATURE_BEING_WRITTEN);
        if (copy != pair) return DOVRA_FAIL_NVM;
    }
    return DOVRA_SUCCESS;
}

// `field` lies in the high byte. A part that has missed the write is told again: the old bank must
// stay valid until the new one is, and no longer. What is written is read last, and alone: a write
// whose data are lost programs what the last cycle has read.
dovra_status ClearSignatureBits(dovra_hw* hw, uint32_t base, BIT_FIELD field) {
    const bool is_rqk = hw->mac.type == dovra_zwb_rqk;
    // Success is reported only by a look that finds the bits clear, never by a write alone. For a
    // new bank the first look typically sees 3 and writes, and the second sees 2 and returns. Bits
    // that were clear from the start cost no write.
    for (uint32_t look = 0; look < kSignatureLooks; ++look) {
        uint32_t pair = 0;
        uint16_t word = 0;
        dovra_status status = is_rqk
                                  ? dovra_read_flash_dword_qxv8lan(hw, base + kSignaturePair, &pair)
                                  : ReadSignature(hw, base, &word);
        if (status != DOVRA_SUCCESS) return status;
        // Only the high byte of the word is known here, which is enough, because only that byte is
        // written back.
        if (!is_rqk) pair = PutBits(pair, HIGH_WORD, word);
        const uint32_t cleared = WithSignatureBits(pair, field, 0);
        if (pair == cleared) return DOVRA_SUCCESS;
        status = is_rqk ? dovra_retry_write_flash_dword_qxv8lan(hw, base + kSignaturePair, cleared)
                        : WriteByte(hw, SignatureByteOf(base), GetBits(cleared, PAIR_HIGH_BYTE));
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_FAIL_NVM;
}

// The order is what protects the contents: until the new bank has been compared and marked, the
// old one is not touched, and a failure leaves it valid with the shadow words still waiting for
// another update.
dovra_status ChangeBanks(dovra_hw* hw, decltype(CopyInBytes) copy, const char* function) {
    uint32_t old_bank = 0;
    dovra_status status = ChooseBank(hw, &old_bank, function);
    if (status != DOVRA_SUCCESS) return status;
    // The banks are 0 and 1, so this is always the other one.
    const uint32_t new_bank = 1 - old_bank;
    // Asked before anything is erased, so a refusal leaves both banks as they were.
    if (!dovra_can_erase_flash_bank_alone(hw, new_bank)) return DOVRA_FAIL_NVM;
    status = dovra_erase_flash_bank_qxv8lan(hw, new_bank);
    if (status != DOVRA_SUCCESS) return status;

    status = copy(hw, BaseOf(hw, old_bank), BaseOf(hw, new_bank));
    if (status == DOVRA_SUCCESS)
        status = CompareWithCopy(hw, BaseOf(hw, old_bank), BaseOf(hw, new_bank));
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Flash commit failed.", function);
    // The new bank becomes valid when it is complete, and the old one invalid only after that.
    status = ClearSignatureBits(hw, BaseOf(hw, new_bank), NVM_SIGNATURE_UNFINISHED);
    // Clears the whole high byte, which makes the state 0. Going from 2 to 0 only clears bits, so
    // the old bank needs no erase.
    if (status == DOVRA_SUCCESS) status = ClearSignatureBits(hw, BaseOf(hw, old_bank), HIGH_BYTE);
    // From here on the new bank holds the written words. Clearing earlier would lose them if one
    // of the steps above failed.
    if (status == DOVRA_SUCCESS) ClearShadowRam(hw);
    return status;
}

// The NVM is released on failure as well, but the reload and the wait after it follow only a
// successful change of banks.
dovra_status Commit(dovra_hw* hw, decltype(CopyInBytes) copy, const char* function) {
    (void)hw->nvm.ops.acquire(hw);
    const dovra_status status = ChangeBanks(hw, copy, function);
    hw->nvm.ops.release(hw);
    if (status != DOVRA_SUCCESS) return status;
    hw->nvm.ops.reload(hw);
    VekDelayMilliseconds(kAfterReloadMs);
    return DOVRA_SUCCESS;
}

dovra_status UpdateChecksum(dovra_hw* hw, decltype(CopyInBytes) copy,
                            const char* function = __builtin_FUNCTION()) {
    // The checksum has to be settled before the banks change, because the copy takes the shadow
    // RAM as it is at that moment. If this fails, the flash is not touched.
    dovra_status status = dovra_update_nvm_checksum_generic(hw);
    if (status == DOVRA_SUCCESS && hw->nvm.type == dovra_nvm_platform_flash) {
        status = Commit(hw, copy, function);
    }
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: NVM update error: %d\n", function,
                           status);
}

// ---- The operations

dovra_status dovra_acquire_nvm_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_ignore_mutex_request("acquire");
    return DOVRA_SUCCESS;
}

void dovra_release_nvm_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_ignore_mutex_request("release");
}

dovra_status dovra_read_nvm_qxv8lan(dovra_hw* hw, uint16_t offset, uint16_t count,
                                    uint16_t* words) {
    VekTraceEntry();
    return ReadValidBank(hw, ReadWords, offset, count, words);
}

dovra_status dovra_read_nvm_rqk(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    return ReadValidBank(hw, ReadDwords, offset, count, words);
}

// Changes only the shadow RAM. Reads see the new words at once, but they reach the flash only with
// the next update.
dovra_status dovra_write_nvm_qxv8lan(dovra_hw* hw, uint16_t offset, uint16_t count,
                                     uint16_t* words) {
    VekTraceEntry();
    const dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    if (status != DOVRA_SUCCESS) return status;
    (void)hw->nvm.ops.acquire(hw);
    // A word is marked even if its value is the one already in the flash.
    for (uint32_t i = 0; i < count; ++i)
        hw->dev_spec.qxv8lan.shadow_ram[offset + i] = {words[i], true};
    hw->nvm.ops.release(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_update_nvm_checksum_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    return UpdateChecksum(hw, CopyInBytes);
}

dovra_status dovra_update_nvm_checksum_rqk(dovra_hw* hw) {
    VekTraceEntry();
    return UpdateChecksum(hw, CopyInDwords);
}

// An image may leave the factory without a checksum, and says so. It gets one here.
dovra_status dovra_validate_nvm_checksum_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    // From dovra_zwb_dmk on, the mark is bit 0 of the compatibility word; before that it is bit 6
    // of word 0x19.
    const bool is_late = hw->mac.type >= dovra_zwb_dmk;
    const uint16_t offset = is_late ? DOVRA_NVM_COMPATIBILITY : NVM_INITIALISATION;
    const uint16_t has_checksum =
        is_late ? NVM_COMPATIBILITY_CHECKSUM_VALID : NVM_INITIALISATION_CHECKSUM_VALID;
    uint16_t word = 0;
    dovra_status status = hw->nvm.ops.read(hw, offset, 1, &word);
    if (status == DOVRA_SUCCESS && (word & has_checksum) == 0) {
        // Setting the mark changes a word, and the write alone stays in the shadow RAM, so the
        // update must follow before the checksum is validated. It goes through the installed
        // operations and so uses the access that suits the part.
        word |= has_checksum;
        status = hw->nvm.ops.write(hw, offset, 1, &word);
        if (status == DOVRA_SUCCESS) status = hw->nvm.ops.update(hw);
    }
    return status != DOVRA_SUCCESS ? status : dovra_validate_nvm_checksum_generic(hw);
}

// The region is split into two banks of equal size. The base is in bytes and the bank size in
// 16-bit words: two sectors give each bank one sector, which is QXV_FLASH_REGION_UNIT / 2 words.
void PlaceBanks(dovra_hw* hw, uint32_t first_sector, uint32_t sectors) {
    hw->nvm.flash_base_addr = first_sector * QXV_FLASH_REGION_UNIT;
    hw->nvm.flash_bank_size = sectors * QXV_FLASH_REGION_UNIT / 2 / sizeof(uint16_t);
}

}  // namespace

dovra_status dovra_init_nvm_params_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_info& nvm = hw->nvm;
    const bool is_rqk = hw->mac.type == dovra_zwb_rqk;
    nvm.type = dovra_nvm_platform_flash;
    if (is_rqk) {
        if (hw->hw_addr == nullptr)
            return dovra_fail(DOVRA_FAIL_CONFIG, "ERROR: Flash registers not mapped");
        // The strap field holds the number of sectors less one, so 0 means one sector. The banks
        // start at the beginning of the flash.
        PlaceBanks(hw, 0, GetBits(dovra_read_reg(hw, QXV_STRAPS), QXV_STRAPS_NVM_SECTORS) + 1);
        // On this type the flash registers lie within the MAC's own, so the address is derived
        // here; the other types must have it mapped beforehand.
        hw->flash_address = static_cast<uint8_t*>(hw->hw_addr) + RQK_FLASH_REGISTERS;
    } else {
        if (hw->flash_address == nullptr)
            return dovra_fail(DOVRA_FAIL_CONFIG, "ERROR: Flash registers not mapped");
        const uint32_t region =
            dovra_read_flash_reg32(hw->back, hw->flash_address, QXV_FLASH_REGION);
        const uint32_t first = GetBits(region, QXV_FLASH_REGION_FIRST);
        const uint32_t last = GetBits(region, QXV_FLASH_REGION_LAST);
        // The subtraction below is unsigned: first 5 and last 3 would give 0xFFFF'FFFF sectors
        // instead of an error.
        if (last < first) return DOVRA_FAIL_CONFIG;
        // Both ends belong to the region, so first 1 and last 2 are two sectors.
        PlaceBanks(hw, first, last + 1 - first);
    }
    // Never more than the shadow RAM has entries, since the copy loops use their word number as an
    // index into it. A larger bank is used only in its first part.
    nvm.word_size = static_cast<uint16_t>(
        std::min<size_t>(std::size(hw->dev_spec.qxv8lan.shadow_ram), nvm.flash_bank_size));
    ClearShadowRam(hw);
    dovra_ignore_mutex_request("init");  // for the NVM
    dovra_ignore_mutex_request("init");  // for the software flag

    nvm.ops.acquire = dovra_acquire_nvm_qxv8lan;
    nvm.ops.read = is_rqk ? dovra_read_nvm_rqk : dovra_read_nvm_qxv8lan;
    nvm.ops.release = dovra_release_nvm_qxv8lan;
    nvm.ops.update = is_rqk ? dovra_update_nvm_checksum_rqk : dovra_update_nvm_checksum_qxv8lan;
    nvm.ops.valid_led_default = dovra_valid_led_default_qxv8lan;
    nvm.ops.validate = dovra_validate_nvm_checksum_qxv8lan;
    nvm.ops.write = dovra_write_nvm_qxv8lan;
    return DOVRA_SUCCESS;
}

// Leaves 0 in *bank unless a valid bank was found. none_valid may be null; it separates "both
// read, neither valid" from a flash that could not be read, which ChooseBank must treat
// differently.
dovra_status dovra_valid_nvm_bank_detect_qxv8lan(dovra_hw* hw, uint32_t* bank, bool* none_valid) {
    VekTraceEntry();
    *bank = 0;
    if (none_valid != nullptr) *none_valid = false;
    if (hw->mac.type <= dovra_qxv9lan) {
        uint32_t control = 0;
        const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
        if (status != DOVRA_SUCCESS) return status;
        // The register is believed only if both bits are set; otherwise the signatures decide, as
        // they do for the later types.
        if ((control & QXV_EECD_PRESENT) && (control & DOVRA_EECD_LOAD_DONE)) {
            *bank = GetBits(control, QXV_EECD_BANK);
            return DOVRA_SUCCESS;
        }
        dovra_trace("Unable to determine valid NVM bank via EEC - reading flash signature");
    }
    // Bank 0 is looked at first and wins if both are marked valid.
    for (const uint32_t candidate : {0, 1}) {
        uint16_t word = 0;
        const dovra_status status = ReadSignature(hw, BaseOf(hw, candidate), &word);
        // An unreadable signature ends the search, even if the other bank might be valid, and
        // none_valid stays false.
        if (status != DOVRA_SUCCESS) return status;
        // A word of 0x8000 has state 2 and is accepted; 0xC000, state 3, and 0, state 0, are
        // passed over.
        if (GetBits(word, NVM_SIGNATURE_STATE) != SIGNATURE_VALID) continue;
        *bank = candidate;
        return DOVRA_SUCCESS;
    }
    if (none_valid != nullptr) *none_valid = true;
    return dovra_fail(DOVRA_FAIL_NVM, "ERROR: No valid NVM bank present");
}

dovra_status dovra_valid_led_default_qxv8lan(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    *word = 0;
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_LED_DEFAULTS, word);
    // A failed read is answered with the usual codes as well, so the caller gets success and a
    // usable word either way.
    if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(*word)) *word = kUsualLedCodes;
    return DOVRA_SUCCESS;
}
