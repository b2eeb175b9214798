// What tests may see and change of all that lies outside the 40 GbE controller: external PHYs, I2C
// devices and the sideband. All of it belongs to the whole controller and outlasts its resets.
// Nothing here is logged or moves the clock; times are in microseconds.
//
// Every port of 0x1586, 0x1589, 0x37D1 and 0x37D2 has a copper PHY, of 0x158A and 0x158B a Qlx PHY.
// Only that of 0x37D1 also understands clause 22, whose registers are those of device 1.
// 0x37D3 has a PHY with an EEPROM on the pins of I2C bus 0.
#pragma once
#include <cstdint>
#include <map>
#include <vector>

#include "machine/machine.h"
#include "machine/parts/i2c_bus.h"
#include "machine/parts/mdio_phy.h"
#include "machine/parts/phy_eeprom.h"
#include "machine/parts/phy_flash.h"

// ---- PHYs

constexpr uint32_t BRENQ_MODEL_FIRST_PHY_ADDRESS = 12;  // of port 0; the others follow
constexpr uint32_t BRENQ_MODEL_COPPER_PHY_ID = 0x0151'5930;
constexpr uint32_t BRENQ_MODEL_CLAUSE_22_PHY_ID = 0x0141'0DD0;
constexpr uint32_t BRENQ_MODEL_QLX_PHY_ID = 0x002B'0100;

// A register of the PHY on the function's port. Changing it sets nothing off.
uint16_t& BrenqModelPhyRegister(MACHINE_DEVICE* device, uint32_t phy_device, uint32_t reg);

// What was written to that PHY since the last call; the first 4,096.
std::vector<MACHINE_PHY_WRITE> BrenqModelTakePhyWrites(MACHINE_DEVICE* device);

// From now on the bits of `mask` read as in `bits`. A mask of 0 takes that back.
void BrenqModelForcePhyBits(MACHINE_DEVICE* device, uint32_t phy_device, uint32_t reg,
                            uint16_t mask, uint16_t bits);
// The n-th MDIO frame from now on stays busy for 20 ms and has no effect; 0: none. Answers whether
// the frame of the previous call has come.
bool BrenqModelStallMdioFrame(MACHINE_DEVICE* device, uint32_t n);

// Of the copper PHY on the function's port. At first only that of port 0 has a flash fitted.
MACHINE_PHY_FLASH& BrenqModelPhyFlash(MACHINE_DEVICE* device);
// Whether every copper PHY has its flash interface, and runs.
bool BrenqModelPhysHaveTheirFlash(MACHINE_DEVICE* device);
MACHINE_PHY_EEPROM& BrenqModelPhyEeprom(MACHINE_DEVICE* device);

// What the cable tester of a copper PHY will find. Pairs count from D (0) to A (3).
struct BRENQ_MODEL_CABLE {
    uint16_t Codes = 0;  // four bits for each pair: 0 good, 4 short, 7 open
    uint8_t Metres[4] = {};
};
BRENQ_MODEL_CABLE& BrenqModelCable(MACHINE_DEVICE* device);

// A program is good when its instructions add up to 0.
struct BRENQ_MODEL_SBUS_PROCESSOR {
    std::vector<uint32_t> Program = {0};
    uint16_t Version = 0;
    uint16_t Build = 0;
    bool Running = true;                           // else it never answers
    std::map<uint16_t, uint8_t> TrainingLog = {};  // of a lane: the high byte of each answer
};

// First words of the KAXO programs that move chunks, low bytes first, between RAM and EEPROM.
constexpr uint16_t BRENQ_MODEL_EEPROM_WRITER = 0x5752;
constexpr uint16_t BRENQ_MODEL_EEPROM_READER = 0x5244;

struct BRENQ_MODEL_QLX {
    std::vector<uint16_t> Ram = std::vector<uint16_t>(32'768);  // takes writes only while held
    std::vector<uint8_t> Eeprom = std::vector<uint8_t>(65'536, 0xFF);  // the same for the host
    bool EepromProtected = false;  // writes succeed, and change nothing
    BRENQ_MODEL_SBUS_PROCESSOR Master = {.Version = 0x101A, .Build = 0x0001};
    std::vector<BRENQ_MODEL_SBUS_PROCESSOR> Lanes =
        std::vector<BRENQ_MODEL_SBUS_PROCESSOR>(8, {.Version = 0x1055, .Build = 0x2043});
    int Temperature = 48;
    uint32_t ResetsByPin = 0;
};
BRENQ_MODEL_QLX& BrenqModelQlx(MACHINE_DEVICE* device);

// ---- I2C by command

// By their address, from 0xA0 to 0xAE. Every bus starts with a module at 0xA0 and 0xA2, and bus 1
// of the second generation has the PHY ID NVM at 0xA8.
MACHINE_I2C_MEMORIES& BrenqModelI2cDevices(MACHINE_DEVICE* device, uint32_t mdio_port);

// Transfers of either kind that began while the firmware was managing the function's link.
uint32_t BrenqModelI2cCollisions(MACHINE_DEVICE* device);

// ---- I2C by pins

// What hangs on the pins of bus 0: at first a device of the combined format, and no memory.
MACHINE_I2C_BUS& BrenqModelI2cPins(MACHINE_DEVICE* device);

// ---- The indirect registers of the serial links

struct BRENQ_MODEL_INDIRECT {
    std::map<uint32_t, uint32_t> Registers;
    std::vector<std::pair<uint32_t, uint32_t>> Writes;  // address and value
    uint32_t Disturbances = 0;  // before so many reads the firmware puts its own address there
};
BRENQ_MODEL_INDIRECT& BrenqModelIndirect(MACHINE_DEVICE* device);

// ---- Sideband, of the second generation

constexpr uint32_t BRENQ_MODEL_SIDEBAND_DESTINATIONS = 6;  // the others answer with an error
// For ports of the same parity as the function's.
uint32_t& BrenqModelSidebandRegister(MACHINE_DEVICE* device, uint32_t destination, uint32_t reg);
