// The MAC of a K365 or later port: reset, initialisation, counters and switches.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Both always go to their end; only the look for an alternate address can fail.
dovra_status dovra_reset_hw_K365(dovra_hw* hw);  // also the K366
dovra_status dovra_reset_hw_K330(dovra_hw* hw);  // and all later ones
dovra_status dovra_set_pcie_completion_timeout(dovra_hw* hw);
// What a K365 otherwise loads from its NVM; does nothing on other types.
dovra_status dovra_reset_init_script_K365(dovra_hw* hw);
// Always goes to its end, and gives the status of the link's set-up.
dovra_status dovra_init_hw_K365(dovra_hw* hw);

dovra_status dovra_read_mac_addr_K365(dovra_hw* hw);  // the alternate one, if there is one
void dovra_clear_hw_cntrs_K365(dovra_hw* hw);
void dovra_clear_vfta_k475(dovra_hw* hw);
void dovra_write_vfta_k475(dovra_hw* hw, uint32_t index, uint32_t value);

// Empties the receive FIFO of a K365 whose firmware receives frames.
void dovra_rx_fifo_flush_K365(dovra_hw* hw);

// The first two do nothing but on K366, K475 and K476. The port's own pool, 0 to 7, is not checked
// for spoofing.
void dovra_set_spoof_check_pf(dovra_hw* hw, bool enable, uint32_t pool);
void dovra_set_vm_loopback_pf(dovra_hw* hw, bool enable);
void dovra_set_vm_replication_pf(dovra_hw* hw, bool enable);

uint16_t dovra_rx_buffer_size_K330(uint32_t code);  // KB; 0 for an unknown code
