/*
 * Drives the Microwire EEPROM bit by bit through one control register, and keeps its words in
 * hw->eeprom. A command selects the part, shifts out opcode, address and data, and ends with a
 * standby. The checksum functions read the part itself, while the getters use the copy. The
 * signature word in the copy doubles as the mark that it is loaded: a write or a failed load sets
 * it to 0, and pexa_ee_cache_ready then reads the part again.
 */
#include "module2/hardware/pexa_eeprom.h"

#include "module2/hardware/pexa_registers.h"
#include "storage/eeprom_generic.h"
#include "storage/microwire_lines.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_HARDWARE_CODE;

// The pause after a line change. Reading a word takes nine bits out at 150 us, sixteen in at 100
// us and a standby of 200 us, so 3.15 ms, and about 200 ms for 64 words.
constexpr uint32_t kEdgeUs = 50;
// At 50 us each, one wait lasts up to 10 ms.
constexpr uint32_t kReadyPolls = 200;

constexpr uint32_t OPCODE_BITS = 3;
// The leading 1 of each opcode is the start bit of Microwire.
constexpr uint32_t OPCODE_READ = 0b110;
constexpr uint32_t OPCODE_WRITE = 0b101;
constexpr uint32_t LONG_OPCODE_BITS = 5;
constexpr uint32_t OPCODE_ENABLE_WRITES = 0b10011;
constexpr uint32_t OPCODE_DISABLE_WRITES = 0b10000;
// Brings a long opcode to nine bits, the length of a short one with its address: 5 + 4 = 3 + 6.
constexpr uint32_t FILLER_BITS = 4;  // behind a long opcode
constexpr uint32_t ADDRESS_BITS = 6;
constexpr uint32_t WORD_BITS = 16;

constexpr uint32_t SIGNATURE_WORD = 10;
constexpr BIT_FIELD SIGNATURE = Bits(15, 14);
// The top two bits must be 01, so 0x4000 passes while 0 and 0xFFFF fail. A word of 0 is therefore
// enough to mark the copy as stale.
constexpr uint16_t SIGNATURE_VALID = 1;
constexpr uint32_t DEVICE_ID_WORD = 13;

using LINES = MICROWIRE_LINES<uint32_t>;

LINES lines_of(pexa_hw* hw) { return {hw->adapter, PEXA_EEPROM_CONTROL}; }

void pulse_clock(LINES& lines) {
    lines.Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
    lines.Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
}

// Clock and input go low before the select line rises, so that the part does not see a start bit
// or a clock edge at that moment.
void select_part(LINES& lines) {
    lines.Begin();
    lines.Set(MICROWIRE_CLOCK, 0).Set(MICROWIRE_INPUT, 0).Write();
    lines.Set(MICROWIRE_SELECT, 1).Write();
}

// Sends the highest bit first, and sets each bit before its clock pulse. For 0b110 with a count of
// 3 the lowest bits of value >> 2, >> 1 and >> 0 are 1, 1 and 0.
void shift_out(LINES& lines, uint32_t value, uint32_t count) {
    lines.Read();
    lines.Set(MICROWIRE_OUTPUT, 0);
    for (uint32_t bit = count; bit-- > 0;) {
        lines.Set(MICROWIRE_INPUT, value >> bit).Write(kEdgeUs);
        pulse_clock(lines);
    }
    lines.Set(MICROWIRE_INPUT, 0).Write();
}

// The highest bit comes first, and each is read 50 us after the rising edge, while the clock is
// still high.
uint16_t shift_in(LINES& lines) {
    lines.Read();
    lines.Set(MICROWIRE_OUTPUT, 0).Set(MICROWIRE_INPUT, 0);
    uint32_t word = 0;
    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        lines.Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
        lines.Read();
        word = word << 1 | lines.Output();
        lines.Set(MICROWIRE_INPUT, 0).Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
    }
    return static_cast<uint16_t>(word);
}

// Ends a command and leaves the part selected for the next.
void standby(LINES& lines) {
    lines.Begin();
    // The falling select ends the command, and after a write it also starts the part's own write
    // cycle. Select rises again below, so the next opcode can follow without select_part.
    lines.Set(MICROWIRE_SELECT, 0).Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
    lines.Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
    lines.Set(MICROWIRE_SELECT, 1).Write(kEdgeUs);
    lines.Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
}

