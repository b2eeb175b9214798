#include "generic/congestion.h"

#include <algorithm>

#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "packets/fixed_frames.h"
#include "packets/test_packet.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint16_t BCN_ETHER_TYPE = 0x8886;
constexpr uint32_t RECEIVED_FILTER_SHIFT = 20;
constexpr uint32_t CM_TAG = 16, CM_TAG_BYTES = 4;
constexpr uint64_t kTaggedFormat = TulmPacketFormat(TULM_HEADER_VLAN, 1);

constexpr uint32_t kDeliveryMs = 2;
constexpr uint32_t kTaggedQueues = 2;
constexpr uint32_t kPacketsPerQueue = 10;
constexpr uint32_t kArbiterPasses = 500;

VEK_STATUS Invalid() { return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED); }

// ---- Receiving notifications

VEK_STATUS CheckNotification(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             uint32_t queue, uint32_t filter, uint8_t* packet,
                             RECEIVED_FRAME& received, TULM_STOP_WORD* stop) {
    const uint16_t length =
        _TulmBuildBcnTestFrame(adapter, adapter->MacAddress, TULM_FRAME_BCN, nullptr, packet);
    (void)SendBuiltPacket(adapter, parameters, 0, packet, length);
    VekDelayMilliseconds(kDeliveryMs);
    if (received.Poll(adapter, parameters, queue, stop) == TULM_PACKET_NOT_RECEIVED) {
        if (IsStopped(stop)) return VEK_SUCCESS;
        return VekTraceFailure(
            Invalid(), TULM_TRACE_TEST_ERROR,
            "BCN Rx Test Failed: Packet %d was not received on expected queue %d.\n", queue, queue);
    }
    if (received.Flags >> RECEIVED_FILTER_SHIFT != filter) {
        return VekTraceFailure(
            Invalid(), TULM_TRACE_TEST_ERROR,
            "BCN Rx Test Failed: Packet %d was filtered through incorrect ethertype filter.\n",
            queue);
    }
    if (!_TulmComparePacketData(adapter, received.Bytes, received.Length, packet, length, 100))
        return FailTest(TULM_PACKET_VALIDATION_FAILED, "Packet doesn't match\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "BCN Test Rx Passed: Packet %d was received on expected queue. %d\n", queue,
                  queue);
    return VEK_SUCCESS;
}

VEK_STATUS NotifyEachQueue(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                           uint32_t queues, uint32_t filter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN Rx Test Info: Number of Rx Queues: %d\n", queues);
    (void)VekSetRxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
    RefreshMacAddress(adapter);
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;

    VEK_STATUS status = VEK_SUCCESS;
    uint32_t last = 0;
    for (uint32_t queue = 0; queue < queues && status == VEK_SUCCESS && !IsStopped(stop); ++queue) {
        parameters->TxQueueNumber = 0;
        parameters->RxQueueNumber = last = queue;
        (void)VekSetCurrentRxQueue(handle, queue);
        (void)VekSetCurrentTxQueue(handle, 0);
        status = VekSetupBcnFilter(handle, queue, filter, BCN_ETHER_TYPE, 1);
        if (status == VEK_SUCCESS)
            status = CheckNotification(adapter, parameters, queue, filter, packet, received, stop);
    }
    (void)VekSetupBcnFilter(handle, last, filter, 0, 0);
    return status;
}

// ---- Inserting the tag

VEK_STATUS CheckTag(const RECEIVED_FRAME& received, uint32_t queue, uint32_t sent_length) {
    const uint8_t expected[CM_TAG_BYTES] = {BCN_ETHER_TYPE >> 8, BCN_ETHER_TYPE & 0xFF, 0,
                                            static_cast<uint8_t>(~queue)};
    const uint8_t* tag = received.Bytes + CM_TAG;
    if (std::memcmp(tag, expected, CM_TAG_BYTES) != 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN tag not inserted correctly.\n");
        return VekTraceFailure(Invalid(), VEK_TRACE_DIAGNOSTICS,
                               "  BCN tag Received: %X %X %X %X  Expected: %X %X %X %X \n", tag[0],
                               tag[1], tag[2], tag[3], expected[0], expected[1], expected[2],
                               expected[3]);
    }
    if (received.Length == sent_length + CM_TAG_BYTES) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN tag not inserted correctly. \n");
    return VekTraceFailure(Invalid(), VEK_TRACE_DIAGNOSTICS,
                           "Expected packet size %X, Received packet size %X \n",
                           sent_length + CM_TAG_BYTES, received.Length);
}

