/*
 * Models a serial flash chip from the levels of its pins. MachineSerialFlashSetPins turns level
 * changes into clock edges: rising ones gather bits until TakeByte sorts a whole byte into opcode,
 * address or data, and falling ones put the next answer bit on the line. Reads are answered while
 * the clock runs, but a change waits for FinishCommand at deselection. It then alters the bytes at
 * once, and BusyUntil holds off further changes until the machine's clock gets there. The
 * whole-command functions pass the same protection and busy checks, but need no write enable.
 */
#include "machine/parts/serial_flash.h"

#include <algorithm>
#include <cstring>

#include "machine/machine.h"

namespace {

constexpr uint8_t WRITE_STATUS = 0x01;
constexpr uint8_t PROGRAM_PAGE = 0x02;
constexpr uint8_t READ = 0x03;
constexpr uint8_t WRITE_DISABLE = 0x04;
constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t WRITE_ENABLE = 0x06;
constexpr uint8_t STATUS_WRITE_ENABLE = 0x50;
constexpr uint8_t PROGRAM_NEXT_WORD = 0xAD;
constexpr uint8_t PROGRAM_NEXT_WORD_OLD = 0xAF;

constexpr uint8_t STATUS_BUSY = 0x01;
constexpr uint8_t STATUS_WRITE_ENABLED = 0x02;
constexpr uint8_t STATUS_PROTECTION = 0x3C;

constexpr uint32_t ADDRESS_BYTES = 3;
constexpr uint32_t PAGE_SIZE = 0x100;
constexpr uint32_t SECTOR_SIZE = 0x1000;
constexpr uint8_t SILENCE = 0xFF;

bool IsAutoIncrement(uint8_t opcode) {
    return opcode == PROGRAM_NEXT_WORD || opcode == PROGRAM_NEXT_WORD_OLD;
}

bool IsChipErase(uint8_t opcode) { return opcode == 0xC7 || opcode == 0x60 || opcode == 0x62; }

// 0: the opcode is no erase with an address.
uint32_t ErasedBy(const MACHINE_SERIAL_FLASH* flash, uint8_t opcode) {
    const struct {
        uint8_t Opcode;
        uint32_t Size;
    } erases[] = {
        {0xDB, PAGE_SIZE},        {0x20, SECTOR_SIZE},      {0xD7, SECTOR_SIZE},
        {0x52, flash->BlockSize}, {0x81, flash->BlockSize}, {0xD8, flash->BlockSize},
    };
    for (const auto& erase : erases) {
        if (erase.Opcode == opcode) return erase.Size;
    }
    return 0;
}

// The length of the current command up to its data or its answer.
uint32_t HeaderBytes(const MACHINE_SERIAL_FLASH* flash) {
    const uint8_t opcode = flash->State.Opcode;
    // While AutoIncrement is set, a further word carries no address: the first command is opcode,
    // three address bytes and two data bytes, the next ones are opcode and two data bytes.
    const bool has_address =
        opcode == READ || opcode == PROGRAM_PAGE || opcode == MACHINE_IDENTIFIED_BY_MAKER_ID ||
        opcode == MACHINE_IDENTIFIED_BY_SIGNATURE ||
        (IsAutoIncrement(opcode) && !flash->State.AutoIncrement) || ErasedBy(flash, opcode) != 0;
    return has_address ? 1 + ADDRESS_BYTES : 1;
}

bool CanChange(const MACHINE_SERIAL_FLASH* flash) {
    return !flash->Protected && !MachineSerialFlashBusy(flash);
}

void BeBusy(MACHINE_SERIAL_FLASH* flash, uint64_t time) {
    flash->State.BusyUntil = MachineTime() + time;
}

bool Erase(MACHINE_SERIAL_FLASH* flash, uint32_t address, uint32_t size, uint64_t time) {
    if (!CanChange(flash)) return false;
    // Wraps the address, then rounds it down to the erased unit: 0x3123 in a part of 0x2000 bytes
    // becomes 0x1123, and its sector starts at 0x1000. The minimum below keeps a unit that is
    // larger than the rest of the part inside Bytes.
    const uint32_t start = address % flash->Size / size * size;
    std::memset(flash->Bytes + start, 0xFF, std::min(size, flash->Size - start));
    BeBusy(flash, time);
    return true;
}

void ProgramPage(MACHINE_SERIAL_FLASH* flash) {
    const MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    if (!CanChange(flash)) return;
    const uint32_t page = state.Address / PAGE_SIZE * PAGE_SIZE;
    // Only the offset within the page advances, so data from 0x1FF go on at 0x100. After more than
    // 256 bytes Data holds the last 256, each at the index that belongs to its address.
    // Programming can clear bits but not set them, hence the AND.
    for (uint32_t i = 0; i < std::min(state.DataCount, PAGE_SIZE); i++) {
        flash->Bytes[(page + (state.Address + i) % PAGE_SIZE) % flash->Size] &= state.Data[i];
    }
    BeBusy(flash, flash->ProgramTime);
}

// Words lie at even addresses; the part drops the lowest address bit.
void ProgramNextWord(MACHINE_SERIAL_FLASH* flash) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    if (!CanChange(flash)) return;
    // From here on the address lives in the state: later words bring no address bytes and continue
    // where this one ended. The write enable is kept too, until WRITE_DISABLE ends the mode.
    state.AutoIncrement = true;
    state.Address &= ~1u;
    flash->Bytes[state.Address++ % flash->Size] &= state.Data[0];
    flash->Bytes[state.Address++ % flash->Size] &= state.Data[1];
    BeBusy(flash, flash->ProgramTime);
}

