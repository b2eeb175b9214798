#include "module5/traffic/brenq_transmit.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_transmit_descriptors.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"
#include "traffic/transmit_buffers.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kSpareSlots = 2;
constexpr uint32_t kNeededAtEndOfPacket = 3;  // free resources; before its end one more
constexpr uint32_t kWholeRing = 0xFFFFFFFF;

bool UsesHeadWriteback(VEK_ADAPTER_HANDLE handle) {
    return handle->TransmitResourceMethod == BRENQ_METHOD_HEAD_WRITEBACK;
}

BRENQ_SLOT ReadSlot(const brenq_queue_ring& ring, uint32_t slot) {
    BRENQ_SLOT descriptor{};
    _VekReadDescriptor(_VekBrenqRingSlot(ring, slot), &descriptor, BRENQ_ONE_SLOT, 0);
    return descriptor;
}

void WriteSlot(const brenq_queue_ring& ring, uint32_t slot, const BRENQ_SLOT& descriptor) {
    _VekWriteDescriptor(_VekBrenqRingSlot(ring, slot), &descriptor, BRENQ_ONE_SLOT, 0);
}

VEK_STATUS ReadTail(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring, uint32_t queue,
                    uint32_t* tail) {
    *tail = _VekReadRingRegister(handle, BRENQ_TX_TAIL(queue));
    if (*tail < ring.count) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_ERROR, "Index was invalid at %d re-reading Tail Offset\n", *tail);
    *tail = _VekReadRingRegister(handle, BRENQ_TX_TAIL(queue));
    return *tail < ring.count ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
}

bool FitsBuffer(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    const VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    return pool.Count == 0 || length <= pool.BufferSize;  // without a pool none will be found
}

// The pool entry that holds the packet now, or VEK_NO_TRANSMIT_BUFFER.
uint32_t CopyToPool(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                    uint32_t length) {
    const uint32_t buffer = _VekGetFreeTransmitBuffer(handle, queue);
    if (buffer == VEK_NO_TRANSMIT_BUFFER) return buffer;
    VekUserToKernelMemcpy(handle->TransmitBuffers.Entries[buffer].Address, packet, length);
    return buffer;
}

uint64_t BusAddress(VEK_ADAPTER_HANDLE handle, uint32_t buffer) {
    return handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
}

BRENQ_SLOT DataDescriptor(bool end_of_packet, bool report_status) {
    uint64_t fields = PutBits(BRENQ_TX_TYPE_DATA, BRENQ_TX_INSERT_CRC, 1);
    fields = PutBits(fields, BRENQ_TX_END_OF_PACKET, end_of_packet);
    return {0, PutBits(fields, BRENQ_TX_REPORT_STATUS, report_status)};
}

// ---- Counting what is free

VEK_STATUS CountByHead(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue,
                       uint32_t* available) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head-Writeback to calculate TX resource count\n");
    const uint32_t head = _VekReadWrittenHead(ring->transmit.head_writeback);
    if (head >= ring->count) {
        VekDebugPrint(
            VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", head,
            ring->count);
        return VEK_HEAD_WRITEBACK_FAILED;
    }
    uint32_t tail = 0;
    const VEK_STATUS status = ReadTail(handle, *ring, queue, &tail);
    if (status != VEK_SUCCESS) return status;
    *available = head > tail ? head - tail : ring->count - (tail - head);
    VekDebugPrint(
        VEK_TRACE_DESCRIPTORS, "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
        head > tail ? "Head > Tail" : "Tail >= Head", tail, head, ring->count, *available);

    uint32_t& slot = ring->transmit.next_to_clean;
    for (; slot != head; slot = _VekBrenqNextIndex(slot, ring->count)) {
        _VekBrenqReplaceBuffer(handle, queue, _VekBrenqPostedBuffer(*ring, slot));
    }
    return VEK_SUCCESS;
}

