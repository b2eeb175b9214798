#include "tulm/feature_entries.h"

#include <algorithm>
#include <span>

#include "engine/engine.h"
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "tulm/test_support.h"

namespace {

using FEATURE_SLOT = TULM_FEATURE_TEST* SLOTS::*;

constexpr uint32_t kLargestFrame = UINT32_MAX;  // stands for the adapter's maximum frame size
constexpr uint32_t kVlanTagSize = 4;
constexpr uint32_t kOffloadPackets = 15'000;
constexpr uint32_t kOffloadPacketsPerTunnel = 3'500;

// What a feature's test needs, and how its parameters differ from the common ones.
struct FEATURE {
    FEATURE_SLOT Slot;
    VEK_CAPABILITY_MASK Capability = 0;
    uint32_t MinSize = TULM_MIN_FRAME_SIZE;
    uint32_t MaxSize = kLargestFrame;
    uint32_t Packets = 0;
    uint64_t Format = 0;
    VEK_CAPABILITY_MASK Offloads = 0;
    bool Broadcast = false;
};

// One run of a test that is repeated for tunnelled packets.
struct PASS {
    VEK_CAPABILITY_MASK Needs;
    VEK_CAPABILITY_MASK Offloads;
    uint64_t Format;
    const char* Name;
};

constexpr VEK_CAPABILITY_MASK kAllTunnels =
    VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA;
constexpr VEK_CAPABILITY_MASK kSctpTunnels = VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_SIA;

constexpr PASS kTxChecksumPasses[] = {
    {0, VEK_CAPABILITY_IPV4_CHECKSUM, 0, "IPV4/TCP/UDP TX checksum"},
    {kAllTunnels, VEK_CAPABILITY_CTSL2, 0, "CTSL2 IPV4/TCP/UDP TX checksum"},
    {kAllTunnels, VEK_CAPABILITY_CTSL3, 0, "CTSL3 IPV4/TCP/UDP TX checksum"},
    {kAllTunnels, VEK_CAPABILITY_SIA, 0, "SIA IPV4/TCP/UDP TX checksum"},
};

constexpr PASS kRxChecksumPasses[] = {
    {0, VEK_CAPABILITY_RX_CHECKSUM, TULM_FORMAT_IPV4, "IPV4 RX checksum"},
    {kAllTunnels, VEK_CAPABILITY_CTSL2, TULM_FORMAT_CTSL2_IPV4, "CTSL2 IPV4 RX checksum"},
    {kAllTunnels, VEK_CAPABILITY_CTSL3, TULM_FORMAT_CTSL3_IPV4, "CTSL3 IPV4 RX checksum"},
    {kAllTunnels, VEK_CAPABILITY_SIA, TULM_FORMAT_SIA_IPV4, "SIA IPV4 RX checksum"},
};

constexpr PASS kSctpTxPasses[] = {
    {0, 0, 0, "SCTP IPV4 Tx checksum"},
    {kSctpTunnels, VEK_CAPABILITY_CTSL2, 0, "CTSL2 SCTP IPV4 Tx checksum"},
    {kSctpTunnels, VEK_CAPABILITY_SIA, 0, "SIA SCTP IPV4 RX checksum"},
};

constexpr PASS kSctpRxPasses[] = {
    {0, 0, 0, "SCTP IPV4 RX checksum"},
    {kSctpTunnels, VEK_CAPABILITY_CTSL2, 0, "CTSL2 SCTP IPV4 RX checksum"},
    {kSctpTunnels, VEK_CAPABILITY_SIA, 0, "SIA SCTP IPV4 RX checksum"},
};

constexpr PASS kRssPasses[] = {
    {0, 0, 0, "RSS"},
    {VEK_CAPABILITY_CTSL2, VEK_CAPABILITY_CTSL2, 0, "CTSL2 RSS"},
    {VEK_CAPABILITY_CTSL3, VEK_CAPABILITY_CTSL3, 0, "CTSL3 RSS"},
    {VEK_CAPABILITY_SIA, VEK_CAPABILITY_SIA, 0, "SIA RSS"},
};

bool HasCapability(const TULM_ADAPTER_NODE* adapter, VEK_CAPABILITY_MASK mask) {
    return mask == 0 || VekIsCapabilitySupported(adapter->VekHandle, mask);
}

VEK_STATUS CheckCapability(const TULM_ADAPTER_NODE* adapter, VEK_CAPABILITY_MASK mask) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    return HasCapability(adapter, mask) ? VEK_SUCCESS : _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
}

