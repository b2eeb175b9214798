#include "module7/hardware/qelt_common.h"

#include <gtest/gtest.h>

#include "module7/hardware/qelt_controlq.h"
#include "module7/qelt_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(QeltMacType, FollowsVendorAndDevice) {
    const struct {
        uint16_t vendor, device;
        int32_t status;
        uint32_t type;
        bool slow, without_queue;
    } cases[] = {
        {0x5456, 0xB000, 0, 1, true, false},
        {0x5456, 0xB001, 0, 1, true, true},
        {0x5456, 0xB002, 0, 3, false, false},
        {0x5457, 0xB000, -8, 0, false, false},
    };
    for (const auto& c : cases) {
        qelt_hw hw = {};
        hw.vendor_id = c.vendor;
        hw.device_id = c.device;
        EXPECT_EQ(qelt_set_mac_type(&hw), c.status);
        EXPECT_EQ(std::pair(hw.mac_type, hw.slow_device), std::pair(c.type, c.slow));
        // This record has no queue sizes, which only the device without a queue gets away with.
        EXPECT_EQ(qelt_init_admin_queue(&hw), c.without_queue ? 0 : -12);
    }
}

TEST(QeltReset, ResetsTheFunctionUnlessTheDeviceIsBeingReset) {
    QELT_OPEN_BENCH bench;
    for (const qelt_reset_kind kind : {QELT_RESET_CORE, QELT_RESET_GLOBAL, QELT_RESET_EMP}) {
        MachineClearLog();
        EXPECT_EQ(qelt_reset(bench.Hw(), kind), QELT_SUCCESS);
        VekDelayMilliseconds(150);  // three polls see only 200 of the reset's 300 ms
        EXPECT_EQ(qelt_reset(bench.Hw(), QELT_RESET_FUNCTION), QELT_SUCCESS);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xB8190, 1u << (kind - 1)}}));
        EXPECT_EQ(LoggedOrder({0xB8190, 0xB612C}), "rB8190 wB8190 rB612C");
    }
    MachineClearLog();
    EXPECT_EQ(qelt_reset(bench.Hw(), qelt_reset_kind{4}), -13);
    EXPECT_EQ(qelt_reset(bench.Hw(), QELT_RESET_FUNCTION), QELT_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x91800, 1}}));
    EXPECT_EQ(ModelRegister(bench.Device, 0x91800), 0u);
}

TEST(QeltReset, EveryWaitHasItsLimit) {
    const struct {
        uint32_t reg, mask, bits, milliseconds;
    } cases[] = {
        {0xB8180, 0x3F, 0, 0},
        {0xB8188, 0x2, 0x2, 300},
        {0xB6008, 0x10, 0, 2000},
        {0x91800, 0x1, 0x1, 200},
    };
    for (const auto& c : cases) {
        QELT_OPEN_BENCH bench;
        ModelForceBits(bench.Device, c.reg, c.mask, c.bits);
        EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(qelt_poll_reset_done(bench.Hw()), -9); }),
                  c.milliseconds);
    }
}

}  // namespace
