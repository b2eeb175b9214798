// The circuit breaker of QXV8 to K365, which cuts off the traffic of an IPv4 address.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"
#include "machine/parts/wire.h"

namespace dovra_model {

bool BreakerStopsSending(FUNCTION& port, MACHINE_FRAME frame);
bool BreakerStopsReceiving(FUNCTION& port, MACHINE_FRAME frame);

// A chipset has it behind its indirect window only, at numbers that mapped registers have too.
constexpr bool IsChipsetBreakerRegister(uint32_t address) {
    return address >= 0x1000 && address < 0x4000 && (address & 0xFFF) < 0x700;
}
uint32_t HiddenRegister(FUNCTION& function, uint32_t address);

}  // namespace dovra_model