VEK_STATUS RunPass(const FEATURE& feature, TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                   TULM_STOP_WORD* stop) {
    const uint32_t max_size =
        feature.MaxSize == kLargestFrame ? MaxFrameSize(adapter) : feature.MaxSize;
    TULM_TXRX_PARAMETERS parameters = FeatureParameters(feature.MinSize, max_size);
    parameters.PacketsToSend = feature.Packets;
    parameters.PacketFormat = feature.Format;
    parameters.EnableOffloads = feature.Offloads;
    parameters.AcceptBroadcastPackets = feature.Broadcast;
    return RunPhasedTest(adapter, feature.Slot, &parameters, settings, STOP_WORD(stop));
}

VEK_STATUS RunFeature(const FEATURE& feature, TULM_ADAPTER_NODE* adapter,
                      VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = CheckCapability(adapter, feature.Capability);
    if (status != VEK_SUCCESS) return status;
    const SAVED_OFFLOADS saved(adapter);
    return RunPass(feature, adapter, settings, stop);
}

// Every pass enables its own offloads and the feature's capability.
VEK_STATUS RunPasses(FEATURE feature, std::span<const PASS> passes, TULM_ADAPTER_NODE* adapter,
                     VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VEK_STATUS status = CheckCapability(adapter, feature.Capability);
    if (status != VEK_SUCCESS) return status;
    const SAVED_OFFLOADS saved(adapter);
    for (const PASS& pass : passes) {
        if (status != VEK_SUCCESS) break;
        if (!HasCapability(adapter, pass.Needs)) continue;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing %s offload.....\n", pass.Name);
        feature.Offloads = feature.Capability | pass.Offloads;
        feature.Format = pass.Format;
        status = RunPass(feature, adapter, settings, stop);
        if (stop != nullptr && IsStopped(stop)) break;
    }
    return status;
}

VEK_STATUS RunChecksumTest(FEATURE_SLOT slot, std::span<const PASS> passes,
                           TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                           TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t packets =
        HasCapability(adapter, kAllTunnels) ? kOffloadPacketsPerTunnel : kOffloadPackets;
    return RunPasses({.Slot = slot, .Packets = packets}, passes, adapter, settings, stop);
}

VEK_STATUS RunSctpTest(FEATURE_SLOT slot, VEK_CAPABILITY_MASK capability,
                       std::span<const PASS> passes, TULM_ADAPTER_NODE* adapter,
                       VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr || !HasCapability(adapter, capability)) {
        return VEK_NOT_IMPLEMENTED;
    }
    const FEATURE sctp{.Slot = slot,
                       .Capability = capability,
                       .MaxSize = TULM_TEST_PACKET_SIZE,
                       .Broadcast = true};
    return RunPasses(sctp, passes, adapter, settings, stop);
}

VEK_STATUS RunVlanTest(FEATURE_SLOT slot, TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                       TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS saved(adapter);
    const uint32_t max_size = std::max(MaxFrameSize(adapter), kVlanTagSize) - kVlanTagSize;
    TULM_TXRX_PARAMETERS parameters = LoopbackParameters(TULM_MIN_FRAME_SIZE, max_size);
    parameters.PacketsToSend = 0;
    return RunPhasedTest(adapter, slot, &parameters, settings, STOP_WORD(stop));
}

VEK_STATUS RunTunnelOffloadTest(FEATURE_SLOT slot, TULM_ADAPTER_NODE* adapter,
                                VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return RunFeature({.Slot = slot, .Packets = kOffloadPackets}, adapter, settings, stop);
}

// The caller's settings; without any, *own made the family's defaults in its default loopback.
VEK_LINK_SETTINGS* GivenOrLoopback(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* given,
                                   VEK_LINK_SETTINGS* own) {
    if (given != nullptr) return given;
    (void)_TulmGetTestLinkSettings(adapter, own);
    own->LoopbackMode = adapter->DefaultLoopbackMode;
    return own;
}

// Sizes of the random packets.
constexpr uint32_t kMinFilteredSize = 74;  // all headers that a filter looks at fit
constexpr uint32_t kMinIpSecSize = 91;
constexpr uint32_t kMaxProtectedSize = 1842;  // leaves room for what the hardware inserts
constexpr uint32_t kMaxQueuedSize = 4096;

