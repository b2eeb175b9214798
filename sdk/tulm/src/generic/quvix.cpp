#include "generic/quvix.h"

#include <algorithm>

#include "generic/loopback_steps.h"
#include "packets/test_packet.h"
#include "tulm/feature_entries.h"
#include "tulm/test_support.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t kPackets = 256;

VEK_STATUS SwitchPools(TULM_ADAPTER_NODE* adapter, TULM_POOL_LAYOUT* layout, bool enable) {
    return TulmSetupQuvixForTest(adapter, &layout->Addresses, &layout->Pools,
                                 &layout->QueuesPerPool, &layout->Spread, enable);
}

void WritePoolAddresses(VEK_ADAPTER_HANDLE handle, const uint8_t* base, uint32_t count) {
    uint8_t own[MAC_BYTES] = {};
    if (base == nullptr) (void)VekReadAdapterMacAddress(handle, own);
    for (uint32_t i = 1; i < count; ++i) {
        uint8_t address[MAC_BYTES] = {};
        (void)_VekDeriveMacAddress(base != nullptr ? base : own, i, address);
        (void)VekWriteReceiveAddressEntry(handle, address, i);
    }
}

// The receive poll looks a queue's address up by the number of the queue, not of the pool.
bool MakeQueueTable(TULM_ADAPTER_NODE* adapter, const TULM_POOL_LAYOUT& layout) {
    const uint32_t rows = layout.QueueOf(layout.Pools - 1) + 1;
    adapter->ThreadQueues = VekAllocate<TULM_THREAD_QUEUE_ENTRY>(rows);
    if (adapter->ThreadQueues == nullptr) return false;
    adapter->ThreadQueueCount = rows;
    for (uint32_t pool = 0; pool < layout.Pools; ++pool) {
        (void)_VekDeriveMacAddress(adapter->MacAddress, pool,
                                   adapter->ThreadQueues[layout.QueueOf(pool)].MacAddress);
    }
    return true;
}

void FreeQueueTable(TULM_ADAPTER_NODE* adapter) {
    VekFreeMemory(adapter->ThreadQueues);
    adapter->ThreadQueues = nullptr;
    adapter->ThreadQueueCount = 0;
}

VEK_STATUS SendToPools(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                       const TULM_POOL_LAYOUT& layout, TULM_STOP_WORD* stop) {
    if (layout.Addresses == 0 || layout.Pools == 0)
        return _TulmMakeStatus(TULM_HARDWARE_CONFIGURATION_FAILED);
    if (!MakeQueueTable(adapter, layout)) return VEK_NOT_ENOUGH_SPACE;
    EnableUnits(adapter);
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;

    for (uint32_t i = 0; i < kPackets && !IsStopped(stop); ++i) {
        const uint32_t pool = i % layout.Addresses;
        uint8_t address[MAC_BYTES] = {};
        (void)_VekDeriveMacAddress(adapter->MacAddress, pool, address);
        const uint16_t length =
            _TulmBuildTestPacket(adapter, parameters, address, 0, nullptr, packet);
        (void)SendBuiltPacket(adapter, parameters, 0, packet, length);
        const uint32_t queue = layout.QueueOf(pool % layout.Pools);
        if (received.Poll(adapter, parameters, queue, stop) != VEK_SUCCESS && !IsStopped(stop)) {
            return FailTest(
                TULM_PACKET_VALIDATION_FAILED,
                "Packet was not received or bad packet on expected queue in Quvix test.\n");
        }
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Quvix support test passed.\n");
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmSetupMultipleReceiveQueues(TULM_ADAPTER_NODE* adapter, const uint8_t* base,
                                           uint32_t count, bool enable) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (enable) {
        if (VekGetReceiveAddressCount(handle) >= count) WritePoolAddresses(handle, base, count);
        SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
        TULM_POOL_LAYOUT layout;
        (void)VekGetQueueLimits(handle, &layout.Pools, &layout.QueuesPerPool, &layout.Spread);
        for (uint32_t pool = 0; pool < std::min(layout.Pools, count); ++pool)
            (void)VekSetCurrentRxQueue(handle, layout.QueueOf(pool));
    } else {
        // The ring of an only queue is no pool's, and selecting the queue would not bring it back.
        if (VekGetRxQueueCount(handle) > 1) (void)VekFreeReceiveResources(handle);
        (void)VekSetCurrentTxQueue(handle, 0);
        (void)VekSetCurrentRxQueue(handle, 0);
    }
    return VekSetQuvixMode(handle, enable);
}

VEK_STATUS _TulmGenericSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                         uint32_t* pools, uint32_t* queues_per_pool,
                                         uint8_t* spread, bool enable) {
    if (enable) *addresses = VekGetReceiveAddressCount(adapter->VekHandle);
    const VEK_STATUS status = _TulmSetupMultipleReceiveQueues(adapter, nullptr, *addresses, enable);
    if (enable && status == VEK_SUCCESS)
        (void)VekGetQueueLimits(adapter->VekHandle, pools, queues_per_pool, spread);
    return status;
}

VEK_STATUS _TulmGenericTestQuvix(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running Quvix support test\n");
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(handle);
    TULM_POOL_LAYOUT layout;
    VEK_STATUS status = SwitchPools(adapter, &layout, true);
    if (status != VEK_SUCCESS) return status;

    (void)VekStartAdapter(handle);
    EnterLoopback(adapter, parameters, settings, stop);
    RefreshMacAddress(adapter);
    status = SendToPools(adapter, parameters, layout, stop);
    SwitchUnitsOff(adapter);
    (void)VekStopAdapter(handle);
    FreeQueueTable(adapter);
    return VekFirstFailure(status, SwitchPools(adapter, &layout, false));
}
