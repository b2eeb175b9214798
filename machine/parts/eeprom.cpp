/*
 * Reads and writes 16-bit words in a byte array, with the machine's clock deciding whether the
 * last write is still under way.
 */
#include "machine/parts/eeprom.h"

#include "machine/machine.h"

namespace {

uint8_t* Cell(const MACHINE_EEPROM* eeprom, uint32_t word) {
    // The remainder makes addresses repeat, so Words must not be 0.
    return eeprom->Bytes + 2 * (word % eeprom->Words);
}

}  // namespace

bool MachineEepromBusy(const MACHINE_EEPROM* eeprom) { return MachineTime() < eeprom->BusyUntil; }

uint16_t MachineEepromRead(const MACHINE_EEPROM* eeprom, uint32_t word) {
    if (MachineEepromBusy(eeprom)) return 0xFFFF;
    const uint8_t* cell = Cell(eeprom, word);
    return static_cast<uint16_t>(cell[0] | cell[1] << 8);
}

void MachineEepromWrite(MACHINE_EEPROM* eeprom, uint32_t word, uint16_t value) {
    if (MachineEepromBusy(eeprom)) return;
    uint8_t* cell = Cell(eeprom, word);
    cell[0] = static_cast<uint8_t>(value);
    cell[1] = static_cast<uint8_t>(value >> 8);
    // The bytes have already changed; only the busy time remains.
    eeprom->BusyUntil = MachineTime() + eeprom->WriteTime;
}
