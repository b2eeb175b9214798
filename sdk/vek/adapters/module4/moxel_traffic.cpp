#include "module4/moxel_traffic.h"

#include <algorithm>

#include "module4/moxel_adapter.h"
#include "module4/moxel_queues.h"
#include "module4/moxel_registers.h"
#include "traffic/dma_copy.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_buffers.h"
#include "traffic/transmit_slots.h"

namespace {

struct SEND_WQE {
    uint32_t Flags;
    uint32_t Length;
    uint32_t Reserved1 = 0;
    uint32_t Fragment;
    uint64_t Reserved2 = 0;
    uint64_t Buffer;
    uint64_t Reserved3[4] = {};
};
constexpr BIT_FIELD SEND_FLAGS_COMPLETION = Bits(31, 31);
constexpr BIT_FIELD SEND_FRAGMENT_LENGTH = Bits(31, 16);

struct RECEIVE_WQE {
    uint32_t Length;
    uint32_t Reserved1 = 0;
    uint64_t Buffer;
    uint64_t Reserved2[6] = {};
};

static_assert(sizeof(SEND_WQE) == MOXEL_WQE_BYTES && sizeof(RECEIVE_WQE) == MOXEL_WQE_BYTES);

constexpr uint32_t kLargestBuffer = 4096;
// For each slot of the ring the packet that it sends, and one that stays loaded.
constexpr uint32_t kDefaultTransmitBuffers = 2 * MOXEL_RING_ENTRIES;
constexpr uint32_t kAnnouncedReceives = 30;
constexpr uint32_t kConfirmTimeout = 500;

uint32_t BufferSize() { return std::min(VekGetMaximumContiguousAllocationSize(), kLargestBuffer); }

uint32_t CountOr(uint32_t count, uint32_t otherwise) {
    return count == 0 || count == UINT32_MAX ? otherwise : count;
}

// Null while the controller does not have the queue.
VEK_MOXEL_QUEUE* LiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t number) {
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    if (moxel->Queues == nullptr || number >= moxel->TxQueueCount) return nullptr;
    return moxel->Queues[number].Exists ? &moxel->Queues[number] : nullptr;
}

VEK_MOXEL_QUEUE* SendingQueue(VEK_ADAPTER_HANDLE handle, uint32_t number) {
    VEK_MOXEL_QUEUE* queue = LiveQueue(handle, number);
    return queue != nullptr && queue->TransmitIndexes != nullptr ? queue : nullptr;
}

uint32_t FreeResources(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    uint32_t count = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &count);
    return count;
}

void StoreWqe(void* ring, uint32_t slot, const void* wqe) {
    (void)_VekCopyToDma(static_cast<uint8_t*>(ring) + slot * MOXEL_WQE_BYTES, wqe, MOXEL_WQE_BYTES);
}

// How many of the last slots the controller has not sent, because the transmit unit is off.
uint32_t CountWaiting(const VEK_MOXEL_QUEUE& queue) {
    return queue.TransmitUnitOff ? std::min(queue.SentSinceSwitch, queue.SendRingSize - 1) : 0;
}

// The controller cannot tell a full ring from an empty one.
uint32_t LargestBurst(const VEK_MOXEL_QUEUE& queue) {
    return queue.SendRingSize - 1 - CountWaiting(queue);
}

// A slot that was not announced stays the next one: the controller would send it in place of the
// one behind it. Inside VekWithTransmitRings.
VEK_STATUS SendNextSlot(VEK_ADAPTER_HANDLE handle, uint32_t queue, VEK_LOADED_PACKET packet,
                        bool completion) {
    VEK_MOXEL_QUEUE& record = _VekMoxelInterface(handle)->Queues[queue];
    const uint32_t slot = record.SendProducer;
    const SEND_WQE wqe = {
        .Flags = PutBits(0u, SEND_FLAGS_COMPLETION, completion),
        .Length = packet.Length,
        .Fragment = PutBits(0u, SEND_FRAGMENT_LENGTH, packet.Length),
        .Buffer = handle->TransmitBuffers.Entries[packet.Buffer].PhysicalAddress,
    };
    StoreWqe(record.SendRing, slot, &wqe);
    const VEK_STATUS status = _VekMoxelAnnounceSend(handle, record.QpId);
    if (status != VEK_SUCCESS) return status;
    // Bursts may fill the ring. Its record would take that for an empty one, and so keeps the last
    // 31 packets only.
    _VekFinishTransmitSlots(handle, queue, (slot + 2) % record.SendRingSize, slot);
    record.SendProducer = (slot + 1) % record.SendRingSize;
    ++record.SentSinceSwitch;
    return VEK_SUCCESS;
}

