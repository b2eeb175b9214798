#include "module0/hardware/k365/dovra_K365_phy.h"

#include <gtest/gtest.h>

#include "module0/hardware/k365/dovra_K365_eee.h"
#include "module0/hardware/k365/dovra_K365_fixture.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"

namespace {

constexpr const char* kWithM88E1512 = "device=0x4746";
constexpr const char* kWithM88E1543 = "device=0x4782";
constexpr const char* kK461WithM88E1512 = "device=0x47C7 phy=0x01410DD0 phy_bus=mdio phy_address=2";

uint16_t SelectedPage(K365_BENCH& bench) {
    return DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22);
}

TEST(DovraK365Phy, IsSoughtOnI2cWithTheModulePowered) {
    K365_BENCH bench("device=0x4708 phy_address=5");
    bench.Set(0x18, 0x280'0080);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_get_phy_id_K365(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Hw->phy.addr, 5u);
    EXPECT_EQ(trace.Count("was unreadable\n"), 3u);  // address 1 is the module's second memory
    EXPECT_TRUE(trace.Has("dovra_get_phy_id_K365: Vendor ID 0x00000141 read at address 5\n"));
    EXPECT_EQ(bench.Register(0x18), 0x280'0080u);

    DovraModelSetPhyRegister(bench.Device, 0, 2, 0x0151);
    EXPECT_EQ(dovra_get_phy_id_K365(bench.Hw), DOVRA_FAIL_PHY);
    EXPECT_EQ(bench.Hw->phy.addr, 0u);
    EXPECT_EQ(bench.Register(0x18), 0x280'0080u);

    MachineClearLog();
    uint16_t value = 0;
    EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 256, &value), DOVRA_FAIL_PARAM);
    EXPECT_EQ(dovra_write_phy_reg(bench.Hw, 256, 0), DOVRA_FAIL_PARAM);
    EXPECT_TRUE(LOG_VIEW().Rows.empty());
}

TEST(DovraK365Phy, TheStartUpScriptsReachTheirPagesAndStopAtAFailure) {
    const std::string errata =
        "255.17=214B 255.16=2144 255.17=C28 255.16=2146 255.17=B233 255.16=214D ";
    const struct {
        const char* settings;
        dovra_status (*run)(dovra_hw*);
        std::string writes;
    } cases[] = {
        {kWithM88E1512, dovra_phy_hw_reset,
         "27=8084 0=9140 " + errata + "255.17=CC0C 255.16=2159 251.7=D 18.20=8001 0=9140"},
        {kK461WithM88E1512, dovra_initialize_M88E1512_phy,
         errata + "255.17=CC0C 255.16=2159 251.7=D 18.20=8001 0=9140"},
        {kWithM88E1543, dovra_initialize_M88E1543_phy,
         errata + "255.17=DC0C 255.16=2159 251.7=C00D 18.20=8001 1.0=9140 0=9140"},
        {kWithM88E1543, dovra_phy_hw_reset, "27=8084 0=9140"},
    };
    for (const auto& c : cases) {
        K365_BENCH bench(c.settings);
        FailEachStep(bench.FailingPhyCommands(), [&](FAILING_STEP& step) {
            MachineClearLog();
            step.Arm();
            step.ExpectReported(c.run(bench.Hw) == DOVRA_SUCCESS);
            const std::string writes = DovraPhyWrites(bench.Device);
            EXPECT_EQ(SelectedPage(bench), 0);
            if (step.Disarm()) {
                EXPECT_LE(LoggedWritesTo(0x20).size(), step.Number + 1);
            } else {
                EXPECT_EQ(writes, c.writes);
            }
        });
    }
}

TEST(DovraK365Phy, AResetWaitsForItsOwnPortAndRunsTheScriptOnlyWithoutAnNvm) {
    K365_BENCH bench("device=0x46C0");
    EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(DovraPhyWrites(bench.Device), "");
    ModelForceBits(bench.Device, 0x10, 0x100, 0);
    ModelForceBits(bench.Device, 0x1010, 0x3C'0000, 0x14'0000);
    for (const uint16_t port : {0, 1, 2, 3, 4}) {
        bench.Hw->bus.func = port;
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(trace.Has("dovra_get_cfg_done_K365: MNG configuration cycle"), port % 2 == 1);
        EXPECT_TRUE(trace.Has("Running OVQ 3 PHY init script"));
    }
}

TEST(DovraK365Phy, AK330IsToldAfterEachResetHowItsPhyIsWired) {
    const std::string port = "device=0x4700 link=sgmii phy=0x01410CC0 phy_address=4";
    K365_BENCH bench(port, "adapter 0:3:0.2 dovra " + port + "\n");
    dovra_hw* third = bench.AttachHw("0:3:0.2");
    ASSERT_EQ(dovra_setup_init_funcs(third, true), DOVRA_SUCCESS);
    DovraModelSetEepromWord(bench.Device, 0x24, 0x8);
    DovraModelSetEepromWord(bench.Device, 0xE4, 0x4);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_reset_hw(third), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0xE04), 0x4080'0000u);
    EXPECT_EQ(ModelRegister(MachineDevice("0:3:0.2"), 0xE04), 0x8080'0000u);

    DovraModelFailEepromStep(bench.Device, 1);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_reset_hw(third), DOVRA_SUCCESS);
    EXPECT_TRUE(trace.Has("dovra_reset_hw_K330: Could not reset MDICNFG based on EEPROM\n"));
}

