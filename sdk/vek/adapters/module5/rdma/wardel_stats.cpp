#include "module5/rdma/wardel_stats.h"

namespace {

constexpr uint32_t kNoRegister = 0;
constexpr uint32_t kVfBlock = 0x8000;  // behind the physical functions' registers
constexpr uint32_t kRegisters[WARDEL_STATS] = {
    0x10600, 0x10700, 0x12E00, 0x11200, 0x11300, 0x12F00, 0x13600,     0x13200, 0x13300,
    0x10200, 0x10400, 0x10800, 0x10C00, 0x11A00, 0x11C00, 0x11E00,     0x12200, 0x10E00,
    0x11000, 0x11400, 0x11800, 0x12400, 0x12600, 0x12800, kNoRegister, 0x13000, 0x13400,
    0x13E00, 0x14000, 0x13C00, 0x14400, 0x14600, 0x14200, 0x14800,     0x14A00,
};

uint64_t ReadCounter(const wardel_hw_stats* stats, uint32_t k) {
    const void* base = stats->hw->register_base;
    if (stats->offsets[k] == kNoRegister || base == nullptr) return 0;
    if (k >= WARDEL_STATS_32) {
        uint64_t wide;
        wardel_read_qword(base, stats->offsets[k], &wide);
        return wide;
    }
    uint32_t narrow;
    wardel_read_dword(base, stats->offsets[k], &narrow);
    return narrow;
}

uint64_t Accumulate(wardel_hw_stats* stats, uint32_t k) {
    const uint64_t reading = ReadCounter(stats, k);
    stats->values[k] += reading < stats->last[k] ? reading : reading - stats->last[k];
    stats->last[k] = reading;
    return stats->values[k];
}

}  // namespace

void wardel_hw_stats_init(wardel_hw_stats* stats, uint8_t index, wardel_hw* hw, bool is_pf) {
    stats->hw = hw;
    for (uint32_t step = 0; step < WARDEL_STATS; ++step) {
        const uint32_t k = (step + WARDEL_STATS_32) % WARDEL_STATS;  // the wide ones first
        const uint32_t place = (is_pf ? 0 : kVfBlock) + index * (k < WARDEL_STATS_32 ? 4 : 8);
        stats->offsets[k] = kRegisters[k] != kNoRegister ? kRegisters[k] + place : kNoRegister;
        stats->last[k] = ReadCounter(stats, k);
    }
}

void wardel_hw_stat_read_32(wardel_hw_stats* stats, uint32_t k, uint64_t* value) {
    *value = Accumulate(stats, k);
}

void wardel_hw_stat_read_64(wardel_hw_stats* stats, uint32_t k, uint64_t* value) {
    *value = Accumulate(stats, WARDEL_STATS_32 + k);
}

void wardel_hw_stat_read_all(wardel_hw_stats* stats, uint64_t* values) {
    for (uint32_t k = 0; k < WARDEL_STATS; ++k) values[k] = Accumulate(stats, k);
}

void wardel_hw_stat_refresh_all(wardel_hw_stats* stats) {
    wardel_hw_stat_read_all(stats, stats->values);
}

wardel_status wardel_device_init_pestat(wardel_hw_stats* stats) {
    stats->signature = WARDEL_DEVICE_SIGNATURE;
    stats->ops = {wardel_hw_stats_init, wardel_hw_stat_read_32, wardel_hw_stat_read_64,
                  wardel_hw_stat_read_all, wardel_hw_stat_refresh_all};
    return WARDEL_SUCCESS;
}
