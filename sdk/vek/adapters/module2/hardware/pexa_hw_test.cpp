/*
 * Drives the controller's hardware code against a modelled adapter. Each test opens a bench,
 * forces or sets registers or EEPROM words, calls pexa functions and compares the pexa_hw fields,
 * the model's registers or the ordered log of accesses. Several clear the log after the set-up, so
 * that only the call under test is counted.
 */
#include "module2/hardware/pexa_hw.h"

#include <gtest/gtest.h>

#include "module2/hardware/pexa_eeprom.h"
#include "module2/v12x_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(PexaInit, KnowsTheOpticsAndTheBus) {
    struct {
        const char* settings;
        uint32_t status;
        pexa_phy_type optics;
        uint32_t type, speed, width;
    } const cases[] = {
        {"device=0x6000", 0x0000, pexa_phy_PKR4400, 1, 1, 1},
        {"device=0x6001", 0x1800, pexa_phy_unknown, 1, 2, 2},
        {"device=0x6002", 0x2800, pexa_phy_PKR2200, 2, 2, 1},
        {"device=0x6002 optics=TAVRA", 0x6000, pexa_phy_W705, 2, 3, 1},
        {"device=0x6003", 0xF000, pexa_phy_W814, 2, 5, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        V12X_BENCH bench(c.settings);
        // Only bits 15 to 11 are forced, so the link bit stays the model's own and link_up can
        // still be true. With PCI-X on, the speed field counts from 2: 0x6000 holds 1 and gives 3,
        // 0xF000 holds 3 and gives 5.
        ModelForceBits(bench.Device, 0x10, 0xF800, c.status);
        pexa_hw* hw = PexaOf(bench.Handle);
        ASSERT_TRUE(pexa_init_hw(hw));
        EXPECT_EQ(std::tuple(hw->phy_type, hw->bus_type, hw->bus_speed, hw->bus_width),
                  std::tuple(c.optics, c.type, c.speed, c.width));
        EXPECT_TRUE(hw->link_up);
    }
}

