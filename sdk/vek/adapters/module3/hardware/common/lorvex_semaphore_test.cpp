/*
 * Tests both layers of locking on a modelled adapter: the ownership bits in register 0x10160 and
 * the semaphore in register 0x10140. Each case sets up an owner, tries to acquire, and then looks
 * at the status, the time taken and the locks left in the model.
 */
#include "module3/hardware/common/lorvex_semaphore.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"

namespace {

// For the first case the mask is 0x401 | 0x8020 = 0x8421, which does not meet 0x42, so the result
// is 0x42 | 0x401 = 0x443.
TEST(LorvexSemaphore, GivesAResourceToOneOwner) {
    const struct {
        uint32_t owners, wanted;
        int status;
        uint32_t afterwards;
    } cases[] = {
        {0x42, 0x401, 0, 0x443},
        {0x22, 0x1, -16, 0x2},  // the firmware's bit goes after a second
        {0x8001, 0x402, -16, 0x1},
        {0x108, 0x8, -16, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.owners);
        LORVEX_GENERIC_BENCH bench;
        bench.Set(0x10160, c.owners);
        const uint64_t waited = MillisecondsOf(
            [&] { EXPECT_EQ(lorvex_acquire_swfw_semaphore(bench.Hw, c.wanted), c.status); });
        // 200 pauses of 5 ms and a last one make 1,005 ms, hence 10 after the division; a success
        // has no pause.
        EXPECT_EQ(waited / 100, c.status == 0 ? 0u : 10u);
        EXPECT_EQ(bench.Register(0x10160), c.afterwards);
        lorvex_release_swfw_semaphore(bench.Hw, c.wanted);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), c.afterwards & ~c.wanted);
    }
}

TEST(LorvexSemaphore, BreaksAForgottenSemaphoreButNotAHeldOne) {
    LORVEX_GENERIC_BENCH bench;
    bench.Set(0x10140, 1);
    EXPECT_EQ(lorvex_get_eeprom_semaphore(bench.Hw), 0);
    // Both semaphore bits, SMBI and SWESMBI.
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 3u);
    lorvex_release_eeprom_semaphore(bench.Hw);

    LorvexModelFirmwareHoldsSemaphore(bench.Device, true);
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(bench.Hw, 1), LORVEX_FAIL_SEMAPHORE);
    // SMBI had been taken before the firmware refused, so 0 shows that it was given back.
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    LorvexModelFirmwareHoldsSemaphore(bench.Device, false);
    LorvexModelStickSemaphore(bench.Device, true);
    EXPECT_EQ(lorvex_get_eeprom_semaphore(bench.Hw), LORVEX_FAIL_EEPROM);

    bench.Hw->mac.semaphore_bypass = true;
    MachineClearLog();
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(bench.Hw, 1), 0);
    // With the bypass the log has just the two accesses to the ownership register and none to the
    // semaphore.
    EXPECT_EQ(LOG_VIEW().Of(bench.Device).Text(), "r10160=0 w10160=1");
}

}  // namespace
