// Physical ranges mapped into the process. Real memory is handed out as it is. A device's range
// gets addresses that can never be read, so that only the functions below reach it; any other
// touch, or an access outside every mapping, ends the program with a message.
#pragma once
#include <cstdint>

// Null: nothing answers at that address, or no room is left.
void* MachineMap(uint64_t physical, uint64_t length);
// False: no such mapping.
bool MachineUnmap(const void* address);

// These also work on real memory.
uint64_t MachineReadMapped(const volatile void* address, uint32_t bytes);
void MachineWriteMapped(volatile void* address, uint32_t bytes, uint64_t value);
void MachineCopyMapped(void* destination, const void* source, uint64_t length);
void MachineFillMapped(void* destination, uint8_t value, uint64_t length);
