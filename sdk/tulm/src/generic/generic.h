// The tests that serve every family, as far as the entry points call them.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Zeroes the counts of adapter->QueueCounters; which queues take part stays.
TULM_ADAPTER_OPERATION _TulmClearQueueStatistics;
