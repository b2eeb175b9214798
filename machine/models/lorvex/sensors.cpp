// The four thermal sensors on the I2C bus of a V129's first port. Their temperatures and thresholds
// are bytes of a memory, which tests reach with LorvexModelI2cBus.
#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

constexpr uint8_t SENSORS = 0xF8;
constexpr uint8_t TEMPERATURES[] = {0x00, 0x01, 0x23, 0x2A};

constexpr uint8_t kFirstTemperature = 41;  // each further sensor has one degree more

bool Create(FUNCTION& function) {
    if (function.Number != 0) return true;
    auto& registers = I2cBusOf(function).Memories[SENSORS];
    uint8_t degrees = kFirstTemperature;
    for (const uint8_t offset : TEMPERATURES) registers[offset] = degrees++;
    return true;
}

}  // namespace

extern const TOPIC kSensorsTopic = {.Create = Create};

}  // namespace lorvex_model
