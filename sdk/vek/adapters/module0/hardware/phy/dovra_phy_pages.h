// The accessors of the qnl and pym PHYs, which answer at two MDIO addresses and have two windows:
// page 800 for the wake-up registers, and on a pym PHY pages 1 to 767 for the debug registers.
// Offsets are those of dovra_phy_offset. Every access may change phy.addr.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

uint32_t dovra_qnl_page_phy_address(uint32_t page, uint32_t offset);
uint32_t dovra_pym_page_phy_address(uint32_t page);

// These four take the PHY semaphore. The second pair is for a qnl PHY that has address 1 alone.
dovra_status dovra_read_phy_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t value);
dovra_status dovra_read_phy_reg_qnl2(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_qnl2(dovra_hw* hw, uint32_t offset, uint16_t value);

// `locked`: the caller holds the semaphore. `page_set`: it has also selected the page, or for page
// 800 enabled wake-up access.
dovra_status __dovra_read_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked,
                                      bool page_set);
dovra_status __dovra_write_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked,
                                       bool page_set);
dovra_status dovra_read_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_pym(dovra_hw* hw, uint32_t offset, uint16_t value);
dovra_status dovra_read_phy_reg_pym_locked(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_pym_locked(dovra_hw* hw, uint32_t offset, uint16_t value);
dovra_status dovra_read_phy_reg_page_pym(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_page_pym(dovra_hw* hw, uint32_t offset, uint16_t value);

// ---- The windows; the caller holds the semaphore, from an enable to its disable

// Without `page_set` it opens the window and closes it again, also after a failure.
dovra_status dovra_access_phy_wakeup_reg_qnl(dovra_hw* hw, uint32_t offset, uint16_t* data,
                                             bool read, bool page_set);
// Saves the port control and leaves page 800 selected. A failed enable needs no disable.
dovra_status dovra_enable_phy_wakeup_reg_access_qnl(dovra_hw* hw, uint16_t* saved);
dovra_status dovra_disable_phy_wakeup_reg_access_qnl(dovra_hw* hw, const uint16_t* saved);
dovra_status dovra_access_phy_debug_regs_pym(dovra_hw* hw, uint32_t offset, uint16_t* data,
                                             bool read);
