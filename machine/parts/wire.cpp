/*
 * Carries frames between devices by calling the receiver's function directly from the send. The
 * ports share one map under one mutex, which WithPort holds only while a port is read or changed.
 * A sent frame first counts down its port's fault counters and is then lost, repeated, damaged or
 * passed on as it is through MachineInjectFrame.
 */
#include "machine/parts/wire.h"

#include <map>
#include <mutex>
#include <vector>

#include "machine/model.h"
#include "machine/parts/frame.h"

namespace {

struct PORT {
    void (*Receive)(MACHINE_DEVICE* device, MACHINE_FRAME frame) = nullptr;
    MACHINE_DEVICE* Peer = nullptr;
    uint32_t UntilDrop = 0;
    uint32_t UntilCorruption = 0;
    uint32_t CorruptByte = 0;
    bool CorruptUnnoticed = false;
    uint32_t UntilRepeat = 0;
};

struct WIRES {
    std::mutex Mutex;
    std::map<const MACHINE_DEVICE*, PORT> Ports;
};

// Answers what `use` makes of the function's port.
template <typename USE>
auto WithPort(const MACHINE_DEVICE* device, USE use) {
    // A device not yet in the map gets a default port here, with no peer and no receiver. The
    // result is returned by value, so callers hold no reference into the map once the lock is
    // gone.
    WIRES& wires = MachinePart<WIRES>();
    const std::lock_guard lock(wires.Mutex);
    return use(wires.Ports[device]);
}

void SetPeer(const MACHINE_DEVICE* device, MACHINE_DEVICE* peer) {
    WithPort(device, [&](PORT& port) { port.Peer = peer; });
}

// Counts a frame, and answers the port as the frame found it.
PORT CountFrame(PORT& port) {
    // A counter of 1 in this copy marks the frame as the one to hit; the port's own counter then
    // rests at 0. With n = 2 the first frame sees 2 and the second sees 1.
    const PORT before = port;
    if (port.UntilDrop != 0) --port.UntilDrop;
    if (port.UntilCorruption != 0) --port.UntilCorruption;
    if (port.UntilRepeat != 0) --port.UntilRepeat;
    return before;
}

}  // namespace

void MachineAddPort(MACHINE_DEVICE* device,
                    void (*receive)(MACHINE_DEVICE* device, MACHINE_FRAME frame)) {
    WithPort(device, [&](PORT& port) { port.Receive = receive; });
}

MACHINE_DEVICE* MachinePeer(const MACHINE_DEVICE* device) {
    return WithPort(device, [](const PORT& port) { return port.Peer; });
}

void MachineSendFrame(MACHINE_DEVICE* device, MACHINE_FRAME frame) {
    const PORT port = WithPort(device, CountFrame);
    if (port.Peer == nullptr || port.UntilDrop == 1) return;
    // The extra copy goes first and intact, even if the one after it is to be damaged.
    if (port.UntilRepeat == 1) MachineInjectFrame(port.Peer, frame);
    if (port.UntilCorruption != 1 || port.CorruptByte >= frame.size()) {
        return MachineInjectFrame(port.Peer, frame);
    }
    std::vector<uint8_t> damaged(frame.begin(), frame.end());
    damaged[port.CorruptByte] ^= 0xFF;
    if (port.CorruptUnnoticed)
        damaged = MachineWithCheckSequence(MachineTakeCheckSequence(damaged).Bytes);
    MachineInjectFrame(port.Peer, damaged);
}

bool MachinePassLoopback(MACHINE_DEVICE* device, std::span<uint8_t> frame) {
    const PORT port = WithPort(device, CountFrame);
    if (port.UntilCorruption == 1 && port.CorruptByte < frame.size())
        frame[port.CorruptByte] ^= 0xFF;
    return port.UntilDrop != 1;
}

void MachineConnect(MACHINE_DEVICE* first, MACHINE_DEVICE* second) {
    // Old partners must lose their pointers first, or they would go on sending to a device that is
    // now wired elsewhere.
    MachineDisconnect(first);
    MachineDisconnect(second);
    SetPeer(first, second);
    SetPeer(second, first);
}

void MachineDisconnect(MACHINE_DEVICE* device) {
    if (const MACHINE_DEVICE* peer = MachinePeer(device)) SetPeer(peer, nullptr);
    SetPeer(device, nullptr);
}

void MachineDropFrame(MACHINE_DEVICE* sender, uint32_t n) {
    WithPort(sender, [&](PORT& port) { port.UntilDrop = n; });
}

void MachineCorruptFrame(MACHINE_DEVICE* sender, uint32_t n, uint32_t byte, bool unnoticed) {
    WithPort(sender, [&](PORT& port) {
        port.UntilCorruption = n;
        port.CorruptByte = byte;
        port.CorruptUnnoticed = unnoticed;
    });
}

void MachineRepeatFrame(MACHINE_DEVICE* sender, uint32_t n) {
    WithPort(sender, [&](PORT& port) { port.UntilRepeat = n; });
}

void MachineInjectFrame(MACHINE_DEVICE* receiver, MACHINE_FRAME frame) {
    // Only the pointer is fetched under the lock: a `receive` that sends a frame itself would
    // otherwise lock the same mutex again.
    const auto receive = WithPort(receiver, [](const PORT& port) { return port.Receive; });
    if (receive != nullptr && MachineHasPower(receiver)) receive(receiver, frame);
}
