#include "module0/hardware/k303/dovra_K303.h"

#include <gtest/gtest.h>

#include <array>
#include <map>

#include "module0/hardware/dovra_family_fixture.h"
#include "module0/hardware/k303/dovra_K303_link.h"
#include "module0/hardware/k303/dovra_K303_tbi.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr char kK303[] = "device=0x4080";
constexpr char kK303Fiber[] = "device=0x4081";
constexpr char kK304[] = "device=0x40C0";
constexpr char kK304Fiber[] = "device=0x40C3";

// What the MAC drove onto the data pin at each rising clock.
uint64_t SentBits() {
    uint64_t bits = 0;
    for (uint32_t control : LoggedWritesTo(0x0)) {
        if ((control & 0x0320'0000) == 0x0320'0000) bits = bits << 1 | (control >> 20 & 1);
    }
    MachineClearLog();
    return bits;
}

TEST(DovraK303, SendsManagementFramesOnPins) {
    DOVRA_FAMILY_BENCH bench(kK303);
    EXPECT_EQ(dovra_write_phy_reg(bench.Hw, 4, 0x1234), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x0).size(), 3u * 64);
    EXPECT_EQ(SentBits(), 0xFFFF'FFFF'5092'1234);
    EXPECT_EQ(bench.PhyWrites(), "4=1234");

    uint16_t value = 0;
    bench.SetPhy(0, 0x8141);
    EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 0, &value), DOVRA_SUCCESS);
    EXPECT_EQ(SentBits(), 0xFFFF'FFFFull << 14 | 0x1820);
    EXPECT_EQ(value, 0x8141);

    EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 32, &value), DOVRA_FAIL_PARAM);
    EXPECT_EQ(dovra_write_phy_reg(bench.Hw, 32, 0), DOVRA_FAIL_PARAM);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(DovraK303, SetUpResetsThePhyUnlessToldAndAcceptsOnlyItsOwn) {
    const struct {
        const char* settings;
        bool disabled;
        bool is_reset;
        dovra_status status;
    } cases[] = {
        {kK303, false, true, DOVRA_SUCCESS},
        {kK303, true, false, DOVRA_SUCCESS},
        {kK304, true, true, DOVRA_SUCCESS},
        {"device=0x4080 phy=0x01410C30", false, true, DOVRA_FAIL_PHY},
        {"device=0x40C0 phy=0x01410C50", false, true, DOVRA_FAIL_PHY},
        {"device=0x4080 phy_address=2", false, true, DOVRA_FAIL_PHY},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_BENCH bench(c.settings);
        DovraModelSetPhyRegister(bench.Device, 0, 4, 0x21);
        dovra_disable_init_phy_K303(bench.Hw, c.disabled);
        EXPECT_EQ(dovra_setup_init_funcs(bench.Hw, true), c.status);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 4) != 0x21, c.is_reset);
    }
}

TEST(DovraK303, OnlyTheK304ResetsThroughItsPortsIfItHasThem) {
    const std::pair<const char*, size_t> cases[] = {
        {kK303, 1}, {kK304, 0}, {"device=0x40C0 ports=0", 1}};
    for (const auto& [settings, mapped_writes] : cases) {
        SCOPED_TRACE(settings);
        DOVRA_FAMILY_BENCH bench(settings);
        bench.Set(0x38, 0x8100);
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x38), 0u);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0x0}).Rows.size(), mapped_writes);
    }
}

TEST(DovraK303, NvmSurvives) {
    ExpectNvmSurvives(kK303);
    ExpectNvmSurvives(kK304);
}

TEST(DovraK303, MacAndBadPacketsFollowTheCopperLink) {
    DOVRA_FAMILY_BENCH bench(kK303);
    DovraModelSetEepromWord(bench.Device, 0x0F, 0x30A5);
    dovra_set_tbi_compatibility_K303(bench.Hw, true);
    bench.Hw->dev_spec.K303.dma_fairness = true;
    ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x18), (std::vector<uint32_t>{0xA00, 0xB00, 0xB10}));

    const struct {
        DOVRA_MODEL_COPPER_PARTNER partner;
        uint32_t control;
        std::vector<uint32_t> receive_control;
    } steps[] = {
        {{}, 0x1A45, {4}},
        {{}, 0x1A45, {}},
        {{.Gigabit = false}, 0x1945, {0}},
        {{.Abilities = 0x21, .Gigabit = false}, 0x1844, {}},
        {{}, 0x1A45, {4}},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        MachineClearLog();
        EXPECT_EQ(bench.Connect(step.partner), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x0) & 0xFFFF, step.control);
        EXPECT_EQ(LoggedWritesTo(0x100), step.receive_control);
    }
    bench.SetPhy(17, 0x4000);  // with the link's own bit: no speed at all
    EXPECT_EQ(dovra_config_mac_to_phy_K303(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0x0) & 0x380, 0u);

    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_FALSE(dovra_tbi_sbp_enabled_K303(bench.Hw));
}

