#include "module6/jorsk_queues.h"

#include <algorithm>
#include <cstring>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_transmit.h"
#include "traffic/descriptors.h"
#include "traffic/dma_copy.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"

namespace {

constexpr uint32_t RING_ALIGNMENT = 4096;
constexpr uint32_t RING_STEP = 8;  // descriptors

constexpr uint32_t kTxDescriptors = 32;
constexpr uint32_t kRxDescriptors = 128;

// What the set-up writes, or adds to the register.
constexpr uint32_t kTxOptions = 1;
constexpr uint32_t kRxOptions = 0x301;
constexpr uint32_t kRxBufferOptions = 0x8100;
constexpr uint32_t kRxControl = 0xFD;  // enables it too

constexpr uint32_t kStopPolls = 21;
constexpr uint32_t kStopPauseUs = 5'000;

constexpr VEK_DEBUG_MASK kTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

bool IsDefault(uint32_t count) { return count == JORSK_DEFAULT_COUNT || count == 0; }
uint32_t High(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
uint32_t Low(uint64_t address) { return static_cast<uint32_t>(address); }
const char* NameOfMode(uint32_t mode) { return mode != JORSK_PULL_MODE ? "Push" : "Pull"; }

uint32_t ControlOf(uint32_t queue, bool transmit) {
    return transmit ? JORSK_TX_CONTROL(queue) : JORSK_RX_CONTROL(queue);
}
BIT_FIELD EnableOf(bool transmit) {
    return transmit ? JORSK_TX_CONTROL_ENABLE : JORSK_RX_CONTROL_ENABLE;
}

// ---- Memory

// Sets the descriptor count, and answers whether there is a ring now.
template <typename Queue>
bool AllocateRing(VEK_ADAPTER_HANDLE handle, Queue& ring, uint32_t count, const char* direction) {
    ring.DescriptorCount = (count + RING_STEP - 1) / RING_STEP * RING_STEP;
    if (ring.DescriptorCount == 0) {
        VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor count is zero - skipping allocation.\n",
                      direction);
        return false;
    }
    if (std::is_same_v<Queue, VEK_JORSK_RX_QUEUE>) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Allocating RX descriptors ring\n");
    }
    const uint64_t bytes = ring.DescriptorCount * sizeof *ring.Ring;
    if (High(bytes) != 0) return false;
    ring.Ring = static_cast<decltype(ring.Ring)>(
        VekAllocateDeviceDmaMemory(handle, Low(bytes), RING_ALIGNMENT, &ring.RingPhysicalAddress));
    return ring.Ring != nullptr;
}

bool AllocateTransmitRing(VEK_ADAPTER_HANDLE handle, VEK_JORSK_TX_QUEUE& ring, uint32_t count) {
    if (!AllocateRing(handle, ring, count, "TX")) return false;
    VekDebugPrint(VEK_TRACE_MEMORY, "TX descriptor ring at physical addr: 0x%08X'%08X\n",
                  High(ring.RingPhysicalAddress), Low(ring.RingPhysicalAddress));
    ring.RingCopy = VekAllocate<VEK_JORSK_TX_DESCRIPTOR>(ring.DescriptorCount);
    ring.BufferSlots =
        _VekAllocateTransmitSlots(handle, &ring - JorskOf(handle)->TxQueues, ring.DescriptorCount);
    return ring.BufferSlots != nullptr && ring.RingCopy != nullptr;
}

bool AllocateReceiveRing(VEK_ADAPTER_HANDLE handle, VEK_JORSK_RX_QUEUE& ring, uint32_t count) {
    if (!AllocateRing(handle, ring, count, "RX")) return false;
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "RX descriptor ring at physical addr: 0x%08X'%08X (virtual: 0x%08X)\n",
                  High(ring.RingPhysicalAddress), Low(ring.RingPhysicalAddress),
                  Low(reinterpret_cast<uintptr_t>(ring.Ring)));
    ring.Shadow = VekAllocate<VEK_JORSK_RX_DESCRIPTOR>(ring.DescriptorCount);
    return ring.Shadow != nullptr;
}

