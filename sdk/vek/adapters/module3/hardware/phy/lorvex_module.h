// What is plugged into an SFP+ or QSFP+ cage, and whether the port may use it.
// Identification sets phy.module_type, type, id, dual_speed_fiber and module_setup_pending.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"

// By the port's media, one of the two below.
lorvex_status lorvex_identify_module_generic(lorvex_hw* hw);
lorvex_status lorvex_identify_sfp_module_generic(lorvex_hw* hw);
lorvex_status lorvex_identify_qsfp_module_generic(lorvex_hw* hw);

// Identifies the module anew; one LORVEX_LAYER_* bit, or none.
uint32_t lorvex_get_supported_phy_sfp_layer_generic(lorvex_hw* hw);

// Finds the EEPROM's script for the identified module: *data_offset is its first word, and
// *list_offset the word that points to it. LORVEX_FAIL_MODULE_SEQUENCE_MISSING: the EEPROM has no
// scripts at all. The outputs mean nothing after a failure.
lorvex_status lorvex_get_sfp_init_sequence_offsets(lorvex_hw* hw, uint16_t* list_offset,
                                                   uint16_t* data_offset);
