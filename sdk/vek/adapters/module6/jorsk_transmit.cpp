#include "module6/jorsk_transmit.h"

#include <cstring>
#include <initializer_list>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_offloads.h"
#include "registers/repeated_write.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"
#include "traffic/transmit_slots.h"

namespace {

// The caller's flags.
constexpr BIT_FIELD SEND_VLAN_TAG = Bits(31, 16);
constexpr BIT_FIELD SEND_WITHOUT_CHECKSUMS = Bits(4, 4);
constexpr BIT_FIELD SEND_WITH_VLAN = Bits(2, 2);

constexpr VEK_CAPABILITY_MASK kOffloadsInDescriptor =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_TSO | VEK_CAPABILITY_RSC;

constexpr uint32_t kFabricTagBytes = 8;  // in front of the headers, which do not count it
constexpr uint32_t kCompletionPauseUs = 1;
constexpr VEK_DEBUG_MASK kTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

uint32_t High(uint64_t word) { return static_cast<uint32_t>(word >> 32); }
uint32_t Low(uint64_t word) { return static_cast<uint32_t>(word); }

VEK_JORSK_TX_QUEUE& TxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return JorskOf(handle)->TxQueues[queue];
}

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

// ---- Counting what is free. *head moves on to the first descriptor that is still in flight.

uint32_t FreeFrom(const VEK_JORSK_TX_QUEUE& ring, uint32_t head) {
    return JorskTailToHead(head, ring.NextToUse, ring.DescriptorCount);
}

VEK_JORSK_TX_DESCRIPTOR FindHeadByDescriptors(const VEK_JORSK_TX_QUEUE& ring, uint32_t* head) {
    VEK_JORSK_TX_DESCRIPTOR descriptor = {};
    for (; *head != ring.NextToUse; *head = JorskNextIndex(ring, *head)) {
        descriptor = Fetch(ring, *head);
        if (IsInFlight(descriptor)) break;
    }
    return descriptor;
}

void CountByDescriptors(const VEK_JORSK_TX_QUEUE& ring, uint32_t* head) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Writeback for TX resource count\n");
    const VEK_JORSK_TX_DESCRIPTOR busy = FindHeadByDescriptors(ring, head);
    if (*head == ring.NextToUse) return;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Desc index %d not clean, TX resources available: %d, 0x%08x'0x%08x "
                  "0x%08x'0x%08x\n",
                  *head, FreeFrom(ring, *head), High(busy.Address), Low(busy.Address), busy.Flags,
                  busy.Length);
}

VEK_STATUS CountByHead(const VEK_JORSK_TX_QUEUE& ring, uint32_t found, uint32_t* head) {
    const uint32_t count = ring.DescriptorCount;
    if (found >= count) {
        return VekTraceFailure(
            VEK_HEAD_WRITEBACK_FAILED, VEK_TRACE_DESCRIPTORS,
            "Invalid value read from head writeback: Head = 0x%X, Descriptor count = 0x%X\n", found,
            count);
    }
    const uint32_t tail = ring.NextToUse;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                  tail < found ? "Head > Tail" : "Tail >= Head", tail, found, count,
                  FreeFrom(ring, found) - 1);
    *head = found;
    return VEK_SUCCESS;
}

VEK_STATUS CountFree(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* free) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    // In push mode head and tail know nothing of what is in flight.
    const uint32_t method = ring.Mode == JORSK_PULL_MODE ? handle->TransmitResourceMethod : 0;
    uint32_t head = _VekOldestTransmitSlot(handle, queue);
    VEK_STATUS status = VEK_SUCCESS;
    if (method == JORSK_METHOD_HEAD_AND_TAIL) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Using Head/Tail position for TX resource count\n");
        status = CountByHead(ring, _VekReadRingRegister(handle, JORSK_TX_HEAD(queue)), &head);
    } else if (method == JORSK_METHOD_HEAD_WRITEBACK) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Using Head-Writeback to calculate TX resource count\n");
        status = CountByHead(ring, _VekReadWrittenHead(ring.HeadWriteback), &head);
    } else {
        CountByDescriptors(ring, &head);
    }
    if (status != VEK_SUCCESS) return status;
    _VekFinishTransmitSlots(handle, queue, head, ring.NextToUse);
    *free = FreeFrom(ring, head) - 1;
    return VEK_SUCCESS;
}

VEK_STATUS Push(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index,
                VEK_JORSK_TX_DESCRIPTOR descriptor) {
    const VEK_STATUS status = _VekJorskPushTransmitDescriptor(handle, queue, index, descriptor);
    if (status == VEK_SUCCESS) return status;
    // The device will not mark it, and the descriptor would be in flight for good.
    descriptor.Flags = PutBits(descriptor.Flags, JORSK_TX_FLAGS_DONE, 1);
    Put(TxQueue(handle, queue), index, descriptor);
    return status;
}

}  // namespace

// ---- What waits

uint32_t JorskFindWaiting(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    uint32_t head =
        VekWithTransmitRings(handle, [&] { return _VekOldestTransmitSlot(handle, queue); });
    (void)FindHeadByDescriptors(TxQueue(handle, queue), &head);
    return head;
}

