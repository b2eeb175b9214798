/*
 * Tests the sensor functions with an EEPROM section planted at 0x120 and a modelled chip at I2C
 * address 0xF8. One test follows five sensors from their words to the chip's registers and the
 * records; the other goes through the reasons for LORVEX_NOT_IMPLEMENTED.
 */
#include "module3/hardware/common/lorvex_thermal.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// Sensor(9, 3, 90) is 0x2400 | 0x300 | 0x5A = 0x275A. Nothing is masked, so arguments must fit 4,
// 2 and 8 bits.
constexpr uint16_t Sensor(uint16_t location, uint16_t index, uint16_t threshold) {
    return location << 10 | index << 8 | threshold;
}

TEST(ThermalSensors, AllGetTheirThresholdsAndThreeAreRecorded) {
    LORVEX_READY_BENCH bench("");
    bench.SetWords(0x26, {0x120});
    // The first word means a margin of 10, type 0 and 5 sensors.
    bench.SetWords(0x120, {10 << 6 | 5, Sensor(9, 3, 90), Sensor(0, 1, 91), Sensor(2, 2, 92),
                           Sensor(3, 0, 93), Sensor(4, 0, 94)});
    ASSERT_EQ(lorvex_init_thermal_sensor_thresh(bench.Hw), LORVEX_SUCCESS);
    auto& memories = LorvexModelI2cBus(bench.Device).Memories;
    const auto& chip = memories.at(0xF8);
    // The last two sensors share index 0, so register 0x20 ends with 94, not 93.
    EXPECT_EQ((BYTES{chip[0x30], chip[0x19], chip[0x1A], chip[0x20]}), (BYTES{90, 91, 92, 94}));
    ASSERT_EQ(lorvex_get_thermal_sensor_data(bench.Hw), LORVEX_SUCCESS);
    const auto* record = reinterpret_cast<const uint8_t*>(&bench.Hw->mac.thermal_sensor_data);
    // Three records of location, temperature, caution and operating threshold. The second is empty
    // because its location is 0, although its threshold 91 reached the chip.
    EXPECT_EQ(BYTES(record, record + 12), (BYTES{9, 44, 90, 80, 0, 0, 0, 0, 2, 43, 92, 82}));

    memories.erase(0xF8);
    EXPECT_EQ(lorvex_get_thermal_sensor_data(bench.Hw), LORVEX_FAIL_I2C);
    // Succeeds without the chip, as failed threshold writes are ignored.
    EXPECT_EQ(lorvex_init_thermal_sensor_thresh(bench.Hw), LORVEX_SUCCESS);
}

TEST(ThermalSensors, AreOnlyOnTheFirstPortOfAV129ThatListsThem) {
    struct {
        const char* what;
        std::string device;
        bool second_port;
        uint16_t pointer;
        uint16_t configuration;
    } const cases[] = {
        {"second port", "device=0x10FB", true, 0x120, 1},
        {"another generation", "device=0x7100", false, 0x120, 1},
        {"no section", "device=0x10FB", false, 0xFFFF, 1},
        {"another type of sensor", "device=0x10FB", false, 0x120, 1 << 3 | 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_READY_BENCH bench(c.device, "adapter 0:3:0.1 lorvex " + c.device + "\n");
        lorvex_hw* hw = c.second_port ? bench.AttachReadyHw("0:3:0.1") : bench.Hw;
        bench.SetWords(0x26, {c.pointer});
        bench.SetWords(0x120, {c.configuration, Sensor(1, 0, 90)});
        // Called directly: through the API an empty slot would give the same status and hide what
        // these functions do.
        EXPECT_EQ(lorvex_init_thermal_sensor_thresh_generic(hw), LORVEX_NOT_IMPLEMENTED);
        EXPECT_EQ(lorvex_get_thermal_sensor_data_generic(hw), LORVEX_NOT_IMPLEMENTED);
    }
}

}  // namespace
