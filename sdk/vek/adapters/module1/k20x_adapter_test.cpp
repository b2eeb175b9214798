#include <gtest/gtest.h>

#include "machine/model.h"
#include "module1/k20x_fixture.h"
#include "module1/k20x_register_access.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

using PHY_WRITES = std::vector<MACHINE_PHY_WRITE>;

TEST(K20xOpening, LetsThePhyTellTheMacType) {
    struct {
        const char* settings;
        uint16_t register27;
        VEK_MAC_TYPE type;
    } const cases[] = {
        {"phy=0x00154061", 0x8000, 0x1000E},
        {"phy=0x004DD061", 0x8000, 0x1000E},
        {"phy=0x00154070", 0x8000, 0x1000E},
        {"phy=0x00154200", 0x8000, 0x1000F},
        {"phy=0x00154210", 0x8000, 0x10010},
        {"phy=0x00154210", 0, 0x10008},
        {"", 0x8000, 0x10008},
    };
    for (const auto& c : cases) {
        K20X_BENCH bench(c.settings, 0);
        K20xModelPhy(bench.Device).Registers[27] = c.register27;
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        EXPECT_EQ(VekGetMacType(bench.Handle), c.type) << c.settings;
    }
}

TEST(K20xOpening, ReportsAFailedAllocationAndLeavesNothing) {
    K20X_BENCH bench("subsystem=0x4D00", 0);
    FailEachStep(
        {.Event = MACHINE_ALLOCATION, .Stride = 9, .StrideFrom = 12}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status =
                bench.Open(VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_FLASH | VEK_INIT_PCI_COMMAND);
            step.Disarm();
            if (status == VEK_SUCCESS) {
                bench.StartInLoopback();
                ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 300});
            }
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
            EXPECT_EQ(MachinePeekConfig(bench.Device, 0x30, 4), 0u);
        });
}

TEST(K20xOpening, WithoutRingsNothingMovesAndTheReleaseTouchesNothing) {
    K20X_BENCH bench("", VEK_INIT_SHADOW_RAM);
    MachineClearLog();
    uint32_t count = 1;
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekGetTransmitResourceCount(bench.Handle, &count), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr), VEK_NO_RECEIVE_PENDING);
    bench.Close();
    EXPECT_TRUE(LoggedWrites().empty());
}

TEST(K20xOpening, PassesOverAControllerThatTakesNoCommandAndAsksItForNoDump) {
    K20X_BENCH bench("", 0);
    K20xModelStickAtCommand(bench.Device, 1);
    ASSERT_EQ(bench.Open(kK20xFlags), VEK_SUCCESS);  // leaves its one command stuck
    bench.Close();
    ASSERT_EQ(bench.Open(kK20xFlags), VEK_SUCCESS);
    ASSERT_TRUE(K20xModelStickAtCommand(bench.Device, 0));
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x02}).Pairs(),
              (REGISTER_WRITES{{2, 0x60}, {2, 6}, {2, 0x10}, {2, 0x20}, {2, 0x20}}));
}

TEST(K20xStart, ResetsOnceAndGivesAddressAndConfiguration) {
    K20X_BENCH bench("revision=15 phy=0x00154061");
    K20xModelSetWord(bench.Device, 3, 0x80);
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x02, 0x03, 0x08, 0x1C}).Pairs(),
              (REGISTER_WRITES{{0x1C, 8},
                               {0x1C, 0},
                               {8, 2},
                               {8, 0},
                               {2, 0x60},
                               {2, 6},
                               {3, 1},
                               {2, 0x10},
                               {2, 0x20},
                               {2, 0x20},
                               {2, 0x70}}));
    EXPECT_EQ(K20xModelPhy(bench.Device).Writes, (PHY_WRITES{{0, 0, 0x9000}, {0, 28, 0x80}}));
    const K20X_MODEL_SET_UP& set_up = K20xModelSetUp(bench.Device);
    EXPECT_EQ(set_up.Address, (std::array<uint8_t, 6>{0x02, 0x54, 0x56, 0x50, 3, 0}));
    EXPECT_EQ(set_up.Configuration,
              (std::array<uint8_t, 32>{0x18, 8,    0, 0,    0,    0, 0x32, 7,    1,    0,    0x2B,
                                       0,    0x60, 0, 0xF2, 0x49, 0, 0x40, 0xF2, 0x80, 0x3F, 5}));

    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(LoggedWrites().empty());
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(LoggedWritesTo(8).empty());
}