VEK_STATUS SendForTagging(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                          TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    WaitForTestLink(adapter, *parameters, stop);
    RefreshMacAddress(adapter);
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) {
        return VekTraceFailure(VEK_NOT_ENOUGH_SPACE, VEK_TRACE_DIAGNOSTICS,
                               " _TulmGenericTestBcnTx: Memory allocation error \n");
    }
    parameters->TxQueueNumber = parameters->RxQueueNumber = 0;
    parameters->PacketFormat = kTaggedFormat;
    (void)VekSetCurrentRxQueue(handle, 0);
    (void)VekSetCurrentTxQueue(handle, 0);

    const uint32_t queues = std::min(kTaggedQueues, VekGetTxQueueCount(handle));
    for (uint32_t queue = 0; queue < queues; ++queue) {
        parameters->TxQueueNumber = queue;
        (void)VekSetCurrentTxQueue(handle, queue);
        for (uint32_t i = 0; i < kPacketsPerQueue && !IsStopped(stop); ++i) {
            const uint16_t length =
                _TulmBuildTestPacket(adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
            (void)SendBuiltPacket(adapter, parameters, VekGetCurrentTxQueue(handle), packet,
                                  length);
            VekDelayMilliseconds(kDeliveryMs);
            if (received.Poll(adapter, parameters, 0, stop) == TULM_PACKET_NOT_RECEIVED) {
                if (IsStopped(stop)) break;
                return VekTraceFailure(
                    Invalid(), VEK_TRACE_DIAGNOSTICS,
                    "BCN Tx Test Failed: Packet %d was not received on expected queue %d.\n", queue,
                    0);
            }
            const VEK_STATUS status = CheckTag(received, queue, length);
            if (status != VEK_SUCCESS) return status;
        }
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN Tx test passed: CM tag inserted correctly.\n");
    return VEK_SUCCESS;
}

// ---- Traffic classes

VEK_STATUS SendEachClass(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         uint32_t classes, TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    for (uint32_t i = 0; i < kArbiterPasses * classes && !IsStopped(stop); ++i) {
        const uint32_t traffic_class = i % classes;
        const uint16_t length = _TulmBuildPacketOfClass(adapter, parameters, traffic_class,
                                                        adapter->MacAddress, packet);
        _TulmSelectTestQueue(adapter, parameters, true);
        (void)SendOnCurrentQueue(adapter, parameters, packet, length);
        (void)_TulmClearPacketHeaders(adapter);
        (void)VekSetCurrentRxQueue(adapter->VekHandle, traffic_class * classes);
        if (received.PollCurrentQueue(adapter, parameters, stop) == TULM_PACKET_NOT_RECEIVED &&
            !IsStopped(stop)) {
            return FailTest(TULM_PACKET_VALIDATION_FAILED,
                            "Packet was not received on expected queue in DCE arbiter test.\n");
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmGenericTestBcnRx(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 uint32_t filter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN Rx Test Info: Test Started.\n");
    const uint32_t queues = VekGetRxQueueCount(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (TulmWaitForValidLink(adapter, stop, 0)) {
        status = NotifyEachQueue(adapter, parameters, queues, filter, stop);
    } else if (!IsStopped(stop)) {
        status = VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                                 "BCN Rx test failed: No valid link could be established.\n");
    }
    if (status == VEK_SUCCESS)
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN Rx test passed: Packets filtered correctly.\n");
    (void)VekFreeReceiveResources(handle);
    (void)VekSetCurrentTxQueue(handle, 0);
    (void)VekSetCurrentRxQueue(handle, 0);
    return status;
}

VEK_STATUS _TulmGenericTestBcnTx(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "BCN Tx Test Info: Test Started.\n");
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    VEK_STATUS status = _TulmResetLinkToDefaultLoopback(adapter, settings);
    if (status == VEK_SUCCESS) {
        status = SendForTagging(adapter, parameters, stop);
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      " _TulmGenericTestBcnTx: Could not setup link 0x%08x - %s\n", status,
                      VekDescribeStatus(status));
    }
    (void)VekSetCurrentTxQueue(adapter->VekHandle, 0);
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

uint16_t _TulmBuildPacketOfClass(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 uint32_t traffic_class, const uint8_t* destination,
                                 uint8_t* packet) {
    (void)_TulmClearPacketHeaders(adapter);
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, TULM_HEADER_VLAN);
    if (slot == nullptr) return 0;
    uint8_t* control = slot->Header + VLAN_CONTROL;
    Put16(control, (Get16(control) & 0x9FFF) | traffic_class << 13);
    _TulmSetHeaderDestination(slot, destination);
    return _TulmBuildPacketFromHeaderChain(adapter, parameters, nullptr, 0, packet);
}

VEK_STATUS _TulmGenericTestDceArbiter(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    parameters->PacketFormat = kTaggedFormat;
    parameters->TxQueueNumber = UINT32_MAX;  // each in turn
    uint32_t classes = 0;
    VEK_STATUS status = VekSetFifoSize(handle, 1, &classes);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running DCE Arbiter test\n");
        EnterLoopback(adapter, parameters, settings, stop);
        RefreshMacAddress(adapter);
        status = SendEachClass(adapter, parameters, classes, stop);
        SwitchUnitsOff(adapter);
        (void)VekStopAdapter(handle);
    }
    (void)VekSetFifoSize(handle, 0, &classes);
    return status;
}
