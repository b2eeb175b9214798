// The flash interface of a 10GBASE-T PHY, in its MDIO device 30, and the serial flash behind it.
// A command sends its opcode and as many address, dummy and data bytes as register 0xC450 says; the
// flash makes of these bytes what it can. The part reads the machine's clock. It takes no lock:
// call it under the lock of the model that owns it.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "machine/parts/mdio_phy.h"

using MACHINE_PHY_FLASH_ID = std::array<uint8_t, 3>;
constexpr MACHINE_PHY_FLASH_ID MACHINE_COMMON_PHY_FLASH = {0xC2, 0x20, 0x13};
// It has other opcodes for status and programming, no write enable, and erases a page before it
// programs any of it.
constexpr MACHINE_PHY_FLASH_ID MACHINE_BUFFERED_PHY_FLASH = {0x1F, 0x24, 0x00};

// What interface and flash are in the middle of; only phy_flash.cpp looks inside.
struct MACHINE_PHY_FLASH_STATE {
    uint16_t Command;  // 0: none runs
    uint64_t CommandEnds;
    std::vector<uint8_t> Received;  // since the flash was selected
    bool WriteEnabled;
    bool EraseFailed;
    uint64_t BusyUntil;
};

struct MACHINE_PHY_FLASH {
    std::vector<uint8_t> Bytes = std::vector<uint8_t>(0x8'0000, 0xFF);  // none: no flash is fitted
    MACHINE_PHY_FLASH_ID Id = MACHINE_COMMON_PHY_FLASH;
    bool PagesOf256 =
        true;  // of the buffered part; with its pages of 264 bytes nothing is modelled
    bool PagesOf256AtPowerOn = false;
    bool Protected = false;      // a write enable does nothing
    bool Worn = false;           // an erase fails, and the status says so
    uint64_t CommandTime = 200;  // microseconds
    uint64_t ByteTime = 15;
    uint64_t EraseTime = 4'000'000;

    // Commands while the host did not hold the interface, and writes while a command ran. Both are
    // ignored.
    uint32_t Violations = 0;

    MACHINE_PHY_FLASH_STATE State = {};
};

// For the PHY's own Read and Write, in place of MachinePhyLoad and MachinePhyStore, at any place.
uint16_t MachinePhyFlashLoad(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint32_t place);
void MachinePhyFlashStore(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint32_t place,
                          uint16_t value);
// The interface's registers are the PHY's, which clears them itself.
void MachinePhyFlashPowerOn(MACHINE_PHY_FLASH* flash);

// The host holds nothing of the interface, and the PHY's processor runs.
bool MachinePhyHasItsFlash(MACHINE_MDIO_PHY* phy);
