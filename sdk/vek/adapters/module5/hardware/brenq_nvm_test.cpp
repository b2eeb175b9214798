/*
 * Runs the NVM functions against a model of the controller, which each test builds as a
 * BRENQ_HW_BENCH. A test prepares the model with words, forced register bits, answers or lost
 * accesses, calls a function through bench.Hw or bench.Handle, and compares the status, often also
 * the time taken and what the model then holds. Reads go through a control register or as admin
 * commands, depending on the device in the settings, so shared rules are run with both. Tests that
 * write words acquire the NVM first, and the model reports who may access it.
 */
#include "module5/hardware/brenq_nvm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>
#include <utility>

#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr const char* kSecondGeneration = "device=0x37CC";
constexpr const char* kBothGenerations[] = {"", kSecondGeneration};

// The end is exclusive. Because the factor is odd, the low 16 bits differ from word to word: word
// 1 gives 40504, word 2 gives 81007, which is 15471 in 16 bits. A word taken from the wrong place
// is therefore noticed.
void FillWithPattern(const BRENQ_HW_BENCH& bench, uint32_t first, uint32_t end) {
    for (uint32_t word = first; word < end; ++word) {
        BrenqModelSetWord(bench.Device, word, word * 40'503 + 1);
    }
}

// The size is 512 words shifted left by bits 7:5 of 0xB6100: 0 gives 512, 6 gives 32768, and 7
// gives 65536, which a 16-bit count holds as 0. Reading at the index equal to the size must fail,
// so with size 0 even word 0 is refused.
TEST(BrenqNvm, TakesSizeAndModeFromTheRegisters) {
    BRENQ_HW_BENCH bench;
    const std::pair<uint32_t, uint16_t> sizes[] = {{0, 512}, {6, 32768}, {7, 0}};
    for (auto [exponent, words] : sizes) {
        ModelForceBits(bench.Device, 0xB6100, 0xE0, exponent << 5);
        EXPECT_EQ(brenq_init_nvm(bench.Hw), 0);
        EXPECT_EQ(bench.Hw->nvm.shadow_ram_words, words);
        uint16_t value = 0;
        EXPECT_EQ(brenq_read_nvm_word(bench.Hw, words, &value), -5);
        // A size below a sector has no checksum.
        EXPECT_EQ(brenq_calc_nvm_checksum(bench.Hw, &value), words == 32768 ? 0 : -2);
    }
    // With bit 6 of 0xB6108 clear, init returns -59. Acquire and release still succeed, but
    // without a command to the firmware.
    ModelForceBits(bench.Device, 0xB6108, 0x40, 0);
    EXPECT_EQ(brenq_init_nvm(bench.Hw), -59);
    EXPECT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_WRITE), 0);
    brenq_release_nvm(bench.Hw);
    EXPECT_TRUE(bench.Opcodes().empty());
}

// Taken for blank, a sound NVM would be written past the firmware.
TEST(BrenqNvmStart, ALostReadChangesNeitherSizeNorMode) {
    // A lost size read taken at its face value, all ones, would put 7 into the size field and so
    // give 0 words. Disarm must confirm that the failure struck, or the run would prove nothing.
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_REQUEST}) {
        BRENQ_HW_BENCH bench("", kDriverMode);
        FailEachStep({.Event = event, .Last = 2}, [&](FAILING_STEP& step) {
            step.Arm();
            EXPECT_EQ(brenq_init_nvm(bench.Hw), 0);
            EXPECT_TRUE(step.Disarm());
            EXPECT_EQ(bench.Hw->nvm.shadow_ram_words, 32768);
        });
    }
}

