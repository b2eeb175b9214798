// An EEPROM of 16-bit words, for device models to put behind their registers.
// The part works on bytes that it is given and reads the machine's clock. It takes no lock: call it
// under the lock of the model that owns it.
#pragma once
#include <cstdint>

struct MACHINE_EEPROM {
    uint8_t* Bytes = nullptr;    // each word low byte first
    uint32_t Words = 0;          // word n and word n + Words are the same cell
    uint64_t WriteTime = 2'000;  // microseconds
    uint64_t BusyUntil = 0;
};

// While a write is under way, reads give all ones and further writes are ignored.
bool MachineEepromBusy(const MACHINE_EEPROM* eeprom);
uint16_t MachineEepromRead(const MACHINE_EEPROM* eeprom, uint32_t word);
void MachineEepromWrite(MACHINE_EEPROM* eeprom, uint32_t word, uint16_t value);
