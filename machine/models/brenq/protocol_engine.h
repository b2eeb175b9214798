// The objects of a function's RDMA protocol engine: the control queue creates them, the queue pairs
// work with them.
#pragma once
#include <array>
#include <map>

#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/engine_model.h"

namespace brenq_model {

// Counted across the words of an element, entry or context.
constexpr BITS Field(uint32_t word, uint32_t high, uint32_t low) {
    return {64 * word + high, 64 * word + low};
}

constexpr BITS ELEMENT_VALID = Field(3, 63, 63);
constexpr BITS ELEMENT_OPCODE = Field(3, 37, 32);
constexpr BITS COMPLETION_ERROR = Field(3, 55, 55);
constexpr BITS COMPLETION_INDEX = Field(3, 45, 32);

// The engine's end of a ring. What is new in it bears the polarity.
struct ENGINE_RING {
    uint64_t Address = 0;
    uint32_t Size = 0;
    uint32_t UnitBytes = 0;
    uint32_t Next = 0;
    bool Polarity = true;

    uint64_t NextAddress() const { return Address + uint64_t{Next} * UnitBytes; }
    void Advance(uint32_t units = 1) {
        Next += units;
        if (Next < Size) return;
        Next = 0;
        Polarity = !Polarity;
    }
};

struct QUEUE_PAIR {
    uint64_t ContextAddress;
    uint64_t Shadow;
    std::array<uint64_t, 31> Context;
    ENGINE_RING Sends;
    ENGINE_RING Receives;
};

struct COMPLETION_QUEUE {
    ENGINE_RING Entries;
    uint64_t Shadow;
};

struct REGION {
    uint64_t Base;  // the address that requests give for its first byte
    uint64_t Length;
    uint64_t Physical;
};

struct ENGINE_OBJECTS {
    std::map<uint32_t, COMPLETION_QUEUE> CompletionQueues;
    std::map<uint32_t, QUEUE_PAIR> QueuePairs;
    std::map<uint32_t, REGION> Regions;  // by the index of their tag
};
inline ENGINE_OBJECTS& EngineObjectsOf(FUNCTION& function) {
    return function.State.Of<ENGINE_OBJECTS>();
}

// Nothing happens without such a queue. `entry` lacks its polarity.
void WriteCompletion(FUNCTION& function, uint32_t queue, std::array<uint64_t, 4> entry);
// False: the context cannot be read.
bool CreateQueuePair(FUNCTION& function, uint32_t id, uint64_t context, uint64_t shadow);

}  // namespace brenq_model
