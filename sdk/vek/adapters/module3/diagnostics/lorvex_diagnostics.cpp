// The diagnostics table of the 10 GbE family, its small operations and its list of tests.
// The virtual functions have the highest MAC type, so they get what the latest generation gets.
#include <numeric>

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
#include "generic/flow_filters.h"
#include "generic/ipsec.h"
#include "generic/quvix.h"
#include "generic/receive_coalescing.h"
#include "generic/rss.h"
#include "generic/sctp_crc.h"
#include "generic/time_stamps.h"
#include "generic/tunnels.h"
#include "generic/vlan.h"
#include "generic/wake_up.h"
#include "module3/diagnostics/lorvex_cable_quality.h"
#include "module3/diagnostics/lorvex_fcoe_crc.h"
#include "module3/diagnostics/lorvex_feature_setups.h"
#include "module3/diagnostics/lorvex_health_checks.h"
#include "module3/diagnostics/lorvex_interrupt_tests.h"
#include "module3/diagnostics/lorvex_loopback_tests.h"
#include "module3/diagnostics/lorvex_nvm_tests.h"
#include "module3/diagnostics/lorvex_packet_buffer_tests.h"
#include "module3/diagnostics/lorvex_queue_tests.h"
#include "module3/diagnostics/lorvex_receive_tests.h"
#include "module3/diagnostics/lorvex_register_tests.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "module3/link/lorvex_link_control.h"
#include "module3/lorvex_adapter.h"
#include "tulm/tests.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

// Places in VEK_LORVEX_STATISTICS.
constexpr uint32_t CRC_ERRORS = 0;
constexpr uint32_t ILLEGAL_BYTE_ERRORS = 1;
constexpr uint32_t ERROR_BYTES = 2;
// The first of eight neighbouring places, 5 to 12, which are added up for the IEEE statistics.
constexpr uint32_t MISSED_PACKETS = 5;  // one for each traffic class
constexpr uint32_t TRAFFIC_CLASSES = 8;
constexpr uint32_t GOOD_PACKETS_RECEIVED = 58;
constexpr uint32_t GOOD_OCTETS_TRANSMITTED = 63;
constexpr uint32_t RECEIVE_FRAGMENTS = 73;
constexpr uint32_t TOTAL_OCTETS_RECEIVED = 79;
constexpr uint32_t TOTAL_PACKETS_RECEIVED = 80;
constexpr uint32_t TOTAL_PACKETS_TRANSMITTED = 81;

constexpr uint32_t LAYER_OTHER_OPTICS = 0x20;  // the hardware code never reports it
// A mask of layer bits. FillByPhy offers the serial link's quality measurement when the module
// type shares at least one bit with it.
constexpr uint32_t kGradedSerialLinks = LORVEX_LAYER_10GBASE_KR | LORVEX_LAYER_10GBASE_LR |
                                        LAYER_OTHER_OPTICS | LORVEX_LAYER_10GBASE_SR |
                                        LORVEX_LAYER_PASSIVE_CABLE | LORVEX_LAYER_ACTIVE_CABLE;

// Points into the port's own statistics and reads no hardware. A caller that needs current numbers
// must have the statistics read first.
const uint64_t* Counters(const TULM_ADAPTER_NODE* adapter) {
    return _VekLorvexInterface(adapter->VekHandle)->Statistics.Counters;
}

const lorvex_hw& Hardware(const TULM_ADAPTER_NODE* adapter) {
    return *_VekLorvexHw(adapter->VekHandle);
}

uint32_t ModuleType(const TULM_ADAPTER_NODE* adapter) {
    // The status is ignored, so this start value is what a caller sees when the query fails
    // without storing a type.
    uint32_t type = LORVEX_LAYER_NONE;
    (void)VekGetSfpModuleType(adapter->VekHandle, &type);
    return type;
}

// ---- The list

