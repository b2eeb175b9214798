// The 100 GbE adapter of the simulated computer, and what tests may see of it. Of brenq_model.h,
// "Firmware commands", "Switches" and the functions for the NVM lock serve it too.
//
// Settings in machine.txt, beside those of every family (default: device=0xB000):
//   hold=nvm    another agent owns the NVM lock
//   blank=1     blank mode; without it the first bank's valid mark decides, when the power comes
//   debug=1     flash debug mode
//   flash=N     megabytes of the part: 1, 2, 4 (default) or 8
//   window=F    a flash window of 64 KB << F (default: the part's size); none: hidden
#pragma once
#include <cstdint>
#include <span>

#include "machine/models/brenq/brenq_model.h"

extern const MACHINE_MODEL kQeltModel;

constexpr uint32_t QELT_MODEL_SHADOW_RAM_WORDS = 0x8000;

// A new image, in bytes.
constexpr uint32_t QELT_MODEL_MODULE_7_START = 0x2'0000;
constexpr uint32_t QELT_MODEL_MODULE_7_SIZE = 0x3000;
constexpr uint32_t QELT_MODEL_MODULE_13_START = 0x3'0000;
constexpr uint32_t QELT_MODEL_MODULE_13_SIZE = 0x2000;

// The part itself. A change in its first 64 KB shows in the shadow RAM, unless that holds writes
// that were not saved yet.
std::span<uint8_t> QeltModelFlash(MACHINE_DEVICE* device);
// With the writes that were not saved yet.
uint16_t QeltModelWord(MACHINE_DEVICE* device, uint32_t word);
// Changes shadow RAM and flash alike; the checksum stays as it is.
void QeltModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// What word 0x3F has to hold in a shadow RAM of this size.
uint16_t QeltModelChecksum(MACHINE_DEVICE* device, uint32_t words = QELT_MODEL_SHADOW_RAM_WORDS);
