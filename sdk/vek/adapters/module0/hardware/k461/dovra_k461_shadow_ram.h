// The NVM of a K461 with a flash. Its words lie in a shadow RAM, and outlast a loss of power only
// after an update of the checksum. Who does not get the NVM gives DOVRA_RESOURCE_BUSY.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// They hold the NVM for 512 words at a time. After a failure the words before it have been moved.
dovra_status dovra_read_nvm_srrd_k461(dovra_hw* hw, uint16_t offset, uint16_t count,
                                      uint16_t* words);
dovra_status dovra_write_nvm_srwr_k461(dovra_hw* hw, uint16_t offset, uint16_t count,
                                       uint16_t* words);
// For a caller that holds the NVM.
dovra_status dovra_write_nvm_srwr(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);

dovra_status dovra_validate_nvm_checksum_k461(dovra_hw* hw);
dovra_status dovra_update_nvm_checksum_k461(dovra_hw* hw);  // and the flash
// Has the controller copy the shadow RAM into the flash's other bank.
dovra_status dovra_update_flash_k461(dovra_hw* hw);
dovra_status dovra_pool_flash_update_done_k461(dovra_hw* hw);  // up to 100 ms
