// The serial lines of an EEPROM, SPI or Microwire, for device models to put behind a register.
// Both send the highest bit first and take data at the rising edge of the clock. While the part is
// not selected, clocks do nothing; while a write is under way, it ignores every command but SPI's
// status. It takes no lock: call it under the lock of the model that owns it.
//
// SPI, selected by a low chip select; bytes, the low one of a word first; its line changes after
// the falling edge:
//   03 address  reads on without end      06  enables one write
//   02 address  writes, wrapping in the page, when the part is deselected after a whole byte
//   05          status: bit 0 busy, bit 1 write enabled
//   With eight address bits 0B and 0A reach the upper 256 bytes.
// Microwire, selected by a high chip select; words; zeros before a command's first 1 do not count:
//   110 address       its line falls with the last address bit, then each rising edge shows a bit
//   101 address word  writes when the part is deselected
//   10011 x, 10000 x  enable and disable writes; x fills the address
//   Before a command its line tells whether the part is ready.
// The line is high while the part has nothing to say.
#pragma once
#include <cstdint>

#include "machine/parts/eeprom.h"

enum class MACHINE_EEPROM_PROTOCOL { SPI, MICROWIRE };

constexpr uint32_t MACHINE_EEPROM_LARGEST_PAGE = 256;

// What the part is in the middle of; only serial_eeprom.cpp looks inside.
struct MACHINE_SERIAL_EEPROM_STATE {
    bool Selected;
    bool Clock;
    bool Ignoring;  // the command began while the part was busy
    bool PullsDown;
    bool WriteEnabled;
    uint32_t Bits;  // of the command so far
    uint32_t Incoming;
    uint32_t Opcode;
    uint32_t Address;
    uint8_t Page[MACHINE_EEPROM_LARGEST_PAGE];
};

// Fill in Cells, and of the rest what differs from a large SPI part. A controller that also has
// word registers reaches the same Cells through eeprom.h.
struct MACHINE_SERIAL_EEPROM {
    MACHINE_EEPROM Cells;
    MACHINE_EEPROM_PROTOCOL Protocol = MACHINE_EEPROM_PROTOCOL::SPI;
    uint32_t AddressBits = 16;  // SPI: 8 or 16; Microwire: 6 or 8
    uint32_t PageBytes = 32;    // SPI; a power of two
    MACHINE_SERIAL_EEPROM_STATE State = {};
};

// Give all three levels at every write of the register that holds them.
void MachineSerialEepromSetPins(MACHINE_SERIAL_EEPROM* eeprom, bool chip_select, bool clock,
                                bool data);
bool MachineSerialEepromOutput(const MACHINE_SERIAL_EEPROM* eeprom);
