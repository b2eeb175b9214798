/*
 * Turns pin levels into EEPROM commands and the answers back into a line level.
 * MachineSerialEepromSetPins finds the edges: a rising one shifts a bit into Incoming and counts
 * it in Bits, and the protocol's Take function acts when that count reaches the end of a field.
 * SPI output is prepared at falling edges, Microwire output at rising ones. Writes reach the cells
 * in the End functions, on deselection, after which the command's state is cleared for the next.
 */
#include "machine/parts/serial_eeprom.h"

#include "machine/machine.h"

namespace {

constexpr uint32_t SPI_OPCODE_BITS = 8;
constexpr uint32_t SPI_WRITE = 0x02;
constexpr uint32_t SPI_READ = 0x03;
constexpr uint32_t SPI_STATUS = 0x05;
constexpr uint32_t SPI_WRITE_ENABLE = 0x06;
constexpr uint32_t SPI_UPPER_HALF = 0x08;

constexpr uint32_t MICROWIRE_OPCODE_BITS = 3;
constexpr uint32_t MICROWIRE_CONTROL = 0b100;  // the two highest address bits say what
constexpr uint32_t MICROWIRE_WRITE = 0b101;
constexpr uint32_t MICROWIRE_READ = 0b110;
constexpr uint32_t CONTROL_ENABLE = 0b11;
constexpr uint32_t CONTROL_DISABLE = 0b00;
constexpr uint32_t WORD_BITS = 16;

bool IsSpi(const MACHINE_SERIAL_EEPROM& eeprom) {
    return eeprom.Protocol == MACHINE_EEPROM_PROTOCOL::SPI;
}

// This is 24 for SPI with 16 address bits, and 9 for Microwire with 6. Bits is compared with it to
// tell header from data.
uint32_t HeaderBits(const MACHINE_SERIAL_EEPROM& eeprom) {
    return (IsSpi(eeprom) ? SPI_OPCODE_BITS : MICROWIRE_OPCODE_BITS) + eeprom.AddressBits;
}

uint32_t LatestBits(const MACHINE_SERIAL_EEPROM& eeprom, uint32_t count) {
    return eeprom.State.Incoming & ((1u << count) - 1);
}

uint8_t& ByteAt(MACHINE_SERIAL_EEPROM& eeprom, uint32_t address) {
    return eeprom.Cells.Bytes[address % (2 * eeprom.Cells.Words)];
}

// The mask works only for a power of two: with pages of 32 bytes, address 0x1234 gives 0x1220.
uint32_t PageStart(const MACHINE_SERIAL_EEPROM& eeprom) {
    return eeprom.State.Address & ~(eeprom.PageBytes - 1);
}

void TakeSpiBit(MACHINE_SERIAL_EEPROM& eeprom) {
    MACHINE_SERIAL_EEPROM_STATE& state = eeprom.State;
    const uint32_t header = HeaderBits(eeprom);
    if (state.Bits == SPI_OPCODE_BITS) {
        state.Opcode = LatestBits(eeprom, SPI_OPCODE_BITS);
        // With 8 address bits, 0B becomes 03 and sets 0x100, to which the address byte is added
        // below: 0B 20 reads from 0x120.
        const bool upper = eeprom.AddressBits == 8 && (state.Opcode & SPI_UPPER_HALF);
        if (upper) state.Opcode &= ~SPI_UPPER_HALF;
        state.Address = upper ? 0x100 : 0;
        state.Ignoring = state.Opcode != SPI_STATUS && MachineEepromBusy(&eeprom.Cells);
    } else if (state.Bits == header) {
        state.Address |= LatestBits(eeprom, eeprom.AddressBits);
        // The page is loaded first because the whole of it is written back at the end; bytes that
        // the host does not send thus keep their values.
        for (uint32_t i = 0; state.Opcode == SPI_WRITE && i < eeprom.PageBytes; i++) {
            state.Page[i] = ByteAt(eeprom, PageStart(eeprom) + i);
        }
    } else if (state.Opcode == SPI_WRITE && state.Bits > header && state.Bits % 8 == 0) {
        // After the first data byte the difference is 8, which gives the address itself. With
        // pages of 32 bytes, three bytes from offset 30 go to offsets 30, 31 and 0.
        const uint32_t address = state.Address + (state.Bits - header) / 8 - 1;
        state.Page[address % eeprom.PageBytes] = static_cast<uint8_t>(state.Incoming);
    }
}

void ShowSpiBit(MACHINE_SERIAL_EEPROM& eeprom) {
    MACHINE_SERIAL_EEPROM_STATE& state = eeprom.State;
    uint32_t byte = 0xFF;
    if (state.Opcode == SPI_STATUS) {
        byte = state.WriteEnabled << 1 | MachineEepromBusy(&eeprom.Cells);
    } else if (state.Opcode == SPI_READ && state.Bits >= HeaderBits(eeprom)) {
        byte = ByteAt(eeprom, state.Address + (state.Bits - HeaderBits(eeprom)) / 8);
    }
    // Headers are whole bytes, so the remainder is the position in the byte: 0 right after the
    // header shows the highest bit, 7 the lowest.
    state.PullsDown = !(byte << state.Bits % 8 & 0x80);
}

void EndSpiCommand(MACHINE_SERIAL_EEPROM& eeprom) {
    MACHINE_SERIAL_EEPROM_STATE& state = eeprom.State;
    if (state.Opcode == SPI_WRITE_ENABLE && state.Bits == SPI_OPCODE_BITS) {
        state.WriteEnabled = true;
    }
    if (state.Opcode != SPI_WRITE || !state.WriteEnabled) return;
    // At least one whole data byte is needed. A command cut off within a byte writes nothing and
    // keeps the write enable.
    if (state.Bits <= HeaderBits(eeprom) || state.Bits % 8 != 0) return;
    for (uint32_t i = 0; i < eeprom.PageBytes; i++) {
        ByteAt(eeprom, PageStart(eeprom) + i) = state.Page[i];
    }
    state.WriteEnabled = false;
    eeprom.Cells.BusyUntil = MachineTime() + eeprom.Cells.WriteTime;
}

void TakeMicrowireBit(MACHINE_SERIAL_EEPROM& eeprom) {
    MACHINE_SERIAL_EEPROM_STATE& state = eeprom.State;
    const uint32_t header = HeaderBits(eeprom);
    // Dropping a leading zero sets the count back, so that the first 1 is always bit 1 and the
    // header's length holds.
    if (state.Incoming == 0 && state.Bits == 1) {
        state.Bits = 0;
    } else if (state.Bits == 1) {
        state.Ignoring = MachineEepromBusy(&eeprom.Cells);
    } else if (state.Bits == header) {
        // Incoming holds just the header here: with 6 address bits, 110 000101 gives opcode 110
        // and address 5.
        state.Opcode = state.Incoming >> eeprom.AddressBits;
        state.Address = LatestBits(eeprom, eeprom.AddressBits);
        state.PullsDown = state.Opcode == MICROWIRE_READ;
        if (state.Opcode != MICROWIRE_CONTROL) return;
        const uint32_t control = state.Address >> (eeprom.AddressBits - 2);
        if (control == CONTROL_ENABLE) state.WriteEnabled = true;
        if (control == CONTROL_DISABLE) state.WriteEnabled = false;
    } else if (state.Opcode == MICROWIRE_READ) {
        // The first clock after the header gives 0, the highest bit of the word; the 17th gives
        // 16, which moves on to the next word.
        const uint32_t bit = state.Bits - header - 1;
        const uint32_t word = MachineEepromRead(&eeprom.Cells, state.Address + bit / WORD_BITS);
        state.PullsDown = !(word << bit % WORD_BITS & 0x8000);
    }
}

void EndMicrowireCommand(MACHINE_SERIAL_EEPROM& eeprom) {
    const MACHINE_SERIAL_EEPROM_STATE& state = eeprom.State;
    if (state.Opcode != MICROWIRE_WRITE || !state.WriteEnabled) return;
    // Too few or too many clocks cancel the write, since Incoming's low 16 bits would not be the
    // word meant for the address.
    if (state.Bits != HeaderBits(eeprom) + WORD_BITS) return;
    MachineEepromWrite(&eeprom.Cells, state.Address, static_cast<uint16_t>(state.Incoming));
}

}  // namespace

