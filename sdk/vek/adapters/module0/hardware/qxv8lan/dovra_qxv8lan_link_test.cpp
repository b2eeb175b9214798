/*
 * Runs the link code on a modelled chipset LAN and checks the register, PHY and interconnect
 * traffic it causes. Most tests are tables whose rows prepare a device and its link partner, call
 * one function and compare the logged writes, in order, as text. There w410=C08 is a write of
 * 0xC08 to MAC register 0x410, 770.17=1 a write to PHY page 770, register 17, and emi3412=1 one to
 * an EMI address. Many registers are preloaded with set bits, so that a write which spoils a
 * neighbouring field shows up.
 */
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_fixture.h"

namespace {

using BENCH = DOVRA_CHIPSET_BENCH;

constexpr uint32_t kEmi = DOVRA_MODEL_DEBUG_WINDOW;

TEST(DovraChipsetLink, SetsUpEachPhyInItsWay) {
    const struct {
        uint16_t device;
        const char* settings;
        uint8_t mdix;
        const char* writes;
    } cases[] = {
        {kQxv8, "phy=0x00154200", 0, "28=C0 4=DE1 0=3300"},
        {kQxv8, "phy=0x00154200", 1, "28=0 4=DE1 0=3300"},
        {kZwb, "", 0, "22=8C00 18=400 9=200 4=DE1 9=200 0=1340 769.27=680"},
        {kZwb2, "phy=0x01515820", 0, "4=DE1 9=200 0=1340 769.27=680"},
        {kDmk, "", 2, "22=C00 18=200 9=200 4=DE1 9=200 0=1340 769.27=680"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device, c.settings);
        bench.Hw->phy.mdix_mode = c.mdix;
        bench.Hw->fc.pause_time = 0x680;
        bench.Hw->fc.refresh_time = 0x340;
        bench.Hw->fc.requested_mode = dovra_fc_from_nvm;
        // Starts with speed and duplex both forced. The 0x40 expected below shows that set-up
        // lifts both and sets link-up.
        bench.Set(0x0, 0x1800);
        // Presets the forced-crossover bit. Automatic mode adds its own bit and gives C0, while
        // the straight mode clears both and gives 0.
        bench.SetPhy({{0, 28, 0x40}});
        EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        EXPECT_EQ(bench.Hw->fc.current_mode, dovra_fc_full);
        EXPECT_EQ(bench.Register(0x0), 0x40u);
        EXPECT_EQ(bench.Register(0x170), 0x680u);
        // The threshold is written only for a PYM PHY, so the kQxv8 rows keep 0.
        EXPECT_EQ(bench.Register(0x5F40), c.device == kQxv8 ? 0u : 0x340u);
        // The kDmk set-up takes its own route, which does not touch the interconnect.
        EXPECT_EQ(bench.Interconnect(4), c.device == kDmk ? 0 : 0xFFFF);
        EXPECT_EQ(bench.Interconnect(9), c.device == kDmk ? 0 : 0x3F);
    }
}

TEST(DovraChipsetLink, TunesMacAndPhyForEachSpeed) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t speed;
        bool full;
        const char* registers;
        const char* phy;
    } cases[] = {
        {kQxv10, "", 1000, true, "", ""},
        {kZwb, "", 0, false, "", "770.19=4100"},
        {kZwb, "", 100, false, "", "770.19=100 770.16=9001"},
        {kZwb, "phy=0x004DD202", 1000, true, "", "770.19=100 776.16=404 776.16=400 770.16=8001"},
        {kZwb2, "", 10, false, "w410=CFF w24=B", "emi3412=0 770.16=9001"},
        {kZwb2, "", 100, true, "w410=C08", "emi3412=1 770.17=1 770.16=8001"},
        {kDmk, "", 100, true, "w410=C08 w24=F", "emiB20C=1 772.28=FBE8 772.20=0"},
        {kK468, "", 0, false, "w24=F w10=200", ""},
        {kK468, "", 10, true, "w410=C08 w24=F w10=200",
         "emiB20C=1 772.28=FBE8 770.18=F2FF 772.20=0"},
        {kK468, "", 100, false, "w410=C08 w24=F w10=0",
         "emiB20C=1 772.28=FBE8 770.18=C5FF 772.20=0"},
        {kK468, "", 100, true, "w410=C08 w24=F w10=200", "emiB20C=1 772.28=FBE8 772.20=0"},
        {kK468, "phy=0x01515826", 10, true, "w410=C08 w24=F w10=200",
         "emiB20C=1 772.28=FBE8 772.20=0"},
        {kK468, "", 1000, true, "w410=C08 w24=F w10=300",
         "emiB20C=1 772.28=F8FA 770.17=4201 772.20=0"},
        {kRqk, "", 100, true, "w410=C0C w24=F w10=80000300",
         "emiB20C=1 772.28=FBE8 776.20=C023 772.20=0"},
        {kRqk, "", 1000, true, "w410=C08 w24=F w10=80000300",
         "emiB20C=1 772.28=F8FA 770.17=4201 776.20=8063 772.20=0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device, c.settings);
        bench.SetPartner(c.speed, c.full);
        // The gap field covers the low ten bits, so the expected values keep C00: 0xFF gives CFF,
        // 8 gives C08 and 0x0C gives C0C.
        bench.Set(0x410, 0xFFF);
        bench.Set(0x24, 0xC);
        bench.Set(0x10, 0x300);
        // Only kRqk copies this bit into register 0x10, which is where the 80000300 in its rows
        // comes from.
        bench.Set(0xF18, 1u << 31);
        bench.SetPhy({{770, 16, 0xF001},
                      {770, 17, 0x4001},
                      {770, 18, 0xFFFF},
                      {772, 28, 0xFFFF},
                      {776, 20, 0x805F}});
        EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0x410, 0x24, 0x10}).Text(), c.registers);
        EXPECT_EQ(bench.PhyWrites(), c.phy);
        // Without a link the flag has to stay set, or the next check would not look again.
        EXPECT_EQ(bench.Hw->mac.get_link_status, c.speed == 0);
    }
}

