/*
 * Plays the EEPROM registers of a PHY: the host sets an address, and for a write a byte, then
 * gives a command and polls the status until it is done. No timer runs. Start notes when a command
 * will end, and load and store both begin with CatchUp, which carries out a command whose time is
 * over. Its effect thus appears at the first access after that time.
 */
#include "machine/parts/phy_eeprom.h"

#include "machine/machine.h"

namespace {

constexpr uint32_t IDENTIFIER = 0x0000;
constexpr uint32_t RELOAD = 0x000D;
constexpr uint32_t UPDATING = 0x0011;
constexpr uint32_t END_MARK = 0x0014;
constexpr uint32_t VERSION = 0x0022;
constexpr uint32_t COMMAND = 0x5005;
constexpr uint32_t STATUS = 0x5006;
constexpr uint32_t ADDRESS = 0x5007;
constexpr uint32_t BYTE_READ = 0x5008;
constexpr uint32_t BYTE_TO_WRITE = 0x5009;

constexpr uint16_t OWN_IDENTIFIER = 0x03E5;
constexpr uint16_t RELOAD_KEY = 0xDEAD;
constexpr uint16_t READ = 1;
constexpr uint16_t WRITE = 2;

void CatchUp(MACHINE_PHY_EEPROM* eeprom) {
    MACHINE_PHY_EEPROM_STATE& state = eeprom->State;
    // Address and byte are used here, not in Start, so a finished command has to be settled before
    // a store changes either.
    if (state.Command == 0 || MachineTime() < state.CommandEnds) return;
    if (state.Command == READ) state.ByteRead = eeprom->Bytes[state.Address];
    if (state.Command == WRITE) eeprom->Bytes[state.Address] = state.ByteToWrite;
    state.Command = 0;
    state.Done = true;
}

void Start(MACHINE_PHY_EEPROM* eeprom, uint16_t command) {
    // With a count of 3 the third command hangs: it is dropped, Done stays false, and the counter
    // rests at 0, so later commands run again.
    const bool hangs = eeprom->CommandsUntilHang != 0 && --eeprom->CommandsUntilHang == 0;
    MACHINE_PHY_EEPROM_STATE& state = eeprom->State;
    state.Done = false;
    // An unknown command likewise runs nothing and leaves Done false.
    state.Command = !hangs && (command == READ || command == WRITE) ? command : 0;
    state.CommandEnds = MachineTime() + (command == READ ? eeprom->ReadTime : eeprom->WriteTime);
}

}  // namespace

std::optional<uint16_t> MachinePhyEepromLoad(MACHINE_PHY_EEPROM* eeprom, uint32_t reg) {
    CatchUp(eeprom);
    // clang-format off
    switch (reg) {
        case IDENTIFIER: return OWN_IDENTIFIER;
        case VERSION: return MACHINE_PHY_EEPROM_FIRMWARE_VERSION;
        case UPDATING: return eeprom->Updating;
        case END_MARK: return eeprom->EndMark;
        case STATUS: return eeprom->State.Done;
        case ADDRESS: return eeprom->State.Address;
        case BYTE_READ: return eeprom->State.ByteRead;
        case BYTE_TO_WRITE: return eeprom->State.ByteToWrite;
    }
    // clang-format on
    return std::nullopt;
}

bool MachinePhyEepromStore(MACHINE_PHY_EEPROM* eeprom, uint32_t reg, uint16_t value) {
    CatchUp(eeprom);
    // clang-format off
    switch (reg) {
        case RELOAD: eeprom->Reloads += value == RELOAD_KEY; return true;
        case UPDATING: eeprom->Updating = value; return true;
        case END_MARK: eeprom->EndMark = value; return true;
        case COMMAND: Start(eeprom, value); return true;
        case ADDRESS: eeprom->State.Address = value; return true;
        case BYTE_TO_WRITE: eeprom->State.ByteToWrite = value; return true;
    }
    // clang-format on
    return false;
}

// The cells, the count of reloads and the countdown to a hang outlast a loss of power.
void MachinePhyEepromPowerOn(MACHINE_PHY_EEPROM* eeprom) {
    eeprom->State = {};
    eeprom->Updating = eeprom->EndMark = 0;
}
