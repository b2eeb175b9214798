#include "module0/traffic/k30x_transmit.h"

#include <algorithm>

#include "module0/traffic/k30x_resource_counts.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_transmit_offloads.h"
#include "traffic/transmit_buffers.h"

namespace {

// The caller's flags.
constexpr uint32_t FLAG_TAG = 0xFFFF'0000;  // word 3 of a legacy descriptor has it there too
constexpr uint32_t FLAG_INSERT_TAG = 0x4;
constexpr uint32_t FLAG_END_OF_PACKET = 0x1;

// Word 3. The controllers that keep options in bits 7:4 have the short status.
constexpr BIT_FIELD STATUS = Bits(7, 0);
constexpr BIT_FIELD SHORT_STATUS = Bits(3, 0);

constexpr uint32_t kReservedDescriptors = 3;  // the end of a packet may take the first of them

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

bool HasPayloadLength(VEK_ADAPTER_HANDLE handle, const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t kind = descriptor.Word[2] & K30X_TX_CLASS;
    return K30xHasAdvancedDescriptors(handle->MacType) &&
           (kind == K30X_TX_EXTENDED_DATA || kind == K30X_TX_ADVANCED_DATA);
}

bool IsSegmenting(VEK_ADAPTER_HANDLE handle) {
    return (handle->EnabledOffloads & VEK_CAPABILITY_TSO) &&
           (handle->Configuration.Packet & K30X_PACKET_TCP);
}

// ---- Buffers of packets that were loaded and never sent

template <typename Work>
void ForEachDescriptor(VEK_ADAPTER_HANDLE handle, Work work) {
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        if (!K30xIsRingInUse(control)) continue;
        for (uint32_t i = 0; i < control->descriptor_count; ++i) work(control, queue, i);
    }
}

// Loaded packets wait until somebody sends them, which may never happen. When they have the pool
// and nothing that is under way will bring a buffer back, they are loaded no longer. False: there
// are `needed` buffers, or will be.
bool UnloadRings(VEK_ADAPTER_HANDLE handle, uint32_t needed) {
    if (_VekCountFreeTransmitBuffers(handle) >= needed) return false;
    bool under_way = false;
    bool unloaded = false;
    K30xWithTxRings(handle, [&] {
        ForEachDescriptor(handle, [&](auto* control, uint32_t, uint32_t index) {
            // That at the tail may have the buffer of a frame that was sent long ago.
            under_way |= control->buffer_indices[index] != VEK_NO_TRANSMIT_BUFFER &&
                         !(K30xLoaded(control, index) & K30X_LOADED_UNSENT) &&
                         index != control->next_to_use;
        });
        if (under_way) return;
        ForEachDescriptor(handle, [&](auto* control, uint32_t queue, uint32_t index) {
            if (!(K30xLoaded(control, index) & K30X_LOADED_UNSENT)) return;
            K30xLoaded(control, index) = K30X_NOT_LOADED;
            K30xReleaseBufferOf(handle, control, queue, index);
            unloaded = true;
        });
    });
    return unloaded;
}

// ---- One descriptor

// A count that fails stays 0.
bool HasRoomFor(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue,
                const VEK_K30X_DESCRIPTOR& descriptor, bool with_packet) {
    const bool last = (descriptor.Word[2] & K30X_TX_END_OF_PACKET) != 0;
    const uint32_t needed = kReservedDescriptors + (last ? 0 : 1);
    const auto has_room = [&] {
        uint32_t free = 0;
        (void)(with_packet ? _VekGetTransmitResourceCountOnQueue(handle, queue, &free)
                           : _VekK30xGetTransmitDescriptorCountOnQueue(handle, queue, &free));
        control->free_count = free;
        return free >= needed;
    };
    return has_room() || (with_packet && UnloadRings(handle, needed) && has_room());
}

// *taken is the packet's buffer in the pool.
VEK_STATUS AttachPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                        uint32_t length, VEK_K30X_DESCRIPTOR* descriptor, uint32_t* taken) {
    if (length > handle->TransmitBuffers.BufferSize) return VEK_INVALID_PARAMETER;
    *taken = _VekGetFreeTransmitBuffer(handle, queue);
    if (*taken == VEK_NO_TRANSMIT_BUFFER) return VEK_RESOURCE_UNAVAILABLE;

    const VEK_TRANSMIT_BUFFER& buffer = handle->TransmitBuffers.Entries[*taken];
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Copying buffer - transmit flags = NULL\n");
    VekUserToKernelMemcpy(buffer.Address, packet, length);
    K30xSetBufferAddress(descriptor, buffer.PhysicalAddress);
    descriptor->Word[2] |= GetBits(length, K30X_TX_LENGTH);
    uint32_t& options = descriptor->Word[3];
    if (HasPayloadLength(handle, *descriptor) && !IsSegmenting(handle)) {
        options = PutBits(options, K30X_TX_PAYLOAD_LENGTH, length);
    }
    const bool is_short = handle->MacType == K30X_K364 || handle->MacType >= K30X_QXV10;
    options = PutBits(options, is_short ? SHORT_STATUS : STATUS, 0);
    return VEK_SUCCESS;
}

