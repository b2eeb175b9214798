/*
 * Runs the two protocol engine tests on a modelled adapter, with and without faults. They must
 * pass, fail with the right status when the engine, a doorbell write or a set-up command fails,
 * and give back all engine memory. Faults are armed only once the adapter is open, so opening it
 * is never disturbed.
 */
#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "machine/kit/inspect.h"
#include "machine/models/brenq/engine_model.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/status.h"
#include "tulm/tests.h"

namespace {

struct ENGINE_ADAPTER : LISTED_ADAPTER {
    ENGINE_ADAPTER() : LISTED_ADAPTER("device=0x37CC") {
        RequireSuccess(Open(kBrenqOwnQueueFlags), "opening");
    }
};

TEST(BrenqProtocolEngineTests, PassAndLeaveNothingBehind) {
    ENGINE_ADAPTER listed;
    // Taken after the adapter is open, so that what the open adapter holds doesn't count as a
    // leftover.
    const LEFTOVER_CHECK check;
    const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
    EXPECT_EQ(TulmTestPeBasic(listed.Adapter), VEK_SUCCESS);
    // One call adds the entry and one deletes it.
    EXPECT_EQ(trace.Count("_VekBrenqManagePeArpTable"), 2u);
    EXPECT_EQ(TulmTestIwarpLoopback(listed.Adapter), VEK_SUCCESS);
    // Five buffers need five posts on each side and two completions apiece. Exactly ten polls
    // means that none had to be repeated.
    EXPECT_EQ(std::tuple(trace.Count("IwarpReceiveQueue"), trace.Count("IwarpSendQueue"),
                         trace.Count("GetWorkQueueCompletion")),
              std::tuple(5, 5, 10));
    EXPECT_EQ(BrenqModelTouchEngineMemory(listed.Bench.Device), 0u);
    EXPECT_EQ(check.Leftovers(), "");

    ModelForceBits(listed.Bench.Device, 0xB81A0, 1, 0);
    EXPECT_EQ(TulmTestPeBasic(listed.Adapter), TULM_VEK_INIT_FAILED);
    EXPECT_EQ(TulmTestIwarpLoopback(listed.Adapter), TULM_VEK_INIT_FAILED);
}

TEST(BrenqProtocolEngineTests, ALostDoorbellFailsTheLoopbackAfterItsWait) {
    ENGINE_ADAPTER listed;
    MachineClearLog();
    ASSERT_EQ(TulmTestIwarpLoopback(listed.Adapter), VEK_SUCCESS);
    const std::vector<uint64_t> writes = LOG_VIEW().Writes().Places();
    // The clean run above tells which write rings the doorbell. The place found counts from zero
    // and MachineFail from one, hence the 1 added.
    MachineFail(MACHINE_WRITE, std::ranges::find(writes, 0x138C00) - writes.begin() + 1);
    VEK_STATUS status = VEK_SUCCESS;
    EXPECT_GE(MillisecondsOf([&] { status = TulmTestIwarpLoopback(listed.Adapter); }), 100u);
    EXPECT_EQ(status, VEK_INITIALIZATION_FAILED);
}

TEST(BrenqProtocolEngineTests, AFailedCommandOfTheSetUpLeavesNothingBehind) {
    // From the first command behind the bring-up to the last registration.
    constexpr uint32_t kBringUp = 8, kSetUp = 32;
    FAILURE_PLAN plan;
    plan.Stride = 3;
    plan.Last = kSetUp;
    // Step 1 fails command 9, the first after the bring-up, and step 32 would be command 40. Step
    // 0 disarms.
    plan.Switch = [](uint32_t n) {
        MachineFail(MACHINE_COMMAND, n != 0 ? kBringUp + n : 0);
        return MachineFailed();
    };
    FailEachStep(plan, [](FAILING_STEP& step) {
        ENGINE_ADAPTER listed;
        step.Arm();
        EXPECT_EQ(TulmTestIwarpLoopback(listed.Adapter), TULM_VEK_INIT_FAILED);
        step.Disarm();
        EXPECT_EQ(BrenqModelTouchEngineMemory(listed.Bench.Device), 0u);
    });
}

}  // namespace
