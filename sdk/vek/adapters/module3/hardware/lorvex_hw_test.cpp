/*
 * Checks which controller type and register table lorvex_set_mac_type picks from the vendor and
 * device IDs, and how the wrappers of lorvex_api.h behave around empty or failing slots. No device
 * model is involved: recognition works on the IDs alone, and the second test puts its own lambdas
 * into a zeroed structure.
 */
#include "module3/hardware/lorvex_hw.h"

#include <gtest/gtest.h>

#include "module3/hardware/lorvex_api.h"

namespace {

TEST(LorvexRecognition, ChoosesTypeAndRegisters) {
    const struct {
        uint16_t vendor, device;
        uint32_t type, eec, i2c_control, first_mask;
    } cases[] = {
        {0x5456, 0x10C7, 1, 0x10010, 0x28, 1},     {0x5456, 0x10ED, 3, 0x10010, 0x28, 1},
        {0x5456, 0x1515, 5, 0x10010, 0x28, 2},     {0x5456, 0x15AC, 7, 0x10010, 0x15F5C, 2},
        {0x5456, 0x72C0, 11, 0x15FF8, 0x15F5C, 2}, {0x5456, 0x1580, 0, 0x10010, 0x28, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        lorvex_hw hw = {};
        hw.vendor_id = c.vendor;
        hw.device_id = c.device;
        EXPECT_EQ(lorvex_set_mac_type(&hw), c.type != 0 ? 0 : -11);
        EXPECT_EQ(hw.mac.type, c.type);
        // Reading through mac_regs is valid even for 0x1580: an unknown device of this vendor gets
        // a table along with the -11, while a foreign vendor leaves the pointer null.
        EXPECT_EQ(hw.mac_regs->eec, c.eec);
        EXPECT_EQ(hw.mac_regs->i2c_control, c.i2c_control);
        EXPECT_EQ(hw.mac_regs->spare_masks[0], c.first_mask);
    }

    lorvex_hw foreign = {};
    foreign.device_id = 0x10C7;
    EXPECT_EQ(lorvex_init_shared_code(&foreign), -11);
    EXPECT_EQ(foreign.mac_regs, nullptr);
    EXPECT_EQ(foreign.mac.link_up_polls, 90u);
}

TEST(LorvexApi, IdentifiesThePhyWhereItHasTo) {
    // Static, so that the lambdas below can use it without a capture; one with a capture would not
    // convert to the slots' plain function pointers.
    static std::string calls;
    lorvex_hw hw = {};
    uint16_t value = 0;
    EXPECT_EQ(lorvex_reset_hw(&hw), LORVEX_NOT_IMPLEMENTED);
    EXPECT_EQ(lorvex_setup_internal_phy_link(&hw), 0);
    EXPECT_EQ(lorvex_bypass_valid_rd(&hw, 0, 0), 0xFF);

    hw.phy.ops.identify_phy = [](lorvex_hw*) {
        return calls += "identify ", LORVEX_FAIL_PHY_ADDRESS;
    };
    hw.phy.ops.reset_phy = [](lorvex_hw*) { return calls += "reset ", LORVEX_SUCCESS; };
    hw.phy.ops.read_phy_reg = [](lorvex_hw*, uint32_t, uint32_t, uint16_t*) {
        return calls += "read ", LORVEX_SUCCESS;
    };
    // With phy.type 0 both wrappers identify first. The reset gives up when that fails and turns
    // -17 into -3, while the read goes on regardless; once the type is 1, identification is
    // skipped.
    EXPECT_EQ(lorvex_reset_phy(&hw), LORVEX_FAIL_PHY);
    EXPECT_EQ(lorvex_read_phy_reg(&hw, 0, 0, &value), 0);
    hw.phy.type = 1;
    EXPECT_EQ(lorvex_reset_phy(&hw), 0);
    EXPECT_EQ(calls, "identify identify read reset ");
}

}  // namespace
