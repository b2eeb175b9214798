// A ring of descriptors in the host's memory. The device owns those from the head up to, but not
// including, the tail: equal ones mean that it owns none. A model fills the record from its
// registers or a context, works through the ring, and stores Head back.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"

struct MACHINE_RING {
    MACHINE_DEVICE* Device = nullptr;
    uint64_t Base = 0;  // bus address
    uint32_t Count = 0;
    uint32_t DescriptorBytes = 16;
    uint32_t Head = 0;
    uint32_t Tail = 0;
};

// How many descriptors the device owns; none while head or tail lies outside the ring.
uint32_t MachineRingOwned(const MACHINE_RING& ring);

// These count descriptors from the head. False, with nothing moved: the device does not own that
// one, `words` reach beyond it, or the DMA fails.
bool MachineRingFetch(const MACHINE_RING& ring, uint32_t ahead, std::span<uint64_t> words);
// Writes from the descriptor's word `first` on, the last word last.
bool MachineRingWriteBack(const MACHINE_RING& ring, uint32_t ahead, std::span<const uint64_t> words,
                          uint32_t first = 0);

// Gives `count` descriptors back to the host, at most those that the device owns.
void MachineRingAdvance(MACHINE_RING* ring, uint32_t count = 1);
