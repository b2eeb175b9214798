// The causes of a port's interrupts, their mask, and their messages.
#include "machine/kit/messages.h"
#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint32_t CAUSES = 0x800;
constexpr uint32_t CAUSE_SET = 0x808;
constexpr uint32_t AUTO_CLEAR = 0x810;  // these causes fall when their interrupt has been sent
constexpr uint32_t MASK_SET = 0x880;    // reads as the mask; a set bit lets its cause through
constexpr uint32_t MASK_CLEAR = 0x888;
constexpr uint32_t MODE = 0x898;
constexpr uint32_t MODE_MANY_VECTORS = Bit(4);  // without it every cause takes vector 0
constexpr uint32_t PENDING_VECTORS = 0x11068;

constexpr uint32_t VECTOR_CAUSES = BITS{15, 0}.Mask();  // cause n belongs to vector n

void AutoClear(FUNCTION& function, uint32_t causes) {
    Cell(function, CAUSES) &= ~(causes & Cell(function, AUTO_CLEAR));
}

void Signal(FUNCTION& function, uint32_t causes) {
    const uint32_t unmasked = causes & Cell(function, MASK_SET);
    if (unmasked == 0) return;
    if (!UsesVectors(function)) {
        SignalWithoutVector(function);
        return AutoClear(function, unmasked);
    }
    Cell(function, PENDING_VECTORS) |=
        (Cell(function, MODE) & MODE_MANY_VECTORS) ? unmasked & VECTOR_CAUSES : Bit(0);
    SendWaitingMessages(function);
}

void WriteCauseSet(FUNCTION& function, uint32_t offset, uint32_t value) {
    RaiseCauses(function, value);
}

void WriteMaskSet(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t before = Cell(function, MASK_SET).fetch_or(value);
    Signal(function, Cell(function, CAUSES) & ~before);
}

void WriteMaskClear(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, MASK_SET) &= ~value;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CAUSES, .ClearOnRead = ALL_BITS, .ClearOnOne = ALL_BITS},
    {.Offset = CAUSE_SET, .Write = WriteCauseSet},
    {.Offset = MASK_SET, .Write = WriteMaskSet},
    {.Offset = MASK_CLEAR, .Write = WriteMaskClear},
    {.Offset = PENDING_VECTORS, .ClearOnOne = ALL_BITS},
};

}  // namespace

void RaiseCauses(FUNCTION& function, uint32_t causes) {
    Cell(function, CAUSES) |= causes;
    Signal(function, causes);
}

void SendWaitingMessages(FUNCTION& function) {
    if (Cell(function, PENDING_VECTORS) == 0) return;
    AutoClear(function, SendPendingVectors(function, PENDING_VECTORS));
}

extern const TOPIC kInterruptTopic = {.Registers = kRegisters};

}  // namespace lorvex_model
