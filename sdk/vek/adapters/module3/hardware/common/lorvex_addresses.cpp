#include "module3/hardware/common/lorvex_addresses.h"

#include <algorithm>
#include <iterator>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"

namespace {

constexpr uint32_t ADDRESS_HIGH_KEPT = 0x7FFF'0000;  // a V128 has the entry's pool there

constexpr uint32_t FILTER_CONTROL = 0x5080;
constexpr uint32_t FILTER_UNICAST_PROMISCUOUS = 1u << 9;

constexpr uint32_t MULTICAST_CONTROL = 0x5090;  // the hash mode, and:
constexpr uint32_t MULTICAST_FILTER_ENABLE = 1u << 2;

constexpr uint32_t MULTICAST_TABLE(uint32_t word) { return 0x5200 + 4 * word; }

// By hash mode, of the address's last two bytes with the last one highest.
constexpr BIT_FIELD kHashBits[] = {Bits(15, 4), Bits(14, 3), Bits(13, 2), Bits(11, 0)};

void ClearSecondaryEntries(lorvex_hw* hw, uint32_t end) {
    for (uint32_t entry = 1; entry < end; ++entry) {
        lorvex_write_reg(hw, LORVEX_ADDRESS_LOW(entry), 0);
        lorvex_write_reg(hw, LORVEX_ADDRESS_HIGH(entry), 0);
    }
}

void SwitchMulticastFilter(lorvex_hw* hw, bool on) {
    if (hw->addr_filter.mta_in_use == 0) return;
    lorvex_write_reg(hw, MULTICAST_CONTROL,
                     hw->mac.mta_hash_mode | (on ? MULTICAST_FILTER_ENABLE : 0));
}

}  // namespace

uint32_t lorvex_address_low(const uint8_t* address) {
    return address[0] | address[1] << 8 | address[2] << 16 | uint32_t{address[3]} << 24;
}

uint32_t lorvex_address_high(const uint8_t* address) { return address[4] | address[5] << 8; }

lorvex_status lorvex_validate_mac_addr(const uint8_t* address) {
    VekTraceEntry();
    if (address[0] & 1) return lorvex_fail(LORVEX_FAIL_ADDRESS, "MAC address is multicast");
    if (lorvex_address_low(address) != 0 || lorvex_address_high(address) != 0) {
        return LORVEX_SUCCESS;
    }
    return lorvex_fail(LORVEX_FAIL_ADDRESS, "MAC address is all zeros");
}

lorvex_status lorvex_check_rar_index(lorvex_hw* hw, uint32_t index, const char* function) {
    if (index < hw->mac.rar_entry_count) return LORVEX_SUCCESS;
    return VekTraceFailure(LORVEX_FAIL_ARGUMENT, VEK_TRACE_HARDWARE_CODE,
                           "%s: RAR index %d is out of range.\n\n", function, index);
}

lorvex_status lorvex_set_rar_generic(lorvex_hw* hw, uint32_t index, const uint8_t* address,
                                     uint32_t pool, uint32_t enable) {
    VekTraceEntry();
    const lorvex_status status = lorvex_check_rar_index(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    (void)hw->mac.ops.set_quvix(hw, index, pool);
    const uint32_t kept = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(index)) & ADDRESS_HIGH_KEPT;
    lorvex_write_reg(hw, LORVEX_ADDRESS_LOW(index), lorvex_address_low(address));
    lorvex_write_reg(hw, LORVEX_ADDRESS_HIGH(index),
                     kept | lorvex_address_high(address) | (enable ? LORVEX_ADDRESS_VALID : 0));
    return LORVEX_SUCCESS;
}

void lorvex_erase_rar_address(lorvex_hw* hw, uint32_t index) {
    const uint32_t kept = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(index)) & ADDRESS_HIGH_KEPT;
    lorvex_write_reg(hw, LORVEX_ADDRESS_LOW(index), 0);
    lorvex_write_reg(hw, LORVEX_ADDRESS_HIGH(index), kept);
}

lorvex_status lorvex_clear_rar_generic(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    const lorvex_status status = lorvex_check_rar_index(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_erase_rar_address(hw, index);
    (void)hw->mac.ops.clear_quvix(hw, index, LORVEX_ALL_POOLS);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_init_rx_addrs_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_mac_info& mac = hw->mac;
    const uint8_t* address = mac.addr;
    const bool overrides = lorvex_validate_mac_addr(address) == LORVEX_SUCCESS;
    if (overrides) {
        lorvex_trace("Overriding MAC Address in RAR[0]");
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s:  New MAC Addr =%.2X %.2X %.2X ", __func__,
                      address[0], address[1], address[2]);
    } else {
        (void)mac.ops.get_mac_addr(hw, mac.addr);
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s:  Keeping Current RAR0 Addr =%.2X %.2X %.2X ",
                      __func__, address[0], address[1], address[2]);
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %.2X %.2X %.2X\n", __func__, address[3], address[4],
                  address[5]);
    if (overrides) (void)mac.ops.set_rar(hw, 0, address, 0, LORVEX_ADDRESS_VALID);
    (void)mac.ops.clear_quvix(hw, 0, LORVEX_ALL_POOLS);

    hw->addr_filter.overflow_promisc = 0;
    hw->addr_filter.rar_used_count = 1;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Clearing RAR[1-%d]\n", __func__,
                  mac.rar_entry_count - 1);
    ClearSecondaryEntries(hw, mac.rar_entry_count);

    hw->addr_filter.mta_in_use = 0;
    lorvex_write_reg(hw, MULTICAST_CONTROL, mac.mta_hash_mode);
    lorvex_trace(" Clearing MTA");
    for (uint32_t word = 0; word < mac.mta_register_count; ++word) {
        lorvex_write_reg(hw, MULTICAST_TABLE(word), 0);
    }
    (void)lorvex_init_uta_tables(hw);
    return LORVEX_SUCCESS;
}

