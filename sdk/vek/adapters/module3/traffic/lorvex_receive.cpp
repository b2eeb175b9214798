/*
 * Takes packets out of a receive ring one descriptor at a time and hands each slot back to the
 * controller. A receive call reads the slot at next_to_clean, decodes its status into a
 * LORVEX_RECEIVED, copies the buffer and only then returns the slot. The position next_to_clean is
 * what the steps share: reading, copying and counting leave it alone, and rearming a slot moves it
 * on. Legacy and advanced descriptors keep status and length in swapped words, so each access goes
 * by the ring's descriptor type.
 */
#include "module3/traffic/lorvex_receive.h"

#include <cstring>

#include "module3/traffic/lorvex_offload_descriptors.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/virtual/lorvex_virtual_rings.h"

namespace {

// The status is word 3 of a legacy descriptor and word 2 of an advanced one, the length the other.
constexpr BIT_FIELD LEGACY_TAG = Bits(31, 16);
// Eight bits wide in both layouts, which keeps the bit number within the eight entries of
// kFlagsOfErrorBit.
constexpr BIT_FIELD LEGACY_ERRORS = Bits(15, 8);
constexpr BIT_FIELD ADVANCED_ERRORS = Bits(31, 24);
constexpr uint32_t STATUS_TAGGED = 1u << 3;
constexpr uint32_t STATUS_FLOW_MATCH = 1u << 2;
constexpr uint32_t STATUS_END_OF_PACKET = 1u << 1;
constexpr uint32_t STATUS_DONE = 1u << 0;
constexpr BIT_FIELD LENGTH = Bits(15, 0);

// Word 0 of an advanced one.
constexpr uint32_t TYPE_FILTER_MATCH = 1u << 15;
constexpr BIT_FIELD TYPE_FILTER = Bits(6, 4);

// The caller's flags.
constexpr BIT_FIELD FLAGS_TAG = Bits(31, 16);
// Lies inside FLAGS_TAG. The two do not meet, because the tag is put in from legacy descriptors
// and the filter number from advanced ones.
constexpr BIT_FIELD FLAGS_FILTER = Bits(22, 20);
constexpr uint32_t FLAGS_END_OF_PACKET = 1u << 0;
// Indexed by the bit's place in the error byte. Error byte 0x81 has bits 0 and 7, which gives 0x3
// | 0x40 = 0x43. Bit 2 adds nothing, so that error does not reach the caller.
constexpr uint32_t kFlagsOfErrorBit[] = {0x3, 0x100, 0, 0x200, 0x400, 0x800, 0x20, 0x40};

bool IsAdvanced(const lorvex_queue_ring& ring) {
    return ring.receive.descriptor_type == LORVEX_DESCRIPTORS_ADVANCED;
}

uint32_t StatusOf(const lorvex_queue_ring& ring, const LORVEX_DESCRIPTOR& descriptor) {
    return descriptor.Word[IsAdvanced(ring) ? 2 : 3];
}

// The first half of an advanced descriptor is valid only when it is read after the done bit.
LORVEX_DESCRIPTOR ReadNext(const lorvex_queue_ring& ring) {
    const LORVEX_DESCRIPTOR descriptor = _VekLorvexReadSlot(ring, ring.receive.next_to_clean);
    // One read is enough for a legacy descriptor, and for an advanced one that is not done yet.
    if (!IsAdvanced(ring) || !(StatusOf(ring, descriptor) & STATUS_DONE)) return descriptor;
    return _VekLorvexReadSlot(ring, ring.receive.next_to_clean);
}

// Adds what only an advanced descriptor reports, so the caller checks the ring's type first.
// MACsec is asked only when the IPsec query does not succeed; the results of the MACsec and RSS
// queries are dropped, as a packet without them is still a good packet.
void AddOffloadFlags(VEK_ADAPTER_HANDLE handle, uint32_t queue, const LORVEX_DESCRIPTOR* descriptor,
                     LORVEX_RECEIVED* received) {
    uint32_t* flags = &received->Flags;
    if (received->EndOfPacket) {
        if (_VekLorvexGetRxIpSecStatus(handle, queue, &descriptor, flags) != VEK_SUCCESS) {
            (void)_VekLorvexGetRxMacSecStatus(handle, queue, &descriptor, flags);
        }
        (void)_VekLorvexGetRxRssStatus(handle, queue, &descriptor, flags);
        // Changes no flag: it only traces a packet that matched no flow while that offload is on.
        if ((handle->EnabledOffloads & VEK_CAPABILITY_STRANDEL) &&
            !(descriptor->Word[2] & STATUS_FLOW_MATCH)) {
            _VekLorvexDumpRxDescriptor(*descriptor, VEK_TRACE_DIAGNOSTICS | VEK_TRACE_DESCRIPTORS);
        }
    }
    // Not tied to the end of the packet. Word 0 = 0x8050 has the match bit and filter 5 in bits 6
    // to 4, which adds 5 << 20 = 0x500000 to the flags.
    if (_VekLorvexIsLaterPort(handle) && (descriptor->Word[0] & TYPE_FILTER_MATCH)) {
        *flags |= PutBits(0u, FLAGS_FILTER, GetBits(descriptor->Word[0], TYPE_FILTER));
    }
}

// Gets the length from the descriptor, not the number of bytes copied, so a caller with little
// room does not lower the byte count.
void CountInSoftware(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    if (!_VekLorvexCountsInSoftware(handle)) return;
    uint64_t* counters = _VekLorvexInterface(handle)->Statistics.Counters;
    counters[LORVEX_VF_BYTES_RECEIVED] += length;
    counters[LORVEX_VF_ALL_BYTES_RECEIVED] = counters[LORVEX_VF_BYTES_RECEIVED];
    ++counters[LORVEX_VF_PACKETS_RECEIVED];
}

// The tail is the last descriptor that was given back, one before the next to clean.
uint32_t CountByHeadAndTail(VEK_ADAPTER_HANDLE handle, const lorvex_receive_state& state) {
    const uint32_t head = _VekReadMacRegister32Value(handle, state.head_register);
    const uint32_t tail = _VekReadMacRegister32Value(handle, state.tail_register);
    // An index outside the ring would make the unsigned difference meaningless, so it counts as
    // nothing waiting.
    if (head >= state.count || tail >= state.count) return 0;
    return (tail < head ? 0 : state.count) + head - tail - 1;
}

uint32_t CountByDescriptors(const lorvex_queue_ring& ring, LORVEX_FORM form) {
    uint32_t done = 0;
    uint32_t index = ring.receive.next_to_clean;
    // The bound on `done` ends the walk when the whole ring is done and it would otherwise go
    // round forever.
    while (done < ring.receive.count &&
           (StatusOf(ring, _VekLorvexReadSlot(ring, index, form)) & STATUS_DONE)) {
        ++done;
        index = _VekLorvexNextIndex(index, ring.receive.count);
    }
    return done;
}

}  // namespace