TEST(DovraChipsetLink, TheCheckReportsItsFailures) {
    // Sets the flag anew for each run, since a check that sees a link clears it. Both ends offer
    // EEE at both speeds, so that the commands which follow an agreement are among those made to
    // fail.
    const auto check = [](BENCH& bench) {
        bench.SetPhy({{kEmi, 0x8001, 6}, {kEmi, 0x8002, 6}});
        bench.Hw->mac.get_link_status = true;
        return dovra_check_for_link(bench.Hw);
    };
    // The first read of the link state only clears its latch.
    for (const uint16_t device : {kZwb, kZwb2, kRqk})
        DovraFailEachChipsetPhyCommand(device, "", check, {1});

    BENCH bench(kDmk);
    // At a forced speed the first check does the link work, clears the flag and then refuses. The
    // second one returns before it touches a register, hence the empty log.
    bench.Hw->mac.autoneg = false;
    EXPECT_EQ(check(bench), DOVRA_FAIL_CONFIG);
    MachineClearLog();
    EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(LOG_VIEW().Rows.empty());
}

TEST(DovraChipsetK1, IsOffAtGigabitAndElseAsTheNvmSays) {
    const struct {
        const char* settings;
        uint32_t speed;
        uint8_t nvm_word;
        uint16_t k1;
    } cases[] = {{"", 1000, 1, 0},
                 {"", 100, 1, 2},
                 {"", 0, 1, 2},
                 {"", 100, 0, 0},
                 {"phy=0x004DD202", 1000, 1, 0},
                 {"phy=0x004DD202", 100, 1, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(kZwb, c.settings);
        // The flash is addressed in bytes, so word 0x1B starts at twice that index. It is set
        // before the reset, and the last two digits of the rows show its effect: K1 is bit 1, so 2
        // means on.
        DovraModelChipsetFlash(bench.Device)[2 * 0x1B] = c.nvm_word;
        ASSERT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        bench.SetPartner(c.speed, true);
        bench.Set(0x0, 0x240);
        MachineClearLog();
        EXPECT_EQ(dovra_k1_gig_workaround_pym(bench.Hw, c.speed != 0), DOVRA_SUCCESS);
        // The speed pulse is expected in every row, even where K1 ends up off.
        EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x18}).Text(), "w0=840 w18=8000 w0=240 w18=0");
        EXPECT_EQ(bench.Interconnect(7), c.k1);
    }
    BENCH bench(kK468);
    ASSERT_EQ(dovra_write_vlsk_reg(bench.Hw, 7, 3), DOVRA_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(dovra_k1_fix_zwb_dmk(bench.Hw, true), DOVRA_SUCCESS);
    // The first write asks for interconnect register 7. The next ones clear K1 in it, change
    // register 0x10 while K1 is off, and put the 3 back.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x34, 0x10}).Text(),
              "w34=270000 w34=70001 w10=100 w34=70003");
}

