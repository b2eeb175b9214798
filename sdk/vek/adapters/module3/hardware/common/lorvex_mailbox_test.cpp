/*
 * Drives both ends of one mailbox over a modelled adapter and compares statuses, counters,
 * registers and the log. BOTH_SIDES holds two lorvex_hw objects on the same device: what one
 * writes, the other checks for and reads, and that read is the acknowledgement the writer then
 * finds. Checks consume what they find, so the order of the calls in a test is part of what it
 * proves.
 */
#include "module3/hardware/common/lorvex_mailbox.h"

#include <gtest/gtest.h>

#include <numeric>

#include "machine/kit/inspect.h"
#include "machine/models/lorvex/mailbox_model.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using MESSAGE = std::vector<uint32_t>;

// 40 = 2 * 16 + 8, so its cause bits lie beyond the first cause register, and functions 8 and 40
// share a position in words of 16 and of 32 bits.
constexpr uint16_t kVf = 40;

// The test plays both drivers.
struct BOTH_SIDES : LORVEX_BENCH {
    explicit BOTH_SIDES(const char* port = "device=0x10FB")
        : LORVEX_BENCH(port, "adapter 0:4:0.0 lorvex device=0x10ED port=0:3:0.0 vf=40\n"),
          Vf(AttachHw("0:4:0.0")) {
        // With the model's own port driver absent, the answers come from the test's calls alone.
        LorvexModelSetPortDriver(Device, LORVEX_MODEL_PORT_DRIVER::ABSENT);
        // Neither set-up gives mbx.poll_count a value, so posted calls fail until a test sets one.
        lorvex_init_mbx_params_pf(Hw);
        lorvex_init_mbx_params_vf(Vf);
    }
    lorvex_hw* Vf;
};

MESSAGE Counters(const lorvex_hw* hw) {
    return {hw->mbx.messages_sent, hw->mbx.messages_received, hw->mbx.acknowledgements,
            hw->mbx.requests};
}