void JorskPushWaiting(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    if (ring.Mode == JORSK_PULL_MODE || ring.TailRegister == 0) return;
    for (uint32_t index = JorskFindWaiting(handle, queue); index != ring.NextToUse;
         index = JorskNextIndex(ring, index)) {
        (void)Push(handle, queue, index, Fetch(ring, index));
    }
}

// ---- The steps that bursts have in common with single packets

void JorskDescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length,
                         VEK_JORSK_TX_DESCRIPTOR* descriptor) {
    descriptor->Address = handle->TransmitBuffers.Entries[buffer].PhysicalAddress;
    descriptor->Length = PutBits(descriptor->Length, JORSK_TX_LENGTH_BYTES, length);
    descriptor->Flags = PutBits(descriptor->Flags, JORSK_TX_FLAGS_DONE, 0);
    if (handle->FramesTagged != 1) return;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Setting FTAG bit in TX descriptor\n");
    descriptor->Flags = PutBits(descriptor->Flags, JORSK_TX_FLAGS_FRAME_TAG, 1);
}

VEK_STATUS JorskPostDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                               const VEK_JORSK_TX_DESCRIPTOR& descriptor) {
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    const uint32_t index = ring.NextToUse;
    Put(ring, index, descriptor);
    ring.NextToUse = JorskNextIndex(ring, index);
    return ring.Mode == JORSK_PULL_MODE ? VEK_SUCCESS : Push(handle, queue, index, descriptor);
}

VEK_STATUS JorskMoveTransmitTail(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    if (ring.Mode != JORSK_PULL_MODE) return VEK_SUCCESS;
    return _VekWriteRepeatedMacRegister32(handle, ring.TailRegister, ring.NextToUse);
}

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
        // Without a payload there is no segment, and nothing would be sent.
        const uint32_t tag = handle->FramesTagged == 1 ? kFabricTagBytes : 0;
        const uint32_t headers = GetBits(descriptor.Flags, JORSK_TX_FLAGS_HEADER_LENGTH);
        if (length <= tag + headers) descriptor.Flags = JORSK_TX_FLAGS_USUAL;
    }
    return VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, &descriptor);
}

VEK_STATUS _VekJorskTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     const void* packet, uint32_t length,
                                                     uint32_t* flags, void* descriptor) {
    VekTraceEntry();
    if (descriptor == nullptr) return VEK_INVALID_PARAMETER;
    if (queue >= JorskOf(handle)->TxQueueCount) return VEK_RESOURCE_UNAVAILABLE;
    VEK_JORSK_TX_DESCRIPTOR posted;
    std::memcpy(&posted, descriptor, sizeof posted);
    VEK_JORSK_TX_QUEUE& ring = TxQueue(handle, queue);
    const bool last = GetBits(posted.Flags, JORSK_TX_FLAGS_LAST);
    if (!_VekHasRoomToTransmit(handle, queue, true, last, &ring.FreeCount) ||
        ring.TailRegister == 0) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    if (packet != nullptr) {
        if (length > handle->TransmitBuffers.BufferSize) return VEK_INVALID_PARAMETER;
        buffer = _VekCopyToTransmitBuffer(handle, queue, packet, length);
        if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
        JorskDescribeBuffer(handle, buffer, length, &posted);
        std::memcpy(descriptor, &posted, sizeof posted);
    }
    return VekWithTransmitRings(handle, [&] {
        _VekPostPacket(handle, queue, ring.NextToUse, buffer);
        const VEK_STATUS status = JorskPostDescriptor(handle, queue, posted);
        return status == VEK_SUCCESS ? JorskMoveTransmitTail(handle, queue) : status;
    });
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
    const uint32_t next = ring.NextToUse;
    const uint32_t last = (next != 0 ? next : ring.DescriptorCount) - 1;
    // What is pushed moves neither head nor tail.
    const bool by_head = ring.Mode == JORSK_PULL_MODE &&
                         handle->TransmitResourceMethod == JORSK_METHOD_HEAD_WRITEBACK;
    const bool sent = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, polls, kCompletionPauseUs, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (by_head) return _VekReadWrittenHead(ring.HeadWriteback) == next;
        return GetBits(Fetch(ring, last).Flags, JORSK_TX_FLAGS_DONE) != 0;
    });
    if (!sent) return VEK_TRANSMIT_TIMEOUT;
    VekWithTransmitRings(handle, [&] { _VekFinishTransmitSlots(handle, queue, next, next); });
    return VEK_SUCCESS;
}

// ---- Counting

VEK_STATUS _VekJorskGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Entering %s: (TX Queue = %X)\n", __func__, queue);
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = 0;
    VEK_STATUS status = CheckRing(handle, queue);
    if (status != VEK_SUCCESS) return status;

    status = VekWithTransmitRings(handle, [&] { return CountFree(handle, queue, count); });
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
        *count = JorskTailToHead(head, tail, ring.DescriptorCount);
        return VEK_SUCCESS;
    }
    const uint32_t head = JorskFindWaiting(handle, queue);
    *count = FreeFrom(ring, head);
    if (head != ring.NextToUse) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Desc index %d not clean, TX resources available: %d\n", head, *count);
    }
    return VEK_SUCCESS;
}