// A context descriptor is never written back.
uint32_t CountByDescriptors(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    uint32_t slot = ring->transmit.next_to_use;
    uint32_t contexts = 0;  // right before the descriptor that is looked at
    for (uint32_t available = 0; available < ring->count; ++available) {
        const BRENQ_SLOT descriptor = ReadSlot(*ring, slot);
        const bool unused = descriptor.First == 0 && descriptor.Second == 0;
        if (GetBits(descriptor.Second, BRENQ_TX_TYPE) == BRENQ_TX_TYPE_DONE) {
            _VekBrenqReplaceBuffer(handle, queue, _VekBrenqPostedBuffer(*ring, slot));
            contexts = 0;
        } else if (_VekBrenqIsContextDescriptor(descriptor)) {
            ++contexts;
        } else if (!unused) {
            available -= contexts;  // they wait as their packet does
            VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                          "Desc index %d not clean, TX resources available: %d, 0x%08x'0x%08x "
                          "0x%08x'0x%08x\n",
                          slot, available, static_cast<uint32_t>(descriptor.Second >> 32),
                          static_cast<uint32_t>(descriptor.Second),
                          static_cast<uint32_t>(descriptor.First >> 32),
                          static_cast<uint32_t>(descriptor.First));
            return available;
        }
        slot = _VekBrenqNextIndex(slot, ring->count);
    }
    return ring->count;
}

VEK_STATUS CountFree(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue,
                     uint32_t* available) {
    if (UsesHeadWriteback(handle)) return CountByHead(handle, ring, queue, available);
    *available = CountByDescriptors(handle, ring, queue);
    return VEK_SUCCESS;
}

// A queue gets its buffers back only when it is counted, which may not happen again.
void ReclaimBuffers(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue); ++queue) {
        uint32_t available = 0;
        if (ring->ring != nullptr) (void)CountFree(handle, ring, queue, &available);
    }
}

bool HoldsBuffers(std::span<const uint32_t> indexes) {
    return std::ranges::any_of(indexes, [](uint32_t i) { return i != VEK_NO_TRANSMIT_BUFFER; });
}

bool HasWaitingPackets(const brenq_queue_ring& ring) {
    return ring.count != 0 && HoldsBuffers({&_VekBrenqLoadedBuffer(ring, 0), ring.count});
}

void ReleaseLoadedBuffers(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring, uint32_t queue) {
    for (uint32_t slot = 0; slot < ring.count; ++slot)
        _VekBrenqReplaceBuffer(handle, queue, _VekBrenqLoadedBuffer(ring, slot));
}

// Loaded packets wait until somebody sends them, which may never happen. When they have the pool
// and nothing that is under way will bring a buffer back, they are loaded no longer, until `needed`
// buffers are free for this queue. The next queues go first: a caller that loads all in turn keeps
// what it has just loaded. False: there are still fewer.
bool UnloadRings(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t needed) {
    const uint32_t queues = _VekBrenqGetTxQueueCount(handle);
    for (uint32_t i = 0; i < queues; ++i) {
        const brenq_queue_ring& ring = *_VekBrenqTxQueue(handle, i);
        if (HoldsBuffers({ring.transmit.buffer_indexes, ring.count})) return false;
    }
    for (uint32_t i = 1; i <= queues && _VekCountFreeTransmitBuffers(handle) < needed; ++i) {
        const uint32_t other = (queue + i) % queues;
        const brenq_queue_ring& ring = *_VekBrenqTxQueue(handle, other);
        if (!HasWaitingPackets(ring)) continue;
        ReleaseLoadedBuffers(handle, ring, other);
        std::memset(ring.shadow_ring, 0, ring.count * sizeof(BRENQ_SLOT));
    }
    return _VekCountFreeTransmitBuffers(handle) >= needed;
}

bool HasRoom(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue,
             const BRENQ_SLOT& descriptor, bool with_buffer) {
    const bool last = GetBits(descriptor.Second, BRENQ_TX_END_OF_PACKET) != 0;
    const uint32_t needed = kNeededAtEndOfPacket + (last ? 0 : 1);
    uint32_t& free = ring->transmit.free_count;
    const auto has_room = [&] {
        free = 0;
        (void)(with_buffer ? _VekGetTransmitResourceCountOnQueue(handle, queue, &free)
                           : _VekBrenqGetTransmitDescriptorCountOnQueue(handle, queue, &free));
        return free >= needed;
    };
    if (has_room()) return true;
    if (!with_buffer || _VekCountFreeTransmitBuffers(handle) >= needed) return false;
    bool unloaded = false;
    _VekBrenqWithTxRings(handle, [&] { unloaded = UnloadRings(handle, queue, needed); });
    return unloaded && has_room();
}

// ---- Batches

struct BATCH {
    const uint8_t* Data;
    uint32_t PacketLength;
    uint32_t* Buffers;  // their pool entries
    uint32_t Packets;
};

