// The counters that frames move. They run freely: no read and no reset clears them. The others
// stand still unless a test sets them.
#include "machine/models/brenq/forwarding.h"

namespace brenq_model {
namespace {

// Those of two ports, or of two VSIs, lie this far apart.
constexpr uint32_t OWNER_STRIDE = 8;

// All of 64 bits.
struct TRAFFIC_COUNTERS {
    uint32_t Bytes;
    uint32_t Packets;
    uint32_t CastStride;
};

// By DIRECTION.
constexpr TRAFFIC_COUNTERS kPortCounters[] = {{0x30'0000, 0x30'05A0, 32},
                                              {0x30'0680, 0x30'09C0, 32}};
constexpr TRAFFIC_COUNTERS kVsiCounters[] = {
    {0x35'8000, 0x36'C000, 0xC00},
    {0x32'8000, 0x33'C000, 0xC00},
};

// Of 32 bits.
constexpr uint32_t PORT_DAMAGED_FRAMES = 0x30'0080;
constexpr uint32_t VSI_DISCARDS = 0x31'0000;

// True: it has wrapped. Only the holder of the family's lock counts.
bool Add(FUNCTION& function, uint32_t offset, uint32_t amount) {
    auto& cell = Cell(function, offset);
    const uint32_t sum = cell.load(std::memory_order_relaxed) + amount;
    cell.store(sum, std::memory_order_relaxed);
    return sum < amount;
}

void AddWide(FUNCTION& function, uint32_t offset, uint32_t amount) {
    if (Add(function, offset, amount)) Add(function, offset + 4, 1);
}

void Count(FUNCTION& function, const TRAFFIC_COUNTERS& counters, uint32_t owner,
           const FRAME& frame) {
    const uint32_t cast = static_cast<uint32_t>(MachineCastOf(frame.Bytes));
    AddWide(function, counters.Bytes + OWNER_STRIDE * owner,
            frame.Bytes.size() + MACHINE_CHECK_SEQUENCE_BYTES);
    AddWide(function, counters.Packets + counters.CastStride * cast + OWNER_STRIDE * owner, 1);
}

}  // namespace

void CountAtPort(FUNCTION& function, DIRECTION direction, const FRAME& frame) {
    if (frame.Damaged) {
        Add(function, PORT_DAMAGED_FRAMES + OWNER_STRIDE * function.Port, 1);
    } else {
        Count(function, kPortCounters[static_cast<int>(direction)], function.Port, frame);
    }
}

void CountAtVsi(FUNCTION& function, uint16_t number, DIRECTION direction, const FRAME& frame) {
    Count(function, kVsiCounters[static_cast<int>(direction)], number, frame);
}

void CountDiscard(FUNCTION& function, uint16_t vsi_number) {
    Add(function, VSI_DISCARDS + OWNER_STRIDE * vsi_number, 1);
}

}  // namespace brenq_model
