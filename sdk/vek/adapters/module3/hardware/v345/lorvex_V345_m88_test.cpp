/*
 * Compares the exact sequence of MDIO writes that a reset and a link set-up produce on a modelled
 * PHY. The tests cover both supported models, a PHY with every power-down bit set, and a failure
 * at each MDIO cycle in turn. After a failure the PHY must be on page 0 and the token released.
 */
#include "module3/hardware/v345/lorvex_V345_m88.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

using WRITES = std::vector<MACHINE_PHY_WRITE>;  // page, register, value

TEST(LorvexM88, PlaysItsResetScriptAndAdvertisesAllSpeeds) {
    // Nine writes of the script, then five of the link set-up. The visit to page 2 finds the MAC
    // interface awake and returns without a reset. Bit 0 of 0x0141 was already in the register.
    const WRITES script = {
        {0, 22, 1},     {1, 0, 0x8140}, {0, 22, 18},     {18, 20, 0x8001}, {0, 22, 1},
        {1, 0, 0x9140}, {0, 22, 0},     {0, 16, 0x3360}, {0, 0, 0x9340},   {0, 22, 2},
        {0, 22, 0},     {0, 9, 0x0200}, {0, 4, 0x0141},  {0, 0, 0x1340},
    };
    for (auto [device, expected] :
         {std::pair{VEK_DEVICE_V345A_T2, WRITES{{0, 22, 0}, {0, 0, 0x9140}}},
          {VEK_DEVICE_V345A_T3, WRITES{{0, 22, 0}}}}) {
        LORVEX_PORTS ports(device);
        EXPECT_EQ(lorvex_reset_hw(ports.Hw), 0);
        expected.insert(expected.end(), script.begin(), script.end());
        EXPECT_EQ(LorvexModelPhy(ports.Device).Writes, expected);

        // Raises the veto: both calls must succeed without adding a write.
        ModelSetRegister(ports.Device, 0x42D0, 1);
        EXPECT_EQ(lorvex_reset_phy(ports.Hw), 0);
        EXPECT_EQ(lorvex_setup_phy_link(ports.Hw), 0);
        EXPECT_EQ(LorvexModelPhy(ports.Device).Writes, expected);
    }
}

TEST(LorvexM88, WakesEverythingThatSleeps) {
    LORVEX_PORTS ports(VEK_DEVICE_V345A_T2);
    lorvex_hw* hw = ports.Start();
    MACHINE_MDIO_PHY& phy = LorvexModelPhy(ports.Device);
    // Each value has its power-down bit set; the extra bit 0 in the two registers 16 must survive
    // the waking.
    phy.Registers[0] = 0x0800;
    phy.Registers[16] = 0x0005;
    phy.Registers[MachinePhyPlace(2, 16)] = 0x0009;
    LorvexModelSetFarEnd(ports.Device, {.Speeds = {10, 100}});
    EXPECT_EQ(lorvex_setup_phy_link_speed(hw, 0x2, false), 0);
    EXPECT_EQ(phy.Writes, (WRITES{{0, 0, 0},
                                  {0, 16, 1},
                                  {0, 22, 2},
                                  {2, 16, 1},
                                  {0, 22, 0},
                                  {0, 0, 0x8000},
                                  {0, 0, 0x1000},
                                  {0, 9, 0},
                                  {0, 4, 0x0041},
                                  {0, 0, 0x1200}}));
    uint32_t speed = 0;
    bool link_up = false;
    EXPECT_EQ(lorvex_check_link(hw, &speed, &link_up, false), 0);
    EXPECT_EQ(std::pair(speed, link_up), std::pair(0x2u, true));
}

TEST(LorvexM88, IsLeftOnItsFirstPageAfterEveryFailure) {
    LORVEX_PORTS ports(VEK_DEVICE_V345A_T3);
    lorvex_hw* hw = ports.Start();
    // Cycles whose failure is not reported: 1 selects page 0 ahead of the script, and 18, 20 and
    // 22 are the ALWAYS writes of the two advertisements and the restart. Adding an access to
    // either sequence shifts these numbers.
    FailEachStep({.PassedOver = {1, 18, 20, 22},
                  .Switch = [&](uint32_t n) { return LorvexModelFailMdioCycle(ports.Device, n); }},
                 [&](FAILING_STEP& step) {
                     step.Arm();
                     step.ExpectReported(lorvex_reset_phy(hw) == 0);
                     EXPECT_EQ(LorvexModelPhy(ports.Device).Registers[22], 0);
                     EXPECT_FALSE(LorvexModelHoldsToken(ports.Device));
                 });
}

}  // namespace
