/*
 * Restarts the link in a loopback mode, measures how long a stable link takes, and holds a line
 * loopback until a stop. The measurement alternates WaitForLink and LinkHolds for up to five
 * passes. Both charge one LINK_WATCH, so that waits for a link and checks that ended in a flop
 * draw on the same budget, while the time really waited is counted beside it.
 */
#include "generic/link.h"

#include "engine/test_steps.h"
#include "entry/test_frame.h"

namespace {

constexpr uint32_t kPasses = 5;
constexpr uint32_t kLinkBudgetMs = 30'000;  // of all passes together
constexpr uint32_t kLinkPollMs = 100;
constexpr uint32_t kFlopChecks = 5;
constexpr uint32_t kFlopCheckMs = 600;

constexpr uint32_t kLineLoopbackPollMs = 250;

struct LINK_WATCH {
    TULM_ADAPTER_NODE* Adapter;
    const TULM_STOP_WORD* Stop;
    uint32_t BudgetUsedMs = 0;
    uint32_t WaitedMs = 0;  // the measure where there are no time stamps
};

bool WaitForLink(LINK_WATCH* watch) {
    // BudgetUsedMs moves only after a failed poll, and then to the value from before that poll.
    // From 0, t runs through 0, 100 and so on to 29,900, so a link that never comes is polled 300
    // times.
    for (uint32_t t = watch->BudgetUsedMs; t < kLinkBudgetMs && !IsStopped(watch->Stop);
         t += kLinkPollMs) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Starting Link Check Loop. %d of 30000 ms have passed\n",
                      watch->BudgetUsedMs);
        VekDelayMilliseconds(kLinkPollMs);
        watch->WaitedMs += kLinkPollMs;
        _TulmDetermineAndRunTxRxCallback(watch->Adapter);
        if (_TulmCheckForValidLinkState(watch->Adapter)) return true;
        watch->BudgetUsedMs = t;
    }
    return false;
}

bool LinkHolds(LINK_WATCH* watch) {
    const VEK_ADAPTER_HANDLE handle = watch->Adapter->VekHandle;
    (void)VekHasLinkStatusChanged(handle);  // the link's coming up is no flop
    // Five checks with 600 ms behind each make 3000 ms. A change seen at the third check has cost
    // two waits, so 1200 ms have gone to the budget and to WaitedMs.
    for (uint32_t check = 0; check < kFlopChecks; ++check) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting Link Flop Check loop %d of 5.\n", check);
        if (VekHasLinkStatusChanged(handle) == 1) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link Flopped, restarting link check\n");
            return false;
        }
        VekDelayMilliseconds(kFlopCheckMs);
        watch->BudgetUsedMs += kFlopCheckMs;
        watch->WaitedMs += kFlopCheckMs;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link didnt flop, exiting with pass\n");
    return true;
}

uint32_t MeasureTimeToLink(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* given,
                           VEK_LINK_SETTINGS* own, const TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Reseting Adapter");
    (void)VekResetAdapter(adapter->VekHandle);
    if (given == nullptr) (void)ReadLinkSettings(adapter, own);
    const uint64_t start = VekGetTimeStamp();
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Reseting Link on Adapter\n");
    ApplyLinkSettings(adapter, GivenOr(given, own));

    LINK_WATCH watch{adapter, stop};
    for (uint32_t pass = 0; pass < kPasses; ++pass) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting main TTL Loop %d of 5 max\n", pass);
        if (!WaitForLink(&watch)) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "No link obtained, failing test\n");
            break;
        }
        // Taken before LinkHolds, so the 3 s of the final check stay out of the result. The start
        // is not moved, so earlier passes that ended in a flop do count.
        const uint64_t end = VekGetTimeStamp();
        const uint32_t waited = watch.WaitedMs;
        if (!LinkHolds(&watch)) continue;
        const uint64_t rate = VekGetTimeStampsPerMillisecond();
        // A rate of 0 means there are no time stamps to divide; the waits summed up before
        // LinkHolds are returned instead.
        return rate != 0 ? static_cast<uint32_t>((end - start) / rate) : waited;
    }
    return TULM_NO_STABLE_LINK;
}

}  // namespace

VEK_STATUS _TulmResetLinkToDefaultLoopback(TULM_ADAPTER_NODE* adapter,
                                           VEK_LINK_SETTINGS* settings) {
    if (settings == nullptr && adapter->DefaultLoopbackMode == TULM_LOOPBACK_NONE) {
        return VEK_NOT_IMPLEMENTED;
    }
    VEK_LINK_SETTINGS loopback;
    if (settings == nullptr) {
        (void)ReadLinkSettings(adapter, &loopback);
        // Changed in a local copy, so the link's other settings stay as they were read.
        loopback.LoopbackMode = adapter->DefaultLoopbackMode;
        settings = &loopback;
    }
    const VEK_STATUS status = VekResetLink(adapter->VekHandle, settings, nullptr);
    DropWaitingFrames(adapter);  // those that other stations sent before the loopback
    return status == VEK_NO_LINK ? VEK_SUCCESS : status;
}

uint32_t _TulmTestTimeToLink(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                             TULM_STOP_WORD* stop) {
    auto* own = static_cast<VEK_LINK_SETTINGS*>(VekAllocateMemory(sizeof(VEK_LINK_SETTINGS)));
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nBeginning Time To Link Test\n");
    uint32_t result = TULM_NO_STABLE_LINK;
    // A null adapter or a failed allocation gives the same result as a link that never held.
    if (adapter != nullptr && own != nullptr) {
        result = MeasureTimeToLink(adapter, settings, own, STOP_WORD(stop));
    }
    VekFreeMemory(own);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Time To Link Test ending returning %d milliseconds\n",
                  result);
    return result;
}

VEK_STATUS _TulmHoldLineLoopback(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_STATUS status = _TulmStartAdapterForTest(adapter, nullptr, settings, true);
    _TulmDetermineAndRunTxRxCallback(adapter);
    while (!IsStopped(stop)) {
        if (VekHasLinkStatusChanged(handle) == 1) {
            VekDebugPrint(VEK_TRACE_LOOPBACK, "Link changed interrupt - querying\n");
            (void)VekGetLinkState(handle, &adapter->LinkState);
            // The result of the latest attempt replaces the earlier status. A failure other than
            // VEK_NOT_IMPLEMENTED does not end the loop; the next change of the link brings
            // another attempt.
            status = VekSetLineLoopback(handle, 1);
            if (status == VEK_NOT_IMPLEMENTED) break;
        }
        VekDelayMilliseconds(kLineLoopbackPollMs);
    }
    (void)VekSetLineLoopback(handle, 0);
    (void)VekStopAdapter(handle);
    return status;
}
