// The check values of the manageability areas, which each generation lays out in its own way.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Works on the EEPROM when the image is null. With `update` 1 the values are stored.
VEK_STATUS _VekK30xVerifyOrUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                        uint32_t word_count, uint8_t update);
// 1 or 2, by the controller alone; 0 for the others, the K330 and later ones among them.
uint32_t _VekK30xGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count);
