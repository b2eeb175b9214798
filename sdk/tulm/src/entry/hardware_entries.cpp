// The entry points that frame a single call of a slot and move no packets of their own.
#include "engine/engine.h"
#include "entry/test_frame.h"
#include "tulm/tests.h"
#include "vek/flash.h"

namespace {

VEK_STATUS ResetForTest(const TULM_ADAPTER_NODE* adapter) {
    if (VekResetAdapter(adapter->VekHandle) == VEK_SUCCESS) return VEK_SUCCESS;
    return _TulmMakeStatus(TULM_ADAPTER_NOT_READY);
}

template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS ResetAndRunTest(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot,
                           const ARGUMENTS&... arguments) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    const VEK_STATUS status = ResetForTest(adapter);
    return status != VEK_SUCCESS ? status : CallTest(adapter, slot, arguments...);
}

VEK_STATUS RunMemoryTest(TULM_ADAPTER_NODE* adapter, TULM_HARDWARE_TEST* SLOTS::*slot,
                         TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    (void)VekResetAdapter(adapter->VekHandle);
    return CallTest(adapter, slot, STOP_WORD(stop));
}

VEK_STATUS RunLinkTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    VEK_LINK_SETTINGS settings{};
    (void)_TulmGetTestLinkSettings(adapter, &settings);
    KeepFlowControl(adapter, &settings);  // these settings stay
    (void)_TulmStartAdapterForTest(adapter, nullptr, &settings, false);
    return CallTest(adapter, &SLOTS::TestLink, stop);
}

VEK_STATUS RunDmacTest(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    const SAVED_LOOPBACK loopback(adapter);
    if (VekResetAdapter(adapter->VekHandle) != VEK_SUCCESS) return VEK_INVALID_PARAMETER;
    return CallTest(adapter, &SLOTS::TestDmac);
}

VEK_STATUS RunQavTest(TULM_ADAPTER_NODE* adapter, TULM_TEST_ID test, VEK_LINK_SETTINGS* settings,
                      TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_LOOPBACK loopback(adapter);
    const VEK_STATUS status =
        ResetAndRunTest(adapter, &SLOTS::TestQav, test, settings, STOP_WORD(stop));
    if (status == VEK_NOT_IMPLEMENTED) return status;
    (void)VekStopAdapter(adapter->VekHandle);  // else packets that still wait go to the wire
    return status;
}

VEK_STATUS PassedIfAbsent(VEK_STATUS status) {
    return status == VEK_NOT_IMPLEMENTED ? VEK_SUCCESS : status;
}

// An adapter whose registers are reached through configuration space has no way to its table. With
// MSI-X on, the controller would write to address 0.
VEK_STATUS RunMsiXTest(TULM_ADAPTER_NODE* adapter) {
    uint32_t first = 0;
    if (adapter != nullptr && adapter->Functions.TestMsiXInterrupts != nullptr &&
        VekReadAuxiliaryRegister32(adapter->VekHandle, 0, &first) != VEK_SUCCESS) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    return RunTest(adapter, &SLOTS::TestMsiXInterrupts);
}

// The family names the test among the adapter's, but has no operation to run it with.
bool HasUntestableAlarms(TULM_ADAPTER_NODE* adapter) {
    return adapter->Functions.TestFanFailure == nullptr &&
           adapter->Functions.TestOverheatingAlarms == nullptr &&
           TulmIsTestSupported(adapter, TULM_TEST_HARDWARE_ALARMS);
}

VEK_STATUS CheckFlashPart(const TULM_ADAPTER_NODE* adapter) {
    VEK_FLASH_INFO flash{};
    if (VekGetFlashInformation(adapter->VekHandle, &flash) != VEK_SUCCESS ||
        flash.FlashBarAddress == 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Flash test was not run because the flash memory BAR is not present\n");
        return _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
    }
    if (flash.FlashSize != 0) return VEK_SUCCESS;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Flash test failed because flash was unknown\n");
    VekDebugPrint(TULM_TRACE_TEST_ERROR, " FlashID: 0x%04x\n", flash.FlashId);
    VekDebugPrint(TULM_TRACE_TEST_ERROR, " Flash Size: 0x%08x\n", flash.FlashSize);
    return _TulmMakeStatus(TULM_FLASH_TEST_FAILED);
}

