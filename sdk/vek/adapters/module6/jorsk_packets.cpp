#include "module6/jorsk_packets.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_offloads.h"
#include "storage/image_helpers.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"
#include "traffic/transmit_buffers.h"

namespace {

// The caller's transmit flags.
constexpr BIT_FIELD SEND_VLAN_TAG = Bits(31, 16);
constexpr BIT_FIELD SEND_WITHOUT_CHECKSUMS = Bits(4, 4);
constexpr BIT_FIELD SEND_WITH_VLAN = Bits(2, 2);

// Its receive flags; the tag lies over the others.
constexpr BIT_FIELD RECEIVED_VLAN_TAG = Bits(31, 16);
constexpr BIT_FIELD RECEIVED_RSS_TYPE = Bits(26, 23);

constexpr struct {
    uint16_t AnyOfStatus;
    uint32_t Flag;
} kReceiveFlags[] = {
    {0x0002, 0x00'0001},                                            // end of packet
    {0x0400, 0x40'0000}, {0x2000, 0x10'0000}, {0x4800, 0x00'0020},  // a transport checksum is wrong
    {0x9000, 0x00'0040},                                            // an IP checksum is wrong
};

constexpr VEK_CAPABILITY_MASK kOffloadsInDescriptor =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_TSO | VEK_CAPABILITY_RSC;

constexpr uint32_t kFreeForLastDescriptor = 3;  // any other one needs one more
constexpr uint32_t kSmallestFrame = 15;
constexpr uint32_t kCompletionPauseUs = 1;
constexpr VEK_DEBUG_MASK kTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

uint32_t High(uint64_t word) { return static_cast<uint32_t>(word >> 32); }
uint32_t Low(uint64_t word) { return static_cast<uint32_t>(word); }

template <typename Queue>
uint32_t After(const Queue& ring, uint32_t index) {
    return index + 1 < ring.DescriptorCount ? index + 1 : 0;
}

template <typename Queue>
uint32_t Before(const Queue& ring, uint32_t index) {
    return (index != 0 ? index : ring.DescriptorCount) - 1;
}

// From the tail forward to the head; the whole ring when they are equal.
uint32_t TailToHead(uint32_t head, uint32_t tail, uint32_t count) {
    return tail < head ? head - tail : count + head - tail;
}

// ---- Transmit rings

VEK_JORSK_TX_QUEUE& TxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return JorskOf(handle)->TxQueues[queue];
}

bool IsSetUp(const VEK_JORSK_TX_QUEUE& ring) { return ring.TailRegister != 0; }

VEK_STATUS CheckRing(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                     const char* function = __builtin_FUNCTION()) {
    if (queue < JorskOf(handle)->TxQueueCount && TxQueue(handle, queue).Ring != nullptr) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_TRANSMIT,
                           "%s: ERROR: no descriptors allocated for Queue %d\n", function, queue);
}

VEK_JORSK_TX_DESCRIPTOR Fetch(const VEK_JORSK_TX_QUEUE& ring, uint32_t index) {
    VEK_JORSK_TX_DESCRIPTOR descriptor = {};
    _VekReadDescriptor(&ring.Ring[index], &descriptor, JORSK_COPY_16_BYTES, 0);
    return descriptor;
}

void Put(VEK_JORSK_TX_QUEUE& ring, uint32_t index, const VEK_JORSK_TX_DESCRIPTOR& descriptor) {
    _VekWriteDescriptor(&ring.Ring[index], &descriptor, JORSK_COPY_16_BYTES, 0);
}

bool IsInFlight(const VEK_JORSK_TX_DESCRIPTOR& descriptor) {
    const bool used = (descriptor.Address | descriptor.Length | descriptor.Flags) != 0;
    return used && !GetBits(descriptor.Flags, JORSK_TX_FLAGS_DONE);
}

void AddFrameTag(VEK_ADAPTER_HANDLE handle, VEK_JORSK_TX_DESCRIPTOR* descriptor) {
    if (handle->FramesTagged != 1) return;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Setting FTAG bit in TX descriptor\n");
    descriptor->Flags = PutBits(descriptor->Flags, JORSK_TX_FLAGS_FRAME_TAG, 1);
}

void Advance(VEK_JORSK_TX_QUEUE& ring) {
    ring.NextToUse = After(ring, ring.NextToUse);
    if (ring.LoadedCount != 0) --ring.LoadedCount;
}

// The last `count` descriptors are loaded ones again. The device was not told of them, so they
// would be in flight for good.
void TakeBack(VEK_JORSK_TX_QUEUE& ring, uint32_t count) {
    for (; count != 0; --count, ++ring.LoadedCount) {
        ring.NextToUse = Before(ring, ring.NextToUse);
        VEK_JORSK_TX_DESCRIPTOR descriptor = Fetch(ring, ring.NextToUse);
        descriptor.Flags = PutBits(descriptor.Flags, JORSK_TX_FLAGS_DONE, 1);
        Put(ring, ring.NextToUse, descriptor);
    }
}

// All that moves a ring on or gives its buffers back: it may meet a queue in need of buffers, which
// looks at every ring.
template <typename Work>
auto WithRings(VEK_ADAPTER_HANDLE handle, Work work) {
    const SPIN_LOCK_HELD held(&JorskOf(handle)->TxRingsLock);
    return work();
}

// ---- Free descriptors

// From next to use up to the first one in flight, which is then in *in_flight.
uint32_t CountCleanDescriptors(const VEK_JORSK_TX_QUEUE& ring, VEK_JORSK_TX_DESCRIPTOR* in_flight) {
    uint32_t clean = 0;
    for (uint32_t i = ring.NextToUse; clean < ring.DescriptorCount; i = After(ring, i), ++clean) {
        *in_flight = Fetch(ring, i);
        if (IsInFlight(*in_flight)) break;
    }
    return clean;
}

uint32_t IndexAhead(const VEK_JORSK_TX_QUEUE& ring, uint32_t ahead) {
    const uint32_t index = ring.NextToUse + ahead;
    return index < ring.DescriptorCount ? index : index - ring.DescriptorCount;
}

uint32_t CleanByDescriptors(const VEK_JORSK_TX_QUEUE& ring) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    VEK_JORSK_TX_DESCRIPTOR busy = {};
    const uint32_t clean = CountCleanDescriptors(ring, &busy);
    if (clean < ring.DescriptorCount) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Desc index %d not clean, TX resources available: %d, 0x%08x'0x%08x "
                      "0x%08x'0x%08x\n",
                      IndexAhead(ring, clean), clean, High(busy.Address), Low(busy.Address),
                      busy.Flags, busy.Length);
    }
    return clean;
}

