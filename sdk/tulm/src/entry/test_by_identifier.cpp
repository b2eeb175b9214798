// Tests by identifier: their names, which of them an adapter supports, and running one.
#include <algorithm>
#include <cstring>

#include "engine/engine.h"
#include "entry/test_frame.h"
#include "tulm/feature_entries.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint32_t kDefaultProgressIntervalMs = 500;

template <typename T>
struct TEST_ROW {
    TULM_TEST_ID Test;
    T* Entry;
};

template <typename T, size_t N>
T* Find(const TEST_ROW<T> (&rows)[N], uint64_t test) {
    for (const TEST_ROW<T>& row : rows) {
        if (row.Test == test) return row.Entry;
    }
    return nullptr;
}

constexpr TEST_ROW<const char> TULM_TEST_NAME_TABLE[] = {
    {TULM_TEST_EEPROM, "EEPROM"},
    {TULM_TEST_FIFO, "FIFO"},
    {TULM_TEST_REGISTERS, "Register"},
    {TULM_TEST_INTERRUPT, "Interrupt"},
    {TULM_TEST_MAC_LOOPBACK, "MAC Loopback"},
    {TULM_TEST_PHY_LOOPBACK, "PHY Loopback"},
    {TULM_TEST_TRANSCEIVER_LOOPBACK, "Tranceiver Loopback"},
    {TULM_TEST_EXTERNAL_LOOPBACK, "External Loopback"},
    {TULM_TEST_LINK, "Link"},
    {TULM_TEST_NETWORK, "Network"},
    {TULM_TEST_TDR, "TDR"},
    {TULM_TEST_IP_SECURITY, "IPSecurity"},
    {TULM_TEST_MODEM, "Modem"},
    {TULM_TEST_KXB, "Tavro(R) KXB"},
    {TULM_TEST_LOOPBACK, "Loopback"},
    {TULM_TEST_EXTENDED_LOOPBACK, "Extended Loopback"},
    {TULM_TEST_TSO, "TSO"},
    {TULM_TEST_TX_CHECKSUM_OFFLOAD, "TX Checksum Offload"},
    {TULM_TEST_RX_CHECKSUM_OFFLOAD, "RX Checksum Offload"},
    {TULM_TEST_VLAN, "VLAN"},
    {TULM_TEST_QUVIX, "Quvix"},
    {TULM_TEST_NFS, "NFS"},
    {TULM_TEST_DCE, "DCE"},
    {TULM_TEST_RX_QUEUES, "Rx Queues"},
    {TULM_TEST_LINKSEC, "LinkSec"},
    {TULM_TEST_RX_FILTERS, "RX Filters"},
    {TULM_TEST_IPSEC, "IPSec"},
    {TULM_TEST_IPSEC_WITH_TSO, "IPSec w/ TSO"},
    {TULM_TEST_TIME_SYNC, "Time Sync"},
    {TULM_TEST_RX_FILTERS, "Rx Filters"},  // a look-up finds the row above first
    {TULM_TEST_FIVE_TUPLE_FILTERS, "5 tuple filter Offload"},
    {TULM_TEST_SCTP_TX_CRC, "SCTP Crc Offload"},
    {TULM_TEST_BCN_TX, "BCN CM Tag Offload"},
    {TULM_TEST_BCN_RX_SHORT, "Short BCN Rx Filters"},
    {TULM_TEST_BCN_RX, "BCN RX Filter"},
    {TULM_TEST_RSC, "RSC Offload"},
    {TULM_TEST_IOV, "IOV"},
    {TULM_TEST_FCOE, "FCoE Tx/Rx Features"},
    {TULM_TEST_SCTP_RX_CRC, "SCTP Rx CRC Offload"},
    {TULM_TEST_RSS, "RSS Offload"},
    {TULM_TEST_PHY_POWER_DOWN, "PHY Power Down"},
    {TULM_TEST_LINK_DISCONNECT, "PHY Link Disconnect"},
    {TULM_TEST_MSIX_INTERRUPTS, "MSIX Interrupts"},
    {TULM_TEST_STRANDEL_FILTERS, "Strandel filter Offload"},
    {TULM_TEST_WAKE_UP_FILTERS, "Wake Up Filters"},
    {TULM_TEST_HARDWARE_ALARMS, "HW Alarms"},
    {TULM_TEST_EEE, "EEE"},
    {TULM_TEST_FLASH_SECURITY, "NVM Security"},
    {TULM_TEST_SWITCH_LOOPBACK, "Switch Loopback"},
    {TULM_TEST_NVGRE_FILTERING, "NVGRE Filtering"},
    {TULM_TEST_NVGRE_OFFLOAD, "NVGRE Offload"},
    {TULM_TEST_VXLAN_FILTERING, "VXLAN Filtering"},
    {TULM_TEST_VXLAN_OFFLOAD, "VXLAN Offload"},
    {TULM_TEST_PUSH_MODE, "Push Mode TX"},
    {TULM_TEST_NVM_AUTOLOAD, "NVM Autoload"},
    {TULM_TEST_PCS_PHY_LOOPBACK, "PCS PHY Loopback"},
};

