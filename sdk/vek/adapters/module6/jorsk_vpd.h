// The number of an endpoint within its switch (PEP number). No register tells it: it stands in the
// vital product data under the keyword "VP". *number changes only on success.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// As it was read when the adapter was opened.
VEK_STATUS _VekJorskGetCachedPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number);
VEK_STATUS _VekJorskGetPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number);

// `capability` is the byte offset of the VPD capability in the configuration space.
VEK_STATUS _VekJorskFindPepNumberInVpd(VEK_DEVICE_LOCATION location, uint32_t capability,
                                       uint8_t* number);
VEK_STATUS _VekJorskReadVpdBytes(VEK_DEVICE_LOCATION location, uint32_t capability,
                                 uint16_t address, uint32_t count, uint8_t* bytes);