void release_part(LINES& lines) {
    lines.Begin();
    lines.Set(MICROWIRE_SELECT, 0).Set(MICROWIRE_INPUT, 0).Write();
    pulse_clock(lines);
}

// The standby makes the part show its state on the data line, where 1 means ready. A broken line
// ends the polling early but does not count as ready.
bool wait_until_ready(LINES& lines) {
    standby(lines);
    const bool ended = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kEdgeUs, [&] {
        lines.Read();
        return lines.Broken || lines.Output();
    });
    return ended && !lines.Broken;
}

void send_long_opcode(LINES& lines, uint32_t opcode) {
    shift_out(lines, opcode, LONG_OPCODE_BITS);
    shift_out(lines, 0, FILLER_BITS);
}

// Reads the part, not the copy, and stops at the first failed word. The sum wraps at 16 bits,
// which the checksum relies on.
VEK_STATUS sum_of_words(pexa_hw* hw, uint32_t count, uint16_t* sum) {
    *sum = 0;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t word = 0; word < count && status == VEK_SUCCESS; ++word) {
        uint16_t value = 0;
        status = pexa_ee_read_word(hw, word, &value);
        *sum += value;
    }
    return status;
}

bool has_signature(const pexa_hw* hw) {
    return GetBits(hw->eeprom[SIGNATURE_WORD], SIGNATURE) == SIGNATURE_VALID;
}

}  // namespace

VEK_STATUS pexa_ee_read_word(pexa_hw* hw, uint32_t word, uint16_t* value) {
    VekTraceEntry();
    LINES lines = lines_of(hw);
    select_part(lines);
    shift_out(lines, OPCODE_READ, OPCODE_BITS);
    shift_out(lines, word, ADDRESS_BITS);
    const uint16_t read = shift_in(lines);
    standby(lines);
    lines.WithdrawBroken();
    // A failed read leaves *value alone. Callers count on this and set it to 0 beforehand.
    if (lines.Status == VEK_SUCCESS) *value = read;
    return lines.Status;
}

