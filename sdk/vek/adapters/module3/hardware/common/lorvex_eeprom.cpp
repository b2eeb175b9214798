/*
 * Reads and writes the controller's EEPROM in two ways, by toggling its serial lines through one
 * register or by handing single words to a pair of word registers, and computes the checksum over
 * its contents. A serial transfer takes the semaphore, requests the lines, waits until the part is
 * idle, sends its commands and gives all of it back in reverse. The state in hw->eeprom ties the
 * steps together: size and address width from the first initialisation, the learned page size, the
 * last known line levels and a flag for lost access. The checksum code goes through the ops table
 * and so does not depend on the way of access.
 */
#include "module3/hardware/common/lorvex_eeprom.h"

#include <algorithm>
#include <bit>

#include "module3/hardware/common/lorvex_glue.h"
#include "storage/eeprom_generic.h"

namespace {

// mac_regs->eec
constexpr uint32_t EEC_WIDE_ADDRESS = 1u << 10;
constexpr uint32_t EEC_GRANT = 1u << 7;
constexpr uint32_t EEC_REQUEST = 1u << 6;
constexpr uint32_t EEC_DATA_FROM_PART = 1u << 3;
constexpr uint32_t EEC_DATA_TO_PART = 1u << 2;
constexpr uint32_t EEC_DESELECT = 1u << 1;
constexpr uint32_t EEC_CLOCK = 1u << 0;

constexpr uint32_t EERD = 0x10014;
constexpr uint32_t EEWR = 0x10018;
// Both word registers share this layout: data in bits 31 to 16, the word offset from bit 2 up,
// then done and start.
constexpr BIT_FIELD WORD_DATA = Bits(31, 16);
constexpr uint32_t WORD_OFFSET_SHIFT = 2;
constexpr uint32_t WORD_DONE = 1u << 1;
constexpr uint32_t WORD_START = 1u << 0;

constexpr uint8_t SPI_WRITE = 0x02;
constexpr uint8_t SPI_READ = 0x03;
constexpr uint8_t SPI_READ_STATUS = 0x05;
constexpr uint8_t SPI_WRITE_ENABLE = 0x06;
constexpr uint8_t SPI_NINTH_ADDRESS_BIT = 0x08;  // in the command
constexpr uint16_t SPI_STATUS_BUSY = 1u << 0;

// The words from here to LAST_SUMMED_POINTER hold pointers to sections that count towards the
// checksum.
constexpr uint16_t FIRST_SUMMED_POINTER = 0x03;
constexpr uint16_t LAST_SUMMED_POINTER = 0x0E;

constexpr uint32_t kPollPauseUs = 5;
// With a pause of 5 us between polls this waits about 5 ms for the grant; kWordPolls comes to
// about half a second.
constexpr uint32_t kGrantPolls = 1'000;
constexpr uint32_t kReadyPolls = 1'000;
constexpr uint32_t kWordPolls = 100'000;
constexpr uint32_t kLineSettleUs = 1;
constexpr uint32_t kPageWriteMs = 10;
constexpr uint32_t kReleasePauseMs = 10;
constexpr uint32_t kChunkWords = 256;  // between two chunks the firmware gets its turn
constexpr uint16_t kLargestPageWords = 128;

// ---- The serial lines

// What a failed read answers must not go back into the register, and is no data.
uint32_t ReadLines(lorvex_hw* hw) {
    // A failure is only noted here, so the bit loops need no error paths; EndTransfer turns the
    // flag into a status.
    lorvex_eeprom_info& eeprom = hw->eeprom;
    if (!lorvex_try_read_reg(hw, hw->mac_regs->eec, &eeprom.lines)) eeprom.lines_lost = true;
    return eeprom.lines;
}

void WriteLines(lorvex_hw* hw, uint32_t eec) {
    hw->eeprom.lines = eec;
    if (!lorvex_try_write_reg(hw, hw->mac_regs->eec, eec)) hw->eeprom.lines_lost = true;
}

// The flush comes before the delay so that the settle time counts from when the write has gone
// out, not from when it was issued.
void DriveLines(lorvex_hw* hw, uint32_t eec) {
    WriteLines(hw, eec);
    lorvex_flush(hw);
    VekDelayMicroseconds(kLineSettleUs);
}

// Updates the caller's copy as well, so that the next step starts from the levels now on the
// lines.
void lorvex_raise_eeprom_clk(lorvex_hw* hw, uint32_t* eec) { DriveLines(hw, *eec |= EEC_CLOCK); }

void lorvex_lower_eeprom_clk(lorvex_hw* hw, uint32_t* eec) { DriveLines(hw, *eec &= ~EEC_CLOCK); }

// Sends the lowest `count` bits of `value`, highest first: the decrement in the condition makes
// `count` the index of the bit, 7 down to 0 for a byte. The data line is set while the clock is
// low and stays put over the whole clock pulse. The clock must be low on entry.
void lorvex_shift_out_eeprom_bits(lorvex_hw* hw, uint32_t value, uint32_t count) {
    uint32_t eec = ReadLines(hw);
    while (count-- > 0) {
        eec = value >> count & 1 ? eec | EEC_DATA_TO_PART : eec & ~EEC_DATA_TO_PART;
        DriveLines(hw, eec);
        lorvex_raise_eeprom_clk(hw, &eec);
        lorvex_lower_eeprom_clk(hw, &eec);
    }
    // Leaves the data line low, whatever the last bit was.
    WriteLines(hw, eec & ~EEC_DATA_TO_PART);
    lorvex_flush(hw);
}

// Collects the bits highest first, so at most 16 fit into the result. The line is sampled while
// the clock is high, after the settle time in DriveLines.
uint16_t lorvex_shift_in_eeprom_bits(lorvex_hw* hw, uint32_t count) {
    uint32_t eec = ReadLines(hw) & ~(EEC_DATA_FROM_PART | EEC_DATA_TO_PART);
    uint16_t value = 0;
    while (count-- > 0) {
        lorvex_raise_eeprom_clk(hw, &eec);
        eec = ReadLines(hw) & ~EEC_DATA_TO_PART;
        value = value << 1 | ((eec & EEC_DATA_FROM_PART) != 0);
        lorvex_lower_eeprom_clk(hw, &eec);
    }
    return value;
}

// Ends a command, so that the part takes the next bits as a new one.
void lorvex_standby_eeprom(lorvex_hw* hw) {
    // Both writes start from the same reading, so the part ends up selected again with the other
    // lines unchanged.
    const uint32_t eec = ReadLines(hw);
    DriveLines(hw, eec | EEC_DESELECT);
    DriveLines(hw, eec & ~EEC_DESELECT);
}

// Asks for the status byte until the busy bit is clear. A retry needs the standby first, or the
// part would not take the next bits as a new command. After success the status command is still
// open; SendCommand and the write loop begin with a standby of their own.
lorvex_status lorvex_ready_eeprom(lorvex_hw* hw) {
    VekTraceEntry();
    for (uint32_t poll = 0; poll < kReadyPolls; ++poll) {
        lorvex_shift_out_eeprom_bits(hw, SPI_READ_STATUS, 8);
        if ((lorvex_shift_in_eeprom_bits(hw, 8) & SPI_STATUS_BUSY) == 0) return LORVEX_SUCCESS;
        VekDelayMicroseconds(kPollPauseUs);
        lorvex_standby_eeprom(hw);
    }
    return lorvex_fail(LORVEX_FAIL_EEPROM, "SPI EEPROM Status error");
}

// Two locks in a fixed order: first the semaphore shared with other users of the resource, then
// the request and grant bits in the register. On success the part is selected with its clock low,
// as the shift functions need it.
lorvex_status lorvex_acquire_eeprom(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_EEPROM) != LORVEX_SUCCESS) {
        return LORVEX_FAIL_SEMAPHORE;
    }
    WriteLines(hw, ReadLines(hw) | EEC_REQUEST);
    uint32_t eec = 0;
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kGrantPolls, kPollPauseUs,
                 [&] { return ((eec = ReadLines(hw)) & EEC_GRANT) != 0; })) {
        // The request is withdrawn before the semaphore goes back, so the next owner does not find
        // it still pending.
        WriteLines(hw, eec & ~EEC_REQUEST);
        lorvex_trace("Could not acquire EEPROM grant");
        hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
        return LORVEX_FAIL_EEPROM;
    }
    DriveLines(hw, eec & ~(EEC_DESELECT | EEC_CLOCK));
    return LORVEX_SUCCESS;
}

