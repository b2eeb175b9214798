/*
 * Drives an I2C bus from software by changing the clock and data bits of the pin register of bus
 * 0, with a delay after the edges. Pulses make bits, eight bits from the highest down make a byte,
 * and an acknowledge bit follows it. Setting a line's released bit lets go of it, so that the
 * device can pull it low. The functions pass a copy of the register along and write it back whole,
 * so the copy has to stay current. A transfer opens with the start, which claims the pins for
 * software, and closes with the stop, which gives them up.
 */
#include "module5/phy/brenq_i2c_pins.h"

#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "module5/phy/brenq_phy.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kPins = BRENQ_I2C_PINS(0);

// A full pulse waits at least 1 + 4 us high and 1 + 5 us low, 11 us in all, which stays below the
// 100 kHz of standard I2C.
constexpr uint32_t kEdgeUs = 1;
constexpr uint32_t kDataSetupUs = 3;
constexpr uint32_t kClockHighUs = 4;
constexpr uint32_t kClockLowUs = 5;
constexpr uint32_t kStartSetupUs = 5;
constexpr uint32_t kStartHoldUs = 4;
constexpr uint32_t kStopSetupUs = 4;
constexpr uint32_t kBusFreeUs = 5;

constexpr uint32_t kClockStretchPolls = 500;
constexpr uint32_t kAcknowledgePolls = 10;
constexpr uint32_t kResetClocks = 9;  // a byte and its acknowledge

uint32_t ReadPins(VEK_ADAPTER_HANDLE handle) {
    // The starting value has every line high. If a failed read leaves it in place, the result
    // looks like a silent device and not like an acknowledge.
    uint32_t pins = UINT32_MAX;
    (void)brenq_read_confirmed(_VekBrenqHw(handle), kPins, &pins);
    return pins;
}

// The delays count from the moment that the pins change, so the write must not stay posted.
void WritePins(VEK_ADAPTER_HANDLE handle, uint32_t* pins, BIT_FIELD field, bool level) {
    *pins = PutBits(*pins, field, level);
    // Once more after a failure: with an edge missing, the device would take other bits.
    if (brenq_try_write_register(_VekBrenqHw(handle), kPins, *pins) != BRENQ_SUCCESS) {
        brenq_write_register(_VekBrenqHw(handle), kPins, *pins);
    }
    brenq_read_register(_VekBrenqHw(handle), BRENQ_POSTED_WRITE_FLUSH);
}

// Gives the pin register as it is afterwards.
uint32_t ReleaseDataLine(VEK_ADAPTER_HANDLE handle) {
    uint32_t pins = PutBits(ReadPins(handle), BRENQ_I2C_PINS_DATA_OUT, 1);
    // The high level and the release go out in one write.
    WritePins(handle, &pins, BRENQ_I2C_PINS_DATA_RELEASED, true);
    return pins;
}

bool SampleData(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    *pins = ReadPins(handle);
    // _VekBrenqI2CGetData judges the copy that it is given, so the register is read just before.
    return _VekBrenqI2CGetData(handle, pins);
}

void BeginPulse(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    _VekBrenqI2CRaiseClock(handle, pins);
    VekDelayMicroseconds(kClockHighUs);
}

void EndPulse(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    _VekBrenqI2CLowerClock(handle, pins);
    VekDelayMicroseconds(kClockLowUs);
}

VEK_STATUS DataNotSet(bool high) {
    VekDebugPrint(BRENQ_TRACE_PHY, "ERROR: I2C data was not set to %X\n", high);
    return VEK_IO_FAILURE;
}

}  // namespace

// A slow device may hold the clock low, so the pin is read back until it is high. After 500 polls
// the function returns all the same.
void _VekBrenqI2CRaiseClock(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    WritePins(handle, pins, BRENQ_I2C_PINS_CLOCK_RELEASED, true);
    for (uint32_t poll = 0; poll < kClockStretchPolls; poll++) {
        WritePins(handle, pins, BRENQ_I2C_PINS_CLOCK_OUT, true);
        VekDelayMicroseconds(kEdgeUs);
        if (GetBits(ReadPins(handle), BRENQ_I2C_PINS_CLOCK_IN) != 0) return;
    }
}

void _VekBrenqI2CLowerClock(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    *pins = PutBits(*pins, BRENQ_I2C_PINS_CLOCK_OUT, 0);
    // Level and drive change in a single write, so the line goes straight to low.
    WritePins(handle, pins, BRENQ_I2C_PINS_CLOCK_RELEASED, false);
    VekDelayMicroseconds(kEdgeUs);
}

bool _VekBrenqI2CGetData(VEK_ADAPTER_HANDLE handle, uint32_t* pins) {
    WritePins(handle, pins, BRENQ_I2C_PINS_DATA_RELEASED, true);
    VekDelayMicroseconds(kEdgeUs);
    // The level is that of the copy as the caller read it, from before the write above.
    return GetBits(*pins, BRENQ_I2C_PINS_DATA_IN) != 0;
}

VEK_STATUS _VekBrenqI2CSetData(VEK_ADAPTER_HANDLE handle, uint32_t* pins, bool high) {
    *pins = PutBits(*pins, BRENQ_I2C_PINS_DATA_OUT, high);
    WritePins(handle, pins, BRENQ_I2C_PINS_DATA_RELEASED, false);
    VekDelayMicroseconds(kDataSetupUs);
    // A low level is driven and needs no check. A high one is released and read back, because a
    // device can still hold the line down.
    if (!high) return VEK_SUCCESS;
    WritePins(handle, pins, BRENQ_I2C_PINS_DATA_RELEASED, true);
    return SampleData(handle, pins) ? VEK_SUCCESS : DataNotSet(high);
}