// The limit is a time and not a number of tries, so slow answers leave it at 18 s. It also has to
// hold while the timer at 0x881BC wraps or stands still. A refusal without a time ends at once.
TEST(BrenqNvmLock, WaitsEighteenSecondsForAnotherOwner) {
    using B = BRENQ_HW_BENCH&;
    const struct {
        const char* what;
        uint32_t held_ms;
        // Runs after the hold is set up and before the measurement. The wrap cases put the timer
        // 1,000,000 microseconds below its wrap, so it passes 0 one second into the wait.
        void (*prepare)(B bench);
        int32_t status;
        uint64_t milliseconds;
    } cases[] = {
        {"free", 0, [](B) {}, 0, 0},
        {"released in time", 5'000, [](B) {}, 0, 5'000},
        {"never released", UINT32_MAX, [](B) {}, -53, 18'000},
        {"slow firmware", UINT32_MAX, [](B b) { b.Switches.CommandLatency = 9'500; }, -53, 18'000},
        {"the timer wraps meanwhile", 5'000,
         [](B b) { b.Switches.TimerOffset = -MachineTime() - 1'000'000; }, 0, 5'000},
        {"the timer wraps, never released", UINT32_MAX,
         [](B b) { b.Switches.TimerOffset = -MachineTime() - 1'000'000; }, -53, 18'000},
        {"the timer stands", UINT32_MAX, [](B b) { ModelForceBits(b.Device, 0x881BC, ~0u, 7); },
         -53, 18'000},
        {"refused without a time", 0, [](B b) { BrenqModelAnswer(b.Device, 0x0008, 9); }, -53, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_HW_BENCH bench;
        BrenqModelOtherAgentHoldsNvm(bench.Device, c.held_ms);
        c.prepare(bench);
        int32_t status = 1;
        EXPECT_NEAR(
            MillisecondsOf([&] { status = brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_WRITE); }),
            c.milliseconds, 40);
        EXPECT_EQ(status, c.status);
        // The model reports 2 for write access, 1 for read access and 0 for none.
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), status == 0 ? 2u : 0u);
        // The deadline is the timer at the grant plus 180 s in microseconds, added in 64 bits so
        // that it may exceed what the 32-bit register can show. A failed acquire leaves 0.
        const uint64_t granted_until = ModelRegister(bench.Device, 0x881BC) + 180'000'000ull;
        EXPECT_NEAR(bench.Hw->nvm.semaphore_deadline, status == 0 ? granted_until : 0, 100);
    }
}

// With 90 of 180 s left brenq_keep_nvm sends no request; with 79 s left it asks again, which gives
// another agent the chance to get in first. If that agent never lets go, the call ends with -53
// and the access is lost.
TEST(BrenqNvmLock, IsRenewedInTimeAndWaitedForWhenAnotherAgentIsFaster) {
    const struct {
        const char* what;
        uint32_t granted;  // seconds
        uint64_t passed;
        // Rows that expect no request carry 50 as well: a needless request would let the other
        // agent in and turn `waited` true.
        uint32_t others_ms;
        int32_t status;
        uint32_t access;
        bool waited;
    } cases[] = {
        {"time enough", 180, 90, 50, 0, 2, false},
        {"little left", 180, 101, 0, 0, 2, false},
        {"little left, and another agent reads", 180, 101, 50, 0, 2, true},
        {"little left, and another agent stays", 180, 101, UINT32_MAX, -53, 0, true},
        {"lapsed", 180, 181, 0, 0, 2, false},
        {"lapsed, and another agent was faster", 180, 181, 1'000, 0, 2, true},
        {"granted without a time", 0, 90, 50, 0, 0, false},
        {"granted for longer than the timer takes to wrap", 4'294'967, 90, 50, 0, 2, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_HW_BENCH bench;
        // 4,294,967 s is the largest whole number of seconds whose milliseconds fit 32 bits. It is
        // far more than the 4,295 s or so in which a 32-bit count of microseconds wraps.
        bench.Switches.LockMilliseconds = c.granted * 1000;
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_WRITE), 0);
        MachineDelay(c.passed * 1'000'000);
        uint32_t others_ms = c.others_ms;
        // Installed after the first acquire, which has to go undisturbed. The other agent takes
        // the lock when a request arrives; the exchange leaves 0 behind, so this happens once and
        // a later request can succeed.
        bench.Switches.Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
            const bool asks = command.Request.Opcode() == 0x0008;
            if (asks && others_ms != 0)
                BrenqModelOtherAgentHoldsNvm(bench.Device, std::exchange(others_ms, 0));
            return false;
        };
        bool waited = false;
        EXPECT_EQ(brenq_keep_nvm(bench.Hw, &waited), c.status);
        EXPECT_EQ(waited, c.waited);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), c.access);
    }
}