void lorvex_release_eeprom(lorvex_hw* hw) {
    VekTraceEntry();
    // Deselecting ends an open command while the lines are still ours; only then are the request
    // and the semaphore given up. The pause at the end comes after the release, which leaves
    // others time to take the semaphore before a next chunk asks for it.
    const uint32_t eec = (ReadLines(hw) | EEC_DESELECT) & ~EEC_CLOCK;
    DriveLines(hw, eec);
    WriteLines(hw, eec & ~EEC_REQUEST);
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_EEPROM);
    VekDelayMilliseconds(hw->eeprom.semaphore_delay);
}

// ---- Transfers

// The part sends and takes the low byte of a word first.
uint16_t SwapBytes(uint16_t word) { return word << 8 | word >> 8; }

// After success the caller owes an EndTransfer.
lorvex_status BeginTransfer(lorvex_hw* hw) {
    lorvex_status status = lorvex_acquire_eeprom(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Cleared once the lines are held, so that a loss in an earlier transfer does not fail this
    // one.
    hw->eeprom.lines_lost = false;
    status = lorvex_ready_eeprom(hw);
    if (status != LORVEX_SUCCESS) lorvex_release_eeprom(hw);
    return status;
}

// The release reads the lines once more, and so notices a device that went during the last word.
lorvex_status EndTransfer(lorvex_hw* hw) {
    lorvex_release_eeprom(hw);
    return hw->eeprom.lines_lost ? LORVEX_FAIL_EEPROM : LORVEX_SUCCESS;
}

void SendCommand(lorvex_hw* hw, uint8_t command, uint32_t word) {
    lorvex_standby_eeprom(hw);
    // The part is addressed in bytes, two per word. With 8 address bits, word 128 is byte 256,
    // which no longer fits: 0x00 goes out as the address and the ninth bit travels in the command,
    // making a read 0x0B instead of 0x03.
    if (hw->eeprom.address_bits == 8 && word >= 128) command |= SPI_NINTH_ADDRESS_BIT;
    lorvex_shift_out_eeprom_bits(hw, command, 8);
    lorvex_shift_out_eeprom_bits(hw, 2 * word, hw->eeprom.address_bits);
}

lorvex_status lorvex_read_eeprom_buffer_bit_bang(lorvex_hw* hw, uint32_t offset, uint32_t count,
                                                 uint16_t* words) {
    VekTraceEntry();
    const lorvex_status status = BeginTransfer(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Each word gets a command of its own. Lost access does not stop the loop, so the words count
    // only if EndTransfer succeeds.
    for (uint32_t i = 0; i < count; ++i) {
        SendCommand(hw, SPI_READ, offset + i);
        words[i] = SwapBytes(lorvex_shift_in_eeprom_bits(hw, 16));
    }
    return EndTransfer(hw);
}

lorvex_status lorvex_write_eeprom_buffer_bit_bang(lorvex_hw* hw, uint32_t offset, uint32_t count,
                                                  const uint16_t* words) {
    VekTraceEntry();
    const lorvex_status status = BeginTransfer(hw);
    if (status != LORVEX_SUCCESS) return status;
    // A command that ran over the end of a page would go on at that page's start.
    const uint32_t page = std::max<uint32_t>(hw->eeprom.word_page_size, 1);
    // One round is one page write. With a page of 32 words, offset 30 and count 40, the commands
    // carry words 30 to 31, 32 to 63 and 64 to 69. An unknown page size counts as 1, which makes
    // the modulo 0 after each word and so gives one command per word.
    for (uint32_t i = 0; i < count;) {
        lorvex_standby_eeprom(hw);
        // Write enable has to be sent for each command, because a serial EEPROM drops it again
        // once a write is complete.
        lorvex_shift_out_eeprom_bits(hw, SPI_WRITE_ENABLE, 8);
        SendCommand(hw, SPI_WRITE, offset + i);
        do {
            lorvex_shift_out_eeprom_bits(hw, SwapBytes(words[i++]), 16);
        } while (i < count && (offset + i) % page != 0);
        // Deselecting is what makes the part start storing the page. The fixed pause then covers
        // the store time, in place of a status poll.
        lorvex_standby_eeprom(hw);
        VekDelayMilliseconds(kPageWriteMs);
    }
    return EndTransfer(hw);
}

// Writes 0 to 127 in one command. It wraps in the page, so the first word ends up with the number
// that began the last lap. `offset` has to be a multiple of 128.
lorvex_status lorvex_detect_eeprom_page_size_generic(lorvex_hw* hw, uint32_t offset) {
    VekTraceEntry();
    uint16_t pattern[kLargestPageWords];
    for (uint16_t i = 0; i < kLargestPageWords; ++i) pattern[i] = i;
    // Set to the largest size for the moment, so that the write below puts the whole pattern into
    // one command and does not split it.
    hw->eeprom.word_page_size = kLargestPageWords;
    lorvex_status status =
        lorvex_write_eeprom_buffer_bit_bang(hw, offset, kLargestPageWords, pattern);
    // Back to unknown before any check, so that a failure on the way leaves the slow but correct
    // writing word by word.
    hw->eeprom.word_page_size = 0;
    if (status != LORVEX_SUCCESS) return status;

    uint16_t first = 0;
    status = lorvex_read_eeprom_buffer_bit_bang(hw, offset, 1, &first);
    if (status != LORVEX_SUCCESS) return status;
    // With pages of 32 words the last lap begins with 96, and 128 - 96 = 32. A part with pages of
    // 128 does not wrap, reads back 0 and gives 128. A first word of 100 would give 28, which is
    // no power of two and is refused, as is a value outside the pattern.
    const uint16_t page = kLargestPageWords - first;
    if (first >= kLargestPageWords || !std::has_single_bit(page)) return LORVEX_FAIL_EEPROM;
    hw->eeprom.word_page_size = page;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Detected EEPROM page size = %d words.", __func__,
                  page);
    return LORVEX_SUCCESS;
}

lorvex_status CheckRun(lorvex_hw* hw, uint32_t offset, uint32_t count) {
    (void)hw->eeprom.ops.init_params(hw);
    // The result of the initialisation can be ignored: if it found no EEPROM or could not read the
    // register, the size is 0 and the test below fails. The sum is formed in 32 bits and does not
    // wrap.
    if (count == 0) return LORVEX_FAIL_ARGUMENT;
    return offset + count > hw->eeprom.word_size ? LORVEX_FAIL_EEPROM : LORVEX_SUCCESS;
}

// ---- The word registers

// All ones is a device that has gone, or a blank word at the end of the register's reach.
bool IsAllOnesReal(lorvex_hw* hw, uint32_t reg) {
    uint32_t status = 0;
    // The status register shows whether the device still answers. The second reading then has to
    // be all ones again, so a single bad answer is not taken for data.
    return lorvex_try_read_reg(hw, LORVEX_STATUS, &status) &&
           lorvex_read_reg(hw, reg) == UINT32_MAX;
}

lorvex_status lorvex_poll_eerd_eewr_done(lorvex_hw* hw, uint32_t reg, uint32_t* answer) {
    VekTraceEntry();
    // All ones has the done bit set too, so that bit alone cannot tell a finished word from a
    // device that is gone. The last reading stays in *answer, from which a read takes its data.
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kWordPolls, kPollPauseUs, [&] {
            *answer = lorvex_read_reg(hw, reg);
            return (*answer & WORD_DONE) != 0 && (*answer != UINT32_MAX || IsAllOnesReal(hw, reg));
        })) {
        return LORVEX_SUCCESS;
    }
    return lorvex_fail(LORVEX_FAIL_EEPROM, "EEPROM read/write done polling timed out");
}

