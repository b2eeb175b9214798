// The reasons for which the function would wake the computer, which never sleeps.
#include <algorithm>

#include "machine/models/brenq/forwarding.h"

namespace brenq_model {
namespace {

// All of them must be set.
constexpr struct {
    uint32_t Offset;
    uint32_t Enable;
} kEnables[] = {{0x6'C800, Bit(0)}, {0x6'B200, Bit(5)}, {0xB'8080, Bit(0)}};

constexpr uint32_t WATCHED = 0x6'B400;
constexpr uint32_t SEEN = 0x6'B600;
constexpr uint32_t LINK_CHANGE = Bit(0);
constexpr uint32_t MAGIC_PACKET = Bit(1);
constexpr uint32_t SEEN_VALID = Bit(2);

constexpr uint32_t MAGIC_REPEATS = 16;

bool Watches(FUNCTION& function, uint32_t reason) {
    return (Cell(function, WATCHED) & reason) && std::ranges::all_of(kEnables, [&](const auto& e) {
               return (Cell(function, e.Offset) & e.Enable) != 0;
           });
}

// Six bytes of ones and the address again and again, anywhere in the frame.
bool IsMagic(FUNCTION& function, const FRAME& frame) {
    uint8_t pattern[MACHINE_ADDRESS_BYTES * (1 + MAGIC_REPEATS)];
    for (uint32_t i = 0; i <= MAGIC_REPEATS; i++) {
        Put(pattern, {MACHINE_ADDRESS_BYTES * i, MACHINE_ADDRESS_BYTES},
            i == 0 ? UINT64_MAX : LanAddress(function));
    }
    return !std::ranges::search(frame.Bytes, pattern).empty();
}

void WriteSeen(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, SEEN) &= ~value;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SEEN, .Write = WriteSeen},
};

}  // namespace

extern const TOPIC kWakeUpTopic = {.Registers = kRegisters};

void WakeOnFrame(FUNCTION& function, const FRAME& frame) {
    if (Watches(function, MAGIC_PACKET) && IsMagic(function, frame)) {
        Cell(function, SEEN) |= SEEN_VALID | MAGIC_PACKET;
    }
}

void WakeOnLinkChange(FUNCTION& function) {
    if (Watches(function, LINK_CHANGE)) Cell(function, SEEN) |= SEEN_VALID | LINK_CHANGE;
}

}  // namespace brenq_model
