// Finds the headers of a frame that came from the wire. Offsets count from the frame's start.
// Nothing behind `length` is read; a caller that gives none has TULM_MAX_PACKET_SIZE bytes.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

bool _TulmIsIpv6ExtensionHeader(uint8_t code);

// Length of the IPv6 header at `offset` with its extension headers; *next_header is the first code
// of another kind, or "no next header" when the frame ends before that.
uint16_t _TulmWalkIpv6ExtensionHeaders(const uint8_t* frame, uint16_t offset, uint8_t* next_header,
                                       uint32_t length = TULM_MAX_PACKET_SIZE);
