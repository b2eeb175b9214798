/*
 * Decides which received frames a port takes and which pool they go to, and sets the wake-up
 * filters. Receive addresses live in a table of two-word entries whose high word also holds the
 * pool. DealAddressesToPools fills in that field when the pool mode goes on, and
 * _VekK30xReadReceiveAddress and _VekK30xFindReceiveAddress decode it again, so encoding and
 * decoding must agree for each MAC type. _VekK30xGetQueueLimits supplies the pool count to the
 * dealing and the stride to the search. VLANs have a bit table of their own, which chipset LANs do
 * without.
 */
#include "module0/traffic/k30x_filters.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "module0/traffic/k30x_units.h"

namespace {

constexpr uint32_t CTRL_VLAN_MODE = 0x4000'0000;
constexpr uint32_t RCTL_CHECK_CANONICAL_FORM = 0x8'0000;
constexpr uint32_t RCTL_FILTER_VLANS = 0x4'0000;

// In the high word of a receive address: a number, from MAC index 62 on a bit for each pool.
constexpr BIT_FIELD ADDRESS_POOL = Bits(25, 18);

// One bit for each VLAN, 32 to a word: VLAN 100 is bit 4 of word 3.
constexpr BIT_FIELD VLAN_WORD = Bits(11, 5);
constexpr BIT_FIELD VLAN_BIT = Bits(4, 0);

constexpr uint32_t WAKE_UP_FILTERS = 0x5808;
constexpr uint32_t WAKE_UP_STATUS = 0x5810;  // a written 1 clears

constexpr uint32_t POOL_CONTROL = 0x581C;

constexpr uint32_t kEntriesOfFirstArray = 16;
constexpr uint32_t kWritableEntries = 8;
constexpr uint32_t kWritableEntriesOfLater = 24;

// A MAC type without a row gets 1 for each limit. `Pools` is an upper bound, which the number of
// receive queues may lower.
struct QUEUE_LIMITS {
    VEK_MAC_TYPE Index;
    uint32_t Pools;
    uint32_t Stride;
    uint8_t Spread;
};

// clang-format off
constexpr QUEUE_LIMITS kQueueLimits[] = {
    {K30X_QXV10, 2, 2, 0},
    {K30X_K365, 4, 1, 1},
    {K30X_K366, 8, 2, 0},
    {K30X_K330, 8, 1, 1},
    {K30X_K475, 8, 1, 1},
    {K30X_K476, 8, 1, 1},
};
// clang-format on

// The register access translates exact offsets only, so a K302's tables are translated here.
uint32_t TableAt(VEK_ADAPTER_HANDLE handle, uint32_t base) {
    return _VekK30xHw(handle)->mac.type == dovra_K302 ? dovra_translate_register_K302(base) : base;
}

// Its low word; the high one follows.
uint32_t AddressAt(VEK_ADAPTER_HANDLE handle, uint32_t entry) {
    // An entry takes eight bytes. The table comes in two arrays, so entry 16 is the first of the
    // second one and entry 17 lies eight bytes behind it.
    if (entry < kEntriesOfFirstArray) return TableAt(handle, DOVRA_RECEIVE_ADDRESSES) + 8 * entry;
    return DOVRA_RECEIVE_ADDRESSES_FROM_16 + 8 * (entry - kEntriesOfFirstArray);
}

uint32_t PoolBits(VEK_MAC_TYPE index, uint32_t pool) {
    // These MAC types have no pool field; setting no bits leaves their entries as they are.
    if (index < K30X_K365 && index != K30X_QXV10) return 0;
    // Pool 2 is the number 2 up to the K365 and the bit 4 on later types. The valid bit is set
    // along with it.
    return PutBits(DOVRA_RECEIVE_ADDRESS_VALID, ADDRESS_POOL, index > K30X_K365 ? 1 << pool : pool);
}

void DealAddressesToPools(VEK_ADAPTER_HANDLE handle) {
    // The limits never give fewer than one pool, so the remainder below has no zero divisor.
    uint32_t pools = 1;
    (void)_VekK30xGetQueueLimits(handle, &pools, nullptr, nullptr);
    const uint32_t entries = VekGetReceiveAddressCount(handle);
    for (uint32_t entry = 0; entry < entries; ++entry) {
        // Deals in turn: with four pools, entries 0 to 3 go to pools 0 to 3 and entry 5 to pool 1.
        // The 4 leads to the high word.
        _VekK30xSetBits(handle, AddressAt(handle, entry) + 4,
                        PoolBits(handle->MacType, entry % pools));
    }
}

}  // namespace

