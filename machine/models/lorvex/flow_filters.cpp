// The table of flow filters and the commands that change it, and the frames that it steers: IPv4
// ones, and in tunnel mode those of VXLAN and NVGRE by their tunnel's fields. Pool and VLAN are
// never compared, nor the ports of SCTP.
#include <bit>

#include "machine/models/lorvex/data_path.h"
#include "machine/models/lorvex/flow_filter_model.h"

namespace lorvex_model {
namespace {

// Keeps a table of filters that register writes fill, and picks the receive queue of arriving
// frames by it. WriteCommand acts on what the field and hash registers hold at that moment, so
// they have to be loaded before the command. Add copies them, and later writes leave the stored
// filter alone. Create puts Steer among the watchers of arriving frames; Steer asks FindPlain,
// which goes by hash, or FindTunnelled, which walks the table. Masks and hash keys are read anew
// for each frame, so changing one also affects filters already stored.
constexpr uint32_t FILTER_CONTROL = 0xEE00;
constexpr uint32_t TUNNEL_MODE = Bit(22);
constexpr BITS FLEX_WORD = {20, 16};
constexpr uint32_t PERFECT_MODE = Bit(4);
constexpr uint32_t INITIALISED = Bit(3);
constexpr uint32_t FIRST_FIELD = 0xEE0C;
// The order is that of the registers, since Add copies by index: PORTS is 5 and so stands at
// 0xEE0C + 20 = 0xEE20.
enum FIELD { INNER_MAC_LOW, INNER_MAC_HIGH, TUNNEL_ID, SOURCE, DESTINATION, PORTS, VLAN_AND_FLEX };
constexpr uint32_t IS_VXLAN = Bit(31);  // of INNER_MAC_HIGH
constexpr uint32_t HASH = 0xEE28;

constexpr uint32_t FILTER_COMMAND = 0xEE2C;
constexpr BITS QUEUE = {22, 16};
constexpr uint32_t CLEAR_TABLE = Bit(8);
constexpr BITS PROTOCOL = {6, 5};
constexpr uint32_t kProtocols[] = {0, 2, 1, 3};  // by MACHINE_TRANSPORT
constexpr uint32_t EXISTS = Bit(2);
constexpr BITS CODE = {1, 0};
constexpr uint32_t ADD = 1;
constexpr uint32_t REMOVE = 2;
constexpr uint32_t QUERY = 3;

constexpr uint32_t STATISTICS = 0xEE4C;

constexpr uint32_t BUCKET_KEY = 0xEE68;
constexpr uint32_t SIGNATURE_KEY = 0xEE6C;

// A set bit is ignored. Those of the ports are mirrored.
constexpr uint32_t DESTINATION_MASK = 0xEE3C;
constexpr uint32_t SOURCE_MASK = 0xEE40;
constexpr uint32_t TCP_PORT_MASK = 0xEE44;
constexpr uint32_t UDP_PORT_MASK = 0xEE48;
constexpr uint32_t FIELD_MASK = 0xEE70;
constexpr uint32_t IGNORE_FLEX = Bit(4);
constexpr uint32_t IGNORE_PROTOCOL = Bit(3);
constexpr uint32_t TUNNEL_MASK = 0xEE74;
constexpr uint32_t IGNORE_TUNNEL_ID = Bit(15);
constexpr uint32_t IGNORE_TUNNEL_TYPE = Bit(11);
constexpr uint32_t IGNORE_INNER_MAC = Bit(4);

constexpr uint32_t VXLAN_PORT = 0x507C;
constexpr uint32_t FLOW_MATCH = Bit(2);  // in a descriptor's status

constexpr uint64_t kLatencyUs = 5;

// By the hash register with its halves exchanged, so that a bucket lies together.
struct TABLE {
    std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> Filters;
};

// Not a part of TABLE, which Reset empties, so a misdirection that was asked for outlasts a reset.
struct DEFECT {
    uint32_t AddsUntilMisdirected = 0;
};

// Register value 0x00071234, with bucket 0x1234, becomes key 0x12340007. A second exchange gives
// the first value back, so this also turns a key into a register value.
uint32_t KeyOf(uint32_t hash) { return std::rotl(hash, 16); }

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~INITIALISED;
    // Until this runs, Add drops what it is given, so a driver has to wait for INITIALISED before
    // it adds filters.
    After(function, kLatencyUs, [&function] { Cell(function, FILTER_CONTROL) |= INITIALISED; });
}

void Add(FUNCTION& function, uint32_t command) {
    // Leaves before the defect is counted, so a dropped add does not use up one of the n.
    if (!(Cell(function, FILTER_CONTROL) & INITIALISED)) return;
    // A second add with the same hash register overwrites the first filter.
    LORVEX_MODEL_FLOW_FILTER& filter =
        function.State.Of<TABLE>().Filters[KeyOf(Cell(function, HASH))];
    filter.Command = command;
    uint32_t& adds = function.State.Of<DEFECT>().AddsUntilMisdirected;
    // With 1 the next add is hit, with 3 the third; 0 means that nothing is counted. Just the
    // stored copy loses its queue, while the command register keeps the one that was written.
    if (adds != 0 && --adds == 0) filter.Command &= ~QUEUE.Mask();
    for (uint32_t i = 0; i < std::size(filter.Fields); i++) {
        filter.Fields[i] = Cell(function, FIRST_FIELD + 4 * i);
    }
}

// A command takes effect at once, for signature filters follow each other without a wait.
void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t command) {
    auto& filters = function.State.Of<TABLE>().Filters;
    // The code stays in the register until the callback below removes it, which shows a polling
    // driver that the command still runs.
    Cell(function, offset) = command & ~EXISTS;
    if (command & CLEAR_TABLE) filters.clear();
    if (CODE.Of(command) == 0) return;
    if (CODE.Of(command) == ADD) Add(function, command);
    if (CODE.Of(command) == REMOVE) filters.erase(KeyOf(Cell(function, HASH)));
    // Looked up now and not in the callback, so that later commands cannot change the answer.
    const bool found = CODE.Of(command) == QUERY && filters.contains(KeyOf(Cell(function, HASH)));
    After(function, kLatencyUs, [&function, command, found] {
        if (Cell(function, FILTER_COMMAND) != (command & ~EXISTS)) return;  // a later one runs
        // A query of 0x3 ends as 0x4 if the filter is there and as 0 if not.
        Cell(function, FILTER_COMMAND) = (command & ~(CODE.Mask() | EXISTS)) | (found ? EXISTS : 0);
    });
}