VEK_STATUS CleanByHead(const VEK_JORSK_TX_QUEUE& ring, uint32_t head, uint32_t* clean) {
    const uint32_t count = ring.DescriptorCount;
    if (head >= count) {
        return VekTraceFailure(
            VEK_HEAD_WRITEBACK_FAILED, VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", head,
            count);
    }
    const uint32_t tail = ring.NextToUse;
    *clean = TailToHead(head, tail, count);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                  tail < head ? "Head > Tail" : "Tail >= Head", tail, head, count, *clean - 1);
    return VEK_SUCCESS;
}

// What a burst can send, from next to use on. A ring that was loaded whole stays so: what is sent
// in it takes the place of a loaded packet.
uint32_t LoadedPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    return JorskOf(handle)->TxRingRepeats[queue] ? ring.DescriptorCount : ring.LoadedCount;
}

// The `kept` descriptors from next to use on count as free, but keep their buffers.
VEK_STATUS Reclaim(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t kept, uint32_t* free) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    // In push mode head and tail know nothing of what is in flight.
    const uint32_t method =
        handle->TransmitMode == JORSK_PULL_MODE ? handle->TransmitResourceMethod : 0;
    VEK_STATUS status = VEK_SUCCESS;
    uint32_t clean = 0;
    if (method == JORSK_METHOD_HEAD_AND_TAIL) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head/Tail position for TX resource count\n");
        status = CleanByHead(ring, _VekReadRingRegister(handle, JORSK_TX_HEAD(queue)), &clean);
    } else if (method == JORSK_METHOD_HEAD_WRITEBACK) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Using Head-Writeback to calculate TX resource count\n");
        status = CleanByHead(ring, _VekReadWrittenHead(ring.HeadWriteback), &clean);
    } else {
        clean = CleanByDescriptors(ring);
    }
    for (uint32_t ahead = kept; ahead < clean; ++ahead) {
        JorskReleaseSlot(handle, queue, IndexAhead(ring, ahead));
    }
    *free = clean != 0 ? clean - 1 : 0;
    return status;
}

