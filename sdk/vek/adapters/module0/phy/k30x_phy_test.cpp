/*
 * Checks plain PHY access by register number, the page filter and the EEPROM of an SFP module on
 * modelled adapters. Most tests compare what the library reports with what the model holds. The
 * rest provoke a failure, a wrong address or a port without a PHY and expect the matching status.
 */
#include "module0/phy/k30x_phy.h"

#include <gtest/gtest.h>

#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"

namespace {

TEST(K30xPhy, IsFoundAtItsFirstUse) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        SCOPED_TRACE(sample.Index);
        // A ZWB1 identifies its PHY only where it may cycle its power and configure it from the
        // NVM.
        constexpr VEK_INIT_FLAGS kForZwb1 =
            VEK_INIT_EXCLUSIVE | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM;
        K30X_OPEN_BENCH bench(sample.DeviceId, "", sample.Index == K30X_ZWB1 ? kForZwb1 : 0);
        // This sample has no PHY to find, so the two calls must say so and the register checks are
        // skipped.
        if (sample.Index == K30X_K302) {
            EXPECT_EQ(VekGetPhyAddress(bench.Handle), K30X_NO_PHY_ADDRESS);
            EXPECT_EQ(VekResetPhy(bench.Handle), VEK_INVALID_HANDLE);
            continue;
        }
        uint16_t value = 0;
        // The first PHY access on this bench, so the write itself has to bring about the
        // identification.
        ASSERT_EQ(VekWritePhyRegister16(bench.Handle, 4, 0x0DE1), VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 4), 0x0DE1);
        ASSERT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_SUCCESS);
        uint32_t id = 0;
        ASSERT_EQ(VekGetPhyId(bench.Handle, &id), VEK_SUCCESS);
        // Register 2 holds the high half of the id. A missing PHY would make both sides 0 and pass
        // the comparison below, hence this check.
        EXPECT_NE(value, 0);
        EXPECT_EQ(id >> 16, value);
    }
}

TEST(K30xPhy, ReportsFailuresAndFollowsItsAddress) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K361_T1);
    uint16_t value = 0;
    DovraModelFailPhyCommand(bench.Device, 1);
    EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 4, 0), VEK_HARDWARE_FAILURE);
    (void)VekSetPhyAddress(bench.Handle, 32);
    EXPECT_EQ(VekGetPhyAddress(bench.Handle), 1u);
    // Cleared so that the 0x01E1 seen afterwards can only come from the reset.
    DovraModelSetPhyRegister(bench.Device, 0, 4, 0);
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 4), 0x01E1);
    // A valid address is accepted even if nothing answers there; the failure shows at the next
    // read.
    ASSERT_EQ(VekSetPhyAddress(bench.Handle, 5), VEK_SUCCESS);
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_HARDWARE_FAILURE);
}

// The shared code's empty operations would call both accesses a success, so this guards the check
// in front of them.
TEST(K30xPhy, IsMissedOnAFiberPort) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K361_F1);
    uint16_t value = 0;
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 4, 0), VEK_HARDWARE_FAILURE);
}

TEST(K30xPhy, KnowsWhichRegistersSelectAPage) {
    // Every case starts from 0x12E5. Its low eight bits are 0xE5, its low six 0x25, and bits 15 to
    // 5 give 0x97. Where the register selects no page the value must come back whole, and so it
    // does for the K461, whose select register is all page.
    const struct {
        VEK_MAC_TYPE index;
        uint16_t reg;
        uint8_t filtered;
        uint16_t value;
    } cases[] = {
        {K30X_K305, 22, 1, 0xE5},   {K30X_K305, 29, 1, 0x25},   {K30X_K305, 31, 0, 0x12E5},
        {K30X_K461, 22, 1, 0x12E5}, {K30X_K461, 31, 0, 0x12E5}, {K30X_K361, 31, 1, 0x97},
        {K30X_K361, 22, 0, 0x12E5},
    };
    for (const auto& c : cases) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", VEK_INIT_FLASH);  // PHY not identified yet
        uint16_t value = 0x12E5;
        EXPECT_EQ(VekFilterPhyRegisterValue(bench.Handle, c.reg, &value), c.filtered);
        EXPECT_EQ(value, c.value) << c.index << " " << c.reg;
    }
}

TEST(K30xPhy, ReachesTheEepromOfAModule) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K475_F1);
    EXPECT_EQ(VekGetSfpType(bench.Handle), 1u);
    // Noted to show that the two accesses leave this register as they found it.
    const uint32_t control = bench.Register(0x18);
    uint8_t value = 0;
    ASSERT_EQ(VekWriteI2CEeprom8(bench.Handle, 0x80, 0x5A), VEK_SUCCESS);
    ASSERT_EQ(VekReadI2CEeprom8(bench.Handle, 0x80, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x5A);
    EXPECT_EQ(bench.Register(0x18), control);
    // With its contents gone the module no longer answers. After the adapter is opened anew, its
    // type is 2 instead of 1.
    DovraModelModule(bench.Device).clear();
    EXPECT_EQ(VekReadI2CEeprom8(bench.Handle, 0, &value), VEK_SFP_EEPROM_ACCESS_FAILED);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(VekGetSfpType(bench.Handle), 2u);
}

}  // namespace
