// Resets that take time.
#pragma once
#include "machine/brenq/controller.h"

namespace brenq_model {

// A core, global or firmware reset. It shows in the reset registers for the delay that they hold.
void StartReset(FUNCTION& function, RESET kind);

}  // namespace brenq_model
