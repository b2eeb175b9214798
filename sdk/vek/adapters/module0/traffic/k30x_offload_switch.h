// Switching the offloads of a 1 GbE adapter on and off.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Acts on the VEK_CAPABILITY_ bits in which `wanted` differs from the offloads that are on. Every
// step runs; the first failure is the result.
VEK_STATUS _VekK30xSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t wanted);
