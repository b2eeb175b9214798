// The CS4227 between a V345X and its SFP+ cages, and the port expander with its reset line.
// Both ports share the two. But for the check, the caller holds phy.phy_sync_mask.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr uint8_t LORVEX_I2C_CS4227 = 0xBE;

lorvex_status lorvex_read_cs4227(lorvex_hw* hw, uint16_t reg, uint16_t* value);
lorvex_status lorvex_write_cs4227(lorvex_hw* hw, uint16_t reg, uint16_t value);
lorvex_status lorvex_read_pe(lorvex_hw* hw, uint8_t reg, uint8_t* value);
lorvex_status lorvex_write_pe(lorvex_hw* hw, uint8_t reg, uint8_t value);

lorvex_status lorvex_reset_cs4227(lorvex_hw* hw);
// Resets it unless one of the ports has done so since power came. Failures are only traced.
void lorvex_check_cs4227(lorvex_hw* hw);
