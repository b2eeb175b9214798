// The PHY ID NVM: 256 bytes on an I2C bus of a second-generation board, which say what PHY it has.
// The transfers use what the last search found.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Searches and fills the private area's PhyIdNvm. Finding none is no failure; the first generation
// gives VEK_INVALID_PARAMETER.
VEK_STATUS _VekBrenqGetPhyIdNvmConfiguration(VEK_ADAPTER_HANDLE handle);
// The same search; 1: it is there.
uint8_t _VekBrenqCheckPhyIdNvm(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqReadPhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekBrenqWritePhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// From offset 0. A longer image than the part is refused; a longer read starts over.
VEK_STATUS _VekBrenqReadPhyIdNvmImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekBrenqWritePhyIdNvmImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
