/*
 * Drives an external PHY through its numbered registers: temperature sensor, loopbacks, forward
 * error correction, counters, training logs and link status. Changes to part of a register read it
 * first and keep the other bits. Routines that need several reads pass a READER along, which
 * remembers the first failure, and they check it before they hand out a result. Counts are kept in
 * the handle's ExternalPhyStatistics, where a failed refresh leaves older numbers in place.
 * Loopbacks in the PCS and PMA depend on the firmware's debug mode, which is entered before the
 * registers change and left after they are restored.
 */
#include "module5/phy/brenq_qlx.h"

#include <iterator>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/phy/brenq_phy.h"
#include "module5/phy/brenq_qlx_access.h"
#include "vek/link.h"
#include "vek/os.h"

namespace {

constexpr uint8_t kPmaDevice = 1;
constexpr uint8_t kLinePcsDevice = 3;  // counts what is received
constexpr uint8_t kHostPcsDevice = 4;  // counts what is transmitted

// ---- Temperature

constexpr QLX_REGISTER SENSOR_POWER = QlxOwnRegister(0xF006);
constexpr BIT_FIELD SENSOR_POWER_ON = Bits(15, 15);
constexpr QLX_REGISTER SENSOR_TRIGGER = QlxOwnRegister(0xF705);
constexpr BIT_FIELD SENSOR_TRIGGER_MEASURE = Bits(5, 5);
constexpr QLX_REGISTER SENSOR_SETUP = QlxOwnRegister(0xF706);
constexpr BIT_FIELD SENSOR_SETUP_MODE = Bits(15, 14);
constexpr uint16_t MODE_ON_DEMAND = 2;
constexpr QLX_REGISTER SENSOR_VALUES = QlxOwnRegister(0xF707);
constexpr BIT_FIELD SENSOR_VALUES_THRESHOLD = Bits(15, 8);
constexpr BIT_FIELD SENSOR_VALUES_TEMPERATURE = Bits(7, 0);

// The sensor counts degrees upwards from here: raw 100 is 25 degrees, and a threshold of 25
// degrees is written as raw 100.
constexpr int kDegreesAtZero = -75;
constexpr uint32_t kMeasurementMs = 50;
constexpr uint32_t kThermalTemperatureByte = 1;
constexpr uint32_t kThermalThresholdByte = 2;

constexpr char kSetupUnreadable[] = "Can't read temperature configuration register.\n";
constexpr char kSetupUnwritable[] = "Can't write temperature configuration register.\n";

// Hands back in `before` the whole value from before the change, so the caller can restore it or
// derive the next write from it without reading again.
VEK_STATUS ChangeSensorRegister(VEK_ADAPTER_HANDLE handle, QLX_REGISTER reg, BIT_FIELD field,
                                uint16_t bits, const char* unwritable, uint16_t* before) {
    const VEK_STATUS status = QlxRead(handle, reg, before, kSetupUnreadable);
    if (status != VEK_SUCCESS) return status;
    return QlxWrite(handle, reg, PutBits(*before, field, bits), unwritable);
}

// Threshold and temperature share one register. From 0xAF64 the high byte, 175, gives a threshold
// of 100 degrees and the low byte, 100, a temperature of 25. A failed read leaves `degrees`
// untouched.
VEK_STATUS ReadDegrees(VEK_ADAPTER_HANDLE handle, BIT_FIELD field, const char* failure,
                       int8_t* degrees) {
    uint16_t values = 0;
    const VEK_STATUS status = QlxRead(handle, SENSOR_VALUES, &values, failure);
    if (status != VEK_SUCCESS) return status;
    *degrees = static_cast<int8_t>(GetBits(values, field) + kDegreesAtZero);
    return VEK_SUCCESS;
}

// Sets the trigger bit, gives the sensor its time, clears the bit and then fetches the result. The
// sensor must already be powered and set to measure on demand.
VEK_STATUS Measure(VEK_ADAPTER_HANDLE handle, int8_t* degrees) {
    constexpr char kFailure[] =
        "Can't write temperature configuration register, trigering failed.\n";
    uint16_t trigger = 0;
    VEK_STATUS status =
        ChangeSensorRegister(handle, SENSOR_TRIGGER, SENSOR_TRIGGER_MEASURE, 1, kFailure, &trigger);
    if (status != VEK_SUCCESS) return status;
    VekDelayMilliseconds(kMeasurementMs);
    // Built from the value read before triggering, with the bit forced to 0 in case it was already
    // set then.
    status =
        QlxWrite(handle, SENSOR_TRIGGER, PutBits(trigger, SENSOR_TRIGGER_MEASURE, 0), kFailure);
    if (status != VEK_SUCCESS) return status;
    return ReadDegrees(handle, SENSOR_VALUES_TEMPERATURE, "Can't read temperature.\n", degrees);
}

// ---- Loopbacks

constexpr QLX_REGISTER LINE_LOOPBACK = {kLinePcsDevice, 0xF010};
constexpr BIT_FIELD LINE_LOOPBACK_LANES = Bits(15, 12);

constexpr uint16_t kPcsControls[] = {0x0000, 0x1000, 0x2000, 0x2200, 0x2400,
                                     0x2600, 0x3000, 0x3200, 0x3400, 0x3600};
constexpr BIT_FIELD PCS_CONTROL_LOOPBACK = Bits(14, 14);

constexpr uint16_t kPmaControls[] = {0x0000, 0x2000, 0x4000, 0x6000};
constexpr BIT_FIELD PMA_CONTROL_LOOPBACK = Bits(0, 0);

// Stops at the first failure and rolls nothing back, so after false the registers before the
// failing one have the new setting.
bool SetInAll(VEK_ADAPTER_HANDLE handle, uint8_t device, std::span<const uint16_t> registers,
              BIT_FIELD field, bool on) {
    for (const uint16_t reg : registers) {
        if (QlxUpdate(handle, {device, reg}, field, on) != VEK_SUCCESS) return false;
    }
    return true;
}

// False also means that a register could not be read or that the registers differ. A false answer
// for `on` is therefore no proof that the loopback is off everywhere; that has to be asked with
// `on` false.
bool IsInAll(VEK_ADAPTER_HANDLE handle, uint8_t device, std::span<const uint16_t> registers,
             BIT_FIELD field, bool on) {
    for (const uint16_t reg : registers) {
        uint16_t value = 0;
        if (QlxRead(handle, {device, reg}, &value) != VEK_SUCCESS) return false;
        if ((GetBits(value, field) != 0) != on) return false;
    }
    return true;
}

// Outside its debug mode the firmware would undo the loopback.
bool SetLoopback(VEK_ADAPTER_HANDLE handle, uint8_t device, std::span<const uint16_t> registers,
                 BIT_FIELD field, bool enable) {
    // Debug mode has to come first. If the firmware refuses it, && leaves the registers unchanged.
    if (enable) {
        return _VekBrenqSetPhyDebugMode(handle, 1, 0) == VEK_SUCCESS &&
               SetInAll(handle, device, registers, field, true);
    }
    // The registers are restored while debug mode still holds the firmware back, and debug mode
    // ends even if one of them failed.
    const bool off = SetInAll(handle, device, registers, field, false);
    (void)_VekBrenqSetPhyDebugMode(handle, 0, 0);
    // The result tells whether the loopback is on, not whether the call succeeded: a complete
    // switch-off gives false, a failed one true.
    return !off;
}

// ---- Forward error correction

constexpr uint8_t kFecLanes = 5;

constexpr BIT_FIELD BASE_R_ERROR_INDICATION = Bits(1, 1);  // in ability and control alike
constexpr BIT_FIELD BASE_R_ENABLE = Bits(0, 0);
constexpr BIT_FIELD RS_ENABLE = Bits(2, 2);
constexpr BIT_FIELD RS_BYPASS_INDICATION = Bits(1, 1);
constexpr BIT_FIELD RS_BYPASS_CORRECTION = Bits(0, 0);
constexpr BIT_FIELD OVERRIDE_ENABLE = Bits(0, 0);

struct FEC_REGISTERS {
    QLX_REGISTER BaseRAbility;
    QLX_REGISTER BaseRControl;
    QLX_REGISTER RsControl;
    QLX_REGISTER Override;
};

// Any `side` other than 0 selects the second set, 0x1000 higher. Lane 2 there has its ability at
// 170 + 0x4000 + 0x1000 = 0x50AA and its override at 0xC100 + 0x400 + 0x1000 = 0xD500.
FEC_REGISTERS FecRegistersOf(uint8_t lane, uint8_t side) {
    const auto in_lane = [&](uint32_t first, uint32_t stride) {
        return QLX_REGISTER{kPmaDevice,
                            static_cast<uint16_t>(first + lane * stride + (side ? 0x1000 : 0))};
    };
    return {in_lane(170, 0x2000), in_lane(171, 0x2000), in_lane(200, 0x2000),
            in_lane(0xC100, 0x200)};
}

// Error indication is inverted, because the register has a bit for bypassing it. RS with
// indication gives 4, RS alone gives 6, and a mode of 0 gives 2: switched off, indication
// bypassed.
uint16_t RsControlFor(uint32_t mode) {
    uint16_t control = PutBits(uint16_t{0}, RS_ENABLE, (mode & QLX_FEC_RS) != 0);
    control = PutBits(control, RS_BYPASS_INDICATION, (mode & QLX_FEC_RS_ERROR_INDICATION) == 0);
    return PutBits(control, RS_BYPASS_CORRECTION, (mode & QLX_FEC_RS_BYPASS_CORRECTION) != 0);
}

// Ability and control use the same bit positions, so the final & drops what the lane cannot do. If
// both bits are wanted and the ability is 1, then 3 & 1 leaves plain correction without error
// indication.
uint16_t BaseRControlFor(uint32_t mode, uint16_t ability) {
    if ((mode & QLX_FEC_BASE_R) == 0 || GetBits(ability, BASE_R_ENABLE) == 0) return 0;
    const uint16_t wanted = PutBits(PutBits(uint16_t{0}, BASE_R_ENABLE, 1), BASE_R_ERROR_INDICATION,
                                    (mode & QLX_FEC_BASE_R_ERROR_INDICATION) != 0);
    return wanted & ability;
}

// The reverse of RsControlFor: 6 gives RS alone and 4 adds error indication. Without the enable
// bit the bypass bits mean nothing, and the mode is 0.
uint32_t RsModeOf(uint16_t control) {
    if (GetBits(control, RS_ENABLE) == 0) return 0;
    return QLX_FEC_RS | (GetBits(control, RS_BYPASS_INDICATION) ? 0 : QLX_FEC_RS_ERROR_INDICATION) |
           (GetBits(control, RS_BYPASS_CORRECTION) ? QLX_FEC_RS_BYPASS_CORRECTION : 0);
}

// Expects the control already masked with the ability, so that a bit the lane cannot honour is not
// reported as a mode.
uint32_t BaseRModeOf(uint16_t in_effect) {
    if (GetBits(in_effect, BASE_R_ENABLE) == 0) return 0;
    return QLX_FEC_BASE_R |
           (GetBits(in_effect, BASE_R_ERROR_INDICATION) ? QLX_FEC_BASE_R_ERROR_INDICATION : 0);
}

// ---- Counters

// The first register of a block of counters controls it.
constexpr BIT_FIELD BLOCK_TOP_BIT = Bits(15, 15);    // must be 0 for a clearing
constexpr BIT_FIELD BLOCK_CLEAR = Bits(6, 6);        // clears itself
constexpr BIT_FIELD BLOCK_SECOND_MODE = Bits(1, 1);  // off when counting starts
constexpr BIT_FIELD BLOCK_COUNTING = Bits(0, 0);

// Offsets from the control register of a block. In block 0xA010, counter A takes registers 0xA021
// to 0xA023, B follows at 0xA024 and C at 0xA027; three registers of 16 bits make a 48-bit count.
constexpr uint16_t kCounterA = 17;
constexpr uint16_t kCounterB = 20;
constexpr uint16_t kCounterC = 23;
constexpr uint16_t kCounterRegisters = 3;

constexpr uint16_t kWholePortBlocks[] = {0x8100, 0x9010};
constexpr uint16_t kLaneBlocks[] = {0xA010, 0xB010, 0xA210, 0xB210, 0xA410, 0xB410, 0xA610, 0xB610};

// No link state reports the last two speeds.
constexpr struct {
    uint32_t Speed;
    uint16_t Block;
} kBlockOfSpeed[] = {
    {VEK_SPEED_100M_HALF, 0xB010},
    {VEK_SPEED_10G, 0xA010},
    {VEK_SPEED_25G, 0xA010},
    {0x2000, 0x9010},
    {0x4000, 0x8100},
};

constexpr QLX_STEP kClearSingleCounters[] = {
    {QlxOwnRegister(0xF644), 0}, {QlxOwnRegister(0xF645), 0}, {QlxOwnRegister(0xF646), 0},
    {QlxOwnRegister(0xF685), 0}, {QlxOwnRegister(0xF684), 0},
};

constexpr uint16_t kCountUnit = 16;  // of the registers from 0xF603 to 0xF60B

// After its first failure it reads nothing more, and gives zeros.
struct READER {
    VEK_ADAPTER_HANDLE Handle;
    VEK_STATUS Status = VEK_SUCCESS;
};

// A zero from here may be a real value or a failed read, so Status has to be checked before the
// value is used.
uint16_t Next(READER* reader, QLX_REGISTER reg) {
    uint16_t value = 0;
    if (reader->Status == VEK_SUCCESS) reader->Status = QlxRead(reader->Handle, reg, &value);
    return value;
}

uint16_t NextOwn(READER* reader, uint16_t number) { return Next(reader, QlxOwnRegister(number)); }

// The lowest 16 bits come first: registers holding 1, 2 and 0 give 0x20001, which is 131,073.
uint64_t NextCounter(READER* reader, uint8_t device, uint16_t first) {
    uint64_t count = 0;
    for (uint16_t i = 0; i < kCounterRegisters; i++) {
        count |= uint64_t{Next(reader, {device, static_cast<uint16_t>(first + i)})} << 16 * i;
    }
    return count;
}

// The two registers are separate counts that are added, not halves of one number: 5 and 7 give 12.
// The sum can exceed 16 bits, hence the wider type.
uint32_t NextPair(READER* reader, uint16_t first) {
    const uint32_t value = NextOwn(reader, first);
    return value + NextOwn(reader, first + 1);
}

// A count of which a part could not be read is not stored.
template <typename Count>
void Store(const READER* reader, Count* count, uint64_t value) {
    // The reads that make up `value` happen while the arguments are evaluated, so Status already
    // covers them here. On failure the count keeps its earlier number.
    if (reader->Status == VEK_SUCCESS) *count = static_cast<Count>(value);
}

// If a read fails on the way, the counts stored before it are new and the rest remain from the
// last refresh.
void ReadTransmitCounters(READER* in, uint16_t block, VEK_EXTERNAL_PHY_STATISTICS* counts) {
    Store(in, &counts->TransmitCounterA, NextCounter(in, kHostPcsDevice, block + kCounterA));
    Store(in, &counts->TransmitCounterB, NextCounter(in, kHostPcsDevice, block + kCounterB));
    Store(in, &counts->TransmitF60A, NextOwn(in, 0xF60A) * kCountUnit);
    Store(in, &counts->TransmitF603, NextOwn(in, 0xF603) * kCountUnit);
    Store(in, &counts->TransmitF604, NextOwn(in, 0xF604) * kCountUnit);
    Store(in, &counts->TransmitF607, NextOwn(in, 0xF607) * kCountUnit);
    Store(in, &counts->TransmitF646, NextOwn(in, 0xF646));
    Store(in, &counts->TransmitF644AndF645, NextPair(in, 0xF644));
}

void ReadReceiveCounters(READER* in, uint16_t block, VEK_EXTERNAL_PHY_STATISTICS* counts) {
    Store(in, &counts->ReceiveCounterA, NextCounter(in, kLinePcsDevice, block + kCounterA));
    Store(in, &counts->ReceiveCounterB, NextCounter(in, kLinePcsDevice, block + kCounterB));
    Store(in, &counts->ReceiveCounterC, NextCounter(in, kLinePcsDevice, block + kCounterC));
    Store(in, &counts->ReceiveF60B, NextOwn(in, 0xF60B) * kCountUnit);
    Store(in, &counts->ReceiveF605, NextOwn(in, 0xF605) * kCountUnit);
    Store(in, &counts->ReceiveF684AndF685, NextPair(in, 0xF684));
}

// A block that already counts is not written at all. Otherwise a control of 0x0002 becomes 0x0001:
// the second mode goes off in the same write that starts the counting.
VEK_STATUS StartBlock(VEK_ADAPTER_HANDLE handle, QLX_REGISTER block, uint16_t control) {
    if (GetBits(control, BLOCK_COUNTING) != 0) return VEK_SUCCESS;
    return QlxWrite(handle, block,
                    PutBits(PutBits(control, BLOCK_SECOND_MODE, 0), BLOCK_COUNTING, 1));
}

// Both sides of the block are started whichever direction is asked for, so a call with neither
// direction just sets the counting going. Both controls are read before the first write, and a
// failure up to there changes nothing.
VEK_STATUS RefreshCounters(VEK_ADAPTER_HANDLE handle, uint16_t block, bool transmit, bool receive) {
    READER reader = {handle};
    const uint16_t line_control = Next(&reader, {kLinePcsDevice, block});
    const uint16_t host_control = Next(&reader, {kHostPcsDevice, block});
    VEK_STATUS status = reader.Status;
    if (status == VEK_SUCCESS) status = StartBlock(handle, {kLinePcsDevice, block}, line_control);
    if (status == VEK_SUCCESS) status = StartBlock(handle, {kHostPcsDevice, block}, host_control);
    if (status != VEK_SUCCESS) return status;

    if (transmit) ReadTransmitCounters(&reader, block, &handle->ExternalPhyStatistics);
    if (receive) ReadReceiveCounters(&reader, block, &handle->ExternalPhyStatistics);
    return reader.Status;
}

VEK_STATUS ResetBlocks(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> blocks) {
    for (const uint16_t block : blocks) {
        const VEK_STATUS status = _VekBrenqQlxResetStatiscs(handle, block);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// ---- Link training and state

constexpr QLX_SBUS_INTERRUPT kTrainingLogInterrupt = {QLX_PROCESSOR_SERDES, 0x003D0000, 0x00FF,
                                                      0x003D};

struct LOG_ITEM {
    uint16_t Question;
    uint8_t Word;
};

// Each of these exists once for every tap of the equaliser, whose number goes into bits 9:8.
constexpr uint32_t kTaps = 3;
// The answer for a tap goes to Word plus the tap number, so each row fills three words, the first
// one 25 to 27. Together the rows fill words 11 to 22 and 25 to 36, which the single items below
// leave free.
constexpr LOG_ITEM kTapItems[] = {
    {0xD008, 25}, {0xD009, 28}, {0xD00C, 34}, {0xD00D, 31},
    {0xD00A, 11}, {0xD00B, 14}, {0xD00E, 20}, {0xD00F, 17},
};

constexpr LOG_ITEM kSingleItems[] = {
    {0xD300, 0}, {0xD301, 1}, {0xD302, 2},  {0xD303, 3},  {0xD304, 4}, {0xD305, 5},
    {0xD306, 6}, {0xD307, 7}, {0xD004, 24}, {0xD005, 23}, {0xD006, 9},
};
constexpr uint16_t kSummaryQuestion = 0xD003;
constexpr LOG_ITEM kLastItem = {0xD002, 8};

// The position in this table fixes the position in the result: entry i supplies bits 2i and 2i +
// 1. Inserting or reordering entries would move the bits that callers see. The 19 entries use bits
// 0 to 37.
constexpr QLX_REGISTER kLinkStatusRegisters[] = {
    {kPmaDevice, 0x0008},     {kLinePcsDevice, 0x8001}, {kLinePcsDevice, 0x8003},
    {kLinePcsDevice, 0x8005}, {kLinePcsDevice, 0x9001}, {kLinePcsDevice, 0x9002},
    {kLinePcsDevice, 0x9003}, {kLinePcsDevice, 0xA000}, {kLinePcsDevice, 0xA001},
    {kLinePcsDevice, 0xA002}, {kLinePcsDevice, 0xA200}, {kLinePcsDevice, 0xA201},
    {kLinePcsDevice, 0xA202}, {kLinePcsDevice, 0xA400}, {kLinePcsDevice, 0xA401},
    {kLinePcsDevice, 0xA402}, {kLinePcsDevice, 0xA600}, {kLinePcsDevice, 0xA601},
    {kLinePcsDevice, 0xA602},
};
constexpr BIT_FIELD LINK_STATUS_FIRST = Bits(11, 11);
constexpr BIT_FIELD LINK_STATUS_SECOND = Bits(10, 10);

}  // namespace

// Powers the sensor, switches it to measuring on demand and measures once. Afterwards the setup
// register gets its old value back, while the sensor stays powered.
VEK_STATUS _VekBrenqQlxGetPhyTemperature(VEK_ADAPTER_HANDLE handle, int8_t* degrees) {
    uint16_t power = 0;
    VEK_STATUS status =
        ChangeSensorRegister(handle, SENSOR_POWER, SENSOR_POWER_ON, 1, kSetupUnwritable, &power);
    if (status != VEK_SUCCESS) return status;
    uint16_t setup = 0;
    status = ChangeSensorRegister(handle, SENSOR_SETUP, SENSOR_SETUP_MODE, MODE_ON_DEMAND,
                                  kSetupUnwritable, &setup);
    if (status != VEK_SUCCESS) return status;
    // The setup is put back even after a failed measurement. If only that last write fails, the
    // call reports a failure although `degrees` has been stored.
    status = Measure(handle, degrees);
    return VekFirstFailure(status,
                           QlxWrite(handle, SENSOR_SETUP, setup, "Can't reconfigure PHY.\n"));
}

VEK_STATUS _VekBrenqQlxGetPhyTemperatureThreshold(VEK_ADAPTER_HANDLE handle, int8_t* degrees) {
    return ReadDegrees(handle, SENSOR_VALUES_THRESHOLD, "Can't read threshold.\n", degrees);
}

VEK_STATUS _VekBrenqQlxSetPhyTemperatureThreshold(VEK_ADAPTER_HANDLE handle, int8_t degrees) {
    // -75 is raw 0, the lowest value the field can hold. No upper check is needed, since the
    // largest int8_t, 127, becomes 202 and fits into 8 bits.
    if (degrees < kDegreesAtZero) return VEK_INVALID_PARAMETER;
    uint16_t before = 0;
    // The low byte of this register holds the temperature; it is written back as it was read.
    return ChangeSensorRegister(handle, SENSOR_VALUES, SENSOR_VALUES_THRESHOLD,
                                degrees - kDegreesAtZero, "Can't set threshold.\n", &before);
}

// Fills bytes 1 and 2 of the record, which must have room for three, and leaves byte 0 alone. If
// the temperature fails, the threshold is not read.
VEK_STATUS _VekBrenqQlxReadThermalData(VEK_ADAPTER_HANDLE handle, void* record) {
    int8_t* bytes = static_cast<int8_t*>(record);
    const VEK_STATUS status =
        VekTraceFailure(_VekBrenqQlxGetPhyTemperature(handle, &bytes[kThermalTemperatureByte]),
                        BRENQ_TRACE_PHY, "Can't read temperature for thermal data.\n");
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(
        _VekBrenqQlxGetPhyTemperatureThreshold(handle, &bytes[kThermalThresholdByte]),
        BRENQ_TRACE_PHY, "Can't read threshold for thermal data.\n");
}

VEK_STATUS _VekBrenqQlxGetTxRxStatistics(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                         uint8_t receive) {
    VEK_LINK_STATE link = {};
    const VEK_STATUS status = VekGetLinkState(handle, &link);
    if (status != VEK_SUCCESS) return status;
    // The link speed decides which block counts, so the link state is needed first. A speed
    // without a row leaves the stored counts unchanged and is still a success.
    for (const auto& row : kBlockOfSpeed) {
        if (row.Speed != link.LinkSpeedDuplex) continue;
        // Exactly 1 asks for a direction; another non-zero value does not.
        return RefreshCounters(handle, row.Block, transmit == 1, receive == 1);
    }
    VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE, "Unknown link state \n");
    return VEK_SUCCESS;
}

// Clears the block on the receiving side and waits until the PHY takes the clear bit back. A
// control of 0x8001 is written as 0x0041, so the counting bit survives.
VEK_STATUS _VekBrenqQlxResetStatiscs(VEK_ADAPTER_HANDLE handle, uint16_t block) {
    const QLX_REGISTER reg = {kLinePcsDevice, block};
    uint16_t control = 0;
    VEK_STATUS status = QlxRead(handle, reg, &control);
    if (status != VEK_SUCCESS) return status;
    status = QlxWrite(handle, reg, PutBits(PutBits(control, BLOCK_TOP_BIT, 0), BLOCK_CLEAR, 1));
    if (status != VEK_SUCCESS) return status;
    return QlxWaitUntilClear(handle, reg, BLOCK_CLEAR, 0);
}

VEK_STATUS _VekBrenqQlxClearStatiscs(VEK_ADAPTER_HANDLE handle) {
    // A failure in these blocks ends the whole clearing. A failure in the lane blocks ends just
    // that group, and the single counters are cleared all the same.
    const VEK_STATUS status = ResetBlocks(handle, kWholePortBlocks);
    if (status != VEK_SUCCESS) return status;
    (void)ResetBlocks(handle, kLaneBlocks);
    return QlxPlay(handle, kClearSingleCounters);
}

VEK_STATUS _VekBrenqQlxSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // All four lanes switch together: the field in bits 15:12 becomes 0xF or 0.
    const VEK_STATUS status = QlxUpdate(handle, LINE_LOOPBACK, LINE_LOOPBACK_LANES,
                                        enable ? MaxBits(LINE_LOOPBACK_LANES) : 0);
    // After a failed write the real state is unknown, so the port counts as looped, even if the
    // loopback was to be switched off.
    _VekBrenqInterface(handle)->LineLooped = enable != 0 || status != VEK_SUCCESS;
    return status;
}

uint8_t _VekBrenqQlxSetPcsLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return SetLoopback(handle, kLinePcsDevice, kPcsControls, PCS_CONTROL_LOOPBACK, enable);
}

uint8_t _VekBrenqQlxSetPmaLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return SetLoopback(handle, kPmaDevice, kPmaControls, PMA_CONTROL_LOOPBACK, enable);
}

bool _VekBrenqQlxArePcsLanes(VEK_ADAPTER_HANDLE handle, bool looped) {
    return IsInAll(handle, kLinePcsDevice, kPcsControls, PCS_CONTROL_LOOPBACK, looped);
}

bool _VekBrenqQlxArePmaLanes(VEK_ADAPTER_HANDLE handle, bool looped) {
    return IsInAll(handle, kPmaDevice, kPmaControls, PMA_CONTROL_LOOPBACK, looped);
}

VEK_STATUS _VekBrenqQlxSetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side,
                                  uint32_t mode) {
    if (lane >= kFecLanes) return VEK_INVALID_PARAMETER;
    const FEC_REGISTERS registers = FecRegistersOf(lane, side);
    uint16_t ability = 0;
    // The ability is read before anything changes, so a failure here leaves the lane as it was.
    // The override is cleared before the two controls are written.
    VEK_STATUS status = QlxRead(handle, registers.BaseRAbility, &ability);
    if (status == VEK_SUCCESS) status = QlxUpdate(handle, registers.Override, OVERRIDE_ENABLE, 0);
    if (status != VEK_SUCCESS) return status;
    // Both controls are written whatever the mode, so choosing one kind switches the other off. A
    // mode of 0 writes 0 and 2, which disables both.
    const QLX_STEP steps[] = {
        {registers.BaseRControl, BaseRControlFor(mode, ability)},
        {registers.RsControl, RsControlFor(mode)},
    };
    return QlxPlay(handle, steps);
}

