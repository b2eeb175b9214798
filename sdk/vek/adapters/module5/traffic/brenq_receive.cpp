/*
 * Takes received packets out of a queue's descriptor ring and turns the status that the controller
 * wrote back into the flags the caller sees. next_to_clean names the descriptor to look at. Once
 * its done bit is set, the descriptor is read and translated, its data copied out, and only then
 * is it rearmed, which moves next_to_clean on. Counting the waiting descriptors walks the same
 * done bits and moves nothing. No lock guards a ring here, so two threads must not work on one
 * queue at once.
 */
#include "module5/traffic/brenq_receive.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/traffic/brenq_ring_access.h"

namespace {

// As the controller writes a descriptor back. First quadword:
constexpr BIT_FIELD RX_HASH = Bits(63, 32);
constexpr BIT_FIELD RX_VLAN_TAG = Bits(31, 16);
// Second:
constexpr BIT_FIELD RX_LENGTH = Bits(63, 38);
constexpr BIT_FIELD RX_PACKET_TYPE = Bits(37, 30);
constexpr BIT_FIELD RX_ERRORS = Bits(26, 19);
constexpr BIT_FIELD RX_HASH_STATE = Bits(13, 12);
constexpr uint64_t kHashAndTypeValid = 3;
constexpr BIT_FIELD RX_HAS_VLAN_TAG = Bits(2, 2);
constexpr BIT_FIELD RX_END_OF_PACKET = Bits(1, 1);
constexpr BIT_FIELD RX_DONE = Bits(0, 0);
// Third:
constexpr BIT_FIELD RX_SECOND_VLAN_TAG = Bits(63, 48);
constexpr BIT_FIELD RX_HAS_SECOND_VLAN_TAG = Bits(0, 0);

// By the bit of RX_ERRORS.
constexpr uint32_t kErrorFlags[] = {
    BRENQ_RECEIVED_DAMAGED,         0x200000,  0x400000, BRENQ_RECEIVED_BAD_IP_CHECKSUM,
    BRENQ_RECEIVED_BAD_L4_CHECKSUM, 0x1000000,
};

constexpr struct {
    uint8_t Type;
    uint32_t Flags;
} kPacketTypes[] = {
    {23, 0x1000000},  // IPv4
    {26, 0x0800000},  // TCP over IPv4
    {89, 0x2800000},  // IPv6
    {92, 0x1800000},  // TCP over IPv6
};
constexpr uint32_t kOtherPacketType = 0x7800000;

constexpr uint32_t kEtherTypeOffset = 12;
constexpr uint8_t kLldpEtherType[] = {0x88, 0xCC};
// Each skipped LLDP frame uses up one of these. Behind four of them a packet still comes in the
// same call; behind five it waits for the next.
constexpr uint32_t kMostDescriptorsPerCall = 5;

uint32_t High(uint64_t value) { return static_cast<uint32_t>(value >> 32); }
uint32_t Low(uint64_t value) { return static_cast<uint32_t>(value); }

// The index is checked first because the read does not check it; a ring with no descriptors is
// therefore never read.
bool IsDone(const brenq_queue_ring& ring, uint32_t index) {
    return index < _VekBrenqRxDescriptorCount(ring) &&
           GetBits(_VekBrenqReadRxDescriptor(ring, index).Base.Second, RX_DONE) != 0;
}

uint32_t DescriptorBytes(const brenq_queue_ring& ring) {
    return _VekBrenqSlotsPerRxDescriptor(ring) * sizeof(BRENQ_SLOT);
}

// Errors count only on the last descriptor of a packet; before it the answer is 0. Bit n of the
// error field selects entry n of kErrorFlags: 0x0A has bits 1 and 3, so 0x200000 | 0x40 | 1 gives
// 0x200041. Bits 6 and 7 have no entry and are ignored.
uint32_t EndOfPacketFlags(uint64_t status) {
    if (GetBits(status, RX_END_OF_PACKET) == 0) return 0;
    uint32_t flags = BRENQ_RECEIVED_END_OF_PACKET;
    uint64_t errors = GetBits(status, RX_ERRORS);
    for (const uint32_t flag : kErrorFlags) {
        if ((errors & 1) != 0) flags |= flag;
        errors >>= 1;
    }
    return flags;
}

// Also stores the hash, whether or not the type has a row in the table. Unless both state bits are
// set, neither hash nor type is used and the earlier hash stays.
uint32_t _VekBrenqDecodeReceivePacketType(VEK_ADAPTER_HANDLE handle, const BRENQ_SLOT& descriptor) {
    if (GetBits(descriptor.Second, RX_HASH_STATE) != kHashAndTypeValid) return 0;
    // The threads of all receive queues share this word.
    __atomic_store_n(&handle->LastReceiveHash, Low(GetBits(descriptor.First, RX_HASH)),
                     __ATOMIC_RELAXED);
    for (const auto& row : kPacketTypes) {
        if (row.Type == GetBits(descriptor.Second, RX_PACKET_TYPE)) return row.Flags;
    }
    return kOtherPacketType;
}

uint32_t FlagsOf(VEK_ADAPTER_HANDLE handle, const BRENQ_RX_DESCRIPTOR& descriptor) {
    uint32_t flags = EndOfPacketFlags(descriptor.Base.Second);
    if (GetBits(descriptor.Base.Second, RX_HAS_VLAN_TAG) != 0) {
        const uint32_t tag = Low(GetBits(descriptor.Base.First, RX_VLAN_TAG));
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Vlan packet is identified.  VLAN Tag = 0x%04X\n",
                      tag);
        flags |= PutBits(0u, BRENQ_RECEIVED_VLAN_TAG, tag);
    }
    // The second tag wins. PutBits replaces all of bits 31 to 16, so the first tag and the error
    // flags up there are lost, while the low flags stay: 0x100001 with tag 0x0456 becomes
    // 0x04560001.
    if (GetBits(descriptor.Extension.First, RX_HAS_SECOND_VLAN_TAG) != 0) {
        const uint32_t tag = Low(GetBits(descriptor.Extension.First, RX_SECOND_VLAN_TAG));
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Vlan packet is identified.  VLAN Tag 2 = 0x%04X\n",
                      tag);
        flags = PutBits(flags, BRENQ_RECEIVED_VLAN_TAG, tag);
    }
    return flags | _VekBrenqDecodeReceivePacketType(handle, descriptor.Base);
}

