/*
 * Keeps the registers that say which receive pools take an address or a VLAN, and the
 * anti-spoofing bits. An address insert finds or claims an address entry and adds the pool to that
 * entry's two-word pool mask; clearing the last pool releases an ordinary entry again. A VLAN
 * change starts from the VLAN table, passes through the pool filter, which can call off the table
 * change by zeroing a shared mask, and ends with the table write. The filter and the table have to
 * agree while frames arrive, so the order of the writes matters.
 */
#include "module3/hardware/common/lorvex_pools.h"

#include "module3/hardware/common/lorvex_addresses.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"

namespace {

constexpr uint32_t POOL_COUNT = 64;
constexpr uint32_t LAST_VLAN = 4095;

constexpr uint32_t VIRTUALIZATION_CONTROL = 0x51B0;
constexpr uint32_t VIRTUALIZATION_ENABLE = 1u << 0;

// Eight functions share a register, with their MAC bits in the low byte and their VLAN bits in the
// next one. For vf 10 that is register 0x8204, bit 2 for MAC and bit 10 for VLAN.
constexpr uint32_t ANTI_SPOOFING(uint32_t vf) { return 0x8200 + 4 * (vf / 8); }
constexpr uint32_t ANTI_SPOOFING_VLAN_SHIFT = 8;
constexpr uint32_t ANTI_SPOOFING_MAC_SHIFT = 0;

// A set of pools has two halves: pools 0 to 31, and 32 to 63.
constexpr uint32_t ADDRESS_POOLS(uint32_t entry, uint32_t half) {
    // Entry 2 has its pools 0 to 31 at 0xA610 and its pools 32 to 63 at 0xA614.
    return 0xA600 + 8 * entry + 4 * half;
}

constexpr uint32_t VLAN_ENTRY_COUNT = 64;
constexpr uint32_t VLAN_ENTRY(uint32_t entry) { return 0xF100 + 4 * entry; }  // the VLAN, and:
constexpr uint32_t VLAN_ENTRY_USED = 1u << 31;
constexpr uint32_t VLAN_POOLS(uint32_t entry, uint32_t half) {
    return 0xF200 + 8 * entry + 4 * half;
}

constexpr uint32_t UNICAST_TABLE_WORDS = 128;
constexpr uint32_t UNICAST_TABLE(uint32_t word) { return 0xF400 + 4 * word; }

constexpr uint32_t kNoEntry = UINT32_MAX;

uint32_t HalfOf(uint32_t pool) { return pool < 32 ? 0 : 1; }
// The remainder is taken before the shift: pool 40 is bit 8, 0x100, of half 1.
uint32_t BitOf(uint32_t pool) { return 1u << pool % 32; }

// Changes one bit and leaves those of the other functions and of the other check as they are. A
// V128 returns before any register is touched.
void SetAntiSpoofing(lorvex_hw* hw, bool enable, uint32_t vf, uint32_t shift) {
    if (hw->mac.type == lorvex_mac_V128) return;
    (enable ? lorvex_set_reg_bits : lorvex_clear_reg_bits)(hw, ANTI_SPOOFING(vf),
                                                           1u << (vf % 8 + shift));
}

// kNoEntry if no valid entry has the address; then *first_empty is set, if there is an empty one.
uint32_t FindAddress(lorvex_hw* hw, const uint8_t* address, uint32_t* first_empty) {
    for (uint32_t entry = 0; entry < hw->mac.rar_in_use; ++entry) {
        const uint32_t high = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(entry));
        // An entry without the valid bit counts as empty even if the address is still in it, so a
        // stale copy is not taken for a match.
        if ((high & LORVEX_ADDRESS_VALID) == 0) {
            if (*first_empty == kNoEntry) *first_empty = entry;
        } else if (GetBits(high, LORVEX_ADDRESS_LAST_BYTES) == lorvex_address_high(address) &&
                   lorvex_read_reg(hw, LORVEX_ADDRESS_LOW(entry)) == lorvex_address_low(address)) {
            return entry;
        }
    }
    return kNoEntry;
}

}  // namespace

