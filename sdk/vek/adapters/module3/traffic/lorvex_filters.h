// The filters that steer frames to receive queues, from the V129 on: five-tuple, flow (Strandel)
// and congestion notification. The first two are programmed from the adapter's configurations.
// For these, `enable` 0 removes all; VEK_INITIALIZATION_FAILED for a value above 1, and for 1 while
// the adapter has no table of filters.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

struct lorvex_stdl_flow_input;

constexpr uint32_t LORVEX_ETHER_TYPE_FILTER(uint32_t filter) { return 0x5128 + 4 * filter; }
constexpr uint32_t LORVEX_ETHER_TYPE_ENABLE = 1u << 31;
constexpr uint32_t LORVEX_ETHER_TYPE_TIME_STAMP = 1u << 30;
constexpr uint32_t LORVEX_ETHER_TYPE_BCN = 1u << 28;
constexpr uint32_t LORVEX_ETHER_TYPE_FCOE = 1u << 27;

constexpr uint32_t LORVEX_ETHER_TYPE_QUEUE(uint32_t filter) { return 0xEC00 + 4 * filter; }
constexpr uint32_t LORVEX_ETHER_TYPE_QUEUE_ENABLE = 1u << 31;

uint32_t _VekLorvexGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind);

// ---- Five-tuple filters. An entry without a source address leaves its filter as it is.

VEK_STATUS _VekLorvexInitializeFiveTupleConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetupTupleFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexClearTupleFilter(VEK_ADAPTER_HANDLE handle, uint32_t filter);

// ---- Flow filters. Every entry is added or removed, an empty one too, unless its Remove is above
// 1. In perfect mode all filters compare the fields that the last one added names.

VEK_STATUS _VekLorvexSetupStrandelFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Input and mask are those that the filter was added with.
VEK_STATUS _VekLorvexRemoveStrandelFilter(VEK_ADAPTER_HANDLE handle, lorvex_stdl_flow_input input,
                                          lorvex_stdl_flow_input mask, uint16_t index,
                                          uint8_t perfect);

// ---- Congestion notification

// Queue and filter wrap at their counts. The filter matches EtherType 0x8886 whatever is asked for;
// asking for that one also switches the notification logic on.
VEK_STATUS _VekLorvexSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                    uint16_t ether_type, uint8_t enable);
VEK_STATUS _VekLorvexEnableBcn(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Whether a valid receive-address entry holds the address for the pool of this queue.
uint8_t _VekLorvexFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                     uint32_t queue);
