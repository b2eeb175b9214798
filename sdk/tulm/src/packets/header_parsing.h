// Finds the headers of a frame that came from the wire. Offsets count from the frame's start.
// Nothing behind `length` is read, and no offset lies behind it; a caller that gives none has
// TULM_MAX_PACKET_SIZE bytes. A header that is cut off, or shorter than its kind can be, ends a
// walk. Types are those of TULM_HEADER_TYPE. A chain code holds one of them a byte, the innermost
// lowest.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// 0 for any frame but a command frame.
uint32_t _TulmGetPacketCommand(const uint8_t* frame, uint32_t length = TULM_MAX_PACKET_SIZE);
// Whether it bears the signature of the test header.
bool _TulmIsDiagnosticTestPacket(const uint8_t* frame, uint32_t length = TULM_MAX_PACKET_SIZE);
VEK_STATUS _TulmCopyMacAddress(const uint8_t* source, uint8_t* destination);

// Offset of the network header.
uint16_t _TulmClassifyLinkHeader(const uint8_t* frame, uint32_t* link_type,
                                 uint32_t length = TULM_MAX_PACKET_SIZE);
// The result has a meaning only for the link types TULM_HEADER_PTP and TULM_HEADER_VLAN_PTP.
uint16_t _TulmGetPtpHeaderOffset(const uint8_t* frame, uint32_t* link_type,
                                 uint32_t length = TULM_MAX_PACKET_SIZE);

bool _TulmIsIpv6ExtensionHeader(uint8_t code);
bool _TulmIsUpperLayerProtocol(uint8_t code);

// Length of the IPv6 header at `offset` with its extension headers; *next_header is the first code
// of another kind, or "no next header" when the frame ends before that.
uint16_t _TulmWalkIpv6ExtensionHeaders(const uint8_t* frame, uint16_t offset, uint8_t* next_header,
                                       uint32_t length = TULM_MAX_PACKET_SIZE);

// Offset behind all IP headers, and behind ESP or AH, which count as carrying TCP. A transport
// header is appended to *chain. An unknown protocol leaves *transport_type alone.
uint16_t _TulmParseIpv4Headers(const uint8_t* frame, uint32_t* transport_type, uint64_t* chain,
                               uint32_t length = TULM_MAX_PACKET_SIZE);
uint16_t _TulmParseIpv6Headers(const uint8_t* frame, uint32_t* transport_type, uint64_t* chain,
                               uint32_t length = TULM_MAX_PACKET_SIZE);

// Whether the frame is treated as IP. With a version other than 4 and 6, *protocol, *header_length
// and *network_type are 0. *payload_offset does not count an IPv6 header.
bool _TulmDetectNetworkHeader(const uint8_t* frame, uint16_t* network_offset, uint8_t* protocol,
                              uint16_t* payload_offset, uint16_t* header_length,
                              uint32_t* link_type, uint32_t* network_type,
                              uint32_t length = TULM_MAX_PACKET_SIZE);
// Offset of the payload.
uint16_t _TulmClassifyReceivedPacket(const uint8_t* frame, uint16_t length, uint64_t* chain);
// `offset` lies behind the transport header. Without a call or reply there it comes back, and
// *rpc_type stays.
uint16_t _TulmSkipRpcHeader(const uint8_t* frame, uint16_t offset, uint32_t transport_type,
                            uint32_t* rpc_type, uint32_t length = TULM_MAX_PACKET_SIZE);
// Of the common header at `offset` and its chunks.
uint16_t _TulmGetSctpLength(const uint8_t* frame, uint16_t length, uint16_t offset);
