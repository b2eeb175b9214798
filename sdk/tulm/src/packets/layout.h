// Header types, packet types, and the places of the fields in each header.
// Until a header is converted (byte_order.h) its multi-byte fields are host-order integers.
#pragma once
#include <cstdint>
#include <cstring>

// TULM_HEADER_SLOT::Type. As a packet type, such a code asks for a frame around that header.
enum TULM_HEADER_TYPE : uint32_t {
    TULM_HEADER_NONE = 0,
    TULM_HEADER_PLAIN = 1,  // the 802.3 header of a plain test frame
    TULM_HEADER_TEST = 2,
    TULM_HEADER_ETHERNET = 3,
    TULM_HEADER_SNAP = 4,
    TULM_HEADER_FCOE_DEVICE = 10,
    TULM_HEADER_FCOE = 11,
    TULM_HEADER_FCOE_DEVICE_CLASS2 = 22,
    TULM_HEADER_FCOE_CLASS2 = 23,
    TULM_HEADER_VLAN = 25,
    TULM_HEADER_VLAN_SNAP = 26,
    TULM_HEADER_PTP = 27,
    TULM_HEADER_VLAN_PTP = 28,  // only reported by parsers
    TULM_HEADER_8023 = 29,
    TULM_HEADER_8023_RESERVED = 30,  // cannot be built
    TULM_HEADER_IPV4 = 31,
    TULM_HEADER_IPV6 = 32,
    TULM_HEADER_AH = 33,
    TULM_HEADER_ESP = 34,
    TULM_HEADER_TCP = 36,
    TULM_HEADER_UDP = 37,
    TULM_HEADER_SCTP = 38,
    TULM_HEADER_RPC_CALL = 39,
    TULM_HEADER_RPC_REPLY = 40,
    TULM_HEADER_SIA = 41,
    TULM_HEADER_CTSL2 = 42,
    TULM_HEADER_CTSL3 = 43,
    TULM_HEADER_NVGRE = 53,
    TULM_HEADER_VXLAN = 54,
};

// Packet types that code asks for by name; header_chain.cpp has the chains of all.
constexpr uint32_t TULM_PACKET_RAW = 0;
constexpr uint32_t TULM_PACKET_SCTP = 12;
constexpr uint32_t TULM_PACKET_TCP_CTSL3 = 20;
constexpr uint32_t TULM_PACKET_SCTP_CTSL2 = 49;
constexpr uint32_t TULM_PACKET_UDP_CTSL3 = 50;
constexpr uint32_t TULM_PACKET_SCTP_SIA = 52;
constexpr uint32_t TULM_PACKET_PREPARED = 55;  // from the prepared chain; raw without one

constexpr uint32_t PacketTypeOf(uint64_t format) { return static_cast<uint8_t>(format >> 16); }

constexpr uint32_t TULM_MAX_HEADERS = 8;
constexpr uint32_t FABRIC_TAG_BYTES = 8, CRC_BYTES = 4, MAX_OPTION_BYTES = 40;

// Link headers
constexpr uint32_t MAC_BYTES = 6, MAC_SOURCE = 6, MAC_TYPE = 12, ETHERNET_BYTES = 14;
constexpr uint32_t VLAN_CONTROL = 14, VLAN_TYPE = 16, VLAN_TAG_BYTES = 4, VLAN_BYTES = 18;
constexpr uint32_t LLC_SNAP_BYTES = 8, SNAP_BYTES = 22, VLAN_SNAP_BYTES = 26;
constexpr uint32_t MAX_8023_LENGTH = 1500;
constexpr uint8_t LLC_SNAP[] = {0xAA, 0xAA, 0x03};
constexpr uint16_t ETHER_TYPE_IPV4 = 0x0800, ETHER_TYPE_VLAN = 0x8100, ETHER_TYPE_IPV6 = 0x86DD;
constexpr uint16_t ETHER_TYPE_TEST = 0x8887, ETHER_TYPE_NONE = 0x8888, ETHER_TYPE_PTP = 0x88F7;
constexpr uint16_t ETHER_TYPE_FCOE = 0x8906, ETHER_TYPE_BRIDGED = 0x6558;

