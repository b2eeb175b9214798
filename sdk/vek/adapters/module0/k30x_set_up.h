// What the opening of a 1 GbE adapter settles: the hardware code's operations, the bus, the queue
// counts and the offloads. The caller has validated the handle.
#pragma once
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr VEK_CAPABILITY_MASK K30X_OFFLOADS_AFTER_RESET = 0x50;  // the receive checksums

// Always succeeds. With registers in configuration space the hardware code gets its operations only
// from the K330 on, and only for transmit and receive.
VEK_STATUS _VekK30xInitSharedCode(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);
// A way to the PHY for an adapter whose PHY parameters have not been set up.
void _VekK30xInstallPhyOverrides(VEK_ADAPTER_HANDLE handle);

void _VekK30xEnablePciCommand(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetBusInfo(VEK_ADAPTER_HANDLE handle);  // always succeeds

void _VekK30xSetQueueCounts(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);
// VEK_NOT_IMPLEMENTED before the K361; the mask stays as it was then.
VEK_STATUS _VekK30xInitializeCapabilities(VEK_ADAPTER_HANDLE handle);
void _VekK30xInitDefaultOffloads(VEK_ADAPTER_HANDLE handle);
