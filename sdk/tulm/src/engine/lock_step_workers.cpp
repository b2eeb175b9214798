// The lock-step test on several queues at once, with a thread for each.
#include <algorithm>

#include "engine/lock_step.h"
#include "engine/lock_step_cycle.h"
#include "engine/receive_checks.h"
#include "packets/header_parsing.h"
#include "packets/layout.h"
#include "packets/test_packet.h"

namespace {

constexpr uint32_t kJoinPollMs = 50;

bool AllocateRow(const TULM_ADAPTER_NODE* adapter, TULM_THREAD_QUEUE_ENTRY& row) {
    row.PacketContext = VekAllocate<TULM_PACKET_CONTEXT>();
    if (row.PacketContext == nullptr) return false;
    *row.PacketContext = *adapter->PacketContext;
    row.TransmitBuffer = VekAllocate<uint8_t>(TULM_MAX_PACKET_SIZE);
    row.ReceiveBuffer = VekAllocate<uint8_t>(TULM_MAX_PACKET_SIZE);
    return row.TransmitBuffer != nullptr && row.ReceiveBuffer != nullptr;
}

VEK_STATUS CheckVlan(const LOCK_STEP_RUN& run, VEK_STATUS polled, uint32_t receive_status) {
    const TULM_ADAPTER_NODE* adapter = run.Source.Adapter;
    const TULM_TXRX_PARAMETERS* parameters = run.Source.Parameters;
    if (!parameters->VlanFilteringEnabled || !parameters->VlanStrippingEnabled) return polled;
    const SPIN_LOCK_HELD held(run.Lock);
    if (polled == VEK_SUCCESS)
        return _TulmCheckVlanTag(adapter, parameters, run.Control, receive_status, run.Vlan,
                                 VEK_TRACE_DESCRIPTORS);
    return polled == TULM_PACKET_NOT_RECEIVED && VekIsVlanEnabled(adapter->VekHandle, run.Vlan) == 0
               ? VEK_SUCCESS
               : polled;
}

// The chain is the worker's own, but the adapter has only one IPsec association, fabric-tag flag,
// transmit layout and current queue. What a build leaves there must stand until its packet is sent.
VEK_STATUS BuildAndSend(LOCK_STEP_RUN& run, const TULM_THREAD_QUEUE_ENTRY& row, uint32_t queue,
                        bool looped) {
    PACKET_SOURCE& source = run.Source;
    const SPIN_LOCK_HELD held(run.Lock);
    if (source.Builds == 0 || HasRandomDataOrSize(*source.Parameters)) {
        (void)_TulmsetIpSec(source.Adapter, source.Parameters, source.Builds++);
        source.Length = _TulmBuildTestPacketInContext(
            source.Adapter, row.PacketContext, source.Parameters, source.Destination,
            source.DataLength, source.Data, source.Packet);
        if (!looped) (void)_TulmCopyMacAddress(row.MacAddress, source.Packet + MAC_SOURCE);
    }
    if (source.Length == 0) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    (void)_TulmSetNextVlanTag(source.Adapter, source.Parameters, &run.Control, &run.Vlan);
    return TraceFailedSend(_TulmSendOnePacket(source.Adapter, source.Parameters, queue,
                                              source.Packet, source.Length, &run.Control));
}

VEK_STATUS Work(const TULM_THREAD_CONTEXT& context) {
    TULM_ADAPTER_NODE* adapter = context.Adapter;
    TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, context.Queue);
    if (row == nullptr) return VEK_INVALID_PARAMETER;
    const TULM_THREAD_QUEUE_ENTRY& first = adapter->ThreadQueues[0];
    const uint32_t mode = adapter->LinkState.LoopbackMode;
    const bool looped = mode >= TULM_LOOPBACK_MAC && mode <= TULM_LOOPBACK_EXTERNAL;
    const uint8_t* destination = GivenOr(context.Destination, TULM_BROADCAST);
    (void)_VekDeriveMacAddress(looped ? destination : adapter->MacAddress, context.Queue,
                               row->MacAddress);

