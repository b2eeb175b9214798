// The LEDs of a chipset LAN. A yal PHY and the PHY of every ZWB drive them, else the MAC does.
#pragma once
#include "module0/hardware/dovra_hw.h"

dovra_status dovra_cleanup_led_qxv8lan(dovra_hw* hw);
dovra_status dovra_led_on_qxv8lan(dovra_hw* hw);
dovra_status dovra_led_off_qxv8lan(dovra_hw* hw);

dovra_status dovra_id_led_init_zwblan(dovra_hw* hw);
dovra_status dovra_setup_led_zwblan(dovra_hw* hw);
dovra_status dovra_cleanup_led_zwblan(dovra_hw* hw);
dovra_status dovra_led_on_zwblan(dovra_hw* hw);
dovra_status dovra_led_off_zwblan(dovra_hw* hw);