bool HasModuleForPlug(const TULM_ADAPTER_NODE* adapter) {
    // Asked first, so that the module type is queried on fiber ports only.
    if (VekGetMediaType(adapter->VekHandle) != VEK_MEDIA_FIBER) return false;
    const uint32_t module = ModuleType(adapter);
    // Excludes the two copper modules instead of naming the accepted ones. A fiber port whose type
    // stays LORVEX_LAYER_NONE therefore still counts as able to take a plug.
    return module != LORVEX_LAYER_10GBASE_T && module != LORVEX_LAYER_1000BASE_T;
}

// Works by ranges of the MAC type, so it depends on the order of the VEK_MAC values. V344 gets
// every test here; V345 loses the five-tuple filters; V345EM_X loses the IPsec tests and LinkSec
// as well; V345EM_A also loses BCN transmit.
void ListTestsFromV129(VEK_MAC_TYPE type, TEST_LIST* list) {
    if (type < VEK_MAC_V345) list->Add({TULM_TEST_FIVE_TUPLE_FILTERS});
    list->Add({TULM_TEST_SCTP_TX_CRC});
    if (type < VEK_MAC_V345EM_A) list->Add({TULM_TEST_BCN_TX});
    list->Add({TULM_TEST_BCN_RX, TULM_TEST_RSC, TULM_TEST_FCOE});
    if (type < VEK_MAC_V345EM_X) {
        list->Add({TULM_TEST_IPSEC, TULM_TEST_IPSEC_WITH_TSO, TULM_TEST_LINKSEC});
    }
    list->Add({TULM_TEST_RSS, TULM_TEST_SCTP_RX_CRC, TULM_TEST_STRANDEL_FILTERS,
               TULM_TEST_WAKE_UP_FILTERS});
}

void ListTestsFromV345(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    list->Add({TULM_TEST_DMAC, TULM_TEST_FLASH_SECURITY, TULM_TEST_NVGRE_FILTERING,
               TULM_TEST_NVGRE_OFFLOAD, TULM_TEST_VXLAN_FILTERING, TULM_TEST_VXLAN_OFFLOAD});
    // For ports whose PHY the copper branch of ListTests does not catch, such as a V345EM_X with a
    // backplane, where the PHY test comes late in the list.
    if (_TulmLorvexHasInternalPhy(adapter)) list->Add({TULM_TEST_PHY_LOOPBACK});
}

