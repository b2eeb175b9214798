#include "module0/hardware/k365/dovra_K365_thermal.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"

namespace {

// Each has its degrees in the low byte.
constexpr uint32_t TEMPERATURE = 0x8100;
constexpr uint32_t LOW_THRESHOLD = 0x8104;
constexpr uint32_t HIGH_THRESHOLD = 0x810C;

// It leads to a configuration word, with a word for each sensor behind it.
constexpr uint16_t NVM_SENSORS_POINTER = 0x3E;
constexpr BIT_FIELD CONFIGURATION_DELTA = Bits(10, 6);
constexpr BIT_FIELD CONFIGURATION_TYPE = Bits(5, 3);
constexpr BIT_FIELD CONFIGURATION_COUNT = Bits(2, 0);
constexpr BIT_FIELD SENSOR_LOCATION = Bits(13, 10);  // 0: not to be shown
constexpr BIT_FIELD SENSOR_INDEX = Bits(9, 8);
constexpr BIT_FIELD SENSOR_LIMIT = Bits(7, 0);

// In the I2C device, by sensor index.
constexpr uint8_t DATA_REGISTERS[] = {0x00, 0x01, 0x23, 0x2A};
constexpr uint8_t LIMIT_REGISTERS[] = {0x20, 0x19, 0x1A, 0x30};

constexpr uint8_t kInsideTheController = 1;
constexpr uint32_t kLastRecord = 2;

struct EXTERNAL_SENSORS {
    uint32_t Offset = 0;  // of the configuration word
    uint32_t Count = 0;
    uint8_t Delta = 0;
};

bool HasSensors(const dovra_hw* hw) { return hw->mac.type == dovra_K475 && hw->bus.func == 0; }

dovra_status FindExternalSensors(dovra_hw* hw, EXTERNAL_SENSORS* sensors) {
    uint16_t pointer = 0;
    dovra_status status = dovra_read_nvm_word(hw, NVM_SENSORS_POINTER, &pointer);
    if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(pointer)) return status;
    uint16_t configuration = 0;
    status = dovra_read_nvm_word(hw, pointer, &configuration);
    if (status != DOVRA_SUCCESS) return status;
    if (GetBits(configuration, CONFIGURATION_TYPE) != 0) return DOVRA_THERMAL_NOT_SUPPORTED;
    sensors->Offset = pointer;
    sensors->Count = GetBits(configuration, CONFIGURATION_COUNT);
    sensors->Delta = GetBits(configuration, CONFIGURATION_DELTA);
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_init_thermal_sensor_thresh_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (!HasSensors(hw)) return DOVRA_THERMAL_NOT_SUPPORTED;
    auto& records = hw->mac.thermal_sensors;
    std::ranges::fill(records, dovra_thermal_sensor{});
    records[0].location = kInsideTheController;
    records[0].caution_threshold = static_cast<uint8_t>(dovra_read_reg(hw, HIGH_THRESHOLD));
    records[0].max_operating_threshold = static_cast<uint8_t>(dovra_read_reg(hw, LOW_THRESHOLD));

    EXTERNAL_SENSORS sensors;
    const dovra_status status = FindExternalSensors(hw, &sensors);
    if (status != DOVRA_SUCCESS) return status;
    for (uint32_t i = 1; i <= sensors.Count; ++i) {
        uint16_t word = 0;
        // A limit of 0 degrees from an unread word would set the board's alarm off.
        if (dovra_read_nvm_word(hw, sensors.Offset + i, &word) != DOVRA_SUCCESS) continue;
        const uint8_t limit = GetBits(word, SENSOR_LIMIT);
        (void)hw->phy.ops.write_i2c_byte(hw, LIMIT_REGISTERS[GetBits(word, SENSOR_INDEX)],
                                         DOVRA_THERMAL_SENSOR_I2C_ADDR, limit);
        if (i > kLastRecord || GetBits(word, SENSOR_LOCATION) == 0) continue;
        records[i].location = GetBits(word, SENSOR_LOCATION);
        records[i].caution_threshold = limit;
        records[i].max_operating_threshold = limit - sensors.Delta;
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_thermal_sensor_data_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (!HasSensors(hw)) return DOVRA_THERMAL_NOT_SUPPORTED;
    auto& records = hw->mac.thermal_sensors;
    records[0].temperature = static_cast<uint8_t>(dovra_read_reg(hw, TEMPERATURE));

    EXTERNAL_SENSORS sensors;
    const dovra_status status = FindExternalSensors(hw, &sensors);
    if (status != DOVRA_SUCCESS) return status;
    for (uint32_t i = 1; i <= std::min(sensors.Count, kLastRecord); ++i) {
        uint16_t word = 0;
        (void)dovra_read_nvm_word(hw, sensors.Offset + i, &word);
        if (GetBits(word, SENSOR_LOCATION) == 0) continue;
        (void)hw->phy.ops.read_i2c_byte(hw, DATA_REGISTERS[GetBits(word, SENSOR_INDEX)],
                                        DOVRA_THERMAL_SENSOR_I2C_ADDR, &records[i].temperature);
    }
    return DOVRA_SUCCESS;
}