constexpr uint32_t TEST_SIGNATURE = 18, TEST_LENGTH = 36, TEST_SEQUENCE = 40, TEST_CRC = 44;
constexpr uint32_t TEST_BYTES = 48;
constexpr char TEST_SIGNATURE_TEXT[] = "ADAPTER DIAGNOSTIC";  // behind four zero bytes
constexpr char COMMAND_SIGNATURE_TEXT[] = "TULM COMMAND";
constexpr uint32_t COMMAND_SIGNATURE = 14, COMMAND_NUMBER = 26, COMMAND_DATA = 30,
                   COMMAND_BYTES = 100;
constexpr uint32_t PTP_VERSION = 1, PTP_LENGTH = 2, PTP_FLAGS = 6, PTP_CLOCK = 20, PTP_PORT = 28;
constexpr uint32_t PTP_SEQUENCE = 30, PTP_BYTES = 34;
constexpr uint32_t FCOE_BYTES = 64, FCOE_DEVICE_BYTES = 128;  // with the trailer

// Network headers. Version and header length of IPv4 share a 16-bit field with the type of
// service, and so do its time to live and protocol.
constexpr uint32_t IPV4_LENGTH = 2, IPV4_ID = 4, IPV4_FRAGMENT = 6, IPV4_TTL_PROTOCOL = 8;
constexpr uint32_t IPV4_CHECKSUM = 10, IPV4_SOURCE = 12, IPV4_DESTINATION = 16, IPV4_BYTES = 20;
constexpr uint16_t IPV4_PLAIN_VERSION = 0x4500, IPV4_FULL_TTL = 0xFF00;
constexpr uint32_t IPV4_OFFLOAD_SOURCE = 0xC044'0001;  // 192.68.0.1
constexpr uint32_t IPV4_OFFLOAD_DESTINATION = 0xC044'0002;
constexpr uint16_t IPV4_DONT_FRAGMENT = 0x4000;
constexpr uint32_t IPV6_LENGTH = 4, IPV6_NEXT = 6, IPV6_HOPS = 7, IPV6_SOURCE = 8;
constexpr uint32_t IPV6_DESTINATION = 24, IPV6_BYTES = 40;
constexpr uint32_t AH_LENGTH = 1, AH_SPI = 4, AH_SEQUENCE = 8, AH_VECTOR = 12;
constexpr uint32_t AH_BYTES = 36, AH_IPV6_BYTES = 40;
constexpr uint32_t ESP_SPI = 0, ESP_SEQUENCE = 4, ESP_VECTOR = 8, ESP_BYTES = 16;
constexpr uint32_t TRAILER_BYTES = 18, MAX_TRAILER_BYTES = 21;  // ESP, CTSL3; with padding
constexpr uint32_t CTSL3_BYTES = 16, TUNNEL_BYTES = 8;
constexpr uint16_t GRE_KEY_PRESENT = 0x2000;
constexpr uint8_t VXLAN_FLAGS = 0x08;

enum IP_PROTOCOL : uint8_t {
    PROTOCOL_HOP_BY_HOP = 0,
    PROTOCOL_ICMP = 1,
    PROTOCOL_IPV4 = 4,
    PROTOCOL_TCP = 6,
    PROTOCOL_UDP = 17,
    PROTOCOL_IPV6 = 41,
    PROTOCOL_ROUTING = 43,
    PROTOCOL_FRAGMENT = 44,
    PROTOCOL_GRE = 47,
    PROTOCOL_ESP = 50,
    PROTOCOL_AH = 51,
    PROTOCOL_NO_NEXT = 59,
    PROTOCOL_DESTINATION = 60,
    PROTOCOL_SCTP = 132,
    PROTOCOL_TEST = 253,
    PROTOCOL_TEST_IPV6 = 254,
};

// Transport headers
constexpr uint32_t SOURCE_PORT = 0, DESTINATION_PORT = 2;
constexpr uint16_t PORT_NFS = 2049, PORT_OFFLOAD_SOURCE = 1025, PORT_OFFLOAD_DESTINATION = 23;
constexpr uint32_t TCP_SEQUENCE = 4, TCP_ACKNOWLEDGEMENT = 8, TCP_FLAGS = 12, TCP_WINDOW = 14;
constexpr uint32_t TCP_CHECKSUM = 16, TCP_BYTES = 20;
constexpr uint16_t TCP_FIN = 0x01, TCP_SYN = 0x02, TCP_PSH = 0x08, TCP_ACK = 0x10,
                   TCP_RESERVED = 0x0FC0;
