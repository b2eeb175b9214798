// Receive-side coalescing, on queue 0: consecutive segments of a TCP flow become one frame. It
// waits until the interrupts of the queue are paced, and is then handed over at once; while they
// are paced nothing is joined.
#include <algorithm>
#include <array>
#include <map>

#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

constexpr uint32_t INTERRUPT_PACE = 0x820;
constexpr BITS PACE_INTERVAL = {11, 3};

// Segments are joined while all of these are so.
constexpr struct {
    uint32_t Register;
    uint32_t Mask;
    uint32_t Value;
} kConditions[] = {
    {0x102C, Bit(0), Bit(0)},  // coalescing
    {INTERRUPT_PACE, PACE_INTERVAL.Mask(), 0},
    {0x0900, Bit(7), Bit(7)},                // the queue has an interrupt
    {0x1014, BITS{27, 25}.Mask(), Bit(25)},  // advanced descriptors
    {0x2F00, Bit(7), 0},
    {0x4240, Bit(1), Bit(1)},                    // check sequences are stripped
    {0x5480, Bit(8) | Bit(4), Bit(8) | Bit(4)},  // IPv4 and TCP headers are recognised
    {0x1'2000, Bit(1) | Bit(0), Bit(0)},
};

constexpr BITS JOINED_SEGMENTS = {20, 17};  // in a descriptor's packet type
constexpr uint32_t kMostSegments = 15;
constexpr BITS ERRORS = {31, 24};  // in its status

constexpr uint32_t IPV4_LENGTH = 2;
constexpr uint32_t TCP_SEQUENCE = 4;
constexpr uint32_t TCP_HEADER_SIZE = 12;
constexpr uint32_t TCP_FLAGS = 13;
constexpr uint8_t ACKNOWLEDGE_ONLY = 0x10;

using FLOW = std::array<uint8_t, 12>;  // addresses and ports, as in the frame

struct JOINED_FRAME {
    std::vector<uint8_t> Bytes;
    REPORT Report;  // of the first segment
    uint32_t NextSequence = 0;
    uint32_t Segments = 0;
};

struct COALESCER {
    std::map<FLOW, JOINED_FRAME> Waiting;
};

bool IsOn(FUNCTION& function) {
    return TypeOf(function) != V128 && Works(function, LORVEX_MODEL_OFFLOAD::COALESCING) &&
           std::ranges::all_of(kConditions, [&](const auto& condition) {
               return (Cell(function, condition.Register) & condition.Mask) == condition.Value;
           });
}

FLOW FlowOf(const ARRIVAL& arrival) {
    FLOW flow;
    std::ranges::copy(MachineIpAddresses(arrival.Frame, arrival.Headers), flow.begin());
    std::copy_n(&arrival.Frame[arrival.Headers.TransportAt], 4, flow.begin() + 8);
    return flow;
}

void HandOver(FUNCTION& function, JOINED_FRAME& frame) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame.Bytes);
    MachinePutBig(&frame.Bytes[headers.NetworkAt + IPV4_LENGTH], 2,
                  frame.Bytes.size() - headers.NetworkAt);
    MachinePutIpChecksum(frame.Bytes, headers);
    if (frame.Segments > 1) frame.Report.PacketType |= JOINED_SEGMENTS.With(frame.Segments);
    if (!Works(function, LORVEX_MODEL_OFFLOAD::JOINED_PAYLOAD)) frame.Bytes.back() ^= 1;
    DeliverJoined(function, 0, frame.Bytes, frame.Report);
}

void WritePace(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    if (PACE_INTERVAL.Of(value) == 0) return;
    auto& waiting = function.State.Of<COALESCER>().Waiting;
    for (auto& [flow, frame] : waiting) HandOver(function, frame);
    waiting.clear();
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<COALESCER>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = INTERRUPT_PACE, .Write = WritePace},
};

}  // namespace

bool Coalesce(FUNCTION& function, uint32_t queue, const ARRIVAL& arrival, const REPORT& report) {
    const MACHINE_HEADERS& headers = arrival.Headers;
    if (queue != 0 || headers.Network != MACHINE_NETWORK::IPV4 ||
        headers.Transport != MACHINE_TRANSPORT::TCP || !IsOn(function)) {
        return false;
    }
    const uint8_t* tcp = &arrival.Frame[headers.TransportAt];
    const uint32_t payload_at = headers.TransportAt + (tcp[TCP_HEADER_SIZE] >> 4) * 4;
    const uint32_t sequence = MachineGetBig(tcp + TCP_SEQUENCE, 4);
    const bool fits = tcp[TCP_FLAGS] == ACKNOWLEDGE_ONLY && payload_at < headers.End &&
                      ERRORS.Of(report.Status) == 0;

    auto& waiting = function.State.Of<COALESCER>().Waiting;
    const FLOW flow = FlowOf(arrival);
    if (const auto same = waiting.find(flow);
        same != waiting.end() &&
        !(fits && sequence == same->second.NextSequence && same->second.Segments < kMostSegments)) {
        HandOver(function, same->second);
        waiting.erase(same);
    }
    if (!fits) return false;

    JOINED_FRAME& frame = waiting[flow];
    if (frame.Segments == 0) frame.Report = report;
    frame.Bytes.insert(frame.Bytes.end(),
                       arrival.Frame.begin() + (frame.Segments == 0 ? 0 : payload_at),
                       arrival.Frame.begin() + headers.End);
    frame.NextSequence = sequence + headers.End - payload_at;
    frame.Segments++;
    return true;
}

extern const TOPIC kCoalescingTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace lorvex_model