VEK_STATUS _VekK30xSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    // Each of the three low bits of the mode stands for one kind of frame: 5 takes any unicast and
    // broadcast. Higher bits are ignored.
    const uint32_t bits = (mode & 1 ? K30X_RCTL_ANY_UNICAST : 0) |
                          (mode & 2 ? K30X_RCTL_ANY_MULTICAST : 0) |
                          (mode & 4 ? K30X_RCTL_BROADCAST : 0);
    _VekK30xInterface(handle)->IsNarrowedByPools = false;
    (void)_VekK30xChangeRegister(handle, DOVRA_RCTL, K30X_RCTL_PROMISCUOUS, bits);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    (enable ? _VekK30xSetBits : _VekK30xClearBits)(handle, DOVRA_RCTL, K30X_RCTL_STORE_BAD);
    return VEK_SUCCESS;
}

// ---- VLANs

VEK_STATUS _VekK30xSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // Chipset LANs have no VLAN table here, so for them only the mode bit in the device control
    // register changes.
    const bool has_table = !K30xIsChipset(handle->MacType);
    uint32_t device = _VekReadMacRegister32Value(handle, DOVRA_CTRL);
    uint32_t receive = has_table ? _VekReadMacRegister32Value(handle, DOVRA_RCTL) : 0;
    if (enable) {
        device |= CTRL_VLAN_MODE;
        receive = (receive & ~RCTL_CHECK_CANONICAL_FORM) | RCTL_FILTER_VLANS;
    } else {
        device &= ~CTRL_VLAN_MODE;
        // The canonical form check, which enabling turns off, is not turned on again here.
        receive &= ~RCTL_FILTER_VLANS;
    }
    _VekK30xWriteRegister(handle, DOVRA_CTRL, device);
    if (!has_table) return VEK_SUCCESS;
    _VekK30xWriteRegister(handle, DOVRA_RCTL, receive);

    dovra_hw* hw = _VekK30xHw(handle);
    if (!enable) {
        dovra_clear_vfta(hw);
        return VEK_SUCCESS;
    }
    // First every VLAN is let in, then two words are overwritten, so this loop has to come before
    // them.
    for (uint32_t word = 0; word < DOVRA_VLAN_TABLE_WORDS; ++word) {
        dovra_write_vfta(hw, word, 0xFFFF'FFFF);
    }
    // Word 1 stands for VLANs 32 to 63, all of which are shut out.
    dovra_write_vfta(hw, 1, 0);
    // Every second bit: of the last 32 VLANs, only those with an odd number are let in.
    dovra_write_vfta(hw, DOVRA_VLAN_TABLE_WORDS - 1, 0xAAAA'AAAA);
    return VEK_SUCCESS;
}

uint8_t _VekK30xIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan) {
    // No table to ask, so every VLAN counts as enabled.
    if (K30xIsChipset(handle->MacType)) return 1;
    // VLAN 100 is looked up 12 bytes into the table, at bit 4. Bits above the twelfth are ignored,
    // so 4196 gives the same answer as 100.
    const uint32_t reg = TableAt(handle, DOVRA_VLAN_TABLE) + 4 * GetBits(vlan, VLAN_WORD);
    return _VekReadMacRegister32Value(handle, reg) >> GetBits(vlan, VLAN_BIT) & 1;
}

// ---- Addresses and pools

uint32_t _VekK30xGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle) {
    return _VekK30xHw(handle)->mac.rar_entry_count;
}

VEK_STATUS _VekK30xSetReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                     uint32_t index) {
    (void)dovra_rar_set(_VekK30xHw(handle), address, index);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                       const uint8_t* address) {
    const bool is_later = handle->MacType == K30X_K366 || handle->MacType >= K30X_K330;
    // The limit depends on the MAC type only: the last index is 23 on a K366 and from the K330 on,
    // and 7 on the rest.
    if (index >= (is_later ? kWritableEntriesOfLater : kWritableEntries) || address == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    return _VekK30xSetReceiveAddress(handle, address, index);
}

VEK_STATUS _VekK30xReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                      uint64_t* pool, uint8_t* valid) {
    // Past the end nothing is stored in the outputs.
    if (index >= VekGetReceiveAddressCount(handle)) return VEK_INVALID_PARAMETER;
    // Both words in one value, the first address byte lowest: 0x5544'3322'1100 in the low 48 bits
    // is the address 00 11 22 33 44 55.
    const uint64_t entry = _VekReadMacRegister64Value(handle, AddressAt(handle, index));
    for (uint32_t i = 0; i < DOVRA_ADDRESS_BYTES; ++i) {
        address[i] = static_cast<uint8_t>(entry >> 8 * i);
    }
    const uint32_t high = entry >> 32;
    const uint32_t field = GetBits(high, ADDRESS_POOL);
    // Undoes PoolBits. On later types the bit becomes a number again: a field of 4 is shifted to
    // 2, whose width is 2, so pool 2. Fields 0 and 1 both give pool 0, and of several bits the
    // highest counts.
    if (pool != nullptr) *pool = handle->MacType < K30X_K366 ? field : std::bit_width(field >> 1);
    if (valid != nullptr) *valid = (high & DOVRA_RECEIVE_ADDRESS_VALID) != 0;
    return VEK_INVALID_PARAMETER;
}