// The default argument is evaluated at the call, so the trace names the calling function and not
// this helper.
lorvex_status CheckStartOfRun(lorvex_hw* hw, uint32_t offset, uint32_t count,
                              const char* function = __builtin_FUNCTION()) {
    (void)hw->eeprom.ops.init_params(hw);
    if (count == 0) return lorvex_fail(LORVEX_FAIL_ARGUMENT, "Invalid EEPROM words", function);
    if (offset < hw->eeprom.word_size) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_EEPROM, "Invalid EEPROM offset", function);
}

// ---- Checksum

lorvex_status ReadOrTrace(lorvex_hw* hw, uint16_t offset, uint16_t* word,
                          const char* function = __builtin_FUNCTION()) {
    // Success passes through lorvex_fail as well, and the callers rely on getting it back
    // unchanged.
    return lorvex_fail(hw->eeprom.ops.read(hw, offset, word), "EEPROM read failed", function);
}

// Stands for an absent section, both as a pointer and as a length.
bool IsBlank(uint16_t word) { return word == 0 || word == 0xFFFF; }

// A run beyond the EEPROM ends with the failed read at its size, long before the offset could wrap.
bool AddWords(lorvex_hw* hw, uint32_t first, uint32_t count, uint16_t* sum) {
    for (uint32_t offset = first; offset < first + count; ++offset) {
        uint16_t word = 0;
        if (hw->eeprom.ops.read(hw, offset, &word) != LORVEX_SUCCESS) return false;
        *sum += word;
    }
    return true;
}

