#include "module5/traffic/brenq_queue_resources.h"

#include <algorithm>
#include <span>
#include <utility>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_queue_context.h"
#include "module5/traffic/brenq_queue_setup.h"
#include "module5/traffic/brenq_ring_access.h"
#include "traffic/transmit_slots.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kDefaultSlots = 64;
constexpr uint32_t kMostSlots = 8184;  // a context has 13 bits for the length
constexpr uint32_t kTransmitStep = 8;
constexpr uint32_t kReceiveStep = 32;
constexpr uint32_t kPageAlignment = 4096;
constexpr uint32_t kHeadAlignment = 16;

bool IsDefault(uint32_t amount) { return amount == 0 || amount == BRENQ_DEFAULT_AMOUNT; }

// 0 when the result does not fit 32 bits.
uint32_t RoundUp(uint32_t amount, uint32_t step) { return (amount + step - 1) / step * step; }

void TraceAddress(const char* what, uint64_t physical) {
    VekDebugPrint(VEK_TRACE_MEMORY, "%s at physical addr: 0x%08X'%08X\n", what,
                  static_cast<uint32_t>(physical >> 32), static_cast<uint32_t>(physical));
}

template <typename T>
void Free(T** block) {
    VekFreeMemory(*block);
    *block = nullptr;
}

void FreeDma(VEK_ADAPTER_HANDLE handle, void** block, uint64_t* physical, const char* message) {
    if (*block == nullptr) return;
    VekDebugPrint(VEK_TRACE_MEMORY, "%s", message);
    VekFreeDeviceDmaMemory(handle, *block);
    *block = nullptr;
    *physical = 0;
}

VEK_STATUS AllocateRing(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t count,
                        const char* name) {
    if (count > kMostSlots) return VEK_ALLOCATION_FAILED;
    const uint32_t bytes = count * sizeof(BRENQ_SLOT);
    ring->ring = VekAllocateDeviceDmaMemory(handle, bytes, kPageAlignment, &ring->ring_physical);
    if (ring->ring == nullptr) return VEK_ALLOCATION_FAILED;
    VekKernelMemset(ring->ring, 0, bytes);
    TraceAddress(name, ring->ring_physical);
    ring->count = count;
    return VEK_SUCCESS;
}

// ---- Transmit

VEK_STATUS AllocateTransmitMemory(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue,
                                  uint32_t count) {
    if (count == 0)
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_MEMORY,
                               "TX descriptor count is zero - skipping allocation.\n");
    const VEK_STATUS status = AllocateRing(handle, ring, count, "TX descriptor ring");
    if (status != VEK_SUCCESS) return status;

    brenq_transmit_state& state = ring->transmit;
    state.unprogrammed = 1;
    state.buffer_indexes = _VekAllocateTransmitSlots(handle, queue, count);
    if (state.buffer_indexes == nullptr) return VEK_ALLOCATION_FAILED;
    state.head_writeback = VekAllocateDeviceDmaMemory(handle, sizeof(uint32_t), kHeadAlignment,
                                                      &state.head_writeback_physical);
    if (state.head_writeback == nullptr) return VEK_ALLOCATION_FAILED;
    VekKernelMemset(state.head_writeback, 0, sizeof(uint32_t));
    TraceAddress("TX head writeback", state.head_writeback_physical);
    return VEK_SUCCESS;
}

void FreeTransmitMemory(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue) {
    brenq_transmit_state& state = ring->transmit;
    _VekFreeTransmitSlots(handle, queue);
    FreeDma(handle, &ring->ring, &ring->ring_physical, "Freeing TX descriptors.\n");
    FreeDma(handle, &state.head_writeback, &state.head_writeback_physical,
            "Freeing TX Head write-back memory.\n");
    *ring = {};
}

// ---- Receive

