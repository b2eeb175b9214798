/*
 * Programs which frames a port lets in and which pool gets them. Switching pools on sets the queue
 * mode, then deals the address entries out over the pools and, on all but the V128, sets how many
 * queues each pool hashes over. The number of pools and that split both come from MultipleRxQueue
 * in the handle, so it must be filled in before pools are switched. The V128 has registers of its
 * own for pools and VLAN stripping, hence the branches on the MAC type. Packet counters are added
 * up in the interface's statistics record.
 */
#include "module3/traffic/lorvex_receive_setup.h"

#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/traffic/lorvex_queue_mode.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "registers/repeated_write.h"

namespace {

constexpr uint32_t POOL_CONTROL_OF_V128 = 0x581C;
constexpr uint32_t POOL_CONTROL_OF_V128_MODE = 1u << 1;
constexpr uint32_t POOL_CONTROL = 0x51B0;
constexpr uint32_t POOLS_ON = 1u << 0;
constexpr uint32_t RX_DMA_CONTROL_POOLS = 1u << 5;
constexpr BIT_FIELD ADDRESS_POOL_OF_V128 = Bits(21, 18);

// A set of pools has two halves: pools 0 to 31, and 32 to 63.
constexpr uint32_t RECEIVING_POOLS = 0x51E0;
// Two registers an entry, the lower pools first: entry 70 has 0xA830 and 0xA834.
constexpr uint32_t ADDRESS_POOLS(uint32_t entry) { return 0xA600 + 8 * entry; }

// Two banks, and the second base already allows for the first 16 pools. Pool 15 is at 0x54BC, pool
// 16 at 0xEA40 and pool 63 at 0xEAFC.
constexpr uint32_t POOL_SPLIT(uint32_t pool) { return (pool < 16 ? 0x5480 : 0xEA00) + 4 * pool; }
constexpr BIT_FIELD POOL_SPLIT_QUEUES = Bits(31, 29);

constexpr uint32_t VLAN_CONTROL = 0x5088;
constexpr uint32_t VLAN_STRIP_OF_V128 = 1u << 31;
constexpr uint32_t VLAN_FILTER_ENABLE = 1u << 30;
constexpr uint32_t VLAN_CHECK_CFI = 1u << 29;
constexpr BIT_FIELD VLAN_ETHER_TYPE = Bits(15, 0);
constexpr uint32_t TAGGED_ETHER_TYPE = 0x8100;
constexpr uint32_t VLAN_TABLE_WORDS = 128;

struct COUNTER {
    uint32_t Register;
    uint32_t Index;  // in the statistics record
};

constexpr COUNTER kFailures = {0x4000, 0};
constexpr COUNTER kAllReceived = {0x40D0, 80};
constexpr COUNTER kAllSent = {0x40D4, 81};

void Put(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    (void)VekWriteMacRegister32(handle, offset, value);
}

// Leaves the register's other bits as they are.
void SwitchBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits, bool on) {
    (void)_VekChangeMacRegister32(handle, offset, bits, on ? bits : 0);
}

// Pool 36 is bit 4 of the upper register, so a set with that pool alone writes 0 and then 0x10.
void PutPools(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint64_t pools) {
    Put(handle, offset, _VekLorvexLow(pools));
    Put(handle, offset + 4, _VekLorvexHigh(pools));
}

uint64_t PoolsOf(VEK_ADAPTER_HANDLE handle, uint32_t entry) {
    // Held in 64 bits, or the shift by 32 would lose it.
    const uint64_t high = _VekReadMacRegister32Value(handle, ADDRESS_POOLS(entry) + 4);
    return high << 32 | _VekReadMacRegister32Value(handle, ADDRESS_POOLS(entry));
}

// 0: the pools do not hash.
uint32_t HashQueues(VEK_ADAPTER_HANDLE handle) {
    return handle->MultipleRxQueue.Quvix == 1 ? handle->MultipleRxQueue.QueuesPerPool : 0;
}

// None for a number of queues that no mode has.
std::optional<uint32_t> PoolMode(uint32_t hash_queues) {
    if (hash_queues == 0) return LORVEX_POOLS;
    if (hash_queues == 2) return LORVEX_POOLS_OF_TWO;
    if (hash_queues == 4) return LORVEX_POOLS_OF_FOUR;
    return {};
}

void SwitchPools(VEK_ADAPTER_HANDLE handle, bool on) {
    // Off passes a 0 that is present, which differs from the empty value that PoolMode gives for
    // an unknown number of queues.
    _VekLorvexSetQueueMode(handle, {.Pools = on ? PoolMode(HashQueues(handle)) : 0});
    Put(handle, POOL_CONTROL, on ? POOLS_ON : 0);
    PutPools(handle, RECEIVING_POOLS, on ? UINT64_MAX : 0);
}

