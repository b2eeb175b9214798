// What a chipset LAN receives, from the second ZWB on. The firmware shares all receive addresses
// but the first, and the PHY has copies of the filters, for waking the system while the MAC sleeps.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// DOVRA_FAIL_CONFIG for an entry that does not exist, or that the firmware has locked.
dovra_status dovra_rar_set_zwb2lan(dovra_hw* hw, const uint8_t* address, uint32_t index);
dovra_status dovra_rar_set_zwb_dmk(dovra_hw* hw, const uint8_t* address, uint32_t index);

// These two pass over failed accesses to the PHY.
void dovra_update_mc_addr_list_zwb2lan(dovra_hw* hw, const uint8_t* addresses, uint32_t count);
void dovra_copy_rx_addrs_to_phy_qxv8lan(dovra_hw* hw);

uint32_t dovra_calc_rx_da_crc(const uint8_t* address);  // the CRC-32 of IEEE 802.3
// After a failure the PHY receives nothing until a later call succeeds.
dovra_status dovra_sdy_jumbo_workaround_qxv8lan(dovra_hw* hw, bool enable);