    TULM_TXRX_PARAMETERS parameters = *context.Parameters;  // a build writes into them
    const PACKET_SOURCE source{adapter,
                               &parameters,
                               looped ? row->MacAddress : destination,
                               static_cast<uint16_t>(context.DataLength),
                               context.Data,
                               row->TransmitBuffer};
    LOCK_STEP_RUN run{source,
                      row->ReceiveBuffer,
                      context.Stop,
                      first.PacketsReceived,
                      "_TulmGenericTransmitReceiveThread - ",
                      context.Lock};
    LOCK_STEP_TARGETS targets{parameters};
    VEK_STATUS status = VEK_SUCCESS;
    while (!IsStopped(context.Stop)) {
        if (context.Queue == 0) _TulmDetermineAndRunTxRxCallback(adapter);
        status = BuildAndSend(run, *row, context.Queue, looped);
        if (status != VEK_SUCCESS) break;
        status = run.AwaitPacket(context.Queue, CheckVlan);
        if (run.IsEndedBy(status, parameters.ContinueOnMissingPacket) ||
            targets.AreMet(first.PacketsSent, first.PacketsReceived))
            break;
    }
    return status;
}

}  // namespace

uint32_t _TulmGetTxRxThreadCount(const VEK_ADAPTER_HANDLE* handle,
                                 const TULM_TXRX_PARAMETERS* parameters) {
    if (!parameters->EnableThreadedTxrx || parameters->Threads <= 1) return 1;
    return std::min({VekGetRxQueueCount(*handle), VekGetTxQueueCount(*handle),
                     VekGetLogicalCpuCount(), parameters->Threads});
}

TULM_THREAD_CONTEXT* _TulmAllocateThreadContexts(TULM_ADAPTER_NODE* adapter, VEK_SPIN_LOCK* lock,
                                                 uint32_t count) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Allocating %d thread contexts\n", count);
    if (adapter->PacketContext == nullptr) return nullptr;
    auto* contexts = VekAllocate<TULM_THREAD_CONTEXT>(count);
    adapter->ThreadQueues = VekAllocate<TULM_THREAD_QUEUE_ENTRY>(count);
    adapter->ThreadQueueCount = count;
    bool complete = contexts != nullptr && adapter->ThreadQueues != nullptr;
    for (uint32_t i = 0; complete && i < count; ++i) {
        contexts[i].Lock = lock;
        complete = AllocateRow(adapter, adapter->ThreadQueues[i]);
    }
    if (!complete) {
        _TulmFreeThreadContexts(adapter, contexts, count);
        return nullptr;
    }
    VekInitializeSpinLock(lock);
    return contexts;
}

void _TulmFreeThreadContexts(TULM_ADAPTER_NODE* adapter, TULM_THREAD_CONTEXT* contexts,
                             uint32_t count) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Freeing thread contexts\n");
    for (uint32_t i = 0; i < count; ++i) {
        const TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, i);
        if (row == nullptr) break;
        VekFreeMemory(row->TransmitBuffer);
        VekFreeMemory(row->ReceiveBuffer);
        VekFreeMemory(row->PacketContext);
    }
    VekFreeMemory(adapter->ThreadQueues);
    adapter->ThreadQueues = nullptr;
    adapter->ThreadQueueCount = 0;
    VekFreeMemory(contexts);
}

VEK_STATUS _TulmRunTxRxThreads(VEK_THREAD_ROUTINE* routine, TULM_THREAD_CONTEXT* contexts,
                               uint32_t count) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Creating %d threads\n", count);
    if (count != 0) _TulmSkipHardwareCount(contexts[0].Adapter, contexts[0].Parameters);
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < count; ++i) {
        const VEK_STATUS started = VekCreateThread(routine, &contexts[i], &contexts[i].Thread);
        if (started != VEK_SUCCESS) contexts[i].Result = started;
        status = VekFirstFailure(status, started);
    }
    for (uint32_t i = 0; i < count; ++i) {
        while (contexts[i].Thread.Handle != nullptr && VekIsThreadRunning(&contexts[i].Thread))
            VekDelayMilliseconds(kJoinPollMs);
    }
    if (count != 0) _TulmSumThreadStatistics(contexts[0].Adapter, count);
    return status;
}

void _TulmSumThreadStatistics(TULM_ADAPTER_NODE* adapter, uint32_t count) {
    uint64_t sent = 0, received = 0;
    for (uint32_t i = 0; i < count; ++i) {
        sent += adapter->ThreadQueues[i].PacketsSent;
        received += adapter->ThreadQueues[i].PacketsReceived;
    }
    adapter->Statistics.PacketsSent = sent;
    adapter->Statistics.PacketsReceived = received;
}

void _TulmGenericTransmitReceiveThread(void* parameter) {
    auto* context = static_cast<TULM_THREAD_CONTEXT*>(parameter);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting Thread.  Context ptr => %p\n", parameter);
    context->Result = Work(*context);
}