// The commands that need a write enable, and use it up.
void RunChange(MACHINE_SERIAL_FLASH* flash) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    const uint32_t erased = ErasedBy(flash, state.Opcode);
    if (state.Opcode == PROGRAM_PAGE && state.DataCount > 0) {
        ProgramPage(flash);
    } else if (erased != 0 && state.DataCount == 0) {
        Erase(flash, state.Address, erased, flash->EraseTime);
    } else if (IsChipErase(state.Opcode) && state.DataCount == 0) {
        MachineSerialFlashEraseChip(flash);
    } else {
        // A malformed change, such as an erase with extra bytes or a page program without data,
        // leaves the write enable set.
        return;
    }
    state.WriteEnabled = false;
}

// A command takes effect when the part is deselected, and only after a whole number of bytes.
void FinishCommand(MACHINE_SERIAL_FLASH* flash) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    // The header test also covers a selection without a single clock, when Opcode is still that of
    // an earlier command.
    if (state.Ignoring || state.Bits % 8 != 0 || state.Bits / 8 < HeaderBytes(flash)) return;
    if (state.Opcode == WRITE_ENABLE) {
        state.WriteEnabled = true;
    } else if (state.Opcode == STATUS_WRITE_ENABLE) {
        state.StatusWriteEnabled = true;
    } else if (state.Opcode == WRITE_DISABLE) {
        state.WriteEnabled = state.AutoIncrement = false;
    } else if (state.Opcode == WRITE_STATUS && state.DataCount == 1) {
        if (state.WriteEnabled || state.StatusWriteEnabled) {
            // Any bit of the mask protects the whole part, and Status then reports all of them.
            flash->Protected = (state.Data[0] & STATUS_PROTECTION) != 0;
        }
        state.WriteEnabled = state.StatusWriteEnabled = false;
    } else if (state.WriteEnabled && IsAutoIncrement(state.Opcode)) {
        if (state.DataCount == 2) ProgramNextWord(flash);
    } else if (state.WriteEnabled) {
        RunChange(flash);
    }
}

uint8_t Status(const MACHINE_SERIAL_FLASH* flash) {
    return (MachineSerialFlashBusy(flash) ? STATUS_BUSY : 0) |
           (flash->State.WriteEnabled ? STATUS_WRITE_ENABLED : 0) |
           (flash->Protected ? STATUS_PROTECTION : 0);
}