// Answers the bytes copied.
uint32_t CopyPacket(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring,
                    const BRENQ_SLOT& descriptor, void* buffer, uint32_t room) {
    const uint32_t index = ring.receive.next_to_clean;
    const uint32_t slot = index * _VekBrenqSlotsPerRxDescriptor(ring);
    // The smallest limit holds: with room for 16384 bytes, a reported length of 16383 and a
    // MaxFrameSize of 12288, 12288 bytes are copied.
    const uint32_t length =
        std::min({room, Low(GetBits(descriptor.Second, RX_LENGTH)), handle->MaxFrameSize});
    VekKernelToUserMemcpy(buffer, ring.receive.buffers[slot], length);
    if (!VekIsTraceEnabled(VEK_TRACE_DESCRIPTORS)) return length;
    const uint64_t address = ring.receive.buffer_physicals[slot];
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Length of packet = %d\n", index, length);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Buffer Address: %08X'%08X\n", index, High(address),
                  Low(address));
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Raw Fields: %08X'%08X\n", index,
                  High(descriptor.Second), Low(descriptor.Second));
    return length;
}

bool IsLldp(const void* packet, uint32_t length) {
    return length >= kEtherTypeOffset + sizeof kLldpEtherType &&
           std::memcmp(static_cast<const uint8_t*>(packet) + kEtherTypeOffset, kLldpEtherType,
                       sizeof kLldpEtherType) == 0;
}

