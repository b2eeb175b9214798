#include "generic/rss.h"

#include "generic/loopback_steps.h"
#include "generic/rss_cases.h"
#include "vek/packet_state.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD RECEIVED_RSS_TYPE = Bits(26, 23);
constexpr uint32_t kSmallTableMask = 0x7F, kLargeTableMask = 0x1FF;

struct RSS_TEST {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    uint32_t Queues = 0;
    uint32_t TableSize = 0;
};

// Returns `status`, and says nothing of a success.
VEK_STATUS Report(VEK_STATUS status, const char* text,
                  VEK_DEBUG_MASK categories = VEK_TRACE_DIAGNOSTICS) {
    return VekTraceFailure(_TulmMakeStatus(status), categories, "_TulmGenericTestRssOffload: %s\n",
                           text);
}

VEK_STATUS Reject(const char* text) {
    return Report(TULM_PACKET_VALIDATION_FAILED, text, TULM_TRACE_TEST_ERROR);
}

void TraceStrayPacket(const RSS_TEST& test, uint32_t expected_hash, RECEIVED_FRAME& received) {
    for (uint32_t queue = 0; queue < test.Queues && !IsStopped(test.Stop); ++queue) {
        if (received.Poll(test.Adapter, test.Parameters, queue, test.Stop) != VEK_SUCCESS) continue;
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "_TulmGenericTestRssOffload: Packet erroneously received in queue %d in RSS test\n",
            queue);
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "_TulmGenericTestRssOffload: RSS hash by the HW %x and in SW %x\n",
                      _VekGetLastReceiveHash(test.Adapter->VekHandle), expected_hash);
        return;
    }
}

VEK_STATUS TestPacket(const RSS_TEST& test, uint32_t number, uint8_t* packet,
                      RECEIVED_FRAME& received) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    const uint32_t index = number % TulmRssTestCases.size();
    const TULM_RSS_TEST_CASE& row = TulmRssTestCases[index];
    const uint32_t mask = test.TableSize > kSmallTableMask + 1 ? kLargeTableMask : kSmallTableMask;
    const uint32_t queue = VekReadRetaEntry(handle, row.ExpectedHash);
    const uint32_t predicted = (row.ExpectedHash & mask) % test.Queues;
    if (queue != predicted) {
        return VekTraceFailure(_TulmMakeStatus(TULM_HARDWARE_CONFIGURATION_FAILED), VEK_TRACE_ERROR,
                               "_TulmGenericTestRssOffload: RDTABLE did not get configured right, "
                               "SW calcualated Rx Queue %d, In Hw %d\n",
                               predicted, queue);
    }

    const uint16_t length = _TulmBuildRssTestPacket(
        test.Adapter, test.Parameters, TulmRssTestCases.data(), index, nullptr, packet);
    const VEK_STATUS sent = SendOnCurrentQueue(test.Adapter, test.Parameters, packet, length);
    if (sent != VEK_SUCCESS) {
        return VekTraceFailure(sent, VEK_TRACE_DIAGNOSTICS,
                               "_TulmGenericTestRssOffload: Can't send packet no.: %d\n", number);
    }

    if (received.Poll(test.Adapter, test.Parameters, queue, test.Stop) ==
        TULM_PACKET_NOT_RECEIVED) {
        if (IsStopped(test.Stop)) return VEK_SUCCESS;
        const VEK_STATUS status = Reject("No packet received in RSS offload test.");
        TraceStrayPacket(test, row.ExpectedHash, received);
        return status;
    }
    if (GetBits(received.Flags, RECEIVED_RSS_TYPE) != row.RssType)
        return Reject("Hardware has the wrong RSSTYPE in RSS test");
    const uint32_t hash = _VekGetLastReceiveHash(handle);
    if (hash == row.ExpectedHash) return VEK_SUCCESS;
    return VekTraceFailure(
        Reject("Hardware didnot calculate the right HASH for the Packet in RSS test"),
        TULM_TRACE_TEST_ERROR, " Packet entry %d Hardware Hash %x Expected Hash %x\n", index, hash,
        row.ExpectedHash);
}

VEK_STATUS Prepare(RSS_TEST& test, VEK_LINK_SETTINGS* settings) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    if (VekGetRssHwSpecs(handle, &test.Queues, &test.TableSize) != VEK_SUCCESS ||
        test.Queues == 0) {
        return Report(VEK_INVALID_PARAMETER, "Can't get parameters needed for RSS test");
    }
    (void)Report(VekSetTxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS),
                 "Can't set Tx descriptor type");
    (void)Report(VekSetRxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS),
                 "Can't set Rx descriptor type");
    VEK_STATUS status = _TulmStartAdapterForTest(test.Adapter, test.Parameters, settings, true);
    if (status != VEK_SUCCESS) return Report(status, "Can't start adapter for test");
    status = _TulmResetLinkToDefaultLoopback(test.Adapter, settings);
    if (status != VEK_SUCCESS) return Report(status, "Can't set loopback mode");
    WaitForTestLink(test.Adapter, *test.Parameters, test.Stop);
    RefreshMacAddress(test.Adapter);
    return VEK_SUCCESS;
}

// As many packets as the table has entries.
VEK_STATUS TestPackets(const RSS_TEST& test) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr)
        return Report(VEK_NOT_ENOUGH_SPACE, "Can't allocate memory for Tx or/and Rx buffer");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmGenericTestRssOffload: Starting RSS test\n");
    for (uint32_t queue = 0; queue < test.Queues; ++queue) {
        if (VekSetCurrentRxQueue(test.Adapter->VekHandle, queue) == VEK_SUCCESS) continue;
        return VekTraceFailure(VEK_NOT_ENOUGH_SPACE, VEK_TRACE_DIAGNOSTICS,
                               "_TulmGenericTestRssOffload: Can't set current Rx Queue no: %d\n",
                               queue);
    }
    test.Adapter->TestState = TULM_STATE_EXCHANGING;
    if (test.TableSize == 0) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < test.TableSize && status == VEK_SUCCESS && !IsStopped(test.Stop); ++i)
        status = TestPacket(test, i, packet, received);
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestRssOffload(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    RSS_TEST test{adapter, parameters, stop};
    VEK_STATUS status = Prepare(test, settings);
    if (status == VEK_SUCCESS) status = TestPackets(test);

    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    for (uint32_t queue = 1; queue < test.Queues; ++queue) {
        (void)VekDisableRxQueue(handle, queue);
        (void)VekFreeReceiveResourcesPerQueue(handle, queue);
    }
    (void)VekSetCurrentRxQueue(handle, 0);
    (void)VekSetChecksumOffload(handle, 0);
    (void)VekStopAdapter(handle);
    return status;
}
