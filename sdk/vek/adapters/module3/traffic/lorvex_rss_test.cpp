#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(LorvexRss, TheTableSpreadsOverTheQueuesOfAPool) {
    const struct {
        uint16_t device;
        uint32_t per_pool, mode;  // the mode stays when RSS ends
        uint32_t last_register, last_value, control;
    } cases[] = {
        {kLorvexV344, 0, 0, 0x5C7C, 0x0F0E'0D0C, 0x33'8001},
        {kLorvexV345, 4, 10, 0xEFFC, 0x0302'0100, 0x33'800A},
        {kLorvexV129, 2, 11, 0x5C7C, 0x0100'0100, 0x33'800B},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device);
        bench.Handle->MultipleRxQueue = {1, c.per_pool, 0};
        ModelSetRegister(bench.Device, 0x5818, c.mode);
        MachineClearLog();
        ASSERT_EQ(VekSetupRss(bench.Handle, 1), VEK_SUCCESS);
        const REGISTER_WRITES writes = LoggedWrites();
        EXPECT_EQ(writes.end()[-13], std::pair(c.last_register, c.last_value));
        EXPECT_EQ(writes.end()[-12], std::pair(0x5818u, c.control));
        EXPECT_EQ(VekReadRetaEntry(bench.Handle, 0xABCD'EFFE), c.last_value >> 16 & 0xF);

        ASSERT_EQ(VekSetupRss(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5818), c.mode);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5000) & 0x2000, 0u);
    }
}

TEST(LorvexRss, WithoutQueuesNothingIsWritten) {
    for (const auto& [device, status] : {std::pair{kLorvexV128, VEK_FEATURE_NOT_SUPPORTED},
                                         {kLorvexV129, VEK_INVALID_PARAMETER}}) {
        LORVEX_OPEN_BENCH bench(device);
        bench.Handle->MultipleRxQueue = {1, 8, 0};
        MachineClearLog();
        EXPECT_EQ(VekSetupRss(bench.Handle, 1), status);
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    }
}

}  // namespace
