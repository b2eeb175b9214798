#include "module0/diagnostics/k30x_pulse_analysis.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "entry/test_frame.h"

namespace {

// A capture, in bytes from its marker.
constexpr uint8_t MARKER = 0x7F;
constexpr uint32_t DC_START = 5;
constexpr int32_t DC_BYTES = 10;
constexpr uint32_t SAMPLES_START = 19;
constexpr uint32_t LAST_SAMPLE = 250;
constexpr uint32_t NEAR_END_SAMPLES = 5;  // the pulse itself

constexpr int32_t kLargestDcLevel = 100;
constexpr int32_t kClipped = 126;
constexpr int32_t kEvenNeighbours = 3;  // they differ by less
constexpr uint32_t kOutlierMetres = 15;
constexpr uint32_t kMajority = 4;

constexpr TULM_DRUMOV_TDR_THRESHOLDS kUsualThresholds = {200, {400, 60, 100}, 75, 75};

// What a short and an open end reflect, by sample.
constexpr int16_t kShortCurve[LAST_SAMPLE + 2] = {
    -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147,
    -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147,
    -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147,
    -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147, -147,
    -147, -147, -147, -147, -145, -144, -142, -140, -138, -137, -135, -133, -131, -130, -128, -127,
    -126, -126, -125, -124, -123, -123, -122, -121, -120, -120, -119, -118, -116, -115, -113, -111,
    -110, -108, -106, -104, -103, -101, -99,  -98,  -96,  -95,  -94,  -93,  -92,  -91,  -90,  -89,
    -88,  -87,  -86,  -85,  -84,  -83,  -82,  -81,  -80,  -79,  -79,  -78,  -77,  -76,  -75,  -74,
    -73,  -72,  -71,  -70,  -69,  -68,  -68,  -67,  -66,  -65,  -64,  -63,  -62,  -61,  -61,  -60,
    -60,  -59,  -58,  -58,  -57,  -56,  -56,  -55,  -55,  -54,  -53,  -53,  -52,  -52,  -51,  -51,
    -50,  -49,  -49,  -48,  -48,  -47,  -46,  -46,  -46,  -45,  -44,  -44,  -44,  -43,  -43,  -42,
    -42,  -41,  -41,  -40,  -40,  -39,  -39,  -38,  -38,  -38,  -37,  -37,  -36,  -36,  -36,  -35,
    -35,  -35,  -34,  -34,  -34,  -33,  -33,  -33,  -32,  -32,  -32,  -31,  -31,  -31,  -31,  -30,
    -30,  -30,  -30,  -30,  -29,  -29,  -29,  -29,  -28,  -28,  -28,  -28,  -27,  -27,  -27,  -27,
    -26,  -26,  -26,  -26,  -25,  -25,  -24,  -23,  -21,  -20,  -19,  -18,  -16,  -15,  -14,  -14,
    -13,  -13,  -13,  -13,  -12,  -12,  -12,  -12,  -11,  -11,  -11,  0,
};
constexpr int16_t kOpenCurve[LAST_SAMPLE + 2] = {
    92, 92, 92, 92, 92, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93,
    93, 94, 94, 94, 94, 94, 94, 94, 94, 94, 94, 94, 94, 94, 93, 93, 93, 93, 93, 93, 93, 93, 93,
    93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93,
    93, 93, 93, 93, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92,
    92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 92, 91, 91, 90, 89, 89, 88, 87, 87, 86, 85,
    85, 84, 83, 82, 82, 81, 80, 79, 78, 77, 77, 76, 75, 74, 73, 72, 72, 71, 70, 69, 68, 67, 67,
    66, 65, 64, 63, 63, 62, 61, 61, 60, 59, 58, 58, 57, 56, 56, 55, 54, 54, 53, 52, 52, 51, 50,
    50, 49, 48, 48, 47, 47, 46, 46, 46, 45, 45, 45, 44, 44, 43, 43, 43, 42, 42, 42, 41, 41, 40,
    40, 39, 39, 38, 38, 37, 37, 36, 36, 36, 36, 35, 35, 35, 35, 34, 34, 34, 34, 33, 33, 33, 32,
    32, 32, 32, 31, 31, 31, 30, 30, 30, 30, 29, 29, 29, 29, 29, 28, 28, 28, 28, 28, 27, 27, 27,
    26, 26, 25, 24, 24, 23, 22, 22, 21, 21, 21, 21, 20, 20, 20, 20, 20, 20, 20, 20, 19, 0,
};

TULM_DRUMOV_TDR_THRESHOLDS g_thresholds;
bool g_thresholds_set;

// The search for a plateau looks one sample beyond the last.
using SAMPLES = std::array<int32_t, LAST_SAMPLE + 2>;

double MetresOf(uint32_t sample) {
    if (sample < 2 || sample > LAST_SAMPLE) return 0;
    return std::round((0.0816 + 0.8144 * (sample - 2)) * 10) / 10;
}

struct PEAK {
    uint32_t Index;
    double Metres;
};

// `side` is 1 for a maximum and -1 for a minimum.
PEAK Interpolate(const SAMPLES& s, uint32_t x, int32_t side) {
    if (x == 0 || x == LAST_SAMPLE) return {x, MetresOf(x)};
    if (s[x] == s[x + 1] && s[x] == s[x + 2]) return {x + 1, MetresOf(x + 1)};
    if (s[x] == s[x + 1]) return {x, 0.5 * MetresOf(x) + 0.5 * MetresOf(x + 1)};

    const int32_t sum = s[x - 1] + s[x] + s[x + 1];
    const bool has_flank = s[x - 1] * side > 0 || s[x + 1] * side > 0;
    if (!has_flank || std::abs(s[x - 1] - s[x + 1]) >= kEvenNeighbours || sum == 0) {
        return {x, MetresOf(x)};
    }
    const auto share = [&](uint32_t k) {
        return MetresOf(k) * (static_cast<float>(s[k]) / static_cast<float>(sum));
    };
    return {x, share(x) + share(x - 1) + share(x + 1)};
}

int32_t PercentOf(int16_t reflection, uint32_t percent) {
    return static_cast<int32_t>(
        std::clamp<int64_t>(int64_t{reflection} * percent / 100, INT32_MIN, INT32_MAX));
}

void Decide(TULM_DRUMOV_CAPTURE_RESULT* result, const char* name, uint32_t status, PEAK peak) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s at %.1f meters\n", name, peak.Metres);
    result->Distance = static_cast<uint32_t>(peak.Metres);
    result->ChannelStatus = status;
    result->SampleIndex = peak.Index;
}

