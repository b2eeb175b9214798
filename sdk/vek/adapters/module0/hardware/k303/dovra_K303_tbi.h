// TBI compatibility of the K303. At 1000 Mb/s some partners end their frames with one byte too
// many, which makes a CRC error. The receiver then stores bad packets (SBP), and the driver picks
// those frames out. On other types both switches are off, and asking traces a message.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_TBI_COMPATIBILITY = 0x1;
constexpr uint32_t DOVRA_TBI_SBP = 0x2;

// Places in the caller's record of 64-bit counters.
enum dovra_statistic : uint32_t {
    DOVRA_STAT_CRC_ERRORS = 0,
    DOVRA_STAT_RECEIVED_64 = 20,
    DOVRA_STAT_RECEIVED_UP_TO_127 = 21,
    DOVRA_STAT_RECEIVED_UP_TO_255 = 22,
    DOVRA_STAT_RECEIVED_UP_TO_511 = 23,
    DOVRA_STAT_RECEIVED_UP_TO_1023 = 24,
    DOVRA_STAT_RECEIVED_UP_TO_1522 = 25,
    DOVRA_STAT_GOOD_RECEIVED = 26,
    DOVRA_STAT_BROADCASTS_RECEIVED = 27,
    DOVRA_STAT_MULTICASTS_RECEIVED = 28,
    DOVRA_STAT_GOOD_OCTETS_RECEIVED = 30,
    DOVRA_STAT_OVERSIZE_RECEIVED = 35,
};

bool dovra_tbi_compatibility_enabled_K303(dovra_hw* hw);
void dovra_set_tbi_compatibility_K303(dovra_hw* hw, bool state);
bool dovra_tbi_sbp_enabled_K303(dovra_hw* hw);
// Only the flag, and on only with compatibility. Gives both flags.
uint32_t dovra_set_tbi_sbp_K303(dovra_hw* hw, bool state);

// Books a frame that the driver has picked out as a good one, a byte shorter.
void dovra_tbi_fix_statistics_K303(dovra_hw* hw, uint64_t* counters, uint32_t frame_length,
                                   const uint8_t* destination, uint32_t max_frame_size);