// An empty queue leaves the ring as it was, so the call can be repeated until something arrives. A
// packet that is there is used up even when the caller passes no buffer.
VEK_STATUS _VekLorvexReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     void* buffer, uint32_t* length,
                                                     uint32_t* flags, void* descriptor) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "In VekReceiveDataAndDescriptorOnQueue function (RX Queue = %X)\n", queue);
    // Cleared before the ring is looked up, so that a queue without a programmed ring also leaves
    // defined flags.
    if (flags != nullptr) *flags = 0;
    const lorvex_queue_ring* ring = _VekLorvexProgrammedRxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    // Kept in a local because returning the descriptor moves next_to_clean.
    const uint32_t index = ring->receive.next_to_clean;
    const LORVEX_DESCRIPTOR found = ReadNext(*ring);
    LORVEX_RECEIVED received = _VekLorvexDecodeReceived(*ring, found);
    if (IsAdvanced(*ring)) AddOffloadFlags(handle, queue, &found, &received);
    if (flags != nullptr) *flags = received.Flags;

    if (!received.Done) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "VekLorvexReceiveDataAndDescriptor: Resource not available.  Queue = %X\n",
                      queue);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Descriptor Physical:  %08X'%08X\n",
                      _VekLorvexHigh(ring->ring_physical), _VekLorvexLow(ring->ring_physical));
        return VEK_RESOURCE_UNAVAILABLE;
    }
    // The copy has to come before the slot is returned: from then on the controller may write the
    // next packet into the same buffer. What does not fit the caller's room is not kept.
    if (_VekLorvexCopyReceived(*ring, std::min(received.Length, handle->MaxFrameSize), buffer,
                               length)) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Raw Fields: %08X'%08X\n", index, found.Word[3],
                      found.Word[2]);
    }
    if (descriptor != nullptr) std::memcpy(descriptor, &found, sizeof found);
    if (handle->VirtualFunction.IsVirtual) {
        _VekLorvexVirtReturnReceiveDescriptor(handle, queue, index);
        CountInSoftware(handle, received.Length);
    } else {
        _VekLorvexReturnReceiveDescriptor(handle, queue, index);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                 uint32_t* length, uint32_t* flags) {
    return VekReceiveDataAndDescriptorOnQueue(handle, queue, buffer, length, flags, nullptr);
}