constexpr FEATURE kQuvix{
    .Slot = &SLOTS::TestQuvix,
    .MaxSize = kMaxQueuedSize,
    .Format = TULM_FORMAT_VLAN,
};
constexpr FEATURE kDceArbiter{
    .Slot = &SLOTS::TestDceArbiter,
    .MaxSize = kMaxQueuedSize,
    .Format = TULM_FORMAT_ETHERNET,
};
constexpr FEATURE kMultipleRxQueues{
    .Slot = &SLOTS::TestMultipleRxQueues,
    .MaxSize = kMaxQueuedSize,
    .Format = TULM_FORMAT_ETHERNET,
};
constexpr FEATURE kNfsPacketType{
    .Slot = &SLOTS::TestNfsPacketType,
    .MinSize = 512,
    .MaxSize = kMaxQueuedSize,
};
constexpr FEATURE kLinkSec{
    .Slot = &SLOTS::TestLinkSec,
    .Capability = VEK_CAPABILITY_LINKSEC,
    .MaxSize = kMaxProtectedSize,
    .Format = TULM_FORMAT_TCP,
};
constexpr FEATURE kIpSec{
    .Slot = &SLOTS::TestIpSec,
    .Capability = VEK_CAPABILITY_IPSEC,
    .MinSize = kMinIpSecSize,
    .MaxSize = kMaxProtectedSize,
};
constexpr FEATURE kIpSecWithTso{
    .Slot = &SLOTS::TestIpSecWithTso,
    .Capability = VEK_CAPABILITY_IPSEC | VEK_CAPABILITY_TSO,
    .MinSize = kMinIpSecSize,
    .MaxSize = kMaxProtectedSize,
};
constexpr FEATURE kBcnTx{
    .Slot = &SLOTS::TestBcnTx,
    .Capability = VEK_CAPABILITY_BCN,
    .MaxSize = kMaxProtectedSize,
    .Offloads = VEK_CAPABILITY_BCN,
};
constexpr FEATURE kTimeSync{
    .Slot = &SLOTS::TestTimeSync,
    .Capability = VEK_CAPABILITY_TIME_SYNC,
    .MaxSize = 1400,
    .Offloads = VEK_CAPABILITY_TIME_SYNC,
};
constexpr FEATURE kFcoeTxRxFeatures{
    .Slot = &SLOTS::TestFcoeTxRxFeatures,
    .Capability = VEK_CAPABILITY_FCOE,
    .MaxSize = TULM_TEST_PACKET_SIZE,
    .Offloads = VEK_CAPABILITY_FCOE,
    .Broadcast = true,
};
constexpr FEATURE kRss{
    .Slot = &SLOTS::TestRssOffload,
    .Capability = VEK_CAPABILITY_RSS,
    .MinSize = kMinFilteredSize,
};
constexpr FEATURE kFiveTupleFilters{
    .Slot = &SLOTS::TestFiveTupleFilters,
    .MinSize = kMinFilteredSize,
    .Offloads = VEK_CAPABILITY_FIVE_TUPLE,
};
constexpr FEATURE kStrandelFilters{
    .Slot = &SLOTS::TestStrandelFilters,
    .Capability = VEK_CAPABILITY_STRANDEL,
    .MinSize = kMinFilteredSize,
    .Offloads = VEK_CAPABILITY_STRANDEL,
    .Broadcast = true,
};
constexpr FEATURE kNvgreFiltering{
    .Slot = &SLOTS::TestNvgreFiltering,
    .MinSize = kMinFilteredSize,
    .Broadcast = true,
};
constexpr FEATURE kVxlanFiltering{
    .Slot = &SLOTS::TestVxlanFiltering,
    .MinSize = kMinFilteredSize,
    .Broadcast = true,
};

constexpr TULM_TXRX_PARAMETERS RscParameters() {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketSize = 1800;
    parameters.PacketFormat = TULM_FORMAT_TCP;
    parameters.HwStatErrorThreshold = 1;
    parameters.EnableOffloads = VEK_CAPABILITY_RSC;
    parameters.ClearStatsCounts = true;
    parameters.GenerateRandomPacketData = true;
    parameters.GenerateRandomPayloadData = true;
    parameters.ConfirmEveryTransmit = true;
    parameters.DontResetAdapter = true;
    parameters.ContinueOnMissingPacket = true;
    parameters.StopOnHwStatError = true;
    parameters.StopOnDescWbError = true;
    return parameters;
}

