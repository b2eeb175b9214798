// K365 to K462: the pins of a port's I2C bus. The K475: its outside thermal sensor.
#include "machine/models/dovra/phy.h"
#include "machine/models/dovra/server_model.h"

namespace dovra_model {
namespace {

constexpr uint32_t PINS = 0x102C;
constexpr uint32_t CLOCK_IN = Bit(14);
constexpr uint32_t DATA_IN = Bit(12);
constexpr uint32_t DATA_RELEASED = Bit(11);
constexpr uint32_t DATA_OUT = Bit(10);
constexpr uint32_t CLOCK_OUT = Bit(9);

// The bit that releases the clock is ignored: it comes with every change of the data line, and a
// clock that rose with it would make that a start or a stop.
MACHINE_I2C_LINES Drive(FUNCTION& function) {
    const uint32_t pins = Cell(function, PINS);
    return MachineI2cDrive(&I2cBusOf(function), {.Clock = (pins & CLOCK_OUT) != 0,
                                                 .Data = (pins & (DATA_RELEASED | DATA_OUT)) != 0});
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    const MACHINE_I2C_LINES lines = Drive(function);
    return Cell(function, offset) | (lines.Clock ? CLOCK_IN : 0) | (lines.Data ? DATA_IN : 0);
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    Drive(function);
}

bool AddSensor(FUNCTION& function) {
    if (function.Number == 0) I2cBusOf(function).Memories[DOVRA_MODEL_THERMAL_SENSOR] = {};
    return true;
}

constexpr REGISTER kPins[] = {
    {.Offset = PINS,
     .PowerOnValue = DATA_RELEASED,
     .ReadOnly = CLOCK_IN | DATA_IN,
     .Read = ReadPins,
     .Write = WritePins},
};

}  // namespace

extern const TOPIC kI2cPinTopic = {.Registers = kPins};
extern const TOPIC kThermalSensorTopic = {.Create = AddSensor};

}  // namespace dovra_model

using namespace dovra_model;

MACHINE_I2C_BUS& DovraModelI2cBus(MACHINE_DEVICE* device) {
    return I2cBusOf(ENTRY(device).Function);
}
