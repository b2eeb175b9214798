// Turns the chain of headers into a frame.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Returns the frame's length, 0 for a failure, and tells the adapter how the frame is laid out.
// The frame and any CRC behind it take at most `room` bytes. Only the custom pattern reads `data`.
// The chain stays, without its SCTP chunks, so that a caller may change a field and build again.
uint16_t _TulmBuildPacketFromHeaderChain(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters, const uint8_t* data,
                                         uint16_t data_length, uint8_t* frame,
                                         uint32_t room = TULM_MAX_PACKET_SIZE);

// Its steps in files of their own.

// Checks and copies the headers, outermost first, into a cleared frame of `length` bytes. Stops at
// the first that fails, and returns the bytes written.
uint32_t _TulmCopyHeadersToPacket(TULM_ADAPTER_NODE* adapter, uint8_t* frame, uint32_t length);
// Fills *layout for the first `count` headers and hands it to the adapter.
VEK_STATUS _TulmDescribePacketOffloads(TULM_ADAPTER_NODE* adapter,
                                       VEK_ADAPTER_CONFIGURATION* layout, uint16_t length,
                                       uint16_t count);