bool AllocateReceiveBuffers(VEK_ADAPTER_HANDLE handle, VEK_JORSK_RX_QUEUE& ring) {
    VekDebugPrint(VEK_TRACE_MEMORY, "Allocating RX Buffers\n");
    ring.BufferPhysicalAddresses = VekAllocate<uint64_t>(ring.DescriptorCount);
    ring.Buffers = VekAllocate<void*>(ring.DescriptorCount);
    if (ring.BufferPhysicalAddresses == nullptr || ring.Buffers == nullptr) return false;
    ring.BufferCount = ring.DescriptorCount;
    const uint32_t size = JorskBufferSize();
    for (uint32_t i = 0; i < ring.BufferCount; ++i) {
        VekDebugPrint(VEK_TRACE_MEMORY, "$$$ RX Buffer [%02d]:\n", i);
        ring.Buffers[i] = VekAllocateDeviceDmaMemory(handle, size, RING_ALIGNMENT,
                                                     &ring.BufferPhysicalAddresses[i]);
        if (ring.Buffers[i] == nullptr) {
            VekDebugPrint(VEK_TRACE_MEMORY,
                          "VekJorskAllocateReceiveResources: Rx Buffer Alloc Failed\n");
            return false;
        }
        VekKernelMemset(ring.Buffers[i], 0, size);
    }
    return true;
}

template <typename T>
void FreeDma(VEK_ADAPTER_HANDLE handle, T*& memory, const char* what) {
    if (memory == nullptr) return;
    VekDebugPrint(VEK_TRACE_MEMORY, "Freeing %s.\n", what);
    VekFreeDeviceDmaMemory(handle, memory);
    memory = nullptr;
}

template <typename T>
void Free(T*& memory) {
    VekFreeMemory(memory);
    memory = nullptr;
}

VEK_STATUS NothingToFree(const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_MEMORY,
                           "%s: ERROR No resourcess allocated\n", function);
}

// Whether the queue's memory can go now. A failure is added to *status.
bool Stop(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool transmit, VEK_STATUS* status,
          const char* function = __builtin_FUNCTION()) {
    const VEK_STATUS disabled = _VekJorskDisableQueue(handle, queue, transmit);
    if (disabled == VEK_SUCCESS) return true;
    VekDebugPrint(VEK_TRACE_MEMORY, "%s: ERROR disable queue %d failed\n", function, queue);
    *status = VekFirstFailure(*status, disabled);
    return jorsk_read(_VekJorskHw(handle), ControlOf(queue, transmit)) == JORSK_ABSENT;
}

// ---- Registers

void Enable(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool transmit) {
    if (VekIsQueueEnabled(handle, queue, transmit)) return;
    jorsk_update(_VekJorskHw(handle), ControlOf(queue, transmit), EnableOf(transmit), 1);
    if (transmit) JorskPushWaiting(handle, queue);
}

// The queue arrays exist exactly when the counts are not 0.
uint32_t CountOf(VEK_ADAPTER_HANDLE handle, bool transmit) {
    return transmit ? JorskOf(handle)->TxQueueCount : JorskOf(handle)->RxQueueCount;
}

void DisableAll(VEK_ADAPTER_HANDLE handle, bool transmit) {
    for (uint32_t queue = 0; queue < CountOf(handle, transmit); ++queue) {
        (void)_VekJorskDisableQueue(handle, queue, transmit);
    }
}

// Both null for an adapter without queues.
VEK_JORSK_TX_QUEUE* CurrentTx(VEK_ADAPTER_HANDLE handle) {
    VEK_JORSK_TX_QUEUE* queues = JorskOf(handle)->TxQueues;
    return queues != nullptr ? &queues[_VekJorskGetCurrentTxQueue(handle)] : nullptr;
}

