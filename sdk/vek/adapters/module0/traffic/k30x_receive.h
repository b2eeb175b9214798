// Taking frames off a receive ring of a 1 GbE adapter.
#pragma once
#include <cstdint>

#include "module0/traffic/k30x_ring_records.h"
#include "vek/records.h"
#include "vek/status.h"

// One descriptor's share of a frame; VEK_RESOURCE_UNAVAILABLE when none is waiting. *length is the
// room in `buffer`, and becomes the number of bytes copied. Every pointer may be null.
// *flags: bit 0 end of packet, 7:1 errors, 15:12 LinkSec status, 19:16 IPsec status, 22:20 packet
// type, 26:23 RSS type; with legacy descriptors 31:16 the tag that was taken off. Before the end of
// a packet only the extended descriptor clears what the caller left there.
VEK_STATUS VekK30xReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                           uint32_t* length, uint32_t* flags, void* descriptor);
VEK_STATUS _VekK30xReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                               uint32_t* length, uint32_t* flags);
// For a change of the ring's descriptor type: the frames that wait are received with the other one.
void _VekK30xTranslateWaitingFrames(VEK_K30X_RX_CONTROL* control);
