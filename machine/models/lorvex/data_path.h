// Where the topics that move a port's frames meet, and where filters and time stamps join in.
// Frames are without their check sequence.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/offload_model.h"
#include "machine/parts/descriptor_ring.h"
#include "machine/parts/frame.h"

namespace lorvex_model {

// A frame that has passed the address and VLAN filters. It still has its tag.
struct ARRIVAL {
    std::span<const uint8_t> Frame;
    MACHINE_HEADERS Headers;
    std::optional<uint32_t> Queue = {};  // chosen by a filter; else pools, classes and RSS choose
    bool Dropped = false;
    // Added to words 0 and 2 of an advanced descriptor. With bit 15 of the first, a filter's match,
    // the controller adds no packet type of its own.
    uint32_t PacketType = 0;
    uint32_t Status = 0;
};

// A frame as it leaves, with all that the controller has inserted.
struct DEPARTURE {
    std::span<const uint8_t> Frame;
    bool WantsTimeStamp;
    bool WantsLinkSec;
};

// Topics enter their routines in their Create. All are called, in that order, for every frame.
struct FRAME_WATCHERS {
    std::vector<void (*)(FUNCTION& function, ARRIVAL& arrival)> Arriving;
    std::vector<void (*)(FUNCTION& function, const DEPARTURE& departure)> Departing;
};

inline FRAME_WATCHERS& WatchersOf(FUNCTION& function) {
    return function.State.Of<FRAME_WATCHERS>();
}

// tag_headers.cpp: also looks behind CTSL2, CTSL3 and SIA headers.
MACHINE_HEADERS ParseFrame(FUNCTION& function, std::span<const uint8_t> frame);

// ---- receive.cpp

void ReceiveFrame(FUNCTION& function, std::span<const uint8_t> frame, bool damaged);

// What a descriptor says of a frame.
struct REPORT {
    uint32_t PacketType = 0;
    uint32_t Hash = 0;
    uint32_t Status = 0;
    uint16_t Tag = 0;
};
void DeliverJoined(FUNCTION& function, uint32_t queue, std::span<const uint8_t> frame,
                   const REPORT& report);

// ---- coalescing.cpp

// Whether the frame is kept, to be joined with others of its flow.
bool Coalesce(FUNCTION& function, uint32_t queue, const ARRIVAL& arrival, const REPORT& report);

// ---- broken_offload.cpp

bool Works(FUNCTION& function, LORVEX_MODEL_OFFLOAD offload);

// ---- steering.cpp

// A bit for each pool that takes the frame, 0 if the address or VLAN filter refuses it.
uint64_t PoolsFor(FUNCTION& function, std::span<const uint8_t> frame,
                  const MACHINE_HEADERS& headers);

struct RSS_RESULT {
    uint32_t Type = 0;  // 0: not hashed
    uint32_t Hash = 0;
};
RSS_RESULT HashOf(FUNCTION& function, const ARRIVAL& arrival);

// May lie beyond the last queue.
uint32_t QueueFor(FUNCTION& function, const ARRIVAL& arrival, uint32_t pool, RSS_RESULT rss);
// The virtual function that a queue belongs to, while the port is divided among them.
std::optional<uint32_t> VirtualFunctionOf(FUNCTION& function, uint32_t queue);

// Whether a valid entry holds the frame's destination.
bool HasAddress(FUNCTION& function, std::span<const uint8_t> frame);

// ---- ipsec_tables.cpp

// For a frame whose descriptor asks for it. False: the engine has lost the frame.
bool ProtectFrame(FUNCTION& function, uint32_t association, std::span<uint8_t> frame);

// ---- filters.cpp

// The value of the first EtherType filter that matches, 0 if none does.
uint32_t EtherTypeFilterFor(FUNCTION& function, const MACHINE_HEADERS& headers);

// ---- Rings

constexpr uint32_t QUEUE_STRIDE = 0x40;

// Within the registers of a queue.
constexpr uint32_t RING_BASE = 0x00;
constexpr uint32_t RING_LENGTH = 0x08;
constexpr uint32_t RING_HEAD = 0x10;
constexpr uint32_t RING_TAIL = 0x18;
constexpr uint32_t QUEUE_CONTROL = 0x28;
constexpr uint32_t QUEUE_ENABLE = Bit(25);

inline uint64_t Pair(FUNCTION& function, uint32_t low) {
    return uint64_t{Cell(function, low + 4)} << 32 | Cell(function, low);
}

inline void AddToWideCounter(FUNCTION& function, uint32_t low, uint32_t high, uint32_t count) {
    const uint32_t before = Cell(function, low).fetch_add(count);
    if (before + count < before) ++Cell(function, high);
}

inline MACHINE_RING RingAt(FUNCTION& function, uint32_t registers) {
    return {.Device = function.Device,
            .Base = Pair(function, registers + RING_BASE),
            .Count = Cell(function, registers + RING_LENGTH) / 16,
            .Head = Cell(function, registers + RING_HEAD),
            .Tail = Cell(function, registers + RING_TAIL)};
}

// What turns a 64-bit word of a descriptor in memory into what it means, and back, by exclusive or:
// the V128 of revision 0 keeps them complemented.
inline uint64_t InversionOf(const FUNCTION& function) {
    return TypeOf(function) == V128 && function.Device->Identity.Revision == 0 ? UINT64_MAX : 0;
}

}  // namespace lorvex_model
