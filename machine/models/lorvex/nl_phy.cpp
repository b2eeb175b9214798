// The nl PHY in front of the V128's SFP+ cage, which reads the module's bytes for the host.
#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

// Models a clause 45 PHY that fetches single bytes from the I2C memories of the module for the
// host. A write to I2C_COMMAND marks the status busy, and 400 us later the data and the result
// appear in the registers next to it. Create installs the handlers for one device ID only and
// leaves the PHY of other devices alone.
constexpr uint16_t DEVICE_WITH_NL_PHY = 0x7043;
constexpr uint32_t ID_NL = 0x0342'9050;

constexpr uint32_t ID_HIGH = MachinePhyPlace(1, 2);
constexpr uint32_t ID_LOW = MachinePhyPlace(1, 3);
constexpr uint32_t I2C_COMMAND = MachinePhyPlace(1, 0xC30A);
constexpr BITS I2C_DEVICE = {15, 8};  // with the bit for reading
constexpr BITS I2C_OFFSET = {7, 0};
constexpr uint32_t I2C_DATA = MachinePhyPlace(1, 0xC30B);
constexpr uint32_t I2C_STATUS = MachinePhyPlace(1, 0xC30C);
constexpr uint16_t I2C_PASSED = 1;
constexpr uint16_t I2C_FAILED = 2;
constexpr uint16_t I2C_BUSY = 3;
constexpr uint32_t LINK_STATUS = MachinePhyPlace(1, 0xC79F);
constexpr uint32_t XS_CONTROL = MachinePhyPlace(4, 0);

constexpr uint64_t kByteUs = 400;

constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
    {.Place = XS_CONTROL, .SelfClearing = Bit(15)},
};

uint16_t ReadPhy(MACHINE_MDIO_PHY* phy, uint32_t place) {
    // Computed at each read as 0 or 1, so it follows the port's link without being stored.
    if (place == LINK_STATUS) return LinkSpeed(*static_cast<FUNCTION*>(phy->Owner)) != 0;
    return MachinePhyLoad(phy, place);
}

void WritePhy(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    MachinePhyStore(phy, place, value);
    if (place != I2C_COMMAND) return;
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    phy->Registers[I2C_STATUS] = I2C_BUSY;
    // The command is captured by value, so a write to the register in the meantime does not alter
    // this read.
    After(function, kByteUs, [&function, phy, value] {
        uint8_t byte = 0;
        // The host's device byte has the read bit set, and flipping it gives the plain address:
        // 0xA1 becomes 0xA0.
        const bool passed = MachineI2cRead(I2cBusOf(function).Memories, I2C_DEVICE.Of(value) ^ 1,
                                           I2C_OFFSET.Of(value), {&byte, 1});
        // The byte belongs in the upper half of the register: 0x03 reads as 0x0300. The status
        // follows it, so a host that sees the end of the read finds the data in place.
        phy->Registers[I2C_DATA] = byte << 8;
        phy->Registers[I2C_STATUS] = passed ? I2C_PASSED : I2C_FAILED;
    });
}

bool Create(FUNCTION& function) {
    if (DeviceIdOf(function) != DEVICE_WITH_NL_PHY) return true;
    const uint32_t id = PhyIdentifier(function, ID_NL);
    MACHINE_MDIO_PHY& phy = PhyOf(function);
    // An identifier of 0 stands for a board without this PHY, which then does not answer clause
    // 45.
    phy.Clause45 = id != 0;
    phy.Registers = {{ID_HIGH, id >> 16}, {ID_LOW, id & 0xFFFF}};
    phy.Rules = kRules;
    phy.Read = ReadPhy;
    phy.Write = WritePhy;
    return true;
}

}  // namespace

extern const TOPIC kNlPhyTopic = {.Create = Create};

}  // namespace lorvex_model
