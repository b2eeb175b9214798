// Taking turns with the firmware and other drivers on a V128 or V129.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// The semaphore that guards the register of resources; nothing with mac.semaphore_bypass.
lorvex_status lorvex_get_eeprom_semaphore(lorvex_hw* hw);
void lorvex_release_eeprom_semaphore(lorvex_hw* hw);

// `resources` are LORVEX_RESOURCE_* bits; call these two through their slots. After a second in
// vain the acquisition fails and drops the owner's bits, so that the next one succeeds.
lorvex_status lorvex_acquire_swfw_sync(lorvex_hw* hw, uint32_t resources);
void lorvex_release_swfw_sync(lorvex_hw* hw, uint32_t resources);
