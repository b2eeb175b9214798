// The link of a chipset LAN: its set-up, and what each change of it asks of the MAC, the PHY, the
// interconnect between them (power state K1) and the platform.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Does nothing while the firmware owns the PHY.
dovra_status dovra_setup_link_qxv8lan(dovra_hw* hw);
dovra_status dovra_setup_copper_link_qxv8lan(dovra_hw* hw);
dovra_status dovra_setup_copper_link_zwb_dmk(dovra_hw* hw);

// Works only while mac.get_link_status is set, and clears that when it sees a link; at a forced
// speed it then gives DOVRA_FAIL_CONFIG.
dovra_status dovra_check_for_copper_link_qxv8lan(dovra_hw* hw);
dovra_status dovra_get_link_up_info_qxv8lan(dovra_hw* hw, uint16_t* speed, uint16_t* duplex);

// The caller holds the software flag.
dovra_status dovra_configure_k1_qxv8lan(dovra_hw* hw, bool enable);
// First ZWB: K1 as the NVM says, but off at 1000 Mb/s.
dovra_status dovra_k1_gig_workaround_pym(dovra_hw* hw, bool link);
dovra_status dovra_k1_workaround_sdy(dovra_hw* hw);
dovra_status dovra_k1_fix_zwb_dmk(dovra_hw* hw, bool link);

// Lets the PHY idle at low power at those speeds at which both ends offer it.
dovra_status dovra_set_eee_zwblan(dovra_hw* hw);

// Tells the platform how long the receive buffer can wait for memory. Needs mac.max_frame_size.
dovra_status dovra_platform_pm_zwb_dmk(dovra_hw* hw, bool link);
uint64_t dovra_decode_ltr_value(uint16_t code);  // nanoseconds
// `throttle` is the interrupt interval, in units of 256 ns.
dovra_status dovra_set_obff_timer_zwb_dmk(dovra_hw* hw, uint32_t throttle);
