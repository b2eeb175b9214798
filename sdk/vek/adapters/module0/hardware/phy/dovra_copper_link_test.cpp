/*
 * Checks set-up, negotiation, forcing and waiting against a modelled adapter, with a fresh
 * DOVRA_PHY_BENCH for each case. A case presets registers and hw fields, calls a routine and
 * compares the PHY traffic as text, decimal register number and hexadecimal value, so the order of
 * accesses is checked too. Writes() shows the writes, Commands() the reads as well.
 * DovraFailEachPhyCommand repeats a scenario with one PHY command failing at a time; its checker
 * gets 0 for the run without a failure.
 */
#include "module0/hardware/phy/dovra_copper_link.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// Keeps the four bits that the first test compares: 0x83 or 0x43 after negotiation, and 0x42 once
// 100 Mb half duplex is forced.
uint32_t LinkBits(DOVRA_PHY_BENCH& bench) { return ModelRegister(bench.Device, 0x8) & 0xC3; }

TEST(DovraCopperLink, EveryKindOfPhyNegotiatesAndCanBeForced) {
    for (const DOVRA_PHY_KIND& kind : DovraPhyKinds()) {
        SCOPED_TRACE(kind.Name);
        DOVRA_PHY_BENCH bench(kind.Name);
        dovra_hw* hw = bench.Hw;
        hw->phy.wait_for_link = true;
        hw->fc.current_mode = hw->fc.requested_mode = dovra_fc_full;
        // The answer is fixed and does not follow the model, so it stays at 100 even for the kinds
        // that negotiate to 0x83 below.
        hw->mac.ops.get_link_up_info = [](dovra_hw*, uint16_t* speed, uint16_t* duplex) {
            *speed = 100;
            *duplex = 2;
            return DOVRA_SUCCESS;
        };
        // Some kinds have no set-up routine; for them the common part has to manage alone.
        EXPECT_EQ(kind.SetUp ? kind.SetUp(hw) : DOVRA_SUCCESS, DOVRA_SUCCESS);
        EXPECT_EQ(dovra_setup_copper_link_generic(hw), DOVRA_SUCCESS);
        EXPECT_EQ(LinkBits(bench), kind.Type == 7 ? 0x43u : 0x83u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x0) & 0x1800'0000, 0x1800'0000u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x400), 0x3F000u);
        EXPECT_TRUE(hw->mac.get_link_status);
        EXPECT_EQ(kind.Info(hw), DOVRA_SUCCESS);
        // 255 is expected wherever the link bits contain 0x40: for type 7 here, and for each kind
        // once it is forced below.
        EXPECT_EQ(hw->phy.remote_rx_status, kind.Type == 7 ? 255u : 1u);

        // The same bench goes on from a negotiated link, so this also shows that forcing replaces
        // what negotiation left behind.
        hw->mac.autoneg = false;
        hw->mac.forced_speed_duplex = 0x4;
        EXPECT_EQ(dovra_setup_copper_link_generic(hw), DOVRA_SUCCESS);
        EXPECT_EQ(LinkBits(bench), 0x42u);
        EXPECT_EQ(kind.Info(hw), DOVRA_SUCCESS);
        EXPECT_EQ(hw->phy.remote_rx_status, 255u);
        EXPECT_EQ(hw->phy.cable_length, 255);
    }
}

TEST(DovraCopperLink, EachPhyGetsItsOwnSetUp) {
    // The value in before has bits set that the routine must clear and others that it must keep.
    // In the third row 0xFF0F turns into FF0D in register 16 and F17F in register 20. Mode 9 in
    // the first qnl row stands for an unknown mode, which has to act as automatic.
    struct {
        const char* kind;
        uint32_t id;
        uint8_t mdix;
        uint16_t before;  // in registers 16, 18 and 20
        const char* writes;
        bool polarity_correction_off = false;
    } const cases[] = {
        {"m88", 0x01410C24, 0, 0x0002, "16=860 0=9140"},
        {"m88", 0x01410C24, 0, 0, "16=862 0=9140", true},
        {"m88", 0x01410C23, 1, 0xFF0F, "16=FF0D 20=F17F 0=9140"},
        {"m88", 0x01410CC2, 2, 0x0700, "16=F20 20=970 0=9140"},
        {"m88", 0x01410CC1, 3, 0x0600, "16=E40 20=170 0=9140"},
        {"qnl", 0, 9, 0, "16=860 0=9140"},
        {"qnl2", 0, 0, 0x0800, "16=60 0=9140 16=860 29=3 30=0 0=9140"},
        {"K368", 0, 0, 0x001D, "16=87D 0=9140 20=21"},
        {"gen2", 0, 3, 0x2000, "16=5840 0=9140 9=200"},
        {"gen2", 0x01410C90, 3, 0, "16=5860 0=9140 9=200"},
        {"gen2", 0x01410EA0, 2, 0x2800, "16=2020 0=9140 16=5820 0=9140 9=200"},
        {"ovq", 0, 0, 0xFFFF, "25=0 18=1000 9=200"},  // after a reset
        {"ovq2", 0, 1, 0xFFFF, "18=0 9=200"},
        {"ovq3", 0, 2, 0xFFFF, "18=2000 9=200"},
        {"K367", 0, 3, 0x0201, "22=8C00 18=401 9=200"},
        {"K369", 0, 1, 0x0601, "22=C00 18=1 9=200"},
        {"K467", 0, 2, 0x0401, "22=C00 18=201 9=200"},
        {"K330", 0, 0, 0xFFFF, "22=8C00 18=400 9=200"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.writes);
        const auto set_up = [&](DOVRA_PHY_BENCH& bench) {
            // Each kind uses only some of these registers, so one starting value can go into all
            // three.
            bench.Set({{0, 16, c.before}, {0, 18, c.before}, {0, 20, c.before}});
            bench.Hw->phy.mdix_mode = c.mdix;
            bench.Hw->phy.polarity_correction_off = c.polarity_correction_off;
            return bench.Kind.SetUp(bench.Hw);
        };
        DovraFailEachPhyCommand(c.kind, c.id, set_up, {}, [&](auto& bench, uint32_t failed) {
            if (failed != 0) return;
            EXPECT_EQ(bench.Writes(), c.writes);
            // Reading Writes() above has emptied the record, so the empty string below proves that
            // a disabled set-up writes nothing.
            bench.Hw->phy.link_setup_disabled = true;
            EXPECT_EQ(bench.Kind.SetUp(bench.Hw), DOVRA_SUCCESS);
            EXPECT_EQ(bench.Writes(), "");
        });
    }
}

