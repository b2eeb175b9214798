#include <mapped_memory.h>

#include "machine/bus/mappings.h"

uint64_t MappedRead(const volatile void* address, uint32_t bytes) {
    return MachineReadMapped(address, bytes);
}

void MappedWrite(volatile void* address, uint32_t bytes, uint64_t value) {
    MachineWriteMapped(address, bytes, value);
}

void MappedCopy(void* destination, const void* source, uint64_t length) {
    MachineCopyMapped(destination, source, length);
}

void MappedFill(void* destination, uint8_t value, uint64_t length) {
    MachineFillMapped(destination, value, length);
}
