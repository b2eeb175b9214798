// The configurations that the offload tests start from.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Every word of the default IPsec and LinkSec keys. They are for test packets and protect nothing.
constexpr uint32_t VEK_TEST_KEY_WORD = 0x0123'4567;

VEK_STATUS _VekInitializeIpSecConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle);