void Judge(const SAMPLES& s, int32_t dc_level, TULM_DRUMOV_CAPTURE_RESULT* result) {
    const auto first = s.begin();
    const auto far = first + NEAR_END_SAMPLES;
    const auto end = first + LAST_SAMPLE + 1;
    const auto least = std::min_element(far, end);
    const PEAK high = Interpolate(s, std::max_element(far, end) - first, 1);
    const PEAK low = Interpolate(s, *least < s[0] ? least - first : 0, -1);
    result->MaxPeakAmplitude = s[high.Index] - dc_level;
    result->MinPeakAmplitude = s[low.Index] - dc_level;

    result->Amplitude = result->MinPeakAmplitude;
    result->Threshold = PercentOf(kShortCurve[low.Index], g_thresholds.ShortPercent);
    if (result->Amplitude <= result->Threshold || s[low.Index] <= -kClipped) {
        return Decide(result, "Short", TULM_DRUMOV_SHORT, low);
    }

    result->Amplitude = std::accumulate(first, far, 0) - int32_t{NEAR_END_SAMPLES} * dc_level;
    result->Threshold = static_cast<int32_t>(g_thresholds.NearEndLimit);
    const auto near_end = static_cast<uint32_t>(std::abs(result->Amplitude));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "PulseNear0 substract DC Value %d", near_end);
    if (near_end > g_thresholds.NearEndLimit) {
        const auto index = static_cast<uint32_t>(std::max_element(first, far) - first);
        return Decide(result, "OpenS", result->Amplitude > 0 ? TULM_DRUMOV_OPEN : TULM_DRUMOV_SHORT,
                      {index, MetresOf(index)});
    }

    result->Amplitude = result->MaxPeakAmplitude;
    result->Threshold = PercentOf(kOpenCurve[high.Index], g_thresholds.OpenPercent);
    if (result->Amplitude >= result->Threshold || s[high.Index] >= kClipped) {
        return Decide(result, "Open", TULM_DRUMOV_OPEN, high);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "No problem found in channel\n");
    result->Distance = 0;
    result->ChannelStatus = TULM_DRUMOV_NO_PROBLEM;
}