VEK_JORSK_RX_QUEUE* CurrentRx(VEK_ADAPTER_HANDLE handle) {
    VEK_JORSK_RX_QUEUE* queues = JorskOf(handle)->RxQueues;
    return queues != nullptr ? &queues[_VekJorskGetCurrentRxQueue(handle)] : nullptr;
}

}  // namespace

uint32_t JorskBufferSize() {
    return std::min(VekGetMaximumContiguousAllocationSize(), VEK_JORSK_LARGEST_FRAME);
}

// ---- Memory

VEK_STATUS _VekJorskAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved) {
    const VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    const uint32_t buffers =
        IsDefault(count) ? std::max(jorsk->TxQueueCount, kTxDescriptors) : count;
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->TransmitBuffers.Count == 0) {
        status = _VekAllocateTransmitBuffers(handle, buffers, JorskBufferSize(), 0);
    }
    const bool has_pool = status == VEK_SUCCESS || status == VEK_ALLOCATED_LESS_THAN_REQUESTED;
    if (!has_pool || jorsk->TxQueues == nullptr) return status;

    for (uint32_t queue = 0; queue < jorsk->TxQueueCount; ++queue) {
        status = _VekJorskAllocateTransmitResourcesPerQueue(handle, count, reserved, queue);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(
            status, VEK_TRACE_MEMORY,
            "%s: ERROR: Cannot allocate resources for all queues (%d), stopped at Q %d\n", __func__,
            jorsk->TxQueueCount, queue);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskAllocateTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                      uint64_t reserved, uint32_t queue) {
    VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    if (IsDefault(count)) count = kTxDescriptors;
    if (ring.Ring == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "%s: AllocationAmount is %d\n", __func__, count);
        if (!AllocateTransmitRing(handle, ring, count)) {
            (void)_VekJorskFreeTransmitResourcesPerQueue(handle, queue);
            return VEK_ALLOCATION_FAILED;
        }
    }
    if (ring.HeadWriteback == nullptr) {
        uint64_t& address = ring.HeadWritebackPhysicalAddress;
        ring.HeadWriteback = static_cast<uint32_t*>(
            VekAllocateDeviceDmaMemory(handle, sizeof(uint32_t), sizeof(uint32_t), &address));
        VekDebugPrint(VEK_TRACE_MEMORY, "TX head writeback at physical addr: 0x%08X'%08X\n",
                      High(address), Low(address));
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved) {
    if (JorskOf(handle)->RxQueues == nullptr) return VEK_SUCCESS;
    return _VekJorskAllocateReceiveResourcesPerQueue(handle, count, reserved, 0);
}

VEK_STATUS _VekJorskAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                     uint64_t reserved, uint32_t queue) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "Entering %s (Queue=%4d)\n", __func__, queue);
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    if (ring.Ring != nullptr) return VEK_SUCCESS;  // a ring never stays without its buffers
    if (AllocateReceiveRing(handle, ring, IsDefault(count) ? kRxDescriptors : count) &&
        AllocateReceiveBuffers(handle, ring)) {
        return VEK_SUCCESS;
    }
    (void)_VekJorskFreeReceiveResourcesPerQueue(handle, queue);
    return VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekJorskFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    const VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    VEK_STATUS status = jorsk->TxQueues != nullptr ? VEK_SUCCESS : NothingToFree();
    bool pool_in_use = false;
    for (uint32_t queue = 0; queue < jorsk->TxQueueCount; ++queue) {
        if (Stop(handle, queue, true, &status)) {
            (void)_VekJorskFreeTransmitResourcesPerQueue(handle, queue);
        }
        pool_in_use |= jorsk->TxQueues[queue].Ring != nullptr;
    }
    if (pool_in_use || _VekFreeTransmitBuffers(handle) == VEK_SUCCESS) return status;
    return VekFirstFailure(status, NothingToFree());
}