VEK_STATUS _VekBrenqQlxGetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side,
                                  uint32_t* mode) {
    if (lane >= kFecLanes || mode == nullptr) return VEK_INVALID_PARAMETER;
    const FEC_REGISTERS registers = FecRegistersOf(lane, side);
    READER reader = {handle};
    const uint16_t base_r = Next(&reader, registers.BaseRControl);
    const uint16_t rs = Next(&reader, registers.RsControl);
    const uint16_t ability = Next(&reader, registers.BaseRAbility);
    // The control counts only as far as the ability allows: 3 with an ability of 1 is reported as
    // BASE-R without error indication. `mode` is stored only when all three reads have succeeded.
    if (reader.Status == VEK_SUCCESS) *mode = RsModeOf(rs) | BaseRModeOf(base_r & ability);
    return reader.Status;
}

// Collects the log by putting one question after another to the lane's SerDes processor. A
// question that fails is not reported, and the result is VEK_SUCCESS in any case. `lane` is not
// checked here.
VEK_STATUS _VekBrenqQlxGetKrTrainingLogs(VEK_ADAPTER_HANDLE handle, uint8_t lane,
                                         QLX_KR_TRAINING_LOG* log) {
    const auto ask = [&](uint16_t question, uint16_t* answer) {
        (void)QlxSbusInterrupt(handle, QLX_SBUS_FIRST_LANE + lane, kTrainingLogInterrupt, question,
                               answer);
    };
    for (uint32_t tap = 0; tap < kTaps; tap++) {
        for (const LOG_ITEM& item : kTapItems) {
            // For tap 2, question 0xD008 becomes 0xD208 and its answer goes to word 27.
            ask(item.Question | tap << 8, &log->Words[item.Word + tap]);
        }
    }
    for (const LOG_ITEM& item : kSingleItems) ask(item.Question, &log->Words[item.Word]);
    ask(kSummaryQuestion, &log->Summary);
    ask(kLastItem.Question, &log->Words[kLastItem.Word]);
    return VEK_SUCCESS;
}

// Packs two bits from each status register into one number. One failed read makes the whole result
// 0, so `bits` has no meaning without the status.
VEK_STATUS _VekBrenqQlxGetLinkStatusBits(VEK_ADAPTER_HANDLE handle, uint64_t* bits) {
    READER reader = {handle};
    uint64_t found = 0;
    for (size_t i = 0; i < std::size(kLinkStatusRegisters); i++) {
        const uint64_t value = Next(&reader, kLinkStatusRegisters[i]);
        // Entry 1, register 0x8001, puts its bit 11 into bit 2 of the result and its bit 10 into
        // bit 3. The highest shift is 37, more than a 32-bit number could take.
        found |= GetBits(value, LINK_STATUS_FIRST) << 2 * i;
        found |= GetBits(value, LINK_STATUS_SECOND) << (2 * i + 1);
    }
    *bits = reader.Status == VEK_SUCCESS ? found : 0;
    return reader.Status;
}
