// What all topics of the 40 GbE model know of a controller and its functions.
#pragma once
#include "machine/models/brenq/core/chip.h"

namespace brenq_model {

constexpr uint32_t REGISTER_SPACE = 0x40'0000;
constexpr uint32_t PORT_COUNT = 4;

extern const CHIP kFirstGeneration;
extern const CHIP kSecondGeneration;

inline bool IsSecondGeneration(const CONTROLLER& controller) {
    return controller.Functions.front()->Chip == &kSecondGeneration;
}

struct NVM_MODE {
    bool Blank = false;  // the controller runs without an NVM
};
inline NVM_MODE& NvmModeOf(CONTROLLER& controller) { return controller.State.Of<NVM_MODE>(); }

struct QUEUE_SHARE {
    uint32_t First = 0;  // among the controller's
    uint32_t Count = 0;
};
inline QUEUE_SHARE& QueuesOf(FUNCTION& function) { return function.State.Of<QUEUE_SHARE>(); }

}  // namespace brenq_model
