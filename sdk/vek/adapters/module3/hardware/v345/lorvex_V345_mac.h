// What the MAC of the third generation does that the V344's does not, or does otherwise.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// ---- The embedded variants

// A PHY or module that cannot be identified is reported, but the MAC is reset all the same.
lorvex_status lorvex_reset_hw_V345em(lorvex_hw* hw);
// On the ports that have an MDIO bus, slows its clock down.
void lorvex_clear_mac_link_bit_v345em(lorvex_hw* hw);
lorvex_status lorvex_get_link_capabilities_V345em(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);
uint32_t lorvex_get_supported_physical_layer_V345em(lorvex_hw* hw);
lorvex_status lorvex_get_bus_info_V345em(lorvex_hw* hw);

// ---- DMA coalescing, by mac.dmac

lorvex_status lorvex_dmac_config_V345(lorvex_hw* hw);
lorvex_status lorvex_dmac_config_tcs_V345(lorvex_hw* hw);  // only while it is off
lorvex_status lorvex_dmac_update_tcs_V345(lorvex_hw* hw);  // leaves it on

// ---- Energy-efficient Ethernet

lorvex_status lorvex_setup_eee_V345(lorvex_hw* hw, bool enable);
// The PHY's side of it.
lorvex_status lorvex_enable_eee_v345(lorvex_hw* hw);
lorvex_status lorvex_disable_eee_v345(lorvex_hw* hw);

// ---- Guards against virtual functions

void lorvex_set_source_address_pruning_v345(lorvex_hw* hw, bool enable, uint32_t pool);
void lorvex_set_ethertype_anti_spoofing_V345(lorvex_hw* hw, bool enable, uint32_t vf);
// Malicious-driver detection blocks the queues of a function that misbehaves, until it is restored.
void lorvex_disable_mdd_V345(lorvex_hw* hw);
void lorvex_enable_mdd_V345(lorvex_hw* hw);
void lorvex_mdd_event_V345(lorvex_hw* hw, uint32_t* bitmap);  // adds to 64 bits, one a function
void lorvex_restore_mdd_vf_V345(lorvex_hw* hw, uint32_t vf);

// Through the firmware, which shares the receive path; directly only when that fails.
void lorvex_disable_rx_v345(lorvex_hw* hw);
