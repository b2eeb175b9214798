// Turns on what the ports of a K365 or later controller share with each other and the firmware.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint16_t DOVRA_RESOURCE_NVM = 0x0001;
constexpr uint16_t DOVRA_RESOURCE_PHYS[] = {0x0002, 0x0004, 0x0020, 0x0040};  // by port
constexpr uint16_t DOVRA_RESOURCE_I2C = DOVRA_RESOURCE_PHYS[0];

// Positive: how the I2C pins and the shadow RAM say that they did not get their resource.
constexpr dovra_status DOVRA_RESOURCE_BUSY{13};

// They wait about a second for the resources, and fail with DOVRA_FAIL_SWFW_SYNC.
dovra_status dovra_acquire_swfw_sync_K365(dovra_hw* hw, uint16_t resources);
dovra_status dovra_acquire_swfw_sync_k461(dovra_hw* hw, uint16_t resources);
// The resources stay taken when the hardware semaphore is refused ten times.
void dovra_release_swfw_sync_K365(dovra_hw* hw, uint16_t resources);
void dovra_release_swfw_sync_k461(dovra_hw* hw, uint16_t resources);
// Takes a stuck semaphore by force, once after each set-up.
dovra_status dovra_get_hw_semaphore_k461(dovra_hw* hw);

// For every MAC type: one without resource locks has its PHY at once.
dovra_status dovra_acquire_phy_K365(dovra_hw* hw);
void dovra_release_phy_K365(dovra_hw* hw);

dovra_status dovra_acquire_nvm_K365(dovra_hw* hw);  // the resource and the EEPROM's lines
void dovra_release_nvm_K365(dovra_hw* hw);
dovra_status dovra_acquire_nvm_k461(dovra_hw* hw);
void dovra_release_nvm_k461(dovra_hw* hw);