// A queue gives its buffers back only when it is counted, which may not happen again. A ring that
// is sent again and again loses them here after its first time, so that other queues can send at
// all.
void ReclaimFromAll(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; queue < JorskOf(handle)->TxQueueCount; ++queue) {
        const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
        uint32_t unused = 0;
        if (IsSetUp(ring)) (void)Reclaim(handle, queue, ring.LoadedCount, &unused);
    }
}

// ---- Sending

// Loaded packets keep their buffers until somebody sends them, which may never happen. When nothing
// in flight will bring a buffer back, up to `queues` behind this one are unloaded, until `wanted`
// buffers are free. The next one was loaded first when the queues took turns.
void Unload(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t queues, uint32_t wanted) {
    ReclaimFromAll(handle);
    VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    for (uint32_t other = 0; other < jorsk->TxQueueCount; ++other) {
        const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, other);
        for (uint32_t n = ring.LoadedCount; IsSetUp(ring) && n < ring.DescriptorCount; ++n) {
            if (ring.BufferSlots[IndexAhead(ring, n)] != VEK_NO_TRANSMIT_BUFFER) return;
        }
    }
    for (uint32_t n = 1; n <= queues && _VekCountFreeTransmitBuffers(handle) < wanted; ++n) {
        const uint32_t other = (queue + n) % jorsk->TxQueueCount;
        VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, other);
        if (ring.LoadedCount == 0) continue;
        for (; ring.LoadedCount != 0; --ring.LoadedCount) {
            JorskReleaseSlot(handle, other, IndexAhead(ring, ring.LoadedCount - 1));
        }
        jorsk->TxRingRepeats[other] = 0;
    }
}

// A buffer of the pool with the packet in it, or VEK_NO_TRANSMIT_BUFFER.
uint32_t CopyToBuffer(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                      uint32_t length) {
    uint32_t buffer = _VekGetFreeTransmitBuffer(handle, queue);
    if (buffer == VEK_NO_TRANSMIT_BUFFER) {
        Unload(handle, queue, JorskOf(handle)->TxQueueCount - 1, 1);
        buffer = _VekGetFreeTransmitBuffer(handle, queue);
    }
    if (buffer != VEK_NO_TRANSMIT_BUFFER) {
        VekUserToKernelMemcpy(handle->TransmitBuffers.Entries[buffer].Address, packet, length);
    }
    return buffer;
}

VEK_STATUS Place(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
                 VEK_JORSK_TX_DESCRIPTOR* descriptor) {
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    const uint32_t index = ring.NextToUse;
    if (packet != nullptr) {
        if (length > handle->TransmitBuffers.BufferSize) return VEK_INVALID_PARAMETER;
        const uint32_t buffer = CopyToBuffer(handle, queue, packet, length);
        if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
        JorskReleaseSlot(handle, queue, index);
        ring.BufferSlots[index] = buffer;
        descriptor->Address = handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
        descriptor->Length = PutBits(descriptor->Length, JORSK_TX_LENGTH_BYTES, length);
        AddFrameTag(handle, descriptor);
        descriptor->Flags = PutBits(descriptor->Flags, JORSK_TX_FLAGS_DONE, 0);
    }
    Put(ring, index, *descriptor);
    Advance(ring);
    return VEK_SUCCESS;
}

VEK_STATUS Send(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet, uint32_t length,
                VEK_JORSK_TX_DESCRIPTOR* descriptor) {
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    const uint32_t needed =
        kFreeForLastDescriptor + !GetBits(descriptor->Flags, JORSK_TX_FLAGS_LAST);
    const auto has_room = [&] {
        ring.FreeCount = 0;
        (void)_VekGetTransmitResourceCountOnQueue(handle, queue, &ring.FreeCount);
        return ring.FreeCount >= needed;
    };
    bool ready = has_room();
    if (!ready && IsSetUp(ring) && _VekCountFreeTransmitBuffers(handle) < needed) {
        WithRings(handle,
                  [&] { Unload(handle, queue, JorskOf(handle)->TxQueueCount, UINT32_MAX); });
        ready = has_room();
    }
    if (!ready || !IsSetUp(ring)) return VEK_RESOURCE_UNAVAILABLE;

    const uint32_t index = ring.NextToUse;
    const bool pushes = handle->TransmitMode != JORSK_PULL_MODE;
    return WithRings(handle, [&] {
        VEK_STATUS status = Place(handle, queue, packet, length, descriptor);
        if (status != VEK_SUCCESS) return status;
        status = pushes ? _VekJorskPushTransmitDescriptor(handle, queue, index, *descriptor)
                        : VekWriteMacRegister32(handle, ring.TailRegister, ring.NextToUse);
        if (status == VEK_SUCCESS) return status;
        TakeBack(ring, 1);
        if (pushes) Advance(ring);  // the window may have ended, and begins again with the ring
        return status;
    });
}