VEK_STATUS _VekJorskFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    const VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    if (jorsk->RxQueues == nullptr) return NothingToFree();
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; queue < jorsk->RxQueueCount; ++queue) {
        if (jorsk->RxQueues[queue].Ring != nullptr && Stop(handle, queue, false, &status)) {
            (void)_VekJorskFreeReceiveResourcesPerQueue(handle, queue);
        }
    }
    return status;
}

VEK_STATUS _VekJorskFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    FreeDma(handle, ring.Ring, "TX descriptors");
    Free(ring.RingCopy);
    FreeDma(handle, ring.HeadWriteback, "TX Head write-back memory");
    _VekFreeTransmitSlots(handle, queue);
    ring.BufferSlots = nullptr;
    ring.HeadRegister = ring.TailRegister = 0;
    ring.NextToUse = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    FreeDma(handle, ring.Ring, "RX descriptors");
    Free(ring.Shadow);
    if (ring.BufferCount != 0) VekDebugPrint(VEK_TRACE_MEMORY, "Freeing RX buffers.\n");
    for (uint32_t i = 0; i < ring.BufferCount; ++i) VekFreeDeviceDmaMemory(handle, ring.Buffers[i]);
    Free(ring.BufferPhysicalAddresses);
    Free(ring.Buffers);
    ring.BufferCount = ring.NextToClean = 0;
    ring.HeadRegister = ring.TailRegister = 0;
    return VEK_SUCCESS;
}

void JorskArmReceiveDescriptor(VEK_JORSK_RX_QUEUE& ring, uint32_t index) {
    const uint64_t address = ring.BufferPhysicalAddresses[index];
    const uint64_t armed[] = {address, address, 0, 0};
    _VekWriteDescriptor(&ring.Ring[index], armed, JORSK_COPY_32_BYTES, 0);
}

// ---- Set-up

VEK_STATUS _VekJorskSetupTxRxResources(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    _VekJorskSetupReceiveStructures(handle);
    VekDebugPrint(VEK_TRACE_RECEIVE, "Setting DGLORTMAP registers\n");
    jorsk_fill(_VekJorskHw(handle), JORSK_DGLORT_MAP(0), JORSK_DECODERS, JORSK_MAP_EXACT);
    VekDebugPrint(VEK_TRACE_TRANSMIT, "%s: Set TX mode on all queues to %s\n", __func__,
                  NameOfMode(handle->TransmitMode));
    _VekJorskSetupTransmitStructures(handle);
    return VEK_SUCCESS;
}

void _VekJorskSetupTransmitStructures(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_TRANSMIT, "%s: initializing transmit structures for all TX queues\n",
                  __func__);
    for (uint32_t queue = 0; queue < JorskOf(handle)->TxQueueCount; ++queue) {
        (void)_VekJorskSetupTransmitStructuresPerQueue(handle, queue);
    }
}

void _VekJorskSetupReceiveStructures(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RECEIVE, "%s: initializing receive structures for all RX queues\n",
                  __func__);
    for (uint32_t queue = 0; queue < JorskOf(handle)->RxQueueCount; ++queue) {
        (void)_VekJorskSetupReceiveStructuresPerQueue(handle, queue);
    }
}

