// Receive-side scaling: a hash of addresses and ports spreads received packets over eight queues.
// A controller without it answers VEK_NOT_IMPLEMENTED.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The kinds of packet that are hashed, one bit each; through brenq_write_rx_control.
constexpr uint32_t BRENQ_HASHED_KINDS_LOW = 0x245900;
constexpr uint32_t BRENQ_HASHED_KINDS_HIGH = 0x245980;

VEK_STATUS _VekBrenqGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                  uint32_t* table_size);

// Once it is enabled, the caller selects each of the eight queues, which gives it its resources.
// Those of queue 0 stay, which gets all packets again afterwards.
VEK_STATUS _VekBrenqSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// The default key and a table that names the queues in turn: for the first and second generation.
VEK_STATUS _VekBrenqSetupRssRegisters(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqSetupRssByAdminQ(VEK_ADAPTER_HANDLE handle);

// The queue in an entry of the table; the index wraps at 512.
uint8_t _VekBrenqReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t index);
