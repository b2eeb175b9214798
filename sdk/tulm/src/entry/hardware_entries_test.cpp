#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "entry/test_frame.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

TEST(TestFrame, AFailedResetEndsOnlyTheTestsThatDependOnIt) {
    const struct {
        void (*watch)();
        VEK_STATUS (*run)(TULM_ADAPTER_NODE*);
        VEK_STATUS status;
        const char* calls;
    } cases[] = {
        {Watch<&SLOTS::TestRegisters>,
         [](auto a) { return TulmTestRegisters(a, nullptr, nullptr); }, TULM_ADAPTER_NOT_READY,
         "reset"},
        {Watch<&SLOTS::TestDmac>, TulmTestDmac, VEK_INVALID_PARAMETER, "reset"},
        {Watch<&SLOTS::TestTdr>, [](auto a) { return TulmTestTdr(a, nullptr, nullptr); },
         VEK_SUCCESS, "reset TEST"},
        {Watch<&SLOTS::TestEcc>, [](auto a) { return TulmTestEcc(a, nullptr); }, VEK_SUCCESS,
         "reset test"},
    };
    WATCHED_ADAPTER watched;
    watched.ResetStatus = VEK_ADAPTER_RESET_FAILED;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        c.watch();
        EXPECT_EQ(c.run(watched.Adapter), c.status);
        EXPECT_EQ(watched.TakeCalls(), c.calls);
        EXPECT_EQ(TulmIsTestInProgress(watched.Adapter), TULM_STATE_IDLE);
    }
}

TEST(TestFrame, AStopFromBeforeIsClearedPassedOnOrRefused) {
    const struct {
        void (*watch)();
        TULM_HARDWARE_TEST* run;
        VEK_STATUS status;
        const char* calls;
    } cases[] = {
        {Watch<&SLOTS::TestFifo>, TulmTestFifo, VEK_SUCCESS, "reset TEST"},
        {Watch<&SLOTS::TestMemoryShorts>, TulmTestMemoryShorts, VEK_SUCCESS, "reset test(stopped)"},
        {Watch<&SLOTS::TestRxFilters>, TulmTestRxFilters, VEK_INVALID_PARAMETER, ""},
        {Watch<&SLOTS::TestLoopback>, TulmTestTso, VEK_INVALID_PARAMETER, ""},
        {Watch<&SLOTS::TestMacLoopback>, TulmTestPreconfiguredMacLoopback, VEK_INVALID_PARAMETER,
         ""},
    };
    WATCHED_ADAPTER watched;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        c.watch();
        TULM_STOP_WORD stop = TULM_STOP;
        EXPECT_EQ(c.run(watched.Adapter, &stop), c.status);
        EXPECT_EQ(watched.TakeCalls(), c.calls);
    }
}

TEST(TestFrame, TracesBeginningAndEndEvenWithoutAnAdapter) {
    const COMPUTER computer;
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    TULM_STOP_WORD stop = TULM_STOP;
    EXPECT_EQ(TulmTestPcsPhyLoopback(nullptr, nullptr, nullptr, 0, nullptr, &stop),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(stop, 0);
    EXPECT_TRUE(trace.Has("\nPCS PHY Loopback Test Beginning\n"));
    EXPECT_TRUE(
        trace.Has("PCS PHY Loopback Test ending returning 00000001 - A parameter was invalid\n"));
    EXPECT_EQ(TulmTestQavMixedQueues(nullptr, nullptr, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(trace.Has("Legacy and QAV -  returning 00000001"));
}

TEST(TestFrame, QueriesAnswerForAnEmptySlot) {
    WATCHED_ADAPTER watched;
    uint32_t words[3] = {7, 7, 7};
    EXPECT_EQ(TulmGetKxbStatus(watched.Adapter, &words[0], &words[1], &words[2]),
              VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(std::vector(words, words + 3), (std::vector{0u, 1u, 0u}));
    EXPECT_FALSE(TulmCheckMediaSelect(watched.Adapter, 1));

    Watch<&SLOTS::GetCableQuality>();
    EXPECT_EQ(TulmGetCableQuality(watched.Adapter, nullptr, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(TulmGetCableQuality(watched.Adapter, words, nullptr), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "test");
}

TEST(FlashTest, OnlyAnUnknownPartKeepsTheFamilysTestFromRunning) {
    const struct {
        uint64_t bar;
        uint32_t size;
        VEK_STATUS status;
        const char* trace;
    } cases[] = {
        {0x1000'0000, 0x40'0000, VEK_FLASH_BUSY, ""},
        {0, 0, VEK_FLASH_BUSY, "the flash memory BAR is not present\n"},
        {0x1000'0000, 0, TULM_FLASH_TEST_FAILED, " FlashID: 0x00ab\n"},
    };
    WATCHED_ADAPTER watched;
    static VEK_FLASH_INFO flash;
    watched.Adapter->VekHandle->Table.GetFlashInformation = [](auto, VEK_FLASH_INFO* information) {
        *information = flash;
        return VEK_SUCCESS;
    };
    Watch<&SLOTS::TestFlash>();
    watched.Answer = [] { return VEK_FLASH_BUSY; };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        flash.FlashId = 0xAB;
        flash.FlashBarAddress = c.bar;
        flash.FlashSize = c.size;
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestFlash(watched.Adapter), c.status);
        EXPECT_TRUE(trace.Has(c.trace));
    }
}

}  // namespace