// Enables writes, sends the word, waits for the part, disables writes again even if it never
// became ready, and then reads the word back.
VEK_STATUS pexa_ee_write_word(pexa_hw* hw, uint32_t word, uint16_t value) {
    VekTraceEntry();
    // Before anything is sent, so that the copy is stale even after a write that fails halfway.
    hw->eeprom[SIGNATURE_WORD] = 0;
    LINES lines = lines_of(hw);
    select_part(lines);
    send_long_opcode(lines, OPCODE_ENABLE_WRITES);
    standby(lines);
    shift_out(lines, OPCODE_WRITE, OPCODE_BITS);
    shift_out(lines, word, ADDRESS_BITS);
    shift_out(lines, value, WORD_BITS);
    // Twice, for the part ignores the next command while it writes.
    const bool ready = wait_until_ready(lines) || wait_until_ready(lines);
    standby(lines);
    send_long_opcode(lines, OPCODE_DISABLE_WRITES);
    release_part(lines);
    lines.WithdrawBroken();

    uint16_t stored = 0;
    VEK_STATUS status = lines.Status;
    if (status == VEK_SUCCESS) status = pexa_ee_read_word(hw, word, &stored);
    if (status != VEK_SUCCESS) return status;
    // Both must hold: a part that never reported ready fails even when the right word is read
    // back.
    return ready && stored == value ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

bool pexa_ee_checksum_valid(pexa_hw* hw) {
    VekTraceEntry();
    uint16_t sum = 0;
    return sum_of_words(hw, PEXA_EEPROM_WORDS, &sum) == VEK_SUCCESS && sum == PEXA_EEPROM_SUM;
}

// Sums the words before the checksum word. A sum of 0xC000 gives 0xBABA - 0xC000 = 0xFABA, and
// adding both gives 0xBABA again in 16 bits. The result means something only if the status is
// success.
VEK_STATUS pexa_ee_calculate_checksum(pexa_hw* hw, uint16_t* checksum) {
    uint16_t sum = 0;
    const VEK_STATUS status = sum_of_words(hw, PEXA_EEPROM_CHECKSUM_WORD, &sum);
    *checksum = PEXA_EEPROM_SUM - sum;
    return status;
}

VEK_STATUS pexa_ee_store_checksum(pexa_hw* hw) {
    VekTraceEntry();
    return _VekSealEeprom(hw, PEXA_EEPROM_CHECKSUM_WORD, pexa_ee_calculate_checksum,
                          pexa_ee_write_word, pexa_ee_read_word, VEK_EEPROM_WRITE_FAILED);
}

bool pexa_get_eeprom_data(pexa_hw* hw) {
    VekTraceEntry();
    VekDebugPrint(kTrace, "%s: pexa_ee: Reading eeprom data\n", __func__);
    bool readable = true;
    uint16_t sum = 0;
    for (uint32_t word = 0; word < PEXA_EEPROM_WORDS; ++word) {
        // Zeroed first, because after the first failed read the remaining words are no longer read
        // and must not keep old values.
        hw->eeprom[word] = 0;
        readable = readable && pexa_ee_read_word(hw, word, &hw->eeprom[word]) == VEK_SUCCESS;
        sum += hw->eeprom[word];
    }
    if (!readable || sum != PEXA_EEPROM_SUM) {
        VekDebugPrint(kTrace, "%s: pexa_ee: Checksum invalid.\n", __func__);
        // The signature itself may be fine although the sum is wrong, and would then make the bad
        // copy pass as loaded.
        hw->eeprom[SIGNATURE_WORD] = 0;
        return false;
    }
    if (!has_signature(hw)) {
        VekDebugPrint(kTrace, "%s: pexa_ee: Signature invalid.\n", __func__);
        return false;
    }
    return true;
}

// While the part holds a wrong sum or signature, each call reads it again and takes that time
// again.
bool pexa_ee_cache_ready(pexa_hw* hw) {
    VekTraceEntry();
    return has_signature(hw) || pexa_get_eeprom_data(hw);
}

bool pexa_get_ee_mac_addr(pexa_hw* hw, uint8_t* address) {
    VekTraceEntry();
    if (!pexa_ee_cache_ready(hw)) return false;
    for (uint32_t i = 0; i < PEXA_ADDRESS_BYTES; ++i) {
        // The low byte of each word comes first: words 0x2211 and 0x4433 start the address with 11
        // 22 33 44.
        address[i] = static_cast<uint8_t>(hw->eeprom[i / 2] >> 8 * (i % 2));
        VekDebugPrint(kTrace, "%s: mac(%d) = %.2X\n", __func__, i, address[i]);
    }
    return true;
}

// A word out of range gives 0 without loading the copy. A stored 0 looks the same to the caller.
uint16_t pexa_ee_cached_word(pexa_hw* hw, uint32_t word) {
    VekTraceEntry();
    return word < PEXA_EEPROM_WORDS && pexa_ee_cache_ready(hw) ? hw->eeprom[word] : 0;
}

uint32_t pexa_get_ee_words_8_and_9(pexa_hw* hw) {
    // Word 9 is the high half: 0x5678 in word 8 and 0x1234 in word 9 give 0x12345678.
    return pexa_ee_cache_ready(hw) ? hw->eeprom[8] | uint32_t{hw->eeprom[9]} << 16 : 0;
}

uint16_t pexa_get_ee_word_3(pexa_hw* hw) { return pexa_ee_cached_word(hw, 3); }
uint16_t pexa_get_ee_signature_word(pexa_hw* hw) { return pexa_ee_cached_word(hw, SIGNATURE_WORD); }
uint16_t pexa_get_ee_word_11(pexa_hw* hw) { return pexa_ee_cached_word(hw, 11); }
uint16_t pexa_get_ee_word_12(pexa_hw* hw) { return pexa_ee_cached_word(hw, 12); }
uint16_t pexa_get_ee_device_id(pexa_hw* hw) { return pexa_ee_cached_word(hw, DEVICE_ID_WORD); }
uint16_t pexa_get_ee_word_14(pexa_hw* hw) { return pexa_ee_cached_word(hw, 14); }
uint16_t pexa_get_ee_flash_word(pexa_hw* hw) {
    return pexa_ee_cached_word(hw, PEXA_EEPROM_FLASH_WORD);
}
uint16_t pexa_get_ee_word_32(pexa_hw* hw) { return pexa_ee_cached_word(hw, 32); }
uint8_t pexa_get_ee_word_34_low(pexa_hw* hw) { return pexa_ee_cached_word(hw, 34) & 0xFF; }
uint8_t pexa_get_ee_word_34_high(pexa_hw* hw) { return pexa_ee_cached_word(hw, 34) >> 8; }
