// The diagnostics table of the 1 GbE family, and its small operations.
#include "module0/diagnostics/k30x_diagnostics.h"

#include "adapters/family_tables.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/time_sync.h"
#include "engine/traffic_tests.h"
#include "families/yal_cable.h"
#include "generic/address_filters.h"
#include "generic/checksum_offload.h"
#include "generic/congestion.h"
#include "generic/eee.h"
#include "generic/flash_security.h"
#include "generic/flow_filters.h"
#include "generic/ipsec.h"
#include "generic/quvix.h"
#include "generic/rss.h"
#include "generic/sctp_crc.h"
#include "generic/time_stamps.h"
#include "generic/vlan.h"
#include "generic/wake_up.h"
#include "module0/diagnostics/k30x_cable_quality.h"
#include "module0/diagnostics/k30x_circuit_breaker.h"
#include "module0/diagnostics/k30x_firmware_tests.h"
#include "module0/diagnostics/k30x_health_checks.h"
#include "module0/diagnostics/k30x_interrupt_tests.h"
#include "module0/diagnostics/k30x_loopback_tests.h"
#include "module0/diagnostics/k30x_nvm_tests.h"
#include "module0/diagnostics/k30x_offload_checks.h"
#include "module0/diagnostics/k30x_pulse_tdr.h"
#include "module0/diagnostics/k30x_qav_tests.h"
#include "module0/diagnostics/k30x_register_tests.h"
#include "module0/diagnostics/k30x_tdr_verdicts.h"
#include "module0/diagnostics/k30x_test_list.h"
#include "module0/hardware/common/dovra_registers.h"
#include "module0/link/k30x_link_modes.h"
#include "module0/phy/k30x_phy.h"
#include "module0/traffic/k30x_statistics.h"
#include "tulm/tests.h"
#include "vek/device.h"
#include "vek/link.h"

namespace {

using TABLE = TULM_DIAGNOSTICS_FUNCTION_TABLE;

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmK30xInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<VEK_K30X_STATISTICS>();
    return VEK_SUCCESS;
}

uint32_t LoopbackOfPort(TULM_ADAPTER_NODE* adapter) {
    const bool copper = K30xIsCopper(adapter);
    if (!TulmIsTestSupported(adapter, TULM_TEST_PHY_LOOPBACK)) return TULM_LOOPBACK_MAC;
    if (copper) {
        return VekGetLinkMode(adapter->VekHandle) == K30X_LINK_MODE_SGMII ? TULM_LOOPBACK_MAC
                                                                          : TULM_LOOPBACK_PHY;
    }
    return K30xIsOneOf(K30xIndexOf(adapter), K30X_K304, K30X_K305) ? TULM_LOOPBACK_PHY
                                                                   : TULM_LOOPBACK_TRANSCEIVER;
}

VEK_STATUS _TulmK30xSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    uint32_t mode = TULM_LOOPBACK_PHY;
    if ((init_flags & VEK_INIT_TRANSMIT_RECEIVE) != 0) mode = LoopbackOfPort(adapter);
    if (_VekK30xHw(adapter->VekHandle)->mac.special_device) mode = TULM_LOOPBACK_PHY;
    if (K30xIsZwb(K30xIndexOf(adapter))) mode = TULM_LOOPBACK_MAC;
    adapter->DefaultLoopbackMode = mode;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                           VEK_LINK_SETTINGS* settings) {
    settings->AutoNegEnabled = 1;
    settings->AutoNegAdvertisedSpeedDuplex =
        VEK_SPEED_10M_HALF | VEK_SPEED_10M | VEK_SPEED_100M_HALF | VEK_SPEED_100M | VEK_SPEED_1G;
    settings->AutoNegAdvertisedFlowControl = 1;
    settings->ForcedSpeedDuplex = 0;
    settings->LoopbackMode = TULM_LOOPBACK_NONE;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xGetIeeeStatistics(TULM_ADAPTER_NODE* adapter,
                                      TULM_IEEE_STATISTICS* statistics) {
    auto* record = static_cast<VEK_K30X_STATISTICS*>(adapter->ModuleData);
    if (record == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = VekGetAdapterStatistics(adapter->VekHandle, record, sizeof *record);
    statistics->GoodPacketsReceived = record->Counters[K30X_GOOD_FRAMES_RECEIVED];
    statistics->CrcErrors = record->Counters[K30X_CRC_ERRORS];
    statistics->MissedPackets = record->Counters[K30X_MISSED_FRAMES];
    return status;
}

// As fresh as the last reading of the statistics.
VEK_STATUS GetTotal(const TULM_ADAPTER_NODE* adapter, uint8_t counter, uint64_t* total) {
    const auto* area =
        static_cast<VEK_K30X_ADAPTER_INTERFACE*>(VekGetModulePrivateData(adapter->VekHandle));
    if (area == nullptr) return VEK_INVALID_PARAMETER;
    *total = area->Statistics.Counters[counter];
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    return GetTotal(adapter, K30X_ALL_BYTES_SENT, bytes);
}

VEK_STATUS _TulmK30xGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    return GetTotal(adapter, K30X_ALL_BYTES_RECEIVED, bytes);
}

VEK_STATUS _TulmK30xGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    adapter->Statistics.PacketsSent =
        _VekK30xInterface(adapter->VekHandle)->Statistics.Counters[K30X_ALL_FRAMES_SENT];
    return VEK_SUCCESS;
}

