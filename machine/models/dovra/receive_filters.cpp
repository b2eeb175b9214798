// Which frames a port takes, which queue gets them, and which of them would wake the computer.
#include <algorithm>
#include <array>
#include <optional>

#include "machine/models/dovra/circuit_breaker.h"
#include "machine/models/dovra/traffic.h"
#include "machine/parts/frame.h"
#include "machine/parts/rss_hash.h"

namespace dovra_model {
namespace {

constexpr uint32_t FILTER_VLANS = Bit(18);  // of the receive control
constexpr uint32_t ANY_BROADCAST = Bit(15);
constexpr BITS HASH_VARIANT = {13, 12};
constexpr uint32_t LONG_FRAMES = Bit(5);
constexpr uint32_t ANY_MULTICAST = Bit(4);
constexpr uint32_t ANY_UNICAST = Bit(3);
constexpr uint32_t STORE_BAD_FRAMES = Bit(2);
constexpr uint32_t RECEIVE_ENABLE = Bit(1);

constexpr uint32_t VIRTUAL_RECEIVE_ENABLES = 0xC8C;

constexpr uint32_t CHECK_SEQUENCE_ERRORS = 0x4000;
constexpr uint32_t MISSED = 0x4010;
constexpr uint32_t TOO_SHORT = 0x40A4;
constexpr uint32_t TOO_LONG = 0x40AC;
constexpr uint32_t ALL_RECEIVED_BYTES = 0x40C0;
constexpr uint32_t ALL_RECEIVED = 0x40D0;
constexpr FRAME_COUNTERS kReceived = {.Good = 0x4074,
                                      .GoodBytes = 0x4088,
                                      .Multicasts = 0x407C,
                                      .Broadcasts = 0x4078,
                                      .BySize = 0x405C};

// Where a type keeps its filter tables and which ways of choosing a queue it has. The functions
// below take these from the port's row instead of testing the type each time.
struct FILTERING {
    uint32_t LastType;
    uint32_t Multicasts;  // the first registers of the three tables
    uint32_t Addresses;
    uint32_t Vlans;
    uint32_t AddressCount;
    uint32_t PoolNumbers;  // an address has the number of one of so many pools; 0: a bit for each
    bool HasEtherTypes;
    bool HasTuples;  // and spreads frames by their hash
};
constexpr FILTERING kFiltering[] = {
    {K302, 0x200, 0x40, 0x600, 15, 2, false, false},
    {ZWBR, 0x5200, 0x5400, 0x5600, 15, 2, false, false},
    {K365, 0x5200, 0x5400, 0x5600, 16, 4, false, false},
    {K366, 0x5200, 0x5400, 0x5600, 32, 0, true, false},
    {K462, 0x5200, 0x5400, 0x5600, 32, 0, true, true},
};
// Entries from 16 on lie in a second block, which only the rows with 32 addresses reach.
constexpr uint32_t ADDRESSES_FROM_16 = 0x54E0;
constexpr uint32_t ADDRESS_VALID = Bit(31);
constexpr BITS ADDRESS_POOLS = {25, 18};
constexpr BITS ADDRESS_HIGH = {15, 0};
constexpr BITS VLAN_ID = {11, 0};

constexpr uint32_t WAKE_FILTERS = 0x5808;
constexpr uint32_t WAKE_STATUS = 0x5810;
constexpr uint32_t WAKE_BROADCAST = Bit(4);
constexpr uint32_t WAKE_MULTICAST = Bit(3);
constexpr uint32_t WAKE_EXACT = Bit(2);
constexpr uint32_t WAKE_MAGIC = Bit(1);

constexpr uint32_t QUEUE_MODE = 0x5818;
constexpr uint32_t HASH_IPV6_TCP = Bit(21);
constexpr uint32_t HASH_IPV6 = Bit(20);
constexpr uint32_t HASH_IPV4 = Bit(17);
constexpr uint32_t HASH_IPV4_TCP = Bit(16);
constexpr BITS MODE = {2, 0};
constexpr uint32_t MODE_RSS = 2;  // on the QXV10 this one means pools
constexpr uint32_t MODE_POOLS = 3;

constexpr uint32_t POOL_CONTROL = 0x581C;
constexpr BITS DEFAULT_POOL = {9, 7};

constexpr uint32_t FILTERS = 8;
constexpr uint32_t TUPLE_PROTOCOLS = 0x59E0;
constexpr uint32_t TUPLE_ANY_PROTOCOL = Bit(28);
constexpr BITS FILTER_QUEUE = {19, 16};
constexpr uint32_t TUPLE_STEERS = Bit(8);
constexpr BITS TUPLE_PROTOCOL = {7, 0};
constexpr uint32_t TUPLE_PORTS = 0x5A80;
constexpr BITS TUPLE_PRIORITY = {31, 29};
constexpr uint32_t TUPLE_ANY_PORT = Bit(17);
constexpr BITS TUPLE_PORT = {15, 0};  // first byte lowest

constexpr uint32_t REDIRECTION_TABLE = 0x5C00;
constexpr uint32_t HASH_KEY = 0x5C80;

constexpr uint32_t ETHER_TYPE_FILTERS = 0x5CB0;
constexpr uint32_t ETHER_TYPE_STEERS = Bit(31);
constexpr uint32_t ETHER_TYPE_ENABLE = Bit(26);
constexpr BITS ETHER_TYPE = {15, 0};

constexpr size_t kLongestUsualFrame = 1518;  // with a tag
constexpr size_t kLongestFrame = 16380;

const FILTERING& FilteringOf(FUNCTION& port) { return RowOfType(kFiltering, TypeOf(port)); }

// The table is a row of 32-bit registers: bit 37 is bit 5 of the second register, at table + 4.
bool TableHas(FUNCTION& port, uint32_t table, uint32_t bit) {
    return Cell(port, table + bit / 32 * 4) & Bit(bit % 32);
}

// ---- Addresses and VLANs

// The pools of the entries that hold the frame's destination; none: no entry does.
std::optional<uint32_t> LookUpAddress(FUNCTION& port, MACHINE_FRAME frame) {
    const FILTERING& filtering = FilteringOf(port);
    std::optional<uint32_t> pools;
    for (uint32_t n = 0; n < filtering.AddressCount; n++) {
        // Each entry takes two registers: the low one holds the first four bytes of the address,
        // the lower half of the high one the last two.
        const uint32_t at = n < 16 ? filtering.Addresses + 8 * n : ADDRESSES_FROM_16 + 8 * (n - 16);
        const uint32_t high = Cell(port, at + 4);
        if (!(high & ADDRESS_VALID) || ADDRESS_HIGH.Of(high) != Get(frame.data(), {4, 2}) ||
            Cell(port, at) != Get(frame.data(), {0, 4})) {
            continue;
        }
        const uint32_t field = ADDRESS_POOLS.Of(high);
        const uint32_t numbers = filtering.PoolNumbers;
        // Entries with the same address add up their pools. With four pools, a field of 5 means
        // pool 1 and gives Bit(1); with PoolNumbers 0 the field is already a mask. An entry whose
        // mask is empty yields 0 rather than nothing, so it still counts as a match.
        pools = pools.value_or(0) | (numbers == 0 ? field : Bit(field % numbers));
    }
    return pools;
}

// A chipset's table has 1024 bits, the others 4096.
bool IsInMulticastTable(FUNCTION& port, MACHINE_FRAME frame) {
    constexpr uint32_t kShifts[] = {4, 3, 2, 0};
    const uint32_t shift = kShifts[HASH_VARIANT.Of(Cell(port, RECEIVE_CONTROL))];
    // The last two address bytes are read with the first one lowest, and the variant picks which
    // 12 of the 16 bits count. For an address ending in 00:01 this is 0x0100; variant 0 shifts it
    // by 4 to 0x010, which is bit 16 of the table's first register. On a chipset it becomes bit 4.
    const uint32_t hash = Get(frame.data(), {4, 2}) >> shift & 0xFFF;
    return TableHas(port, FilteringOf(port).Multicasts, IsChipset(port) ? hash >> 2 : hash);
}

bool IsWanted(FUNCTION& port, MACHINE_FRAME frame, const MACHINE_HEADERS& headers) {
    const uint32_t control = Cell(port, RECEIVE_CONTROL);
    // The VLAN filter comes before everything else, so a tagged frame whose VLAN is missing is
    // refused even when all addresses are accepted. Untagged frames pass it.
    if (headers.Tagged && (control & FILTER_VLANS) && !IsChipset(port) &&
        !TableHas(port, FilteringOf(port).Vlans, VLAN_ID.Of(headers.Tag))) {
        return false;
    }
    const MACHINE_CAST cast = MachineCastOf(frame);
    if (cast == MACHINE_CAST::BROADCAST && (control & ANY_BROADCAST)) return true;
    // Whatever is not unicast falls under the multicast bit, so that bit lets broadcasts in as
    // well.
    if (control & (cast == MACHINE_CAST::UNICAST ? ANY_UNICAST : ANY_MULTICAST)) return true;
    if (cast != MACHINE_CAST::UNICAST && IsInMulticastTable(port, frame)) return true;
    // The last resort holds for every kind of address, since an entry may contain a multicast or
    // broadcast address too.
    return LookUpAddress(port, frame).has_value();
}

// ---- Wake-up

// Six bytes of ones, then the port's address sixteen times.
bool IsMagic(FUNCTION& port, MACHINE_FRAME frame) {
    // The pattern is 17 times 6, or 102, bytes long and may begin anywhere in the frame. The
    // address is the one in the port's first entry.
    std::array<uint8_t, 17 * MACHINE_ADDRESS_BYTES> pattern;
    pattern.fill(0xFF);
    for (uint32_t at = MACHINE_ADDRESS_BYTES; at < pattern.size(); at += MACHINE_ADDRESS_BYTES) {
        Put(pattern.data(), {at, MACHINE_ADDRESS_BYTES},
            AddressIn(port, FilteringOf(port).Addresses));
    }
    return !std::ranges::search(frame, pattern).empty();
}

void NoteWakeUp(FUNCTION& port, MACHINE_FRAME frame) {
    const uint32_t filters = Cell(port, WAKE_FILTERS);
    // With no filter on, no cause could be noted, and the search for the pattern is spared.
    if (filters == 0) return;
    const MACHINE_CAST cast = MachineCastOf(frame);
    uint32_t causes = IsMagic(port, frame) ? WAKE_MAGIC : 0;
    if (LookUpAddress(port, frame)) causes |= WAKE_EXACT;
    if (cast == MACHINE_CAST::MULTICAST && IsInMulticastTable(port, frame))
        causes |= WAKE_MULTICAST;
    if (cast == MACHINE_CAST::BROADCAST) causes |= WAKE_BROADCAST;
    // A frame may have several causes, and only those enabled are kept. They pile up over frames
    // until software clears them by writing ones.
    Cell(port, WAKE_STATUS) |= causes & filters;
}

// ---- The choice of the queue

std::optional<uint32_t> QueueByEtherType(FUNCTION& port, const MACHINE_HEADERS& headers,
                                         VERDICT& verdict) {
    for (uint32_t n = 0; n < FILTERS; n++) {
        const uint32_t filter = Cell(port, ETHER_TYPE_FILTERS + 4 * n);
        if (!(filter & ETHER_TYPE_ENABLE) || ETHER_TYPE.Of(filter) != headers.EtherType) continue;
        verdict.ByEtherType = true;
        verdict.EtherTypeFilter = n;
        // The first matching filter that steers ends the search. One that matches without steering
        // only leaves its number in the verdict, and a later match may overwrite that.
        if (filter & ETHER_TYPE_STEERS) return FILTER_QUEUE.Of(filter);
    }
    return {};
}

std::optional<uint32_t> QueueByTuple(FUNCTION& port, MACHINE_FRAME frame,
                                     const MACHINE_HEADERS& headers) {
    // Without a known transport header there is no destination port to compare.
    if (headers.Transport == MACHINE_TRANSPORT::OTHER) return {};
    // These are the IP protocol numbers of TCP, UDP and, for the remaining kind, SCTP.
    const uint32_t protocol = headers.Transport == MACHINE_TRANSPORT::TCP   ? 6
                              : headers.Transport == MACHINE_TRANSPORT::UDP ? 17
                                                                            : 132;
    // All three headers have the destination port in their second pair of bytes. It stays in wire
    // order, as in the filter: port 80 is compared as 0x5000.
    const uint32_t destination = Get(frame.data(), {headers.TransportAt + 2, 2});
    std::optional<uint32_t> queue;
    uint32_t priority = 0;
    for (uint32_t n = 0; n < FILTERS; n++) {
        const uint32_t first = Cell(port, TUPLE_PROTOCOLS + 4 * n);
        const uint32_t second = Cell(port, TUPLE_PORTS + 4 * n);
        const bool matches =
            (first & TUPLE_STEERS) &&
            ((first & TUPLE_ANY_PROTOCOL) || TUPLE_PROTOCOL.Of(first) == protocol) &&
            ((second & TUPLE_ANY_PORT) || TUPLE_PORT.Of(second) == destination);
        // The highest priority wins, and among equals the filter with the lowest number. The test
        // of `queue` lets a first match through even at priority 0.
        if (!matches || (queue && TUPLE_PRIORITY.Of(second) <= priority)) continue;
        queue = FILTER_QUEUE.Of(first);
        priority = TUPLE_PRIORITY.Of(second);
    }
    return queue;
}

uint32_t QueueByHash(FUNCTION& port, MACHINE_FRAME frame, const MACHINE_HEADERS& headers,
                     VERDICT& verdict) {
    const uint32_t mode = Cell(port, QUEUE_MODE);
    if (MODE.Of(mode) != MODE_RSS || headers.Network == MACHINE_NETWORK::OTHER) return 0;
    const bool ipv4 = headers.Network == MACHINE_NETWORK::IPV4;
    // Only TCP can have its ports hashed. If that is off for the IP version in use, a TCP frame is
    // still hashed by its addresses, provided that the plain IP bit is set.
    const bool ports = headers.Transport == MACHINE_TRANSPORT::TCP &&
                       (mode & (ipv4 ? HASH_IPV4_TCP : HASH_IPV6_TCP));
    if (!ports && !(mode & (ipv4 ? HASH_IPV4 : HASH_IPV6))) return 0;
    uint8_t key[40];
    // The key is put together from ten registers in ascending order.
    for (uint32_t at = 0; at < sizeof key; at += 4) Put(key, {at, 4}, Cell(port, HASH_KEY + at));
    verdict.RssType = ipv4 ? (ports ? 1 : 2) : (ports ? 3 : 5);
    verdict.RssHash = MachineRssHash(key, frame, headers, ports);
    // The table has 128 entries of one byte, four to a register. Entry 70 lies in the register at
    // offset 68, in byte 2, so the value is shifted by 16 and its low four bits are the queue.
    const uint32_t entry = verdict.RssHash % 128;
    return Cell(port, REDIRECTION_TABLE + entry / 4 * 4) >> entry % 4 * 8 & 0xF;
}

bool HasPools(FUNCTION& port) {
    // The same mode number means different things by type: 2 selects pools on the QXV10, but
    // hashing in QueueByHash.
    const uint32_t mode = MODE.Of(Cell(port, QUEUE_MODE));
    return TypeOf(port) == QXV10 ? mode == MODE_RSS
                                 : IsType(port, K365, K476) && mode == MODE_POOLS;
}

// A pool's first queue has the pool's number, and belongs to its virtual function if that receives.
bool StoreInPools(FUNCTION& port, MACHINE_FRAME frame, const VERDICT& verdict) {
    const uint32_t receiving = Cell(port, VIRTUAL_RECEIVE_ENABLES);
    uint32_t pools = LookUpAddress(port, frame).value_or(0);
    // Both an unknown address and an entry without pools lead to the default pool. Only then do
    // multicasts and broadcasts also go to every virtual function that receives; a matching entry
    // with pools decides alone.
    if (pools == 0) {
        pools = Bit(DEFAULT_POOL.Of(Cell(port, POOL_CONTROL)));
        if (MachineCastOf(frame) != MACHINE_CAST::UNICAST) pools |= receiving;
    }
    bool stored = false;
    for (uint32_t pool = 0; pool < POOLS; pool++) {
        if (!(pools & Bit(pool))) continue;
        // A virtual function gets the frame in its own queue 0. If it does not receive, or the
        // slot is null, the port takes the frame in the queue with the pool's number.
        FUNCTION* owner = receiving & Bit(pool) ? TrafficOf(port).Virtual[pool] : nullptr;
        // Each chosen pool gets its copy even after another has refused, and one success is enough
        // for the frame not to count as missed.
        stored |= StoreFrame(port, owner ? *owner : port, owner ? 0 : pool, frame, verdict);
    }
    return stored;
}

// An EtherType filter that steers outranks pools, and pools rule out the tuple filters and the
// hash. Without pools, a tuple match comes before the hash, and queue 0 is what remains.
bool Deliver(FUNCTION& port, MACHINE_FRAME frame, const MACHINE_HEADERS& headers, bool damaged) {
    VERDICT verdict = {.Damaged = damaged};
    std::optional<uint32_t> queue;
    const FILTERING& filtering = FilteringOf(port);
    if (filtering.HasEtherTypes) queue = QueueByEtherType(port, headers, verdict);
    if (!queue && HasPools(port)) return StoreInPools(port, frame, verdict);
    if (!queue && filtering.HasTuples) queue = QueueByTuple(port, frame, headers);
    if (!queue && filtering.HasTuples) queue = QueueByHash(port, frame, headers, verdict);
    return StoreFrame(port, port, queue.value_or(0), frame, verdict);
}

constexpr REGISTER kWakeUpRegisters[] = {{.Offset = WAKE_STATUS, .ClearOnOne = ALL_BITS}};

}  // namespace

void ReceiveFrame(FUNCTION& port, MACHINE_FRAME frame, bool damaged) {
    const uint32_t control = Cell(port, RECEIVE_CONTROL);
    // Such frames are not even counted. The length test is also a precondition for what follows,
    // which reads the addresses without checking the size again.
    if (!(control & RECEIVE_ENABLE) || frame.size() < MACHINE_ETHERNET_HEADER_BYTES) return;
    ++Cell(port, ALL_RECEIVED);
    CountBytes(port, ALL_RECEIVED_BYTES, frame);
    // Without the long-frame bit 1518 bytes still pass and 1519 do not. A frame that is too long
    // is never stored, whatever the bit for bad frames says.
    if (frame.size() > (control & LONG_FRAMES ? kLongestFrame : kLongestUsualFrame)) {
        ++Cell(port, TOO_LONG);
        return;
    }
    const bool is_bad = damaged || frame.size() < SHORTEST_FRAME;
    // A frame that is both short and damaged is counted once, as too short.
    if (is_bad) ++Cell(port, frame.size() < SHORTEST_FRAME ? TOO_SHORT : CHECK_SEQUENCE_ERRORS);
    if (is_bad && !(control & STORE_BAD_FRAMES)) return;

    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    // An unwanted frame stays in the totals above but is neither missed nor good.
    if (!IsWanted(port, frame, headers)) return;
    // A bad frame that is being stored must not wake the computer.
    if (!is_bad && TypeOf(port) >= K330) NoteWakeUp(port, frame);
    if (TrafficOf(port).FrameArrives) TrafficOf(port).FrameArrives(port, frame);
    // Only a frame that no queue took is missed. One held back by the breaker is not delivered,
    // yet takes the other branch and counts as good if it was intact; a stored bad frame adds to
    // neither.
    if (!BreakerStopsReceiving(port, frame) && !Deliver(port, frame, headers, damaged)) {
        ++Cell(port, MISSED);
    } else if (!is_bad) {
        CountGoodFrame(port, kReceived, frame);
    }
}

extern const TOPIC kWakeUpTopic = {.Registers = kWakeUpRegisters};

}  // namespace dovra_model
