// What tests may do to the copper PHY of a 1 GbE port, and to the ways to it.
// phy= gives the identifier with its revision, phy_address= the address and phy_bus=i2c the other
// bus; without them a copper port has the usual PHY of its type at MDIO address 1.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/machine.h"
#include "machine/parts/i2c_bus.h"
#include "machine/parts/mdio_phy.h"

// A register is named by page and number. These stand for what lies on no page.
constexpr uint32_t DOVRA_MODEL_PAGE_SELECTS =
    0xFFF0;  // registers 22, 29 and 31, where they are such
constexpr uint32_t DOVRA_MODEL_WAKEUP_WINDOW = 0xFFF1;
constexpr uint32_t DOVRA_MODEL_UPPER_WAKEUP_WINDOW = 0xFFF3;
constexpr uint32_t DOVRA_MODEL_DEBUG_WINDOW = 0xFFF2;  // also the extended registers of a K330's
constexpr uint32_t DOVRA_MODEL_MMD = 0xFF00;  // plus the device: clause 45 registers of an M88

// As stored, without the bits that tell of the link. A hardware reset undoes a change.
uint16_t DovraModelPhyRegister(MACHINE_DEVICE* device, uint32_t page, uint32_t reg);
void DovraModelSetPhyRegister(MACHINE_DEVICE* device, uint32_t page, uint32_t reg, uint16_t value);
// The writes that have arrived since the last call; Device is the page.
std::vector<MACHINE_PHY_WRITE> DovraModelTakePhyWrites(MACHINE_DEVICE* device);

// The other end of the cable.
struct DOVRA_MODEL_COPPER_PARTNER {
    bool Present = true;
    uint16_t Abilities = 0x0DE1;  // as in register 5: 10 and 100 Mb/s, both kinds of pause
    bool Gigabit = true;
};
void DovraModelSetCopperPartner(MACHINE_DEVICE* device, DOVRA_MODEL_COPPER_PARTNER partner);

// What the PHY's cable tester meets. A PHY that cannot tell a mismatch calls the pair good; one
// that has no word for "busy" calls it invalid.
enum class DOVRA_MODEL_PAIR { GOOD, SHORT, OPEN, MISMATCH, INVALID, BUSY };
struct DOVRA_MODEL_CABLE_PAIR {
    DOVRA_MODEL_PAIR State = DOVRA_MODEL_PAIR::GOOD;
    uint32_t Metres = 0;  // to the fault; below 170
};
struct DOVRA_MODEL_CABLE {
    DOVRA_MODEL_CABLE_PAIR Pairs[4] = {};
    bool TesterHangs = false;
};
void DovraModelSetCable(MACHINE_DEVICE* device, const DOVRA_MODEL_CABLE& cable);

// The n-th MDIO or I2C command from now on is answered with the error bit; if `arrives`, it has
// had its effect all the same. With 0 none, and the answer is whether the failure came to pass.
bool DovraModelFailPhyCommand(MACHINE_DEVICE* device, uint32_t n, bool arrives = false);

// What is on the port's I2C bus; README.md says who has a module at first.
MACHINE_I2C_MEMORIES& DovraModelModule(MACHINE_DEVICE* device);
