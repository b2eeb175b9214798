// Two adapters of this computer, linked at one speed after the other.
#include <iterator>
#include <optional>

#include "engine/stations.h"
#include "engine/test_steps.h"
#include "tulm/traffic_entries.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kAttempts = 5;
constexpr uint32_t kLinkTries = 3;
constexpr uint32_t kRetryPauseMs = 2'000;
constexpr uint32_t kSpeed5G = VEK_SPEED_2500M_OTHER, kSpeed50G = 0x2000;
// Two ports of such a controller link with each other only as an external loopback.
constexpr VEK_MAC_TYPE kMacWithLoopedPorts = VekMakeMacType(VEK_MODULE_LORVEX, 2);

constexpr struct {
    uint32_t Bit;
    uint32_t Packets;
    const char* Name;
} kSpeeds[] = {
    {VEK_SPEED_10M, 500, "10mbit"},     {VEK_SPEED_100M, 5'000, "100mbit"},
    {VEK_SPEED_1G, 15'000, "1 gbit"},   {VEK_SPEED_2500M, 15'000, "2.5 gbit"},
    {kSpeed5G, 15'000, "5 gbit"},       {VEK_SPEED_10G, 15'000, "10 gbit"},
    {VEK_SPEED_20G, 15'000, "20 gbit"}, {VEK_SPEED_25G, 15'000, "25 gbit"},
    {VEK_SPEED_40G, 15'000, "40 gbit"}, {kSpeed50G, 15'000, "50 gbit"},
};

VEK_LINK_SETTINGS PeerLinkSettings(const TULM_ADAPTER_NODE* adapter,
                                   const TULM_ADAPTER_NODE* peer) {
    const uint32_t a = adapter->Location.Slot, b = peer->Location.Slot;
    VEK_LINK_SETTINGS settings{};
    settings.Size = sizeof settings;
    settings.AutoNegEnabled = 1;
    if (PciBus(a) == PciBus(b) && PciDevice(a) == PciDevice(b) &&
        VekGetMacType(adapter->VekHandle) == kMacWithLoopedPorts) {
        settings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
    }
    return settings;
}

VEK_STATUS FindCommonSpeeds(const TULM_ADAPTER_NODE* adapter, const TULM_ADAPTER_NODE* peer,
                            uint32_t* common) {
    uint32_t own = 0, other = 0;
    VEK_STATUS status = VekGetLinkCapabilities(adapter->VekHandle, &own);
    if (status == VEK_SUCCESS) status = VekGetLinkCapabilities(peer->VekHandle, &other);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Get Link Capabilities failed - %s.\n",
                      VekDescribeStatus(status));
        return _TulmMakeStatus(TULM_HARDWARE_CONFIGURATION_FAILED);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link Capabilities: 0x%08x, 0x%08x\n", own, other);
    *common = own & other;
    for (const auto& speed : kSpeeds) {
        if ((*common & speed.Bit) != 0)
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link %s entered for testing\n", speed.Name);
    }
    return VEK_SUCCESS;
}

VEK_STATUS TestAtSpeed(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer,
                       TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                       uint32_t index, TULM_STOP_WORD* stop) {
    VEK_STATUS status = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    for (uint32_t attempt = 0; attempt < kAttempts && !IsStopped(stop); ++attempt) {
        adapter->TestState = TULM_STATE_PEER_SPEED + index;
        if (!_TulmLinkBothAdaptersAtSpeed(adapter, peer, settings, stop)) {
            status = VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                                     "Breaking out due to no link\n");
            continue;
        }
        if (attempt != 0) VekDelayMilliseconds(kRetryPauseMs);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Calling TulmTestDualAdapterSenderResponder\n");
        adapter->TestState = TULM_STATE_EXCHANGING;
        status = TulmTestDualAdapterSenderResponder(adapter, peer, parameters, nullptr, 0, nullptr,
                                                    stop);
        if (status == VEK_SUCCESS) break;
        const bool retry = status == TULM_PACKET_NOT_RECEIVED || status == VEK_NO_LINK ||
                           status == VEK_TRANSMIT_TIMEOUT;
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Error: %s on pass %d. %s\n",
                      VekDescribeStatus(status), attempt,
                      retry ? "Retrying...." : "breaking and ending test...");
        if (!retry) break;
    }
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestPeerSenderResponder(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               TULM_STOP_WORD* stop) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering peer sender responder test.\n");
    VEK_LINK_SETTINGS settings = PeerLinkSettings(adapter, peer);
    uint32_t common = 0;
    VEK_STATUS status = FindCommonSpeeds(adapter, peer, &common);
    if (status != VEK_SUCCESS) return status;
    parameters->DontResetAdapter = parameters->DontStartAdapter = parameters->ClearStatsCounts =
        true;

    std::optional<SAVED_LINK_SETTINGS> of_adapter, of_peer;  // once a speed is tried
    for (uint32_t index = 0; index < std::size(kSpeeds) && status == VEK_SUCCESS; ++index) {
        if ((common & kSpeeds[index].Bit) == 0) continue;
        if (IsStopped(stop)) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Breaking due to user hitting escape - pass %d\n",
                          index);
            break;
        }
        if (!of_adapter) {
            of_adapter.emplace(adapter);
            of_peer.emplace(peer);
        }
        parameters->PacketsToSend = kSpeeds[index].Packets;
        settings.AutoNegAdvertisedSpeedDuplex = kSpeeds[index].Bit;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Linking at speed %d (0=10, 1=100, 2=1gb, 3=10gb)\n",
                      index);
        status = TestAtSpeed(adapter, peer, parameters, &settings, index, stop);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Pass %d of TulmTestDualAdapterSenderResponder returned code 0x%08x %s\n",
                      index, status, VekDescribeStatus(status));
    }
    if (of_adapter) return status;
    VekDebugPrint(
        TULM_TRACE_TEST_ERROR,
        "The test was unable to run. No link speeds were in common on the two adapters.\n");
    return _TulmMakeStatus(TULM_NO_COMMON_SPEED);
}

bool _TulmLinkBothAdaptersAtSpeed(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer,
                                  VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    for (uint32_t tries = 0; tries < kLinkTries && !IsStopped(stop); ++tries) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Resetting both adapters\n");
        (void)VekResetAdapter(adapter->VekHandle);
        (void)VekResetAdapter(peer->VekHandle);
        for (const TULM_ADAPTER_NODE* station : {adapter, peer}) {
            KeepFlowControl(station, settings);
            ApplyLinkSettings(station, settings);
        }
        if (TulmWaitForValidLink(adapter, stop, 0) && TulmWaitForValidLink(peer, stop, 0))
            return true;
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "Could not link at speed %d... resetting and retrying - previous link attempts %d\n",
            settings->AutoNegAdvertisedSpeedDuplex, tries);
    }
    return false;
}
