#include <gtest/gtest.h>

#include "machine/machine.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"

namespace {

TEST(OsVersionInfo, TellsTheSystemsApart) {
    const struct {
        uint32_t platform, major, minor;
        uint16_t architecture;
        VEK_OS_TYPE type;
        bool runs;
    } cases[] = {
        {2, 10, 0, 9, 12, true}, {2, 5, 1, 10, 12, true}, {2, 10, 0, 6, 11, false},
        {2, 6, 0, 0, 10, true},  {2, 5, 0, 9, 9, true},   {2, 4, 0, 0, 8, false},
        {2, 3, 51, 0, 9, true},  {1, 4, 10, 0, 6, false}, {3, 10, 0, 9, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MachineStart("");
        MachineSystem() = {.PlatformId = c.platform,
                           .MajorVersion = c.major,
                           .MinorVersion = c.minor,
                           .Architecture = c.architecture};
        VEK_OS_TYPE type = 99;
        EXPECT_EQ(OsVersionInfo(&type), c.runs);
        EXPECT_EQ(type, c.type);
        EXPECT_EQ(VekInitializeOsLayer(), c.runs ? VEK_SUCCESS : VEK_INCORRECT_OS);
        EXPECT_EQ(VekExitOsLayer(), VEK_SUCCESS);
    }
}

TEST(System, AnswersAndObeys) {
    COMPUTER computer;
    MachineSystem().Cores = 24;
    EXPECT_EQ(VekGetLogicalCpuCount(), 48u);
    EXPECT_EQ(VekGetPhysicalMemorySize(), MachineSystem().MemoryBytes);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekGetLogicalCpuCount(), 1u);
    for (const uint32_t call : {1, 2}) {
        MachineFailService("GetLogicalProcessorInformation", call);
        EXPECT_EQ(VekGetLogicalCpuCount(), 1u);
    }
    EXPECT_STREQ(VekGetBuildYear(), "2016");
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekCheckAdministratorRights(), VEK_ALLOCATION_FAILED);
    VekClearScreen();
    VekRestartSystem();
    EXPECT_EQ(MachineSystem().ScreenClears, 1u);
    EXPECT_EQ(MachineSystem().Restarts, 1u);
}

TEST(ReverseBits, TakesTheLowBitsOnly) {
    EXPECT_EQ(VekReverseBits(0x1, 8), 0x80u);
    EXPECT_EQ(VekReverseBits(0xF0, 4), 0u);
    EXPECT_EQ(VekReverseBits(0xFF, 0), 0u);
    EXPECT_EQ(VekReverseBits(0x3, 32), 0xC000'0000u);
}

}  // namespace
