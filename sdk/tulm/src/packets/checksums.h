// The checksums of IPv4, TCP, UDP and SCTP. Except for SCTP, the fixed fields of the headers are in
// host order, while options and payload stand as on the wire; so is the result a host-order value.
// What the checksum field holds does not count.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// ---- For a caller that knows where the headers are. `ip` is of version 6 if `ipv6`, else 4.

uint16_t _TulmSumIpv4Header(const uint8_t* ip);
// `length` is that of header and payload; `mode` is one of TCP_SUM_.
uint16_t _TulmSumTcp(const uint8_t* ip, bool ipv6, const uint8_t* tcp, uint32_t length,
                     uint32_t mode);
uint16_t _TulmSumUdp(const uint8_t* ip, bool ipv6, const uint8_t* udp, bool pseudo_header_only);
// `sctp` is in network order. Clears its checksum field.
uint32_t _TulmSumSctp(uint8_t* sctp, uint16_t length);

// ---- These parse the frame, with the tags of the adapter's chain. *position receives the offset
// of the checksum field, or 0 when the frame does not hold the header.

uint16_t _TulmCalculateIpv4HeaderChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                          uint16_t* position);

using TULM_TCP_CHECKSUM = uint16_t(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                   uint16_t* position, uint32_t mode, uint16_t length);
using TULM_UDP_CHECKSUM = uint16_t(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                   uint16_t* position, uint16_t length, uint8_t pseudo_header_only);
TULM_TCP_CHECKSUM _TulmCalculateTcpChecksumIpv4, _TulmCalculateTcpChecksumIpv6;
TULM_UDP_CHECKSUM _TulmCalculateUdpChecksumIpv4, _TulmCalculateUdpChecksumIpv6;
// For another IP version these two return 0 and leave *position alone.
TULM_TCP_CHECKSUM _TulmCalculateTcpChecksum;
TULM_UDP_CHECKSUM _TulmCalculateUdpChecksum;

// The whole frame is in network order, SCTP over IPv4. Clears the checksum field. Does nothing and
// returns 0 unless `enable` is 1 and `position` is given.
uint32_t _TulmCalculateSctpCrc(const TULM_ADAPTER_NODE* adapter, uint8_t* frame, uint16_t* position,
                               uint16_t length, uint8_t enable);

uint16_t _TulmGetLinkHeaderLength(const uint8_t* frame);
// Offset of the transport header. *type is its header type or 0; behind ESP or CTSL3 it stays.
uint16_t _TulmFindTransportHeaderIpv4(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                      uint32_t* type, uint32_t length = TULM_MAX_PACKET_SIZE);
uint16_t _TulmFindTransportHeaderIpv6(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                      uint32_t* type, uint32_t length = TULM_MAX_PACKET_SIZE);
// Offset of the frame inside NVGRE or VXLAN over IPv4; 0 for any other frame.
uint16_t _TulmFindTunnelPayload(const uint8_t* frame);
