#include "module3/diagnostics/lorvex_cable_quality.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

constexpr char kTnx[] = "lorvex device=0x7086";
constexpr char kV344[] = "lorvex device=0x7100";
constexpr char kV345X[] = "lorvex device=0x15AD";
constexpr uint32_t kUntouched = 77;

// "status@distance xfaults:" and the same for the pairs.
std::string Text(const TULM_CABLE_QUALITY& quality) {
    std::string text = std::to_string(quality.Status) + "@" + std::to_string(quality.Distance) +
                       " x" + std::to_string(quality.FaultCount) + ":";
    for (const TULM_CABLE_PAIR& pair : quality.Pairs) {
        text += " " + std::to_string(pair.Status) + "@" + std::to_string(pair.Distance);
    }
    return text;
}

bool PhyWasResetAfterTheRun(MACHINE_DEVICE* device) {
    bool reset = false;
    for (const MACHINE_PHY_WRITE& write : LorvexModelPhy(device).Writes) {
        if (write.Device == 30 && (write.Register == 0xC470 || write.Value == 0x1000))
            reset = false;
        if (write == MACHINE_PHY_WRITE{4, 0, 0x8000}) reset = true;
    }
    return reset;
}

TEST(LorvexCable, TheNearestFaultOfACopperCableDecides) {
    constexpr VEK_STATUS kFailed = TULM_CABLE_DIAGNOSTIC_FAILED;
    struct {
        const char* adapter;
        LORVEX_MODEL_CABLE cable;
        VEK_STATUS status;
        uint32_t grade, runs;
        const char* record;  // it starts as "7@7 x7: 7@7 ..."
    } const cases[] = {
        {kTnx, {0x1111, {500, 500, 500, 500}}, VEK_SUCCESS, 9, 1, "0@0 x0: 0@0 0@0 0@0 0@0"},
        {kTnx, {0x0023, {129, 57, 20, 30}}, VEK_SUCCESS, 0, 5, "2@5 x2: 1@12 2@5 0@2 0@3"},
        {kTnx, {0x3000, {0, 0, 0, 3100}}, VEK_SUCCESS, 0, 5, "1@310 x1: 0@0 0@0 0@0 1@310"},
        {kTnx, {.TesterHangs = true}, kFailed, kUntouched, 5, "7@300 x7: 7@7 7@7 7@7 7@7"},
        {kV344, {0x0000, {90, 90, 90, 90}}, VEK_SUCCESS, 9, 1, "0@0 x0: 0@0 0@0 0@0 0@0"},
        {kV344, {0x5665, {90, 90, 90, 90}}, VEK_SUCCESS, 9, 1, "0@0 x0: 0@0 0@0 0@0 0@0"},
        {kV344, {0x4070, {10, 400, 10, 400}}, VEK_SUCCESS, 0, 1, "2@40 x2: 0@0 2@40 0@0 1@40"},
        {kV344, {0x0071, {30, 20, 0, 0}}, kFailed, 0, 1, "3@3 x1: 3@3 7@7 7@7 7@7"},
        {kV344, {0x0017, {1200, 20, 0, 0}}, VEK_SUCCESS, 0, 1, "2@120 x1: 2@120 3@2 0@0 0@0"},
        {kV344, {.TesterHangs = true}, kFailed, kUntouched, 1, "7@100 x7: 7@7 7@7 7@7 7@7"},
        {kV345X, {0x0400, {0, 0, 70, 0}}, VEK_SUCCESS, 0, 1, "1@7 x1: 0@0 0@0 1@7 0@0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.adapter);
        LorvexModelCable(bench.Device) = c.cable;
        uint32_t grade = kUntouched;
        TULM_CABLE_QUALITY quality{7, 7, 7, {{7, 7}, {7, 7}, {7, 7}, {7, 7}}};
        const auto measure =
            c.adapter == kTnx ? _TulmLorvexGetCableQuality : _TulmLorvexGetCableQualityAq;
        EXPECT_EQ(measure(bench.Adapter, &grade, &quality), c.status);
        EXPECT_EQ(grade, c.grade);
        EXPECT_EQ(Text(quality), c.record);
        EXPECT_EQ(LorvexModelCable(bench.Device).Runs, c.runs);
        if (c.adapter == kTnx) {
            EXPECT_EQ(PhyWasResetAfterTheRun(bench.Device), !c.cable.TesterHangs);
        }
    }
}

TEST(LorvexCable, OnlyAV344HasItsLinkResetAroundTheRun) {
    struct {
        const char* adapter;
        bool hangs;
        size_t pulses;
    } const cases[] = {{kV344, false, 2}, {kV344, true, 1}, {kV345X, false, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.adapter);
        LorvexModelCable(bench.Device).TesterHangs = c.hangs;
        bench.Handle->Table.ResetAdapter = [](auto) { return VEK_SUCCESS; };  // it has that bit too
        MachineClearLog();
        uint32_t grade = 0;
        TULM_CABLE_QUALITY quality{};
        (void)_TulmLorvexGetCableQualityAq(bench.Adapter, &grade, &quality);
        const std::vector<uint32_t> writes = LoggedWritesTo(0);
        EXPECT_EQ(writes.size(), c.pulses);
        for (const uint32_t control : writes) EXPECT_TRUE(control & 0x8);
    }
}

TEST(LorvexCable, GradesASerialLinkByItsSignalAndItsModule) {
    using enum LORVEX_MODEL_MODULE;
    // With an amplitude of 100 the signal has 10 log10(40000 / level) dB.
    struct {
        LORVEX_MODEL_MODULE module;
        uint8_t amplitude;
        uint16_t level;
        VEK_STATUS status;
        uint32_t grade;
    } const cases[] = {
        {PASSIVE_CABLE, 100, 503, VEK_SUCCESS, 5},           // 19.005
        {PASSIVE_CABLE, 100, 504, VEK_SUCCESS, 4},           // 18.996
        {PASSIVE_CABLE, 0x80 | 100, 712, VEK_SUCCESS, 3},    // 17.496
        {ACTIVE_CABLE, 100, 0xC000 | 1592, VEK_SUCCESS, 1},  // 14.001
        {PASSIVE_CABLE, 100, 1593, VEK_SUCCESS, 0},
        {SR, 100, 317, VEK_SUCCESS, 5},  // 21.01
        {SR, 100, 503, VEK_SUCCESS, 3},
        {LR, 100, 1005, VEK_SUCCESS, 0},  // 15.999
        {SR, 0x80, 503, VEK_INVALID_MAC_REGISTER, kUntouched},
        {SR, 100, 0, VEK_INVALID_MAC_REGISTER, kUntouched},
        {NONE, 100, 503, VEK_NO_LINK, kUntouched},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench("lorvex");
        LorvexModelPlugModule(bench.Device, c.module);
        if (c.module != NONE) LorvexModelSetLink(bench.Device, 10'000);
        ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 1, 134, c.amplitude), VEK_SUCCESS);
        ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 1, 95, c.level >> 8), VEK_SUCCESS);
        ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 1, 94, c.level & 0xFF), VEK_SUCCESS);
        uint32_t grade = kUntouched;
        TULM_CABLE_QUALITY quality{};
        EXPECT_EQ(_TulmLorvexGetCableQualitySerialLink(bench.Adapter, &grade, &quality), c.status);
        EXPECT_EQ(grade, c.grade);
        EXPECT_EQ(quality.Status, c.status == VEK_SUCCESS ? 5u : 0u);
    }
}

}  // namespace
