// Low-power idle of the internal PHY (K475, K461, K462), and the thermal alarms (K475, K476).
#include "machine/models/dovra/loopback.h"
#include "machine/models/dovra/traffic.h"

namespace dovra_model {
namespace {

constexpr uint32_t EEE_CONTROL = 0xE30;
constexpr uint32_t TRANSMIT_IDLES = Bit(31);
constexpr uint32_t RECEIVE_IDLES = Bit(30);
constexpr uint32_t NEGOTIATED = Bit(29);
constexpr uint32_t FORCE_NEGOTIATED = Bit(28);
constexpr uint32_t RECEIVE_MAY_IDLE = Bit(17);
constexpr uint32_t TRANSMIT_MAY_IDLE = Bit(16);
constexpr uint32_t ENABLES = Bit(18) | RECEIVE_MAY_IDLE | TRANSMIT_MAY_IDLE;
constexpr uint32_t PHY_CONFIGURATION = 0xE38;
constexpr uint32_t ADVERTISED = Bit(3) | Bit(2);

constexpr uint64_t kUntilIdleUs = 80;

// Degrees Celsius.
constexpr uint32_t TEMPERATURE = 0x8100;
constexpr uint32_t LOW_THRESHOLD = 0x8104;
constexpr uint32_t MIDDLE_THRESHOLD = 0x8108;
constexpr uint32_t HIGH_THRESHOLD = 0x810C;
constexpr BITS DEGREES = {8, 0};
constexpr BITS HYSTERESIS = {23, 16};
constexpr uint32_t THERMAL_STATUS = 0x8110;
constexpr uint32_t FORCED_TEMPERATURE = 0x811C;
constexpr uint32_t FORCED_ON = Bit(31);
constexpr uint32_t NEGATIVE = Bit(8);

// Alarm is worked out afresh at each read of the status, while Event is kept in the status cell
// until a later temperature clears it.
constexpr struct {
    uint32_t Threshold;
    uint32_t Alarm;
    uint32_t Event;
} kAlarms[] = {
    {LOW_THRESHOLD, Bit(29), Bit(30)},
    {MIDDLE_THRESHOLD, Bit(21), Bit(1)},
    {HIGH_THRESHOLD, Bit(13), Bit(0)},
};

// Every partner agrees to it, and idles whenever it may.
uint32_t ReadEeeControl(FUNCTION& function, uint32_t offset) {
    // The status bits are added to this copy only, so they follow the link and the traffic at the
    // moment of each read.
    uint32_t control = Cell(function, offset);
    // Forcing replaces the advertisement; otherwise either one of the two advertised bits is
    // enough.
    const bool wanted =
        (control & FORCE_NEGOTIATED) || (Cell(function, PHY_CONFIGURATION) & ADVERTISED);
    if (!wanted || !LinkOfPort(function).Up) return control;
    // With the last frame sent at 1000, the transmitter counts as idle from 1080 on. The receive
    // side has no such wait.
    const bool quiet = MachineTime() >= TrafficOf(function).LastSentAt + kUntilIdleUs;
    if ((control & TRANSMIT_MAY_IDLE) && quiet) control |= TRANSMIT_IDLES;
    if (control & RECEIVE_MAY_IDLE) control |= RECEIVE_IDLES;
    return control | NEGOTIATED;
}

// The three enable bits outlast every reset but that of the power.
struct EEE {
    uint32_t Enables = 0;
};

void WriteEeeControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    // The copy is what ResetEee puts back after the register itself has been reset.
    function.State.Of<EEE>().Enables = value & ENABLES;
}

void ResetEee(FUNCTION& function, RESET kind) {
    // The copy must be cleared before it is merged below, or the enables would survive a loss of
    // power too.
    if (kind == RESET::POWER) function.State.Of<EEE>() = {};
    Cell(function, EEE_CONTROL) |= function.State.Of<EEE>().Enables;
}

uint32_t ReadThermalStatus(FUNCTION& function, uint32_t offset) {
    uint32_t status = Cell(function, offset);
    for (const auto& row : kAlarms) {
        // Reaching the threshold is enough for an alarm, whereas an event needs a temperature
        // above it: exactly 100 degrees against a threshold of 100 raises the alarm but no event.
        if (Cell(function, TEMPERATURE) >= DEGREES.Of(Cell(function, row.Threshold))) {
            status |= row.Alarm;
        }
    }
    return status;
}

// An event comes above its threshold and goes below the threshold less the hysteresis.
void WriteForcedTemperature(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    const uint32_t reading =
        DEGREES.Of(value & FORCED_ON ? value : Cell(function, TEMPERATURE).load());
    // Bit 8 is the sign. Without this step a reading below zero would look like 256 degrees or
    // more and set off the events.
    const uint32_t degrees = reading & NEGATIVE ? 0 : reading;
    for (const auto& row : kAlarms) {
        const uint32_t threshold = Cell(function, row.Threshold);
        if (degrees > DEGREES.Of(threshold)) Cell(function, THERMAL_STATUS) |= row.Event;
        // With a threshold of 100 and a hysteresis of 5, 101 sets the event, 94 clears it, and 95
        // to 100 leave it as it was. The hysteresis is added on the left because subtracting it
        // from a smaller threshold would wrap around.
        if (degrees + HYSTERESIS.Of(threshold) < DEGREES.Of(threshold)) {
            Cell(function, THERMAL_STATUS) &= ~row.Event;
        }
    }
}

constexpr REGISTER kEee[] = {
    {.Offset = EEE_CONTROL,
     .ReadOnly = TRANSMIT_IDLES | RECEIVE_IDLES | NEGOTIATED,
     .Read = ReadEeeControl,
     .Write = WriteEeeControl},
};

// The reading at power-on, 48, lies below all three default thresholds, so no alarm shows at
// first. Temperature and status are read only to software; the events change through the forced
// temperature.
constexpr REGISTER kThermal[] = {
    {.Offset = TEMPERATURE, .PowerOnValue = 48, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = LOW_THRESHOLD, .PowerOnValue = 100, .Shared = true},
    {.Offset = MIDDLE_THRESHOLD, .PowerOnValue = 105, .Shared = true},
    {.Offset = HIGH_THRESHOLD, .PowerOnValue = 110, .Shared = true},
    {.Offset = THERMAL_STATUS, .Shared = true, .ReadOnly = ALL_BITS, .Read = ReadThermalStatus},
    {.Offset = FORCED_TEMPERATURE, .Shared = true, .Write = WriteForcedTemperature},
};

}  // namespace

extern const TOPIC kEeeTopic = {.Registers = kEee, .Reset = ResetEee};
extern const TOPIC kThermalTopic = {.Registers = kThermal};

}  // namespace dovra_model
