#include "entry/saved_settings.h"

#include <algorithm>
#include <bitset>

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

}  // namespace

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
    if (ReadWithLoopback(Adapter).LoopbackMode != Settings.LoopbackMode)
        ApplyLinkSettings(Adapter, &Settings);
}
