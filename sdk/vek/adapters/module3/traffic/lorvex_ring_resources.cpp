#include "module3/traffic/lorvex_ring_resources.h"

#include <cstring>
#include <span>

#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"

namespace {

constexpr uint32_t kCountMultiple = 8;
constexpr uint32_t kPageAlignment = 4096;
constexpr uint32_t kWritebackAlignment = 16;
constexpr uint32_t kBlastSlotMultiple = 64;

constexpr uint32_t kFirstTxRing = 32;
constexpr uint32_t kSingleTxRing = 64;
constexpr uint32_t kFirstRxRing = 64;
constexpr uint32_t kFurtherRings = 8;
constexpr uint32_t kSmallestDefaultPool = 64;

bool IsDefault(uint32_t count) { return count == 0 || count == LORVEX_DEFAULT_COUNT; }

uint32_t LargestRing(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == VEK_MAC_V128 ? 65'536 : 8'192;
}

uint64_t DivideUp(uint64_t value, uint64_t divisor) { return (value + divisor - 1) / divisor; }
uint64_t RoundUp(uint64_t value, uint64_t multiple) { return DivideUp(value, multiple) * multiple; }

// `direction` is "TX" or "RX". *count is stored for a size that the controller can take.
bool AllocateRing(VEK_ADAPTER_HANDLE handle, const char* direction, uint32_t wanted,
                  lorvex_queue_ring* ring, uint32_t* count) {
    const uint32_t rounded = static_cast<uint32_t>(RoundUp(wanted, kCountMultiple));
    if (rounded == 0) {
        VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor count is zero - skipping allocation.\n",
                      direction);
        return false;
    }
    if (rounded > LargestRing(handle)) return false;
    *count = rounded;
    ring->ring = VekAllocateDeviceDmaMemory(handle, rounded * sizeof(LORVEX_DESCRIPTOR),
                                            kPageAlignment, &ring->ring_physical);
    if (ring->ring == nullptr) return false;
    VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor ring at physical addr: 0x%08X'%08X\n", direction,
                  _VekLorvexHigh(ring->ring_physical), _VekLorvexLow(ring->ring_physical));
    return true;
}

void FreeRing(VEK_ADAPTER_HANDLE handle, const char* direction, lorvex_queue_ring* ring) {
    if (ring->ring != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing %s descriptors.\n", direction);
        VekFreeDeviceDmaMemory(handle, ring->ring);
    }
    ring->ring = nullptr;
    ring->ring_physical = 0;
}

// ---- Transmit

uint32_t QueueOf(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring* ring) {
    return ring - _VekLorvexInterface(handle)->TxRings;
}

bool BuildTransmitRing(VEK_ADAPTER_HANDLE handle, uint32_t count, lorvex_queue_ring* ring) {
    VekDebugPrint(VEK_TRACE_MEMORY, "VekLorvexAllocateTransmitResources: AllocationAmount is %d",
                  count);
    lorvex_transmit_state& state = ring->transmit;
    if (!AllocateRing(handle, "TX", count, ring, &state.count)) return false;
    state.next_to_use = 0;
    state.buffer_indexes = _VekAllocateTransmitSlots(handle, QueueOf(handle, ring), state.count);
    return state.buffer_indexes != nullptr;
}

bool BuildWritebackArea(VEK_ADAPTER_HANDLE handle, lorvex_transmit_state& state) {
    state.head_writeback = VekAllocateDeviceDmaMemory(handle, sizeof(uint32_t), kWritebackAlignment,
                                                      &state.head_writeback_physical);
    if (state.head_writeback == nullptr) return false;
    VekDebugPrint(VEK_TRACE_MEMORY, "TX head writeback at physical addr: 0x%08X'%08X\n",
                  _VekLorvexHigh(state.head_writeback_physical),
                  _VekLorvexLow(state.head_writeback_physical));
    return true;
}

