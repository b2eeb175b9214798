/*
 * Runs the V345's MAC operations against a modelled device and compares the registers, PHY writes
 * and sideband values that they leave behind. A fixture opens two ports of one board. A test
 * presets registers or makes an access fail, calls the general lorvex_ functions and then checks
 * the log of writes, often including its order. Model state carries over from step to step within
 * a test, so a later expectation can rest on an earlier call.
 */
#include "module3/hardware/v345/lorvex_V345_mac.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

TEST(LorvexV345Mac, SparesALinkThatIsUpAndWakesTheExternalPhy) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_T1);
    auto& registers = LorvexModelPhy(ports.Device).Registers;
    registers[MachinePhyPlace(1, 0xCC02)] = 2;
    registers[MachinePhyPlace(30, 0xC479)] = 0x8001;
    ModelForceBits(ports.Device, 0x4240, ~0u, 0x1'0001);
    ports.Hw->reset_without_link_check = false;
    ports.Hw->mac.reset_flags = 1;
    EXPECT_EQ(lorvex_reset_hw(ports.Hw), 0);
    // Bit 26 is the reset used while the link is up. The reset test in lorvex_V345_test.cpp sees
    // bit 3 instead, as 0xC.
    EXPECT_EQ(LoggedWritesTo(0), (std::vector<uint32_t>{4, 0x400'0004, 0x400'0000}));
    EXPECT_EQ(LOG_VIEW().Writes().At({0x4240}).Dwords().back(), 1u);
    EXPECT_EQ(registers[MachinePhyPlace(30, 0xC479)], 1);

    // The failing MDIO cycle ends the reset early: the 4 is written, but no reset bit follows it.
    LorvexModelFailMdioCycle(ports.Device, 1);
    MachineClearLog();
    EXPECT_EQ(lorvex_reset_hw(ports.Hw), -3);
    EXPECT_EQ(LoggedWritesTo(0), std::vector<uint32_t>{4});

    // Holding bit 3 at 1 makes the reset look as if it never finishes, hence -15.
    ModelForceBits(ports.Device, 0, 0x8, 0x8);
    EXPECT_EQ(lorvex_reset_hw(ports.Hw), -15);
}

