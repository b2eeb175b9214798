// Frames that do not fit the chain of headers: FCoE with its trailer, and flow control.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// In an FCoE header: the word that ends with the frame control, and the two exchange identifiers.
constexpr uint32_t FC_CONTROL = 40, FC_ORIGINATOR = 48, FC_RESPONDER = 50;

// For _TulmAddPacketHeader.
void _TulmFillFcoeHeader(const TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot);

// Builds around the FCoE header in slot 0 and returns the length, 0 without such a header.
// *crc receives the Fibre Channel CRC with its bytes reversed, also when the frame goes without.
uint16_t _TulmBuildFcoePacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              uint32_t* crc, uint8_t* frame, uint32_t room = TULM_MAX_PACKET_SIZE);

constexpr uint32_t TULM_FRAME_PAUSE = 0;           // values: the time
constexpr uint32_t TULM_FRAME_PRIORITY_PAUSE = 1;  // values: the enabled classes, eight times
constexpr uint32_t TULM_FRAME_BCN = 2;

// Returns 60; `frame` has 64 bytes. Null `values` are 0. Any other kind is a pause of no time.
uint16_t _TulmBuildBcnTestFrame(const TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                uint32_t kind, const uint16_t* values, uint8_t* frame);

void _TulmSwapFcoeFrame(uint8_t* frame);
void _TulmSwapPauseFrame(uint8_t* frame);
void _TulmSwapPfcFrame(uint8_t* frame);
void _TulmSwapBcnFrameFields(uint8_t* frame, uint32_t words);