// The entry points by what they take beside the adapter: nothing, ...
constexpr TEST_ROW<TULM_ADAPTER_OPERATION> kPlainTests[] = {
    {TULM_TEST_EEPROM, TulmTestEeprom},
    {TULM_TEST_INTERRUPT, TulmTestInterrupt},
    {TULM_TEST_KXB, TulmTestKxb},
    {TULM_TEST_PHY_POWER_DOWN, TulmTestPhyPowerDown},
    {TULM_TEST_MSIX_INTERRUPTS, TulmTestMsiXInterrupts},
    {TULM_TEST_HARDWARE_ALARMS, TulmTestHardwareAlarms},
    {TULM_TEST_SHADOW_RAM, TulmTestShadowRam},
    {TULM_TEST_DMAC, TulmTestDmac},
    {TULM_TEST_FLASH_SECURITY, TulmTestFlashSecurity},
    {TULM_TEST_PE_BASIC, TulmTestPeBasic},
    {TULM_TEST_FLASH, TulmTestFlash},
};

// ... the stop word, ...
constexpr TEST_ROW<TULM_HARDWARE_TEST> kStoppableTests[] = {
    {TULM_TEST_FIFO, TulmTestFifo},
    {TULM_TEST_MAC_LOOPBACK, TulmTestPreconfiguredMacLoopback},
    {TULM_TEST_PHY_LOOPBACK, TulmTestPreconfiguredPhyLoopback},
    {TULM_TEST_LINK, TulmTestLink},
    {TULM_TEST_MODEM, TulmTestModem},
    {TULM_TEST_LOOPBACK, TulmTestPreconfiguredLoopback},
    {TULM_TEST_EXTENDED_LOOPBACK, TulmTestExtendedLoopback},
    {TULM_TEST_RX_FILTERS, TulmTestRxFilters},
    {TULM_TEST_IOV, TulmTestIov},
    {TULM_TEST_WAKE_UP_FILTERS, TulmRunWakeUpFilterTest},
    {TULM_TEST_SWITCH_LOOPBACK, TulmTestPreconfiguredSwitchLoopback},
    {TULM_TEST_PUSH_MODE, TulmTestPushMode},
    {TULM_TEST_NVM_AUTOLOAD, TulmTestNvmAutoload},
    {TULM_TEST_PCS_PHY_LOOPBACK, TulmTestPreconfiguredPcsPhyLoopback},
};

