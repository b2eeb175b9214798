// The station that echoes: on its own, or as the second adapter of this computer.
#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "packets/header_parsing.h"
#include "packets/layout.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t kBufferBytes = FABRIC_TAG_BYTES + TULM_MAX_PACKET_SIZE;
constexpr uint32_t kDescriptorWords = 8;

void TurnAround(const TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS& parameters,
                uint8_t* frame) {
    if (parameters.SmartEchoDisabled) return;
    (void)_TulmCopyMacAddress(frame + MAC_SOURCE, frame);
    (void)_TulmCopyMacAddress(adapter->MacAddress, frame + MAC_SOURCE);
}

void RefreshLinkState(TULM_ADAPTER_NODE* adapter, const char* reason) {
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Link changed %s - querying\n", reason);
    (void)VekGetLinkState(adapter->VekHandle, &adapter->LinkState);
}

void SendStatistics(TULM_ADAPTER_NODE* adapter, const uint8_t* requester) {
    TULM_IEEE_STATISTICS summary{};
    (void)TulmGetIeeeStatistics(adapter, &summary);
    if (summary.GoodPacketsReceived != 0) --summary.GoodPacketsReceived;  // the request itself
    (void)_TulmSendCommandPacket(adapter, requester, TULM_COMMAND_GET_STATISTICS, &summary,
                                 sizeof summary);
}

// False for a frame that is to be echoed.
bool ObeyCommand(TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint32_t length,
                 TULM_STOP_WORD* stop) {
    const auto trace = [](const char* name) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Responder received %s command\n", name);
    };
    const uint32_t command = _TulmGetPacketCommand(frame, length);
    if (command == TULM_COMMAND_RESET) {
        trace("reset adapter");
        (void)VekResetAdapter(adapter->VekHandle);
    } else if (command == TULM_COMMAND_STOP) {
        trace("stop");
        *stop = TULM_STOP;
    } else if (command == TULM_COMMAND_CLEAR_STATISTICS) {
        trace("clear stats");
        (void)TulmClearAdapterStatistics(adapter);
    } else if (command == TULM_COMMAND_GET_STATISTICS) {
        trace("get IEEE stats");
        SendStatistics(adapter, frame + MAC_SOURCE);
    } else {
        if (command != 0)
            VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Responder received unhandled command 0x%x\n",
                          command);
        return false;
    }
    return true;
}

// Only the fabric tag needs the descriptor, which some families do not hand out.
VEK_STATUS Receive(VEK_ADAPTER_HANDLE handle, uint8_t* frame, uint32_t room, uint32_t* length,
                   uint32_t* descriptor) {
    uint32_t flags = 0;
    *length = room;
    const VEK_STATUS status =
        VekReceiveDataAndDescriptor(handle, frame, length, &flags, descriptor);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    *length = room;
    return VekReceiveData(handle, frame, length, &flags);
}

// False when its echo could not be sent.
bool AnswerFrame(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t* buffer,
                 TULM_STOP_WORD* stop) {
    const uint32_t tag = parameters->AddFabricTag ? FABRIC_TAG_BYTES : 0;
    uint8_t* frame = buffer + tag;
    uint32_t length, descriptor[kDescriptorWords] = {};
    if (Receive(adapter->VekHandle, frame, kBufferBytes - tag, &length, descriptor) !=
        VEK_SUCCESS) {
        ++adapter->Statistics.ReceiveFailures;
        return true;
    }
    if (adapter->LinkState.LinkEstablished == 0) RefreshLinkState(adapter, "rx packet");
    if (ObeyCommand(adapter, frame, length, stop)) return true;

    TurnAround(adapter, *parameters, frame);
    ++adapter->Statistics.PacketsReceived;
    if (tag != 0) {
        PutBig32(buffer, descriptor[3] >> 16);
        PutBig32(buffer + 4, descriptor[4] << 16);
    }
    _VekSetFramesTagged(adapter->VekHandle, tag != 0);
    const uint32_t queue = VekGetCurrentTxQueue(adapter->VekHandle);
    if (TraceFailedSend(
            _TulmSendOnePacket(adapter, parameters, queue, buffer, tag + length, nullptr), queue) ==
        VEK_SUCCESS)
        return true;
    ++adapter->Statistics.TransmitFailures;
    return false;
}

void PrepareToEcho(VEK_ADAPTER_HANDLE handle, const TULM_TXRX_PARAMETERS& parameters) {
    if (parameters.DropBadPackets) (void)VekSetStoreBadPacket(handle, 0);
    if ((parameters.EnableOffloads & VEK_CAPABILITY_LINKSEC) != 0 &&
        VekIsCapabilitySupported(handle, VEK_CAPABILITY_LINKSEC)) {
        (void)VekSetTxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
        (void)VekSetRxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
        (void)VekSetChecksumOffload(handle, VEK_CAPABILITY_LINKSEC);
    }
}

void ExpectSource(TULM_TXRX_PARAMETERS* parameters, const TULM_ADAPTER_NODE* adapter) {
    if (parameters->RestrictToExpectedSource)
        (void)_TulmCopyMacAddress(adapter->MacAddress, parameters->ExpectedSourceAddress);
}

VEK_STATUS Poll(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters, uint8_t* frame,
                uint32_t* length, TULM_STOP_WORD* stop, const char* failure) {
    *length = TULM_MAX_PACKET_SIZE;
    const VEK_STATUS status =
        _TulmPollForAndReceivePacket(adapter, parameters, VekGetCurrentRxQueue(adapter->VekHandle),
                                     frame, length, stop, nullptr);
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "%s\n", failure);
}

