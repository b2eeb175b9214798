// The station that looks for a responder and sends packets to it.
#include "engine/lock_step.h"
#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "packets/header_parsing.h"
#include "packets/layout.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kSearches = 9;
constexpr uint32_t kSearchesBeforeRestart = 4;
constexpr uint32_t kProbesPerSearch = 8;  // times its number
constexpr uint32_t kSearchPauseMs = 100;
constexpr uint32_t kProbePauseMs = 5;
constexpr uint32_t kAttempts = 2;

TULM_TXRX_PARAMETERS SenderParameters(uint64_t packet_count) {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    parameters.PacketSize = TULM_TEST_PACKET_SIZE;
    parameters.PacketsToSend = packet_count;
    return parameters;
}

bool ReceiveTestPacket(const TULM_ADAPTER_NODE* adapter, uint8_t* frame) {
    uint32_t length = TULM_MAX_PACKET_SIZE;
    return VekReceiveData(adapter->VekHandle, frame, &length, nullptr) == VEK_SUCCESS &&
           _TulmIsDiagnosticTestPacket(frame, length);
}

void CountEchoes(TULM_ADAPTER_NODE* adapter, uint8_t* frame) {
    for (uint32_t waiting = WaitingFrames(adapter); waiting != 0; --waiting) {
        if (ReceiveTestPacket(adapter, frame)) ++adapter->Statistics.PacketsReceived;
    }
}

bool LinkForSearch(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    if (_TulmWaitForValidLink(adapter, stop, 0, false)) return true;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmFindResponder - Adapter didnt link. Resetting and retrying..\n");
    (void)VekResetAdapter(adapter->VekHandle);
    (void)VekResetLink(adapter->VekHandle, settings, nullptr);
    EnableUnits(adapter);
    return _TulmWaitForValidLink(adapter, stop, 0, false);
}

VEK_STATUS StartAndFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                                 VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)VekStartAdapter(adapter->VekHandle);
    EnableUnits(adapter);
    adapter->TestState = TULM_STATE_SEARCHING;
    return _TulmFindResponder(adapter, responder, settings, stop);
}

// False when it did not get to the packet limit.
bool Stream(PACKET_SOURCE source, const RUN_COUNT& count, uint8_t* frame,
            const TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    DropWaitingFrames(adapter);
    parameters->PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    _TulmDetermineAndRunTxRxCallback(adapter);
    while (!IsStopped(stop)) {
        source.Refresh(HasRandomData(*parameters));
        CountEchoes(adapter, frame);
        const uint32_t queue = VekGetCurrentTxQueue(adapter->VekHandle);
        const VEK_STATUS status =
            SendBuiltPacket(adapter, parameters, queue, source.Packet, source.Length);
        if (CanNeverTransmit(TraceFailedSend(status, queue))) return false;
        if (count.HasSentEnough()) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    // The last echoes are still on their way.
    for (uint32_t ms = 0; ms < TULM_RECEIVE_WAIT_MS && count.Received() < count.Sent(); ++ms) {
        if (IsStopped(stop)) break;
        VekDelayMilliseconds(1);
        CountEchoes(adapter, frame);
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return count.HasSentEnough();
}

}  // namespace

VEK_STATUS _TulmGenericTestSender(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    uint8_t responder[MAC_BYTES] = {};
    const VEK_STATUS status = StartAndFindResponder(adapter, responder, settings, stop);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                               "_TulmGenericTestSender: Responder Not Found\n");
    }
    adapter->TestState = TULM_STATE_TRANSMITTING;
    TULM_TXRX_PARAMETERS parameters = SenderParameters(packet_count);
    return _TulmTransmitToResponder(adapter, &parameters, responder, settings, data_length, data,
                                    stop);
}

VEK_STATUS _TulmFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                              VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)TulmClearAdapterStatistics(adapter);
    adapter->TestState = TULM_STATE_WAITING_FOR_LINK;
    if (!LinkForSearch(adapter, settings, stop)) {
        return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                               "_TulmFindResponder - *Invalid* link state!\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmFindResponder - Adapter has valid link state!\n");
    adapter->TestState = TULM_STATE_SEARCHING;

    TULM_TXRX_PARAMETERS parameters = SenderParameters(0);
    VEK_STATUS status = _TulmMakeStatus(TULM_RESPONDER_NOT_FOUND);
    uint32_t search = 1;
    for (; search <= kSearches && adapter->Statistics.PacketsReceived == 0 && !IsStopped(stop);
         ++search) {
        parameters.PacketsToSend = kProbesPerSearch * search;
        status = _TulmProbeForResponder(adapter, &parameters, TULM_BROADCAST, responder, stop);
        if (status == TULM_RESPONDER_FOUND) {
            adapter->TestState = TULM_STATE_RESPONDER_FOUND;
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Responder Found!\n");
            status = VEK_SUCCESS;
            break;
        }
        if (search == kSearchesBeforeRestart) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                          "Responder not found first try, resetting and trying again\n");
            (void)_TulmStartAdapterForTest(adapter, nullptr, settings, true);
            _TulmWaitForValidLink(adapter, stop, 0, false);
        }
        VekDelayMilliseconds(kSearchPauseMs);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%d attempts to find responder\n", search);
    return status;
}

