// Where a frame goes: through a loopback or onto the wire, and into which receive queue.
#include "machine/brenq/frames.h"

namespace brenq_model {
namespace {

constexpr uint32_t MAC_CONTROL_10G = 0x1E'2000;
constexpr uint32_t LOOPBACK_10G = Bit(15);
constexpr uint32_t MAC_CONTROL_40G = 0x1E'3050;
constexpr uint32_t LOOPBACK_40G = Bit(0);

bool IsMacLooped(FUNCTION& function) {
    return (Cell(function, MAC_CONTROL_10G) & LOOPBACK_10G) ||
           (Cell(function, MAC_CONTROL_40G) & LOOPBACK_40G);
}

}  // namespace

void ForwardFrame(FUNCTION& function, FRAME frame) {
    if (frame.TargetVsi || IsMacLooped(function)) return FrameArrives(function, frame);
    SendOnWire(function, frame);
}

void FrameArrives(FUNCTION& function, FRAME frame) { ReceiveFrame(function, 0, frame); }

}  // namespace brenq_model
