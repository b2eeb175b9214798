// Descriptors in DMA memory: 16 bytes for the types up to 3, else 32.
#pragma once
#include <cstdint>

// With `direct` 1 and DMA memory mapped into the process the caller works in place: the read
// returns `descriptor` and the write does nothing. Otherwise both copy, and the read returns
// `local`.
void* _VekReadDescriptor(void* descriptor, void* local, uint32_t type, uint8_t direct);
void _VekWriteDescriptor(void* descriptor, const void* local, uint32_t type, uint8_t direct);
void* _VekGetDescriptorAddress(void* descriptor, uint32_t type);
void _VekDumpDescriptor(const void* local, uint32_t type);
