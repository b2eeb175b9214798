#include "module0/hardware/k303/dovra_K303_tbi.h"

#include <iterator>

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint8_t kMulticastBit = 0x01;

// The longest frame of each size counter, from DOVRA_STAT_RECEIVED_64 on.
constexpr uint32_t kSizeLimits[] = {64, 127, 255, 511, 1023, 1522};

bool IsK303(const dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (hw->mac.type == dovra_K303) return true;
    dovra_trace("TBI compatibility workaround for K303 only.", function);
    return false;
}

uint32_t SetFlag(dovra_hw* hw, uint32_t flag, bool state) {
    uint32_t& flags = hw->dev_spec.K303.tbi_flags;
    return flags = state ? flags | flag : flags & ~flag;
}

}  // namespace

bool dovra_tbi_compatibility_enabled_K303(dovra_hw* hw) {
    VekTraceEntry();
    return IsK303(hw) && (hw->dev_spec.K303.tbi_flags & DOVRA_TBI_COMPATIBILITY);
}

void dovra_set_tbi_compatibility_K303(dovra_hw* hw, bool state) {
    VekTraceEntry();
    if (IsK303(hw)) SetFlag(hw, DOVRA_TBI_COMPATIBILITY, state);
}

bool dovra_tbi_sbp_enabled_K303(dovra_hw* hw) {
    VekTraceEntry();
    return IsK303(hw) && (hw->dev_spec.K303.tbi_flags & DOVRA_TBI_SBP);
}

uint32_t dovra_set_tbi_sbp_K303(dovra_hw* hw, bool state) {
    VekTraceEntry();
    return SetFlag(hw, DOVRA_TBI_SBP, state && dovra_tbi_compatibility_enabled_K303(hw));
}

void dovra_tbi_fix_statistics_K303(dovra_hw* hw, uint64_t* counters, uint32_t frame_length,
                                   const uint8_t* destination, uint32_t max_frame_size) {
    if (!dovra_tbi_sbp_enabled_K303(hw)) return;
    const uint32_t length = frame_length - 1;
    --counters[DOVRA_STAT_CRC_ERRORS];
    ++counters[DOVRA_STAT_GOOD_RECEIVED];
    counters[DOVRA_STAT_GOOD_OCTETS_RECEIVED] += length;
    if (destination[0] == 0xFF && destination[1] == 0xFF) {
        ++counters[DOVRA_STAT_BROADCASTS_RECEIVED];
    } else if (destination[0] & kMulticastBit) {
        ++counters[DOVRA_STAT_MULTICASTS_RECEIVED];
    }
    if (length == max_frame_size && counters[DOVRA_STAT_OVERSIZE_RECEIVED] > 0) {
        --counters[DOVRA_STAT_OVERSIZE_RECEIVED];
    }

    // The extra byte has put a frame at a limit into the next counter, if there is one.
    uint64_t* const by_size = counters + DOVRA_STAT_RECEIVED_64;
    for (size_t bin = 0; bin < std::size(kSizeLimits); ++bin) {
        if (length != kSizeLimits[bin]) continue;
        ++by_size[bin];
        if (bin + 1 < std::size(kSizeLimits)) --by_size[bin + 1];
    }
}