// ... and link settings as well, of which they get none.
constexpr TEST_ROW<TULM_LINK_TEST> kLinkTests[] = {
    {TULM_TEST_TX_CHECKSUM_OFFLOAD, TulmTestTxChecksumOffload},
    {TULM_TEST_RX_CHECKSUM_OFFLOAD, TulmTestRxChecksumOffload},
    {TULM_TEST_VLAN, TulmTestVlan},
    {TULM_TEST_QUVIX, TulmTestQuvix},
    {TULM_TEST_NFS, TulmTestNfsPacketType},
    {TULM_TEST_DCE, TulmTestDceArbiter},
    {TULM_TEST_RX_QUEUES, TulmTestMultipleRxQueues},
    {TULM_TEST_LINKSEC, TulmTestLinkSec},
    {TULM_TEST_IPSEC, TulmTestIpSec},
    {TULM_TEST_IPSEC_WITH_TSO, TulmTestIpSecWithTso},
    {TULM_TEST_TIME_SYNC, TulmTestTimeSync},
    {TULM_TEST_FIVE_TUPLE_FILTERS, TulmTestFiveTupleFilters},
    {TULM_TEST_SCTP_TX_CRC, TulmTestSctpTxCrcOffload},
    {TULM_TEST_BCN_TX, TulmTestBcnTx},
    {TULM_TEST_RSC, TulmTestRscOffload},
    {TULM_TEST_FCOE, TulmTestFcoeTxRxFeatures},
    {TULM_TEST_SCTP_RX_CRC, TulmTestSctpRxCrcOffload},
    {TULM_TEST_RSS, TulmTestRssOffload},
    {TULM_TEST_STRANDEL_FILTERS, TulmTestStrandelFilters},
    {TULM_TEST_EEE, TulmTestEee},
    {TULM_TEST_QAV_ONE_QUEUE, TulmTestQavOneQueue},
    {TULM_TEST_QAV_TWO_QUEUES, TulmTestQavTwoQueues},
    {TULM_TEST_QAV_MIXED_QUEUES, TulmTestQavMixedQueues},
    {TULM_TEST_QAV_CONSTANT_INTERVAL, TulmTestQavConstantInterval},
    {TULM_TEST_NVGRE_FILTERING, TulmTestNvgreFiltering},
    {TULM_TEST_NVGRE_OFFLOAD, TulmTestNvgreOffload},
    {TULM_TEST_VXLAN_FILTERING, TulmTestVxlanFiltering},
    {TULM_TEST_VXLAN_OFFLOAD, TulmTestVxlanOffload},
    {TULM_TEST_PORT_VLAN, TulmTestPortVlan},
};

VEK_STATUS RunExternalLoopback(TULM_ADAPTER_NODE* adapter, const void* counts, char* text,
                               TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    if (counts == nullptr) return _TulmMakeStatus(TULM_LOOPBACK_FAILED);
    const SAVED_DESCRIPTION description(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    char own[TULM_TEST_TEXT_SIZE] = "";
    return CallTest(adapter, &SLOTS::TestExternalLoopback,
                    static_cast<const TULM_EXTERNAL_LOOPBACK_COUNTS*>(counts), GivenOr(text, own),
                    stop);
}

VEK_STATUS RunNetworkTest(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS settings,
                          const void* speeds, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    KeepFlowControl(adapter, &settings);  // these settings stay
    if (speeds != nullptr) {
        std::memcpy(&settings.AutoNegAdvertisedSpeedDuplex, speeds, sizeof(uint32_t));
        settings.AutoNegEnabled = 1;
    }
    return TulmTestNetwork(adapter, &settings, stop);
}

VEK_STATUS RunEntryPoint(TULM_ADAPTER_NODE* adapter, uint64_t test,
                         const VEK_LINK_SETTINGS& defaults, TULM_STOP_WORD* stop,
                         const void* record, char* text) {
    if (auto* run = Find(kPlainTests, test)) return run(adapter);
    if (auto* run = Find(kStoppableTests, test)) return run(adapter, stop);
    if (auto* run = Find(kLinkTests, test)) return run(adapter, nullptr, stop);
    switch (test) {
        case TULM_TEST_REGISTERS:
            return TulmTestRegisters(adapter, nullptr, stop);
        case TULM_TEST_EXTERNAL_LOOPBACK:
            return RunExternalLoopback(adapter, record, text, stop);
        case TULM_TEST_NETWORK:
            return RunNetworkTest(adapter, defaults, record, stop);
        case TULM_TEST_TDR:
            return TulmTestTdr(adapter, text, stop);
        case TULM_TEST_IP_SECURITY:
            return TulmTestIpSecurity(adapter, record, stop);
        case TULM_TEST_TSO:
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Calling Preconfigured Tso Test\n");
            return TulmTestTso(adapter, stop);
        case TULM_TEST_BCN_RX_SHORT:
            return TulmTestBcnRx(adapter, nullptr, TULM_BCN_ONE_FILTER, stop);
        case TULM_TEST_BCN_RX:
            return TulmTestBcnRx(adapter, nullptr, TULM_BCN_ALL_FILTERS, stop);
        case TULM_TEST_LINK_DISCONNECT:
            return TulmTestLinkDisconnect(adapter, true);
        default:
            return VEK_NOT_IMPLEMENTED;
    }
}

// The others get their progress calls from a timer.
bool CallsProgressItself(uint64_t test) {
    return test == TULM_TEST_MAC_LOOPBACK || test == TULM_TEST_PHY_LOOPBACK ||
           test == TULM_TEST_NETWORK || test == TULM_TEST_PCS_PHY_LOOPBACK;
}

// The progress calls for the time of one test. Where they cannot be had, the test runs without.
struct PROGRESS_CALLS {
    PROGRESS_CALLS(TULM_ADAPTER_NODE* adapter, TULM_PROGRESS_CALLBACK* progress, uint32_t interval,
                   uint64_t test)
        : Adapter(adapter) {
        if (progress == nullptr) return;
        Interval = interval != 0 ? interval : kDefaultProgressIntervalMs;
        if (CallsProgressItself(test)) {
            HasCallback =
                TulmRegisterProgressCallback(adapter, progress, Interval, adapter) == VEK_SUCCESS;
        } else {
            HasTimer =
                VekRegisterTimerCallback(progress, &Interval, adapter, &Timer) == VEK_SUCCESS;
        }
    }
    ~PROGRESS_CALLS() {
        if (HasCallback) (void)TulmUnregisterProgressCallback(Adapter);
        if (HasTimer) (void)VekUnregisterTimerCallback(Timer);
        if (Interval != 0) VekDelayMilliseconds(Interval);  // a last call may still be under way
    }
    PROGRESS_CALLS(const PROGRESS_CALLS&) = delete;

    TULM_ADAPTER_NODE* const Adapter;
    uint32_t Interval = 0;
    uint32_t Timer = 0;
    bool HasCallback = false;
    bool HasTimer = false;
};

bool IsMacOrPhyLoopback(uint32_t test) {
    return test == TULM_TEST_MAC_LOOPBACK || test == TULM_TEST_PHY_LOOPBACK;
}

}  // namespace

