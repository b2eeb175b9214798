#include "module6/jorsk_receive.h"

#include <algorithm>
#include <cstring>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "traffic/descriptors.h"

namespace {

// The caller's flags; the tag lies over the others.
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

constexpr uint32_t kSmallestFrame = 15;
constexpr VEK_DEBUG_MASK kTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

uint32_t High(uint64_t word) { return static_cast<uint32_t>(word >> 32); }
uint32_t Low(uint64_t word) { return static_cast<uint32_t>(word); }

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
    ring.NextToClean = JorskNextIndex(ring, index);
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

VEK_STATUS _VekJorskGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count) {
    if (count == nullptr || queue >= JorskOf(handle)->RxQueueCount) return VEK_INVALID_PARAMETER;
    VEK_JORSK_RX_QUEUE& ring = JorskOf(handle)->RxQueues[queue];
    const uint32_t method = handle->ReceiveResourceMethod;
    uint32_t ready = 0;
    if (method != JORSK_METHOD_DEFAULT && method != JORSK_METHOD_HEAD_AND_TAIL) {
        for (uint32_t i = ring.NextToClean; ready < ring.DescriptorCount && IsReceived(ring, i);
             i = JorskNextIndex(ring, i)) {
            ++ready;
        }
    } else if (ring.TailRegister != 0) {
        const uint32_t head = jorsk_read(_VekJorskHw(handle), ring.HeadRegister);
        const uint32_t tail = jorsk_read(_VekJorskHw(handle), ring.TailRegister);
        // The tail stands one descriptor before the next one to be read.
        ready = JorskTailToHead(head, tail, ring.DescriptorCount) - 1;
    }
    *count = ring.ReadyCount = ready;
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
