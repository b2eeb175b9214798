#include "module3/hardware/phy/lorvex_i2c.h"

#include <gtest/gtest.h>

#include "module3/hardware/phy/lorvex_i2c_lines.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// One of each layout of the control register.
constexpr uint16_t kLayouts[] = {VEK_DEVICE_V129_P1, VEK_DEVICE_V345X_P1};

struct I2C_PORT : LORVEX_PORT {
    explicit I2C_PORT(uint16_t device_id) : LORVEX_PORT(device_id) { Hw->phy.phy_sync_mask = 0x2; }
};

TEST(LorvexI2c, BytesTravelBothWaysAlsoWhenTheDeviceStretchesTheClock) {
    for (const uint16_t device : kLayouts) {
        for (const uint64_t stretch : {0, 400}) {
            SCOPED_TRACE(testing::Message() << device << " stretched " << stretch);
            I2C_PORT port(device);
            port.Bus().ClockStretch = stretch;
            LorvexModelModulePage(port.Device, 0xA2)[110] = 0x6D;
            uint8_t byte = 0;
            EXPECT_EQ(lorvex_write_i2c_eeprom(port.Hw, 0x81, 0xC5), LORVEX_SUCCESS);
            EXPECT_EQ(LorvexModelModulePage(port.Device)[0x81], 0xC5);
            EXPECT_EQ(port.Hw->phy.ops.read_i2c_sff8472(port.Hw, 110, &byte), LORVEX_SUCCESS);
            EXPECT_EQ(byte, 0x6D);
            EXPECT_EQ(port.Bus().Received, (BYTES{0xA0, 0x81, 0xC5, 0xA2, 110, 0xA3}));
            EXPECT_EQ(port.Bus().Starts, 3u);
            EXPECT_FALSE(port.Bus().InTransfer);
        }
    }
}

TEST(LorvexI2c, StartAndStopTakeTheLinesAndHandThemBack) {
    const auto levels = [](uint16_t device) {
        I2C_PORT port(device);
        const lorvex_mac_regs& regs = *port.Hw->mac_regs;
        MachineClearLog();
        lorvex_i2c_start(port.Hw);
        lorvex_i2c_stop(port.Hw);
        std::vector<uint32_t> values = LoggedWritesTo(regs.i2c_control);
        for (uint32_t& value : values) value &= ~(regs.i2c_clock_in | regs.i2c_data_in);
        return values;
    };
    EXPECT_EQ(levels(kLayouts[0]), (std::vector<uint32_t>{0xA, 0xA, 0x2, 0x0, 0x0, 0x2, 0xA}));
    EXPECT_EQ(levels(kLayouts[1]),
              (std::vector<uint32_t>{0x2700, 0x2F00, 0x2F00, 0x2F00, 0x2F00, 0x2300, 0x0100, 0x0100,
                                     0x2100, 0x2300, 0x2700, 0x2F00, 0x2F00, 0x2E00}));
}