// A verdict needs half of the captures, and at most one for each of the two that contradict it.
uint32_t AgreedStatus(const uint32_t* counts) {
    const auto wins = [&](uint32_t status, uint32_t other, uint32_t third) {
        return counts[status] >= kMajority && counts[other] <= 1 && counts[third] <= 1;
    };
    if (wins(TULM_DRUMOV_SHORT, TULM_DRUMOV_NO_PROBLEM, TULM_DRUMOV_OPEN)) return TULM_DRUMOV_SHORT;
    if (wins(TULM_DRUMOV_NO_PROBLEM, TULM_DRUMOV_SHORT, TULM_DRUMOV_OPEN)) {
        return TULM_DRUMOV_NO_PROBLEM;
    }
    if (wins(TULM_DRUMOV_OPEN, TULM_DRUMOV_SHORT, TULM_DRUMOV_NO_PROBLEM)) return TULM_DRUMOV_OPEN;
    return counts[TULM_DRUMOV_MISMATCH] >= kMajority ? TULM_DRUMOV_MISMATCH
                                                     : TULM_DRUMOV_UNDETERMINED;
}

}  // namespace

VEK_STATUS _TulmK30xDrumovTdrAnalyzeCapture(TULM_DRUMOV_CAPTURE_RESULT* result, uint32_t length,
                                            const uint8_t* capture) {
    if (!g_thresholds_set) g_thresholds = kUsualThresholds;
    const uint8_t* marker = std::find(capture, capture + length, MARKER);
    const auto left = static_cast<uint32_t>(capture + length - marker);
    if (left <= SAMPLES_START + LAST_SAMPLE) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);

    const auto* bytes = reinterpret_cast<const int8_t*>(marker);
    const int32_t dc_level =
        std::accumulate(bytes + DC_START, bytes + DC_START + DC_BYTES, 0) / DC_BYTES;
    if (std::abs(dc_level) > kLargestDcLevel) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);

    SAMPLES samples{};
    std::copy_n(bytes + SAMPLES_START, std::min<size_t>(left - SAMPLES_START, samples.size()),
                samples.begin());
    Judge(samples, dc_level, result);
    return VEK_SUCCESS;
}

void _TulmK30xDrumovTdrGetAverageResults(const TULM_DRUMOV_CAPTURE_RESULT* captures,
                                         TULM_DRUMOV_CAPTURE_RESULT* pair) {
    uint32_t mean = 0;
    for (uint32_t i = 0; i < TULM_DRUMOV_CAPTURES; ++i) mean += captures[i].Distance;
    mean /= TULM_DRUMOV_CAPTURES;

    uint32_t counts[TULM_DRUMOV_SHORT + 1] = {};
    uint32_t sums[TULM_DRUMOV_SHORT + 1] = {};
    for (uint32_t i = 0; i < TULM_DRUMOV_CAPTURES; ++i) {
        const uint32_t distance = captures[i].Distance;
        const uint32_t status = captures[i].ChannelStatus;
        if (std::max(distance, mean) - std::min(distance, mean) >= kOutlierMetres) continue;
        if (status == TULM_DRUMOV_UNDETERMINED || status > TULM_DRUMOV_SHORT) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                          "%s: Error ChannelStatus of iteration %d is undefined\n", __func__, i);
            continue;
        }
        ++counts[status];
        sums[status] += distance;
    }
    const uint32_t status = AgreedStatus(counts);
    pair->ChannelStatus = status;
    if (status != TULM_DRUMOV_UNDETERMINED) pair->Distance = sums[status] / counts[status];
}

void _TulmK30xDrumovTdrSetThresholds(const TULM_DRUMOV_TDR_THRESHOLDS* thresholds) {
    g_thresholds = thresholds != nullptr ? *thresholds : kUsualThresholds;
    g_thresholds_set = true;
}

void _TulmK30xDrumovTdrGetThresholds(TULM_DRUMOV_TDR_THRESHOLDS* thresholds) {
    *thresholds = g_thresholds;
}
