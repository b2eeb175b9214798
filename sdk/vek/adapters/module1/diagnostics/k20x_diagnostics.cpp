// The diagnostics table of the 100 Mb family, its small operations and its list of tests.
#include "adapters/family_tables.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/traffic_tests.h"
#include "families/test_list.h"
#include "families/yal_cable.h"
#include "module1/diagnostics/k20x_tests.h"
#include "module1/k20x_register_access.h"
#include "tulm/status.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t kCounters = sizeof(VEK_K20X_ADAPTER_INTERFACE::Statistics) / sizeof(uint64_t);

constexpr uint32_t EEPROM_IDENTITY = 0x0A;
constexpr BIT_FIELD IDENTITY_HAS_MODEM = Bits(0, 0);

bool HasCableTester(const TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE type = VekGetMacType(adapter->VekHandle);
    return type == VekMakeMacType(VEK_MODULE_K20X, 0x0F) ||
           type == VekMakeMacType(VEK_MODULE_K20X, 0x10);
}

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmK20xInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<uint64_t>(kCounters);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    if ((init_flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return VEK_SUCCESS;
    const bool copper = VekGetMediaType(adapter->VekHandle) == VEK_MEDIA_COPPER;
    const uint32_t on_copper =
        _TulmK20xLoopsInMacOnly(adapter) ? TULM_LOOPBACK_MAC : TULM_LOOPBACK_PHY;
    adapter->DefaultLoopbackMode = copper ? on_copper : TULM_LOOPBACK_TRANSCEIVER;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xGetDefaultLinkSettings(TULM_ADAPTER_NODE* adapter,
                                           VEK_LINK_SETTINGS* settings) {
    settings->AutoNegEnabled = 1;
    settings->AutoNegAdvertisedSpeedDuplex =
        VEK_SPEED_10M_HALF | VEK_SPEED_10M | VEK_SPEED_100M_HALF | VEK_SPEED_100M;
    settings->AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_RECEIVE;
    settings->ForcedSpeedDuplex = 0;
    settings->LoopbackMode = TULM_LOOPBACK_NONE;
    return VEK_SUCCESS;
}

// A list that was too short shows in *count only.
VEK_STATUS _TulmK20xGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                      uint32_t* tests) {
    TEST_LIST list{tests, *count};
    list.Add({TULM_TEST_EEPROM, TULM_TEST_REGISTERS, TULM_TEST_INTERRUPT, TULM_TEST_NETWORK,
              TULM_TEST_PHY_LOOPBACK, TULM_TEST_MAC_LOOPBACK, TULM_TEST_EXTENDED_LOOPBACK,
              TULM_TEST_LINK});
    if (HasFlashWindow(adapter)) list.Add({TULM_TEST_FLASH});
    list.Add({TULM_TEST_MODEM, TULM_TEST_EXTERNAL_LOOPBACK});
    if (HasCableTester(adapter)) list.Add({TULM_TEST_TDR});
    *count = list.Count;
    return VEK_SUCCESS;
}

VEK_STATUS GetCounter(const TULM_ADAPTER_NODE* adapter, uint32_t place, uint64_t* value) {
    const auto* area =
        static_cast<const VEK_K20X_ADAPTER_INTERFACE*>(VekGetModulePrivateData(adapter->VekHandle));
    if (area == nullptr) return VEK_INVALID_PARAMETER;
    *value = area->Statistics[place];
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    return GetCounter(adapter, K20X_BYTES_SENT, bytes);
}

VEK_STATUS _TulmK20xGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    return GetCounter(adapter, K20X_BYTES_RECEIVED, bytes);
}

