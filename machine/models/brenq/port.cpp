// A function's end of the wire, where frames get and lose their check sequence.
#include "machine/models/brenq/frames.h"
#include "machine/models/brenq/queues.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace brenq_model {
namespace {

constexpr BYTES CHECK_SEQUENCE = {0, CHECK_SEQUENCE_BYTES};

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
    frame.Damaged = true;
    if (frame.Bytes.size() < CHECK_SEQUENCE_BYTES) return frame;
    const uint64_t stored = Get(frame.Bytes.last(CHECK_SEQUENCE_BYTES).data(), CHECK_SEQUENCE);
    frame.Bytes = frame.Bytes.first(frame.Bytes.size() - CHECK_SEQUENCE_BYTES);
    frame.Damaged = stored != CheckSequence(frame.Bytes);
    return frame;
}

std::vector<uint8_t> WithCheckSequence(const FRAME& frame) {
    std::vector<uint8_t> bytes(frame.Bytes.size() + CHECK_SEQUENCE_BYTES);
    const auto end = std::ranges::copy(frame.Bytes, bytes.data()).out;
    const uint32_t right = CheckSequence(frame.Bytes);
    Put(end, CHECK_SEQUENCE, frame.Damaged ? ~right : right);
    return bytes;
}

void SendOnWire(FUNCTION& function, const FRAME& frame) {
    MachineSendFrame(function.Device, WithCheckSequence(frame));
}

}  // namespace brenq_model

void BrenqModelInjectFrame(MACHINE_DEVICE* device, std::span<const uint8_t> frame) {
    MachineInjectFrame(device, brenq_model::WithCheckSequence({.Bytes = frame}));
}
