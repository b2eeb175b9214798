#include "module3/traffic/lorvex_transmit.h"

#include <cstring>
#include <span>

#include "module3/traffic/lorvex_offload_descriptors.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_txrx_V128_rev0.h"
#include "traffic/ring_positions.h"
#include "traffic/shared_word.h"

namespace {

// The caller's flags.
constexpr uint32_t SEND_END_OF_PACKET = 1u << 0;
constexpr uint32_t SEND_INSERT_TAG = 1u << 2;
constexpr BIT_FIELD SEND_TAG = Bits(31, 16);

// Word 3: what the controller writes back.
constexpr BIT_FIELD LEGACY_STATUS = Bits(7, 0);
constexpr BIT_FIELD ADVANCED_STATUS = Bits(3, 0);

constexpr uint32_t kNeededAtEndOfPacket = 3;  // free resources; before its end one more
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

// Marked as done, so that it counts as free until it is sent.
LORVEX_DESCRIPTOR LoadedDescriptor(const lorvex_queue_ring& ring, uint64_t address,
                                   uint32_t length) {
    return {{_VekLorvexLow(address), _VekLorvexHigh(address),
             PutBits(DataCommand(ring) | LORVEX_TX_END_OF_PACKET, LORVEX_TX_LENGTH, length),
             LORVEX_TX_DONE}};
}

bool UsesHeadWriteback(VEK_ADAPTER_HANDLE handle) {
    return handle->TransmitResourceMethod == LORVEX_METHOD_HEAD_WRITEBACK;
}

bool CountsByHead(VEK_ADAPTER_HANDLE handle) {
    return UsesHeadWriteback(handle) ||
           handle->TransmitResourceMethod == LORVEX_METHOD_HEAD_AND_TAIL;
}

uint32_t ReadHead(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring) {
    if (!UsesHeadWriteback(handle))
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

// The descriptors that the controller does not own, from the tail to its head. 0: a register has no
// index. The head that it writes back would not do: only some methods have it.
uint32_t OpenDescriptors(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t tail) {
    const uint32_t count = ring.transmit.count;
    const uint32_t head = _VekReadRingRegister(handle, ring.transmit.head_register);
    if (tail >= count || head >= count) return 0;
    return (tail < head ? 0 : count) + head - tail;
}

// What a burst can send, from the tail on. A ring that was loaded whole stays so: what is posted in
// it takes the place of a loaded packet.
uint32_t LoadedPackets(const lorvex_transmit_state& state) {
    return state.repeats ? state.count : state.unsent;
}

void TakeUnsent(lorvex_transmit_state& state, uint32_t count) {
    state.unsent -= std::min(state.unsent, count);
}

void CountInSoftware(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    if (!handle->VirtualFunction.IsVirtual) return;
    uint64_t* counters = _VekLorvexInterface(handle)->Statistics.Counters;
    counters[LORVEX_VF_BYTES_SENT] += length;
    ++counters[LORVEX_VF_PACKETS_SENT];
}

bool FitsBuffer(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    const VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    return pool.Count == 0 || length <= pool.BufferSize;  // without a pool none will be found
}

uint64_t BusAddress(VEK_ADAPTER_HANDLE handle, uint32_t buffer) {
    return handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
}

// ---- Counting what is free

// The descriptors from the tail on that are `kept` keep their buffers, though they count as free.

// Backwards from the head to the tail.
void ReleaseFinished(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t queue,
                     uint32_t head, uint32_t available, uint32_t kept) {
    uint32_t index = head;
    for (uint32_t left = available + 1; left > kept; --left) {
        index = _VekLorvexPreviousIndex(index, ring.transmit.count);
        _VekLorvexReplaceBuffer(handle, queue, ring.transmit.buffer_indexes[index]);
    }
}

uint32_t CountByHead(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t queue,
                     uint32_t kept, LORVEX_FORM form) {
    if (UsesHeadWriteback(handle)) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Using Head-Writeback to calculate TX resource count\n");
    } else {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head/Tail position for TX resource count\n");
    }
    if (ring.transmit.tail_register == 0) return 0;
    const uint32_t count = ring.transmit.count;
    const uint32_t head = ReadHead(handle, ring);
    if (head >= count && UsesHeadWriteback(handle)) {
        VekDebugPrint(
            VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", head,
            count);
    }
    if (head >= count) return 0;
    const uint32_t tail = ReadTail(handle, ring);
    if (tail >= count) return 0;

    const uint32_t available = (tail < head ? 0 : count) + head - tail - 1;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                  tail < head ? "Head > Tail" : "Tail >= Head", tail, head, count, available);
    ReleaseFinished(handle, ring, queue, head, available, kept);
    return available;
}