// ---- Steering

// As numbers, with what is ignored as 0.
struct FLOW {
    uint32_t Protocol, Source, Destination, SourcePort, DestinationPort, Flex;
};

// Reverses 16 bits: 0x0001 becomes 0x8000. Higher bits are not looked at, so FlowOf can pass a
// whole mask to get the source port's half.
uint32_t Mirrored(uint32_t half) {
    uint32_t mirrored = 0;
    for (uint32_t bit = 0; bit < 16; bit++) mirrored |= (half >> bit & 1) << (15 - bit);
    return mirrored;
}

// Addresses and flex bytes stand in the registers as they do in a frame.
uint32_t NumberOf(uint32_t field) { return __builtin_bswap32(field); }

// Holds compares a filter's own fields unmasked with this result, so a filter matches only if its
// ignored bits are 0 as well.
FLOW FlowOf(FUNCTION& function, const ARRIVAL& arrival) {
    const MACHINE_TRANSPORT transport = arrival.Headers.Transport;
    const uint8_t* addresses = MachineIpAddresses(arrival.Frame, arrival.Headers).data();
    const uint32_t ignored = Cell(function, FIELD_MASK);
    FLOW flow = {};
    if (!(ignored & IGNORE_PROTOCOL)) flow.Protocol = kProtocols[static_cast<int>(transport)];
    flow.Source = MachineGetBig(addresses, 4) & ~NumberOf(Cell(function, SOURCE_MASK));
    flow.Destination =
        MachineGetBig(addresses + 4, 4) & ~NumberOf(Cell(function, DESTINATION_MASK));
    if (transport == MACHINE_TRANSPORT::TCP || transport == MACHINE_TRANSPORT::UDP) {
        const uint8_t* ports = &arrival.Frame[arrival.Headers.TransportAt];
        const uint32_t mask =
            Cell(function, transport == MACHINE_TRANSPORT::TCP ? TCP_PORT_MASK : UDP_PORT_MASK);
        flow.SourcePort = MachineGetBig(ports, 2) & ~Mirrored(mask);
        flow.DestinationPort = MachineGetBig(ports + 2, 2) & ~Mirrored(mask >> 16);
    }
    // The register counts in words of two bytes: 6 means bytes 12 and 13. A word that reaches past
    // the end of the frame counts as 0.
    const size_t flex_at = 2 * FLEX_WORD.Of(Cell(function, FILTER_CONTROL).load());
    if (!(ignored & IGNORE_FLEX) && flex_at + 2 <= arrival.Frame.size()) {
        flow.Flex = MachineGetBig(&arrival.Frame[flex_at], 2);
    }
    return flow;
}

