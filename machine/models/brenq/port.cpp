// A function's end of the wire, where frames get and lose their check sequence.
#include "machine/models/brenq/frames.h"
#include "machine/models/brenq/queues.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace brenq_model {
namespace {

void Receive(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    FrameArrives(ENTRY(device).Function, TakeCheckSequence({.Bytes = bytes}));
}

bool Create(FUNCTION& function) {
    MachineAddPort(function.Device, Receive);
    return true;
}

}  // namespace

extern const TOPIC kPortTopic = {.Create = Create};

FRAME TakeCheckSequence(FRAME frame) {
    const MACHINE_CHECKED_FRAME checked = MachineTakeCheckSequence(frame.Bytes);
    frame.Bytes = checked.Bytes;
    frame.Damaged = checked.Damaged;
    return frame;
}

void SendOnWire(FUNCTION& function, const FRAME& frame) {
    MachineSendFrame(function.Device, MachineWithCheckSequence(frame.Bytes, frame.Damaged));
}

}  // namespace brenq_model

void BrenqModelInjectFrame(MACHINE_DEVICE* device, std::span<const uint8_t> frame) {
    MachineInjectFrame(device, MachineWithCheckSequence(frame));
}