TEST(DovraCopperLink, AnOvqForGigabitAloneLosesSmartSpeedAndItsManualRole) {
    DOVRA_PHY_BENCH bench("ovq2");
    ModelSetRegister(bench.Device, 0x5820, 0x4'0000);  // no reset: the values below stay
    bench.Set({{0, 16, 0x0081}, {0, 18, 0x2000}, {0, 9, 0x1A00}});
    // Gigabit full duplex as the sole mode is what leads into the smart speed branch; 0x2F, for
    // instance, would skip it.
    bench.Hw->phy.autoneg_advertised = 0x20;
    bench.Hw->phy.master_slave_request = 2;
    EXPECT_EQ(dovra_copper_link_setup_ovq(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Writes(), "18=3000 16=1 9=A00 9=1200");
    // The role was manual in 0x1A00, but the write of 0xA00 had already cleared that when the old
    // role was recorded, hence 3 and not 1.
    EXPECT_EQ(bench.Hw->phy.master_slave_initial, 3u);

    bench.Hw->mac.autoneg = false;
    EXPECT_EQ(dovra_copper_link_setup_ovq(bench.Hw), DOVRA_SUCCESS);
    // Without negotiation the routine ends after the crossover; register 18 already holds this
    // value and is written again all the same.
    EXPECT_EQ(bench.Writes(), "18=3000");
    // The failure has to come out with its own code, not as a general one.
    bench.Hw->phy.ops.set_d0_lplu_state = [](dovra_hw*, bool) { return DOVRA_FAIL_NVM; };
    EXPECT_EQ(dovra_copper_link_setup_ovq(bench.Hw), DOVRA_FAIL_NVM);
}

TEST(DovraCopperLink, RecordsTheOldRoleAndAppliesTheNew) {
    struct {
        uint16_t before;
        uint32_t request, initial;
        const char* writes;
    } const cases[] = {{0x1000, 1, 2, "9=1800"}, {0x1800, 3, 1, "9=800"}, {0x1800, 0, 1, "9=1800"}};
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench("m88");
        bench.Set({{0, 9, c.before}});
        bench.Hw->phy.master_slave_request = c.request;
        EXPECT_EQ(dovra_apply_master_slave(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Hw->phy.master_slave_initial, c.initial);
        EXPECT_EQ(bench.Writes(), c.writes);
    }
}

TEST(DovraCopperLink, AdvertisesWhatIsAskedForAndAllowed) {
    struct {
        uint16_t asked, allowed;
        dovra_fc_mode mode;
        const char* commands;
    } const cases[] = {
        {0x00, 0x2F, dovra_fc_none, "1r4 1r9 1w4=1E1 1w9=1200 1r0 1w0=1340"},
        {0x10, 0x2F, dovra_fc_rx_pause, "1r4 1r9 1w4=DE1 1w9=1200 1r0 1w0=1340"},
        {0x10, 0x3F, dovra_fc_tx_pause, "1r4 1r9 1w4=801 1w9=1000 1r0 1w0=1340"},
        {0x29, 0x0F, dovra_fc_full, "1r4 1w4=D21 1r0 1w0=1340"},
        {0x2F, 0x2F, dovra_fc_from_nvm, "1r4 1r9"},
    };
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench("m88");
        bench.Set({{0, 0, 0x0140}, {0, 4, 0x0DE1}, {0, 9, 0x1300}});
        bench.Hw->phy.autoneg_advertised = c.asked;
        bench.Hw->phy.autoneg_allowed = c.allowed;
        bench.Hw->fc.current_mode = c.mode;
        EXPECT_EQ(dovra_copper_link_autoneg(bench.Hw),
                  c.mode == dovra_fc_from_nvm ? DOVRA_FAIL_CONFIG : DOVRA_SUCCESS);
        EXPECT_EQ(bench.Commands(), c.commands);
    }
    DovraFailEachPhyCommand("m88", 0, [](DOVRA_PHY_BENCH& bench) {
        // With the wait switched on, the status reads become part of the sequence, so their
        // failures are tried as well.
        bench.Hw->phy.wait_for_link = true;
        return dovra_copper_link_autoneg(bench.Hw);
    });
}

TEST(DovraCopperLink, ForcesMacAndPhyAlike) {
    struct {
        const char* kind;
        uint8_t mode;
        uint32_t control;
        const char* writes;
    } const cases[] = {
        {"m88", 0x8, 0x1941, "16=F79F 0=2100 0=A100 20=70 16=FF9F"},
        {"gen2", 0x4, 0x1940, "16=F79F 0=2000 0=A000"},
        {"K461", 0x2, 0x1841, "0=100 0=8100"},
        {"ovq", 0x1, 0x1840, "0=0 18=CFFF"},
        {"yal", 0x2, 0x1841, "0=100 31=1C 31=1C 28=FF3F"},  // the ovq accessor; no pages
        {"K367", 0x8, 0x1941, "0=2100"},
    };
    for (const auto& c : cases) {
        const auto force = [&](DOVRA_PHY_BENCH& bench) {
            bench.Set({{0, 16, 0xF7FF}, {0, 18, 0xFFFF}, {0, 28, 0xFFFF}});
            // Starts with automatic speed, both speed bits and full duplex set, so that a bit the
            // code forgets to clear shows up: for 0x1 only 0x40 may remain of it, next to the two
            // forcing bits.
            ModelSetRegister(bench.Device, 0x0, 0x0361);
            bench.Hw->mac.forced_speed_duplex = c.mode;
            bench.Hw->fc.current_mode = dovra_fc_full;
            return bench.Kind.Force(bench.Hw);
        };
        DovraFailEachPhyCommand(c.kind, 0, force, {}, [&](auto& bench, uint32_t failed) {
            if (failed != 0) return;
            EXPECT_EQ(bench.Writes(), c.writes);
            EXPECT_EQ(ModelRegister(bench.Device, 0x0), c.control);
            EXPECT_EQ(bench.Hw->fc.current_mode, dovra_fc_none);
        });
    }
}

TEST(DovraCopperLink, WithoutAPartnerTheWaitsEndAndSucceed) {
    struct {
        const char* kind;
        bool autoneg;
        uint64_t ms;
        const char* writes;
        size_t complaints;
    } const cases[] = {
        {"m88", true, 4500, "4=1E1 9=200 0=1340", 0},
        {"m88", false, 4000, "16=0 0=100 0=8100 29=1D 30=C1 30=0 20=70 16=800", 0},
        {"gen2", false, 4000, "16=0 0=100 0=8100", 1},
        {"K330", false, 4000, "0=100", 1},
    };
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench(c.kind);
        DovraModelSetCopperPartner(bench.Device, {.Present = false});
        bench.Hw->mac.autoneg = c.autoneg;
        bench.Hw->phy.wait_for_link = true;
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        const uint64_t ms = MillisecondsOf(
            [&] { EXPECT_EQ(dovra_setup_copper_link_generic(bench.Hw), DOVRA_SUCCESS); });
        // The tolerance also covers the last short look for a link, about 0.1 ms.
        EXPECT_NEAR(ms, c.ms, 50);
        EXPECT_EQ(bench.Writes(), c.writes);
        EXPECT_EQ(trace.Count(": Link taking longer than expected.\n"), c.complaints);
        EXPECT_TRUE(trace.Has("dovra_setup_copper_link_generic: Unable to establish link!!!\n"));
    }
}

TEST(DovraCopperLink, OnlyTheSecondReadOfALinkPollCounts) {
    bool link = false;
    const auto poll = [&](DOVRA_PHY_BENCH& bench) {
        DovraModelSetCopperPartner(bench.Device, {.Present = false});
        return dovra_phy_has_link_generic(bench.Hw, 2, 10, &link);
    };
    // Two polls of two reads make four commands. Failures of the first and third, the opening
    // reads, are expected to be forgiven; the second and fourth must be reported.
    DovraFailEachPhyCommand("m88", 0, poll, {1, 3}, [&](DOVRA_PHY_BENCH&, uint32_t failed) {
        // A counting read that fails leaves link true; in the other runs there is no partner, so
        // it has to be false.
        EXPECT_EQ(link, failed == 2 || failed == 4);
    });
}

}  // namespace
