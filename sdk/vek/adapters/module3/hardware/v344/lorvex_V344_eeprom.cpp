/*
 * Gives word access to the V344's shadow RAM, computes its checksum and commits it to the flash.
 * Single words and buffers go through the generic routines with the EEPROM resource held.
 * Validating and updating a checksum first prove that a word can be read, then hold the resource
 * once for the whole job and use the calc_checksum slot and the generic accesses. The sum depends
 * on eeprom.word_size, which lorvex_measure_shadow_ram fills in. A commit sets a start bit and
 * polls the same register until the update is done.
 */
#include "module3/hardware/v344/lorvex_V344_eeprom.h"

#include <iterator>

#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"

namespace {

// mac_regs->eec
constexpr uint32_t EEC_UPDATE_DONE = 1u << 26;
constexpr uint32_t EEC_SECOND_SECTOR = 1u << 25;
constexpr uint32_t EEC_START_UPDATE = 1u << 23;

// Words 4 and 5 point to modules in the flash, outside the shadow RAM.
constexpr uint16_t kSectionPointers[] = {3, 6, 7, 8, 9, 10, 11, 12, 13, 14};

// Word, kind, behind a pointer, offset in the section, size, mask.
constexpr lorvex_protected_block kProtectedBlocks[] = {
    {0x07, 0x0008, 1, 0x01, 1, 0x0100, nullptr}, {0x08, 0x0008, 1, 0x01, 1, 0x0100, nullptr},
    {0x09, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr}, {0x0A, 0x0001, 1, 0x01, 3, 0xFFFF, nullptr},
    {0x09, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr}, {0x0A, 0x0200, 1, 0x00, 0, 0xFFFF, nullptr},
    {0x17, 0x0080, 1, 0x00, 0, 0xFFFF, nullptr}, {0x28, 0x0800, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x27, 0x0400, 1, 0x00, 8, 0xFFFF, nullptr}, {0x30, 0x0040, 0, 0x00, 2, 0xFFFF, nullptr},
    {0x33, 0x0040, 0, 0x00, 3, 0xFFFF, nullptr}, {0x37, 0x0002, 1, 0x00, 6, 0xFFFF, nullptr},
    {0x38, 0x0020, 0, 0x00, 1, 0x0003, nullptr}, {0x06, 0x0100, 1, 0x07, 1, 0x2000, nullptr},
    {0x00, 0x0100, 0, 0x00, 1, 0x0700, nullptr}, {0x04, 0x0010, 0, 0x00, 1, 0xFFFF, nullptr},
    {0x0F, 0x0010, 0, 0x00, 1, 0xFFFF, nullptr}, {0x05, 0x0010, 0, 0x00, 1, 0xFFFF, nullptr},
    {0x06, 0x0020, 1, 0x11, 3, 0xFFFF, nullptr}, {0x20, 0x1000, 1, 0x00, 0, 0xFFFF, nullptr},
};

// The sum wraps modulo 65536: 0xFFFF plus 0x0002 leaves 0x0001. After a failed read it holds only
// part of the range and must not be used.
bool AddWords(lorvex_hw* hw, uint32_t first, uint32_t count, uint16_t* sum) {
    for (uint32_t i = first; i < first + count; i++) {
        uint16_t word = 0;
        if (lorvex_read_eerd_generic(hw, static_cast<uint16_t>(i), &word) != LORVEX_SUCCESS) {
            return false;
        }
        *sum += word;
    }
    return true;
}

// A section that is absent, or does not lie inside the shadow RAM, adds nothing.
bool AddSection(lorvex_hw* hw, uint16_t pointer_word, uint16_t* sum) {
    // The section's first word is its length and is not summed itself. With pointer 0x0100 and
    // length 3, words 0x0101 to 0x0103 are added.
    uint16_t pointer = 0;
    if (lorvex_read_eerd_generic(hw, pointer_word, &pointer) != LORVEX_SUCCESS) return false;
    if (pointer == 0 || pointer == 0xFFFF || pointer >= hw->eeprom.word_size) return true;
    uint16_t length = 0;
    if (lorvex_read_eerd_generic(hw, pointer, &length) != LORVEX_SUCCESS) return false;
    // pointer + length is the last word to be read, so it must stay below word_size. With 0x0800
    // words and pointer 0x07F0, length 0x0F ends at 0x07FF and counts; 0x10 would end at 0x0800,
    // and the section is skipped.
    if (length == 0xFFFF || uint32_t{pointer} + length >= hw->eeprom.word_size) return true;
    return AddWords(hw, pointer + 1, length, sum);
}

lorvex_status CompareChecksum(lorvex_hw* hw, uint16_t* checksum, const char* function) {
    const lorvex_status computed = hw->eeprom.ops.calc_checksum(hw);
    if (computed < 0) return computed;
    // Handed out before the stored word is read, so the caller has it even when that read fails.
    if (checksum != nullptr) *checksum = static_cast<uint16_t>(computed);
    uint16_t stored = 0;
    const lorvex_status status = lorvex_read_eerd_generic(hw, LORVEX_EEPROM_CHECKSUM_WORD, &stored);
    if (status != LORVEX_SUCCESS || stored == computed) return status;
    return lorvex_fail(LORVEX_FAIL_CHECKSUM, "Invalid EEPROM checksum", function);
}

// The checksum word is not part of its own sum, so writing it leaves the computed value right. If
// the sum or the write fails, nothing is committed.
lorvex_status WriteChecksumAndCommit(lorvex_hw* hw) {
    const lorvex_status computed = hw->eeprom.ops.calc_checksum(hw);
    if (computed < 0) return computed;
    const lorvex_status status =
        lorvex_write_eewr_generic(hw, LORVEX_EEPROM_CHECKSUM_WORD, static_cast<uint16_t>(computed));
    return status != LORVEX_SUCCESS ? status : lorvex_update_flash_V344(hw);
}

// A dead shadow RAM shows here after one time-out, before the lock is taken for a long sum.
lorvex_status ProveAccess(lorvex_hw* hw, const char* function = __builtin_FUNCTION()) {
    uint16_t word = 0;
    return lorvex_fail(hw->eeprom.ops.read(hw, 0, &word), "EEPROM read failed", function);
}

lorvex_status AwaitCommit(lorvex_hw* hw, const char* function = __builtin_FUNCTION()) {
    const lorvex_status status = lorvex_poll_flash_update_done_V344(hw);
    lorvex_trace(status == LORVEX_SUCCESS ? "Flash update complete" : "Flash update time out",
                 function);
    return status;
}

}  // namespace