VEK_STATUS _VekJorskSetupTransmitStructuresPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    if (ring.Ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t bytes = ring.DescriptorCount * sizeof *ring.Ring;
    ring.FreeCount = ring.DescriptorCount;
    VekWithTransmitRings(handle, [&] {
        _VekClearDma(ring.Ring, bytes);
        if (ring.HeadWriteback != nullptr) _VekClearDma(ring.HeadWriteback, sizeof(uint32_t));
        ring.NextToUse = 0;
        _VekEmptyTransmitSlots(handle, queue);
    });

    jorsk_hw* hw = _VekJorskHw(handle);
    jorsk_write(hw, JORSK_TX_BASE_LOW(queue), Low(ring.RingPhysicalAddress));
    jorsk_write(hw, JORSK_TX_BASE_HIGH(queue), High(ring.RingPhysicalAddress));
    jorsk_write(hw, JORSK_TX_LENGTH(queue), bytes);
    ring.HeadRegister = JORSK_TX_HEAD(queue);
    ring.TailRegister = JORSK_TX_TAIL(queue);
    jorsk_write(hw, ring.HeadRegister, 0);
    jorsk_write(hw, ring.TailRegister, 0);
    jorsk_write(hw, JORSK_TX_SETUP(queue), 0);
    jorsk_write(hw, JORSK_TX_OPTIONS(queue), kTxOptions);
    jorsk_write(hw, JORSK_TX_ASSIGNMENT(queue), 0);
    jorsk_write(hw, JORSK_TX_INTERRUPT(queue), JORSK_TX_INTERRUPT_WORD(queue));
    (void)_VekJorskSetQueueTxMode(handle, queue, handle->TransmitMode);
    jorsk_update(hw, JORSK_TX_CONTROL(queue), JORSK_TX_CONTROL_ENABLE, 1);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskSetupReceiveStructuresPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s (Queue=%4d)\n", __func__, queue);
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    if (ring.Ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    ring.ReadyCount = 0;
    ring.DescriptorType = JORSK_RX_DESCRIPTOR_TYPE;

    jorsk_hw* hw = _VekJorskHw(handle);
    const uint32_t units =
        PutBits(jorsk_read(hw, JORSK_DMA_CONTROL), JORSK_DMA_CONTROL_RX_ENABLE, 1);
    jorsk_write(hw, JORSK_DMA_CONTROL, PutBits(units, JORSK_DMA_CONTROL_AT_RX_SETUP, 1));
    for (uint32_t i = 0; i < ring.DescriptorCount; ++i) {
        JorskArmReceiveDescriptor(ring, i);
        ring.Shadow[i] = {};
    }
    jorsk_write(hw, JORSK_RX_BASE_LOW(queue), Low(ring.RingPhysicalAddress));
    jorsk_write(hw, JORSK_RX_BASE_HIGH(queue), High(ring.RingPhysicalAddress));
    jorsk_write(hw, JORSK_RX_LENGTH(queue), ring.DescriptorCount * sizeof *ring.Ring);
    const uint32_t buffers =
        PutBits(kRxBufferOptions, JORSK_RX_BUFFERS_SIZE, JorskBufferSize() / 256);
    jorsk_write(hw, JORSK_RX_BUFFERS(queue), buffers);
    VekDebugPrint(VEK_TRACE_RECEIVE, "Setting PCIE_SRRCTL to 0x%08x (sizeof(VEK_DESCRIPTOR)=%d)\n",
                  buffers, static_cast<int>(sizeof *ring.Ring));
    jorsk_write(hw, JORSK_RX_OPTIONS(queue), kRxOptions);

    ring.HeadRegister = JORSK_RX_HEAD(queue);
    ring.TailRegister = JORSK_RX_TAIL(queue);
    ring.NextToClean = 0;
    jorsk_write(hw, ring.HeadRegister, 0);
    jorsk_write(hw, ring.TailRegister, ring.DescriptorCount - 1);
    jorsk_write(hw, JORSK_RX_SETUP(queue), 0);
    jorsk_write(hw, JORSK_RX_CONTROL(queue), jorsk_read(hw, JORSK_RX_CONTROL(queue)) | kRxControl);
    jorsk_write(hw, ring.TailRegister, ring.DescriptorCount - 1);
    // The control word names the owner, and the first reading under a new one does not count.
    jorsk_update_hw_stats_rx_q(hw, &JorskOf(handle)->Statistics.queues[queue], queue);
    return VEK_SUCCESS;
}

// ---- On and off

VEK_STATUS _VekJorskSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s (to %s)\n", __func__,
                  enable == 1 ? "Enable" : "DISABLE");
    jorsk_hw* hw = _VekJorskHw(handle);
    const uint32_t units = jorsk_read(hw, JORSK_DMA_CONTROL);
    if (enable) {
        (void)VekSetCurrentTxQueue(handle, _VekJorskGetCurrentTxQueue(handle));
    } else {
        DisableAll(handle, true);
    }
    jorsk_write(hw, JORSK_DMA_CONTROL, PutBits(units, JORSK_DMA_CONTROL_TX_ENABLE, enable != 0));
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekTraceEntry();
    jorsk_hw* hw = _VekJorskHw(handle);
    const uint32_t units = jorsk_read(hw, JORSK_DMA_CONTROL);
    VEK_STATUS selected = VEK_NOT_ENABLED;
    if (enable) {
        selected = VekSetCurrentRxQueue(handle, _VekJorskGetCurrentRxQueue(handle));
    } else {
        DisableAll(handle, false);
    }
    jorsk_write(hw, JORSK_DMA_CONTROL, PutBits(units, JORSK_DMA_CONTROL_RX_ENABLE, enable != 0));
    if (selected != VEK_SUCCESS) return VEK_SUCCESS;
    const VEK_JORSK_RX_QUEUE& ring = *CurrentRx(handle);
    jorsk_write(hw, ring.TailRegister,
                (ring.NextToClean + ring.DescriptorCount - 1) % ring.DescriptorCount);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool transmit) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s. Disabling %5d %s queue.\n", __func__, queue,
                  transmit ? "Transmit" : "Receive ");
    if (queue >= CountOf(handle, transmit)) return VEK_INVALID_PARAMETER;
    jorsk_hw* hw = _VekJorskHw(handle);
    const uint32_t reg = ControlOf(queue, transmit);
    const BIT_FIELD enabled = EnableOf(transmit);
    const uint32_t control = jorsk_read(hw, reg);
    if (!GetBits(control, enabled)) return VEK_SUCCESS;
    if (transmit) {
        const uint32_t head = jorsk_read(hw, JORSK_TX_HEAD(queue));
        const uint32_t tail = jorsk_read(hw, JORSK_TX_TAIL(queue));
        if (head != tail) {
            VekDebugPrint(VEK_TRACE_TRANSMIT, "%s: Warning: TDH = %d, TDT = %d.\n", __func__, head,
                          tail);
        }
    }
    jorsk_write(hw, reg, PutBits(control, enabled, 0));
    if (VekPoll(POLL_ORDER::PAUSE_THEN_READ, kStopPolls, kStopPauseUs,
                [&] { return !GetBits(jorsk_read(hw, reg), enabled); })) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_QUEUE_DISABLE_FAILED, kTraffic,
                           "%s: Error could not disable the %s queue no %d\n", __func__,
                           transmit ? "Tx" : "Rx", queue);
}

