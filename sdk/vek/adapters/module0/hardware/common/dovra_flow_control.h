// Pause frames on a 1 GbE link: from the mode that is asked for (fc.requested_mode), through
// negotiation, to the one in force (fc.current_mode). An unknown mode gives DOVRA_FAIL_CONFIG.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// 01:80:C2:00:00:01
constexpr uint32_t DOVRA_PAUSE_ADDRESS_LOW = 0x00C2'8001;
constexpr uint32_t DOVRA_PAUSE_ADDRESS_HIGH = 0x0100;
constexpr uint32_t DOVRA_PAUSE_ETHER_TYPE = 0x8808;

// Requests the NVM's mode; when that cannot be read, full flow control, and gives the failure.
dovra_status dovra_set_default_fc_generic(dovra_hw* hw);
// Makes the requested mode the current one, traced under the name of `function`.
void dovra_adopt_requested_fc(dovra_hw* hw, const char* function = __builtin_FUNCTION());
// Offers the current mode to the partner of a fiber or SerDes port, which starts a negotiation.
dovra_status dovra_commit_fc_settings_generic(dovra_hw* hw);
dovra_status dovra_set_fc_watermarks_generic(dovra_hw* hw);
dovra_status dovra_force_mac_fc_generic(dovra_hw* hw);
dovra_status dovra_config_fc_after_link_up_generic(dovra_hw* hw);
