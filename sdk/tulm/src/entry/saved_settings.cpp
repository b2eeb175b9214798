#include "entry/saved_settings.h"

#include <algorithm>
#include <bitset>

#include "vek/link.h"

namespace {

constexpr uint32_t kMostQueues = 2048;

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
    : Handle(adapter->VekHandle) {
    (void)_VekGetAdapterConfiguration(Handle, &Last);
    const VEK_ADAPTER_CONFIGURATION empty{};
    (void)VekSetAdapterConfiguration(Handle, &empty);
}

SAVED_DESCRIPTION::~SAVED_DESCRIPTION() { (void)VekSetAdapterConfiguration(Handle, &Last); }

SAVED_LOOPBACK::SAVED_LOOPBACK(const TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(adapter, &settings);
    Mode = settings.LoopbackMode;
}

SAVED_LOOPBACK::~SAVED_LOOPBACK() {
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(Adapter, &settings);
    if (settings.LoopbackMode == Mode) return;
    settings.LoopbackMode = Mode != TULM_LOOPBACK_UNCHANGED ? Mode : TULM_LOOPBACK_NONE;
    ApplyLinkSettings(Adapter, &settings);
}
