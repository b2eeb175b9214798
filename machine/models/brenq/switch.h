// The controller's switch: a function's VSIs with their filters, its VEBs and its tunnel ports.
#pragma once
#include "machine/models/brenq/controller.h"

namespace brenq_model {

BRENQ_MODEL_SWITCH& SwitchOf(FUNCTION& function);
BRENQ_MODEL_VSI* FindVsi(FUNCTION& function, uint32_t seid);  // null: the function has none such

}  // namespace brenq_model
