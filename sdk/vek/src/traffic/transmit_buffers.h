// An adapter's pool of transmit buffers. Several threads may take, reference, release and count
// them; nothing else may run meanwhile. An owner is any number of the caller's, such as a queue's.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

struct VEK_TRANSMIT_BUFFER_POOL;

constexpr uint32_t VEK_NO_TRANSMIT_BUFFER = 0xFFFF'FFFF;

// Replaces the pool by one of zeroed buffers. When memory runs out after 8 or more, these stay and
// the result is VEK_ALLOCATED_LESS_THAN_REQUESTED; before that, none stays.
VEK_STATUS _VekAllocateTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                       uint32_t buffer_size, uint32_t alignment);
VEK_STATUS _VekFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle);
// Marks all buffers free; VEK_ADAPTER_START_REQUIRED when there are none.
VEK_STATUS _VekResetTransmitBuffers(VEK_ADAPTER_HANDLE handle);

// The index of a buffer that now has one use, or VEK_NO_TRANSMIT_BUFFER.
uint32_t _VekGetFreeTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t owner);
// Both refuse a buffer that is not the owner's. A release sets *index to VEK_NO_TRANSMIT_BUFFER.
VEK_STATUS _VekAddTransmitBufferReference(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t owner);
VEK_STATUS _VekReleaseTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t* index, uint32_t owner);
// Gives one use back, for who holds the pool's lock.
void _VekDropTransmitBuffer(VEK_TRANSMIT_BUFFER_POOL& pool, uint32_t index);

uint32_t _VekCountFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle);
// The queue's free descriptors or the free buffers, whichever are fewer.
VEK_STATUS _VekGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               uint32_t* count);
