// A function's first interrupt vector, as far as software fires it.
#include "machine/kit/messages.h"
#include "machine/models/brenq/controller.h"

namespace brenq_model {
namespace {

constexpr uint32_t VECTOR_CONTROL = 0x3'8480;
constexpr uint32_t CONTROL_FIRE = Bit(2);
constexpr uint32_t CONTROL_ENABLED = Bit(0);

constexpr uint32_t CAUSES = 0x3'8780;
constexpr uint32_t CAUSE_SOFTWARE = Bit(31);
constexpr uint32_t CAUSE_ANY = Bit(0);

// Only a vector that was enabled before fires, and that disables it.
void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t before = Cell(function, offset).exchange(value);
    if (!(before & value & CONTROL_ENABLED) || !(value & CONTROL_FIRE)) return;
    Cell(function, offset) = 0;
    Cell(function, CAUSES) |= CAUSE_SOFTWARE | CAUSE_ANY;
    if (!UsesVectors(function)) return SignalWithoutVector(function);
    SendVector(function, 0);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = VECTOR_CONTROL, .Write = WriteControl},
    {.Offset = CAUSES, .ReadOnly = ALL_BITS, .ClearOnRead = ALL_BITS},
};

}  // namespace

extern const TOPIC kInterruptTopic = {.Registers = kRegisters};

}  // namespace brenq_model
