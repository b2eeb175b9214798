// Updates of the NVM's modules. The pieces of a module go into its spare area, and with the last
// one the two pointers change places: until then the old module is untouched. A flat NVM has no
// spare areas; its modules are erased and written in place.
#pragma once
#include "machine/models/brenq/nvm_commands.h"

namespace brenq_model {

// One piece, for a command whose access and buffer have been checked. Gives its return value.
uint16_t WriteModule(FUNCTION& function, COMMAND& command, const NVM_TRANSFER& transfer);

}  // namespace brenq_model
