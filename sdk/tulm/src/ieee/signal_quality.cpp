#include "ieee/signal_quality.h"

#include "ieee/link_modes.h"
#include "ieee/steps.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t LINK_STATUS = 0x42A4;
constexpr IEEE_REGISTER LEVEL_LOW = Analog(1, 94);
constexpr IEEE_REGISTER LEVEL_HIGH = Analog(1, 95);
constexpr uint32_t LEVEL_HIGH_BITS = 0x3F;
constexpr IEEE_REGISTER AMPLITUDE = Analog(1, 134);
constexpr uint32_t AMPLITUDE_BITS = 0x7F;

constexpr IEEE_STEP kStartMeasuring[] = {
    Put(Analog(4, 128), 0xF0),  //
    Put(Analog(4, 130), 0x18),  //
    Put(Analog(1, 66), 0x89),   //
    Put(Analog(1, 117), 0x10),  //
    Put(Analog(1, 83), 0x11),   //
    Put(Analog(1, 116), 0x05),  //
    Put(Analog(1, 66), 0xA9),   //
    Pause(4000),
};
constexpr IEEE_STEP kEndMeasuring[] = {
    Put(Analog(1, 83), 0x10),
    Put(Analog(1, 66), 0x00),
};

constexpr double kE = 2.718281828459045;
constexpr double kReciprocalOfE = 0.36787944117144233;
constexpr double kNoIntegral = -1e37;
constexpr double kNoLogarithm = -1e308;
constexpr uint32_t kIntegralSteps = 100'000;
constexpr uint32_t kReductionSteps = 800;  // more than any finite number needs

}  // namespace

VEK_STATUS IeeeGetSerialLinkSignalQuality(TULM_ADAPTER_NODE* adapter, double* decibels) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t mode = VekGetLinkMode(handle);
    VEK_LINK_STATE link{};
    link.Size = sizeof link;
    (void)VekGetLinkState(handle, &link);
    uint32_t link_status = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, LINK_STATUS, &link_status);
    const bool serial = mode == IEEE_LINK_MODE_SFI || mode == IEEE_LINK_MODE_XFI;
    if ((!serial && link_status == 0) || link.LinkEstablished != 1) return VEK_NO_LINK;

    uint32_t level = 0;
    (void)IeeeReadSerialLinkLevel(adapter, &level);
    const uint32_t amplitude = IEEE_PLAYER{handle}.Read(AMPLITUDE).value_or(0) & AMPLITUDE_BITS;
    if (level == 0 || amplitude == 0) return VEK_INVALID_MAC_REGISTER;
    const double signal = amplitude * 5.0;
    *decibels = 10 * IeeeLog10(signal * signal / level / 6.25);
    return status;
}

VEK_STATUS IeeeReadSerialLinkLevel(TULM_ADAPTER_NODE* adapter, uint32_t* level) {
    IEEE_PLAYER player{adapter->VekHandle};
    player.Play(kStartMeasuring);
    const std::optional<uint32_t> high = player.Read(LEVEL_HIGH);
    const std::optional<uint32_t> low = player.Read(LEVEL_LOW);
    *level = high && low ? (*high & LEVEL_HIGH_BITS) << 8 | *low : 0;
    player.Play(kEndMeasuring);
    return player.Status;
}

// The midpoint rule for the integral of 1/t from 1 to x.
double IeeeLnIntegral(double x) {
    if (x <= 0) return kNoIntegral;
    const double width = (x - 1) / kIntegralSteps;
    double t = 1 + width / 2;
    double sum = 0;
    for (uint32_t step = 0; step < kIntegralSteps; ++step) {
        sum += 1 / t * width;
        t += width;
    }
    return sum;
}

double IeeeLn(double x) {
    if (x <= 0) return kNoLogarithm;
    int32_t exponent = 0;
    for (uint32_t step = 0; step < kReductionSteps; ++step) {
        if (x < kReciprocalOfE) {
            x *= kE;
            --exponent;
        } else if (x > kE) {
            x /= kE;
            ++exponent;
        } else {
            break;
        }
    }
    return IeeeLnIntegral(x) + exponent;
}

double IeeeLog10(double x) { return x > 0 ? IeeeLn(x) / IeeeLn(10) : kNoLogarithm; }
