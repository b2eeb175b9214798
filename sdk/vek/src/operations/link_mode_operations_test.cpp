#include <gtest/gtest.h>

#include <string>

#include "testing/empty_adapter_fixture.h"

namespace {

uint32_t media;
uint32_t current_mode;
uint32_t changes;

struct ADAPTER_WITH_MODES : EMPTY_ADAPTER {
    ADAPTER_WITH_MODES() {
        current_mode = 21;
        changes = 0;
        Table.GetLinkMode = [](VEK_ADAPTER_HANDLE) { return current_mode; };
        Table.GetMediaType = [](VEK_ADAPTER_HANDLE) { return media; };
        Table.SetLinkMode = [](VEK_ADAPTER_HANDLE, uint32_t mode) {
            current_mode = mode;
            ++changes;
            return VEK_SUCCESS;
        };
        Table.GetSupportedLinkMode = [](VEK_ADAPTER_HANDLE, uint32_t* modes, uint32_t* count) {
            for (const uint32_t mode : {21, 22}) modes[(*count)++] = mode;
            return VEK_SUCCESS;
        };
    }
};

TEST(LinkMode, ComesFromTheMediaWhereTheFamilyDoesNotKnow) {
    const struct {
        uint32_t media, mode;
        const char* name;
    } cases[] = {{0, 2, "Copper"}, {1, 1, "Fiber"}, {3, 4, "SerDes"}, {2, 0, "Unknown"}};
    ADAPTER_WITH_MODES adapter;
    current_mode = 0;
    for (const auto& c : cases) {
        media = c.media;
        EXPECT_EQ(VekGetLinkMode(adapter.Handle), c.mode);
        EXPECT_STREQ(VekGetLinkModeName(c.mode), c.name);
    }
}

TEST(LinkMode, KeepsItsFirstNameCutToFit) {
    EXPECT_EQ(VekGetLinkModeName(9001), nullptr);
    EXPECT_EQ(_VekRegisterLinkMode(9001, std::string(200, 'x').c_str()), 9001u);
    EXPECT_EQ(_VekRegisterLinkMode(9001, "second"), 9001u);
    EXPECT_EQ(VekGetLinkModeName(9001), std::string(127, 'x'));
}

TEST(LinkMode, ListIsHandedOutOnlyForItsExactLength) {
    ADAPTER_WITH_MODES adapter;
    for (const uint32_t room : {1, 2, 3}) {
        uint32_t modes[3] = {};
        uint32_t count = room;
        EXPECT_EQ(VekGetSupportedLinkMode(adapter.Handle, modes, &count),
                  room == 2 ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE);
        EXPECT_EQ(count, 2u);
        EXPECT_EQ(modes[1], room == 2 ? 22u : 0u);
    }

    // A family without a list has none of any length but 0.
    adapter.Table.GetSupportedLinkMode = nullptr;
    uint32_t mode = 0;
    uint32_t count = 1;
    EXPECT_EQ(VekGetSupportedLinkMode(adapter.Handle, nullptr, &count), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(VekGetSupportedLinkMode(adapter.Handle, &mode, &count), VEK_NOT_IMPLEMENTED);
}

TEST(LinkMode, IsSetOnlyWhenItIsSupportedAndNew) {
    ADAPTER_WITH_MODES adapter;
    EXPECT_EQ(VekSetLinkMode(adapter.Handle, 21), VEK_SUCCESS);
    EXPECT_EQ(VekSetLinkMode(adapter.Handle, 23), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetLinkMode(adapter.Handle, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(changes, 0u);
    EXPECT_EQ(VekSetLinkMode(adapter.Handle, 22), VEK_SUCCESS);
    EXPECT_EQ(current_mode, 22u);
    adapter.Table.GetSupportedLinkMode = nullptr;
    EXPECT_EQ(VekSetLinkMode(adapter.Handle, 21), VEK_NOT_IMPLEMENTED);
}

}  // namespace
