// A serial (SPI) flash part, for device models to put behind their registers and windows.
// The part works on bytes that it is given and reads the machine's clock. It takes no lock: call it
// under the lock of the model that owns it.
#pragma once
#include <cstdint>

enum MACHINE_SERIAL_FLASH_IDENTIFICATION : uint8_t {
    MACHINE_IDENTIFIED_BY_JEDEC_ID = 0x9F,  // each is the one opcode that the part answers
    MACHINE_IDENTIFIED_BY_MAKER_ID = 0x90,
    MACHINE_IDENTIFIED_BY_SIGNATURE = 0xAB,
    MACHINE_IDENTIFIED_BY_PRODUCT_ID = 0x15,
};

// What the part is in the middle of; only serial_flash.cpp looks inside.
struct MACHINE_SERIAL_FLASH_STATE {
    bool Selected;
    bool Clock;
    bool Ignoring;  // the command began while the part was busy
    uint8_t Incoming;
    uint8_t Outgoing;
    uint32_t Bits;  // since the part was selected
    uint8_t Opcode;
    uint32_t Address;
    uint32_t DataCount;
    uint8_t Data[256];
    bool WriteEnabled;
    bool StatusWriteEnabled;
    bool AutoIncrement;
    uint64_t BusyUntil;
};

// Fill in Bytes, Size and Id, and of the rest what differs from a common part.
struct MACHINE_SERIAL_FLASH {
    uint8_t* Bytes = nullptr;
    uint32_t Size = 0;   // addresses wrap
    uint8_t Id[3] = {};  // maker, type, capacity
    MACHINE_SERIAL_FLASH_IDENTIFICATION Identification = MACHINE_IDENTIFIED_BY_JEDEC_ID;
    uint32_t BlockSize = 0x10000;  // what the opcodes 0x52, 0x81 and 0xD8 erase
    bool Protected = false;        // nothing changes until the status register is written
    uint64_t ProgramTime = 10;     // microseconds
    uint64_t EraseTime = 30'000;
    uint64_t ChipEraseTime = 2'000'000;
    MACHINE_SERIAL_FLASH_STATE State = {};
};

// The pins. Give all three levels at every write of the register that holds them. Chip select high
// deselects the part; it takes data at the rising edge of the clock and changes its own line after
// the falling one. That line is high while the part has nothing to say.
void MachineSerialFlashSetPins(MACHINE_SERIAL_FLASH* flash, bool chip_select, bool clock,
                               bool data);
bool MachineSerialFlashOutput(const MACHINE_SERIAL_FLASH* flash);

// Whole commands, as a controller sends them by itself for its window or its erase bits; each
// includes its write enable. False: the part is busy or protected and has ignored the command.
bool MachineSerialFlashProgram(MACHINE_SERIAL_FLASH* flash, uint32_t address, uint8_t value);
bool MachineSerialFlashEraseSector(MACHINE_SERIAL_FLASH* flash, uint32_t address);  // 4 KB
bool MachineSerialFlashEraseChip(MACHINE_SERIAL_FLASH* flash);
bool MachineSerialFlashBusy(const MACHINE_SERIAL_FLASH* flash);
