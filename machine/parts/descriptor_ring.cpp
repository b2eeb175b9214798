/*
 * Moves descriptor words between a caller's buffer and a ring in host memory by DMA. Fetching and
 * writing back first test ownership and size, then turn the distance from the head into a bus
 * address; advancing alone changes the record.
 */
#include "machine/parts/descriptor_ring.h"

#include <algorithm>

#include "machine/model.h"

namespace {

bool Reaches(const MACHINE_RING& ring, uint32_t ahead, uint64_t bytes) {
    return ahead < MachineRingOwned(ring) && bytes <= ring.DescriptorBytes;
}

uint32_t IndexOf(const MACHINE_RING& ring, uint32_t ahead) {
    // The sum is made in 64 bits so that it cannot wrap before the remainder. Count must not be 0,
    // which the callers' ownership test has ruled out.
    return (uint64_t{ring.Head} + ahead) % ring.Count;
}

uint64_t AddressOf(const MACHINE_RING& ring, uint32_t ahead) {
    return ring.Base + uint64_t{IndexOf(ring, ahead)} * ring.DescriptorBytes;
}

}  // namespace

uint32_t MachineRingOwned(const MACHINE_RING& ring) {
    if (ring.Head >= ring.Count || ring.Tail >= ring.Count) return 0;
    // With Count 4, Head 3 and Tail 1 the ring wraps: 4 - 3 + 1 = 2.
    return ring.Tail >= ring.Head ? ring.Tail - ring.Head : ring.Count - ring.Head + ring.Tail;
}

bool MachineRingFetch(const MACHINE_RING& ring, uint32_t ahead, std::span<uint64_t> words) {
    return Reaches(ring, ahead, words.size_bytes()) &&
           MachineDmaRead(ring.Device, AddressOf(ring, ahead), words.data(), words.size_bytes());
}

bool MachineRingWriteBack(const MACHINE_RING& ring, uint32_t ahead, std::span<const uint64_t> words,
                          uint32_t first) {
    const uint64_t skipped = first * sizeof(uint64_t);
    return Reaches(ring, ahead, skipped + words.size_bytes()) &&
           MachineDmaWrite(ring.Device, AddressOf(ring, ahead) + skipped, words.data(),
                           words.size_bytes());
}

void MachineRingAdvance(MACHINE_RING* ring, uint32_t count) {
    count = std::min(count, MachineRingOwned(*ring));
    if (count != 0) ring->Head = IndexOf(*ring, count);
}
