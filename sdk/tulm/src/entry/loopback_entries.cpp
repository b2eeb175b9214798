// The loopback entry points: with the caller's parameters, and preconfigured.
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "tulm/test_support.h"
#include "tulm/tests.h"

namespace {

// What stands around the call of a loopback slot, which `test` makes with the stop word it gets.
template <typename TEST>
VEK_STATUS RunLoopback(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                       VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop, TEST test) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(adapter->VekHandle);
    SelectQueues(adapter, *parameters);

    const TEST_IN_PROGRESS in_progress(adapter);
    if (parameters->ClearStatsCounts) (void)TulmClearAdapterStatistics(adapter);
    const uint32_t mode = settings != nullptr ? settings->LoopbackMode : 0;
    const VEK_STATUS status = test(word);
    // The test has ended the loopback with these settings; the caller's next one begins with them.
    if (settings != nullptr) settings->LoopbackMode = mode;
    if (parameters->VerifyReceiveData && adapter->Statistics.VerificationErrors > 0) {
        return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    return status;
}

VEK_STATUS RunNamedLoopback(const char* name, TULM_LOOPBACK_TEST* SLOTS::*slot,
                            TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                            VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                            TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\n%s Loopback Test Beginning\n", name);
    const VEK_STATUS status =
        RunLoopback(adapter, parameters, settings, stop, [&](TULM_STOP_WORD* word) {
            return CallTest(adapter, slot, parameters, settings, data_length, data, word);
        });
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s Loopback Test ending returning %08x - %s\n", name,
                  status, VekDescribeStatus(status));
    return status;
}

VEK_STATUS RunExternalLoopback(TULM_ADAPTER_NODE* adapter,
                               const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                               TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    (void)TulmClearAdapterStatistics(adapter);
    char own[TULM_TEST_TEXT_SIZE] = "";
    return CallTest(adapter, &SLOTS::TestExternalLoopback, counts, GivenOr(text, own), stop);
}

bool CanRunPreconfigured(const TULM_ADAPTER_NODE* adapter, const TULM_STOP_WORD* stop) {
    return adapter != nullptr && stop != nullptr && !IsStopped(stop);
}

VEK_STATUS RunGenericLoopback(const char* name, TULM_LOOPBACK_TEST* test,
                              TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Using generic preconfigured %s loopback\n", name);
    const SAVED_OFFLOADS offloads(adapter);
    TULM_TXRX_PARAMETERS parameters = LoopbackParameters();
    return test(adapter, &parameters, nullptr, 0, nullptr, stop);
}

VEK_STATUS RunPreconfiguredLoopback(TULM_ADAPTER_NODE* adapter,
                                    TULM_PRESET_LOOPBACK_TEST* SLOTS::*slot, bool phy,
                                    TULM_STOP_WORD* stop) {
    const SAVED_OFFLOADS offloads(adapter);
    return CallTest(adapter, slot, phy, stop);
}

bool LoopsInPhy(const TULM_ADAPTER_NODE* adapter) {
    return adapter->DefaultLoopbackMode == TULM_LOOPBACK_PHY ||
           adapter->DefaultLoopbackMode == TULM_LOOPBACK_TRANSCEIVER;
}

}  // namespace

VEK_STATUS TulmTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                            VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                            TULM_STOP_WORD* stop) {
    const VEK_STATUS status =
        RunLoopback(adapter, parameters, settings, stop, [&](TULM_STOP_WORD* word) {
            const uint32_t mode =
                settings != nullptr ? settings->LoopbackMode : adapter->DefaultLoopbackMode;
            return CallTest(adapter, &SLOTS::TestLoopback, parameters, settings, data_length, data,
                            word, mode);
        });
    return TraceResult("Loopback Test ending", status);
}

VEK_STATUS TulmTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               VEK_LINK_SETTINGS* settings, uint16_t data_length,
                               const uint8_t* data, TULM_STOP_WORD* stop) {
    return RunNamedLoopback("PHY", &SLOTS::TestPhyLoopback, adapter, parameters, settings,
                            data_length, data, stop);
}

VEK_STATUS TulmTestPcsPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop) {
    return RunNamedLoopback("PCS PHY", &SLOTS::TestPcsPhyLoopback, adapter, parameters, settings,
                            data_length, data, stop);
}

VEK_STATUS TulmTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               VEK_LINK_SETTINGS* settings, uint16_t data_length,
                               const uint8_t* data, TULM_STOP_WORD* stop) {
    return RunNamedLoopback("MAC", &SLOTS::TestMacLoopback, adapter, parameters, settings,
                            data_length, data, stop);
}