VEK_STATUS AllocateReceiveMemory(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring,
                                 uint32_t count) {
    if (count == 0)
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_MEMORY,
                               "RX buffers count is zero - skipping allocation.\n");
    const VEK_STATUS status = AllocateRing(handle, ring, count, "RX descriptor ring");
    if (status != VEK_SUCCESS) return status;

    brenq_receive_state& state = ring->receive;
    ring->shadow_ring = VekAllocate<BRENQ_SLOT>(count);
    state.buffer_physicals = VekAllocate<uint64_t>(count);
    state.buffers = VekAllocate<void*>(count);
    if (ring->shadow_ring == nullptr || state.buffer_physicals == nullptr ||
        state.buffers == nullptr) {
        return VEK_ALLOCATION_FAILED;
    }
    state.buffer_count = count;
    const uint32_t size = _VekBrenqGetBufferSize();
    for (uint32_t i = 0; i < count; ++i) {
        state.buffers[i] =
            VekAllocateDeviceDmaMemory(handle, size, kPageAlignment, &state.buffer_physicals[i]);
        if (state.buffers[i] == nullptr) {
            return VekTraceFailure(
                VEK_ALLOCATION_FAILED, VEK_TRACE_MEMORY,
                "_VekBrenqAllocateReceiveResourcesPerQueue: Rx Buffer Alloc Failed\n");
        }
        VekKernelMemset(state.buffers[i], 0, size);
    }
    return VEK_SUCCESS;
}

// The descriptor type stays: it is a setting.
void FreeReceiveMemory(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring) {
    brenq_receive_state& state = ring->receive;
    FreeDma(handle, &ring->ring, &ring->ring_physical, "Freeing RX descriptors.\n");
    if (state.buffers != nullptr) VekDebugPrint(VEK_TRACE_MEMORY, "Freeing RX buffers.\n");
    for (void* buffer : std::span(state.buffers, state.buffer_count)) {
        VekFreeDeviceDmaMemory(handle, buffer);
    }
    VekFreeMemory(state.buffers);
    VekFreeMemory(state.buffer_physicals);
    VekFreeMemory(ring->shadow_ring);
    const uint32_t type = state.descriptor_type;
    *ring = {};
    state.descriptor_type = type;
}

// ---- Both

const char* DirectionName(uint8_t transmit) { return transmit == BRENQ_TRANSMIT ? "Tx" : "Rx"; }

bool IsStillEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit,
                    const char* caller) {
    if (_VekBrenqIsQueueEnabled(handle, queue, transmit) == 0) return false;
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "Error in %s: %s queue no %d is still enabled. Disable queue prior to freeing "
                  "its resources. \n",
                  caller, DirectionName(transmit), queue);
    return true;
}

bool Disable(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit, const char* caller) {
    if (_VekBrenqDisableQueue(handle, queue, transmit) == VEK_SUCCESS) return true;
    VekDebugPrint(VEK_TRACE_MEMORY, "Error in %s: Could not disable %s queue no %d\n", caller,
                  DirectionName(transmit), queue);
    return false;
}

}  // namespace

VEK_STATUS _VekBrenqAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                              uint64_t reserved) {
    if (!IsDefault(amount) && amount > kMostSlots) return VEK_ALLOCATION_FAILED;
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->TransmitBuffers.Count == 0) {
        const uint32_t buffers =
            IsDefault(amount) ? std::max(VekGetTxQueueCount(handle), kDefaultSlots) : amount;
        status = _VekAllocateTransmitBuffers(handle, buffers, _VekBrenqGetBufferSize(), 0);
    }
    const bool has_pool = status == VEK_SUCCESS || status == VEK_ALLOCATED_LESS_THAN_REQUESTED;
    if (!has_pool || _VekBrenqTxQueue(handle, 0) == nullptr) return status;
    return _VekBrenqAllocateTransmitResourcesPerQueue(handle, amount, reserved, 0);
}

VEK_STATUS _VekBrenqAllocateTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                                      uint64_t reserved, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (ring->ring != nullptr) return VEK_SUCCESS;
    if (IsDefault(amount)) amount = kDefaultSlots;
    VekDebugPrint(VEK_TRACE_MEMORY, "%s: AllocationAmount is %d\n", __func__, amount);
    // Other queues' threads count the ring as soon as it is there.
    brenq_queue_ring complete{};
    const VEK_STATUS status =
        AllocateTransmitMemory(handle, &complete, queue, RoundUp(amount, kTransmitStep));
    if (status != VEK_SUCCESS) FreeTransmitMemory(handle, &complete, queue);
    VekWithTransmitRings(handle, [&] { *ring = complete; });
    return status;
}

VEK_STATUS _VekBrenqAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                             uint64_t reserved) {
    return _VekBrenqAllocateReceiveResourcesPerQueue(handle, amount, reserved, 0);
}