uint8_t _VekK30xFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                   uint32_t pool) {
    if (address == nullptr) return 0;
    uint32_t stride = 1;
    (void)VekGetQueueLimits(handle, nullptr, &stride, nullptr);
    const uint32_t entries = VekGetReceiveAddressCount(handle);
    for (uint32_t entry = 0; entry < entries; ++entry) {
        // Fresh in each round, so an entry that cannot be read stays invalid and is passed over
        // instead of showing the one before.
        uint8_t held[DOVRA_ADDRESS_BYTES] = {};
        uint64_t its_pool = 0;
        uint8_t valid = 0;
        (void)VekReadReceiveAddress(handle, entry, held, &its_pool, &valid);
        // An entry counts for the pool asked for, or for the one its number falls on within the
        // stride: with a stride of 2, pool 5 also accepts entries of pool 1. With a stride of 1,
        // entries of pool 0 serve every pool.
        if (valid && (its_pool == pool || its_pool == pool % stride) &&
            memcmp(held, address, sizeof held) == 0) {
            return 1;
        }
    }
    return 0;
}

VEK_STATUS _VekK30xSetMultipleReceiveQueueMode(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // While the adapter has functions the pool mode stays on; the request to end it succeeds
    // without doing anything.
    if (!enable && _VekK30xInterface(handle)->HasFunctions) return VEK_SUCCESS;
    const bool is_qxv10 = handle->MacType == K30X_QXV10;
    const BIT_FIELD field = is_qxv10 ? K30X_MRQC_SHORT_MODE : K30X_MRQC_MODE;
    const uint32_t pools = is_qxv10 ? K30X_MRQC_POOLS_OF_QXV10 : K30X_MRQC_POOLS;
    // What the field goes back to when the pools go off: RSS if that offload is enabled, otherwise
    // 0.
    const uint32_t without = VekIsOffloadEnabled(handle, VEK_CAPABILITY_RSS) ? K30X_MRQC_RSS : 0;
    const uint32_t old = _VekReadMacRegister32Value(handle, K30X_MRQC);
    // Cleared before the mode is switched on, so that no old pool setting takes effect with it. A
    // QXV10 is left out.
    if (enable && !is_qxv10) _VekK30xWriteRegister(handle, POOL_CONTROL, 0);
    // Only the mode field changes; the other bits of the register are kept. The address entries or
    // the receive unit are adapted after that.
    _VekK30xWriteRegister(handle, K30X_MRQC, PutBits(old, field, enable ? pools : without));
    (enable ? DealAddressesToPools : _VekK30xWidenReceiveUnit)(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools, uint32_t* stride,
                                  uint8_t* spread) {
    // Stands for MAC types without a row in the table.
    QUEUE_LIMITS limits = {handle->MacType, 1, 1, 1};
    for (const QUEUE_LIMITS& row : kQueueLimits) {
        if (row.Index == handle->MacType) limits = row;
    }
    // Each output may be null if the caller has no use for it. The pool count is the smaller of
    // the table's and the queues': 8 pools with 4 queues give 4.
    if (pools != nullptr) {
        // Some chipset LANs have a single queue.
        const uint32_t queues = std::max(VekGetRxQueueCount(handle), 1u);
        *pools = std::min(limits.Pools, queues);
    }
    if (stride != nullptr) *stride = limits.Stride;
    if (spread != nullptr) *spread = limits.Spread;
    return VEK_SUCCESS;
}

// ---- Wake-up

VEK_STATUS _VekK30xSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters) {
    return VekWriteMacRegister32(handle, WAKE_UP_FILTERS, filters);
}

VEK_STATUS _VekK30xClearWakeUpStatus(VEK_ADAPTER_HANDLE handle) {
    // A written 1 clears its bit, so all ones clear the whole status.
    return VekWriteMacRegister32(handle, WAKE_UP_STATUS, 0xFFFF'FFFF);
}

VEK_STATUS _VekK30xGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    if (status == nullptr) return VEK_INVALID_PARAMETER;
    return VekReadMacRegister32(handle, WAKE_UP_STATUS, status);
}