// A status of 0 or more is the entry's index, so callers must test for a negative value rather
// than for LORVEX_SUCCESS.
lorvex_status lorvex_insert_mac_addr_generic(lorvex_hw* hw, const uint8_t* address, uint32_t pool) {
    VekTraceEntry();
    uint32_t first_empty = kNoEntry;
    uint32_t entry = FindAddress(hw, address, &first_empty);
    if (entry != kNoEntry) {
        (void)lorvex_set_quvix(hw, entry, pool);
    } else {
        // Full means that there is no gap among the entries in use and no room to extend them.
        // This is checked before anything is written or counted.
        if (first_empty == kNoEntry && hw->mac.rar_in_use >= hw->mac.rar_entry_count) {
            return LORVEX_FAIL_ADDRESS;
        }
        // Gaps are filled first; rar_in_use grows only when there is none, which keeps the range
        // that FindAddress scans short.
        entry = first_empty != kNoEntry ? first_empty : hw->mac.rar_in_use++;
        (void)lorvex_set_rar(hw, entry, address, pool, LORVEX_ADDRESS_VALID);
    }
    // Entry 0 gives up pool 0 when an insert lands on it. If it had pool 0 and pool 5 is added,
    // its mask goes from 0x1 over 0x21 to 0x20.
    if (entry == 0) (void)lorvex_clear_quvix(hw, 0, 0);
    return static_cast<lorvex_status>(entry);
}

