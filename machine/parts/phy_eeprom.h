// The PHY in front of an SFP+ cage as far as its EEPROM goes: the registers by which it is
// recognised, by which the host moves single bytes, and which frame an update. Whoever brings the
// accesses, over MDIO or I2C, keeps the other registers. The part reads the machine's clock. It
// takes no lock: call it under the lock of the model that owns it.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

constexpr uint16_t MACHINE_PHY_EEPROM_FIRMWARE_VERSION = 0x0307;

// What the part is in the middle of; only phy_eeprom.cpp looks inside.
struct MACHINE_PHY_EEPROM_STATE {
    uint16_t Command;  // 0: none runs
    uint64_t CommandEnds;
    bool Done;
    uint16_t Address;
    uint8_t ByteRead;
    uint8_t ByteToWrite;
};

struct MACHINE_PHY_EEPROM {
    std::vector<uint8_t> Bytes = std::vector<uint8_t>(0x1'0000, 0xFF);
    uint64_t ReadTime = 0;  // microseconds; a new command takes the place of one that runs
    uint64_t WriteTime = 5'000;
    uint32_t CommandsUntilHang = 0;  // the last of so many never ends; 0: none

    // What the host has done.
    uint16_t Updating = 0;  // register 0x0011
    uint16_t EndMark = 0;   // register 0x0014
    uint32_t Reloads = 0;

    MACHINE_PHY_EEPROM_STATE State = {};
};

// Nothing, and false, for a register that is not one of the part's.
std::optional<uint16_t> MachinePhyEepromLoad(MACHINE_PHY_EEPROM* eeprom, uint32_t reg);
bool MachinePhyEepromStore(MACHINE_PHY_EEPROM* eeprom, uint32_t reg, uint16_t value);
void MachinePhyEepromPowerOn(MACHINE_PHY_EEPROM* eeprom);
