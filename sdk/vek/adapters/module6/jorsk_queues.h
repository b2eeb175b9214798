// The queues of an adapter that was opened for packets: their memory, registers and modes. A queue
// is allocated, set up (which enables it), disabled and freed; each is driven by one thread at
// most. The start does the first two for all transmit queues and receive queue 0, the selection for
// the other receive queues.
#pragma once
#include <cstddef>
#include <cstdint>

#include "module6/jorsk_descriptors.h"
#include "vek/records.h"
#include "vek/status.h"

struct VEK_JORSK_TX_QUEUE {
    uint64_t RingPhysicalAddress;
    VEK_JORSK_TX_DESCRIPTOR* Ring;  // DMA memory; null: not allocated
    void* RingCopy;                 // as large as the ring; nothing uses it
    uint32_t DescriptorCount;
    uint32_t Mode;  // what the device was told, JORSK_PULL_MODE or JORSK_PUSH_MODE
    uint32_t NextToUse;
    uint32_t FreeCount;
    uint32_t HeadRegister;
    uint32_t TailRegister;  // 0 until the device has been told of this ring
    uint32_t* BufferSlots;  // each descriptor's buffer of the pool, or VEK_NO_TRANSMIT_BUFFER
    uint64_t HeadWritebackPhysicalAddress;  // no register is known that takes it
    uint32_t* HeadWriteback;                // DMA memory; may be null
};

struct VEK_JORSK_RX_QUEUE {
    uint64_t RingPhysicalAddress;
    VEK_JORSK_RX_DESCRIPTOR* Ring;    // DMA memory; null: not allocated
    VEK_JORSK_RX_DESCRIPTOR* Shadow;  // each descriptor as it was last received
    uint32_t DescriptorCount;
    uint32_t NextToClean;
    uint32_t ReadyCount;
    uint64_t* BufferPhysicalAddresses;
    void** Buffers;
    uint32_t BufferCount;
    uint32_t HeadRegister;
    uint32_t TailRegister;  // 0 until the device has been told of this ring
    uint32_t Reserved;
    uint32_t DescriptorType;
};
static_assert(offsetof(VEK_JORSK_RX_QUEUE, DescriptorType) == 72);

template <typename Queue>
uint32_t JorskNextIndex(const Queue& ring, uint32_t index) {
    return index + 1 < ring.DescriptorCount ? index + 1 : 0;
}

// From the tail forward to the head; the whole ring when they are equal.
constexpr uint32_t JorskTailToHead(uint32_t head, uint32_t tail, uint32_t count) {
    return tail < head ? head - tail : count + head - tail;
}

constexpr uint32_t JORSK_DEFAULT_COUNT = 0xFFFF'FFFF;  // of descriptors; so does 0
constexpr uint32_t JORSK_RX_DESCRIPTOR_TYPE = 1;       // the only one

constexpr uint32_t JORSK_PULL_MODE = 0;  // the tail register makes the device fetch descriptors
constexpr uint32_t JORSK_PUSH_MODE = 1;  // they are written to it; head and tail stand still
constexpr uint32_t JORSK_UNKNOWN_MODE = 2;

// Ways to count free and ready descriptors.
constexpr uint32_t JORSK_METHOD_DEFAULT = 0;
constexpr uint32_t JORSK_METHOD_DESCRIPTOR_WRITEBACK = 1;
constexpr uint32_t JORSK_METHOD_HEAD_AND_TAIL = 2;
constexpr uint32_t JORSK_METHOD_HEAD_WRITEBACK = 4;  // transmit only

// Of every transmit and receive buffer, and so the largest frame.
uint32_t JorskBufferSize();

// ---- Memory. Counts are raised to a multiple of 8; what exists already stays as it is.

// The pool, with `count` buffers, and every queue.
VEK_STATUS _VekJorskAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved);
// Queue 0.
VEK_STATUS _VekJorskAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved);
VEK_STATUS _VekJorskAllocateTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                      uint64_t reserved, uint32_t queue);
VEK_STATUS _VekJorskAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                     uint64_t reserved, uint32_t queue);

// A queue that will not stop keeps its memory, a transmit queue also the pool; the rest is freed.
VEK_STATUS _VekJorskFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
// For a queue that does not run.
VEK_STATUS _VekJorskFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekJorskFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// Makes a receive descriptor ready for the device, in memory only.
void JorskArmReceiveDescriptor(VEK_JORSK_RX_QUEUE& ring, uint32_t index);

// ---- Set-up; queues without a ring are passed over

VEK_STATUS _VekJorskSetupTxRxResources(VEK_ADAPTER_HANDLE handle);
void _VekJorskSetupTransmitStructures(VEK_ADAPTER_HANDLE handle);
void _VekJorskSetupReceiveStructures(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskSetupTransmitStructuresPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekJorskSetupReceiveStructuresPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// ---- On and off

// On enables the current queue only, off disables all of them.
VEK_STATUS _VekJorskSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool transmit);
VEK_STATUS _VekJorskDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint8_t _VekJorskIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);

// Both make the queue run; one that gets no memory is current all the same, and stays off.
VEK_STATUS _VekJorskSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekJorskSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint32_t _VekJorskGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle);

// ---- Modes. The adapter's mode reaches the queues with the next start.

uint32_t _VekJorskGetTxMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskSetTxMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
uint32_t _VekJorskGetQueueTxMode(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekJorskSetQueueTxMode(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t mode);
VEK_STATUS _VekJorskSetTxModeInAllQueues(VEK_ADAPTER_HANDLE handle, uint32_t mode);

VEK_STATUS _VekJorskSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                 uint8_t transmit);
// All that can be chosen, as a mask.
uint32_t _VekJorskGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit);
VEK_STATUS _VekJorskSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
uint32_t _VekJorskGetRxDescriptorType(VEK_ADAPTER_HANDLE handle);

// ---- Queries. Without queues, those about the current one give VEK_INVALID_PARAMETER.

uint32_t _VekJorskGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetRxQueueCount(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekJorskGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekJorskCopyCurrentTxQueueRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekJorskCopyCurrentRxQueueRecord(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekJorskCopyTxQueueRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);
// Without its DescriptorType.
VEK_STATUS _VekJorskCopyRxQueueRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);