VEK_STATUS ConfigureTunnelFilter(TULM_ADAPTER_NODE* adapter, TULM_TUNNEL_FILTER_SETUP* SLOTS::*slot,
                                 uint32_t queue, TULM_TXRX_PARAMETERS* parameters) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "\nSetting device filters for cloud traffic\n");
    if (parameters == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(adapter, slot, queue, parameters);
}

}  // namespace

VEK_STATUS TulmTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                             TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nRegister Test Beginning\n");
    const STOP_WORD word = ClearedStopWord(stop);
    uint32_t own;
    failing_register = GivenOr(failing_register, &own);
    *failing_register = 0;
    if (adapter != nullptr) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Resetting adapter to put it into a known state\n");
    }
    return TraceResult("Register Test ending",
                       ResetAndRunTest(adapter, &SLOTS::TestRegisters, failing_register, word));
}

VEK_STATUS TulmTestFifo(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nFIFO Test Beginning\n");
    return TraceResult("FIFO Test ending",
                       ResetAndRunTest(adapter, &SLOTS::TestFifo, ClearedStopWord(stop)));
}

VEK_STATUS TulmTestModem(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    ClearedStopWord(stop);
    return ResetAndRunTest(adapter, &SLOTS::TestModem);
}

VEK_STATUS TulmTestIpSecurity(TULM_ADAPTER_NODE* adapter, const void* vectors,
                              TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (vectors == nullptr) return VEK_INVALID_PARAMETER;
    return ResetAndRunTest(adapter, &SLOTS::TestIpSecurity, vectors, word);
}

VEK_STATUS TulmTestEeprom(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nEEPROM Test Beginning\n");
    return TraceResult("EEPROM Test ending", ResetAndRunTest(adapter, &SLOTS::TestEeprom));
}

VEK_STATUS TulmTestShadowRam(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "\nShadow RAM Test beginning\n");
    return TraceResult("Shadow RAM test ending", ResetAndRunTest(adapter, &SLOTS::TestShadowRam));
}

VEK_STATUS TulmTestDmac(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "\nDMAC Test beginning\n");
    return TraceResult("DMAC test", RunDmacTest(adapter));
}

VEK_STATUS TulmTestQavOneQueue(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                               TULM_STOP_WORD* stop) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY,
                  "\nQAV transmission with straem reservation for 1 queue test beginning\n");
    return TraceResult("QAV transmission with straem reservation for 1 queue",
                       RunQavTest(adapter, TULM_TEST_QAV_ONE_QUEUE, settings, stop));
}

VEK_STATUS TulmTestQavTwoQueues(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                TULM_STOP_WORD* stop) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY,
                  "\nQAV transmission with straem reservation for 2 queues test beginning\n");
    return TraceResult("QAV transmission with straem reservation for 2 queues",
                       RunQavTest(adapter, TULM_TEST_QAV_TWO_QUEUES, settings, stop));
}

VEK_STATUS TulmTestQavMixedQueues(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_STOP_WORD* stop) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY,
                  "\nTransmission with mixed queues modes - Legacy and QAV - test beginning\n");
    return TraceResult("Transmission with mixed queues modes - Legacy and QAV - ",
                       RunQavTest(adapter, TULM_TEST_QAV_MIXED_QUEUES, settings, stop));
}

VEK_STATUS TulmTestQavConstantInterval(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                       TULM_STOP_WORD* stop) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY,
                  "\nQAV transmission with packets fetched in constant intervals\n");
    return TraceResult("QAV transmission with packets fetched in constant intervals",
                       RunQavTest(adapter, TULM_TEST_QAV_CONSTANT_INTERVAL, settings, stop));
}

