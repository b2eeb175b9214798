#include "module5/diagnostics/brenq_loopback_tests.h"

#include "adapter.h"
#include "engine/lock_step.h"
#include "engine/test_steps.h"
#include "families/loopback.h"
#include "module5/link/brenq_loopback.h"
#include "tulm/tests.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t kSpeed50G = 0x2000, kSpeed100G = 0x4000;

constexpr struct {
    uint32_t Speeds;
    uint32_t Megabits;
} kMegabits[] = {
    {VEK_SPEED_40G, 40'000},
    {kSpeed100G, 100'000},
    {kSpeed50G, 50'000},
    {VEK_SPEED_25G, 25'000},
    {VEK_SPEED_10G, 10'000},
    {VEK_SPEED_1G, 1000},
    {VEK_SPEED_100M | VEK_SPEED_100M_HALF, 100},
};

constexpr struct {
    uint32_t Speed;
    uint32_t TULM_EXTERNAL_LOOPBACK_COUNTS::*Packets;
} kExternalSpeeds[] = {
    {VEK_SPEED_100M, &TULM_EXTERNAL_LOOPBACK_COUNTS::At100Mbps},
    {VEK_SPEED_1G, &TULM_EXTERNAL_LOOPBACK_COUNTS::At1Gbps},
    {VEK_SPEED_10G, &TULM_EXTERNAL_LOOPBACK_COUNTS::At10Gbps},
    {VEK_SPEED_40G, &TULM_EXTERNAL_LOOPBACK_COUNTS::At40Gbps},
};

uint32_t MegabitsOf(uint32_t speed) {
    for (const auto& row : kMegabits) {
        if ((speed & row.Speeds) != 0) return row.Megabits;
    }
    return 0;
}

VEK_STATUS RunWithRestarts(const PACKET_SOURCE& source, RUN_COUNT count,
                           VEK_LINK_SETTINGS* settings, uint32_t limit, TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    for (uint32_t attempts = 1;; ++attempts) {
        const uint64_t before = count.Sent();
        const VEK_STATUS status = _TulmGenericTestTransmitAndReceiveLockStep(
            adapter, source.Parameters, source.Destination, source.DataLength, source.Data, stop);
        if (status != TULM_PACKET_NOT_RECEIVED || IsStopped(stop)) return status;
        if (count.Sent() - before < 2) return status;
        if (_TulmHasTooManyHardwareErrors(adapter, *source.Parameters)) {
            return VekTraceFailure(
                status, TULM_TRACE_TEST_ERROR,
                "  Returning error due to HW errors (CRC or Alignment errors)\n");
        }
        if (attempts > limit) {
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "  Too many times a packet was expected and not received.\n");
        }
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "  Resetting and continuing. Packets Sent: %d\n",
                      Low32(adapter->Statistics.PacketsSent));
        (void)_TulmStartAdapterForTest(adapter, source.Parameters, settings, true);
        (void)VekGetLinkState(adapter->VekHandle, &adapter->LinkState);
        count.TakeBackLostPackets();
        if (count.Sent() >= source.Parameters->PacketsToSend) return status;
    }
}

VEK_STATUS TraceExternalError(VEK_STATUS status) {
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "ExternalLoopback test error: %s\n",
                           VekDescribeStatus(status));
}

uint32_t ExternalSpeeds(const TULM_ADAPTER_NODE* adapter) {
    uint32_t speeds = 0;
    (void)VekGetLinkCapabilities(adapter->VekHandle, &speeds);
    VEK_DEVICE device{};
    (void)TraceExternalError(VekGetDeviceInformation(&adapter->Location, &device));
    return device.DeviceId == VEK_DEVICE_R862_T2 ? VEK_SPEED_10G : speeds;
}

VEK_STATUS RunExternalSpeeds(TULM_ADAPTER_NODE* adapter, uint32_t speeds,
                             const TULM_EXTERNAL_LOOPBACK_COUNTS& counts, char* text,
                             TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if ((counts.At100Mbps | counts.At1Gbps | counts.At10Gbps | counts.At40Gbps) == 0) {
        return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_ENTRY,
                               "Incorrect number of packets set for all supported speeds");
    }
    text[0] = '\0';
    for (const auto& [speed, packets] : kExternalSpeeds) {
        if ((speeds & speed) == 0 || counts.*packets == 0) continue;
        status = _TulmBrenqExternalLoopbackAtSpeed(adapter, speed, counts.*packets, text, stop);
        if (status != VEK_SUCCESS) break;
    }
    return status;
}

}  // namespace

