#include "families/loopback.h"

#include <algorithm>
#include <cstring>

#include "engine/lock_step.h"
#include "engine/test_steps.h"
#include "packets/layout.h"
#include "tulm/test_support.h"
#include "tulm/tests.h"

namespace {

constexpr uint32_t kFewestRestarts = 3;
constexpr uint32_t kDrainMs = 5;
constexpr uint32_t kExternalAttempts = 5;

VEK_STATUS EstablishLoopback(const TULM_LOOPBACK_ENGINE& engine, TULM_ADAPTER_NODE* adapter,
                             const TULM_TXRX_PARAMETERS& parameters, VEK_LINK_SETTINGS* settings) {
    const uint32_t asked = settings->LoopbackMode;
    VEK_LINK_STATE state{};
    state.Size = sizeof state;
    const VEK_STATUS status = VekResetLink(adapter->VekHandle, settings, &state);
    if (engine.AfterLinkReset != nullptr) engine.AfterLinkReset(adapter);
    if (parameters.ClearStatsCounts) (void)TulmClearAdapterStatistics(adapter);
    // Not every port shows that it is ready for a plug.
    if (asked == TULM_LOOPBACK_EXTERNAL && status == VEK_SUCCESS) return VEK_SUCCESS;
    // A mode that the adapter lacks may have become none in the settings, too. Without it the
    // packets would go to the wire, and come back from a plug.
    const bool inside =
        !IsOneOf(asked, TULM_LOOPBACK_NONE, TULM_LOOPBACK_EXTERNAL, TULM_LOOPBACK_UNCHANGED);
    const bool lacks = inside && state.LoopbackMode == TULM_LOOPBACK_NONE;
    if (state.LoopbackMode == settings->LoopbackMode && !lacks) return VEK_SUCCESS;

    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "Failing loopbackmode because loopback state could not be established\n");
    if (engine.TracesModes) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Asked for loopback mode %x got %x\n", asked,
                      state.LoopbackMode);
    }
    return _TulmMakeStatus(TULM_LOOPBACK_SETUP_FAILED);
}

uint64_t BatchCount(const TULM_TXRX_PARAMETERS& parameters) {
    if (parameters.PacketsToSend == TULM_NO_LIMIT) return 1;
    return std::max<uint64_t>(parameters.PacketsToSend / TULM_LOOPBACK_BATCH, 1);
}

// After run number `run`, which sent `sent` packets and ended with a missing one.
bool IsWorthRestarting(const TULM_LOOPBACK_ENGINE& engine, const TULM_ADAPTER_NODE* adapter,
                       const TULM_TXRX_PARAMETERS& parameters, uint64_t run, uint64_t sent) {
    const bool hopeless = engine.CountsBatches ? !parameters.ContinueOnMissingPacket &&
                                                     run > parameters.DiagTestMaxMissingPackets
                                               : sent < 2;
    if (hopeless) return false;
    if (!_TulmHasTooManyHardwareErrors(adapter, parameters)) return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "%s returning error due to HW errors (CRC or Alignment errors)\n", engine.Name);
    return false;
}

VEK_STATUS RunWithRestarts(const TULM_LOOPBACK_ENGINE& engine, RUN_COUNT count,
                           TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                           uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = count.Adapter;
    const uint8_t* destination = engine.ToBroadcast ? TULM_BROADCAST : adapter->MacAddress;
    const uint32_t limit = _TulmGetRestartLimit(*parameters);
    const uint64_t most_runs = engine.CountsBatches ? BatchCount(*parameters) : UINT64_MAX;
    VEK_STATUS status = VEK_SUCCESS;
    if (engine.CountsBatches && parameters->PacketsToSend == 0) return status;

    uint64_t run = 0;
    uint32_t restarts = 0;
    do {
        if (engine.BeforeRun != nullptr) engine.BeforeRun(adapter, parameters);
        const uint64_t before = count.Sent();
        status = _TulmGenericTestTransmitAndReceiveLockStep(adapter, parameters, destination,
                                                            data_length, data, stop);
        const uint64_t sent = count.Sent() - before;
        if (IsStopped(stop)) break;
        if (status == VEK_SUCCESS && engine.RepeatsGoodRun && sent != 0) continue;
        if (status != TULM_PACKET_NOT_RECEIVED) break;
        if (!IsWorthRestarting(engine, adapter, *parameters, run, sent)) break;

        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s resetting and continuing. Packets Sent: %d\n",
                      engine.Name, Low32(adapter->Statistics.PacketsSent));
        (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
        count.TakeBackLostPackets();
        if (++restarts > limit) {
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "%s - too many times a packet was expected and not received.\n",
                                   engine.Name);
        }
    } while (++run < most_runs && count.Sent() < parameters->PacketsToSend);
    return status;
}

