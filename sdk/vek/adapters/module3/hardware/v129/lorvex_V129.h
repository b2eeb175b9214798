// The second generation: reset and start, what is attached to a port, and its EEPROM.
// lorvex_init_ops_V129 (lorvex_generations.h) puts most of these into their slots.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Identifies the PHY or module and chooses the link operations for it; every reset runs it again.
lorvex_status lorvex_init_phy_ops_V129(lorvex_hw* hw);
// A port with neither PHY nor module is no failure: it gets LORVEX_PHY_NONE.
// A cage that was empty is looked at again by the next identification, a module when
// phy.module_check_pending asks for it.
lorvex_status lorvex_identify_phy_V129(lorvex_hw* hw);
// Plays the EEPROM's script for the module into the analog core.
lorvex_status lorvex_setup_sfp_modules_V129(lorvex_hw* hw);
uint32_t lorvex_get_media_type_V129(lorvex_hw* hw);
uint32_t lorvex_get_supported_physical_layer_V129(lorvex_hw* hw);

// The first one saves the link mode that the hardware loads, the later ones restore it.
lorvex_status lorvex_reset_hw_V129(lorvex_hw* hw);
// The last step of a reset, also of the V344's. A storage address takes the last entry for itself.
void lorvex_load_addresses_after_reset(lorvex_hw* hw);
lorvex_status lorvex_start_hw_V129(lorvex_hw* hw);
lorvex_status lorvex_start_hw_V129_rev0(lorvex_hw* hw);
lorvex_status lorvex_enable_rx_dma_V129(lorvex_hw* hw, uint32_t receive_control);

lorvex_status lorvex_read_analog_reg8_V129(lorvex_hw* hw, uint32_t reg, uint8_t* value);
lorvex_status lorvex_write_analog_reg8_V129(lorvex_hw* hw, uint32_t reg, uint8_t value);

// ---- EEPROM

// Through the word register as far as that reaches, else through the serial lines.
lorvex_status lorvex_read_eeprom_V129(lorvex_hw* hw, uint16_t offset, uint16_t* value);
lorvex_status lorvex_read_eeprom_buffer_V129(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                             uint16_t* words);
lorvex_status lorvex_get_protected_blocks_V129(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words);
// Whether the firmware runs its link manager, which shares the link mode with us.
bool lorvex_verify_lesm_fw_enabled_V129(lorvex_hw* hw);
// A port with an SFP+ cage needs a firmware patch above version 5.
lorvex_status lorvex_verify_fw_version_V129(lorvex_hw* hw);
