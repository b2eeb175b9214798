// Checks that every family's recognition has to pass.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// A function with these settings of machine.txt is accepted by that module alone, by either kind of
// location; it has that MAC type and name. Opening it without flags answers `opening` and leaves
// nothing behind.
void ExpectRecognised(const char* settings, uint32_t module, VEK_MAC_TYPE type, const char* name,
                      VEK_STATUS opening);

// How many device IDs of a vendor the module accepts. Fails the test for one that it shares.
uint32_t CountAcceptedIds(uint32_t module, uint16_t vendor);

// The MAC type that `set` stores for an adapter with these IDs; checks its result and its memory.
VEK_MAC_TYPE StoredMacType(bool (*set)(VEK_ADAPTER_STRUCTURE*), uint16_t vendor, uint16_t device,
                           void* private_area = nullptr);
