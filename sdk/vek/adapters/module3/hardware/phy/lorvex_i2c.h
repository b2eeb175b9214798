// Transfers on the I2C bus of the module cage. Device addresses have eight bits, with bit 0 clear.
// With `lock`, every attempt holds phy.phy_sync_mask; without it the caller does. Reads are tried
// several times, writes once.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr uint8_t LORVEX_I2C_MODULE = 0xA0;
constexpr uint8_t LORVEX_I2C_MODULE_DIAGNOSTICS = 0xA2;

// ---- Bytes. *value is 0 after a failed read.

lorvex_status lorvex_read_i2c_byte_generic_int(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                               uint8_t* value, bool lock);
lorvex_status lorvex_read_i2c_byte_locked(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                          uint8_t* value);
lorvex_status lorvex_read_i2c_byte_nolock(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                          uint8_t* value);
lorvex_status lorvex_write_i2c_byte_generic_int(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                                uint8_t value, bool lock);
lorvex_status lorvex_write_i2c_byte_locked(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                           uint8_t value);
lorvex_status lorvex_write_i2c_byte_nolock(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                           uint8_t value);
// With the lock; where phy.i2c_bus_arbitrated, they first win the bus from the other port.
lorvex_status lorvex_read_i2c_byte_V129(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                        uint8_t* value);
lorvex_status lorvex_write_i2c_byte_V129(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                         uint8_t value);

// Whether a module is in the cage, without the patience of a read: one that has just been plugged
// in may answer only the next time. With the lock, and the bus won.
bool lorvex_module_answers(lorvex_hw* hw);

// ---- The module's two memories, through the slots read_i2c_byte and write_i2c_byte

lorvex_status lorvex_read_i2c_eeprom_generic(lorvex_hw* hw, uint8_t offset, uint8_t* value);
lorvex_status lorvex_write_i2c_eeprom_generic(lorvex_hw* hw, uint8_t offset, uint8_t value);
lorvex_status lorvex_read_i2c_diag_page(lorvex_hw* hw, uint8_t offset, uint8_t* value);

// ---- 16-bit registers in the combined format. *value changes only after a success.

lorvex_status lorvex_read_i2c_combined_generic_int(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                   uint16_t* value, bool lock);
lorvex_status lorvex_write_i2c_combined_generic_int(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                    uint16_t value, bool lock);

// Frees a device that is stuck in the middle of a byte.
void lorvex_i2c_bus_clear(lorvex_hw* hw);