void MachineSerialEepromSetPins(MACHINE_SERIAL_EEPROM* eeprom, bool chip_select, bool clock,
                                bool data) {
    MACHINE_SERIAL_EEPROM_STATE& state = eeprom->State;
    const bool spi = IsSpi(*eeprom);
    const bool selected = chip_select != spi;
    const bool edge = clock != state.Clock;
    // The level is kept even while the part is not selected, or an old one could pass for an edge
    // after selection.
    state.Clock = clock;
    if (selected != state.Selected) {
        // The command must end before the lines below clear what it reads. WriteEnabled is not
        // cleared, as it has to last from its own command to the write. A clock edge in the same
        // call is not counted.
        if (!selected && !state.Ignoring) (spi ? EndSpiCommand : EndMicrowireCommand)(*eeprom);
        state.Selected = selected;
        state.Ignoring = state.PullsDown = false;
        state.Bits = state.Incoming = state.Opcode = 0;
        return;
    }
    if (!selected || !edge || state.Ignoring) return;
    if (clock) {
        state.Incoming = state.Incoming << 1 | data;
        state.Bits++;
        (spi ? TakeSpiBit : TakeMicrowireBit)(*eeprom);
    } else if (spi) {
        ShowSpiBit(*eeprom);
    }
}

bool MachineSerialEepromOutput(const MACHINE_SERIAL_EEPROM* eeprom) {
    const MACHINE_SERIAL_EEPROM_STATE& state = eeprom->State;
    // Bits stays 0 through leading zeros, so the ready level shows until the first 1 arrives.
    if (!IsSpi(*eeprom) && state.Selected && state.Bits == 0) {
        return !MachineEepromBusy(&eeprom->Cells);
    }
    return !state.PullsDown;
}
