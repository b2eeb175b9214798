// The other end of a fiber or SerDes link, for the topics that model this end.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/dovra_model.h"

namespace dovra_model {

constexpr uint64_t kNegotiationUs = 15 * MILLISECOND;

struct FIBER {
    DOVRA_MODEL_PARTNER Partner = DOVRA_MODEL_PARTNER::NEGOTIATING;
    uint64_t NegotiatedAt = 0;
};

inline FIBER& FiberOf(FUNCTION& function) { return function.State.Of<FIBER>(); }

}  // namespace dovra_model
