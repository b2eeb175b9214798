#include "module0/hardware/common/dovra_mailbox.h"

#include <gtest/gtest.h>

#include <numeric>

#include "machine/models/dovra/mailbox_model.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_fixture.h"
#include "testing/log_fixture.h"

namespace {

using WORDS = std::vector<uint32_t>;

// The test drives both ends of mailbox 3.
struct BOTH_ENDS : DOVRA_BENCH {
    BOTH_ENDS()
        : DOVRA_BENCH("device=0x46C0", "adapter 0:4:0.0 dovra device=0x4840 port=0:3:0.0 vf=3\n") {
        DovraModelSetPortDriver(Device, DOVRA_MODEL_PORT_DRIVER::ABSENT);
        EXPECT_EQ(dovra_init_mbx_params_pf(Hw), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_setup_init_funcs(Vf, true), DOVRA_SUCCESS);
    }
    dovra_hw* Vf = AttachHw("0:4:0.0");
};

TEST(DovraMailbox, CarriesMessagesBothWaysWithinSixteenWords) {
    for (bool from_port : {true, false}) {
        SCOPED_TRACE(from_port);
        BOTH_ENDS ends;
        dovra_hw* sender = from_port ? ends.Hw : ends.Vf;
        dovra_hw* receiver = from_port ? ends.Vf : ends.Hw;
        const uint16_t out = from_port ? 3 : 0, in = from_port ? 0 : 3;
        WORDS message(17);
        std::iota(message.begin(), message.end(), 100);

        MachineClearLog();
        EXPECT_EQ(dovra_write_posted_mbx(sender, message.data(), 1, out),
                  DOVRA_FAIL_MBX);  // no budget
        EXPECT_EQ(dovra_read_posted_mbx(receiver, message.data(), 1, in), DOVRA_FAIL_MBX);
        sender->mbx.timeout_polls = receiver->mbx.timeout_polls = 5;
        EXPECT_EQ(dovra_write_mbx(sender, message.data(), 17, out), DOVRA_FAIL_MBX);
        EXPECT_EQ(dovra_write_posted_mbx(sender, message.data(), 17, out), DOVRA_FAIL_MBX);
        EXPECT_EQ(LOG_VIEW().Text(), "");

        for (auto read : {dovra_read_posted_mbx, dovra_read_mbx}) {
            ASSERT_EQ(dovra_write_mbx(sender, message.data(), 16, out), DOVRA_SUCCESS);
            EXPECT_EQ(dovra_check_for_ack(sender, out), DOVRA_FAIL_MBX);
            EXPECT_EQ(dovra_check_for_ack(receiver, in), DOVRA_FAIL_MBX);  // keeps the other bits
            WORDS arrived(17, 116);
            EXPECT_EQ(read(receiver, arrived.data(), 17, in), DOVRA_SUCCESS);
            EXPECT_EQ(arrived, message);
            EXPECT_EQ(dovra_check_for_msg(receiver, in),
                      read == dovra_read_mbx ? DOVRA_SUCCESS : DOVRA_FAIL_MBX);
        }
        EXPECT_EQ(dovra_poll_for_ack(sender, out), DOVRA_SUCCESS);

        EXPECT_EQ(dovra_write_posted_mbx(sender, message.data(), 1, out), DOVRA_FAIL_MBX);
        EXPECT_EQ(sender->mbx.timeout_polls, 0u);
        EXPECT_EQ((WORDS{sender->mbx.messages_sent, sender->mbx.acks_seen,
                         receiver->mbx.messages_received, receiver->mbx.requests_seen}),
                  (WORDS{3, 2, 2, 2}));
    }
}

TEST(DovraMailbox, NeitherSideTouchesABufferThatTheOtherOwns) {
    BOTH_ENDS ends;
    uint32_t word = 7;
    ASSERT_EQ(dovra_obtain_mbx_lock_vf(ends.Vf), DOVRA_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(dovra_write_mbx(ends.Hw, &word, 1, 3), DOVRA_FAIL_MBX);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES(11, {0xC0C, 8}));
    EXPECT_EQ(dovra_read_mbx(ends.Hw, &word, 1, 3), DOVRA_FAIL_MBX);
    EXPECT_EQ(dovra_write_mbx(ends.Vf, &word, 1, 0), DOVRA_SUCCESS);

    ASSERT_EQ(dovra_obtain_mbx_lock_pf(ends.Hw, 3), DOVRA_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(dovra_write_mbx(ends.Vf, &word, 1, 0), DOVRA_FAIL_MBX);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES(11, {0xC40, 4}));
    EXPECT_EQ(dovra_read_mbx(ends.Vf, &word, 1, 0), DOVRA_FAIL_MBX);
}

TEST(DovraMailbox, ThePortHasSixteenAndSeesTheirResets) {
    BOTH_ENDS ends;
    uint32_t word = 0xDEADBEEF, back = 0;
    EXPECT_EQ(dovra_write_mbx(ends.Hw, &word, 1, 15), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_read_mbx(ends.Hw, &back, 1, 15), DOVRA_SUCCESS);
    EXPECT_EQ(back, word);
    MachineClearLog();
    for (uint16_t number : {16, 33}) {
        EXPECT_EQ(dovra_write_mbx(ends.Hw, &word, 1, number), DOVRA_FAIL_MBX);
        EXPECT_EQ(dovra_read_mbx(ends.Hw, &word, 1, number), DOVRA_FAIL_MBX);
        for (auto check : {dovra_check_for_msg, dovra_check_for_ack, dovra_check_for_rst}) {
            EXPECT_EQ(check(ends.Hw, number), DOVRA_FAIL_MBX);
        }
    }
    EXPECT_EQ(LOG_VIEW().Text(), "");

    EXPECT_EQ(dovra_reset_hw(ends.Vf), DOVRA_FAIL_MBX);
    EXPECT_EQ(dovra_check_for_rst(ends.Hw, 2), DOVRA_FAIL_MBX);
    EXPECT_EQ(dovra_check_for_rst(ends.Hw, 3), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_check_for_rst(ends.Hw, 3), DOVRA_FAIL_MBX);

    dovra_hw other = {};
    other.mac.type = dovra_K330;
    EXPECT_EQ(dovra_init_mbx_params_pf(&other), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_read_mbx(&other, &word, 1, 0), DOVRA_FAIL_MBX);
}

}  // namespace
