#include "traffic/transmit_slots.h"

#include <algorithm>
#include <span>
#include <utility>

#include "vek/operations.h"

namespace {

constexpr uint32_t kNeededAtEndOfPacket = 3;  // free resources; before its end one more

VEK_TRANSMIT_SLOTS& RingOf(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return handle->TransmitBuffers.Rings[queue];
}

uint32_t Distance(const VEK_TRANSMIT_SLOTS& ring, uint32_t from, uint32_t to) {
    return to >= from ? to - from : ring.Count + to - from;
}

// ---- Inside VekWithTransmitRings

// `place` belongs to a slot or to a loaded packet.
void Replace(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t& place, uint32_t buffer) {
    if (place != VEK_NO_TRANSMIT_BUFFER) _VekDropTransmitBuffer(pool, place);
    place = buffer;
}

void Unload(VEK_TRANSMIT_BUFFER_POOL& pool, VEK_TRANSMIT_SLOTS& ring) {
    for (VEK_LOADED_PACKET& packet : std::span(ring.Loaded, ring.LoadedCount)) {
        Replace(pool, packet.Buffer, VEK_NO_TRANSMIT_BUFFER);
    }
    ring.LoadedCount = ring.NextLoaded = 0;
}

bool IsUnderWay(const VEK_TRANSMIT_SLOTS& ring) {
    return std::ranges::any_of(std::span(ring.Sent, ring.Count),
                               [](uint32_t buffer) { return buffer != VEK_NO_TRANSMIT_BUFFER; });
}

void Load(VEK_TRANSMIT_BUFFER_POOL& pool, VEK_TRANSMIT_SLOTS& ring, const VEK_TRANSMIT_BATCH& batch,
          std::span<const uint32_t> buffers) {
    ring.Repeats |= batch.Whole;
    ring.GivenUp = false;
    uint32_t count = batch.Count;
    if (ring.LoadedCount == 0) {
        if (ring.Repeats) count = ring.Count / batch.SlotsPerPacket;
        ring.LoadedCount = count;
    }
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t packet = i % buffers.size();
        VEK_LOADED_PACKET& loaded = ring.Loaded[(ring.NextLoaded + i) % ring.LoadedCount];
        if (i >= buffers.size()) ++pool.Entries[buffers[packet]].UseCount;
        Replace(pool, loaded.Buffer, buffers[packet]);
        loaded.Length = batch.PacketLength;
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Copying buffer offset %d to descriptor index %d for packetsize %d\n",
                      packet * batch.PacketLength,
                      (batch.FirstSlot + (i + 1) * batch.SlotsPerPacket - 1) % ring.Count,
                      batch.PacketLength);
    }
}

// Gives loaded packets up until the pool has `needed` buffers. All queues have just been counted.
// Those behind `queue` go first: who loads all of them in turn keeps what he has just loaded.
// True: there are more buffers now, and enough.
bool UnloadRings(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t needed) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    if (_VekCountFreeTransmitBuffers(handle) >= needed) return false;
    return VekWithTransmitRings(handle, [&] {
        const std::span rings(pool.Rings, pool.RingCount);
        if (std::ranges::any_of(rings, IsUnderWay)) return false;
        for (uint32_t n = 1; n <= rings.size() && pool.FreeCount < needed; ++n) {
            VEK_TRANSMIT_SLOTS& ring = rings[(queue + n) % rings.size()];
            ring.GivenUp |= ring.LoadedCount != 0;
            Unload(pool, ring);
        }
        return pool.FreeCount >= needed;
    });
}

// The records are made with the first ring: only then is the number of queues certain.
bool HasRecords(VEK_ADAPTER_HANDLE handle) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    return VekWithTransmitRings(handle, [&] {
        if (pool.Rings != nullptr) return true;
        pool.RingCount = VekGetTxQueueCount(handle);
        pool.Rings = VekAllocate<VEK_TRANSMIT_SLOTS>(pool.RingCount);
        if (pool.Rings == nullptr) pool.RingCount = 0;
        return pool.Rings != nullptr;
    });
}

}  // namespace

