// The loopback tests of the 100 Mb family: in the MAC, in the PHY and through a plug.
#include "engine/test_steps.h"
#include "families/loopback.h"
#include "module1/diagnostics/k20x_tests.h"
#include "module1/k20x_eeprom.h"
#include "module1/k20x_link.h"
#include "tulm/test_support.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kExternalAttempts = 3;

// The port gets back the forced speed that it had before a PHY loopback.
void RemoveLoopback(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                    uint32_t forced_speed) {
    settings->LoopbackMode = TULM_LOOPBACK_NONE;
    VEK_LINK_SETTINGS own = *settings;
    own.ForcedSpeedDuplex = forced_speed;
    RestoreLinkSettings(adapter, own);
}

VEK_STATUS TestInternalLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    VEK_LINK_SETTINGS present;
    if (settings == nullptr) {
        (void)ReadLinkSettings(adapter, &present);
        settings = &present;
    }
    settings->LoopbackMode = mode;
    const uint32_t forced_speed = settings->ForcedSpeedDuplex;
    if (mode == TULM_LOOPBACK_PHY) settings->ForcedSpeedDuplex = TULM_ANY_FORCED_SPEED;
    const VEK_STATUS status =
        _TulmK20xLoopback(adapter, parameters, settings, data_length, data, stop);
    RemoveLoopback(adapter, settings, forced_speed);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS ExchangeThroughPlug(TULM_ADAPTER_NODE* adapter, uint32_t megabits, uint32_t frames,
                               TULM_STOP_WORD* stop) {
    TULM_TXRX_PARAMETERS parameters = ExternalLoopbackParameters(frames);
    parameters.ConfirmEveryTransmit = false;
    VEK_LINK_SETTINGS settings;  // the port goes on with their advertisement
    (void)ReadLinkSettings(adapter, &settings);
    settings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
    settings.ForcedSpeedDuplex = megabits == 10 ? VEK_SPEED_10M : VEK_SPEED_100M;
    return _TulmK20xRunExternalLoopback(adapter, &parameters, &settings, 0, nullptr, stop);
}

}  // namespace

VEK_STATUS _TulmK20xLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                             TULM_STOP_WORD* stop) {
    (void)_VekK20xReadAdapterMacAddress(adapter->VekHandle, adapter->MacAddress);
    // The external loopback test has left it off, and no loopback is configured without it.
    (void)VekSetTransmitUnit(adapter->VekHandle, 1);
    VEK_LINK_STATE state{};
    state.Size = sizeof state;
    (void)_VekK20xResetLink(adapter->VekHandle, settings, &state);
    (void)TulmClearAdapterStatistics(adapter);
    if (settings->LoopbackMode != state.LoopbackMode) {
        VekDebugPrint(
            VEK_TRACE_DIAGNOSTICS,
            "_TulmK20xLoopback: Loopback Mode in LinkSettings and LinkState is different\n");
        return _TulmMakeStatus(TULM_LOOPBACK_FAILED);
    }
    return _TulmRunLoopbackOnce(__func__, adapter, parameters, data_length, data, stop);
}

VEK_STATUS _TulmK20xTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop) {
    (void)VekStartAdapter(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmK20xTestMacLoopback - ENTRY\n");
    return TestInternalLoopback(adapter, parameters, settings, data_length, data, stop,
                                TULM_LOOPBACK_MAC);
}

VEK_STATUS _TulmK20xTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop) {
    (void)VekStartAdapter(adapter->VekHandle);
    return TestInternalLoopback(adapter, parameters, settings, data_length, data, stop,
                                TULM_LOOPBACK_PHY);
}

VEK_STATUS _TulmK20xRunExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop) {
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekStartAdapter(adapter->VekHandle);
    VEK_LINK_STATE unused{};
    (void)VekGetLinkState(adapter->VekHandle, &unused);
    VEK_LINK_SETTINGS present;
    if (settings == nullptr) {
        (void)ReadLinkSettings(adapter, &present);
        present.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
        present.ForcedSpeedDuplex = TULM_ANY_FORCED_SPEED;
        settings = &present;
    }
    settings->WaitForLink = 1;
    settings->AutoNegEnabled = 0;
    const VEK_STATUS status =
        _TulmK20xLoopback(adapter, parameters, settings, data_length, data, stop);
    settings->AutoNegEnabled = 1;
    // The controller gets its duplex mode and flow control back only while this unit is on.
    (void)VekSetTransmitUnit(adapter->VekHandle, 1);
    RemoveLoopback(adapter, settings, settings->ForcedSpeedDuplex);
    (void)VekSetTransmitUnit(adapter->VekHandle, 0);
    return status;
}

VEK_STATUS _TulmK20xPerformExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                            uint32_t frames, char* text, TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    VEK_STATUS reset = VEK_SUCCESS;
    for (uint32_t attempt = 0; attempt < kExternalAttempts; ++attempt) {
        if (adapter == nullptr || stop == nullptr || IsStopped(stop)) {
            status = _TulmMakeStatus(TULM_ADAPTER_NOT_READY);
            VekDebugPrint(TULM_TRACE_TEST_ERROR,
                          "_TulmK20xPerformExternalLoopback: VekResetAdapter Failed %x\n", reset);
            continue;
        }
        reset = VekResetAdapter(adapter->VekHandle);
        if (reset != VEK_SUCCESS) continue;
        if (!_TulmWaitForValidLink(adapter, stop, 0, false)) break;
        status = ExchangeThroughPlug(adapter, megabits, frames, stop);
        if (status == VEK_SUCCESS || status == VEK_NO_LINK) break;
    }
    return _TulmReportExternalLoopback(status, megabits, text, STOP_WORD(stop));
}

VEK_STATUS _TulmK20xExternalLoopbackTest(TULM_ADAPTER_NODE* adapter,
                                         const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                         TULM_STOP_WORD* stop) {
    if (counts == nullptr) return _TulmMakeStatus(TULM_LOOPBACK_FAILED);
    if (counts->At10Mbps == 0 && counts->At100Mbps == 0) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_ERROR | VEK_TRACE_ENTRY,
                               "Incorrect number of packets set for all supported speeds");
    }
    text[0] = '\0';
    VEK_STATUS status = VEK_SUCCESS;
    if (counts->At10Mbps != 0) {
        status = _TulmK20xPerformExternalLoopback(adapter, 10, counts->At10Mbps, text, stop);
        if (status != VEK_SUCCESS) return status;
    }
    if (counts->At100Mbps != 0) {
        status = _TulmK20xPerformExternalLoopback(adapter, 100, counts->At100Mbps, text, stop);
    }
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "Extlb returns %08x\n", status);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "ExternalLoopback test - successful.\n");
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK20xPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                              TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmK20xPreconfiguredLoopbackTest\n");
    TULM_TXRX_PARAMETERS parameters = LoopbackParameters(100, 1510);
    parameters.PacketsToSend = 10'000;
    parameters.DiagTestMaxMissingPackets = 10;
    TULM_LOOPBACK_TEST* const test =
        !_TulmK20xLoopsInMacOnly(adapter) && phy ? TulmTestPhyLoopback : TulmTestMacLoopback;
    return test(adapter, &parameters, nullptr, 0, nullptr, stop);
}