constexpr TULM_TXRX_PARAMETERS BcnRxParameters() {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketCountLimit = 100;
    parameters.PacketsToSend = 1;
    parameters.PacketsToReceive = 1;
    parameters.PacketSize = 60;
    parameters.PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    parameters.ClearStatsCounts = true;
    parameters.ConfirmEveryTransmit = true;
    return parameters;
}

constexpr uint32_t kBcnFilterCount = 8;
constexpr uint32_t kSingleBcnFilter = 4;
constexpr uint32_t kLoopbackSettleMs = 100;

// Without settings of the caller the filter is tested in the adapter's default loopback.
VEK_STATUS TestBcnFilter(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings, uint32_t filter,
                         TULM_STOP_WORD* stop) {
    TULM_TXRX_PARAMETERS parameters = BcnRxParameters();
    adapter->TestState = TULM_STATE_TESTING;
    (void)TulmClearAdapterStatistics(adapter);
    (void)_TulmStartAdapterForTest(adapter, &parameters, settings, true);

    VEK_LINK_SETTINGS saved;
    const bool loop = settings == nullptr && ReadLinkSettings(adapter, &saved) == VEK_SUCCESS;
    if (loop) {
        VEK_LINK_SETTINGS loopback = saved;
        loopback.LoopbackMode = adapter->DefaultLoopbackMode;
        ApplyLinkSettings(adapter, &loopback);
        VekDelayMilliseconds(kLoopbackSettleMs);
    }
    const VEK_STATUS status = CallTest(adapter, &SLOTS::TestBcnRx, &parameters, filter, stop);
    adapter->TestState = TULM_STATE_IDLE;
    if (!loop) return status;
    // Left unchanged, it would be the test's.
    if (saved.LoopbackMode == TULM_LOOPBACK_UNCHANGED) saved.LoopbackMode = TULM_LOOPBACK_NONE;
    ApplyLinkSettings(adapter, &saved);
    return status;
}

}  // namespace

VEK_STATUS TulmTestTxChecksumOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                     TULM_STOP_WORD* stop) {
    return RunChecksumTest(&SLOTS::TestTxChecksumOffload, kTxChecksumPasses, adapter, settings,
                           stop);
}

VEK_STATUS TulmTestRxChecksumOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                     TULM_STOP_WORD* stop) {
    return RunChecksumTest(&SLOTS::TestRxChecksumOffload, kRxChecksumPasses, adapter, settings,
                           stop);
}

VEK_STATUS TulmTestRssOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              TULM_STOP_WORD* stop) {
    return RunPasses(kRss, kRssPasses, adapter, settings, stop);
}

VEK_STATUS TulmTestSctpTxCrcOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                    TULM_STOP_WORD* stop) {
    return RunSctpTest(&SLOTS::TestSctpTxCrcOffload, VEK_CAPABILITY_SCTP_TX_CRC, kSctpTxPasses,
                       adapter, settings, stop);
}

VEK_STATUS TulmTestSctpRxCrcOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                    TULM_STOP_WORD* stop) {
    return RunSctpTest(&SLOTS::TestSctpRxCrcOffload, VEK_CAPABILITY_SCTP_RX_CRC, kSctpRxPasses,
                       adapter, settings, stop);
}

VEK_STATUS TulmTestVlan(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                        TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    return RunVlanTest(&SLOTS::TestVlan, adapter, settings, stop);
}

VEK_STATUS TulmTestPortVlan(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                            TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    return RunVlanTest(&SLOTS::TestPortVlan, adapter, settings, stop);
}

VEK_STATUS TulmTestQuvix(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                         TULM_STOP_WORD* stop) {
    return RunFeature(kQuvix, adapter, settings, stop);
}

VEK_STATUS TulmTestDceArbiter(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              TULM_STOP_WORD* stop) {
    return RunFeature(kDceArbiter, adapter, settings, stop);
}

VEK_STATUS TulmTestMultipleRxQueues(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                    TULM_STOP_WORD* stop) {
    return RunFeature(kMultipleRxQueues, adapter, settings, stop);
}

VEK_STATUS TulmTestNfsPacketType(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_STOP_WORD* stop) {
    return RunFeature(kNfsPacketType, adapter, settings, stop);
}

VEK_STATUS TulmTestLinkSec(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                           TULM_STOP_WORD* stop) {
    return RunFeature(kLinkSec, adapter, settings, stop);
}

VEK_STATUS TulmTestIpSec(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                         TULM_STOP_WORD* stop) {
    return RunFeature(kIpSec, adapter, settings, stop);
}