TEST(BrenqNvmLock, ReleaseIsRepeatedUntilTheFirmwareHasAnswered) {
    BRENQ_HW_BENCH bench;
    ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_READ), 0);
    // A refusal is an answer too: after error 9 the release is not repeated, and the read access
    // stays.
    BrenqModelAnswer(bench.Device, 0x0009, 9, 1);
    brenq_release_nvm(bench.Hw);
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 1u);

    bench.Switches.Failure = BRENQ_MODEL_FAILURE::SILENCE;
    // When the command or a read is lost, there is no answer to go by, so the release must be sent
    // again. The failure is set after the acquire so that it strikes the release.
    for (const MACHINE_EVENT lost : {MACHINE_COMMAND, MACHINE_READ}) {
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_READ), 0);
        MachineFail(lost, 1);
        brenq_release_nvm(bench.Hw);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u) << lost;
    }
}

TEST(BrenqNvm, BothRoutesReadUpToTheLastWord) {
    for (const char* settings : kBothGenerations) {
        SCOPED_TRACE(settings);
        BRENQ_HW_BENCH bench(settings);
        bench.Switches.WordLatency = 12;
        // These 0x810 words exceed a sector of 0x800, so commands have to split the read: 16 words
        // up to 0x7800, then one full sector.
        FillWithPattern(bench, 0x77F0, 0x8000);
        const std::vector<uint16_t> ram = BrenqModelShadowRam(bench.Device);
        std::vector<uint16_t> words(0x810);
        uint16_t count = 0x810;
        EXPECT_EQ(brenq_read_nvm_buffer(bench.Hw, 0x77F0, &count, words.data()), 0);
        EXPECT_TRUE(std::equal(words.begin(), words.end(), ram.begin() + 0x77F0));

        // Only words 0x7FFD to 0x7FFF exist. The call fails, yet count tells that 3 words were
        // read.
        count = 5;
        EXPECT_NE(brenq_read_nvm_buffer(bench.Hw, 0x7FFD, &count, words.data()), 0);
        EXPECT_EQ(count, 3);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    }
}

TEST(BrenqNvm, AControlRegisterThatForgetsTheWordWhenItIsDoneWillDo) {
    for (const uint32_t shown : {0u, 0x7002u}) {
        BRENQ_HW_BENCH bench;
        BrenqModelSetWord(bench.Device, 0x7001, 0x1234);
        // Bits 28:14 carry the word's address. Here they show 0 or 0x7002 although 0x7001 was
        // asked for, and the read must accept the data even so.
        ModelForceBits(bench.Device, 0xB6110, 0x7FFF << 14, shown << 14);
        uint16_t value = 0;
        EXPECT_EQ(brenq_read_nvm_word(bench.Hw, 0x7001, &value), 0);
        EXPECT_EQ(value, 0x1234);
    }
}

// A sector has 2048 words. From word 1000 the first command can take 2048 - 1000 = 1048, and the
// other 1952 of 3000 start on the boundary. Only the final command is marked as the last, and a
// count of 0 sends none.
TEST(BrenqNvm, CommandsNeverCrossASector) {
    using CHUNK = std::tuple<uint64_t, uint64_t, uint64_t>;  // word, count, last command
    const struct {
        uint16_t word;
        uint16_t count;
        std::vector<CHUNK> chunks;
    } cases[] = {
        {1000, 3000, {{1000, 1048, 0}, {2048, 1952, 1}}},
        {2048, 3000, {{2048, 2048, 0}, {4096, 952, 1}}},
        {1000, 1048, {{1000, 1048, 1}}},
        {5, 0, {}},
    };
    BRENQ_HW_BENCH bench(kSecondGeneration);
    ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_READ), 0);
    // The binding copies the case, so the call may write to count without changing the table.
    for (auto [word, count, expected] : cases) {
        bench.Forget();
        std::vector<uint16_t> words(count);
        EXPECT_EQ(brenq_read_nvm_buffer_held(bench.Hw, word, &count, words.data()), 0);
        std::vector<CHUNK> chunks;
        for (const BRENQ_MODEL_COMMAND& command : BrenqModelCommands(bench.Device)) {
            const BRENQ_MODEL_DESCRIPTOR& request = command.Request;
            // Descriptors count in bytes, with the offset at byte 20 and the length at byte 18:
            // word 2048 is sent as 4096.
            chunks.emplace_back(request.Get(20, 4) / 2, request.Get(18, 2) / 2, request.Get(16, 1));
        }
        EXPECT_EQ(chunks, expected);
    }
}

