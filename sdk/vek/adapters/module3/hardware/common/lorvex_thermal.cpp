/*
 * Handles the temperature sensors that a V129's EEPROM lists. A pointer word leads to a section
 * whose first word gives the sensor count, type and margin, followed by one word for each sensor
 * with its location, register index and threshold. Initialisation writes the thresholds to the
 * sensor chip over I2C and fills the records in mac.thermal_sensor_data; the other function later
 * adds the temperatures. Initialisation must come first, because it clears the records,
 * temperatures included.
 */
#include "module3/hardware/common/lorvex_thermal.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"

namespace {

// The section is a word of configuration and a word for each sensor.
constexpr uint32_t SENSORS_POINTER = 0x26;
constexpr BIT_FIELD CONFIGURATION_MARGIN =
    Bits(10, 6);                                      // of the operating threshold below the other
constexpr BIT_FIELD CONFIGURATION_TYPE = Bits(5, 3);  // only 0 is known
constexpr BIT_FIELD CONFIGURATION_SENSORS = Bits(2, 0);
constexpr BIT_FIELD SENSOR_LOCATION = Bits(13, 10);
constexpr BIT_FIELD SENSOR_INDEX = Bits(9, 8);
constexpr BIT_FIELD SENSOR_THRESHOLD = Bits(7, 0);

constexpr uint8_t SENSOR_DEVICE = 0xF8;  // I2C address
// SENSOR_INDEX picks the entry in both tables. It has two bits, so 0 to 3 fits the four entries;
// index 3 means 0x2A for the temperature and 0x30 for the threshold.
constexpr uint8_t TEMPERATURE_REGISTERS[] = {0x00, 0x01, 0x23, 0x2A};
constexpr uint8_t THRESHOLD_REGISTERS[] = {0x20, 0x19, 0x1A, 0x30};

constexpr uint32_t kRecordedSensors =
    sizeof(lorvex_thermal_sensor_data) / sizeof(lorvex_thermal_sensor);

// The status register is read on a V129 alone; its even LAN ids pass.
bool HasSensors(lorvex_hw* hw) {
    return hw->mac.type == lorvex_mac_V129 &&
           GetBits(lorvex_read_reg(hw, LORVEX_STATUS), LORVEX_STATUS_LAN_ID) % 2 == 0;
}

}  // namespace

lorvex_status lorvex_get_thermal_sensor_data_generic(lorvex_hw* hw) {
    VekTraceEntry();
    if (!HasSensors(hw)) return LORVEX_NOT_IMPLEMENTED;
    uint16_t section = 0;
    lorvex_status status = lorvex_read_word(hw, SENSORS_POINTER, &section);
    if (status != LORVEX_SUCCESS) return status;
    if (lorvex_is_pointer_unset(section)) return LORVEX_NOT_IMPLEMENTED;
    uint16_t configuration = 0;
    status = lorvex_read_word(hw, section, &configuration);
    if (status != LORVEX_SUCCESS) return status;
    if (GetBits(configuration, CONFIGURATION_TYPE) != 0) return LORVEX_NOT_IMPLEMENTED;

    // The field can say up to 7, more than there are records, and the loop writes into sensor[i].
    const uint32_t count =
        std::min<uint32_t>(GetBits(configuration, CONFIGURATION_SENSORS), kRecordedSensors);
    for (uint32_t i = 0; i < count && status == LORVEX_SUCCESS; ++i) {
        uint16_t sensor = 0;
        status = lorvex_read_word(hw, section + 1 + i, &sensor);
        // Location 0 marks a sensor without a record, so its temperature is left alone. After a
        // failure the loop condition ends the loop.
        if (status != LORVEX_SUCCESS || GetBits(sensor, SENSOR_LOCATION) == 0) continue;
        status =
            lorvex_read_i2c_byte(hw, TEMPERATURE_REGISTERS[GetBits(sensor, SENSOR_INDEX)],
                                 SENSOR_DEVICE, &hw->mac.thermal_sensor_data.sensor[i].temperature);
    }
    return status;
}

// A section that cannot be read counts here as LORVEX_NOT_IMPLEMENTED, whereas the temperature
// function returns the read's own status. Failed I2C writes do not change the result.
lorvex_status lorvex_init_thermal_sensor_thresh_generic(lorvex_hw* hw) {
    VekTraceEntry();
    hw->mac.thermal_sensor_data = {};
    if (!HasSensors(hw)) return LORVEX_NOT_IMPLEMENTED;
    uint16_t section = 0;
    uint16_t configuration = 0;
    if (lorvex_read_word_traced(hw, SENSORS_POINTER, &section) != LORVEX_SUCCESS ||
        lorvex_is_pointer_unset(section) ||
        lorvex_read_word_traced(hw, section, &configuration) != LORVEX_SUCCESS ||
        GetBits(configuration, CONFIGURATION_TYPE) != 0) {
        return LORVEX_NOT_IMPLEMENTED;
    }

    // Runs over the full count, since sensors beyond the records need their thresholds too. Where
    // two share an index, the later one wins.
    for (uint32_t i = 0; i < GetBits(configuration, CONFIGURATION_SENSORS); ++i) {
        uint16_t sensor = 0;
        // One unreadable word costs just its own sensor; the next ones are still set.
        if (lorvex_read_word_traced(hw, section + 1 + i, &sensor) != LORVEX_SUCCESS) continue;
        const uint8_t threshold = GetBits(sensor, SENSOR_THRESHOLD);
        (void)lorvex_write_i2c_byte(hw, THRESHOLD_REGISTERS[GetBits(sensor, SENSOR_INDEX)],
                                    SENSOR_DEVICE, threshold);
        if (i >= kRecordedSensors || GetBits(sensor, SENSOR_LOCATION) == 0) continue;
        lorvex_thermal_sensor& record = hw->mac.thermal_sensor_data.sensor[i];
        record.location = GetBits(sensor, SENSOR_LOCATION);
        record.caution_threshold = threshold;
        // A threshold of 90 with a margin of 10 gives 80.
        record.max_operating_threshold = threshold - GetBits(configuration, CONFIGURATION_MARGIN);
    }
    return LORVEX_SUCCESS;
}
