// The PHY and the I2C bus of a port, for the topics that model a way to them.
#pragma once
#include <cstdint>
#include <optional>

#include "machine/models/dovra/controller.h"
#include "machine/parts/i2c_bus.h"
#include "machine/parts/mdio_phy.h"

namespace dovra_model {

enum class PHY_BUS { MDIO, I2C };

// The PHY that a device has behind SGMII, in place of its type's usual one.
struct SGMII_PHY {
    uint16_t Device;
    uint32_t Id;
    PHY_BUS Bus;
    uint32_t Address;
};
const SGMII_PHY* FindSgmiiPhy(uint16_t device_id);  // null: it has none

std::optional<uint32_t> MdioAddressOfPhy(FUNCTION& function);  // none: absent, or on I2C
LINK CopperLink(FUNCTION& function);
// In the controller's own PHY: the register reads so, whatever is written and through resets. A
// mask of 0 takes that back.
void ForcePhyBits(FUNCTION& function, uint32_t place, MACHINE_PHY_FORCED_BITS bits);

// K461 and K462: the port uses another PHY than the controller's own, or none.
bool HasSparePhy(FUNCTION& function);

bool PhyAnswers(FUNCTION& function, PHY_BUS bus, uint32_t address);
// Only where PhyAnswers; `reg` is below 32.
uint16_t ReadPhy(FUNCTION& function, PHY_BUS bus, uint32_t address, uint32_t reg);
void WritePhy(FUNCTION& function, PHY_BUS bus, uint32_t address, uint32_t reg, uint16_t value);
// It comes back as after a reset.
void SetPhyPower(FUNCTION& function, bool on);
bool IsPhyInLoopback(FUNCTION& function);
bool IsMphyInLoopback(FUNCTION& function);
uint16_t InterconnectRegister(FUNCTION& function, uint32_t reg);

inline MACHINE_I2C_BUS& I2cBusOf(FUNCTION& function) {
    return function.State.Of<MACHINE_I2C_BUS>();
}

}  // namespace dovra_model
