// Link modes, the line loopback and the loopback scripts.
#include "module0/link/k30x_link_modes.h"

#include <gtest/gtest.h>

#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"
#include "module0/link/k30x_loopback_scripts.h"
#include "testing/log_fixture.h"

namespace {

// Each case starts from the same registers, with the field on SerDes, and lists the expected
// writes as offset and value. An empty list stands for a refused mode, after which the link still
// reads as SerDes.
TEST(K30xLinkModes, EachModeWritesItsRegistersInOrder) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t mode, eeprom_present;
        REGISTER_WRITES writes;
        const char* name;
    } cases[] = {
        {K30X_K365, 2, 0x100, {{0x18, 0x440}}, "Copper"},
        {K30X_K365, 2, 0, {{0x18, 0x040}}, "Copper"},
        {K30X_K366, 3, 0, {{0x18, 0x80'0440}, {0x18, 0x80'0400}}, "SGMII"},
        {K30X_K365, 4, 0, {{0x18, 0x440}}, "Copper"},
        {K30X_K366, 5, 0, {}, "SerDes"},
        {K30X_K330, 3, 0, {{0x34, 1}, {0x4208, 0x1'0001}, {0x18, 0x80'0440}}, "SGMII"},
        {K30X_K475, 4, 0, {{0, 0x81}, {0x34, 5}, {0x4208, 0x5'0001}, {0x18, 0xC0'0440}}, "SerDes"},
        {K30X_K475, 5, 0, {{0, 0xA41}, {0x34, 1}, {0x4208, 1}, {0x18, 0x40'0440}}, "1000BASE-KX"},
        {K30X_K475, 26, 0, {{0x18, 0x440}}, "Copper"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        ModelForceBits(bench.Device, 0x10, 0x100, c.eeprom_present);
        // The control register reads as 1, so the values expected at offset 0 are 1 plus the bits
        // of the mode: 0x81 for SerDes, 0xA41 for the backplane.
        ModelForceBits(bench.Device, 0, UINT32_MAX, 1);
        bench.Set(0x18, 0xC0'0440);
        // This 5 and the 0x4'0001 below each hold a bit that the setter clears first and one that
        // it must keep.
        bench.Set(0x34, 5);
        bench.Set(0x4208, 0x4'0001);
        MachineClearLog();
        EXPECT_EQ(_VekK30xSetLinkMode(bench.Handle, c.mode),
                  c.writes.empty() ? VEK_INVALID_PARAMETER : VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), c.writes);
        // Read back from the register, so SerDes on a K365 shows as copper: the setter left the
        // field at 0.
        EXPECT_STREQ(VekGetLinkModeName(VekGetLinkMode(bench.Handle)), c.name);
    }
}

TEST(K30xLinkModes, AreListedFromTheK365On) {
    for (const auto& [index, expected] :
         {std::pair{K30X_K364, 0u}, {K30X_K366, 3u}, {K30X_K330, 4u}}) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(index), "", 0);
        uint32_t modes[4] = {};
        uint32_t count = expected;
        EXPECT_EQ(VekGetSupportedLinkMode(bench.Handle, modes, &count),
                  expected ? VEK_SUCCESS : VEK_FEATURE_NOT_SUPPORTED);
        // Copper, SGMII, SerDes and 1000BASE-KX have the codes 2 to 5 in this order.
        for (uint32_t i = 0; i < expected; ++i) EXPECT_EQ(modes[i], 2 + i);
    }
}

TEST(K30xLinkModes, EndWithTheRelease) {
    for (const VEK_INIT_FLAGS flags : {kTrafficFlags, VEK_INIT_FLASH}) {
        K30X_OPEN_BENCH bench(VEK_DEVICE_K366_S1, "", flags);
        ASSERT_EQ(VekSetLinkMode(bench.Handle, VEK_LINK_MODE_COPPER), VEK_SUCCESS);
        // The second change must not replace the mode noted by the first, else the port would come
        // back as copper.
        ASSERT_EQ(VekSetLinkMode(bench.Handle, K30X_LINK_MODE_SGMII), VEK_SUCCESS);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        EXPECT_EQ(VekGetLinkMode(bench.Handle), VEK_LINK_MODE_SERDES);
    }
}

TEST(K30xLinkModes, OnlyOneBackplaneRunsFaster) {
    for (const uint16_t device : {VEK_DEVICE_K476_K1, VEK_DEVICE_K476_K2}) {
        K30X_OPEN_BENCH bench(device, "link=kx", 0);
        // These are the four states of the two bits; only 0x1000 on the second device gives 26.
        for (const uint32_t status : {0x0000, 0x1000, 0x2000, 0x3000}) {
            ModelForceBits(bench.Device, 0x8, 0x3000, status);
            const bool faster = device == VEK_DEVICE_K476_K2 && status == 0x1000;
            EXPECT_EQ(VekGetLinkMode(bench.Handle), faster ? 26u : 5u);
        }
    }
}

TEST(K30xLineLoopback, IsABitOfThreePhys) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t page, reg;
    } cases[] = {{K30X_K363, 0, 20}, {K30X_K364, 2, 21}, {K30X_K390, 2, 21}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", VEK_INIT_FLASH);  // PHY not identified yet
        // Other bits are set beforehand to show that switching touches 0x4000 alone: 0x0021,
        // 0x4021 and 0x0021 again.
        DovraModelSetPhyRegister(bench.Device, c.page, c.reg, 0x0021);
        EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, c.page, c.reg), 0x4021);
        // While an external loopback is remembered the line loopback can be ended but not started;
        // the refusal leaves the register at 0x0021.
        _VekK30xInterface(bench.Handle)->LoopbackMode = VEK_LOOPBACK_EXTERNAL;
        EXPECT_EQ(VekSetLineLoopback(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, c.page, c.reg), 0x0021);
    }
    K30X_OPEN_BENCH other(K30xDeviceOf(K30X_K305));
    EXPECT_EQ(VekSetLineLoopback(other.Handle, 1), VEK_NOT_IMPLEMENTED);
}

// The order of the cases matters: 1001 is no speed, so it is refused without a PHY write, and the
// control value 0x1901 and the frames that still travel come from the case of 100 before it.
TEST(K30xLoopbackScripts, ThePhyOfAK461ReturnsFramesAtEachSpeed) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K461));
    StartTraffic(bench.Handle);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    const struct {
        uint16_t speed;
        const char* writes;
        uint32_t control;
    } cases[] = {
        {10, "2.15=4014 0=C100 0=4100", 0x1801},
        {1000, "2.15=4016 0=C140 0=4140", 0x1A01},
        {100, "2.15=4015 0=E100 0=6100", 0x1901},
        {1001, "", 0x1901},
    };
    for (const auto& c : cases) {
        // The low three bits are replaced by a speed code: 0x17 turns into 0x14, 0x15 or 0x16,
        // with 0x4000 added.
        DovraModelSetPhyRegister(bench.Device, 2, 21, 0x17);
        // Called for its effect: what was logged so far must not show up in the comparison.
        bench.PhyWrites();
        EXPECT_EQ(_VekK461SetPhyLoopback(bench.Handle, c.speed), c.speed != 1001);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        // 0x1801 is common to the cases; 0x300 holds the speed, 0 for 10, 0x100 for 100 and 0x200
        // for 1000.
        EXPECT_EQ(bench.Register(0) & 0x1B01, c.control);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
    }
}

}  // namespace
