// Where a frame goes: round in the switch, the MAC or the PHY, or onto the wire.
#include "machine/models/brenq/forwarding.h"

#include <algorithm>

#include "machine/models/brenq/external_phy.h"
#include "machine/models/brenq/switch.h"
#include "machine/models/brenq/traffic_model.h"

namespace brenq_model {
namespace {

constexpr uint32_t MAC_CONTROL_10G = 0x1E'2000;
constexpr uint32_t LOOPBACK_10G = Bit(15);
constexpr uint32_t MAC_CONTROL_40G = 0x1E'3050;
constexpr uint32_t LOOPBACK_40G = Bit(0);

constexpr uint32_t MAC_SETUP = 0x8'C260;
constexpr uint32_t SETUP_LOOPED = Bit(30);
constexpr BITS SETUP_RATE = {10, 8};
constexpr uint32_t RATE_10G = 4;
constexpr uint32_t RATE_40G = 5;

// By port: the bits that turn its lanes round.
constexpr struct {
    uint32_t Offset;
    // All of these bits must be set for the port to count as looped. Ports 2 and 3 share one
    // register and use different bits of it.
    uint32_t Looped;
} kLanes[PORT_COUNT] = {{0x8'E040, 0x07}, {0x8'E044, 0x07}, {0xA'403C, 0x06}, {0xA'403C, 0x30}};

constexpr uint16_t kFpgaBoards[] = {0x154B, 0x154C, 0xF0A2, 0xF0A3};

constexpr uint32_t LINE_CONTROL_10G = 0x1E'24E0;
constexpr uint32_t LINE_LOOPBACK_10G = Bit(1);
constexpr uint32_t LINE_CONTROL_40G = 0x1E'3550;
constexpr uint32_t LINE_LOOPBACK_40G = Bit(0);

struct EVERY_NTH {
    uint32_t N = 0;
    uint32_t Count = 0;