// What the part sends while the next byte comes in.
uint8_t NextAnswer(const MACHINE_SERIAL_FLASH* flash) {
    const MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    if (state.Ignoring || state.Bits / 8 < HeaderBytes(flash)) return SILENCE;
    if (state.Opcode == READ_STATUS) return Status(flash);
    // DataCount grows with each byte clocked in, whatever its value, and so moves the read address
    // on.
    if (state.Opcode == READ) return flash->Bytes[(state.Address + state.DataCount) % flash->Size];
    if (state.Opcode == flash->Identification && state.DataCount < sizeof flash->Id) {
        return flash->Id[state.DataCount];
    }
    return SILENCE;
}

// Settled once, when the opcode arrives, so a command begun while the part is busy stays ignored
// even if the part becomes ready before deselection. READ_STATUS is exempt, so that a host can
// poll for the end.
bool Ignores(const MACHINE_SERIAL_FLASH* flash, uint8_t opcode) {
    if (opcode == READ_STATUS) return false;
    if (MachineSerialFlashBusy(flash)) return true;
    return flash->State.AutoIncrement && !IsAutoIncrement(opcode) && opcode != WRITE_DISABLE;
}

void TakeByte(MACHINE_SERIAL_FLASH* flash, uint8_t byte) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    const uint32_t position = state.Bits / 8 - 1;
    if (position == 0) {
        state.Opcode = byte;
        state.Ignoring = Ignores(flash, byte);
    } else if (state.Ignoring) {
        return;
    } else if (position < HeaderBytes(flash)) {
        // The high byte comes first: 0x00, 0x21, 0xFF give 0x0021FF. The first one discards the
        // previous address.
        state.Address = (position == 1 ? 0 : state.Address << 8) | byte;
    } else {
        state.Data[state.DataCount++ % PAGE_SIZE] = byte;
    }
}

void ClockEdge(MACHINE_SERIAL_FLASH* flash, bool rising, bool data) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    if (rising) {
        state.Incoming = static_cast<uint8_t>(state.Incoming << 1 | data);
        if (++state.Bits % 8 == 0) TakeByte(flash, state.Incoming);
    } else if (state.Bits % 8 == 0) {
        // At a byte boundary a new answer is loaded, with its top bit on the line at once; the
        // seven falling edges in between shift out the rest.
        state.Outgoing = NextAnswer(flash);
    } else {
        state.Outgoing = static_cast<uint8_t>(state.Outgoing << 1);
    }
}

}  // namespace

void MachineSerialFlashSetPins(MACHINE_SERIAL_FLASH* flash, bool chip_select, bool clock,
                               bool data) {
    MACHINE_SERIAL_FLASH_STATE& state = flash->State;
    const bool selected = !chip_select;
    // An edge counts only if the part was selected before and still is. On selection the clock
    // level is just remembered, so the clock may idle high or low.
    if (selected && state.Selected) {
        if (clock != state.Clock) ClockEdge(flash, clock, data);
    } else if (selected) {
        state.Bits = state.DataCount = 0;
        state.Outgoing = SILENCE;
    } else if (state.Selected) {
        FinishCommand(flash);
    }
    state.Selected = selected;
    state.Clock = clock;
}

bool MachineSerialFlashOutput(const MACHINE_SERIAL_FLASH* flash) {
    return !flash->State.Selected || (flash->State.Outgoing & 0x80) != 0;
}

bool MachineSerialFlashProgram(MACHINE_SERIAL_FLASH* flash, uint32_t address, uint8_t value) {
    if (!CanChange(flash)) return false;
    flash->Bytes[address % flash->Size] &= value;
    BeBusy(flash, flash->ProgramTime);
    return true;
}

bool MachineSerialFlashEraseSector(MACHINE_SERIAL_FLASH* flash, uint32_t address) {
    return Erase(flash, address, SECTOR_SIZE, flash->EraseTime);
}

bool MachineSerialFlashEraseChip(MACHINE_SERIAL_FLASH* flash) {
    return Erase(flash, 0, flash->Size, flash->ChipEraseTime);
}

bool MachineSerialFlashBusy(const MACHINE_SERIAL_FLASH* flash) {
    return MachineTime() < flash->State.BusyUntil;
}
