#include <gtest/gtest.h>

#include <string>

#include "testing/empty_adapter_fixture.h"

namespace {

VEK_STATUS family_answer;
std::string story;

TEST(UserEvents, RunAfterTheirOwnOperationHasSucceeded) {
    EMPTY_ADAPTER adapter;
    VEK_ADAPTER_HANDLE handle = adapter.Handle;
    adapter.Table.StartAdapter =
        adapter.Table.ResetAdapter = [](VEK_ADAPTER_HANDLE) { return family_answer; };
    adapter.Table.SetTransmitUnit =
        adapter.Table.SetReceiveUnit = [](VEK_ADAPTER_HANDLE, uint8_t) { return family_answer; };
    const VEK_USER_EVENT_CALLBACK note = [](void* letter) { story += *static_cast<char*>(letter); };
    char letters[] = "RSTV";
    for (int32_t kind = 0; kind < VEK_EVENT_COUNT; ++kind) {
        ASSERT_EQ(VekRegisterUserEventCallback(handle, note, kind, &letters[kind]), VEK_SUCCESS);
    }
    const auto run_all = [&](VEK_STATUS answer) {
        story.clear();
        family_answer = answer;
        EXPECT_EQ(VekSetReceiveUnit(handle, 1), answer);
        EXPECT_EQ(VekStartAdapter(handle), answer);
        EXPECT_EQ(VekSetTransmitUnit(handle, 0), answer);
        EXPECT_EQ(VekResetAdapter(handle), answer);
        return story;
    };
    EXPECT_EQ(run_all(VEK_SUCCESS), "VSTR");
    EXPECT_EQ(run_all(VEK_TIMEOUT), "");
    ASSERT_EQ(VekUnregisterUserEventCallback(handle, VEK_EVENT_START), VEK_SUCCESS);
    EXPECT_EQ(run_all(VEK_SUCCESS), "VTR");

    for (const int32_t kind : {-1, VEK_EVENT_COUNT}) {
        EXPECT_EQ(VekRegisterUserEventCallback(handle, note, kind, nullptr), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekUnregisterUserEventCallback(handle, kind), VEK_INVALID_PARAMETER);
    }
}

TEST(StoppedFlag, ChangesOnlyAfterTheSlotHasSucceeded) {
    EMPTY_ADAPTER adapter;
    adapter.Table.StartAdapter = adapter.Table.StopAdapter = [](VEK_ADAPTER_HANDLE handle) {
        story += handle->Stopped ? 's' : 'r';
        return family_answer;
    };
    story.clear();
    for (const auto operation : {VekStartAdapter, VekStopAdapter}) {
        for (const VEK_STATUS answer : {VEK_TIMEOUT, VEK_SUCCESS}) {
            family_answer = answer;
            EXPECT_EQ(operation(adapter.Handle), answer);
        }
    }
    EXPECT_EQ(story, "ssrr");
    EXPECT_EQ(adapter.Handle->Stopped, 1);
}

TEST(ResetDelay, FollowsEveryResetButAFailedOneOfThePhy) {
    const auto reset_link =
        +[](VEK_ADAPTER_HANDLE handle) { return VekResetLink(handle, nullptr, nullptr); };
    const struct {
        VEK_STATUS (*reset)(VEK_ADAPTER_HANDLE);
        VEK_STATUS answer;
        uint64_t milliseconds;
    } cases[] = {
        {VekResetAdapter, VEK_TIMEOUT, 70},
        {reset_link, VEK_TIMEOUT, 70},
        {VekResetPhy, VEK_SUCCESS, 70},
        {VekResetPhy, VEK_TIMEOUT, 0},
    };
    EMPTY_ADAPTER adapter;
    adapter.Table.ResetAdapter =
        adapter.Table.ResetPhy = [](VEK_ADAPTER_HANDLE) { return family_answer; };
    adapter.Table.ResetLink = [](auto...) { return family_answer; };
    ASSERT_EQ(VekSetResetDelay(adapter.Handle, 70), VEK_SUCCESS);
    for (const auto& c : cases) {
        family_answer = c.answer;
        const uint64_t start = MachineTime();
        EXPECT_EQ(c.reset(adapter.Handle), c.answer);
        EXPECT_EQ((MachineTime() - start) / 1000, c.milliseconds);
    }
}

TEST(BlinkAdapterLeds, SwitchesTheLedWhereTheFamilyCannotBlink) {
    const struct {
        uint32_t seconds, interval;
        VEK_STATUS status;
        const char* led;
        uint64_t milliseconds;
    } cases[] = {
        {3, 500, VEK_SUCCESS, "0101010", 3000},
        {1, 700, VEK_SUCCESS, "010", 1400},
        {0, 500, VEK_NOT_IMPLEMENTED, "0", 0},
        {3, 0, VEK_NOT_IMPLEMENTED, "0", 0},
    };
    EMPTY_ADAPTER adapter;
    adapter.Table.SetLed = [](VEK_ADAPTER_HANDLE, uint8_t on) {
        story += std::to_string(on);
        return VEK_SUCCESS;
    };
    for (const auto& c : cases) {
        story.clear();
        const uint64_t start = MachineTime();
        EXPECT_EQ(VekBlinkAdapterLeds(adapter.Handle, c.seconds, c.interval), c.status);
        EXPECT_EQ(story, c.led);
        EXPECT_EQ((MachineTime() - start) / 1000, c.milliseconds);
    }
}

}  // namespace
