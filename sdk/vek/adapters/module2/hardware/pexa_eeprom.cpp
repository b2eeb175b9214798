#include "module2/hardware/pexa_eeprom.h"

#include "module2/hardware/pexa_registers.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_HARDWARE_CODE;

constexpr uint32_t kEdgeUs = 50;
constexpr uint32_t kReadyPolls = 200;

constexpr uint32_t OPCODE_BITS = 3;
constexpr uint32_t OPCODE_READ = 0b110;
constexpr uint32_t OPCODE_WRITE = 0b101;
constexpr uint32_t LONG_OPCODE_BITS = 5;
constexpr uint32_t OPCODE_ENABLE_WRITES = 0b10011;
constexpr uint32_t OPCODE_DISABLE_WRITES = 0b10000;
constexpr uint32_t FILLER_BITS = 4;  // behind a long opcode
constexpr uint32_t ADDRESS_BITS = 6;
constexpr uint32_t WORD_BITS = 16;

constexpr uint32_t SIGNATURE_WORD = 10;
constexpr BIT_FIELD SIGNATURE = Bits(15, 14);
constexpr uint16_t SIGNATURE_VALID = 1;
constexpr uint32_t DEVICE_ID_WORD = 13;

// The control register as it was read, with the changes made since.
struct LINES {
    explicit LINES(pexa_hw* owner) : hw(owner) { read(); }

    void read() { value = pexa_read(hw, PEXA_EEPROM_CONTROL); }
    LINES& set(BIT_FIELD line, uint32_t level) {
        value = PutBits(value, line, level);
        return *this;
    }
    void write() const { pexa_write(hw, PEXA_EEPROM_CONTROL, value); }
    void write_and_wait() const {
        write();
        VekDelayMicroseconds(kEdgeUs);
    }
    void pulse_clock() {
        set(PEXA_EEPROM_CLOCK, 1).write_and_wait();
        set(PEXA_EEPROM_CLOCK, 0).write_and_wait();
    }

    pexa_hw* hw;
    uint32_t value = 0;
};

void select_part(pexa_hw* hw) {
    LINES lines(hw);
    lines.set(PEXA_EEPROM_CLOCK, 0).set(PEXA_EEPROM_INPUT, 0).write();
    lines.set(PEXA_EEPROM_SELECT, 1).write();
}

void shift_out(pexa_hw* hw, uint32_t value, uint32_t count) {
    LINES lines(hw);
    lines.set(PEXA_EEPROM_OUTPUT, 0);
    for (uint32_t bit = count; bit-- > 0;) {
        lines.set(PEXA_EEPROM_INPUT, value >> bit).write_and_wait();
        lines.pulse_clock();
    }
    lines.set(PEXA_EEPROM_INPUT, 0).write();
}

uint16_t shift_in(pexa_hw* hw) {
    LINES lines(hw);
    lines.set(PEXA_EEPROM_OUTPUT, 0).set(PEXA_EEPROM_INPUT, 0);
    uint32_t word = 0;
    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        lines.set(PEXA_EEPROM_CLOCK, 1).write_and_wait();
        lines.read();
        word = word << 1 | GetBits(lines.value, PEXA_EEPROM_OUTPUT);
        lines.set(PEXA_EEPROM_INPUT, 0).set(PEXA_EEPROM_CLOCK, 0).write_and_wait();
    }
    return static_cast<uint16_t>(word);
}

// Ends a command and leaves the part selected for the next.
void standby(pexa_hw* hw) {
    LINES lines(hw);
    lines.set(PEXA_EEPROM_SELECT, 0).set(PEXA_EEPROM_CLOCK, 0).write_and_wait();
    lines.set(PEXA_EEPROM_CLOCK, 1).write_and_wait();
    lines.set(PEXA_EEPROM_SELECT, 1).write_and_wait();
    lines.set(PEXA_EEPROM_CLOCK, 0).write_and_wait();
}

void release_part(pexa_hw* hw) {
    LINES lines(hw);
    lines.set(PEXA_EEPROM_SELECT, 0).set(PEXA_EEPROM_INPUT, 0).write();
    lines.pulse_clock();
}

bool wait_until_ready(pexa_hw* hw) {
    standby(hw);
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kEdgeUs, [&] {
        return GetBits(pexa_read(hw, PEXA_EEPROM_CONTROL), PEXA_EEPROM_OUTPUT) != 0;
    });
}