VEK_STATUS _TulmK20xGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    adapter->Statistics.PacketsSent = K20xOf(adapter->VekHandle)->Statistics[K20X_FRAMES_SENT];
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xGetIeeeStatistics(TULM_ADAPTER_NODE* adapter,
                                      TULM_IEEE_STATISTICS* statistics) {
    auto* counters = VekAllocate<uint64_t>(kCounters);
    if (counters == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status =
        VekGetAdapterStatistics(adapter->VekHandle, counters, kCounters * sizeof *counters);
    statistics->GoodPacketsReceived = counters[K20X_FRAMES_RECEIVED];
    statistics->CrcErrors = counters[K20X_CRC_ERRORS];
    statistics->MissedPackets = counters[K20X_OVERRUNS];
    VekFreeMemory(counters);
    return status;
}

// The checksum is the last word.
VEK_STATUS _TulmK20xTestEeprom(TULM_ADAPTER_NODE* adapter) {
    uint32_t words = 0;
    const VEK_STATUS status = VekGetEepromSize(adapter->VekHandle, &words);
    if (status != VEK_SUCCESS) return status;
    if (words == 0) return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    return _TulmGenericTestEepromChecksum(adapter, static_cast<uint16_t>(words - 1));
}

VEK_STATUS _TulmK20xTestModem(TULM_ADAPTER_NODE* adapter) {
    const VEK_STATUS no_modem = _TulmMakeStatus(TULM_NO_MODEM);
    uint16_t identity = 0;
    (void)VekReadEeprom16(adapter->VekHandle, EEPROM_IDENTITY, &identity);
    return GetBits(identity, IDENTITY_HAS_MODEM) != 0 ? VEK_SUCCESS : no_modem;
}

bool _TulmK20xCheckMediaSelect(TULM_ADAPTER_NODE* adapter, uint32_t media) {
    const uint32_t selected =
        GetBits(_VekK20xRead8(adapter->VekHandle, K20X_GENERAL_STATUS), K20X_MEDIA_SELECT);
    return (media == 1 && selected == 2) || (media == 3 && selected == 3);
}

}  // namespace

bool _TulmK20xLoopsInMacOnly(const TULM_ADAPTER_NODE* adapter) {
    uint32_t id = 0;
    (void)VekGetPhyId(adapter->VekHandle, &id);
    return id == VEK_PHY_ID_FAST_FIRST || id == VEK_PHY_ID_FAST_SECOND;
}

VEK_STATUS _TulmK20xInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = K20X_STATUS;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    table->Loopback = _TulmK20xLoopback;
    table->TransmitAndReceiveSamePacket = _TulmTransmitAndReceivePacketByPacket;
    table->TransmitSamePacket = _TulmTransmit;
    table->GetHardwareTransmitCount = _TulmK20xGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmK20xInitializeDiagnostics;
    table->GetDefaultLinkSettings = _TulmK20xGetDefaultLinkSettings;
    table->GetIeeeStatistics = _TulmK20xGetIeeeStatistics;
    table->SetDefaultLoopbackMode = _TulmK20xSetDefaultLoopbackMode;
    table->TestPhyLoopback = _TulmK20xTestPhyLoopback;
    table->TestMacLoopback = _TulmK20xTestMacLoopback;
    table->TestRegisters = _TulmK20xTestAdapterRegisters;
    table->TestInterrupt = _TulmK20xTestAdapterInterrupt;
    table->TestLink = _TulmGenericTestLink;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestEeprom = _TulmK20xTestEeprom;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->TestModem = _TulmK20xTestModem;
    table->CheckMediaSelect = _TulmK20xCheckMediaSelect;
    table->PerformPreconfiguredLoopbackTest = _TulmK20xPreconfiguredLoopbackTest;
    table->PerformExtendedPreconfiguredLoopbackTest = _TulmK20xPreconfiguredLoopbackTest;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmK20xGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmK20xGetReceivedByteCount;
    table->GetSupportedTests = _TulmK20xGetSupportedTests;
    table->TestExternalLoopback = _TulmK20xExternalLoopbackTest;
    if (HasCableTester(adapter)) {
        table->GetCableQuality = _TulmYalGetCableQuality;
        table->TestTdr = _TulmYalTestTdr;
    }
    return VEK_SUCCESS;
}
