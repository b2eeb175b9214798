/*
 * Sends test packets in loopback and checks that they arrive on the receive queue worked out from
 * pool, traffic class or RSS hash. The three feature tests share one course: with classes or pools
 * set up and the adapter started, they hand a QUEUE_TEST to a walk that sends and polls one packet
 * at a time, then stop the adapter and undo the set-up. The undoing also runs when the walk was
 * skipped. A stop request ends a walk early and counts as success. The last three functions wrap
 * generic ones and then restore the port's own receive address.
 */
#include "module3/diagnostics/lorvex_queue_tests.h"

#include "adapter.h"
#include "generic/address_filters.h"
#include "generic/congestion.h"
#include "generic/loopback_steps.h"
#include "generic/quvix.h"
#include "generic/rss_cases.h"
#include "generic/virtual_functions.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr uint32_t kPoolsOfV128 = 8;
constexpr uint32_t kQueuesOfPoolOfV128 = 8;  // one for each traffic class
constexpr uint32_t kPacketsPerQueue = 100;

constexpr uint32_t kArbiterPasses = 500;

constexpr uint32_t kPoolPasses = 256;
constexpr uint32_t kFlows = 2;
constexpr VEK_MULTIPLE_RX_QUEUE_CONFIGURATION kTwoQueuesPerPool = {1, 2, 0};

// The queues of one pool lie eight apart: class 2 of pool 3 is on 3 + 8 * 2 = 19. The highest
// queue is 63.
constexpr uint32_t QueueOfV128(uint32_t pool, uint32_t traffic_class) {
    return pool + kPoolsOfV128 * traffic_class;
}

// The classes share the 128 queues unequally.
constexpr uint32_t FirstTransmitQueue(uint32_t traffic_class) {
    // Classes 0 and 1 have 32 queues each, 2 and 3 have 16, and 4 to 7 have 8. They begin at 0,
    // 32, 64, 80, 96, 104, 112 and 120.
    if (traffic_class < 2) return 32 * traffic_class;
    return traffic_class < 4 ? 16 * traffic_class + 32 : 8 * traffic_class + 64;
}
constexpr uint32_t FirstReceiveQueue(uint32_t traffic_class) { return 16 * traffic_class; }

// Braces that name the first three members leave Packet and Received to their own initialisers.
// These may come up without memory, so each walk asks HasBuffers() before it starts. The walks
// take the struct by value, so it lasts no longer than the walk.
struct QUEUE_TEST {
    bool HasBuffers() const { return Packet != nullptr && Received.Bytes != nullptr; }

    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    const PACKET_BUFFER Packet{};
    RECEIVED_FRAME Received{};
};

// Other errors of Poll() do not count as a missing packet. The stop word is read after the wait,
// so a wait that was cut short is not mistaken for a loss.
bool IsMissing(QUEUE_TEST& test, uint32_t queue) {
    return test.Received.Poll(test.Adapter, test.Parameters, queue, test.Stop) ==
               TULM_PACKET_NOT_RECEIVED &&
           !IsStopped(test.Stop);
}

// Shared by the class walk and the pool walk of the V128, so the text names the arbiter for both.
VEK_STATUS FailArbiter() {
    return FailTest(TULM_PACKET_VALIDATION_FAILED,
                    "Packet was not received on expected queue in DCE arbiter test.\n");
}

// Else a port that is started again takes frames for other stations, until the next reset.
void KeepOwnAddressOnly(const TULM_ADAPTER_NODE* adapter) {
    (void)lorvex_init_rx_addrs(_VekLorvexHw(adapter->VekHandle));
}

void LeavePools(TULM_ADAPTER_NODE* adapter) {
    (void)_TulmSetupMultipleReceiveQueues(adapter, nullptr, 0, false);
    KeepOwnAddressOnly(adapter);
}

// ---- Pools and classes of the V128

