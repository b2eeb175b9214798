// Real memory: the counted heap, DMA blocks (see also model.h), and copies that a device and a
// driver on different threads may make of the same descriptor.
#pragma once
#include <cstddef>
#include <cstdint>

// Null when the allocation fails. Unless `zeroed`, the block holds a pattern.
void* MachineAllocate(size_t size, bool zeroed);
void MachineFree(void* block);

// Of any address inside a DMA block; else 0.
uint64_t MachineBusAddress(const void* address);

// Ascending, in 64-bit words with acquire and release wherever a side is aligned.
void MachineCopyWords(void* destination, const void* source, size_t length);
