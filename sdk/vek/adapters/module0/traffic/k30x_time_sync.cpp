/*
 * Runs the adapter's clock for PTP: sets its rate and time, reads the stamps latched for sent and
 * received frames, and moves a pin at target times. Setup may first store a default configuration,
 * then switches the latches on from what the handle's TimeSync holds; the other calls work
 * directly on the registers. Times travel in the register's own form, a plain count on older
 * adapters and seconds above nanoseconds from the K461 on, and are converted only where arithmetic
 * needs it. Reading a stamp uses it up, so the order of reads matters.
 */
#include "module0/traffic/k30x_time_sync.h"

#include <algorithm>

#include "module0/hardware/common/dovra_registers.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"

namespace {

// A register of 64 bits has its high half in the next dword.
constexpr uint32_t SYSTEM_TIME = 0xB600;
constexpr uint32_t SYSTEM_TIME_FRACTION = 0xB6F8;  // from the K330 on; reading it latches the time

constexpr uint32_t INCREMENT = 0xB608;
constexpr uint32_t INCREMENT_EVERY_TICK = 0x0100'0000;
constexpr BIT_FIELD INCREMENT_VALUE = Bits(23, 0);
// The fine form: 2^-32 ns more or less than the 8 ns of a tick.
constexpr uint32_t INCREMENT_NEGATIVE = 0x8000'0000;
constexpr BIT_FIELD INCREMENT_MAGNITUDE = Bits(30, 0);
// 8 ns times 2^32 units for each nanosecond.
constexpr int64_t FINE_UNITS_OF_TICK = int64_t{1} << 35;

constexpr uint32_t ADJUSTMENT = 0xB60C;
constexpr BIT_FIELD ADJUSTMENT_NEGATIVE = Bits(63, 63);
constexpr BIT_FIELD K461_ADJUSTMENT_NEGATIVE = Bits(31, 31);
constexpr uint64_t K461_LARGEST_ADJUSTMENT = 999'999'900;

// The low half of a K461's time counts the nanoseconds of a second.
constexpr uint64_t K461_NANOSECONDS_END = 1'000'000'000;
// How far the low half must jump to get from the end of one second to the start of the next:
// 3'294'967'296.
constexpr uint64_t K461_UNUSED_NANOSECONDS = (uint64_t{1} << 32) - K461_NANOSECONDS_END;

struct LATCH {
    uint32_t Control;
    uint32_t Stamp;  // reading its high half frees the latch
};
constexpr LATCH TRANSMIT_LATCH = {0xB614, 0xB618};
constexpr LATCH RECEIVE_LATCH = {0xB620, 0xB624};
constexpr uint32_t LATCH_ENABLE = 0x10;
constexpr uint32_t LATCH_VALID = 0x01;

constexpr uint32_t RECEIVE_ATTRIBUTES = 0xB630;
constexpr BIT_FIELD RECEIVE_ATTRIBUTES_SEQUENCE_ID = Bits(31, 16);

constexpr uint32_t ETHER_TYPE_PTP = 0x88F7;
constexpr uint32_t MESSAGE_FILTER = 0xB634;  // of the K364 and the QXV10
constexpr uint32_t MESSAGE_FILTER_DELAY_REQUESTS = 0x0100'0000;
constexpr uint32_t ETHER_TYPE_FILTER = 0x5CB0;
constexpr uint32_t ETHER_TYPE_FILTER_STAMPS = 0xC400'0000;  // enabled, and steering to queue 0
constexpr uint32_t RECEIVE_OPTIONS = 0x5F50;
constexpr uint32_t RECEIVE_OPTIONS_DELAY_REQUESTS = 0x100;

constexpr uint32_t AUXILIARY_CONTROL = 0xB640;
constexpr uint32_t AUXILIARY_CONTROL_HOLD = 0x8000'0000;
constexpr uint32_t AUXILIARY_CONTROL_ARMED = 0x1;
constexpr uint32_t TARGET_TIME = 0xB644;

constexpr uint32_t PIN_USE = 0x3C;
constexpr uint32_t PIN_USE_TARGET_TIME = 0x100;

constexpr VEK_SCALED_TIME kTick = {16, 2};
constexpr VEK_SCALED_TIME kFineUnit = {1, 2};

// A K366 on SerDes misses a transmit stamp now and then. One count for all adapters.
constexpr uint32_t kTooManyMisses = 100;
// Counts misses in a row: a check without a tolerated miss sets it back to 0.
uint32_t g_tolerated_misses = 0;

uint32_t High(uint64_t value) { return static_cast<uint32_t>(value >> 32); }
uint32_t Low(uint64_t value) { return static_cast<uint32_t>(value); }

uint64_t Magnitude(int64_t value) {
    // The value is made unsigned before it is negated, so the most negative one gives 2^63 instead
    // of overflowing.
    return value < 0 ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
}

uint32_t ReadRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    return _VekReadMacRegister32Value(handle, reg);
}

