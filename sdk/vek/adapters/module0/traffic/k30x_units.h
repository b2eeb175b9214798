// The transmit and receive units of a 1 GbE adapter, its single queues and their descriptor types.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The transmit unit's defaults, for a start.
VEK_STATUS _VekK30xSetupTransmitControl(VEK_ADAPTER_HANDLE handle);
// On: the current transmit queue too.
VEK_STATUS _VekK30xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// On: for any address and for bad frames too. Off: receive addresses 0 to 14 become invalid, and
// only entry 0 comes back with the unit, in pools all of them.
VEK_STATUS _VekK30xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// When pools end: a unit that came on while there were some takes only frames for its addresses.
void _VekK30xWidenReceiveUnit(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekK30xDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint8_t _VekK30xIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);

// Set for all queues, read of the current one.
VEK_STATUS _VekK30xSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
VEK_STATUS _VekK30xSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
uint32_t _VekK30xGetRxDescriptorType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xGetTxDescriptorType(VEK_ADAPTER_HANDLE handle);

// Splits both FIFOs of MAC index 62 in two, for queues 0 and 8. Otherwise, and to undo that, it
// frees the receive rings.
VEK_STATUS _VekK30xSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* buffer_count);
