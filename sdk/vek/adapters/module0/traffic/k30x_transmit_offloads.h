// What the offloads that are on add to a transmit descriptor of a 1 GbE adapter, and the context
// descriptor that may have to go before it. Both follow the adapter's VEK_ADAPTER_CONFIGURATION.
#pragma once
#include <cstdint>

#include "module0/traffic/k30x_ring_records.h"
#include "vek/records.h"
#include "vek/status.h"

// `context` starts as zeros. Of several offloads the last one decides the result and, if it says
// anything of it, *context_needed.
VEK_STATUS _VekK30xSetupOffloadDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           VEK_K30X_DESCRIPTOR* data, VEK_K30X_DESCRIPTOR* context,
                                           bool* context_needed);
// Checksums and segmentation. *context_needed changes only on success.
VEK_STATUS _VekK30xSetupChecksumContext(VEK_ADAPTER_HANDLE handle, VEK_K30X_DESCRIPTOR* data,
                                        VEK_K30X_DESCRIPTOR* context, bool* context_needed);
