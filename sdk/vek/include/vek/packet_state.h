// What a packet builder leaves in the adapter for the transmit that follows, and what the packet
// tests read there.
// With an invalid handle these do nothing.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Whether the frames to be sent begin with an 8-byte fabric tag.
void _VekSetFramesTagged(VEK_ADAPTER_HANDLE handle, bool tagged);
bool _VekAreFramesTagged(VEK_ADAPTER_HANDLE handle);  // false for an invalid handle
// Changes this one field of the transmit layout.
void _VekSetFcoeFrameLength(VEK_ADAPTER_HANDLE handle, uint16_t length);
// The entry of the adapter's own table, for its sequence numbers; null when there is none.
VEK_IPSEC_ASSOCIATION* _VekGetIpSecTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index);
// The adapter's own records; *filters receives the size of their tables. Null for an invalid
// handle.
VEK_FIVE_TUPLE_CONFIGURATION* _VekGetFiveTupleRecord(VEK_ADAPTER_HANDLE handle, uint32_t* filters);
VEK_FLOW_FILTER_CONFIGURATION* _VekGetFlowFilterRecord(VEK_ADAPTER_HANDLE handle,
                                                       uint32_t* filters);
// The RSS hash of the last received packet that had one; 0 for an invalid handle.
uint32_t _VekGetLastReceiveHash(VEK_ADAPTER_HANDLE handle);
// True until VekStartAdapter, and again after VekStopAdapter.
bool _VekIsAdapterStopped(VEK_ADAPTER_HANDLE handle);
