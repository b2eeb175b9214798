// The configurations that the offload tests start from.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekInitializeIpSecConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle);