TEST(BrenqNvm, RefusesTransfersBeforeSending) {
    BRENQ_HW_BENCH bench;
    // In turn: past the end, an end that wraps to 1 in 32 bits, a byte offset of 2 * 0x80000000
    // that wraps to 0, one word more than a sector, a crossing of two sectors, and counts of 0.
    const std::pair<uint32_t, uint16_t> cases[] = {
        {0x7FFF, 2}, {0xFFFFFFFF, 2}, {0x80000000, 1}, {0, 2049}, {2047, 2}, {2048, 0}, {0, 0}};
    std::vector<uint16_t> words(2049);
    for (auto [word, count] : cases) {
        SCOPED_TRACE(word);
        EXPECT_EQ(brenq_read_nvm_aq(bench.Hw, 0, word, count, words.data(), true), -1);
        EXPECT_EQ(brenq_write_nvm_aq(bench.Hw, 0, word, count, words.data(), true), -1);
    }
    EXPECT_TRUE(bench.Opcodes().empty());
}

TEST(BrenqNvm, ControlRegisterThatStaysBusyTimesOut) {
    // With 0 the register never reports completion. All ones, the value of an unreadable register,
    // has every bit set and must still not pass for a finished read.
    for (uint32_t reads_as : {0u, ~0u}) {
        BRENQ_HW_BENCH bench;
        ModelForceBits(bench.Device, 0xB6110, ~0u, reads_as);
        uint16_t value = 0xDEAD;
        EXPECT_NEAR(
            MillisecondsOf([&] { EXPECT_EQ(brenq_read_nvm_word(bench.Hw, 1, &value), -37); }), 550,
            60);
        EXPECT_EQ(value, 0xDEAD);
    }
}

TEST(BrenqNvmChecksum, LeavesOutItsOwnWordAndTwoBlocks) {
    // Values for the pointers in words 0x2F and 0x3E: blocks far apart, close together, in
    // descending order, near the end, and starting beyond the 0x8000 words.
    const std::pair<uint16_t, uint16_t> blocks[] = {
        {0x1000, 0x3000}, {0x1000, 0x1200}, {0x1100, 0x1000}, {0x7F00, 0xFFFF}, {0xFF00, 0x0020}};
    for (const char* settings : kBothGenerations) {
        BRENQ_HW_BENCH bench(settings);
        FillWithPattern(bench, 0x100, 0x8000);
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_READ), 0);
        for (auto [first, second] : blocks) {
            SCOPED_TRACE(testing::Message() << settings << " " << first << " " << second);
            BrenqModelSetWord(bench.Device, 0x2F, first);
            BrenqModelSetWord(bench.Device, 0x3E, second);
            uint16_t checksum = 0;
            EXPECT_EQ(brenq_calc_nvm_checksum(bench.Hw, &checksum), 0);
            EXPECT_EQ(checksum, BrenqModelChecksum(bench.Device));
        }
    }
}

