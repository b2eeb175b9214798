/*
 * Turns Energy Efficient Ethernet on, runs traffic and checks that the transmitter idles at low
 * power before and after it. TulmGenericTestEee notes the enable state, sets up the link and hands
 * over to StartAndWatch, which starts the adapter and calls WatchTraffic. The traffic is ended by
 * TulmEeeTestCallback, which writes to the caller's stop word through a context on WatchTraffic's
 * stack. That context therefore has to outlive the callback's registration.
 */
#include "generic/eee.h"

#include "generic/loopback_steps.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kEnableItems[] = {1, 2, 3};
constexpr uint32_t ITEM_FORCED_NEGOTIATION = 5;
constexpr uint32_t ITEM_TRANSMIT_IDLES = 7;

constexpr uint32_t kCallbackIntervalMs = 250;
constexpr uint32_t kLongestRunMs = 30'000;
constexpr uint32_t kSettleMs = 1000;
constexpr uint32_t kUntilIdleUs = 100;

bool IsItemSet(VEK_ADAPTER_HANDLE handle, uint32_t item) {
    uint32_t value = 0;
    (void)VekGetEeeCapabilities(handle, item, &value);
    return value != 0;
}

// Writes the result on a failure but leaves it alone on success, so the check after the traffic
// cannot wipe out a failure found before it.
void ExpectIdle(VEK_ADAPTER_HANDLE handle, const char* when, VEK_STATUS* result) {
    VekDelayMicroseconds(kUntilIdleUs);
    if (IsItemSet(handle, ITEM_TRANSMIT_IDLES)) return;
    *result = VekTraceFailure(_TulmMakeStatus(TULM_LPI_NOT_REACHED), TULM_TRACE_TEST_ERROR,
                              "TulmGenericTestEee: Error, no LPI state %s transmit.\n", when);
}

VEK_STATUS WatchTraffic(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                        TULM_STOP_WORD* stop) {
    VEK_STATUS result = VEK_SUCCESS;
    VekDelayMilliseconds(kSettleMs);
    ExpectIdle(adapter->VekHandle, "before", &result);

    // Nothing but the callback ends the traffic.
    TULM_EEE_CALLBACK_CONTEXT context{adapter, stop, &result, 0, false};
    const VEK_STATUS registered =
        TulmRegisterProgressCallback(adapter, TulmEeeTestCallback, kCallbackIntervalMs, &context);
    if (registered != VEK_SUCCESS) return registered;

    TULM_TXRX_PARAMETERS parameters{};
    // 4,294,967,295 packets, the largest 32-bit value, so that the count does not run out before
    // the callback acts.
    parameters.PacketsToSend = 0xFFFF'FFFF;
    parameters.PacketFormat = TulmPacketFormat(2, 0);
    parameters.DontResetAdapter = 1;
    (void)TulmTestTransmitAndReceive(adapter, &parameters, settings, nullptr, 0, nullptr, stop);
    // The callback stops the traffic through the caller's own stop word. It is cleared again here,
    // or the caller would take the end of this traffic for a request to stop. A stop that the
    // callback had no part in stays set.
    if (context.StoppedByCallback) *stop = 0;

    ExpectIdle(adapter->VekHandle, "after", &result);
    (void)TulmUnregisterProgressCallback(adapter);
    return result;
}

VEK_STATUS StartAndWatch(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                         TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // A looped link has no partner to negotiate with.
    const bool force = settings->LoopbackMode == VEK_LOOPBACK_PHY ||
                       settings->LoopbackMode == VEK_LOOPBACK_EXTERNAL;
    TULM_TXRX_PARAMETERS parameters{};
    VEK_STATUS status = _TulmStartAdapterForTest(adapter, &parameters, settings, true);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(
            status, TULM_TRACE_TEST_ERROR,
            "TulmGenericTestEee: Error, adapter did not start. Status code %d.\n", status);
    }
    if (force) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmGenericTestEee: Forcing the EEE autoneg.\n");
        (void)VekSetEeeItem(handle, ITEM_FORCED_NEGOTIATION, 1);
    }
    status = WatchTraffic(adapter, settings, stop);
    // Undone after a failed watch too, and before the adapter stops.
    if (force) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmGenericTestEee: Disabling the EEE autoneg.\n");
        (void)VekSetEeeItem(handle, ITEM_FORCED_NEGOTIATION, 0);
    }
    (void)VekStopAdapter(handle);
    return status;
}

void StopTraffic(TULM_EEE_CALLBACK_CONTEXT* run) {
    *run->Stop = TULM_STOP;
    run->StoppedByCallback = true;
}

}  // namespace

void TulmEeeTestCallback(void* context) {
    auto* run = static_cast<TULM_EEE_CALLBACK_CONTEXT*>(context);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmEeeTestCallback: Running the EEE test callback.\n");
    run->ElapsedMs += run->Adapter->Progress.Interval;
    // With an interval of 250 ms, 120 calls add up to 30,000, which still passes; call 121 reaches
    // 30,250 and fails.
    if (run->ElapsedMs > kLongestRunMs) {
        *run->Result = FailTest(TULM_LPI_NOT_REACHED,
                                "TulmEeeTestCallback: Error, test took too much time.\n");
        StopTraffic(run);
    }
    // Leaving idle is the awaited event and ends the traffic without touching the result. After a
    // time-out this check can at most repeat the stop.
    if (!IsItemSet(run->Adapter->VekHandle, ITEM_TRANSMIT_IDLES)) StopTraffic(run);
}

VEK_STATUS TulmGenericTestEee(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmGenericTestEee: Running the EEE Test\n");
    // Has to be read before the reset and the new defaults can change the items. One clear item of
    // the three makes the state count as off.
    bool was_on = true;
    for (const uint32_t item : kEnableItems) was_on &= IsItemSet(handle, item);

    (void)VekResetAdapter(handle);
    // Declared at function level because settings may point to it until the end of the test.
    VEK_LINK_SETTINGS loopback;
    if (settings == nullptr) {
        (void)ReadLinkSettings(adapter, &loopback);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmGenericTestEee: Setting the PHY loopback.\n");
        loopback.LoopbackMode = VEK_LOOPBACK_PHY;
        settings = &loopback;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "TulmGenericTestEee: Setting the default values in the EEE Setup register.\n");
    (void)VekSetEeeDefaults(handle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmGenericTestEee: Enabling the EEE support.\n");
    (void)VekSetEee(handle, 1);

    const VEK_STATUS status = StartAndWatch(adapter, settings, stop);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "TulmGenericTestEee: Restoring initial state of EEE support.\n");
    (void)VekSetEee(handle, was_on);
    return status;
}