uint64_t ReadLowThenHigh(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    // The low half has to come first for a stamp, since reading the high half frees the latch.
    // Separate statements fix the order.
    const uint32_t low = ReadRegister(handle, reg);
    return uint64_t{ReadRegister(handle, reg + 4)} << 32 | low;
}

void WriteLowThenHigh(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint64_t value) {
    _VekK30xWriteRegister(handle, reg, Low(value));
    _VekK30xWriteRegister(handle, reg + 4, High(value));
}

// For the sum or the difference of two such times.
uint64_t CarryK461Seconds(uint64_t time) {
    // A borrow leaves the low half at or above this bound: 1.1 s less 0.2 s gives 4'194'967'296,
    // which becomes 900'000'000. A sum stays below 2'000'000'000 and is caught by the next line:
    // 0.9 s and 0.2 s give 1'100'000'000, which becomes one more second and 100'000'000. The two
    // ranges do not overlap, but both inputs must have valid nanoseconds.
    if (Low(time) >= K461_UNUSED_NANOSECONDS) return time - K461_UNUSED_NANOSECONDS;
    return Low(time) >= K461_NANOSECONDS_END ? time + K461_UNUSED_NANOSECONDS : time;
}

bool IsFine(VEK_ADAPTER_HANDLE handle) { return handle->MacType >= K30X_K330; }
// The K366 has a target time but not the fine increment, so the two questions are kept apart.
bool HasTargetTime(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == K30X_K366 || IsFine(handle);
}

// Gives a count without gaps, fit for subtraction and division. From the K461 on, 0x2'0000'0005 is
// 2 s and 5 ns and becomes 2'000'000'005; older times are such a count already.
uint64_t TicksOfTime(VEK_ADAPTER_HANDLE handle, uint64_t time) {
    return handle->MacType < K30X_K461 ? time : High(time) * K461_NANOSECONDS_END + Low(time);
}

// The inverse of TicksOfTime.
uint64_t TimeOfTicks(VEK_ADAPTER_HANDLE handle, uint64_t ticks) {
    if (handle->MacType < K30X_K461) return ticks;
    return ticks / K461_NANOSECONDS_END << 32 | ticks % K461_NANOSECONDS_END;
}

void ChooseMessages(VEK_ADAPTER_HANDLE handle) {
    const bool delay_requests = handle->TimeSync.Master == 0;
    if (HasTargetTime(handle)) {
        // This is EtherType filter 0, which _VekK30xSetupBcnFilter also writes when its filter
        // number wraps to 0. Whichever call comes last holds the filter.
        _VekK30xWriteRegister(handle, ETHER_TYPE_FILTER, ETHER_TYPE_FILTER_STAMPS | ETHER_TYPE_PTP);
        _VekK30xWriteRegister(handle, RECEIVE_OPTIONS,
                              delay_requests ? RECEIVE_OPTIONS_DELAY_REQUESTS : 0);
        return;
    }
    const uint32_t filter = ETHER_TYPE_PTP | (delay_requests ? MESSAGE_FILTER_DELAY_REQUESTS : 0);
    _VekK30xWriteRegister(handle, MESSAGE_FILTER, filter);
    if (handle->MacType == K30X_K364) _VekK30xWriteRegister(handle, MESSAGE_FILTER, filter);
}