// ---- Memory

uint32_t* _VekAllocateTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t count) {
    if (!HasRecords(handle)) return nullptr;
    uint32_t* sent = VekAllocate<uint32_t>(count);
    auto* loaded = VekAllocate<VEK_LOADED_PACKET>(count);
    if (sent == nullptr || loaded == nullptr) {
        VekFreeMemory(sent);
        VekFreeMemory(loaded);
        return nullptr;
    }
    std::fill_n(sent, count, VEK_NO_TRANSMIT_BUFFER);
    std::fill_n(loaded, count, VEK_LOADED_PACKET{VEK_NO_TRANSMIT_BUFFER, 0});
    VekWithTransmitRings(handle, [&] {
        VEK_TRANSMIT_SLOTS& ring = RingOf(handle, queue);
        ring = {};
        ring.Count = count;
        ring.Sent = sent;
        ring.Loaded = loaded;
    });
    return sent;
}

void _VekFreeTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (queue >= handle->TransmitBuffers.RingCount) return;
    VEK_TRANSMIT_SLOTS old = {};
    VekWithTransmitRings(handle, [&] {
        _VekEmptyTransmitSlots(handle, queue);
        std::swap(old, RingOf(handle, queue));
    });
    VekFreeMemory(old.Sent);
    VekFreeMemory(old.Loaded);
}

void _VekForgetTransmitPackets(VEK_ADAPTER_HANDLE handle) {
    VekWithTransmitRings(handle, [&] {
        for (uint32_t queue = 0; queue < handle->TransmitBuffers.RingCount; ++queue) {
            _VekEmptyTransmitSlots(handle, queue);
        }
    });
}

// ---- Before a packet is sent or loaded

void _VekReclaimTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t needed) {
    const uint32_t rings = handle->TransmitBuffers.RingCount;
    for (uint32_t n = 1; n <= rings && _VekCountFreeTransmitBuffers(handle) < needed; ++n) {
        uint32_t unused = 0;
        (void)VekGetTransmitDescriptorCountOnQueue(handle, (queue + n) % rings, &unused);
    }
}

bool _VekHasRoomToTransmit(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool with_packet,
                           bool end_of_packet, uint32_t* free) {
    const uint32_t needed = kNeededAtEndOfPacket + (end_of_packet ? 0 : 1);
    const auto has_room = [&] {
        *free = 0;
        (void)(with_packet ? _VekGetTransmitResourceCountOnQueue(handle, queue, free)
                           : VekGetTransmitDescriptorCountOnQueue(handle, queue, free));
        return *free >= needed;
    };
    return has_room() || (with_packet && UnloadRings(handle, queue, needed) && has_room());
}

uint32_t _VekCopyToTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length) {
    uint32_t buffer = _VekGetFreeTransmitBuffer(handle, queue);
    if (buffer == VEK_NO_TRANSMIT_BUFFER) {
        _VekReclaimTransmitBuffers(handle, queue, 1);
        buffer = _VekGetFreeTransmitBuffer(handle, queue);
    }
    if (buffer == VEK_NO_TRANSMIT_BUFFER) return buffer;
    VekUserToKernelMemcpy(handle->TransmitBuffers.Entries[buffer].Address, packet, length);
    return buffer;
}

void _VekMakeRoomToLoad(VEK_ADAPTER_HANDLE handle, uint32_t queue, bool whole) {
    VekWithTransmitRings(handle, [&] {
        VEK_TRANSMIT_SLOTS& ring = RingOf(handle, queue);
        if (whole || !ring.Repeats) Unload(handle->TransmitBuffers, ring);
    });
    _VekReclaimTransmitBuffers(handle, queue, 1);
    (void)UnloadRings(handle, queue, 1);
}