uint32_t SlotsPerPacket(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->VsiLoopback ? 2 : 1;
}

// What waits must not keep the next batch from a buffer, least of all on its own queue. True: that
// queue's packets have lost theirs.
bool UnloadForBatch(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring, uint32_t queue) {
    bool lost = false;
    _VekBrenqWithTxRings(handle, [&] {
        lost = HasWaitingPackets(ring);
        ReleaseLoadedBuffers(handle, ring, queue);
        (void)UnloadRings(handle, queue, 1);
    });
    return lost;
}

// Goes on with fewer packets when the pool runs out.
VEK_STATUS CopyBatchToPool(VEK_ADAPTER_HANDLE handle, uint32_t queue, BATCH* batch) {
    uint32_t copied = 0;
    for (; copied < batch->Packets; ++copied) {
        const uint8_t* packet = batch->Data + size_t{copied} * batch->PacketLength;
        batch->Buffers[copied] = CopyToPool(handle, queue, packet, batch->PacketLength);
        if (batch->Buffers[copied] == VEK_NO_TRANSMIT_BUFFER) break;
    }
    if (copied == batch->Packets) return VEK_SUCCESS;
    if (copied == 0) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Not enough buffers (%d) to transmit any of the requested packets (%d)\n",
                      copied, batch->Packets);
        return VEK_RESOURCE_UNAVAILABLE;
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Not enough buffers (%d) to transmit all packets (%d).Only pakets that have "
                  "assigned buffer will be transmitted\n",
                  copied, batch->Packets);
    batch->Packets = copied;
    return VEK_SUCCESS;
}

void FillShadowRing(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue,
                    const BATCH& batch, uint32_t slot, uint32_t transmissions) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const auto append = [&](const BRENQ_SLOT& descriptor, uint32_t buffer) {
        _VekBrenqReplaceBuffer(handle, queue, _VekBrenqLoadedBuffer(*ring, slot), buffer);
        *_VekBrenqShadowSlot(*ring, slot) = descriptor;
        slot = _VekBrenqNextIndex(slot, ring->count);
    };
    BRENQ_SLOT context{};
    _VekBrenqSwitchToVsi(&context, brenq->VsiLoopbackNumber);
    const uint64_t fields =
        PutBits(DataDescriptor(true, true).Second, BRENQ_TX_SIZE, batch.PacketLength);

    for (uint32_t i = 0; i < transmissions; ++i) {
        if (brenq->VsiLoopback) append(context, VEK_NO_TRANSMIT_BUFFER);
        const uint32_t packet = i % batch.Packets;
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Copying buffer offset %d to descriptor index %d for packetsize %d\n",
                      packet * batch.PacketLength, slot, batch.PacketLength);
        const uint32_t buffer = batch.Buffers[packet];
        if (i >= batch.Packets) (void)_VekAddTransmitBufferReference(handle, buffer, queue);
        append({BusAddress(handle, buffer), fields}, buffer);
    }
}

VEK_STATUS LoadBatch(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue, BATCH batch,
                     uint32_t transmissions) {
    uint32_t tail = 0;
    VEK_STATUS status = ReadTail(handle, *ring, queue, &tail);
    if (status != VEK_SUCCESS || transmissions == 0) return status;
    batch.Packets = std::min(batch.Packets, transmissions);
    batch.Buffers = VekAllocate<uint32_t>(batch.Packets);
    if (batch.Buffers == nullptr) return VEK_ALLOCATION_FAILED;
    status = CopyBatchToPool(handle, queue, &batch);
    if (status == VEK_SUCCESS) {
        _VekBrenqWithTxRings(
            handle, [&] { FillShadowRing(handle, ring, queue, batch, tail, transmissions); });
    }
    VekFreeMemory(batch.Buffers);
    return status;
}

VEK_STATUS LimitToFreeSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    uint32_t available = 0;
    const VEK_STATUS status = _VekBrenqGetTransmitDescriptorCountOnQueue(handle, queue, &available);
    *count = std::min(*count, available);
    return status;
}

// Lowers *count to what can be sent now.
VEK_STATUS PrepareToFire(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring, uint32_t queue,
                         const void* data, uint32_t length, uint32_t packet_length,
                         uint32_t* count) {
    if (data == nullptr) {
        const VEK_STATUS status = LimitToFreeSlots(handle, queue, count);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count = %d\n", *count);
        return status;
    }
    VEK_STATUS status = VekLoadPackets(handle, queue, data, length, packet_length, count);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count from VekLoadPackets = %d\n", *count);
    if (status != VEK_SUCCESS || *count != ring.count) return status;

    // The whole ring was loaded, busy or not, but the tail must not pass the head.
    status = LimitToFreeSlots(handle, queue, count);
    *count -= *count % SlotsPerPacket(handle);
    return status;
}