// ---- Bursts

// How many descriptors from next to use may be overwritten.
uint32_t RoomToLoad(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    uint32_t free = 0;
    if (VekGetTransmitResourceCountOnQueue(handle, queue, &free) != VEK_SUCCESS || !IsSetUp(ring)) {
        return 0;
    }
    // Head and tail alone know nothing of what was pushed, and one of them may have been misread.
    VEK_JORSK_TX_DESCRIPTOR busy = {};
    return std::min(free, CountCleanDescriptors(ring, &busy));
}

struct BURST {
    const uint8_t* Data;
    uint32_t PacketLength;
    uint32_t Packets;
    uint32_t Descriptors;  // no fewer than packets
    bool ForWholeRing;
};

// `buffers` has room for an entry for each packet.
VEK_STATUS Load(VEK_ADAPTER_HANDLE handle, uint32_t queue, const BURST& burst, uint32_t* buffers) {
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    uint8_t& repeats = JorskOf(handle)->TxRingRepeats[queue];
    uint32_t replaced = burst.Descriptors;
    // The rest of a ring that was loaded whole stays: each descriptor can get a packet of its own.
    if (!repeats) replaced = std::max(replaced, std::exchange(ring.LoadedCount, 0));
    for (uint32_t n = 0; n < replaced; ++n) {
        JorskReleaseSlot(handle, queue, IndexAhead(ring, n));
    }
    uint32_t packets = 0;
    for (; packets < burst.Packets; ++packets) {
        buffers[packets] = CopyToBuffer(handle, queue, burst.Data + packets * burst.PacketLength,
                                        burst.PacketLength);
        if (buffers[packets] == VEK_NO_TRANSMIT_BUFFER) break;
    }
    if (packets == 0) {
        return VekTraceFailure(
            VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_TRANSMIT,
            "Not enough buffers (%d) to transmit any of the requested packets (%d)\n", packets,
            burst.Packets);
    }
    if (packets < burst.Packets) {
        VekDebugPrint(VEK_TRACE_TRANSMIT,
                      "Not enough buffers (%d) to transmit all packets (%d).Only pakets that have "
                      "assigned buffer will be transmitted\n",
                      packets, burst.Packets);
    }

    VEK_JORSK_TX_DESCRIPTOR descriptor = {0, burst.PacketLength,
                                          PutBits(JORSK_TX_FLAGS_USUAL, JORSK_TX_FLAGS_DONE, 1)};
    AddFrameTag(handle, &descriptor);
    for (uint32_t n = 0; n < burst.Descriptors; ++n) {
        const uint32_t index = IndexAhead(ring, n);
        const uint32_t buffer = buffers[n % packets];
        VekDebugPrint(VEK_TRACE_TRANSMIT,
                      "Copying buffer offset %d to descriptor index %d for packetsize %d\n",
                      n % packets * burst.PacketLength, index, burst.PacketLength);
        if (n >= packets) (void)_VekAddTransmitBufferReference(handle, buffer, queue);
        ring.BufferSlots[index] = buffer;
        descriptor.Address = handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
        Put(ring, index, descriptor);
    }
    // No burst reaches the last descriptor of a whole ring.
    ring.LoadedCount = std::max(ring.LoadedCount, burst.Descriptors - burst.ForWholeRing);
    repeats |= burst.ForWholeRing;
    return VEK_SUCCESS;
}

