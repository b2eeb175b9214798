// The shadow RAM. While nothing was written into it, it is the valid bank of the flash itself, so
// that every process sees what another one has saved. Unsaved writes are the process's own.
#pragma once
#include "machine/models/brenq/nvm_layout.h"

namespace brenq_model {

const uint8_t* ShadowRam(CONTROLLER& controller);            // BANK_BYTES of them
uint16_t ShadowWord(CONTROLLER& controller, uint32_t word);  // all ones beyond the end
// Gives the shadow RAM a copy of its own, to be written or to outlast a change of the flash.
uint8_t* DetachShadowRam(CONTROLLER& controller);
// Writes it into the other bank and moves the valid mark there. At every moment a valid bank holds
// either the old words or all the new ones.
void SaveShadowRam(CONTROLLER& controller);

}  // namespace brenq_model