TEST(LorvexI2c, ReadsAreRetriedWithinTheirBudget) {
    struct {
        uint16_t device;
        uint32_t module_type;
        uint8_t offset;
        bool lock;
        size_t attempts;
    } const cases[] = {
        {kLayouts[0], LORVEX_MODULE_UNKNOWN, 1, true, 10},
        {kLayouts[0], LORVEX_MODULE_UNKNOWN, 1, false, 10},
        {kLayouts[1], LORVEX_MODULE_UNKNOWN, 0, true, 3},
        {kLayouts[1], LORVEX_MODULE_ABSENT, 1, true, 3},
        {kLayouts[1], LORVEX_MODULE_ABSENT, 0, true, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        I2C_PORT port(c.device);
        LorvexModelPlugModule(port.Device, LORVEX_MODEL_MODULE::NONE);
        port.Hw->phy.module_type = c.module_type;
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        uint8_t byte = 0xAA;
        MachineClearLog();
        const uint64_t milliseconds = MillisecondsOf([&] {
            EXPECT_EQ(lorvex_read_i2c_byte_generic_int(port.Hw, c.offset, 0xA0, &byte, c.lock),
                      -18);
        });
        EXPECT_EQ(byte, 0);
        EXPECT_EQ(milliseconds / 100, c.lock ? c.attempts : 0);
        EXPECT_EQ(LoggedWritesTo(0x10160).size(), c.lock ? 2 * c.attempts : 0);
        EXPECT_EQ(port.Bus().Starts, 3 * c.attempts);  // two are the bus clear's
        EXPECT_EQ(trace.Count("I2C byte read error - Retrying.\n"), c.attempts - 1);
        EXPECT_EQ(trace.Count("I2C byte read error.\n"), 1u);
    }
}

TEST(LorvexI2c, AStuckLineOrLockFailsEveryKindOfTransfer) {
    I2C_PORT port(kLayouts[1]);
    const auto statuses = [hw = port.Hw] {
        uint8_t byte = 0;
        uint16_t word = 0;
        return std::vector<int>{lorvex_read_i2c_byte(hw, 0, 0xA0, &byte),
                                lorvex_write_i2c_byte(hw, 0, 0xA0, 0),
                                lorvex_read_i2c_combined_generic_int(hw, 0xBE, 2, &word, true),
                                lorvex_write_i2c_combined_generic_int(hw, 0xBE, 2, 0, true)};
    };
    port.FirmwareHolds(0x2);
    EXPECT_EQ(statuses(), std::vector<int>(4, -16));
    EXPECT_EQ(port.Bus().Starts, 0u);
    EXPECT_EQ(lorvex_write_i2c_byte_unlocked(port.Hw, 9, 0xA0, 1), LORVEX_SUCCESS);

    port.FirmwareHolds(0);
    port.Bus().HoldsDataLow = true;  // looks like an acknowledge to everything
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(statuses(), std::vector<int>(4, -18));
    EXPECT_EQ(trace.Count("lorvex_clock_out_i2c_bit: I2C data was not set to 1\n\n"),
              3 + 1 + 3 + 1u);
}

TEST(LorvexI2c, BusClearFreesADeviceInTheMiddleOfAByte) {
    I2C_PORT port(kLayouts[0]);
    LorvexModelModulePage(port.Device)[0] = 0x00;
    LorvexModelModulePage(port.Device)[7] = 0x5A;
    lorvex_i2c_start(port.Hw);
    ASSERT_EQ(lorvex_clock_out_i2c_byte(port.Hw, 0xA1), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_get_i2c_ack(port.Hw), LORVEX_SUCCESS);
    port.Hw->phy.ops.i2c_bus_clear(port.Hw);
    uint8_t byte = 0;
    EXPECT_EQ(HardwareTraceOf([&] { (void)lorvex_read_i2c_eeprom(port.Hw, 7, &byte); }), "");
    EXPECT_EQ(byte, 0x5A);
}

TEST(LorvexI2c, CombinedTransfersCarryTheirChecksum) {
    I2C_PORT port(kLayouts[1]);
    uint16_t value = 0;
    EXPECT_EQ(lorvex_write_i2c_combined_generic_int(port.Hw, 0xBE, 0x5AF0, 0xC3E1, true), 0);
    EXPECT_EQ(lorvex_read_i2c_combined_generic_int(port.Hw, 0xBE, 0x5AF0, &value, false), 0);
    EXPECT_EQ(value, 0xC3E1);
    EXPECT_EQ(port.Bus().Received,
              (BYTES{0xBE, 0xB4, 0xF0, 0xC3, 0xE1, 0xB4, 0xBE, 0xB5, 0xF0, 0x59, 0xBF}));
    EXPECT_FALSE(port.Bus().InTransfer);
}

TEST(LorvexI2c, TwoPortsTakeTurnsOnTheQsfpBus) {
    LORVEX_PORT port(VEK_DEVICE_V129_Q1);
    ModelSetRegister(port.Device, 0x20, 0x3'0281);
    ASSERT_EQ(port.Hw->phy.ops.init(port.Hw), LORVEX_SUCCESS);
    EXPECT_EQ(ModelRegister(port.Device, 0x20) & ~0x4u, 0x180u);

    MachineClearLog();
    EXPECT_EQ(lorvex_write_i2c_eeprom(port.Hw, 9, 0x42), LORVEX_SUCCESS);
    const std::string order = LOG_VIEW().Writes().Order({0x20, 0x10160});
    EXPECT_EQ(order, "w20 w10160 w10160 w20");

    ModelSetRegister(port.SecondDevice, 0x20, 0x1);
    ASSERT_EQ(ModelRegister(port.SecondDevice, 0x20) & 0x2, 0x2u);
    MachineClearLog();
    uint8_t byte = 0;
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(lorvex_read_i2c_eeprom(port.Hw, 9, &byte), -18); }),
                1000, 3);
    EXPECT_EQ(lorvex_write_i2c_eeprom(port.Hw, 9, 0), LORVEX_FAIL_I2C);
    EXPECT_EQ(LOG_VIEW().Writes().Order({0x20, 0x28}), "w20 w20 w20 w20");
    EXPECT_EQ(ModelRegister(port.Device, 0x20) & 0x1, 0u);

    ModelSetRegister(port.SecondDevice, 0x20, 0);
    EXPECT_EQ(lorvex_read_i2c_eeprom(port.Hw, 9, &byte), LORVEX_SUCCESS);
    EXPECT_EQ(byte, 0x42);
}

}  // namespace