TEST(BrenqNvmChecksum, UpdateSavesTheWrittenWordsAndMakesThemValid) {
    for (const char* settings : kBothGenerations) {
        SCOPED_TRACE(settings);
        BRENQ_HW_BENCH bench(settings);
        const uint32_t bank = BrenqModelBank(bench.Device);
        const uint16_t values[] = {0x1234, 0x5678, 0x9ABC};
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_WRITE), 0);
        ASSERT_EQ(__brenq_write_nvm_word(bench.Hw, 0x6000, &values[0]), 0);
        ASSERT_EQ(__brenq_write_nvm_buffer(bench.Hw, 0, 0x6001, 2, &values[1]), 0);
        EXPECT_EQ(BrenqModelBank(bench.Device), bank);
        uint16_t calculated = 0;
        // The stored checksum no longer fits the new words, hence -2. The calculated one is
        // delivered all the same and must turn up in word 0x3F after the update.
        EXPECT_EQ(brenq_validate_nvm_checksum(bench.Hw, &calculated), -2);
        // On the second generation validation gives up the access, so the test acquires it again
        // before the update. Comparing pointers works because the list holds this very constant.
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), settings == kSecondGeneration ? 0u : 2u);

        brenq_release_nvm(bench.Hw);
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_WRITE), 0);
        ASSERT_EQ(brenq_update_nvm_checksum(bench.Hw), 0);
        // The checksum word 0x3F lies at byte 2 * 0x3F = 0x7E and is 2 bytes long.
        EXPECT_EQ(_VekBrenqWaitForNvmUpdateCompletion(bench.Handle, 0, 0x7E, 2), VEK_SUCCESS);
        EXPECT_NE(BrenqModelBank(bench.Device), bank);
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(BrenqModelWord(bench.Device, 0x6000 + i), values[i]);
        EXPECT_EQ(BrenqModelWord(bench.Device, 0x3F), calculated);
        EXPECT_EQ(calculated, BrenqModelChecksum(bench.Device));
        EXPECT_EQ(brenq_validate_nvm_checksum(bench.Hw, nullptr), 0);
    }
}

// Every word is read in the same way, so the first accesses stand for all.
TEST(BrenqNvmChecksum, NoLostAccessGivesAWrongSum) {
    const std::pair<const char*, MACHINE_EVENT> cases[] = {
        {"", MACHINE_READ},
        {"", MACHINE_WRITE},
        {"", MACHINE_ALLOCATION},
        {kSecondGeneration, MACHINE_COMMAND},
        {kSecondGeneration, MACHINE_READ},
        {kSecondGeneration, MACHINE_WRITE},
        {"", MACHINE_REQUEST},
        {kSecondGeneration, MACHINE_REQUEST},
    };
    for (auto [settings, event] : cases) {
        BRENQ_HW_BENCH bench(settings, event == MACHINE_REQUEST ? kDriverMode : "");
        bench.Hw->nvm.shadow_ram_words = 2048;
        FillWithPattern(bench, 1, 0x20);
        BrenqModelSetWord(bench.Device, 3, 0);  // which is also what a lost access may give
        ASSERT_EQ(brenq_acquire_nvm(bench.Hw, BRENQ_ACCESS_READ), 0);
        uint16_t right = 0;
        ASSERT_EQ(brenq_calc_nvm_checksum(bench.Hw, &right), 0);
        SCOPED_TRACE(settings);
        FailEachStep({.Event = event, .Last = 40}, [&](FAILING_STEP& step) {
            step.Arm();
            uint16_t checksum = 0xDEAD;
            const brenq_status status = brenq_calc_nvm_checksum(bench.Hw, &checksum);
            // Either the call succeeds with the right sum, or it fails and leaves the output
            // untouched. If the failure never struck, only success will do.
            EXPECT_EQ(checksum, status == 0 ? right : 0xDEAD);
            if (step.Disarm()) return;
            EXPECT_EQ(status, 0);
        });
    }
}

// The defaults are the event awaited below, with module 2, offset 0x7E and length 4, so a row
// names only the fields that differ.
struct EVENT {
    uint16_t opcode = 0x0703;
    uint8_t module = 2;
    uint32_t offset = 0x7E;
    uint16_t length = 4;
    uint16_t flags = 0;
    // Only the low byte counts: 0x105 fails because of its 5, while 0x100 passes.
    uint16_t retval = 0;
};

