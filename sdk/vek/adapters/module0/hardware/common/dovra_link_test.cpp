// Link checks and flow control; the K302's test has those of fiber.
#include "module0/hardware/common/dovra_link.h"

#include <gtest/gtest.h>

#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/common/dovra_eeprom_fixture.h"
#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

struct SERDES : DOVRA_EEPROM_BENCH {
    SERDES() : DOVRA_EEPROM_BENCH("device=0x4349") {
        Hw->phy.media_type = dovra_media_serdes;
        Hw->mac.ops.setup_physical_interface = dovra_setup_fiber_serdes_link_generic;
        Hw->mac.ops.check_for_link = dovra_check_for_serdes_link_generic;
    }
};

// Bit 0 receives, bit 1 sends pause frames.
uint32_t FlowControlOfMac(MACHINE_DEVICE* device) { return ModelRegister(device, 0x0) >> 27 & 3; }

TEST(DovraLink, SetUpOffersTheModeOfTheNvmOrOfTheCaller) {
    const struct {
        dovra_fc_mode requested;
        uint16_t word;
        const char* sent;
        const char* thresholds;
    } cases[] = {
        {dovra_fc_from_nvm, 0xCFFF, "80000020", "0 w2168=0"},
        {dovra_fc_from_nvm, 0x1000, "800001A0", "80000010 w2168=20"},
        {dovra_fc_from_nvm, 0x2000, "80000120", "80000010 w2168=20"},
        {dovra_fc_rx_pause, 0x2000, "800001A0", "0 w2168=0"},
    };
    SERDES bench;
    for (const auto& c : cases) {
        bench.Set(0x0F, {c.word});
        bench.Hw->fc = {0x20, 0x10, 0x680, 0, true, dovra_fc_none, c.requested};
        MachineClearLog();
        EXPECT_EQ(dovra_setup_link_generic(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().At({0x178, 0x28, 0x2C, 0x30, 0x170, 0x2160, 0x2168}).Text(),
                  std::string("w178=") + c.sent +
                      " w30=8808 w2C=100 w28=C28001 w170=680 w2160=" + c.thresholds);
    }
    bench.Hw->fc.requested_mode = dovra_fc_mode{4};
    EXPECT_EQ(dovra_setup_link_generic(bench.Hw), DOVRA_FAIL_CONFIG);
    EXPECT_EQ(dovra_force_mac_fc(bench.Hw), DOVRA_FAIL_CONFIG);

    bench.Hw->phy.ops.check_reset_block = [](dovra_hw*) { return DOVRA_PHY_RESET_BLOCKED; };
    EXPECT_EQ(dovra_setup_link_generic(bench.Hw), DOVRA_SUCCESS);
}

TEST(DovraLink, EachPortOfAK475HasItsOwnDefault) {
    DOVRA_EEPROM_BENCH bench("device=0x4740");
    bench.Hw->bus.func = 2;
    bench.Set(0xCF, {0x2000});
    EXPECT_EQ(dovra_set_default_fc_generic(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Hw->fc.requested_mode, dovra_fc_tx_pause);
    DovraModelFailEepromStep(bench.Device, 1);
    EXPECT_EQ(dovra_set_default_fc_generic(bench.Hw), DOVRA_FAIL_NVM);
    EXPECT_EQ(bench.Hw->fc.requested_mode, dovra_fc_full);
}

TEST(DovraLink, ASerdesFollowsItsPartner) {
    using enum DOVRA_MODEL_PARTNER;
    const struct {
        DOVRA_MODEL_PARTNER partner;
        uint32_t forced_word, forced_status;
        bool has_link;
        const char* message;
    } checks[] = {
        {NEGOTIATING, 0, 0, true, "Link up - autoneg completed successfully.\n"},
        {NEGOTIATING, 0x0800'0000, 0, false, "invalid codewords detected in autoneg.\n"},
        {OUT_OF_SYNC, 0, 2, false, "Link down - no sync.\n"},
        {FORCED, 0, 0, false, ""},
        {FORCED, 0, 0, false, "dovra_check_for_serdes_link_generic: NOT Rx'ing /C/"},
        {GARBLED, 0, 0, false, ""},
        {FORCED, 0, 0, true, "Link up - forced.\n"},
        {GARBLED, 0, 0, true, ""},
        {OUT_OF_SYNC, 0, 2, false, "Link down - force failed.\n"},
        {NEGOTIATING, 0, 0, false, "Link down - autoneg failed\n"},  // has only just begun
        {NEGOTIATING, 0, 0, true, "autoneg completed"},
    };
    SERDES bench;
    ASSERT_EQ(dovra_setup_link_generic(bench.Hw), DOVRA_SUCCESS);
    for (const auto& c : checks) {
        SCOPED_TRACE(&c - checks);
        DovraModelSetPartner(bench.Device, c.partner);
        ModelForceBits(bench.Device, 0x180, c.forced_word, c.forced_word);
        ModelForceBits(bench.Device, 0x8, c.forced_status, c.forced_status);
        MachineDelay(20'000);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Hw->mac.serdes_has_link, c.has_link);
        EXPECT_TRUE(*c.message ? trace.Has(c.message) : trace.Text().empty()) << trace.Text();
    }
}

TEST(DovraFlowControl, EveryPairOfAbilitiesResolves) {
    // By our and the partner's bits: 1 pause, 2 asymmetric.
    const uint32_t modes[4][4] = {{0, 0, 0, 0}, {0, 3, 0, 3}, {0, 0, 0, 2}, {0, 3, 1, 3}};
    SERDES bench;
    bench.Hw->mac.autoneg = true;
    bench.Hw->fc.requested_mode = dovra_fc_full;
    MachineClearLog();
    EXPECT_EQ(dovra_config_fc_after_link_up_generic(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "");
    ModelForceBits(bench.Device, 0x420C, 0x1'0000, 0x1'0000);
    for (uint32_t pair = 0; pair < 16; ++pair) {
        ModelForceBits(bench.Device, 0x4218, 0x180, pair / 4 << 7);
        ModelForceBits(bench.Device, 0x421C, 0x180, pair % 4 << 7);
        EXPECT_EQ(dovra_config_fc_after_link_up_generic(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(FlowControlOfMac(bench.Device), modes[pair / 4][pair % 4]) << pair;
    }
    EXPECT_EQ(ModelRegister(bench.Device, 0x4208) & 0x80, 0x80u);
}

void Negotiate(DOVRA_PHY_BENCH& bench, dovra_fc_mode mode, DOVRA_MODEL_COPPER_PARTNER partner) {
    dovra_hw* hw = bench.Hw;
    hw->phy.media_type = dovra_media_copper;
    hw->phy.autoneg_allowed = hw->phy.autoneg_advertised = 0x2F;
    hw->mac.autoneg = true;
    hw->mac.ops.get_link_up_info = dovra_get_speed_and_duplex_copper_generic;
    hw->fc.requested_mode = hw->fc.current_mode = mode;
    DovraModelSetCopperPartner(bench.Device, partner);
    ASSERT_EQ(dovra_copper_link_autoneg(hw), DOVRA_SUCCESS);
    MachineDelay(5'000'000);
}

TEST(DovraLink, ACopperLinkIsCheckedUntilItIsSeen) {
    const struct {
        dovra_fc_mode requested;
        DOVRA_MODEL_COPPER_PARTNER partner;
        uint32_t speed, duplex, mode;
    } cases[] = {
        {dovra_fc_full, {}, 1000, 2, 3},
        {dovra_fc_rx_pause, {}, 1000, 2, 1},
        {dovra_fc_full, {true, 0x0901, false}, 100, 2, 1},
        {dovra_fc_full, {true, 0x0C21, false}, 10, 1, 0},
    };
    DOVRA_PHY_BENCH bench(DovraPhyKinds().front().Name);
    Negotiate(bench, dovra_fc_full, {.Present = false});
    EXPECT_EQ(dovra_check_for_copper_link_generic(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(bench.Hw->mac.get_link_status);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Negotiate(bench, c.requested, c.partner);
        EXPECT_EQ(dovra_check_for_copper_link_generic(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(FlowControlOfMac(bench.Device), c.mode);
        uint16_t speed = 0, duplex = 0;
        EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex), DOVRA_SUCCESS);
        EXPECT_EQ((std::pair<uint32_t, uint32_t>(speed, duplex)), std::pair(c.speed, c.duplex));
        MachineClearLog();
        EXPECT_EQ(dovra_check_for_copper_link_generic(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Text(), "");
    }

    // The first look at the link and the downshift check may fail unnoticed.
    const FAILURE_PLAN plan = {.PassedOver = {1, 3}, .Switch = [&](uint32_t n) {
                                   return DovraModelFailPhyCommand(bench.Device, n);
                               }};
    FailEachStep(plan, [&](FAILING_STEP& step) {
        bench.Hw->mac.get_link_status = true;
        step.Arm();
        step.ExpectReported(dovra_check_for_copper_link_generic(bench.Hw) == DOVRA_SUCCESS);
    });

    bench.Hw->mac.autoneg = false;
    bench.Hw->mac.get_link_status = true;
    EXPECT_EQ(dovra_check_for_copper_link_generic(bench.Hw), DOVRA_FAIL_CONFIG);
    EXPECT_FALSE(bench.Hw->mac.get_link_status);
}

}  // namespace
