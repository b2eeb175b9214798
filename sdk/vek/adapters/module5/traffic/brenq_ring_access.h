// The descriptors of the transmit and receive rings, and the registers that move through them.
#pragma once
#include <cstdint>

#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_queue_ring.h"
#include "module5/traffic/brenq_queues.h"
#include "traffic/descriptors.h"
#include "traffic/transmit_buffers.h"
#include "vek/os.h"
#include "vek/registers.h"

constexpr uint32_t BRENQ_TX_TAIL(uint32_t queue) { return 0x108000 + 4 * queue; }
constexpr uint32_t BRENQ_RX_TAIL(uint32_t queue) { return 0x128000 + 4 * queue; }

// A transmit descriptor, or the first half of a receive descriptor.
struct BRENQ_SLOT {
    uint64_t First;
    uint64_t Second;
};

struct BRENQ_RX_DESCRIPTOR {
    BRENQ_SLOT Base;
    BRENQ_SLOT Extension;  // of the 32-byte form only
};

// What _VekReadDescriptor and _VekWriteDescriptor call the two sizes.
constexpr uint32_t BRENQ_ONE_SLOT = 0;
constexpr uint32_t BRENQ_TWO_SLOTS = 4;

inline BRENQ_SLOT* _VekBrenqRingSlot(const brenq_queue_ring& ring, uint32_t slot) {
    return static_cast<BRENQ_SLOT*>(ring.ring) + slot;
}

inline BRENQ_SLOT* _VekBrenqShadowSlot(const brenq_queue_ring& ring, uint32_t slot) {
    return static_cast<BRENQ_SLOT*>(ring.shadow_ring) + slot;
}

constexpr uint32_t _VekBrenqNextIndex(uint32_t index, uint32_t count) {
    return index + 1 < count ? index + 1 : 0;
}

// ---- Receive rings; an `index` counts descriptors

inline uint32_t _VekBrenqSlotsPerRxDescriptor(const brenq_queue_ring& ring) {
    return ring.receive.descriptor_type == BRENQ_RX_DESCRIPTORS_32_BYTES ? 2 : 1;
}

inline uint32_t _VekBrenqRxDescriptorCount(const brenq_queue_ring& ring) {
    return ring.count / _VekBrenqSlotsPerRxDescriptor(ring);
}

inline BRENQ_RX_DESCRIPTOR _VekBrenqReadRxDescriptor(const brenq_queue_ring& ring, uint32_t index) {
    const uint32_t slots = _VekBrenqSlotsPerRxDescriptor(ring);
    BRENQ_RX_DESCRIPTOR descriptor{};
    _VekReadDescriptor(_VekBrenqRingSlot(ring, index * slots), &descriptor,
                       slots == 1 ? BRENQ_ONE_SLOT : BRENQ_TWO_SLOTS, 0);
    return descriptor;
}

inline void _VekBrenqWriteRxDescriptor(const brenq_queue_ring& ring, uint32_t index,
                                       const BRENQ_RX_DESCRIPTOR& descriptor) {
    const uint32_t slots = _VekBrenqSlotsPerRxDescriptor(ring);
    _VekWriteDescriptor(_VekBrenqRingSlot(ring, index * slots), &descriptor,
                        slots == 1 ? BRENQ_ONE_SLOT : BRENQ_TWO_SLOTS, 0);
}
