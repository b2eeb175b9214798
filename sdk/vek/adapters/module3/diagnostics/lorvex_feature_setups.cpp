#include "module3/diagnostics/lorvex_feature_setups.h"

#include <iterator>

#include "engine/engine.h"
#include "entry/test_frame.h"
#include "families/stalled_transmit.h"
#include "generic/time_stamps.h"
#include "module3/diagnostics/lorvex_loopback_tests.h"
#include "vek/link.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t DMAC_CONTROL = 0x2400;
constexpr uint32_t DMAC_CONTROL_ENABLE = 1u << 31;
constexpr BIT_FIELD DMAC_CONTROL_WATCHDOG = Bits(15, 0);

constexpr uint32_t kDmacPackets = 100;
constexpr uint8_t kIeeeTestFrame = 1;
constexpr uint32_t kPacingPerWatchdogUnitUs = 64;

constexpr uint8_t TUPLE_TCP = 0, TUPLE_UDP = 1, TUPLE_SCTP = 2, TUPLE_PROTOCOLS = 3;
constexpr uint8_t kTupleMasks[] = {16, 15, 13, 14, 12, 4, 0};  // for the priorities 1 to 7
constexpr uint8_t kProtocolPriority = 2;  // its filters compare nothing but the protocol

constexpr uint8_t FLOW_TUNNELLED = 13;
constexpr uint32_t FLOW_TUNNEL_MODE = 0x40'0000;

uint8_t TupleProtocol(uint32_t index, uint8_t priority) {
    if (priority == 1) return TUPLE_TCP;
    if (priority == kProtocolPriority) return index % 2 != 0 ? TUPLE_SCTP : TUPLE_UDP;
    return index % TUPLE_PROTOCOLS;
}

void FillTuple(uint32_t index, uint32_t queues, VEK_FIVE_TUPLE_FILTER* filter) {
    filter->Priority = index % std::size(kTupleMasks) + 1;
    filter->Mask = kTupleMasks[filter->Priority - 1];
    filter->SourceAddress = filter->DestinationPort = index + 1;
    filter->DestinationAddress = filter->SourcePort = index + 257;
    filter->Protocol = TupleProtocol(index, filter->Priority);
    if (queues == 0) return;
    filter->Queue = index % queues;
    filter->QueueEnabled = 1;
}

}  // namespace

VEK_STATUS _TulmLorvexTestDmac(TULM_ADAPTER_NODE* adapter) {
    uint32_t control = 0;
    (void)VekReadMacRegister32(adapter->VekHandle, DMAC_CONTROL, &control);
    (void)VekWriteMacRegister32(adapter->VekHandle, DMAC_CONTROL, control | DMAC_CONTROL_ENABLE);

    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketsToSend = kDmacPackets;
    parameters.PacketFormat = TulmPacketFormat(kIeeeTestFrame, TULM_PATTERN_INCREMENTING);
    parameters.PacketPacingMicrosecondValue =
        GetBits(control, DMAC_CONTROL_WATCHDOG) * kPacingPerWatchdogUnitUs;
    parameters.IgnoreLinkStatus = true;

    VEK_LINK_SETTINGS settings{};
    settings.Size = sizeof settings;
    settings.AutoNegAdvertisedSpeedDuplex = settings.ForcedSpeedDuplex = VEK_SPEED_10G;
    settings.LoopbackMode = TULM_LOOPBACK_MAC;
    return _TulmTransmitUnlessStalled(adapter, &parameters, &settings);
}

VEK_STATUS _TulmLorvexTestTimeSync(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VEK_LINK_SETTINGS own{};
    if (settings == nullptr) {
        if (_TulmGetTestLinkSettings(adapter, &own) != VEK_SUCCESS) {
            return VekTraceFailure(_TulmMakeStatus(TULM_TIME_SYNC_TEST_FAILED),
                                   TULM_TRACE_TEST_ERROR, "Unable to get link settings!\n");
        }
        own.LoopbackMode = _TulmLorvexHasInternalPhy(adapter) ? TULM_LOOPBACK_TRANSCEIVER
                           : _TulmLorvexHasCopperPhy(adapter) ? TULM_LOOPBACK_PHY
                                                              : TULM_LOOPBACK_MAC;
    }
    return _TulmGenericTestTimeSync(adapter, parameters, GivenOr(settings, &own), stop);
}

VEK_STATUS _TulmLorvexSetupFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                            VEK_FIVE_TUPLE_CONFIGURATION* configuration) {
    const uint32_t count = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FIVE_TUPLE);
    const uint32_t queues = VekGetRxQueueCount(adapter->VekHandle);
    configuration->ProtocolMask = 1 << TUPLE_TCP | 1 << TUPLE_UDP | 1 << TUPLE_SCTP;
    bool has_queue[TUPLE_PROTOCOLS] = {};
    for (uint32_t index = 0; index < count; ++index) {
        VEK_FIVE_TUPLE_FILTER& filter = configuration->Filters[index];
        FillTuple(index, queues, &filter);
        if (filter.Priority != kProtocolPriority || has_queue[filter.Protocol]) continue;
        has_queue[filter.Protocol] = true;
        configuration->QueuePerProtocol[filter.Protocol] = filter.Queue;
    }
    configuration->ClearFirst = 1;
    return VekSetFiveTupleFilterConfiguration(adapter->VekHandle, configuration, 1);
}

VEK_STATUS _TulmLorvexConfigureFiltersForTunneledPackets(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                                         TULM_TXRX_PARAMETERS* parameters) {
    const uint32_t count = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FLOW);
    parameters->EnableOffloads = VEK_CAPABILITY_STRANDEL;
    if (count == 0) return VEK_NOT_IMPLEMENTED;
    auto* filters = VekAllocate<VEK_FLOW_FILTER>(count);
    if (filters == nullptr) {
        return VekTraceFailure(VEK_NOT_ENOUGH_SPACE, TULM_TRACE_TEST_ERROR,
                               "Failed to allocate memory for Strandel filters.\n");
    }
    filters[0].Protocol = FLOW_TUNNELLED;
    filters[0].Queue = static_cast<uint8_t>(queue);
    filters[0].Reserved4 = 1;
    filters[0].Mode = FLOW_TUNNEL_MODE;
    for (uint32_t index = 1; index < count; ++index) filters[index].Remove = 1;

    VEK_FLOW_FILTER_CONFIGURATION configuration{};
    configuration.Filters = filters;
    configuration.PerfectMatch = 1;
    configuration.Reinitialize = 1;
    const VEK_STATUS status = VekSetFlowFilterConfiguration(adapter->VekHandle, &configuration, 1);
    VekFreeMemory(filters);
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}
