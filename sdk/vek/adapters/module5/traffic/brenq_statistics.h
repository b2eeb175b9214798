// The counters of the port and of the main VSI. The hardware's run freely; the adapter keeps what
// they have counted since the last clearing, in VEK_BRENQ_ADAPTER_INTERFACE::Statistics.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Places in the record. Packets are counted in three places in a row: unicast, multicast,
// broadcast.
constexpr uint32_t BRENQ_PORT_RECEIVED_BYTES = 0;
constexpr uint32_t BRENQ_PORT_RECEIVED_PACKETS = 1;
constexpr uint32_t BRENQ_PORT_TRANSMITTED_BYTES = 6;
constexpr uint32_t BRENQ_PORT_TRANSMITTED_PACKETS = 7;
constexpr uint32_t BRENQ_PORT_DAMAGED_FRAMES = 13;
constexpr uint32_t BRENQ_VSI_RECEIVED_BYTES = 90;
constexpr uint32_t BRENQ_VSI_RECEIVED_PACKETS = 91;
constexpr uint32_t BRENQ_VSI_TRANSMITTED_BYTES = 96;
constexpr uint32_t BRENQ_VSI_TRANSMITTED_PACKETS = 97;

// `record` receives BRENQ_STATISTICS_COUNT counters of 64 bits, all of them fresh.
VEK_STATUS _VekBrenqGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
// Refreshes the traffic counters of each direction whose flag is 1, also those of a Qlx PHY.
VEK_STATUS _VekBrenqGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive);
VEK_STATUS _VekBrenqClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
// The frames that arrived damaged since the last clearing.
uint32_t _VekBrenqGetHwStatFailures(VEK_ADAPTER_HANDLE handle);

// `high` is 0 for a counter of one register, which wraps at 32 bits.
void _VekBrenqUpdateStatisticsCounter(VEK_ADAPTER_HANDLE handle, uint32_t low, uint32_t high,
                                      uint64_t* counter, uint64_t base);
