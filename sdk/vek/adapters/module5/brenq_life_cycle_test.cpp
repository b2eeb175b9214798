#include "module5/brenq_life_cycle.h"

#include <gtest/gtest.h>

#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_log_fixture.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "vek/device.h"
#include "vek/operations.h"

namespace {

constexpr VEK_INIT_FLAGS kWithVsiLoopback = kTrafficFlags | VEK_INIT_VSI_LOOPBACK;
constexpr uint32_t kResetTrigger = 0xB8190;
constexpr uint32_t kResetState = 0xB8188;
constexpr uint32_t kFunctionReset = 0x92400;

bool LoopsBack(const BRENQ_BENCH& bench) {
    const TEST_FRAME frame = TestFrame(100, MachineTime());
    return SendTestFrame(bench.Handle, frame) == VEK_SUCCESS &&
           ReceiveTestFrame(bench.Handle) == frame;
}

void ExpectQuiet(const BRENQ_BENCH& bench) {
    EXPECT_EQ(ModelRegister(bench.Device, 0x100000), 0u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x120000), 0u);
    EXPECT_EQ(BrenqModelSegment(bench.Device, 0), BRENQ_MODEL_SEGMENT::INVALID);
}

TEST(BrenqStart, WithoutTrafficOnlyTheFlagChanges) {
    BRENQ_HW_BENCH bench;
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_FALSE(bench.Hw->adapter_stopped);
    EXPECT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(bench.Hw->adapter_stopped);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(BrenqStart, SetsUpVsiMacAndInterruptListOnce) {
    BRENQ_OPEN_BENCH bench("queues=3", kWithVsiLoopback);
    _VekBrenqInterface(bench.Handle)->QueueMapBase = 5;
    ModelSetRegister(bench.Device, 0x35010, 0x7FF);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    const REGISTER_WRITES expected = {{0x3A000, 0x40011805}, {0x3A004, 0x40021805},
                                      {0x3A008, 0x47FF1805}, {0x34810, 3},
                                      {0x35010, 0},          {0x3F800, 4}};
    for (const auto& [offset, value] : expected) {
        EXPECT_EQ(ModelRegister(bench.Device, offset), value) << std::hex << offset;
    }
    const BRENQ_MODEL_VSI& vsi = BrenqModelSwitch(bench.Device).Vsis[0];
    EXPECT_EQ(vsi.Properties[3], 0x40);
    EXPECT_EQ(vsi.Properties[6], 1);
    EXPECT_NE(vsi.Promiscuous & 7, 0);
    EXPECT_EQ(BrenqModelLink(bench.Device).MaxFrameSize, 0x3000);
    EXPECT_EQ(BrenqModelLink(bench.Device).EventMask, 0x80);
    BrenqModelPlugCable(bench.Device, false);
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);

    MachineClearLog();
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder({0x108000}), "");
    EXPECT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(vsi.Promiscuous & 7, 0);
    ExpectQuiet(bench);
}

TEST(BrenqStart, EveryFailureLeavesTheAdapterQuietAndReadyForTheNextStart) {
    const struct {
        uint16_t refused_opcode;
        uint32_t dead_register;
        VEK_STATUS status;
    } cases[] = {
        {0, 0xC2008, VEK_ADMINQ_COMMAND_FAILED}, {0x0212, 0, VEK_ADMINQ_COMMAND_FAILED},
        {0x0211, 0, VEK_ADMINQ_COMMAND_FAILED},  {0, 0x100000, VEK_QUEUE_ENABLE_FAILED},
        {0, 0x120000, VEK_QUEUE_ENABLE_FAILED},  {0x0603, 0, VEK_ADMINQ_COMMAND_FAILED},
        {0x0254, 0, VEK_ADMINQ_COMMAND_FAILED},  {0x0613, 0, VEK_ADMINQ_COMMAND_FAILED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.refused_opcode << " " << c.dead_register);
        BRENQ_LOOPBACK_BENCH bench("queues=2", "", kWithVsiLoopback);
        ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
        BrenqModelAnswer(bench.Device, c.refused_opcode, BRENQ_MODEL_BUSY, 1);
        ModelForceBits(bench.Device, c.dead_register, UINT32_MAX, 0);
        EXPECT_EQ(VekStartAdapter(bench.Handle), c.status);
        ModelForceBits(bench.Device, c.dead_register, 0, 0);
        ExpectQuiet(bench);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(LoopsBack(bench));
    }
}

