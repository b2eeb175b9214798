#include <gtest/gtest.h>

#include <array>

#include "module0/hardware/dovra_family_fixture.h"
#include "module0/hardware/k301/dovra_K301_phy.h"
#include "module0/hardware/k301/dovra_K301_workarounds.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr char kK301[] = "device=0x4240";
constexpr char kK301b[] = "device=0x4280";
constexpr char kK307[] = "device=0x42C0";
constexpr char kK307b[] = "device=0x4300";

struct K301 : DOVRA_FAMILY_BENCH {
    using DOVRA_FAMILY_BENCH::DOVRA_FAMILY_BENCH;
    void SetReadings(std::array<uint16_t, 4> readings) {
        for (uint32_t i = 0; i < 4; ++i) SetPhy(0x1072 + (0x100 << i), readings[i] << 7);
    }
    dovra_dev_spec_K301& Spec = Hw->dev_spec.K301;
};

TEST(DovraK301, FindsTheKindAndSizeOfItsEeprom) {
    const struct {
        const char* settings;
        uint32_t override;
        dovra_status status;
        std::array<uint32_t, 3> type_words_bits;
    } cases[] = {
        {"words=64", 0, DOVRA_SUCCESS, {2, 64, 8}},
        {"words=256", 0, DOVRA_SUCCESS, {2, 256, 8}},
        {"words=4096", 0, DOVRA_SUCCESS, {2, 4096, 16}},
        {"hold=nvm", 2, DOVRA_FAIL_NVM, {2, 64, 16}},
        {"words=4096 hold=nvm", 1, DOVRA_FAIL_NVM, {2, 64, 8}},
        {"nvm=microwire words=256", 0, DOVRA_SUCCESS, {3, 256, 8}},
        {"words=64", 4, DOVRA_SUCCESS, {3, 64, 6}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_BENCH bench(std::string(kK301) + " " + c.settings);
        dovra_nvm_info& nvm = bench.Hw->nvm;
        nvm.override = c.override;
        EXPECT_EQ(dovra_setup_init_funcs(bench.Hw, true), c.status);
        EXPECT_EQ((std::array<uint32_t, 3>{nvm.type, nvm.word_size, nvm.address_bits}),
                  c.type_words_bits);
    }
}

TEST(DovraK301, NvmSurvives) { ExpectNvmSurvives("device=0x4240 nvm=microwire"); }

TEST(DovraK301, TheFirstRevisionsResetTheirPhyAndRunTheScript) {
    const std::string script =
        "2F5B=3 0=140 1F95=1 1F71=BD21 1F79=18 1F30=1600 1F31=14 1F32=161C 1F94=3 1F96=3F 2010=8 "
        "0=3300 2F5B=0";
    const struct {
        const char* settings;
        std::vector<uint32_t> mapped_control;
        std::string phy_writes;
    } cases[] = {
        {kK301, {0x8000'0000}, script},
        {kK301b, {}, ""},
        {"device=0x4280 ports=0", {0x0400'0000}, ""},
        {kK307, {0x8000'0000, 0x0400'0000}, script + " 20DC=0 20DE=2"},
        {kK307b, {0x0400'0000}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K301 bench(c.settings);
        dovra_init_script_state_K301(bench.Hw, true);
        bench.Set(0x38, 0x8100);
        bench.Set(0x5820, 0x2001);
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0x0}).Dwords(), c.mapped_control);
        EXPECT_EQ(bench.PhyWrites(), c.phy_writes);
        EXPECT_EQ(bench.Register(0x38), 0u);
        EXPECT_EQ(bench.Register(0x5820), 1u);
        EXPECT_EQ(bench.Register(0xE00), c.phy_writes.empty() ? 0 : 0x0700'0300u);

        EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(),
                  c.phy_writes.empty() ? "2F5B=3 0=140 1F73=99 0=3300 2F5B=0" : c.phy_writes);
    }
}

TEST(DovraK301, TheK307TrimsOnlyFusesThatItHasRead) {
    const struct {
        uint16_t spare;
        uint16_t fuses;
        uint32_t failing_command;
        const char* last_writes;
    } cases[] = {
        {0, 0xA85F, 0, "2F5B=9000 20DC=A7C0 20DE=2"},
        {0, 0xA84F, 0, "2F5B=9000 20DC=A340 20DE=2"},
        {0, 0xA83F, 0, "2F5B=9000 20DC=A830 20DE=2"},
        {0, 0x0070, 0, "2F5B=9000 20DC=FE0 20DE=2"},
        {0x100, 0xA85F, 0, "2F5B=9000"},
        {0, 0xA85F, 28, "2F5B=9000"},
        {0, 0xA85F, 30, "2F5B=9000"},
    };
    K301 bench(kK307);
    dovra_init_script_state_K301(bench.Hw, true);
    bench.SetPhy(0x2F5B, 0x9000);
    for (const auto& c : cases) {
        bench.SetPhy(0x20D1, c.spare);
        bench.SetPhy(0x20D0, c.fuses);
        DovraModelFailPhyCommand(bench.Device, c.failing_command);
        EXPECT_EQ(dovra_phy_init_script_K301(bench.Hw), DOVRA_SUCCESS);
        const std::string writes = bench.PhyWrites();
        EXPECT_TRUE(writes.ends_with(c.last_writes)) << &c - cases << ": " << writes;
    }
}

TEST(DovraK301, EstimatesTheCableFromFourReadings) {
    using LENGTHS = std::array<uint16_t, 3>;
    const std::pair<std::array<uint16_t, 4>, LENGTHS> cases[] = {
        {{10, 20, 30, 40}, {15, 25, 35}},
        {{1, 23, 23, 23}, {0, 10, 20}},
        {{1, 66, 66, 66}, {60, 70, 80}},
        {{2, 66, 66, 66}, {40, 50, 60}},
        {{126, 126, 126, 126}, {110, 120, 130}},
        {{10, 10, 10, 127}, {}},
        {{0, 10, 10, 10}, {}},
    };
    K301 bench(kK301);
    dovra_phy_info& phy = bench.Hw->phy;
    for (const auto& [readings, lengths] : cases) {
        phy.cable_length_min = phy.cable_length = phy.cable_length_max = 0;
        bench.SetReadings(readings);
        EXPECT_EQ(dovra_get_cable_length(bench.Hw), lengths[2] ? DOVRA_SUCCESS : DOVRA_FAIL_PHY);
        EXPECT_EQ((LENGTHS{phy.cable_length_min, phy.cable_length, phy.cable_length_max}), lengths);
    }
}

TEST(DovraK301, TunesThePhyToTheCableWhileTheLinkIsUp) {
    const struct {
        const char* settings;
        uint16_t reading;
        uint16_t idle_errors;  // at each read
        bool gigabit;
        const char* up;
        const char* down;
    } cases[] = {
        {kK301b, 56, 9, true, "1171=3FFF 1271=0 1471=0 1871=0",
         "2F5B=3 0=140 1171=BFFF 1271=8000 1471=8000 1871=8000 0=3300 2F5B=0"},
        {kK301, 56, 9, true, "", ""},
        {kK301b, 55, 1, true, "1F35=69", "2F5B=3 0=140 1F35=2A 0=3300 2F5B=0"},
        {kK301b, 55, 0, true, "", ""},
        {kK301b, 56, 9, false, "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K301 bench(c.settings);
        ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
        bench.SetReadings({c.reading, c.reading, c.reading, c.reading});
        bench.SetPhy(10, c.idle_errors);
        bench.SetPhy(0x1171, 0xFFFF);
        bench.PhyWrites();
        for (const char* writes : {c.up, ""}) {
            EXPECT_EQ(bench.Connect({.Gigabit = c.gigabit}), DOVRA_SUCCESS);
            EXPECT_EQ(bench.PhyWrites(), writes);
        }
        for (const char* writes : {c.down, ""}) {
            EXPECT_EQ(bench.Connect({.Present = false}), DOVRA_SUCCESS);
            EXPECT_EQ(bench.PhyWrites(), writes);
        }
    }
}

TEST(DovraK301, AFewIdleErrorsProlongTheWatch) {
    K301 bench(kK301b);
    static uint32_t reads, errors;
    static auto read_phy = bench.Hw->phy.ops.read_reg;
    bench.Hw->phy.ops.read_reg = [](dovra_hw* hw, uint32_t reg, uint16_t* value) {
        const dovra_status status = read_phy(hw, reg, value);
        if (reg == 10) *value |= ++reads == 1 ? 0xFF : reads == 21 ? errors : 0;
        return status;
    };
    for (const auto [late_errors, all_reads, state] :
         {std::array{0u, 21u, 0u}, {5, 101, 0}, {6, 21, 1}}) {
        reads = 0, errors = late_errors;
        EXPECT_EQ(dovra_config_dsp_after_link_change_K301(bench.Hw, true), DOVRA_SUCCESS);
        EXPECT_EQ(reads, all_reads);
        EXPECT_EQ(bench.Spec.ffe_state, state);
    }
}

TEST(DovraK301, AFailedRetuningLeavesThePhyNegotiating) {
    for (const bool dsp : {true, false}) {
        K301 bench(kK301b);
        uint32_t& state = dsp ? bench.Spec.dsp_state : bench.Spec.ffe_state;
        const uint32_t active = dsp ? 2 : 1;
        const uint32_t commands = dsp ? 24 : 10;
        const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n); };
        const uint32_t runs = FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
            bench.SetPhy(0, 0x1140);
            bench.SetPhy(0x2F5B, 0x9000);
            state = active;
            step.Arm();
            step.ExpectReported(dovra_config_dsp_after_link_change_K301(bench.Hw, false) ==
                                DOVRA_SUCCESS);
            EXPECT_EQ(state, step.Disarm() ? active : active - 1);
            // Only the two writes that undo can fail to undo; the second has a page select.
            EXPECT_EQ((bench.Phy(0) & 0x1000) == 0, step.Number == commands - 2);
            EXPECT_EQ(bench.Phy(0x2F5B) != 0x9000,
                      step.Number == commands - 1 || step.Number == commands);
        });
        EXPECT_EQ(runs, commands);
    }
}

TEST(DovraK301, BelievesThePartnerAboutDuplexAfterADownshift) {
    const struct {
        bool downshifted;
        uint16_t expansion;
        uint16_t abilities;
        uint32_t speed_bits;
        uint16_t duplex;
    } cases[] = {
        {false, 0, 0xA1, 0x40, 2}, {true, 0, 0x1E1, 0x40, 1}, {true, 1, 0x1A1, 0x40, 2},
        {true, 1, 0xE1, 0x40, 1},  {true, 1, 0x61, 0, 2},     {true, 1, 0x1A1, 0, 1},
    };
    K301 bench(kK301);
    for (const auto& c : cases) {
        bench.Hw->phy.speed_downshifted = c.downshifted;
        bench.SetPhy(6, c.expansion);
        DovraModelSetCopperPartner(bench.Device, {.Abilities = c.abilities});
        ModelForceBits(bench.Device, 0x8, 0xC1, c.speed_bits | 1);
        uint16_t speed = 0, duplex = 0;
        EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex), DOVRA_SUCCESS);
        EXPECT_EQ(duplex, c.duplex) << &c - cases;
    }
}

