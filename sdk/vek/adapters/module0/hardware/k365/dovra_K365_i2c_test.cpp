#include "module0/hardware/k365/dovra_K365_i2c.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "module0/hardware/k365/dovra_K365_fixture.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/k365/dovra_K365_thermal.h"

namespace {

using BYTES = std::vector<uint8_t>;

struct K475 : K365_BENCH {
    K475() : K365_BENCH("device=0x4740") {}
    BYTES Records() const {
        BYTES bytes(sizeof Hw->mac.thermal_sensors);
        std::memcpy(bytes.data(), Hw->mac.thermal_sensors, bytes.size());
        return bytes;
    }
    void Describe(const std::vector<uint16_t>& words) {
        uint32_t offset = 0x200;
        DovraModelSetEepromWord(Device, 0x3E, offset);
        for (const uint16_t word : words) DovraModelSetEepromWord(Device, offset++, word);
    }

    MACHINE_I2C_BUS& Bus = DovraModelI2cBus(Device);
    std::array<uint8_t, 256>& Sensor = Bus.Memories.at(0xF8);
};

TEST(DovraK365I2c, BytesTravelInWholeTransfers) {
    K475 k475;
    EXPECT_EQ(dovra_set_i2c_bb(k475.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "w18=2000000 w102C=3900");
    EXPECT_EQ(dovra_write_i2c_byte_generic(k475.Hw, 0x20, 0xF8, 0xB1), DOVRA_SUCCESS);
    k475.Sensor[0x21] = 0;  // it would hold the line against the stop, if it were asked for
    uint8_t value = 0;
    EXPECT_EQ(dovra_read_i2c_byte_generic(k475.Hw, 0x20, 0xF8, &value), DOVRA_SUCCESS);
    EXPECT_EQ(value, 0xB1);
    EXPECT_EQ(k475.Bus.Received, (BYTES{0xF8, 0x20, 0xB1, 0xF8, 0x20, 0xF9}));
    EXPECT_EQ(k475.Bus.Starts, 3u);
    EXPECT_FALSE(k475.Bus.InTransfer);
}

TEST(DovraK365I2c, ASickBusIsClearedWhileItIsOursAndOnlyTheReadTriesAgain) {
    const struct {
        uint8_t address;
        uint32_t forced_low;
        const char* message;
    } cases[] = {
        {0xF0, 0, "dovra_get_i2c_ack: I2C ack was not received.\n"},
        {0xF8, 0x1000, "dovra_clock_out_i2c_bit: I2C data was not set to 1\n"},
        {0xF8, 0x4000, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K475 k475;
        ModelForceBits(k475.Device, 0x102C, c.forced_low, 0);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        uint8_t value = 0;
        const uint64_t took = MillisecondsOf([&] {
            EXPECT_EQ(dovra_read_i2c_byte_generic(k475.Hw, 1, c.address, &value), DOVRA_I2C_ERROR);
            EXPECT_EQ(dovra_write_i2c_byte_generic(k475.Hw, 1, c.address, 7), DOVRA_I2C_ERROR);
        });
        EXPECT_NEAR(took, 905, 5);
        EXPECT_NE(trace.Text().find(c.message), std::string::npos);
        EXPECT_EQ(trace.Count("I2C byte read error - Retrying.\n"), 8u);
        EXPECT_EQ(trace.Count("I2C byte read error.\n"), 1u);
        EXPECT_EQ(trace.Count("I2C byte write error.\n"), 1u);
        EXPECT_FALSE(k475.Bus.InTransfer);
        bool ours = false;
        for (const auto& [offset, written] : LoggedWrites()) {
            if (offset == 0x5B5C) ours = written & 2;
            ASSERT_TRUE(ours || offset != 0x102C);
        }
    }
}

TEST(DovraK365I2c, LeavesTheFirmwaresTransferAlone) {
    K475 k475;
    k475.Set(0x5B5C, 0x2'0000);
    uint8_t value = 0;
    EXPECT_EQ(dovra_read_i2c_byte_generic(k475.Hw, 1, 0xF8, &value), DOVRA_RESOURCE_BUSY);
    EXPECT_EQ(dovra_write_i2c_byte_generic(k475.Hw, 1, 0xF8, 7), DOVRA_RESOURCE_BUSY);
    EXPECT_TRUE(LoggedWritesTo(0x102C).empty());
}

TEST(DovraK365Thermal, EverySensorGetsItsLimitAndTheFirstTwoAreRecorded) {
    const struct {
        std::vector<uint16_t> words;
        BYTES limits, records;
    } cases[] = {
        {{5 << 6 | 1, 0x0D50}, {0, 0x50, 0, 0}, {1, 48, 110, 100, 3, 31, 0x50, 0x4B, 0, 0, 0, 0}},
        {{2 << 6 | 5, 0x0250, 0x3F51, 0x0452, 0x0553, 0x0654},
         {0x52, 0x53, 0x54, 0x51},
         {1, 48, 110, 100, 0, 0, 0, 0, 15, 33, 0x51, 0x4F}},
        {{}, {0, 0, 0, 0}, {1, 48, 110, 100, 0, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K475 k475;
        auto& sensor = k475.Sensor;
        std::tie(sensor[0], sensor[1], sensor[0x23], sensor[0x2A]) = std::tuple(30, 31, 32, 33);
        if (!c.words.empty()) k475.Describe(c.words);
        k475.Hw->mac.thermal_sensors[2] = {9, 9, 9, 9};
        EXPECT_EQ(dovra_init_thermal_sensor_thresh(k475.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_get_thermal_sensor_data(k475.Hw), DOVRA_SUCCESS);
        EXPECT_EQ((BYTES{sensor[0x20], sensor[0x19], sensor[0x1A], sensor[0x30]}), c.limits);
        EXPECT_EQ(k475.Records(), c.records);
    }
}

TEST(DovraK365Thermal, AnUnreadWordNeverBecomesALimit) {
    K475 k475;
    k475.Describe({2, 0x0450, 0x0551});
    FAILURE_PLAN plan = k475.FailingNvmSteps();
    plan.PassedOver = {3, 4};
    FailEachStep(plan, [&](FAILING_STEP& step) {
        k475.Sensor[0x20] = k475.Sensor[0x19] = 0x7F;
        step.Arm();
        step.ExpectReported(dovra_init_thermal_sensor_thresh(k475.Hw) == DOVRA_SUCCESS);
        EXPECT_EQ(k475.Sensor[0x20], step.Number <= 3 ? 0x7F : 0x50);
        EXPECT_EQ(k475.Sensor[0x19], step.Number <= 2 || step.Number == 4 ? 0x7F : 0x51);
    });
}

TEST(DovraK365Thermal, OtherSensorsPortsAndTypesAreNotServed) {
    K475 k475;
    const auto expect_refusal = [&] {
        EXPECT_EQ(dovra_init_thermal_sensor_thresh(k475.Hw), dovra_status{14});
        EXPECT_EQ(dovra_get_thermal_sensor_data(k475.Hw), dovra_status{14});
    };
    k475.Hw->bus.func = 1;
    expect_refusal();
    k475.Hw->bus.func = 0;
    k475.Hw->mac.type = dovra_K476;
    expect_refusal();
    k475.Hw->mac.type = dovra_K475;
    k475.Describe({1 << 3 | 1, 0x0450});
    expect_refusal();
    EXPECT_EQ(k475.Bus.Starts, 0u);
}

}  // namespace
