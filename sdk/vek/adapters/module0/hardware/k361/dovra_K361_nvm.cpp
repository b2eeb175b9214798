/*
 * Fills the NVM table of the K361 group and supplies several of the functions in it. The init
 * reads EECD to tell a flash from an SPI part, and the checksum functions later act on that choice
 * through nvm.type. Writes first pass through a correction of fixed bits and then go out over SPI
 * or EEWR, depending on the MAC type. For a flash, the checksum update also starts the commit and
 * waits for its end.
 */
#include "module0/hardware/k361/dovra_K361_nvm.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k361/dovra_K361.h"
#include "module0/hardware/k361/dovra_K361_semaphores.h"

namespace {

constexpr uint32_t EECD_AUTONOMOUS_UPDATE = 0x0010'0000;
constexpr uint32_t EECD_COMMIT = 0x0008'0000;  // falls when the flash is written
constexpr BIT_FIELD EECD_NVM_KIND = Bits(16, 15);
// Both bits of the field are set: an EECD of 0x00018000 gives 3.
constexpr uint32_t NVM_KIND_FLASH = 3;

constexpr uint32_t FLASH_OPCODES = 0x103C;
constexpr BIT_FIELD FLASH_OPCODES_ERASE = Bits(15, 8);
constexpr uint32_t PAGE_ERASE = 0xDB;  // such a part needs a reset of the firmware before a commit

// Bits that must have one value, whatever is written.
constexpr uint32_t NVM_FIRST_FIXED_WORD = 0x19;
constexpr uint16_t NVM_FIRST_FIXED_WORD_SET = 0x1000;
constexpr uint32_t NVM_SECOND_FIXED_WORD = 0x1B;
constexpr uint16_t NVM_SECOND_FIXED_WORD_CLEAR = 0x03C0;
constexpr uint16_t NVM_SECOND_FIXED_WORD_CLEAR_ON_K364 = 0x0040;
constexpr uint32_t NVM_FLASH_FIXED_WORD = 0x4A;
constexpr uint16_t NVM_FLASH_FIXED_WORD_CLEAR = 0x0020;

// Either mark says that the checksum of a flash is meant to be right.
constexpr uint16_t NVM_FACTORY_MARK = 0x10;
constexpr uint16_t NVM_FACTORY_MARK_BIT = 0x0010;
constexpr uint16_t NVM_MENDED_MARK = 0x23;
constexpr uint16_t NVM_MENDED_MARK_BIT = 0x8000;

constexpr uint16_t kShadowRamWords = 2048;
constexpr uint32_t kCommitReads = 2'000;
constexpr uint32_t kCommitPauseUs = 1'000;

constexpr uint16_t kUsualLedCodes = 0x8911;
constexpr uint16_t kReservedLedCodesOfK363 = 0xF746;
constexpr uint16_t kUsualLedCodesOfK363 = 0x1811;

bool IsFlash(const dovra_hw* hw) { return hw->nvm.type == dovra_nvm_hardware_flash; }

// A failed register read also ends the poll, and its status is what comes back. If the reads run
// out with the commit bit still set, after about 2 s, the result is DOVRA_FAIL_NVM.
dovra_status WaitForCommit(dovra_hw* hw) {
    dovra_status status = DOVRA_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kCommitReads, kCommitPauseUs, [&] {
        uint32_t control = 0;
        status = dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
        return status != DOVRA_SUCCESS || (control & EECD_COMMIT) == 0;
    });
    return over ? status : DOVRA_FAIL_NVM;
}

// Two locks in a fixed order: the semaphore, then the generic grant, which the K363 goes without.
// If the grant fails the semaphore is given back, so a caller releases nothing after a failure.
dovra_status dovra_acquire_nvm_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_get_hw_semaphore_K361(hw);
    if (status != DOVRA_SUCCESS || hw->mac.type == dovra_K363) return status;
    status = dovra_acquire_nvm_generic(hw);
    if (status != DOVRA_SUCCESS) dovra_put_hw_semaphore_K361(hw);
    return status;
}