// The descriptor at next to use; one that cannot be pushed stays as it was.
VEK_STATUS HandOver(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t number) {
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    const uint32_t index = ring.NextToUse;
    const VEK_JORSK_TX_DESCRIPTOR loaded = Fetch(ring, index);
    VEK_JORSK_TX_DESCRIPTOR descriptor = loaded;
    descriptor.Flags = PutBits(descriptor.Flags, JORSK_TX_FLAGS_DONE, 0);
    if (handle->FramesTagged == 1) {
        descriptor.Flags = PutBits(descriptor.Flags, JORSK_TX_FLAGS_FRAME_TAG, 1);
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Setting TX descriptor to: 0x%08x'%08x (Queue=%4d, Packet=%4d)\n",
                  descriptor.Flags, descriptor.Length, queue, number);
    Put(ring, index, descriptor);
    if (handle->TransmitMode == JORSK_PUSH_MODE) {
        const VEK_STATUS status = _VekJorskPushTransmitDescriptor(handle, queue, index, descriptor);
        if (status != VEK_SUCCESS) {
            Put(ring, index, loaded);
            return status;
        }
    }
    Advance(ring);
    return VEK_SUCCESS;
}

// ---- Receive rings

VEK_JORSK_RX_DESCRIPTOR Fetch(const VEK_JORSK_RX_QUEUE& ring, uint32_t index) {
    VEK_JORSK_RX_DESCRIPTOR descriptor = {};
    _VekReadDescriptor(&ring.Ring[index], &descriptor, JORSK_COPY_32_BYTES, 0);
    return descriptor;
}

// The rest of a descriptor counts only when it is read after this said yes.
bool IsReceived(const VEK_JORSK_RX_QUEUE& ring, uint32_t index) {
    return ring.TailRegister != 0 && GetBits(Fetch(ring, index).Status, JORSK_RX_STATUS_DONE);
}

void TraceReceived(const VEK_JORSK_RX_QUEUE& ring, const VEK_JORSK_RX_DESCRIPTOR& descriptor) {
    if (!VekIsTraceEnabled(VEK_TRACE_DESCRIPTORS)) return;
    uint64_t words[4];
    std::memcpy(words, &descriptor, sizeof words);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Descriptor index: %02d: at [0x%08x]: %08x'%08x|%08x'%08x|%08x'%08x|%08x'%08x\n",
                  ring.NextToClean, Low(reinterpret_cast<uintptr_t>(&ring.Ring[ring.NextToClean])),
                  High(words[0]), Low(words[0]), High(words[1]), Low(words[1]), High(words[2]),
                  Low(words[2]), High(words[3]), Low(words[3]));
    VekDebugPrint(
        VEK_TRACE_DESCRIPTORS,
        "RX descriptor: status = 0x%04x, packet length = %d, hdr length = %d, small = %d\n",
        descriptor.Status, descriptor.Length, GetBits(descriptor.Header, JORSK_RX_HEADER_LENGTH),
        GetBits(descriptor.Header, JORSK_RX_HEADER_SMALL));
}

uint32_t FlagsOf(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                 const VEK_JORSK_RX_DESCRIPTOR& descriptor) {
    uint32_t flags = 0;
    if (GetBits(descriptor.Status, JORSK_RX_STATUS_LAST)) {
        for (const auto& row : kReceiveFlags) {
            if (descriptor.Status & row.AnyOfStatus) flags |= row.Flag;
        }
        (void)_VekJorskGetRssInfoFromDescriptor(handle, queue, descriptor, &flags);
    }
    if (descriptor.Vlan != 0) {
        VekDebugPrint(VEK_TRACE_RECEIVE, "Vlan packet is identified.  VLAN Tag = 0x%04X\n",
                      descriptor.Vlan);
    }
    return flags | PutBits(0u, RECEIVED_VLAN_TAG, descriptor.Vlan);
}

// Gives the number of bytes copied.
uint32_t CopyReceived(VEK_ADAPTER_HANDLE handle, const VEK_JORSK_RX_QUEUE& ring,
                      const VEK_JORSK_RX_DESCRIPTOR& descriptor, void* buffer, uint32_t room) {
    const uint32_t index = ring.NextToClean;
    const bool small = GetBits(descriptor.Header, JORSK_RX_HEADER_SMALL);
    const uint32_t received =
        small ? GetBits(descriptor.Header, JORSK_RX_HEADER_LENGTH) : descriptor.Length;
    const uint32_t length = std::min({room, received, handle->MaxFrameSize});
    VekKernelToUserMemcpy(buffer, ring.Buffers[index], length);

    VekDebugPrint(VEK_TRACE_RECEIVE, "%d) Length of the %spacket = %d\n", index,
                  small ? "small " : "", length);
    if (!small && (received > VEK_JORSK_LARGEST_FRAME || received < kSmallestFrame)) {
        VekDebugPrint(VEK_TRACE_RECEIVE, "Error: too %s packet received (length = %d)\n",
                      received < kSmallestFrame ? "small" : "large", received);
    }
    VekDebugPrint(VEK_TRACE_RECEIVE, "%d) Buffer Address: %08X\n", index,
                  Low(reinterpret_cast<uintptr_t>(ring.Buffers[index])));
    return length;
}

}  // namespace

