// The diagnostics table of the 40 GbE family, its small operations and its list of tests.
#include "adapter.h"
#include "adapters/family_tables.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/time_sync.h"
#include "engine/traffic_tests.h"
#include "families/test_list.h"
#include "generic/checksum_offload.h"
#include "generic/congestion.h"
#include "generic/fcoe.h"
#include "generic/flash_security.h"
#include "generic/quvix.h"
#include "generic/rss.h"
#include "generic/sctp_crc.h"
#include "generic/tunnels.h"
#include "module5/brenq_adapter.h"
#include "module5/diagnostics/brenq_filter_tests.h"
#include "module5/diagnostics/brenq_firmware_tests.h"
#include "module5/diagnostics/brenq_interrupt_tests.h"
#include "module5/diagnostics/brenq_loopback_tests.h"
#include "module5/diagnostics/brenq_phy_tests.h"
#include "module5/diagnostics/brenq_protocol_engine_tests.h"
#include "module5/diagnostics/brenq_register_tests.h"
#include "module5/diagnostics/brenq_virtual_tests.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/traffic/brenq_statistics.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

// This is the copy of the counters in memory, indexed by the BRENQ_VSI_ constants. Nothing here
// asks the controller, so a caller that needs current numbers has to read the statistics first, as
// _TulmBrenqGetHardwareTransmitCount does.
const uint64_t* Counters(const TULM_ADAPTER_NODE* adapter) {
    return _VekBrenqInterface(adapter->VekHandle)->Statistics;
}

// Only the value 1 counts as partitioned; another nonzero value would not.
bool IsNpar(const TULM_ADAPTER_NODE* adapter) {
    return _VekBrenqHw(adapter->VekHandle)->device_capabilities.npar_enable == 1;
}

bool IsFlex10(const TULM_ADAPTER_NODE* adapter) {
    return _VekBrenqHw(adapter->VekHandle)->device_capabilities.flex10_enabled;
}

bool IsDiscrete(const TULM_ADAPTER_NODE* adapter) {
    return VekGetMacType(adapter->VekHandle) == VEK_MAC_BRENQ_DISCRETE;
}

bool IsIntegrated(const TULM_ADAPTER_NODE* adapter) {
    return VekGetMacType(adapter->VekHandle) == VEK_MAC_BRENQ_INTEGRATED;
}

// The answer decides both which tests ListPortTests adds and whether FillOwnTests sets
// TestOverheatingAlarms, so a further 25 Gb device has to be known here for the list and the table
// to agree.
bool Is25Gb(uint16_t device) {
    return device == VEK_DEVICE_R864_P1 || device == VEK_DEVICE_R864_P2;
}

// The device is looked up by its location instead of through the open handle. If the lookup fails,
// the adapter counts as one without external loopback and the test is not listed.
bool HasExternalLoopback(const TULM_ADAPTER_NODE* adapter) {
    VEK_DEVICE device{};
    return VekGetDeviceInformation(&adapter->Location, &device) == VEK_SUCCESS &&
           device.DeviceId != VEK_DEVICE_R862_T1;
}

// The answer rests on DefaultLoopbackMode, so _TulmBrenqSetDefaultLoopbackMode has to run before
// the tests are listed. Through that mode partitioned and Flex10 ports drop out too, as they loop
// in the switch.
bool HasWakeUpFilters(const TULM_ADAPTER_NODE* adapter) {
    return adapter->DefaultLoopbackMode != TULM_LOOPBACK_SWITCH && !IsIntegrated(adapter) &&
           adapter->PciDevice.DeviceId != VEK_DEVICE_R862_T2 &&
           adapter->PciDevice.SubsystemVendorId != VEK_SUBVENDOR_WITHOUT_WAKE_UP_TEST;
}

