#include "generic/receive_coalescing.h"

#include <span>

#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "packets/offload_packet.h"

namespace {

constexpr uint32_t kFlows = 3;
constexpr uint32_t LAST_BYTE_OF_SOURCE_ADDRESS = 29;  // in the frame; it tells the flows apart
constexpr uint8_t kFirstSource = 2;
constexpr uint32_t kFirstComparedByte = 55;

constexpr uint32_t kRateWhileReceiving = 5;
constexpr uint32_t kPauseBeforeReceivingMs = 1000;
constexpr uint32_t kReceiveRoom = 0x2FF0;
constexpr uint32_t kLongestDescriptorWords = 8;
constexpr uint32_t JOINED_SEGMENTS = 0x1E'0000;  // in a descriptor's first word

struct FLOW {
    const PACKET_BUFFER Frame{};  // what its segments must be joined to
    const PACKET_BUFFER Segments{true, TULM_SEGMENT_AREA_BYTES};
    uint32_t Length = 0;
    uint32_t SegmentLengths[TULM_MAX_SEGMENTS] = {};
    uint32_t SegmentCount = 0;
};

struct RSC_TEST {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    std::span<FLOW> Flows;
};

VEK_STATUS BuildFlows(const RSC_TEST& test) {
    VEK_STATUS status = VEK_SUCCESS;
    uint8_t source = kFirstSource;
    for (FLOW& flow : test.Flows) {
        if (flow.Frame == nullptr || flow.Segments == nullptr) return VEK_NOT_ENOUGH_SPACE;
        flow.Length = _TulmBuildOffloadTestPacket(test.Adapter, test.Parameters,
                                                  test.Adapter->MacAddress, 0, nullptr, flow.Frame);
        flow.Frame[LAST_BYTE_OF_SOURCE_ADDRESS] = source++;
        status = _TulmSegmentTsoPacket(test.Adapter, flow.Frame, flow.Length, flow.Segments,
                                       flow.SegmentLengths, &flow.SegmentCount);
    }
    return status;
}

// The first segment of each flow, then the second of each. The last send decides.
VEK_STATUS SendSegments(const RSC_TEST& test) {
    uint32_t total = 0;
    for (const FLOW& flow : test.Flows) total += flow.SegmentCount;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "RSC Offload: Sending packet segments. %d Segments created\n", total);
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < test.Flows[0].SegmentCount; ++i) {
        for (const FLOW& flow : test.Flows) {
            if (IsStopped(test.Stop)) return status;
            test.Adapter->TestState = TULM_STATE_TRANSMITTING;
            // All segments but the last are as long as the first.
            status = SendOnCurrentQueue(test.Adapter, test.Parameters,
                                        flow.Segments + i * flow.SegmentLengths[0],
                                        flow.SegmentLengths[i]);
            if (status == VEK_SUCCESS) continue;
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "RSC Offload: Transmit failed, exiting.\n");
            break;
        }
    }
    return status;
}

VEK_STATUS CheckFrame(const RSC_TEST& test, const uint8_t* frame, uint32_t length,
                      uint32_t first_word) {
    if ((first_word & JOINED_SEGMENTS) == 0) {
        return FailTest(TULM_NO_COALESCED_PACKETS,
                        "RSC Offload: Packet received was not an RSC packet.\n");
    }
    for (const FLOW& flow : test.Flows) {
        // The comparison ends with the shorter frame, which may lack a segment.
        if (length < flow.Length ||
            !_TulmComparePacketDataFromOffset(test.Adapter, frame, length, flow.Frame, flow.Length,
                                              kFirstComparedByte)) {
            continue;
        }
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "RSC Offload: Received RSC packet validated against source. PASS!\n");
        return VEK_SUCCESS;
    }
    return FailTest(TULM_PACKET_VALIDATION_FAILED,
                    "RSC Offload: Received RSC packet did not match source packet as expected.\n");
}

// The last frame decides, but for one that differs from its source: that ends the test.
VEK_STATUS ReceiveJoinedFrames(const RSC_TEST& test) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    (void)VekSetQueueRate(handle, 0, kRateWhileReceiving);
    VekDelayMilliseconds(kPauseBeforeReceivingMs);
    const PACKET_BUFFER buffer;
    const uint32_t queue = VekGetCurrentRxQueue(handle);
    uint32_t waiting = 0;
    (void)VekGetReceiveResourceCountOnQueue(handle, queue, &waiting);
    if (waiting == 0 || buffer == nullptr) {
        return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), VEK_TRACE_DIAGNOSTICS,
                               "RSC Offload: No Packets Received or memory not allocated for "
                               "receive buffer.\n");
    }

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "RSC Offload: Transmit complete, receiving packets.\n");
    test.Adapter->TestState = TULM_STATE_RECEIVING;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0;
         i < waiting && status != TULM_PACKET_VALIDATION_FAILED && !IsStopped(test.Stop); ++i) {
        uint32_t descriptor[kLongestDescriptorWords] = {};
        uint32_t length = kReceiveRoom;
        status =
            VekReceiveDataAndDescriptorOnQueue(handle, queue, buffer, &length, nullptr, descriptor);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Descriptor value: %08X'%08X\n", descriptor[1],
                      descriptor[0]);
        if (status == VEK_SUCCESS) status = CheckFrame(test, buffer, length, descriptor[0]);
    }
    return status;
}

VEK_STATUS TestFlows(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                     TULM_STOP_WORD* stop) {
    FLOW flows[kFlows];
    const RSC_TEST test{adapter, parameters, stop, flows};
    VEK_STATUS status = BuildFlows(test);
    if (status == VEK_SUCCESS) status = SendSegments(test);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "RSC Offload: Unable to transmit.\n");
    }
    return IsStopped(stop) ? VEK_SUCCESS : ReceiveJoinedFrames(test);
}

}  // namespace

VEK_STATUS _TulmGenericTestRscOffload(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting RSC Offload Test.\n");
    adapter->TestState = TULM_STATE_TESTING;
    RefreshMacAddress(adapter);
    // The segments are already cut, so they must not go through the transmit offloads.
    SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    VEK_STATUS status = _TulmStartAdapterForTest(adapter, parameters, settings, true);
    if (status == VEK_SUCCESS) status = TestFlows(adapter, parameters, stop);

    (void)VekSetChecksumOffload(handle, 0);
    (void)VekSetQueueRate(handle, 0, 0);
    (void)VekStopAdapter(handle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Exiting RSC Offload test with status %d.\n", status);
    return status;
}