VEK_STATUS TestPoolOfV128(QUEUE_TEST& test, uint32_t pool, uint32_t classes) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    uint8_t address[MAC_BYTES] = {};
    (void)_VekDeriveMacAddress(test.Adapter->MacAddress, pool, address);
    // With eight classes a pool gets 800 packets, sorted by class: the first 100 are of class 0,
    // and packet 250 is of class 2.
    for (uint32_t i = 0; i < classes * kPacketsPerQueue && !IsStopped(test.Stop); ++i) {
        const uint32_t traffic_class = i / kPacketsPerQueue;
        const uint16_t length = _TulmBuildPacketOfClass(test.Adapter, test.Parameters,
                                                        traffic_class, address, test.Packet);
        _TulmSelectTestQueue(test.Adapter, test.Parameters, true);
        (void)SendOnCurrentQueue(test.Adapter, test.Parameters, test.Packet, length);
        const uint32_t queue = QueueOfV128(pool, traffic_class);
        (void)VekSetCurrentRxQueue(handle, queue);
        // The result of sending is not looked at, so a packet that never went out is reported here
        // as missing.
        if (IsMissing(test, queue)) return FailArbiter();
    }
    return VEK_SUCCESS;
}

// Only the queues of one pool have their memory at a time.
void MoveToNextPoolOfV128(VEK_ADAPTER_HANDLE handle, uint32_t pool) {
    for (uint32_t i = 0; i < kQueuesOfPoolOfV128; ++i)
        (void)VekFreeReceiveResourcesPerQueue(handle, QueueOfV128(pool, i));
    if (pool + 1 == kPoolsOfV128) return;
    // The last queue of the pool is left current, so TestPoolOfV128() has to select the right one
    // again for each packet.
    for (uint32_t i = 0; i < kQueuesOfPoolOfV128; ++i)
        (void)VekSetCurrentRxQueue(handle, QueueOfV128(pool + 1, i));
}

VEK_STATUS TestPoolsOfV128(QUEUE_TEST test, uint32_t classes) {
    if (!test.HasBuffers()) return VEK_NOT_ENOUGH_SPACE;
    for (uint32_t pool = 0; pool < kPoolsOfV128 && !IsStopped(test.Stop); ++pool) {
        const VEK_STATUS status = TestPoolOfV128(test, pool, classes);
        if (status != VEK_SUCCESS) return status;
        MoveToNextPoolOfV128(test.Adapter->VekHandle, pool);
    }
    return VEK_SUCCESS;
}

// ---- Classes

VEK_STATUS TestClasses(QUEUE_TEST test, uint32_t classes) {
    if (!test.HasBuffers()) return VEK_NOT_ENOUGH_SPACE;
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    // The classes take turns here: with eight of them packet 10 is of class 2, and a full walk has
    // 4000 packets.
    for (uint32_t i = 0; i < classes * kArbiterPasses && !IsStopped(test.Stop); ++i) {
        const uint32_t traffic_class = i % classes;
        const uint16_t length = _TulmBuildPacketOfClass(adapter, test.Parameters, traffic_class,
                                                        adapter->MacAddress, test.Packet);
        (void)VekSetCurrentTxQueue(adapter->VekHandle, FirstTransmitQueue(traffic_class));
        const VEK_STATUS sent = SendOnCurrentQueue(adapter, test.Parameters, test.Packet, length);
        if (sent != VEK_SUCCESS)
            VekDebugPrint(TULM_TRACE_TEST_ERROR, "Unable to transmit error 0x%d.\n", sent);
        // Class 2, for example, goes out on queue 64 and must arrive on queue 32.
        const uint32_t queue = FirstReceiveQueue(traffic_class);
        (void)VekSetCurrentRxQueue(adapter->VekHandle, queue);
        if (IsMissing(test, queue)) return FailArbiter();
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Packet WAS received on expected queue in DCE arbiter test.\n");
    }
    return VEK_SUCCESS;
}

// ---- Pools with RSS

