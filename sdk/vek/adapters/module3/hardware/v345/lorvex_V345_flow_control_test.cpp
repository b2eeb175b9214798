/*
 * Drives the setup and autoneg functions of the embedded variants through the port's own
 * operations, against the modelled device. The first test reads the advertised bits back from the
 * model, and the second feeds in a partner and failures and looks at the resulting mode. Both use
 * the second port, so registers such as 0x422C appear in the model 0x4000 higher.
 */
#include "module3/hardware/v345/lorvex_V345_flow_control.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

TEST(LorvexV345FlowControl, AdvertisesTheRequestedMode) {
    struct {
        uint32_t mode;
        bool strict;
        int status;
        // Receiving (1) and both directions (3) give 3, sending (2) gives 2, none gives 0. A
        // refused mode has to leave the starting 1 in place, which differs from each valid result.
        uint32_t bits;  // asymmetric and pause; they start as 1
    } const cases[] = {
        {0, false, 0, 0}, {1, false, 0, 3},  {2, true, 0, 2},   {3, false, 0, 3},
        {4, false, 0, 3}, {1, true, -13, 1}, {7, false, -4, 1},
    };
    for (const uint16_t device : {VEK_DEVICE_V345X_K3, VEK_DEVICE_V345A_K1, VEK_DEVICE_V345A_T2}) {
        LORVEX_PORTS ports(device);
        lorvex_hw* hw = ports.Start(1);
        const bool m88 = device == VEK_DEVICE_V345A_T2;
        uint16_t& m88_register = LorvexModelPhy(ports.SecondDevice).Registers[4];
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << device << " mode " << c.mode);
            LorvexModelSetSideband(ports.Device, 0x822C, 1u << 28);
            m88_register = 1u << 10;
            hw->fc = {};
            hw->fc.strict_ieee = c.strict;
            hw->fc.requested_mode = static_cast<lorvex_fc_mode>(c.mode);
            // The M88 path does not check the mode, so 7 succeeds there and clears both bits.
            const bool tolerated = m88 && c.mode == 7;
            EXPECT_EQ(lorvex_setup_fc(hw), tolerated ? 0 : c.status);
            EXPECT_EQ(m88 ? m88_register >> 10 : LorvexModelSideband(ports.Device, 0x822C) >> 28,
                      tolerated ? 0 : c.bits);
            EXPECT_EQ(hw->fc.requested_mode, c.mode == 4 ? 3 : c.mode);
            // Of these three only the V345X switches the negotiation off, and only once it has
            // accepted the mode.
            EXPECT_EQ(hw->fc.fc_autoneg_off, device == VEK_DEVICE_V345X_K3 && c.status == 0);
        }
    }
    // This port has no role that advertises, so the setup succeeds without a register write.
    LORVEX_PORTS ports(VEK_DEVICE_V345X_K1);
    EXPECT_EQ(lorvex_setup_fc(ports.Hw), 0);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(LorvexV345FlowControl, ResolvesTheModeWithThePartnerOrFallsBack) {
    for (const uint16_t device : {VEK_DEVICE_V345A_K1, VEK_DEVICE_V345A_P1, VEK_DEVICE_V345A_T2}) {
        SCOPED_TRACE(device);
        LORVEX_PORTS ports(device);
        ports.SecondHw->fc.requested_mode = lorvex_fc_full;
        lorvex_hw* hw = ports.Start(1);
        LorvexModelSetSideband(ports.Device, 0x9918, 0x6);
        LorvexModelSetPartner(ports.SecondDevice, {.SymmetricPause = false});
        LorvexModelSetFarEnd(ports.SecondDevice, {.SymmetricPause = false});
        const auto resolve = [&] {
            hw->mac.ops.fc_autoneg(hw);
            return std::pair{hw->fc.current_mode, hw->fc.fc_was_autonegged};
        };
        // The negotiation is still switched off after the start, so the requested mode is taken
        // although the partner would answer.
        EXPECT_EQ(resolve(), std::pair(lorvex_fc_full, false));
        hw->fc.fc_autoneg_off = false;
        // This end offers both bits and the partner just the asymmetric one, which leaves
        // receiving for this end.
        EXPECT_EQ(resolve(), std::pair(lorvex_fc_rx_pause, true));
        // The three reads are the status, the local and the partner's register. After each failure
        // the mode must return to full and not stay at the rx_pause negotiated before.
        for (const uint32_t read : {1, 2, 3}) {
            LorvexModelFailSidebandAccess(ports.SecondDevice, read);
            LorvexModelFailMdioCycle(ports.SecondDevice, read);
            EXPECT_EQ(resolve(), std::pair(lorvex_fc_full, false));
        }
        LorvexModelSetLink(ports.SecondDevice, 0);
        EXPECT_EQ(resolve(), std::pair(lorvex_fc_full, false));
    }
}

}  // namespace
