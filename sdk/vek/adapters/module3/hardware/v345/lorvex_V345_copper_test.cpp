#include "module3/hardware/v345/lorvex_V345_copper.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

using WRITES = std::vector<MACHINE_PHY_WRITE>;

bool IsPoweredDown(MACHINE_DEVICE* device) {
    return LorvexModelPhy(device).Registers[MachinePhyPlace(30, 0)] & 0x800;
}

TEST(LorvexExternalCopper, EnablesItsAlarmsAfterAReset) {
    LORVEX_PORTS ports(VEK_DEVICE_V345A_T1);
    EXPECT_EQ(lorvex_reset_phy(ports.Start()), 0);
    EXPECT_EQ(LorvexModelPhy(ports.Device).Writes, (WRITES{{4, 0, 0x8000},
                                                           {7, 0xD401, 1},
                                                           {30, 0xD400, 0x4010},
                                                           {30, 0xFF01, 0x1004},
                                                           {30, 0xFF00, 1}}));
}

TEST(LorvexExternalCopper, FollowsALinkChangeAndPowersDownWhenHot) {
    constexpr uint32_t kUnchanged = 0x2005'0000;
    struct {
        const char* what;
        uint16_t chip, vendor, global, fault, autoneg, negotiated;
        int status;
        uint32_t link_control;
    } const cases[] = {
        {"no alarm", 0, 0x1004, 0x4000, 0, 0x200, 7, 0, kUnchanged},
        {"another alarm", 1, 0x0001, 0x4000, 0, 0x200, 7, 0, kUnchanged},
        {"too hot", 1, 0x0004, 0x4000, 0, 0x200, 7, -26, kUnchanged},
        {"a fault from heat", 1, 0x0004, 0x10, 0x8007, 0x200, 7, -26, kUnchanged},
        {"another fault, and 10 Gb/s", 1, 0x1004, 0x10, 0x8006, 0x200, 7, 0, 0x5'0400},
        {"1 Gb/s", 1, 0x1000, 0, 0x8007, 0x200, 5, 0, 0x5'0200},
        {"half duplex", 1, 0x1000, 0, 0, 0x200, 6, -13, kUnchanged},
        {"100 Mb/s", 1, 0x1000, 0, 0, 0x200, 3, -13, kUnchanged},
        {"no link alarm", 1, 0x1000, 0, 0, 0, 7, 0, kUnchanged},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORTS ports(VEK_DEVICE_V345X_T2);
        lorvex_hw* hw = ports.Start();
        MACHINE_MDIO_PHY& phy = LorvexModelPhy(ports.Device);
        phy.Registers[MachinePhyPlace(30, 0xFC00)] = c.chip;
        phy.Registers[MachinePhyPlace(30, 0xFC01)] = c.vendor;
        phy.Registers[MachinePhyPlace(30, 0xCC00)] = c.global;
        phy.Registers[MachinePhyPlace(30, 0xC850)] = c.fault;
        phy.Registers[MachinePhyPlace(7, 0xFC00)] = c.autoneg;
        phy.Registers[MachinePhyPlace(7, 0xCC01)] = 1;
        phy.Forced[MachinePhyPlace(7, 0xC800)] = {0xFFFF, c.negotiated};
        EXPECT_EQ(lorvex_handle_link_alarm(hw), c.status);
        EXPECT_EQ(IsPoweredDown(ports.Device), c.status == -26);
        EXPECT_EQ(LorvexModelSideband(ports.Device, 0x420C), c.link_control);
    }
}

TEST(LorvexExternalCopper, HasNoLinkWhenOnlyTheMacSeesOne) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_T1);
    lorvex_hw* hw = ports.Start();
    LorvexModelSetFarEnd(ports.Device, {.Speeds = {}});
    LorvexModelSetLink(ports.Device, 10'000);
    uint32_t speed = 0;
    bool link_up = true;
    EXPECT_EQ(lorvex_check_link(hw, &speed, &link_up, false), 0);
    EXPECT_FALSE(link_up);
    EXPECT_EQ(lorvex_setup_internal_phy_link(hw), 0);
    EXPECT_EQ(LorvexModelInternalPhyRestarts(ports.Device), 0u);

    hw->phy.mgmt_phy_select = 1u << 24;
    EXPECT_EQ(lorvex_setup_link(hw, 0x20, false), 0);
    EXPECT_EQ(lorvex_setup_internal_phy_link(hw), 0);
    EXPECT_EQ(LorvexModelInternalPhyRestarts(ports.Device), 1u);
    EXPECT_EQ(LorvexModelSideband(ports.Device, 0x5054), 0x4800'0000u);
}

TEST(LorvexExternalCopper, KeepsTheSlowestLinkOnlyForTheFirmware) {
    struct {
        const char* what;
        uint16_t word;
        bool passes_through;
        std::set<uint32_t> partner;
        uint32_t speed;  // 0: no link
        bool writes;
    } const cases[] = {
        {"slows down", 0x8, true, {1'000, 10'000}, 0x20, true},
        {"is slow already", 0x8, true, {1'000}, 0x20, false},
        {"the partner is only fast", 0x8, true, {10'000}, 0x80, false},
        {"nobody needs the link", 0x8, false, {1'000}, 0, true},
        // The PHY stays up for firmware that passes traffic through, whatever the word says.
        {"not allowed", 0x0, true, {1'000, 10'000}, 0x80, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORTS ports(VEK_DEVICE_V345X_T1);
        ports.SetWords(0x38, {c.word});
        ModelSetRegister(ports.Device, 0x10148, c.passes_through ? 4 : 0);
        LorvexModelSetFarEnd(ports.Device, {.Speeds = c.partner});
        lorvex_hw* hw = ports.Start();
        hw->phy.advertised_speeds = 0xA0;
        EXPECT_EQ(lorvex_enter_lplu(hw), 0);
        EXPECT_EQ(!LorvexModelPhy(ports.Device).Writes.empty(), c.writes);
        EXPECT_EQ(hw->phy.advertised_speeds, 0xA0u);
        uint32_t speed = 0;
        bool link_up = false;
        EXPECT_EQ(lorvex_check_link(hw, &speed, &link_up, false), 0);
        EXPECT_EQ(speed, c.speed);
    }

    LORVEX_PORTS ports(VEK_DEVICE_V345X_T1);
    for (const auto& [port, word, expected] :
         {std::tuple{0u, 0x100, 0x80u}, {1, 0x100, 0}, {0, 0x40, 0}}) {
        LorvexModelSetFarEnd(port == 0 ? ports.Device : ports.SecondDevice, {.Speeds = {10'000}});
        lorvex_hw* hw = ports.Start(port);
        hw->eeprom.lplu_control_word = word;
        uint32_t speed = 1;
        EXPECT_EQ(lorvex_get_lplu_speed_t_V345em(hw, &speed), 0);
        EXPECT_EQ(speed, expected);
    }
}

TEST(LorvexExternalCopper, LightsTheLedsOfThePhy) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_T1);
    MACHINE_MDIO_PHY& phy = LorvexModelPhy(ports.Device);
    phy.Registers[MachinePhyPlace(30, 0xC432)] = 0x11;
    EXPECT_EQ(lorvex_led_on(ports.Hw, 3), -5);
    EXPECT_EQ(lorvex_led_on(ports.Hw, 2), 0);
    LorvexModelFailMdioCycle(ports.Device, 1);
    EXPECT_EQ(lorvex_led_off(ports.Hw, 2), LORVEX_FAIL_PHY);
    EXPECT_EQ(lorvex_led_off(ports.Hw, 2), 0);
    EXPECT_EQ(phy.Writes, (WRITES{{30, 0xC432, 0x111}, {30, 0xC432, 0x11}}));
}

}  // namespace
