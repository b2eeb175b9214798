#include "module3/traffic/lorvex_features.h"

#include <gtest/gtest.h>

#include <set>

#include "adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(LorvexFeatures, TheWakeUpStatusSaysWhatArrived) {
    LORVEX_LOOPBACK_BENCH bench;
    uint8_t own[6];
    ASSERT_EQ(VekReadAdapterMacAddress(bench.Handle, own), VEK_SUCCESS);
    TEST_FRAME magic = TestFrame(20);
    magic.insert(magic.end(), 6, 0xFF);
    for (int copy = 0; copy < 16; ++copy) magic.insert(magic.end(), own, own + 6);
    TEST_FRAME directed = magic;
    std::copy_n(own, 6, directed.begin());
    const struct {
        TEST_FRAME frame;
        uint32_t filters, status;
    } cases[] = {{magic, 0xFF, 0x12},
                 {directed, 0xFF, 0x06},
                 {TestFrame(200), 0xFF, 0x10},
                 {magic, 0x02, 0x02}};
    for (const auto& c : cases) {
        ASSERT_EQ(VekSetWakeUpFilter(bench.Handle, c.filters), VEK_SUCCESS);
        ASSERT_EQ(VekClearWakeUpStatus(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, c.frame), VEK_SUCCESS);
        uint32_t status = 0;
        EXPECT_EQ(VekGetWakeUpStatus(bench.Handle, &status), VEK_SUCCESS);
        EXPECT_EQ(status, c.status);
    }
    EXPECT_EQ(VekGetWakeUpStatus(bench.Handle, nullptr), VEK_INVALID_PARAMETER);
}

TEST(LorvexFeatures, FcoeFilteringSpreadsOverEightQueues) {
    for (const auto& [device, entries] : {std::pair{kLorvexV344, 8u}, {kLorvexV345, 64u}}) {
        LORVEX_OPEN_BENCH bench(device);
        ModelSetRegister(bench.Device, 0xEC08, UINT32_MAX);
        REGISTER_WRITES on, off;
        for (uint32_t i = 0; i < entries; ++i) {
            on.emplace_back(0xED10 + 4 * i, i % 8);
            off.emplace_back(0xED10 + 4 * i, 0);
        }
        on.insert(on.end(),
                  {{0x5130, 0x8800'8906}, {0xEC08, 0x7BFF'FFFF}, {0xED00, 1}, {0xED00, 3}});
        off.insert(off.end(), {{0x5130, 0}, {0xED00, 2}});
        MachineClearLog();
        EXPECT_EQ(VekEnableRxFcoeFiltering(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(VekSetFcoeLegacyMode(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), on);
        MachineClearLog();
        EXPECT_EQ(VekEnableRxFcoeFiltering(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), off);
    }
}

TEST(LorvexFeatures, TheFirstFlexFilterAskedForGetsAFieldOfItsRange) {
    const struct {
        uint32_t mask, kind;
        bool field_in_second;
        uint32_t lowest, highest, first, second;
    } cases[] = {
        {0x7000'0000, 0x1000'0000, false, 2, 31, 0, 0x8000'8909},
        {0x6000'0000, 0x2000'0000, true, 1, 15, 1, 0x8000'3263},
        {0x4000'0000, 0x4000'0000, false, 2, 29, 0x3'0000, 0x8000'0000},
    };
    LORVEX_OPEN_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        std::set<uint32_t> fields;
        uint32_t others[2] = {};
        for (int draw = 0; draw < 1000; ++draw) {
            MachineClearLog();
            ASSERT_EQ(_VekLorvexSetupFlexFilters(bench.Handle, c.mask, 1), VEK_SUCCESS);
            ASSERT_EQ(LoggedWrites().size(), 5u);
            uint32_t words[2], shift;
            ASSERT_EQ(VekGetFlexFilterData(bench.Handle, c.kind, &words[0], &words[1], &shift,
                                           nullptr, nullptr),
                      VEK_SUCCESS);
            fields.insert(words[c.field_in_second] >> shift & 31);
            words[c.field_in_second] &= ~(31u << shift);
            for (const int i : {0, 1}) others[i] |= words[i];
        }
        EXPECT_EQ(std::pair(*fields.begin(), *fields.rbegin()), std::pair(c.lowest, c.highest));
        EXPECT_EQ(std::pair(others[0], others[1]), std::pair(c.first, c.second));
    }
}

TEST(LorvexFeatures, AFlexFilterTakesThePlaceOfAnother) {
    LORVEX_OPEN_BENCH bench(kLorvexV345);
    for (const uint32_t kinds :
         {VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_SIA, VEK_CAPABILITY_SIA, VEK_CAPABILITY_CTSL2}) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, kinds), VEK_SUCCESS);
        const bool first = kinds & VEK_CAPABILITY_CTSL2;
        EXPECT_EQ(ModelRegister(bench.Device, 0x5B84) >> 31, first);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5B04) >> 31, !first);
    }
}

TEST(LorvexFeatures, SwitchesAreWrittenOnlyWhenTheyChange) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    ModelSetRegister(bench.Device, 0x4A80, 0x8);
    MachineClearLog();
    for (const uint8_t enable : {1, 1, 0, 0}) {
        EXPECT_EQ(VekSetNoSnoop(bench.Handle, enable), VEK_SUCCESS);
        EXPECT_EQ(VekSetManageabilityFilters(bench.Handle, 0, 7), VEK_SUCCESS);
    }
    EXPECT_EQ(
        LoggedWrites(),
        (REGISTER_WRITES{{0x4A80, 8}, {0x18, 1u << 26}, {0x5B04, 7}, {0x4A80, 0}, {0x18, 0}}));
}

}  // namespace
