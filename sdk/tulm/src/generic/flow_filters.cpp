/*
 * Tests whether receive filters steer looped-back packets to the right queue, for five-tuple
 * filters and for Strandel filters. Both tests save the adapter's own filters, install test
 * filters and go through them in turn: store the packet source, build the headers, work out the
 * queue, send one packet and wait for it on that queue. FILTER_TEST goes along through these steps
 * and records which queue holds the one ring that the queues other than 0 share;
 * SelectReceiveQueue moves it. The saved filters are written back at the end, even when a packet
 * went wrong.
 */
#include "generic/flow_filters.h"

#include <algorithm>
#include <iterator>

#include "generic/loopback_steps.h"
#include "packets/filter_packets.h"

namespace {

enum PACKET_SOURCE : uint32_t { FROM_LIST, GENERATED };

constexpr uint8_t kAddressesAndPorts = 0xF;  // in a five-tuple filter's mask
constexpr uint16_t kAllProtocols = 0x7;
constexpr uint16_t kVlanIds = 4095;
constexpr uint16_t kEtherTypeIpv4 = 0x0800;

// Borrows the caller's pointers. RingHolder has to follow each move of the shared ring, since
// SwitchFiltersOff frees and disables just that queue.
struct FILTER_TEST {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    VEK_LINK_SETTINGS* Settings;
    TULM_STOP_WORD* Stop;
    // Queue 0 keeps its ring. All other queues share one, which this queue has.
    uint32_t RingHolder = 1;
};

void StartInLoopback(const FILTER_TEST& test) {
    (void)_TulmStartAdapterForTest(test.Adapter, test.Parameters, test.Settings, true);
    EnterLoopback(test.Adapter, test.Parameters, test.Settings, test.Stop);
    RefreshMacAddress(test.Adapter);
}

void SelectFirstQueues(const FILTER_TEST& test) {
    (void)VekSetCurrentTxQueue(test.Adapter->VekHandle, 0);
    (void)VekSetCurrentRxQueue(test.Adapter->VekHandle, 0);
}

void EnableFirstReceiveQueues(FILTER_TEST& test) {
    (void)VekSetCurrentRxQueue(test.Adapter->VekHandle, 0);
    (void)VekSetCurrentRxQueue(test.Adapter->VekHandle, 1);
    // Queue 1 has the shared ring again after a start, whichever queue held it in an earlier pass.
    test.RingHolder = 1;
}

void SelectReceiveQueue(FILTER_TEST& test, uint32_t queue) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    // With the ring at queue 1, a call for queue 3 hands it from 1 to 3 and disables 1. A later
    // call for queue 0 moves nothing, and queue 3 stays the holder.
    if (queue != 0 && queue != test.RingHolder) {
        (void)VekAllocateReceiveResourcesPerQueue(handle, queue, test.RingHolder);
        (void)VekDisableRxQueue(handle, test.RingHolder);
        test.RingHolder = queue;
    }
    test.Parameters->RxQueueNumber = queue;
    (void)VekSetCurrentRxQueue(handle, queue);
}

void SwitchFiltersOff(const FILTER_TEST& test) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    (void)VekSetChecksumOffload(handle, 0);
    (void)VekFreeReceiveResourcesPerQueue(handle, test.RingHolder);
    (void)VekDisableRxQueue(handle, test.RingHolder);
}

// The headers of the packet are prepared; it is due on `queue`.
VEK_STATUS SendTo(FILTER_TEST& test, uint32_t queue, uint8_t* packet) {
    // Comes before the send, so that the queue has a ring by the time the packet loops back.
    SelectReceiveQueue(test, queue);
    const uint16_t length =
        _TulmBuildPacketFromHeaderChain(test.Adapter, test.Parameters, nullptr, 0, packet);
    return SendOnCurrentQueue(test.Adapter, test.Parameters, packet, length);
}

VEK_STATUS ReceiveOn(const FILTER_TEST& test, uint32_t queue, RECEIVED_FRAME& received) {
    const VEK_STATUS status = received.Poll(test.Adapter, test.Parameters, queue, test.Stop);
    if (status == VEK_SUCCESS)
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Packet received in queue %d\n", queue);
    return status;
}

// ---- Five-tuple filters

uint32_t QueueOf(const VEK_FIVE_TUPLE_CONFIGURATION& configuration, uint32_t filter) {
    // Generated packets have their own table, indexed with wrap-around: if it has 8 entries,
    // filter 10 uses entry 2.
    const bool generated = configuration.PacketSource == GENERATED;
    const VEK_FIVE_TUPLE_FILTER& entry =
        generated ? configuration.Generated[filter % std::size(configuration.Generated)]
                  : configuration.Filters[filter];
    // A list entry's mask must equal 0xF for the protocol to choose the queue; with 0x7 the
    // filter's own queue counts. Generated packets go by protocol whatever their mask.
    return generated || entry.Mask == kAddressesAndPorts
               ? configuration.QueuePerProtocol[entry.Protocol]
               : entry.Queue;
}

