#include <gtest/gtest.h>

#include "machine/model.h"

namespace {

TEST(Registers, FollowTheirRulesInEveryWidth) {
    MachineStart("");
    const MACHINE_REGISTER_RULE rules[] = {
        {.Offset = 12, .SelfClearing = 0x1, .Latency = 50},
        {.Offset = 8, .ResetValue = 0xFFFF'FF00, .ReadOnly = 0xFF00, .ClearOnOne = 0xFF'0000},
        {.Offset = 16, .ResetValue = 0x0101, .ClearOnRead = 0xFFFF},
    };
    MACHINE_REGISTERS* registers = MachineNewRegisters(20, rules);

    MachineStore(registers, 0, 8, 0x8877'6655'4433'2211);
    MachineStore(registers, 3, 2, 0xBBAA);
    EXPECT_EQ(MachineLoad(registers, 2, 4), 0x66BB'AA33u);

    MachineStore(registers, 8, 4, 0x120F'0034);
    EXPECT_EQ(MachineLoad(registers, 8, 4), 0x12F0'FF34u);

    MachineStore(registers, 12, 4, 0x1);
    MachineDelay(49);
    MachineStore(registers, 12, 4, 0x2);
    EXPECT_EQ(MachineLoad(registers, 12, 4), 0x3u);
    MachineDelay(1);
    EXPECT_EQ(MachineLoad(registers, 12, 4), 0x2u);

    EXPECT_EQ(MachineLoad(registers, 17, 1), 0x01u);
    EXPECT_EQ(MachineLoad(registers, 16, 8), 0xFFFF'FFFF'0000'0001u);

    MachineResetRegisters(registers);
    EXPECT_EQ(MachineLoad(registers, 4, 8), 0xFFFF'FF00'0000'0000u);
    MachineFreeRegisters(registers);
}

}  // namespace
