/*
 * Runs the K390 code against a modelled device and checks register contents, logged writes and
 * elapsed time. Failures are brought about by presetting the resource register at 0x5B5C, by
 * forcing register bits, or by making single reads or PHY commands fail. Several checks end with
 * 0x5B5C, to show that a failed routine gave back the bits it took. Taking the list of PHY writes
 * also empties it, so an expected string covers only what came since the last call.
 */
#include <gtest/gtest.h>

#include <array>

#include "module0/hardware/dovra_family_fixture.h"
#include "module0/hardware/k390/dovra_k390_access.h"
#include "module0/hardware/k390/dovra_k390_phy.h"
#include "testing/fail_each_step_fixture.h"

namespace {

struct K390 : DOVRA_FAMILY_BENCH {
    explicit K390(const std::string& others = "")
        : DOVRA_FAMILY_BENCH("device=0x4480 words=64", others) {}
    // Uses the driver's own read, so it takes and releases the MAC CSR resource and adds to the
    // write log. A failed read fails the test and gives 0.
    uint16_t Interconnect(uint32_t reg) {
        uint16_t value = 0;
        EXPECT_EQ(dovra_read_vlsk_reg_k390(Hw, reg, &value), DOVRA_SUCCESS);
        return value;
    }
};

TEST(DovraK390, EachPortWaitsOnlyForItsOwnResources) {
    K390 bench("adapter 0:3:0.1 dovra device=0x4480\n");
    dovra_hw* second = bench.AttachHw("0:3:0.1");
    ASSERT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
    ASSERT_EQ(dovra_setup_init_funcs(second, true), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_phy_hw_reset(second), DOVRA_SUCCESS);
    ASSERT_EQ(dovra_acquire_phy(second), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0x5B5C), 0x6u);
    dovra_release_phy(bench.Hw);
    EXPECT_EQ(bench.Register(0x5B5C), 0x4u);

    // 0xB is NVM, the first port's PHY and MAC CSR (0x1 + 0x2 + 0x8). The same bits 16 places
    // higher must keep the driver out just as well. Fifty attempts in 250 ms come to about 5 ms
    // each.
    for (const uint32_t owners : {0xB, 0xB'0000}) {
        bench.Set(0x5B5C, owners);
        MachineClearLog();
        uint16_t word = 0;
        EXPECT_NEAR(MillisecondsOf([&] {
                        EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 0, &word), DOVRA_FAIL_SWFW_SYNC);
                    }),
                    250, 2);
        EXPECT_EQ(dovra_write_vlsk_reg_k390(bench.Hw, 0, 0), DOVRA_FAIL_SWFW_SYNC);
        EXPECT_EQ(dovra_write_nvm(bench.Hw, 0, 1, &word), DOVRA_FAIL_SWFW_SYNC);
        EXPECT_EQ(LOG_VIEW().Writes().Rows.size(), LoggedWritesTo(0x5B50).size());
        bench.Set(0x38, 0x8100);
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_FAIL_SWFW_SYNC);
        EXPECT_EQ(bench.Register(0x38), 0x8100u);
    }
}

TEST(DovraK390, ALostReadAtTheReleaseTakesNothingFromTheOthers) {
    K390 bench;
    // Loses the reads of the release one after another. Each time the other owner's 0x8 must
    // survive and the port's own 0x2 must go.
    FailEachStep({MACHINE_READ}, [&](FAILING_STEP& step) {
        bench.Set(0x5B5C, 0x8);
        ASSERT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
        step.Arm();
        dovra_release_phy(bench.Hw);
        step.Disarm();
        EXPECT_EQ(bench.Register(0x5B5C), 0x8u);
    });
}

TEST(DovraK390, NoWaitIsEndless) {
    K390 bench;
    ModelForceBits(bench.Device, 0x1010, 0x4'0000, 0);
    EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_FAIL_RESET);
    ModelForceBits(bench.Device, 0x10, 0x200, 0);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_FAIL_RESET);

    ASSERT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
    DovraModelStickSemaphore(bench.Device, true);
    // 650 tries in 33 ms are about 50 microseconds each; then the release gives up and its bit 0x2
    // stays set.
    EXPECT_EQ(MillisecondsOf([&] { dovra_release_phy(bench.Hw); }), 33u);  // 10 times 65 tries
    EXPECT_EQ(bench.Register(0x5B5C), 0x2u);
    EXPECT_EQ(dovra_acquire_mac_csr_k390(bench.Hw), DOVRA_FAIL_SWFW_SYNC);
}

