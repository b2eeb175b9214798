// The places where a port's frames can turn round. A loopback plug is a wire to the port itself.
#include <algorithm>

#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

// IsLooped answers whether a port's frames come back to it, by looking at the MAC, the copper PHY
// and the transceiver in turn. Nothing is stored here; each call reads the registers as they
// stand. LinkSpeed relies on the answer to give a link to a port that has no partner.
constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t MAC_LOOPBACK = Bit(15);

constexpr uint32_t MAC_CONTROL_2 = 0x4330;
constexpr uint32_t LOOPBACK_ENABLE = Bit(0);  // from the V344 on, for MAC and copper PHY

constexpr uint32_t PCS_CONTROL = MachinePhyPlace(3, 0);
constexpr uint16_t PCS_LOOPBACK = Bit(14);
constexpr uint32_t SYSTEM_INTERFACE = MachinePhyPlace(30, 0xC47A);
constexpr uint16_t SYSTEM_LOOPBACK = Bit(11);

struct ANALOG_SWITCH {
    uint32_t Bus;
    uint8_t Number;
    uint8_t Mask;
};

// Frames turn round when both are on.
constexpr struct {
    uint32_t Type;
    ANALOG_SWITCH Switches[2];
} kAnalogLoopbacks[] = {
    {V128, {{0, 0x24, Bit(0)}, {0, 0x07, Bit(4)}}},
    {V129, {{4, 0x86, Bit(1)}, {4, 0x00, Bit(0)}}},
};

constexpr uint32_t SIDEBAND_PORT_RANGE = 0x4000;

bool IsLoopedInCopperPhy(FUNCTION& function) {
    if (MediaOf(function) != MEDIA::COPPER) return false;
    auto& registers = PhyOf(function).Registers;
    return (registers[PCS_CONTROL] & PCS_LOOPBACK) ||
           (TypeOf(function) == V345 && (registers[SYSTEM_INTERFACE] & SYSTEM_LOOPBACK));
}

// Types with a row in the table need both switches on, and the row alone decides. For V345X and
// V345A either sideband bit is enough; all other types have no loopback here.
bool IsLoopedAtTransceiver(FUNCTION& function) {
    const uint32_t type = TypeOf(function);
    for (const auto& row : kAnalogLoopbacks) {
        if (row.Type != type) continue;
        return std::ranges::all_of(row.Switches, [&](const ANALOG_SWITCH& on) {
            return (AnalogRegister(function, on.Bus, on.Number) & on.Mask) != 0;
        });
    }
    if (type != V345X && type != V345A) return false;
    // Port 0 starts at 0x4000 and port 1 at 0x8000, so their KR bits are in 0x4E08 and 0x8E08.
    const uint32_t base = SIDEBAND_PORT_RANGE * (function.Number + 1);
    return (SidebandRegister(function, 0, base + 0xE08) & Bit(17)) ||  // KR
           (SidebandRegister(function, 1, base) & Bit(5));             // KX4
}

}  // namespace

bool IsLooped(FUNCTION& function) {
    // Types up to V129 need no enable bit, which relies on the order of the type values. The bit
    // does not gate the transceiver loopback.
    const bool enabled =
        TypeOf(function) <= V129 || (Cell(function, MAC_CONTROL_2) & LOOPBACK_ENABLE);
    return (enabled &&
            ((Cell(function, MAC_CONTROL) & MAC_LOOPBACK) || IsLoopedInCopperPhy(function))) ||
           IsLoopedAtTransceiver(function);
}

}  // namespace lorvex_model