// A type other than unknown marks the measurement as done, so later calls return without a
// register read.
void lorvex_measure_shadow_ram(lorvex_hw* hw, const char* function) {
    lorvex_eeprom_info& eeprom = hw->eeprom;
    uint32_t eec = 0;
    if (eeprom.type != LORVEX_EEPROM_UNKNOWN || !lorvex_try_read_reg(hw, hw->mac_regs->eec, &eec)) {
        return;  // after a failed read the next access asks again
    }
    eeprom.semaphore_delay = 10;
    eeprom.type = LORVEX_EEPROM_FLASH;
    // A size field of 5 gives 64 << 5 = 2048 words; 9 gives 32768, the largest power of two that
    // fits in 16 bits.
    eeprom.word_size = static_cast<uint16_t>(64u << GetBits(eec, LORVEX_EEC_SIZE));
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Eeprom params: type = %d, size = %d\n", function,
                  eeprom.type, eeprom.word_size);
}

// Succeeds even if the register could not be read; the type then stays unknown.
lorvex_status lorvex_init_eeprom_params_V344(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_measure_shadow_ram(hw);
    return LORVEX_SUCCESS;
}

// If the resource is refused, that status is returned and *value stays untouched.
lorvex_status lorvex_read_eerd_V344(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    VekTraceEntry();
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM,
                                 [&] { return lorvex_read_eerd_generic(hw, offset, value); });
}

// One hold covers the whole block, so nobody who respects the resource can change it halfway
// through.
lorvex_status lorvex_read_eerd_buffer_V344(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                           uint16_t* words) {
    VekTraceEntry();
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM, [&] {
        return lorvex_read_eerd_buffer_generic(hw, offset, count, words);
    });
}

// Changing a summed word makes the stored checksum stale until lorvex_update_eeprom_checksum_V344
// has run.
lorvex_status lorvex_write_eewr_V344(lorvex_hw* hw, uint16_t offset, uint16_t value) {
    VekTraceEntry();
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM,
                                 [&] { return lorvex_write_eewr_generic(hw, offset, value); });
}

