// The eight traffic classes of a 10 GbE port, and the rate of a queue.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// 1 gives each class a packet buffer and its first queue in both directions; anything else goes
// back to one buffer and queue 0. *class_count is 8 either way. The result is the first failure to
// select a queue.
VEK_STATUS _VekV128SetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count);
VEK_STATUS _VekLorvexSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count);

VEK_STATUS _VekLorvexSetQueueRate(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t rate);
