/*
 * Switches transmit and receive queues on and off with a delay, as the driver requests through one
 * register per queue. A write records only the wanted bit; a timer later copies it to the on bit,
 * which IsQueueOn reports. Both bits live in the same cell, so the host can poll it. While the
 * switches are stuck, requests stay pending, and freeing them replays nothing: the register must
 * be written again.
 */
#include "machine/models/brenq/queues.h"

#include "machine/models/brenq/traffic_model.h"

namespace brenq_model {
namespace {

constexpr uint32_t TRANSMIT_SWITCH = 0x10'0000;
constexpr uint32_t RECEIVE_SWITCH = 0x12'0000;
constexpr uint32_t SWITCH_IS_ON = Bit(2);
constexpr uint32_t SWITCH_WANTED = Bit(0);
constexpr uint64_t SWITCH_TIME = 20;

struct SWITCHES {
    bool Stuck = false;
};

void FollowRequest(FUNCTION& function, uint32_t offset) {
    if (function.State.Of<SWITCHES>().Stuck) return;
    auto& cell = Cell(function, offset);
    cell = cell & SWITCH_WANTED ? SWITCH_WANTED | SWITCH_IS_ON : 0;
    // Registers are four bytes apart, so offset 0x10'0008 is queue 2.
    if (offset < RECEIVE_SWITCH) RunTransmitQueue(function, (offset - TRANSMIT_SWITCH) / 4);
}

void WriteSwitch(FUNCTION& function, uint32_t offset, uint32_t value) {
    auto& cell = Cell(function, offset);
    // The host cannot set the on bit itself; it keeps its old value until the timer fires.
    cell = (cell & SWITCH_IS_ON) | (value & SWITCH_WANTED);
    if (cell == 0) return;
    After(function, SWITCH_TIME, [&function, offset] { FollowRequest(function, offset); });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSMIT_SWITCH, .Count = MOST_QUEUES, .Write = WriteSwitch},
    {.Offset = RECEIVE_SWITCH, .Count = MOST_QUEUES, .Write = WriteSwitch},
};

void Reset(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER) return;
    for (uint32_t queue = 0; queue < QueuesOf(function).Count; queue++) {
        Cell(function, TRANSMIT_SWITCH + 4 * queue) = 0;
        Cell(function, RECEIVE_SWITCH + 4 * queue) = 0;
    }
}

}  // namespace

extern const TOPIC kQueuesTopic = {.Registers = kRegisters, .Reset = Reset};

bool IsQueueOn(FUNCTION& function, QUEUE_KIND kind, uint32_t queue) {
    const uint32_t first = kind == QUEUE_KIND::TRANSMIT ? TRANSMIT_SWITCH : RECEIVE_SWITCH;
    return queue < QueuesOf(function).Count && Cell(function, first + 4 * queue) & SWITCH_IS_ON;
}

}  // namespace brenq_model

using namespace brenq_model;

void BrenqModelStickQueues(MACHINE_DEVICE* device, bool stuck) {
    ENTRY(device).Function.State.Of<SWITCHES>().Stuck = stuck;
}