VEK_STATUS FailPool(QUEUE_TEST& test, uint32_t pass, uint32_t queue) {
    // The verdict is fixed before the neighbouring queue is looked at; a packet found there adds a
    // line to the trace and changes nothing else.
    const VEK_STATUS status =
        FailTest(TULM_PACKET_VALIDATION_FAILED,
                 "Packet was not received or bad packet on expected queue in Quvix test.\n");
    // Queue 0 has none below it, and queue - 1 would wrap round to 0xFFFFFFFF.
    if (queue != 0 &&
        test.Received.Poll(test.Adapter, test.Parameters, queue - 1, test.Stop) == VEK_SUCCESS) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Packet erroneously received in queue %d in MRQ test\n", pass);
    }
    return status;
}

VEK_STATUS TestPoolsWithRss(QUEUE_TEST test, const TULM_POOL_LAYOUT& layout) {
    if (!test.HasBuffers()) return VEK_NOT_ENOUGH_SPACE;
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    for (uint32_t i = 0; i < kPoolPasses * kFlows && !IsStopped(test.Stop); ++i) {
        // A pass sends one packet of each flow to the same address: i = 5 is pass 2, flow 1.
        const uint32_t pass = i / kFlows, flow = i % kFlows;
        const uint32_t pool = pass % layout.Addresses;
        uint8_t address[MAC_BYTES] = {};
        (void)_VekDeriveMacAddress(adapter->MacAddress, pool, address);
        const uint16_t length = _TulmBuildRssTestPacket(
            adapter, test.Parameters, TulmRssTestCases.data(), flow, address, test.Packet);
        (void)SendBuiltPacket(adapter, test.Parameters, 0, test.Packet, length);
        // If there are more addresses than pools, they begin again at pool 0: with 64 pools,
        // address 70 belongs to pool 6. The redirection table's entry for the flow's hash is then
        // added to the pool's queue, and picks one within the pool.
        const uint32_t queue =
            layout.QueueOf(pool % layout.Pools) +
            VekReadRetaEntry(adapter->VekHandle, TulmRssTestCases[flow].ExpectedHash);
        // Stricter than IsMissing(): any result but success fails here, unless the walk was
        // stopped.
        if (test.Received.Poll(adapter, test.Parameters, queue, test.Stop) != VEK_SUCCESS &&
            !IsStopped(test.Stop)) {
            return FailPool(test, pass, queue);
        }
    }
    // A stopped walk also returns success, but must not claim to have tested all queues.
    if (!IsStopped(test.Stop)) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Mutiple receive queue test passed. - All queues tested using Quvix and "
                      "RSS\n");
    }
    return VEK_SUCCESS;
}

void SetUpPoolsWithRss(TULM_ADAPTER_NODE* adapter, const TULM_POOL_LAYOUT& layout) {
    for (uint32_t i = 0; i < layout.Pools; ++i) {
        // Addresses must not be zero here, which the caller has checked. With two queues per pool
        // the queues made current are 1, 3, 5 and so on, the second of each pool; they repeat if
        // there are fewer addresses than pools.
        const uint32_t pool = i % layout.Addresses;
        (void)VekSetCurrentRxQueue(adapter->VekHandle, pool * layout.QueuesPerPool + 1);
    }
    (void)_TulmSetupMultipleReceiveQueues(adapter, nullptr, layout.Addresses, true);
}

}  // namespace

VEK_STATUS _TulmLorvexTestMultipleRxQueuesV128(TULM_ADAPTER_NODE* adapter,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(handle);
    parameters->PacketFormat = TULM_FORMAT_VLAN;
    parameters->TxQueueNumber = TULM_ALL_QUEUES;
    uint32_t classes = 0;
    VEK_STATUS status = VekSetFifoSize(handle, 1, &classes);
    (void)_TulmSetupMultipleReceiveQueues(adapter, nullptr, kPoolsOfV128, true);
    // On failure the walk is skipped, but the classes and the pools are still undone below.
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running Multiple RX queue test\n");
        (void)VekStartAdapter(handle);
        EnterLoopback(adapter, parameters, settings, stop);
        RefreshMacAddress(adapter);
        EnableUnits(adapter);
        status = TestPoolsOfV128({adapter, parameters, stop}, classes);
        (void)VekStopAdapter(handle);
    }
    (void)VekSetFifoSize(handle, 0, &classes);
    LeavePools(adapter);
    return status;
}

