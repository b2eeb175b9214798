#include "module3/traffic/lorvex_transmit.h"

#include <cstring>

#include "module3/traffic/lorvex_offload_descriptors.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_txrx_V128_rev0.h"
#include "traffic/ring_positions.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"

namespace {

// The caller's flags.
constexpr uint32_t SEND_END_OF_PACKET = 1u << 0;
constexpr uint32_t SEND_INSERT_TAG = 1u << 2;
constexpr BIT_FIELD SEND_TAG = Bits(31, 16);

// Word 3: what the controller writes back.
constexpr BIT_FIELD LEGACY_STATUS = Bits(7, 0);
constexpr BIT_FIELD ADVANCED_STATUS = Bits(3, 0);

constexpr uint32_t kWholeRing = 0xFFFF'FFFF;
constexpr uint32_t kTailRereads = 20;

bool IsAdvanced(const LORVEX_DESCRIPTOR& descriptor, uint32_t kind) {
    return (descriptor.Word[2] & (LORVEX_TX_ADVANCED | LORVEX_TX_KIND)) ==
           (LORVEX_TX_ADVANCED | kind);
}

bool HasContextKind(const LORVEX_DESCRIPTOR& descriptor) {
    return (descriptor.Word[2] & LORVEX_TX_KIND) == LORVEX_TX_KIND_CONTEXT;
}

// Word 2 of a data descriptor, without end of packet and length.
uint32_t DataCommand(const lorvex_queue_ring& ring) {
    const bool advanced = ring.transmit.descriptor_type == LORVEX_DESCRIPTORS_ADVANCED;
    return LORVEX_TX_INSERT_FCS | LORVEX_TX_REPORT_STATUS |
           (advanced ? LORVEX_TX_ADVANCED | LORVEX_TX_KIND_DATA : 0);
}

// A packet of a burst or of the blast layout.
LORVEX_DESCRIPTOR WholePacket(const lorvex_queue_ring& ring, uint64_t address, uint32_t length,
                              uint32_t status = 0) {
    return {{_VekLorvexLow(address), _VekLorvexHigh(address),
             PutBits(DataCommand(ring) | LORVEX_TX_END_OF_PACKET, LORVEX_TX_LENGTH, length),
             status}};
}

bool CountsByHead(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring) {
    return ring.transmit.writes_head != 0 ||
           handle->TransmitResourceMethod == LORVEX_METHOD_HEAD_AND_TAIL;
}

uint32_t ReadHead(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring) {
    if (ring.transmit.writes_head == 0)
        return _VekReadRingRegister(handle, ring.transmit.head_register);
    return _VekReadWrittenHead(ring.transmit.head_writeback);
}

uint32_t ReadTail(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring) {
    return _VekReadRingRegister(handle, ring.transmit.tail_register);
}

void MoveTail(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring, uint32_t tail) {
    ring->transmit.next_to_use = tail;
    _VekMoveTransmitTail(handle, ring->transmit.tail_register, tail);
}

// The descriptors from the tail to the head, which the controller does not own.
uint32_t Open(const lorvex_queue_ring& ring, uint32_t tail, uint32_t head) {
    return (tail < head ? 0 : ring.transmit.count) + head - tail;
}

// 0: a register has no index. The head that the controller writes back would not do: only some
// methods have it.
uint32_t OpenDescriptors(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t tail) {
    const uint32_t head = _VekReadRingRegister(handle, ring.transmit.head_register);
    return std::max(tail, head) < ring.transmit.count ? Open(ring, tail, head) : 0;
}

void CountInSoftware(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    if (!_VekLorvexCountsInSoftware(handle)) return;
    uint64_t* counters = _VekLorvexInterface(handle)->Statistics.Counters;
    counters[LORVEX_VF_BYTES_SENT] += length;
    ++counters[LORVEX_VF_PACKETS_SENT];
}

bool FitsBuffer(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    const VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    return pool.Count == 0 || length <= pool.BufferSize;  // without a pool none will be found
}

// ---- Counting what is free. *head moves on to the first descriptor that still waits.

uint32_t CountByHead(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t* head) {
    if (ring.transmit.writes_head != 0) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Using Head-Writeback to calculate TX resource count\n");
    } else {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head/Tail position for TX resource count\n");
    }
    if (ring.transmit.tail_register == 0) return 0;
    const uint32_t count = ring.transmit.count;
    const uint32_t found = ReadHead(handle, ring);
    if (found >= count && ring.transmit.writes_head != 0) {
        VekDebugPrint(
            VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", found,
            count);
    }
    if (found >= count) return 0;
    const uint32_t tail = ReadTail(handle, ring);
    if (tail >= count) return 0;

