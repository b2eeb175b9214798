// The flash part and the shadow RAM, which shows the part's first 64 KB until it is written.
#pragma once
#include "machine/models/brenq/core/flash_part.h"

namespace qelt_model {

using namespace kit;
using brenq_model::FlashBytes;
using brenq_model::SwitchesOf;

constexpr uint32_t SECTOR_BYTES = 0x1000;
constexpr uint32_t BANK_BYTES = 0x1'0000;

// Each is followed by the word with the module's size in sectors.
constexpr uint32_t MODULE_13_POINTER = 0x42;
constexpr uint32_t MODULE_7_POINTER = 0x44;
constexpr uint32_t POINTER_IN_SECTORS = Bit(15);

constexpr BYTES Word(uint32_t word) { return {2 * word, 2}; }

bool IsBlank(CONTROLLER& controller);
const uint8_t* ShadowRam(CONTROLLER& controller);
// To be changed: from here on it no longer follows the flash.
uint8_t* DetachShadowRam(CONTROLLER& controller);
void SaveShadowRam(CONTROLLER& controller);

uint64_t ReadFlashWindow(FUNCTION& function, uint64_t address, uint32_t bytes);

}  // namespace qelt_model
