// The causes of a port's interrupts and their mask.
#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint32_t CAUSES = 0x800;
constexpr uint32_t CAUSE_SET = 0x808;
constexpr uint32_t AUTO_CLEAR = 0x810;  // these causes fall when their interrupt has been sent
constexpr uint32_t MASK_SET = 0x880;    // reads as the mask; a set bit lets its cause through
constexpr uint32_t MASK_CLEAR = 0x888;

void Signal(FUNCTION& function, uint32_t causes) {
    const uint32_t unmasked = causes & Cell(function, MASK_SET);
    if (unmasked == 0) return;
    MachineRaiseInterrupt(function.Device);
    Cell(function, CAUSES) &= ~(unmasked & Cell(function, AUTO_CLEAR));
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
};

}  // namespace

void RaiseCauses(FUNCTION& function, uint32_t causes) {
    Cell(function, CAUSES) |= causes;
    Signal(function, causes);
}

extern const TOPIC kInterruptTopic = {.Registers = kRegisters};

}  // namespace lorvex_model
