// The memory of the queues: descriptor rings, receive buffers and the pool of transmit buffers.
// An `amount` counts slots of 16 bytes, at most 8,184; 0 and all ones stand for 64. `reserved` is
// not used. A queue that has a ring keeps it; a failed allocation leaves the queue without
// anything.
#pragma once
#include <cstdint>

#include "module5/traffic/brenq_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t BRENQ_DEFAULT_AMOUNT = 0xFFFFFFFF;

// The pool with `amount` buffers, unless there is one, and queue 0.
VEK_STATUS _VekBrenqAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                              uint64_t reserved);
// The amount is rounded up to a multiple of 8.
VEK_STATUS _VekBrenqAllocateTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                                      uint64_t reserved, uint32_t queue);
// Queue 0.
VEK_STATUS _VekBrenqAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                             uint64_t reserved);
// An amount above 32 is rounded up to a multiple of 32.
VEK_STATUS _VekBrenqAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                                     uint64_t reserved, uint32_t queue);

// Disables `source` and hands its ring and buffers to `target`, which must have none and becomes
// the current queue. A refusal changes nothing.
VEK_STATUS _VekBrenqMoveReceiveQueueResources(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                              uint32_t source);

// These disable every queue first. What the controller may still use stays allocated, and the
// result is VEK_QUEUE_DISABLE_FAILED.
VEK_STATUS _VekBrenqFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
// These refuse a queue that is enabled.
VEK_STATUS _VekBrenqFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekBrenqFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// For the release: frees the queue records. DMA memory that they still name belongs to a queue that
// would not stop, and is left to the controller for good.
void _VekBrenqFreeQueueRecords(VEK_ADAPTER_HANDLE handle);
