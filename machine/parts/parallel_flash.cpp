/*
 * Models a flash chip with a byte-wide command interface in one of two styles. With SetupCommands
 * a setup byte prepares an action and the next write carries it out; otherwise two key writes must
 * precede each command. Both styles keep their progress in State.Mode, which also decides what a
 * read shows: the ID, the array or its complement. The array changes at once, and for keyed parts
 * the time this takes is only a deadline, which IsBusy works out when the next access comes.
 */
#include "machine/parts/parallel_flash.h"

#include <cstring>

#include "machine/machine.h"

namespace {

using enum MACHINE_PARALLEL_FLASH_MODE;

constexpr struct {
    uint32_t Address;
    uint8_t Value;
} kKeys[] = {{0x5555, 0xAA}, {0x2AAA, 0x55}};
constexpr uint32_t COMMAND_ADDRESS = 0x5555;

constexpr uint8_t ERASE_ALL = 0x10;
constexpr uint8_t PREPARE_ERASE = 0x80;
constexpr uint8_t SHOW_ID = 0x90;
constexpr uint8_t PROGRAM = 0xA0;

constexpr uint8_t SETUP_ERASE = 0x20;
constexpr uint8_t SETUP_PROGRAM = 0x40;
constexpr uint8_t VERIFY_ERASE = 0xA0;
constexpr uint8_t VERIFY_PROGRAM = 0xC0;

constexpr uint8_t TOGGLE_BIT = 0x40;
constexpr uint64_t LONGEST_LOAD_PAUSE = 150;

// A page is programmed from the moment its loading ends.
bool IsBusy(MACHINE_PARALLEL_FLASH* flash, bool reading) {
    MACHINE_PARALLEL_FLASH_STATE& state = flash->State;
    // Loading ends at the first read, after a pause of more than 150, or at once if a page is a
    // single byte.
    if (state.Mode == LOADING_PAGE &&
        (reading || flash->PageSize == 1 || MachineTime() > state.LastWrite + LONGEST_LOAD_PAUSE)) {
        state.Mode = DATA;
        // The time runs from the last byte loaded, not from this access, so a late access may find
        // the programming already over.
        state.BusyUntil = state.LastWrite + flash->ProgramTime;
    }
    return MachineTime() < state.BusyUntil;
}

void LoadByte(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint8_t value) {
    MACHINE_PARALLEL_FLASH_STATE& state = flash->State;
    // The first byte fixes the page, and later ones give only the offset in it: with pages of 128
    // bytes, 0x105 picks page 0x100, and 0x203 then lands at 0x103.
    if (state.Mode == PROGRAM_PREPARED) state.Page = address - address % flash->PageSize;
    // Programming can only turn ones into zeros: 0xF0 with 0x3C gives 0x30.
    flash->Bytes[state.Page + address % flash->PageSize] &= value;
    state.Mode = LOADING_PAGE;
    state.LastWrite = MachineTime();
}

MACHINE_PARALLEL_FLASH_MODE RunKeyedCommand(MACHINE_PARALLEL_FLASH* flash, uint8_t command) {
    if (command == SHOW_ID) return ID;
    if (command == PROGRAM) return PROGRAM_PREPARED;
    if (command == PREPARE_ERASE) return ERASE_PREPARED;
    // Erasing takes two keyed commands, 0x80 and then 0x10; without the first, 0x10 only returns
    // to reading data.
    if (command == ERASE_ALL && flash->State.Mode == ERASE_PREPARED) {
        std::memset(flash->Bytes, 0xFF, flash->Size);
        flash->State.BusyUntil = MachineTime() + flash->EraseTime;
    }
    return DATA;
}

void WriteWithKeys(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint8_t value) {
    MACHINE_PARALLEL_FLASH_STATE& state = flash->State;
    if (IsBusy(flash, false)) return;
    // Here every write is data, even one that looks like a key.
    if (state.Mode == PROGRAM_PREPARED || state.Mode == LOADING_PAGE) {
        LoadByte(flash, address, value);
    } else if (state.Keys == 2) {
        state.Mode = address == COMMAND_ADDRESS ? RunKeyedCommand(flash, value) : DATA;
        state.Keys = 0;
    } else if (address == kKeys[state.Keys].Address && value == kKeys[state.Keys].Value) {
        // Mode stays untouched while keys arrive; otherwise ERASE_PREPARED would be lost before
        // the second command.
        state.Keys++;
    } else {
        // The failing write is not tried as a new first key, so the sequence has to start again
        // with the next one.
        state.Mode = DATA;
        state.Keys = 0;
    }
}

// These parts take the keys for no command at all, and so they show their ID to the same sequence.
MACHINE_PARALLEL_FLASH_MODE WriteWithSetup(MACHINE_PARALLEL_FLASH* flash, uint32_t address,
                                           uint8_t value) {
    const MACHINE_PARALLEL_FLASH_MODE mode = flash->State.Mode;
    if (mode == PROGRAM_PREPARED) {
        flash->Bytes[address] &= value;
        return PULSING;
    }
    // The erase byte must come twice. Any other value drops the erase and is taken below as a
    // command of its own.
    if (mode == ERASE_PREPARED && value == SETUP_ERASE) {
        std::memset(flash->Bytes, 0xFF, flash->Size);
        return PULSING;
    }
    // Only a verify command ends the pulse; other bytes, setup commands included, are ignored
    // until then.
    if (mode == PULSING) return value == VERIFY_ERASE || value == VERIFY_PROGRAM ? DATA : PULSING;
    if (value == SETUP_ERASE) return ERASE_PREPARED;
    if (value == SETUP_PROGRAM) return PROGRAM_PREPARED;
    return value == SHOW_ID ? ID : DATA;
}

}  // namespace

uint8_t MachineParallelFlashRead(MACHINE_PARALLEL_FLASH* flash, uint32_t address) {
    MACHINE_PARALLEL_FLASH_STATE& state = flash->State;
    if (IsBusy(flash, true)) {
        // Successive reads differ in this bit while the part is busy, which is how software
        // polling it sees that work goes on.
        state.Toggle = !state.Toggle;
        return state.Toggle ? TOGGLE_BIT : 0;
    }
    // Even addresses show the high byte: an Id of 0x1234 reads as 0x12, then 0x34.
    if (state.Mode == ID) return static_cast<uint8_t>(flash->Id >> (address % 2 == 0 ? 8 : 0));
    const uint8_t byte = flash->Bytes[address % flash->Size];
    return state.Mode == PULSING ? static_cast<uint8_t>(~byte) : byte;
}

void MachineParallelFlashWrite(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint8_t value) {
    if (flash->SetupCommands) {
        // Addresses wrap at Size before keys are compared, so in a part of 0x8000 bytes 0xD555
        // also counts as 0x5555.
        flash->State.Mode = WriteWithSetup(flash, address % flash->Size, value);
    } else {
        WriteWithKeys(flash, address % flash->Size, value);
    }
}

uint64_t MachineParallelFlashLoad(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint32_t bytes) {
    uint64_t value = 0;
    // The first address gives the lowest byte, and each byte is a read of its own with its effects
    // on the state. More than 8 bytes do not fit the value.
    for (uint32_t i = 0; i < bytes; i++)
        value |= uint64_t{MachineParallelFlashRead(flash, address + i)} << 8 * i;
    return value;
}

void MachineParallelFlashStore(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint32_t bytes,
                               uint64_t value) {
    // The lowest byte goes first, and each one passes through the command logic as a separate
    // write.
    for (uint32_t i = 0; i < bytes; i++)
        MachineParallelFlashWrite(flash, address + i, static_cast<uint8_t>(value >> 8 * i));
}