// The pointer leads to a length word, followed by that many words of data. Pointer 0x100 with
// length 3 adds words 0x101 to 0x103; the length itself is not added. An absent section is no
// failure.
bool AddSection(lorvex_hw* hw, uint16_t pointer_word, uint16_t* sum) {
    uint16_t pointer = 0;
    if (hw->eeprom.ops.read(hw, pointer_word, &pointer) != LORVEX_SUCCESS) return false;
    if (IsBlank(pointer)) return true;
    uint16_t length = 0;
    if (hw->eeprom.ops.read(hw, pointer, &length) != LORVEX_SUCCESS) return false;
    return IsBlank(length) || AddWords(hw, pointer + 1, length, sum);
}

}  // namespace

lorvex_status lorvex_init_eeprom_params_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_eeprom_info& eeprom = hw->eeprom;
    // Makes repeated calls cheap, since the access functions call this each time. The type stays
    // unknown until the register has been read.
    if (eeprom.type != LORVEX_EEPROM_UNKNOWN) return LORVEX_SUCCESS;
    eeprom.semaphore_delay = kReleasePauseMs;
    eeprom.word_page_size = eeprom.word_size = 0;

    uint32_t eec = 0;
    if (!lorvex_try_read_reg(hw, hw->mac_regs->eec, &eec)) return LORVEX_SUCCESS;  // asked again
    eeprom.type = LORVEX_EEPROM_NONE;
    // The size field is an exponent: 8 gives 64 << 8 = 16,384 words, exactly the reach of the word
    // registers. Without the present bit the size stays 0.
    if (eec & LORVEX_EEC_PRESENT) {
        eeprom.type = LORVEX_EEPROM_SPI;
        // 65,536 words or more leave 0, and then every access fails.
        eeprom.word_size = static_cast<uint16_t>(64u << GetBits(eec, LORVEX_EEC_SIZE));
    }
    eeprom.address_bits = eec & EEC_WIDE_ADDRESS ? 16 : 8;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                  "%s: Eeprom params: type = %d, size = %d, address bits: %d\n", __func__,
                  eeprom.type, eeprom.word_size, eeprom.address_bits);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_eeprom_bit_bang_generic(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    VekTraceEntry();
    const lorvex_status status = CheckRun(hw, offset, 1);
    if (status != LORVEX_SUCCESS) return status;
    return lorvex_read_eeprom_buffer_bit_bang(hw, offset, 1, value);
}

