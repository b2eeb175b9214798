// Turns the multi-byte fields of headers between host and network order, in place. A conversion
// is a byte swap, so each routine works both ways.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "tulm/diagnostics.h"

// The first `count` headers of the chain, which stand in `frame` outermost first.
// VEK_INVALID_PARAMETER, and nothing converted, for a count of 0 or above 8.
VEK_STATUS _TulmWritePacketHeaders(TULM_ADAPTER_NODE* adapter, uint16_t count, uint8_t* frame);
// The way back to host order; always succeeds. The two differ only for several SCTP chunks.
VEK_STATUS _TulmApplyPacketHeaders(TULM_ADAPTER_NODE* adapter, uint16_t count, uint8_t* frame);
// The header of one slot.
void _TulmSwapSlotHeader(const TULM_PACKET_CONTEXT* context, uint32_t index, uint8_t* header,
                         bool to_network);

// Reverses `width` bytes at each offset.
void _TulmSwapFields(uint8_t* header, uint32_t width, std::initializer_list<uint32_t> offsets);
// Reverses `count` fields of `width` bytes that follow each other.
void _TulmSwapRun(uint8_t* first, uint32_t width, uint32_t count);

using TULM_HEADER_ENCODER = void(uint8_t* header);
TULM_HEADER_ENCODER _TulmSwapEthernetHeader, _TulmSwap8023Header, _TulmSwapSnapHeader,
    _TulmSwapVlanHeader, _TulmSwapVlanHeaderByteOrder, _TulmSwapVlanSnapHeader, _TulmSwapPtpHeader,
    _TulmSwapPtpHeaderToHost, _TulmSwapIpv4Header, _TulmSwapIpv4HeaderToHost, _TulmSwapIpv6Header,
    _TulmSwapIpv6HeaderToHost, _TulmSwapAhHeader, _TulmSwapEspHeader, _TulmSwapTcpHeader,
    _TulmSwapTcpHeaderToHost, _TulmSwapUdpHeader, _TulmSwapUdpHeaderToHost, _TulmSwapNvgreHeader,
    _TulmSwapVxlanHeader, _TulmSwapTestHeader;
TULM_HEADER_ENCODER _TulmSwapSctpHeader;      // without its chunks
TULM_HEADER_ENCODER _TulmSwapRpcReplyFields;  // up to the verifier's length

void _TulmSwapCtsl3Header(uint8_t* header, uint32_t command_tags);
// `message` begins behind a record mark; credential and verifier take that many bytes of it.
void _TulmSwapRpcCallHeader(uint8_t* message, uint32_t credential_bytes, uint32_t verifier_bytes);
void _TulmSwapRpcReplyHeader(uint8_t* message, uint32_t verifier_bytes);