// A count of all ones loads the whole ring, a smaller one at most `most` packets. Who asks for as
// many as the ring has slots replaces all that was loaded, even if fewer fit.
VEK_STATUS LoadAtMost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
                      uint32_t packet_length, uint32_t most, uint32_t* count) {
    const uint32_t wanted = *count;
    *count = 0;
    if (packet_length > BufferSize()) return VEK_PACKET_TOO_LARGE;
    if (packet_length == 0 || packet_length > length) return VEK_INVALID_PARAMETER;
    VEK_MOXEL_QUEUE* record = SendingQueue(handle, queue);
    if (record == nullptr) return VEK_RESOURCE_UNAVAILABLE;

    const bool whole = wanted == UINT32_MAX;
    if (!whole && std::min(wanted, most) == 0) return VEK_SUCCESS;
    _VekMakeRoomToLoad(handle, queue, wanted >= record->SendRingSize);
    const uint32_t free = FreeResources(handle, queue);
    if (free == 0) return VEK_SUCCESS;
    const uint32_t loaded = whole ? record->SendRingSize : std::min({wanted, most, free});
    const VEK_TRANSMIT_BATCH batch = {
        .Data = data,
        .PacketLength = packet_length,
        .Packets = length / packet_length,
        .Count = loaded,
        .Whole = loaded == record->SendRingSize,
        .FirstSlot = record->SendProducer,
    };
    const VEK_STATUS status = _VekLoadTransmitBatch(handle, queue, batch);
    if (status == VEK_SUCCESS) *count = loaded;
    return status;
}

bool AllocateReceiveBuffers(VEK_ADAPTER_HANDLE handle, VEK_MOXEL_QUEUE* queue, uint32_t count) {
    queue->ReceiveBufferAddresses = VekAllocate<uint64_t>(count);
    queue->ReceiveBuffers = VekAllocate<void*>(count);
    queue->ReceiveBufferCount = count;
    if (queue->ReceiveBufferAddresses == nullptr || queue->ReceiveBuffers == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "RX buffers count is zero - skipping allocation.\n");
        return false;
    }
    for (uint32_t i = 0; i < count; ++i) {
        queue->ReceiveBuffers[i] =
            _VekMoxelAllocateDma(handle, BufferSize(), &queue->ReceiveBufferAddresses[i]);
        if (queue->ReceiveBuffers[i] != nullptr) continue;
        VekDebugPrint(VEK_TRACE_MEMORY,
                      "VekMoxelAllocateReceiveResources: Rx Buffer Alloc Failed\n");
        return false;
    }
    return true;
}

void WriteReceiveWqes(const VEK_MOXEL_QUEUE& queue) {
    for (uint32_t slot = 0; slot < queue.ReceiveRingSize; ++slot) {
        const RECEIVE_WQE wqe = {.Length = BufferSize(),
                                 .Buffer = queue.ReceiveBufferAddresses[slot]};
        StoreWqe(queue.ReceiveRing, slot, &wqe);
    }
}

// The controller would write into the freed buffers, and the completions that are waiting would
// hand out the next buffers as packets.
void WithdrawReceiveBuffers(VEK_ADAPTER_HANDLE handle, uint32_t number) {
    const VEK_MOXEL_QUEUE* queue = LiveQueue(handle, number);
    if (queue == nullptr || queue->ReceiveBuffers == nullptr) return;
    (void)_VekMoxelSetReceiveUnit(handle, 0);
    for (uint32_t left = _VekMoxelCountWaitingPackets(handle); left > 0; --left) {
        (void)VekMoxelReceiveDataAndDescriptor(handle, number, nullptr, nullptr, nullptr);
    }
}