// Adds tests in the order in which a caller will see them, and the blocks build on each other: a
// V345EM_X passes through the V129, V344 and V345 blocks before its own. A new MAC type inherits
// whatever its place in the order gives it. Listing a test does not provide its function; that is
// stored separately by the Fill functions, so a changed range here usually needs the same change
// there.
void ListTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // Settled before anything else is asked: a port with manageability on gets these two tests and
    // no others, whatever its type.
    if (VekIsManageabilityEnabled(handle) != 0) {
        return list->Add({TULM_TEST_EEPROM, TULM_TEST_REGISTERS});
    }
    const VEK_MAC_TYPE type = VekGetMacType(handle);
    if (HasFlashWindow(adapter)) list->Add({TULM_TEST_FLASH});
    list->Add({TULM_TEST_EEPROM, TULM_TEST_REGISTERS, TULM_TEST_INTERRUPT, TULM_TEST_NETWORK,
               TULM_TEST_MAC_LOOPBACK});
    // V344 and V345 qualify by type alone. Other ports need a fiber medium without a copper
    // module, or this one device identifier, so a backplane V345EM_X and a V345EM_A get no
    // external loopback.
    if (type == VEK_MAC_V344 || type == VEK_MAC_V345 || HasModuleForPlug(adapter) ||
        adapter->PciDevice.DeviceId == VEK_DEVICE_V129_K1) {
        list->Add({TULM_TEST_EXTERNAL_LOOPBACK});
    }
    // A port with a fixed link is left out here, just as _TulmLorvexInitializeFunctionTable gives
    // it no PHY functions.
    if (VekGetMediaType(handle) == VEK_MEDIA_COPPER && !Hardware(adapter).mac.fixed_link_platform) {
        list->Add({TULM_TEST_PHY_LOOPBACK});
    }
    // V128 is spared by the list alone: FillForAll stores TestFifo for it too.
    if (type != VEK_MAC_V128) list->Add({TULM_TEST_FIFO});
    list->Add({TULM_TEST_TRANSCEIVER_LOOPBACK, TULM_TEST_LINK, TULM_TEST_LOOPBACK,
               TULM_TEST_EXTENDED_LOOPBACK, TULM_TEST_TSO, TULM_TEST_TX_CHECKSUM_OFFLOAD,
               TULM_TEST_RX_CHECKSUM_OFFLOAD, TULM_TEST_VLAN, TULM_TEST_QUVIX});
    // The same bound guards TestNfsPacketType in FillByMacType; the two have to move together.
    if (type < VEK_MAC_V345) list->Add({TULM_TEST_NFS});
    list->Add(
        {TULM_TEST_DCE, TULM_TEST_RX_QUEUES, TULM_TEST_RX_FILTERS, TULM_TEST_MSIX_INTERRUPTS});
    if (type >= VEK_MAC_V129) ListTestsFromV129(type, list);
    if (type >= VEK_MAC_V344) list->Add({TULM_TEST_SHADOW_RAM});
    if (type >= VEK_MAC_V345) ListTestsFromV345(adapter, list);
    // An equality and not a range, so V345EM_A, which comes later in the order, does not inherit
    // the autoload test.
    if (type == VEK_MAC_V345EM_X) list->Add({TULM_TEST_NVM_AUTOLOAD});
    // The capability alone does not decide: one device identifier is refused even where the
    // capability is reported.
    if (VekIsCapabilitySupported(handle, VEK_CAPABILITY_TIME_SYNC) &&
        Hardware(adapter).device_id != VEK_DEVICE_V345X_P1) {
        list->Add({TULM_TEST_TIME_SYNC});
    }
}

// A list that was too short shows in the count only.
VEK_STATUS _TulmLorvexGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                        uint32_t* tests) {
    // The count comes in as the room in the caller's array and goes out as the length of the full
    // list. A caller has to compare the two before it reads the array up to the new count.
    TEST_LIST list{tests, *count};
    ListTests(adapter, &list);
    *count = list.Count;
    return VEK_SUCCESS;
}

// ---- Small operations

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmLorvexInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // A null pointer is stored as it is and the call still succeeds, so whoever uses ModuleData
    // must test it first.
    adapter->ModuleData = VekAllocate<VEK_LORVEX_STATISTICS>();
    return VEK_SUCCESS;
}

// Falls back on the transceiver when the port was opened without packets, since its PHY functions
// are then absent. Otherwise the PHY is taken only if its test is supported and the type is below
// V344: a copper V128 gets the PHY, while a V344 lists the PHY test and still gets the MAC.
VEK_STATUS _TulmLorvexSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    adapter->DefaultLoopbackMode = TULM_LOOPBACK_TRANSCEIVER;
    if ((init_flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return VEK_SUCCESS;
    const bool in_phy = TulmIsTestSupported(adapter, TULM_TEST_PHY_LOOPBACK) &&
                        VekGetMacType(adapter->VekHandle) < VEK_MAC_V344;
    adapter->DefaultLoopbackMode = in_phy ? TULM_LOOPBACK_PHY : TULM_LOOPBACK_MAC;
    return VEK_SUCCESS;
}

// Initializes the PHY before asking for its capabilities, because the answer can depend on which
// PHY is found. Both results are ignored, so a failed query that stores nothing yields settings
// without speeds and without negotiation, and the caller still sees success.
VEK_STATUS _TulmLorvexGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                             VEK_LINK_SETTINGS* settings) {
    (void)_VekLorvexInitializePhy(adapter->VekHandle);
    uint32_t speeds = 0;
    bool negotiates = false;
    (void)lorvex_get_link_capabilities(_VekLorvexHw(adapter->VekHandle), &speeds, &negotiates);
    *settings = {};
    // Set after the structure has been cleared, which would otherwise wipe it.
    settings->Size = sizeof *settings;
    // The speeds go into one of the two fields and the other stays zero. A V344 that negotiates
    // advertises 0xA8 and forces nothing; a V128 that does not negotiate forces 0x80 and
    // advertises nothing.
    settings->AutoNegEnabled = negotiates;
    (negotiates ? settings->AutoNegAdvertisedSpeedDuplex : settings->ForcedSpeedDuplex) = speeds;
    return VEK_SUCCESS;
}