lorvex_status lorvex_read_eeprom_buffer_bit_bang_generic(lorvex_hw* hw, uint16_t offset,
                                                         uint16_t count, uint16_t* words) {
    VekTraceEntry();
    lorvex_status status = CheckRun(hw, offset, count);
    // Each chunk is a complete transfer that takes and releases the locks, so 600 words go as 256,
    // 256 and 88. A failed chunk ends the loop.
    for (uint32_t done = 0; status == LORVEX_SUCCESS && done < count; done += kChunkWords) {
        status = lorvex_read_eeprom_buffer_bit_bang(
            hw, offset + done, std::min(count - done, kChunkWords), words + done);
    }
    return status;
}

lorvex_status lorvex_write_eeprom_generic(lorvex_hw* hw, uint16_t offset, uint16_t value) {
    VekTraceEntry();
    // Writes this one word and leaves the checksum alone; lorvex_update_eeprom_checksum_generic
    // has to follow once the changes are done.
    const lorvex_status status = CheckRun(hw, offset, 1);
    if (status != LORVEX_SUCCESS) return status;
    return lorvex_write_eeprom_buffer_bit_bang(hw, offset, 1, &value);
}

lorvex_status lorvex_write_eeprom_buffer_bit_bang_generic(lorvex_hw* hw, uint16_t offset,
                                                          uint16_t count, const uint16_t* words) {
    VekTraceEntry();
    lorvex_status status = CheckRun(hw, offset, count);
    if (status != LORVEX_SUCCESS) return status;

    // The pattern may only land on words that are written afterwards. It takes the last of them: if
    // the run then fails, the header at the EEPROM's start is still whole. Without a page size the
    // run goes word by word.
    const uint32_t last_block = (offset + count) / kLargestPageWords - 1;
    // For offset 0 and count 300 the last whole block is 300 / 128 - 1 = 1, so the pattern lands
    // on words 128 to 255, which the run covers.
    const uint32_t probe = last_block * kLargestPageWords;
    // More than 128 words guarantee at least one block, so the subtraction above cannot have
    // wrapped when `probe` is used. Offset 100 with count 130 gives probe 0, which lies before the
    // run, and no test is made. A size once learned is kept for later runs.
    if (hw->eeprom.word_page_size == 0 && count > kLargestPageWords && probe >= offset) {
        (void)lorvex_detect_eeprom_page_size_generic(hw, probe);
    }
    for (uint32_t done = 0; status == LORVEX_SUCCESS && done < count; done += kChunkWords) {
        status = lorvex_write_eeprom_buffer_bit_bang(
            hw, offset + done, std::min(count - done, kChunkWords), words + done);
    }
    return status;
}

