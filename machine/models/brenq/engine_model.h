// What tests may do to the RDMA protocol engine of a second-generation function.
#pragma once
#include <array>
#include <cstdint>

#include "machine/machine.h"

// Added to the opcode of a command of the engine in the machine's log.
constexpr uint32_t BRENQ_MODEL_ENGINE_COMMAND = 0xE000;

struct BRENQ_MODEL_ENGINE {
    // What a query brings.
    std::array<uint64_t, 16> Capabilities = {
        0x40'0000'0000, 0x9'0000'0400, 0x6'0000'1000, 0x6'0000'0400,   0x6'0001'0000, 0x6'0000'0200,
        0x6'0000'0400,  0x7'0000'1000, 0x8'0000'1000, 0x6'0001'0000,   0x8'0001'0000, 0x6'0000'1000,
        0x6'0000'0040,  0x6'0000'0040, 0x3'0008'0000, 0x200'0004'0000,
    };
    // Counts down with the commands; the one that brings it to 0 is carried out, but not reported.
    uint32_t UntilLostCompletion = 0;
    std::array<uint64_t, 8> LastCommand = {};
};
BRENQ_MODEL_ENGINE& BrenqModelEngine(MACHINE_DEVICE* device);

// Reads from every piece of host memory that the engine knows of, so that one which has been freed
// counts as a stray access. Returns their number.
uint32_t BrenqModelTouchEngineMemory(MACHINE_DEVICE* device);
