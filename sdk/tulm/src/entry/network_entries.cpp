// The network test: packets go to a responder somewhere on the network and must come back.
#include "engine/engine.h"
#include "engine/stations.h"
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "tulm/traffic_entries.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kDefaultPackets = 20'000;
constexpr uint32_t kShortTestPackets = 5'000;
constexpr uint32_t kResponderSearches = 3;
constexpr uint32_t kUnknownSpeeds = 0xFFFF;
constexpr uint32_t kMaxRestarts = 5;
constexpr uint32_t kLastChanceMs = 3'000;

struct SPEED_RUN {
    uint32_t Speed;
    uint32_t Packets;
    bool Forced;  // it cannot be negotiated
    const char* Name;
};

constexpr SPEED_RUN kSpeedRuns[] = {
    {VEK_SPEED_10M_HALF, 2'000, false, "10 mbit half"},
    {VEK_SPEED_10M, 2'000, false, "10 mbit full"},
    {VEK_SPEED_100M_HALF, 5'000, false, "100 mbit half"},
    {VEK_SPEED_100M, 5'000, false, "100 mbit full"},
    {VEK_SPEED_1G, 15'000, false, "1gb full"},
    {VEK_SPEED_2500M, 15'000, true, "2.5 gb full"},
    {VEK_SPEED_2500M_OTHER, 15'000, true, "2.5 gb full"},
    {VEK_SPEED_10G, 15'000, false, "10 gb full"},
    {VEK_SPEED_20G, 30'000, false, "20 gb full"},
    {VEK_SPEED_40G, 60'000, false, "40 gb full"},
};

VEK_STATUS ExchangeWithResponder(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 uint32_t packet_count, bool retry, TULM_STOP_WORD* stop) {
    adapter->TestState = TULM_STATE_SEARCHING;
    uint8_t responder[sizeof adapter->MacAddress] = {};
    VEK_STATUS status = _TulmFindResponder(adapter, responder, settings, stop);
    if (status != VEK_SUCCESS) return status;

    for (uint32_t restarts = 0;;) {
        adapter->TestState = TULM_STATE_RESPONDER_FOUND;
        status = _TulmTransmitAndReceiveLockStepWithDefaults(
            adapter, packet_count, settings, 0, nullptr,
            static_cast<uint32_t>(TULM_FORMAT_TEST_PACKET), responder, stop);
        if (status != TULM_PACKET_NOT_RECEIVED || !retry || restarts == kMaxRestarts) return status;
        (void)_TulmStartAdapterForTest(adapter, nullptr, settings, true);
        if (++restarts == kMaxRestarts) VekDelayMilliseconds(kLastChanceMs);
    }
}

VEK_STATUS RunAtEverySpeed(TULM_ADAPTER_NODE* adapter, uint32_t packet_count, bool retry,
                           TULM_STOP_WORD* stop) {
    uint32_t speeds = 0;
    const VEK_STATUS known = VekGetLinkCapabilities(adapter->VekHandle, &speeds);
    if (speeds == kUnknownSpeeds) speeds = 0;
    VEK_LINK_SETTINGS settings{};
    VEK_STATUS status = VekFirstFailure(_TulmGetTestLinkSettings(adapter, &settings), known);

    bool tried = false;
    for (const SPEED_RUN& run : kSpeedRuns) {
        if (status != VEK_SUCCESS) break;
        if ((speeds & run.Speed) == 0) continue;
        settings.AutoNegAdvertisedSpeedDuplex = run.Speed;
        if (run.Forced) settings.ForcedSpeedDuplex = run.Speed;
        const uint32_t packets = packet_count != 0 ? packet_count : run.Packets;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Network test linking at %s sending %d packets\n",
                      run.Name, packets);
        status = TulmRunNetworkTest(adapter, &settings, packets, retry, stop);
        tried = true;
    }
    return tried || status != VEK_SUCCESS ? status : _TulmMakeStatus(TULM_NO_COMMON_SPEED);
}

}  // namespace

VEK_STATUS TulmFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || responder == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_DESCRIPTION description(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    (void)_TulmStartAdapterForTest(adapter, nullptr, nullptr, true);
    return _TulmFindResponder(adapter, responder, settings, STOP_WORD(stop));
}

VEK_STATUS TulmRunNetworkTest(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              uint32_t packet_count, bool retry, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    if (packet_count == 0) packet_count = kDefaultPackets;
    const SAVED_DESCRIPTION description(adapter);
    const SAVED_OFFLOADS offloads(adapter);
    (void)_TulmStartAdapterForTest(adapter, nullptr, settings, true);
    const VEK_STATUS status = ExchangeWithResponder(adapter, settings, packet_count, retry, stop);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS TulmTestNetwork(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                           TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    for (uint32_t attempt = 0; attempt < kResponderSearches; ++attempt) {
        const VEK_STATUS status =
            TulmRunNetworkTest(adapter, settings, kShortTestPackets, true, stop);
        if (status != TULM_RESPONDER_NOT_FOUND) return status;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Iteration %d result = %x\n", attempt, status);
        (void)VekResetAdapter(adapter->VekHandle);
    }
    return _TulmMakeStatus(TULM_RESPONDER_NOT_FOUND);
}

VEK_STATUS TulmTestMultispeedNetwork(TULM_ADAPTER_NODE* adapter, uint32_t packet_count, bool retry,
                                     TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_LINK_SETTINGS settings(adapter);
    const VEK_STATUS status = RunAtEverySpeed(adapter, packet_count, retry, stop);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_ERROR, "Multispeed Test failed 0x%x (%s)\n", status,
                      VekDescribeStatus(status));
    }
    return status;
}