// ---- Single packets

VEK_STATUS _VekJorskTransmitDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        const void* packet, uint32_t length, uint32_t* flags) {
    VekTraceEntry();
    if (queue >= JorskOf(handle)->TxQueueCount) return VEK_RESOURCE_UNAVAILABLE;
    VEK_JORSK_TX_DESCRIPTOR descriptor = {0, 0, JORSK_TX_FLAGS_USUAL};
    const uint32_t wishes = flags != nullptr ? *flags : 0;
    if (GetBits(wishes, SEND_WITH_VLAN)) {
        descriptor.Length = PutBits(0u, JORSK_TX_LENGTH_VLAN, GetBits(wishes, SEND_VLAN_TAG));
    }
    if (GetBits(wishes, SEND_WITHOUT_CHECKSUMS)) {
        descriptor.Flags = PutBits(descriptor.Flags, JORSK_TX_FLAGS_CHECKSUM, 0);
    }
    if ((handle->EnabledOffloads & kOffloadsInDescriptor) && handle->Configuration.Packet != 0) {
        const VEK_STATUS status = _VekJorskSetupChecksumOffloadContext(handle, queue, &descriptor);
        if (status != VEK_SUCCESS) return status;
    }
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, &descriptor);
}

VEK_STATUS _VekJorskTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     const void* packet, uint32_t length,
                                                     uint32_t* flags, void* descriptor) {
    VekTraceEntry();
    if (descriptor == nullptr) return VEK_INVALID_PARAMETER;
    if (queue >= JorskOf(handle)->TxQueueCount) return VEK_RESOURCE_UNAVAILABLE;
    VEK_JORSK_TX_DESCRIPTOR aligned;
    std::memcpy(&aligned, descriptor, sizeof aligned);
    const VEK_STATUS status = Send(handle, queue, packet, length, &aligned);
    std::memcpy(descriptor, &aligned, sizeof aligned);
    return status;
}

VEK_STATUS _VekJorskTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* descriptor) {
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, nullptr, 0, nullptr, descriptor);
}

VEK_STATUS _VekJorskTransmitDataOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  const void* packet, uint32_t length,
                                                  uint32_t polls, uint32_t* flags) {
    const VEK_STATUS status = _VekJorskTransmitDataOnQueue(handle, queue, packet, length, flags);
    if (status != VEK_SUCCESS) return status;
    return _VekJorskWaitForTransmitCompletion(handle, TxQueue(handle, queue), polls, queue);
}

VEK_STATUS _VekJorskTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                               uint32_t queue, const void* packet,
                                                               uint32_t length, uint32_t polls,
                                                               uint32_t* flags, void* descriptor) {
    const VEK_STATUS status =
        _VekJorskTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, descriptor);
    if (status != VEK_SUCCESS) return status;
    return _VekJorskWaitForTransmitCompletion(handle, TxQueue(handle, queue), polls, queue);
}

VEK_STATUS _VekJorskPushTransmitDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t index,
                                           const VEK_JORSK_TX_DESCRIPTOR& descriptor) {
    if (index >= JORSK_PUSH_DESCRIPTORS) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, kTraffic,
                               "Error: Descriptor index too large in push mode (%d).\n", index);
    }
    uint32_t reg = JORSK_TX_PUSH_WINDOW(queue, index);
    for (const uint32_t word :
         {Low(descriptor.Address), High(descriptor.Address), descriptor.Length, descriptor.Flags}) {
        const VEK_STATUS status = VekWriteMacRegister32(handle, reg++, word);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskWaitForTransmitCompletion(VEK_ADAPTER_HANDLE handle,
                                              const VEK_JORSK_TX_QUEUE& ring, uint32_t polls,
                                              uint32_t queue) {
    const uint32_t last = Before(ring, ring.NextToUse);
    // What is pushed moves neither head nor tail.
    const bool by_head = handle->TransmitMode == JORSK_PULL_MODE &&
                         handle->TransmitResourceMethod == JORSK_METHOD_HEAD_WRITEBACK;
    const bool sent = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, polls, kCompletionPauseUs, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (by_head) return _VekReadWrittenHead(ring.HeadWriteback) == ring.NextToUse;
        return GetBits(Fetch(ring, last).Flags, JORSK_TX_FLAGS_DONE) != 0;
    });
    return sent ? VEK_SUCCESS : VEK_TRANSMIT_TIMEOUT;
}

