#include "families/stalled_transmit.h"

#include "engine/run_count.h"
#include "entry/test_frame.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint32_t kStalledMs = 1000;

struct STALL_WATCH {
    const RUN_COUNT Count;
    uint64_t LastSent = UINT64_MAX;
    TULM_STOP_WORD Stop = 0;
};

void StopIfStalled(void* context) {
    auto* watch = static_cast<STALL_WATCH*>(context);
    const uint64_t sent = watch->Count.Sent();
    if (sent == watch->LastSent) watch->Stop = TULM_STOP;
    watch->LastSent = sent;
}

}  // namespace

VEK_STATUS _TulmTransmitUnlessStalled(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings) {
    adapter->Statistics.PacketsSent = 0;  // they show the packets of this test alone
    STALL_WATCH watch{{adapter, parameters}};
    const bool watched =
        TulmRegisterProgressCallback(adapter, StopIfStalled, kStalledMs, &watch) == VEK_SUCCESS;
    const VEK_STATUS status =
        TulmTestTransmit(adapter, parameters, settings, nullptr, 0, nullptr, &watch.Stop);
    if (watched) (void)TulmUnregisterProgressCallback(adapter);
    const bool stalled = IsStopped(&watch.Stop) && !watch.Count.HasSentEnough();
    return stalled ? _TulmMakeStatus(TULM_TRANSMIT_FAILURE) : status;
}
