// The firmware's end of an admin queue: a ring of commands from the host, and one of events for it.
#pragma once
#include "machine/models/brenq/core/chip.h"

namespace brenq_model {

struct RING_REGISTERS {
    uint32_t BaseLow;
    uint32_t BaseHigh;
    uint32_t Length;
    uint32_t Head;
    uint32_t Tail;
};

enum class QUEUE_KIND { OWN, TOOLS, VIRTUAL_FUNCTION };

struct ADMIN_QUEUE {
    QUEUE_KIND Kind;
    RING_REGISTERS Send;
    RING_REGISTERS Receive;
};

constexpr ADMIN_QUEUE kOwnQueue = {
    QUEUE_KIND::OWN,
    {0x8'0000, 0x8'0100, 0x8'0200, 0x8'0300, 0x8'0400},
    {0x8'0080, 0x8'0180, 0x8'0280, 0x8'0380, 0x8'0480},
};
constexpr ADMIN_QUEUE kToolsQueue = {
    QUEUE_KIND::TOOLS,
    {0x8'0040, 0x8'0140, 0x8'0240, 0x8'0340, 0x8'0440},
    {0x8'00C0, 0x8'01C0, 0x8'02C0, 0x8'03C0, 0x8'04C0},
};

// A command while it runs. Its buffer's length is Request.Length(); Data is empty unless the
// firmware may read it.
struct COMMAND : BRENQ_MODEL_COMMAND {
    ADMIN_QUEUE Queue;

    uint32_t Get(BYTES field) const { return Request.Get(field.At, field.Size); }
    void Put(BYTES field, uint64_t value) { Answer.Put(field.At, field.Size, value); }
    uint32_t Room() const;  // for a reply; 0 without a buffer
    // Makes Reply `size` zeros and gives them. Null: the host's buffer is shorter.
    uint8_t* NewReply(uint32_t size);
};

constexpr BYTES DESCRIPTOR_LENGTH = {4, 2};

// After a write of the send ring's tail: runs the commands up to it, now or after their latency.
void RingDoorbell(FUNCTION& function, const ADMIN_QUEUE& queue);
// Stops both rings and clears their registers.
void ClearQueue(FUNCTION& function, const ADMIN_QUEUE& queue);

// A return value other than 0 brings the error flag with it.
BRENQ_MODEL_DESCRIPTOR NewEvent(uint16_t opcode, uint16_t return_value = BRENQ_MODEL_DONE);
// False: it is lost, for the ring is stopped or has no armed slot.
bool PostEvent(FUNCTION& function, const ADMIN_QUEUE& queue, BRENQ_MODEL_DESCRIPTOR event,
               std::span<const uint8_t> data = {});

}  // namespace brenq_model
