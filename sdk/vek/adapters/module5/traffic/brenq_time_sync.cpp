#include "module5/traffic/brenq_time_sync.h"

#include <algorithm>

#include "adapter.h"
#include "module5/traffic/brenq_queue_setup.h"
#include "vek/registers.h"

namespace {

// The halves of a 64-bit value. The low one is always accessed first.
struct REGISTER_PAIR {
    uint32_t Low;
    uint32_t High;
};

constexpr uint32_t TRANSMIT_CONTROL = 0x1E4200;
constexpr uint32_t RECEIVE_CONTROL = 0x85020;
constexpr BIT_FIELD CONTROL_ENABLE = Bits(31, 31);

constexpr REGISTER_PAIR SYSTEM_TIME = {0x1E4100, 0x1E4120};

constexpr REGISTER_PAIR INCREMENT = {0x1E4040, 0x1E4060};
constexpr BIT_FIELD INCREMENT_VALUE = Bits(37, 0);
constexpr uint32_t kIncrementFractionBits = 33;

constexpr uint32_t ADJUSTMENT = 0x1E4280;
constexpr BIT_FIELD ADJUSTMENT_SUBTRACT = Bits(31, 31);
constexpr BIT_FIELD ADJUSTMENT_AMOUNT = Bits(30, 0);

constexpr uint32_t TRANSMIT_STATUS = 0x1E4220;
constexpr BIT_FIELD TRANSMIT_STATUS_LATCHED = Bits(4, 4);
constexpr REGISTER_PAIR TRANSMIT_STAMP = {0x1E41C0, 0x1E41E0};

constexpr uint32_t RECEIVE_STATUS = 0x85140;  // one bit a latch
constexpr uint32_t kReceiveLatches = 4;
constexpr REGISTER_PAIR RECEIVE_STAMP(uint32_t latch) {
    return {0x850C0 + 32 * latch, 0x85040 + 32 * latch};
}

uint64_t ReadPair(VEK_ADAPTER_HANDLE handle, REGISTER_PAIR pair) {
    const uint32_t low = _VekReadMacRegister32Value(handle, pair.Low);
    return uint64_t{_VekReadMacRegister32Value(handle, pair.High)} << 32 | low;
}

VEK_STATUS WritePair(VEK_ADAPTER_HANDLE handle, REGISTER_PAIR pair, uint64_t value) {
    const REGISTER_STEP steps[] = {
        Write(pair.Low, static_cast<uint32_t>(value)),
        Write(pair.High, static_cast<uint32_t>(value >> 32)),
    };
    return VekPlayRegisterSteps(handle, steps);
}

uint64_t Magnitude(int64_t value) {
    return value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
}

uint64_t IncrementOfPeriod(uint64_t mantissa) {
    return (mantissa << kIncrementFractionBits) / 1000;
}

uint64_t LongestPeriod(const VEK_SCALED_TIME& nominal) {
    return nominal.Mantissa + nominal.Mantissa / 2;
}

uint64_t ShortestPeriod(const VEK_SCALED_TIME& nominal) {
    return nominal.Mantissa - nominal.Mantissa / 2;
}

}  // namespace

uint8_t _VekBrenqIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle) { return 0; }

VEK_STATUS _VekBrenqEnableTimeSync(VEK_ADAPTER_HANDLE handle, bool set_default, bool enable) {
    if (set_default) _VekBrenqSetDefaultTimeSyncConfiguration(handle);
    const REGISTER_STEP steps[] = {
        Update(TRANSMIT_CONTROL, CONTROL_ENABLE, enable),
        Update(RECEIVE_CONTROL, CONTROL_ENABLE, enable),
    };
    const VEK_STATUS status = VekPlayRegisterSteps(handle, steps);
    if (enable) return status;
    (void)VekClearTxTimestamp(handle);
    (void)VekClearRxTimestamp(handle);
    return status;
}

VEK_STATUS _VekBrenqGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    if (timestamp == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t state = _VekReadMacRegister32Value(handle, TRANSMIT_STATUS);
    const bool latched = GetBits(state, TRANSMIT_STATUS_LATCHED) != 0;
    *timestamp = latched ? ReadPair(handle, TRANSMIT_STAMP) : 0;
    return latched ? VEK_SUCCESS : VEK_NO_TIMESTAMP;
}

VEK_STATUS _VekBrenqClearTxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t dropped = 0;
    return _VekBrenqGetTxTimestamp(handle, &dropped);
}

VEK_STATUS _VekBrenqGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    if (timestamp == nullptr) return VEK_INVALID_PARAMETER;
    *timestamp = 0;
    VEK_STATUS status = VEK_NO_TIMESTAMP;
    const uint32_t latched = _VekReadMacRegister32Value(handle, RECEIVE_STATUS);
    for (uint32_t latch = 0; latch < kReceiveLatches; ++latch) {
        if ((latched >> latch & 1) == 0) continue;
        *timestamp = ReadPair(handle, RECEIVE_STAMP(latch));
        status = VEK_SUCCESS;
    }
    return status;
}

VEK_STATUS _VekBrenqClearRxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t dropped = 0;
    return _VekBrenqGetRxTimestamp(handle, &dropped);
}

VEK_STATUS _VekBrenqGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time) {
    if (time == nullptr) return VEK_INVALID_PARAMETER;
    *time = ReadPair(handle, SYSTEM_TIME);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset) {
    if (offset == 0) return VEK_SUCCESS;
    const uint64_t amount = Magnitude(offset);
    if (amount > MaxBits(ADJUSTMENT_AMOUNT)) {
        return WritePair(handle, SYSTEM_TIME, ReadPair(handle, SYSTEM_TIME) + offset);
    }
    return VekWriteMacRegister32(
        handle, ADJUSTMENT,
        PutBits(static_cast<uint32_t>(amount), ADJUSTMENT_SUBTRACT, offset < 0));
}

VEK_STATUS _VekBrenqSetSystemTime(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period) {
    const VEK_SCALED_TIME& nominal = handle->TimeSync.ClockPeriod;
    VEK_SCALED_TIME aligned = nominal;
    (void)_VekAlignScaledTimeValues(&period, &aligned);
    if (period.Exponent != nominal.Exponent || period.Mantissa < ShortestPeriod(nominal) ||
        period.Mantissa > LongestPeriod(nominal)) {
        return VEK_INVALID_PARAMETER;
    }
    return WritePair(handle, INCREMENT, IncrementOfPeriod(period.Mantissa));
}

VEK_STATUS _VekBrenqSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t divisor, int64_t amount) {
    if (divisor == 0) return VEK_SUCCESS;
    const __int128 current = GetBits(ReadPair(handle, INCREMENT), INCREMENT_VALUE);
    const __int128 limit = IncrementOfPeriod(LongestPeriod(handle->TimeSync.ClockPeriod));
    const __int128 wanted = std::min(current + current * amount / divisor, limit);
    // A clock that stands still could not be corrected any more.
    return WritePair(handle, INCREMENT, static_cast<uint64_t>(std::max<__int128>(wanted, 1)));
}
