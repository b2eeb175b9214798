// What tests may see and change of the registers of any model that is built from the kit. Nothing
// here is logged, moves the clock or can be made to fail.
#pragma once
#include <cstdint>

#include "machine/machine.h"

// As the host would read it now, with whatever a read sets off.
uint32_t ModelRegister(MACHINE_DEVICE* device, uint32_t offset);
// Stores a value, also in a read-only register, and sets nothing off. A register whose value the
// model computes is changed with ModelForceBits.
void ModelSetRegister(MACHINE_DEVICE* device, uint32_t offset, uint32_t value);
// From now on the bits of `mask` read as in `bits`: a busy bit that never falls, a dead register.
// A mask of 0 takes that back.
void ModelForceBits(MACHINE_DEVICE* device, uint32_t offset, uint32_t mask, uint32_t bits);