// The controller would send what the freed buffers hold by then.
void WithdrawTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t number) {
    VEK_MOXEL_QUEUE* queue = SendingQueue(handle, number);
    if (queue == nullptr) return;
    if (queue->InFlight != 0) (void)_VekMoxelSetTransmitUnit(handle, 0);
    VekKernelMemset(queue->SendRing, 0, queue->SendRingSize * MOXEL_WQE_BYTES);
    queue->InFlight = 0;
}

}  // namespace

// ---- Resources

VEK_STATUS _VekMoxelAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved) {
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->TransmitBuffers.Entries == nullptr) {
        status = _VekAllocateTransmitBuffers(handle, CountOr(count, kDefaultTransmitBuffers),
                                             BufferSize(), 0);
    }
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    if (moxel->Queues == nullptr) return status;
    uint32_t*& indexes = moxel->Queues[moxel->CurrentTxQueue].TransmitIndexes;
    if (indexes != nullptr) return status;
    indexes = _VekAllocateTransmitSlots(handle, moxel->CurrentTxQueue, MOXEL_RING_ENTRIES);
    return indexes != nullptr ? status : VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekMoxelFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    for (uint32_t i = 0; moxel->Queues != nullptr && i < moxel->TxQueueCount; ++i) {
        WithdrawTransmitBuffers(handle, i);
        _VekFreeTransmitSlots(handle, i);
        moxel->Queues[i].TransmitIndexes = nullptr;
    }
    return _VekFreeTransmitBuffers(handle);
}

VEK_STATUS VekMoxelAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, uint32_t queue) {
    VEK_MOXEL_QUEUE* record = &_VekMoxelInterface(handle)->Queues[queue];
    if (record->ReceiveBuffers != nullptr) return VEK_SUCCESS;
    count = std::max(CountOr(count, MOXEL_RING_ENTRIES), MOXEL_RING_ENTRIES);
    if (!AllocateReceiveBuffers(handle, record, count)) {
        (void)_VekMoxelFreeReceiveResourcesPerQueue(handle, queue);
        return VEK_ALLOCATION_FAILED;
    }
    // The ring of a started adapter still names the previous buffers.
    if (LiveQueue(handle, queue) != nullptr) WriteReceiveWqes(*record);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelAllocateDefaultReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                    uint64_t reserved) {
    if (_VekMoxelInterface(handle)->Queues == nullptr) return VEK_SUCCESS;
    return VekMoxelAllocateReceiveResources(handle, count, reserved, 0);
}

VEK_STATUS _VekMoxelFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_MOXEL_QUEUE* queues = _VekMoxelInterface(handle)->Queues;
    if (queues == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    WithdrawReceiveBuffers(handle, queue);
    VEK_MOXEL_QUEUE& record = queues[queue];
    if (record.ReceiveBuffers != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing RX buffers.\n");
        for (uint32_t i = 0; i < record.ReceiveBufferCount; ++i) {
            VekFreeDeviceDmaMemory(handle, record.ReceiveBuffers[i]);
        }
    }
    VekFreeMemory(record.ReceiveBuffers);
    VekFreeMemory(record.ReceiveBufferAddresses);
    record.ReceiveBuffers = nullptr;
    record.ReceiveBufferAddresses = nullptr;
    record.ReceiveBufferCount = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t i = 0; i < _VekMoxelInterface(handle)->RxQueueCount; ++i) {
        (void)_VekMoxelFreeReceiveResourcesPerQueue(handle, i);
    }
    return VEK_SUCCESS;
}