VEK_STATUS TulmTestLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nLink Test Beginning\n");
    return TraceResult("Link Test ending", RunLinkTest(adapter, ClearedStopWord(stop)));
}

VEK_STATUS TulmTestTdr(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    (void)VekResetAdapter(adapter->VekHandle);
    char own[TULM_TEST_TEXT_SIZE] = "";
    const VEK_STATUS status = RunTest(adapter, &SLOTS::TestTdr, GivenOr(text, own), word);
    if (status == VEK_NOT_IMPLEMENTED) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "TDR not supported by this adapter\n");
    }
    return status;
}

VEK_STATUS TulmTestMemoryShorts(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    return RunMemoryTest(adapter, &SLOTS::TestMemoryShorts, stop);
}

VEK_STATUS TulmTestEcc(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    return RunMemoryTest(adapter, &SLOTS::TestEcc, stop);
}

VEK_STATUS TulmTestInterrupt(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nInterrupt Test Beginning\n");
    return TraceResult("Interrupt Test ending", RunTest(adapter, &SLOTS::TestInterrupt));
}

VEK_STATUS TulmTestMsiXInterrupts(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nMSIx Interrupt Test Beginning\n");
    return TraceResult("MSIx Interrupt Test ending", RunMsiXTest(adapter));
}

VEK_STATUS TulmTestFlashSecurity(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "\nFlash Security test beginning\n");
    return TraceResult("Flash Security test", RunTest(adapter, &SLOTS::TestFlashSecurity));
}

VEK_STATUS TulmTestFirmwareInterface(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nFirmware Interface Test Beginning\n");
    return TraceResult("Firmware Interface Test ending",
                       CallTest(adapter, &SLOTS::TestFirmwareInterface));
}

VEK_STATUS TulmTestKxb(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nKXB Test Beginning\n");
    return TraceResult("KXB Test ending", CallTest(adapter, &SLOTS::TestKxb));
}

VEK_STATUS TulmTestCircuitBreaker(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    return CallTest(adapter, &SLOTS::TestCircuitBreaker);
}

VEK_STATUS TulmTestPhyPowerDown(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::TestPhyPowerDown);
}

VEK_STATUS TulmTestPeBasic(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::TestPeBasic);
}

VEK_STATUS TulmTestIwarpLoopback(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::TestIwarpLoopback);
}

VEK_STATUS TulmTestFanFailure(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::TestFanFailure);
}

VEK_STATUS TulmTestOverheatingAlarms(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::TestOverheatingAlarms);
}

VEK_STATUS TulmCheckOverheat(TULM_ADAPTER_NODE* adapter) {
    return CallTest(adapter, &SLOTS::CheckOverheat);
}

VEK_STATUS TulmCalculateThroughput(TULM_ADAPTER_NODE* adapter) {
    return CallSlot(adapter, &SLOTS::CalculateThroughput);
}

VEK_STATUS TulmTestHardwareAlarms(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    if (HasUntestableAlarms(adapter)) return VEK_NOT_IMPLEMENTED;
    const VEK_STATUS status = PassedIfAbsent(TulmTestFanFailure(adapter));
    return status != VEK_SUCCESS ? status : PassedIfAbsent(TulmTestOverheatingAlarms(adapter));
}

VEK_STATUS TulmTestFlash(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    // A family may reach its flash without a BAR, so only an unknown part ends the test here.
    if (CheckFlashPart(adapter) == TULM_FLASH_TEST_FAILED) return TULM_FLASH_TEST_FAILED;
    return RequireAnswer(adapter, PassedIfAbsent(CallSlot(adapter, &SLOTS::TestFlash)));
}

VEK_STATUS TulmTestNvmAutoload(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    return CallTest(adapter, &SLOTS::TestNvmAutoload, STOP_WORD(stop));
}