TEST(DovraChipsetEee, IdlesAtTheSpeedsThatBothEndsOffer) {
    const struct {
        uint16_t device;
        uint16_t own;
        uint16_t partner;
        bool full;
        const char* writes;
        uint16_t saved;
    } cases[] = {
        {kDmk, 6, 6, true, "772.20=6001", 6},
        {kDmk, 6, 6, false, "772.20=4001", 4},
        {kDmk, 2, 4, true, "772.20=1", 4},
        {kZwb2, 6, 2, true, "emi4412=3 772.20=2001", 2},
        {kZwb, 6, 6, true, "", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        // In both PHYs the partner's ability lies right behind the own advertisement, so one base
        // address serves for the two presets.
        const uint32_t first = c.device == kDmk ? 0x8001 : 0x040E;
        bench.SetPartner(100, c.full);
        bench.SetPhy({{kEmi, first, c.own},
                      {kEmi, first + 1, c.partner},
                      {kEmi, 0x4412, 7},
                      {772, 20, 0x6001}});
        EXPECT_EQ(dovra_set_eee_zwblan(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        // At half duplex the saved 6 loses its 100 Mb/s bit and becomes 4. The kZwb row has a PHY
        // without EEE here, so nothing is written or saved.
        EXPECT_EQ(bench.Hw->dev_spec.qxv8lan.eee_partner_ability, c.saved);
    }
}

TEST(DovraChipsetLatency, ReportsWhatTheBufferAndThePlatformAllow) {
    const struct {
        bool link;
        uint32_t buffer_kb;
        uint32_t frame;
        uint32_t longest;
        const char* writes;  // empty: refused
    } cases[] = {
        {true, 26, 1522, 0x1003'0000, "wF8=C8B988B9 wF4=E3 wF0=1003"},
        {true, 26, 1522, 0x0001'0846, "wF8=C8468846 wF4=F2 wF0=1003"},
        {true, 2, 1522, 0x1003'1003, "wF8=C0008000 wF4=E0 wF0=1003"},
        {false, 26, 0, 0x1003'1003, "wF8=40000000 wF4=E0 wF0=1003"},
        {true, 26, 0, 0x1003'1003, ""},
        {true, 40, 1522, 0x0801'0801, ""},
    };
    // Shared by the rows, so each one sets again the registers that the row before has changed.
    BENCH bench(kDmk);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Set(0x1000, 0x0006'0000 | c.buffer_kb);
        // The mark fills the low five bits only, so a mark of 3 reads E3 and one of 18 reads F2.
        bench.Set(0xF4, 0xFF);
        bench.Set(0xF0, 0x2);
        bench.Hw->mac.max_frame_size = c.frame;
        MachinePokeConfig(bench.Device, 0xA8, 4, c.longest);
        // A refused row must leave no write at all. The last one is refused because its limit of
        // 1024 ns leaves the mark at 40, beyond the 31 that the field can hold.
        MachineClearLog();
        EXPECT_EQ(dovra_platform_pm_zwb_dmk(bench.Hw, c.link),
                  *c.writes ? DOVRA_SUCCESS : DOVRA_FAIL_CONFIG);
        EXPECT_EQ(LOG_VIEW().Writes().Text(), c.writes);
    }
    bench.Set(0xF0, 0xFFFF'1001);
    // Bit 20 lies outside the interval and must be ignored. The remaining 1000 units make 256
    // microseconds, which is the 0x0100 in the upper half.
    EXPECT_EQ(dovra_set_obff_timer(bench.Hw, 0x10'0000 | 1000), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0xF0), 0x0100'1001u);
}

}  // namespace
