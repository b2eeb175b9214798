// What the topics along a frame's way offer to forwarding.cpp, and to each other.
#pragma once
#include "machine/models/brenq/frames.h"
#include "machine/parts/frame.h"

namespace brenq_model {

// ---- delivery.cpp: the switch's part. Frames have at least an Ethernet header.

// Gives a copy to every VSI whose filters take the frame; false: there is none.
bool DeliverByFilters(FUNCTION& function, const FRAME& frame);
// Past the filters.
void DeliverToVsi(FUNCTION& function, uint16_t number, const FRAME& frame);
// Whether the switch offers the function's own frames to its VSIs before the port gets them.
bool IsSwitchLooped(FUNCTION& function);
// The tag that the main VSI puts into all it sends.
std::optional<uint16_t> PortVlan(FUNCTION& function);

// ---- receive_scaling.cpp

// None while hashing is off, and for a frame that is not IP.
std::optional<uint32_t> HashOf(FUNCTION& function, const FRAME& frame,
                               const MACHINE_HEADERS& headers);
uint32_t TableEntry(FUNCTION& function, uint32_t hash);

// ---- statistics.cpp

enum class DIRECTION { RECEIVED, TRANSMITTED };
void CountAtPort(FUNCTION& function, DIRECTION direction, const FRAME& frame);
void CountAtVsi(FUNCTION& function, uint16_t number, DIRECTION direction, const FRAME& frame);
void CountDiscard(FUNCTION& function, uint16_t vsi_number);

// ---- time_sync.cpp: stamps the frame if it is an event message and a latch is free.

void StampFrame(FUNCTION& function, DIRECTION direction, const FRAME& frame);

// ---- wake_up.cpp

void WakeOnFrame(FUNCTION& function, const FRAME& frame);
void WakeOnLinkChange(FUNCTION& function);

// ---- firmware.cpp

// Its first byte is the lowest.
uint64_t LanAddress(FUNCTION& function);

}  // namespace brenq_model