// Start condition: data falls while the clock is high. The clock is low at the end, so the first
// data bit can be set.
void _VekBrenqI2CStart(VEK_ADAPTER_HANDLE handle) {
    // The claim for software is made in the copy and takes effect with the first write below.
    uint32_t pins = PutBits(ReadPins(handle), BRENQ_I2C_PINS_BY_SOFTWARE, 1);
    (void)_VekBrenqI2CSetData(handle, &pins, true);
    _VekBrenqI2CRaiseClock(handle, &pins);
    VekDelayMicroseconds(kStartSetupUs);
    (void)_VekBrenqI2CSetData(handle, &pins, false);
    VekDelayMicroseconds(kStartHoldUs);
    EndPulse(handle, &pins);
}

// Stop condition: data rises while the clock is high.
void _VekBrenqI2CStop(VEK_ADAPTER_HANDLE handle) {
    uint32_t pins = 0;
    (void)_VekBrenqI2CSetData(handle, &pins, false);
    _VekBrenqI2CRaiseClock(handle, &pins);
    VekDelayMicroseconds(kStopSetupUs);
    (void)_VekBrenqI2CSetData(handle, &pins, true);
    VekDelayMicroseconds(kBusFreeUs);
    // Both lines are released and the pins given up in one last write.
    pins = PutBits(pins, BRENQ_I2C_PINS_BY_SOFTWARE, 0);
    pins = PutBits(pins, BRENQ_I2C_PINS_CLOCK_RELEASED, 1);
    WritePins(handle, &pins, BRENQ_I2C_PINS_DATA_RELEASED, true);
}

// Frees a device that stopped in the middle of a byte. Nine clocks with data high let it finish
// the byte and find no acknowledge; the start and stop then end the transfer and release the pins.
void _VekBrenqI2CBusReset(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqI2CStart(handle);
    uint32_t pins = ReadPins(handle);
    (void)_VekBrenqI2CSetData(handle, &pins, true);
    for (uint32_t clock = 0; clock < kResetClocks; clock++) {
        BeginPulse(handle, &pins);
        EndPulse(handle, &pins);
    }
    _VekBrenqI2CStart(handle);
    _VekBrenqI2CStop(handle);
}

bool _VekBrenqI2CClockInBit(VEK_ADAPTER_HANDLE handle) {
    uint32_t pins = ReleaseDataLine(handle);
    BeginPulse(handle, &pins);
    // Sampled while the clock is high, when the device keeps the data steady.
    const bool high = SampleData(handle, &pins);
    EndPulse(handle, &pins);
    return high;
}

VEK_STATUS _VekBrenqI2CClockOutBit(VEK_ADAPTER_HANDLE handle, bool high) {
    uint32_t pins = ReadPins(handle);
    // Data changes while the clock is low, since a change during the high phase would be a start
    // or a stop. If the level was not reached, no pulse follows and the device does not take a
    // wrong bit.
    if (_VekBrenqI2CSetData(handle, &pins, high) != VEK_SUCCESS) return DataNotSet(high);
    BeginPulse(handle, &pins);
    EndPulse(handle, &pins);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqI2CGetAck(VEK_ADAPTER_HANDLE handle) {
    uint32_t pins = ReleaseDataLine(handle);
    BeginPulse(handle, &pins);
    bool high = true;
    // The device acknowledges by pulling data low in the ninth clock. It is sampled up to 10
    // times, and a line that stays high is a failure.
    for (uint32_t poll = 0; poll < kAcknowledgePolls && high; poll++) {
        high = SampleData(handle, &pins);
        VekDelayMicroseconds(kEdgeUs);
    }
    EndPulse(handle, &pins);
    return VekTraceFailure(high ? VEK_IO_FAILURE : VEK_SUCCESS, BRENQ_TRACE_PHY,
                           "ERROR: I2C ACK was not received.\n");
}

uint8_t _VekBrenqI2CClockInByte(VEK_ADAPTER_HANDLE handle) {
    uint8_t byte = 0;
    // The first bit received is the highest: 1, 0, 1 and then five zeros give 0xA0.
    for (int bit = 7; bit >= 0; bit--) byte |= _VekBrenqI2CClockInBit(handle) << bit;
    return byte;
}

VEK_STATUS _VekBrenqI2CClockOutByte(VEK_ADAPTER_HANDLE handle, uint8_t byte) {
    VEK_STATUS status = VEK_SUCCESS;
    for (int bit = 7; bit >= 0 && status == VEK_SUCCESS; bit--) {
        status = _VekBrenqI2CClockOutBit(handle, (byte >> bit & 1) != 0);
    }
    // Released even after a failed bit, so that the device can pull the line for its acknowledge.
    ReleaseDataLine(handle);
    return status;
}

VEK_STATUS _VekBrenqI2CClockInByteWithAck(VEK_ADAPTER_HANDLE handle, uint8_t* byte) {
    *byte = _VekBrenqI2CClockInByte(handle);
    // A low bit acknowledges the byte, the last one of a reply included. Only this step can fail;
    // *byte is set in either case.
    return _VekBrenqI2CClockOutBit(handle, false);
}

VEK_STATUS _VekBrenqI2CClockOutByteWithAck(VEK_ADAPTER_HANDLE handle, uint8_t byte) {
    const VEK_STATUS status = _VekBrenqI2CClockOutByte(handle, byte);
    // The acknowledge is awaited only if all eight bits went out.
    return status != VEK_SUCCESS ? status : _VekBrenqI2CGetAck(handle);
}
