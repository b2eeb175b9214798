// The PHY and the I2C bus of a port, for the topics that model a way to them.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"
#include "machine/parts/i2c_bus.h"

namespace dovra_model {

enum class PHY_BUS { MDIO, I2C };

bool PhyAnswers(FUNCTION& function, PHY_BUS bus, uint32_t address);
// Only where PhyAnswers; `reg` is below 32.
uint16_t ReadPhy(FUNCTION& function, uint32_t address, uint32_t reg);
void WritePhy(FUNCTION& function, uint32_t address, uint32_t reg, uint16_t value);
// It comes back as after a reset.
void SetPhyPower(FUNCTION& function, bool on);

inline MACHINE_I2C_BUS& I2cBusOf(FUNCTION& function) {
    return function.State.Of<MACHINE_I2C_BUS>();
}

}  // namespace dovra_model
