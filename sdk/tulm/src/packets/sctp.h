// The chunks of an SCTP header in the chain.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

constexpr uint32_t SCTP_CHUNK_DATA = 0;
constexpr uint8_t SCTP_WHOLE_UNORDERED = 7;  // flags of a DATA chunk

// Appends a chunk to the innermost SCTP header, if there is one and the frame has room. The
// parameters decide its length, unless they ask for a random size and `data` is given. Without
// `data` it holds their pattern; data that is too short is followed by zeros.
void _TulmAddSctpChunk(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t flags,
                       uint32_t kind, const uint8_t* data, uint16_t data_length);
// Leaves a slot only the leading chunks that fit into `room` bytes.
void _TulmTrimSctpChunks(TULM_HEADER_SLOT* slot, uint32_t room);

// Converts the fields that lie within the chunk's `length`, either way.
void _TulmSwapSctpChunk(uint8_t* chunk, uint8_t type, uint32_t length);
// Converts `count` chunks that take `bytes` together.
void _TulmSwapSctpChunks(uint8_t* chunks, uint32_t bytes, uint32_t count, bool to_network);
