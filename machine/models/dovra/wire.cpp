// A port's end of the wire, and the counting of frames.
#include <algorithm>

#include "machine/models/dovra/circuit_breaker.h"
#include "machine/models/dovra/loopback.h"
#include "machine/models/dovra/traffic.h"
#include "machine/parts/frame.h"

namespace dovra_model {
namespace {

constexpr uint32_t ALL_SENT_BYTES = 0x40C8;
constexpr uint32_t ALL_SENT = 0x40D4;
constexpr FRAME_COUNTERS kSent = {.Good = 0x4080,
                                  .GoodBytes = 0x4090,
                                  .Multicasts = 0x40F0,
                                  .Broadcasts = 0x40F4,
                                  .BySize = 0x40D8};
constexpr uint32_t kLargestOfSize[] = {64, 127, 255, 511, 1023};

bool HasLink(FUNCTION& port) { return PortOf(port).Link != nullptr && PortOf(port).Link(port).Up; }

void ReceiveFromWire(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    const ENTRY entry(device);
    if (LoopsBack(entry.Function) || !HasLink(entry.Function)) return;
    const MACHINE_CHECKED_FRAME frame = MachineTakeCheckSequence(bytes);
    ReceiveFrame(entry.Function, frame.Bytes, frame.Damaged);
}

bool Create(FUNCTION& port) {
    MachineAddPort(port.Device, ReceiveFromWire);
    return true;
}

}  // namespace

void CountBytes(FUNCTION& port, uint32_t counter, MACHINE_FRAME frame) {
    const uint32_t bytes = frame.size() + MACHINE_CHECK_SEQUENCE_BYTES;
    if ((Cell(port, counter) += bytes) < bytes) ++Cell(port, counter + 4);
}

void CountGoodFrame(FUNCTION& port, const FRAME_COUNTERS& counters, MACHINE_FRAME frame) {
    ++Cell(port, counters.Good);
    CountBytes(port, counters.GoodBytes, frame);
    const MACHINE_CAST cast = MachineCastOf(frame);
    if (cast == MACHINE_CAST::MULTICAST) ++Cell(port, counters.Multicasts);
    if (cast == MACHINE_CAST::BROADCAST) ++Cell(port, counters.Broadcasts);
    const auto* size =
        std::ranges::lower_bound(kLargestOfSize, frame.size() + MACHINE_CHECK_SEQUENCE_BYTES);
    ++Cell(port, counters.BySize + 4 * (size - kLargestOfSize));
}

void SendFrame(FUNCTION& port, MACHINE_FRAME frame, bool damaged) {
    const bool loops = LoopsBack(port);
    if ((!loops && !HasLink(port)) || BreakerStopsSending(port, frame)) return;
    TrafficOf(port).LastSentAt = MachineTime();
    ++Cell(port, ALL_SENT);
    CountBytes(port, ALL_SENT_BYTES, frame);
    CountGoodFrame(port, kSent, frame);
    if (loops) return ReceiveFrame(port, frame, damaged);
    MachineSendFrame(port.Device, MachineWithCheckSequence(frame, damaged));
}

extern const TOPIC kWireTopic = {.Create = Create};

}  // namespace dovra_model
