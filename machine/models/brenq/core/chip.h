// What the topics of a 40 GbE or 100 GbE controller know of it as a whole, and the topics that both
// families list in their chips.
#pragma once
#include "machine/kit/controller.h"
#include "machine/models/brenq/brenq_model.h"

namespace brenq_model {

using namespace kit;

extern const TOPIC kResetTopic;       // but for the register that resets one function: see reset.h
extern const TOPIC kAdminQueueTopic;  // without the tools queue
extern const TOPIC kNvmLockTopic;
extern const TOPIC kIntegratedFlashTopic;  // on the part that flash_part.h keeps

inline BRENQ_MODEL_SWITCHES& SwitchesOf(CONTROLLER& controller) {
    return controller.State.Of<BRENQ_MODEL_SWITCHES>();
}

}  // namespace brenq_model