// Each set bit of the key mixes in one of two values, shifted right by the bit's position modulo
// 16: bits 0 to 15 take halves[0], the others halves[1]. Key 0x00020001 gives halves[0] ^
// (halves[1] >> 1), and key 0 gives 0 for every flow.
uint32_t Hash(uint32_t key, const FLOW& flow) {
    const uint32_t folded =
        flow.Source ^ flow.Destination ^ (flow.SourcePort ^ flow.Flex) << 16 ^ flow.DestinationPort;
    const uint32_t type = flow.Protocol << 16;
    const uint32_t halves[] = {std::rotl(folded, 16) ^ type, folded ^ type ^ flow.Protocol};
    uint32_t hash = 0;
    for (uint32_t bit = 0; bit < 32; bit++) {
        if (key & Bit(bit)) hash ^= halves[bit / 16] >> bit % 16;
    }
    return hash;
}

// Ports stand as numbers, the destination above: from 1000 to 80 is 0x005003E8. The flex word
// fills the upper half of its register in frame order, so 0x00080000 reads as 0x0800, and the mask
// drops the VLAN.
bool Holds(const LORVEX_MODEL_FLOW_FILTER& filter, const FLOW& flow) {
    return PROTOCOL.Of(filter.Command) == flow.Protocol &&
           NumberOf(filter.Fields[SOURCE]) == flow.Source &&
           NumberOf(filter.Fields[DESTINATION]) == flow.Destination &&
           filter.Fields[PORTS] == (flow.DestinationPort << 16 | flow.SourcePort) &&
           (NumberOf(filter.Fields[VLAN_AND_FLEX]) & 0xFFFF) == flow.Flex;
}

const LORVEX_MODEL_FLOW_FILTER* FindPlain(FUNCTION& function, const ARRIVAL& arrival) {
    const auto& filters = function.State.Of<TABLE>().Filters;
    const FLOW flow = FlowOf(function, arrival);
    const uint32_t hash = Hash(Cell(function, BUCKET_KEY), flow);
    // Signature filters are found by two 15-bit hashes alone. Holds is not asked, so flows whose
    // hashes agree share a filter.
    if (!(Cell(function, FILTER_CONTROL) & PERFECT_MODE)) {
        const uint32_t signature = Hash(Cell(function, SIGNATURE_KEY), flow);
        const auto found = filters.find((hash & 0x7FFF) << 16 | (signature & 0x7FFF));
        return found != filters.end() ? &found->second : nullptr;
    }
    const uint32_t bucket = hash & 0x1FFF;
    // Bucket 5 covers the keys 0x00050000 to 0x0005FFFF. They are tried in rising order, and the
    // first filter that holds wins.
    for (auto at = filters.lower_bound(bucket << 16);
         at != filters.end() && at->first >> 16 == bucket; ++at) {
        if (Holds(at->second, flow)) return &at->second;
    }
    return nullptr;
}