void FillSmallOperations(TABLE* table) {
    table->GetHardwareTransmitCount = _TulmK30xGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmK30xInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmK30xGetDefaultLinkSettings;
    table->GetIeeeStatistics = _TulmK30xGetIeeeStatistics;
    table->SetDefaultLoopbackMode = _TulmK30xSetDefaultLoopbackMode;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmK30xGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmK30xGetReceivedByteCount;
    table->GetSupportedTests = _TulmK30xGetSupportedTests;
}

void FillPacketTests(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    table->TransmitAndReceiveSamePacket = _TulmGenericTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    if (VekIsCapabilitySupported(handle,
                                 VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_TIME_SYNC_ROLES)) {
        table->TestTimesyncMasterMode = _TulmGenericTestTimesyncMasterMode;
        table->TestTimesyncSlaveMode = _TulmGenericTestTimesyncSlaveMode;
    }
}

void FillLoopbackTests(VEK_MAC_TYPE index, bool copper, TABLE* table) {
    table->Loopback = _TulmK30xLoopback;
    table->SetupExternalLoopback = _TulmK30xSetupExternalLoopback;
    table->TestLoopback = _TulmK30xTestLoopback;
    table->TestPhyLoopback = _TulmK30xTestPhyLoopback;
    if (index != K30X_K304) table->TestMacLoopback = _TulmK30xTestMacLoopback;
    if (!copper) {
        table->TestTransceiverLoopback =
            index == K30X_K305 ? _TulmK30xTestPhyLoopback : _TulmK30xTestTransceiverLoopback;
    }
    table->PerformPreconfiguredLoopbackTest = _TulmK30xPreconfiguredLoopbackTest;
    table->PerformExtendedPreconfiguredLoopbackTest = _TulmK30xExtendedPreconfiguredLoopbackTest;
    table->TestExternalLoopback = _TulmK30xTestExternalLoopback;
}

void FillOffloadAndFilterTests(VEK_MAC_TYPE index, TABLE* table) {
    table->TestTxChecksumOffload = _TulmGenericTestTxChecksumOffload;
    table->TestRxChecksumOffload = _TulmGenericTestRxChecksumOffload;
    table->TestLinkSec = _TulmGenericTestLinkSec;
    table->TestIpSec = _TulmGenericTestIpSec;
    table->TestIpSecWithTso = _TulmGenericTestIpSecWithTso;
    table->TestTimeSync = _TulmGenericTestTimeSync;
    table->TestRxFilters = _TulmGenericTestRxFilters;
    table->SetupQuvixForTest = _TulmK30xSetupQuvixForTest;
    if (index <= K30X_K476) table->TestQuvix = _TulmGenericTestQuvix;
    table->TestDceArbiter = _TulmGenericTestDceArbiter;
    table->TestBcnRx = _TulmGenericTestBcnRx;
    table->TestBcnTx = _TulmGenericTestBcnTx;
    if (index >= K30X_K475) table->TestEee = TulmGenericTestEee;
    if (index >= K30X_K361) {
        table->TestVlan =
            K30xIsChipset(index) ? _TulmGenericTestVlanStripping : _TulmGenericTestVlan;
    }
    if (index < K30X_K330) return;
    table->TestWakeUpFilters = TulmTestWakeUpFilters;
    table->TestSctpTxCrcOffload = _TulmGenericTestSctpTxCrcOffload;
    table->TestSctpRxCrcOffload = _TulmGenericTestSctpRxCrcOffload;
    table->TestRssOffload = _TulmGenericTestRssOffload;
}

