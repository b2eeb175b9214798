// The memory of the transmit and receive queues: rings, buffers and head write-back areas.
// Nothing here programs a new ring, but the hand-over. No traffic may run on the queues meanwhile.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_DEFAULT_COUNT = 0xFFFF'FFFF;  // and so is 0

// ---- Transmit

// The pool, unless there is one, and every ring that is missing. Rings built before a failure stay.
// VEK_ALLOCATED_LESS_THAN_REQUESTED: all rings, but a smaller pool.
VEK_STATUS _VekLorvexAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                               uint64_t reserved);
// One ring, unless the record has it; after a failure the record has none.
VEK_STATUS VekLorvexAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved, lorvex_queue_ring* ring);
// Replaces rings and pool by a layout with several packets in each buffer; after a failure by the
// default one. *descriptor_count is that of all queues together, and is rounded up.
VEK_STATUS _VekLorvexAllocateTxBlastResources(VEK_ADAPTER_HANDLE handle, uint32_t packet_size,
                                              uint32_t* descriptor_count);
VEK_STATUS _VekLorvexFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
// `ring` is null or one of the adapter's records. A programmed queue is disabled first.
VEK_STATUS _VekLorvexFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle,
                                                   lorvex_queue_ring* ring);

// ---- Receive

// Of queue 0.
VEK_STATUS _VekLorvexAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved);
// A ring with all its buffers, unless the queue has it; after a failure the queue has nothing.
VEK_STATUS VekLorvexAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved, uint32_t queue);
VEK_STATUS _VekLorvexFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
// A programmed queue is disabled first.
VEK_STATUS _VekLorvexFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// Moves the source's ring to the target, programs that and makes it current. The caller disables
// the source. After a failure the source keeps what it had.
VEK_STATUS _VekLorvexAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                                      uint32_t source);
// Only the records; both exist, and the target has no ring.
VEK_STATUS _VekLorvexTakeOverReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                              uint32_t source);

// ---- Queries. A `record` is a lorvex_queue_ring.

bool _VekLorvexHasRings(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexCopyReceiveRingRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekLorvexCopyReceiveRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  void* record);
VEK_STATUS _VekLorvexCopyTransmitRingRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekLorvexCopyTransmitRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   void* record);
VEK_STATUS _VekLorvexGetCurrentTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring** ring);
uint32_t _VekLorvexGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetRxQueueCount(VEK_ADAPTER_HANDLE handle);
// Equal to the queue count once the blast layout has been filled completely.
uint32_t _VekLorvexGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle);
// Of the current queue; VEK_RESOURCE_UNAVAILABLE and 0 without a ring.
VEK_STATUS _VekLorvexGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekLorvexGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