VEK_STATUS _VekJorskDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VekTraceEntry();
    return _VekJorskDisableQueue(handle, queue, false);
}

uint8_t _VekJorskIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    const uint32_t control = jorsk_read(_VekJorskHw(handle), ControlOf(queue, transmit == 1));
    return GetBits(control, EnableOf(transmit == 1)) != 0;
}

VEK_STATUS _VekJorskSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VekTraceEntry();
    VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    if (queue >= jorsk->TxQueueCount) return VEK_INVALID_PARAMETER;
    VekStoreShared(jorsk->CurrentTxQueue, queue);
    const VEK_JORSK_TX_QUEUE& ring = jorsk->TxQueues[queue];
    if (ring.Ring == nullptr) {
        const VEK_STATUS status =
            _VekJorskAllocateTransmitResourcesPerQueue(handle, kTxDescriptors, 0, queue);
        if (status != VEK_SUCCESS) return status;
    }
    if (ring.TailRegister == 0) (void)_VekJorskSetupTransmitStructuresPerQueue(handle, queue);
    Enable(handle, queue, true);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VekTraceEntry();
    VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    if (queue >= jorsk->RxQueueCount) return VEK_INVALID_HANDLE;
    VekStoreShared(jorsk->CurrentRxQueue, queue);
    const VEK_JORSK_RX_QUEUE& ring = jorsk->RxQueues[queue];
    if (ring.Ring == nullptr) {
        const VEK_STATUS status =
            _VekJorskAllocateReceiveResourcesPerQueue(handle, kRxDescriptors, 0, queue);
        if (status != VEK_SUCCESS) return status;
    }
    if (ring.TailRegister == 0) (void)_VekJorskSetupReceiveStructuresPerQueue(handle, queue);
    Enable(handle, queue, false);
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(JorskOf(handle)->CurrentTxQueue);
}

