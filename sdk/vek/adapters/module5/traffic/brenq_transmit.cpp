#include "module5/traffic/brenq_transmit.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_transmit_descriptors.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"
#include "traffic/transmit_slots.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kSpareSlots = 2;
constexpr uint32_t kWholeRing = 0xFFFFFFFF;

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

BRENQ_SLOT DataDescriptor(bool end_of_packet, bool report_status) {
    uint64_t fields = PutBits(BRENQ_TX_TYPE_DATA, BRENQ_TX_INSERT_CRC, 1);
    fields = PutBits(fields, BRENQ_TX_END_OF_PACKET, end_of_packet);
    return {0, PutBits(fields, BRENQ_TX_REPORT_STATUS, report_status)};
}

void DescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length,
                    BRENQ_SLOT* descriptor) {
    descriptor->First = handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
    descriptor->Second |= PutBits(uint64_t{0}, BRENQ_TX_SIZE, length);
}

// ---- Counting what is free. *head moves on to the first slot that still waits.

VEK_STATUS CountByHead(const brenq_queue_ring& ring, uint32_t* head, uint32_t* available) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head-Writeback to calculate TX resource count\n");
    const uint32_t found = _VekReadWrittenHead(ring.transmit.head_writeback);
    if (found >= ring.count) {
        return VekTraceFailure(
            VEK_HEAD_WRITEBACK_FAILED, VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", found,
            ring.count);
    }
    // Context descriptors wait beyond the tail register for their packet.
    const uint32_t tail = ring.transmit.next_to_use;
    *available = found > tail ? found - tail : ring.count - (tail - found);
    VekDebugPrint(
        VEK_TRACE_DESCRIPTORS, "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
        found > tail ? "Head > Tail" : "Tail >= Head", tail, found, ring.count, *available);
    *head = found;
    return VEK_SUCCESS;
}

uint32_t CountByDescriptors(const brenq_queue_ring& ring, uint32_t* head) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    const uint32_t next = ring.transmit.next_to_use;
    const auto open = [&](uint32_t end) { return (end > next ? 0 : ring.count) + end - next; };
    for (uint32_t slot = *head; slot != next; slot = _VekBrenqNextIndex(slot, ring.count)) {
        const BRENQ_SLOT descriptor = ReadSlot(ring, slot);
        // Never written back: it waits as its packet does.
        if (_VekBrenqIsContextDescriptor(descriptor)) continue;
        const bool unused = descriptor.First == 0 && descriptor.Second == 0;
        if (!unused && GetBits(descriptor.Second, BRENQ_TX_TYPE) != BRENQ_TX_TYPE_DONE) {
            VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                          "Desc index %d not clean, TX resources available: %d, 0x%08x'0x%08x "
                          "0x%08x'0x%08x\n",
                          slot, open(*head), static_cast<uint32_t>(descriptor.Second >> 32),
                          static_cast<uint32_t>(descriptor.Second),
                          static_cast<uint32_t>(descriptor.First >> 32),
                          static_cast<uint32_t>(descriptor.First));
            break;
        }
        *head = _VekBrenqNextIndex(slot, ring.count);
    }
    return open(*head);
}

VEK_STATUS CountFree(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* available) {
    const brenq_queue_ring& ring = *_VekBrenqTxQueue(handle, queue);
    if (ring.ring == nullptr || ring.transmit.unprogrammed != 0) return VEK_SUCCESS;
    uint32_t head = _VekOldestTransmitSlot(handle, queue);
    VEK_STATUS status = VEK_SUCCESS;
    if (ring.transmit.writes_head != 0) {
        status = CountByHead(ring, &head, available);
    } else {
        *available = CountByDescriptors(ring, &head);
    }
    _VekFinishTransmitSlots(handle, queue, head, ring.transmit.next_to_use);
    return status;
}

// ---- Bursts

// In VSI loopback each packet has a context descriptor before it.
uint32_t SlotsPerPacket(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->VsiLoopback ? 2 : 1;
}