void dovra_release_nvm_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_release_nvm_generic(hw);
    dovra_put_hw_semaphore_K361(hw);
}

// Changes the caller's words in place, matching each by its absolute address: with offset 0x18 and
// count 2, words[1] is word 0x19, and 0x0004 becomes 0x1004.
void dovra_validate_nvm_bits_K361(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t address = offset + i;
        if (address == NVM_FIRST_FIXED_WORD) {
            words[i] |= NVM_FIRST_FIXED_WORD_SET;
        } else if (address == NVM_SECOND_FIXED_WORD) {
            // 0xFFFF becomes 0xFFBF on the K364 and 0xFC3F on the other types.
            words[i] &= hw->mac.type == dovra_K364 ? ~NVM_SECOND_FIXED_WORD_CLEAR_ON_K364
                                                   : ~NVM_SECOND_FIXED_WORD_CLEAR;
        } else if (address == NVM_FLASH_FIXED_WORD && dovra_is_K363_to_K333(hw) && IsFlash(hw)) {
            words[i] &= ~NVM_FLASH_FIXED_WORD_CLEAR;
        }
    }
}

// A range that fails the bounds check writes nothing. Each word waits until the register is free
// and then for its own write to end; the first failure stops the loop with the earlier words
// already written.
dovra_status dovra_write_nvm_eewr_K361(dovra_hw* hw, uint16_t offset, uint16_t count,
                                       const uint16_t* words) {
    VekTraceEntry();
    dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    for (uint32_t i = 0; i < count && status == DOVRA_SUCCESS; ++i) {
        status = dovra_poll_eerd_eewr_done(hw, DOVRA_NVM_POLL_WRITE);
        if (status != DOVRA_SUCCESS) break;
        const uint32_t command = (offset + i) << DOVRA_EERW_ADDRESS_SHIFT | DOVRA_EERW_START;
        status = dovra_write_nvm_reg(hw, DOVRA_EEWR, PutBits(command, DOVRA_EERW_DATA, words[i]));
        if (status == DOVRA_SUCCESS) status = dovra_poll_eerd_eewr_done(hw, DOVRA_NVM_POLL_WRITE);
    }
    return status;
}

dovra_status dovra_write_nvm_K361(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    dovra_validate_nvm_bits_K361(hw, offset, count, words);
    if (dovra_is_K361_or_K362(hw)) return dovra_write_nvm_spi(hw, offset, count, words);
    if (dovra_is_K363_to_K333(hw)) return dovra_write_nvm_eewr_K361(hw, offset, count, words);
    return DOVRA_FAIL_NVM;
}

dovra_status dovra_update_nvm_checksum_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_update_nvm_checksum_generic(hw);
    if (status != DOVRA_SUCCESS || !IsFlash(hw)) return status;
    status = WaitForCommit(hw);
    if (status != DOVRA_SUCCESS) return status;

    uint32_t opcodes = 0;
    (void)dovra_read_nvm_reg(hw, FLASH_OPCODES, &opcodes);
    if (GetBits(opcodes, FLASH_OPCODES_ERASE) == PAGE_ERASE) {
        dovra_write_reg(hw, DOVRA_HICR, DOVRA_HICR_FIRMWARE_RESET_EN);
        // The enable bit must reach the device before the reset is asked for, hence the flush.
        dovra_flush(hw);
        dovra_write_reg(hw, DOVRA_HICR, DOVRA_HICR_FIRMWARE_RESET);
    }
    status = dovra_start_by_reg(hw, DOVRA_EECD, EECD_COMMIT, EECD_COMMIT, EECD_COMMIT);
    // Success is reported when the bit has fallen again, not when the commit starts. Together with
    // the wait above, an update can take about 4 s.
    return status != DOVRA_SUCCESS ? status : WaitForCommit(hw);
}