TEST(DovraK390, SelectsPagesAndChecksThemWhereItHasTo) {
    K390 bench;
    // Both offsets lie on page 0xC1. 0x183D is register 29, selected through register 22; 0x183E
    // is register 30, selected through 29. So 0x043D is logged twice, first with the data 7 and
    // then with the page.
    for (const uint32_t offset : {0x183D, 0x183E})
        EXPECT_EQ(dovra_write_phy_reg(bench.Hw, offset, 7), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x20),
              (std::vector<uint32_t>{0x0436'00C1, 0x043D'0007, 0x043D'00C1, 0x043E'0007}));

    // Bits 3 and 2 hold 1 for 0x4 and 3 for 0xC. With 1 the page is not checked; with 3 the read
    // back is one more command, which makes three writes.
    for (const uint16_t mode : {0x4, 0xC}) {
        EXPECT_EQ(dovra_write_vlsk_reg_k390(bench.Hw, 31, mode), DOVRA_SUCCESS);
        ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
        MachineClearLog();
        EXPECT_EQ(dovra_write_phy_reg(bench.Hw, 85, 7), DOVRA_SUCCESS);
        EXPECT_EQ(LoggedWritesTo(0x20).size(), mode == 0x4 ? 2u : 3u);
    }
    bench.PhyWrites();
    // Offset 85 is page 2, register 21. With bit 0 forced on, the page reads back as 3, and the
    // access stops before the data.
    ModelForceBits(bench.Device, 0x20, 0x1, 0x1);  // another page reads back
    EXPECT_EQ(dovra_write_phy_reg(bench.Hw, 85, 7), DOVRA_FAIL_PHY);
    EXPECT_EQ(bench.PhyWrites(), "");
    EXPECT_EQ(bench.Register(0x5B5C), 0u);
}

TEST(DovraK390, NvmSurvivesAndIsCorrected) {
    ExpectNvmSurvives("device=0x4480", 5);
    DOVRA_FAMILY_BENCH bench("device=0x4483 words=32768");
    EXPECT_EQ(bench.Hw->nvm.word_size, 16384);
    // Words 0x19 and 0x1B are corrected: 0x1000 is set in the first and 0x03C0 cleared in the
    // second, in the caller's array too.
    std::array<uint16_t, 5> words = {0, 0, 0xFFFF, 0xFFFF, 0xFFFF};
    EXPECT_EQ(dovra_write_nvm(bench.Hw, 0x18, 5, words.data()), DOVRA_SUCCESS);
    EXPECT_EQ(words, (std::array<uint16_t, 5>{0, 0x1000, 0xFFFF, 0xFC3F, 0xFFFF}));
    EXPECT_EQ(DovraModelEepromWord(bench.Device, 0x1B), 0xFC3F);
}

TEST(DovraK390, ResetsUnderItsPhyResourceAndInitialises) {
    K390 bench;
    ASSERT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    // The PHY resource is held around the second write to register 0. The two rounds of 0x8 fit
    // the separate read and write of dovra_set_vlsk_bits_k390.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x5B5C}).Text(),
              "w0=4 w5B5C=2 w0=4000004 w5B5C=0 w5B5C=8 w5B5C=0 w5B5C=8 w5B5C=0");
    EXPECT_EQ(bench.Interconnect(9), 0x200);

    for (uint32_t offset : {0x18, 0x404, 0x410, 0x3828, 0x3840, 0x3940, 0x5F04, 0x4120})
        bench.Set(offset, 0xFFFF'FFFF);
    bench.Set(0x400, 0x1000'0000);
    bench.SetPhy(26, 0x2001);
    bench.SetPhy(0x1830, 0x801);
    // Crossed wiring gives 0x20 and polarity correction off 0x02, hence 10=22 below.
    bench.Hw->phy.mdix_mode = 2;
    bench.Hw->phy.polarity_correction_off = true;
    DovraModelSetCopperPartner(bench.Device, {.Present = false});
    ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.PhyWrites(),
              "55=17 10=22 0=9140 1A=1 1834=1 1830=1 1852=10 4=1E1 9=200 0=1340");
    const std::pair<uint32_t, uint32_t> registers[] = {
        {0x18, 0xFF3F'DFFF},   {0x400, 0x1100'0000},  {0x404, 0xFFF1'03FF},  {0x410, 0xFFFF'FC08},
        {0x3828, 0xFFC1'FFFF}, {0x3928, 0x0141'0000}, {0x3840, 0x87FF'FFFF}, {0x3940, 0xEFFF'FFFF},
        {0x5008, 0x3'0000},    {0x5F04, 0xFFEF'FFFF}, {0x4120, 0},
    };
    for (const auto& [offset, value] : registers)
        EXPECT_EQ(bench.Register(offset), value) << offset;
    // Registers 9 and 31 keep their earlier bits: 0x200 | 0x3F is 0x23F, and 0x2000 | 0x4 is
    // 0x2004.
    for (const auto& [reg, value] :
         {std::pair{0, 0x808}, {2, 0x10}, {4, 0xFFFF}, {9, 0x23F}, {31, 0x2004}}) {
        EXPECT_EQ(bench.Interconnect(reg), value) << reg;
    }

    bench.Set(0x5B54, 3 << 1);  // the firmware manages the port
    // This skips the wiring, and management mode skips the two idle registers and the power down,
    // which leaves two writes.
    bench.Hw->phy.link_setup_disabled = true;
    EXPECT_EQ(dovra_copper_link_setup_k273_k390(bench.Hw), DOVRA_SUCCESS);
    dovra_power_down_phy(bench.Hw);
    EXPECT_EQ(bench.PhyWrites(), "1A=1 1852=10");
}