    const uint32_t available = Open(ring, tail, found) - 1;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                  tail < found ? "Head > Tail" : "Tail >= Head", tail, found, count, available);
    *head = found;
    return available;
}

uint32_t CountByDescriptors(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring,
                            LORVEX_FORM form, uint32_t* head) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    const uint32_t next = ring.transmit.next_to_use;
    bool has_contexts = false;
    for (uint32_t index = *head; index != next;
         index = _VekLorvexNextIndex(index, ring.transmit.count)) {
        const LORVEX_DESCRIPTOR descriptor = _VekLorvexReadSlot(ring, index, form);
        const uint32_t* word = descriptor.Word;
        if (HasContextKind(descriptor)) {
            has_contexts = true;
        } else if ((word[0] | word[1] | word[2] | word[3]) == 0 || (word[3] & LORVEX_TX_DONE)) {
            *head = _VekLorvexNextIndex(index, ring.transmit.count);
            has_contexts = false;
        } else {
            VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                          "Desc index %d not clean,%sTX resources available: %d, 0x%08x'0x%08x "
                          "0x%08x'0x%08x\n",
                          index,
                          form == LORVEX_FORM::INVERTED
                              ? "\n "
                              : "                                             ",
                          Open(ring, next, index), word[0], word[1], word[2], word[3]);
            break;
        }
    }
    // These are never written back: only the controller's own head tells whether they still wait.
    if (has_contexts) {
        const uint32_t found = _VekReadRingRegister(handle, ring.transmit.head_register);
        if (found < ring.transmit.count) *head = found;
    }
    return Open(ring, next, *head) - 1;
}

// ---- Posting

void DescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length, LORVEX_FORM form,
                    LORVEX_DESCRIPTOR* descriptor) {
    uint32_t* word = descriptor->Word;
    const uint64_t address = handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
    word[0] = _VekLorvexLow(address);
    word[1] = _VekLorvexHigh(address);
    if (!IsAdvanced(*descriptor, LORVEX_TX_KIND_DATA)) {
        word[2] |= GetBits(length, LORVEX_TX_LENGTH);
        word[3] = PutBits(word[3], LEGACY_STATUS, 0);
        return;
    }
    word[2] = PutBits(word[2], LORVEX_TX_LENGTH, length);
    // That of a packet to be segmented comes from its description.
    if (form == LORVEX_FORM::PLAIN && !(word[2] & LORVEX_TX_SEGMENT)) {
        word[3] = PutBits(word[3], LORVEX_TX_PAYLOAD_LENGTH, length);
    }
    word[3] = PutBits(word[3], ADVANCED_STATUS, 0);
}

// A packet that goes without its context is treated by the last packet's, so a refusal counts.
VEK_STATUS PostOffloadContext(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data) {
    if (handle->EnabledOffloads == 0 || handle->Configuration.Packet == 0) return VEK_SUCCESS;
    LORVEX_DESCRIPTOR context{};
    handle->Configuration.Changed = 0;
    uint8_t needed = 0;
    if (_VekLorvexSetupOffloadInDesc(handle, queue, data, &context, &needed) != VEK_SUCCESS ||
        !needed) {
        return VEK_SUCCESS;
    }
    return _VekLorvexTransmitDescriptorOnQueue(handle, queue, &context);
}

// ---- Loading

// Lowers *count to what can be sent now.
VEK_STATUS LoadOrLimit(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data, uint32_t length,
                       uint32_t packet_length, uint32_t* count, LORVEX_FORM form) {
    if (data != nullptr) {
        const VEK_STATUS status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count from VekLoadPackets = %d\n", *count);
        return status;
    }
    uint32_t available = 0;
    (void)VekGetTransmitDescriptorCountOnQueue(handle, queue, &available);
    *count = std::min(*count, available);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Packet Count = %d\n", *count);
    return VEK_SUCCESS;
}

uint32_t ReadTailAgainIfInvalid(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring,
                                uint32_t rereads) {
    uint32_t tail = ReadTail(handle, ring);
    for (uint32_t i = 0; i < rereads && tail > ring.transmit.count; ++i) {
        VekDebugPrint(VEK_TRACE_ERROR, "Index was invalid at %d re-reading Tail Offset\n", tail);
        tail = ReadTail(handle, ring);
    }
    return tail;
}

