// The tests that serve every family, as far as the entry points call them.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Zeroes the counts of adapter->QueueCounters; which queues take part stays.
TULM_ADAPTER_OPERATION _TulmClearQueueStatistics;

// ---- Not built: not_implemented.cpp answers for these

VEK_STATUS IeeeRunTest(TULM_ADAPTER_NODE* adapter, uint32_t mode, TULM_STOP_WORD* stop);
VEK_STATUS IeeeRunTestWithParameters(TULM_ADAPTER_NODE* adapter, uint32_t mode, uint32_t first,
                                     uint32_t second, TULM_STOP_WORD* stop);
VEK_STATUS IeeeGetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint8_t* enables);
VEK_STATUS IeeeSetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint32_t enables);