// Goes on after a wrong packet, but not after a missing one.
VEK_STATUS SendToTuples(FILTER_TEST& test, VEK_FIVE_TUPLE_CONFIGURATION* configuration,
                        uint32_t count) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    EnableFirstReceiveQueues(test);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting 5 Tuple Filter Support in HW test\n");
    (void)VekGetFiveTupleFilterConfiguration(test.Adapter->VekHandle, configuration);

    VEK_STATUS result = VEK_SUCCESS;
    // Two packets per filter, first from the list, then generated: steps 4 and 5 both belong to
    // filter 2.
    for (uint32_t i = 0; i < 2 * count && !IsStopped(test.Stop); ++i) {
        const uint32_t filter = i / 2;
        // The packet builder gets just the filter's number, so the source has to be in the
        // adapter's configuration before it runs.
        configuration->PacketSource = i % 2 != 0 ? GENERATED : FROM_LIST;
        (void)VekSetFiveTupleFilterConfiguration(test.Adapter->VekHandle, configuration, 0);
        (void)_TulmBuildFiveTupleTestPacket(test.Adapter, test.Parameters, filter);
        const uint32_t queue = QueueOf(*configuration, filter);
        if (SendTo(test, queue, packet) != VEK_SUCCESS)
            return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
        const VEK_STATUS status = ReceiveOn(test, queue, received);
        // A packet missing because of a stop is no failure; what was found so far is returned.
        if (status == TULM_PACKET_NOT_RECEIVED && IsStopped(test.Stop)) break;
        if (status == TULM_PACKET_NOT_RECEIVED)
            return FailTest(status, "No packet received in 5 Tuple offload test.\n");
        // A later good packet does not clear this; of several wrong packets the last one's status
        // is returned.
        if (status != VEK_SUCCESS) result = status;
    }
    return result;
}

VEK_STATUS TestTuples(FILTER_TEST& test) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FIVE_TUPLE);
    test.Parameters->AcceptBroadcastPackets = true;
    VEK_FIVE_TUPLE_CONFIGURATION configuration{};
    VEK_FIVE_TUPLE_CONFIGURATION own{};
    // One block for two lists: the first half takes the test's filters, the second the adapter's
    // own, which must be read before the set-up below replaces them.
    configuration.Filters = VekAllocate<VEK_FIVE_TUPLE_FILTER>(2 * count);
    if (configuration.Filters == nullptr) return VEK_NOT_ENOUGH_SPACE;
    own.Filters = configuration.Filters + count;
    (void)VekGetFiveTupleFilterConfiguration(handle, &own);

    VEK_STATUS status = CallSlot(test.Adapter, &SLOTS::SetupFiveTupleFilters, &configuration);
    if (status == VEK_SUCCESS) {
        SetDescriptorTypes(test.Adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
        StartInLoopback(test);
        (void)VekSetCurrentTxQueue(handle, 0);
        status = SendToTuples(test, &configuration, count);
    }
    (void)VekSetFiveTupleFilterConfiguration(handle, &own, 1);
    // Frees both halves, so the adapter's own filters must have been written back by now.
    VekFreeMemory(configuration.Filters);
    return status;
}

// ---- Strandel filters

void FillFlow(uint32_t index, uint32_t queues, VEK_FLOW_FILTER* filter) {
    // The fields follow from the index so that the filters differ: index 4 with 8 queues gives
    // VLAN 5, source port 261, destination port 5, protocol 0 and queue 5.
    filter->VlanId = (index + 1) % kVlanIds;
    filter->SourceAddress[3] = index + 1;
    filter->DestinationAddress[3] = index + 257;
    filter->SourcePort = index + 257;
    filter->DestinationPort = index + 1;
    filter->FlexBytes = kEtherTypeIpv4;
    filter->Protocol = index % 2;
    filter->Queue = (index + 1) % queues;
    filter->Reserved4 = 1;
}

// Tells a lost packet from one that was not steered, by polling queue 0 once more. Found there,
// the packet did come back but missed its queue; otherwise the status of this poll is returned.
// The missed count is fixed at 1 because the first miss ends the test.
VEK_STATUS ReportMissing(const FILTER_TEST& test, uint32_t number, RECEIVED_FRAME& received) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "No packet received in Strandel offload test.\n");
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Missed count 1, Packet count %d \n", number);
    const VEK_STATUS status = received.Poll(test.Adapter, test.Parameters, 0, test.Stop);
    if (status != VEK_SUCCESS) return status;
    return FailTest(TULM_PACKET_NOT_RECEIVED, "Received in default queue instead \n");
}