// The two byte counts are as fresh as the last reading of the statistics.
VEK_STATUS _TulmLorvexGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counters(adapter)[GOOD_OCTETS_TRANSMITTED];
    return VEK_SUCCESS;
}

// Reads the place for total octets, whereas the transmit side reads the place for good octets, so
// the two counts are not of quite the same kind.
VEK_STATUS _TulmLorvexGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counters(adapter)[TOTAL_OCTETS_RECEIVED];
    return VEK_SUCCESS;
}

// Reads the statistics first, since Counters alone would return the values of an earlier reading.
// The parameters are not used and may be null.
VEK_STATUS _TulmLorvexGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                               TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    // Replaces the software count instead of adding to it.
    adapter->Statistics.PacketsSent = Counters(adapter)[TOTAL_PACKETS_TRANSMITTED];
    return VEK_SUCCESS;
}

// Reads into a record of its own and fills the caller's structure from that. PacketsExpected is
// not touched, so a value that the caller put there survives.
VEK_STATUS _TulmLorvexGetIeeeStatistics(TULM_ADAPTER_NODE* adapter,
                                        TULM_IEEE_STATISTICS* statistics) {
    auto* record = VekAllocate<VEK_LORVEX_STATISTICS>();
    if (record == nullptr) return VEK_ALLOCATION_FAILED;
    // Kept until the record has been freed. The fields below are filled whatever the status is, so
    // they count only when it reports success.
    const VEK_STATUS status = VekGetAdapterStatistics(adapter->VekHandle, record, sizeof *record);
    const uint64_t* counters = record->Counters;
    const uint64_t* missed = counters + MISSED_PACKETS;
    statistics->GoodPacketsReceived = counters[GOOD_PACKETS_RECEIVED];
    statistics->CrcErrors = counters[CRC_ERRORS];
    // The typed zero makes the sum 64 bits wide; std::accumulate adds in the type of its start
    // value, and a plain 0 would cut the counters to an int.
    statistics->MissedPackets = std::accumulate(missed, missed + TRAFFIC_CLASSES, uint64_t{0});
    // CRC errors are part of this sum as well as a field of their own, so the two must not be
    // added together.
    statistics->ReceiveErrors = counters[CRC_ERRORS] + counters[ILLEGAL_BYTE_ERRORS] +
                                counters[ERROR_BYTES] + counters[RECEIVE_FRAGMENTS];
    statistics->PacketsReceived = counters[TOTAL_PACKETS_RECEIVED];
    VekFreeMemory(record);
    return status;
}

// ---- The table