// Deals the entries out in turn: with 64 pools entry 70 goes to pool 6, with 32 pools entry 37
// goes to pool 5. Doing it again gives the same result, as the pool depends only on the entry and
// the number of pools.
void AssignPools(VEK_ADAPTER_HANDLE handle) {
    const bool first_generation = handle->MacType == VEK_MAC_V128;
    const uint32_t entries = VekGetReceiveAddressCount(handle);
    uint32_t pools = 1;
    (void)_VekLorvexGetQueueLimits(handle, &pools, nullptr, nullptr);
    for (uint32_t entry = 0; entry < entries; ++entry) {
        if (first_generation) {
            (void)_VekChangeMacRegister32(handle, LORVEX_ADDRESS_HIGH(entry), 0,
                                          PutBits(0u, ADDRESS_POOL_OF_V128, entry % pools));
        } else {
            PutPools(handle, ADDRESS_POOLS(entry), uint64_t{1} << entry % pools);
        }
    }
    if (!first_generation) _VekLorvexSplitPools(handle, pools, HashQueues(handle));
}

// Returns the running total, not what was added. The register loses its count when it is read, so
// a read that bypasses this sum would drop packets from the statistics.
uint64_t Fold(VEK_ADAPTER_HANDLE handle, COUNTER counter) {
    return _VekLorvexInterface(handle)->Statistics.Counters[counter.Index] +=
           _VekReadMacRegister32Value(handle, counter.Register);
}

}  // namespace

// Only the value 1 switches on; any other switches off.
VEK_STATUS _VekLorvexSetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // The functions have the pools. Dealt out anew, one would get the frames of another.
    if (_VekLorvexHasFunctions(handle)) {
        // Off succeeds without touching a register, because the functions still need their pools.
        return enable == 1 ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS;
    }
    (handle->MacType == VEK_MAC_V128 ? _VekV128SwitchPools : SwitchPools)(handle, enable == 1);
    if (enable == 1) AssignPools(handle);
    return VEK_SUCCESS;
}

// Clears all three bits of the field before it puts the new number in, so going from 4 queues to 2
// leaves no old bit. 4 queues give 0x80000000, 2 give 0x40000000.
void _VekLorvexSplitPools(VEK_ADAPTER_HANDLE handle, uint32_t pools, uint32_t queues) {
    for (uint32_t pool = 0; pool < pools; ++pool) {
        (void)_VekChangeMacRegister32(handle, POOL_SPLIT(pool),
                                      PutBits(0u, POOL_SPLIT_QUEUES, UINT32_MAX),
                                      PutBits(0u, POOL_SPLIT_QUEUES, queues));
    }
}

// On clears the mode bit and sets the pool bit; off clears only the pool bit. The receive DMA
// control has a pool bit too, which is switched along with it.
void _VekV128SwitchPools(VEK_ADAPTER_HANDLE handle, bool on) {
    (void)_VekChangeMacRegister32(handle, POOL_CONTROL_OF_V128,
                                  on ? POOL_CONTROL_OF_V128_MODE : POOLS_ON, on ? POOLS_ON : 0);
    SwitchBits(handle, LORVEX_RX_DMA_CONTROL, RX_DMA_CONTROL_POOLS, on);
}

VEK_STATUS _VekLorvexGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools,
                                    uint32_t* queues_per_pool, uint8_t* spread) {
    struct {
        uint32_t Pools;
        uint32_t QueuesPerPool;
        // The later lines override the earlier ones, so the case of four hashing queues has to
        // come last. Each set of pools covers 128 queues: 16 * 8, 64 * 2 or 32 * 4.
        uint8_t Spread;
    } limits = {1, 1, 1};
    if (handle->MacType == VEK_MAC_V128) limits = {16, 8, 0};
    if (_VekLorvexIsLaterPort(handle)) limits = {64, 2, 1};
    if (_VekLorvexIsLaterPort(handle) && HashQueues(handle) == 4) limits = {32, 4, 1};
    if (pools != nullptr) *pools = limits.Pools;
    if (queues_per_pool != nullptr) *queues_per_pool = limits.QueuesPerPool;
    if (spread != nullptr) *spread = limits.Spread;
    return VEK_SUCCESS;
}

// Stripping is one bit of the common control register on a V128 and a bit in each queue's control
// on the others. The check of the CFI bit is cleared both on and off.
VEK_STATUS _VekLorvexSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const bool on = enable == 1;
    _VekLorvexInterface(handle)->FiltersVlans = on;
    const bool first_generation = handle->MacType == VEK_MAC_V128;
    const uint32_t switches = VLAN_FILTER_ENABLE | (first_generation ? VLAN_STRIP_OF_V128 : 0);
    const uint32_t control =
        _VekReadMacRegister32Value(handle, VLAN_CONTROL) & ~(switches | VLAN_CHECK_CFI);
    Put(handle, VLAN_CONTROL,
        on ? PutBits(control | switches, VLAN_ETHER_TYPE, TAGGED_ETHER_TYPE) : control);
    for (uint32_t queue = 0; !first_generation && queue < VekGetRxQueueCount(handle); ++queue) {
        SwitchBits(handle, LORVEX_RX_QUEUE(queue) + LORVEX_QUEUE_CONTROL, LORVEX_QUEUE_STRIP_VLAN,
                   on);
    }
    // Off leaves an empty table, so _VekLorvexIsVlanEnabled then says 0 for each VLAN although the
    // filter no longer drops any.
    if (!on) {
        (void)lorvex_clear_vfta(_VekLorvexHw(handle));
        return VEK_SUCCESS;
    }
    for (uint32_t word = 0; word < VLAN_TABLE_WORDS; ++word)
        Put(handle, LORVEX_VLAN_TABLE(word), UINT32_MAX);
    // Each word holds 32 VLANs: word 1 is 32 to 63, and word 127 starts at 127 * 32 = 4064.
    // 0xAAAAAAAA has the odd bits set, so 4065 passes and 4064 does not.
    Put(handle, LORVEX_VLAN_TABLE(1), 0);
    Put(handle, LORVEX_VLAN_TABLE(VLAN_TABLE_WORDS - 1), 0xAAAA'AAAA);
    return VEK_SUCCESS;
}

