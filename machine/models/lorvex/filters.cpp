// The EtherType and five-tuple filters. Of several that match, the EtherType filter with the lowest
// number wins, then the five-tuple filter with the highest priority and the lowest number.
#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

constexpr uint32_t FILTER_ENABLE = Bit(31);  // of each kind, and of an EtherType filter's queue

constexpr uint32_t ETHER_TYPE_FILTERS = 0x5128;
constexpr uint32_t ETHER_TYPE_COUNT = 8;
constexpr BITS ETHER_TYPE = {15, 0};
constexpr uint32_t ETHER_TYPE_QUEUES = 0xEC00;
constexpr BITS ETHER_TYPE_QUEUE = {22, 16};
constexpr uint32_t TYPE_FILTER_MATCH = Bit(15);  // in a descriptor's packet type
constexpr BITS TYPE_FILTER = {6, 4};

// Addresses and ports stand in the registers as they do in a frame.
constexpr uint32_t SOURCES = 0xE000;
constexpr uint32_t DESTINATIONS = 0xE200;
constexpr uint32_t PORTS = 0xE400;
constexpr uint32_t CONTROLS = 0xE600;
constexpr BITS IGNORED = {29, 25};  // source, destination, their ports, protocol; lowest first
constexpr BITS PRIORITY = {4, 2};
constexpr BITS PROTOCOL = {1, 0};
constexpr uint32_t kProtocols[] = {3, 0, 1, 2};  // by MACHINE_TRANSPORT
constexpr uint32_t ACTIONS = 0xE800;
constexpr BITS TUPLE_QUEUE = {27, 21};
constexpr uint32_t TUPLE_COUNT = 128;

struct TUPLES {
    bool Touched = false;  // spares frames the search while no filter has been written
};

std::optional<uint32_t> FindEtherType(FUNCTION& function, const MACHINE_HEADERS& headers) {
    for (uint32_t filter = 0; filter < ETHER_TYPE_COUNT; filter++) {
        const uint32_t value = Cell(function, ETHER_TYPE_FILTERS + 4 * filter);
        if ((value & FILTER_ENABLE) && ETHER_TYPE.Of(value) == headers.EtherType) return filter;
    }
    return {};
}

void SteerByEtherType(FUNCTION& function, ARRIVAL& arrival) {
    const auto filter = FindEtherType(function, arrival.Headers);
    if (!filter) return;
    arrival.PacketType = TYPE_FILTER_MATCH | TYPE_FILTER.With(*filter);
    const uint32_t queue = Cell(function, ETHER_TYPE_QUEUES + 4 * *filter);
    if (queue & FILTER_ENABLE) arrival.Queue = ETHER_TYPE_QUEUE.Of(queue);
}

void SteerByTuple(FUNCTION& function, ARRIVAL& arrival) {
    const MACHINE_HEADERS& headers = arrival.Headers;
    if (arrival.Queue || headers.Network != MACHINE_NETWORK::IPV4) return;
    if (!function.State.Of<TUPLES>().Touched) return;
    const uint8_t* addresses = MachineIpAddresses(arrival.Frame, headers).data();
    const uint32_t ports = headers.Transport == MACHINE_TRANSPORT::OTHER
                               ? 0
                               : Get(arrival.Frame.data(), {headers.TransportAt, 4});
    uint32_t best = 0;
    for (uint32_t at = 0; at < 4 * TUPLE_COUNT; at += 4) {
        const uint32_t control = Cell(function, CONTROLS + at);
        if (!(control & FILTER_ENABLE) || (arrival.Queue && PRIORITY.Of(control) <= best)) continue;
        const uint32_t port_bits = Cell(function, PORTS + at) ^ ports;
        const uint32_t different =
            (Cell(function, SOURCES + at) != Get(addresses, {0, 4})) |
            (Cell(function, DESTINATIONS + at) != Get(addresses, {4, 4})) << 1 |
            ((port_bits & 0xFFFF) != 0) << 2 | ((port_bits >> 16) != 0) << 3 |
            (PROTOCOL.Of(control) != kProtocols[static_cast<int>(headers.Transport)]) << 4;
        if (different & ~IGNORED.Of(control)) continue;
        best = PRIORITY.Of(control);
        arrival.Queue = TUPLE_QUEUE.Of(Cell(function, ACTIONS + at).load());
    }
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    if (value & FILTER_ENABLE) function.State.Of<TUPLES>().Touched = true;
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(SteerByEtherType);
    WatchersOf(function).Arriving.push_back(SteerByTuple);
    return true;
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TUPLES>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROLS, .Count = TUPLE_COUNT, .Write = WriteControl},
};

}  // namespace

uint32_t EtherTypeFilterFor(FUNCTION& function, const MACHINE_HEADERS& headers) {
    const auto filter = FindEtherType(function, headers);
    return filter ? Cell(function, ETHER_TYPE_FILTERS + 4 * *filter).load() : 0;
}

extern const TOPIC kFilterTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace lorvex_model
