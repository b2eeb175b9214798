// The pool of DMA buffers that an adapter's transmit queues share.
#include "traffic/transmit_buffers.h"

#include <algorithm>
#include <span>

#include "adapter.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"

namespace {

constexpr uint32_t kSmallestUsefulPool = 8;
constexpr uint32_t kSpareBuffers = 4;  // with fewer a packet may be refused

std::span<VEK_TRANSMIT_BUFFER> Buffers(const VEK_TRANSMIT_BUFFER_POOL& pool) {
    return {pool.Entries, pool.Count};
}

// Stops at the first buffer that cannot be had.
void FillPool(VEK_ADAPTER_HANDLE handle, uint32_t count, uint32_t alignment) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    for (pool.Count = 0; pool.Count < count; ++pool.Count) {
        VEK_TRANSMIT_BUFFER& buffer = pool.Entries[pool.Count];
        buffer.Address =
            VekAllocateDeviceDmaMemory(handle, pool.BufferSize, alignment, &buffer.PhysicalAddress);
        if (buffer.Address == nullptr) return;
        VekKernelMemset(buffer.Address, 0, pool.BufferSize);
    }
}

// ---- Under the pool's lock

uint32_t TakeBuffer(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t owner) {
    const auto after = [&](uint32_t index) { return index + 1 < pool.Count ? index + 1 : 0; };
    uint32_t index = pool.Next;
    for (uint32_t tried = 0; tried < pool.Count; ++tried, index = after(index)) {
        VEK_TRANSMIT_BUFFER& buffer = pool.Entries[index];
        if (buffer.UseCount != 0) continue;
        buffer.UseCount = 1;
        buffer.Owner = owner + 1;
        VekStoreShared(pool.FreeCount, pool.FreeCount - 1);
        pool.Next = after(pool.Next);
        return index;
    }
    return VEK_NO_TRANSMIT_BUFFER;
}

VEK_TRANSMIT_BUFFER* FindOwnBuffer(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t index, uint32_t owner) {
    if (index >= pool.Count || pool.Entries[index].Owner != owner + 1) return nullptr;
    return &pool.Entries[index];
}

VEK_STATUS DropUse(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t* index, uint32_t owner) {
    VEK_TRANSMIT_BUFFER* buffer = FindOwnBuffer(pool, *index, owner);
    if (buffer == nullptr || buffer->UseCount == 0) return VEK_INVALID_PARAMETER;
    _VekDropTransmitBuffer(pool, *index);
    *index = VEK_NO_TRANSMIT_BUFFER;
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekAllocateTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                       uint32_t buffer_size, uint32_t alignment) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    if (pool.Entries != nullptr) (void)_VekFreeTransmitBuffers(handle);
    pool.Entries = VekAllocate<VEK_TRANSMIT_BUFFER>(count);
    if (pool.Entries == nullptr) return VEK_ALLOCATION_FAILED;
    pool.Next = 0;
    pool.BufferSize = buffer_size;
    FillPool(handle, count, alignment);
    pool.FreeCount = pool.Count;
    if (pool.Count == count) return VEK_SUCCESS;

    VekDebugPrint(VEK_TRACE_MEMORY, "_VekAllocateTransmitBuffers: Buffer allocation Failed\n");
    if (pool.Count < kSmallestUsefulPool) {
        (void)_VekFreeTransmitBuffers(handle);
        return VEK_ALLOCATION_FAILED;
    }
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "_VekAllocateTransmitBuffers: Buffer allocation partially failed. Only allocated "
                  "%d buffers\n",
                  pool.Count);
    return VEK_ALLOCATED_LESS_THAN_REQUESTED;
}

VEK_STATUS _VekFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_MEMORY, "_VekFreeTransmitBuffers Freeing TX buffers.\n");
    _VekForgetTransmitPackets(handle);
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    for (const VEK_TRANSMIT_BUFFER& buffer : Buffers(pool)) {
        VekFreeDeviceDmaMemory(handle, buffer.Address);
    }
    VekFreeMemory(pool.Entries);
    VekFreeMemory(pool.BlastRecord);
    pool.Entries = nullptr;
    pool.BlastRecord = nullptr;
    pool.Count = pool.FreeCount = pool.Next = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekResetTransmitBuffers(VEK_ADAPTER_HANDLE handle) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    if (pool.Count == 0) return VEK_ADAPTER_START_REQUIRED;
    _VekForgetTransmitPackets(handle);
    for (VEK_TRANSMIT_BUFFER& buffer : Buffers(pool)) buffer.UseCount = buffer.Owner = 0;
    pool.FreeCount = pool.Count;
    pool.Next = 0;
    return VEK_SUCCESS;
}

uint32_t _VekGetFreeTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t owner) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    VekAcquireSpinLock(&pool.Lock);
    const uint32_t index = TakeBuffer(pool, owner);
    VekReleaseSpinLock(&pool.Lock);
    return index;
}

VEK_STATUS _VekAddTransmitBufferReference(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t owner) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    VekAcquireSpinLock(&pool.Lock);
    VEK_TRANSMIT_BUFFER* buffer = FindOwnBuffer(pool, index, owner);
    if (buffer != nullptr) ++buffer->UseCount;
    VekReleaseSpinLock(&pool.Lock);
    return buffer != nullptr ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekReleaseTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t* index, uint32_t owner) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    VekAcquireSpinLock(&pool.Lock);
    const VEK_STATUS status = DropUse(pool, index, owner);
    VekReleaseSpinLock(&pool.Lock);
    return status;
}

void _VekDropTransmitBuffer(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t index) {
    VEK_TRANSMIT_BUFFER& buffer = pool.Entries[index];
    if (--buffer.UseCount != 0) return;
    buffer.Owner = 0;
    VekStoreShared(pool.FreeCount, pool.FreeCount + 1);
}

uint32_t _VekCountFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(handle->TransmitBuffers.FreeCount);
}

VEK_STATUS _VekGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t descriptors = 0;
    const VEK_STATUS status = VekGetTransmitDescriptorCountOnQueue(handle, queue, &descriptors);
    if (status != VEK_SUCCESS) return status;
    _VekReclaimTransmitBuffers(handle, queue, kSpareBuffers);
    *count = std::min(descriptors, _VekCountFreeTransmitBuffers(handle));
    return VEK_SUCCESS;
}

VEK_TRANSMIT_BUFFER_POOL* VekGetTransmitBufferPool(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? &handle->TransmitBuffers : nullptr;
}

VEK_TRANSMIT_BUFFER* VekGetTransmitBufferEntry(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    const VEK_TRANSMIT_BUFFER_POOL* pool = VekGetTransmitBufferPool(handle);
    return pool != nullptr && index < pool->Count ? &pool->Entries[index] : nullptr;
}