// Mends a part once: the mark in word 0x23 ends later calls early. The mark is written before the
// update, so that it is committed together with the new checksum.
dovra_status dovra_fix_nvm_checksum_K361(dovra_hw* hw) {
    VekTraceEntry();
    if (!IsFlash(hw)) return DOVRA_SUCCESS;
    const dovra_nvm_ops& ops = hw->nvm.ops;
    uint16_t word = 0;
    dovra_status status = ops.read(hw, NVM_FACTORY_MARK, 1, &word);
    if (status != DOVRA_SUCCESS || (word & NVM_FACTORY_MARK_BIT)) return status;
    status = ops.read(hw, NVM_MENDED_MARK, 1, &word);
    if (status != DOVRA_SUCCESS || (word & NVM_MENDED_MARK_BIT)) return status;
    word |= NVM_MENDED_MARK_BIT;
    status = ops.write(hw, NVM_MENDED_MARK, 1, &word);
    if (status != DOVRA_SUCCESS) return status;
    return ops.update(hw);
}

dovra_status dovra_validate_nvm_checksum_K361(dovra_hw* hw) {
    VekTraceEntry();
    // The outcome of the mending is ignored; the generic validation alone gives the result.
    if (IsFlash(hw)) (void)dovra_fix_nvm_checksum_K361(hw);
    return dovra_validate_nvm_checksum_generic(hw);
}

// A word that cannot be read is taken as 0xFFFF and the call still succeeds. On K363 to K333 just
// 0xF746 is replaced, by 0x1811; the other types replace an unset word by 0x8911.
dovra_status dovra_valid_led_default_K361(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    if (dovra_read_nvm_word(hw, DOVRA_NVM_LED_DEFAULTS, word) != DOVRA_SUCCESS) *word = 0xFFFF;
    if (dovra_is_K363_to_K333(hw)) {
        if (*word == kReservedLedCodesOfK363) *word = kUsualLedCodesOfK363;
    } else if (dovra_is_nvm_word_unset(*word)) {
        *word = kUsualLedCodes;
    }
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_init_nvm_params_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_info& nvm = hw->nvm;
    uint32_t eecd = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &eecd);
    if (status != DOVRA_SUCCESS) return status;
    dovra_set_spi_addressing(hw, eecd);
    if (dovra_is_K363_to_K333(hw) && GetBits(eecd, EECD_NVM_KIND) == NVM_KIND_FLASH) {
        nvm.type = dovra_nvm_hardware_flash;
        // This also sets how long dovra_get_hw_semaphore_K361 tries: up to 2049 times, 50 us
        // apart, or about 0.1 s.
        nvm.word_size = kShadowRamWords;
        dovra_write_reg(hw, DOVRA_EECD, eecd & ~EECD_AUTONOMOUS_UPDATE);
    } else {
        nvm.word_size = dovra_spi_word_size(eecd);
    }

    // The K364 and K333 lock with the flag in EXTCNF_CTRL, the others with SWSM. The PHY table of
    // each type uses the same lock, so acquire and release must be changed as a pair and in both
    // tables.
    const bool by_mdio_ownership = dovra_is_K364_or_K333(hw);
    nvm.ops.acquire = by_mdio_ownership ? dovra_get_hw_semaphore_K364 : dovra_acquire_nvm_K361;
    nvm.ops.release = by_mdio_ownership ? dovra_put_hw_semaphore_K364 : dovra_release_nvm_K361;
    nvm.ops.read = dovra_read_nvm_eerd;
    nvm.ops.update = dovra_update_nvm_checksum_K361;
    nvm.ops.valid_led_default = dovra_valid_led_default_K361;
    nvm.ops.validate = dovra_validate_nvm_checksum_K361;
    nvm.ops.write = dovra_write_nvm_K361;
    return DOVRA_SUCCESS;
}
