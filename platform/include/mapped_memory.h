// Accesses to mapped device ranges, which are not readable as memory here. Each function also
// works on real memory, where aligned data move as 64-bit words with acquire and release, the
// last word last. `bytes` is 1, 2, 4 or 8.
#pragma once
#include <cstdint>

uint64_t MappedRead(const volatile void* address, uint32_t bytes);
void MappedWrite(volatile void* address, uint32_t bytes, uint64_t value);
void MappedCopy(void* destination, const void* source, uint64_t length);
void MappedFill(void* destination, uint8_t value, uint64_t length);