void FreeLatches(VEK_ADAPTER_HANDLE handle) {
    // The values are dropped; the reads are what matters. A stamp left waiting would otherwise be
    // taken for that of a later frame.
    ReadRegister(handle, RECEIVE_LATCH.Stamp + 4);
    ReadRegister(handle, TRANSMIT_LATCH.Stamp + 4);
}

// Clock period, output pin and message choice come from the handle, so the configuration must be
// stored first. Latches are freed after the messages are chosen, which discards stamps taken under
// an earlier choice.
void SwitchOn(VEK_ADAPTER_HANDLE handle) {
    _VekK30xWriteRegister(handle, TRANSMIT_LATCH.Control, LATCH_ENABLE);
    _VekK30xWriteRegister(handle, RECEIVE_LATCH.Control, LATCH_ENABLE);
    (void)(IsFine(handle) ? _VekK30xSetSystemTimeIncrementFine : _VekK30xSetSystemTimeIncrement)(
        handle, handle->TimeSync.ClockPeriod);
    if (HasTargetTime(handle)) (void)_VekK30xResetTargetTime(handle, handle->TimeSync.ClockOutPin);
    ChooseMessages(handle);
    FreeLatches(handle);
    for (const uint32_t reg : {RECEIVE_ATTRIBUTES, TRANSMIT_LATCH.Control, RECEIVE_LATCH.Control,
                               RECEIVE_LATCH.Control}) {
        ReadRegister(handle, reg);
    }
}

// Stops the stamping only: the clock runs on, and the message filters stay. The latches are
// disabled before they are freed, so that no new stamp slips in afterwards.
void SwitchOff(VEK_ADAPTER_HANDLE handle) {
    _VekK30xClearBits(handle, TRANSMIT_LATCH.Control, LATCH_ENABLE);
    _VekK30xClearBits(handle, RECEIVE_LATCH.Control, LATCH_ENABLE);
    FreeLatches(handle);
}

// A stamp can be taken once, because reading it frees the latch for the next frame. The null check
// comes before any read, so a bad call does not cost a stamp. With none waiting, the result is 0
// and VEK_NO_TIMESTAMP.
VEK_STATUS TakeStamp(VEK_ADAPTER_HANDLE handle, LATCH latch, uint64_t* timestamp) {
    if (timestamp == nullptr) return VEK_INVALID_PARAMETER;
    const bool valid = ReadRegister(handle, latch.Control) & LATCH_VALID;
    *timestamp = valid ? ReadLowThenHigh(handle, latch.Stamp) : 0;
    return valid ? VEK_SUCCESS : VEK_NO_TIMESTAMP;
}

// `direction` is "Rx" or "Tx".
bool IsStampZero(VEK_ADAPTER_HANDLE handle, LATCH latch, const char* direction) {
    const uint32_t high = ReadRegister(handle, latch.Stamp + 4);
    const uint32_t low = ReadRegister(handle, latch.Stamp);
    if (high != 0 || low != 0) return false;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Timestamp is 0 for %s %d %d\n", direction, high, low);
    return true;
}