// Both tunnel headers have 8 bytes, with the identifier in the last four.
const LORVEX_MODEL_FLOW_FILTER* FindTunnelled(FUNCTION& function, const ARRIVAL& arrival) {
    constexpr uint8_t kGre = 47;
    constexpr uint32_t kBridgedEthernet = 0x6558;
    const uint8_t* ip = &arrival.Frame[arrival.Headers.NetworkAt];
    const uint8_t* outer = ip + 4 * (ip[0] & 0xF);
    const bool vxlan = arrival.Headers.Transport == MACHINE_TRANSPORT::UDP;
    const size_t at = outer - arrival.Frame.data() + (vxlan ? 8 : 0);
    // Room for the tunnel header and a whole inner Ethernet header covers the reads that follow,
    // so this check has to stay ahead of them.
    if (at + 8 + MACHINE_ETHERNET_HEADER_BYTES > arrival.Frame.size()) return nullptr;
    if (!vxlan && ip[9] != kGre) return nullptr;
    // The same two bytes are the destination port in a UDP header and the protocol type in a GRE
    // header.
    if (MachineGetBig(outer + 2, 2) !=
        (vxlan ? Cell(function, VXLAN_PORT) & 0xFFFF : kBridgedEthernet))
        return nullptr;

    const uint8_t* tunnel = &arrival.Frame[at];
    const uint32_t ignored = Cell(function, TUNNEL_MASK);
    // The hash register plays no part here except for the order of the walk, which ends at the
    // first match.
    for (const auto& [key, filter] : function.State.Of<TABLE>().Filters) {
        const uint32_t* fields = filter.Fields;
        // High 0x80005544 and low 0x33221100 give 0x554433221100; the mask keeps IS_VXLAN out of
        // the address.
        const uint64_t inner_mac =
            uint64_t{fields[INNER_MAC_HIGH] & 0xFFFF} << 32 | fields[INNER_MAC_LOW];
        if (((ignored & IGNORE_TUNNEL_ID) || fields[TUNNEL_ID] == Get(tunnel, {4, 4})) &&
            ((ignored & IGNORE_TUNNEL_TYPE) ||
             ((fields[INNER_MAC_HIGH] & IS_VXLAN) != 0) == vxlan) &&
            ((ignored & IGNORE_INNER_MAC) || inner_mac == Get(tunnel, {8, 6}))) {
            return &filter;
        }
    }
    return nullptr;
}

// A filter that drops names the drop queue, which takes frames like any other once it is enabled.
void Steer(FUNCTION& function, ARRIVAL& arrival) {
    // A queue that an earlier watcher chose is kept, even if it is queue 0.
    if (arrival.Queue || arrival.Headers.Network != MACHINE_NETWORK::IPV4) return;
    if (function.State.Of<TABLE>().Filters.empty()) return;
    const LORVEX_MODEL_FLOW_FILTER* filter = Cell(function, FILTER_CONTROL) & TUNNEL_MODE
                                                 ? FindTunnelled(function, arrival)
                                                 : FindPlain(function, arrival);
    if (filter == nullptr) return;
    arrival.Queue = QUEUE.Of(filter->Command);
    arrival.Status |= FLOW_MATCH;
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(Steer);
    return true;
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TABLE>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = FILTER_CONTROL, .Write = WriteControl},
    {.Offset = FILTER_COMMAND, .Write = WriteCommand},
    {.Offset = STATISTICS, .Count = 5, .ReadOnly = ALL_BITS, .ClearOnRead = ALL_BITS},
};

}  // namespace

extern const TOPIC kFlowFilterTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

// The result is a copy, and its keys are register values again, so it is not sorted by bucket as
// the table is.
std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> LorvexModelFlowFilters(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> filters;
    for (const auto& [key, filter] : entry.Function.State.Of<TABLE>().Filters)
        filters[KeyOf(key)] = filter;
    return filters;
}

// Replaces a count that is still running, and 0 cancels it.
void LorvexModelMisdirectFlowFilter(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    entry.Function.State.Of<DEFECT>().AddsUntilMisdirected = n;
}
