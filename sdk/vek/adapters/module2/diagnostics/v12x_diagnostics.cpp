// The diagnostics table of the first 10 GbE family, its small operations, its list of tests and its
// loopback.
#include "adapters/family_tables.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/traffic_tests.h"
#include "families/loopback.h"
#include "families/test_list.h"
#include "module2/diagnostics/v12x_self_tests.h"
#include "module2/v12x_adapter.h"
#include "tulm/test_support.h"
#include "vek/link.h"

namespace {

// Places among the counters, ...
constexpr uint32_t kReceivedBytes = 8;
// Indexes the statistics in the V12x adapter structure, whereas the two byte counters index the
// block in ModuleData.
constexpr uint32_t kSentFrames = 17;
constexpr uint32_t kSentBytes = 25;
// ... and among their registers, where a counter may have two.
constexpr uint32_t kRawGoodFrames = 2;
// Places count registers that exist, not addresses: from good frames to CRC errors is 20 places
// here, but 0x2008 to 0x2068, their registers, is a distance of 24.
constexpr uint32_t kRawCrcErrors = 22;
constexpr uint32_t kRawMissedFrames = 25;

// The last of the 64 words, the same one as PEXA_EEPROM_CHECKSUM_WORD.
constexpr uint16_t EEPROM_CHECKSUM = 0x3F;

// Succeeds even when the allocation gives null. StoredCounter allows for that, and both byte
// counts then read as 0.
VEK_STATUS _TulmV12xInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<uint64_t>(PEXA_COUNTERS);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmV12xSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    adapter->DefaultLoopbackMode = TULM_LOOPBACK_MAC;
    return VEK_SUCCESS;
}

// Writes these five fields and leaves the rest of the structure as the caller had it. No speed is
// forced, since the link is to negotiate 10G.
VEK_STATUS _TulmV12xGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                           VEK_LINK_SETTINGS* settings) {
    settings->AutoNegEnabled = 1;
    settings->AutoNegAdvertisedSpeedDuplex = VEK_SPEED_10G;
    settings->AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_RECEIVE;
    settings->ForcedSpeedDuplex = 0;
    settings->LoopbackMode = TULM_LOOPBACK_NONE;
    return VEK_SUCCESS;
}

// On entry *count is the room in `tests`, on return the number of tests that apply, even if they
// did not all fit. With room for 6 and a flash window it becomes 7, and the status is
// VEK_NOT_ENOUGH_SPACE.
VEK_STATUS _TulmV12xGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                      uint32_t* tests) {
    TEST_LIST list{tests, *count};
    list.Add({TULM_TEST_EEPROM, TULM_TEST_REGISTERS, TULM_TEST_INTERRUPT, TULM_TEST_NETWORK,
              TULM_TEST_MAC_LOOPBACK, TULM_TEST_LINK});
    // Only this test depends on the adapter: six ids without a flash window, seven with one.
    if (HasFlashWindow(adapter)) list.Add({TULM_TEST_FLASH});
    *count = list.Count;
    return list.Status();
}

// No test fills the block: the byte counts are 0 unless the program reads the statistics into it.
uint64_t StoredCounter(const TULM_ADAPTER_NODE* adapter, uint32_t place) {
    // Null after a failed allocation or once the block is freed. `place` is not checked and must
    // be below PEXA_COUNTERS.
    const auto* counters = static_cast<const uint64_t*>(adapter->ModuleData);
    return counters != nullptr ? counters[place] : 0;
}

VEK_STATUS _TulmV12xGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = StoredCounter(adapter, kSentBytes);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmV12xGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = StoredCounter(adapter, kReceivedBytes);
    return VEK_SUCCESS;
}

// The status of the statistics call is dropped, so the count is whatever the V12x structure holds
// afterwards. `parameters` is not used.
VEK_STATUS _TulmV12xGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    adapter->Statistics.PacketsSent = V12xOf(adapter->VekHandle)->Statistics[kSentFrames];
    return VEK_SUCCESS;
}

// Reads the raw registers into a temporary block, one 64-bit entry for each register, and picks
// three. Without memory `statistics` stays untouched. After a failed read the three fields are
// still written, so the caller must look at the status first.
VEK_STATUS _TulmV12xGetIeeeStatistics(TULM_ADAPTER_NODE* adapter,
                                      TULM_IEEE_STATISTICS* statistics) {
    auto* raw = VekAllocate<uint64_t>(PEXA_COUNTER_REGISTERS);
    if (raw == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status =
        VekGetAdapterStatistics(adapter->VekHandle, raw, PEXA_COUNTER_REGISTERS * sizeof *raw);
    statistics->GoodPacketsReceived = raw[kRawGoodFrames];
    statistics->CrcErrors = raw[kRawCrcErrors];
    statistics->MissedPackets = raw[kRawMissedFrames];
    VekFreeMemory(raw);
    return status;
}

VEK_STATUS _TulmV12xTestEeprom(TULM_ADAPTER_NODE* adapter) {
    return _TulmGenericTestEepromChecksum(adapter, EEPROM_CHECKSUM);
}

// Resets the link with the wanted settings, clears the statistics so that the counts belong to
// this run alone, and then sends the packets. The statistics are cleared even if the loopback is
// then refused.
VEK_STATUS _TulmV12xLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                             TULM_STOP_WORD* stop) {
    VEK_LINK_STATE state{};
    state.Size = sizeof state;
    (void)VekResetLink(adapter->VekHandle, settings, &state);
    (void)TulmClearAdapterStatistics(adapter);
    // The mode that the link reports back decides, because the status of the reset is dropped.
    // Sending without loopback would put the test frames on the wire.
    if (state.LoopbackMode != settings->LoopbackMode) return _TulmMakeStatus(TULM_LOOPBACK_FAILED);
    return _TulmRunLoopbackOnce(__func__, adapter, parameters, data_length, data, stop);
}

// Gives _TulmV12xLoopback to the generic test as the step to run in MAC mode, so the check of the
// reported mode applies here too.
VEK_STATUS _TulmV12xTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmTestLoopbackInMode(_TulmV12xLoopback, adapter, parameters, settings, data_length,
                                   data, stop, TULM_LOOPBACK_MAC);
}

}  // namespace

// Slots that are not assigned here keep what they held. The V12x functions stand where this
// hardware needs its own registers, counters or defaults, and the generic ones serve the rest.
VEK_STATUS _TulmV12xInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = PEXA_STATUS;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    table->Loopback = _TulmV12xLoopback;
    table->TransmitAndReceiveSamePacket = _TulmGenericTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->GetHardwareTransmitCount = _TulmV12xGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmV12xInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmV12xGetDefaultLinkSettings;
    table->GetIeeeStatistics = _TulmV12xGetIeeeStatistics;
    table->SetDefaultLoopbackMode = _TulmV12xSetDefaultLoopbackMode;
    table->TestMacLoopback = _TulmV12xTestMacLoopback;
    table->TestRegisters = _TulmV12xTestRegisters;
    table->TestInterrupt = _TulmV12xTestInterrupt;
    table->TestLink = _TulmGenericTestLink;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestEeprom = _TulmV12xTestEeprom;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmV12xGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmV12xGetReceivedByteCount;
    table->GetSupportedTests = _TulmV12xGetSupportedTests;
    return VEK_SUCCESS;
}