// Testing a stamp for zero reads it and so uses it up. `*miss_tolerated` is written only when the
// transmit stamp is missing, so the caller sets it to false beforehand.
bool HasBothStamps(VEK_ADAPTER_HANDLE handle, bool* miss_tolerated) {
    const uint32_t receive = ReadRegister(handle, RECEIVE_LATCH.Control);
    if ((receive & LATCH_VALID) == 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Valid Bit not set for Rx 0x%X\n", receive);
        return false;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TSYNCRXCTL set to Rx 0x%X\n", receive);
    const uint32_t transmit = ReadRegister(handle, TRANSMIT_LATCH.Control);
    if ((transmit & LATCH_VALID) == 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Valid Bit not set for Tx %d\n", transmit);
        *miss_tolerated =
            handle->MacType == K30X_K366 && VekGetMediaType(handle) == VEK_MEDIA_SERDES;
        if (!*miss_tolerated) return false;
    }
    // A tolerated transmit miss does not excuse the receive stamp, which must still be there and
    // not be zero.
    if (IsStampZero(handle, RECEIVE_LATCH, "Rx")) return false;
    // The transmit stamp is read even if its miss is tolerated, which frees that latch too.
    return !IsStampZero(handle, TRANSMIT_LATCH, "Tx") || *miss_tolerated;
}

bool IsTargetWaiting(VEK_ADAPTER_HANDLE handle, uint64_t now, uint64_t period) {
    const uint64_t target = ReadLowThenHigh(handle, TARGET_TIME);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "SystemTime   %08X'%08X\n", High(now), Low(now));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TargetTime   %08X'%08X\n", High(target), Low(target));
    // Comparing the raw forms works because seconds are in the high half; the distance needs plain
    // ticks. The first test keeps the subtraction from wrapping. A target more than a period
    // ahead, as after the clock was set back, does not count as waiting.
    return target >= now && TicksOfTime(handle, target) - TicksOfTime(handle, now) <= period;
}

}  // namespace

VEK_STATUS _VekK30xSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle) {
    VEK_TIME_SYNC_CONFIGURATION configuration = {};
    // The other fields stay 0. That includes ClockOutDelay, without which
    // _VekK30xDumpTimeSyncState refuses to work.
    configuration.ClockPeriod = IsFine(handle) ? kFineUnit : VEK_SCALED_TIME{1, 0};
    return VekSetTimeSyncConfiguration(handle, &configuration);
}

VEK_STATUS _VekK30xSetupTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    if (!K30xIsOneOf(handle->MacType, K30X_K364, K30X_QXV10) && !HasTargetTime(handle)) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    // This has to come first, because SwitchOn reads the configuration. `reset` must be exactly 1,
    // while any `enable` but 0 switches on.
    if (reset == 1) (void)_VekK30xSetDefaultTimeSyncConfiguration(handle);
    (enable ? SwitchOn : SwitchOff)(handle);
    return VEK_SUCCESS;
}

// ---- The clock

