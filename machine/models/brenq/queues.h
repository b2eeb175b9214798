// What the transmit and receive queues share: their switches and their contexts in host memory.
#pragma once
#include "machine/models/brenq/frames.h"

namespace brenq_model {

constexpr uint32_t MOST_QUEUES = 2048;
constexpr uint32_t CONTEXT_UNIT = 128;  // bytes, of ring addresses and buffer sizes

enum class QUEUE_KIND { TRANSMIT, RECEIVE };

// ---- host_memory_cache.cpp

// Fills `words` from the start of the queue's context and answers its bus address; 0: the function
// has none for this queue.
uint64_t FetchContext(FUNCTION& function, QUEUE_KIND kind, uint32_t queue,
                      std::span<uint64_t> words);

// ---- queues.cpp

bool IsQueueOn(FUNCTION& function, QUEUE_KIND kind, uint32_t queue);

// ---- transmit_queues.cpp

// Sends what lies between head and tail, if the queue can.
void RunTransmitQueue(FUNCTION& function, uint32_t queue);

// ---- port.cpp

// For a frame whose bytes end with a check sequence: takes that off and judges it.
FRAME TakeCheckSequence(FRAME frame);

}  // namespace brenq_model
