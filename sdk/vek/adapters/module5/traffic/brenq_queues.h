// Switching queues on and off, programming them into the controller, and choosing among them.
// Queues count from the function's first; one that the adapter does not have is an invalid
// parameter. An adapter that is not open for transmit and receive has none.
#pragma once
#include <cstdint>

#include "module5/traffic/brenq_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

// The `transmit` argument. Other values select the transmit queue too, but switch it without
// telling the scheduler first.
constexpr uint8_t BRENQ_RECEIVE = 0;
constexpr uint8_t BRENQ_TRANSMIT = 1;

// Null: there is no such queue.
brenq_queue_ring* _VekBrenqTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
brenq_queue_ring* _VekBrenqRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

uint32_t _VekBrenqGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekBrenqGetRxQueueCount(VEK_ADAPTER_HANDLE handle);

// ---- On and off. Each waits about 100 ms at most for the controller.

VEK_STATUS _VekBrenqEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);
VEK_STATUS _VekBrenqDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit);
VEK_STATUS _VekBrenqDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint8_t _VekBrenqIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);

// The controller has no switch above its queues: both do nothing.
VEK_STATUS _VekBrenqSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekBrenqSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// ---- Programming empties the ring, writes the context and enables the queue. The contexts exist
// only while the adapter is started.

// VEK_RESOURCE_UNAVAILABLE for a queue without a ring.
VEK_STATUS _VekBrenqSetupTransmitQueue(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring,
                                       uint32_t queue);
// A queue without a ring is left alone.
VEK_STATUS _VekBrenqSetupReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekBrenqSetupTransmitQueues(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqSetupDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle);
// Both of these; the first failure is the result.
VEK_STATUS _VekBrenqConfigureQueues(VEK_ADAPTER_HANDLE handle);

// ---- The current queues. Choosing one gives it resources if it has none, and enables it.

VEK_STATUS _VekBrenqSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekBrenqSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint32_t _VekBrenqGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t _VekBrenqGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle);

// The slots of the current queue's ring; 0 and VEK_RESOURCE_UNAVAILABLE without one.
VEK_STATUS _VekBrenqGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekBrenqGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);

// `record` has room for a brenq_queue_ring; what that points to stays the adapter's.
VEK_STATUS _VekBrenqCopyTransmitRingRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekBrenqCopyReceiveRingRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekBrenqCopyTransmitRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  void* record);
VEK_STATUS _VekBrenqCopyReceiveRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                 void* record);

// ---- Settings

constexpr uint32_t BRENQ_RX_DESCRIPTORS_16_BYTES = 0;
constexpr uint32_t BRENQ_RX_DESCRIPTORS_32_BYTES = 1;

// For all receive queues. One whose type changes loses the packets that wait in it.
VEK_STATUS _VekBrenqSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
uint32_t _VekBrenqGetRxDescriptorType(VEK_ADAPTER_HANDLE handle);

// How the controller tells what it has finished.
constexpr uint32_t BRENQ_METHOD_DEFAULT = 0;  // as the next one
constexpr uint32_t BRENQ_METHOD_DESCRIPTOR_WRITEBACK = 1;
constexpr uint32_t BRENQ_METHOD_HEAD_WRITEBACK = 4;  // transmit only, from the next start

// The controller learns of it when a queue is programmed: set it before a start or a reset.
VEK_STATUS _VekBrenqSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                 uint8_t transmit);
uint32_t _VekBrenqGetSupportedResourceCalculationMethods(VEK_ADAPTER_HANDLE handle,
                                                         uint8_t transmit);

VEK_STATUS _VekBrenqSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);