void FillForAll(TULM_DIAGNOSTICS_FUNCTION_TABLE* table) {
    table->Loopback = _TulmLorvexLoopback;
    table->TransmitAndReceiveSamePacket = _TulmGenericTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->CustomBlastTransmit = _TulmCustomBlastTransmit;
    table->GetHardwareTransmitCount = _TulmLorvexGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmLorvexInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmLorvexGetDefaultLinkSettings;
    table->GetIeeeStatistics = _TulmLorvexGetIeeeStatistics;
    table->SetDefaultLoopbackMode = _TulmLorvexSetDefaultLoopbackMode;
    table->CheckReceiveChecksumOffload = _TulmLorvexCheckReceiveChecksumOffload;
    table->CheckSctpCrcOffload = _TulmLorvexCheckSctpCrcOffload;
    table->TestIovMailbox = _TulmLorvexTestIovMailbox;
    table->TestLoopback = _TulmLorvexTestLoopback;
    table->TestMacLoopback = _TulmLorvexTestMacLoopback;
    table->TestTransceiverLoopback = _TulmLorvexTestTransceiverLoopback;
    table->TestInterrupt = _TulmLorvexTestInterrupt;
    table->TestFifo = _TulmLorvexTestFifo;
    table->TestLink = _TulmGenericTestLink;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestCustomBlastTransmit = _TulmGenericTestCustomBlastTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestEeprom = _TulmLorvexTestEeprom;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->PerformPreconfiguredLoopbackTest = _TulmLorvexPerformPreconfiguredLoopbackTest;
    table->PerformExtendedPreconfiguredLoopbackTest =
        _TulmLorvexPerformExtendedPreconfiguredLoopbackTest;
    table->TestTxChecksumOffload = _TulmGenericTestTxChecksumOffload;
    table->TestVlan = _TulmGenericTestVlan;
    table->TestRxChecksumOffload = _TulmGenericTestRxChecksumOffload;
    table->TestRxFilters = _TulmLorvexTestRxFilters;
    table->SetupQuvixForTest = _TulmLorvexSetupQuvixForTest;
    table->TestQuvix = _TulmGenericTestQuvix;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmLorvexGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmLorvexGetReceivedByteCount;
    table->GetSupportedTests = _TulmLorvexGetSupportedTests;
    table->TestExternalLoopback = _TulmLorvexTestExternalLoopback;
    table->TestFanFailure = _TulmLorvexTestFanFailure;
    table->TestMsiXInterrupts = _TulmLorvexTestMsiXInterrupts;
    table->TestMemoryShorts = _TulmLorvexTestMemoryShorts;
}

// Later blocks replace what earlier ones have stored.
void FillByMacType(VEK_MAC_TYPE type, TULM_DIAGNOSTICS_FUNCTION_TABLE* table) {
    // This branch and the one for V129 and later exclude each other, so the arbiter and
    // multiple-queue entries are stored once for each port.
    if (type < VEK_MAC_V129) {
        table->TestRegisters = _TulmLorvexTestRegistersV128;
        table->TestDceArbiter = _TulmGenericTestDceArbiter;
        table->TestMultipleRxQueues = _TulmLorvexTestMultipleRxQueuesV128;
    }
    if (type < VEK_MAC_V345) table->TestNfsPacketType = _TulmLorvexTestNfsPacketType;
    // Has no upper bound, so it also stores functions that later types do not list, such as the
    // IPsec tests for V345EM_X. Some entries are only a first choice: V345 gets the register test
    // of V129 here, then that of V344, and its generic time sync test gives way to the family's.
    if (type >= VEK_MAC_V129) {
        table->TestRegisters = _TulmLorvexTestRegistersV129;
        table->TestDceArbiter = _TulmLorvexTestDceArbiter;
        table->TestMultipleRxQueues = _TulmLorvexTestMultipleRxQueues;
        table->TestLinkSec = _TulmGenericTestLinkSec;
        table->TestIov = _TulmLorvexTestIov;
        table->TestIpSec = _TulmGenericTestIpSec;
        table->TestIpSecWithTso = _TulmGenericTestIpSecWithTso;
        table->TestTimeSync = _TulmGenericTestTimeSync;
        table->TestWakeUpFilters = TulmTestWakeUpFilters;
        table->TestSctpTxCrcOffload = _TulmGenericTestSctpTxCrcOffload;
        table->TestSctpRxCrcOffload = _TulmGenericTestSctpRxCrcOffload;
        table->TestRssOffload = _TulmGenericTestRssOffload;
        table->TestStrandelFilters = _TulmGenericTestStrandelFilters;
        table->TestEcc = _TulmLorvexTestEcc;
        table->TestBcnRx = _TulmGenericTestBcnRx;
        table->TestRscOffload = _TulmGenericTestRscOffload;
        table->TestFcoeCrcOffload = _TulmLorvexTestFcoeCrcOffload;
        table->TestFcoeTxRxFeatures = _TulmGenericTestFcoeTxRxFeatures;
        // The list says the same with a bound below V345EM_A; both include V345EM_X and exclude
        // V345EM_A.
        if (type <= VEK_MAC_V345EM_X) table->TestBcnTx = _TulmGenericTestBcnTx;
    }
    // Names the two types where ListTests uses a range from V129 to below V345. A type added
    // between them would be listed without these functions unless it is named here too.
    if (type == VEK_MAC_V129 || type == VEK_MAC_V344) {
        table->SetupFiveTupleFilters = _TulmLorvexSetupFiveTupleFilters;
        table->TestFiveTupleFilters = _TulmGenericTestFiveTupleFilters;
    }
    if (type >= VEK_MAC_V344) {
        table->TestRegisters = _TulmLorvexTestRegistersV344;
        table->TestShadowRam = _TulmLorvexTestShadowRam;
    }
    if (type >= VEK_MAC_V345) {
        table->TestTimeSync = _TulmLorvexTestTimeSync;
        table->TestNvgreFiltering = _TulmGenericTestNvgreFiltering;
        table->TestNvgreOffload = _TulmGenericTestNvgreOffload;
        table->TestVxlanFiltering = _TulmGenericTestVxlanFiltering;
        table->TestVxlanOffload = _TulmGenericTestVxlanOffload;
        table->TestDmac = _TulmLorvexTestDmac;
        table->ConfigureFiltersForTunneledPackets = _TulmLorvexConfigureFiltersForTunneledPackets;
    }
    if (type == VEK_MAC_V345EM_X) table->TestNvmAutoload = _TulmLorvexTestNvmAutoload;
}

