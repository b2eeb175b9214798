/*
 * Runs the admin queue against a modelled device and checks what callers get back, which registers
 * are touched in which order, and whether the tools queue ends up free. MachineClearLog sets the
 * point from which LoggedOrder reports, with r80240 for a read, w80240 for a write and cmd4 for a
 * firmware command. Some tests let another agent hold the queue or freeze the device; others
 * repeat a body while a FAILING_STEP makes accesses fail between Arm and Disarm. The last test
 * covers register access through the firmware.
 */
#include "module5/firmware/brenq_admin_operations.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "module5/brenq_register_access.h"
#include "module5/hardware/brenq_descriptor.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

// The tools queue's ten registers, send before receive in each pair: base low, base high, length,
// head and tail. The adapter's own queue lies at other offsets, 0x80200 for its send length, and
// leaves no trace here.
std::string QueueTraffic() {
    return LoggedOrder(
        {0x80040, 0x800C0, 0x80140, 0x801C0, 0x80240, 0x802C0, 0x80340, 0x803C0, 0x80440, 0x804C0});
}

VEK_STATUS Send(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* desc, uint8_t asynchronous = 0) {
    return VekSendAdminQCommand(handle, desc, sizeof *desc, nullptr, 0, asynchronous);
}

TEST(BrenqToolsQueue, IsTakenByTheFirstAcquireAndGivenBackByTheLastRelease) {
    BRENQ_OPEN_BENCH bench;
    MachineClearLog();
    ASSERT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_SUCCESS);
    // The read is the enable check of the acquire. The send ring is then programmed and its base
    // read back before the receive ring follows. The PF context command adds its own traffic, so
    // only the start is compared.
    EXPECT_TRUE(
        QueueTraffic().starts_with("r80240 w80340 w80440 w80240 w80040 w80140 r80040 r80140 w803C0 "
                                   "w804C0 w802C0 w800C0 w801C0 "))
        << QueueTraffic();
    ASSERT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqReleaseToolsAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder(), "cmd4");
    EXPECT_FALSE(IsBrenqToolsQueueFree(bench.Device));

    MachineClearLog();
    EXPECT_EQ(_VekBrenqReleaseToolsAdminQ(bench.Handle), VEK_SUCCESS);
    // The set enable flag already settles that the queue is in use, so the receive length is not
    // read. After the ownership check come the six writes of the hand-back, receive ring first.
    EXPECT_EQ(QueueTraffic(), "r80240 r80040 r80140 w802C0 w804C0 w803C0 w80240 w80440 w80340");
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    EXPECT_EQ(_VekBrenqReleaseToolsAdminQ(bench.Handle), VEK_RESOURCE_UNAVAILABLE);
}

TEST(BrenqToolsQueue, OfAnotherAgentIsNeverWrittenTo) {
    struct {
        const char* settings;
        bool from_the_start;
    } const cases[] = {
        {"", true},
        {"", false},
        {"direct=1", false},  // ownership is granted all the same
        {"direct=1 device=0x37CC", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.settings << c.from_the_start);
        BRENQ_BENCH bench(c.settings);
        BrenqModelOtherAgentHoldsToolsQueue(bench.Device, c.from_the_start);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
        MachineClearLog();
        // The read may succeed by a way that needs no queue, so its status is left open; what
        // matters is that it writes nothing to the tools registers.
        uint16_t word = 0;
        (void)VekReadEeprom16(bench.Handle, 0x18, &word);
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x18, 1), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekWriteAltRam32(bench.Handle, 0, 1), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekStopAdminQ(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(QueueTraffic().find('w'), std::string::npos) << QueueTraffic();

        BrenqModelOtherAgentHoldsToolsQueue(bench.Device, false);
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x18, &word), VEK_SUCCESS);
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

// A frozen device makes the start fail. StartQueues disables the tools rings in tools mode alone,
// so a failure of the own queue does not even read the shared registers.
TEST(BrenqToolsQueue, IsLeftAloneByAFailedStartOfTheOwnQueue) {
    BRENQ_BENCH bench("hold=tools-queue");
    BrenqModelFreeze(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_ADMINQ_INITIALIZATION_FAILED);
    EXPECT_EQ(QueueTraffic(), "");
}