void _VekMoxelFillReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_MOXEL_QUEUE& record = _VekMoxelInterface(handle)->Queues[queue];
    WriteReceiveWqes(record);
    record.ReceiveConsumer = 0;
    _VekMoxelAnnounceReceives(handle, record.QpId, kAnnouncedReceives);
}

// ---- Units and queues

VEK_STATUS _VekMoxelSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VEK_MOXEL_QUEUE* queue = LiveQueue(handle, 0);
    // The packets that wait for the unit may overwrite the completions of those received so far.
    if (queue != nullptr) _VekMoxelCollectCompletions(handle);
    const VEK_STATUS status = _VekMoxelWriteIndirectRegister(
        handle, _VekMoxelMacRegister(handle, MOXEL_TX_ENABLE), enable != 0);
    if (status != VEK_SUCCESS || queue == nullptr) return status;
    if (enable != 0 || !queue->TransmitUnitOff) queue->SentSinceSwitch = 0;
    queue->TransmitUnitOff = enable == 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const VEK_MOXEL_QUEUE* queue = LiveQueue(handle, 0);
    if (enable != 0 && queue != nullptr && queue->ReceiveBuffers == nullptr) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    return _VekMoxelWriteIndirectRegister(handle, _VekMoxelMacRegister(handle, MOXEL_RX_ENABLE),
                                          enable != 0);
}

VEK_STATUS _VekMoxelSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    if (queue >= moxel->TxQueueCount || moxel->Queues == nullptr) return VEK_INVALID_PARAMETER;
    VekStoreShared(moxel->CurrentTxQueue, queue);
    const VEK_STATUS status = _VekMoxelAllocateTransmitResources(handle, 0, 0);
    return LiveQueue(handle, queue) != nullptr ? VEK_SUCCESS : status;
}

VEK_STATUS _VekMoxelSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    if (queue >= moxel->RxQueueCount || moxel->Queues == nullptr) return VEK_INVALID_HANDLE;
    VekStoreShared(moxel->CurrentRxQueue, queue);
    return VekMoxelAllocateReceiveResources(handle, 0, 0, queue);
}

uint32_t _VekMoxelGetTxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekMoxelInterface(handle)->TxQueueCount;
}

uint32_t _VekMoxelGetRxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekMoxelInterface(handle)->RxQueueCount;
}

VEK_STATUS _VekMoxelGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    *count = 0;
    if (moxel->Queues == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    *count = moxel->Queues[moxel->CurrentTxQueue].SendRingSize;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = MOXEL_RING_ENTRIES;
    const VEK_MOXEL_QUEUE* record = SendingQueue(handle, queue);
    if (record == nullptr) return VEK_SUCCESS;
    VekWithTransmitRings(handle, [&] {
        const uint32_t in_flight = _VekMoxelCollectCompletions(handle);
        *count -= std::min(in_flight, MOXEL_RING_ENTRIES);
        const uint32_t next = record->SendProducer;
        const uint32_t left = std::min(in_flight, MOXEL_RING_ENTRIES - 1);
        _VekFinishTransmitSlots(handle, queue, (next - left) % MOXEL_RING_ENTRIES, next);
    });
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count) {
    *count = 0;
    if (LiveQueue(handle, queue) == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    *count = _VekMoxelCountWaitingPackets(handle);
    for (uint32_t i = 0; i < *count; ++i)
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Receive CQE found\n");
    return VEK_SUCCESS;
}

// ---- Packets

VEK_STATUS _VekMoxelPostTransmitPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                       uint32_t length, const uint32_t* flags) {
    if (data == nullptr && length != 0) return VEK_INVALID_PARAMETER;
    if (length > BufferSize()) return VEK_PACKET_TOO_LARGE;
    VEK_MOXEL_QUEUE* record = SendingQueue(handle, queue);
    if (record == nullptr || CountWaiting(*record) == record->SendRingSize - 1)
        return VEK_RESOURCE_UNAVAILABLE;
    uint32_t free = FreeResources(handle, queue);
    // Loaded packets may have all buffers.
    if (free == 0) (void)_VekHasRoomToTransmit(handle, queue, true, true, &free);
    const uint32_t buffer = _VekCopyToTransmitBuffer(handle, queue, data, length);
    if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
    return VekWithTransmitRings(handle, [&] {
        _VekPostPacket(handle, queue, record->SendProducer, buffer);
        return SendNextSlot(handle, queue, {buffer, length},
                            (*flags & MOXEL_REPORT_COMPLETION) != 0);
    });
}

