// Finds shorts and open ends in the sampled reflection of a pulse, as the ovq PHYs deliver it.
// The thresholds hold for the whole program and have no lock: one run at a time.
#pragma once
#include <cstdint>

#include "vek/status.h"

enum TULM_DRUMOV_CHANNEL_STATUS : uint32_t {
    TULM_DRUMOV_UNDETERMINED = 0,
    TULM_DRUMOV_NO_PROBLEM = 1,
    TULM_DRUMOV_MISMATCH = 2,  // the analysis never finds one
    TULM_DRUMOV_OPEN = 3,
    TULM_DRUMOV_SHORT = 4,
};

// Of one capture; the first two also of a pair. Amplitudes are without the DC level.
struct TULM_DRUMOV_CAPTURE_RESULT {
    uint32_t Distance;  // metres
    uint32_t ChannelStatus;
    uint32_t SampleIndex;
    int32_t Amplitude;  // what was compared with Threshold
    int32_t Threshold;
    int32_t MaxPeakAmplitude;
    int32_t MinPeakAmplitude;
};

struct TULM_DRUMOV_TDR_THRESHOLDS {
    uint32_t NearEndLimit;
    uint32_t Unused[3];
    uint32_t ShortPercent;  // of what a short at that distance reflects
    uint32_t OpenPercent;
};

constexpr uint32_t TULM_DRUMOV_CAPTURES = 8;  // for each pair

// TULM_CABLE_DIAGNOSTIC_FAILED, with *result untouched, for a capture that cannot be used.
VEK_STATUS _TulmK30xDrumovTdrAnalyzeCapture(TULM_DRUMOV_CAPTURE_RESULT* result, uint32_t length,
                                            const uint8_t* capture);
// Captures that do not agree leave the pair undetermined, and its distance alone.
void _TulmK30xDrumovTdrGetAverageResults(const TULM_DRUMOV_CAPTURE_RESULT* captures,
                                         TULM_DRUMOV_CAPTURE_RESULT* pair);

void _TulmK30xDrumovTdrSetThresholds(const TULM_DRUMOV_TDR_THRESHOLDS* thresholds);  // null: usual
// All 0 before the first analysis or setting.
void _TulmK30xDrumovTdrGetThresholds(TULM_DRUMOV_TDR_THRESHOLDS* thresholds);
