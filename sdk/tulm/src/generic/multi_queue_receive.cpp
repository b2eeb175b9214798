#include "generic/multi_queue_receive.h"

#include <algorithm>

#include "engine/test_steps.h"

namespace {

// *status is that of the last receive, if there was one.
void Visit(TULM_ADAPTER_NODE* adapter, uint32_t queue, VEK_STATUS* status) {
    TULM_QUEUE_COUNTER& counter = adapter->QueueCounters[queue];
    if (!counter.InUse) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Skipping receive on queue %d - it's not marked in use\n", queue);
        return;
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Attempting receive on queue %d\n", queue);
    uint32_t waiting = 0;
    (void)VekGetReceiveResourceCountOnQueue(adapter->VekHandle, queue, &waiting);
    if (waiting != 0)
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Queue %d has %d packets\n", queue, waiting);
    for (uint32_t packet = 0; packet < waiting; ++packet) {
        *status = VekReceiveDataOnQueue(adapter->VekHandle, queue, nullptr, nullptr, nullptr);
        if (*status == VEK_SUCCESS) {
            ++counter.PacketsReceived;
        } else {
            VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                          "Queue %d, packet %d failed VekReceiveData code 0x%08x\n", queue, packet,
                          *status);
        }
    }
}

VEK_STATUS ReceiveUntilStopped(TULM_ADAPTER_NODE* adapter, uint32_t queues, TULM_STOP_WORD* stop) {
    if (!_TulmWaitForValidLink(adapter, stop, 0, false)) {
        return VekTraceFailure(VEK_NO_LINK, VEK_TRACE_DESCRIPTORS,
                               "_TulmGenericMultiQueueReceive quitting due to no link\n");
    }
    for (uint32_t queue = 0; queue < queues; ++queue) {
        if (adapter->QueueCounters[queue].InUse)
            (void)VekSetCurrentRxQueue(adapter->VekHandle, queue);
    }
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; queues != 0 && !IsStopped(stop); queue = (queue + 1) % queues) {
        Visit(adapter, queue, &status);
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericMultiQueueReceive(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t queues = std::min(VekGetRxQueueCount(handle), adapter->QueueCounterCount);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmGenericMultiQueueReceive\n");
    (void)VekSetReceiveUnit(handle, 1);
    const VEK_STATUS status = ReceiveUntilStopped(adapter, queues, stop);
    // Choosing a queue makes its ring anew, but not on an adapter that has no other to choose.
    if (queues > 1) (void)VekFreeReceiveResources(handle);
    (void)VekSetCurrentTxQueue(handle, 0);
    (void)VekSetCurrentRxQueue(handle, 0);
    return status;
}
