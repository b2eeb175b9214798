/*
 * Takes modelled boards of several device IDs through start, link setup and reset, and checks what
 * the driver concludes about each of them. The tests are tables with one row for a board, run in a
 * loop with a fresh fixture, so that no board inherits state from another. The last test instead
 * follows the PHY address from the board's settings into the PHY's fields.
 */
#include "module3/hardware/v345/lorvex_V345.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

// The speed reached is the highest bit that is both wanted and among the capabilities. Wanting
// 0xA0 where 0x80 is offered gives 0x80, and 0x0A out of 0x2A gives 0x8. The KR link of V345A_K1
// is the exception: it stays at 0x80 although 0x20 is wanted.
TEST(LorvexV345, TakesBothPortsOfEveryBoardToALink) {
    struct {
        uint16_t device;
        uint32_t media, phy_type, layer, capabilities, wanted, speed;
    } const cases[] = {
        {VEK_DEVICE_V344_T1, 5, 3, 0x7, 0xA8, 0x28, 0x20},
        {VEK_DEVICE_V345_T1, 5, 3, 0x7, 0xCA8, 0x408, 0x400},
        {VEK_DEVICE_V345X_K1, 6, 4, 0xA00, 0xA0, 0x20, 0x20},
        {VEK_DEVICE_V345X_K2, 6, 5, 0x280, 0x4A0, 0x400, 0x400},
        {VEK_DEVICE_V345X_K3, 6, 4, 0xA00, 0xA0, 0xA0, 0x80},
        {VEK_DEVICE_V345X_P1, 1, 12, 0x8, 0x80, 0xA0, 0x80},
        {VEK_DEVICE_V345X_T1, 5, 6, 0x3, 0xA0, 0x20, 0x20},
        {VEK_DEVICE_V345X_T2, 5, 6, 0x3, 0xA0, 0xA0, 0x80},
        {VEK_DEVICE_V345A_K1, 6, 4, 0xA00, 0xA0, 0x20, 0x80},  // its KR link is left alone
        {VEK_DEVICE_V345A_G1, 6, 25, 0, 0x20, 0x20, 0x20},
        {VEK_DEVICE_V345A_P1, 1, 12, 0x8, 0x80, 0x80, 0x80},
        {VEK_DEVICE_V345A_P2, 1, 12, 0x8, 0x80, 0x80, 0x80},
        {VEK_DEVICE_V345A_F1, 1, 12, 0x8, 0x80, 0x80, 0x80},
        {VEK_DEVICE_V345A_T1, 5, 6, 0x3, 0xA0, 0x20, 0x20},
        {VEK_DEVICE_V345A_T2, 5, 26, 0, 0x2A, 0x0A, 0x8},
        {VEK_DEVICE_V345A_T3, 5, 26, 0, 0x2A, 0x2A, 0x20},
    };
    for (const auto& c : cases) {
        LORVEX_PORTS ports(c.device);
        // The second port goes first, so its start cannot lean on work done by the first.
        for (const uint32_t port : {1, 0}) {
            SCOPED_TRACE(testing::Message() << std::hex << c.device << " port " << port);
            lorvex_hw* hw = ports.Start(port);
            EXPECT_EQ(hw->mac.perm_addr[5], port);
            EXPECT_EQ(hw->phy.media_type, c.media);
            EXPECT_EQ(lorvex_get_supported_physical_layer(hw), c.layer);
            uint32_t speed = 0;
            bool flag = false;
            EXPECT_EQ(lorvex_get_link_capabilities(hw, &speed, &flag), 0);
            EXPECT_EQ(speed, c.capabilities);
            // At this point the flag is autonegotiation, which fiber (media 1) does not offer. The
            // same variable holds the link state further down.
            EXPECT_EQ(flag, c.media != 1);
            EXPECT_EQ(lorvex_setup_link(hw, c.wanted, true), 0);
            EXPECT_EQ(lorvex_check_link(hw, &speed, &flag, false), 0);
            EXPECT_TRUE(flag);
            EXPECT_EQ(speed, c.speed);
            EXPECT_EQ(hw->phy.type, c.phy_type);
        }
    }
}

