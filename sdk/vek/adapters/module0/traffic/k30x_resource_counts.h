// How many descriptors of a 1 GbE queue are free to send with, or hold a received frame.
// A count is 0 after a failure: VEK_RESOURCE_UNAVAILABLE for a queue without a ring,
// VEK_HARDWARE_FAILURE for a head or tail register that points outside the ring.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_METHOD_DEFAULT = 0;
constexpr uint32_t K30X_METHOD_WRITEBACK = 1;  // the descriptors' done bits
constexpr uint32_t K30X_METHOD_HEAD_TAIL = 2;
constexpr uint32_t K30X_METHOD_HEAD_WRITEBACK = 4;  // takes effect when the rings are next set up

VEK_STATUS _VekK30xSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                uint8_t transmit);
// The methods that can be set, ORed.
uint32_t _VekK30xGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit);

// Also gives the buffers of the frames that have left back to the pool; those of all queues when it
// has hardly any left.
VEK_STATUS _VekK30xGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     uint32_t* count);
// By head and tail the count includes the one descriptor that the controller never owns.
VEK_STATUS _VekK30xGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  uint32_t* count);

// Of the current queues.
VEK_STATUS _VekK30xGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekK30xGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