VEK_STATUS _VekLorvexGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    uint32_t* count) {
    return _VekLorvexCountReceived(handle, queue, LORVEX_FORM::PLAIN, count);
}

void _VekLorvexReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index) {
    _VekLorvexRearm(handle, queue, index, LORVEX_FORM::PLAIN);
}

// Works on the descriptor alone and touches no ring state. A legacy word 3 of 0x0064800B is done,
// end of packet and tagged, with error bit 7 and tag 0x64, which gives the flags 0x00640041.
LORVEX_RECEIVED _VekLorvexDecodeReceived(const lorvex_queue_ring& ring,
                                         const LORVEX_DESCRIPTOR& descriptor) {
    const bool advanced = IsAdvanced(ring);
    const uint32_t status = StatusOf(ring, descriptor);
    LORVEX_RECEIVED received = {(status & STATUS_DONE) != 0, (status & STATUS_END_OF_PACKET) != 0,
                                GetBits(descriptor.Word[advanced ? 3 : 2], LENGTH), 0};
    // Errors are taken from the last descriptor of a packet only; an earlier one reports its
    // length and, if legacy, its tag.
    if (received.EndOfPacket) {
        received.Flags = FLAGS_END_OF_PACKET;
        uint32_t errors = GetBits(status, advanced ? ADVANCED_ERRORS : LEGACY_ERRORS);
        for (uint32_t bit = 0; errors != 0; ++bit, errors >>= 1) {
            if (errors & 1) received.Flags |= kFlagsOfErrorBit[bit];
        }
    }
    if (!advanced && (status & STATUS_TAGGED)) {
        const uint32_t tag = GetBits(status, LEGACY_TAG);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Vlan packet is identified.  VLAN Tag = 0x%04X\n",
                      tag);
        received.Flags = PutBits(received.Flags, FLAGS_TAG, tag);
    }
    return received;
}

bool _VekLorvexCopyReceived(const lorvex_queue_ring& ring, uint32_t available, void* buffer,
                            uint32_t* length) {
    // Returns before *length is changed. A room of 0 counts as wanting no data.
    if (buffer == nullptr || length == nullptr || *length == 0) return false;
    const uint32_t index = ring.receive.next_to_clean;
    *length = std::min({*length, available, _VekLorvexBufferSize()});
    VekKernelToUserMemcpy(buffer, ring.receive.buffers[index], *length);
    const uint64_t address = ring.receive.buffer_physicals[index];
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Length of packet = %d\n", index, *length);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%d) Buffer Address: %08X'%08X\n", index,
                  _VekLorvexHigh(address), _VekLorvexLow(address));
    return true;
}

// A legacy descriptor gets 0 as its second value, an advanced one the buffer address again.
LORVEX_DESCRIPTOR _VekLorvexArmedDescriptor(const lorvex_queue_ring& ring, uint32_t index) {
    const uint64_t address = ring.receive.buffer_physicals[index];
    return _VekLorvexDescriptorOf(address, IsAdvanced(ring) ? address : 0);
}

// The queue must have a ring, and `index` should be the next to clean, since the position is set
// to the one after it whatever it was before.
void _VekLorvexRearm(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index, LORVEX_FORM form) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    lorvex_receive_state& state = ring->receive;
    // Saves the slot as the controller left it, before the next step overwrites it. The slot must
    // be armed before the tail moves, because the tail hands it to the controller.
    static_cast<LORVEX_DESCRIPTOR*>(state.shadow_ring)[index] = _VekLorvexReadSlot(*ring, index);
    _VekLorvexWriteSlot(*ring, index, _VekLorvexArmedDescriptor(*ring, index), form);
    (void)VekWriteMacRegister32(handle, state.tail_register, index);
    state.next_to_clean = _VekLorvexNextIndex(index, state.count);
}

VEK_STATUS _VekLorvexCountReceived(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_FORM form,
                                   uint32_t* count) {
    // Stays 0 for a queue whose ring is not programmed, which is no error.
    uint32_t waiting = 0;
    if (lorvex_queue_ring* ring = _VekLorvexProgrammedRxRing(handle, queue)) {
        waiting = handle->ReceiveResourceMethod == LORVEX_METHOD_HEAD_AND_TAIL
                      ? CountByHeadAndTail(handle, ring->receive)
                      : CountByDescriptors(*ring, form);
        // Stored before `count` is checked, so a call with a null `count` still refreshes the
        // record although it fails.
        ring->receive.resource_count = waiting;
    }
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = waiting;
    return VEK_SUCCESS;
}
