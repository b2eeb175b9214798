#include "module0/k30x_register_access.h"

#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(K30xRegisters, EachWayReachesItsOffsetsAndNoOthers) {
    constexpr uint32_t kRefused = ~0u;
    const struct {
        VEK_MAC_TYPE index;
        VEK_INIT_FLAGS flags;
        uint32_t offset, reached;
    } cases[] = {
        {K30X_K302, 0, 0x2800, 0x110},
        {K30X_K302, 0, 0x110, 0x110},
        {K30X_K302, 0, 0x2410, kRefused},  // it would be 0x8000
        {K30X_K303, 0, 0x2800, 0x2800},
        {K30X_K303, 0, 0x5800, kRefused},
        {K30X_K303, 0, 0x1'0000, 0x1'0000},
        {K30X_K361, 0, 0x5800, 0x5800},
        {K30X_K361, 0, 0x1'FFFF, 0x1'FFFC},
        {K30X_K361, 0, 0x2'0000, kRefused},
        {K30X_K361, VEK_INIT_REGISTERS_BY_PORTS, 0x5800, 0x5800},
        {K30X_K361, VEK_INIT_REGISTERS_BY_PORTS, 0x2'0000, kRefused},
        {K30X_ZWB2, VEK_INIT_REGISTERS_BY_CONFIG_SPACE, 0x5800, 0x5800},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << std::hex << " " << c.offset);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", c.flags);
        MachineClearLog();
        const VEK_STATUS status = c.reached == kRefused ? VEK_INVALID_MAC_REGISTER : VEK_SUCCESS;
        uint32_t value = 7;
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, c.offset, 0x1234'5000), status);
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, c.offset, &value), status);
        EXPECT_EQ(value, c.reached == kRefused ? 7 : 0x1234'5000u);
        if (c.reached == kRefused) {
            EXPECT_EQ(LOG_VIEW().Text(), "");
        } else {
            EXPECT_EQ(bench.Register(c.reached), 0x1234'5000u);
        }
    }
}

TEST(K30xRegisters, TheWayCanBeChangedLater) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K361_T1, "ports=0", 0);
    uint32_t value = 0;
    ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, 8, &value), VEK_IO_FAILURE);
    ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, 2, 0), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, 8, &value), VEK_SUCCESS);
}

TEST(K30xRegisters, AK461ReachesItsFlashAfterAChangeOfTheWay) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K461_T1, "", VEK_INIT_FLASH);
    for (const uint32_t method : {1, 0}) {
        ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, method, method), VEK_SUCCESS);
        uint32_t value = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 0, &value), VEK_SUCCESS);
        EXPECT_NE(value, 0u);
    }
}

TEST(K30xRegisters, AWindowWithADeadStatusIsNoWay) {
    for (const uint32_t status : {0u, ~0u}) {
        K30X_BENCH bench(VEK_DEVICE_K330_T1);
        ModelForceBits(bench.Device, 8, ~0u, status);
        EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_CONFIG_SPACE),
                  VEK_ADAPTER_INITIALIZATION_FAILED);
    }
}

TEST(K30xIndirectRegisters, AChipsetReachesBeyondItsMapping) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_QXV9_T1, "", 0);
    uint32_t value = 0;
    EXPECT_EQ(_VekK30xWriteMacRegisterIndirect32(bench.Handle, 0x3'0000, 0xABCD), VEK_SUCCESS);
    EXPECT_EQ(_VekK30xReadMacRegisterIndirect32(bench.Handle, 0x3'0000, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0xABCDu);

    ModelForceBits(bench.Device, 0x5B60, 4, 0);
    const uint64_t start = MachineTime();
    EXPECT_EQ(_VekK30xReadMacRegisterIndirect32(bench.Handle, 0x38, &value), VEK_TIMEOUT);
    EXPECT_EQ(value, 0xABCDu);
    EXPECT_EQ(MachineTime() - start, 2 + 50 * 3u);  // an access takes a microsecond
    EXPECT_EQ(_VekK30xWriteMacRegisterIndirect32(bench.Handle, 0x38, 0), VEK_TIMEOUT);
}

TEST(K30xIndirectRegisters, OtherControllersTakeThePlainWay) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K365_T1, "", 0);
    MachineClearLog();
    uint32_t value = 0;
    EXPECT_EQ(_VekK30xWriteMacRegisterIndirect32(bench.Handle, 0x38, 5), VEK_SUCCESS);
    EXPECT_EQ(_VekK30xReadMacRegisterIndirect32(bench.Handle, 0x38, &value), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Text(), "w38=5 r38=5");
}

}  // namespace