lorvex_status lorvex_write_eewr_buffer_V344(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                            const uint16_t* words) {
    VekTraceEntry();
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM, [&] {
        return lorvex_write_eewr_buffer_generic(hw, offset, count, words);
    });
}

// Takes no lock, because CompareChecksum and WriteChecksumAndCommit call the calc_checksum slot
// with the resource already held.
lorvex_status lorvex_calc_eeprom_checksum_V344(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t sum = 0;
    bool read = AddWords(hw, 0, LORVEX_EEPROM_CHECKSUM_WORD, &sum);
    for (const uint16_t pointer_word : kSectionPointers) {
        read = read && AddSection(hw, pointer_word, &sum);
    }
    if (!read) return lorvex_fail(LORVEX_FAIL_EEPROM, "EEPROM read failed");
    // Sum and checksum together give LORVEX_EEPROM_SUM modulo 65536. The cast keeps the result
    // within 0 to 0xFFFF, so it cannot pass for a negative status: a difference of -1 becomes
    // 0xFFFF.
    return lorvex_status{static_cast<uint16_t>(LORVEX_EEPROM_SUM - sum)};
}

lorvex_status lorvex_validate_eeprom_checksum_V344(lorvex_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    const lorvex_status status = ProveAccess(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Taken here because inside the lambda __func__ would name its call operator.
    const char* const function = __func__;
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM,
                                 [&] { return CompareChecksum(hw, checksum, function); });
}

// Sum, write and commit share one hold, so no other owner of the resource can change a word
// between them.
lorvex_status lorvex_update_eeprom_checksum_V344(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = ProveAccess(hw);
    if (status != LORVEX_SUCCESS) return status;
    return lorvex_with_resources(hw, LORVEX_RESOURCE_EEPROM,
                                 [&] { return WriteChecksumAndCommit(hw); });
}

lorvex_status lorvex_update_flash_V344(lorvex_hw* hw) {
    VekTraceEntry();
    // An update that is still running has to end before the next is started.
    lorvex_status status = lorvex_poll_flash_update_done_V344(hw);
    if (status != LORVEX_SUCCESS) return lorvex_fail(status, "Flash update time out");
    const uint32_t eec = hw->mac_regs->eec;
    uint32_t control = 0;
    // The register is written back as read, with only the start bit added.
    if (!lorvex_try_read_reg(hw, eec, &control) ||
        !lorvex_try_write_reg(hw, eec, control | EEC_START_UPDATE)) {
        return LORVEX_FAIL_EEPROM;
    }
    status = AwaitCommit(hw);
    // Other chips and later revisions are done here. Revision 0 goes on, and its result is that of
    // the last wait.
    if (hw->mac.type != lorvex_mac_V344 || hw->revision_id != 0) return status;

    // The first silicon must not be left on its second sector.
    if (!lorvex_try_read_reg(hw, eec, &control)) return LORVEX_FAIL_EEPROM;
    if ((control & EEC_SECOND_SECTOR) != 0 &&
        !lorvex_try_write_reg(hw, eec, control | EEC_START_UPDATE)) {
        return LORVEX_FAIL_EEPROM;
    }
    return AwaitCommit(hw);
}

lorvex_status lorvex_poll_flash_update_done_V344(lorvex_hw* hw) {
    VekTraceEntry();
    // 20,000 looks with 5 ms after each make about 100 seconds, with 150 ms about 50 minutes. A
    // failed register read counts as not done yet, and an update that is already done returns
    // without a pause.
    for (uint32_t i = 0; i < 20'000; i++) {
        uint32_t eec = 0;
        if (lorvex_try_read_reg(hw, hw->mac_regs->eec, &eec) && (eec & EEC_UPDATE_DONE) != 0) {
            return LORVEX_SUCCESS;
        }
        VekDelayMilliseconds(hw->mac.fixed_link_platform ? 150 : 5);
    }
    return lorvex_fail(LORVEX_FAIL_EEPROM, "Flash update status polling timed out");
}

lorvex_status lorvex_get_protected_blocks_V344(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (count == nullptr) return LORVEX_FAIL_ARGUMENT;
    return lorvex_get_protected_blocks_from_table(hw, kProtectedBlocks, std::size(kProtectedBlocks),
                                                  blocks, count, kinds, image, image_words);
}
