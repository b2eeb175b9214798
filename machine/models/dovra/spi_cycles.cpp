// The cycles of a chipset's flash controller whose opcodes software chooses. They reach the whole
// part, and end with an error where the model has the LAN region alone.
#include <algorithm>

#include "machine/models/dovra/flash.h"

namespace dovra_model {
namespace {

// From the controller's base.
constexpr uint32_t RQK_BASE = 0xE000;
constexpr uint32_t ADDRESS = 0x08;
constexpr uint32_t DATA = 0x10;
constexpr uint32_t CYCLE = 0x90;
constexpr uint32_t HAS_DATA = Bit(22);
constexpr BITS LAST_BYTE = {17, 16};
constexpr BITS ENTRY_NUMBER = {14, 12};
constexpr BITS PREFIX_NUMBER = {11, 11};
constexpr uint32_t HAS_PREFIX = Bit(10);
constexpr uint32_t GO = Bit(9);
constexpr uint32_t ERROR = Bit(3);
constexpr uint32_t DONE = Bit(2);
constexpr uint32_t RUNNING = Bit(0);
constexpr uint32_t PREFIXES = 0x94;  // and the opcodes' types: bit 0 of each says "write"
constexpr uint32_t MENU = 0x98;

constexpr uint8_t kWithoutAddress[] = {0x01, 0x04, 0x05, 0x15, 0x9F};
constexpr uint64_t kCycleUs = 3;

uint8_t Exchange(MACHINE_SERIAL_FLASH* part, uint8_t sent) {
    uint8_t received = 0;
    for (uint32_t bit = 0x80; bit != 0; bit >>= 1) {
        if (MachineSerialFlashOutput(part)) received |= bit;
        MachineSerialFlashSetPins(part, false, true, sent & bit);
        MachineSerialFlashSetPins(part, false, false, false);
    }
    return received;
}

void Begin(MACHINE_SERIAL_FLASH* part, uint8_t opcode) {
    MachineSerialFlashSetPins(part, false, false, false);
    Exchange(part, opcode);
}

void End(MACHINE_SERIAL_FLASH* part) { MachineSerialFlashSetPins(part, true, false, false); }

void RunCycle(FUNCTION& function, uint32_t base, uint32_t control) {
    MACHINE_SERIAL_FLASH* part = &FlashPartOf(function).Serial;
    const uint32_t prefixes = Cell(function, base + PREFIXES);
    if (control & HAS_PREFIX) {
        Begin(part, prefixes >> 8 * PREFIX_NUMBER.Of(control));
        End(part);
    }
    const uint32_t entry = ENTRY_NUMBER.Of(control);
    const uint8_t opcode = Cell(function, base + MENU + entry / 4 * 4) >> 8 * (entry % 4);
    Begin(part, opcode);
    if (std::ranges::count(kWithoutAddress, opcode) == 0) {
        for (const uint32_t shift : {16, 8, 0})
            Exchange(part, Cell(function, base + ADDRESS) >> shift);
    }
    std::atomic<uint32_t>& data = Cell(function, base + DATA);
    const bool writes = prefixes >> (16 + 2 * entry) & 1;
    for (uint32_t i = 0; (control & HAS_DATA) && i <= LAST_BYTE.Of(control); i++) {
        const BITS byte = {8 * i + 7, 8 * i};
        const uint8_t received = Exchange(part, writes ? byte.Of(data) : 0);
        if (!writes) data = (data & ~byte.Mask()) | byte.With(received);
    }
    End(part);
}

// No cycle starts while one runs, or before the result of the last one has been cleared.
void WriteCycle(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    std::atomic<uint32_t>& cycle = Cell(function, offset);
    if (!(value & function.Lanes & GO) || (cycle & (RUNNING | DONE | ERROR))) return;
    const FLASH_PART& part = FlashPartOf(function);
    if (part.Bytes.empty() || NvmStepFails(function)) {
        cycle |= ERROR;
        return;
    }
    cycle |= RUNNING;
    RunCycle(function, offset - CYCLE, value);
    const uint64_t busy = std::max(part.Serial.State.BusyUntil, MachineTime()) - MachineTime();
    After(function, busy + kCycleUs, [&cycle] { cycle = (cycle & ~RUNNING) | DONE; });
}

template <uint32_t BASE>
constexpr REGISTER kRegisters[] = {
    {.Offset = BASE + CYCLE,
     .ReadOnly = GO | (BITS{7, 0}.Mask() & ~(DONE | ERROR)),
     .ClearOnOne = DONE | ERROR,
     .Write = WriteCycle},
};

}  // namespace

extern const TOPIC kSpiCycleTopic = {.Registers = kRegisters<CHIPSET_FLASH_REGISTERS>};
extern const TOPIC kRqkSpiCycleTopic = {.Registers = kRegisters<RQK_BASE>};

}  // namespace dovra_model