VEK_STATUS Confirm(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t polls, VEK_STATUS posted) {
    if (posted != VEK_SUCCESS) return posted;
    return _VekBrenqWaitForTransmitCompletion(handle, _VekBrenqTxQueue(handle, queue), polls,
                                              queue);
}

}  // namespace

VEK_STATUS _VekBrenqTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                 uint32_t length, uint32_t* flags) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    const bool last = flags == nullptr || GetBits(*flags, BRENQ_SEND_END_OF_PACKET) != 0;
    BRENQ_SLOT data = DataDescriptor(last, !UsesHeadWriteback(handle));
    if (flags != nullptr && GetBits(*flags, BRENQ_SEND_INSERT_TAG) != 0) {
        data.Second = PutBits(data.Second, BRENQ_TX_INSERT_TAG, 1);
        data.Second = PutBits(data.Second, BRENQ_TX_VLAN_TAG, GetBits(*flags, BRENQ_SEND_VLAN_TAG));
    }
    BRENQ_SLOT context{};
    if (handle->EnabledOffloads != 0 && handle->Configuration.Packet != 0) {
        _VekBrenqBuildOffloadDescriptors(handle, &data, &context);
    }
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq->VsiLoopback) {
        if (GetBits(context.Second, BRENQ_TX_SEGMENT) != 0) {
            (void)VekOutputDebugString(
                "ERROR: TSO Offload is mutually exclusive with VSI Loopback.\n");
            return VEK_INVALID_PARAMETER;
        }
        _VekBrenqSwitchToVsi(&context, brenq->VsiLoopbackNumber);
    }

    const uint32_t first_slot = ring->transmit.next_to_use;
    if (_VekBrenqIsContextDescriptor(context)) {
        const VEK_STATUS status = VekTransmitDescriptorOnQueue(handle, queue, &context);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_TRANSMIT, "ERROR: Failed to trensmit context descriptor.\n");
            return status;
        }
    }
    const VEK_STATUS status =
        VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, &data);
    // A context descriptor that stayed would apply to the next packet.
    if (status != VEK_SUCCESS) {
        _VekBrenqWithTxRings(handle, [&] { ring->transmit.next_to_use = first_slot; });
    }
    return status;
}

VEK_STATUS _VekBrenqTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     const void* packet, uint32_t length,
                                                     uint32_t* flags, void* descriptor) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr || descriptor == nullptr) return VEK_INVALID_PARAMETER;
    BRENQ_SLOT posted;
    std::memcpy(&posted, descriptor, sizeof posted);
    const bool is_context = _VekBrenqIsContextDescriptor(posted);
    const bool has_data = packet != nullptr && !is_context;
    if (has_data && !FitsBuffer(handle, length)) return VEK_INVALID_PARAMETER;
    if (!HasRoom(handle, ring, queue, posted, packet != nullptr)) return VEK_RESOURCE_UNAVAILABLE;

    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    if (has_data) {
        buffer = CopyToPool(handle, queue, packet, length);
        if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
        posted.First = BusAddress(handle, buffer);
        posted.Second |= PutBits(uint64_t{0}, BRENQ_TX_SIZE, length);
    }
    uint32_t& slot = ring->transmit.next_to_use;
    _VekBrenqWithTxRings(handle, [&] {
        // A packet that was loaded for this slot and never sent has lost its turn.
        _VekBrenqReplaceBuffer(handle, queue, _VekBrenqLoadedBuffer(*ring, slot));
        _VekBrenqReplaceBuffer(handle, queue, _VekBrenqPostedBuffer(*ring, slot), buffer);
        WriteSlot(*ring, slot, posted);
        slot = _VekBrenqNextIndex(slot, ring->count);
    });
    if (!is_context) _VekMoveTransmitTail(handle, BRENQ_TX_TAIL(queue), slot);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* descriptor) {
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, nullptr, 0, nullptr, descriptor);
}

