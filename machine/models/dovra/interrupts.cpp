// The causes of a port's interrupt, and their mask.
#include "machine/models/dovra/interrupts.h"

namespace dovra_model {
namespace {

constexpr uint32_t CAUSE = 0xC0;
constexpr uint32_t MASK = 0xD0;
constexpr uint32_t MASK_CLEAR = 0xD8;

void ClearMask(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, MASK) &= ~value;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CAUSE, .ClearOnRead = ALL_BITS, .ClearOnOne = ALL_BITS},
    {.Offset = MASK_CLEAR, .Write = ClearMask},
};

}  // namespace

void RaiseCauses(FUNCTION& function, uint32_t causes) { Cell(function, CAUSE) |= causes; }

extern const TOPIC kInterruptTopic = {.Registers = kRegisters};

}  // namespace dovra_model
