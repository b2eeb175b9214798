#include "module7/hardware/qelt_nvm.h"

#include <gtest/gtest.h>

#include "module7/qelt_fixture.h"

namespace {

TEST(QeltNvm, TransfersStayInsideOneSectorOfTheShadowRam) {
    QELT_OPEN_BENCH bench;
    std::vector<uint16_t> words(3000);
    for (const auto& [offset, count] : {std::pair(0x7FFFu, 2u), {0, 2049}, {2046, 4}, {~0u, 2}}) {
        EXPECT_EQ(qelt_read_nvm_aq(bench.Hw(), 0, offset, count, words.data(), true), -50);
        EXPECT_EQ(__qelt_write_nvm_buffer(bench.Hw(), 0, offset, count, words.data()), -50);
    }
    EXPECT_EQ(qelt_aq_read_nvm(bench.Hw(), 0, 0x100'0000, 2, words.data(), true), -1);
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());

    QeltModelSetWord(bench.Device, 3999, 0x1234);
    uint32_t count = 3000;
    EXPECT_EQ(qelt_read_nvm_buffer(bench.Hw(), 1000, &count, words.data()), QELT_SUCCESS);
    EXPECT_EQ(BrenqModelOpcodes(bench.Device), (std::vector<uint16_t>{8, 0x701, 0x701, 9}));
    EXPECT_EQ(bench.NvmCommands(0x0701), "0:2000+2096 0:4096+3904.");
    EXPECT_EQ(words.back(), 0x1234);
    MachineFail(MACHINE_COMMAND, 2);
    EXPECT_EQ(qelt_read_nvm_buffer_held(bench.Hw(), 1000, &count, words.data()), QELT_CQ_FAILED);
    EXPECT_EQ(count, 1048u);
}

TEST(QeltNvm, WaitsEighteenSecondsForAnotherOwner) {
    const struct {
        const char* what;
        uint32_t held_ms, timer_offset;
        qelt_status status;
        uint32_t waited_ms;
    } cases[] = {
        {"free", 0, 0, QELT_SUCCESS, 0},
        {"given back", 5'000, 0, QELT_SUCCESS, 5'000},
        {"never given back", UINT32_MAX, 0, QELT_CQ_FAILED, 18'000},
        {"the timer wraps meanwhile", UINT32_MAX, 0u - 5'000'000, QELT_CQ_FAILED, 18'000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        QELT_OPEN_BENCH bench;
        bench.Switches().TimerOffset = c.timer_offset;
        BrenqModelOtherAgentHoldsNvm(bench.Device, c.held_ms);
        EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(qelt_acquire_nvm(bench.Hw(), 1), c.status); }),
                    c.waited_ms, 50);
        EXPECT_NEAR(bench.Hw()->nvm.semaphore_deadline,
                    c.status == QELT_SUCCESS ? MachineTime() + 180e6 : 0, 11'000);
    }
}

TEST(QeltNvm, IsAskedForMoreTimeOnlyWhereItsGrantNamesAShortOne) {
    for (const uint32_t granted_ms : {0u, 1'000u, UINT32_MAX}) {
        SCOPED_TRACE(granted_ms);
        QELT_OPEN_BENCH bench;
        bench.Switches().LockMilliseconds = granted_ms;
        ASSERT_EQ(qelt_acquire_nvm(bench.Hw(), 2), QELT_SUCCESS);
        MachineDelay(2'000'000);
        BrenqModelForgetCommands(bench.Device);
        bool waited = false;
        EXPECT_EQ(qelt_keep_nvm(bench.Hw(), &waited), QELT_SUCCESS);
        EXPECT_EQ(BrenqModelCommands(bench.Device).empty(), granted_ms != 1'000);
    }
}

TEST(QeltNvm, ALockWhoseRenewalWasRefusedIsLostWhateverTheTimerSays) {
    for (const uint32_t timer_offset : {0u, 0x9000'0000u}) {
        QELT_OPEN_BENCH bench;
        bench.Switches().TimerOffset = timer_offset;
        bench.Switches().LockMilliseconds = 70'000;
        ASSERT_EQ(qelt_acquire_nvm(bench.Hw(), 2), QELT_SUCCESS);
        bool waited = false;
        EXPECT_EQ(qelt_keep_nvm(bench.Hw(), &waited), QELT_SUCCESS);
        EXPECT_FALSE(waited);
        BrenqModelOtherAgentHoldsNvm(bench.Device, UINT32_MAX);
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(qelt_keep_nvm(bench.Hw(), &waited), QELT_CQ_FAILED) << timer_offset;
        }
    }
}

TEST(QeltNvm, AsksAgainOnlyWhereThatCanHelp) {
    QELT_OPEN_BENCH bench;
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(qelt_acquire_nvm(bench.Hw(), 1), QELT_CQ_FAILED);
    EXPECT_EQ(BrenqModelOpcodes(bench.Device).size(), 1u);

    bench.Switches().Failure = BRENQ_MODEL_FAILURE::SILENCE;
    for (const auto& [lost, step] :
         {std::pair(MACHINE_COMMAND, 1), {MACHINE_READ, 1}, {MACHINE_READ, 2}}) {
        ASSERT_EQ(qelt_acquire_nvm(bench.Hw(), 1), QELT_SUCCESS);
        MachineFail(lost, step);
        qelt_release_nvm(bench.Hw());
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u) << step;
    }

    bench.Hw()->nvm.blank = true;
    BrenqModelForgetCommands(bench.Device);
    EXPECT_EQ(qelt_acquire_nvm(bench.Hw(), 1), QELT_SUCCESS);
    qelt_release_nvm(bench.Hw());
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());
}

}  // namespace