void FillHardwareTests(const TULM_ADAPTER_NODE* adapter, TABLE* table) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    table->TestRegisters = index >= K30X_K365 ? _TulmK365TestRegisters : _TulmK30xTestRegisters;
    table->TestInterrupt = _TulmK30xTestInterrupt;
    table->TestMsiXInterrupts = _TulmK30xTestMsiXInterrupts;
    if (_TulmK30xHasEepromTest(adapter)) table->TestEeprom = _TulmK30xTestEeprom;
    if (index == K30X_K461) table->TestShadowRam = _TulmK461TestShadowRam;
    if (K30xIsChipset(index) || index >= K30X_K365)
        table->TestCircuitBreaker = _TulmK30xTestCircuitBreaker;
    table->TestFifo = _TulmGenericTestFifo;
    table->TestLink = _TulmGenericTestLink;
    if (index == K30X_K461) table->TestFlashSecurity = TulmGenericTestFlashSecurity;
}

TULM_K30X_CABLE_TEST* CableTestOf(VEK_MAC_TYPE index, dovra_phy_type phy) {
    if (index >= K30X_K476) return _TulmM88GetCableQuality;
    if (phy == dovra_phy_ovq2 || phy == dovra_phy_ovq3) return _TulmK30xDrumovGetCableQuality;
    if (K30xIsOneOf(index, K30X_K300, K30X_K305, K30X_K363)) return _TulmM88GetCableQuality;
    if (phy == dovra_phy_K273) return _TulmK273GetCableQuality;
    if (phy == dovra_phy_qnl) return _TulmK30x88EC022GetCableQuality;
    if (phy >= dovra_phy_K367 && phy <= dovra_phy_K330) return _TulmPymLsiGetCableQuality;
    if (phy == dovra_phy_K368) return _TulmPymAthGetCableQuality;
    return phy == dovra_phy_yal ? _TulmYalGetCableQuality : nullptr;
}

void FillCableTests(VEK_MAC_TYPE index, dovra_phy_type phy, TABLE* table) {
    TULM_K30X_CABLE_TEST* const test = CableTestOf(index, phy);
    if (test == nullptr) return;
    table->GetCableQuality = test;
    table->TestTdr = _TulmK30xTdrTest;
    if (test == _TulmM88GetCableQuality && index < K30X_K476) table->TestTdr = _TulmM88TdrTest;
    if (test == _TulmYalGetCableQuality) table->TestTdr = _TulmYalTestTdr;
}

void FillHealthChecks(const TULM_ADAPTER_NODE* adapter, bool copper, TABLE* table) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    const dovra_phy_type phy = K30xPhyTypeOf(adapter);
    table->TestIovMailbox = _TulmK30xTestIovMailbox;
    table->TestFirmwareInterface = _TulmK30xTestFirmwareInterface;
    table->TestKxb = _TulmK30xTestKxb;
    table->GetKxbStatus = _TulmK30xGetKxbStatus;
    if (phy == dovra_phy_qnl || (copper && (phy == dovra_phy_ovq2 || phy == dovra_phy_ovq3))) {
        table->TestPhyPowerDown = _TulmK30xTestPhyPowerDown;
        table->TestLinkDisconnect = _TulmK30xTestLinkDisconnect;
    }
    if (K30xIsOneOf(index, K30X_K475, K30X_K476)) {
        table->TestOverheatingAlarms = _TulmK30xTestOverheatingAlarms;
    }
    if (index == K30X_K461) table->TestDmac = _TulmK461TestDmac;
    if (index == K30X_K461) table->TestQav = _TulmK461QavTestsEngine;
}

void FillOffloadChecks(VEK_MAC_TYPE index, TABLE* table) {
    table->CheckReceiveChecksumOffload = _TulmK30xCheckReceiveChecksumOffload;
    if (index >= K30X_K330) table->CheckSctpCrcOffload = _TulmK30xCheckSctpCrcOffload;
    if (K30xIsOneOf(index, K30X_K330, K30X_K475)) {
        table->SetupFiveTupleFilters = _TulmK30xSetupFiveTupleFilters;
        table->TestFiveTupleFilters = _TulmGenericTestFiveTupleFilters;
    }
}

// Only an adapter that is open for traffic is asked; any other counts as not copper.
bool FindsCopper(const TULM_ADAPTER_NODE* adapter) {
    if ((adapter->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return false;
    (void)_VekK30xInitPhyParamsIfNeeded(adapter->VekHandle);
    return K30xIsCopper(adapter);
}

}  // namespace

VEK_STATUS _TulmK30xInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = DOVRA_STATUS;
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    const bool copper = FindsCopper(adapter);
    TABLE* table = &adapter->Functions;
    FillSmallOperations(table);
    FillHealthChecks(adapter, copper, table);
    FillOffloadChecks(index, table);
    FillPacketTests(adapter->VekHandle, table);
    FillLoopbackTests(index, copper, table);
    FillOffloadAndFilterTests(index, table);
    if (copper) FillCableTests(index, K30xPhyTypeOf(adapter), table);
    FillHardwareTests(adapter, table);
    return VEK_SUCCESS;
}