VEK_STATUS _TulmLorvexTestDceArbiter(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    parameters->PacketFormat = TULM_FORMAT_VLAN;
    parameters->ConfirmEveryTransmit = true;
    uint32_t classes = 0;
    VEK_STATUS status = VekSetFifoSize(handle, 1, &classes);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running DCE Arbiter test\n");
        EnterLoopback(adapter, parameters, settings, stop);
        RefreshMacAddress(adapter);
        status = TestClasses({adapter, parameters, stop}, classes);
        SwitchUnitsOff(adapter);
        (void)VekStopAdapter(handle);
    }
    (void)VekSetFifoSize(handle, 0, &classes);
    return status;
}

VEK_STATUS _TulmLorvexTestMultipleRxQueues(TULM_ADAPTER_NODE* adapter,
                                           TULM_TXRX_PARAMETERS* parameters,
                                           VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    parameters->EnableOffloads = VEK_CAPABILITY_RSS;
    // A copy, since the next call sets another configuration and this one has to come back at the
    // end.
    const VEK_MULTIPLE_RX_QUEUE_CONFIGURATION before = handle->MultipleRxQueue;
    (void)VekSetMultipleRxQueueConfiguration(handle, &kTwoQueuesPerPool);
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(handle);
    TULM_POOL_LAYOUT layout;
    layout.Addresses = VekGetReceiveAddressCount(handle);
    (void)VekGetQueueLimits(handle, &layout.Pools, &layout.QueuesPerPool, &layout.Spread);
    // Stays the result if the adapter reports no receive addresses, as there is then nothing to
    // steer packets by.
    VEK_STATUS status = TULM_UNITS_NOT_INITIALIZED;
    if (layout.Addresses != 0) {
        SetUpPoolsWithRss(adapter, layout);
        parameters->PacketFormat = TULM_FORMAT_ETHERNET;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Running Multiple RX queue support test using Quvix and RSS\n");
        (void)VekStartAdapter(handle);
        (void)VekSetChecksumOffload(handle, VEK_CAPABILITY_RSS);
        EnterLoopback(adapter, parameters, settings, stop);
        RefreshMacAddress(adapter);
        EnableUnits(adapter);
        status = TestPoolsWithRss({adapter, parameters, stop}, layout);
        SwitchUnitsOff(adapter);
        (void)VekStopAdapter(handle);
    }
    // The pools have to be gone before the offload call below, which would otherwise set up RSS
    // with them still in place.
    LeavePools(adapter);
    (void)VekSetChecksumOffload(handle, 0);  // RSS that was on is set up anew, without pools
    (void)VekSetMultipleRxQueueConfiguration(handle, &before);  // RSS has all its queues again
    return _TulmMakeStatus(status);
}

VEK_STATUS _TulmLorvexSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                        uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                        bool enable) {
    const VEK_STATUS status =
        _TulmGenericSetupQuvixForTest(adapter, addresses, pools, queues_per_pool, spread, enable);
    // Pools that are being switched on need their addresses, so this waits for the call that
    // switches them off. It does not depend on the generic result.
    if (!enable) KeepOwnAddressOnly(adapter);
    return status;
}

VEK_STATUS _TulmLorvexTestRxFilters(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = _TulmGenericTestRxFilters(adapter, stop);
    // Done after a failure too; the caller still gets the status of the generic test.
    KeepOwnAddressOnly(adapter);
    return status;
}

VEK_STATUS _TulmLorvexTestIov(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = _TulmGenericTestIov(adapter, stop);
    // Those of the virtual functions outlive them. A port that has none was not touched.
    if (VekGetNumOfSupportedVfs(adapter->VekHandle) != 0) KeepOwnAddressOnly(adapter);
    return status;
}