VEK_STATUS SendToFlows(FILTER_TEST& test, VEK_FLOW_FILTER_CONFIGURATION* configuration,
                       uint32_t count, uint8_t* packet, RECEIVED_FRAME& received) {
    for (uint32_t i = 0; i < 2 * count && !IsStopped(test.Stop); ++i) {
        const uint32_t filter = i / 2;
        const bool generated = i % 2 != 0;
        // Generated packets are sent in perfect match mode alone. With 16 filters that makes 16
        // packets without it and 32 with it.
        if (generated && configuration->PerfectMatch == 0) continue;
        configuration->PacketSource = generated ? GENERATED : FROM_LIST;
        (void)VekSetFlowFilterConfiguration(test.Adapter->VekHandle, configuration, 0);
        (void)_TulmBuildStrandelTestPacket(test.Adapter, test.Parameters, filter);
        const uint32_t queue =
            generated ? configuration->GeneratedQueue : configuration->Filters[filter].Queue;
        if (SendTo(test, queue, packet) != VEK_SUCCESS) return VEK_NOT_ENOUGH_SPACE;
        const VEK_STATUS status = ReceiveOn(test, queue, received);
        if (status == TULM_PACKET_NOT_RECEIVED && IsStopped(test.Stop)) break;
        if (status == TULM_PACKET_NOT_RECEIVED) return ReportMissing(test, i, received);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS TestFlows(FILTER_TEST& test, VEK_FLOW_FILTER_CONFIGURATION* configuration,
                     uint32_t count) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    VEK_STATUS status = _TulmSetupStrandelTestFilters(test.Adapter, configuration);
    if (status != VEK_SUCCESS) return status;

    // The first pass runs with the match mode that the adapter reports, the second forces perfect
    // match. The filters installed once above serve both.
    for (const bool perfect : {false, true}) {
        if (status != VEK_SUCCESS || IsStopped(test.Stop)) break;
        SetDescriptorTypes(test.Adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
        SelectFirstQueues(test);
        (void)VekGetFlowFilterConfiguration(handle, configuration);
        if (perfect) {
            configuration->PerfectMatch = 1;
            (void)VekSetFlowFilterConfiguration(handle, configuration, 0);
        }
        StartInLoopback(test);
        EnableFirstReceiveQueues(test);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting Strandel Filter Support in HW test\n");
        status = SendToFlows(test, configuration, count, packet, received);
        // Gives up the shared ring before the next pass starts the adapter again and returns to
        // queue 1.
        SwitchFiltersOff(test);
    }
    (void)VekStopAdapter(handle);
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                            TULM_TXRX_PARAMETERS* parameters,
                                            VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    FILTER_TEST test{adapter, parameters, settings, stop};
    const VEK_STATUS status = TestTuples(test);
    SwitchFiltersOff(test);
    parameters->EnableOffloads = 0;
    SelectFirstQueues(test);
    (void)VekStopAdapter(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Exiting 5 tuple Offload test with status %d.\n", status);
    return status;
}

// The caller provides room in Filters for as many entries as the adapter reports for flow filters.
VEK_STATUS _TulmSetupStrandelTestFilters(TULM_ADAPTER_NODE* adapter,
                                         VEK_FLOW_FILTER_CONFIGURATION* configuration) {
    const uint32_t count = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FLOW);
    // At least 1, because FillFlow takes a remainder by it.
    const uint32_t queues = std::max(VekGetRxQueueCount(adapter->VekHandle), 1u);
    for (uint32_t i = 0; i < count; ++i) FillFlow(i, queues, &configuration->Filters[i]);
    configuration->ProtocolMask = kAllProtocols;
    configuration->Reinitialize = 1;
    configuration->GeneratedQueue = 0;
    return VekSetFlowFilterConfiguration(adapter->VekHandle, configuration, 1);
}

VEK_STATUS _TulmGenericTestStrandelFilters(TULM_ADAPTER_NODE* adapter,
                                           TULM_TXRX_PARAMETERS* parameters,
                                           VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    FILTER_TEST test{adapter, parameters, settings, stop};
    const uint32_t count = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FLOW);
    VEK_FLOW_FILTER_CONFIGURATION configuration{};
    VEK_FLOW_FILTER_CONFIGURATION own{};
    configuration.Filters = VekAllocate<VEK_FLOW_FILTER>(2 * count);
    VEK_STATUS status = VEK_NOT_ENOUGH_SPACE;
    if (configuration.Filters != nullptr) {
        // The count is the one that _TulmSetupStrandelTestFilters uses, so filling the first half
        // ends right where the saved filters begin.
        own.Filters = configuration.Filters + count;
        (void)VekGetFlowFilterConfiguration(adapter->VekHandle, &own);
        status = TestFlows(test, &configuration, count);
        (void)VekSetFlowFilterConfiguration(adapter->VekHandle, &own, 1);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Exiting Strandel Offload test with status %d.\n", status);
    SelectFirstQueues(test);
    VekFreeMemory(configuration.Filters);
    return status;
}
