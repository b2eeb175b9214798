#include "vek/status.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

TEST(StatusRegistry, KeepsTheFirstTextOfEachCode) {
    EXPECT_STREQ(VekGetStatusText(VEK_SUCCESS), "Success");
    EXPECT_STREQ(VekGetStatusText(VEK_INVALID_PARAMETER), "A parameter was invalid");
    EXPECT_STREQ(VekGetStatusText(VEK_STATUS{0x086A2046}), "Flash reading process is active.");
    EXPECT_EQ(VekMakeStatusCode(0, VEK_COMPONENT_VEK, 0, "none"), VEK_SUCCESS);

    EXPECT_EQ(VekGetStatusText(VEK_STATUS{0x486C7777}), nullptr);
    EXPECT_EQ(VekMakeStatusCode(1, VEK_COMPONENT_ROF, 0x7777, "first"), 0x486C7777);
    EXPECT_EQ(VekMakeStatusCode(1, VEK_COMPONENT_ROF, 0x7777, "second"), 0x486C7777);
    EXPECT_STREQ(VekGetStatusText(VEK_STATUS{0x486C7777}), "first");
}

// In a process of its own, since rows are never given back.
TEST(StatusRegistryDeathTest, AFullTableStillBuildsCodes) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto count_registered = [] {
        int count = 0;
        for (uint32_t number = 0; number < 900; ++number) {
            const VEK_STATUS status = VekMakeStatusCode(2, VEK_COMPONENT_ROF, number, "text");
            count += status == 0x886C0000 + number && VekGetStatusText(status) != nullptr;
        }
        _Exit(count == 863 ? 0 : 1);
    };
    EXPECT_EXIT(count_registered(), testing::ExitedWithCode(0), "");
}

TEST(StatusRegistryThreads, LosesNoCode) {
    const auto work = [](uint32_t first) {
        for (uint32_t number = first; number < first + 50; ++number) {
            EXPECT_STREQ(VekGetStatusText(VekMakeStatusCode(1, VEK_COMPONENT_ROF, number, "t")),
                         "t");
        }
    };
    std::jthread other(work, 0x5000);
    work(0x5020);
}

}  // namespace
