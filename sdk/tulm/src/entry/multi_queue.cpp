// Receiving on several queues at once, with a count for each.
#include <algorithm>
#include <span>

#include "entry/test_frame.h"
#include "generic/generic.h"
#include "generic/multi_queue_receive.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

bool HasCounters(const TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr && adapter->QueueCounters != nullptr;
}

std::span<TULM_QUEUE_COUNTER> Counters(const TULM_ADAPTER_NODE* adapter) {
    return {adapter->QueueCounters, adapter->QueueCounterCount};
}

void EnableQueue(TULM_ADAPTER_NODE* adapter, uint32_t queue) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Enabling RX queue %d for multi queue rx function\n",
                  queue);
    adapter->QueueCounters[queue].InUse = true;
}

}  // namespace

VEK_STATUS TulmEnableMultiQueueReceive(TULM_ADAPTER_NODE* adapter, uint32_t queue) {
    if (!HasCounters(adapter)) return VEK_INVALID_PARAMETER;
    if (queue == TULM_NO_QUEUES) {
        for (TULM_QUEUE_COUNTER& counter : Counters(adapter)) counter.InUse = false;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Cleared RX all queues for multi queue rx function\n");
    } else if (queue == TULM_ALL_QUEUES) {
        for (uint32_t each = 0; each < adapter->QueueCounterCount; ++each)
            EnableQueue(adapter, each);
    } else if (queue < adapter->QueueCounterCount) {
        EnableQueue(adapter, queue);
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Cannot enable queue 0x%08x. Invalid range\n", queue);
        return VEK_INVALID_PARAMETER;
    }
    return VEK_SUCCESS;
}

VEK_STATUS TulmMultiQueueReceive(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_STOP_WORD* stop) {
    if (!HasCounters(adapter) || stop == nullptr) return VEK_INVALID_PARAMETER;
    if (std::ranges::none_of(Counters(adapter), &TULM_QUEUE_COUNTER::InUse)) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmMultiQueueReceive exiting. No queues enabled\n");
        return VEK_INVALID_PARAMETER;
    }
    ApplyLinkSettings(adapter, settings);
    (void)TulmClearAdapterStatistics(adapter);
    return _TulmGenericMultiQueueReceive(adapter, stop);
}

uint64_t TulmGetQueuePacketCount(const TULM_ADAPTER_NODE* adapter, uint32_t queue) {
    if (!HasCounters(adapter) || queue >= adapter->QueueCounterCount) return 0;
    return adapter->QueueCounters[queue].PacketsReceived;
}

VEK_STATUS _TulmClearQueueStatistics(TULM_ADAPTER_NODE* adapter) {
    for (TULM_QUEUE_COUNTER& counter : Counters(adapter)) counter.PacketsReceived = 0;
    return VEK_SUCCESS;
}