uint32_t CountByDescriptors(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring,
                            uint32_t queue, uint32_t kept, LORVEX_FORM form) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    const lorvex_transmit_state& state = ring.transmit;
    uint32_t available = 0;
    bool has_contexts = false;
    for (uint32_t index = state.next_to_use; available < state.count;
         ++available, index = _VekLorvexNextIndex(index, state.count)) {
        const LORVEX_DESCRIPTOR descriptor = _VekLorvexReadSlot(ring, index, form);
        const uint32_t* word = descriptor.Word;
        has_contexts |= HasContextKind(descriptor);
        if ((word[0] | word[1] | word[2] | word[3]) == 0 || HasContextKind(descriptor)) continue;
        if (word[3] & LORVEX_TX_DONE) {
            if (available >= kept) {
                _VekLorvexReplaceBuffer(handle, queue, state.buffer_indexes[index]);
            }
            continue;
        }
        VekDebugPrint(
            VEK_TRACE_DESCRIPTORS,
            "Desc index %d not clean,%sTX resources available: %d, 0x%08x'0x%08x 0x%08x'0x%08x\n",
            index,
            form == LORVEX_FORM::INVERTED ? "\n " : "                                             ",
            available, word[0], word[1], word[2], word[3]);
        break;
    }
    // These are never written back: only the head tells whether they still wait.
    if (has_contexts) {
        available = std::min(available, OpenDescriptors(handle, ring, state.next_to_use));
    }
    return available != 0 ? available - 1 : 0;
}

uint32_t CountFree(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t queue,
                   uint32_t kept, LORVEX_FORM form) {
    return (CountsByHead(handle) ? CountByHead : CountByDescriptors)(handle, ring, queue, kept,
                                                                     form);
}

// A queue gets its buffers back only when it is counted, which may not happen again. Packets that
// are sent again and again lose theirs here after the first time, so that other queues can send at
// all.
void ReclaimBuffers(VEK_ADAPTER_HANDLE handle, LORVEX_FORM form) {
    for (uint32_t queue = 0; queue < _VekLorvexInterface(handle)->TxQueueCount; ++queue) {
        const lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
        if (ring != nullptr) (void)CountFree(handle, *ring, queue, ring->transmit.unsent, form);
    }
}

// Loaded packets wait until somebody sends them, which may never happen. When they have the pool
// and nothing that is under way will bring a buffer back, they are loaded no longer. False: there
// are `needed` buffers, or will be.
bool UnloadRings(VEK_ADAPTER_HANDLE handle, uint32_t needed) {
    if (_VekCountFreeTransmitBuffers(handle) >= needed) return false;
    const auto for_each_ring = [handle](auto work) {
        for (uint32_t queue = 0; queue < _VekLorvexInterface(handle)->TxQueueCount; ++queue) {
            lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
            if (ring != nullptr) work(ring->transmit, queue);
        }
    };
    bool unloaded = false;
    _VekLorvexWithTxRings(handle, [&] {
        bool under_way = false;
        for_each_ring([&](const lorvex_transmit_state& state, uint32_t) {
            const std::span indexes(state.buffer_indexes, state.count);
            const auto none = std::ranges::count(indexes, VEK_NO_TRANSMIT_BUFFER);
            under_way |= state.count - none > state.unsent;
        });
        if (under_way) return;
        for_each_ring([&](lorvex_transmit_state& state, uint32_t queue) {
            if (state.unsent == 0) return;
            for (uint32_t i = 0; i < state.count; ++i) {
                _VekLorvexReplaceBuffer(handle, queue, state.buffer_indexes[i]);
            }
            state.unsent = 0;
            state.repeats = false;
            unloaded = true;
        });
    });
    return unloaded;
}

// ---- Posting

// The pool entry that holds the packet now, or VEK_NO_TRANSMIT_BUFFER.
uint32_t CopyToPool(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
                    LORVEX_FORM form) {
    uint32_t buffer = _VekGetFreeTransmitBuffer(handle, queue);
    if (buffer == VEK_NO_TRANSMIT_BUFFER) {
        _VekLorvexWithTxRings(handle, [&] { ReclaimBuffers(handle, form); });
        buffer = _VekGetFreeTransmitBuffer(handle, queue);
    }
    if (buffer == VEK_NO_TRANSMIT_BUFFER) return buffer;
    VekUserToKernelMemcpy(handle->TransmitBuffers.Entries[buffer].Address, packet, length);
    return buffer;
}

