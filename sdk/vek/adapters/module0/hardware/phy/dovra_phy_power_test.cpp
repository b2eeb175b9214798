/*
 * Runs the resets, power states and PHY-specific sequences against a modelled adapter and compares
 * the register writes, PHY commands and elapsed time with exact expectations. Each test builds its
 * own bench, puts registers into a known state, calls one routine and looks at what the model
 * recorded. Routines that must report errors are also run through DovraFailEachPhyCommand, and
 * those that must carry on get a single failing command.
 */
#include "module0/hardware/phy/dovra_phy_power.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(DovraPhyPower, AHardwareResetHoldsTheLineAndRestoresTheDefaults) {
    DOVRA_PHY_BENCH bench("m88", 0x01410CD0);
    dovra_hw* hw = bench.Hw;
    // Clears the advertisement, so that finding 0x01E1 in it afterwards proves that the PHY went
    // back to its defaults.
    bench.Set({{0, 4, 0}});
    // Unrelated bits in the control register, which must survive both writes of the pulse.
    ModelSetRegister(bench.Device, 0x0, 0x41);
    hw->phy.reset_assert_us = 10'000;
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(dovra_phy_hw_reset_generic(hw), DOVRA_SUCCESS); }),
              20u);
    const LOG_VIEW writes = LOG_VIEW().Writes();
    ASSERT_EQ(writes.Pairs(), (REGISTER_WRITES{{0x0, 0x8000'0041}, {0x0, 0x41}}));
    // The first write raises bit 31 and the second drops it, so the gap between them is the hold
    // time of 10,000 microseconds.
    EXPECT_GE(writes.Rows[1].Time - writes.Rows[0].Time, 10'000u);
    EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 4), 0x01E1);
    EXPECT_EQ(bench.Acquired, 1u);

    hw->mac.special_device = true;
    // A failure here must reach the caller and still not prevent the LED write.
    hw->phy.ops.get_cfg_done = [](dovra_hw*) { return DOVRA_FAIL_RESET; };
    EXPECT_EQ(dovra_phy_hw_reset_generic(hw), DOVRA_FAIL_RESET);
    EXPECT_EQ(bench.Writes(), "24=4104");

    // The empty log at the end covers both calls that follow: the one without the semaphore and
    // the blocked one.
    MachineClearLog();
    bench.AcquireStatus = DOVRA_FAIL_SWFW_SYNC;
    EXPECT_EQ(dovra_phy_hw_reset_generic(hw), DOVRA_FAIL_SWFW_SYNC);
    // The semaphore still fails at this point. Success from the blocked reset therefore shows that
    // the block is checked first.
    ModelSetRegister(bench.Device, 0x5820, 0x4'0000);
    EXPECT_EQ(hw->phy.ops.check_reset_block(hw), DOVRA_PHY_RESET_BLOCKED);
    EXPECT_EQ(dovra_phy_hw_reset_generic(hw), DOVRA_SUCCESS);
    EXPECT_TRUE(LoggedWrites().empty());
}

TEST(DovraPhyPower, LowPowerLinkUpAndSmartSpeed) {
    // Registers 16 and 25 both start from the column before. From 0x81, switching on sets bit 2 in
    // register 25, giving 0x85, and clears bit 7 in register 16, giving 0x01. The row with 0x20
    // and active writes nothing, although mode 2 would otherwise turn smart speed off.
    struct {
        bool active;
        uint16_t advertised;
        uint32_t smart_speed;
        uint16_t before;
        const char* writes;
    } const cases[] = {
        {true, 0x2F, 1, 0x81, "25=85 16=1"},  {true, 0x0F, 0, 0x81, "25=85 16=1"},
        {true, 0x03, 0, 0x81, "25=85 16=1"},  {true, 0x20, 2, 0x81, ""},
        {false, 0x20, 0, 0x85, "25=81"},      {false, 0x2F, 1, 0x05, "25=1 16=85"},
        {false, 0x2F, 2, 0x85, "25=81 16=5"},
    };
    for (const auto& c : cases) {
        const auto set = [&](DOVRA_PHY_BENCH& bench) {
            bench.Set({{0, 16, c.before}, {0, 25, c.before}});
            bench.Hw->phy.autoneg_advertised = c.advertised;
            bench.Hw->phy.smart_speed_mode = c.smart_speed;
            return dovra_set_d3_lplu_state_generic(bench.Hw, c.active);
        };
        DovraFailEachPhyCommand("ovq", 0, set, {}, [&](auto& bench, uint32_t failed) {
            if (failed != 0) return;
            EXPECT_EQ(bench.Writes(), c.writes);
        });
    }
}

TEST(DovraPhyPower, PowerTakesTheLinkAndGivesItBack) {
    DOVRA_PHY_BENCH bench("ovq3");
    EXPECT_EQ(MillisecondsOf([&] { dovra_phy_copper_power_down(bench.Hw); }), 1u);
    // Gives the model time to drop the link before it is looked at; the same pause below lets it
    // come back.
    MachineDelay(100'000);
    EXPECT_EQ(ModelRegister(bench.Device, 0x8) & 2, 0u);
    dovra_phy_copper_power_up(bench.Hw);
    MachineDelay(100'000);
    EXPECT_EQ(ModelRegister(bench.Device, 0x8) & 2, 2u);
    // 0x1940 is 0x1140 with bit 11, power-down, added. The other control bits come through both
    // changes.
    EXPECT_EQ(bench.Writes(), "0=1940 0=1140");
}

TEST(DovraPhyPower, AControlThatCannotBeReadIsLeftAlone) {
    for (const auto power : {dovra_phy_copper_power_up, dovra_phy_copper_power_down}) {
        DOVRA_PHY_BENCH bench("m88");
        // Fails the read of the control register. A write after it would show up as a second
        // command.
        DovraModelFailPhyCommand(bench.Device, 1);
        power(bench.Hw);
        EXPECT_EQ(bench.Commands(), "1r0");
    }
}

TEST(DovraPhyPower, TheStartUpScriptGoesOnAfterAFailure) {
    DOVRA_PHY_BENCH bench("ovq3");
    DovraModelFailPhyCommand(bench.Device, 2, true);
    EXPECT_EQ(dovra_phy_init_script_ovq3(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(DovraModelFailPhyCommand(bench.Device, 0));
    // The list holds every entry of the script in order, in spite of the failure. An offset
    // appears as page and register: 0x2F5B / 32 is 378 with 27 left over.
    EXPECT_EQ(bench.Writes(),
              "378.27=9018 378.18=0 381.17=8B24 381.18=F8F0 256.16=10B0 256.17=0 262.29=249A "
              "262.30=D3 325.20=4CE 379.16=29E4 0=140 249.16=1606 249.17=B814 249.21=2A 249.30=67 "
              "250.20=65 250.21=2A 250.22=2A 251.18=3FB0 251.22=C0FF 251.23=1DEC 251.24=F9EF "
              "251.25=210 196.21=3 188.22=8 188.24=D008 196.24=D918 195.26=800 25=8D 27=2080 20=45 "
              "0=1340");
}

TEST(DovraPhyPower, OnlyAK368WithAGigabitLinkIsFlushed) {
    struct {
        const char* kind;
        uint16_t control;
        bool gigabit;
        const char* commands;
    } const cases[] = {
        {"K368", 0x1140, true, "2r0 1w31=0 2r17 1w31=6100 1w16=404 1w31=6100 1w16=400"},
        {"K368", 0x1140, false, "2r0 1w31=0 2r17"},
        {"K368", 0x4140, true, "2r0"},
        {"K367", 0x1140, true, ""},
    };
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench(c.kind);
        bench.Set({{0, 0, c.control}});
        DovraModelSetCopperPartner(bench.Device, {.Gigabit = c.gigabit});
        const uint64_t ms = MillisecondsOf(
            [&] { EXPECT_EQ(dovra_link_stall_workaround_pym(bench.Hw), DOVRA_SUCCESS); });
        // Compares addresses to pick out the first row, the one that flushes and so waits.
        EXPECT_EQ(ms, &c == cases ? 200u : 0u);
        EXPECT_EQ(bench.Commands(), c.commands);
    }
    // Command 1 is the read of the control register, whose failure the routine passes over. The
    // other commands must report theirs.
    DovraFailEachPhyCommand(
        "K368", 0, [](auto& bench) { return dovra_link_stall_workaround_pym(bench.Hw); }, {1});
}

}  // namespace