uint32_t _VekJorskGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(JorskOf(handle)->CurrentRxQueue);
}

// ---- Modes

uint32_t _VekJorskGetTxMode(VEK_ADAPTER_HANDLE handle) { return handle->TransmitMode; }

VEK_STATUS _VekJorskSetTxMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VekTraceEntry();
    handle->TransmitMode = mode;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Set the default TX mode to %s\n", NameOfMode(mode));
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetQueueTxMode(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    uint32_t control = 0;
    if (VekReadMacRegister32(handle, JORSK_TX_CONTROL(queue), &control) != VEK_SUCCESS) {
        return JORSK_UNKNOWN_MODE;
    }
    return GetBits(control, JORSK_TX_CONTROL_PUSH) ? JORSK_PUSH_MODE : JORSK_PULL_MODE;
}

VEK_STATUS _VekJorskSetQueueTxMode(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t mode) {
    const uint32_t present = _VekJorskGetQueueTxMode(handle, queue);
    if (present == JORSK_UNKNOWN_MODE) return VEK_SUCCESS;
    VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    ring.Mode = present;
    if (present == mode) return VEK_SUCCESS;
    // A queue that ran is enabled again by the write that changes its mode.
    const uint32_t control = jorsk_read(_VekJorskHw(handle), JORSK_TX_CONTROL(queue));
    if (GetBits(control, JORSK_TX_CONTROL_ENABLE)) (void)_VekJorskDisableQueue(handle, queue, true);
    const bool push = mode == JORSK_PUSH_MODE;
    // Head and tail have stood still in push mode: the device would send those packets again.
    if (!push && ring.TailRegister != 0) {
        jorsk_write(_VekJorskHw(handle), ring.HeadRegister, JorskFindWaiting(handle, queue));
        jorsk_write(_VekJorskHw(handle), ring.TailRegister, ring.NextToUse);
    }
    const VEK_STATUS status = VekWriteMacRegister32(handle, JORSK_TX_CONTROL(queue),
                                                    PutBits(control, JORSK_TX_CONTROL_PUSH, push));
    if (status == VEK_SUCCESS) ring.Mode = push ? JORSK_PUSH_MODE : JORSK_PULL_MODE;
    JorskPushWaiting(handle, queue);
    return VekTraceFailure(status, VEK_TRACE_TRANSMIT,
                           "Error: Setting TX mode = %s on queue %d failed.\n", NameOfMode(mode),
                           queue);
}

VEK_STATUS _VekJorskSetTxModeInAllQueues(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_TRANSMIT, "%s: Set TX mode on all queues to %s\n", __func__,
                  NameOfMode(mode));
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; queue < CountOf(handle, true) && status == VEK_SUCCESS; ++queue) {
        status = _VekJorskSetQueueTxMode(handle, queue, mode);
    }
    const uint32_t present = _VekJorskGetQueueTxMode(handle, 0);
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Queue 0 is in %s mode.\n", NameOfMode(present));
    if (present != mode) {
        VekDebugPrint(VEK_TRACE_TRANSMIT,
                      "Error: queue 0 TX mode=%s is different than TxMode to set = %s\n",
                      NameOfMode(present), NameOfMode(mode));
    }
    return status;
}

