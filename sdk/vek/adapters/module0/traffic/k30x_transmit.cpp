#include "module0/traffic/k30x_transmit.h"

#include <algorithm>

#include "module0/traffic/k30x_resource_counts.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_transmit_offloads.h"
#include "traffic/transmit_slots.h"

namespace {

// The caller's flags.
constexpr uint32_t FLAG_TAG = 0xFFFF'0000;  // word 3 of a legacy descriptor has it there too
constexpr uint32_t FLAG_INSERT_TAG = 0x4;
constexpr uint32_t FLAG_END_OF_PACKET = 0x1;

// Word 3. The controllers that keep options in bits 7:4 have the short status.
constexpr BIT_FIELD STATUS = Bits(7, 0);
constexpr BIT_FIELD SHORT_STATUS = Bits(3, 0);

// Word 2 of a data descriptor, without length and end of packet.
uint32_t DataCommand(VEK_ADAPTER_HANDLE handle, const VEK_K30X_TX_CONTROL* control) {
    const uint32_t command = K30X_TX_REPORT_STATUS | K30X_TX_INSERT_CRC;
    if (control->descriptor_type == K30X_DESCRIPTOR_LEGACY) return command;
    return command | (K30xHasAdvancedDescriptors(handle->MacType) ? K30X_TX_ADVANCED_DATA
                                                                  : K30X_TX_EXTENDED_DATA);
}

bool IsContext(const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t kind = descriptor.Word[2] & K30X_TX_CLASS;
    return kind == K30X_TX_EXTENDED_CONTEXT || kind == K30X_TX_ADVANCED_CONTEXT;
}

// A packet to be segmented has its own already, without the headers.
bool NeedsPayloadLength(VEK_ADAPTER_HANDLE handle, const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t kind = descriptor.Word[2] & K30X_TX_CLASS;
    return K30xHasAdvancedDescriptors(handle->MacType) &&
           (kind == K30X_TX_EXTENDED_DATA || kind == K30X_TX_ADVANCED_DATA) &&
           !(descriptor.Word[2] & K30X_TX_ADVANCED_SEGMENT);
}

// ---- One descriptor

void DescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length,
                    VEK_K30X_DESCRIPTOR* descriptor) {
    K30xSetBufferAddress(descriptor, handle->TransmitBuffers.Entries[buffer].PhysicalAddress);
    descriptor->Word[2] = PutBits(descriptor->Word[2], K30X_TX_LENGTH, length);
    uint32_t& options = descriptor->Word[3];
    if (NeedsPayloadLength(handle, *descriptor)) {
        options = PutBits(options, K30X_TX_PAYLOAD_LENGTH, length);
    }
    const bool is_short = handle->MacType == K30X_K364 || handle->MacType >= K30X_QXV10;
    options = PutBits(options, is_short ? SHORT_STATUS : STATUS, 0);
}

VEK_STATUS WaitUntilSent(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t polls) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    const uint32_t next = control->next_to_use;
    const uint32_t last = K30xPreviousIndex(control, next);
    const bool sent = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, 1, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (control->writes_head != 0) return _VekReadWrittenHead(control->head_writeback) == next;
        return (K30xReadDescriptor(&control->ring[last]).Word[3] & K30X_TX_DONE) != 0;
    });
    if (!sent) return VEK_TRANSMIT_TIMEOUT;
    VekWithTransmitRings(handle, [&] { _VekFinishTransmitSlots(handle, queue, next, next); });
    return VEK_SUCCESS;
}

// ---- Batches

VEK_STATUS SendLoaded(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t index = _VekReadRingRegister(handle, control->tail_register);
    if (index >= control->descriptor_count) {
        return VekTraceFailure(
            VEK_HARDWARE_FAILURE, VEK_TRACE_TRANSMIT,
            "Tail value is incorrect (out of the Tx descriptor count range), Index = %d\n", index);
    }
    // A tail that went all the way round would say that the ring is empty.
    *count = std::min(*count, control->descriptor_count - 1);
    return VekWithTransmitRings(handle, [&] {
        const VEK_STATUS status = _VekCountLoadedPackets(handle, queue, count);
        for (uint32_t left = *count; left != 0; --left, index = K30xNextIndex(control, index)) {
            const VEK_LOADED_PACKET packet = _VekPostLoadedPacket(handle, queue, index);
            VEK_K30X_DESCRIPTOR descriptor = {};
            descriptor.Word[2] = DataCommand(handle, control) | K30X_TX_END_OF_PACKET;
            DescribeBuffer(handle, packet.Buffer, packet.Length, &descriptor);
            K30xWriteDescriptor(&control->ring[index], descriptor);
        }
        _VekMoveTransmitTail(handle, control->tail_register, index);
        control->next_to_use = index;
        return status;
    });
}

}  // namespace

VEK_STATUS _VekK30xTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                uint32_t length, uint32_t* flags) {
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t asked = flags != nullptr ? *flags : FLAG_END_OF_PACKET;
    VEK_K30X_DESCRIPTOR data = {};
    data.Word[2] = DataCommand(handle, control);
    if (asked & FLAG_END_OF_PACKET) data.Word[2] |= K30X_TX_END_OF_PACKET;
    if (control->descriptor_type == K30X_DESCRIPTOR_LEGACY && (asked & FLAG_INSERT_TAG)) {
        data.Word[2] |= K30X_TX_INSERT_TAG;
        data.Word[3] |= asked & FLAG_TAG;
    }

    VEK_K30X_DESCRIPTOR context = {};
    bool context_needed = false;
    VEK_STATUS status =
        _VekK30xSetupOffloadDescriptors(handle, queue, &data, &context, &context_needed);
    if (status == VEK_SUCCESS && context_needed) {
        status = _VekK30xTransmitDescriptorOnQueue(handle, queue, &context);
    }
    if (status != VEK_SUCCESS) return status;
    return _VekK30xTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, &data);
}