VEK_STATUS _VekBrenqTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           const void* packet, uint32_t length, uint32_t polls,
                                           uint32_t* flags) {
    return Confirm(handle, queue, polls,
                   _VekBrenqTransmitData(handle, queue, packet, length, flags));
}

VEK_STATUS _VekBrenqTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                               uint32_t queue, const void* packet,
                                                               uint32_t length, uint32_t polls,
                                                               uint32_t* flags, void* descriptor) {
    return Confirm(
        handle, queue, polls,
        VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, descriptor));
}

VEK_STATUS _VekBrenqWaitForTransmitCompletion(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring,
                                              uint32_t polls, uint32_t queue) {
    const uint32_t next = ring->transmit.next_to_use;
    const uint32_t last = (next != 0 ? next : ring->count) - 1;
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, uint64_t{polls} + 1, 1, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (UsesHeadWriteback(handle))
            return _VekReadWrittenHead(ring->transmit.head_writeback) == next;
        return GetBits(ReadSlot(*ring, last).Second, BRENQ_TX_TYPE) == BRENQ_TX_TYPE_DONE;
    });
    if (!done) return VEK_TRANSMIT_TIMEOUT;
    _VekBrenqWithTxRings(
        handle, [&] { _VekBrenqReplaceBuffer(handle, queue, _VekBrenqPostedBuffer(*ring, last)); });
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    if (ring->ring == nullptr || ring->transmit.unprogrammed != 0) return VEK_SUCCESS;

    uint32_t available = 0;
    VEK_STATUS status = VEK_SUCCESS;
    _VekBrenqWithTxRings(handle, [&] {
        status = CountFree(handle, ring, queue, &available);
        // With so few a packet may be refused.
        if (_VekCountFreeTransmitBuffers(handle) <= kNeededAtEndOfPacket) ReclaimBuffers(handle);
    });
    if (status != VEK_SUCCESS) return status;
    *count = available > kSpareSlots ? available - kSpareSlots : 0;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "%d TX resources available (lowered by 2 from total available)\n", *count);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count) {
    const uint32_t wanted = *count;
    *count = 0;
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr || packet_length == 0 || packet_length > length ||
        !FitsBuffer(handle, packet_length)) {
        return VEK_INVALID_PARAMETER;
    }
    uint32_t available = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    bool replaces_all = false;
    if (_VekCountFreeTransmitBuffers(handle) == 0) {
        replaces_all = UnloadForBatch(handle, *ring, queue);
        (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    }
    if (available == 0) return VEK_RESOURCE_UNAVAILABLE;

    const uint32_t slots_per_packet = SlotsPerPacket(handle);
    const uint32_t slots = wanted == kWholeRing ? ring->count : std::min(wanted, available);
    const uint32_t transmissions = slots / slots_per_packet;
    const BATCH batch = {static_cast<const uint8_t*>(data), packet_length, nullptr,
                         length / packet_length};
    // Descriptors beyond the count would go on naming buffers that others fill by now.
    const VEK_STATUS status = LoadBatch(
        handle, ring, queue, batch, replaces_all ? ring->count / slots_per_packet : transmissions);
    if (status == VEK_SUCCESS) *count = transmissions * slots_per_packet;
    return status;
}

VEK_STATUS _VekBrenqTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = PrepareToFire(handle, *ring, queue, data, length, packet_length, count);
    uint32_t slot = 0;
    if (status == VEK_SUCCESS && *count != 0) status = ReadTail(handle, *ring, queue, &slot);
    if (status != VEK_SUCCESS) *count = 0;
    if (*count == 0) return status;

    _VekBrenqWithTxRings(handle, [&] {
        uint32_t sent = 0;
        for (; sent < *count; ++sent) {
            const BRENQ_SLOT& loaded = *_VekBrenqShadowSlot(*ring, slot);
            if (loaded.Second == 0) break;  // never loaded
            const uint32_t buffer =
                std::exchange(_VekBrenqLoadedBuffer(*ring, slot), VEK_NO_TRANSMIT_BUFFER);
            _VekBrenqReplaceBuffer(handle, queue, _VekBrenqPostedBuffer(*ring, slot), buffer);
            WriteSlot(*ring, slot, loaded);
            slot = _VekBrenqNextIndex(slot, ring->count);
        }
        *count = sent;
        if (sent == 0) return;
        _VekMoveTransmitTail(handle, BRENQ_TX_TAIL(queue), slot);
        ring->transmit.next_to_use = slot;
    });
    return VEK_SUCCESS;
}