// Two acquires against one release leave a reference behind, whichever access was lost. The fault
// ends before Close, which has to free the queue from any such state.
TEST(BrenqToolsQueue, IsFreeAfterTheAdaptersReleaseHoweverItWasLeft) {
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_WRITE}) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            BRENQ_OPEN_BENCH bench;
            step.Arm();
            (void)_VekBrenqAcquireToolsAdminQ(bench.Handle);
            (void)_VekBrenqAcquireToolsAdminQ(bench.Handle);
            (void)_VekBrenqReleaseToolsAdminQ(bench.Handle);
            step.Disarm();
            bench.Close();
            EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
        });
    }
}

// One bench serves all rounds, so each has to leave the queue free for the next.
TEST(BrenqToolsQueue, ALostRequestNeitherTakesItFromItsOwnerNorKeepsItFromOthers) {
    BRENQ_OPEN_BENCH bench("", kBrenqToolsFlags, kDriverMode);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
        step.Arm();
        // A lost read of the length register has to count as a queue in use, not as a free one.
        EXPECT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_RESOURCE_UNAVAILABLE);
        BrenqModelOtherAgentHoldsToolsQueue(bench.Device, false);
        (void)_VekBrenqAcquireToolsAdminQ(bench.Handle);
        (void)_VekBrenqReleaseToolsAdminQ(bench.Handle);
        step.Disarm();
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    });
}

TEST(BrenqToolsQueue, RecoversFromEveryLostWriteOfTheHandBack) {
    // Six is the number of writes in kHandBack.
    FailEachStep({.Event = MACHINE_WRITE, .Last = 6}, [&](FAILING_STEP& step) {
        BRENQ_OPEN_BENCH bench;
        ASSERT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_SUCCESS);
        step.Arm();
        (void)_VekBrenqReleaseToolsAdminQ(bench.Handle);
        ASSERT_TRUE(step.Disarm());
        // An EEPROM write needs the queue again, which shows that the next acquire copes with
        // whatever the lost write left.
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x6000, 0x1234), VEK_SUCCESS);
    });
}

TEST(BrenqSendCommand, TellsTheOutcomesApart) {
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kBrenqOwnQueueFlags}) {
        SCOPED_TRACE(flags);
        BRENQ_OPEN_BENCH bench("", flags);
        brenq_aq_desc desc = brenq_aq_build(0x0001);
        EXPECT_EQ(Send(bench.Handle, &desc), VEK_SUCCESS);
        EXPECT_EQ(desc.param1, BrenqModelSwitches(bench.Device).FirmwareBuild);
        EXPECT_EQ(VekSendAdminQCommand(bench.Handle, &desc, 31, nullptr, 0, 0),
                  VEK_INVALID_PARAMETER);
        // 65544 bytes would be 8 after a cut to 16 bits and would pass the size check.
        std::vector<uint8_t> buffer(65536 + 8);
        EXPECT_EQ(VekSendAdminQCommand(bench.Handle, &desc, 32, buffer.data(), 65536 + 8, 0),
                  VEK_ADMINQ_SEND_FAILED);

        BrenqModelAnswer(bench.Device, 0x0001, 12, 1);
        EXPECT_EQ(Send(bench.Handle, &desc), VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_EQ(desc.retval, 12);
        BrenqModelFreeze(bench.Device, true);
        EXPECT_EQ(Send(bench.Handle, &desc), VEK_ADMINQ_TIMEOUT);
        // Handing back needs register accesses alone, so a device that answers no command does not
        // prevent it.
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

TEST(BrenqSendCommand, PostponesAnAsynchronousOneAndNeedsARunningQueue) {
    BRENQ_OPEN_BENCH bench("", kBrenqOwnQueueFlags);
    BrenqModelForgetCommands(bench.Device);
    brenq_aq_desc first = brenq_aq_build(0x0001);
    first.cookie_high = 0x11;
    first.cookie_low = 0x22;
    brenq_aq_desc second = brenq_aq_build(0x0001);
    ASSERT_EQ(Send(bench.Handle, &first, 1), VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());
    ASSERT_EQ(Send(bench.Handle, &second), VEK_SUCCESS);
    ASSERT_EQ(BrenqModelCommands(bench.Device).size(), 2u);
    // Bytes 8 to 15 hold cookie_high before cookie_low, so 0x11 ends up in the low half of the
    // little-endian value.
    EXPECT_EQ(BrenqModelCommands(bench.Device)[0].Request.Get(8, 8), 0x22'0000'0011u);

    ASSERT_EQ(VekStopAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(Send(bench.Handle, &second), VEK_NOT_ENABLED);
    EXPECT_EQ(VekCleanupAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekInitializeAdminQ(bench.Handle, 65536 + 32), VEK_ADMINQ_INITIALIZATION_FAILED);
    ASSERT_EQ(VekInitializeAdminQ(bench.Handle, 8), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x80200), 0x8000'0008u);
}

TEST(BrenqReceiveEvent, DeliversEventsInOrderAndThenNothing) {
    BRENQ_OPEN_BENCH bench("", kBrenqOwnQueueFlags);
    const uint8_t data[] = {1, 2, 3, 4};
    BRENQ_MODEL_DESCRIPTOR event;
    event.Put(2, 2, 0x0801);
    ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, event, data));
    // The same opcode with flag 0x0004, which makes the receive report a failure.
    event.Put(0, 2, 0x0004);
    ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, event));
    BrenqModelAnswer(bench.Device, 0x0703, 1);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x7000, 0), VEK_READ_ONLY_WORD);  // it takes none

    // The first event brings 1, 2, 3, 4 and the buffer takes three, so its last byte is 3; one
    // event then still waits.
    struct {
        VEK_STATUS status;
        uint16_t opcode;
        uint8_t third_byte;
        uint32_t pending;
    } const cases[] = {
        {VEK_SUCCESS, 0x0801, 3, 1},
        {VEK_ADMINQ_COMMAND_FAILED, 0x0801, 0, 0},
        {VEK_NO_RECEIVE_PENDING, 0, 0, 0},
    };
    for (const auto& c : cases) {
        brenq_aq_desc desc = brenq_aq_build(0xDEAD);
        uint8_t buffer[3] = {9, 9, 9};
        uint32_t pending = 9;
        EXPECT_EQ(VekReceiveAdminQEvent(bench.Handle, &desc, 32, buffer, 3, &pending), c.status);
        EXPECT_EQ(desc.opcode, c.opcode);
        EXPECT_EQ(buffer[2], c.third_byte);
        EXPECT_EQ(pending, c.pending);
    }
}

