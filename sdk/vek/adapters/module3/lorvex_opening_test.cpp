#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/lorvex_adapter_fixture.h"

namespace {

TEST(LorvexOpening, EveryGenerationStartsAndResets) {
    for (const uint16_t id : kLorvexGenerations) {
        SCOPED_TRACE(id);
        LORVEX_OPEN_BENCH bench(id);
        EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    }
}

}  // namespace