VEK_STATUS BuildBlastLayout(VEK_ADAPTER_HANDLE handle, uint32_t descriptors, uint32_t buffers) {
    if (descriptors > LargestRing(handle) ||
        descriptors * sizeof(LORVEX_DESCRIPTOR) > VekGetMaximumContiguousAllocationSize()) {
        return VekTraceFailure(VEK_NOT_ENOUGH_SPACE, VEK_TRACE_MEMORY,
                               "Error in _VekLorvexAllocateTxBlastResources: Cannot allocate so "
                               "many desriptors (%d) in a Q\n",
                               descriptors);
    }
    for (uint32_t queue = 0; queue < VekGetTxQueueCount(handle); ++queue) {
        lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
        const VEK_STATUS status = VekLorvexAllocateTransmitResources(handle, descriptors, 0, ring);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_MEMORY,
                                   "Error in _VekLorvexAllocateTxBlastResources: Cannot allocate "
                                   "so many queus stopped at Q %i\n",
                                   queue);
        }
        // The ring goes to the controller whole, also where no packet was put.
        VekKernelMemset(ring->ring, 0, ring->transmit.count * sizeof(LORVEX_DESCRIPTOR));
    }
    return _VekAllocateTransmitBuffers(handle, buffers, _VekLorvexBufferSize(), 0);
}

// ---- Receive

bool BuildReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t count, lorvex_queue_ring* ring) {
    lorvex_receive_state& state = ring->receive;
    if (!AllocateRing(handle, "RX", count, ring, &state.count)) return false;
    state.next_to_clean = 0;
    state.shadow_ring = VekAllocate<LORVEX_DESCRIPTOR>(state.count);
    return state.shadow_ring != nullptr;
}

// Each is asked for by `obtain`, then filled with zeros.
template <typename Obtain>
bool ZeroBuffers(const lorvex_receive_state& state, Obtain obtain) {
    if (state.buffer_count == 0) {
        VekDebugPrint(VEK_TRACE_MEMORY, "RX buffers count is zero - skipping allocation.\n");
        return false;
    }
    if (state.buffers == nullptr) return false;
    for (uint32_t i = 0; i < state.buffer_count; ++i) {
        void* buffer = obtain(i);
        if (buffer == nullptr) {
            VekDebugPrint(VEK_TRACE_MEMORY,
                          "VekLorvexAllocateReceiveResources: Rx Buffer Alloc Failed\n");
            return false;
        }
        VekKernelMemset(buffer, 0, _VekLorvexBufferSize());
    }
    return true;
}

bool BuildReceiveBuffers(VEK_ADAPTER_HANDLE handle, lorvex_receive_state& state) {
    state.buffer_physicals = VekAllocate<uint64_t>(state.count);
    state.buffers = VekAllocate<void*>(state.count);
    if (state.buffer_physicals == nullptr || state.buffers == nullptr) return false;
    state.buffer_count = state.count;
    return ZeroBuffers(state, [&](uint32_t i) {
        return state.buffers[i] = VekAllocateDeviceDmaMemory(
                   handle, _VekLorvexBufferSize(), kPageAlignment, &state.buffer_physicals[i]);
    });
}

// ---- Queries

// An adapter without records has no resources.
VEK_STATUS CopyRecord(const lorvex_queue_ring* ring, void* record) {
    if (ring != nullptr) {
        std::memcpy(record, ring, sizeof *ring);
    } else {
        std::memset(record, 0, sizeof *ring);
    }
    return VEK_SUCCESS;
}

bool HasMemory(const lorvex_queue_ring* ring) { return ring != nullptr && ring->ring != nullptr; }

}  // namespace

VEK_STATUS _VekLorvexAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                               uint64_t reserved) {
    const uint32_t queues = VekGetTxQueueCount(handle);
    const bool by_default = IsDefault(count);
    if (!by_default && count > LargestRing(handle)) return VEK_ALLOCATION_FAILED;

    VEK_STATUS pool_status = VEK_SUCCESS;
    if (handle->TransmitBuffers.Count == 0) {
        const uint32_t buffers = by_default ? std::max(queues, kSmallestDefaultPool) : count;
        pool_status = _VekAllocateTransmitBuffers(handle, buffers, _VekLorvexBufferSize(), 0);
        if (pool_status != VEK_SUCCESS && pool_status != VEK_ALLOCATED_LESS_THAN_REQUESTED) {
            return pool_status;
        }
    }
    if (_VekLorvexInterface(handle)->TxRings == nullptr) return pool_status;
    for (uint32_t queue = 0; queue < queues; ++queue) {
        const uint32_t size = !by_default ? count : queue == 0 ? kFirstTxRing : kFurtherRings;
        const VEK_STATUS status = VekLorvexAllocateTransmitResources(
            handle, size, reserved, _VekLorvexTxRing(handle, queue));
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(
                status, VEK_TRACE_MEMORY,
                "%s: ERROR: Cannot allocate resources for all queues (%d), stopped at Q %d\n",
                __func__, queues, queue);
        }
    }
    return pool_status;
}

