#include "module3/hardware/v345/lorvex_V345_cs4227.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

TEST(LorvexCs4227, IsResetOnceForBothPorts) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_P1);
    ports.Start(1);
    ports.Start(0);
    EXPECT_EQ(LorvexModelCs4227(ports.Device).Resets, 1u);
    MACHINE_I2C_BUS& bus = LorvexModelI2cBus(ports.Device);
    EXPECT_EQ(bus.Combined->Registers[2], 0x5AA5);
    EXPECT_EQ(bus.Memories[0xE0][1], 0xFF);
    EXPECT_EQ(bus.Memories[0xE0][3], 0xFD);
}

TEST(LorvexCs4227, IsMarkedAsResetOnlyWhenItHasComeUp) {
    struct {
        uint16_t scratch;
        LORVEX_MODEL_CS4227 part;
        bool has_expander;
        uint16_t scratch_after;
        uint64_t least_ms;
        const char* message;
    } const cases[] = {
        {0, {870}, true, 0x5AA5, 870, ""},
        {0x1357, {0}, true, 0x5AA5, 900, ""},  // the other port has died while resetting it
        {0, {1000}, true, 0, 900, "lorvex_reset_cs4227: CS4227 reset did not complete.\n"},
        {0, {0, false}, true, 0, 450, "CS4227 EEPROM did not load successfully.\n"},
        {7, {}, false, 7, 0, "lorvex_check_cs4227: CS4227 reset failed: -18\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.least_ms);
        LORVEX_PORTS ports(VEK_DEVICE_V345X_P1);
        ports.Hw->phy.phy_sync_mask = 0x1806;
        MACHINE_I2C_BUS& bus = LorvexModelI2cBus(ports.Device);
        bus.Combined->Registers[2] = c.scratch;
        LorvexModelCs4227(ports.Device) = c.part;
        if (!c.has_expander) bus.Memories.erase(0xE0);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_NEAR(MillisecondsOf([&] { lorvex_check_cs4227(ports.Hw); }), c.least_ms + 30, 30);
        EXPECT_EQ(bus.Combined->Registers[2], c.scratch_after);
        EXPECT_TRUE(*c.message == 0 ? trace.Text().empty() : trace.Has(c.message)) << trace.Text();
    }
}

}  // namespace