void send_long_opcode(pexa_hw* hw, uint32_t opcode) {
    shift_out(hw, opcode, LONG_OPCODE_BITS);
    shift_out(hw, 0, FILLER_BITS);
}

uint16_t sum_of_words(pexa_hw* hw, uint32_t count) {
    uint16_t sum = 0;
    for (uint32_t word = 0; word < count; ++word) sum += pexa_ee_read_word(hw, word);
    return sum;
}

bool has_signature(const pexa_hw* hw) {
    return GetBits(hw->eeprom[SIGNATURE_WORD], SIGNATURE) == SIGNATURE_VALID;
}

}  // namespace

uint16_t pexa_ee_read_word(pexa_hw* hw, uint32_t word) {
    VekTraceEntry();
    select_part(hw);
    shift_out(hw, OPCODE_READ, OPCODE_BITS);
    shift_out(hw, word, ADDRESS_BITS);
    const uint16_t value = shift_in(hw);
    standby(hw);
    return value;
}

bool pexa_ee_write_word(pexa_hw* hw, uint32_t word, uint16_t value) {
    VekTraceEntry();
    select_part(hw);
    send_long_opcode(hw, OPCODE_ENABLE_WRITES);
    standby(hw);
    shift_out(hw, OPCODE_WRITE, OPCODE_BITS);
    shift_out(hw, word, ADDRESS_BITS);
    shift_out(hw, value, WORD_BITS);
    const bool ready = wait_until_ready(hw);
    standby(hw);
    send_long_opcode(hw, OPCODE_DISABLE_WRITES);
    release_part(hw);
    hw->eeprom[SIGNATURE_WORD] = 0;
    return ready;
}

bool pexa_ee_checksum_valid(pexa_hw* hw) {
    VekTraceEntry();
    return sum_of_words(hw, PEXA_EEPROM_WORDS) == PEXA_EEPROM_SUM;
}

bool pexa_ee_store_checksum(pexa_hw* hw) {
    VekTraceEntry();
    const uint16_t checksum = PEXA_EEPROM_SUM - sum_of_words(hw, PEXA_EEPROM_CHECKSUM_WORD);
    return pexa_ee_write_word(hw, PEXA_EEPROM_CHECKSUM_WORD, checksum);
}

bool pexa_get_eeprom_data(pexa_hw* hw) {
    VekTraceEntry();
    VekDebugPrint(kTrace, "%s: pexa_ee: Reading eeprom data\n", __func__);
    uint16_t sum = 0;
    for (uint32_t word = 0; word < PEXA_EEPROM_WORDS; ++word) {
        hw->eeprom[word] = pexa_ee_read_word(hw, word);
        sum += hw->eeprom[word];
    }
    if (sum != PEXA_EEPROM_SUM) {
        VekDebugPrint(kTrace, "%s: pexa_ee: Checksum invalid.\n", __func__);
        hw->eeprom[SIGNATURE_WORD] = 0;
        return false;
    }
    if (!has_signature(hw)) {
        VekDebugPrint(kTrace, "%s: pexa_ee: Signature invalid.\n", __func__);
        return false;
    }
    return true;
}

bool pexa_ee_cache_ready(pexa_hw* hw) {
    VekTraceEntry();
    return has_signature(hw) || pexa_get_eeprom_data(hw);
}

bool pexa_get_ee_mac_addr(pexa_hw* hw, uint8_t* address) {
    VekTraceEntry();
    if (!pexa_ee_cache_ready(hw)) return false;
    for (uint32_t i = 0; i < PEXA_ADDRESS_BYTES; ++i) {
        address[i] = static_cast<uint8_t>(hw->eeprom[i / 2] >> 8 * (i % 2));
        VekDebugPrint(kTrace, "%s: mac(%d) = %.2X\n", __func__, i, address[i]);
    }
    return true;
}

uint16_t pexa_ee_cached_word(pexa_hw* hw, uint32_t word) {
    VekTraceEntry();
    return word < PEXA_EEPROM_WORDS && pexa_ee_cache_ready(hw) ? hw->eeprom[word] : 0;
}

uint32_t pexa_get_ee_words_8_and_9(pexa_hw* hw) {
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
