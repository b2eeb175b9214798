// The PHYs between the embedded variants and their SFP+ cages: on the V345X's board a CS4227 on
// I2C, with its reset line at a port expander; on the V345A's second board one on MDIO. Both have
// an EEPROM.
#include "machine/models/lorvex/embedded.h"
#include "machine/models/lorvex/embedded_model.h"

namespace lorvex_model {
namespace {

constexpr uint16_t DEVICE_WITH_CS4227 = 0x15AC;
constexpr uint16_t DEVICE_WITH_MDIO_PHY = 0x15CE;
constexpr uint32_t MDIO_ADDRESS = 31;

constexpr uint8_t EXPANDER = 0xE0;
constexpr uint8_t EXPANDER_LEVELS = 1;
constexpr uint8_t EXPANDER_IS_INPUT = 3;
constexpr uint8_t RESET_LINE = Bit(1);  // pulled up

constexpr uint16_t BOOT_STATE = 0x0181;
constexpr uint16_t EEPROM_STATE = 0x5001;

struct CS4227 {
    LORVEX_MODEL_CS4227 Switches;
    bool InReset = false;
    uint64_t ReadyAt = NEVER;
};

CS4227& Cs4227Of(FUNCTION& function) { return function.Controller->State.Of<CS4227>(); }

MACHINE_PHY_EEPROM& EepromOf(FUNCTION& function) {
    return function.Controller->State.Of<MACHINE_PHY_EEPROM>();
}

void FollowResetLine(FUNCTION& function, MACHINE_I2C_BUS& bus) {
    const auto expander = bus.Memories.find(EXPANDER);
    if (expander == bus.Memories.end() || !bus.Combined) return;
    const bool high =
        (expander->second[EXPANDER_LEVELS] | expander->second[EXPANDER_IS_INPUT]) & RESET_LINE;
    CS4227& part = Cs4227Of(function);
    auto& registers = bus.Combined->Registers;
    if (!high) {
        registers.clear();
        part.ReadyAt = NEVER;
    } else if (part.InReset) {
        part.Switches.Resets++;
        part.ReadyAt = MachineTime() + part.Switches.BootMs * MILLISECOND;
    } else if (MachineTime() >= part.ReadyAt) {
        registers[BOOT_STATE] = 1;
        registers[EEPROM_STATE] = part.Switches.EepromLoads;
        part.ReadyAt = NEVER;
    }
    part.InReset = !high;
}

// The EEPROM's registers lie in device 0, where a place is the register's number.
uint16_t ReadPhy(MACHINE_MDIO_PHY* phy, uint32_t place) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    if (!HoldsToken(function)) return MACHINE_MDIO_NOBODY_ANSWERS;
    const auto value = MachinePhyEepromLoad(&EepromOf(function), place);
    return value ? *value : MachinePhyLoad(phy, place);
}

void WritePhy(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    if (!HoldsToken(function) || MachinePhyEepromStore(&EepromOf(function), place, value)) return;
    MachinePhyStore(phy, place, value);
}

bool Create(FUNCTION& function) {
    if (DeviceIdOf(function) == DEVICE_WITH_CS4227) {
        function.State.Of<I2C_WATCHERS>().Routines.push_back(FollowResetLine);
        I2cBusOf(function).Combined->Eeprom = &EepromOf(function);
    } else if (DeviceIdOf(function) == DEVICE_WITH_MDIO_PHY) {
        MACHINE_MDIO_PHY& phy = PhyOf(function);
        phy.Address = MDIO_ADDRESS;
        phy.Clause45 = true;
        phy.Read = ReadPhy;
        phy.Write = WritePhy;
    }
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    if (kind != RESET::POWER) return;
    if (DeviceIdOf(function) == DEVICE_WITH_MDIO_PHY) {
        PhyOf(function).Registers.clear();
        MachinePhyEepromPowerOn(&EepromOf(function));
    }
    if (DeviceIdOf(function) != DEVICE_WITH_CS4227) return;
    MachinePhyEepromPowerOn(&EepromOf(function));
    MACHINE_I2C_BUS& bus = I2cBusOf(function);
    bus.Memories[EXPANDER].fill(0xFF);
    if (bus.Combined) bus.Combined->Registers.clear();
    Cs4227Of(function) = {Cs4227Of(function).Switches};
}

}  // namespace

extern const TOPIC kCagePhyTopic = {.Create = Create, .Reset = Reset};

}  // namespace lorvex_model

MACHINE_PHY_EEPROM& LorvexModelPhyEeprom(MACHINE_DEVICE* device) {
    return lorvex_model::EepromOf(kit::ENTRY(device).Function);
}

LORVEX_MODEL_CS4227& LorvexModelCs4227(MACHINE_DEVICE* device) {
    return lorvex_model::Cs4227Of(kit::ENTRY(device).Function).Switches;
}
