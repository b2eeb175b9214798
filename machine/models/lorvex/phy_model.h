// What tests may do to the PHY of a 10 GbE port, to its I2C bus and module, and to the far end.
// A port has the PHY and the module that its board is made for. phy= gives another identifier with
// its revision, or with 0 no PHY; phy_address= its MDIO address in place of 0.
// The parts are handed out without the models' lock: change them while no other thread works.
#pragma once
#include <array>
#include <cstdint>
#include <set>

#include "machine/machine.h"
#include "machine/parts/i2c_bus.h"
#include "machine/parts/mdio_phy.h"
#include "machine/parts/phy_eeprom.h"
#include "machine/parts/phy_flash.h"

// ---- MDIO

MACHINE_MDIO_PHY& LorvexModelPhy(MACHINE_DEVICE* device);
// The n-th cycle from now on does nothing and stays busy until the next one. With 0 none, and the
// answer is whether the failure came to pass.
bool LorvexModelFailMdioCycle(MACHINE_DEVICE* device, uint32_t n);

// What the cable tester of a 10GBASE-T PHY will find, in the order of its result fields.
struct LORVEX_MODEL_CABLE {
    uint16_t Codes =
        0;  // four bits a pair: 0 good, 4 short, 7 open; on the tnx PHY 3 short, 2 open
    uint16_t Decimetres[4] = {};
    bool TesterHangs = false;
    uint32_t Runs = 0;  // started so far
};
LORVEX_MODEL_CABLE& LorvexModelCable(MACHINE_DEVICE* device);

// ---- The memories of external PHYs. They belong to one process.

// Each port of 0x15AD and 0x15C8 has one.
MACHINE_PHY_FLASH& LorvexModelPhyFlash(MACHINE_DEVICE* device);
// The ports of 0x15AC and of 0x15CE share one.
MACHINE_PHY_EEPROM& LorvexModelPhyEeprom(MACHINE_DEVICE* device);

// ---- I2C

// With this port's module on it, until the other port uses a bus that they share.
MACHINE_I2C_BUS& LorvexModelI2cBus(MACHINE_DEVICE* device);

// SFP+ modules, but for the last two. The optics are the maker's own.
enum class LORVEX_MODEL_MODULE {
    NONE,
    PASSIVE_CABLE,
    ACTIVE_CABLE,
    SR,
    LR,
    DUAL_RATE,
    GIGABIT_COPPER,
    QSFP_PASSIVE_CABLE,
    QSFP_SR,
};
void LorvexModelPlugModule(MACHINE_DEVICE* device, LORVEX_MODEL_MODULE module);
// One of the two memories of the module that is plugged in.
std::array<uint8_t, 256>& LorvexModelModulePage(MACHINE_DEVICE* device,
                                                uint8_t address = MACHINE_I2C_MODULE);

// ---- The other end of the cable

struct LORVEX_MODEL_FAR_END {
    std::set<uint32_t> Speeds = {100, 1'000, 2'500, 5'000, 10'000};  // Mb/s; none: unplugged
    bool FailsOnKr = false;      // on a backplane: no link as long as KR is advertised
    bool SymmetricPause = true;  // these two on copper
    bool AsymmetricPause = true;
};
// A copper PHY negotiates anew.
void LorvexModelSetFarEnd(MACHINE_DEVICE* device, const LORVEX_MODEL_FAR_END& far_end);