void lorvex_add_uc_addr(lorvex_hw* hw, const uint8_t* address, uint32_t pool) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s:  UC Addr = %.2X %.2X %.2X %.2X %.2X %.2X\n",
                  __func__, address[0], address[1], address[2], address[3], address[4], address[5]);
    lorvex_addr_filter_info& filter = hw->addr_filter;
    if (filter.rar_used_count < hw->mac.rar_entry_count) {
        (void)hw->mac.ops.set_rar(hw, filter.rar_used_count, address, pool, LORVEX_ADDRESS_VALID);
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Added a secondary address to RAR[%d]\n",
                      __func__, filter.rar_used_count);
        ++filter.rar_used_count;
    } else {
        ++filter.overflow_promisc;
    }
    lorvex_trace("lorvex_add_uc_addr Complete");
}

lorvex_status lorvex_update_uc_addr_list_generic(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                                 lorvex_address_iterator* next) {
    VekTraceEntry();
    lorvex_addr_filter_info& filter = hw->addr_filter;
    const bool overflowed = filter.overflow_promisc != 0;
    const uint32_t used = std::max(filter.rar_used_count, 1u);  // 0 before init_rx_addrs
    filter.rar_used_count = 1;
    filter.overflow_promisc = 0;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Clearing RAR[1-%d]\n", __func__, used);
    ClearSecondaryEntries(hw, used);

    for (uint32_t i = 0; i < count; ++i) {
        lorvex_trace(" Adding the secondary addresses:");
        uint32_t pool = 0;
        const uint8_t* address = next(hw, &list, &pool);
        lorvex_add_uc_addr(hw, address, pool);
    }

    const bool overflows = filter.overflow_promisc != 0;
    if (overflows && !overflowed && !filter.user_set_promisc) {
        lorvex_trace(" Entering address overflow promisc mode");
        lorvex_set_reg_bits(hw, FILTER_CONTROL, FILTER_UNICAST_PROMISCUOUS);
    } else if (!overflows && overflowed && !filter.user_set_promisc) {
        lorvex_trace(" Leaving address overflow promisc mode");
        lorvex_clear_reg_bits(hw, FILTER_CONTROL, FILTER_UNICAST_PROMISCUOUS);
    }
    lorvex_trace("lorvex_update_uc_addr_list_generic Complete");
    return LORVEX_SUCCESS;
}

uint32_t lorvex_mta_vector(lorvex_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    const uint32_t mode = hw->mac.mta_hash_mode;
    if (mode < std::size(kHashBits)) return GetBits(lorvex_address_high(address), kHashBits[mode]);
    lorvex_trace("MC filter type param set incorrectly");
    return 0;
}

void lorvex_set_mta(lorvex_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    ++hw->addr_filter.mta_in_use;
    const uint32_t vector = lorvex_mta_vector(hw, address);
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s:  bit-vector = 0x%03X\n", __func__, vector);
    hw->mac.mta_copy[vector / 32] |= 1u << vector % 32;
}

lorvex_status lorvex_update_mc_addr_list_generic(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                                 lorvex_address_iterator* next, bool clear) {
    VekTraceEntry();
    hw->addr_filter.mc_addr_count = count;
    hw->addr_filter.mta_in_use = 0;
    if (clear) {
        lorvex_trace(" Clearing MTA");
        std::ranges::fill(hw->mac.mta_copy, 0);
    }
    for (uint32_t i = 0; i < count; ++i) {
        lorvex_trace(" Adding the multicast addresses:");
        uint32_t pool = 0;
        lorvex_set_mta(hw, next(hw, &list, &pool));
    }
    for (uint32_t word = 0; word < hw->mac.mta_register_count; ++word) {
        lorvex_write_reg(hw, MULTICAST_TABLE(word), hw->mac.mta_copy[word]);
    }
    SwitchMulticastFilter(hw, true);
    lorvex_trace("lorvex_update_mc_addr_list_generic Complete");
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_enable_mc_generic(lorvex_hw* hw) {
    VekTraceEntry();
    SwitchMulticastFilter(hw, true);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_disable_mc_generic(lorvex_hw* hw) {
    VekTraceEntry();
    SwitchMulticastFilter(hw, false);
    return LORVEX_SUCCESS;
}