VEK_STATUS _VekK30xSetSystemTimeIncrement(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period) {
    // Both times are brought to a common scale so that their mantissas can be divided. The
    // increment is how many periods fit in a tick, rounded down: aligned mantissas of 16 and 5
    // give 3.
    VEK_SCALED_TIME tick = kTick;
    (void)_VekAlignScaledTimeValues(&tick, &period);
    uint64_t increment = 1;
    // Guards the division against zero. A period longer than a tick would give an increment of 0,
    // so it is replaced by the tick itself, with increment 1, and the handle is told.
    if (period.Mantissa != 0 && period.Mantissa <= tick.Mantissa) {
        increment = std::min(tick.Mantissa / period.Mantissa, MaxBits(INCREMENT_VALUE));
    } else {
        handle->TimeSync.ClockPeriod = tick;
    }
    _VekK30xWriteRegister(handle, INCREMENT,
                          PutBits(INCREMENT_EVERY_TICK, INCREMENT_VALUE, increment));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetSystemTimeIncrementFine(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period) {
    VEK_SCALED_TIME unit = kFineUnit;
    (void)_VekAlignScaledTimeValues(&unit, &period);
    // There is one unit in the fine form, so any other period in the handle is replaced by it.
    if (unit.Mantissa != period.Mantissa) handle->TimeSync.ClockPeriod = unit;
    // No deviation: each tick counts its plain 8 ns, and an earlier drift correction is gone.
    _VekK30xWriteRegister(handle, INCREMENT, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xAdjustTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t interval,
                                       int64_t drift) {
    if (interval == 0) return VEK_SUCCESS;
    // 128 bits, since a 24-bit increment times a 64-bit drift can overflow 64.
    const __int128 increment = GetBits(ReadRegister(handle, INCREMENT), INCREMENT_VALUE);
    // A positive drift speeds the clock up. With increment 1000 and interval 1'000'000, a drift of
    // 5000 gives 1005, but one of 500 rounds to no change.
    const __int128 wanted = increment + increment * drift / interval;
    // An increment of 0 would stop the clock, so 1 is the least.
    const __int128 possible = std::clamp<__int128>(wanted, 1, MaxBits(INCREMENT_VALUE));
    _VekK30xWriteRegister(handle, INCREMENT,
                          INCREMENT_EVERY_TICK | static_cast<uint32_t>(possible));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xAdjustTimeIncrementFine(VEK_ADAPTER_HANDLE handle, uint64_t interval,
                                           int64_t drift) {
    // An interval of 0 is an error here, while the coarse form quietly accepts it.
    if (interval == 0) return VEK_INVALID_PARAMETER;
    const uint32_t old = ReadRegister(handle, INCREMENT);
    const int64_t magnitude = GetBits(old, INCREMENT_MAGNITUDE);
    // The register holds sign and magnitude, so it is made a signed number first and the drift is
    // added to the correction already in force. A drift of 1000 in an interval of 1'000'000'000
    // adds 34'359 units.
    const __int128 wanted = (old & INCREMENT_NEGATIVE ? -magnitude : magnitude) +
                            __int128{drift} * FINE_UNITS_OF_TICK / static_cast<int64_t>(interval);
    const __int128 possible =
        std::min<__int128>(wanted < 0 ? -wanted : wanted, MaxBits(INCREMENT_MAGNITUDE));
    return VekWriteMacRegister32(
        handle, INCREMENT, (wanted < 0 ? INCREMENT_NEGATIVE : 0) | static_cast<uint32_t>(possible));
}

VEK_STATUS _VekK30xGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time) {
    if (time == nullptr) return VEK_INVALID_PARAMETER;
    // Read only to latch the time, so that both halves read next belong to the same moment.
    if (IsFine(handle)) ReadRegister(handle, SYSTEM_TIME_FRACTION);
    *time = ReadLowThenHigh(handle, SYSTEM_TIME);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetSystemTimeRegisters(VEK_ADAPTER_HANDLE handle, uint64_t time) {
    const uint32_t control = ReadRegister(handle, AUXILIARY_CONTROL);
    // The hold bit covers both writes, so the halves go in as one time. Afterwards the control
    // register gets back exactly what it had.
    _VekK30xWriteRegister(handle, AUXILIARY_CONTROL, control | AUXILIARY_CONTROL_HOLD);
    WriteLowThenHigh(handle, SYSTEM_TIME, time);
    _VekK30xWriteRegister(handle, AUXILIARY_CONTROL, control);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset) {
    // The register takes sign and magnitude, not two's complement: -5 is written as
    // 0x8000'0000'0000'0005.
    WriteLowThenHigh(handle, ADJUSTMENT,
                     PutBits(Magnitude(offset), ADJUSTMENT_NEGATIVE, offset < 0));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461AdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset) {
    // `offset` has the register's form, so a whole second is 2^32 and lands here. The clock is
    // then read, changed and set again, and the time that passes in between is not made up for.
    // Adding a negative offset as unsigned wraps round to a subtraction, and the carry repairs the
    // nanoseconds.
    if (Magnitude(offset) > K461_LARGEST_ADJUSTMENT) {
        uint64_t time = 0;
        (void)VekGetSystemTime(handle, &time);
        return _VekK30xSetSystemTimeRegisters(
            handle, CarryK461Seconds(time + static_cast<uint64_t>(offset)));
    }
    // The largest value is below 2^30, so it stays clear of the sign in bit 31: -100 becomes
    // 0x8000'0064.
    if (offset != 0) {
        _VekK30xWriteRegister(
            handle, ADJUSTMENT,
            PutBits(Low(Magnitude(offset)), K461_ADJUSTMENT_NEGATIVE, offset < 0));
    }
    return VEK_SUCCESS;
}

// ---- The target time

VEK_STATUS _VekK30xResetTargetTime(VEK_ADAPTER_HANDLE handle, uint8_t use_pin) {
    _VekK30xWriteRegister(handle, PIN_USE, use_pin ? PIN_USE_TARGET_TIME : 0);
    // A target of 0 is in the past once the clock has moved on, so the next
    // _VekK30xDumpTimeSyncState picks a new one even if the armed bit is still set.
    WriteLowThenHigh(handle, TARGET_TIME, 0);
    _VekK30xClearBits(handle, AUXILIARY_CONTROL, AUXILIARY_CONTROL_HOLD);
    return VEK_SUCCESS;
}

// Sets up at most one pin change for each call, so it has to be called again and again to keep the
// pin going. While a target is still ahead, the call changes nothing.
VEK_STATUS _VekK30xDumpTimeSyncState(VEK_ADAPTER_HANDLE handle) {
    const uint64_t period = handle->TimeSync.ClockOutDelay;
    if (period == 0) return VEK_INVALID_PARAMETER;
    const uint32_t control = ReadRegister(handle, AUXILIARY_CONTROL);
    uint64_t now = 0;
    (void)VekGetSystemTime(handle, &now);
    if ((control & AUXILIARY_CONTROL_ARMED) && IsTargetWaiting(handle, now, period)) {
        return VEK_SUCCESS;
    }

    // The pin rises at even multiples and falls at odd ones, so that two adapters stay in phase.
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Reset\n");
    // The next multiple strictly after now: with a period of 1000, both 2000 and 2500 lead to 3,
    // that is 3000.
    const uint64_t multiple = TicksOfTime(handle, now) / period + 1;
    const bool is_high = ReadRegister(handle, DOVRA_CTRL) & DOVRA_CTRL_PIN0;
    // A high pin must wait for an odd multiple and a low one for an even one. If they do not fit,
    // nothing is armed, and a later call tries the multiple after it.
    if (is_high == (multiple % 2 == 1)) {
        // The target is in place before it is armed.
        WriteLowThenHigh(handle, TARGET_TIME, TimeOfTicks(handle, multiple * period));
        _VekK30xWriteRegister(handle, AUXILIARY_CONTROL, control | AUXILIARY_CONTROL_ARMED);
    }
    return VEK_SUCCESS;
}

// ---- Stamps

VEK_STATUS _VekK30xGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    return TakeStamp(handle, TRANSMIT_LATCH, timestamp);
}

VEK_STATUS _VekK30xGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    return TakeStamp(handle, RECEIVE_LATCH, timestamp);
}

// Clearing is taking the stamp and dropping it, so VEK_NO_TIMESTAMP here means there was nothing
// to clear.
VEK_STATUS _VekK30xClearTxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t timestamp = 0;
    return TakeStamp(handle, TRANSMIT_LATCH, &timestamp);
}

VEK_STATUS _VekK30xClearRxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t timestamp = 0;
    return TakeStamp(handle, RECEIVE_LATCH, &timestamp);
}

VEK_STATUS _VekK30xGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id) {
    // The valid bit is not looked at, so the caller has to know that a receive stamp is waiting.
    if (sequence_id == nullptr) return VEK_INVALID_PARAMETER;
    *sequence_id =
        GetBits(ReadRegister(handle, RECEIVE_ATTRIBUTES), RECEIVE_ATTRIBUTES_SEQUENCE_ID);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetTimestamps(VEK_ADAPTER_HANDLE handle) {
    bool miss_tolerated = false;
    const bool stamped = HasBothStamps(handle, &miss_tolerated);
    // Updated even when the check fails for another reason. 99 tolerated misses in a row pass and
    // the 100th fails.
    g_tolerated_misses = miss_tolerated ? g_tolerated_misses + 1 : 0;
    return stamped && g_tolerated_misses < kTooManyMisses ? VEK_SUCCESS : VEK_REGISTER_TEST_FAILED;
}