VEK_STATUS VekLorvexAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved, lorvex_queue_ring* ring) {
    if (ring == nullptr) return VEK_ALLOCATION_FAILED;
    if (IsDefault(count)) count = kSingleTxRing;
    if ((ring->ring != nullptr || BuildTransmitRing(handle, count, ring)) &&
        (ring->transmit.head_writeback != nullptr || BuildWritebackArea(handle, ring->transmit))) {
        return VEK_SUCCESS;
    }
    (void)_VekLorvexFreeTransmitResourcesPerQueue(handle, ring);
    return VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekLorvexAllocateTxBlastResources(VEK_ADAPTER_HANDLE handle, uint32_t packet_size,
                                              uint32_t* descriptor_count) {
    if (packet_size == 0 || RoundUp(packet_size, kBlastSlotMultiple) > _VekLorvexBufferSize()) {
        return VEK_INVALID_PARAMETER;
    }
    const uint32_t queues = VekGetTxQueueCount(handle);
    (void)_VekLorvexFreeTransmitResources(handle);

    const uint32_t slot_size = RoundUp(packet_size, kBlastSlotMultiple);
    const uint32_t per_buffer = _VekLorvexBufferSize() / slot_size;
    const uint32_t per_queue = std::min<uint64_t>(
        queues != 0 ? RoundUp(DivideUp(*descriptor_count, queues), kCountMultiple) : 0, UINT32_MAX);
    *descriptor_count = queues * per_queue;
    const uint32_t buffers = queues * DivideUp(per_queue, per_buffer);
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "In _VekLorvexAllocateTxBlastResources: Going to allocate (%d) Buffers for (%d) "
                  "Descriptor Per (%d)for custom Blasting Q\n",
                  buffers, per_queue, queues);

    const VEK_STATUS status = BuildBlastLayout(handle, per_queue, buffers);
    if (status != VEK_SUCCESS) {
        (void)_VekLorvexFreeTransmitResources(handle);
        (void)_VekLorvexAllocateTransmitResources(handle, LORVEX_DEFAULT_COUNT, 0);
        return status;
    }
    auto* record = VekAllocate<lorvex_blast_record>();
    if (record != nullptr) *record = {0, per_buffer, slot_size};
    handle->TransmitBuffers.BlastRecord = record;
    VekStoreShared(_VekLorvexInterface(handle)->CurrentTxQueue, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; queue < _VekLorvexGetTxQueueCount(handle); ++queue) {
        (void)_VekLorvexFreeTransmitResourcesPerQueue(handle, _VekLorvexTxRing(handle, queue));
    }
    return _VekFreeTransmitBuffers(handle);
}

VEK_STATUS _VekLorvexFreeTransmitResourcesPerQueue(VEK_ADAPTER_HANDLE handle,
                                                   lorvex_queue_ring* ring) {
    if (ring == nullptr) return VEK_SUCCESS;
    lorvex_transmit_state& state = ring->transmit;
    if (state.tail_register != 0) _VekLorvexDetachTransmitRing(handle, *ring);
    _VekLorvexInterface(handle)->QueuesOn.Tx[QueueOf(handle, ring)] = false;
    state.head_register = state.tail_register = 0;

    FreeRing(handle, "TX", ring);
    if (state.head_writeback != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing TX Head write-back memory.\n");
        VekFreeDeviceDmaMemory(handle, state.head_writeback);
    }
    state.head_writeback = nullptr;
    state.head_writeback_physical = 0;
    _VekFreeTransmitSlots(handle, QueueOf(handle, ring));
    state.buffer_indexes = nullptr;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved) {
    if (_VekLorvexInterface(handle)->RxRings == nullptr) return VEK_SUCCESS;
    return VekLorvexAllocateReceiveResources(handle, count, reserved, 0);
}

