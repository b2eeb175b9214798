// The firmware's lock on the NVM. It has one owner at a time, among functions, processes and other
// agents, and lapses when the time that was granted is over.
#pragma once
#include "machine/models/brenq/core/chip.h"

namespace brenq_model {

enum class NVM_ACCESS : uint32_t { NONE, READ, WRITE };

NVM_ACCESS NvmAccess(FUNCTION& function);
// The milliseconds for which somebody else still holds the lock; 0: nobody does.
uint32_t NvmLockedByOthers(FUNCTION& function);

}  // namespace brenq_model
