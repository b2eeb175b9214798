// The admin queues of virtual functions, as their physical function reaches them, and their
// messages to it.
#include "machine/models/brenq/core/admin_queue.h"

namespace brenq_model {
namespace {

constexpr uint32_t QUEUE_COUNT = 256;
// In the order of Shifted: base low and high, length, head, tail. Each is the first of 256
// registers four bytes apart, 0x400 bytes in all, so the send registers end just where the receive
// registers begin.
constexpr RING_REGISTERS kFirstSend = {0x8'0800, 0x8'1000, 0x8'1800, 0x8'2000, 0x8'2800};
constexpr RING_REGISTERS kFirstReceive = {0x8'0C00, 0x8'1400, 0x8'1C00, 0x8'2400, 0x8'2C00};
constexpr uint32_t RING_ENABLED = Bit(31);

constexpr uint16_t MESSAGE_TO_FUNCTION = 0x0802;
constexpr BYTES COOKIE = {8, 8};
constexpr BYTES SENDER = {16, 4};

// Moves all five registers together; virtual function 3 has its own 12 bytes further on.
RING_REGISTERS Shifted(const RING_REGISTERS& ring, uint32_t by) {
    return {ring.BaseLow + by, ring.BaseHigh + by, ring.Length + by, ring.Head + by,
            ring.Tail + by};
}

ADMIN_QUEUE QueueOf(uint32_t number) {
    return {QUEUE_KIND::VIRTUAL_FUNCTION, Shifted(kFirstSend, 4 * number),
            Shifted(kFirstReceive, 4 * number)};
}

void WriteSendTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    // The number comes from the distance to the first tail: 0x8'2808 belongs to virtual function
    // 2.
    RingDoorbell(function, QueueOf((offset - kFirstSend.Tail) / 4));
}

// A ring that is switched off rewinds: the host never does that for a virtual function.
void WriteLength(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    if (value & RING_ENABLED) return;
    // Serves receive rings too: their length registers lie 0x400 behind the send ones, as do their
    // heads and tails. So 0x8'1C00 gives a shift of 0x400 and the head at 0x8'2400.
    const RING_REGISTERS ring = Shifted(kFirstSend, offset - kFirstSend.Length);
    Cell(function, ring.Head) = 0;
    Cell(function, ring.Tail) = 0;
}

// A message for which the physical function has no room is lost.
uint16_t PassMessageOn(FUNCTION& function, COMMAND& command) {
    // The same opcode from another kind of queue is refused, as it has no virtual function as
    // sender.
    if (command.Queue.Kind != QUEUE_KIND::VIRTUAL_FUNCTION) return BRENQ_MODEL_WRONG_QUEUE;
    BRENQ_MODEL_DESCRIPTOR event = NewEvent(MESSAGE_TO_FUNCTION);
    Put(event.Bytes, COOKIE, Get(command.Request.Bytes, COOKIE));
    // The queue's tail register gives back the number from which QueueOf built the queue.
    Put(event.Bytes, SENDER, (command.Queue.Send.Tail - kFirstSend.Tail) / 4);
    PostEvent(function, kOwnQueue, event, command.Data);
    return BRENQ_MODEL_DONE;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = kFirstSend.Tail, .Count = QUEUE_COUNT, .Write = WriteSendTail},
    {.Offset = kFirstSend.Length, .Count = QUEUE_COUNT, .Write = WriteLength},
    {.Offset = kFirstReceive.Length, .Count = QUEUE_COUNT, .Write = WriteLength},
};

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<PassMessageOn>(MESSAGE_TO_FUNCTION),
};

void Reset(FUNCTION& function, RESET kind) {
    for (uint32_t number = 0; number < QUEUE_COUNT; number++) {
        const ADMIN_QUEUE queue = QueueOf(number);
        // A send ring of length 0 was never set up or has been cleared, so its queue is left as it
        // is.
        if (Cell(function, queue.Send.Length) != 0) ClearQueue(function, queue);
    }
}

}  // namespace

extern const TOPIC kVirtualFunctionsTopic = {
    .Registers = kRegisters, .Commands = kCommands, .Reset = Reset};

}  // namespace brenq_model
