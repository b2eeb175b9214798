#include "module6/jorsk_bursts.h"

#include <algorithm>

#include "module6/jorsk_adapter.h"
#include "module6/jorsk_transmit.h"
#include "traffic/transmit_slots.h"

VEK_STATUS _VekJorskLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count) {
    VekTraceEntry();
    if (length < packet_length) return VEK_INVALID_PARAMETER;
    const VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    if (ring.TailRegister == 0) return VEK_RESOURCE_UNAVAILABLE;
    const bool whole = *count >= ring.DescriptorCount;
    _VekMakeRoomToLoad(handle, queue, whole);
    uint32_t free = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &free);
    if (free == 0) return VEK_RESOURCE_UNAVAILABLE;
    *count = std::min(*count, free);
    if (*count == 0) return VEK_SUCCESS;
    return _VekLoadTransmitBatch(handle, queue,
                                 {.Data = data,
                                  .PacketLength = packet_length,
                                  .Packets = length / packet_length,
                                  .Count = *count,
                                  .Whole = whole,
                                  .FirstSlot = ring.NextToUse});
}

VEK_STATUS _VekJorskTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count) {
    VekTraceEntry();
    if (data != nullptr) {
        const VEK_STATUS status = VekLoadPackets(handle, queue, data, length, packet_length, count);
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Packet Count from VekLoadPackets = %d\n", *count);
        if (status != VEK_SUCCESS) return status;
    }
    // A tail that reaches the head makes the ring look empty: one descriptor stays free.
    uint32_t wanted = 0;
    const VEK_STATUS status = VekGetTransmitDescriptorCountOnQueue(handle, queue, &wanted);
    wanted = std::min(*count, wanted);
    *count = 0;
    if (data == nullptr) VekDebugPrint(VEK_TRACE_TRANSMIT, "TX Packet Count = %d\n", wanted);
    if (status != VEK_SUCCESS) return status;
    const VEK_JORSK_TX_QUEUE& ring = JorskOf(handle)->TxQueues[queue];
    if (ring.TailRegister == 0) return VEK_RESOURCE_UNAVAILABLE;

    return VekWithTransmitRings(handle, [&] {
        const VEK_STATUS loaded = _VekCountLoadedPackets(handle, queue, &wanted);
        if (wanted == 0) return loaded;
        for (; *count < wanted; ++*count) {
            const VEK_LOADED_PACKET packet = _VekPostLoadedPacket(handle, queue, ring.NextToUse);
            VEK_JORSK_TX_DESCRIPTOR descriptor = {0, 0, JORSK_TX_FLAGS_USUAL};
            JorskDescribeBuffer(handle, packet.Buffer, packet.Length, &descriptor);
            VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                          "Setting TX descriptor to: 0x%08x'%08x (Queue=%4d, Packet=%4d)\n",
                          descriptor.Flags, descriptor.Length, queue, *count + 1);
            const VEK_STATUS posted = JorskPostDescriptor(handle, queue, descriptor);
            if (posted != VEK_SUCCESS) return posted;
        }
        return JorskMoveTransmitTail(handle, queue);
    });
}