TEST(BrenqNvmCompletion, SucceedsOnlyForItsOwnGoodEvent) {
    // 0x1007E shares its low 16 bits with 0x7E, so the whole offset must be compared. The last
    // event has an error flag, but it belongs to another module and must not end the wait.
    const std::vector<EVENT> others = {{.opcode = 0x0702},
                                       {.module = 0},
                                       {.offset = 0x1007E},
                                       {.length = 2},
                                       {.module = 1, .flags = 4}};
    std::vector<EVENT> others_first = others;
    others_first.push_back({});
    const struct {
        const char* what;
        const char* settings;
        std::vector<EVENT> events;
        VEK_STATUS status;
        // An event costs 2 ms and a try without one 102 ms. Six events make 12 ms; five foreign
        // ones and 800 tries make 81,610 ms.
        uint64_t milliseconds;
    } cases[] = {
        {"behind others", "", others_first, VEK_SUCCESS, 12},
        {"only others", "", others, VEK_ADMINQ_COMMAND_FAILED, 800 * 102 + 10},
        {"error flag", "", {{.flags = 4}}, VEK_ADMINQ_COMMAND_FAILED, 2},
        {"return value", "", {{.retval = 0x105}}, VEK_ADMINQ_COMMAND_FAILED, 2},
        {"upper byte of the return value", "", {{.retval = 0x100}}, VEK_SUCCESS, 2},
        {"none, on an FPGA", "device=0x154B", {}, VEK_ADMINQ_COMMAND_FAILED, 2000 * 102},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_HW_BENCH bench(c.settings);
        for (const EVENT& e : c.events) {
            BRENQ_MODEL_DESCRIPTOR event;
            event.Put(0, 2, e.flags);
            event.Put(2, 2, e.opcode);
            event.Put(6, 2, e.retval);
            event.Put(17, 1, e.module);
            event.Put(18, 2, e.length);
            event.Put(20, 4, e.offset);
            ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, event));
        }
        const uint64_t milliseconds = MillisecondsOf([&] {
            EXPECT_EQ(_VekBrenqWaitForNvmUpdateCompletion(bench.Handle, 2, 0x7E, 4), c.status);
        });
        EXPECT_NEAR(milliseconds, c.milliseconds, 10);
    }
}

TEST(BrenqNvmCompletion, EndsOnAStoppedQueue) {
    BRENQ_HW_BENCH bench;
    (void)brenq_adminq_stop(bench.Hw);
    EXPECT_EQ(_VekBrenqWaitForNvmUpdateCompletion(bench.Handle, 0, 0, 0),
              VEK_ADMINQ_COMMAND_FAILED);
}

// The length word counts itself: 3 stands for two words of text, so four characters and a buffer
// of 5 with the terminator, and 1 for an empty text.
TEST(BrenqNvm, ReadsThePartNumber) {
    const struct {
        const char* what;
        uint16_t flag, pointer, length;
        uint32_t size;
        int32_t status;
        const char* text;
    } cases[] = {
        {"fits exactly", 0xFAFA, 0x7FFD, 3, 5, 0, "AB12"},
        {"no room for the terminator", 0xFAFA, 0x7FFD, 3, 4, -5, "????"},
        {"empty", 0xFAFA, 0x7FFD, 1, 1, 0, ""},
        {"length 0", 0xFAFA, 0x7FFD, 0, 2, -1, "??"},
        {"erased length", 0xFAFA, 0x7FFD, 0xFFFF, 2, -1, "??"},
        {"runs past the end", 0xFAFA, 0x7FFD, 4, 7, -5, "AB12"},
        {"erased pointer", 0xFAFA, 0xFFFF, 3, 2, -5, "??"},
        {"wrong flag", 0xFAFB, 0x7FFD, 3, 5, -1, "?????"},
    };
    BRENQ_HW_BENCH bench;
    // The first character of a pair is in the high byte. These are the last two words, so a length
    // of 4 reaches for word 0x8000.
    BrenqModelSetWord(bench.Device, 0x7FFE, 'A' << 8 | 'B');
    BrenqModelSetWord(bench.Device, 0x7FFF, '1' << 8 | '2');
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BrenqModelSetWord(bench.Device, 0x15, c.flag);
        BrenqModelSetWord(bench.Device, 0x16, c.pointer);
        BrenqModelSetWord(bench.Device, 0x7FFD, c.length);
        // The fill shows what was written. Most refusals leave it whole, but a text that runs past
        // the end still leaves its four characters and a terminator.
        std::vector<char> text(c.size, '?');
        EXPECT_EQ(brenq_read_pba_string(bench.Hw, text.data(), c.size), c.status);
        EXPECT_EQ(std::string(text.begin(), std::find(text.begin(), text.end(), 0)), c.text);
    }
}

}  // namespace
