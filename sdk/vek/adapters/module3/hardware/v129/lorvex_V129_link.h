// The link of the second generation: its mode register, negotiation, laser and rate select.
#pragma once
#include <cstdint>

#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_hw.h"

// Further fields of LORVEX_AUTONEG_CONTROL.
constexpr uint32_t LORVEX_V129_KX4 = 1u << 31;  // these three are advertised on a backplane
constexpr uint32_t LORVEX_V129_KX = 1u << 30;
constexpr uint32_t LORVEX_V129_KR = 1u << 16;
constexpr BIT_FIELD LORVEX_V129_MODE = Bits(15, 13);
constexpr uint32_t LORVEX_V129_MODE_1G = 0;
constexpr uint32_t LORVEX_V129_MODE_10G_PARALLEL = 1;
constexpr uint32_t LORVEX_V129_MODE_1G_NEGOTIATED = 2;
constexpr uint32_t LORVEX_V129_MODE_10G_SERIAL = 3;
constexpr uint32_t LORVEX_V129_MODE_BACKPLANE = 4;
constexpr uint32_t LORVEX_V129_MODE_1G_100M = 5;
constexpr uint32_t LORVEX_V129_MODE_BACKPLANE_1G = 6;
constexpr uint32_t LORVEX_V129_MODE_BACKPLANE_100M = 7;
constexpr uint32_t LORVEX_V129_1G_PMA_KX_BX = 1u << 9;  // else SFI
constexpr BIT_FIELD LORVEX_V129_PARALLEL_PMA = Bits(8, 7);
constexpr uint32_t LORVEX_V129_PARALLEL_NO_PMA = 0;
constexpr uint32_t LORVEX_V129_PARALLEL_KX4 = 1;
constexpr uint32_t LORVEX_V129_PARALLEL_CX4 = 2;

constexpr uint32_t LORVEX_V129_AUTONEG_CONTROL2 = 0x42A8;
constexpr BIT_FIELD LORVEX_V129_SERIAL_PMA = Bits(17, 16);
constexpr uint32_t LORVEX_V129_SERIAL_KR = 0;
constexpr uint32_t LORVEX_V129_SERIAL_SFI = 2;

// Chooses the laser and link operations by the media and the module.
void lorvex_init_mac_link_ops_V129(lorvex_hw* hw);

// While the firmware's link manager runs, the read takes LORVEX_RESOURCE_LINK_CONTROL and says so
// in *locked. The write takes it unless it is `locked` already, and always gives it back. Under the
// firmware's veto it writes nothing, and succeeds.
lorvex_status lorvex_read_autoneg_control_V129(lorvex_hw* hw, bool* locked, uint32_t* value);
lorvex_status lorvex_write_autoneg_control_V129(lorvex_hw* hw, uint32_t value, bool locked);
// Makes a change of the mode register take effect. Takes no lock.
lorvex_status lorvex_reset_pipeline_V129(lorvex_hw* hw);

lorvex_status lorvex_get_link_capabilities_V129(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);
lorvex_status lorvex_setup_mac_link_V129(lorvex_hw* hw, uint32_t speeds, bool wait);
// For a backplane: when there is no link, tries without KR.
lorvex_status lorvex_setup_mac_link_smartspeed(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_setup_copper_link_V129(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_start_mac_link_V129(lorvex_hw* hw, bool wait);

void lorvex_stop_mac_link_on_d3_V129(lorvex_hw* hw);
// Takes that back. Answers what LORVEX_V129_AUTONEG_CONTROL2 holds then.
uint32_t lorvex_allow_link_V129(lorvex_hw* hw);

void lorvex_disable_tx_laser_V129(lorvex_hw* hw);
void lorvex_enable_tx_laser_V129(lorvex_hw* hw);
// Once after each start: the dark laser makes the partner look for the speed anew.
void lorvex_flap_tx_laser_multispeed_fiber(lorvex_hw* hw);
void lorvex_set_hard_rate_select_speed(lorvex_hw* hw, uint32_t speed);