VEK_STATUS _VekBrenqAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t amount,
                                                     uint64_t reserved, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (ring->ring != nullptr) return VEK_SUCCESS;
    if (IsDefault(amount)) amount = kDefaultSlots;
    if (amount > kReceiveStep) amount = RoundUp(amount, kReceiveStep);
    const VEK_STATUS status = AllocateReceiveMemory(handle, ring, amount);
    if (status != VEK_SUCCESS) FreeReceiveMemory(handle, ring);
    return status;
}

VEK_STATUS _VekBrenqMoveReceiveQueueResources(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                              uint32_t source) {
    brenq_queue_ring* to = _VekBrenqRxQueue(handle, target);
    brenq_queue_ring* from = _VekBrenqRxQueue(handle, source);
    if (to == nullptr || from == nullptr) return VEK_ALLOCATION_FAILED;
    if (to->ring != nullptr || from->ring == nullptr) return VEK_ALLOCATION_FAILED;

    // Else the source would go on writing into a ring that the target fills, and may free.
    const VEK_STATUS status = _VekBrenqDisableRxQueue(handle, source);
    if (status != VEK_SUCCESS) return status;
    (void)brenq_clear_lan_rx_queue_context(_VekBrenqHw(handle), static_cast<uint16_t>(source));

    *to = *from;
    *from = {};
    for (void* buffer : std::span(to->receive.buffers, to->receive.buffer_count)) {
        VekKernelMemset(buffer, 0, _VekBrenqGetBufferSize());
    }
    (void)_VekBrenqSetupReceiveQueue(handle, target);
    return _VekBrenqSetCurrentRxQueue(handle, target);
}

VEK_STATUS _VekBrenqFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; _VekBrenqTxQueue(handle, queue) != nullptr; ++queue) {
        // A queue that missed its time may have stopped since: the free looks again.
        Disable(handle, queue, BRENQ_TRANSMIT, __func__);
        status = VekFirstFailure(status, _VekBrenqFreeTransmitResourcesPerQueue(handle, queue));
    }
    return status != VEK_SUCCESS ? status : _VekFreeTransmitBuffers(handle);
}

VEK_STATUS _VekBrenqFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; _VekBrenqRxQueue(handle, queue) != nullptr; ++queue) {
        const VEK_STATUS freed = Disable(handle, queue, BRENQ_RECEIVE, __func__)
                                     ? _VekBrenqFreeReceiveResourcesPerQueue(handle, queue)
                                     : VEK_QUEUE_DISABLE_FAILED;
        status = VekFirstFailure(status, freed);
    }
    return status;
}

VEK_STATUS _VekBrenqFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (IsStillEnabled(handle, queue, BRENQ_TRANSMIT, __func__)) return VEK_QUEUE_DISABLE_FAILED;
    (void)brenq_clear_lan_tx_queue_context(_VekBrenqHw(handle), static_cast<uint16_t>(queue));
    brenq_queue_ring old{};
    VekWithTransmitRings(handle, [&] { std::swap(old, *ring); });
    FreeTransmitMemory(handle, &old, queue);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (IsStillEnabled(handle, queue, BRENQ_RECEIVE, __func__)) return VEK_QUEUE_DISABLE_FAILED;
    (void)brenq_clear_lan_rx_queue_context(_VekBrenqHw(handle), static_cast<uint16_t>(queue));
    FreeReceiveMemory(handle, ring);
    return VEK_SUCCESS;
}

void _VekBrenqFreeQueueRecords(VEK_ADAPTER_HANDLE handle) {
    bool pool_in_use = false;
    for (uint32_t queue = 0; brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue); ++queue) {
        pool_in_use |= ring->ring != nullptr;
        _VekFreeTransmitSlots(handle, queue);
    }
    for (uint32_t queue = 0; brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue); ++queue) {
        VekFreeMemory(ring->shadow_ring);
        VekFreeMemory(ring->receive.buffers);
        VekFreeMemory(ring->receive.buffer_physicals);
    }
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    Free(&brenq->TxQueues);
    Free(&brenq->RxQueues);

    // An adapter can have a pool without having queues.
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    if (pool_in_use) pool.Count = 0;
    if (pool.Entries != nullptr) (void)_VekFreeTransmitBuffers(handle);
}
