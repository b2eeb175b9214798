#include <gtest/gtest.h>

#include "module7/hardware/qelt_commands.h"
#include "module7/hardware/qelt_controlq.h"
#include "module7/qelt_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

VEK_STATUS Send(const QELT_BENCH& bench, uint32_t buffer_size = 0) {
    qelt_cq_desc desc = qelt_new_command(0x0002);
    BYTE_LIST buffer(buffer_size);
    return VekSendAdminQCommand(bench.Handle, &desc, sizeof desc,
                                buffer_size != 0 ? buffer.data() : nullptr, buffer_size, 0);
}

bool Post(const QELT_BENCH& bench, uint16_t opcode, const BYTE_LIST& data, uint16_t error = 0) {
    BRENQ_MODEL_DESCRIPTOR event;
    event.Put(0, 2, error != 0 ? 4 : 0);
    event.Put(2, 2, opcode);
    event.Put(6, 2, error);
    return BrenqModelPostEvent(bench.Device, false, event, data);
}

TEST(QeltAdminQueue, StartsOnceAndWithEntriesThatFit) {
    QELT_OPEN_BENCH bench;
    EXPECT_EQ(VekInitializeAdminQ(bench.Handle, 32), VEK_ADMINQ_ALREADY_INITIALIZED);
    EXPECT_EQ(VekStopAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(Send(bench), VEK_NOT_ENABLED);
    EXPECT_EQ(VekCleanupAdminQ(bench.Handle), VEK_SUCCESS);
    for (const uint32_t entries : {1024u, 0x1'0020u}) {
        EXPECT_EQ(VekInitializeAdminQ(bench.Handle, entries), VEK_ADMINQ_INITIALIZATION_FAILED);
    }
    ASSERT_EQ(VekInitializeAdminQ(bench.Handle, 3), VEK_SUCCESS);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(Send(bench), VEK_SUCCESS);
    EXPECT_EQ(qelt_clean_send_queue(bench.Hw(), &bench.Hw()->admin_queue), 2);
}

TEST(QeltAdminQueue, TranslatesEveryEndOfACommand) {
    QELT_OPEN_BENCH bench;
    qelt_cq_desc desc = {};
    EXPECT_EQ(VekSendAdminQCommand(bench.Handle, &desc, 16, nullptr, 0, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(Send(bench, 4097), VEK_ADMINQ_SEND_FAILED);
    EXPECT_EQ(Send(bench, 0x1'0004), VEK_ADMINQ_SEND_FAILED);
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());
    EXPECT_EQ(Send(bench, 4096), VEK_SUCCESS);
    for (const uint16_t retval : {0x0105, 0x0100}) {
        BrenqModelAnswer(bench.Device, 0x0002, retval, 1);
        EXPECT_EQ(Send(bench), VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_EQ(bench.Hw()->admin_queue.last_send_error, retval & 0xFFu);
    }

    BrenqModelFreeze(bench.Device, true);
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(Send(bench), VEK_ADMINQ_TIMEOUT); }), 260, 2);
    for (int i = 1; i < 31; ++i) EXPECT_EQ(Send(bench), VEK_ADMINQ_TIMEOUT);
    EXPECT_EQ(Send(bench), VEK_ADMINQ_SEND_FAILED) << "the ring is full";
    BrenqModelFreeze(bench.Device, false);
    EXPECT_EQ(Send(bench), VEK_SUCCESS);
}

TEST(QeltAdminQueue, AResetDoesNotPassForTheAnswerToTheLastSlot) {
    QELT_OPEN_BENCH bench;
    const qelt_cq_ring& ring = bench.Hw()->admin_queue.send;
    while (ring.next_to_use != ring.count - 1) ASSERT_EQ(Send(bench), VEK_SUCCESS);
    bench.Switches().Intercept = [&](BRENQ_MODEL_COMMAND&) {
        for (const uint32_t cleared : {0x80300, 0x80200}) {
            ModelForceBits(bench.Device, cleared, UINT32_MAX, 0);
        }
        return false;
    };
    EXPECT_EQ(Send(bench), VEK_ADMINQ_TIMEOUT);
}

TEST(QeltAdminQueue, CallsTheCookieWhenTheSlotIsReclaimed) {
    QELT_OPEN_BENCH bench;
    static std::vector<uint32_t> builds;
    builds.clear();
    const qelt_cq_completion note = [](qelt_hw*, qelt_cq_desc* d) { builds.push_back(d->param1); };
    qelt_cq_desc desc = qelt_new_command(0x0001);
    desc.cookie_high = static_cast<uint32_t>(reinterpret_cast<uint64_t>(note) >> 32);
    desc.cookie_low = static_cast<uint32_t>(reinterpret_cast<uint64_t>(note));
    ASSERT_EQ(VekSendAdminQCommand(bench.Handle, &desc, 32, nullptr, 0, 1), VEK_SUCCESS);
    EXPECT_EQ(desc.param1, 40'123u);
    EXPECT_TRUE(builds.empty());
    for (int i = 0; i < 2; ++i) EXPECT_EQ(VekCleanupAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(builds, std::vector<uint32_t>{40'123});
}

TEST(QeltAdminQueue, DeliversEventsRoundTheRing) {
    for (const char* mode : {"", kDriverMode}) {
        QELT_OPEN_BENCH bench("", mode);
        qelt_cq_desc desc;
        BYTE_LIST buffer(4);
        uint32_t pending = 9;
        const auto receive = [&] {
            return VekReceiveAdminQEvent(bench.Handle, &desc, 32, buffer.data(), 4, &pending);
        };
        for (uint8_t i = 1; i < 70; i += 3) {
            MachineFail(MACHINE_REQUEST, 1);
            EXPECT_EQ(receive(), VEK_NO_RECEIVE_PENDING);
            MachineFail(MACHINE_REQUEST, 0);
            ASSERT_TRUE(Post(bench, i, {1, 2, 3, 4, 5}) && Post(bench, i + 1, {i}, 0x33) &&
                        Post(bench, i + 2, {}));
            EXPECT_EQ(receive(), VEK_SUCCESS);
            EXPECT_EQ(std::tuple(desc.opcode, buffer, pending),
                      std::tuple(i, BYTE_LIST{1, 2, 3, 4}, 2));
            EXPECT_EQ(receive(), VEK_ADMINQ_COMMAND_FAILED);
            EXPECT_EQ(std::tuple(desc.retval, buffer, pending),
                      std::tuple(0x33, BYTE_LIST{i, 0, 0, 0}, 1));
            EXPECT_EQ(receive(), VEK_SUCCESS);
        }
        EXPECT_EQ(receive(), VEK_NO_RECEIVE_PENDING);
        EXPECT_EQ(std::tuple(desc.opcode, pending), std::tuple(0, 0));

        ASSERT_TRUE(Post(bench, 1, {1, 2, 3, 4, 5}));
        qelt_cq_event event = {{}, 0, 4, buffer.data()};
        EXPECT_EQ(qelt_receive_control_event(bench.Hw(), &bench.Hw()->admin_queue, &event, nullptr),
                  QELT_SUCCESS);
        EXPECT_EQ(event.message_length, 4);
    }
}

TEST(QeltAdminQueue, ADeviceThatIsGoneEndsEveryLoop) {
    QELT_OPEN_BENCH bench;
    for (const uint32_t head : {0x80300, 0x80380}) ModelForceBits(bench.Device, head, ~0u, ~0u);
    qelt_cq_desc desc;
    uint32_t pending = 9;
    EXPECT_EQ(VekReceiveAdminQEvent(bench.Handle, &desc, 32, nullptr, 0, &pending),
              VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(pending, 0u);
    EXPECT_EQ(qelt_clean_send_queue(bench.Hw(), &bench.Hw()->admin_queue), 0);
    EXPECT_EQ(Send(bench), VEK_ADMINQ_SEND_FAILED);
}

TEST(QeltAdminQueue, AsksForTheVersionTenTimes) {
    QELT_BENCH bench;
    BrenqModelFreeze(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(bench.Open(), VEK_ADMINQ_INITIALIZATION_FAILED);
    EXPECT_EQ(std::ranges::count(LoggedWritesTo(0x80400), 1u), 10);
}

TEST(QeltAdminQueue, ASecondAttemptArmsTheSlotsOfUnreadEvents) {
    QELT_OPEN_BENCH bench;
    ASSERT_TRUE(Post(bench, 1, {}));
    bench.Switches().Failure = BRENQ_MODEL_FAILURE::SILENCE;
    MachineFail(MACHINE_COMMAND, 1);
    ASSERT_EQ(qelt_check_firmware_api(bench.Hw()), QELT_SUCCESS);
    ASSERT_TRUE(Post(bench, 2, {7}));
    qelt_cq_desc desc;
    uint8_t byte = 0;
    EXPECT_EQ(VekReceiveAdminQEvent(bench.Handle, &desc, 32, &byte, 1, nullptr), VEK_SUCCESS);
    EXPECT_EQ(byte, 7);
}

TEST(QeltAdminQueue, TracesDescriptorAndBuffer) {
    QELT_OPEN_BENCH bench;
    qelt_version_record record = {{1, 2, 3, 4}, "%s and seventeen!"};
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    ASSERT_EQ(qelt_aq_send_version_record(bench.Hw(), &record), QELT_SUCCESS);
    EXPECT_EQ(trace.Count("CQ CMD: opcode 0x0002, flags 0x3400, datalen 0x0011, retval 0x0000\n"),
              2u);
    EXPECT_EQ(trace.Count("\tparam (0,1)  0x04030201 0x00000000\n"), 2u);
    EXPECT_EQ(trace.Count("\t0x0010  21 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00\n"), 2u);
}

TEST(QeltAdminQueue, OnlyAProgrammedQueueOfKindOneAnnouncesItsShutdown) {
    for (const bool programmed : {true, false}) {
        QELT_OPEN_BENCH bench;
        qelt_cq_info* queue = &bench.Hw()->admin_queue;
        queue->kind = 1;
        if (!programmed) {
            MachineClearLog();
            EXPECT_EQ(MillisecondsOf([&] { qelt_zero_queue_lengths(bench.Hw(), queue); }), 2u);
            EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x80200, 0}, {0x80280, 0}}));
            EXPECT_EQ(Send(bench), VEK_NOT_ENABLED);
        }
        // Every command waits 10 ms, whether the device takes it or not.
        EXPECT_EQ(MillisecondsOf([&] { (void)VekStopAdminQ(bench.Handle); }) >= 10, programmed);
        if (!programmed) continue;
        ASSERT_EQ(BrenqModelOpcodes(bench.Device), std::vector<uint16_t>{0x0003});
        EXPECT_EQ(BrenqModelCommands(bench.Device).at(0).Request.Get(16, 4), 2u);
    }
}

TEST(QeltMailbox, HasItsOwnRegistersAndNoEnableBit) {
    QELT_OPEN_BENCH bench;
    qelt_hw* hw = bench.Hw();
    EXPECT_FALSE(qelt_is_control_queue_programmed(hw, &hw->mailbox_queue));
    qelt_set_mailbox_queue_registers(hw);
    MachineClearLog();
    ASSERT_EQ(qelt_init_control_queue_rings(hw, &hw->mailbox_queue), QELT_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Places(),
              (std::vector<uint64_t>{0x223680, 0x224680, 0x222680, 0x220680, 0x221680, 0x228680,
                                     0x229680, 0x227680, 0x225680, 0x226680, 0x229680}));
    EXPECT_EQ(LOG_VIEW().Writes().At({0x222680, 0x227680}).Dwords(), std::vector<uint32_t>(2, 32));
    EXPECT_TRUE(qelt_is_control_queue_programmed(hw, &hw->mailbox_queue));
    EXPECT_EQ(qelt_init_control_queue_rings(hw, &hw->mailbox_queue), -3);
    EXPECT_EQ(qelt_shutdown_control_queue(hw, &hw->mailbox_queue), QELT_SUCCESS);
    bench.Close();
    EXPECT_EQ(bench.Leftovers(), "");
}

}  // namespace