TEST(PexaLink, IsResetEightTimesAndPolled1800Times) {
    V12X_BENCH bench;
    // Holding the aligned bit at 0 keeps the link down, so the call runs through all its retries.
    ModelForceBits(bench.Device, 0x720, 0x1000, 0);
    MachineClearLog();
    const uint64_t start = MachineTime();
    pexa_check_for_link(PexaOf(bench.Handle));
    EXPECT_FALSE(PexaOf(bench.Handle)->link_up);
    // 0x4'0008 is the link reset, bit 3, with LED_OFF, bit 18, kept set.
    EXPECT_EQ(LoggedWritesTo(0), std::vector<uint32_t>(8, 0x4'0008));
    // A poll is a wait of 13 microseconds and two reads; the other accesses are 18.
    EXPECT_EQ(MachineTime() - start, 1800u * 15 + 18);
}

TEST(PexaLink, IsBadAfterMoreThan250NewFaults) {
    V12X_BENCH bench;
    pexa_hw* hw = PexaOf(bench.Handle);
    ASSERT_TRUE(pexa_init_hw(hw));
    // The limit holds for each counter alone: 250 and 250 pass though they add up to 500, while
    // 251 remote faults are enough. The last row shows that a counter falling back to 0 is no
    // fault and that an earlier bad answer does not stick.
    for (const auto& [local, remote, bad] :
         {std::tuple{250, 250, false}, {501, 0, true}, {0, 251, true}, {0, 0, false}}) {
        ModelSetRegister(bench.Device, 0x2190, local);
        ModelSetRegister(bench.Device, 0x2188, remote);
        EXPECT_EQ(pexa_check_for_bad_link(hw), bad);
    }
}

TEST(PexaFlowControl, WritesWaterMarksOnlyWhenPauseFramesAreSent) {
    V12X_BENCH bench;
    pexa_hw* hw = PexaOf(bench.Handle);
    hw->fc_high_water = 0x300;
    hw->fc_low_water = 0x200;
    hw->fc_send_xon = true;
    MachineClearLog();
    // Type 2 comes first, so the zeros logged after it show that type 1 leaves no old mark behind.
    for (const uint32_t type : {2, 1}) {
        hw->fc_type = type;
        pexa_setup_fc(hw);
    }
    EXPECT_EQ(LOG_VIEW().Writes().At({0x108, 0x110, 0x640}).Dwords(),
              (std::vector<uint32_t>{0x8000'0200, 0x300, 0, 0}));
}

TEST(PexaMulticast, FillsTwoSlotsAndHashesTheRest) {
    V12X_BENCH bench;
    pexa_hw* hw = PexaOf(bench.Handle);
    const uint8_t list[] = {1, 0, 0x5E, 0, 0, 1, 9,    1, 0,    0x5E,
                            0, 0, 2,    9, 1, 0, 0x5E, 0, 0xA5, 0x3C};
    // The hash comes from the last two bytes, 0xA5 and 0x3C. Type 0 gives 0xA5 >> 4 | 0x3C << 4 =
    // 0x3CA; type 3 keeps the low 12 bits of 0x3CA5; the unknown type 4 gives 0.
    const uint32_t hashes[] = {0x3CA, 0x794, 0xF29, 0xCA5, 0};
    for (uint32_t type = 0; type < 5; ++type) {
        hw->mc_filter_type = type;
        pexa_mc_addr_list_update(hw, list, 3, 1);
        EXPECT_EQ(ModelRegister(bench.Device, 0x200 + hashes[type] / 32 * 4),
                  1u << hashes[type] % 32);
    }
    // The bit of the first pass is gone, so an update replaces the table and does not add to it.
    EXPECT_EQ(ModelRegister(bench.Device, 0x200 + hashes[0] / 32 * 4), 0u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x188), 0x005E'0001u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x194), 0x8000'0200u);
}

TEST(PexaStop, SwitchesOffResetsAndMasksAgain) {
    V12X_BENCH bench("device=0x6001");
    pexa_hw* hw = PexaOf(bench.Handle);
    ASSERT_TRUE(pexa_init_hw(hw));
    MachineClearLog();
    EXPECT_FALSE(pexa_adapter_stop(hw));
    // The second stop must add nothing to the log: the order below holds one sequence only, ending
    // with the cause register read to clear it.
    EXPECT_FALSE(pexa_adapter_stop(hw));
    EXPECT_EQ(LoggedOrder({0, 0x80, 0x98, 0x100, 0x600}), "w98 r100 w100 r600 w600 w0 r0 w98 r80");
}

TEST(PexaEepromCopy, IsReadOnceAndAgainAfterAWrite) {
    V12X_BENCH bench;
    pexa_hw* hw = PexaOf(bench.Handle);
    V12xModelSetWord(bench.Device, 9, 0x1122);
    EXPECT_EQ(pexa_get_ee_words_8_and_9(hw), 0x1122'0000u);
    V12xModelSetWord(bench.Device, 34, 0x3344);
    // Still 0, because the words were copied at the first call and the model was changed behind
    // that copy.
    EXPECT_EQ(pexa_get_ee_word_34_high(hw), 0);
    ASSERT_EQ(pexa_ee_write_word(hw, 3, 7), VEK_SUCCESS);
    EXPECT_FALSE(pexa_ee_checksum_valid(hw));
    // The write dropped the copy, and with a wrong checksum a word answers 0 although the part
    // holds 7.
    EXPECT_EQ(pexa_get_ee_word_3(hw), 0);
    ASSERT_EQ(pexa_ee_store_checksum(hw), VEK_SUCCESS);
    EXPECT_EQ(pexa_get_ee_word_3(hw), 7);
    EXPECT_EQ(pexa_get_ee_word_34_high(hw), 0x33);
    EXPECT_EQ(pexa_ee_cached_word(hw, 64), 0);
}

}  // namespace