bool HasRoom(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring, uint32_t queue, bool with_buffer,
             bool end_of_packet, LORVEX_FORM form) {
    const uint32_t needed = kNeededAtEndOfPacket + (end_of_packet ? 0 : 1);
    uint32_t& free = ring->transmit.free_count;
    const auto has_room = [&] {
        free = 0;
        if (with_buffer) {
            (void)_VekGetTransmitResourceCountOnQueue(handle, queue, &free);
        } else if (form == LORVEX_FORM::INVERTED) {
            (void)_VekLorvexV128Rev0TransmitDescriptorCountOnQueue(handle, queue, &free);
        } else {
            (void)_VekLorvexGetTransmitDescriptorCountOnQueue(handle, queue, &free);
        }
        return free >= needed;
    };
    return has_room() || (with_buffer && UnloadRings(handle, needed) && has_room());
}

// The payload length of a packet to be segmented is that of its description.
bool IsSegmented(VEK_ADAPTER_HANDLE handle) {
    return (handle->EnabledOffloads & VEK_CAPABILITY_TSO) &&
           (handle->Configuration.Packet & LORVEX_PACKET_TCP);
}

void DescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length, LORVEX_FORM form,
                    LORVEX_DESCRIPTOR* descriptor) {
    uint32_t* word = descriptor->Word;
    word[0] = _VekLorvexLow(BusAddress(handle, buffer));
    word[1] = _VekLorvexHigh(BusAddress(handle, buffer));
    if (!IsAdvanced(*descriptor, LORVEX_TX_KIND_DATA)) {
        word[2] |= GetBits(length, LORVEX_TX_LENGTH);
        word[3] = PutBits(word[3], LEGACY_STATUS, 0);
        return;
    }
    word[2] = PutBits(word[2], LORVEX_TX_LENGTH, length);
    if (form == LORVEX_FORM::PLAIN && !IsSegmented(handle)) {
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

struct BATCH {
    const uint8_t* Data;
    uint32_t PacketLength;
    uint32_t Packets;
    uint32_t* Buffers;  // their pool entries
};

// Goes on with fewer packets when the pool runs out.
VEK_STATUS CopyBatchToPool(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_FORM form,
                           BATCH* batch) {
    uint32_t copied = 0;
    for (; copied < batch->Packets; ++copied) {
        const uint8_t* packet = batch->Data + size_t{copied} * batch->PacketLength;
        batch->Buffers[copied] = CopyToPool(handle, queue, packet, batch->PacketLength, form);
        if (batch->Buffers[copied] == VEK_NO_TRANSMIT_BUFFER) break;
    }
    if (copied == batch->Packets) return VEK_SUCCESS;
    if (copied == 0) {
        return VekTraceFailure(
            VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_DESCRIPTORS,
            "Not enough buffers (%d) to transmit any of the requested packets (%d)\n", copied,
            batch->Packets);
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Not enough buffers (%d) to transmit all packets (%d).Only pakets that have "
                  "assigned buffer will be %s\n",
                  copied, batch->Packets,
                  form == LORVEX_FORM::INVERTED ? "transmitted" : "transmited");
    batch->Packets = copied;
    return VEK_SUCCESS;
}

void FillRing(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t queue,
              const BATCH& batch, uint32_t index, uint32_t count, LORVEX_FORM form) {
    for (uint32_t i = 0; i < count; ++i, index = _VekLorvexNextIndex(index, ring.transmit.count)) {
        const uint32_t packet = i % batch.Packets;
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Copying buffer offset %d to descriptor index %d for packetsize %d\n",
                      packet * batch.PacketLength, index, batch.PacketLength);
        const uint32_t buffer = batch.Buffers[packet];
        if (i >= batch.Packets) (void)_VekAddTransmitBufferReference(handle, buffer, queue);
        _VekLorvexReplaceBuffer(handle, queue, ring.transmit.buffer_indexes[index], buffer);
        _VekLorvexWriteSlot(ring, index,
                            LoadedDescriptor(ring, BusAddress(handle, buffer), batch.PacketLength),
                            form);
    }
}

// What waits on this queue for its first burst must not keep the next batch from a buffer.
void GiveWay(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    if (_VekCountFreeTransmitBuffers(handle) != 0 || ring == nullptr) return;
    _VekLorvexWithTxRings(handle, [&] { ring->transmit.unsent = 0; });
}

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
    _VekLorvexWriteSlot(*ring, index, LoadedDescriptor(*ring, address, length),
                        _VekLorvexFormOf(handle));
    ring->transmit.unsent = std::max(ring->transmit.unsent, index + 1);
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
    if (ring == nullptr || !HasRoom(handle, ring, queue, packet != nullptr, end_of_packet, form)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }

    *buffer = VEK_NO_TRANSMIT_BUFFER;
    if (!has_data) return VEK_SUCCESS;
    *buffer = CopyToPool(handle, queue, packet, length, form);
    if (*buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
    DescribeBuffer(handle, *buffer, length, form, posted);
    return VEK_SUCCESS;
}

void _VekLorvexPost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const LORVEX_DESCRIPTOR& descriptor,
                    uint32_t buffer) {
    _VekLorvexWithTxRings(handle, [&] {
        lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
        lorvex_transmit_state& state = ring->transmit;
        // The slot may hold a packet that was loaded and never sent.
        _VekLorvexReplaceBuffer(handle, queue, state.buffer_indexes[state.next_to_use], buffer);
        _VekLorvexWriteSlot(*ring, state.next_to_use, descriptor);
        TakeUnsent(state, 1);
        MoveTail(handle, ring, _VekLorvexNextIndex(state.next_to_use, state.count));
    });
}

