// The mPHY, the serial PHY inside a K476. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xReadMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
VEK_STATUS _VekK30xWriteMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value,
                                     uint8_t write_flag);

// Plays the NVM's script, if there is one. A word that cannot be read ends it without a failure.
VEK_STATUS _VekK30xSetMphyGbeMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetMphyQueltMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle);