TEST(BrenqRegisters, GoThroughTheFirmwareUnlessItIsBypassed) {
    struct {
        const char* settings;
        // In tools mode each access takes the queue, hence a cmd4 before FF04 for the write and
        // before FF03 for the read.
        const char* traffic;
    } const cases[] = {
        {"", "cmd4 cmdFF04 cmd4 cmdFF03"},
        {"direct=1", "w1E4640 r1E4640"},
        {"blank=1", "w1E4640 r1E4640"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_OPEN_BENCH bench(c.settings);
        MachineClearLog();
        uint32_t value = 0;
        EXPECT_EQ(_VekBrenqWriteRegisterViaAdminQ(bench.Handle, 0x1E4640, 0x8765'4321),
                  VEK_SUCCESS);
        EXPECT_EQ(_VekBrenqReadRegisterViaAdminQ(bench.Handle, 0x1E4640, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x8765'4321u);
        // A register takes four bytes, so the last valid offset is 0x3FFFFC. An access at 0x3FFFFD
        // would reach past 0x400000, and UINT32_MAX would wrap around if 4 were added in 32 bits.
        for (const uint32_t offset : {0x3F'FFFDu, 0x3F'FFFFu, 0x40'0000u, UINT32_MAX}) {
            EXPECT_EQ(_VekBrenqWriteRegisterViaAdminQ(bench.Handle, offset, 0),
                      VEK_INVALID_MAC_REGISTER);
            EXPECT_EQ(_VekBrenqReadRegisterViaAdminQ(bench.Handle, offset, &value),
                      VEK_INVALID_MAC_REGISTER);
            EXPECT_EQ(VekWriteMacRegister32(bench.Handle, offset, 0), VEK_INVALID_MAC_REGISTER);
            EXPECT_EQ(VekReadMacRegister32(bench.Handle, offset, &value), VEK_INVALID_MAC_REGISTER);
        }
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0x3F'FFFC, &value), VEK_SUCCESS);
        EXPECT_EQ(LoggedOrder({0x1E4640}), c.traffic);
    }
}

}  // namespace