VEK_STATUS _VekMoxelTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                 uint32_t length, uint32_t* flags) {
    return VekTransmitDataOnQueueAndConfirm(handle, queue, data, length, kConfirmTimeout, flags);
}

VEK_STATUS _VekMoxelTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           const void* data, uint32_t length, uint32_t timeout,
                                           uint32_t* flags) {
    const uint32_t all_flags = MOXEL_REPORT_COMPLETION | (flags != nullptr ? *flags : 0);
    _VekMoxelForgetTransmitCompletions(handle);
    const VEK_STATUS status = _VekMoxelPostTransmitPacket(handle, queue, data, length, &all_flags);
    if (status != VEK_SUCCESS) return status;
    return _VekMoxelWaitForNicCompletion(handle, _VekMoxelNicBaseId(handle), 1, 0, timeout);
}

VEK_STATUS _VekMoxelLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count) {
    return LoadAtMost(handle, queue, data, length, packet_length, UINT32_MAX, count);
}

VEK_STATUS _VekMoxelTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count) {
    VEK_MOXEL_QUEUE* record = SendingQueue(handle, queue);
    if (record == nullptr) {
        *count = 0;
        return VEK_RESOURCE_UNAVAILABLE;
    }
    if (data != nullptr) {
        // What cannot leave with the burst would stay loaded, and keep its buffer.
        const VEK_STATUS status =
            LoadAtMost(handle, queue, data, length, packet_length, LargestBurst(*record), count);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count from VekLoadPackets = %d\n", *count);
        if (status != VEK_SUCCESS) return status;
    }
    _VekMoxelCollectCompletions(handle);
    return VekWithTransmitRings(handle, [&] {
        uint32_t wanted = std::min(*count, LargestBurst(*record));
        *count = 0;
        const VEK_STATUS loaded = _VekCountLoadedPackets(handle, queue, &wanted);
        if (data == nullptr) VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count = %d\n", wanted);
        if (wanted == 0) return loaded;
        for (; *count < wanted; ++*count) {
            const VEK_LOADED_PACKET packet =
                _VekPostLoadedPacket(handle, queue, record->SendProducer);
            const VEK_STATUS status = SendNextSlot(handle, queue, packet, true);
            if (status != VEK_SUCCESS) return status;
        }
        return VEK_SUCCESS;
    });
}

VEK_STATUS VekMoxelReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                            uint32_t* length, uint32_t* flags) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "In VekReceiveDataAndDescriptorOnQueue function\n");
    VEK_MOXEL_QUEUE* record = LiveQueue(handle, queue);
    if (record == nullptr || record->ReceiveBuffers == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t received = 0;
    const VEK_STATUS status =
        _VekMoxelWaitForReceiveCompletion(handle, _VekMoxelNicBaseId(handle), &received);
    if (status != VEK_SUCCESS) return status;

    const uint32_t slot = record->ReceiveConsumer;
    record->ReceiveConsumer = (slot + 1) % record->ReceiveRingSize;
    if (buffer != nullptr && length != nullptr && *length != 0) {
        *length = std::min({*length, received, handle->ReceiveSizeLimit});
        VekKernelToUserMemcpy(buffer, record->ReceiveBuffers[slot], *length);
        VekKernelMemset(record->ReceiveBuffers[slot], 0, BufferSize());
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Length of packet = %d\n", slot, received);
    }
    if (flags != nullptr) *flags = MOXEL_END_OF_FRAME;
    // The slot's WQE still names its buffer.
    _VekMoxelAnnounceReceives(handle, record->QpId, 1);
    return VEK_SUCCESS;
}
