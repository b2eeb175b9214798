// The wake-up status: magic packets, and frames by their kind of destination. It has none of the
// filters that need tables of their own: ARP, IP addresses and the flexible ones.
#include <algorithm>

#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

constexpr uint32_t WAKE_UP_FILTERS = 0x5808;
constexpr uint32_t WAKE_UP_STATUS = 0x5810;
constexpr uint32_t MAGIC_PACKET = Bit(1);
constexpr uint32_t EXACT_ADDRESS = Bit(2);
constexpr uint32_t MULTICAST = Bit(3);
constexpr uint32_t BROADCAST = Bit(4);

constexpr uint32_t FIRST_ADDRESS = 0x5400;
constexpr uint32_t MAGIC_COPIES = 16;

// Anywhere in the frame: six bytes of ones, then the port's first address again and again.
bool IsMagic(FUNCTION& function, std::span<const uint8_t> frame) {
    uint8_t pattern[MACHINE_ADDRESS_BYTES * (1 + MAGIC_COPIES)];
    for (uint32_t at = 0; at < sizeof pattern; at += MACHINE_ADDRESS_BYTES) {
        Put(pattern, {at, MACHINE_ADDRESS_BYTES},
            at == 0 ? UINT64_MAX : Pair(function, FIRST_ADDRESS));
    }
    return !std::ranges::search(frame, pattern).empty();
}

void Watch(FUNCTION& function, ARRIVAL& arrival) {
    const uint32_t filters = Cell(function, WAKE_UP_FILTERS);
    if (filters == 0) return;
    const MACHINE_CAST cast = MachineCastOf(arrival.Frame);
    uint32_t causes = HasAddress(function, arrival.Frame) ? EXACT_ADDRESS : 0;
    if (cast == MACHINE_CAST::MULTICAST) causes |= MULTICAST;
    if (cast == MACHINE_CAST::BROADCAST) causes |= BROADCAST;
    if (causes != 0 && IsMagic(function, arrival.Frame)) causes |= MAGIC_PACKET;
    Cell(function, WAKE_UP_STATUS) |= causes & filters;
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(Watch);
    return true;
}

constexpr REGISTER kRegisters[] = {{.Offset = WAKE_UP_STATUS, .ClearOnOne = ALL_BITS}};

}  // namespace

extern const TOPIC kWakeUpTopic = {.Registers = kRegisters, .Create = Create};

}  // namespace lorvex_model