TEST(DovraK303, ALinkForcedTo10GetsThePolarityFix) {
    const std::string fix = "1D=19 1E=FFFF 1D=0 1D=19 1E=FFF0 1E=FF00 1E=0 1D=0";
    for (const uint8_t mode : {0x2, 0x8}) {
        DOVRA_FAMILY_BENCH bench(kK304);
        bench.Hw->mac.autoneg = false;
        bench.Hw->mac.forced_speed_duplex = mode;
        EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites().ends_with(fix), mode == 0x2);

        bench.Set(0xC0, 0x85);
        MachineClearLog();
        EXPECT_EQ(bench.Connect(), DOVRA_FAIL_CONFIG);
        EXPECT_FALSE(bench.Hw->mac.get_link_status);
        EXPECT_EQ(bench.PhyWrites(), mode == 0x2 ? fix : "");
        EXPECT_EQ(LOG_VIEW().Writes().At({0xD8, 0xC8, 0xD0}).Text(),
                  mode == 0x2 ? "wD8=FFFFFFFF wC8=81 wD0=9D" : "");
    }

    DOVRA_FAMILY_BENCH bench(kK304);
    const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n); };
    // The first read of a test for link only clears a latch.
    FailEachStep({.PassedOver = {49}, .Switch = fail}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(dovra_polarity_reversal_fix_K303(bench.Hw) == DOVRA_SUCCESS);
    });
}

TEST(DovraK303, ForcesAFiberLinkOnlyWithASignalAndAfterOneCheck) {
    DOVRA_FAMILY_BENCH bench(kK303Fiber);
    DovraModelSetPartner(bench.Device, DOVRA_MODEL_PARTNER::DARK);
    EXPECT_LT(MillisecondsOf([&] { EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS); }), 100u);
    const std::pair<DOVRA_MODEL_PARTNER, uint32_t> checks[] = {
        {DOVRA_MODEL_PARTNER::DARK, 0},        {DOVRA_MODEL_PARTNER::DARK, 0},
        {DOVRA_MODEL_PARTNER::FORCED, 0},      {DOVRA_MODEL_PARTNER::FORCED, 0x40},
        {DOVRA_MODEL_PARTNER::NEGOTIATING, 0},
    };
    for (const auto& [partner, forced] : checks) {
        DovraModelSetPartner(bench.Device, partner);
        EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x0) & 0x40, forced);
        EXPECT_EQ(bench.Register(0x178) >> 31, forced == 0);
    }
    EXPECT_TRUE(bench.Hw->mac.serdes_has_link);
}

TEST(DovraK303, KeepsTheNeighbourOfAnOddVlanEntryAndKnowsItsLed) {
    const std::pair<const char*, uint32_t> cases[] = {
        {kK303, 0x44'0000}, {kK304, 0x40'0000}, {kK304Fiber, 0x44'0000}};
    for (const auto& [settings, lit] : cases) {
        SCOPED_TRACE(settings);
        DOVRA_FAMILY_BENCH bench(settings);
        dovra_write_vfta(bench.Hw, 4, 0x44);
        dovra_write_vfta(bench.Hw, 5, 0x55);
        EXPECT_EQ(bench.Register(0x5610), 0x44u);
        EXPECT_EQ(bench.Register(0x5614), 0x55u);
        EXPECT_EQ(dovra_led_on(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x0) & 0x44'0000, lit);
        EXPECT_EQ(dovra_led_off(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x0) & 0x44'0000, lit ^ 0x4'0000);
    }
}

TEST(DovraK303, BooksATbiFrameAsAGoodOneAByteShorter) {
    const struct {
        uint32_t length;
        std::array<uint8_t, 2> destination;
        std::map<uint32_t, int> changes;
    } cases[] = {
        {65, {0xFF, 0xFF}, {{20, 1}, {21, -1}, {27, 1}}},
        {66, {0xFF, 0x00}, {{28, 1}}},
        {128, {0x02, 0xFF}, {{21, 1}, {22, -1}}},
        {256, {}, {{22, 1}, {23, -1}}},
        {512, {}, {{23, 1}, {24, -1}}},
        {1024, {}, {{24, 1}, {25, -1}}},
        {1523, {}, {{25, 1}, {35, -1}}},
    };
    dovra_hw hw = {};
    hw.mac.type = dovra_K303;
    EXPECT_EQ(dovra_set_tbi_sbp_K303(&hw, true), 0u);
    dovra_set_tbi_compatibility_K303(&hw, true);
    EXPECT_EQ(dovra_set_tbi_sbp_K303(&hw, true), 3u);
    for (const auto& c : cases) {
        std::vector<uint64_t> counters(36, 9), expected = counters;
        dovra_tbi_fix_statistics_K303(&hw, counters.data(), c.length, c.destination.data(), 1522);
        expected[0] = 8, expected[26] = 10, expected[30] += c.length - 1;
        for (const auto& [counter, change] : c.changes) expected[counter] += change;
        EXPECT_EQ(counters, expected) << c.length;
    }

    hw.mac.type = dovra_K304;
    EXPECT_EQ(dovra_set_tbi_sbp_K303(&hw, true), 1u);
    dovra_tbi_fix_statistics_K303(&hw, nullptr, 65, nullptr, 1522);
}

}  // namespace
