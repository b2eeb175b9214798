#include "module3/traffic/lorvex_time_sync.h"

#include <algorithm>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_filters.h"
#include "registers/repeated_write.h"
#include "vek/registers.h"

namespace {

struct LATCH {
    const char* Name;
    uint32_t Control;
    uint32_t Low;
    uint32_t High;  // reading it frees the latch
};
constexpr LATCH TX_LATCH = {"Tx", 0x8C00, 0x8C04, 0x8C08};
constexpr LATCH RX_LATCH = {"Rx", 0x5188, 0x51E8, 0x51A4};
constexpr uint32_t LATCH_ENABLE = 1u << 4;
constexpr uint32_t LATCH_FULL = 1u << 0;

constexpr uint32_t RX_MESSAGE_TYPE = 0x5120;
constexpr uint32_t RX_MESSAGE_TYPE_OF_SLAVE = 0x100;
constexpr uint32_t RX_ATTRIBUTES = 0x51A8;
constexpr BIT_FIELD RX_ATTRIBUTES_SEQUENCE_ID = Bits(31, 16);
constexpr uint32_t ETHER_TYPE_PTP = 0x88F7;
constexpr uint32_t PTP_FILTER = 0;

constexpr uint32_t TIME_LOW = 0x8C0C;
constexpr uint32_t TIME_HIGH = 0x8C10;
constexpr uint32_t INCREMENT = 0x8C14;
constexpr uint32_t INCREMENT_EVERY_TICK = 1u << 24;
constexpr BIT_FIELD INCREMENT_VALUE = Bits(23, 0);
constexpr uint32_t ADJUSTMENT_LOW = 0x8C18;
constexpr uint32_t ADJUSTMENT_HIGH = 0x8C1C;
constexpr BIT_FIELD ADJUSTMENT_BACKWARDS = Bits(31, 31);  // from the V345 on in the low register
constexpr uint32_t CLOCK_CONTROL = 0x8C20;
constexpr uint32_t CLOCK_STOPPED = 1u << 31;

constexpr VEK_SCALED_TIME kTick = {.Mantissa = 16, .Exponent = 2};
constexpr uint64_t kLargestStepOfV345 = 0x7FF'FFFF;

uint64_t ReadPair(VEK_ADAPTER_HANDLE handle, uint32_t low_register, uint32_t high_register) {
    const uint32_t low = _VekReadMacRegister32Value(handle, low_register);
    return uint64_t{_VekReadMacRegister32Value(handle, high_register)} << 32 | low;
}

VEK_STATUS WriteIncrement(VEK_ADAPTER_HANDLE handle, __int128 increment) {
    const auto value =
        static_cast<uint32_t>(std::clamp<__int128>(increment, 1, MaxBits(INCREMENT_VALUE)));
    return VekWriteMacRegister32(handle, INCREMENT, INCREMENT_EVERY_TICK | value);
}

void FreeLatches(VEK_ADAPTER_HANDLE handle) {
    (void)_VekReadMacRegister32Value(handle, RX_LATCH.High);
    (void)_VekReadMacRegister32Value(handle, TX_LATCH.High);
}

void SwitchOn(VEK_ADAPTER_HANDLE handle) {
    (void)VekWriteMacRegister32(handle, TX_LATCH.Control, LATCH_ENABLE);
    (void)VekWriteMacRegister32(handle, RX_LATCH.Control, LATCH_ENABLE);
    (void)_VekLorvexSetupTimeIncrement(handle, handle->TimeSync.ClockPeriod);
    if (handle->MacType >= VEK_MAC_V345) {
        (void)_VekChangeMacRegister32(handle, CLOCK_CONTROL, CLOCK_STOPPED, 0);
    }
    (void)VekWriteMacRegister32(
        handle, LORVEX_ETHER_TYPE_FILTER(PTP_FILTER),
        LORVEX_ETHER_TYPE_ENABLE | LORVEX_ETHER_TYPE_TIME_STAMP | ETHER_TYPE_PTP);
    (void)VekWriteMacRegister32(handle, RX_MESSAGE_TYPE,
                                handle->TimeSync.Master == 0 ? RX_MESSAGE_TYPE_OF_SLAVE : 0);
    for (uint32_t pass = 0; pass < 2; ++pass) {
        FreeLatches(handle);
        (void)_VekReadMacRegister32Value(handle, TX_LATCH.Control);
        (void)_VekReadMacRegister32Value(handle, RX_LATCH.Control);
    }
}

void SwitchOff(VEK_ADAPTER_HANDLE handle) {
    (void)_VekChangeMacRegister32(handle, TX_LATCH.Control, LATCH_ENABLE, 0);
    (void)_VekChangeMacRegister32(handle, RX_LATCH.Control, LATCH_ENABLE, 0);
    FreeLatches(handle);
    if (handle->MacType >= VEK_MAC_V345) {
        (void)_VekChangeMacRegister32(handle, CLOCK_CONTROL, 0, CLOCK_STOPPED);
    }
}

VEK_STATUS TakeStamp(VEK_ADAPTER_HANDLE handle, const LATCH& latch, uint64_t* timestamp) {
    if (timestamp == nullptr) return VEK_INVALID_PARAMETER;
    *timestamp = 0;
    if (!(_VekReadMacRegister32Value(handle, latch.Control) & LATCH_FULL)) return VEK_NO_TIMESTAMP;
    *timestamp = ReadPair(handle, latch.Low, latch.High);
    return VEK_SUCCESS;
}

bool CheckFull(VEK_ADAPTER_HANDLE handle, const LATCH& latch) {
    const uint32_t control = _VekReadMacRegister32Value(handle, latch.Control);
    if (control & LATCH_FULL) return true;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Valid Bit not set for %s: %08X\n", latch.Name, control);
    return false;
}

bool CheckNotZero(VEK_ADAPTER_HANDLE handle, const LATCH& latch) {
    const uint32_t high = _VekReadMacRegister32Value(handle, latch.High);
    const uint32_t low = _VekReadMacRegister32Value(handle, latch.Low);
    if (high != 0 || low != 0) return true;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Timestamp is 0 for %s: %08X'%08X\n", latch.Name, high,
                  low);
    return false;
}

}  // namespace

