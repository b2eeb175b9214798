// Reset, initialisation and counters of a chipset LAN.
#pragma once
#include "module0/hardware/dovra_hw.h"

// Resets the PHY along with the MAC, unless the firmware forbids that.
dovra_status dovra_reset_hw_qxv8lan(dovra_hw* hw);
// A failed link set-up is reported after the remaining steps.
dovra_status dovra_init_hw_qxv8lan(dovra_hw* hw);
void dovra_initialize_hw_bits_qxv8lan(dovra_hw* hw);  // unless mac.keep_hw_bits
void dovra_clear_hw_cntrs_qxv8lan(dovra_hw* hw);
