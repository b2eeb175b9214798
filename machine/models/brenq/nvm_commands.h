// What the firmware's commands that read and change the NVM have in common.
#pragma once
#include "machine/models/brenq/core/nvm_lock.h"
#include "machine/models/brenq/core/nvm_transfer.h"

namespace brenq_model {

// The return value for a function that may not do this now, else 0.
uint16_t CheckNvmAccess(FUNCTION& function, NVM_ACCESS needed);

}  // namespace brenq_model
