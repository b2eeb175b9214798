#include "module0/k30x_adapter.h"

#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"

namespace {

TEST(K30xAdapter, EveryMacIndexOpensStartsAndResetsForEveryPurpose) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        K30X_BENCH bench(sample.DeviceId);
        for (const VEK_INIT_FLAGS flags :
             {0u, VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM, kTrafficFlags}) {
            SCOPED_TRACE(testing::Message() << sample.Index << std::hex << " flags " << flags);
            ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
            EXPECT_EQ(VekGetMacType(bench.Handle), sample.Index);
            EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
        }
    }
}

}  // namespace
