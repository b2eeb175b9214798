#include "engine/engine.h"

#include "entry/test_frame.h"

namespace {

constexpr uint32_t kDefaultLinkTimeoutMs = 20'000;
constexpr uint32_t kLinkPollIntervalMs = 100;
constexpr uint32_t kIgnoredLinkWaitMs = 5'000;
constexpr uint32_t kLinkSettleMs = 1'000;

bool IsInternalLoopback(uint32_t mode) {
    return mode >= TULM_LOOPBACK_MAC && mode <= TULM_LOOPBACK_PCS && mode != TULM_LOOPBACK_EXTERNAL;
}

const char* TruthText(bool value) { return value ? "TRUE" : "FALSE"; }

bool PollForLink(TULM_ADAPTER_NODE* adapter, const TULM_STOP_WORD* stop, uint32_t timeout) {
    const uint64_t limit = timeout * VekGetTimeStampsPerMillisecond();
    const uint64_t start = VekGetTimeStamp();
    while (!IsStopped(stop)) {
        VekDelayMilliseconds(kLinkPollIntervalMs);
        _TulmDetermineAndRunTxRxCallback(adapter);
        if (_TulmCheckForValidLinkState(adapter)) return true;
        if (VekGetTimeStamp() - start >= limit) break;
    }
    return false;
}

}  // namespace

VEK_STATUS _TulmAllocatePacketContext(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_SUCCESS;
    adapter->PacketContext = VekAllocate<TULM_PACKET_CONTEXT>();
    if (adapter->PacketContext == nullptr) return VEK_NOT_ENOUGH_SPACE;
    adapter->PacketContext->PacketSequence = 1;
    return VEK_SUCCESS;
}

void _TulmDetermineAndRunTxRxCallback(TULM_ADAPTER_NODE* adapter) {
    const uint64_t ticks_per_millisecond = VekGetTimeStampsPerMillisecond();
    if (ticks_per_millisecond == 0) {
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "_TulmDetermineAndRunTxRxCallback: Vek returned 0 TimestampsPerMicrosecond\n");
        return;
    }
    TULM_TXRX_CALLBACK_RECORD& progress = adapter->Progress;
    if (progress.Interval == 0 || progress.Callback == nullptr) return;
    const uint64_t elapsed = (VekGetTimeStamp() - progress.LastCall) / ticks_per_millisecond;
    if (progress.LastCall != 0 && elapsed < progress.Interval) return;
    progress.Callback(progress.Context);
    progress.LastCall = VekGetTimeStamp();
}

bool _TulmCheckForValidLinkState(TULM_ADAPTER_NODE* adapter) {
    VEK_LINK_STATE& link = adapter->LinkState;
    if (VekGetLinkState(adapter->VekHandle, &link) != VEK_SUCCESS) link = {};
    const bool valid = link.LinkEstablished == 1 || IsInternalLoopback(link.LoopbackMode);
    VekDebugPrint(
        VEK_TRACE_LOOPBACK,
        "_TulmCheckForValidLinkState - link: %s, speed: 0x%x, loopback: 0x%x, returning %s\n",
        TruthText(link.LinkEstablished == 1), link.LinkSpeedDuplex, link.LoopbackMode,
        TruthText(valid));
    return valid;
}

bool _TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout,
                           bool ignore_link) {
    if (adapter->Functions.WaitForLink != nullptr) {
        return adapter->Functions.WaitForLink(adapter, stop, timeout, ignore_link);
    }
    if (ignore_link) {
        VekDelayMilliseconds(kIgnoredLinkWaitMs);
    } else if (!PollForLink(adapter, stop, timeout != 0 ? timeout : kDefaultLinkTimeoutMs)) {
        return false;
    }
    VekDelayMilliseconds(kLinkSettleMs);
    return true;
}