VEK_STATUS WaitUntilSent(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t polls) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    const uint32_t next = control->next_to_use;
    const uint32_t last = K30xPreviousIndex(control, next);
    const bool sent = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, 1, [&] {
        // A tail register that missed its write would say that everything was sent.
        if (handle->TransmitResourceMethod == K30X_METHOD_HEAD_WRITEBACK) {
            return _VekReadWrittenHead(control->head_writeback) == next;
        }
        return (K30xReadDescriptor(&control->ring[last]).Word[3] & K30X_TX_DONE) != 0;
    });
    if (!sent) return VEK_TRANSMIT_TIMEOUT;
    K30xWithTxRings(handle, [&] { K30xReleaseBufferOf(handle, control, queue, last); });
    return VEK_SUCCESS;
}

// ---- Batches

struct BATCH {
    const uint8_t* Data;
    uint32_t PacketLength;
    uint32_t Packets;
    uint32_t* Buffers;  // in the pool, one for each packet
    bool ForWholeRing;
};

// Shortens the batch to the packets that get a buffer.
VEK_STATUS CopyToPool(VEK_ADAPTER_HANDLE handle, uint32_t queue, BATCH* batch) {
    for (uint32_t packet = 0; packet < batch->Packets; ++packet) {
        const uint32_t taken = _VekGetFreeTransmitBuffer(handle, queue);
        if (taken == VEK_NO_TRANSMIT_BUFFER && packet == 0) {
            return VekTraceFailure(
                VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_TRANSMIT,
                "Not enough buffers (%d) to transmit any of the requested packets (%d)\n", packet,
                batch->Packets);
        }
        if (taken == VEK_NO_TRANSMIT_BUFFER) {
            VekDebugPrint(VEK_TRACE_TRANSMIT,
                          "Not enough buffers (%d) to transmit all packets (%d).Only pakets that "
                          "have assigned buffer will be transmitted\n",
                          packet, batch->Packets);
            batch->Packets = packet;
            break;
        }
        batch->Buffers[packet] = taken;
        VekUserToKernelMemcpy(handle->TransmitBuffers.Entries[taken].Address,
                              batch->Data + size_t{packet} * batch->PacketLength,
                              batch->PacketLength);
    }
    return VEK_SUCCESS;
}

// The descriptors are marked as done until they are sent.
VEK_STATUS FillRing(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue,
                    const BATCH& batch, uint32_t count) {
    VEK_K30X_DESCRIPTOR descriptor = {};
    descriptor.Word[2] = DataCommand(handle, control) | K30X_TX_END_OF_PACKET | batch.PacketLength;
    descriptor.Word[3] = K30X_TX_DONE;
    if (HasPayloadLength(handle, descriptor)) {
        descriptor.Word[3] = PutBits(K30X_TX_DONE, K30X_TX_PAYLOAD_LENGTH, batch.PacketLength);
    }

    const uint32_t kind = K30X_LOADED_UNSENT | (batch.ForWholeRing ? K30X_LOADED_FOR_GOOD : 0);
    uint32_t index = _VekReadRingRegister(handle, control->tail_register);
    if (index >= control->descriptor_count) {
        for (uint32_t packet = 0; packet < batch.Packets; ++packet) {
            (void)_VekReleaseTransmitBuffer(handle, &batch.Buffers[packet], queue);
        }
        return VEK_HARDWARE_FAILURE;
    }
    for (uint32_t loaded = 0; loaded < count; ++loaded, index = K30xNextIndex(control, index)) {
        const uint32_t packet = loaded % batch.Packets;
        const uint32_t buffer = batch.Buffers[packet];
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Copying buffer offset %d to descriptor index %d for packetsize %d\n", packet,
                      index, batch.PacketLength);
        if (loaded >= batch.Packets) (void)_VekAddTransmitBufferReference(handle, buffer, queue);
        K30xReleaseBufferOf(handle, control, queue, index);
        control->buffer_indices[index] = buffer;
        // No burst reaches the last descriptor of a whole ring.
        K30xLoaded(control, index) |=
            loaded + 1 < control->descriptor_count ? kind : K30X_LOADED_FOR_GOOD;
        K30xSetBufferAddress(&descriptor, handle->TransmitBuffers.Entries[buffer].PhysicalAddress);
        K30xWriteDescriptor(&control->ring[index], descriptor);
    }
    return VEK_SUCCESS;
}

// `room` is for descriptors, `free` also for packets.
uint32_t LimitCount(const VEK_K30X_TX_CONTROL* control, const BATCH& batch, uint32_t count,
                    uint32_t room, uint32_t free) {
    const uint32_t size = control->descriptor_count;
    if (batch.ForWholeRing) return room == size - 1 ? size : room;  // an idle ring has no gap
    return std::min(count, batch.Packets <= free ? room : free);
}

// What waits on this queue for its first burst must not keep the next batch from a buffer.
void GiveWay(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (_VekCountFreeTransmitBuffers(handle) != 0 || !K30xIsRingInUse(control)) return;
    K30xWithTxRings(handle, [&] {
        for (uint32_t i = 0; i < control->descriptor_count; ++i) {
            if (!(K30xLoaded(control, i) & K30X_LOADED_UNSENT)) continue;
            K30xLoaded(control, i) &= ~K30X_LOADED_UNSENT;
            K30xReleaseBufferOf(handle, control, queue, i);
        }
    });
}

