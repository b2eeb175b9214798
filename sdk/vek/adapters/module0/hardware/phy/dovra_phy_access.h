// The ways from the MAC to PHY registers, and the accessors that the sub-families build on them.
// A read that does not reach its register leaves its output alone. Nothing is tried twice.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// ---- One transaction; the caller holds the PHY semaphore

// To phy.addr. A `reg` above 31 fails without a transaction.
dovra_status dovra_read_phy_reg_mdic(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_mdic(dovra_hw* hw, uint32_t reg, uint16_t value);
// Takes the page shifted left by 5, and leaves phy.addr at 1.
dovra_status dovra_set_page_ovq(dovra_hw* hw, uint16_t page);

// Only the low five bits of `offset` count.
uint16_t dovra_read_interconnect(dovra_hw* hw, uint32_t offset);
void dovra_write_interconnect(dovra_hw* hw, uint32_t offset, uint16_t value);

// To phy.addr, which for a write must be 1 to 7. `reg` is below 256.
dovra_status dovra_read_phy_reg_i2c(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_i2c(dovra_hw* hw, uint32_t reg, uint16_t value);
// Offsets 0 to 511.
dovra_status dovra_read_sfp_data_byte(dovra_hw* hw, uint16_t offset, uint8_t* data);
dovra_status dovra_write_sfp_data_byte(dovra_hw* hw, uint16_t offset, uint8_t value);

// ---- Accessors. They take the semaphore unless `locked` says that the caller holds it.
// With an empty acquire slot those for M88, ovq and the interconnect succeed and do nothing.

dovra_status dovra_read_phy_reg_m88(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_m88(dovra_hw* hw, uint32_t reg, uint16_t value);

// `offset` is page << 5 | register.
dovra_status __dovra_read_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked);
dovra_status __dovra_write_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked);
dovra_status dovra_read_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t value);
dovra_status dovra_read_phy_reg_ovq_locked(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_ovq_locked(dovra_hw* hw, uint32_t offset, uint16_t value);

// `offset` is page << 16 | register.
dovra_status dovra_read_phy_reg_nz52t(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_nz52t(dovra_hw* hw, uint32_t offset, uint16_t value);

// The interconnect between MAC and PHY gives no sign of a failure: only the semaphore can fail.
dovra_status __dovra_read_vlsk_reg(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked);
dovra_status __dovra_write_vlsk_reg(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked);
dovra_status dovra_read_vlsk_reg_generic(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_vlsk_reg_generic(dovra_hw* hw, uint32_t offset, uint16_t value);
dovra_status dovra_read_vlsk_reg_locked(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_vlsk_reg_locked(dovra_hw* hw, uint32_t offset, uint16_t value);

// ---- The mPHY; no semaphore. A successful access leaves it locked, however it was found.

// The read ignores `write_flag`.
dovra_status dovra_read_phy_reg_mphy(dovra_hw* hw, uint32_t address, uint32_t* data,
                                     bool write_flag = false);
dovra_status dovra_write_phy_reg_mphy(dovra_hw* hw, uint32_t address, uint32_t data,
                                      bool write_flag);
bool dovra_is_mphy_ready(dovra_hw* hw);
