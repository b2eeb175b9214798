/*
 * Runs the link code against a modelled device and compares what it leaves behind: the registers
 * it wrote, the link state kept in dovra_hw, and the speed and duplex it reports. A test sets
 * registers, NVM words and a link partner on its bench first and then calls the code. Expected
 * writes are text such as w4208=7000C, which is the offset and the value in hex, in the order in
 * which they were made. Within a test the later steps build on the state that the earlier ones
 * left.
 */
#include "module0/hardware/k365/dovra_K365_link.h"

#include <gtest/gtest.h>

#include "module0/hardware/k365/dovra_K365_fixture.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"

namespace {

// Both outputs start at 7, which no test expects, so a call that succeeds without filling them in
// is noticed.
std::pair<uint16_t, uint16_t> SpeedAndDuplex(dovra_hw* hw) {
    uint16_t speed = 7;
    uint16_t duplex = 7;
    EXPECT_EQ(dovra_get_speed_and_duplex(hw, &speed, &duplex), DOVRA_SUCCESS);
    return {speed, duplex};
}

// Register 0x4218 starts at A0. Where the cases expect it to be written, bit 5 stays and bits 7
// and 8 carry the pause mode: 1A0 for receive only, 120 for transmit only and 20 for none. The
// cases that end in w4208=4009C leave 0x4218 alone. The last case is a port that does not use the
// PCS, so nothing may be written.
TEST(DovraK365Link, ThePcsIsSetUpByLinkModeNvmAndPauseMode) {
    const struct {
        const char* settings;
        bool autoneg;
        uint16_t word3;
        dovra_fc_mode pause;
        const char* writes;
    } cases[] = {
        {"device=0x46C6", true, 0, dovra_fc_rx_pause, "w0=C1A41 w4218=1A0 w4208=7000C"},
        {"device=0x46C6", true, 0x4000, dovra_fc_full, "w0=C1A41 w4208=4009C w0=180C1A41"},
        {"device=0x4745", true, 0x4000, dovra_fc_tx_pause, "w0=1A41 w4218=120 w4208=7000C"},
        {"device=0x4745", false, 0, dovra_fc_tx_pause, "w0=1A41 w4208=4009C w0=10001A41"},
        {"device=0x4709", true, 0, dovra_fc_none, "w0=1A41 w4208=4009C w0=1A41"},
        {"device=0x4708", false, 0x4000, dovra_fc_none, "w0=40 w4218=20 w4208=30000"},
        {"device=0x4700", true, 0, dovra_fc_full, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K365_BENCH bench(c.settings);
        DovraModelSetEepromWord(bench.Device, 3, c.word3);
        bench.Hw->mac.autoneg = c.autoneg;
        bench.Hw->fc.requested_mode = bench.Hw->fc.current_mode = c.pause;
        // Bit 0x80 is what a shut-down SerDes leaves set, as a later test checks, so the set-up
        // starts here from a port that is powered down.
        bench.Set(0x18, bench.Register(0x18) | 0x80);
        bench.Set(0x4208, 0x5'00B1);
        bench.Set(0x4218, 0xA0);
        EXPECT_EQ(dovra_setup_serdes_link_K365(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x4208, 0x4218}).Text(), c.writes);
        if (*c.writes == 0) continue;
        EXPECT_EQ(LoggedWritesTo(0x24), std::vector<uint32_t>{0x400});
        MachineDelay(20'000);
        // The low four bits are D, binary 1101: link in bit 0, speed code 2 in bits 2 and 1 for
        // 1000 Mb/s, and full duplex in bit 3.
        EXPECT_EQ(bench.Register(0x420C) & 0xF, 0xDu);
    }
}

// The second NVM step fails inside the link's set-up, before 0x4208 is written. The initialisation
// must return that failure and still clear the counters, which it does after the link; 0x4138
// going from 7 to 0 shows that it got there.
TEST(DovraK365Link, AnUnreadableNvmEndsTheSetUpButNotTheInitialisation) {
    K365_BENCH bench("device=0x46C6");
    DovraModelFailEepromStep(bench.Device, 2);  // the first is the LED word
    bench.Set(0x4138, 7);
    EXPECT_EQ(dovra_init_hw(bench.Hw), DOVRA_FAIL_NVM);
    EXPECT_TRUE(LoggedWritesTo(0x4208).empty());
    EXPECT_EQ(bench.Register(0x4138), 0u);
}

TEST(DovraK365Link, ASerdesFollowsItsPartnerAndItsPower) {
    K365_BENCH bench("device=0x4744");
    dovra_hw* hw = bench.Hw;
    ASSERT_EQ(DovraStartLink(hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0x0) >> 27, 3u);  // pause frames in both directions
    // A request for a link check stays pending until a link is found, so the two flags must be
    // opposite after each check.
    const auto has_link = [&] {
        MachineDelay(20'000);
        EXPECT_EQ(dovra_check_for_link(hw), DOVRA_SUCCESS);
        EXPECT_NE(hw->mac.get_link_status, hw->mac.serdes_has_link);
        return hw->mac.serdes_has_link;
    };
    DovraModelSetPartner(bench.Device, DOVRA_MODEL_PARTNER::DARK);
    EXPECT_FALSE(has_link());
    EXPECT_EQ(SpeedAndDuplex(hw), (std::pair<uint16_t, uint16_t>{0, 0}));
    DovraModelSetPartner(bench.Device, DOVRA_MODEL_PARTNER::NEGOTIATING);

    // With pass-through on and the firmware receiving frames, the shutdown must leave the link up.
    // Clearing 0x5820 below takes that reason away, and the same call then powers the port down.
    bench.Set(0x5B54, 2 << 1);  // pass-through
    bench.Set(0x5820, 0x2'0000);
    dovra_shutdown_serdes_link(hw);
    EXPECT_TRUE(has_link());
    bench.Set(0x5820, 0);
    dovra_shutdown_serdes_link(hw);
    // One comparison covers both registers: the sum is 0x80 only if 0x4200 is 0 and bit 0x80 of
    // 0x18 is set.
    EXPECT_EQ(bench.Register(0x4200) | (bench.Register(0x18) & 0x80), 0x80u);
    dovra_power_up_serdes(hw);
    EXPECT_TRUE(has_link());
}

// Status 0x1000 without 0x2000 means 2500 Mb/s on a K476 and is ignored on the other type, where
// PCS bits 3 (link, speed code 1, no full duplex) give 100 half. PCS bits C have no link bit, so
// both results are 0 although the duplex bit is set.
TEST(DovraK365Link, OnlyAK476Has2500Megabits) {
    const struct {
        const char* settings;
        uint32_t pcs, status;
        std::pair<uint16_t, uint16_t> expected;
    } cases[] = {
        {"device=0x4781", 0x5, 0x1000, {2500, 2}}, {"device=0x4781", 0xF, 0x3000, {1000, 2}},
        {"device=0x4781", 0xC, 0x1000, {0, 0}},    {"device=0x4745", 0x3, 0x1000, {100, 1}},
        {"device=0x4745", 0x9, 0, {10, 2}},
    };
    for (const auto& c : cases) {
        K365_BENCH bench(c.settings);
        // The bits are forced rather than set, so the model's own link state cannot change them
        // before they are read.
        ModelForceBits(bench.Device, 0x420C, 0xF, c.pcs);
        ModelForceBits(bench.Device, 0x8, 0x3000, c.status);
        EXPECT_EQ(SpeedAndDuplex(bench.Hw), c.expected) << &c - cases;
    }
}

TEST(DovraK365Link, CopperGetsTheSetUpOfItsPhy) {
    const struct {
        const char* settings;
        const char* routine;
        bool connects, resets;
    } cases[] = {
        {"device=0x46C0", "setup_ovq\n", false, false},
        {"device=0x4700", "setup_K367\n", true, false},
        {"device=0x4708", "setup_m88\n", true, true},
        {"device=0x4782", "setup_m88_gen2\n", false, true},
        {"device=0x4800", "setup_m88_gen2\n", true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K365_BENCH bench(c.settings);
        // The set-up has to clear both of these bits and set 0x40, which the masked comparison
        // with 0x1840 checks at once.
        bench.Set(0x0, 0x1800);
        bench.Set(0xE14, 0x21);
        bench.Set(0x404, 0x1F'0001);
        const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
        EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_TRUE(trace.Has(c.routine));
        EXPECT_EQ(trace.Has("dovra_phy_hw_reset_sgmii_K365"), c.resets);
        EXPECT_EQ(bench.Register(0x0) & 0x1840, 0x40u);
        EXPECT_EQ(bench.Register(0xE14), c.connects ? 0x01u : 0x21u);
        dovra_config_collision_dist(bench.Hw);
        // The distance is 63 in bits 19 to 10, which is FC00. Bits 16 to 19 of the old value are
        // cleared, while bits 20 and 0 stay as they were.
        EXPECT_EQ(bench.Register(0x404), 0x10'FC01u);

        DovraPhyWrites(bench.Device);
        bench.Hw->phy.link_setup_disabled = true;
        EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(DovraPhyWrites(bench.Device).find("27="), std::string::npos);

        bench.Hw->phy.link_setup_disabled = false;
        ModelForceBits(bench.Device, 0x20, 0x1000'0000, 0);  // the PHY never answers
        ModelForceBits(bench.Device, 0x1028, 0x2000'0000, 0);
        EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_FAIL_PHY);
    }
}

// The copper link is on page 0 and the other medium on page 1. When both have a link, or neither
// has, the check runs on page 1.
TEST(DovraK365Link, OfTwoMediaTheOneWithALinkIsChecked) {
    const struct {
        bool copper, other, seen;
        const char* checked_on;
    } cases[] = {
        {true, false, true, "0"},
        {true, true, true, "1"},
        {false, true, true, "1"},
        {false, false, false, "1"},
    };
    K365_BENCH bench("device=0x4700 phy=0x01410C90");
    bench.Hw->mac.autoneg = false;  // so the check itself fails with a link
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DovraModelSetCopperPartner(bench.Device, {.Present = c.copper});
        DovraModelSetPhyRegister(bench.Device, 1, 1, c.other ? 4 : 0);
        bench.Hw->mac.get_link_status = true;
        MachineClearLog();
        // The check fails here whenever there is a link, as autonegotiation is off, yet the call
        // must succeed because that result is not passed on.
        EXPECT_EQ(dovra_check_for_link_media_swap(bench.Hw), DOVRA_SUCCESS);
        EXPECT_NE(bench.Hw->mac.get_link_status, c.seen);
        std::string pages_read;
        char page = '?';
        // Rebuilds the page of each status read from the PHY commands. 0436 in the upper half is a
        // write to register 22, the page select, and 0821 is a read of register 1, both at PHY
        // address 1.
        for (const uint32_t command : LoggedWritesTo(0x20)) {
            if (command >> 16 == 0x0436) page = '0' + (command & 0xF);
            if (command >> 16 == 0x0821) pages_read += page;
        }
        // The first two status reads look at pages 0 and 1 in turn, and the third belongs to the
        // check on the chosen page.
        EXPECT_EQ(pages_read.substr(0, 3), std::string("01") + c.checked_on);
        EXPECT_EQ(page, '0');
    }
    // Whichever PHY command fails, page 0 must be selected again afterwards, since other PHY
    // accesses count on it.
    FailEachStep(bench.FailingPhyCommands(), [&](FAILING_STEP& step) {
        step.Arm();
        (void)dovra_check_for_link_media_swap(bench.Hw);
        step.Disarm();
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22), 0);
    });
}

}  // namespace