// *count is that of a success.
VEK_STATUS Load(VEK_ADAPTER_HANDLE handle, uint32_t queue, BATCH batch, uint32_t* count) {
    GiveWay(handle, queue);
    uint32_t room = 0;
    const VEK_STATUS counted = VekGetTransmitDescriptorCountOnQueue(handle, queue, &room);
    const uint32_t free = std::min(room, _VekCountFreeTransmitBuffers(handle));
    if (batch.Packets == 0) return VEK_INVALID_PARAMETER;
    if (counted == VEK_HARDWARE_FAILURE) return counted;
    if (free == 0) return VEK_RESOURCE_UNAVAILABLE;
    if (batch.PacketLength > handle->TransmitBuffers.BufferSize) return VEK_INVALID_PARAMETER;

    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    batch.ForWholeRing = *count >= control->descriptor_count;
    *count = LimitCount(control, batch, *count, room, free);
    if (*count == 0) return VEK_SUCCESS;
    batch.Packets = std::min(batch.Packets, *count);
    batch.Buffers = VekAllocate<uint32_t>(batch.Packets);
    if (batch.Buffers == nullptr) return VEK_ALLOCATION_FAILED;
    VEK_STATUS status = CopyToPool(handle, queue, &batch);
    if (status == VEK_SUCCESS) {
        K30xWithTxRings(handle, [&] { status = FillRing(handle, control, queue, batch, *count); });
    }
    VekFreeMemory(batch.Buffers);
    return status;
}

// False: nothing is loaded there. In a ring that was loaded whole, whatever else has taken a place
// makes room for the last loaded packet before it.
bool MakeReady(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue,
               uint32_t index) {
    uint32_t from = index;
    uint32_t& kind = K30xLoaded(control, index);
    if (kind == K30X_NOT_LOADED) {
        do {
            from = K30xPreviousIndex(control, from);
            if (from == index) return false;
        } while (!(K30xLoaded(control, from) & K30X_LOADED_FOR_GOOD));
        kind = K30X_LOADED_FOR_GOOD;
        K30xReleaseBufferOf(handle, control, queue, index);
        control->buffer_indices[index] = control->buffer_indices[from];
        (void)_VekAddTransmitBufferReference(handle, control->buffer_indices[from], queue);
    }
    kind &= ~K30X_LOADED_UNSENT;
    VEK_K30X_DESCRIPTOR descriptor = K30xReadDescriptor(&control->ring[from]);
    descriptor.Word[3] &= ~K30X_TX_DONE;
    K30xWriteDescriptor(&control->ring[index], descriptor);
    return true;
}

VEK_STATUS SendLoaded(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    // A tail that went all the way round would say that the ring is empty.
    const uint32_t most = std::min(*count, control->descriptor_count - 1);
    uint32_t index = _VekReadRingRegister(handle, control->tail_register);
    if (index >= control->descriptor_count) {
        return VekTraceFailure(
            VEK_HARDWARE_FAILURE, VEK_TRACE_TRANSMIT,
            "Tail value is incorrect (out of the Tx descriptor count range), Index = %d\n", index);
    }
    K30xWithTxRings(handle, [&] {
        for (*count = 0; *count < most && MakeReady(handle, control, queue, index); ++*count) {
            index = K30xNextIndex(control, index);
        }
        _VekMoveTransmitTail(handle, control->tail_register, index);
        control->next_to_use = index;
    });
    return VEK_SUCCESS;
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
    if (!K30xIsRingInUse(control) ||
        !HasRoomFor(handle, control, queue, placed, packet != nullptr)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    if (packet != nullptr && !IsContext(placed)) {
        const VEK_STATUS status = AttachPacket(handle, queue, packet, length, &placed, &buffer);
        if (status != VEK_SUCCESS) return status;
        memcpy(descriptor, &placed, sizeof placed);
    }

    K30xTraceDescriptor("Transmitting with: Tx Desc:", placed);
    K30xWithTxRings(handle, [&] {
        const uint32_t index = control->next_to_use;
        // It may hold a loaded packet, and a count by head and tail never reaches it.
        K30xReleaseBufferOf(handle, control, queue, index);
        control->buffer_indices[index] = buffer;
        K30xLoaded(control, index) = K30X_NOT_LOADED;
        K30xWriteDescriptor(&control->ring[index], placed);
        control->next_to_use = K30xNextIndex(control, index);
    });
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Tailoffset = 0x%08X and NextAvailDesc = %08X\n",
                  control->tail_register, control->next_to_use);
    _VekMoveTransmitTail(handle, control->tail_register, control->next_to_use);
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
    const BATCH batch = {static_cast<const uint8_t*>(data), packet_length, length / packet_length,
                         nullptr, false};
    const VEK_STATUS status = Load(handle, queue, batch, count);
    if (status != VEK_SUCCESS) *count = 0;
    return status;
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
