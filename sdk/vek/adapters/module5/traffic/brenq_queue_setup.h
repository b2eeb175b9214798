// What the opening prepares for transmitting and receiving: queue records without resources,
// filters, and the defaults of offloads and link.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// A function that owns no queues loses its initialisation flag for transmit and receive; that is
// no failure. The release frees the records, also after a failure here.
VEK_STATUS _VekBrenqInitializeQueueStructures(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqInitializeCapabilities(VEK_ADAPTER_HANDLE handle);
void _VekBrenqInitializeOffloadDefaults(VEK_ADAPTER_HANDLE handle);
void _VekBrenqSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle);

// The size in bytes of a receive buffer and of a buffer of the transmit pool.
uint32_t _VekBrenqGetBufferSize();

// What both the port and a buffer can take, in bytes; also stored in the adapter.
uint32_t _VekBrenqGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);
