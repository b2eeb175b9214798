/*
 * Checks V344 operations against a modelled chip: reset, resource ownership, stuck locks, LEDs and
 * the thermal sensor, and a PCIe fix-up for the V128. Tests prepare the model's registers or
 * words, call the driver, and compare its status with the registers and logged writes that result.
 * Those on LORVEX_PORTS must also end with no lock held, since the fixture checks that when it is
 * destroyed.
 */
#include "module3/hardware/v344/lorvex_V344.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

// Word 0x28 points to 0x300, whose three words hold the address 02:22:33:44:55:66, low byte first.
// It lands in entry 127, and the count of 127 leaves entries 0 to 126 for other addresses.
TEST(LorvexV344, ResetsTwiceWhenAskedAndKeepsTheLastEntryForTheStorageAddress) {
    LORVEX_PORTS ports(VEK_DEVICE_V344_T1);
    ports.SetWords(0x28, {0x300});
    ports.SetWords(0x300, {0x2202, 0x4433, 0x6655});
    ports.Hw->mac.reset_flags = 1;
    EXPECT_EQ(lorvex_reset_hw(ports.Hw), 0);
    EXPECT_EQ(LoggedWritesTo(0), (std::vector<uint32_t>{4, 0x400'0004, 0x400'0000}));
    EXPECT_EQ(LoggedWritesTo(0x3C00), std::vector<uint32_t>{0x6'0000});
    EXPECT_EQ(ports.Hw->mac.reset_flags, 0);
    EXPECT_EQ(ports.Hw->mac.rar_entry_count, 127u);
    EXPECT_EQ(ModelRegister(ports.Device, 0xA200 + 8 * 127), 0x4433'2202u);
    EXPECT_EQ(ModelRegister(ports.Device, 0xA204 + 8 * 127), 0x8000'6655u);

    // Bit 3 of register 0 now stays set whatever is written, and the reset has to report that as
    // -15.
    ModelForceBits(ports.Device, 0, 0x8, 0x8);
    EXPECT_EQ(lorvex_reset_hw(ports.Hw), -15);
}

// A refusal takes 200 tries of 5 ms, so 1000 ms; overruling firmware or hardware adds one more
// pause, so 1005. In the free case, 0x05B5 contains neither 0x1802 nor its rival bits 0x6040, so
// nothing is waited for.
TEST(LorvexV344, DealsWithEveryOwnerOfAResource) {
    struct {
        const char* what;
        uint32_t wanted, before;
        int status;
        uint32_t after, milliseconds;
    } const cases[] = {
        {"the hardware has the EEPROM", 0x1, 0x10, 0, 0x11, 1005},
        {"free", 0x1802, 0x05B5, 0, 0x1DB7, 0},
        {"firmware has the PHY", 0x4, 0x80, 0, 0x84, 1005},
        {"firmware has the I2C lines", 0x1800, 0x4000, 0, 0x5800, 1005},
        {"a dead driver", 0x2, 0x1C0B, -16, 0x1C00, 1000},
        {"a dead driver on the I2C lines", 0x1806, 0x0C01, -16, 0x400, 1000},
        {"the host interface is never taken over", 0x400, 0x401, -16, 0x401, 1000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORTS ports(VEK_DEVICE_V344_T1);
        ModelSetRegister(ports.Device, 0x10160, c.before);
        EXPECT_NEAR(MillisecondsOf([&] {
                        EXPECT_EQ(lorvex_acquire_swfw_semaphore(ports.Hw, c.wanted), c.status);
                    }),
                    c.milliseconds, 2);
        EXPECT_EQ(LorvexModelHeldLocks(ports.Device), c.after);
        lorvex_release_swfw_semaphore(ports.Hw, 0xFFFF);
        // Releasing 0xFFFF drops software's bits 0x1C0F only; a claim such as the hardware's 0x10
        // survives.
        EXPECT_EQ(LorvexModelHeldLocks(ports.Device), c.after & ~0x1C0F);
        // The rivals' bits would otherwise fail the fixture's check for held locks.
        ModelSetRegister(ports.Device, 0x10160, 0);
    }
}

TEST(LorvexV344, GivesUpOnStuckLocksButStillReleases) {
    LORVEX_PORTS ports(VEK_DEVICE_V344_T1);
    // REGSMP is already taken here. The first attempt fails but frees it, so the acquisition
    // further down succeeds.
    ModelSetRegister(ports.Device, 0x10160, 0x8000'0000);
    EXPECT_EQ(LorvexMessageOf([&] { EXPECT_EQ(lorvex_acquire_swfw_semaphore(ports.Hw, 1), -16); }),
              "lorvex_get_swfw_sync_semaphore: REGSMP Software NVM semaphore not granted.\n\n");
    EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);

    ASSERT_EQ(lorvex_acquire_swfw_semaphore(ports.Hw, 1), 0);
    LorvexModelStickSemaphore(ports.Device, true);
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(ports.Hw, 2), -16);
    // The locks are still stuck, yet resource 1 must be given back.
    lorvex_release_swfw_semaphore(ports.Hw, 1);
    EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);

    // With the bypass, register 0x10140 must not appear in the log at all.
    ports.Hw->mac.semaphore_bypass = true;
    MachineClearLog();
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(ports.Hw, 2), 0);
    lorvex_release_swfw_semaphore(ports.Hw, 2);
    EXPECT_EQ(LoggedOrder({0x10140}), "");
}

// Each LED has one byte of register 0x200: starting LED 2 turns byte 2 from 0x7F into 0xF0, and
// stopping it leaves 0x74. Register 0x4330 is written only once the link is gone. LED 4 is refused
// without a write.
TEST(LorvexV344, ForcesTheLinkIndicationOnlyToBlinkWithoutLink) {
    LORVEX_PORTS ports(VEK_DEVICE_V344_T1);
    ModelSetRegister(ports.Device, 0x200, 0x7F7F'7F7F);
    EXPECT_EQ(lorvex_blink_led_start(ports.Hw, 4), -5);
    EXPECT_EQ(lorvex_blink_led_start(ports.Hw, 2), 0);
    LorvexModelSetLink(ports.Device, 0);
    EXPECT_EQ(lorvex_blink_led_start(ports.Hw, 3), 0);
    EXPECT_EQ(lorvex_blink_led_stop(ports.Hw, 2), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x200, 0x7FF0'7F7F},
                                               {0x4330, 0x7'0001},
                                               {0x200, 0xF0F0'7F7F},
                                               {0x200, 0xF074'7F7F},
                                               {0x4330, 0}}));
}

TEST(LorvexV344, ReadsTheThermalSensorOnTheFirstPortOnceTheFirmwareProvidesIt) {
    LORVEX_PORTS ports(VEK_DEVICE_V344_T1, "phy_address=3");
    auto& registers = LorvexModelPhy(ports.Device).Registers;
    // The value sits in the high byte: 0x37 is 55 degrees, 0x5A is 90 and 0x64 is 100. The 0xFF
    // below 0x64 must not count.
    registers[MachinePhyPlace(30, 0xC820)] = 0x3780;
    registers[MachinePhyPlace(30, 0xC421)] = 0x5A00;
    registers[MachinePhyPlace(30, 0xC423)] = 0x64FF;
    EXPECT_EQ(lorvex_get_thermal_sensor_data(ports.Start()), -36);

    ModelSetRegister(ports.Device, 0x10148, 1);
    lorvex_hw* hw = ports.Start();
    EXPECT_EQ(lorvex_init_thermal_sensor_thresh(hw), 0);
    EXPECT_EQ(lorvex_get_thermal_sensor_data(hw), 0);
    const lorvex_thermal_sensor& sensor = hw->mac.thermal_sensor_data.sensor[0];
    EXPECT_EQ((std::vector<int>{sensor.location, sensor.temperature, sensor.caution_threshold,
                                sensor.max_operating_threshold}),
              (std::vector<int>{1, 55, 90, 100}));

    // A failure partway through must not leave old sensor data behind.
    LorvexModelFailMdioCycle(ports.Device, 3);
    EXPECT_EQ(lorvex_init_thermal_sensor_thresh(hw), -3);
    EXPECT_EQ(sensor.location + sensor.caution_threshold, 0);
    EXPECT_EQ(lorvex_get_thermal_sensor_data(ports.Start(1)), LORVEX_NOT_IMPLEMENTED);
}

// Bit 16 is cleared in each case. With bit 18 clear, the time-out goes into the register as
// 0x1000; with it set, 5 goes into configuration word 0xC8. A time-out already there, 0x2000, is
// kept.
TEST(LorvexV344, GivesTheV128ACompletionTimeOutWhereItHasNone) {
    struct {
        uint32_t before, after, device_control;
    } const cases[] = {{0x1'0001, 0x1001, 0}, {0x5'0000, 0x4'0000, 5}, {0x5'2000, 0x4'2000, 0}};
    for (const auto& c : cases) {
        LORVEX_BENCH bench(VEK_DEVICE_V128_F1);
        ModelSetRegister(bench.Device, 0x11000, c.before);
        lorvex_pcie_control_fixup_V128(bench.Hw);
        EXPECT_EQ(ModelRegister(bench.Device, 0x11000), c.after);
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0xC8, 2), c.device_control);
    }
}

}  // namespace