// ---- Bursts

VEK_STATUS _VekJorskLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count) {
    VekTraceEntry();
    const uint32_t packets = length / packet_length;
    if (packets == 0) return VEK_INVALID_PARAMETER;
    const uint32_t room = RoomToLoad(handle, queue);
    if (room == 0) return VEK_RESOURCE_UNAVAILABLE;
    const bool for_whole_ring = *count >= TxQueue(handle, queue).DescriptorCount;
    *count = std::min(*count, room);
    if (*count == 0) return VEK_SUCCESS;

    const BURST burst = {static_cast<const uint8_t*>(data), packet_length,
                         std::min(packets, *count), *count, for_whole_ring};
    return WithScratch<uint32_t>(burst.Packets, [&](uint32_t* buffers) {
        return WithRings(handle, [&] { return Load(handle, queue, burst, buffers); });
    });
}

VEK_STATUS _VekJorskTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count) {
    VekTraceEntry();
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    VEK_STATUS status = VEK_SUCCESS;
    uint32_t free = 0;
    if (data != nullptr) {
        status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Packet Count from VekLoadPackets = %d\n", *count);
        if (status != VEK_SUCCESS) return status;
        // A tail that reaches the head makes the ring look empty.
        free = std::max(RoomToLoad(handle, queue), 1u) - 1;
    } else {
        status = VekGetTransmitDescriptorCountOnQueue(handle, queue, &free);
        if (status == VEK_SUCCESS && !IsSetUp(ring)) status = VEK_RESOURCE_UNAVAILABLE;
        VekDebugPrint(VEK_TRACE_TRANSMIT, "TX Packet Count = %d\n", std::min(*count, free));
    }

    const uint32_t room = std::min(*count, free);
    *count = 0;
    if (status != VEK_SUCCESS) return status;
    // Until the tail is written, head and tail make the burst look sent.
    return WithRings(handle, [&] {
        const uint32_t wanted = std::min(room, LoadedPackets(handle, queue));
        for (; *count < wanted; ++*count) {
            const VEK_STATUS handed_over = HandOver(handle, queue, *count + 1);
            if (handed_over != VEK_SUCCESS) return handed_over;
        }
        if (handle->TransmitMode != JORSK_PULL_MODE) return VEK_SUCCESS;
        const VEK_STATUS moved = VekWriteMacRegister32(handle, ring.TailRegister, ring.NextToUse);
        if (moved == VEK_SUCCESS) return moved;
        TakeBack(ring, *count);
        *count = 0;
        return moved;
    });
}

// ---- Counting

VEK_STATUS _VekJorskGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Entering %s: (TX Queue = %X)\n", __func__, queue);
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    VEK_STATUS status = CheckRing(handle, queue);
    if (status != VEK_SUCCESS) return status;

    status = WithRings(handle, [&] {
        const VEK_STATUS counted = Reclaim(handle, queue, LoadedPackets(handle, queue), count);
        // With so few a packet may be refused.
        if (_VekCountFreeTransmitBuffers(handle) <= kFreeForLastDescriptor) {
            ReclaimFromAll(handle);
        }
        return counted;
    });
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d TX resources available\n", *count);
    return status;
}