// Lowers *count to what can be sent now.
VEK_STATUS PrepareToFire(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring, uint32_t queue,
                         const void* data, uint32_t length, uint32_t packet_length,
                         uint32_t* count) {
    if (data != nullptr) {
        const VEK_STATUS status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count from VekLoadPackets = %d\n", *count);
        // The whole ring was loaded, busy or not, but the tail must not pass the head.
        if (status != VEK_SUCCESS || *count != ring.count) return status;
    }
    uint32_t available = 0;
    const VEK_STATUS status = _VekBrenqGetTransmitDescriptorCountOnQueue(handle, queue, &available);
    *count = std::min(*count, available);
    if (data == nullptr) VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count = %d\n", *count);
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
    BRENQ_SLOT data = DataDescriptor(last, ring->transmit.writes_head == 0);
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
        VekWithTransmitRings(handle, [&] { ring->transmit.next_to_use = first_slot; });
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
    const bool last = GetBits(posted.Second, BRENQ_TX_END_OF_PACKET) != 0;
    if (!_VekHasRoomToTransmit(handle, queue, packet != nullptr, last,
                               &ring->transmit.free_count)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }

    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    if (has_data) {
        buffer = _VekCopyToTransmitBuffer(handle, queue, packet, length);
        if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
        DescribeBuffer(handle, buffer, length, &posted);
    }
    uint32_t& slot = ring->transmit.next_to_use;
    VekWithTransmitRings(handle, [&] {
        _VekPostPacket(handle, queue, slot, buffer);
        WriteSlot(*ring, slot, posted);
        slot = _VekBrenqNextIndex(slot, ring->count);
        if (!is_context) _VekMoveTransmitTail(handle, BRENQ_TX_TAIL(queue), slot);
    });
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
        if (ring->transmit.writes_head != 0)
            return _VekReadWrittenHead(ring->transmit.head_writeback) == next;
        return GetBits(ReadSlot(*ring, last).Second, BRENQ_TX_TYPE) == BRENQ_TX_TYPE_DONE;
    });
    if (!done) return VEK_TRANSMIT_TIMEOUT;
    VekWithTransmitRings(handle, [&] { _VekFinishTransmitSlots(handle, queue, next, next); });
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    if (_VekBrenqTxQueue(handle, queue) == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t available = 0;
    const VEK_STATUS status =
        VekWithTransmitRings(handle, [&] { return CountFree(handle, queue, &available); });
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
    if (ring->ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    const bool whole = wanted == kWholeRing;
    _VekMakeRoomToLoad(handle, queue, whole);
    uint32_t available = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    if (available == 0) return VEK_RESOURCE_UNAVAILABLE;

    const uint32_t slots_per_packet = SlotsPerPacket(handle);
    const uint32_t packets = (whole ? ring->count : std::min(wanted, available)) / slots_per_packet;
    uint32_t tail = 0;
    VEK_STATUS status = ReadTail(handle, *ring, queue, &tail);
    if (status != VEK_SUCCESS || packets == 0) return status;
    status = _VekLoadTransmitBatch(handle, queue,
                                   {.Data = data,
                                    .PacketLength = packet_length,
                                    .Packets = length / packet_length,
                                    .Count = packets,
                                    .Whole = whole,
                                    .FirstSlot = tail,
                                    .SlotsPerPacket = slots_per_packet});
    if (status == VEK_SUCCESS) *count = packets * slots_per_packet;
    return status;
}

VEK_STATUS _VekBrenqTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = PrepareToFire(handle, *ring, queue, data, length, packet_length, count);
    uint32_t slot = 0;
    if (status == VEK_SUCCESS && *count != 0) status = ReadTail(handle, *ring, queue, &slot);
    const uint32_t slots_per_packet = SlotsPerPacket(handle);
    uint32_t packets = status == VEK_SUCCESS ? *count / slots_per_packet : 0;
    *count = 0;
    if (packets == 0) return status;

    BRENQ_SLOT context{};
    _VekBrenqSwitchToVsi(&context, _VekBrenqInterface(handle)->VsiLoopbackNumber);
    return VekWithTransmitRings(handle, [&] {
        const VEK_STATUS loaded = _VekCountLoadedPackets(handle, queue, &packets);
        if (packets == 0) return loaded;
        const auto append = [&](const BRENQ_SLOT& descriptor) {
            WriteSlot(*ring, slot, descriptor);
            slot = _VekBrenqNextIndex(slot, ring->count);
        };
        *count = packets * slots_per_packet;
        for (; packets != 0; --packets) {
            if (slots_per_packet != 1) append(context);
            const VEK_LOADED_PACKET packet = _VekPostLoadedPacket(handle, queue, slot);
            BRENQ_SLOT descriptor = DataDescriptor(true, true);
            DescribeBuffer(handle, packet.Buffer, packet.Length, &descriptor);
            append(descriptor);
        }
        _VekMoveTransmitTail(handle, BRENQ_TX_TAIL(queue), slot);
        ring->transmit.next_to_use = slot;
        return VEK_SUCCESS;
    });
}