TEST(LorvexV345Mac, LeavesHeadroomInEveryBufferWhenCoalescing) {
    LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
    ModelSetRegister(ports.Device, 0x2400, 0x80FF'FFFF);
    // No settings have been given yet, so this amounts to switching off: bit 31 goes and the other
    // bits stay.
    EXPECT_EQ(lorvex_dmac_config(ports.Hw), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x2400, 0x00FF'FFFF}}));

    ModelSetRegister(ports.Device, 0x4268, 9728u << 16);
    ModelSetRegister(ports.Device, 0x3C00, 300 << 10);
    ModelSetRegister(ports.Device, 0x3C04, 20 << 10);
    ModelSetRegister(ports.Device, 0x3C08, 200 << 10);
    ModelSetRegister(ports.Device, 0x3308, 0xFFF);
    // The last value is the number of buffers in use. With 2, the third buffer gets no threshold:
    // its low nine bits are cleared, which turns 0xFFF into 0xE00.
    ports.Hw->mac.dmac = {1000, true, 0x80, 3, 2};
    EXPECT_EQ(lorvex_dmac_config(ports.Hw), 0);
    EXPECT_EQ(ModelRegister(ports.Device, 0x2400), 0x9008'0018u);
    // A threshold is the buffer's size in KB less a headroom that depends on the speed, but at
    // least the largest frame in whole KB. At 0x80 the headroom is 85, so 300 gives 215, while 20
    // is too small and gets 9728 / 1024 = 9. At 0x20 it is 9, which gives 291 and 11, and at the
    // two slower speeds it is 1.
    for (const auto& [speed, first, second] :
         {std::tuple{0x80u, 215u, 9u}, {0x20, 291, 11}, {0x8, 299, 19}, {0x2, 299, 19}}) {
        ports.Hw->mac.dmac.link_speed = speed;
        MachineClearLog();
        EXPECT_EQ(lorvex_dmac_update_tcs(ports.Hw), 0);
        // Coalescing must be off while the thresholds change, so bit 31 is cleared first and set
        // again last.
        EXPECT_EQ(LOG_VIEW().Writes().At({0x2400, 0x3300, 0x3304, 0x3308}).Dwords(),
                  (std::vector<uint32_t>{0x1008'0018, first, second, 0xE00, 0x9008'0018}));
    }
}

TEST(LorvexV345Mac, SwitchesEnergyEfficientEthernetInPhyAndMac) {
    {
        LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
        lorvex_hw* hw = ports.Start();
        EXPECT_EQ(lorvex_setup_eee(hw, true), 0);
        // The PHY write of the disabling is lost to this failure, yet the call succeeds and the
        // MAC's register is still cleared.
        LorvexModelFailMdioCycle(ports.Device, 1);
        EXPECT_EQ(lorvex_setup_eee(hw, false), 0);
        EXPECT_EQ(LorvexModelPhy(ports.Device).Writes,
                  (std::vector<MACHINE_PHY_WRITE>{{7, 0x3C, 0xE}}));
        EXPECT_EQ(LoggedWritesTo(0x43A0), (std::vector<uint32_t>{0x3'0000, 0}));
    }
    LORVEX_PORTS ports(VEK_DEVICE_V345X_K3);
    // The fuses read as revision 0 here, which has no energy-efficient Ethernet. The call succeeds
    // without writing. The 0x40 below makes it revision 1.
    EXPECT_EQ(lorvex_setup_eee(ports.SecondHw, true), 0);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    ModelSetRegister(ports.Device, 0x11158, 0x40);
    LorvexModelSetSideband(ports.Device, 0x820C, 0x8001);
    EXPECT_EQ(lorvex_setup_eee(ports.SecondHw, true), 0);
    EXPECT_EQ(LorvexModelSideband(ports.Device, 0x820C), 0x0500'0001u);
    // The PHY side comes before the MAC, so a failure there leaves 0x43A0 as it was and the call
    // can simply be repeated.
    LorvexModelFailSidebandAccess(ports.SecondDevice, 2);
    EXPECT_EQ(lorvex_setup_eee(ports.SecondHw, false), -3);
    EXPECT_EQ(ModelRegister(ports.SecondDevice, 0x43A0), 0x3'0000u);
    EXPECT_EQ(lorvex_setup_eee(ports.SecondHw, false), 0);
    EXPECT_EQ(LorvexModelSideband(ports.Device, 0x820C), 0x8001u);
}

TEST(LorvexV345Mac, SetsTheGuardsOfOnePoolOrFunction) {
    LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
    ModelSetRegister(ports.Device, 0x50B0, 0x3);
    // Pool 64 is one past the last and writes nothing. Pool 63 is bit 31 of the high word, and
    // switching off pool 1 turns the low word's 3 into 1.
    lorvex_set_source_address_pruning(ports.Hw, true, 64);
    lorvex_set_source_address_pruning(ports.Hw, true, 63);
    lorvex_set_source_address_pruning(ports.Hw, false, 1);
    // Eight functions share a register: 9 falls in the second, at 0x8204, as bit 16 + 1, which is
    // 0x20000.
    lorvex_set_ethertype_anti_spoofing(ports.Hw, true, 9);
    lorvex_enable_mdd(ports.Hw);
    lorvex_disable_mdd(ports.Hw);
    EXPECT_EQ(LOG_VIEW().Writes().Text(),
              "w50B0=3 w50B4=80000000 w50B0=1 w50B4=80000000 w8204=20000 w4A80=60 w2F00=30000000 "
              "w4A80=0 w2F00=0");
}

TEST(LorvexV345Mac, FindsAndRestoresMisbehavingFunctions) {
    // Queue 37 of the transmitter and queue 127 of the receiver are blocked.
    for (const auto& [layout, first, last] :
         {std::tuple{10u, 9u, 31u}, {13, 9, 31}, {12, 4, 15}, {8, 18, 63}}) {
        LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
        // The layout decides how many queues a function owns: four for 10 and 13, eight for 12,
        // two for 8. Queue 37 thus belongs to function 9, 4 or 18, and queue 127 to function 31,
        // 15 or 63.
        ModelSetRegister(ports.Device, 0x5818, 0x10 | layout);
        ModelSetRegister(ports.Device, 0x8134, 1u << 5);
        ModelSetRegister(ports.Device, 0x2FBC, 1u << 31);
        const auto events = [&] {
            // Bit 0 is set beforehand to show that events are added to the bitmap and do not
            // replace it.
            uint32_t bitmap[2] = {1, 0};
            lorvex_mdd_event(ports.Hw, bitmap);
            return uint64_t{bitmap[1]} << 32 | bitmap[0];
        };
        // Restoring a neighbour that is not blocked must leave both events standing.
        lorvex_restore_mdd_vf(ports.Hw, first + 1);
        EXPECT_EQ(events(), 1 | 1ull << first | 1ull << last);
        lorvex_restore_mdd_vf(ports.Hw, first);
        EXPECT_EQ(events(), 1 | 1ull << last);
        lorvex_restore_mdd_vf(ports.Hw, last);
        EXPECT_EQ(events(), 1u);
    }
}

TEST(LorvexV345Mac, StopsItsOwnReceiverWithOrWithoutTheFirmware) {
    using enum LORVEX_MODEL_FIRMWARE;
    for (const auto firmware : {WORKING, REFUSING, SILENT}) {
        LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
        LorvexModelSetFirmware(ports.Device, firmware);
        // The receiver is not running yet, so there is nothing to stop and nothing is written.
        lorvex_disable_rx(ports.SecondHw);
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

        ports.SecondHw->bus = {};  // as after the opening
        ModelSetRegister(ports.Device, 0x3000, 1);
        ModelSetRegister(ports.SecondDevice, 0x3000, 3);
        ModelSetRegister(ports.SecondDevice, 0x8220, 1);
        lorvex_disable_rx(ports.SecondHw);
        EXPECT_EQ(ModelRegister(ports.Device, 0x3000), 1u);
        EXPECT_EQ(ModelRegister(ports.SecondDevice, 0x3000), 2u);
        // Working firmware clears the enable bit itself. If it refuses or stays silent, the driver
        // does so with one write of its own.
        EXPECT_EQ(LoggedWritesTo(0x3000).size(), firmware == WORKING ? 0u : 1u);
        lorvex_enable_rx(ports.SecondHw);
        // Stopping the receiver also clears bit 0 of 0x8220, and enabling it again puts the bit
        // back.
        EXPECT_EQ(LoggedWritesTo(0x8220), (std::vector<uint32_t>{0, 1}));
    }
}

}  // namespace