VEK_STATUS TulmPerformDiagnosticTest(TULM_ADAPTER_NODE* adapter, TULM_PROGRESS_CALLBACK* progress,
                                     uint32_t interval, uint64_t test, TULM_STOP_WORD* stop,
                                     const void* record, char* text) {
    VekTraceEntry();
    VEK_LINK_SETTINGS defaults{};
    (void)_TulmGetTestLinkSettings(adapter, &defaults);
    const STOP_WORD word = ClearedStopWord(stop);
    const PROGRESS_CALLS calls(adapter, progress, interval, test);
    const VEK_STATUS status = RunEntryPoint(adapter, test, defaults, word, record, text);
    const char* name = Find(TULM_TEST_NAME_TABLE, test);
    if (status != VEK_SUCCESS && name != nullptr) {
        VekDebugPrint(VEK_TRACE_ERROR, "Test '%s' failed 0x%x (%s)\n", name, status,
                      VekDescribeStatus(status));
    }
    return status;
}

VEK_STATUS TulmGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count, uint32_t* tests) {
    if (adapter == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    if (tests == nullptr) {
        *count = TULM_MAX_TESTS;
        return VEK_NOT_ENOUGH_SPACE;
    }
    // Whether the loopback test counts depends on the whole list, however little the caller takes.
    uint32_t all[TULM_MAX_TESTS] = {};
    uint32_t total = TULM_MAX_TESTS;
    const VEK_STATUS status = CallSlot(adapter, &SLOTS::GetSupportedTests, &total, &all[0]);
    if (status != VEK_SUCCESS) return status;
    total = std::min(total, TULM_MAX_TESTS);
    if (total < TULM_MAX_TESTS && std::any_of(all, all + total, IsMacOrPhyLoopback)) {
        all[total++] = TULM_TEST_LOOPBACK;
    }
    const uint32_t capacity = *count;
    std::copy_n(all, std::min(total, capacity), tests);
    *count = total;
    return total <= capacity ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE;
}

bool TulmIsTestSupported(TULM_ADAPTER_NODE* adapter, uint64_t test) {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    if (TulmGetSupportedTests(adapter, &count, tests) != VEK_SUCCESS) return false;
    return std::find(tests, tests + count, test) != tests + count;
}

const char* TulmGetTestName(uint64_t test) {
    return GivenOr(Find(TULM_TEST_NAME_TABLE, test), "Unknown");
}
