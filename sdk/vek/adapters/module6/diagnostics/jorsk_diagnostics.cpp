// The diagnostics table of the switch's host interface, its small operations and its list of tests.
#include "adapters/family_tables.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/traffic_tests.h"
#include "families/test_list.h"
#include "generic/address_filters.h"
#include "generic/checksum_offload.h"
#include "generic/rss.h"
#include "generic/vlan.h"
#include "module6/diagnostics/jorsk_tests.h"
#include "module6/hardware/jorsk_registers.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_link.h"

namespace {

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmJorskInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<jorsk_hw_stats>();
    return VEK_SUCCESS;
}

VEK_STATUS _TulmJorskSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    adapter->DefaultLoopbackMode = TULM_LOOPBACK_SWITCH;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmJorskGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                            VEK_LINK_SETTINGS* settings) {
    (void)_VekJorskGetLinkSettings(adapter->VekHandle, settings);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmJorskGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                       uint32_t* tests) {
    TEST_LIST list{tests, *count};
    list.Add({TULM_TEST_REGISTERS, TULM_TEST_TX_CHECKSUM_OFFLOAD, TULM_TEST_RX_CHECKSUM_OFFLOAD,
              TULM_TEST_TSO, TULM_TEST_LOOPBACK, TULM_TEST_SWITCH_LOOPBACK,
              TULM_TEST_MSIX_INTERRUPTS, TULM_TEST_RSS, TULM_TEST_VLAN, TULM_TEST_PUSH_MODE,
              TULM_TEST_LINK});
    if (JorskOf(adapter->VekHandle)->Bar4Enabled == 1) list.Add({TULM_TEST_FLASH});
    *count = list.Count;
    return list.Status();
}

// Those of the direction's current queue, read anew.
const jorsk_queue_stats& FreshCounters(const TULM_ADAPTER_NODE* adapter, bool transmit) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekGetAdapterStatisticsEx(handle, transmit, !transmit);
    const uint32_t queue = transmit ? VekGetCurrentTxQueue(handle) : VekGetCurrentRxQueue(handle);
    return JorskOf(handle)->Statistics.queues[queue];
}

VEK_STATUS _TulmJorskGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = FreshCounters(adapter, true).tx_bytes.count;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmJorskGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = FreshCounters(adapter, false).rx_bytes.count;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmJorskGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters) {
    adapter->Statistics.PacketsSent = FreshCounters(adapter, true).tx_packets.count;
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmJorskInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = JORSK_CONTROL;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    table->Loopback = _TulmJorskLoopback;
    table->TransmitAndReceiveSamePacket = _TulmGenericTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->CustomBlastTransmit = _TulmCustomBlastTransmit;
    table->GetHardwareTransmitCount = _TulmJorskGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmJorskInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmJorskGetDefaultLinkSettings;
    table->CheckReceiveChecksumOffload = _TulmJorskCheckReceiveChecksumOffload;
    table->SetDefaultLoopbackMode = _TulmJorskSetDefaultLoopbackMode;
    table->TestLoopback = _TulmJorskTestLoopback;
    table->TestSwitchLoopback = _TulmJorskTestSwitchLoopback;
    table->TestRegisters = _TulmJorskTestAdapterRegisters;
    table->TestLink = _TulmGenericTestLink;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestCustomBlastTransmit = _TulmGenericTestCustomBlastTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->PerformPreconfiguredLoopbackTest = _TulmJorskPreconfiguredLoopbackTest;
    table->TestTxChecksumOffload = _TulmGenericTestTxChecksumOffload;
    table->TestVlan = _TulmGenericTestVlan;
    table->TestRxChecksumOffload = _TulmGenericTestRxChecksumOffload;
    table->TestRxFilters = _TulmGenericTestRxFilters;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmJorskGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmJorskGetReceivedByteCount;
    table->GetSupportedTests = _TulmJorskGetSupportedTests;
    table->TestRssOffload = _TulmGenericTestRssOffload;
    table->TestMsiXInterrupts = _TulmJorskTestMsiXInterrupts;
    table->TestPushMode = _TulmJorskTestPushMode;
    table->TestFlash = _TulmJorskTestFlash;
    return VEK_SUCCESS;
}
