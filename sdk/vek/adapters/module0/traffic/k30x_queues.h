// The current queues of a 1 GbE adapter, and what callers may see of any queue.
#pragma once
#include <cstdint>

#include "module0/traffic/k30x_ring_records.h"
#include "vek/records.h"
#include "vek/status.h"

// On an adapter with several queues these allocate a missing ring, and for transmit all others too.
// A ring that the controller does not have yet is given to it.
VEK_STATUS _VekK30xSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekK30xSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint32_t _VekK30xGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xGetRxQueueCount(VEK_ADAPTER_HANDLE handle);

// Of the current queue; 0 after a failure.
VEK_STATUS _VekK30xGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekK30xGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);

// `record` is a VEK_K30X_RX_CONTROL or a VEK_K30X_TX_CONTROL.
VEK_STATUS _VekK30xCopyCurrentRxControl(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekK30xCopyRxControl(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);
VEK_STATUS _VekK30xCopyCurrentTxControl(VEK_ADAPTER_HANDLE handle, void* record);
VEK_STATUS _VekK30xCopyTxControl(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record);
// The adapter's own record.
VEK_STATUS _VekK30xGetCurrentTxControl(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL** control);

// The buffer of the descriptor that is used next; null: none. `queue` may be VEK_CURRENT_QUEUE.
void* _VekK30xGetTransmitBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
void* _VekK30xGetReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// VEK_RESOURCE_UNAVAILABLE while that one holds no frame.
VEK_STATUS _VekK30xReturnReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
