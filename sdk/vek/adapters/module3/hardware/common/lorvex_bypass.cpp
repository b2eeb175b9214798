#include "module3/hardware/common/lorvex_bypass.h"

#include "module3/hardware/common/lorvex_glue.h"

namespace {

// Bits of LORVEX_PINS. The bit that makes a pin an output stands 8 places above its level.
struct PINS {
    uint32_t Clock;
    uint32_t DataOut;
    uint32_t DataIn;
};
constexpr PINS kV129Pins = {0x80, 0x1, 0x40};
constexpr PINS kV344Pins = {0x4, 0x1, 0x2};
constexpr uint32_t DirectionOf(uint32_t pins) { return pins << 8; }

constexpr BIT_FIELD PAGE = Bits(31, 30);
constexpr uint32_t PAGE_CONTROL = 0;
constexpr uint32_t PAGE_TIME = 1;
constexpr uint32_t PAGE_EEPROM = 2;
constexpr uint32_t WRITE = 1u << 29;
constexpr uint32_t CONTROL_SETTINGS = 0x7'3FF0;
constexpr uint32_t CONTROL_STATE = 0xC;  // 0 while the controller has none to report
constexpr uint32_t TIME_VALUE = 0x3FF'FFFF;
constexpr BIT_FIELD EEPROM_ADDRESS = Bits(15, 8);
constexpr BIT_FIELD EEPROM_DATA = Bits(7, 0);

constexpr uint32_t kEdgeMs = 1;
constexpr uint32_t kWriteMs = 100;
constexpr uint32_t kReadBacks = 6;

void Drive(lorvex_hw* hw, uint32_t pins) {
    lorvex_write_reg(hw, LORVEX_PINS, pins);
    lorvex_flush(hw);
    VekDelayMilliseconds(kEdgeMs);
}

bool Exchange(lorvex_hw* hw, uint32_t command, uint32_t* answer) {
    return lorvex_bypass_rw_generic(hw, command, answer) == LORVEX_SUCCESS;
}

}  // namespace

lorvex_status lorvex_bypass_rw_generic(lorvex_hw* hw, uint32_t command, uint32_t* answer) {
    VekTraceEntry();
    if (answer == nullptr) return LORVEX_FAIL_RANGE;
    if (hw->mac.type != lorvex_mac_V129 && hw->mac.type != lorvex_mac_V344)
        return LORVEX_FAIL_UNKNOWN_DEVICE;
    const PINS& pin = hw->mac.type == lorvex_mac_V129 ? kV129Pins : kV344Pins;

    // A frame starts when the data fall while the clock is high.
    uint32_t pins = lorvex_read_confirmed_reg(hw, LORVEX_PINS) & ~DirectionOf(pin.DataIn);
    Drive(hw, pins |= DirectionOf(pin.Clock | pin.DataOut) | pin.Clock | pin.DataOut);
    Drive(hw, pins &= ~pin.DataOut);
    Drive(hw, pins &= ~pin.Clock);

    uint32_t received = 0;
    for (uint32_t bit = 1u << 31; bit != 0; bit >>= 1) {
        pins = command & bit ? pins | pin.DataOut : pins & ~pin.DataOut;
        Drive(hw, pins);
        Drive(hw, pins | pin.Clock);
        Drive(hw, pins & ~pin.Clock);
        pins = lorvex_read_confirmed_reg(hw, LORVEX_PINS);
        if (pins & pin.DataIn) received |= bit;
        VekDelayMilliseconds(kEdgeMs);
    }

    // It ends when they rise while the clock is high.
    pins = (pins | pin.Clock) & ~pin.DataOut;
    Drive(hw, pins);
    lorvex_write_reg(hw, LORVEX_PINS, pins | pin.DataOut);
    lorvex_flush(hw);

    *answer = PutBits(received, PAGE, GetBits(command, PAGE));
    return LORVEX_SUCCESS;
}

uint8_t lorvex_bypass_valid_rd_generic(uint32_t written, uint32_t read) {
    VekTraceEntry();
    const uint32_t page = GetBits(written, PAGE);
    const uint32_t differences = written ^ read;
    if (GetBits(read, PAGE) != page) return false;
    if (page == PAGE_CONTROL) return !(differences & CONTROL_SETTINGS) && (read & CONTROL_STATE);
    return page != PAGE_TIME || !(differences & TIME_VALUE);
}

lorvex_status lorvex_bypass_set_generic(lorvex_hw* hw, uint32_t command, uint32_t events,
                                        uint32_t action) {
    VekTraceEntry();
    uint32_t answer = 0;
    if (!Exchange(hw, command, &answer)) return LORVEX_FAIL_ARGUMENT;
    const uint32_t written = action | (answer & ~events) | WRITE;
    if (!Exchange(hw, written, &answer)) return LORVEX_FAIL_ARGUMENT;
    if (GetBits(written, PAGE) != PAGE_CONTROL) {
        VekDelayMilliseconds(kWriteMs);
        return LORVEX_SUCCESS;
    }
    for (uint32_t tries = 0; tries < kReadBacks; ++tries) {
        if (!Exchange(hw, PutBits(0u, PAGE, PAGE_CONTROL), &answer)) return LORVEX_FAIL_ARGUMENT;
        if (lorvex_bypass_valid_rd_generic(written, answer)) return LORVEX_SUCCESS;
    }
    return LORVEX_FAIL_BYPASS_WRITE;
}

lorvex_status lorvex_bypass_rd_eep_generic(lorvex_hw* hw, uint32_t address, uint8_t* value) {
    VekTraceEntry();
    const uint32_t command = PutBits(PutBits(0u, PAGE, PAGE_EEPROM), EEPROM_ADDRESS, address);
    uint32_t answer = 0;
    if (!Exchange(hw, command | WRITE, &answer)) return LORVEX_FAIL_ARGUMENT;  // sets the address
    VekDelayMilliseconds(kWriteMs);
    if (!Exchange(hw, command, &answer)) return LORVEX_FAIL_ARGUMENT;
    *value = GetBits(answer, EEPROM_DATA);
    return LORVEX_SUCCESS;
}
