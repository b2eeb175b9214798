// The way of a frame through the controller. All of it runs under the family's lock, before the
// write to the transmit tail returns.
//
//   transmit queue -> ForwardFrame -> SendOnWire ... the peer's FrameArrives -> ReceiveFrame
//                                  -> ReceiveFrame (a loopback or the switch)
//
// The queues and the wire's two ends know nothing of each other: forwarding.cpp joins them.
#pragma once
#include <optional>

#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/feature_model.h"
#include "machine/parts/frame.h"
#include "machine/parts/tunnel.h"

namespace brenq_model {

struct FRAME {
    // From the destination address on, with its VLAN tag and checksums, without check sequence.
    std::span<const uint8_t> Bytes;

    // From the transmit queue.
    uint32_t Queue = 0;
    std::optional<uint16_t> TargetVsi = {};  // the number that a context descriptor switched it to
    bool TimeSync = false;                   // the queue's context asks for time stamps

    // From the wire.
    bool Damaged = false;  // its check sequence was wrong

    // For the receive descriptor, which shows the packet type as valid only with a hash.
    std::optional<uint32_t> Hash = {};
    bool StripTag = false;  // an outer VLAN tag goes into the descriptor instead of the buffer
};

// ---- forwarding.cpp: where frames go, and what they move on their way

// A transmit queue of the function has finished the frame.
void ForwardFrame(FUNCTION& function, FRAME frame);
// The frame has reached the function's port, damaged or not.
void FrameArrives(FUNCTION& function, FRAME frame);

// ---- receive_queues.cpp

enum class RECEPTION {
    STORED,
    QUEUE_OFF,  // not enabled, or without a context
    NO_BUFFER,
    TOO_LONG,  // for the queue
    DAMAGED,   // and the function does not store bad packets
};
RECEPTION ReceiveFrame(FUNCTION& function, uint32_t queue, const FRAME& frame);

// ---- features.cpp

std::optional<MACHINE_TUNNEL> TunnelOf(FUNCTION& function, const FRAME& frame,
                                       const MACHINE_HEADERS& headers);
bool Works(FUNCTION& function, BRENQ_MODEL_FEATURE feature);

// ---- port.cpp

// On the wire (machine/parts/wire.h) a frame ends with its check sequence, so a test that injects
// one uses BrenqModelInjectFrame of traffic_model.h.
void SendOnWire(FUNCTION& function, const FRAME& frame);

}  // namespace brenq_model