// ---- The blast layout

void AdvanceBlast(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring, uint32_t queue,
                  lorvex_blast_record* blast) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    blast->packets_in_buffer =
        _VekLorvexNextIndex(blast->packets_in_buffer, blast->packets_per_buffer);
    if (blast->packets_in_buffer == 0) pool.Next = _VekLorvexNextIndex(pool.Next, pool.Count);
    lorvex_transmit_state& state = ring->transmit;
    state.next_to_use = _VekLorvexNextIndex(state.next_to_use, state.count);
    if (state.next_to_use == 0)
        VekStoreShared(_VekLorvexInterface(handle)->CurrentTxQueue, queue + 1);
}

}  // namespace

// ---- Single packets

VEK_STATUS _VekLorvexTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length, uint32_t* flags) {
    const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t wishes = flags != nullptr ? *flags : SEND_END_OF_PACKET;
    LORVEX_DESCRIPTOR data{};
    data.Word[2] = DataCommand(*ring) | (wishes & SEND_END_OF_PACKET ? LORVEX_TX_END_OF_PACKET : 0);
    if (ring->transmit.descriptor_type == LORVEX_DESCRIPTORS_ADVANCED) {
        const VEK_STATUS status = PostOffloadContext(handle, queue, &data);
        if (status != VEK_SUCCESS) return status;
    } else if (wishes & SEND_INSERT_TAG) {
        data.Word[2] |= LORVEX_TX_INSERT_VLAN;
        data.Word[3] = PutBits(0u, LORVEX_TX_VLAN_TAG, GetBits(wishes, SEND_TAG));
    }
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, &data);
}

VEK_STATUS _VekLorvexTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      const void* packet, uint32_t length,
                                                      uint32_t* flags, void* descriptor) {
    LORVEX_DESCRIPTOR posted;
    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    const VEK_STATUS status = _VekLorvexPreparePost(handle, queue, packet, length, descriptor,
                                                    LORVEX_FORM::PLAIN, &posted, &buffer);
    if (status != VEK_SUCCESS) return status;
    _VekLorvexPost(handle, queue, posted, buffer);
    CountInSoftware(handle, length);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               void* descriptor) {
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, nullptr, 0, nullptr, descriptor);
}

VEK_STATUS _VekLorvexTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            const void* packet, uint32_t length, uint32_t polls,
                                            uint32_t* flags) {
    const VEK_STATUS status = _VekLorvexTransmitData(handle, queue, packet, length, flags);
    if (status != VEK_SUCCESS) return status;
    return _VekLorvexWaitForTransmitDone(handle, _VekLorvexTxRing(handle, queue), polls, queue);
}

// Revision 0 has no operation of its own for this. Its controller would take a plain descriptor
// for the complement of one, and fetch from a wild address.
VEK_STATUS _VekLorvexTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                                uint32_t queue, const void* packet,
                                                                uint32_t length, uint32_t polls,
                                                                uint32_t* flags, void* descriptor) {
    const LORVEX_FORM form = _VekLorvexFormOf(handle);
    const auto post = form == LORVEX_FORM::INVERTED
                          ? _VekLorvexV128Rev0TransmitDataAndDescriptorOnQueue
                          : _VekLorvexTransmitDataAndDescriptorOnQueue;
    const VEK_STATUS status = post(handle, queue, packet, length, flags, descriptor);
    if (status != VEK_SUCCESS) return status;
    return _VekLorvexAwaitLastPost(handle, _VekLorvexTxRing(handle, queue), polls, queue, form);
}

VEK_STATUS _VekLorvexWaitForTransmitDone(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                         uint32_t polls, uint32_t queue) {
    return _VekLorvexAwaitLastPost(handle, ring, polls, queue, LORVEX_FORM::PLAIN);
}

VEK_STATUS _VekLorvexGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                       uint32_t* count) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "In _VekLorvexGetTransmitDescriptorCountOnQueue function (TX Queue = %X)\n",
                  queue);
    return _VekLorvexCountFreeDescriptors(handle, queue, LORVEX_FORM::PLAIN, count);
}

// ---- Preloaded rings