// These take the physical port, which the functions of a partitioned one share.
void ListPortTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    const uint16_t device = adapter->VekHandle->Ids.DeviceId;
    // An integrated controller loops in its switch by default, so the MAC loopback is not listed
    // for it.
    if (IsDiscrete(adapter)) list->Add({TULM_TEST_MAC_LOOPBACK});
    if (HasExternalLoopback(adapter)) list->Add({TULM_TEST_EXTERNAL_LOOPBACK});
    if (Is25Gb(device) || device == VEK_DEVICE_R862_T2) list->Add({TULM_TEST_PHY_LOOPBACK});
    // Hardware alarms are listed under the same condition by which FillOwnTests sets
    // TestOverheatingAlarms.
    if (Is25Gb(device)) list->Add({TULM_TEST_PCS_PHY_LOOPBACK, TULM_TEST_HARDWARE_ALARMS});
    list->Add({TULM_TEST_NETWORK});
}

// The calls to Add fix the order in which a caller sees the tests and runs them, and the unit
// tests compare that order exactly. A new test put in the middle therefore changes the expected
// lists.
void ListPacketTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    list->Add({TULM_TEST_SWITCH_LOOPBACK});
    // On a partitioned port a loopback or a link reset would also hit the traffic of the other
    // functions, so only the switch loopback above remains of the loopback tests.
    if (!IsNpar(adapter)) ListPortTests(adapter, list);
    if (IsDiscrete(adapter)) list->Add({TULM_TEST_RX_FILTERS});
    list->Add({TULM_TEST_TSO, TULM_TEST_TX_CHECKSUM_OFFLOAD, TULM_TEST_RX_CHECKSUM_OFFLOAD,
               TULM_TEST_RSS});
    if (HasWakeUpFilters(adapter)) list->Add({TULM_TEST_WAKE_UP_FILTERS});
    list->Add({TULM_TEST_NVGRE_FILTERING, TULM_TEST_NVGRE_OFFLOAD, TULM_TEST_VXLAN_FILTERING,
               TULM_TEST_VXLAN_OFFLOAD, TULM_TEST_PORT_VLAN, TULM_TEST_QUVIX, TULM_TEST_VLAN});
}

// Builds the list in layers: memory and registers, link, interrupt, packet tests, then the
// protocol engine. Each layer has its own condition. A partitioned discrete port, for example,
// loses the link test and the tests of ListPortTests but keeps the receive filters and the
// offloads.
void ListTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    // Without a driver, an adapter that was not opened for exclusive use gets no tests at all.
    // That is an empty list and not an error of its own.
    if (VekIsDriverlessMode() && (adapter->InitFlags & VEK_INIT_EXCLUSIVE) == 0) return;
    list->Add(
        {TULM_TEST_EEPROM, TULM_TEST_REGISTERS, TULM_TEST_FLASH_SECURITY, TULM_TEST_SHADOW_RAM});
    if (HasFlashWindow(adapter)) list->Add({TULM_TEST_FLASH});
    // The link belongs to the physical port, so a partition does not offer to test it.
    if (!IsNpar(adapter)) list->Add({TULM_TEST_LINK});
    list->Add({TULM_TEST_INTERRUPT});
    // Packet tests need the port to themselves. With Flex10, or with manageability enabled on the
    // port, the list of a discrete controller ends after the interrupt test.
    if (!IsFlex10(adapter) && VekIsManageabilityEnabled(adapter->VekHandle) == 0) {
        ListPacketTests(adapter, list);
    }
    // This stands outside the condition above, so an integrated controller offers the protocol
    // engine test even when its packet tests are left out.
    if (IsIntegrated(adapter)) list->Add({TULM_TEST_PE_BASIC});
}

// On entry `count` is the room in `tests`; on return it is the number of tests the adapter has,
// even if they did not fit. With room for 4 and 7 tests, the first 4 are stored, `count` becomes 7
// and the status is VEK_NOT_ENOUGH_SPACE, so the caller can come again with a larger array.
VEK_STATUS _TulmBrenqGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                       uint32_t* tests) {
    TEST_LIST list{tests, *count};
    ListTests(adapter, &list);
    *count = list.Count;
    return list.Status();
}

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmBrenqInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<uint64_t>(BRENQ_STATISTICS_COUNT);
    return VEK_SUCCESS;
}

