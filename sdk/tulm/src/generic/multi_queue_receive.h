// Receiving on several queues.
#pragma once
#include "tulm/diagnostics.h"

// Drains the queues that adapter->QueueCounters marks, and counts there, until it is stopped. The
// result is that of the last receive.
TULM_HARDWARE_TEST _TulmGenericMultiQueueReceive;
