#include "module3/hardware/v129/lorvex_V129_link.h"

#include <gtest/gtest.h>

#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using DWORDS = std::vector<uint32_t>;
using MODULE = LORVEX_MODEL_MODULE;

void Start(lorvex_hw* hw) {
    ASSERT_EQ(lorvex_reset_hw(hw), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_start_hw(hw), LORVEX_SUCCESS);
    MachineClearLog();
}

uint32_t LinkSpeed(lorvex_hw* hw) {
    uint32_t speed = 0;
    bool up = false;
    EXPECT_EQ(lorvex_check_link(hw, &speed, &up, false), LORVEX_SUCCESS);
    return up ? speed : 0;
}

std::string ModeWrites() { return LOG_VIEW().Writes().At({0x10160, 0x42A0, 0x42A8}).Text(); }

TEST(LorvexV129Link, AWriteOfTheModeRestartsThePipelineUnderTheLinkManagersLock) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    const auto write = [&](int status, bool after_read = false) {
        bool locked = false;
        uint32_t value = 0;
        MachineClearLog();
        if (after_read) {
            EXPECT_EQ(lorvex_read_autoneg_control_V129(port.Hw, &locked, &value), 0);
        }
        EXPECT_EQ(lorvex_write_autoneg_control_V129(port.Hw, 0x4000, locked), status);
        return ModeWrites();
    };
    const std::string restart = "w42A0=4000 w42A0=D000 w42A0=5000";
    EXPECT_EQ(write(0, true), restart);
    ModelSetRegister(port.Device, 0x42A8, 0xD002'0000);
    EXPECT_EQ(write(0), "w42A0=4000 w42A8=80020000 w42A0=D000 w42A0=5000");

    port.RunLinkManager();
    EXPECT_EQ(write(0), "w10160=8 " + restart + " w10160=0");
    ModelForceBits(port.Device, 0x42B0, 0xF'0000, 0);
    EXPECT_EQ(write(-15, true), "w10160=8 " + restart + " w10160=0");

    port.FirmwareHolds(0x8);
    EXPECT_EQ(write(-16).find("w42A0"), std::string::npos);
    EXPECT_EQ(lorvex_start_mac_link_V129(port.Hw, false), LORVEX_FAIL_SEMAPHORE);
    port.FirmwareHolds(0);
    port.Veto();
    EXPECT_EQ(write(0, true), "w10160=8 w10160=0");
}

TEST(LorvexV129Link, CapabilitiesFollowBoardModuleAndSavedMode) {
    struct {
        uint32_t control;
        uint32_t speeds;
        bool autoneg;
        uint32_t module_type = 5;
        uint32_t dual_speed_media = 0;
        uint16_t device = VEK_DEVICE_V129_P1;
    } const cases[] = {
        {0xC001'0000, 0x20, false},
        {0xC001'2000, 0x80, false},
        {0xC001'4000, 0x20, true},
        {0xC001'6000, 0x80, false},
        {0x0001'8000, 0x80, true},
        {0x0000'8000, 0, true},
        {0xC000'C000, 0xA0, true},
        {0xC001'A000, 0x28, false},
        {0x4000'E000, 0x28, true},
        {0x6000, 0x20, true, 9},
        {0x6000, 0x20, true, 14},
        {0x6000, 0x80, false, 15},
        {0x6000, 0xA0, true, 5, LORVEX_MEDIA_FIBER},
        {0x4000, 0xA0, false, 5, LORVEX_MEDIA_FIBER_QSFP},
        {0x4000, 0x20, false, 9, LORVEX_MEDIA_FIBER, VEK_DEVICE_V129_B1},
    };
    for (const auto& c : cases) {
        LORVEX_PORT port(c.device);
        lorvex_hw* hw = port.Hw;
        hw->mac.saved_autoneg_control_valid = true;
        hw->mac.saved_autoneg_control = c.control;
        hw->phy.module_type = c.module_type;
        hw->phy.media_type = c.dual_speed_media;
        hw->phy.dual_speed_fiber = c.dual_speed_media != 0;
        std::pair<uint32_t, bool> found;
        EXPECT_EQ(lorvex_get_link_capabilities(hw, &found.first, &found.second), LORVEX_SUCCESS);
        EXPECT_EQ(found, std::pair(c.speeds, c.autoneg)) << "row " << &c - cases;
    }
}

TEST(LorvexV129Link, SetUpChangesTheModeOnlyWhereItCan) {
    constexpr uint32_t kSfi = 0x2'0000;
    struct {
        const char* what;
        uint32_t saved, current, control2, speeds;
        int status;
        uint32_t written;  // 1: nothing
        uint32_t dual_speed_media = 0;
        uint32_t phy_type = 0;
    } const cases[] = {
        {"backplane down", 0xC001'8000, 0xC001'8000, 0, 0x20, 0, 0x4000'8000},
        {"backplane back", 0xC001'8000, 0x4000'8000, 0, 0x80, 0, 0x8001'8000},
        {"KR alone", 0x4001'E000, 0x8000'E000, 0, 0xA8, 0, 0x4001'E000},
        {"as it is", 0xC001'8000, 0xC001'8000, 0, 0xFFF, 0, 1},
        {"no such speed", 0x6000, 0x6000, kSfi, 0x28, -8, 1},
        {"SFI up", 0x6000, 0x4000, kSfi, 0xA0, 0, 0x6000},
        {"no SFI", 0x6000, 0x4000, 0x3'0000, 0x80, 0, 1},
        {"other PMA", 0x6000, 0x0200, kSfi, 0x80, 0, 1},
        {"two speeds", 0x6000, 0x0000, kSfi, 0xA0, 0, 1, LORVEX_MEDIA_FIBER},
        {"SFI down", 0x6000, 0x6000, kSfi, 0x20, 0, 0x4000, LORVEX_MEDIA_FIBER},
        {"QSFP+ down", 0x6000, 0x6000, kSfi, 0x20, 0, 0x0000, LORVEX_MEDIA_FIBER_QSFP, 22},
        {"own QSFP+ down", 0x6000, 0x6000, kSfi, 0x20, 0, 0x4000, LORVEX_MEDIA_FIBER_QSFP, 21},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORT port(VEK_DEVICE_V129_K1);
        lorvex_hw* hw = port.Hw;
        hw->mac.saved_autoneg_control_valid = true;
        hw->mac.saved_autoneg_control = c.saved;
        hw->phy.media_type = c.dual_speed_media;
        hw->phy.dual_speed_fiber = c.dual_speed_media != 0;
        hw->phy.type = c.phy_type;
        ModelSetRegister(port.Device, 0x42A0, c.current);
        ModelSetRegister(port.Device, 0x42A8, c.control2);
        MachineClearLog();
        const uint64_t milliseconds = MillisecondsOf(
            [&] { EXPECT_EQ(lorvex_setup_mac_link_V129(hw, c.speeds, true), c.status); });
        const DWORDS writes = LoggedWritesTo(0x42A0);
        EXPECT_EQ(writes.empty() ? 1 : writes[0], c.written);
        EXPECT_EQ(milliseconds / 50, c.written != 1);
    }
}

TEST(LorvexV129Link, ABackplaneWithoutPartnerIsAwaitedOnlyOnRequest) {
    LORVEX_PORT port(VEK_DEVICE_V129_K1);
    Start(port.Hw);
    LorvexModelSetFarEnd(port.Device, {.Speeds = {}});
    EXPECT_EQ(lorvex_setup_link(port.Hw, 0x20, false), LORVEX_SUCCESS);
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(lorvex_setup_link(port.Hw, 0x80, true), -14); }),
                4558, 5);
    EXPECT_EQ(lorvex_start_mac_link_V129(port.Hw, true), LORVEX_FAIL_AUTONEG);
    EXPECT_EQ(lorvex_start_mac_link_V129(port.Hw, false), LORVEX_SUCCESS);
}

TEST(LorvexV129Link, SmartspeedDropsKrOnlyWhenThatMayHelp) {
    struct {
        const char* what;
        uint32_t control;
        LORVEX_MODEL_FAR_END far_end;
        uint32_t speed;
        bool ends_with_kr;
        uint64_t checks;
    } const cases[] = {
        {"good partner", 0xC001'8000, {}, 0x80, true, 1},
        {"partner without KR", 0x4001'8000, {.FailsOnKr = true}, 0x20, false, 16},
        {"no partner", 0xC001'8000, {.Speeds = {}}, 0, true, 21 + 1},  // two settling times
        {"nothing but KR", 0x0001'8000, {.FailsOnKr = true}, 0, true, 15},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORT port(VEK_DEVICE_V129_K1);
        port.Hw->phy.smartspeed_mode = 1;
        ASSERT_EQ(port.Hw->phy.ops.init(port.Hw), LORVEX_SUCCESS);
        port.Hw->mac.saved_autoneg_control_valid = true;
        port.Hw->mac.saved_autoneg_control = c.control;
        ModelSetRegister(port.Device, 0x42A0, c.control);
        LorvexModelSetFarEnd(port.Device, c.far_end);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(
            MillisecondsOf([&] { EXPECT_EQ(lorvex_setup_link(port.Hw, 0x4A2, false), 0); }) / 100,
            c.checks);
        EXPECT_EQ(LinkSpeed(port.Hw), c.speed);
        EXPECT_EQ((ModelRegister(port.Device, 0x42A0) & 0x1'0000) != 0, c.ends_with_kr);
        EXPECT_EQ(trace.Has("Smartspeed has downgraded"), c.speed == 0x20);
        EXPECT_EQ(port.Hw->phy.advertised_speeds, 0xA0u);
        EXPECT_FALSE(port.Hw->phy.smartspeed_downshift);

        port.RunLinkManager();
        lorvex_init_mac_link_ops_V129(port.Hw);
        EXPECT_EQ(port.Hw->mac.ops.setup_link, lorvex_setup_mac_link_V129);
    }
}

TEST(LorvexV129Link, DualRateOpticsFindASlowPartnerByPinOrByI2c) {
    for (const uint16_t device : {VEK_DEVICE_V129_P1, VEK_DEVICE_V129_F1}) {
        LORVEX_PORT port(device);
        const bool fixed = device == VEK_DEVICE_V129_F1;
        LorvexModelPlugModule(port.Device, MODULE::DUAL_RATE);
        Start(port.Hw);
        for (const uint32_t megabits : {1'000, 10'000}) {
            const bool fast = megabits == 10'000;
            LorvexModelSetFarEnd(port.Device, {.Speeds = {megabits}});
            EXPECT_EQ(lorvex_setup_link(port.Hw, 0xA0, true), LORVEX_SUCCESS);
            EXPECT_EQ(LinkSpeed(port.Hw), fast ? 0x80u : 0x20u);
            EXPECT_EQ(ModelRegister(port.Device, 0x20) & 0x2020, fixed  ? 0
                                                                 : fast ? 0x2020
                                                                        : 0x2000);
            EXPECT_EQ(LorvexModelModulePage(port.Device, 0xA2)[110], fixed && fast ? 0x08 : 0);
        }
        MachineClearLog();
        lorvex_set_rate_select_speed(port.Hw, 0xA0);
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    }
}

TEST(LorvexV129Link, CopperTellsThePhyThenRestartsTheMac) {
    LORVEX_PORT port(VEK_DEVICE_V129_T2);
    Start(port.Hw);
    ModelForceBits(port.Device, 0x42B0, 0xF'0000, 0);  // only the PHY's status counts
    EXPECT_EQ(lorvex_setup_link(port.Hw, 0x08, true), LORVEX_SUCCESS);
    EXPECT_EQ(LinkSpeed(port.Hw), 0x08u);
    EXPECT_TRUE(LOG_VIEW().Writes().Order({0x425C, 0x42A0}).ends_with("w425C w42A0 w42A0"));
}

TEST(LorvexV129Link, TheLaserFlapsOnceAfterAStartAndNeverUnderTheFirmware) {
    const auto laser_writes = [](lorvex_hw* hw, void (*action)(lorvex_hw*)) {
        MachineClearLog();
        action(hw);
        DWORDS writes = LoggedWritesTo(0x20);
        for (uint32_t& pins : writes) pins &= 0x8;
        return writes;
    };
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    Start(port.Hw);
    EXPECT_EQ(laser_writes(port.Hw, lorvex_flap_tx_laser), (DWORDS{0x8, 0}));
    EXPECT_EQ(laser_writes(port.Hw, lorvex_flap_tx_laser), DWORDS{});

    Start(port.Hw);
    port.Veto();
    EXPECT_EQ(laser_writes(port.Hw, lorvex_flap_tx_laser), DWORDS{});
    EXPECT_EQ(laser_writes(port.Hw, lorvex_disable_tx_laser), DWORDS{});
    EXPECT_EQ(laser_writes(port.Hw, lorvex_enable_tx_laser), DWORDS{0});

    port.PassManagementTraffic();
    Start(port.Hw);
    EXPECT_EQ(laser_writes(port.Hw, lorvex_enable_tx_laser), DWORDS{});
}

TEST(LorvexV129Link, TheLinkStopsForD3OnlyIfTheEepromSaysSoAndNobodyNeedsIt) {
    for (const auto& [word, managed, speed] :
         {std::tuple(0x2, false, 0u), {0xFFFD, false, 0x80u}, {0x2, true, 0x80u}}) {
        LORVEX_PORT port(VEK_DEVICE_V129_P1);
        port.SetWords(1, {static_cast<uint16_t>(word)});
        if (managed) port.PassManagementTraffic();
        lorvex_stop_mac_link_on_d3_V129(port.Hw);
        EXPECT_EQ(LinkSpeed(port.Hw), speed);
        EXPECT_EQ(ModelRegister(port.Device, 0x42A8), speed ? 0x2'0000u : 0x5002'0000u);
    }
}

}  // namespace
