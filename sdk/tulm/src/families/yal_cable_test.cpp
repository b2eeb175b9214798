#include "families/yal_cable.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "families/cable_quality.h"
#include "machine/models/k20x/k20x_model.h"

namespace {

constexpr char kAdapter[] = "k20x phy=0x00154200";
constexpr uint16_t kOpen = 0x200, kShort = 0x400;

TEST(YalCable, FindsTheFaultOfEitherPairAndPutsThePhyBack) {
    std::vector<uint16_t> restless;
    for (uint16_t n = 1; n <= 120; ++n) restless.push_back(kOpen | n);
    struct {
        const char* what;
        std::vector<uint16_t> first, second;
        uint32_t status, distance;
        const char* text;
    } const cases[] = {
        {"good", {50}, {50}, TULM_CABLE_GOOD, 0, "old"},
        {"both bits are no fault", {kOpen | kShort | 9}, {0}, TULM_CABLE_GOOD, 0, "old"},
        {"the first pair decides",
         {kOpen | 0x1FF},
         {kShort | 5},
         TULM_CABLE_OPEN,
         408,
         "TDR Test located problem: Open\n"},
        {"second pair",
         {0},
         {kShort | 11},
         TULM_CABLE_SHORT,
         8,
         "TDR Test located problem: Short\n"},
        {"three equal readings count",
         {0, 0, kOpen | 10, kOpen | 10, kOpen | 20, kOpen | 20, kOpen | 20, 0},
         {0},
         TULM_CABLE_OPEN,
         16,
         "TDR Test located problem: Open\n"},
        {"else the hundredth",
         restless,
         {0},
         TULM_CABLE_OPEN,
         80,
         "TDR Test located problem: Open\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ENGINE_BENCH bench(kAdapter);
        const auto lay_cable = [&] {
            K20xModelCableReadings(bench.Device, 0) = c.first;
            K20xModelCableReadings(bench.Device, 1) = c.second;
        };
        auto& registers = K20xModelPhy(bench.Device).Registers;
        registers[28] = 0x00C0;
        registers[29] = 0;
        const auto before = registers;
        const bool good = c.status == TULM_CABLE_GOOD;

        lay_cable();
        uint32_t grade = 77;
        TULM_CABLE_QUALITY quality{};
        EXPECT_EQ(_TulmYalGetCableQuality(bench.Adapter, &grade, &quality), VEK_SUCCESS);
        EXPECT_EQ(grade, good ? 9u : 0u);
        EXPECT_EQ(quality.Status, c.status);
        EXPECT_EQ(quality.Distance, c.distance);
        EXPECT_EQ(quality.Pairs[0].Distance, c.distance);
        EXPECT_EQ(quality.FaultCount, good ? 0u : 1u);
        EXPECT_EQ(registers, before);

        lay_cable();
        char text[TULM_TEST_TEXT_SIZE] = "old";
        EXPECT_EQ(_TulmYalTestTdr(bench.Adapter, text, nullptr),
                  good ? VEK_SUCCESS : TULM_CABLE_DIAGNOSTIC_FAILED);
        EXPECT_STREQ(text, c.text);
    }
}

TEST(YalCable, OnlyReadingsThatSucceedCount) {
    constexpr char kNone[] = "TDR Test located problem: Internal TDR Test Error\n";
    const struct {
        uint32_t reg, failures;
        const char* text;
    } cases[] = {
        {0, UINT32_MAX, kNone},
        {28, UINT32_MAX, kNone},
        {29, UINT32_MAX, kNone},
        {29, 4, "TDR Test located problem: Open\n"},
    };
    static uint32_t unreadable, failures;
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::ReadPhyRegister16) read;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(kAdapter);
        K20xModelCableReadings(bench.Device, 0) = {kOpen | 10};
        unreadable = c.reg;
        failures = c.failures;
        read = bench.Handle->Table.ReadPhyRegister16;
        bench.Handle->Table.ReadPhyRegister16 = [](auto handle, auto number, auto value) {
            const bool fails = number == unreadable && failures > 0 && failures-- > 0;
            return fails ? VEK_TIMEOUT : read(handle, number, value);
        };
        const uint16_t control = K20xModelPhy(bench.Device).Registers[0];
        char text[TULM_TEST_TEXT_SIZE] = "";
        EXPECT_EQ(_TulmYalTestTdr(bench.Adapter, text, nullptr), TULM_CABLE_DIAGNOSTIC_FAILED);
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(K20xModelPhy(bench.Device).Registers[0], control);
    }
}

}  // namespace
