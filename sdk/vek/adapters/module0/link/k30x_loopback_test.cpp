#include "module0/link/k30x_loopback.h"

#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"

namespace {

TEST(K30xLoopback, EveryMacIndexEntersAndLeavesItsLoopbacks) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        for (const uint32_t mode : {VEK_LOOPBACK_MAC, VEK_LOOPBACK_PHY}) {
            if (mode == VEK_LOOPBACK_PHY && sample.Index == K30X_K302) continue;
            if (mode == VEK_LOOPBACK_PHY && sample.Index >= K30X_K461) continue;
            if (K30xIsChipset(sample.Index)) continue;
            SCOPED_TRACE(testing::Message() << sample.Index << " mode " << mode);
            K30X_OPEN_BENCH bench(sample.DeviceId);
            EXPECT_EQ(K30xStartInLoopback(bench.Handle, mode), VEK_SUCCESS);
            VEK_LINK_STATE state = {};
            ASSERT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
            EXPECT_EQ(state.LoopbackMode, mode);

            ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            VekDelayMilliseconds(100);
            ASSERT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
            EXPECT_EQ(state.LoopbackMode, VEK_LOOPBACK_NONE);
            EXPECT_EQ(state.LinkEstablished, 1);
        }
    }
}

}  // namespace
