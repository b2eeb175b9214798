// The interrupt causes of a port, for the topics that have something to report.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"

namespace dovra_model {

constexpr uint32_t CAUSE_FRAME_RECEIVED = Bit(7);
constexpr uint32_t CAUSE_RECEIVE_OVERRUN = Bit(6);
constexpr uint32_t CAUSE_LINK_CHANGED = Bit(2);
constexpr uint32_t CAUSE_TRANSMIT_QUEUE_EMPTY = Bit(1);
constexpr uint32_t CAUSE_DESCRIPTOR_WRITTEN_BACK = Bit(0);

void RaiseCauses(FUNCTION& function, uint32_t causes);

}  // namespace dovra_model