VEK_STATUS TulmTestIov(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_LOOPBACK loopback(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    return CallTest(adapter, &SLOTS::TestIov, stop);
}

VEK_STATUS TulmTestPushMode(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmTestPushMode\n");
    if (stop == nullptr) return VEK_INVALID_PARAMETER;
    return CallTest(adapter, &SLOTS::TestPushMode, stop);
}

VEK_STATUS TulmTestEee(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                       TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_LOOPBACK loopback(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    return CallTest(adapter, &SLOTS::TestEee, settings, stop);
}

VEK_STATUS TulmTestRxFilters(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr || IsStopped(stop)) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    return RunPhasedTest(adapter, &SLOTS::TestRxFilters, stop);
}

VEK_STATUS TulmTestLinkDisconnect(TULM_ADAPTER_NODE* adapter, bool prepare) {
    return CallTest(adapter, &SLOTS::TestLinkDisconnect, prepare);
}

VEK_STATUS TulmGetIeeeStatistics(TULM_ADAPTER_NODE* adapter, TULM_IEEE_STATISTICS* statistics) {
    if (statistics == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(adapter, &SLOTS::GetIeeeStatistics, statistics);
}

VEK_STATUS TulmGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    if (bytes == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(adapter, &SLOTS::GetTransmittedByteCount, bytes);
}

VEK_STATUS TulmGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    if (bytes == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(adapter, &SLOTS::GetReceivedByteCount, bytes);
}

bool TulmCheckMediaSelect(TULM_ADAPTER_NODE* adapter, uint32_t media) {
    if (adapter == nullptr || adapter->Functions.CheckMediaSelect == nullptr) return false;
    return adapter->Functions.CheckMediaSelect(adapter, media);
}

VEK_STATUS TulmGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                               TULM_CABLE_QUALITY* quality) {
    if (adapter == nullptr || grade == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    TULM_CABLE_QUALITY own{};
    return CallSlot(adapter, &SLOTS::GetCableQuality, grade, GivenOr(quality, &own));
}

VEK_STATUS TulmGetKxbStatus(TULM_ADAPTER_NODE* adapter, uint32_t* state, uint32_t* code,
                            uint32_t* firmware_field) {
    if (adapter == nullptr || state == nullptr || code == nullptr || firmware_field == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (adapter->Functions.GetKxbStatus == nullptr) {
        *state = 0;
        *code = 1;
        *firmware_field = 0;
    }
    return CallSlot(adapter, &SLOTS::GetKxbStatus, state, code, firmware_field);
}

VEK_STATUS TulmSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses, uint32_t* pools,
                                 uint32_t* queues_per_pool, uint8_t* spread, bool enable) {
    VekDebugPrint(TULM_TRACE_TEST_ENTRY, "\nSetting Quvix for test\n");
    if (addresses == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t own_pools = 0;
    uint32_t own_queues = 0;
    uint8_t own_spread = 0;
    return CallSlot(adapter, &SLOTS::SetupQuvixForTest, addresses, GivenOr(pools, &own_pools),
                    GivenOr(queues_per_pool, &own_queues), GivenOr(spread, &own_spread), enable);
}

VEK_STATUS TulmConfigureFiltersForTunneledPackets(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                                  TULM_TXRX_PARAMETERS* parameters) {
    return ConfigureTunnelFilter(adapter, &SLOTS::ConfigureFiltersForTunneledPackets, queue,
                                 parameters);
}

VEK_STATUS TulmConfigureFiltersForTunneledPacketsEx(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                                    TULM_TXRX_PARAMETERS* parameters) {
    return ConfigureTunnelFilter(adapter, &SLOTS::ConfigureFiltersForTunneledPacketsEx, queue,
                                 parameters);
}

VEK_STATUS TulmSetValueAndFlag(TULM_ADAPTER_NODE* adapter, uint32_t value, bool flag) {
    return CallSlot(adapter, &SLOTS::SetValueAndFlag, value, flag);
}

VEK_STATUS TulmNotImplementedEntryPoint(void*, uint32_t, uint32_t, uint64_t) {
    return VEK_NOT_IMPLEMENTED;
}