TEST(Mailbox, CarriesMessagesBothWays) {
    BOTH_SIDES sides;
    for (const auto& [from, to] : {std::pair{sides.Vf, sides.Hw}, {sides.Hw, sides.Vf}}) {
        MESSAGE sent(16);
        // Starts at the sender's device id, so the second direction cannot pass on words that the
        // first left in the shared buffer.
        std::iota(sent.begin(), sent.end(), from->device_id);
        EXPECT_EQ(lorvex_check_for_msg(to, kVf), LORVEX_FAIL_MAILBOX);
        ASSERT_EQ(lorvex_write_mbx(from, sent.data(), 16, kVf), LORVEX_SUCCESS);
        // Arrival alone is no acknowledgement; that comes with the read below.
        EXPECT_EQ(lorvex_check_for_ack(from, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_EQ(lorvex_check_for_msg(to, kVf), LORVEX_SUCCESS);
        MESSAGE received(16);
        // Asks for 20 words with room for 16: the cut to mbx.size keeps the read inside the
        // vector.
        ASSERT_EQ(lorvex_read_mbx(to, received.data(), 20, kVf), LORVEX_SUCCESS);
        EXPECT_EQ(received, sent);
        // On the virtual function's side this read clears the acknowledgement in the register.
        EXPECT_EQ(lorvex_check_for_msg(from, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_EQ(lorvex_check_for_ack(from, kVf), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_check_for_ack(from, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_FALSE(LorvexModelIsMailboxLocked(sides.Device, kVf));
    }
    // The failed checks above have added nothing: each side counts one of each kind.
    EXPECT_EQ(Counters(sides.Hw), (MESSAGE{1, 1, 1, 1}));
    EXPECT_EQ(Counters(sides.Vf), (MESSAGE{1, 1, 1, 1}));
}

TEST(Mailbox, TakesNoEarlierIndicationForTheAnswerAndRespectsTheLock) {
    for (const bool port_writes : {true, false}) {
        BOTH_SIDES sides;
        lorvex_hw* writer = port_writes ? sides.Hw : sides.Vf;
        lorvex_hw* other = port_writes ? sides.Vf : sides.Hw;
        uint32_t word = 5;
        ASSERT_EQ(lorvex_write_mbx(other, &word, 1, kVf), LORVEX_SUCCESS);
        // A plain read does not ask whether a message waits, so `other` can read back its own
        // word. The writer now has an old message and an old acknowledgement pending.
        ASSERT_EQ(lorvex_read_mbx(other, &word, 1, kVf), LORVEX_SUCCESS);  // acknowledges
        writer->mbx.poll_count = 3;
        EXPECT_EQ(lorvex_write_posted_mbx(writer, &word, 1, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_EQ(lorvex_read_posted_mbx(writer, &word, 1, kVf), LORVEX_FAIL_MAILBOX);

        ASSERT_EQ(
            port_writes ? lorvex_obtain_mbx_lock_vf(other) : lorvex_obtain_mbx_lock_pf(other, kVf),
            LORVEX_SUCCESS);
        // `other` holds the lock, which both a write and a read need.
        EXPECT_EQ(lorvex_write_mbx(writer, &(word = 6), 1, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_EQ(lorvex_read_mbx(writer, &word, 1, kVf), LORVEX_FAIL_MAILBOX);
        // A mailbox takes 16 words of 4 bytes, hence 64 * kVf. The 5 of the posted write is still
        // there, so the refused 6 never reached the buffer.
        EXPECT_EQ(ModelRegister(sides.Device, 0x13000 + 64 * kVf), 5u);
        // The posted write itself consumed the old message and acknowledgement, which gives the
        // last two counts; otherwise the posted calls would have taken them for answers.
        EXPECT_EQ(Counters(writer), (MESSAGE{1, 0, 1, 1}));
    }
}

TEST(Mailbox, TouchesNothingBeyondItsWordsAndFunctions) {
    BOTH_SIDES sides;
    MESSAGE message(17);
    // Drops what the set-up logged, so the empty log below speaks for the refused calls alone.
    MachineClearLog();
    for (lorvex_hw* hw : {sides.Hw, sides.Vf}) {
        EXPECT_EQ(lorvex_write_posted_mbx(hw, message.data(), 1, kVf),
                  LORVEX_FAIL_MAILBOX);  // no poll count yet
        hw->mbx.poll_count = 3;
        EXPECT_EQ(lorvex_write_mbx(hw, message.data(), 17, kVf), LORVEX_FAIL_MAILBOX);
        EXPECT_EQ(lorvex_write_posted_mbx(hw, message.data(), 17, kVf), LORVEX_FAIL_MAILBOX);
    }
    EXPECT_EQ(lorvex_write_mbx(sides.Hw, message.data(), 1, 64), LORVEX_FAIL_MAILBOX);
    EXPECT_EQ(lorvex_read_mbx(sides.Hw, message.data(), 1, 64), LORVEX_FAIL_MAILBOX);
    for (const auto check : {lorvex_check_for_msg, lorvex_check_for_ack, lorvex_check_for_rst}) {
        EXPECT_EQ(check(sides.Hw, 64), LORVEX_FAIL_MAILBOX);
    }
    EXPECT_EQ(LOG_VIEW().Text(), "");

    ASSERT_EQ(lorvex_write_mbx(sides.Hw, message.data(), 16, kVf), LORVEX_SUCCESS);
    message[16] = 7;
    // Mailbox 64 does no harm on this side, and the poll count of 3 comes from the loop above. Of
    // the 17 words 16 are read, so the 7 stays.
    EXPECT_EQ(lorvex_read_posted_mbx(sides.Vf, message.data(), 17, 64), LORVEX_SUCCESS);
    EXPECT_EQ(message[16], 7u);
}

TEST(Mailbox, PausesOnlyBetweenItsChecks) {
    BOTH_SIDES sides;
    sides.Vf->mbx.poll_count = 3;
    const uint64_t start = MachineTime();
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(lorvex_poll_for_msg(sides.Vf, 0), LORVEX_FAIL_MAILBOX);
    EXPECT_TRUE(trace.Has(" lorvex_poll_for_msg: Polling for VF0 mailbox message timedout\n"));
    // Three checks have two pauses of 500 between them. The division drops the little time that
    // the checks take; a pause after the last one would give 3.
    EXPECT_EQ((MachineTime() - start) / 500, 2u);
}

TEST(Mailbox, ShowsAResetOnceToBothSides) {
    for (const char* port : {"device=0x10FB", "device=0x7100", "device=0x7200"}) {
        SCOPED_TRACE(port);
        BOTH_SIDES sides(port);
        EXPECT_EQ(lorvex_check_for_rst(sides.Vf, 0), LORVEX_SUCCESS);  // that of power-on
        // The virtual function resets itself through its own register, and the port has to notice.
        ASSERT_EQ(VekWriteMacRegister32(sides.Vf->adapter, 0x0, 1u << 26), VEK_SUCCESS);
        MachineDelay(1000);
        // Function 8 must neither report the reset of function 40 nor consume it, as the next
        // check on the port's side shows.
        EXPECT_EQ(lorvex_check_for_rst(sides.Hw, kVf - 32), LORVEX_FAIL_MAILBOX);
        for (lorvex_hw* hw : {sides.Hw, sides.Vf}) {
            EXPECT_EQ(lorvex_check_for_rst(hw, kVf), LORVEX_SUCCESS);
            EXPECT_EQ(lorvex_check_for_rst(hw, kVf), LORVEX_FAIL_MAILBOX);
        }
        EXPECT_EQ(sides.Hw->mbx.resets, 1u);
    }
}

TEST(Mailbox, IsMissingOnTheFirstGeneration) {
    LORVEX_BENCH bench("device=0x10C7");
    lorvex_init_mbx_params_pf(bench.Hw);
    uint32_t word = 0;
    EXPECT_EQ(lorvex_read_mbx(bench.Hw, &word, 1, 0), LORVEX_FAIL_MAILBOX);
    EXPECT_EQ(lorvex_check_for_msg(bench.Hw, 0), LORVEX_FAIL_MAILBOX);
    // Without a set-up mbx.size is 0: one word is already too long, while a write of none passes
    // the size test and finds no operation.
    EXPECT_EQ(lorvex_write_mbx(bench.Hw, &word, 1, 0), LORVEX_FAIL_MAILBOX);
    EXPECT_EQ(lorvex_write_mbx(bench.Hw, &word, 0, 0), LORVEX_SUCCESS);
}

}  // namespace
