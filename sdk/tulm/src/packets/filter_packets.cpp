#include "packets/filter_packets.h"

#include <algorithm>
#include <iterator>

#include "packets/assembly.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "packets/sctp.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t SOURCE_GENERATED = 1, SOURCE_RANDOM = 2;  // else the list
constexpr uint32_t kTransports[] = {TULM_HEADER_TCP, TULM_HEADER_UDP, TULM_HEADER_SCTP};
constexpr uint32_t kProtocols = std::size(kTransports);

struct FLOW {
    uint32_t Source;
    uint32_t Destination;
    uint16_t SourcePort;
    uint16_t DestinationPort;
    uint32_t Protocol;  // index of kTransports
};

FLOW FlowOf(const VEK_FIVE_TUPLE_FILTER& filter) {
    return {filter.SourceAddress, filter.DestinationAddress, filter.SourcePort,
            filter.DestinationPort, filter.Protocol};
}

FLOW FlowOf(const VEK_FLOW_FILTER& filter) {
    return {filter.SourceAddress[3], filter.DestinationAddress[3], filter.SourcePort,
            filter.DestinationPort, filter.Protocol & 3u};
}

FLOW RandomFlow(uint32_t index) {
    FLOW flow;
    flow.DestinationPort = _TulmRandom();
    flow.SourcePort = _TulmRandom();
    flow.Destination = _TulmRandom();
    flow.Source = _TulmRandom();
    flow.Protocol = index % kProtocols;
    return flow;
}

bool IsInMask(const FLOW& flow, uint16_t mask) {
    return flow.Protocol < 16 && (mask >> flow.Protocol & 1) != 0;
}

void PrepareChain(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, const FLOW& flow) {
    parameters->PacketFormat =
        TulmPacketFormat(TULM_PACKET_PREPARED, TulmDataPattern(parameters->PacketFormat));
    (void)_TulmClearPacketHeaders(adapter);
    if (flow.Protocol < kProtocols) {
        uint8_t* transport = _TulmAddPacketHeader(adapter, kTransports[flow.Protocol])->Header;
        Put16(transport + SOURCE_PORT, flow.SourcePort);
        Put16(transport + DESTINATION_PORT, flow.DestinationPort);
    }
    uint8_t* ip = _TulmAddPacketHeader(adapter, TULM_HEADER_IPV4)->Header;
    Put32(ip + IPV4_SOURCE, flow.Source);
    Put32(ip + IPV4_DESTINATION, flow.Destination);
    _TulmAddressHeaderToItself(_TulmAddPacketHeader(adapter, TULM_HEADER_ETHERNET));
    if (_TulmFindPacketHeader(adapter, TULM_HEADER_SCTP) != nullptr) {
        _TulmAddSctpChunk(adapter, parameters, SCTP_WHOLE_UNORDERED, SCTP_CHUNK_DATA, nullptr, 0);
    }
    adapter->PacketContext->ChainPrepared = true;
}

// `listed` is the size of the record's list.
template <typename RECORD>
void PrepareForFilter(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, RECORD* record,
                      uint32_t listed, uint32_t kind, uint32_t number) {
    if (adapter->PacketContext == nullptr || record == nullptr || record->Filters == nullptr)
        return;
    const uint32_t count = std::max(VekGetFilterCapability(adapter->VekHandle, kind), 1u);
    const uint32_t index = number % count;
    record->CurrentFilter = static_cast<uint8_t>(index);

    if (IsOneOf(record->PacketSource, SOURCE_GENERATED, SOURCE_RANDOM)) {
        FLOW flow = record->PacketSource == SOURCE_RANDOM
                        ? RandomFlow(index)
                        : FlowOf(record->Generated[index % std::size(record->Generated)]);
        for (uint32_t step = 1; step < kProtocols && !IsInMask(flow, record->ProtocolMask);
             ++step) {
            flow.Protocol = (flow.Protocol + 1) % kProtocols;
        }
        return PrepareChain(adapter, parameters, flow);
    }
    if (count > listed) return;
    for (uint32_t step = 0; step < count; ++step) {
        const FLOW flow = FlowOf(record->Filters[(index + step) % count]);
        if (IsInMask(flow, record->ProtocolMask)) return PrepareChain(adapter, parameters, flow);
        if (_TulmCountPacketHeaders(adapter->PacketContext) != 0) return;
    }
}