VEK_STATUS _VekLorvexSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle) {
    VEK_TIME_SYNC_CONFIGURATION configuration = {};
    configuration.ClockPeriod.Mantissa = 1;
    return VekSetTimeSyncConfiguration(handle, &configuration);
}

VEK_STATUS _VekLorvexEnableTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults,
                                    uint8_t enable) {
    if (handle->MacType < VEK_MAC_V129) return VEK_FEATURE_NOT_SUPPORTED;
    if (load_defaults == 1) (void)_VekLorvexSetDefaultTimeSyncConfiguration(handle);
    if (enable == 1) {
        SwitchOn(handle);
    } else {
        SwitchOff(handle);
    }
    return VEK_SUCCESS;
}

// ---- The clock

VEK_STATUS _VekLorvexSetupTimeIncrement(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period) {
    VEK_SCALED_TIME tick = kTick;
    (void)_VekAlignScaledTimeValues(&period, &tick);
    const bool usable = period.Mantissa != 0 && period.Mantissa <= tick.Mantissa;
    if (!usable) handle->TimeSync.ClockPeriod = tick;
    (void)WriteIncrement(handle, usable ? tick.Mantissa / period.Mantissa : 1);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t reference,
                                      int64_t correction) {
    if (reference == 0) return VEK_INVALID_PARAMETER;
    const __int128 increment =
        GetBits(_VekReadMacRegister32Value(handle, INCREMENT), INCREMENT_VALUE);
    return WriteIncrement(handle, increment + increment * correction / reference);
}

VEK_STATUS _VekLorvexGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time) {
    if (time == nullptr) return VEK_INVALID_PARAMETER;
    *time = ReadPair(handle, TIME_LOW, TIME_HIGH);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t time) {
    const uint32_t control = _VekReadMacRegister32Value(handle, CLOCK_CONTROL);
    (void)VekWriteMacRegister32(handle, CLOCK_CONTROL, control | CLOCK_STOPPED);
    (void)VekWriteMacRegister32(handle, TIME_LOW, static_cast<uint32_t>(time));
    (void)VekWriteMacRegister32(handle, TIME_HIGH, static_cast<uint32_t>(time >> 32));
    (void)VekWriteMacRegister32(handle, CLOCK_CONTROL, control);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t delta) {
    const bool backwards = delta < 0;
    const auto step = static_cast<uint64_t>(delta);
    const uint64_t amount = backwards ? 0 - step : step;
    const auto low = static_cast<uint32_t>(amount);
    if (handle->MacType < VEK_MAC_V345) {
        const auto high = static_cast<uint32_t>(amount >> 32);
        (void)VekWriteMacRegister32(handle, ADJUSTMENT_LOW, low);
        (void)VekWriteMacRegister32(handle, ADJUSTMENT_HIGH,
                                    PutBits(high, ADJUSTMENT_BACKWARDS, backwards));
    } else if (amount > kLargestStepOfV345) {
        uint64_t time = 0;
        (void)VekGetSystemTime(handle, &time);
        (void)_VekLorvexWriteSystemTime(handle, time + step);
    } else if (amount != 0) {
        (void)VekWriteMacRegister32(handle, ADJUSTMENT_LOW,
                                    PutBits(low, ADJUSTMENT_BACKWARDS, backwards));
    }
    return VEK_SUCCESS;
}

// ---- Stamps

VEK_STATUS _VekLorvexGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    return TakeStamp(handle, TX_LATCH, timestamp);
}

VEK_STATUS _VekLorvexGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    return TakeStamp(handle, RX_LATCH, timestamp);
}

VEK_STATUS _VekLorvexClearTxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t dropped = 0;
    return TakeStamp(handle, TX_LATCH, &dropped);
}

VEK_STATUS _VekLorvexClearRxTimestamp(VEK_ADAPTER_HANDLE handle) {
    uint64_t dropped = 0;
    return TakeStamp(handle, RX_LATCH, &dropped);
}

VEK_STATUS _VekLorvexGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id) {
    if (sequence_id == nullptr) return VEK_INVALID_PARAMETER;
    *sequence_id = static_cast<uint16_t>(
        GetBits(_VekReadMacRegister32Value(handle, RX_ATTRIBUTES), RX_ATTRIBUTES_SEQUENCE_ID));
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetTimestamps(VEK_ADAPTER_HANDLE handle) {
    const bool good = CheckFull(handle, RX_LATCH) && CheckFull(handle, TX_LATCH) &&
                      CheckNotZero(handle, RX_LATCH) && CheckNotZero(handle, TX_LATCH);
    return good ? VEK_SUCCESS : VEK_REGISTER_TEST_FAILED;
}
