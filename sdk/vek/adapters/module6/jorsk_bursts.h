// Sending many packets at once on the queues of jorsk_queues.h.
// VEK_RESOURCE_UNAVAILABLE: the queue is full, or has not been set up.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Loads packets for *count descriptors (all ones: the whole ring), those of `data` in turn, and
// answers for how many it did. They replace what the queue has loaded and not sent; of a ring that
// was loaded whole, a smaller batch replaces only what comes next.
VEK_STATUS _VekJorskLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count);
// Loads `data` unless it is null, then sends what is loaded; *count becomes the number sent. Only a
// ring that was loaded whole can be sent again. Other queues take its packets when they would find
// the pool empty for good; then this gives VEK_RESOURCE_UNAVAILABLE until it is loaded anew.
VEK_STATUS _VekJorskTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count);