// The tail stays one behind, so that a full ring does not look like an empty one.
void _VekBrenqRearmReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index) {
    brenq_queue_ring& ring = *_VekBrenqRxQueue(handle, queue);
    const uint32_t slot = index * _VekBrenqSlotsPerRxDescriptor(ring);
    // The shadow ring keeps what the controller wrote, which the write below replaces in the ring
    // itself.
    const BRENQ_RX_DESCRIPTOR previous = _VekBrenqReadRxDescriptor(ring, index);
    std::memcpy(_VekBrenqShadowSlot(ring, slot), &previous, DescriptorBytes(ring));
    const uint64_t buffer = ring.receive.buffer_physicals[slot];
    // Second now holds the buffer address where the status was. An even address leaves RX_DONE,
    // its bit 0, clear, so the descriptor counts as empty until the controller writes it again.
    _VekBrenqWriteRxDescriptor(ring, index, {{buffer, buffer}, {}});
    // Written after the descriptor, so that the controller finds no stale one when it gets there.
    // In a ring of 64, index 63 sets the tail to 63 and next_to_clean to 0.
    brenq_write_register(_VekBrenqHw(handle), BRENQ_RX_TAIL(queue), index);
    ring.receive.next_to_clean = _VekBrenqNextIndex(index, _VekBrenqRxDescriptorCount(ring));
}

}  // namespace

VEK_STATUS _VekBrenqReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    void* buffer, uint32_t* length, uint32_t* flags,
                                                    void* descriptor) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%s (RX Queue = %d)\n", __func__, queue);
    const brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    const bool wants_data = buffer != nullptr && length != nullptr && *length != 0;

    for (uint32_t taken = 0; taken < kMostDescriptorsPerCall; ++taken) {
        const uint32_t index = ring->receive.next_to_clean;
        if (!IsDone(*ring, index)) {
            VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%s: Resource not available.  Queue = %X\n",
                          __func__, queue);
            VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Descriptor Physical:  %08X'%08X\n",
                          High(ring->ring_physical), Low(ring->ring_physical));
            break;
        }
        // Read anew: the copy that showed the done bit may have begun before the controller wrote.
        const BRENQ_RX_DESCRIPTOR written = _VekBrenqReadRxDescriptor(*ring, index);
        if (flags != nullptr) *flags = FlagsOf(handle, written);
        const uint32_t copied =
            wants_data ? CopyPacket(handle, *ring, written.Base, buffer, *length) : 0;
        if (descriptor != nullptr) std::memcpy(descriptor, &written, DescriptorBytes(*ring));
        // The data must be out by now, since this gives the buffer back to the controller. It also
        // advances the ring that `ring` points to, so the next turn sees the next descriptor.
        _VekBrenqRearmReceiveDescriptor(handle, queue, index);
        // *length is still untouched here, so the next frame gets the caller's whole room. Without
        // data `copied` is 0, the check fails even for a null buffer, and an LLDP frame counts
        // like any other.
        if (IsLldp(buffer, copied)) continue;
        if (wants_data) *length = copied;
        return VEK_SUCCESS;
    }
    return VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS _VekBrenqReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                uint32_t* length, uint32_t* flags) {
    return VekReceiveDataAndDescriptorOnQueue(handle, queue, buffer, length, flags, nullptr);
}

// Counts up to the first descriptor that is not done and wraps at the end: from 62 in a ring of 64
// it looks at 62, 63, 0 and so on. These are descriptors, not packets, and LLDP frames are among
// them.
VEK_STATUS _VekBrenqGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count) {
    brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t descriptors = _VekBrenqRxDescriptorCount(*ring);
    uint32_t ready = 0;
    while (ready < descriptors &&
           IsDone(*ring, (ring->receive.next_to_clean + ready) % descriptors))
        ++ready;
    *count = ring->receive.ready_count = ready;
    return VEK_SUCCESS;
}
