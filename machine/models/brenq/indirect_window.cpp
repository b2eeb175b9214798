// The window to the indirect registers of the serial links. Each function has a window of its
// own. Until it is given an address, its data register is a plain one.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t WINDOW_ADDRESS = 0xA'4038;
constexpr uint32_t WINDOW_DATA = 0xA'403C;

constexpr uint32_t ADDRESS_OF_FIRMWARE = 0xFFFC;

BRENQ_MODEL_INDIRECT& IndirectOf(FUNCTION& function) {
    return function.Controller->State.Of<BRENQ_MODEL_INDIRECT>();
}

uint32_t ReadData(FUNCTION& function, uint32_t offset) {
    BRENQ_MODEL_INDIRECT& indirect = IndirectOf(function);
    if (indirect.Disturbances > 0) {
        indirect.Disturbances--;
        Cell(function, WINDOW_ADDRESS) = ADDRESS_OF_FIRMWARE;
    }
    const uint32_t address = Cell(function, WINDOW_ADDRESS);
    if (address == 0) return Cell(function, offset);
    return indirect.Registers[address];
}

void WriteData(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t address = Cell(function, WINDOW_ADDRESS);
    Cell(function, offset) = value;
    if (address == 0) return;
    IndirectOf(function).Registers[address] = value;
    IndirectOf(function).Writes.emplace_back(address, value);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = WINDOW_DATA, .Read = ReadData, .Write = WriteData},
};

}  // namespace

extern const TOPIC kIndirectWindowTopic = {.Registers = kRegisters};

}  // namespace brenq_model

BRENQ_MODEL_INDIRECT& BrenqModelIndirect(MACHINE_DEVICE* device) {
    return brenq_model::IndirectOf(kit::ENTRY(device).Function);
}
