// How a port from the V129 on deals received frames out to its queues.
#pragma once
#include <cstdint>
#include <optional>

#include "vek/records.h"

constexpr uint32_t LORVEX_POOLS = 0x8;
constexpr uint32_t LORVEX_POOLS_OF_FOUR = 0xA;  // queues, over which these two can hash
constexpr uint32_t LORVEX_POOLS_OF_TWO = 0xB;

// What is left out stays as it is.
struct LORVEX_QUEUE_MODE {
    std::optional<bool> Rss = {};
    std::optional<bool> Classes = {};    // wait while there are pools
    std::optional<uint32_t> Pools = {};  // 0: none
};

// Of the port's own or of its virtual functions.
bool _VekLorvexHasPools(VEK_ADAPTER_HANDLE handle);
void _VekLorvexSetQueueMode(VEK_ADAPTER_HANDLE handle, const LORVEX_QUEUE_MODE& wanted);