VEK_STATUS AttemptExternalLoopback(TULM_ADAPTER_NODE* adapter, TULM_EXTERNAL_LOOPBACK_RUN* run,
                                   TULM_STOP_WORD* stop) {
    (void)VekResetAdapter(adapter->VekHandle);
    VEK_LINK_SETTINGS settings{};
    settings.Size = sizeof settings;
    settings.AutoNegEnabled = 1;
    settings.AutoNegAdvertisedSpeedDuplex = run->AdvertisedSpeed;
    settings.ForcedSpeedDuplex = run->ForcedSpeed;
    settings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
    ApplyLinkSettings(adapter, &settings);
    EnableUnits(adapter);
    const uint8_t* destination =
        run->Parameters.AcceptBroadcastPackets ? TULM_BROADCAST : adapter->MacAddress;
    return _TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance(
        adapter, &run->Parameters, destination, 0, nullptr, stop);
}

VEK_STATUS ExchangeThroughPlug(TULM_ADAPTER_NODE* adapter, TULM_EXTERNAL_LOOPBACK_RUN* run,
                               TULM_STOP_WORD* stop) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t attempt = 1; attempt <= kExternalAttempts; ++attempt) {
        status = AttemptExternalLoopback(adapter, run, stop);
        if (status != TULM_PACKET_NOT_RECEIVED && status != VEK_NO_LINK) break;
        VekDebugPrint(
            VEK_TRACE_DIAGNOSTICS,
            "_TulmGenericTestTransmitAndReceiveLockStep returns 0x%08x, attempt %d of 5\n", status,
            attempt);
        if (IsStopped(stop)) break;
    }
    if (status != VEK_SUCCESS) return status;

    const TULM_STATISTICS& counts = adapter->Statistics;
    if (counts.VerificationErrors != 0 || counts.VerificationSuccess == 0) {
        return _TulmMakeStatus(TULM_EXTERNAL_LOOPBACK_FAILED);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "External Loopback success - %d data verify failure, %d data successes\n",
                  Low32(counts.VerificationErrors), Low32(counts.VerificationSuccess));
    return VEK_SUCCESS;
}

}  // namespace

uint32_t _TulmGetRestartLimit(const TULM_TXRX_PARAMETERS& parameters) {
    return std::max(Low32(parameters.PacketsToSend) / TULM_LOOPBACK_BATCH, kFewestRestarts);
}