TEST(DovraK390, ReportsEveryFailedPhyCommand) {
    K390 bench;
    const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n); };
    for (const auto operation : {dovra_copper_link_setup_k273_k390,
                                 dovra_phy_force_speed_duplex_k390, dovra_cfg_on_link_up_k390}) {
        FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
            step.Arm();
            step.ExpectReported(operation(bench.Hw) == DOVRA_SUCCESS);
            EXPECT_EQ(bench.Register(0x5B5C), 0u);
        });
    }
}

TEST(DovraK390, FitsClockAndInterconnectToAForcedLink) {
    const struct {
        uint8_t mode;
        // Without a partner the DSP reset appears as two writes to 1E, and the call still
        // succeeds.
        bool partner;
        const char* writes;
    } cases[] = {
        {0x1, true, "10=0 0=8000 55=14 1830=800"},
        {0x8, true, "10=0 0=A100 55=15 1830=0"},
        {0x4, false, "10=0 0=A000 1E=C1 1E=0 55=15 1830=800"},
    };
    K390 bench;
    bench.Hw->phy.wait_for_link = true;
    uint16_t speed = 0, duplex = 0;
    for (const auto& c : cases) {
        bench.SetPhy(16, 0x60);
        bench.Hw->mac.forced_speed_duplex = c.mode;
        DovraModelSetCopperPartner(bench.Device, {.Present = c.partner});
        EXPECT_EQ(dovra_phy_force_speed_duplex_k390(bench.Hw), DOVRA_SUCCESS);
        // This call also refits the interconnect, which is where the write to 1830 comes from.
        EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        EXPECT_EQ(bench.Register(0x410), 9u);
        EXPECT_EQ(bench.Interconnect(16), 4);
    }
    // Turns negotiation back on; the link then runs at 1000, and the settings for lower speeds
    // must be undone.
    bench.SetPhy(0, 0x1140);
    DovraModelSetCopperPartner(bench.Device, {});
    EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex), DOVRA_SUCCESS);
    EXPECT_EQ(bench.PhyWrites(), "1830=0");
    EXPECT_EQ(bench.Register(0x410), 8u);
    EXPECT_EQ(bench.Interconnect(16), 0);
}

TEST(DovraK390, ReadsTheCableLength) {
    using LENGTHS = std::array<uint16_t, 3>;
    // 0xFFF8 has its low three bits clear and so means index 0. Index 6 is outside the table, and
    // the lengths from index 5 remain.
    const std::pair<uint16_t, LENGTHS> cases[] = {
        {0xFFF8, {0, 30, 60}}, {4, {150, 165, 180}}, {5, {60, 157, 255}}, {6, {60, 157, 255}}};
    K390 bench;
    const dovra_phy_info& phy = bench.Hw->phy;
    for (const auto& [distance, lengths] : cases) {
        bench.SetPhy(186, distance);
        EXPECT_EQ(dovra_get_cable_length(bench.Hw), distance == 6 ? DOVRA_FAIL_PHY : DOVRA_SUCCESS);
        EXPECT_EQ((LENGTHS{phy.cable_length_min, phy.cable_length, phy.cable_length_max}), lengths);
    }
}

}  // namespace
