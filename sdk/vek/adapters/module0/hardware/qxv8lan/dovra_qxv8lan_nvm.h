// The NVM of a chipset LAN: two banks in the platform's flash, of which one has a valid signature.
// Written words wait in the record's shadow RAM, where reads find them. An update writes the other
// bank and moves the signature; a failed one keeps the words for the next. Calls must not overlap.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Installs the operations. DOVRA_FAIL_CONFIG without the flash window or with an empty region.
dovra_status dovra_init_nvm_params_qxv8lan(dovra_hw* hw);

// *bank is 0 after a failure, and when both are valid. *none_valid tells a flash without any
// signature from one that could not be read.
dovra_status dovra_valid_nvm_bank_detect_qxv8lan(dovra_hw* hw, uint32_t* bank,
                                                 bool* none_valid = nullptr);

// The NVM's four LED codes, or usual ones when it has none or cannot be read. Never fails.
dovra_status dovra_valid_led_default_qxv8lan(dovra_hw* hw, uint16_t* word);