// The bench looks for leaks and stray accesses after each release.
TEST(BrenqStart, WorksOrFailsCleanlyWhicheverAllocationFails) {
    BRENQ_BENCH bench("queues=2");
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        ASSERT_EQ(bench.Open(kWithVsiLoopback), VEK_SUCCESS);
        BrenqModelLoopMac(bench.Device);
        step.Arm();
        const VEK_STATUS status = VekStartAdapter(bench.Handle);
        step.Disarm();
        EXPECT_EQ(LoopsBack(bench), status == VEK_SUCCESS);
        bench.Close();
        BrenqModelInjectFrame(bench.Device, TestFrame(64));
        ASSERT_EQ(bench.Leftovers(), "");
    });
}

TEST(BrenqStart, NoFailedReadOrCommandLeavesAnythingBehind) {
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_COMMAND}) {
        BRENQ_BENCH bench("queues=2");
        FailEachStep({event}, [&](FAILING_STEP& step) {
            ASSERT_EQ(bench.Open(kWithVsiLoopback), VEK_SUCCESS);
            step.Arm();
            (void)VekStartAdapter(bench.Handle);
            step.Disarm();
            bench.Close();
            BrenqModelInjectFrame(bench.Device, TestFrame(64));
            ASSERT_EQ(bench.Leftovers(), "");
        });
    }
}

TEST(BrenqStart, TakesTheToolsQueueWhereTheAdapterHasNoOther) {
    BRENQ_OPEN_BENCH bench("", VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_FLASH);
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
}

TEST(BrenqStop, UnsentPacketsCostNoBuffers) {
    BRENQ_LOOPBACK_BENCH bench;
    BrenqModelHoldTransmit(bench.Device, true);
    while (SendTestFrame(bench.Handle, TestFrame(64)) == VEK_SUCCESS) continue;
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    BrenqModelHoldTransmit(bench.Device, false);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    uint32_t count = 0;
    EXPECT_EQ(VekGetTransmitResourceCount(bench.Handle, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 62u);
    EXPECT_TRUE(LoopsBack(bench));
}

TEST(BrenqRelease, UnderTrafficLeavesTheControllerNothingThatIsFreed) {
    for (const bool stuck : {false, true}) {
        SCOPED_TRACE(stuck);
        BRENQ_LOOPBACK_BENCH bench("queues=2");
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 1), VEK_SUCCESS);
        BrenqModelHoldTransmit(bench.Device, true);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64), 1), VEK_SUCCESS);
        BrenqModelStickQueues(bench.Device, stuck);
        bench.Close();
        BrenqModelHoldTransmit(bench.Device, false);
        BrenqModelInjectFrame(bench.Device, TestFrame(64));
        // The pool, and for each queue pair two rings, the head and the receive buffers.
        EXPECT_EQ(bench.Leftovers(), stuck ? std::to_string(64 + 2 * (3 + 64)) + " blocks\n" : "");
        bench.ExpectLeftovers = stuck;
    }
}

