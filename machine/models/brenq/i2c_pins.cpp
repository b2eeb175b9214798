// The pins of the I2C buses, and on those of bus 0 a device of the combined format.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t PINS = 0x8'81AC;
constexpr uint32_t PINS_CLOCK_LEVEL = Bit(14);
constexpr uint32_t PINS_CLOCK_HIGH = Bit(13) | Bit(9);
constexpr uint32_t PINS_DATA_LEVEL = Bit(12);
constexpr uint32_t PINS_DATA_HIGH = Bit(11) | Bit(10);  // either
constexpr uint32_t PINS_BY_SOFTWARE = Bit(8);

constexpr uint16_t DEVICE_WITH_PHY_ON_I2C = 0x37D3;

struct WIRING {
    MACHINE_I2C_BUS Bus = {.Combined = MACHINE_I2C_COMBINED_DEVICE{}};
};

MACHINE_I2C_BUS& BusOf(FUNCTION& function) { return function.Controller->State.Of<WIRING>().Bus; }

MACHINE_I2C_LINES DriveLines(FUNCTION& function) {
    const uint32_t pins = Cell(function, PINS);
    const MACHINE_I2C_LINES master = {.Clock = (pins & PINS_CLOCK_HIGH) == PINS_CLOCK_HIGH,
                                      .Data = (pins & PINS_DATA_HIGH) != 0};
    MACHINE_I2C_BUS& bus = BusOf(function);
    const uint32_t starts = bus.Starts;
    const MACHINE_I2C_LINES lines = MachineI2cDrive(&bus, master, pins & PINS_BY_SOFTWARE);
    if (bus.Starts != starts) NoteI2cTransfer(function);
    return lines;
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    const MACHINE_I2C_LINES lines = DriveLines(function);
    return Cell(function, PINS) | (lines.Clock ? PINS_CLOCK_LEVEL : 0) |
           (lines.Data ? PINS_DATA_LEVEL : 0);
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    DriveLines(function);  // a reset changes the pins without a write
    Cell(function, PINS) = value & ~(PINS_CLOCK_LEVEL | PINS_DATA_LEVEL);
    DriveLines(function);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PINS, .Shared = true, .Read = ReadPins, .Write = WritePins},
    {.Offset = PINS + 4, .Count = PORT_COUNT - 1, .Shared = true},
};

void Reset(FUNCTION& function, RESET kind) {
    if (kind != RESET::POWER || function.Device->Identity.DeviceId != DEVICE_WITH_PHY_ON_I2C)
        return;
    MACHINE_PHY_EEPROM& eeprom = function.Controller->State.Of<MACHINE_PHY_EEPROM>();
    MachinePhyEepromPowerOn(&eeprom);
    if (auto& phy = BusOf(function).Combined) phy->Eeprom = &eeprom;
}

}  // namespace

extern const TOPIC kI2cPinsTopic = {.Registers = kRegisters, .Reset = Reset};

bool AreI2cPinsDrivenBySoftware(FUNCTION& function, uint32_t bus) {
    return Cell(function, PINS + 4 * bus) & PINS_BY_SOFTWARE;
}

}  // namespace brenq_model

using namespace brenq_model;

MACHINE_PHY_EEPROM& BrenqModelPhyEeprom(MACHINE_DEVICE* device) {
    return ENTRY(device).Controller.State.Of<MACHINE_PHY_EEPROM>();
}

MACHINE_I2C_BUS& BrenqModelI2cPins(MACHINE_DEVICE* device) { return BusOf(ENTRY(device).Function); }
