// The first 10 GbE generation: its reset and start, filters, pause frames and packet buffers.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Identifies the PHY and installs what it needs. Fails only for the module behind an nl PHY.
lorvex_status lorvex_init_phy_ops_V128(lorvex_hw* hw);

// A reset bit that does not fall gives LORVEX_FAIL_RESET, after all the later steps.
lorvex_status lorvex_reset_hw_V128(lorvex_hw* hw);
lorvex_status lorvex_reset_hw_rev_0_V128(lorvex_hw* hw);
lorvex_status lorvex_start_hw_V128(lorvex_hw* hw);
void lorvex_enable_relaxed_ordering_V128(lorvex_hw* hw);
void lorvex_set_lan_id_multi_port_pcie_V128(lorvex_hw* hw);

lorvex_status lorvex_read_analog_reg8_V128(lorvex_hw* hw, uint32_t reg, uint8_t* value);
lorvex_status lorvex_write_analog_reg8_V128(lorvex_hw* hw, uint32_t reg, uint8_t value);

// An address and a VLAN each belong to one pool, 0 to 15.
lorvex_status lorvex_set_quvix_V128(lorvex_hw* hw, uint32_t index, uint32_t pool);
lorvex_status lorvex_clear_quvix_V128(lorvex_hw* hw, uint32_t index, uint32_t pool);
lorvex_status lorvex_set_vfta_V128(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                   bool pool_table_flag);
lorvex_status lorvex_clear_vfta_V128(lorvex_hw* hw);

// At 1 Gb/s this takes receiving pause frames out of fc.requested_mode, for good.
lorvex_status lorvex_fc_enable_V128(lorvex_hw* hw);
// Always sizes all 8 buffers, unless `count` is 0.
void lorvex_setup_rx_packet_buffers_V128(lorvex_hw* hw, uint32_t count, uint32_t headroom_kb,
                                         uint32_t strategy);
lorvex_status lorvex_enable_rx_dma_V128(lorvex_hw* hw, uint32_t receive_control);