// The packet of `source` goes to the responder, into `echo`, and comes back into `frame`.
VEK_STATUS RoundTrip(const PACKET_SOURCE& source, TULM_ADAPTER_NODE* responder, uint8_t* echo,
                     uint8_t* frame, TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* sender = source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    if (parameters->TxQueueNumber == TULM_ALL_QUEUES)
        _TulmSelectTestQueue(sender, parameters, true);
    VEK_STATUS status = SendBuiltPacket(sender, parameters, VekGetCurrentTxQueue(sender->VekHandle),
                                        source.Packet, source.Length);
    if (status != VEK_SUCCESS) return TraceFailedSend(status);

    uint32_t length;
    ExpectSource(parameters, sender);
    status = Poll(responder, parameters, echo, &length, stop,
                  "Packet was sent but was not received by responder");
    if (status != VEK_SUCCESS) return status;
    TurnAround(responder, *parameters, echo);
    const uint32_t queue = VekGetCurrentTxQueue(responder->VekHandle);
    status = _TulmSendOnePacket(responder, parameters, queue, echo, length, nullptr);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(
            status, TULM_TRACE_TEST_ERROR,
            "Responder was unable to transmit on queue %d failed code %08x, %s\n", queue, status,
            VekDescribeStatus(status));
    }

    if (!parameters->SmartEchoDisabled) ExpectSource(parameters, responder);
    status = Poll(sender, parameters, frame, &length, stop,
                  "Packet was not received from the responder");
    if (status != VEK_SUCCESS || !parameters->VerifyReceiveData) return status;
    const uint32_t tag = _TulmGetTakenTagLength(sender, parameters);
    if (_TulmComparePacketData(sender, frame, length, source.Packet + tag, source.Length - tag,
                               parameters->PacketVerifyPercentage))
        return VEK_SUCCESS;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "Packet was received but failed verification (corrupted)\n");
    return parameters->ContinueAfterVerifyError ? VEK_SUCCESS
                                                : _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
}

VEK_STATUS ExchangeLocally(TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* responder,
                           TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
                           const uint8_t* data, TULM_STOP_WORD* stop) {
    sender->TestState = TULM_STATE_WAITING_FOR_LINK;
    const bool sender_linked = WaitForTestLink(sender, *parameters, stop);
    if (!WaitForTestLink(responder, *parameters, stop) || !sender_linked) {
        return VekTraceFailure(
            VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
            "Test did not start because one of the adapters did not have link - returning 0x%x\n",
            VEK_NO_LINK);
    }
    const PACKET_BUFFER packet, echo, frame;
    if (packet == nullptr || echo == nullptr || frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    DropWaitingFrames(sender);
    DropWaitingFrames(responder);
    _TulmDetermineAndRunTxRxCallback(sender);
    sender->TestState = TULM_STATE_EXCHANGING;

    const RUN_COUNT count(sender, parameters);
    const uint64_t to_send = parameters->PacketsToSend, to_receive = parameters->PacketsToReceive;
    PACKET_SOURCE source{sender, parameters, responder->MacAddress, data_length, data, packet};
    while (!IsStopped(stop)) {
        source.Refresh(HasRandomDataOrSize(*parameters));
        const VEK_STATUS status = RoundTrip(source, responder, echo, frame, stop);
        if (status != VEK_SUCCESS) return status;
        if ((!IsTarget(to_receive) || count.Received() >= to_receive) && IsTarget(to_send) &&
            count.Sent() >= to_send) {
            break;
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmGenericTestResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    const VEK_STATUS status = _TulmRunResponder(adapter, parameters, settings, stop);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmRunResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const PACKET_BUFFER buffer(true, kBufferBytes);
    if (buffer == nullptr) return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
    (void)TulmClearAdapterStatistics(adapter);
    const RUN_COUNT count(adapter, parameters);
    _TulmDetermineAndRunTxRxCallback(adapter);
    PrepareToEcho(adapter->VekHandle, *parameters);
    while (!IsStopped(stop)) {
        if (VekHasLinkStatusChanged(adapter->VekHandle) == 1)
            RefreshLinkState(adapter, "interrupt");
        uint32_t waiting = WaitingFrames(adapter);
        while (waiting != 0 && AnswerFrame(adapter, parameters, buffer, stop)) --waiting;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    const VEK_STATUS status = _TulmDetermineSenderResults(count);
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    return status;
}

VEK_STATUS _TulmGenericTestDualAdapterSenderResponder(
    TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* responder, TULM_TXRX_PARAMETERS* parameters,
    VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    VekTraceEntry();
    if (sender == nullptr || responder == nullptr || parameters == nullptr)
        return VEK_INVALID_PARAMETER;
    (void)_TulmStartAdapterForTest(sender, parameters, settings, true);
    (void)_TulmStartAdapterForTest(responder, parameters, settings, true);
    if (parameters->ClearStatsCounts) {
        (void)TulmClearAdapterStatistics(sender);
        (void)TulmClearAdapterStatistics(responder);
    }
    _TulmSelectTestQueue(sender, parameters, true);
    _TulmSelectTestQueue(sender, parameters, false);
    const VEK_STATUS status =
        ExchangeLocally(sender, responder, parameters, data_length, data, STOP_WORD(stop));
    (void)VekStopAdapter(sender->VekHandle);
    (void)VekStopAdapter(responder->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmGenericTestDualAdapterSenderResponder returning 0x%08x!\n", status);
    return status;
}