// Takes a whole tag as well, since the modulo drops the priority bits: 0xA064 and 100 both lead to
// word 3, bit 4.
uint8_t _VekLorvexIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan) {
    return _VekReadMacRegister32Value(handle, LORVEX_VLAN_TABLE(vlan / 32 % VLAN_TABLE_WORDS)) >>
               vlan % 32 &
           1;
}

// Replaces all three switches at once: mode 5 turns unicast and broadcast on and multicast off.
// Higher bits of the mode are ignored.
VEK_STATUS _VekLorvexSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    const uint32_t wanted = (mode & 1 ? LORVEX_FILTER_ALL_UNICAST : 0) |
                            (mode & 2 ? LORVEX_FILTER_ALL_MULTICAST : 0) |
                            (mode & 4 ? LORVEX_FILTER_BROADCAST : 0);
    (void)_VekChangeMacRegister32(
        handle, LORVEX_FILTER_CONTROL,
        LORVEX_FILTER_ALL_UNICAST | LORVEX_FILTER_ALL_MULTICAST | LORVEX_FILTER_BROADCAST, wanted);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    SwitchBits(handle, LORVEX_FILTER_CONTROL, LORVEX_FILTER_STORE_BAD, enable == 1);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteReceiveAddressEntry(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                              uint32_t index) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    // An index out of range goes to the hardware code as well, which decides the result.
    if (!_VekLorvexIsLaterPort(handle) || index >= VekGetReceiveAddressCount(handle)) {
        return _VekLorvexPassOn(lorvex_set_rar(hw, index, address, 0, 1));
    }
    const bool has_pools = _VekLorvexHasPools(handle);
    // Read before the address is written, because that write changes the set.
    const uint64_t pools = PoolsOf(handle, index);
    // This adds the first pool. While there are pools, only the entry's own is to get the frames.
    const lorvex_status status = lorvex_set_rar(hw, index, address, 0, 1);
    if (!has_pools) {
        PutPools(handle, ADDRESS_POOLS(index), 1);
    } else if (pools != 0 && !(pools & 1)) {
        // An entry of pool 5 has the set 0x20, which the write turns into 0x21; clearing bit 0
        // brings 0x20 back. An entry that had no pool keeps the first one, or its frames would go
        // to none.
        SwitchBits(handle, ADDRESS_POOLS(index), 1, false);
    }
    return _VekLorvexPassOn(status);
}

VEK_STATUS _VekLorvexReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                        uint64_t* pools, uint8_t* valid) {
    // Returns before anything is written to the caller's variables.
    if (index >= VekGetReceiveAddressCount(handle)) return VEK_INVALID_PARAMETER;
    const uint32_t low = _VekReadMacRegister32Value(handle, LORVEX_ADDRESS_LOW(index));
    const uint32_t high = _VekReadMacRegister32Value(handle, LORVEX_ADDRESS_HIGH(index));
    // The lowest byte comes first: 02:11:22:33:44:55 is held as 0x33221102 in the low register and
    // 0x5544 in the lower half of the high one.
    for (uint32_t i = 0; i < 6; ++i)
        address[i] = static_cast<uint8_t>((i < 4 ? low : high) >> 8 * (i % 4));
    if (valid != nullptr) *valid = (high & LORVEX_ADDRESS_VALID) != 0;
    if (pools == nullptr) return VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V128) {
        *pools = GetBits(high, ADDRESS_POOL_OF_V128);
    } else {
        *pools = PoolsOf(handle, index);
    }
    return VEK_SUCCESS;
}

// Each counter is folded in only for a flag of exactly 1; with neither set no register is read.
VEK_STATUS _VekLorvexGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                            uint8_t receive) {
    if (transmit == 1) Fold(handle, kAllSent);
    if (receive == 1) Fold(handle, kAllReceived);
    return VEK_SUCCESS;
}

// The total so far, cut to its lower 32 bits, while the record keeps all 64.
uint32_t _VekLorvexGetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexLow(Fold(handle, kFailures));
}
