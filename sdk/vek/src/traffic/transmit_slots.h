// The packets of an adapter's transmit queues, and the buffers of the pool that they are in.
//
// A packet is loaded, sent and finished. Loaded packets wait in a list beside the ring until a
// burst sends them in their order; single packets are sent at once. A sent packet belongs to the
// slot of the ring that has its descriptor, until the family finds that slot finished. Both the
// list and the slot have a use of the packet's buffer, which is free again when neither has.
//
// Once a ring was loaded whole, what is loaded stays so, and bursts go through the list again and
// again, until the ring is set up anew.
//
// A queue gives the buffers of finished packets back when it is counted. When the pool runs dry all
// queues are counted. When that brings nothing, and nothing is under way that would, loaded packets
// are given up: they wait until somebody sends them, which may never happen.
//
// The descriptors are the family's, and so is the knowledge of which slots are finished.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "traffic/transmit_buffers.h"
#include "vek/os.h"

// Runs `work` while no other thread changes a ring's packets or the pool. A family writes its
// descriptors and moves the tail in here, since another queue's thread may count the ring.
// `work` must not call this function, nor any other that waits for the same lock: those of the
// first two sections below, those of the pool, and the counting of descriptors.
template <typename Work>
auto VekWithTransmitRings(VEK_ADAPTER_HANDLE handle, Work work) {
    const SPIN_LOCK_HELD held(&handle->TransmitBuffers.Lock);
    return work();
}

// ---- The memory for a ring of `count` slots

// The result is the array with the buffer of each slot, or null.
uint32_t* _VekAllocateTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t count);
void _VekFreeTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// For a pool that starts anew: no queue has a packet any more.
void _VekForgetTransmitPackets(VEK_ADAPTER_HANDLE handle);

// ---- Before a packet is sent or loaded

// Counts the queues behind this one, and then itself, until the pool has `needed` free buffers.
void _VekReclaimTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t needed);
// Whether the queue has three free resources, or four before the end of a packet. *free becomes
// their number, 0 if they could not be counted.
bool _VekHasRoomToTransmit(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool with_packet,
                           bool end_of_packet, uint32_t* free);
// The buffer that has the packet now, or VEK_NO_TRANSMIT_BUFFER.
uint32_t _VekCopyToTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length);

// Gives up what the next batch replaces: all that is loaded, unless the ring was loaded whole and
// gets a smaller batch, which replaces only what comes next. Then sees to it that the pool has a
// free buffer, if it can.
void _VekMakeRoomToLoad(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool whole);

struct VEK_TRANSMIT_BATCH {
    const void* Data;
    uint32_t PacketLength;
    uint32_t Packets;  // in `Data`
    uint32_t Count;    // how often one is loaded; they take turns
    bool Whole;
    uint32_t FirstSlot;  // that a burst would fill now; for the trace
    uint32_t SlotsPerPacket = 1;
    const char* Sent = "transmitted";  // what the trace calls it
};
// Goes on with fewer packets when the pool runs out, and fails when there is none.
VEK_STATUS _VekLoadTransmitBatch(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                 const VEK_TRANSMIT_BATCH& batch);

// ---- Inside VekWithTransmitRings

// The slot sends the packet in `buffer`, whose use it takes over.
void _VekPostPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t slot, uint32_t buffer);

// Lowers *count to the packets that a burst can send. VEK_RESOURCE_UNAVAILABLE: what was loaded has
// been given up.
VEK_STATUS _VekCountLoadedPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count);
// The slot sends the next loaded packet, which there must be.
VEK_LOADED_PACKET _VekPostLoadedPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t slot);

// The first slot that was not finished when the ring was counted last.
uint32_t _VekOldestTransmitSlot(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// Of the slots before `next`, those from `head` on are still under way; none when they are equal.
void _VekFinishTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t head,
                             uint32_t next);
// No slot is under way, and nothing is loaded.
void _VekEmptyTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue);