    // With N = 3 the third, sixth and ninth calls hit. With N = 0 the test stops early: nothing
    // hits and the count stands still.
    bool Hits() { return N != 0 && ++Count % N == 0; }
};

struct PORT {
    EVERY_NTH Lost;
    EVERY_NTH Spoilt;
    bool Reflecting = false;
};

// The MAC's own loopback bit is not enough: the setup must ask for a loop at the same rate, and
// the port's lanes must be turned round.
bool IsSetUpToLoop(FUNCTION& function, uint32_t rate) {
    const uint32_t setup = Cell(function, MAC_SETUP);
    const auto& lanes = kLanes[function.Port];
    return (setup & SETUP_LOOPED) && SETUP_RATE.Of(setup) == rate &&
           (Cell(function, lanes.Offset) & lanes.Looped) == lanes.Looped;
}

// An FPGA board has the slower MAC only, and no lanes.
bool IsMacLooped(FUNCTION& function) {
    if ((Cell(function, MAC_CONTROL_40G) & LOOPBACK_40G) && IsSetUpToLoop(function, RATE_40G)) {
        return true;
    }
    return (Cell(function, MAC_CONTROL_10G) & LOOPBACK_10G) &&
           (IsSetUpToLoop(function, RATE_10G) ||
            std::ranges::count(kFpgaBoards, function.Device->Identity.DeviceId) != 0);
}

// Both MACs' line controls must ask for it; one alone changes nothing.
bool IsLineLooped(FUNCTION& function) {
    return (Cell(function, LINE_CONTROL_10G) & LINE_LOOPBACK_10G) &&
           (Cell(function, LINE_CONTROL_40G) & LINE_LOOPBACK_40G);
}

void ReceiveAtPort(FUNCTION& function, const FRAME& frame) {
    CountAtPort(function, DIRECTION::RECEIVED, frame);
    if (!frame.Damaged) {
        StampFrame(function, DIRECTION::RECEIVED, frame);
        WakeOnFrame(function, frame);
    }
    // Damaged frames go on to the filters too, because it is up to the receiving queue whether bad
    // packets are stored.
    DeliverByFilters(function, frame);
}

// Between two such ports a frame would circle for ever.
void Reflect(FUNCTION& function, const FRAME& frame) {
    bool& reflecting = function.State.Of<PORT>().Reflecting;
    // SendOnWire may bring the frame back here before it returns, if the peer reflects as well.
    // The flag is then still set and the nested call drops the frame.
    if (reflecting || frame.Damaged) return;
    reflecting = true;
    SendOnWire(function, frame);
    reflecting = false;
}

void Route(FUNCTION& function, const FRAME& frame) {
    CountAtVsi(function, SwitchOf(function).Vsis.front().Number, DIRECTION::TRANSMITTED, frame);
    // A frame switched to a VSI skips the filters, the port's counters, the time stamp and the
    // wire.
    if (frame.TargetVsi) return DeliverToVsi(function, *frame.TargetVsi, frame);
    const bool mac_looped = IsMacLooped(function);
    // A loop in the MAC takes precedence over the switch. Otherwise a frame that some VSI accepts
    // ends here and doesn't count at the port; one that none accepts goes on outward.
    if (!mac_looped && IsSwitchLooped(function) && DeliverByFilters(function, frame)) return;

    CountAtPort(function, DIRECTION::TRANSMITTED, frame);
    if (frame.TimeSync) StampFrame(function, DIRECTION::TRANSMITTED, frame);
    if (mac_looped || IsPhyLoopedBack(function)) return ReceiveAtPort(function, frame);
    SendOnWire(function, frame);
}

}  // namespace

void ForwardFrame(FUNCTION& function, FRAME frame) {
    if (frame.Bytes.size() < MACHINE_ETHERNET_HEADER_BYTES) return;
    PORT& port = function.State.Of<PORT>();
    // A lost frame doesn't advance Spoilt. With both set to 2, frames 1, 3, 5 and 7 get through,
    // and 3 and 7 of them are spoilt.
    if (port.Lost.Hits()) return;
    // FRAME merely views its bytes, so these buffers must live until Route returns.
    std::vector<uint8_t> spoilt, tagged;
    if (port.Spoilt.Hits()) {
        spoilt.assign(frame.Bytes.begin(), frame.Bytes.end());
        // The sender's bytes stay intact, since the copy is changed. Damaged is not set, so the
        // receiver has to notice the fault from the contents.
        spoilt.back() ^= 0xFF;
        frame.Bytes = spoilt;
    }
    if (const auto tag = PortVlan(function))
        frame.Bytes = tagged = MachineWithTag(frame.Bytes, *tag);
    Route(function, frame);
}

void FrameArrives(FUNCTION& function, FRAME frame) {
    if (frame.Bytes.size() < MACHINE_ETHERNET_HEADER_BYTES) return;
    // Tested before the other loops: a port that reflects its line sends the frame back and
    // receives nothing itself.
    if (IsLineLooped(function)) return Reflect(function, frame);
    if (IsMacLooped(function) || IsPhyLoopedBack(function)) return;  // it hears only itself
    ReceiveAtPort(function, frame);
}

}  // namespace brenq_model

using namespace brenq_model;

void BrenqModelLoseEveryFrame(MACHINE_DEVICE* device, uint32_t n) {
    // Assigning a fresh counter starts the count again at 0; n = 0 turns the losses off.
    ENTRY(device).Function.State.Of<PORT>().Lost = {n};
}

void BrenqModelSpoilEveryFrame(MACHINE_DEVICE* device, uint32_t n) {
    ENTRY(device).Function.State.Of<PORT>().Spoilt = {n};
}

// Sets what IsMacLooped checks for the 10G MAC: loopback bit, setup with matching rate, and lanes.
// MAC_SETUP is overwritten as a whole, while the other two registers keep their remaining bits.
void BrenqModelLoopMac(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    FUNCTION& function = entry.Function;
    Cell(function, MAC_CONTROL_10G) |= LOOPBACK_10G;
    Cell(function, MAC_SETUP) = SETUP_LOOPED | SETUP_RATE.With(RATE_10G);
    Cell(function, kLanes[function.Port].Offset) |= kLanes[function.Port].Looped;
}