// Chooses the functions that depend on the PHY or the module. A port that matches neither branch,
// such as one with CX4, keeps the entry it came with, which is null in a fresh table.
void FillByPhy(const TULM_ADAPTER_NODE* adapter, TULM_DIAGNOSTICS_FUNCTION_TABLE* table) {
    // The value read is of no interest, but the read must stay ahead of the questions about the
    // module and the copper PHY, which rest on the identification.
    uint16_t unused = 0;
    (void)VekReadPhyRegister16(adapter->VekHandle, 0, &unused);  // has the PHY identified
    const uint32_t module = ModuleType(adapter);
    // Comes before the look at the module, so a copper PHY gets the cable tester of its kind even
    // if the module type shares a bit with the serial links.
    if (_TulmLorvexHasCopperPhy(adapter)) {
        table->TestPhyLoopback = _TulmLorvexTestPhyLoopback;
        table->CheckOverheat = _TulmLorvexCheckOverheat;
        // Only the TNX kind has a tester of its own; any other copper PHY gets the second one.
        table->GetCableQuality = Hardware(adapter).phy.type == LORVEX_PHY_TNX
                                     ? _TulmLorvexGetCableQuality
                                     : _TulmLorvexGetCableQualityAq;
    } else if ((module & kGradedSerialLinks) != 0) {
        table->GetCableQuality = _TulmLorvexGetCableQualitySerialLink;
    }
}

}  // namespace

// Fills the table in layers: common functions, then those of the MAC type, then time sync roles
// and PHY functions. Nothing is ever cleared here, so a port that is opened again with fewer
// features depends on the table being empty beforehand.
VEK_STATUS _TulmLorvexInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = LORVEX_STATUS;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    FillForAll(table);
    FillByMacType(VekGetMacType(adapter->VekHandle), table);
    if (VekIsCapabilitySupported(adapter->VekHandle,
                                 VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_TIME_SYNC_ROLES)) {
        table->TestTimesyncMasterMode = _TulmGenericTestTimesyncMasterMode;
        table->TestTimesyncSlaveMode = _TulmGenericTestTimesyncSlaveMode;
    }
    // FillByPhy reads PHY registers, so it is kept from ports that were opened without packets and
    // from platforms with a fixed link. Those have no PHY loopback, overheat check or cable
    // tester.
    if ((adapter->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0 &&
        !Hardware(adapter).mac.fixed_link_platform) {
        FillByPhy(adapter, table);
    }
    return VEK_SUCCESS;
}