lorvex_status lorvex_set_quvix_generic(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    VekTraceEntry();
    const lorvex_status status = lorvex_check_rar_index(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_set_reg_bits(hw, ADDRESS_POOLS(index, HalfOf(pool)), BitOf(pool));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_clear_quvix_generic(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    VekTraceEntry();
    const lorvex_status status = lorvex_check_rar_index(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    uint32_t pools[] = {lorvex_read_reg(hw, ADDRESS_POOLS(index, 0)),
                        lorvex_read_reg(hw, ADDRESS_POOLS(index, 1))};
    // An entry without pools is left as it is: no register is written and its address is not
    // erased.
    if (pools[0] == 0 && pools[1] == 0) return LORVEX_SUCCESS;

    const bool all = pool == LORVEX_ALL_POOLS;
    for (uint32_t half = 0; half < 2; ++half) {
        // Skips a half that needs no write: for all pools one that is already 0, for a single pool
        // the half it is not in.
        if (all ? pools[half] == 0 : half != HalfOf(pool)) continue;
        pools[half] = all ? 0 : pools[half] & ~BitOf(pool);
        lorvex_write_reg(hw, ADDRESS_POOLS(index, half), pools[half]);
    }
    // Not through clear_rar, which would come back here for as long as the pools do not read 0.
    if (pools[0] == 0 && pools[1] == 0 && index != 0 && index != hw->mac.san_rar_index) {
        lorvex_erase_rar_address(hw, index);
    }
    return LORVEX_SUCCESS;
}

// Writes both halves whole instead of setting a bit, so earlier pools drop out. Pool 33 gives 0 in
// the low half and 2 in the high half.
lorvex_status lorvex_set_quvix_san_mac_generic(lorvex_hw* hw, uint32_t pool) {
    VekTraceEntry();
    for (uint32_t half = 0; half < 2; ++half) {
        lorvex_write_reg(hw, ADDRESS_POOLS(hw->mac.san_rar_index, half),
                         half == HalfOf(pool) ? BitOf(pool) : 0);
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_init_uta_tables_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_trace(" Clearing UTA");
    for (uint32_t word = 0; word < UNICAST_TABLE_WORDS; ++word) {
        lorvex_write_reg(hw, UNICAST_TABLE(word), 0);
    }
    return LORVEX_SUCCESS;
}

// Entry 0 is kept for VLAN 0 and returned without a look at the registers. Other VLANs search from
// entry 63 down to 1, so the highest free entry is the one handed out.
lorvex_status lorvex_find_vlvf_slot(lorvex_hw* hw, uint32_t vlan, bool bypass) {
    if (vlan == 0) return lorvex_status{0};
    uint32_t free_entry = kNoEntry;
    for (uint32_t entry = VLAN_ENTRY_COUNT - 1; entry > 0; --entry) {
        const uint32_t content = lorvex_read_reg(hw, VLAN_ENTRY(entry));
        if (content == (vlan | VLAN_ENTRY_USED)) return static_cast<lorvex_status>(entry);
        // A free entry is only remembered, since the VLAN may still turn up in a lower one.
        if (content == 0 && free_entry == kNoEntry) free_entry = entry;
    }
    // With bypass a missing VLAN is an expected answer, so it is not logged, and a free entry is
    // not offered.
    if (bypass) return LORVEX_FAIL_NO_SPACE;
    if (free_entry == kNoEntry) return lorvex_fail(LORVEX_FAIL_NO_SPACE, "No space in VLVF.\n");
    return static_cast<lorvex_status>(free_entry);
}

lorvex_status lorvex_set_vfta_generic(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                      bool bypass) {
    VekTraceEntry();
    if (vlan > LAST_VLAN || pool >= POOL_COUNT) return LORVEX_FAIL_RANGE;
    const uint32_t before = lorvex_read_reg(hw, LORVEX_VLAN_TABLE(vlan / 32));
    // The mask is 0 if the table bit already has the wanted value. VLAN 100 is bit 4 of word 3, so
    // switching it on gives 0x10 if it was off and 0 if it was on.
    uint32_t change = 1u << vlan % 32 & (on ? ~before : before);
    const uint32_t word = before ^ change;
    const lorvex_status status = lorvex_set_vlvf_generic(hw, vlan, pool, on, &change, word, bypass);
    // With bypass the table is still updated when the filter has no entry for the VLAN.
    if (status != LORVEX_SUCCESS && !bypass) return status;
    // Tested again because the filter may have zeroed the mask for a VLAN that other pools keep.
    if (change != 0) lorvex_write_reg(hw, LORVEX_VLAN_TABLE(vlan / 32), word);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_set_vlvf_generic(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                      uint32_t* change, uint32_t table_word, bool bypass) {
    VekTraceEntry();
    if (vlan > LAST_VLAN || pool >= POOL_COUNT) return LORVEX_FAIL_RANGE;
    // Without virtualization the filter is not used; the mask stays as it was, so the caller still
    // writes the table.
    if ((lorvex_read_reg(hw, VIRTUALIZATION_CONTROL) & VIRTUALIZATION_ENABLE) == 0) {
        return LORVEX_SUCCESS;
    }
    const lorvex_status entry = lorvex_find_vlvf_slot(hw, vlan, bypass);
    if (entry < 0) return entry;

    const uint32_t half = HalfOf(pool);
    uint32_t pools = lorvex_read_reg(hw, VLAN_POOLS(entry, half));
    pools = on ? pools | BitOf(pool) : pools & ~BitOf(pool);
    // The entry is given up only if the other half is empty too. Switching on cannot get here, as
    // the pool's own bit is then set.
    if (pools == 0 && lorvex_read_reg(hw, VLAN_POOLS(entry, 1 - half)) == 0) {
        // The table's bit goes first, or the VLAN's frames would reach the default pool meanwhile.
        if (*change != 0) lorvex_write_reg(hw, LORVEX_VLAN_TABLE(vlan / 32), table_word);
        // The entry is disabled before its pools are cleared, so it is not in use with an empty
        // mask.
        lorvex_write_reg(hw, VLAN_ENTRY(entry), 0);
        lorvex_write_reg(hw, VLAN_POOLS(entry, half), 0);
        return LORVEX_SUCCESS;
    }
    // Other pools still use the VLAN, so its table bit must stay set.
    if (!on) *change = 0;
    // The pools are written before the entry is marked used, so a new entry does not take effect
    // without its pool.
    lorvex_write_reg(hw, VLAN_POOLS(entry, half), pools);
    lorvex_write_reg(hw, VLAN_ENTRY(entry), vlan | VLAN_ENTRY_USED);
    return LORVEX_SUCCESS;
}

// The table is cleared before the filter, in the same order as when a single VLAN loses its last
// pool. Entry 0 is cleared here as well.
lorvex_status lorvex_clear_vfta_generic(lorvex_hw* hw) {
    VekTraceEntry();
    for (uint32_t word = 0; word < hw->mac.vlan_table_size; ++word) {
        lorvex_write_reg(hw, LORVEX_VLAN_TABLE(word), 0);
    }
    for (uint32_t entry = 0; entry < VLAN_ENTRY_COUNT; ++entry) {
        lorvex_write_reg(hw, VLAN_ENTRY(entry), 0);
        lorvex_write_reg(hw, VLAN_POOLS(entry, 0), 0);
        lorvex_write_reg(hw, VLAN_POOLS(entry, 1), 0);
    }
    return LORVEX_SUCCESS;
}

void lorvex_set_mac_anti_spoofing_generic(lorvex_hw* hw, bool enable, uint32_t vf) {
    SetAntiSpoofing(hw, enable, vf, ANTI_SPOOFING_MAC_SHIFT);
}

void lorvex_set_vlan_anti_spoofing_generic(lorvex_hw* hw, bool enable, uint32_t vf) {
    SetAntiSpoofing(hw, enable, vf, ANTI_SPOOFING_VLAN_SHIFT);
}
