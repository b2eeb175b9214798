// Allocating the rings of a 1 GbE adapter, giving them to the controller, and freeing them.
// A count of 0 or 0xFFFFFFFF asks for the default; others are rounded up to a multiple of 8. A ring
// that exists keeps its size. One thread at a time works on a queue.
#pragma once
#include <cstdint>

#include "module0/traffic/k30x_ring_records.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_DEFAULT_COUNT = 0xFFFF'FFFF;

// ---- Transmit

// The pool and every queue's ring. The first failure is the result; the other rings are still made.
VEK_STATUS _VekK30xAllocateTransmitQueues(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                          uint64_t reserved);
VEK_STATUS VekK30xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, VEK_K30X_TX_CONTROL* control);
// Takes the rings back from the controller first, so the registers must still be reachable.
VEK_STATUS _VekK30xFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
void _VekK30xSetupTransmitStructuresPerQueue(VEK_ADAPTER_HANDLE handle,
                                             VEK_K30X_TX_CONTROL* control, uint32_t queue);
// After a reset of the controller: no pool buffer is in use.
VEK_STATUS _VekK30xResetTransmitBufferState(VEK_ADAPTER_HANDLE handle);

// ---- Receive

VEK_STATUS _VekK30xAllocateDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                               uint64_t reserved);
VEK_STATUS _VekK30xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, uint32_t queue);
// These two also take the rings back from the controller first.
VEK_STATUS _VekK30xFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
void _VekK30xSetupReceiveStructuresPerQueue(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control,
                                            uint32_t queue);
VEK_STATUS _VekK30xSetupReceiveControl(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekK30xSetupDefaultReceiveControl(VEK_ADAPTER_HANDLE handle);
// All the receive control that a virtual function has.
VEK_STATUS _VekK30xVirtSetupReceiveControl(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// Drops the frames that wait, and begins at the first descriptor again. The queue must be off.
void _VekK30xEmptyReceiveRing(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control);
// For a ring that the controller has been given.
void _VekK30xReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index);

// ---- Both

// Gives the controller every ring that is allocated, empty; the receive rings first.
VEK_STATUS _VekK30xSetupTransmitReceiveStructures(VEK_ADAPTER_HANDLE handle);
