// Services of the MAC that the 1 GbE sub-families share: semaphore, resources, counters, stop,
// adaptive inter-frame spacing.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Each of its two bits is waited for up to (nvm.word_size + 1) times 50 microseconds: the other
// owner may be reading the whole NVM.
dovra_status dovra_get_hw_semaphore_generic(dovra_hw* hw);
void dovra_put_hw_semaphore_generic(dovra_hw* hw);

// What the ports of a controller share with each other and its firmware. `get_semaphore` takes the
// hardware semaphore, without which nobody may change the owners.
// Attempts are 5 ms apart. Without success, or without the semaphore: DOVRA_FAIL_SWFW_SYNC.
dovra_status dovra_acquire_resources(dovra_hw* hw, uint16_t resources, uint32_t attempts,
                                     dovra_status (*get_semaphore)(dovra_hw* hw),
                                     const char* function = __builtin_FUNCTION());
// The resources stay taken when the hardware semaphore is refused ten times.
void dovra_release_resources(dovra_hw* hw, uint16_t resources,
                             dovra_status (*get_semaphore)(dovra_hw* hw));

// After a reset: waits until the controller has loaded its NVM.
dovra_status dovra_get_auto_rd_done_generic(dovra_hw* hw);

void dovra_clear_hw_cntrs_base_generic(dovra_hw* hw);  // those that all controllers have
dovra_status dovra_write_8bit_ctrl_reg_generic(dovra_hw* hw, uint32_t reg, uint32_t index,
                                               uint8_t value);
// Resets the controller and sets *stopped, unless that is set.
void dovra_stop_adapter(dovra_hw* hw, bool* stopped);

void dovra_reset_adaptive_generic(dovra_hw* hw);
// The caller has stored mac.collision_delta and mac.tx_packet_delta.
void dovra_update_adaptive_generic(dovra_hw* hw);

// Automatic crossover needs auto-negotiation: without it, the setting becomes straight and fails.
dovra_status dovra_validate_mdi_setting_generic(dovra_hw* hw);
// For PHYs that cross over at a forced speed too.
dovra_status dovra_validate_mdi_setting_crossover_generic(dovra_hw* hw);
