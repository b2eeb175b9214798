/*
 * Runs an operation again and again, each time with a later step set to fail, until the chosen
 * step is no longer reached. The run calls Arm after its set-up; Disarm stops the failure and
 * settles whether it happened, and ExpectReported compares that with the operation's answer.
 */
#include "testing/fail_each_step_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>

void FAILING_STEP::Arm() {
    State = ARMED;
    if (Plan.Switch) {
        Plan.Switch(Number);
    } else {
        MachineFail(Plan.Event, Number);
    }
}

bool FAILING_STEP::Disarm() {
    // Only the first call after Arm asks for the outcome; later ones repeat the stored state.
    if (State == ARMED) {
        if (!Plan.Switch) MachineFail(Plan.Event, 0);
        State = (Plan.Switch ? Plan.Switch(0) : MachineFailed()) ? MET : NOT_MET;
    }
    return State == MET;
}

void FAILING_STEP::ExpectReported(bool succeeded) {
    const bool must_fail = Disarm() && std::ranges::count(Plan.PassedOver, Number) == 0;
    // Equal values are the fault: success although a step failed, or failure although none did. A
    // passed-over step has to end in success.
    if (succeeded != must_fail) return;
    ADD_FAILURE() << (succeeded ? "a failed step passed for success" : "success was expected");
}

uint32_t FailEachStep(const FAILURE_PLAN& plan, const std::function<void(FAILING_STEP&)>& run) {
    uint32_t met = 0;
    // Single steps up to StrideFrom, then strides: with StrideFrom 3 and Stride 10 the steps are
    // 1, 2, 3, 13, 23.
    for (uint32_t n = 1; n <= plan.Last; n += n < plan.StrideFrom ? 1 : plan.Stride) {
        testing::Message where;
        where << "step " << n;
        if (!plan.Switch) where << " of event " << plan.Event;
        SCOPED_TRACE(where);
        FAILING_STEP step{plan, n};
        run(step);
        const bool failed = step.Disarm();
        met += failed;
        if (testing::Test::HasFailure()) return met;
        if (failed) continue;
        if (step.State == FAILING_STEP::WAITING) {
            ADD_FAILURE() << "the run did not arm its step";
        } else if (met == 0) {
            ADD_FAILURE() << "the operation has no step that could fail";
        }
        // A step that was armed but not met lies behind the operation's last one, so higher
        // numbers would find nothing either.
        break;
    }
    return met;
}
