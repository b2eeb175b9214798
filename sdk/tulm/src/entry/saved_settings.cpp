#include "entry/saved_settings.h"

#include <algorithm>
#include <bitset>
#include <tuple>

#include "vek/link.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t kMostQueues = 2048;

// Settings that name no mode are those of a port that nobody has put into a loopback.
VEK_LINK_SETTINGS ReadWithLoopback(const TULM_ADAPTER_NODE* adapter) {
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(adapter, &settings);
    if (settings.LoopbackMode == TULM_LOOPBACK_UNCHANGED)
        settings.LoopbackMode = TULM_LOOPBACK_NONE;
    return settings;
}

bool AreSameLink(const VEK_LINK_SETTINGS& a, const VEK_LINK_SETTINGS& b) {
    const auto fields = [](const VEK_LINK_SETTINGS& s) {
        return std::tuple(s.AutoNegEnabled, s.AutoNegAdvertisedSpeedDuplex,
                          s.AutoNegAdvertisedFlowControl, s.ForcedSpeedDuplex, s.LoopbackMode);
    };
    return fields(a) == fields(b);
}

}  // namespace

void RestoreLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS settings) {
    uint32_t own_speeds = 0;
    (void)VekGetLinkCapabilities(adapter->VekHandle, &own_speeds);
    const uint32_t speeds = settings.AutoNegEnabled != 0 ? settings.AutoNegAdvertisedSpeedDuplex
                                                         : settings.ForcedSpeedDuplex;
    const bool may_link = (speeds & own_speeds) != 0 || own_speeds == 0;  // 0: not known
    if (may_link && VekResetLink(adapter->VekHandle, &settings, nullptr) != VEK_INVALID_PARAMETER) {
        return;
    }
    settings.AutoNegEnabled = 1;
    settings.AutoNegAdvertisedSpeedDuplex = settings.ForcedSpeedDuplex = own_speeds;
    ApplyLinkSettings(adapter, &settings);
}

SAVED_DESCRIPTOR_TYPES::~SAVED_DESCRIPTOR_TYPES() {
    (void)VekSetTxDescriptorType(Handle, Transmit);
    if (VekGetRxDescriptorType(Handle) == Receive) return;

    // A new type switches on every queue that has a ring, those of a stopped adapter, too.
    std::bitset<kMostQueues> off;
    const uint32_t queues = std::min(VekGetRxQueueCount(Handle), kMostQueues);
    for (uint32_t queue = 0; queue < queues; ++queue)
        off[queue] = VekIsQueueEnabled(Handle, queue, 0) == 0;
    (void)VekSetRxDescriptorType(Handle, Receive);
    for (uint32_t queue = 0; queue < queues; ++queue) {
        if (off[queue] && VekIsQueueEnabled(Handle, queue, 0) != 0)
            (void)VekDisableRxQueue(Handle, queue);
    }
}

SAVED_DESCRIPTION::SAVED_DESCRIPTION(const TULM_ADAPTER_NODE* adapter)
    : Handle(adapter->VekHandle), Tagged(_VekAreFramesTagged(Handle)) {
    (void)_VekGetAdapterConfiguration(Handle, &Last);
    _VekSetFramesTagged(Handle, false);
    const VEK_ADAPTER_CONFIGURATION empty{};
    (void)VekSetAdapterConfiguration(Handle, &empty);
}

SAVED_DESCRIPTION::~SAVED_DESCRIPTION() {
    (void)VekSetAdapterConfiguration(Handle, &Last);
    _VekSetFramesTagged(Handle, Tagged);
}

SAVED_LOOPBACK::SAVED_LOOPBACK(const TULM_ADAPTER_NODE* adapter)
    : Adapter(adapter), Settings(ReadWithLoopback(adapter)) {}

SAVED_LOOPBACK::~SAVED_LOOPBACK() {
    if (!AreSameLink(ReadWithLoopback(Adapter), Settings)) RestoreLinkSettings(Adapter, Settings);
}