VEK_STATUS VekLorvexAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    if (ring == nullptr) return VEK_ALLOCATION_FAILED;
    if (IsDefault(count)) count = queue == 0 ? kFirstRxRing : kFurtherRings;
    if ((ring->ring != nullptr || BuildReceiveRing(handle, count, ring)) &&
        (ring->receive.buffers != nullptr || BuildReceiveBuffers(handle, ring->receive))) {
        return VEK_SUCCESS;
    }
    (void)_VekLorvexFreeReceiveResourcesPerQueue(handle, queue);
    return VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekLorvexFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; queue < _VekLorvexGetRxQueueCount(handle); ++queue) {
        (void)_VekLorvexFreeReceiveResourcesPerQueue(handle, queue);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    lorvex_receive_state& state = ring->receive;
    if (state.tail_register != 0) (void)_VekLorvexDisableRxQueue(handle, queue);
    state.head_register = state.tail_register = 0;

    FreeRing(handle, "RX", ring);
    if (state.buffers != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing RX buffers.\n");
        for (void* buffer : std::span(state.buffers, state.buffer_count)) {
            if (buffer != nullptr) VekFreeDeviceDmaMemory(handle, buffer);
        }
    }
    VekFreeMemory(state.buffers);
    VekFreeMemory(state.buffer_physicals);
    VekFreeMemory(state.shadow_ring);
    state.buffers = nullptr;
    state.buffer_physicals = nullptr;
    state.shadow_ring = nullptr;
    state.buffer_count = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                                      uint32_t source) {
    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, target);
    if (ring == nullptr || ring->ring != nullptr || _VekLorvexRxRing(handle, source) == nullptr) {
        return VEK_INVALID_HANDLE;
    }
    const VEK_STATUS status = _VekLorvexTakeOverReceiveResources(handle, target, source);
    if (status != VEK_SUCCESS) return status;
    // Else the source would go on writing into a ring that the target fills, and may free.
    (void)_VekLorvexDisableRxQueue(handle, source);
    _VekLorvexSetupReceiveQueue(handle, target);
    VekStoreShared(_VekLorvexInterface(handle)->CurrentRxQueue, target);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexTakeOverReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t target,
                                              uint32_t source) {
    lorvex_queue_ring* to = _VekLorvexRxRing(handle, target);
    lorvex_queue_ring* from = _VekLorvexRxRing(handle, source);
    if (!ZeroBuffers(from->receive, [&](uint32_t i) { return from->receive.buffers[i]; })) {
        std::memset(to, 0, sizeof *to);
        return VEK_ALLOCATION_FAILED;
    }
    *to = *from;
    std::memset(from, 0, sizeof *from);
    return VEK_SUCCESS;
}

bool _VekLorvexHasRings(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    for (uint32_t queue = 0; queue < std::max(area->TxQueueCount, area->RxQueueCount); ++queue) {
        if (HasMemory(_VekLorvexTxRing(handle, queue)) ||
            HasMemory(_VekLorvexRxRing(handle, queue))) {
            return true;
        }
    }
    return false;
}

VEK_STATUS _VekLorvexCopyReceiveRingRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    return CopyRecord(_VekLorvexRxRing(handle, _VekLorvexGetCurrentRxQueue(handle)), record);
}

VEK_STATUS _VekLorvexCopyReceiveRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  void* record) {
    if (queue >= _VekLorvexGetRxQueueCount(handle)) return VEK_INVALID_PARAMETER;
    return CopyRecord(_VekLorvexRxRing(handle, queue), record);
}

VEK_STATUS _VekLorvexCopyTransmitRingRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    return CopyRecord(_VekLorvexTxRing(handle, _VekLorvexGetCurrentTxQueue(handle)), record);
}

VEK_STATUS _VekLorvexCopyTransmitRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   void* record) {
    if (queue >= _VekLorvexGetTxQueueCount(handle)) return VEK_INVALID_PARAMETER;
    return CopyRecord(_VekLorvexTxRing(handle, queue), record);
}

VEK_STATUS _VekLorvexGetCurrentTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring** ring) {
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    *ring = _VekLorvexTxRing(handle, _VekLorvexGetCurrentTxQueue(handle));
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetTxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexInterface(handle)->TxQueueCount;
}

uint32_t _VekLorvexGetRxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexInterface(handle)->RxQueueCount;
}

uint32_t _VekLorvexGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekLorvexInterface(handle)->CurrentTxQueue);
}

uint32_t _VekLorvexGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekLorvexInterface(handle)->CurrentRxQueue);
}

VEK_STATUS _VekLorvexGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, _VekLorvexGetCurrentTxQueue(handle));
    *count = HasMemory(ring) ? ring->transmit.count : 0;
    return HasMemory(ring) ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS _VekLorvexGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, _VekLorvexGetCurrentRxQueue(handle));
    *count = HasMemory(ring) ? ring->receive.count : 0;
    return HasMemory(ring) ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}