VEK_STATUS _VekLorvexLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                 uint32_t length, uint32_t packet_length, uint32_t* count) {
    return _VekLorvexLoadRing(handle, queue, data, length, packet_length, count,
                              LORVEX_FORM::PLAIN);
}

VEK_STATUS _VekLorvexTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                     uint32_t length, uint32_t packet_length, uint32_t* count) {
    return _VekLorvexSendLoaded(handle, queue, data, length, packet_length, count,
                                LORVEX_FORM::PLAIN);
}

// ---- The blast layout

VEK_STATUS _VekLorvexReadPacketBufferInfo(VEK_ADAPTER_HANDLE handle, const void* packet,
                                          uint32_t length) {
    const VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    auto* blast = static_cast<lorvex_blast_record*>(pool.BlastRecord);
    const uint32_t queue = VekLoadShared(_VekLorvexInterface(handle)->CurrentTxQueue);
    lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    if (blast == nullptr || packet == nullptr || length > blast->slot_size || ring == nullptr ||
        ring->ring == nullptr || pool.Next >= pool.Count) {
        return VEK_INVALID_PARAMETER;
    }
    const uint32_t index = ring->transmit.next_to_use;
    const VEK_TRANSMIT_BUFFER& buffer = pool.Entries[pool.Next];
    const uint32_t offset = blast->slot_size * blast->packets_in_buffer;
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "Reading Packet #%d to Buffer #%d offset #%d packets in the Buffer\n", index,
                  pool.Next, blast->packets_in_buffer);

    VekUserToKernelMemcpy(static_cast<uint8_t*>(buffer.Address) + offset, packet, length);
    const uint64_t address = buffer.PhysicalAddress + offset;
    _VekLorvexWriteSlot(*ring, index, WholePacket(*ring, address, length, LORVEX_TX_DONE),
                        _VekLorvexFormOf(handle));
    VekDebugPrint(
        VEK_TRACE_MEMORY,
        "Updating desc #%d Phyaddr  0x%016llX to Buffer #%d in offset #%d Phyadd 0x%016llX\n",
        index, static_cast<unsigned long long>(address), pool.Next, offset,
        static_cast<unsigned long long>(buffer.PhysicalAddress));
    VekDebugPrint(
        VEK_TRACE_MEMORY,
        "Assigen descriptor #%d from Q #%d Phy addr: 0x%016llX Virt addr: 0x%016llX\n", index,
        queue,
        static_cast<unsigned long long>(ring->ring_physical + index * sizeof(LORVEX_DESCRIPTOR)),
        reinterpret_cast<unsigned long long>(_VekLorvexSlot(*ring, index)));
    AdvanceBlast(handle, ring, queue, blast);
    return VEK_SUCCESS;
}

// With another method than head write-back the area stays 0, and only the register has the head.
VEK_STATUS _VekLorvexAssignTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t size = ring->transmit.count;
    MoveTail(handle, ring, _VekLorvexPreviousIndex(ReadHead(handle, *ring) % size, size));
    *count = size - 1;
    return VEK_SUCCESS;
}

// ---- The common steps

VEK_STATUS _VekLorvexPreparePost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                 uint32_t length, const void* descriptor, LORVEX_FORM form,
                                 LORVEX_DESCRIPTOR* posted, uint32_t* buffer) {
    if (descriptor == nullptr) return VEK_INVALID_PARAMETER;
    std::memcpy(posted, descriptor, sizeof *posted);
    const bool has_data = packet != nullptr && !IsAdvanced(*posted, LORVEX_TX_KIND_CONTEXT);
    if (has_data && !FitsBuffer(handle, length)) return VEK_INVALID_PARAMETER;
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    const bool end_of_packet = posted->Word[2] & LORVEX_TX_END_OF_PACKET;
    if (ring == nullptr || !_VekHasRoomToTransmit(handle, queue, packet != nullptr, end_of_packet,
                                                  &ring->transmit.free_count)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }

    *buffer = VEK_NO_TRANSMIT_BUFFER;
    if (!has_data) return VEK_SUCCESS;
    *buffer = _VekCopyToTransmitBuffer(handle, queue, packet, length);
    if (*buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
    DescribeBuffer(handle, *buffer, length, form, posted);
    return VEK_SUCCESS;
}

void _VekLorvexPost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const LORVEX_DESCRIPTOR& descriptor,
                    uint32_t buffer) {
    VekWithTransmitRings(handle, [&] {
        lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
        lorvex_transmit_state& state = ring->transmit;
        _VekPostPacket(handle, queue, state.next_to_use, buffer);
        _VekLorvexWriteSlot(*ring, state.next_to_use, descriptor);
        MoveTail(handle, ring, _VekLorvexNextIndex(state.next_to_use, state.count));
    });
}