lorvex_status lorvex_read_eerd_generic(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    VekTraceEntry();
    return lorvex_read_eerd_buffer_generic(hw, offset, 1, value);
}

lorvex_status lorvex_read_eerd_buffer_generic(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                              uint16_t* words) {
    VekTraceEntry();
    const lorvex_status status = CheckStartOfRun(hw, offset, count);
    if (status != LORVEX_SUCCESS) return status;
    // One word beyond the reach sends the whole run over the serial lines: offset 0x3FFF with
    // count 1 still uses the register, with count 2 it does not. That path also checks the end of
    // the run against the size.
    if (hw->eeprom.type == LORVEX_EEPROM_SPI && offset + count > LORVEX_EERD_REACH) {
        return lorvex_read_eeprom_buffer_bit_bang_generic(hw, offset, count, words);
    }
    for (uint32_t i = 0; i < count; ++i) {
        // Word 0x10 becomes 0x10 << 2 | 1 = 0x41.
        const uint32_t command = (offset + i) << WORD_OFFSET_SHIFT | WORD_START;
        uint32_t answer = 0;
        // A write that fails skips the poll, which would otherwise wait out its full time on a
        // dead device.
        if (!lorvex_try_write_reg(hw, EERD, command) ||
            lorvex_poll_eerd_eewr_done(hw, EERD, &answer) != LORVEX_SUCCESS) {
            return lorvex_fail(LORVEX_FAIL_EEPROM, "Eeprom read timed out");
        }
        words[i] = GetBits(answer, WORD_DATA);
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_eewr_generic(lorvex_hw* hw, uint16_t offset, uint16_t value) {
    VekTraceEntry();
    return lorvex_write_eewr_buffer_generic(hw, offset, 1, &value);
}

lorvex_status lorvex_write_eewr_buffer_generic(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                               const uint16_t* words) {
    VekTraceEntry();
    lorvex_status status = CheckStartOfRun(hw, offset, count);
    if (status != LORVEX_SUCCESS) return status;
    for (uint32_t i = 0; i < count && status == LORVEX_SUCCESS; ++i) {
        // Data and offset go in one write: 0x1234 for word 0x10 is 0x12340041.
        const uint32_t command =
            PutBits(0u, WORD_DATA, words[i]) | (offset + i) << WORD_OFFSET_SHIFT | WORD_START;
        uint32_t answer = 0;
        // Waits before the write too, since a word still in progress must finish before the
        // register takes another command; the wait afterwards confirms this word.
        status = lorvex_poll_eerd_eewr_done(hw, EEWR, &answer);
        if (status != LORVEX_SUCCESS) break;
        status = lorvex_try_write_reg(hw, EEWR, command)
                     ? lorvex_poll_eerd_eewr_done(hw, EEWR, &answer)
                     : LORVEX_FAIL_EEPROM;
    }
    return lorvex_fail(status, "Eeprom write EEWR timed out");
}

lorvex_status lorvex_calc_eeprom_checksum_generic(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t sum = 0;
    // Covers the words before the checksum word, which include the section pointers themselves.
    bool readable = AddWords(hw, 0, LORVEX_EEPROM_CHECKSUM_WORD, &sum);
    for (uint16_t word = FIRST_SUMMED_POINTER; readable && word <= LAST_SUMMED_POINTER; ++word) {
        readable = AddSection(hw, word, &sum);
    }
    if (!readable) return lorvex_fail(LORVEX_FAIL_EEPROM, "EEPROM read failed");
    // Chosen so that the sum plus the checksum gives LORVEX_EEPROM_SUM modulo 65,536: a sum of
    // 0xC000 yields 0xFABA. The cast keeps the result between 0 and 0xFFFF, so it cannot be
    // mistaken for a negative status.
    return lorvex_status{static_cast<uint16_t>(LORVEX_EEPROM_SUM - sum)};
}

// Both read one word first: a dead EEPROM is found out without the whole sum.
lorvex_status lorvex_validate_eeprom_checksum_generic(lorvex_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    uint16_t word = 0;
    lorvex_status status = ReadOrTrace(hw, 0, &word);
    if (status != LORVEX_SUCCESS) return status;
    const lorvex_status computed = hw->eeprom.ops.calc_checksum(hw);
    if (computed < 0) return computed;
    status = ReadOrTrace(hw, LORVEX_EEPROM_CHECKSUM_WORD, &word);
    if (status != LORVEX_SUCCESS) return status;
    // Handed out before the comparison, so the caller gets it on a mismatch too.
    if (checksum != nullptr) *checksum = static_cast<uint16_t>(computed);
    return word == computed ? LORVEX_SUCCESS : LORVEX_FAIL_CHECKSUM;
}

lorvex_status lorvex_update_eeprom_checksum_generic(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    const lorvex_status status = ReadOrTrace(hw, 0, &word);
    if (status != LORVEX_SUCCESS) return status;
    // Splits the combined result of calc_checksum: a checksum of 0 or more becomes success, a
    // negative status stays as it is. On failure the value stored in *checksum has no meaning.
    const auto calculate = [](lorvex_hw* of, uint16_t* checksum) {
        const lorvex_status computed = of->eeprom.ops.calc_checksum(of);
        *checksum = static_cast<uint16_t>(computed);
        return std::min(computed, LORVEX_SUCCESS);
    };
    return _VekSealEeprom(hw, LORVEX_EEPROM_CHECKSUM_WORD, calculate, hw->eeprom.ops.write,
                          hw->eeprom.ops.read, LORVEX_FAIL_CHECKSUM);
}
