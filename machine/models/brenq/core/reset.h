// Resets that take time.
#pragma once
#include "machine/models/brenq/core/chip.h"

namespace brenq_model {

// The handler of the register whose bit 0 resets the function. The family lists it, and clears its
// cell at every reset.
void WriteFunctionReset(FUNCTION& function, uint32_t offset, uint32_t value);

// A core, global or firmware reset. It shows in the reset registers for the delay that they hold.
void StartReset(FUNCTION& function, RESET kind);
// The same, but it shows at once, begins only after `notice` microseconds, and is over soon after.
void AnnounceReset(FUNCTION& function, RESET kind, uint64_t notice);

}  // namespace brenq_model