bool _TulmHasTooManyHardwareErrors(const TULM_ADAPTER_NODE* adapter,
                                   const TULM_TXRX_PARAMETERS& parameters) {
    if (!parameters.StopOnHwStatError) return false;
    const uint32_t errors = VekGetHwStatFailures(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Errors: %d\n", errors);
    return errors > parameters.HwStatErrorThreshold;
}

void _TulmDisableUnits(const TULM_ADAPTER_NODE* adapter) {
    (void)VekSetTransmitUnit(adapter->VekHandle, 0);
    (void)VekSetReceiveUnit(adapter->VekHandle, 0);
}

VEK_STATUS _TulmRequirePacketsSent(const RUN_COUNT& count, VEK_STATUS status, const char* prefix,
                                   const char* separator) {
    if (status != VEK_SUCCESS || count.Sent() != 0) return status;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s%sZero packets sent\n", prefix, separator);
    return _TulmMakeStatus(TULM_NO_PACKETS_TRANSFERRED);
}

VEK_STATUS _TulmRunLoopbackEngine(const TULM_LOOPBACK_ENGINE& engine, TULM_ADAPTER_NODE* adapter,
                                  TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                                  uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    if (parameters == nullptr) return VEK_INVALID_PARAMETER;
    if (HasRandomData(*parameters)) TulmShuffleRandomTable(adapter, false);
    (void)VekReadAdapterMacAddress(adapter->VekHandle, adapter->MacAddress);
    VEK_STATUS status = EstablishLoopback(engine, adapter, *parameters, settings);
    if (status != VEK_SUCCESS) return status;

    EnableUnits(adapter);
    const RUN_COUNT count(adapter, parameters);
    status = RunWithRestarts(engine, count, parameters, settings, data_length, data, stop);
    VekDelayMilliseconds(kDrainMs);
    _TulmDisableUnits(adapter);
    if (adapter->ModuleData != nullptr) {
        (void)VekGetAdapterStatistics(adapter->VekHandle, adapter->ModuleData,
                                      engine.StatisticsSize);
    }
    return _TulmRequirePacketsSent(count, status, engine.Name);
}

VEK_STATUS _TulmRunLoopbackOnce(const char* name, TULM_ADAPTER_NODE* adapter,
                                TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
                                const uint8_t* data, TULM_STOP_WORD* stop) {
    EnableUnits(adapter);
    const RUN_COUNT count(adapter, parameters);
    const VEK_STATUS status = _TulmGenericTestTransmitAndReceiveLockStep(
        adapter, parameters, adapter->MacAddress, data_length, data, stop);
    VekDelayMilliseconds(kDrainMs);
    _TulmDisableUnits(adapter);
    return _TulmRequirePacketsSent(count, status, name);
}

void _TulmEndLoopback(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    settings->LoopbackMode = TULM_LOOPBACK_NONE;
    RestoreLinkSettings(adapter, *settings);
    (void)VekStopAdapter(adapter->VekHandle);
}

VEK_STATUS _TulmTestLoopbackInMode(TULM_LOOPBACK_TEST* engine, TULM_ADAPTER_NODE* adapter,
                                   TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                                   uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop,
                                   uint32_t mode) {
    (void)VekClearAdapterStatistics(adapter->VekHandle);
    (void)VekStartAdapter(adapter->VekHandle);
    VEK_LINK_SETTINGS present;
    if (settings == nullptr) {
        (void)ReadLinkSettings(adapter, &present);
        settings = &present;
    }
    settings->LoopbackMode = mode;
    const VEK_STATUS status = engine(adapter, parameters, settings, data_length, data, stop);
    _TulmEndLoopback(adapter, settings);
    return status;
}

VEK_STATUS _TulmCallLoopbackEntry(TULM_ADAPTER_NODE* adapter, const char* name,
                                  TULM_LOOPBACK_TEST* test, TULM_TXRX_PARAMETERS parameters,
                                  TULM_STOP_WORD* stop) {
    if (name != nullptr) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running %s loopback\n", name);
    const VEK_STATUS status = test(adapter, &parameters, nullptr, 0, nullptr, stop);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Loopback function returned %08x\n", status);
    return status;
}

VEK_STATUS _TulmRunPreconfiguredLoopback(TULM_ADAPTER_NODE* adapter, const char* name,
                                         TULM_LOOPBACK_TEST* test, bool tso, TULM_STOP_WORD* stop) {
    VEK_LINK_SETTINGS kept;
    (void)ReadLinkSettings(adapter, &kept);
    const VEK_STATUS status =
        tso ? TulmTestTso(adapter, stop)
            : _TulmCallLoopbackEntry(adapter, name, test, PreconfiguredLoopbackParameters(), stop);
    if (tso) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TSO test function returned %08x\n", status);
    (void)VekSetResetDelay(adapter->VekHandle, 0);
    _TulmEndLoopback(adapter, &kept);
    return status;
}

VEK_STATUS _TulmRunExternalLoopback(TULM_ADAPTER_NODE* adapter, TULM_EXTERNAL_LOOPBACK_RUN run,
                                    char* text, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Performing Ext. Loopback @ %dMbps ...\n", run.Megabits);
    const STOP_WORD word(stop);
    VEK_LINK_SETTINGS kept;
    (void)ReadLinkSettings(adapter, &kept);
    (void)TulmClearAdapterStatistics(adapter);
    const VEK_STATUS status = ExchangeThroughPlug(adapter, &run, word);
    _TulmEndLoopback(adapter, &kept);
    return _TulmReportExternalLoopback(status, run.Megabits, text, word);
}

VEK_STATUS _TulmReportExternalLoopback(VEK_STATUS status, uint32_t megabits, char* text,
                                       const TULM_STOP_WORD* stop) {
    if (IsStopped(stop)) {
        _TulmAppendText(text, "External Loopback Test cancelled by user during %dMbps test.\n",
                        megabits);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "ExternalLoopback @ %dMbps cancelled by user.\n",
                      megabits);
        return _TulmMakeStatus(TULM_OPERATOR_TERMINATION);
    }
    if (status == VEK_SUCCESS) return status;
    _TulmAppendText(text, "External Loopback Test failed loopback at %dMbps.\n", megabits);
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                           "ExternalLoopback - %dMbps loopback failed. %08X\n", megabits, status);
}

void _TulmAppendText(char* text, const char* format, ...) {
    if (text == nullptr) return;
    const size_t used = strnlen(text, TULM_TEST_TEXT_SIZE - 1);
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text + used, TULM_TEST_TEXT_SIZE - used, format, arguments);
    va_end(arguments);
}