// An operation that a board lacks is a null pointer, so a caller has to test it before the call.
// The fixed link is a plain flag, set here for the three boards whose names end in B1.
TEST(LorvexV345, GivesEachBoardOnlyTheOperationsThatItHas) {
    struct {
        uint16_t device;
        bool eee, phy_power, lplu, storage_address, phy_reset, fixed_link;
    } const cases[] = {
        {VEK_DEVICE_V345_T3, true, true, false, true, false, false},
        {VEK_DEVICE_V345_B1, true, true, false, true, false, true},
        {VEK_DEVICE_V345X_K1, false, false, false, false, false, false},
        {VEK_DEVICE_V345X_K3, true, false, false, false, false, false},
        {VEK_DEVICE_V345X_T2, false, true, true, false, true, false},
        {VEK_DEVICE_V345X_P1, false, false, false, false, false, false},
        {VEK_DEVICE_V345X_B1, false, false, false, false, false, true},
        {VEK_DEVICE_V345A_K2, true, false, false, false, false, false},
        {VEK_DEVICE_V345A_T1, false, true, false, false, true, false},
        {VEK_DEVICE_V345A_U1, false, false, false, false, false, false},
        {VEK_DEVICE_V345A_B1, false, false, false, false, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_PORTS ports(c.device);
        const lorvex_hw* hw = ports.Start();
        EXPECT_EQ(hw->mac.ops.setup_eee != nullptr, c.eee);
        EXPECT_EQ(hw->phy.ops.set_phy_power != nullptr, c.phy_power);
        EXPECT_EQ(hw->phy.ops.enter_lplu != nullptr, c.lplu);
        EXPECT_EQ(hw->mac.ops.get_san_mac_addr != nullptr, c.storage_address);
        EXPECT_EQ(hw->phy.ops.reset_phy != nullptr, c.phy_reset);
        EXPECT_EQ(hw->mac.fixed_link_platform, c.fixed_link);
    }
}

// The refusal is reported only after the MAC has been reset, so a port with a missing or
// unsupported module is still in a known state when the error arrives.
TEST(LorvexV345, ResetsTheMacAlsoWithAModuleThatItRefuses) {
    using enum LORVEX_MODEL_MODULE;
    struct {
        uint16_t device;
        LORVEX_MODEL_MODULE module;
        int status;
        uint32_t phy_type;
    } const cases[] = {
        {VEK_DEVICE_V345A_P1, NONE, -20, 0},
        {VEK_DEVICE_V345A_P2, NONE, -20, 24},
        {VEK_DEVICE_V345X_P1, GIGABIT_COPPER, -19, 18},
    };
    for (const auto& c : cases) {
        LORVEX_PORTS ports(c.device);
        LorvexModelPlugModule(ports.Device, c.module);
        EXPECT_EQ(lorvex_reset_hw(ports.Hw), c.status);
        EXPECT_EQ(ports.Hw->phy.type, c.phy_type);
        // The 4 is written first, then 0xC, which keeps it and adds reset bit 3.
        EXPECT_EQ(LoggedWritesTo(0), (std::vector<uint32_t>{4, 0xC}));
        // Asking for the module again gives the same code as the reset did.
        EXPECT_EQ(lorvex_identify_sfp_module_V345em(ports.Hw), c.status);
    }
}

TEST(LorvexV345, TakesThePhysAddressFromTheBoardAndNamesAWrongConstant) {
    {
        LORVEX_PORTS ports(VEK_DEVICE_V345A_T2, "phy_address=9");
        // With lan_id cleared, the start has to find out by itself that this is the second port
        // before it can choose the mask below.
        ports.SecondHw->bus.lan_id = 0;  // as at the opening
        EXPECT_EQ(ports.Start(1)->phy.mdio_addr, 9u);
        EXPECT_EQ(ports.SecondHw->phy.phy_sync_mask, 0x4u);
    }
    LORVEX_PORTS ports(VEK_DEVICE_V345A_P2);
    // Reads the setting again and returns the message printed meanwhile, so each call shows the
    // register as it stands then.
    const auto trace = [&] {
        return LorvexMessageOf([&] { (void)lorvex_read_mng_if_sel_v345em(ports.Hw); });
    };
    EXPECT_EQ(
        trace(),
        "lorvex_read_mng_if_sel_v345em: NW_MNG_IF_SEL value: 0x290020FB for device: 0x15CE\n");
    EXPECT_EQ(ports.Hw->phy.mdio_addr, 31u);
    // Replaces just the low byte, turning 0x290020FB into 0x29002021. That value is refused with a
    // message, and mdio_addr keeps its earlier 31.
    ModelForceBits(ports.Device, 0x11178, 0xFF, 0x21);
    EXPECT_EQ(
        trace(),
        "lorvex_read_mng_if_sel_v345em: Invalid NW_MNG_IF_SEL: 0x29002021 for device: 0x15CE\n");
    EXPECT_EQ(ports.Hw->phy.mdio_addr, 31u);
}

}  // namespace
