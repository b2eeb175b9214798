#include "families/stalled_transmit.h"

#include "entry/test_frame.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint32_t kStalledMs = 1000;

struct STALL_WATCH {
    const TULM_ADAPTER_NODE* Adapter;
    uint64_t LastSent = UINT64_MAX;
    TULM_STOP_WORD Stop = 0;
};

void StopIfStalled(void* context) {
    auto* watch = static_cast<STALL_WATCH*>(context);
    const uint64_t sent = watch->Adapter->Statistics.PacketsSent;
    if (sent == watch->LastSent) watch->Stop = TULM_STOP;
    watch->LastSent = sent;
}

}  // namespace

VEK_STATUS _TulmTransmitUnlessStalled(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings) {
    adapter->Statistics.PacketsSent = 0;  // the transmit test counts on from there
    STALL_WATCH watch{adapter};
    const bool watched =
        TulmRegisterProgressCallback(adapter, StopIfStalled, kStalledMs, &watch) == VEK_SUCCESS;
    const VEK_STATUS status =
        TulmTestTransmit(adapter, parameters, settings, nullptr, 0, nullptr, &watch.Stop);
    if (watched) (void)TulmUnregisterProgressCallback(adapter);
    const bool stalled =
        IsStopped(&watch.Stop) && adapter->Statistics.PacketsSent < parameters->PacketsToSend;
    return stalled ? _TulmMakeStatus(TULM_TRANSMIT_FAILURE) : status;
}
