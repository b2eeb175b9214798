#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "entry/test_frame.h"
#include "tulm/tests.h"

namespace {

TEST(Loopback, PreparesAsTheParametersSayAndJudgesByTheVerification) {
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::TestLoopback>();
    watched.Answer = [&] {
        ++watched.Adapter->Statistics.VerificationErrors;
        return VEK_SUCCESS;
    };
    TULM_TXRX_PARAMETERS parameters{};
    parameters.TxQueueNumber = 2;
    parameters.RxQueueNumber = 3;
    EXPECT_EQ(TulmTestLoopback(watched.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "reset tx(2) rx(3) TEST(1)");

    parameters.DontResetAdapter = parameters.ClearStatsCounts = parameters.VerifyReceiveData = true;
    VEK_LINK_SETTINGS settings{};
    settings.LoopbackMode = TULM_LOOPBACK_TRANSCEIVER;
    EXPECT_EQ(TulmTestLoopback(watched.Adapter, &parameters, &settings, 0, nullptr, nullptr),
              TULM_PACKET_VALIDATION_FAILED);
    EXPECT_EQ(watched.TakeCalls(), "tx(2) rx(3) clear TEST(3)");
    EXPECT_EQ(watched.Adapter->Statistics.VerificationErrors, 1u);
}

TEST(Loopback, TheDefaultModeChoosesThePreconfiguredTest) {
    constexpr uint32_t plain = TULM_TEST_LOOPBACK;
    constexpr uint32_t extended = TULM_TEST_EXTENDED_LOOPBACK;
    constexpr auto own_plain = Watch<&SLOTS::PerformPreconfiguredLoopbackTest>;
    constexpr auto own_extended = Watch<&SLOTS::PerformExtendedPreconfiguredLoopbackTest>;
    const struct {
        uint32_t test;
        uint32_t mode;
        uint32_t listed;
        void (*watch)();
        const char* calls;  // none: not implemented
    } cases[] = {
        {plain, TULM_LOOPBACK_MAC, TULM_TEST_MAC_LOOPBACK, own_plain, "test(false)"},
        {plain, TULM_LOOPBACK_MAC, TULM_TEST_EEPROM, own_plain, ""},
        {plain, TULM_LOOPBACK_TRANSCEIVER, TULM_TEST_EEPROM, own_plain, "test(true)"},
        {plain, TULM_LOOPBACK_PHY, TULM_TEST_EEPROM, Watch<&SLOTS::TestPhyLoopback>,
         "reset tx(0) rx(0) clear TEST"},
        {plain, TULM_LOOPBACK_SWITCH, TULM_TEST_EEPROM, Watch<&SLOTS::TestSwitchLoopback>,
         "reset tx(0) rx(0) clear TEST"},
        {extended, TULM_LOOPBACK_PHY, TULM_TEST_EEPROM, own_extended, "test(true)"},
        {extended, TULM_LOOPBACK_SWITCH, TULM_TEST_MAC_LOOPBACK, own_extended, "test(false)"},
        {extended, TULM_LOOPBACK_SWITCH, TULM_TEST_EEPROM, own_extended, ""},
    };
    WATCHED_ADAPTER watched;
    watched.Adapter->VekHandle->Table.GetMediaType = [](auto) { return VEK_MEDIA_COPPER; };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        static uint32_t listed;
        listed = c.listed;
        watched.Adapter->Functions = {};
        watched.Adapter->Functions.GetSupportedTests = [](auto, uint32_t* count, uint32_t* tests) {
            *count = 1;
            *tests = listed;
            return VEK_SUCCESS;
        };
        watched.Adapter->DefaultLoopbackMode = c.mode;
        c.watch();
        EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, c.test, nullptr, nullptr,
                                            nullptr),
                  *c.calls != '\0' ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(watched.TakeCalls(), c.calls);
    }
}

}  // namespace