TEST(K20xStart, AfterAFailureBeginsWithAResetAndWorks) {
    K20X_BENCH bench;
    const auto stick = [&](uint32_t n) { return K20xModelStickAtCommand(bench.Device, n); };
    // The stop issues three commands, the reset three and the start four. A stuck one shows at the
    // next, and nobody looks at the last one, a dump.
    bench.StartInLoopback();
    FailEachStep({.PassedOver = {9, 10}, .Switch = stick}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(VekResetAdapter(bench.Handle) == VEK_SUCCESS);
        bench.StartInLoopback();
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 100});
    });
}

TEST(K20xConfiguration, IsReadAndReplacedWhole) {
    K20X_BENCH bench("revision=5");
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    std::array<uint8_t, 32> map = {};
    uint32_t size = 31;
    EXPECT_EQ(_VekK20xSetConfigurationByteMap(bench.Handle, map.data(), &size),
              VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(_VekK20xGetConfigurationByteMap(bench.Handle, map.data(), &size), VEK_SUCCESS);
    EXPECT_EQ(map[0], 0x16);
    map[16] = 0x77;
    ASSERT_EQ(_VekK20xSetConfigurationByteMap(bench.Handle, map.data(), &size), VEK_SUCCESS);
    EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration, map);
    EXPECT_EQ(VekGetAutoNegotiationAdvertisement(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x77u);
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[16], 0);
}

TEST(K20xRegisters, AreReachedByMemoryOrPortsAsFarAsTheAccessFits) {
    K20X_BENCH bench;
    for (const uint32_t method : {1, 2}) {
        ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, method, 0), VEK_SUCCESS);
        MachineClearLog();
        uint32_t dword = 0;
        uint16_t word = 0;
        EXPECT_EQ(VekWriteMacRegister16(bench.Handle, 30, method), VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).Rows.size(), method - 1);
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, 28, &dword), VEK_SUCCESS);
        EXPECT_EQ(dword, method << 16 | 0x2000);  // with the media bits
        EXPECT_EQ(VekReadMacRegister16(bench.Handle, 31, &word), VEK_INVALID_MAC_REGISTER);
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 29, 0), VEK_INVALID_MAC_REGISTER);
        EXPECT_EQ(VekWriteMacRegister8(bench.Handle, 32, 0), VEK_INVALID_MAC_REGISTER);
    }
}

TEST(K20xRegisters, ShowInterruptsAndChangeTheGeneralBitEvenWhileTheUnitWaits) {
    K20X_BENCH bench;
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_FALSE(_VekK20xIsInterruptPending(bench.Handle));
    _VekK20xWrite8(bench.Handle, 3, 3);
    EXPECT_TRUE(_VekK20xIsInterruptPending(bench.Handle));
    EXPECT_EQ(VekSetInterrupts(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0) >> 24, 0u);

    const uint64_t start = MachineTime();
    _VekK20xSetRegister1CBit2(bench.Handle);
    _VekK20xSetRegister1CBit2(bench.Handle);
    EXPECT_EQ((MachineTime() - start) / 1000, 10u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1C), 0x2004u);
    _VekK20xClearRegister1CBit2(bench.Handle);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1C), 0x2000u);
    EXPECT_FALSE(_VekK20xWaitForRegister1DBit6(bench.Handle));
    ModelSetRegister(bench.Device, 0x1C, 0x4000);
    EXPECT_TRUE(_VekK20xWaitForRegister1DBit6(bench.Handle));
}

TEST(K20xLed, HangsOnThePhy) {
    const std::pair<const char*, PHY_WRITES> cases[] = {
        {"phy=0x004DD061", {{0, 25, 0x55}, {0, 25, 0}}},
        {"revision=7", {{0, 27, 4}, {0, 27, 7}}},
        {"revision=8", {{0, 27, 4}, {0, 27, 5}}},
    };
    for (const auto& [settings, writes] : cases) {
        K20X_BENCH bench(settings);
        for (const uint8_t on : {1, 0})
            EXPECT_EQ(bench.Handle->Table.SetLed(bench.Handle, on), VEK_SUCCESS);
        EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 32, 0), VEK_INVALID_PHY_REGISTER);
        EXPECT_EQ(K20xModelPhy(bench.Device).Writes, writes);
    }
}

}  // namespace