VEK_STATUS _TulmBrenqLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                              const uint8_t* data, TULM_STOP_WORD* stop) {
    const uint32_t limit = _TulmGetRestartLimit(*parameters);
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    // In a mode that the adapter lacks, the packets would go to the wire and come back from a plug.
    if (settings->LoopbackMode != TULM_LOOPBACK_EXTERNAL &&
        !_VekBrenqHasLoopbackMode(adapter->VekHandle, settings->LoopbackMode)) {
        return _TulmMakeStatus(TULM_LOOPBACK_SETUP_FAILED);
    }
    (void)VekReadAdapterMacAddress(adapter->VekHandle, adapter->MacAddress);
    parameters->AcceptBroadcastPackets = true;
    parameters->PacketsToSend = TULM_LOOPBACK_BATCH;
    parameters->ContinueOnMissingPacket = false;
    // The switch needs no link, and would pass a broadcast on to the wire.
    const bool in_switch = settings->LoopbackMode == TULM_LOOPBACK_SWITCH;
    if (in_switch) parameters->IgnoreLinkStatus = true;
    const uint8_t* destination = in_switch ? adapter->MacAddress : TULM_BROADCAST;

    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    const RUN_COUNT count(adapter, parameters);
    const VEK_STATUS status =
        RunWithRestarts({adapter, parameters, destination, data_length, data, nullptr}, count,
                        settings, limit, stop);
    _TulmDisableUnits(adapter);
    return _TulmRequirePacketsSent(count, status, "", "  ");
}

VEK_STATUS _TulmBrenqTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    return _TulmTestLoopbackInMode(_TulmBrenqLoopback, adapter, parameters, settings, data_length,
                                   data, stop, mode);
}

VEK_STATUS _TulmBrenqTestSwitchLoopback(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_SWITCH);
}

VEK_STATUS _TulmBrenqTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                     const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_MAC);
}

VEK_STATUS _TulmBrenqTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                     const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_PHY);
}

VEK_STATUS _TulmBrenqTestTransceiverLoopback(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters,
                                             VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                             const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_PHY);
}

VEK_STATUS _TulmBrenqTestPcsPhyLoopback(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_PCS);
}

VEK_STATUS _TulmBrenqPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      bool tso, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    return _TulmRunPreconfiguredLoopback(
        adapter, phy ? "PHY" : "MAC", phy ? TulmTestPhyLoopback : TulmTestMacLoopback, tso, stop);
}

VEK_STATUS _TulmBrenqPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                               TULM_STOP_WORD* stop) {
    return _TulmBrenqPerformPreconfiguredLoopbackTest(adapter, phy, false, stop);
}

VEK_STATUS _TulmBrenqExtendedPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                       TULM_STOP_WORD* stop) {
    return _TulmBrenqPerformPreconfiguredLoopbackTest(adapter, phy, true, stop);
}

VEK_STATUS _TulmBrenqExternalLoopbackTest(TULM_ADAPTER_NODE* adapter,
                                          const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                          TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    const uint32_t speeds = ExternalSpeeds(adapter);
    const VEK_STATUS status = counts != nullptr
                                  ? RunExternalSpeeds(adapter, speeds, *counts, text, stop)
                                  : VEK_INVALID_PARAMETER;
    if (status != VEK_SUCCESS) return TraceExternalError(status);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "ExternalLoopback test - successful.\n");
    return VEK_SUCCESS;
}

VEK_STATUS _TulmBrenqExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                             uint32_t packets, char* text, TULM_STOP_WORD* stop) {
    TULM_EXTERNAL_LOOPBACK_RUN run = {.Megabits = MegabitsOf(speed),
                                      .AdvertisedSpeed = speed,
                                      .Parameters = ExternalLoopbackParameters(packets)};
    run.Parameters.AcceptBroadcastPackets = true;
    run.Parameters.IgnoreLinkStatus = adapter->VekHandle->Ids.DeviceId == VEK_DEVICE_R862_T2;
    return _TulmRunExternalLoopback(adapter, run, text, stop);
}

VEK_STATUS _TulmBrenqTestTransmitAndReceiveLockStep(TULM_ADAPTER_NODE* adapter,
                                                    TULM_TXRX_PARAMETERS* parameters,
                                                    const uint8_t* destination,
                                                    uint16_t data_length, const uint8_t* data,
                                                    TULM_STOP_WORD* stop) {
    return _TulmRunLockStepInBatches(__func__, "_TulmBrenqTransmitAndReceiveLockStep",
                                     {adapter, parameters, destination, data_length, data, nullptr},
                                     stop);
}
