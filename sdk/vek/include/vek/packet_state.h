// What a packet builder leaves in the adapter for the transmit that follows.
// With an invalid handle these do nothing.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Whether the frames to be sent begin with an 8-byte fabric tag.
void _VekSetFramesTagged(VEK_ADAPTER_HANDLE handle, bool tagged);
// Changes this one field of the transmit layout.
void _VekSetFcoeFrameLength(VEK_ADAPTER_HANDLE handle, uint16_t length);
// The entry of the adapter's own table, for its sequence numbers; null when there is none.
VEK_IPSEC_ASSOCIATION* _VekGetIpSecTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index);
