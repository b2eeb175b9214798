// Queues that send on threads of their own, with fewer buffers in the pool than they could use.
#pragma once
#include <cstdint>

#include "vek/records.h"

// In a loopback: the frames of each queue arrive whole, once and in order.
void ExpectQueuesShareBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queues);
