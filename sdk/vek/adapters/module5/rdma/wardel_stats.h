// The engine's counters for one function, summed up since the record was set up. Of a counter that
// has wrapped only its new reading is added. Number 24 has no register and stays 0.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_platform.h"

constexpr uint32_t WARDEL_STATS_32 = 9;  // the first ones; the others have 64 bits
constexpr uint32_t WARDEL_STATS = 35;

struct wardel_hw_stats;

void wardel_hw_stats_init(wardel_hw_stats* stats, uint8_t index, wardel_hw* hw, bool is_pf);
// `k` counts from 0 among the counters of that width.
void wardel_hw_stat_read_32(wardel_hw_stats* stats, uint32_t k, uint64_t* value);
void wardel_hw_stat_read_64(wardel_hw_stats* stats, uint32_t k, uint64_t* value);
void wardel_hw_stat_read_all(wardel_hw_stats* stats, uint64_t* values);
void wardel_hw_stat_refresh_all(wardel_hw_stats* stats);

struct wardel_hw_stats {
    uint32_t signature;
    wardel_hw* hw;
    struct {
        decltype(&wardel_hw_stats_init) init;
        decltype(&wardel_hw_stat_read_32) read_32;
        decltype(&wardel_hw_stat_read_64) read_64;
        decltype(&wardel_hw_stat_read_all) read_all;
        decltype(&wardel_hw_stat_refresh_all) refresh_all;
    } ops;
    uint64_t values[WARDEL_STATS];
    uint64_t last[WARDEL_STATS];
    uint32_t offsets[WARDEL_STATS];
};

wardel_status wardel_device_init_pestat(wardel_hw_stats* stats);
