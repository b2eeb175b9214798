// Whether a port takes a frame, and on which queue: addresses, VLANs, pools, traffic classes, RSS.
// A frame that no address assigns to a pool, a broadcast for one, goes to pool 0.
#include "machine/models/lorvex/data_path.h"
#include "machine/parts/rss_hash.h"

namespace lorvex_model {
namespace {

// Decides from a port's registers and a parsed frame where the frame goes. PoolsFor gives a bit
// mask of the pools that take it, 0 meaning none; HashOf gives the RSS hash, and QueueFor turns
// pool and hash into a queue number. VirtualFunctionOf goes back from a queue to its pool, which
// the transmit side needs too. The registers are read afresh on each call, so nothing is kept here
// between frames.
constexpr uint32_t FILTER_CONTROL = 0x5080;
constexpr uint32_t kAcceptsAll[] = {Bit(9), Bit(8), Bit(10)};  // by MACHINE_CAST

constexpr uint32_t VLAN_CONTROL = 0x5088;
constexpr uint32_t VLAN_FILTER_ENABLE = Bit(30);
constexpr uint32_t VLAN_TABLE = 0xA000;
constexpr BITS TAG_PRIORITY = {15, 13};
constexpr BITS TAG_VLAN = {11, 0};

constexpr uint32_t MULTICAST_CONTROL = 0x5090;
constexpr uint32_t MULTICAST_FILTER_ENABLE = Bit(2);
constexpr BITS MULTICAST_HASH_MODE = {1, 0};
// Example: last_bytes 0x3412 in mode 0 gives bits 15 to 4, 0x341, which is bit 1 of the table's
// word 26.
constexpr BITS kMulticastHashes[] = {{15, 4}, {14, 3}, {13, 2}, {11, 0}};  // of bytes 5 and 4
constexpr uint32_t MULTICAST_TABLE = 0x5200;

constexpr uint32_t FIRST_ADDRESSES = 0x5400;  // 16 of them
constexpr uint32_t ADDRESSES = 0xA200;
constexpr uint32_t ADDRESS_VALID = Bit(31);
constexpr BITS ADDRESS_POOL_OF_V128 = {21, 18};
constexpr uint64_t ADDRESS_BITS = 0xFFFF'FFFF'FFFF;
constexpr uint32_t ADDRESS_POOLS = 0xA600;

constexpr uint32_t CLASS_CONTROL_OF_V128 = 0x50A0;
constexpr uint32_t CLASSES_OF_V128_ON = Bit(31);
constexpr uint32_t POOL_CONTROL_OF_V128 = 0x581C;
constexpr uint32_t POOL_CONTROL = 0x51B0;
constexpr uint32_t POOLS_ON = Bit(0);
constexpr uint32_t POOLS_THAT_RECEIVE = 0x51E0;
constexpr uint32_t CLASS_OF_PRIORITY = 0x3020;

constexpr uint32_t QUEUE_MODE = 0x5818;
constexpr BITS MODE = {3, 0};
constexpr uint32_t MODE_POOLS = Bit(3);
constexpr uint32_t MODE_CLASSES = Bit(1);  // without pools
constexpr uint32_t MODE_RSS = Bit(0);
constexpr uint32_t MODE_POOLS_OF_FOUR = 0xA;  // with RSS

// Pool 15 is at 0x54BC and pool 16 at 0xEA40: the second range counts from pool 0 as well.
constexpr uint32_t POOL_SPLIT(uint32_t pool) { return (pool < 16 ? 0x5480 : 0xEA00) + 4 * pool; }
constexpr BITS POOL_SPLIT_QUEUES = {31, 29};  // over which the pool hashes; 0: it does not

constexpr uint32_t REDIRECTION_TABLE = 0x5C00;
constexpr uint32_t RSS_KEY = 0x5C80;

// The first one that is switched on in QUEUE_MODE and fits the frame is taken.
struct HASH_KIND {
    uint32_t Switch;
    MACHINE_NETWORK Network;
    MACHINE_TRANSPORT Transport;  // OTHER: any, and without the ports
    uint32_t Type;
};

// TCP and UDP must stand before OTHER of the same network, since the first match wins. A UDP frame
// whose own switch is off is still hashed by its addresses if the OTHER switch is on.
constexpr HASH_KIND kHashKinds[] = {
    {Bit(16), MACHINE_NETWORK::IPV4, MACHINE_TRANSPORT::TCP, 1},
    {Bit(22), MACHINE_NETWORK::IPV4, MACHINE_TRANSPORT::UDP, 7},
    {Bit(17), MACHINE_NETWORK::IPV4, MACHINE_TRANSPORT::OTHER, 2},
    {Bit(21), MACHINE_NETWORK::IPV6, MACHINE_TRANSPORT::TCP, 3},
    {Bit(23), MACHINE_NETWORK::IPV6, MACHINE_TRANSPORT::UDP, 8},
    {Bit(20), MACHINE_NETWORK::IPV6, MACHINE_TRANSPORT::OTHER, 5},
};

bool IsInTable(FUNCTION& function, uint32_t table, uint32_t bit) {
    return Cell(function, table + 4 * (bit / 32)) & Bit(bit % 32);
}

bool HasPools(FUNCTION& function) {
    if (TypeOf(function) == V128) return Cell(function, POOL_CONTROL_OF_V128) & POOLS_ON;
    // These types need both switches; with POOLS_ON alone the port works as if it had no pools.
    return (Cell(function, POOL_CONTROL) & POOLS_ON) && (Cell(function, QUEUE_MODE) & MODE_POOLS);
}

uint32_t QueuesPerPool(FUNCTION& function) {
    return MODE.Of(Cell(function, QUEUE_MODE).load()) == MODE_POOLS_OF_FOUR ? 4 : 2;
}

// The V128 has one pool for each entry; revision 0 has no field for it, and takes the entry's
// number.
uint64_t PoolsOf(FUNCTION& function, uint32_t entry, uint32_t high) {
    if (TypeOf(function) != V128) return Pair(function, ADDRESS_POOLS + 8 * entry);
    const bool has_field = function.Device->Identity.Revision != 0;
    return Bit(has_field ? ADDRESS_POOL_OF_V128.Of(high) : entry);
}

// The pools of all entries that hold the frame's destination; none if no entry does.
std::optional<uint64_t> FindAddress(FUNCTION& function, std::span<const uint8_t> frame) {
    const uint64_t destination = Get(frame.data(), {0, MACHINE_ADDRESS_BYTES});
    std::optional<uint64_t> pools;
    for (uint32_t i = 0; i < (TypeOf(function) == V128 ? 16u : 128u); i++) {
        // ADDRESSES is indexed from entry 0 too, so entry 16 is at 0xA280.
        const uint64_t entry = Pair(function, (i < 16 ? FIRST_ADDRESSES : ADDRESSES) + 8 * i);
        const uint32_t high = entry >> 32;
        if (!(high & ADDRESS_VALID) || (entry & ADDRESS_BITS) != destination) continue;
        // Tells an entry with no pool, which gives 0, from no entry at all, which gives nullopt;
        // PoolsFor takes the frame in the first case.
        pools = pools.value_or(0) | PoolsOf(function, i, high);
    }
    return pools;
}

bool IsTakenWithoutEntry(FUNCTION& function, std::span<const uint8_t> frame) {
    const MACHINE_CAST cast = MachineCastOf(frame);
    if (Cell(function, FILTER_CONTROL) & kAcceptsAll[static_cast<int>(cast)]) return true;
    const uint32_t control = Cell(function, MULTICAST_CONTROL);
    if (cast != MACHINE_CAST::MULTICAST || !(control & MULTICAST_FILTER_ENABLE)) return false;
    const uint32_t last_bytes = Get(frame.data(), {4, 2});
    return IsInTable(function, MULTICAST_TABLE,
                     kMulticastHashes[MULTICAST_HASH_MODE.Of(control)].Of(last_bytes));
}

}  // namespace

// The accept-all bits and the multicast table do not count here, while an entry that names no pool
// does.
bool HasAddress(FUNCTION& function, std::span<const uint8_t> frame) {
    return FindAddress(function, frame).has_value();
}

uint64_t PoolsFor(FUNCTION& function, std::span<const uint8_t> frame,
                  const MACHINE_HEADERS& headers) {
    // The VLAN test comes before the addresses, so the accept-all bits do not override it; an
    // untagged frame passes. VLAN 70 is bit 6 of the word at 0xA008.
    if (headers.Tagged && (Cell(function, VLAN_CONTROL) & VLAN_FILTER_ENABLE) &&
        !IsInTable(function, VLAN_TABLE, TAG_VLAN.Of(uint32_t{headers.Tag}))) {
        return 0;
    }
    if (!HasPools(function)) {
        // Without pools an accepted frame gives pool 0, whatever pools its entry names.
        return IsTakenWithoutEntry(function, frame) || FindAddress(function, frame) ? 1 : 0;
    }
    const std::optional<uint64_t> found = FindAddress(function, frame);
    if (!found && !IsTakenWithoutEntry(function, frame)) return 0;
    // An entry may be found and still name no pool, so the value is tested: such a frame falls to
    // pool 0, like one taken without an entry.
    const uint64_t pools = found.value_or(0) != 0 ? *found : 1;
    return TypeOf(function) == V128 ? pools : pools & Pair(function, POOLS_THAT_RECEIVE);
}

RSS_RESULT HashOf(FUNCTION& function, const ARRIVAL& arrival) {
    const uint32_t mode = Cell(function, QUEUE_MODE);
    // MODE_POOLS_OF_FOUR, 0xA, lacks the MODE_RSS bit and hashes all the same, hence the second
    // test.
    if (!(mode & MODE_RSS) && MODE.Of(mode) != MODE_POOLS_OF_FOUR) return {};
    for (const HASH_KIND& kind : kHashKinds) {
        const bool ports = kind.Transport != MACHINE_TRANSPORT::OTHER;
        if (!(mode & kind.Switch) || kind.Network != arrival.Headers.Network) continue;
        if (ports && kind.Transport != arrival.Headers.Transport) continue;
        uint8_t key[40];
        for (uint32_t at = 0; at < sizeof key; at += 4)
            Put(key, {at, 4}, Cell(function, RSS_KEY + at));
        return {kind.Type, MachineRssHash(key, arrival.Frame, arrival.Headers, ports)};
    }
    return {};
}

uint32_t QueueFor(FUNCTION& function, const ARRIVAL& arrival, uint32_t pool, RSS_RESULT rss) {
    const uint32_t entry = rss.Hash % 128;
    // Four entries share a register: entry 70 is at 0x5C44, in bits 19 to 16.
    const uint32_t spread =
        rss.Type == 0 ? 0
                      : Cell(function, REDIRECTION_TABLE + entry / 4 * 4) >> 8 * (entry % 4) & 0xF;
    const uint32_t priority = TAG_PRIORITY.Of(uint32_t{arrival.Headers.Tag});
    if (TypeOf(function) == V128) {
        const bool classes = Cell(function, CLASS_CONTROL_OF_V128) & CLASSES_OF_V128_ON;
        // Priority 3 and pool 2 give queue 26; with pools on, the hash does not count.
        return (classes ? 8 * priority : 0) + (HasPools(function) ? pool : spread);
    }
    if (HasPools(function)) {
        const uint32_t queues = POOL_SPLIT_QUEUES.Of(Cell(function, POOL_SPLIT(pool)).load());
        // Pool 5 with two queues for each pool, a split of 2 and a spread of 3 gives 5 * 2 + 1 =
        // 11.
        return pool * QueuesPerPool(function) + (queues != 0 ? spread % queues : 0);
    }
    if (!(Cell(function, QUEUE_MODE) & MODE_CLASSES)) return spread;
    // Each priority has three bits: priority 5 reads bits 17 to 15, and class 2 with a spread of 3
    // gives queue 35.
    return 16 * (Cell(function, CLASS_OF_PRIORITY) >> 3 * priority & 7) + spread;
}

// Undoes the pool arithmetic of QueueFor by dropping the queue's place within its pool; empty on a
// V128 or without pools.
std::optional<uint32_t> VirtualFunctionOf(FUNCTION& function, uint32_t queue) {
    if (TypeOf(function) == V128 || !HasPools(function)) return {};
    return queue / QueuesPerPool(function);
}

}  // namespace lorvex_model
