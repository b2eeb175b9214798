#include <gtest/gtest.h>

#include "machine/models/dovra/dovra_model.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"

namespace {

struct K30xQav : testing::TestWithParam<uint32_t> {};

TEST_P(K30xQav, AnExactSchedulerPassesAndGetsItsRegistersBack) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1);
    const uint32_t control = ModelRegister(bench.Device, 0x3570);
    EXPECT_EQ(bench.Run(GetParam()), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x3570), control);
}

TEST_P(K30xQav, ALostCountOrAStopFailsIt) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1);
    ModelForceBits(bench.Device, 0x10014, UINT32_MAX, 0);
    bench.Stop = GetParam() == TULM_TEST_QAV_MIXED_QUEUES;
    EXPECT_EQ(bench.Adapter->Functions.TestQav(bench.Adapter, GetParam(), nullptr, &bench.Stop),
              VEK_STATUS{0xC86B8025 + GetParam() - 51});
}

INSTANTIATE_TEST_SUITE_P(K30x, K30xQav, testing::Values(51, 52, 53, 54));

}  // namespace
