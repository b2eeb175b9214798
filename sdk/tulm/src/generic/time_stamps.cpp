#include "generic/time_stamps.h"

#include "generic/loopback_steps.h"

namespace {

constexpr uint32_t kFrames = 256;

VEK_STATUS ExchangeStampedFrames(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    parameters->AcceptBroadcastPackets = true;
    const uint16_t length = BuildPtpFrame(adapter, parameters, TULM_PATTERN_RANDOM, packet);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running TimeSync support test\n");

    for (uint32_t i = 0; i < kFrames && !IsStopped(stop); ++i) {
        VEK_STATUS status = SendBuiltPacket(adapter, parameters, 0, packet, length);
        if (status != VEK_SUCCESS)
            return FailTest(status, "Timesync Error, packet did not transmit.\n");
        status = received.PollCurrentQueue(adapter, parameters, stop);
        if (status == TULM_PACKET_NOT_RECEIVED)
            return FailUnlessStopped(stop, status, "Packet was not received TimeSync test.\n");
        if (status != VEK_SUCCESS)
            return FailTest(status, "Packet validation error TimeSync test.\n");
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TimeSync Test successfully received packet.\n");
        if (VekGetTimestamps(adapter->VekHandle) != VEK_SUCCESS)
            return _TulmMakeStatus(TULM_TIME_SYNC_TEST_FAILED);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmGenericTestTimeSync(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    EnterLoopback(adapter, parameters, settings, stop);
    const VEK_STATUS status = ExchangeStampedFrames(adapter, parameters, stop);
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
