#include "module0/hardware/common/dovra_filters.h"

#include <algorithm>
#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"

namespace {

constexpr uint32_t kAddressWords = DOVRA_ADDRESS_BYTES / 2;
constexpr uint32_t kEntriesOfFirstArray = 16;
constexpr uint8_t kMulticastBit = 0x01;  // of the first byte
constexpr uint8_t kNoAddress[DOVRA_ADDRESS_BYTES] = {};

constexpr uint16_t kFewestHashRegisters = 8;
constexpr uint32_t kShiftOfFilterType[] = {0, 1, 2, 4};

void ReadFirstEntry(dovra_hw* hw, uint8_t* address) {
    const uint64_t high = dovra_read_reg_array(hw, DOVRA_RECEIVE_ADDRESSES, 1);
    const uint64_t entry = high << 32 | dovra_read_reg_array(hw, DOVRA_RECEIVE_ADDRESSES, 0);
    for (uint32_t i = 0; i < DOVRA_ADDRESS_BYTES; ++i)
        address[i] = static_cast<uint8_t>(entry >> 8 * i);
}

bool HasAlternateAddress(dovra_mac_type type) {
    return type >= dovra_K361 && type != dovra_K363 && type < dovra_K330;
}

}  // namespace

dovra_receive_address dovra_pack_receive_address(const uint8_t* address) {
    uint64_t entry = 0;
    for (uint32_t i = 0; i < DOVRA_ADDRESS_BYTES; ++i) entry |= uint64_t{address[i]} << 8 * i;
    return {static_cast<uint32_t>(entry),
            static_cast<uint32_t>(entry >> 32) | (entry != 0 ? DOVRA_RECEIVE_ADDRESS_VALID : 0)};
}

dovra_status dovra_read_nvm_address(dovra_hw* hw, uint32_t offset, uint8_t* address,
                                    const char* function) {
    for (uint32_t i = 0; i < kAddressWords; ++i) {
        uint16_t word = 0;
        const dovra_status status = dovra_read_nvm_word(hw, offset + i, &word);
        if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error", function);
        address[2 * i] = static_cast<uint8_t>(word);
        address[2 * i + 1] = static_cast<uint8_t>(word >> 8);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_mac_addr_generic(dovra_hw* hw) {
    VekTraceEntry();
    ReadFirstEntry(hw, hw->mac.perm_addr);
    std::ranges::copy(hw->mac.perm_addr, hw->mac.addr);
    return DOVRA_SUCCESS;
}

void dovra_get_mac_addr_generic(dovra_hw* hw, uint8_t* address) {
    VekTraceEntry();
    ReadFirstEntry(hw, address);
}

dovra_status dovra_rar_set_generic(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    const dovra_receive_address entry = dovra_pack_receive_address(address);
    uint32_t base = DOVRA_RECEIVE_ADDRESSES;
    if (index >= kEntriesOfFirstArray) {
        base = DOVRA_RECEIVE_ADDRESSES_FROM_16;
        index -= kEntriesOfFirstArray;
    }
    dovra_write_reg_array(hw, base, 2 * index, entry.low);
    dovra_flush(hw);
    dovra_write_reg_array(hw, base, 2 * index + 1, entry.high);
    dovra_flush(hw);
    return DOVRA_SUCCESS;
}

void dovra_init_rx_addrs_generic(dovra_hw* hw, uint16_t count) {
    VekTraceEntry();
    dovra_trace("Programming MAC Address into RAR[0]");
    (void)hw->mac.ops.rar_set(hw, hw->mac.addr, 0);
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Clearing RAR[1-%u]\n", __func__, count - 1u);
    for (uint32_t index = 1; index < count; ++index)
        (void)hw->mac.ops.rar_set(hw, kNoAddress, index);
}

dovra_status dovra_check_alt_mac_addr_generic(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t compatibility = 0;
    dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_COMPATIBILITY, &compatibility);
    if (status != DOVRA_SUCCESS || !HasAlternateAddress(hw->mac.type)) return status;

    uint16_t pointer = 0;
    status = dovra_read_nvm_word(hw, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, &pointer);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error");
    if (dovra_is_nvm_word_unset(pointer)) return DOVRA_SUCCESS;

    uint8_t address[DOVRA_ADDRESS_BYTES] = {};
    status = dovra_read_nvm_address(hw, pointer + kAddressWords * hw->bus.func, address);
    if (status != DOVRA_SUCCESS) return status;
    if (address[0] & kMulticastBit) {
        dovra_trace("Ignoring Alternate Mac Address with MC bit set");
    } else {
        (void)hw->mac.ops.rar_set(hw, address, 0);
    }
    return DOVRA_SUCCESS;
}

void dovra_clear_vfta_generic(dovra_hw* hw) {
    VekTraceEntry();
    for (uint32_t index = 0; index < DOVRA_VLAN_TABLE_WORDS; ++index) {
        dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index, 0);
        dovra_flush(hw);
    }
}

void dovra_write_vfta_generic(dovra_hw* hw, uint32_t index, uint32_t value) {
    VekTraceEntry();
    dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index, value);
    dovra_flush(hw);
}

// The hash is a run of bits from the last two bytes: with filter type 0 the highest ones.
uint32_t dovra_multicast_hash(uint16_t registers, uint32_t filter_type, const uint8_t* address) {
    if (registers < kFewestHashRegisters) return 0;
    const uint32_t mask = registers * 32u - 1;
    uint32_t shift = 0;
    while (mask >> shift > UINT8_MAX) ++shift;
    if (filter_type < std::size(kShiftOfFilterType)) shift += kShiftOfFilterType[filter_type];
    const uint64_t last_bytes = address[5] << 8 | address[4];
    return mask & (last_bytes << shift >> 8);
}

uint32_t dovra_hash_mc_addr_generic(dovra_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    return dovra_multicast_hash(hw->mac.mta_reg_count, hw->mac.mc_filter_type, address);
}

void dovra_update_mc_addr_list_generic(dovra_hw* hw, const uint8_t* addresses, uint32_t count) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    std::ranges::fill(mac.mta_shadow, 0);
    for (uint32_t i = 0; i < count; ++i, addresses += DOVRA_ADDRESS_BYTES) {
        const uint32_t hash = dovra_hash_mc_addr_generic(hw, addresses);
        mac.mta_shadow[hash / 32 & (mac.mta_reg_count - 1)] |= 1u << hash % 32;
    }
    for (uint32_t index = mac.mta_reg_count; index-- > 0;) {
        dovra_write_reg_array(hw, DOVRA_MULTICAST_TABLE, index, mac.mta_shadow[index]);
    }
    dovra_flush(hw);
}
