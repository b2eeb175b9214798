#include "module0/firmware/k30x_host_interface.h"

#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(K30xHostInterface, SendsHeadersWithTheirChecksum) {
    K30X_BENCH bench(VEK_DEVICE_K366_T1);
    bench.Set(0x5B54, 0x8004);
    ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(_VekK30xHostInterfaceCommand(bench.Handle, 0x42), VEK_SUCCESS);
    EXPECT_EQ(_VekK30xHostInterfaceSelfTest(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x8800), (std::vector<uint32_t>{0xBE00'0042, 0, 0xD100'002F}));

    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(_VekK30xHostInterfaceSelfTest(bench.Handle), VEK_HOST_INTERFACE_COMMAND_FAILURE);
    MachineFail(MACHINE_COMMAND, 2);
    EXPECT_EQ(static_cast<int32_t>(_VekK30xHostInterfaceSelfTest(bench.Handle)), -11);
}

TEST(K30xHostInterface, LeavesAPortWithoutFirmwareAlone) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K303_T1, "", 0);
    MachineClearLog();
    EXPECT_EQ(_VekK30xHostInterfaceCommand(bench.Handle, 0), VEK_HOST_INTERFACE_COMMAND_FAILURE);
    _VekK30xPulseManageabilityLoopback(bench.Handle);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

}  // namespace
