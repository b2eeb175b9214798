#include <gtest/gtest.h>

#include <map>

#include "adapter.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "vek/link.h"

namespace {

using TOTALS = std::map<uint32_t, uint64_t>;  // those that are not 0

TOTALS TotalsOf(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_STATISTICS record;
    EXPECT_EQ(VekGetAdapterStatistics(handle, &record, sizeof record), VEK_SUCCESS);
    TOTALS totals;
    for (uint32_t i = 0; i < std::size(record.Counters); ++i) {
        if (record.Counters[i] != 0) totals[i] = record.Counters[i];
    }
    return totals;
}

TEST(LorvexStatistics, TheLastRegisterOfEachRunLandsInItsPlaceOnce) {
    const std::map<uint32_t, uint32_t> of_all = {
        {2, 0x4008},   {3, 0x4010},   {14, 0x4038}, {15, 0x4040}, {16, 0x3F60}, {18, 0x3F68},
        {27, 0x3F1C},  {43, 0x3F3C},  {57, 0x4070}, {58, 0x4074}, {60, 0x407C}, {61, 0x4080},
        {71, 0x3FDC},  {77, 0x40B8},  {78, 0xCF90}, {89, 0x40F4}, {90, 0x4120}, {106, 0x13F0},
        {122, 0x63F0}, {138, 0x13F4}, {0, 0x4000},  {80, 0x40D0}, {81, 0x40D4},
    };
    const struct {
        uint16_t device;
        const char* settings;
        std::map<uint32_t, uint32_t> registers;
    } cases[] = {
        {kLorvexV128,
         "",
         {{17, 0xCF60},
          {19, 0xCF68},
          {35, 0xCF1C},
          {51, 0xCF3C},
          {62, 0x408C},
          {63, 0x4094},
          {79, 0x40C4},
          {154, 0x63F4}}},
        {kLorvexV128, "revision=0", {{12, 0x3FBC}, {62, 0x4088}, {154, 0x63F4}}},
        {kLorvexV129,
         "",
         {{12, 0x3FBC},
          {17, 0x41A4},
          {19, 0x41A8},
          {35, 0x415C},
          {51, 0x417C},
          {59, 0x4078},
          {62, 0x4088},
          {63, 0x4090},
          {79, 0x40C0},
          {154, 0x8778}}},
    };
    for (auto c : cases) {
        SCOPED_TRACE(LorvexLine("", c.device, c.settings));
        LORVEX_OPEN_BENCH bench(c.device, 0, c.settings);
        c.registers.insert(of_all.begin(), of_all.end());
        TOTALS expected;
        for (int round = 0; round < 2; ++round) {
            for (const auto& [index, reg] : c.registers) {
                ModelSetRegister(bench.Device, reg, 0xF000'0000 + reg);
                expected[index] += 0xF000'0000 + reg;
            }
            char small[1599];
            EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, small, sizeof small),
                      VEK_NOT_ENOUGH_SPACE);
            EXPECT_EQ(TotalsOf(bench.Handle), expected);
        }
        EXPECT_EQ(TotalsOf(bench.Handle), expected);
        ModelSetRegister(bench.Device, 0x4074, 5);
        EXPECT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(TotalsOf(bench.Handle), TOTALS{});
    }
}

TEST(LorvexStatistics, TheV128sDoubleCountsAreTakenOffButNeverBelowZero) {
    LORVEX_OPEN_BENCH bench(kLorvexV128, 0);
    const auto set = [&](std::map<uint32_t, uint32_t> registers) {
        for (const auto& [reg, value] : registers) ModelSetRegister(bench.Device, reg, value);
    };
    set({{0x3FA0, 2}, {0x3FBC, 3}, {0x4074, 4}, {0x4078, 7}, {0x407C, 6}});
    EXPECT_EQ(TotalsOf(bench.Handle), (TOTALS{{4, 5}, {5, 2}, {12, 3}, {58, 4}, {59, 7}, {60, 6}}));
    set({{0x3FA0, 1}, {0x4074, 10}, {0x4078, 2}, {0x407C, 3}});
    EXPECT_EQ(TotalsOf(bench.Handle),
              (TOTALS{{4, 6}, {5, 3}, {12, 3}, {58, 13}, {59, 9}, {60, 7}}));
}

TEST(LorvexStatistics, EveryGenerationCountsFramesAlike) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        LORVEX_OPEN_BENCH bench(device);
        StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_MAC);
        LorvexEnableUnits(bench.Handle);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(124)), VEK_SUCCESS);
        TOTALS expected;
        for (const uint32_t frames : {54, 58, 59, 61, 80, 81, 84, 89, 91, 107})
            expected[frames] = 1;
        for (const uint32_t bytes : {62, 63, 79, 123, 139}) expected[bytes] = 128;
        EXPECT_EQ(TotalsOf(bench.Handle), expected) << device;
    }
}

TEST(LorvexStatistics, WideCountersComeFromTwoRegisters) {
    LORVEX_OPEN_BENCH bench(kLorvexV344, 0);
    ModelSetRegister(bench.Device, 0x408C, 3);
    for (const uint32_t reg : {0xE810, 0xE811, 0xE820, 0xE821}) {
        LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(3, reg)] = reg;
    }
    EXPECT_EQ(TotalsOf(bench.Handle),
              (TOTALS{{62, 0x3'0000'0000}, {194, 0xE821'E820}, {195, 0x11'E810}}));
}

}  // namespace
