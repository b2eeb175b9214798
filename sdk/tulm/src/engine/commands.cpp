// Command frames, and the two tests in which one station tells the other to send.
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "packets/header_parsing.h"
#include "packets/layout.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint32_t kCountersSettleMs = 1'000;
constexpr uint32_t kBeforeStopMs = 3'000;

static_assert(sizeof(TULM_COMMAND_FRAME) == COMMAND_BYTES &&
              offsetof(TULM_COMMAND_FRAME, Data) == COMMAND_DATA);

bool StartStation(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                  TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop) {
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    (void)TulmClearAdapterStatistics(adapter);
    return _TulmWaitForLinkInPhases(adapter, stop);
}

VEK_STATUS RequestAndCount(TULM_ADAPTER_NODE* adapter, uint64_t wanted, uint8_t* frame,
                           TULM_STOP_WORD* stop) {
    (void)_TulmSendCommandPacket(adapter, TULM_BROADCAST, TULM_COMMAND_TRANSMIT, &wanted,
                                 sizeof wanted);
    VEK_STATUS status = VEK_SUCCESS;
    for (uint64_t taken = 0; !IsStopped(stop);) {
        for (uint32_t waiting = WaitingFrames(adapter); waiting != 0 && !IsStopped(stop);
             --waiting) {
            uint32_t length = TULM_MAX_PACKET_SIZE;
            status = VekReceiveData(adapter->VekHandle, frame, &length, nullptr);
            if (status != VEK_SUCCESS) continue;
            ++adapter->Statistics.PacketsReceived;
            if (_TulmGetPacketCommand(frame, length) == TULM_COMMAND_STOP || ++taken >= wanted)
                *stop = TULM_STOP;
        }
    }
    return status;
}

void WaitForRequest(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t* frame,
                    TULM_STOP_WORD* stop) {
    while (!IsStopped(stop)) {
        uint32_t length = TULM_MAX_PACKET_SIZE;
        if (_TulmPollForAndReceivePacket(adapter, parameters, 0, frame, &length, stop, nullptr) ==
                VEK_SUCCESS &&
            _TulmGetPacketCommand(frame, length) == TULM_COMMAND_TRANSMIT) {
            std::memcpy(&parameters->PacketsToSend, frame + COMMAND_DATA,
                        sizeof parameters->PacketsToSend);
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Packets To Send = (UINT32)%d\n",
                          Low32(parameters->PacketsToSend));
            return;
        }
    }
}

// The stop command that follows is the last of the packets asked for.
VEK_STATUS ServeRequest(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                        TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    WaitForRequest(adapter, parameters, packet, stop);
    (void)TulmClearAdapterStatistics(adapter);
    for (uint64_t sent = 1; sent < parameters->PacketsToSend && !IsStopped(stop); ++sent) {
        const uint16_t length =
            TulmBuildTestPacket(adapter, parameters, TULM_BROADCAST, 0, nullptr, packet);
        const VEK_STATUS status = SendBuiltPacket(adapter, parameters, 0, packet, length);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "VekTransmitDataAndConfirm Failed code %x - %s\n", status,
                                   VekDescribeStatus(status));
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmSendCommandPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                  uint32_t command, const void* data, uint32_t size) {
    TULM_COMMAND_FRAME frame{};
    if (data != nullptr && size > sizeof frame.Data) return VEK_INVALID_PARAMETER;
    (void)_TulmCopyMacAddress(destination, frame.Destination);
    (void)_TulmCopyMacAddress(adapter->MacAddress, frame.Source);
    Put16(frame.Length, sizeof frame);
    std::memcpy(frame.Signature, COMMAND_SIGNATURE_TEXT, sizeof frame.Signature);
    Put32(frame.Command, command);
    if (data != nullptr) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Data not null. Copying %d bytes\n", size);
        std::memcpy(frame.Data, data, size);
    }
    const SAVED_DESCRIPTION description(adapter);
    return VekTransmitDataOnQueueAndConfirm(adapter->VekHandle, 0, &frame, sizeof frame,
                                            TULM_CONFIRM_POLLS, nullptr);
}

VEK_STATUS _TulmCommandedReceive(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop,
                                 TULM_IEEE_STATISTICS* summary) {
    const PACKET_BUFFER frame;
    if (frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const VEK_STATUS status =
        StartStation(adapter, settings, parameters, stop)
            ? RequestAndCount(adapter, parameters->PacketsToReceive, frame, stop)
            : VEK_NO_LINK;
    TULM_IEEE_STATISTICS early{};
    (void)TulmGetIeeeStatistics(adapter, &early);
    VekDelayMilliseconds(kCountersSettleMs);
    if (TulmGetIeeeStatistics(adapter, summary) == VEK_NOT_IMPLEMENTED) {
        // What the family does not count, the test has.
        summary->GoodPacketsReceived = summary->PacketsReceived =
            adapter->Statistics.PacketsReceived;
    }
    summary->PacketsExpected = parameters->PacketsToReceive;
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmCommandedTransmit(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_NO_LINK;
    if (StartStation(adapter, settings, parameters, stop)) {
        status = ServeRequest(adapter, parameters, stop);
        (void)_TulmSendCommandPacket(adapter, TULM_BROADCAST, TULM_COMMAND_STOP, nullptr, 0);
    }
    VekDelayMilliseconds(kBeforeStopMs);
    (void)VekStopAdapter(adapter->VekHandle);
    *stop = TULM_STOP;
    return status;
}