VEK_STATUS _VekK30xTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                          const void* packet, uint32_t length, uint32_t polls,
                                          uint32_t* flags) {
    const VEK_STATUS status = _VekK30xTransmitData(handle, queue, packet, length, flags);
    return status == VEK_SUCCESS ? WaitUntilSent(handle, queue, polls) : status;
}

VEK_STATUS _VekK30xTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    const void* packet, uint32_t length,
                                                    uint32_t* flags, void* descriptor) {
    VekDebugPrint(VEK_TRACE_ENTRY, "In VekTransmitDataAndDescriptorOnQueue function\n");
    if (!_VekIsAdapterHandleValid(handle) || descriptor == nullptr) return VEK_INVALID_HANDLE;
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    VEK_K30X_DESCRIPTOR placed;
    memcpy(&placed, descriptor, sizeof placed);
    const bool last = (placed.Word[2] & K30X_TX_END_OF_PACKET) != 0;
    if (!K30xIsRingInUse(control) ||
        !_VekHasRoomToTransmit(handle, queue, packet != nullptr, last, &control->free_count)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    if (packet != nullptr && !IsContext(placed)) {
        if (length > handle->TransmitBuffers.BufferSize) return VEK_INVALID_PARAMETER;
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Copying buffer - transmit flags = NULL\n");
        buffer = _VekCopyToTransmitBuffer(handle, queue, packet, length);
        if (buffer == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;
        DescribeBuffer(handle, buffer, length, &placed);
        memcpy(descriptor, &placed, sizeof placed);
    }

    K30xTraceDescriptor("Transmitting with: Tx Desc:", placed);
    VekWithTransmitRings(handle, [&] {
        const uint32_t index = control->next_to_use;
        _VekPostPacket(handle, queue, index, buffer);
        K30xWriteDescriptor(&control->ring[index], placed);
        control->next_to_use = K30xNextIndex(control, index);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Tailoffset = 0x%08X and NextAvailDesc = %08X\n",
                      control->tail_register, control->next_to_use);
        _VekMoveTransmitTail(handle, control->tail_register, control->next_to_use);
    });
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                              uint32_t queue, const void* packet,
                                                              uint32_t length, uint32_t polls,
                                                              uint32_t* flags, void* descriptor) {
    const VEK_STATUS status =
        _VekK30xTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, flags, descriptor);
    return status == VEK_SUCCESS ? WaitUntilSent(handle, queue, polls) : status;
}

VEK_STATUS _VekK30xTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             void* descriptor) {
    return _VekK30xTransmitDataAndDescriptorOnQueue(handle, queue, nullptr, 0, nullptr, descriptor);
}

VEK_STATUS _VekK30xLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                               uint32_t length, uint32_t packet_length, uint32_t* count) {
    const uint32_t packets = length / packet_length;
    if (packets == 0 || packet_length > handle->TransmitBuffers.BufferSize) {
        return VEK_INVALID_PARAMETER;
    }
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t size = control->descriptor_count;
    const uint32_t tail = _VekReadRingRegister(handle, control->tail_register);
    if (tail >= size) return VEK_HARDWARE_FAILURE;
    const bool whole = *count >= size;
    _VekMakeRoomToLoad(handle, queue, whole);
    uint32_t room = 0;
    if (VekGetTransmitDescriptorCountOnQueue(handle, queue, &room) == VEK_HARDWARE_FAILURE) {
        return VEK_HARDWARE_FAILURE;
    }
    const uint32_t free = std::min(room, _VekCountFreeTransmitBuffers(handle));
    if (free == 0) return VEK_RESOURCE_UNAVAILABLE;
    *count = whole ? (room == size - 1 ? size : room)  // an idle ring has no gap
                   : std::min(*count, packets <= free ? room : free);
    if (*count == 0) return VEK_SUCCESS;
    return _VekLoadTransmitBatch(handle, queue,
                                 {.Data = data,
                                  .PacketLength = packet_length,
                                  .Packets = packets,
                                  .Count = *count,
                                  .Whole = whole,
                                  .FirstSlot = tail});
}

VEK_STATUS _VekK30xTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                   uint32_t length, uint32_t packet_length, uint32_t* count) {
    VEK_STATUS counted = VEK_SUCCESS;
    if (data != nullptr) {
        const VEK_STATUS status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Packet Count from VekLoadPackets = %d\n", *count);
        if (status != VEK_SUCCESS) return status;
    } else {
        uint32_t free = 0;
        counted = VekGetTransmitDescriptorCountOnQueue(handle, queue, &free);
        *count = std::min(*count, free);
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Packet Count = %d\n", *count);
    }
    const VEK_STATUS status = SendLoaded(handle, queue, count);
    if (status == VEK_SUCCESS) return counted == VEK_HARDWARE_FAILURE ? counted : VEK_SUCCESS;
    *count = 0;
    return status;
}
