// Test packets under the adapter's current IPsec security association.
#include <numeric>

#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "packets/test_packet.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t MODE_AH = 0, MODE_AUTHENTICATE = 1, MODE_ENCRYPT = 2;
constexpr uint32_t kAcknowledgement = 45;

void AddHeaders(TULM_ADAPTER_NODE* adapter, const VEK_IPSEC_ASSOCIATION& association,
                uint32_t transport, bool tso, const uint8_t* destination) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, transport);
    if (IsOneOf(transport, TULM_HEADER_TCP, TULM_HEADER_UDP)) {
        Put16(slot->Header + SOURCE_PORT, PORT_OFFLOAD_SOURCE);
        Put16(slot->Header + DESTINATION_PORT, PORT_OFFLOAD_DESTINATION);
    }
    if (transport == TULM_HEADER_TCP) {
        Put32(slot->Header + TCP_SEQUENCE, association.TcpSequence);
        Put32(slot->Header + TCP_ACKNOWLEDGEMENT, kAcknowledgement);
        if (tso) slot->ChecksumMode = TCP_SUM_PSEUDO_NO_LENGTH;
    }

    const bool ah = association.Mode == MODE_AH;
    slot = _TulmAddPacketHeader(adapter, ah ? TULM_HEADER_AH : TULM_HEADER_ESP);
    Put32(slot->Header + (ah ? AH_SPI : ESP_SPI), association.Spi);
    Put32(slot->Header + (ah ? AH_SEQUENCE : ESP_SEQUENCE), association.Sequence);

    slot = _TulmAddPacketHeader(adapter, TULM_HEADER_IPV4);
    Put32(slot->Header + IPV4_DESTINATION, association.Address[3]);
    if (tso) {
        Put32(slot->Header + IPV4_SOURCE, IPV4_OFFLOAD_SOURCE);
        slot->ComputeChecksum = false;
    }
    _TulmSetHeaderDestination(_TulmAddPacketHeader(adapter, TULM_HEADER_ETHERNET), destination);
}

// Returns its length. The hardware fills in the integrity check value.
uint32_t AppendEspTrailer(TULM_ADAPTER_NODE* adapter, uint32_t transport, uint8_t* packet,
                          uint32_t length) {
    const uint32_t padding = InWholeWords(length) - length, added = padding + TRAILER_BYTES;
    uint8_t* trailer = packet + length;
    std::memset(trailer, 0, added);
    std::iota(trailer, trailer + padding, uint8_t{0});
    trailer[padding] = padding;
    trailer[padding + 1] = transport == TULM_HEADER_TCP   ? PROTOCOL_TCP
                           : transport == TULM_HEADER_UDP ? PROTOCOL_UDP
                                                          : PROTOCOL_TEST;

    VEK_ADAPTER_CONFIGURATION layout{};
    (void)_VekGetAdapterConfiguration(adapter->VekHandle, &layout);
    layout.EspTrailerLength = added;
    layout.IpHeaderLength += added;
    (void)VekSetAdapterConfiguration(adapter->VekHandle, &layout);

    uint8_t* ip = packet + ETHERNET_BYTES;
    _TulmSwapIpv4HeaderToHost(ip);
    Put16(ip + IPV4_LENGTH, Get16(ip + IPV4_LENGTH) + added);
    Put16(ip + IPV4_CHECKSUM, _TulmSumIpv4Header(ip));
    _TulmSwapIpv4Header(ip);
    return added;
}

}  // namespace

uint16_t _TulmBuildIpsecTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   const uint8_t* destination, uint16_t data_length,
                                   const uint8_t* data, uint32_t transport, uint8_t* packet,
                                   uint32_t room) {
    if (adapter->PacketContext == nullptr) return 0;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const bool tso = (VekGetEnabledOffloads(handle) & VEK_CAPABILITY_TSO) != 0;
    (void)_TulmClearPacketHeaders(adapter);
    VEK_IPSEC_ASSOCIATION* association =
        _VekGetIpSecTableEntry(handle, VekGetCurrentIpSecSa(handle, nullptr));
    if (association == nullptr) return 0;
    ++association->Sequence;

    AddHeaders(adapter, *association, transport, tso, destination);
    _TulmChoosePacketSize(parameters, _TulmGetHeaderLengthForPacketType(
                                          adapter, PacketTypeOf(parameters->PacketFormat)));
    const bool trailer = !tso && IsOneOf(association->Mode, MODE_AUTHENTICATE, MODE_ENCRYPT);
    const uint16_t length = _TulmBuildPacketFromHeaderChain(
        adapter, parameters, data, data_length, packet, room - (trailer ? MAX_TRAILER_BYTES : 0));
    if (length == 0) return 0;

    if (transport == TULM_HEADER_TCP) {
        const uint32_t tcp = ETHERNET_BYTES + IPV4_BYTES + adapter->PacketContext->Slots[1].Length;
        association->TcpSequence = GetBig32(packet + tcp + TCP_SEQUENCE);
    }
    return trailer ? length + AppendEspTrailer(adapter, transport, packet, length) : length;
}