VEK_STATUS _VekLorvexAwaitLastPost(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                   uint32_t polls, uint32_t queue, LORVEX_FORM form) {
    const uint32_t next = ring->transmit.next_to_use;
    const uint32_t last = _VekLorvexPreviousIndex(next, ring->transmit.count);
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, 1, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (ring->transmit.writes_head != 0) return ReadHead(handle, *ring) == next;
        return (_VekLorvexReadSlot(*ring, last, form).Word[3] & LORVEX_TX_DONE) != 0;
    });
    if (!done) return VEK_TRANSMIT_TIMEOUT;
    VekWithTransmitRings(handle, [&] { _VekFinishTransmitSlots(handle, queue, next, next); });
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexCountFreeDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                          LORVEX_FORM form, uint32_t* count) {
    const uint32_t available = VekWithTransmitRings(handle, [&] {
        const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
        if (ring == nullptr || ring->ring == nullptr) return 0u;
        uint32_t head = _VekOldestTransmitSlot(handle, queue);
        const uint32_t free = CountsByHead(handle, *ring)
                                  ? CountByHead(handle, *ring, &head)
                                  : CountByDescriptors(handle, *ring, form, &head);
        _VekFinishTransmitSlots(handle, queue, head, ring->transmit.next_to_use);
        return free;
    });
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d TX resources available\n", available);
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = available;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexLoadRing(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                              uint32_t length, uint32_t packet_length, uint32_t* count,
                              LORVEX_FORM form) {
    if (packet_length == 0 || packet_length > length || !FitsBuffer(handle, packet_length)) {
        return VEK_INVALID_PARAMETER;
    }
    const lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    // Before the resources are judged: a dead controller may have left none.
    const uint32_t tail = ReadTail(handle, *ring);
    const uint32_t open = OpenDescriptors(handle, *ring, tail);
    if (open == 0) return VEK_HARDWARE_FAILURE;
    const bool whole = *count == kWholeRing;
    _VekMakeRoomToLoad(handle, queue, whole);
    uint32_t available = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    if (available == 0) return VEK_RESOURCE_UNAVAILABLE;

    *count = whole ? open : std::min({*count, available, open});
    if (*count == 0) return VEK_SUCCESS;
    return _VekLoadTransmitBatch(
        handle, queue,
        {.Data = data,
         .PacketLength = packet_length,
         .Packets = length / packet_length,
         .Count = *count,
         .Whole = whole,
         .FirstSlot = tail,
         .Sent = form == LORVEX_FORM::INVERTED ? "transmitted" : "transmited"});
}

VEK_STATUS _VekLorvexSendLoaded(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count,
                                LORVEX_FORM form) {
    const VEK_STATUS status = LoadOrLimit(handle, queue, data, length, packet_length, count, form);
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    if (status != VEK_SUCCESS || ring == nullptr) {
        *count = 0;
        return VekFirstFailure(status, VEK_RESOURCE_UNAVAILABLE);
    }
    uint32_t index =
        ReadTailAgainIfInvalid(handle, *ring, form == LORVEX_FORM::PLAIN ? kTailRereads : 0);
    const uint32_t open = OpenDescriptors(handle, *ring, index);
    if (open == 0) {
        *count = 0;
        return VEK_HARDWARE_FAILURE;
    }
    // A tail that came to the head would send nothing, and lose what waits.
    *count = std::min(*count, open - 1);
    return VekWithTransmitRings(handle, [&] {
        const VEK_STATUS counted = _VekCountLoadedPackets(handle, queue, count);
        for (uint32_t left = *count; left != 0; --left) {
            const VEK_LOADED_PACKET packet = _VekPostLoadedPacket(handle, queue, index);
            const uint64_t address = handle->TransmitBuffers.Entries[packet.Buffer].PhysicalAddress;
            _VekLorvexWriteSlot(*ring, index, WholePacket(*ring, address, packet.Length), form);
            CountInSoftware(handle, packet.Length);
            index = _VekLorvexNextIndex(index, ring->transmit.count);
        }
        MoveTail(handle, ring, index);
        return counted;
    });
}