constexpr uint32_t TCP_SUM_FULL = 0, TCP_SUM_PSEUDO = 1, TCP_SUM_PSEUDO_NO_LENGTH = 2;
constexpr uint32_t UDP_LENGTH = 4, UDP_CHECKSUM = 6, UDP_BYTES = 8;
constexpr uint32_t SCTP_TAG = 4, SCTP_CHECKSUM = 8, SCTP_BYTES = 12;
constexpr uint32_t CHUNK_LENGTH = 2, CHUNK_HEADER_BYTES = 4;

// RPC messages as a slot holds them: credential and verifier have 400 bytes each there, and only
// their used part, in whole words, on the wire.
constexpr uint32_t RPC_AREA_BYTES = 400, RPC_RECORD_MARK_BYTES = 4;
constexpr uint32_t RPC_CALL_FIELDS[] = {0, 2, 100963, 4, 38};  // type, versions, program, procedure
constexpr uint32_t RPC_CALL_CREDENTIAL = 20, RPC_CALL_VERIFIER = 424;  // each: length, then bytes
constexpr uint32_t RPC_CALL_TAIL = 828, RPC_CALL_DATA_LENGTH = 848, RPC_CALL_TAIL_BYTES = 24;
constexpr uint32_t RPC_CALL_BYTES = 52;
constexpr uint32_t RPC_REPLY_TYPE = 4, RPC_REPLY_VERIFIER = 12, RPC_REPLY_STATUS = 416;
constexpr uint32_t RPC_REPLY_DATA_LENGTH = 428, RPC_REPLY_BYTES = 32, RPC_TYPE_REPLY = 1;

// ---- Fields at any address: in host order, and in network order ("Big")

inline uint16_t Get16(const uint8_t* at) {
    uint16_t value;
    std::memcpy(&value, at, sizeof value);
    return value;
}
inline uint32_t Get32(const uint8_t* at) {
    uint32_t value;
    std::memcpy(&value, at, sizeof value);
    return value;
}
inline void Put32(uint8_t* at, uint32_t value) { std::memcpy(at, &value, sizeof value); }
inline void Put16(uint8_t* at, uint16_t value) { std::memcpy(at, &value, sizeof value); }
inline uint16_t GetBig16(const uint8_t* at) { return __builtin_bswap16(Get16(at)); }
inline uint32_t GetBig32(const uint8_t* at) { return __builtin_bswap32(Get32(at)); }
inline void PutBig16(uint8_t* at, uint16_t value) { Put16(at, __builtin_bswap16(value)); }
inline void PutBig32(uint8_t* at, uint32_t value) { Put32(at, __builtin_bswap32(value)); }

// Of an IPv4 header in host order.
inline uint32_t Ipv4HeaderBytes(const uint8_t* header) { return (Get16(header) >> 8 & 0xF) * 4; }
inline uint8_t Ipv4Protocol(const uint8_t* header) {
    return static_cast<uint8_t>(Get16(header + IPV4_TTL_PROTOCOL));
}

constexpr uint32_t InWholeWords(uint32_t bytes) { return (bytes + 3) & ~3u; }

template <typename... CHOICES>
constexpr bool IsOneOf(uint32_t value, CHOICES... choices) {
    return ((value == static_cast<uint32_t>(choices)) || ...);
}

constexpr bool HasFcDeviceHeader(uint32_t type) {
    return IsOneOf(type, TULM_HEADER_FCOE_DEVICE, TULM_HEADER_FCOE_DEVICE_CLASS2);
}
constexpr bool IsFcoe(uint32_t type) {
    return HasFcDeviceHeader(type) || IsOneOf(type, TULM_HEADER_FCOE, TULM_HEADER_FCOE_CLASS2);
}
constexpr bool IsIp(uint32_t type) { return IsOneOf(type, TULM_HEADER_IPV4, TULM_HEADER_IPV6); }
