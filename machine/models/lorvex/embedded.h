// What the topics of the third generation share.
#pragma once
#include <cstdint>

#include "machine/models/lorvex/board.h"

namespace lorvex_model {

// The firmware's numbers stand high byte first.
inline uint32_t GetBigEndian(const COMMAND& command, BYTES field) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < field.Size; i++) value = value << 8 | command.Bytes[field.At + i];
    return value;
}

constexpr BYTES COMMAND_LENGTH = {1, 1};
constexpr BYTES COMMAND_PORT = {4, 1};

// The port that the command names; null when the controller has none such.
FUNCTION* PortNamedBy(FUNCTION& function, const COMMAND& command);

// Without the token a port's frames do not reach the M88, nor the PHY in front of the cage.
bool HoldsToken(FUNCTION& function);

}  // namespace lorvex_model
