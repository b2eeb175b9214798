// The settings of time synchronisation, and arithmetic on times scaled by powers of 1000.
#include <cstdlib>

#include "adapter.h"

namespace {

constexpr uint64_t kScale = 1000;

// The value with another exponent. Either direction reaches 0 within 22 steps, and stays there.
uint64_t Rescale(const VEK_SCALED_TIME& value, int32_t exponent) {
    uint64_t mantissa = value.Mantissa;
    const int64_t steps = std::abs(int64_t{value.Exponent} - exponent);
    for (int64_t step = 0; step < steps && mantissa != 0; ++step) {
        mantissa = exponent < value.Exponent ? mantissa * kScale : mantissa / kScale;
    }
    return mantissa;
}

// *delay is set also when the frequency is refused.
VEK_STATUS SetClockOut(VEK_TIME_SYNC_CONFIGURATION* configuration, const VEK_SCALED_TIME* frequency,
                       uint8_t pin, uint64_t* delay) {
    VEK_SCALED_TIME period = {};
    VEK_SCALED_TIME tick = configuration->ClockPeriod;
    (void)_VekInvertScaledTimeValue(frequency, &period);
    (void)_VekAlignScaledTimeValues(&period, &tick);
    *delay = _VekDivideScaledTimeValues(&tick, &period) / 2;
    if (period.Mantissa < tick.Mantissa) {
        configuration->ClockOutPin = 0;
        configuration->ClockOutDelay = 0;
        return VEK_INVALID_PARAMETER;
    }
    configuration->ClockOutPeriod = period;
    configuration->ClockOutPin = pin;
    configuration->ClockOutDelay = *delay;
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekAlignScaledTimeValues(VEK_SCALED_TIME* a, VEK_SCALED_TIME* b) {
    if (a == nullptr || b == nullptr) return VEK_INVALID_PARAMETER;
    VEK_SCALED_TIME* coarse = a->Exponent > b->Exponent ? a : b;
    const int32_t exponent = coarse == a ? b->Exponent : a->Exponent;
    *coarse = {Rescale(*coarse, exponent), exponent};
    return VEK_SUCCESS;
}

VEK_STATUS _VekInvertScaledTimeValue(const VEK_SCALED_TIME* value, VEK_SCALED_TIME* inverse) {
    if (value == nullptr || inverse == nullptr) return VEK_INVALID_PARAMETER;
    const uint64_t divisor = value->Mantissa;
    *inverse = {0, static_cast<int32_t>(int64_t{value->Exponent} + 1)};
    if (divisor == 0) return VEK_INVALID_PARAMETER;
    uint64_t dividend = kScale;
    for (; inverse->Exponent > 0 && dividend % divisor != 0; --inverse->Exponent) {
        dividend *= kScale;
    }
    inverse->Mantissa = dividend / divisor;
    return VEK_SUCCESS;
}

uint64_t _VekDivideScaledTimeValues(const VEK_SCALED_TIME* divisor,
                                    const VEK_SCALED_TIME* dividend) {
    if (divisor == nullptr || dividend == nullptr || divisor->Mantissa == 0) return 0;
    return Rescale(*dividend, divisor->Exponent) / divisor->Mantissa;
}

VEK_STATUS VekSetTimeSyncMasterMode(VEK_ADAPTER_HANDLE handle, uint32_t master) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    handle->TimeSync.Master = master;
    return VEK_SUCCESS;
}

VEK_STATUS VekGetTimeSyncMasterMode(VEK_ADAPTER_HANDLE handle, uint32_t* master) {
    if (!_VekIsAdapterHandleValid(handle) || master == nullptr) return VEK_INVALID_PARAMETER;
    *master = handle->TimeSync.Master;
    return VEK_SUCCESS;
}

VEK_STATUS VekSetTimeSyncClockPeriod(VEK_ADAPTER_HANDLE handle, const VEK_SCALED_TIME* period) {
    if (!_VekIsAdapterHandleValid(handle) || period == nullptr) return VEK_INVALID_PARAMETER;
    handle->TimeSync.ClockPeriod = *period;
    return VEK_SUCCESS;
}

VEK_STATUS VekGetTimeSyncClockPeriod(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME* period) {
    if (!_VekIsAdapterHandleValid(handle) || period == nullptr) return VEK_INVALID_PARAMETER;
    *period = handle->TimeSync.ClockPeriod;
    return VEK_SUCCESS;
}

VEK_STATUS VekSetTimeSyncSdpClockOut(VEK_ADAPTER_HANDLE handle, const VEK_SCALED_TIME* frequency,
                                     uint8_t pin) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    uint64_t delay = 0;
    if (_VekIsAdapterHandleValid(handle) && frequency != nullptr) {
        status = SetClockOut(&handle->TimeSync, frequency, pin, &delay);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Sdp Delay = %d\n", static_cast<uint32_t>(delay));
    return status;
}
