#include <gtest/gtest.h>

#include "machine/machine.h"
#include "vek/os.h"

namespace {

TEST(DriverService, LivesFromTheFirstProcessToTheLast) {
    MachineStart("driver 1.3.9.1");
    ASSERT_EQ(VekInitializeOsLayer(), VEK_SUCCESS);
    EXPECT_STREQ(MachineService().DisplayName, "Vek Service ");
    EXPECT_TRUE(std::string(MachineService().Path).ends_with("\\Drivers\\zrkw64e.sys"));
    char version[24];
    EXPECT_EQ(VekGetDriverVersionString(version), VEK_SUCCESS);
    EXPECT_STREQ(version, "1.3.9.1");

    MachineOtherProcessUsesDriver(true);
    EXPECT_EQ(VekCloseDriver(), VEK_INVALID_DRIVER_HANDLE);
    EXPECT_TRUE(MachineService().Running);
    EXPECT_EQ(MachineDriverUseCount(), 1u);  // so the other one sees that it is the last
    MachineOtherProcessUsesDriver(false);
    ASSERT_EQ(VekOpenDriver(), VEK_SUCCESS);
    EXPECT_EQ(VekCloseDriver(), VEK_SUCCESS);
    EXPECT_FALSE(MachineService().Exists);
}

TEST(DriverService, ASecondProcessSharesTheRunningDriver) {
    MachineStart("");
    MachineOtherProcessUsesDriver(true);
    ASSERT_EQ(VekInitializeOsLayer(), VEK_SUCCESS);
    EXPECT_TRUE(MachineService().MarkedForDeletion);
    EXPECT_EQ(VekGetDriverUseCount(), 2u);
    MachineOtherProcessUsesDriver(false);
    EXPECT_EQ(VekCloseDriver(), VEK_SUCCESS);
    EXPECT_FALSE(MachineService().Exists);
}

TEST(DriverService, AProcessThatHangsInItsTurnHoldsOthersUpOnlyForAWhile) {
    MachineStart("");
    MachineOtherProcessHoldsMark("mutex-Global\\VekService", true);
    EXPECT_EQ(VekInitializeOsLayer(), VEK_SUCCESS);
    EXPECT_EQ(MachineTime() / 1'000'000, 5u);
    EXPECT_EQ(VekCloseDriver(), VEK_SUCCESS);
    EXPECT_FALSE(MachineService().Exists);
}

TEST(DriverService, AChannelThatNeverOpenedRemovesOnlyItsOwnService) {
    for (const bool shared : {false, true}) {
        MachineStart("");
        if (shared) MachineOtherProcessUsesDriver(true);
        MachineFailService("CreateFileA");
        EXPECT_EQ(VekInitializeOsLayer(), VEK_DRIVER_CONNECTION_FAILED);
        EXPECT_EQ(VekExitOsLayer(), VEK_SUCCESS);
        EXPECT_EQ(MachineService().Running, shared);
    }
}

TEST(DriverService, OneThatDoesNotStartIsInstalledAnewAndRemovedAtTheEnd) {
    MachineStart("");
    MachineFailService("StartServiceA");
    EXPECT_EQ(VekInitializeOsLayer(), VEK_DRIVER_CONNECTION_FAILED);
    EXPECT_TRUE(MachineService().Exists);
    EXPECT_EQ(VekExitOsLayer(), VEK_SUCCESS);
    EXPECT_FALSE(MachineService().Exists);
}

}  // namespace