VEK_STATUS _VekJorskGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    uint32_t* count) {
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    const VEK_STATUS status = CheckRing(handle, queue);
    if (status != VEK_SUCCESS) return status;

    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    if (handle->TransmitResourceMethod != JORSK_METHOD_DESCRIPTOR_WRITEBACK) {
        const uint32_t tail = jorsk_read(_VekJorskHw(handle), JORSK_TX_TAIL(queue));
        const uint32_t head = jorsk_read(_VekJorskHw(handle), JORSK_TX_HEAD(queue));
        *count = TailToHead(head, tail, ring.DescriptorCount);
        return VEK_SUCCESS;
    }
    VEK_JORSK_TX_DESCRIPTOR busy = {};
    *count = CountCleanDescriptors(ring, &busy);
    if (*count < ring.DescriptorCount) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Desc index %d not clean, TX resources available: %d\n",
                      IndexAhead(ring, *count), *count);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count) {
    if (count == nullptr || queue >= JorskOf(handle)->RxQueueCount) return VEK_INVALID_PARAMETER;
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    const uint32_t method = handle->ReceiveResourceMethod;
    uint32_t ready = 0;
    if (method != JORSK_METHOD_DEFAULT && method != JORSK_METHOD_HEAD_AND_TAIL) {
        for (uint32_t i = ring.NextToClean; ready < ring.DescriptorCount && IsReceived(ring, i);
             i = After(ring, i)) {
            ++ready;
        }
    } else if (ring.TailRegister != 0) {
        const uint32_t head = jorsk_read(_VekJorskHw(handle), ring.HeadRegister);
        const uint32_t tail = jorsk_read(_VekJorskHw(handle), ring.TailRegister);
        ready = TailToHead(head, tail, ring.DescriptorCount);
    }
    *count = ring.ReadyCount = ready;
    return VEK_SUCCESS;
}

// ---- Receiving

VEK_STATUS _VekJorskReceiveDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                       uint32_t* length, uint32_t* flags) {
    VekTraceEntry();
    return VekReceiveDataAndDescriptorOnQueue(handle, queue, buffer, length, flags, nullptr);
}

VEK_STATUS _VekJorskReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    void* buffer, uint32_t* length, uint32_t* flags,
                                                    void* descriptor) {
    if (queue >= JorskOf(handle)->RxQueueCount) return VEK_RESOURCE_UNAVAILABLE;
    const VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    if (!IsReceived(ring, ring.NextToClean)) {
        return VekTraceFailure(
            VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_RECEIVE,
            "%s: Resource not available (Queue = %d). Descriptor Physical:  %08X'%08X\n", __func__,
            queue, High(ring.RingPhysicalAddress), Low(ring.RingPhysicalAddress));
    }
    const VEK_JORSK_RX_DESCRIPTOR received = Fetch(ring, ring.NextToClean);
    TraceReceived(ring, received);
    if (flags != nullptr) *flags = FlagsOf(handle, queue, received);
    if (buffer != nullptr && length != nullptr && *length != 0) {
        *length = CopyReceived(handle, ring, received, buffer, *length);
    }
    if (descriptor != nullptr) std::memcpy(descriptor, &received, sizeof received);
    (void)_VekJorskReturnReceiveDescriptor(handle, queue, ring.NextToClean);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            uint32_t index) {
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    ring.Shadow[index] = Fetch(ring, index);
    JorskArmReceiveDescriptor(ring, index);
    const VEK_STATUS status = VekWriteMacRegister32(handle, ring.TailRegister, index);
    ring.NextToClean = After(ring, index);
    return status;
}

VEK_STATUS _VekJorskGetRssInfoFromDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             const VEK_JORSK_RX_DESCRIPTOR& descriptor,
                                             uint32_t* flags) {
    const uint32_t type = GetBits(descriptor.Kind, JORSK_RX_KIND_RSS);
    if (type == 0) return VEK_NOT_ENABLED;
    *flags |= PutBits(0u, RECEIVED_RSS_TYPE, type);
    handle->LastReceiveHash = descriptor.Hash;
    return VEK_SUCCESS;
}

// ---- The rest

uint32_t _VekJorskGetMaxFrameSize(VEK_ADAPTER_HANDLE handle) {
    // A sending thread asks for it while a receiving one reads it.
    const uint32_t size = JorskBufferSize();
    if (handle->MaxFrameSize != size) handle->MaxFrameSize = size;
    return size;
}

uint32_t _VekJorskGetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY | kTraffic, "Entering ***EMPTY*** %s\n", __func__);
    return 0;
}

VEK_STATUS _VekJorskSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekDebugPrint(VEK_TRACE_ENTRY | kTraffic, "Entering ***EMPTY*** %s\n", __func__);
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekJorskWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                        const uint8_t* address) {
    return VEK_NOT_IMPLEMENTED;
}
