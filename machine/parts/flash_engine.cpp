/*
 * Runs flash commands on a byte array through three registers. A command is checked and latched,
 * then accesses to the data register move up to four bytes each until the count is reached. Being
 * busy is just a comparison with the machine's clock, so bytes change at once and no timer is
 * needed.
 */
#include "machine/parts/flash_engine.h"

#include <cstring>

#include "machine/machine.h"

namespace {

using enum MACHINE_FLASH_ENGINE_REGISTER;

constexpr uint32_t ADDRESS_MASK = 0x00FF'FFFF;
constexpr uint32_t OPCODE_MASK = 0x0F00'0000;
constexpr uint32_t READ = 0x0000'0000;
constexpr uint32_t WRITE = 0x0100'0000;
constexpr uint32_t ERASE = 0x0200'0000;
constexpr uint32_t ERASE_ALL = 0x0300'0000;
constexpr uint32_t ACCEPTED = 1u << 28;
constexpr uint32_t WORKING = 1u << 29;
constexpr uint32_t READY = 1u << 30;

constexpr uint32_t COUNT_MASK = 0xFFF;
constexpr uint32_t PAGE_SIZE = 0x100;
constexpr uint32_t SECTOR_SIZE = 0x1000;

bool IsBusy(const MACHINE_FLASH_ENGINE* engine) { return MachineTime() < engine->State.BusyUntil; }

void StartCommand(MACHINE_FLASH_ENGINE* engine, uint32_t command) {
    MACHINE_FLASH_ENGINE_STATE& state = engine->State;
    const uint32_t opcode = command & OPCODE_MASK;
    const uint32_t address = command & ADDRESS_MASK;
    // The old command is replaced even if the new one is rejected, so a command sent while busy
    // also ends the transfer in progress.
    state.Command = opcode | address;
    state.Moved = 0;
    const uint32_t last_opcode = engine->EraseAllTime != 0 ? ERASE_ALL : ERASE;
    // The comparison relies on the opcodes' ascending order: write protection leaves only READ,
    // the lowest, and an EraseAllTime of 0 puts ERASE_ALL above the limit.
    state.Accepted = !IsBusy(engine) && address < engine->Size &&
                     opcode <= (engine->WriteProtected ? READ : last_opcode);
    if (!state.Accepted) return;
    if (opcode == ERASE_ALL) {
        std::memset(engine->Bytes, 0xFF, engine->Size);
        state.BusyUntil = MachineTime() + engine->EraseAllTime;
        return;
    }
    if (opcode == ERASE) {
        // Any address in a sector erases all of it: 0x1234 / 0x1000 * 0x1000 = 0x1000.
        std::memset(engine->Bytes + address / SECTOR_SIZE * SECTOR_SIZE, 0xFF, SECTOR_SIZE);
    }
    state.BusyUntil = MachineTime() + (opcode == ERASE ? engine->EraseTime : engine->StepTime);
}

// One access to the data register; gives what a read sees.
uint32_t MoveData(MACHINE_FLASH_ENGINE* engine, uint32_t opcode, uint32_t written) {
    MACHINE_FLASH_ENGINE_STATE& state = engine->State;
    if (IsBusy(engine) || !state.Accepted || (state.Command & OPCODE_MASK) != opcode) return ~0u;
    const uint32_t start = state.Command & ADDRESS_MASK;
    uint32_t value = 0;
    // With a count of 6 the first access moves four bytes and the second two; the upper half of
    // that second read is 0.
    for (uint32_t shift = 0; shift < 32 && state.Moved < state.Count; shift += 8) {
        const uint32_t address = start + state.Moved++;
        if (opcode == READ) {
            value |= uint32_t{engine->Bytes[address % engine->Size]} << shift;
        } else {
            // Programming can only clear bits, hence the AND. The address wraps inside its page:
            // from 0x1FE the third byte goes to 0x100, not 0x200.
            engine->Bytes[start / PAGE_SIZE * PAGE_SIZE + address % PAGE_SIZE] &= written >> shift;
        }
    }
    // The last read leaves the engine idle, so a new command can follow at once.
    const bool read_is_over = opcode == READ && state.Moved == state.Count;
    if (!read_is_over) state.BusyUntil = MachineTime() + engine->StepTime;
    return value;
}

}  // namespace

uint32_t MachineFlashEngineRead(MACHINE_FLASH_ENGINE* engine, MACHINE_FLASH_ENGINE_REGISTER reg) {
    const MACHINE_FLASH_ENGINE_STATE& state = engine->State;
    if (reg == COUNT) return state.Count;
    if (reg == DATA) return MoveData(engine, READ, 0);
    return state.Command | (state.Accepted ? ACCEPTED : 0) | (IsBusy(engine) ? WORKING : READY);
}

void MachineFlashEngineWrite(MACHINE_FLASH_ENGINE* engine, MACHINE_FLASH_ENGINE_REGISTER reg,
                             uint32_t value) {
    if (reg == COUNT) {
        engine->State.Count = value & COUNT_MASK;
    } else if (reg == DATA) {
        MoveData(engine, WRITE, value);
    } else {
        StartCommand(engine, value);
    }
}