TEST(BrenqReset, OfTheFunctionEndsStartedOnQueueZeroWithoutHashing) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 3), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 4), VEK_SUCCESS);
    ASSERT_TRUE(LoopsBack(bench));
    _VekBrenqInterface(bench.Handle)->VebSeid = 0x100;
    MachineClearLog();
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    const std::string traffic = LoggedOrder({kFunctionReset, kResetTrigger, 0x245900, 0x245980});
    EXPECT_NE(traffic.find("r92400 w245980 w245900 cmd1"), std::string::npos) << traffic;
    EXPECT_EQ(VekGetCurrentTxQueue(bench.Handle) + VekGetCurrentRxQueue(bench.Handle), 0u);
    EXPECT_EQ(_VekBrenqInterface(bench.Handle)->VebSeid, 0);
    EXPECT_TRUE(LoopsBack(bench));
}

TEST(BrenqReset, OfABlankControllerWithoutAdminQueueIsGlobal) {
    BRENQ_OPEN_BENCH bench("nvm=erased", VEK_INIT_PCI_COMMAND);
    MachineClearLog();
    EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder({kFunctionReset, kResetTrigger}), "wB8190");
}

TEST(BrenqReset, EveryKindHasItsTriggerItsWaitAndItsAnswer) {
    const struct {
        uint32_t kind;
        bool hangs;
        uint32_t trigger;
        VEK_STATUS status;
        uint64_t milliseconds;
    } cases[] = {
        {4, false, 4, VEK_SUCCESS, 2800},      {5, false, 2, VEK_SUCCESS, 2800},
        {6, false, 1, VEK_SUCCESS, 2800},      {6, true, 1, VEK_ADAPTER_RESET_FAILED, 60'000},
        {8, false, 0, VEK_NOT_IMPLEMENTED, 0}, {9, false, 0, VEK_INVALID_PARAMETER, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        BRENQ_HW_BENCH bench;
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        ModelForceBits(bench.Device, kResetState, c.hangs, 1);
        const uint64_t time = MillisecondsOf([&] {
            EXPECT_EQ(_VekBrenqPerformHardwareReset(bench.Handle, BRENQ_RESET_KIND{c.kind}),
                      c.status);
        });
        EXPECT_NEAR(time, c.milliseconds, 50);
        uint32_t trigger = 0;
        for (const auto& [offset, value] : LoggedWrites())
            trigger |= offset == kResetTrigger ? value : 0;
        EXPECT_EQ(trigger, c.trigger);
        EXPECT_EQ(bench.Hw->adapter_stopped, c.status != VEK_SUCCESS);
        EXPECT_EQ(_VekBrenqInterface(bench.Handle)->AdminQInitialized, c.status == VEK_SUCCESS);
    }
}

TEST(BrenqReset, FollowsAnAlternateConfigurationThatAsksForIt) {
    BRENQ_BENCH bench("device=0x1587");
    BrenqModelAnswer(bench.Device, 0x0200, BRENQ_MODEL_BUSY, 1);  // no switch while it is open
    BrenqModelSwitches(bench.Device).AlternateConfigurationNeedsReset = true;
    MachineClearLog();
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_NE(LoggedOrder({kResetTrigger}).find("wB8190"), std::string::npos);
    StartTraffic(bench.Handle);
    BrenqModelLoopMac(bench.Device);
    EXPECT_TRUE(LoopsBack(bench));
}

TEST(BrenqReset, TheWaitForTheFirmwareHasTwoLimits) {
    const struct {
        uint32_t offset, mask, bits;
        VEK_STATUS status;
        uint64_t milliseconds;
    } cases[] = {
        {0, 0, 0, VEK_SUCCESS, 300},
        {kResetState, 2, 2, VEK_TIMEOUT, 5300},
        {0xB6008, 8, 0, VEK_TIMEOUT, 2300},
    };
    for (const auto& c : cases) {
        BRENQ_HW_BENCH bench;
        ModelForceBits(bench.Device, c.offset, c.mask, c.bits);
        EXPECT_EQ(
            MillisecondsOf([&] { EXPECT_EQ(_VekBrenqWaitForEmpReset(bench.Handle), c.status); }),
            c.milliseconds);
    }
}

}  // namespace