TEST(DovraK365Phy, LowPowerLinkUpExcludesSmartSpeed) {
    const struct {
        bool d3, active;
        uint32_t smart_speed;
        uint16_t advertised;
        uint32_t before, after;
    } cases[] = {
        {false, true, 1, 0x20, 0x21, 0x22}, {false, false, 0, 0, 0x7, 0x5},
        {false, false, 1, 0, 0x2, 0x1},     {false, false, 2, 0, 0x7, 0x4},
        {true, true, 1, 0x2F, 0x3, 0x6},    {true, true, 0, 0x0F, 0x1, 0x4},
        {true, true, 0, 0x03, 0x1, 0x4},    {true, true, 2, 0x20, 0x1, 0x1},
        {true, false, 1, 0x20, 0x6, 0x3},
    };
    for (const std::string device : {"device=0x4700", "device=0x47C0", "device=0x46C0"}) {
        K365_BENCH bench(device);
        const bool in_phy = bench.Hw->mac.type == dovra_K366;
        for (const auto& c : cases) {
            SCOPED_TRACE(device + " " + std::to_string(&c - cases));
            bench.Hw->phy.smart_speed_mode = c.smart_speed;
            bench.Hw->phy.autoneg_advertised = c.advertised;
            bench.Set(0xE14, c.before);
            DovraModelSetPhyRegister(bench.Device, 0, 25, c.before & ~1);
            DovraModelSetPhyRegister(bench.Device, 0, 16, (c.before & 1) << 7);
            EXPECT_EQ(
                (c.d3 ? dovra_set_d3_lplu_state : dovra_set_d0_lplu_state)(bench.Hw, c.active),
                DOVRA_SUCCESS);
            EXPECT_EQ(bench.Register(0xE14), in_phy ? c.before : c.after);
            EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 25) |
                          DovraModelPhyRegister(bench.Device, 0, 16) >> 7,
                      in_phy ? c.after : c.before);
        }
    }
}

TEST(DovraK365Phy, StaysPoweredWhileTheFirmwareNeedsIt) {
    K365_BENCH bench("device=0x4740");
    bench.Set(0x5B54, 2 << 1);  // pass-through
    for (const uint32_t management : {0x2'0000, 0x4'0000, 0}) {
        bench.Set(0x5820, management);
        dovra_power_down_phy(bench.Hw);
        EXPECT_EQ(DovraPhyWrites(bench.Device), management != 0 ? "" : "0=1940");
    }
}

TEST(DovraK365Eee, IsSwitchedInTheMacOfAK475) {
    const struct {
        const char* settings;
        bool disabled, at_1000, at_100;
        uint32_t configuration, control;
    } cases[] = {
        {"device=0x4740", false, true, false, 0x19, 0x7'0001},
        {"device=0x47C0", false, false, true, 0x15, 0x7'0001},
        {"device=0x4740", true, true, true, 0x11, 0x1},
        {"device=0x4745", false, true, false, 0x15, 0x2'0001},
        {"device=0x4700", false, true, false, 0x15, 0x2'0001},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K365_BENCH bench(c.settings);
        bench.Hw->dev_spec.K365.eee_disabled = c.disabled;
        bench.Set(0xE38, 0x15);
        bench.Set(0xE30, 0x2'0001);
        EXPECT_EQ(dovra_set_eee_k475(bench.Hw, c.at_1000, c.at_100), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0xE38), c.configuration);
        EXPECT_EQ(bench.Register(0xE30) & 0x1FFF'FFFF, c.control);  // without the link's state
    }
}

TEST(DovraK365Eee, IsSwitchedAndSeenInThePhyOfAK476) {
    K365_BENCH bench(kWithM88E1543);
    const auto advertised = [&] {
        return DovraModelPhyRegister(bench.Device, DOVRA_MODEL_MMD + 7, 0x3C);
    };
    FailEachStep(bench.FailingPhyCommands(), [&](FAILING_STEP& step) {
        DovraModelSetPhyRegister(bench.Device, DOVRA_MODEL_MMD + 7, 0x3C, 0x12);
        step.Arm();
        step.ExpectReported(dovra_set_eee_k476(bench.Hw, true, false) == DOVRA_SUCCESS);
        EXPECT_EQ(SelectedPage(bench), 0);
        EXPECT_EQ(advertised(), step.Number >= 14 ? 0x14 : 0x12);
    });
    EXPECT_EQ(DovraModelPhyRegister(bench.Device, 18, 0), 1);
    EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 13), 0);
    bench.Hw->dev_spec.K365.eee_disabled = true;
    EXPECT_EQ(dovra_set_eee_k476(bench.Hw, true, true), DOVRA_SUCCESS);
    EXPECT_EQ(advertised(), 0x10);

    for (const uint16_t state : {0x400, 0x300, 0x800}) {
        DovraModelSetPhyRegister(bench.Device, DOVRA_MODEL_MMD + 3, 1, state);
        bool active = state == 0x300;
        EXPECT_EQ(dovra_get_eee_status_k476(bench.Hw, &active), DOVRA_SUCCESS);
        EXPECT_EQ(active, state != 0x300);
    }
}

TEST(DovraK365Eee, AnInternalPhyHasExtendedRegistersInPlaceOfThose) {
    K365_BENCH bench("device=0x4783");
    EXPECT_EQ(dovra_set_eee_k476(bench.Hw, true, true), DOVRA_SUCCESS);
    EXPECT_TRUE(LOG_VIEW().Rows.empty());
    DovraModelSetPhyRegister(bench.Device, DOVRA_MODEL_DEBUG_WINDOW, 0x40F, 0x1234);
    uint16_t value = 0;
    EXPECT_EQ(dovra_read_emi_reg(bench.Hw, 0x40F, &value), DOVRA_SUCCESS);
    EXPECT_EQ(value, 0x1234);
}

}  // namespace