// Integrated, partitioned and Flex10 ports loop in the switch, the others in the MAC.
// HasWakeUpFilters reads the result, so a change of the choice here also changes the list of
// tests.
VEK_STATUS _TulmBrenqSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    const bool through_switch = IsIntegrated(adapter) || IsNpar(adapter) || IsFlex10(adapter);
    adapter->DefaultLoopbackMode = through_switch ? TULM_LOOPBACK_SWITCH : TULM_LOOPBACK_MAC;
    return VEK_SUCCESS;
}

// Gives settings that negotiate every speed the adapter reports and wait for the link. They leave
// the loopback mode at zero, so a test that wants a loopback sets it afterwards. The status is
// success even when the speeds could not be read.
VEK_STATUS _TulmBrenqGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                            VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->AutoNegEnabled = 1;
    // Marks the forced speed as not in use, since the speed is left to negotiation.
    settings->ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED;
    settings->WaitForLink = 1;
    if (VekGetLinkCapabilities(adapter->VekHandle, &settings->AutoNegAdvertisedSpeedDuplex) !=
        VEK_SUCCESS) {
        // A failed query may already have written something to the field, so it is overwritten and
        // not just left. If the query stores 0x280 and then fails, 10 Gb is what remains.
        settings->AutoNegAdvertisedSpeedDuplex = VEK_SPEED_10G;
        VekDebugPrint(VEK_TRACE_LOOPBACK,
                      "ERROR: Could not get default AN Link Speed, set it to 10Gb.\n");
    }
    return VEK_SUCCESS;
}

// The two byte counts are as fresh as the last reading of the statistics.
VEK_STATUS _TulmBrenqGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counters(adapter)[BRENQ_VSI_TRANSMITTED_BYTES];
    return VEK_SUCCESS;
}

VEK_STATUS _TulmBrenqGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counters(adapter)[BRENQ_VSI_RECEIVED_BYTES];
    return VEK_SUCCESS;
}

// Reads the statistics from the controller before it counts, which also brings the transmitted
// byte count up to date. The arguments 1 and 0 ask for the transmit side alone; the received bytes
// stay as they were until a call with 0 and 1.
VEK_STATUS _TulmBrenqGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    // The sum relies on three packet counters standing side by side in the block, starting at this
    // index. Reordering the statistics would break it without a compile error.
    const uint64_t* packets = Counters(adapter) + BRENQ_VSI_TRANSMITTED_PACKETS;
    // The total is assigned and not added to the former one, so asking twice does not count a
    // packet twice. One unicast, one multicast and one broadcast packet give 3.
    adapter->Statistics.PacketsSent =
        packets[0] + packets[1] + packets[2];  // of each kind of address
    return VEK_SUCCESS;
}

// Sets the entries for the tests that this family does in its own way, with two generic ones among
// them. An entry in the table does not mean that the adapter offers the test: the list from
// ListTests decides that, and entries such as TestMacLoopback are set even for ports that do not
// list them.
void FillOwnTests(uint16_t device, TULM_DIAGNOSTICS_FUNCTION_TABLE* table) {
    table->Loopback = _TulmBrenqLoopback;
    table->TestLoopback = _TulmBrenqTestLoopback;
    table->TestPhyLoopback = _TulmBrenqTestPhyLoopback;
    table->TestPcsPhyLoopback = _TulmBrenqTestPcsPhyLoopback;
    table->TestMacLoopback = _TulmBrenqTestMacLoopback;
    table->TestSwitchLoopback = _TulmBrenqTestSwitchLoopback;
    table->TestTransceiverLoopback = _TulmBrenqTestTransceiverLoopback;
    table->PerformPreconfiguredLoopbackTest = _TulmBrenqPreconfiguredLoopbackTest;
    table->PerformExtendedPreconfiguredLoopbackTest = _TulmBrenqExtendedPreconfiguredLoopbackTest;
    table->TestExternalLoopback = _TulmBrenqExternalLoopbackTest;
    table->TestRegisters = _TulmBrenqTestRegisters;
    table->TestEeprom = _TulmBrenqTestEeprom;
    table->TestShadowRam = _TulmBrenqTestShadowRam;
    table->TestInterrupt = _TulmBrenqTestAdapterInterrupt;
    table->TestMsiXInterrupts = _TulmBrenqTestAdapterMsiXInterrupts;
    table->TestIov = _TulmBrenqTestIov;
    table->TestWakeUpFilters = _TulmBrenqTestWakeUpFilters;
    table->TestPortVlan = _TulmBrenqTestPortVlan;
    table->TestMultipleRxQueues = _TulmBrenqTestMultipleRxQueues;
    table->SetupQuvixForTest = _TulmBrenqSetupQuvixForTest;
    table->TestQuvix = _TulmGenericTestQuvix;
    table->TestDceArbiter = _TulmGenericTestDceArbiter;
    table->ConfigureFiltersForTunneledPackets = _TulmBrenqConfigureFiltersForTunneledPackets;
    table->ConfigureFiltersForTunneledPacketsEx = _TulmBrenqConfigureFiltersForTunneledPacketsEx;
    table->CheckReceiveChecksumOffload = _TulmBrenqCheckReceiveChecksumOffload;
    table->CheckSctpCrcOffload = _TulmBrenqCheckSctpCrcOffload;
    // For other devices the entry keeps the value it had before this call.
    if (device == VEK_DEVICE_R862_T1 || device == VEK_DEVICE_R862_T2) {
        table->GetCableQuality = _TulmBrenqGetCableQualityAq;
    }
    if (Is25Gb(device)) table->TestOverheatingAlarms = _TulmBrenqTestOverheatingAlarms;
}

}  // namespace