VEK_STATUS _VekLorvexAwaitLastPost(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                   uint32_t polls, uint32_t queue, LORVEX_FORM form) {
    const uint32_t next = ring->transmit.next_to_use;
    const uint32_t last = _VekLorvexPreviousIndex(next, ring->transmit.count);
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, 1, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (UsesHeadWriteback(handle)) return ReadHead(handle, *ring) == next;
        return (_VekLorvexReadSlot(*ring, last, form).Word[3] & LORVEX_TX_DONE) != 0;
    });
    if (!done) return VEK_TRANSMIT_TIMEOUT;
    // For its buffers: this one's alone would hide those before it from a count by the head.
    uint32_t available = 0;
    return _VekLorvexCountFreeDescriptors(handle, queue, form, &available);
}

VEK_STATUS _VekLorvexCountFreeDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                          LORVEX_FORM form, uint32_t* count) {
    uint32_t available = 0;
    _VekLorvexWithTxRings(handle, [&] {
        const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
        if (ring == nullptr || ring->ring == nullptr) return;
        available = CountFree(handle, *ring, queue, LoadedPackets(ring->transmit), form);
        // With so few a packet may be refused.
        if (_VekCountFreeTransmitBuffers(handle) <= kNeededAtEndOfPacket) {
            ReclaimBuffers(handle, form);
        }
    });
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d TX resources available\n", available);
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = available;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexLoadRing(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                              uint32_t length, uint32_t packet_length, uint32_t* count,
                              LORVEX_FORM form, const char* file) {
    GiveWay(handle, queue);
    uint32_t available = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    if (UnloadRings(handle, 1)) {
        (void)VekGetTransmitResourceCountOnQueue(handle, queue, &available);
    }
    if (packet_length == 0 || packet_length > length || !FitsBuffer(handle, packet_length)) {
        return VEK_INVALID_PARAMETER;
    }
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    // Before the resources are judged: a dead controller may have left none.
    const uint32_t tail = ReadTail(handle, *ring);
    const uint32_t open = OpenDescriptors(handle, *ring, tail);
    if (open == 0) return VEK_HARDWARE_FAILURE;
    if (available == 0) return VEK_RESOURCE_UNAVAILABLE;

    const bool whole = *count == kWholeRing;
    *count = whole ? open : std::min({*count, available, open});
    if (*count == 0) return VEK_SUCCESS;
    BATCH batch = {static_cast<const uint8_t*>(data), packet_length,
                   std::min(length / packet_length, *count), nullptr};
    batch.Buffers = VekAllocate<uint32_t>(batch.Packets, file);
    if (batch.Buffers == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = CopyBatchToPool(handle, queue, form, &batch);
    if (status == VEK_SUCCESS) {
        _VekLorvexWithTxRings(handle, [&] {
            FillRing(handle, *ring, queue, batch, tail, *count, form);
            lorvex_transmit_state& state = ring->transmit;
            // No burst reaches the last descriptor of a whole ring.
            state.unsent = std::max(state.unsent, std::min(*count, open - 1));
            state.repeats |= whole;
        });
    }
    VekFreeMemory(batch.Buffers, file);
    return status;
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
    _VekLorvexWithTxRings(handle, [&] {
        lorvex_transmit_state& state = ring->transmit;
        // A tail that came to the head would send nothing, and lose what waits.
        *count = std::min({*count, open - 1, LoadedPackets(state)});
        TakeUnsent(state, *count);
        for (uint32_t i = 0; i < *count; ++i, index = _VekLorvexNextIndex(index, state.count)) {
            LORVEX_DESCRIPTOR descriptor = _VekLorvexReadSlot(*ring, index, form);
            descriptor.Word[3] &= ~LORVEX_TX_DONE;
            _VekLorvexWriteSlot(*ring, index, descriptor, form);
            CountInSoftware(handle, GetBits(descriptor.Word[2], LORVEX_TX_LENGTH));
        }
        MoveTail(handle, ring, index);
    });
    return VEK_SUCCESS;
}