TEST(DovraK301, SharesRegister20BetweenLedsAndLowPower) {
    K301 bench(kK307b);
    bench.SetPhy(20, 0x21);
    bench.SetPhy(16, 0x80);
    bench.Hw->mac.ledctl_mode1 = 0xF;
    bench.Hw->mac.ledctl_default = 0x2;
    EXPECT_EQ(dovra_setup_led(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_cleanup_led(bench.Hw), DOVRA_SUCCESS);
    DovraModelFailPhyCommand(bench.Device, 2);
    EXPECT_EQ(dovra_setup_led(bench.Hw), DOVRA_FAIL_PHY);
    EXPECT_EQ(LoggedWritesTo(0xE00), (std::vector<uint32_t>{0xF, 0x2}));
    EXPECT_EQ(bench.PhyWrites(), "14=1 14=21");

    for (const uint16_t advertised : {0x0C, 0x0F}) {
        bench.Hw->phy.autoneg_advertised = advertised;
        EXPECT_EQ(dovra_set_d3_lplu_state(bench.Hw, true), DOVRA_SUCCESS);
    }
    bench.Hw->phy.smart_speed_mode = 1;
    EXPECT_EQ(dovra_set_d3_lplu_state(bench.Hw, false), DOVRA_SUCCESS);
    EXPECT_EQ(bench.PhyWrites(), "14=31 10=0 14=21 10=80");

    for (const uint32_t smbus : {1, 0}) {
        bench.Set(0x5820, smbus);
        dovra_power_down_phy(bench.Hw);
        EXPECT_EQ(bench.PhyWrites(), smbus ? "" : "0=1940");
    }
}

TEST(DovraK301, TheK307RewindsItsFifoOnlyWhenItIsEmpty) {
    K301 bench(kK307);
    ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);  // 30 KB to receive, 10 to transmit
    dovra_update_tx_fifo_head_K307(bench.Hw, 10'176);
    bench.Set(0x400, 0xA);
    bench.Set(0x3818, 1);
    EXPECT_EQ(dovra_fifo_workaround_K307(bench.Hw, 1008), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_fifo_workaround_K307(bench.Hw, 1009), DOVRA_FAIL_FIFO);
    dovra_update_tx_fifo_head_K307(bench.Hw, 32);  // to the very end
    EXPECT_EQ(dovra_fifo_workaround_K307(bench.Hw, 992), DOVRA_SUCCESS);
    bench.Set(0x3818, 0);

    MachineClearLog();
    for (const uint32_t pointer : {0x3810, 0x3418, 0x3420}) {
        bench.Set(pointer, 1);
        EXPECT_EQ(dovra_fifo_workaround_K307(bench.Hw, 993), DOVRA_FAIL_FIFO);
        bench.Set(pointer, 0);
    }
    EXPECT_EQ(dovra_fifo_workaround_K307(bench.Hw, 993), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "w400=8 w3418=F00 w3410=F00 w3428=F00 w3420=F00 w400=A");
    dovra_update_tx_fifo_head_K307(bench.Hw, 10'241);
    EXPECT_EQ(bench.Spec.tx_fifo_head, 32u);
}

TEST(DovraK301, TogglesTheTtlRegisterAfterADetectionFault) {
    K301 bench(kK301);
    const auto check = [&](int times) {
        while (times-- > 0) EXPECT_EQ(dovra_ovq_ttl_workaround_K307(bench.Hw), DOVRA_SUCCESS);
        return bench.PhyWrites();
    };
    DovraModelSetCopperPartner(bench.Device, {.Present = false});
    bench.SetPhy(6, 0x10);
    EXPECT_EQ(check(1), "");
    dovra_set_ttl_workaround_state_K301(bench.Hw, true);
    EXPECT_EQ(check(2), "1F33=2 1F33=0");
    bench.SetPhy(6, 0);
    EXPECT_EQ(check(12), "1F33=2 1F33=0 1F33=2 1F33=0 1F33=2 1F33=0 1F33=2 1F33=0 1F33=0");
    bench.SetPhy(6, 0x10);
    EXPECT_EQ(check(1), "1F33=2");
    DovraModelSetCopperPartner(bench.Device, {});
    EXPECT_EQ(check(2), "1F33=0");
}

}  // namespace