VEK_STATUS _VekLoadTransmitBatch(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                 const VEK_TRANSMIT_BATCH& batch) {
    const uint32_t wanted = std::min(batch.Packets, batch.Count);
    uint32_t* buffers = VekAllocate<uint32_t>(wanted);
    if (buffers == nullptr) return VEK_ALLOCATION_FAILED;
    const auto* packet = static_cast<const uint8_t*>(batch.Data);
    uint32_t copied = 0;
    for (; copied < wanted; ++copied, packet += batch.PacketLength) {
        buffers[copied] = _VekCopyToTransmitBuffer(handle, queue, packet, batch.PacketLength);
        if (buffers[copied] == VEK_NO_TRANSMIT_BUFFER) break;
    }
    if (copied == 0) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Not enough buffers (%d) to transmit any of the requested packets (%d)\n",
                      copied, batch.Packets);
    } else if (copied < wanted) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Not enough buffers (%d) to transmit all packets (%d).Only pakets that have "
                      "assigned buffer will be %s\n",
                      copied, batch.Packets, batch.Sent);
    }
    if (copied != 0) {
        VekWithTransmitRings(handle, [&] {
            Load(handle->TransmitBuffers, RingOf(handle, queue), batch, {buffers, copied});
        });
    }
    VekFreeMemory(buffers);
    return copied != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

// ---- Inside VekWithTransmitRings

void _VekPostPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t slot, uint32_t buffer) {
    Replace(handle->TransmitBuffers, RingOf(handle, queue).Sent[slot], buffer);
}

VEK_STATUS _VekCountLoadedPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    const VEK_TRANSMIT_SLOTS& ring = RingOf(handle, queue);
    if (ring.Repeats && ring.LoadedCount != 0) return VEK_SUCCESS;
    *count = std::min(*count, ring.LoadedCount - ring.NextLoaded);
    return ring.Repeats || ring.GivenUp ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS;
}

VEK_LOADED_PACKET _VekPostLoadedPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t slot) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    VEK_TRANSMIT_SLOTS& ring = pool.Rings[queue];
    VEK_LOADED_PACKET& loaded = ring.Loaded[ring.NextLoaded];
    const VEK_LOADED_PACKET packet = loaded;
    if (ring.Repeats) {
        ++pool.Entries[packet.Buffer].UseCount;
    } else {
        loaded.Buffer = VEK_NO_TRANSMIT_BUFFER;
    }
    Replace(pool, ring.Sent[slot], packet.Buffer);
    if (++ring.NextLoaded == ring.LoadedCount) {
        ring.NextLoaded = 0;
        if (!ring.Repeats) ring.LoadedCount = 0;
    }
    return packet;
}

uint32_t _VekOldestTransmitSlot(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return RingOf(handle, queue).Oldest;
}

void _VekFinishTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t head,
                             uint32_t next) {
    VEK_TRANSMIT_SLOTS& ring = RingOf(handle, queue);
    const uint32_t under_way = Distance(ring, head, next);
    for (uint32_t left = Distance(ring, ring.Oldest, next); left > under_way; --left) {
        Replace(handle->TransmitBuffers, ring.Sent[ring.Oldest], VEK_NO_TRANSMIT_BUFFER);
        ring.Oldest = ring.Oldest + 1 < ring.Count ? ring.Oldest + 1 : 0;
    }
}

void _VekEmptyTransmitSlots(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_TRANSMIT_BUFFER_POOL& pool = handle->TransmitBuffers;
    VEK_TRANSMIT_SLOTS& ring = pool.Rings[queue];
    for (uint32_t& buffer : std::span(ring.Sent, ring.Count)) {
        Replace(pool, buffer, VEK_NO_TRANSMIT_BUFFER);
    }
    Unload(pool, ring);
    ring.Oldest = 0;
    ring.Repeats = ring.GivenUp = false;
}