VEK_STATUS _TulmProbeForResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  const uint8_t* destination, uint8_t* responder,
                                  TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet, frame;
    if (packet == nullptr || frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    adapter->TestState = TULM_STATE_SEARCHING;
    parameters->TxPacketPacingDisabled = true;
    (void)TulmClearAdapterStatistics(adapter);
    const RUN_COUNT count(adapter, parameters);
    parameters->PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    const uint16_t length =
        TulmBuildTestPacket(adapter, parameters, destination, 0, nullptr, packet);

    _TulmDetermineAndRunTxRxCallback(adapter);
    while (length != 0 && !IsStopped(stop)) {
        uint32_t control = TULM_SEND_END_OF_PACKET;
        (void)VekTransmitDataAndConfirm(adapter->VekHandle, packet, length, TULM_CONFIRM_POLLS,
                                        &control);
        (void)_TulmCountTransmittedPacket(adapter, parameters);
        VekDelayMilliseconds(kProbePauseMs);
        for (uint32_t waiting = WaitingFrames(adapter); waiting != 0; --waiting) {
            if (!ReceiveTestPacket(adapter, frame) ||
                !_TulmIsPacketForAdapterOnQueue0(adapter, frame, parameters))
                continue;
            if (responder != nullptr) {
                (void)_TulmCopyMacAddress(frame + MAC_SOURCE, responder);
                return _TulmMakeStatus(TULM_RESPONDER_FOUND);
            }
            ++adapter->Statistics.PacketsReceived;
        }
        if (count.HasSentEnough()) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return _TulmMakeStatus(TULM_RESPONDER_NOT_FOUND);
}

VEK_STATUS _TulmTransmitToResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    const uint8_t* responder, VEK_LINK_SETTINGS* settings,
                                    uint16_t data_length, const uint8_t* data,
                                    TULM_STOP_WORD* stop) {
    const PACKET_BUFFER frame, packet;
    if (frame == nullptr || packet == nullptr) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, TULM_TRACE_TEST_ERROR,
                               "_TulmTransmitToResponder could not allocate Rx/Tx resources\n");
    }
    const bool linked = WaitForTestLink(adapter, *parameters, stop);
    parameters->TxPacketPacingDisabled = true;
    if (!linked)
        return VekTraceFailure(VEK_NO_LINK, VEK_TRACE_DIAGNOSTICS,
                               "_TulmTransmitToResponder: No Link!\n");

    for (uint32_t attempt = 1;; ++attempt) {
        (void)TulmClearAdapterStatistics(adapter);
        const RUN_COUNT count(adapter, parameters);
        if (!Stream({adapter, parameters, responder, data_length, data, packet}, count, frame,
                    stop))
            return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
        const VEK_STATUS status = _TulmDetermineSenderResults(count);
        if (status == VEK_SUCCESS) return status;
        parameters->TxPacketPacingDisabled = false;
        if (attempt == kAttempts || IsStopped(stop)) return status;
    }
}

VEK_STATUS _TulmDetermineSenderResults(const RUN_COUNT& count) {
    const uint64_t received = count.Received(), sent = count.Sent();
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmDetermineSenderResults:\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " PacketsReceived = %d\n", Low32(received));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " PacketsSent = %d\n", Low32(sent));
    return received > sent / 4 ? VEK_SUCCESS : _TulmMakeStatus(TULM_TOO_MANY_MISSING_PACKETS);
}

VEK_STATUS _TulmTransmitAndReceiveLockStepWithDefaults(
    TULM_ADAPTER_NODE* adapter, uint32_t packet_count, VEK_LINK_SETTINGS* settings,
    uint16_t data_length, const uint8_t* data, uint32_t packet_format, const uint8_t* destination,
    TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    (void)TulmClearAdapterStatistics(adapter);
    TULM_TXRX_PARAMETERS parameters = FeatureParameters(100, 1024);
    parameters.PacketsToSend = packet_count;
    parameters.PacketFormat = static_cast<uint64_t>(int64_t{static_cast<int32_t>(packet_format)});
    parameters.ContinueAfterVerifyError = !IsTarget(packet_count);
    parameters.GenerateRandomPacketData = parameters.GenerateRandomPayloadData =
        TulmDataPattern(packet_format) == TULM_PATTERN_RANDOM;
    adapter->TestState = TULM_STATE_TRANSMITTING;
    return _TulmGenericTestTransmitAndReceiveLockStep(adapter, &parameters, destination,
                                                      data_length, data, stop);
}

VEK_STATUS _TulmSendToResponderAndReceive(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                                          VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                          const uint8_t* data, uint32_t packet_format,
                                          TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    uint8_t responder[MAC_BYTES] = {};
    (void)StartAndFindResponder(adapter, responder, settings, stop);
    return _TulmTransmitAndReceiveLockStepWithDefaults(adapter, packet_count, settings, data_length,
                                                       data, packet_format, responder, stop);
}
