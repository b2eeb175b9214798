// Switching the offloads of a 1 GbE adapter on and off, and the packet layout that they go by.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Acts on the VEK_CAPABILITY_ bits in which `wanted` differs from the offloads that are on. Every
// step runs; the first failure is the result.
VEK_STATUS _VekK30xSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t wanted);

// Stores the layout, and marks it as changed if it needs a new context descriptor.
VEK_STATUS _VekK30xSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                           const VEK_ADAPTER_CONFIGURATION* configuration);

// In spite of its name: a bit for each extended interrupt cause.
uint32_t _VekK30xGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);
uint8_t _VekK30xIsJumboFrameSupported(VEK_ADAPTER_HANDLE handle);
