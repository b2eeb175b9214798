// The places where a port's frames can turn round.
#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t MAC_LOOPBACK = Bit(15);

constexpr uint32_t MAC_CONTROL_2 = 0x4330;
constexpr uint32_t LOOPBACK_ENABLE = Bit(0);  // from the V344 on

}  // namespace

bool IsLooped(FUNCTION& function) {
    const bool enabled = TypeOf(function) <= 2 || (Cell(function, MAC_CONTROL_2) & LOOPBACK_ENABLE);
    return enabled && (Cell(function, MAC_CONTROL) & MAC_LOOPBACK);
}

}  // namespace lorvex_model
