// The receive queue of an FCoE frame, chosen by its exchange.
#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

// Picks a receive queue for an arriving frame from an exchange number in its header. Create adds
// Redirect to the arrival watchers. Redirect leaves a queue that is already set alone, and passes
// over frames whose EtherType filter lacks the FCoE bit. What remains is reduced to a table entry,
// which holds the queue.
constexpr uint32_t FILTER_FOR_FCOE = Bit(27);  // of an EtherType filter

constexpr uint32_t CONTROL_OF_FCOE = 0xED00;
constexpr uint32_t REDIRECTION_ENABLE = Bit(0);
constexpr uint32_t LEGACY_MODE = Bit(1);  // V344; the V129 has no other mode
constexpr uint32_t REDIRECTION_TABLE = 0xED10;
constexpr BITS REDIRECTION_QUEUE = {6, 0};

// Behind the EtherType.
constexpr uint32_t FRAME_CONTROL = 23;
constexpr uint32_t SENT_BY_RESPONDER = 0x80'0000;
constexpr uint32_t ORIGINATORS_EXCHANGE = 30;
constexpr uint32_t RESPONDERS_EXCHANGE = 32;
constexpr uint32_t HEADERS_END = 38;

uint32_t EntriesOf(const FUNCTION& function) { return TypeOf(function) >= V345 ? 64 : 8; }

void Redirect(FUNCTION& function, ARRIVAL& arrival) {
    const uint32_t control = Cell(function, CONTROL_OF_FCOE);
    if (arrival.Queue || !(control & REDIRECTION_ENABLE)) return;
    if (!(EtherTypeFilterFor(function, arrival.Headers) & FILTER_FOR_FCOE)) return;
    // This check keeps the reads below inside the frame, as the last of them ends at byte 34.
    if (arrival.Frame.size() < arrival.Headers.NetworkAt + HEADERS_END) return;
    if (!Works(function, LORVEX_MODEL_OFFLOAD::FCOE_REDIRECTION)) return;

    const uint8_t* fcoe = &arrival.Frame[arrival.Headers.NetworkAt];
    const bool legacy = TypeOf(function) == V129 || (control & LEGACY_MODE);
    const bool to_responder = !(MachineGetBig(fcoe + FRAME_CONTROL, 3) & SENT_BY_RESPONDER);
    const uint32_t exchange = MachineGetBig(
        fcoe + (legacy && to_responder ? RESPONDERS_EXCHANGE : ORIGINATORS_EXCHANGE), 2);
    // Exchange 0x0123 is 291, so it takes entry 35 of 64, or entry 3 of 8, whose register is
    // 0xED1C.
    const uint32_t entry = exchange % EntriesOf(function);
    arrival.Queue = REDIRECTION_QUEUE.Of(Cell(function, REDIRECTION_TABLE + 4 * entry).load());
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(Redirect);
    return true;
}

}  // namespace

extern const TOPIC kFcoeTopic = {.Create = Create};

}  // namespace lorvex_model