VEK_STATUS TulmTestIpSecWithTso(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                TULM_STOP_WORD* stop) {
    return RunFeature(kIpSecWithTso, adapter, settings, stop);
}

VEK_STATUS TulmTestBcnTx(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                         TULM_STOP_WORD* stop) {
    return RunFeature(kBcnTx, adapter, settings, stop);
}

VEK_STATUS TulmTestTimeSync(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                            TULM_STOP_WORD* stop) {
    return RunFeature(kTimeSync, adapter, settings, stop);
}

VEK_STATUS TulmTestFcoeTxRxFeatures(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                    TULM_STOP_WORD* stop) {
    return RunFeature(kFcoeTxRxFeatures, adapter, settings, stop);
}

VEK_STATUS TulmTestStrandelFilters(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                   TULM_STOP_WORD* stop) {
    return RunFeature(kStrandelFilters, adapter, settings, stop);
}

VEK_STATUS TulmTestNvgreFiltering(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_STOP_WORD* stop) {
    return RunFeature(kNvgreFiltering, adapter, settings, stop);
}

VEK_STATUS TulmTestVxlanFiltering(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_STOP_WORD* stop) {
    return RunFeature(kVxlanFiltering, adapter, settings, stop);
}

VEK_STATUS TulmTestNvgreOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                TULM_STOP_WORD* stop) {
    return RunTunnelOffloadTest(&SLOTS::TestNvgreOffload, adapter, settings, stop);
}

VEK_STATUS TulmTestVxlanOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                TULM_STOP_WORD* stop) {
    return RunTunnelOffloadTest(&SLOTS::TestVxlanOffload, adapter, settings, stop);
}

VEK_STATUS TulmTestRscOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              TULM_STOP_WORD* stop) {
    const VEK_STATUS status = CheckCapability(adapter, VEK_CAPABILITY_RSC);
    if (status != VEK_SUCCESS) return status;
    const SAVED_LOOPBACK loopback(adapter);  // the reset may end it
    const SAVED_OFFLOADS saved(adapter);
    (void)VekResetAdapter(adapter->VekHandle);
    TULM_TXRX_PARAMETERS parameters = RscParameters();
    VEK_LINK_SETTINGS own;
    return RunPhasedTest(adapter, &SLOTS::TestRscOffload, &parameters,
                         GivenOrLoopback(adapter, settings, &own), STOP_WORD(stop));
}

VEK_STATUS TulmTestFiveTupleFilters(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                    TULM_STOP_WORD* stop) {
    const VEK_STATUS status = CheckCapability(adapter, VEK_CAPABILITY_FIVE_TUPLE);
    if (status != VEK_SUCCESS &&
        CheckCapability(adapter, VEK_CAPABILITY_FIVE_TUPLE_OLD) != VEK_SUCCESS) {
        return status;
    }
    VEK_LINK_SETTINGS own;
    return RunFeature(kFiveTupleFilters, adapter, GivenOrLoopback(adapter, settings, &own), stop);
}

VEK_STATUS TulmTestFiveTupleFilterOffload(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                          TULM_STOP_WORD* stop) {
    return TulmTestFiveTupleFilters(adapter, settings, stop);
}

VEK_STATUS TulmRunWakeUpFilterTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS saved(adapter);
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketSize = TULM_TEST_PACKET_SIZE;
    parameters.ClearStatsCounts = true;
    parameters.AcceptBroadcastPackets = true;
    return RunPhasedTest(adapter, &SLOTS::TestWakeUpFilters, &parameters, nullptr, stop);
}

VEK_STATUS TulmTestBcnRx(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings, uint32_t variant,
                         TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // Switching a filter off tells whether the adapter has any.
    if (VekSetupBcnFilter(adapter->VekHandle, 0, 0, 0, 0) == VEK_NOT_IMPLEMENTED)
        return VEK_NOT_IMPLEMENTED;
    const SAVED_LOOPBACK loopback(adapter);  // the reset may end it
    const SAVED_OFFLOADS offloads(adapter);
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    (void)VekResetAdapter(adapter->VekHandle);

    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t filter = 0; filter < kBcnFilterCount && !IsStopped(word); ++filter) {
        if (variant <= TULM_BCN_ONE_FILTER && filter != kSingleBcnFilter) continue;
        status = VekFirstFailure(status, TestBcnFilter(adapter, settings, filter, word));
    }
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
