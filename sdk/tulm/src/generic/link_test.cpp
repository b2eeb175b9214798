/*
 * Checks the link functions on a machine model by replacing entries of the adapter's operation
 * table and by moving the model's cable from the progress callback, which runs while the code
 * under test waits. The replacements are plain functions or lambdas without captures, so the state
 * they need lives in the global flops or in statics.
 */
#include "generic/link.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/models/k20x/k20x_model.h"
#include "testing/trace_fixture.h"
#include "vek/operations.h"

namespace {

TEST(ResetLinkToDefaultLoopback, TakesTheGivenSettingsElseTheAdaptersLoopback) {
    ENGINE_BENCH bench;
    const auto loopback = [&] {
        VEK_LINK_STATE state{};
        (void)VekGetLinkState(bench.Handle, &state);
        return state.LoopbackMode;
    };
    VEK_LINK_SETTINGS settings{};
    ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_EQ(loopback(), TULM_LOOPBACK_MAC);

    bench.Adapter->DefaultLoopbackMode = TULM_LOOPBACK_NONE;
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, nullptr), VEK_NOT_IMPLEMENTED);
    // These settings were read before the first reset, so they take the link out of loopback
    // again.
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, &settings), VEK_SUCCESS);
    EXPECT_EQ(loopback(), TULM_LOOPBACK_NONE);

    // A link that is down counts as success, while another failure such as VEK_TIMEOUT comes
    // through unchanged.
    bench.Handle->Table.ResetLink = [](auto, auto, auto) { return VEK_NO_LINK; };
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, &settings), VEK_SUCCESS);
    bench.Handle->Table.ResetLink = [](auto, auto, auto) { return VEK_TIMEOUT; };
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, &settings), VEK_TIMEOUT);
}

TEST(ResetLinkToDefaultLoopback, LeavesNoFramesFromBefore) {
    ENGINE_BENCH bench;
    bench.Inject(TestFrame(100));
    EXPECT_EQ(_TulmResetLinkToDefaultLoopback(bench.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
}

// The model's link changes only while somebody looks, so the flops come with the question.
struct FLOPS {
    MACHINE_DEVICE* Device;
    uint8_t (*Ask)(VEK_ADAPTER_HANDLE);
    uint32_t Left;
    uint32_t Asked = 0;
} flops;

uint8_t FlopAtEveryFourthQuestion(VEK_ADAPTER_HANDLE handle) {
    // LinkHolds asks once to clear old changes and then at each check, so the fourth question is
    // its third check. Two waits of 600 ms and a poll of 100 ms have passed by then, so a flop
    // costs 1300 ms.
    if (++flops.Asked % 4 == 0 && flops.Left > 0) {
        --flops.Left;
        K20xModelPlugCable(flops.Device, false);
        K20xModelPlugCable(flops.Device, true);
    }
    return flops.Ask(handle);
}

TEST(TimeToLink, MeasuresUpToTheLastLinkThatHeld) {
    constexpr uint32_t kNever = 1000;
    // Seven polls without a link add 7 x 100 ms, and four flops 4 x 1300 = 5200 ms. A fifth flop
    // uses up the last pass, and a budget of 30,000 ms gives 300 polls of 100 ms.
    struct {
        const char* what;
        uint32_t polls_without_link, flops;
        uint32_t later_ms;  // than the first row
        uint32_t polls;
    } const cases[] = {
        {"at once", 0, 0, 0, 1},
        {"at the eighth poll", 7, 0, 700, 8},
        {"after two checks and a flop", 0, 1, 1300, 2},
        {"after four flops", 0, 4, 5200, 5},
        {"five flops", 0, 5, TULM_NO_STABLE_LINK, 5},
        {"never", kNever, 0, TULM_NO_STABLE_LINK, 300},
    };
    uint32_t first = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ENGINE_BENCH bench("k20x");
        // The model's entry has to be saved before the next line replaces it. The assignment also
        // sets Asked back to 0 for this row.
        flops = {bench.Device, bench.Handle->Table.HasLinkStatusChanged, c.flops};
        bench.Handle->Table.HasLinkStatusChanged = FlopAtEveryFourthQuestion;
        uint32_t polls = 0;
        bench.OnProgress([&] { K20xModelPlugCable(bench.Device, ++polls > c.polls_without_link); });
        const uint32_t time = TulmTestTimeToLink(bench.Adapter, nullptr, nullptr);
        EXPECT_EQ(polls, c.polls);
        // The first row gives the base from which the later ones are measured.
        if (first == 0) first = time;
        if (c.later_ms == TULM_NO_STABLE_LINK) {
            EXPECT_EQ(time, TULM_NO_STABLE_LINK);
        } else {
            EXPECT_NEAR(time, first + c.later_ms, 20);
        }
    }
    EXPECT_GE(first, 100u);
    EXPECT_LT(first, 3000u) << "the flop checks are not part of the time";
}

TEST(TimeToLink, FailsWhenStoppedOrWithoutMemory) {
    ENGINE_BENCH bench;
    EXPECT_NE(TulmTestTimeToLink(bench.Adapter, nullptr, &bench.Stop), TULM_NO_STABLE_LINK);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(TulmTestTimeToLink(bench.Adapter, nullptr, &bench.Stop), TULM_NO_STABLE_LINK);

    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    // Stopped before the start, so no poll is made and the first pass already reports that there
    // is no link.
    bench.Stop = TULM_STOP;
    EXPECT_EQ(TulmTestTimeToLink(bench.Adapter, nullptr, &bench.Stop), TULM_NO_STABLE_LINK);
    EXPECT_FALSE(trace.Has("Starting Link Check Loop"));
    EXPECT_TRUE(trace.Has("No link obtained, failing test\n"));
}

TEST(HoldLineLoopback, RenewsItAtEveryChangeOfTheLinkAndEndsIt) {
    static std::string calls;
    static ENGINE_BENCH* current;
    ENGINE_BENCH bench("k20x");
    current = &bench;
    // Pulling the cable is the change that makes the code ask for line loopback; the model answers
    // VEK_NOT_IMPLEMENTED, which ends the call without a stop.
    bench.OnProgress([&] { K20xModelPlugCable(bench.Device, false); });
    EXPECT_EQ(_TulmHoldLineLoopback(bench.Adapter, nullptr, &bench.Stop), VEK_NOT_IMPLEMENTED);

    calls.clear();
    bench.OnProgress([&] { K20xModelPlugCable(bench.Device, true); });
    bench.Handle->Table.SetLineLoopback = [](VEK_ADAPTER_HANDLE, uint8_t on) {
        calls += on ? "on " : "off ";
        // Moves the link so that another change follows. The second call sets the stop, and its
        // VEK_TIMEOUT is what returns, as the result of switching off is dropped.
        K20xModelPlugCable(current->Device, false);
        if (calls == "on on ") current->Stop = TULM_STOP;
        return on ? VEK_TIMEOUT : VEK_SUCCESS;
    };
    EXPECT_EQ(_TulmHoldLineLoopback(bench.Adapter, nullptr, &bench.Stop), VEK_TIMEOUT);
    EXPECT_EQ(calls, "on on off ");
}

}  // namespace