VEK_STATUS TulmTestSwitchLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop) {
    return RunNamedLoopback("Switch", &SLOTS::TestSwitchLoopback, adapter, parameters, settings,
                            data_length, data, stop);
}

VEK_STATUS TulmTestTcvrLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) {
        VekDebugPrint(VEK_TRACE_ENTRY, "TulmTestTcvrLoopback Adapter node is invalid\n");
    }
    return RunLoopback(adapter, parameters, settings, stop, [&](TULM_STOP_WORD* word) {
        VekDebugPrint(VEK_TRACE_ENTRY, "Calling TulmFuncTestTcvrLoopback\n");
        return CallTest(adapter, &SLOTS::TestTransceiverLoopback, parameters, settings, data_length,
                        data, word);
    });
}

VEK_STATUS TulmTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                    const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                    TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nExternal Loopback Test Beginning\n");
    return TraceResult("External Loopback ending",
                       RunExternalLoopback(adapter, counts, text, ClearedStopWord(stop)));
}

VEK_STATUS TulmTestPreconfiguredMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        RunPreconfiguredLoopback(adapter, &SLOTS::PerformPreconfiguredLoopbackTest, false, stop);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    return RunGenericLoopback("MAC", TulmTestMacLoopback, adapter, stop);
}

VEK_STATUS TulmTestPreconfiguredPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        RunPreconfiguredLoopback(adapter, &SLOTS::PerformPreconfiguredLoopbackTest, true, stop);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    const bool copper = VekGetMediaType(adapter->VekHandle) == VEK_MEDIA_COPPER;
    return RunGenericLoopback("PHY", copper ? TulmTestPhyLoopback : TulmTestTcvrLoopback, adapter,
                              stop);
}

VEK_STATUS TulmTestPreconfiguredPcsPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    return RunGenericLoopback("PHY PCS", TulmTestPcsPhyLoopback, adapter, stop);
}

VEK_STATUS TulmTestPreconfiguredSwitchLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    return RunGenericLoopback("Switch", TulmTestSwitchLoopback, adapter, stop);
}

VEK_STATUS TulmTestExtendedMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    return RunPreconfiguredLoopback(adapter, &SLOTS::PerformExtendedPreconfiguredLoopbackTest,
                                    false, stop);
}

VEK_STATUS TulmTestExtendedPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    return RunPreconfiguredLoopback(adapter, &SLOTS::PerformExtendedPreconfiguredLoopbackTest, true,
                                    stop);
}

VEK_STATUS TulmTestPreconfiguredLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    if (LoopsInPhy(adapter)) return TulmTestPreconfiguredPhyLoopback(adapter, stop);
    if (adapter->DefaultLoopbackMode == TULM_LOOPBACK_SWITCH) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "And here comes the Switch loopback test...\n");
        return TulmTestPreconfiguredSwitchLoopback(adapter, stop);
    }
    if (!TulmIsTestSupported(adapter, TULM_TEST_MAC_LOOPBACK)) return VEK_NOT_IMPLEMENTED;
    return TulmTestPreconfiguredMacLoopback(adapter, stop);
}

VEK_STATUS TulmTestExtendedLoopback(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    if (LoopsInPhy(adapter)) return TulmTestExtendedPhyLoopback(adapter, stop);
    if (!TulmIsTestSupported(adapter, TULM_TEST_MAC_LOOPBACK)) return VEK_NOT_IMPLEMENTED;
    return TulmTestExtendedMacLoopback(adapter, stop);
}

VEK_STATUS TulmTestTso(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (!CanRunPreconfigured(adapter, stop)) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    (void)VekResetAdapter(adapter->VekHandle);
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    (void)VekSetChecksumOffload(adapter->VekHandle, VEK_CAPABILITY_TSO);
    (void)VekSetTxDescriptorType(adapter->VekHandle, TULM_EXTENDED_DESCRIPTORS);

    TULM_TXRX_PARAMETERS parameters =
        LoopbackParameters(TULM_MIN_FRAME_SIZE, MaxFrameSize(adapter));
    parameters.PacketVerifyPercentage = 0;
    parameters.PacketFormat = TULM_FORMAT_TCP;
    parameters.EnableOffloads = VEK_CAPABILITY_TSO;
    parameters.DontResetAdapter = true;
    return TulmTestLoopback(adapter, &parameters, nullptr, 0, nullptr, stop);
}