// Connects the family to the shared engine, which reaches the functions of this file through
// adapter->Functions. The handle must already be open, because the device ID decides some of the
// entries.
VEK_STATUS _TulmBrenqInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = BRENQ_DEVICE_STATUS;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    FillOwnTests(adapter->VekHandle->Ids.DeviceId, table);
    table->TransmitAndReceiveSamePacket = _TulmGenericTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->CustomBlastTransmit = _TulmCustomBlastTransmit;
    table->GetHardwareTransmitCount = _TulmBrenqGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmBrenqInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmBrenqGetDefaultLinkSettings;
    table->SetDefaultLoopbackMode = _TulmBrenqSetDefaultLoopbackMode;
    table->TestLink = _TulmGenericTestLink;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestCustomBlastTransmit = _TulmGenericTestCustomBlastTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestTimesyncMasterMode = _TulmGenericTestTimesyncMasterMode;
    table->TestTimesyncSlaveMode = _TulmGenericTestTimesyncSlaveMode;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->TestTxChecksumOffload = _TulmGenericTestTxChecksumOffload;
    // This is the generic VLAN test inside a wrapper that switches the caller's VLAN filter off
    // meanwhile. Entering the generic one directly would lose that.
    table->TestVlan = _TulmBrenqTestVlan;
    table->TestRxChecksumOffload = _TulmGenericTestRxChecksumOffload;
    table->TestSctpTxCrcOffload = _TulmGenericTestSctpTxCrcOffload;
    table->TestSctpRxCrcOffload = _TulmGenericTestSctpRxCrcOffload;
    // Also a wrapper: after the generic test it removes the address filters from the firmware.
    table->TestRxFilters = _TulmBrenqTestRxFilters;
    table->TestRssOffload = _TulmGenericTestRssOffload;
    table->TestFcoeTxRxFeatures = _TulmGenericTestFcoeTxRxFeatures;
    table->TestNvgreFiltering = _TulmGenericTestNvgreFiltering;
    table->TestNvgreOffload = _TulmGenericTestNvgreOffload;
    table->TestVxlanFiltering = _TulmGenericTestVxlanFiltering;
    table->TestVxlanOffload = _TulmGenericTestVxlanOffload;
    table->TestFlashSecurity = TulmGenericTestFlashSecurity;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmBrenqGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmBrenqGetReceivedByteCount;
    table->TestPeBasic = _TulmBrenqPreconfiguredPeBasicTest;
    table->TestIwarpLoopback = _TulmBrenqPreconfiguredIwarpLoopbackTest;
    table->GetSupportedTests = _TulmBrenqGetSupportedTests;
    return VEK_SUCCESS;
}