void AddRssNetworkHeader(TULM_ADAPTER_NODE* adapter, const TULM_RSS_TEST_CASE& row) {
    if (IsOneOf(row.RssType, TULM_RSS_IPV6_TCP, TULM_RSS_IPV6_EXTENDED, TULM_RSS_IPV6)) {
        uint8_t* ip = _TulmAddPacketHeader(adapter, TULM_HEADER_IPV6)->Header;
        std::memcpy(ip + IPV6_SOURCE, row.SourceAddress, sizeof row.SourceAddress);
        std::memcpy(ip + IPV6_DESTINATION, row.DestinationAddress, sizeof row.DestinationAddress);
        return;
    }
    TULM_HEADER_SLOT* ip = _TulmAddPacketHeader(adapter, TULM_HEADER_IPV4);
    Put16(ip->Header + IPV4_FRAGMENT, IPV4_DONT_FRAGMENT);
    Put32(ip->Header + IPV4_SOURCE, row.SourceAddress[3]);
    Put32(ip->Header + IPV4_DESTINATION, row.DestinationAddress[3]);
    ip->ComputeChecksum = true;
}

}  // namespace

VEK_STATUS _TulmBuildFiveTupleTestPacket(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters, uint32_t number) {
    if (!VekIsOffloadEnabled(adapter->VekHandle, VEK_CAPABILITY_FIVE_TUPLE)) return VEK_SUCCESS;
    uint32_t listed = 0;
    VEK_FIVE_TUPLE_CONFIGURATION* record = _VekGetFiveTupleRecord(adapter->VekHandle, &listed);
    PrepareForFilter(adapter, parameters, record, listed, VEK_FILTER_FIVE_TUPLE, number);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmBuildStrandelTestPacket(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters, uint32_t number) {
    if (!VekIsOffloadEnabled(adapter->VekHandle, VEK_CAPABILITY_STRANDEL)) return VEK_SUCCESS;
    uint32_t listed = 0;
    VEK_FLOW_FILTER_CONFIGURATION* record = _VekGetFlowFilterRecord(adapter->VekHandle, &listed);
    PrepareForFilter(adapter, parameters, record, listed, VEK_FILTER_FLOW, number);
    return VEK_SUCCESS;
}

uint16_t _TulmBuildRssTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 const TULM_RSS_TEST_CASE* table, uint32_t row,
                                 const uint8_t* destination, uint8_t* packet) {
    if (adapter->PacketContext == nullptr) return 0;
    const VEK_CAPABILITY_MASK offloads = VekGetEnabledOffloads(adapter->VekHandle);
    (void)_TulmClearPacketHeaders(adapter);
    const TULM_RSS_TEST_CASE flow = (offloads & VEK_CAPABILITY_RSS) != 0 && table != nullptr
                                        ? table[row]
                                        : TULM_RSS_TEST_CASE{};

    if (!IsOneOf(flow.RssType, TULM_RSS_IPV4, TULM_RSS_IPV6_EXTENDED, TULM_RSS_IPV6)) {
        _TulmSetUpTcpConnection(_TulmAddPacketHeader(adapter, TULM_HEADER_TCP), flow.SourcePort,
                                flow.DestinationPort, TCP_SUM_FULL);
    }
    if ((offloads & VEK_CAPABILITY_CTSL3) != 0) _TulmAddPacketHeader(adapter, TULM_HEADER_CTSL3);
    AddRssNetworkHeader(adapter, flow);
    TULM_HEADER_SLOT* link = _TulmAddPacketHeader(
        adapter, (offloads & VEK_CAPABILITY_CTSL2) != 0 ? TULM_HEADER_CTSL2
                 : (offloads & VEK_CAPABILITY_SIA) != 0 ? TULM_HEADER_SIA
                                                        : TULM_HEADER_ETHERNET);
    _TulmAddressHeaderToItself(link);
    _TulmSetHeaderDestination(link, destination);

    const uint64_t format = parameters->PacketFormat;
    parameters->PacketFormat = TulmPacketFormat(TULM_PACKET_PREPARED, TULM_PATTERN_RANDOM);
    const uint16_t length =
        _TulmBuildPacketFromHeaderChain(adapter, parameters, nullptr, 0, packet);
    parameters->PacketFormat = format;
    return length;
}
