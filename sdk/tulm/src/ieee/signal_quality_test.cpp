#include "ieee/signal_quality.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/engine_fixture.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

TEST(IeeeLogarithm, HoldsOverTheWholeRangeOfNumbers) {
    EXPECT_NEAR(IeeeLog10(100), 2, 1e-12);
    for (const double x : {1e-300, 0.001, 0.37, 1.0, 2.7, 4.0, 1.7e308}) {
        EXPECT_NEAR(IeeeLog10(x), std::log10(x), 1e-8) << x;
    }
    for (const double x : {0.0, -1.0, double{NAN}}) EXPECT_EQ(IeeeLog10(x), -1e308);
    EXPECT_EQ(IeeeLn(0), -1e308);
    EXPECT_EQ(IeeeLnIntegral(0), -1e37);
}

TEST(IeeeSignalQuality, MeasuresForFourSecondsAndEndsTheMeasurement) {
    ENGINE_BENCH bench("lorvex");
    ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 1, 134, 10), VEK_SUCCESS);
    ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 1, 94, 100), VEK_SUCCESS);
    MachineClearLog();
    const uint64_t start = MachineTime();
    double decibels = 0;
    ASSERT_EQ(IeeeGetSerialLinkSignalQuality(bench.Adapter, &decibels), VEK_SUCCESS);
    EXPECT_NEAR(decibels, 6.0206, 1e-4);
    EXPECT_GE(MachineTime() - start, 4'000'000u);

    // Number and value, without the reads and the choice of the page.
    std::vector<uint32_t> writes = LoggedWritesTo(0x1'4F00);
    std::erase_if(writes, [](uint32_t write) { return write > 0xFFFF || write >> 8 == 1; });
    EXPECT_EQ(writes, (std::vector<uint32_t>{0x80F0, 0x8218, 0x4289, 0x7510, 0x5311, 0x7405, 0x42A9,
                                             0x5310, 0x4200}));
}

}  // namespace
