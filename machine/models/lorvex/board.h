// What a board has between a port's MAC and its cable, for the topics that share it.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/phy_model.h"

namespace lorvex_model {

enum class MEDIA { NONE, SFP, QSFP, FIXED_OPTICS, COPPER, BACKPLANE, CX4 };

MEDIA MediaOf(const FUNCTION& function);

inline LORVEX_MODEL_FAR_END& FarEndOf(FUNCTION& function) {
    return function.State.Of<LORVEX_MODEL_FAR_END>();
}

// ---- MDIO. The PHY is absent until a topic's Create gives it a clause; its Owner is the function.

MACHINE_MDIO_PHY& PhyOf(FUNCTION& function);
// What phy= says, else `usual`; 0 is no PHY.
uint32_t PhyIdentifier(const FUNCTION& function, uint32_t usual);

// A copper PHY shows its cable tester every write, and lets it finish before every read.
void StartCableTester(FUNCTION& function, bool tnx, uint32_t place, uint16_t value);
void FinishCableTester(FUNCTION& function, bool tnx);

// ---- The analog core of V128 and V129, and this port's internal PHY on V345X and V345A

uint8_t AnalogRegister(FUNCTION& function, uint32_t bus, uint8_t number);
uint32_t SidebandRegister(FUNCTION& function, uint32_t target, uint32_t address);

// ---- I2C

// With this port's module on it. The two ports of the QSFP+ board and of the V345X's SFP+ board
// have one bus.
MACHINE_I2C_BUS& I2cBusOf(FUNCTION& function);
bool HasModule(FUNCTION& function);
// In Mb/s. SFP+ optics and 1000BASE-T have the speeds that they say, all others every one.
bool ModuleCarries(FUNCTION& function, uint32_t speed);

// For devices that do more than keep what is written; a topic enters its routine in its Create.
struct I2C_WATCHERS {
    // Each is called whenever this port has looked at the lines or moved them.
    std::vector<void (*)(FUNCTION& function, MACHINE_I2C_BUS& bus)> Routines;
};

}  // namespace lorvex_model