VEK_STATUS _VekJorskSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                 uint8_t transmit) {
    const bool sends = transmit == 1;
    const char* name = nullptr;
    if (method == JORSK_METHOD_DEFAULT) name = "default";
    if (method == JORSK_METHOD_DESCRIPTOR_WRITEBACK) name = "descriptor writeback";
    if (method == JORSK_METHOD_HEAD_AND_TAIL) name = "head/tail math";
    if (method == JORSK_METHOD_HEAD_WRITEBACK && sends) name = "head writeback";
    if (name == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(kTraffic, "Setting %s resource calculation method to %s\n",
                  sends ? "transmit" : "receive", name);
    (sends ? handle->TransmitResourceMethod : handle->ReceiveResourceMethod) = method;
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit) {
    return JORSK_METHOD_DESCRIPTOR_WRITEBACK | JORSK_METHOD_HEAD_AND_TAIL |
           (transmit == 1 ? JORSK_METHOD_HEAD_WRITEBACK : 0);
}

VEK_STATUS _VekJorskSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    const VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    if (type != JORSK_RX_DESCRIPTOR_TYPE || jorsk->RxQueueCount == 0) return VEK_INVALID_PARAMETER;
    for (uint32_t queue = 0; queue < jorsk->RxQueueCount; ++queue) {
        VEK_JORSK_RX_QUEUE& ring = jorsk->RxQueues[queue];
        if (ring.DescriptorType == type) continue;
        VekDebugPrint(VEK_TRACE_RECEIVE, "Setting descriptor type %d in queue %d\n", type, queue);
        ring.DescriptorType = type;
        if (ring.Ring != nullptr) (void)_VekJorskSetupReceiveStructuresPerQueue(handle, queue);
    }
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetRxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    const VEK_JORSK_RX_QUEUE* ring = CurrentRx(handle);
    const uint32_t type = ring != nullptr ? ring->DescriptorType : 0;
    VekDebugPrint(VEK_TRACE_RECEIVE, "Getting RX descriptor type %d for queue %d\n", type,
                  _VekJorskGetCurrentRxQueue(handle));
    return type;
}

// ---- Queries

uint32_t _VekJorskGetTxQueueCount(VEK_ADAPTER_HANDLE handle) { return CountOf(handle, true); }
uint32_t _VekJorskGetRxQueueCount(VEK_ADAPTER_HANDLE handle) { return CountOf(handle, false); }

VEK_STATUS _VekJorskGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    const VEK_JORSK_TX_QUEUE* ring = CurrentTx(handle);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    *count = ring->DescriptorCount;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    const VEK_JORSK_RX_QUEUE* ring = CurrentRx(handle);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    *count = ring->DescriptorCount;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskCopyCurrentTxQueueRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    return _VekJorskCopyTxQueueRecord(handle, _VekJorskGetCurrentTxQueue(handle), record);
}

VEK_STATUS _VekJorskCopyCurrentRxQueueRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    const VEK_JORSK_RX_QUEUE* ring = CurrentRx(handle);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    std::memcpy(record, ring, sizeof *ring);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskCopyTxQueueRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record) {
    if (queue >= CountOf(handle, true)) return VEK_INVALID_PARAMETER;
    std::memcpy(record, &JorskOf(handle)->TxQueues[queue], sizeof(VEK_JORSK_TX_QUEUE));
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskCopyRxQueueRecord(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record) {
    if (queue >= CountOf(handle, false)) return VEK_INVALID_PARAMETER;
    std::memcpy(record, &JorskOf(handle)->RxQueues[queue],
                offsetof(VEK_JORSK_RX_QUEUE, DescriptorType));
    return VEK_SUCCESS;
}
