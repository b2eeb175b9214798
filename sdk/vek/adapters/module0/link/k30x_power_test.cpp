// Low-power idle, K1, the jumbo work-around and the LEDs.
#include <gtest/gtest.h>

#include "machine/models/dovra/phy_model.h"
#include "module0/hardware/dovra_api.h"
#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

uint32_t Eee(VEK_ADAPTER_HANDLE handle, uint32_t field) {
    uint32_t value = 0;
    EXPECT_EQ(VekGetEeeCapabilities(handle, field, &value), VEK_SUCCESS);
    return value;
}

TEST(K30xEee, EachFieldHasItsBits) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475), "", 0);
    const struct {
        uint32_t field, control, setup;
    } cases[] = {
        {0, 0, 0},          {1, 1 << 16, 0},   {2, 1 << 17, 0},  {3, 1 << 18, 0},  {4, 1 << 19, 0},
        {5, 1 << 28, 0},    {6, 0, 0},         {7, 0, 0},        {8, 0, 0},        {9, 0, 0xFF00},
        {10, 0, 0xFF},      {11, 0, 63 << 16}, {12, 0, 1 << 22}, {13, 0, 1 << 23}, {14, 0, 3 << 24},
        {15, 0, 63u << 26}, {16, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.field);
        bench.Set(0xE30, 0);
        bench.Set(0xE34, 0);
        MachineClearLog();
        const uint32_t mask = c.control | c.setup;
        EXPECT_EQ(VekSetEeeItem(bench.Handle, c.field, UINT32_MAX),
                  mask ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
        const REGISTER_WRITES both = {{0xE34, c.setup}, {0xE30, c.control}};
        EXPECT_EQ(LoggedWrites(), mask ? both : REGISTER_WRITES{});
        if (mask == 0) continue;
        EXPECT_EQ(Eee(bench.Handle, c.field), mask >> __builtin_ctz(mask));
    }
    bench.Set(0xE34, UINT32_MAX);
    EXPECT_EQ(VekSetEeeDefaults(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0xE34), 0x0BC0'FF3Cu);
}

TEST(K30xEee, TheTransmitterIdlesBetweenFrames) {
    K30X_WIRE_BENCH bench(K30X_K461);
    const auto state = [&] {
        return std::vector{Eee(bench.Handle, 6), Eee(bench.Handle, 7), Eee(bench.Handle, 8)};
    };
    ASSERT_EQ(VekSetEee(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(state(), (std::vector<uint32_t>{1, 1, 1}));
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_EQ(state(), (std::vector<uint32_t>{1, 0, 1}));
    ASSERT_EQ(VekSetEee(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(state(), (std::vector<uint32_t>{0, 0, 0}));
}

TEST(K30xEee, AK476AdvertisesItInItsOutsidePhy) {
    // Open for its flash only, either call is the first to reach the PHY.
    for (const VEK_INIT_FLAGS flags : {kTrafficFlags, VEK_INIT_FLASH}) {
        SCOPED_TRACE(flags);
        K30X_OPEN_BENCH bench(VEK_DEVICE_K476_G1, "phy=0x01410DD0", flags);
        uint8_t advertised = 9;
        for (const uint8_t enable : {1, 0}) {
            EXPECT_EQ(VekSetEee(bench.Handle, enable), VEK_SUCCESS);
            EXPECT_EQ(VekReadXmdioRegister(bench.Handle, &advertised), VEK_SUCCESS);
            EXPECT_EQ(advertised, enable);
        }
        EXPECT_EQ(VekSetEeeDefaults(bench.Handle), VEK_NOT_IMPLEMENTED);
        ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
        EXPECT_EQ(VekReadXmdioRegister(bench.Handle, &advertised), VEK_SUCCESS);
    }
}

TEST(K30xPower, K1AndTheJumboWorkAroundGoOnAndOff) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_ZWBD));
    const uint32_t beyond = 0x5400 + 8 * VekGetReceiveAddressCount(bench.Handle);
    for (const uint8_t on : {1, 0}) {
        uint16_t k1 = 0;
        EXPECT_EQ(VekSetK1(bench.Handle, on), VEK_SUCCESS);
        EXPECT_EQ(dovra_read_vlsk_reg(bench.Hw(), 7, &k1), DOVRA_SUCCESS);
        EXPECT_EQ(k1 >> 1 & 1, on);
        EXPECT_EQ(VekSetK1Config(bench.Handle, on), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x100C) >> 16 & 1, on);
        EXPECT_EQ(VekSetJumboFrameWorkaround(bench.Handle, on), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x18) >> 12 & 1, on);
    }
    EXPECT_EQ(bench.Register(beyond), UINT32_MAX);
    EXPECT_EQ(bench.Register(beyond + 4), 0x8000'FFFFu);
    EXPECT_EQ(bench.Register(0x540C) >> 31, 1u);

    ModelForceBits(bench.Device, 0x20, 0x4000'0000, 0x4000'0000);
    EXPECT_EQ(VekSetJumboFrameWorkaround(bench.Handle, 1), VEK_CONFIGURATION_FAILED);
    EXPECT_EQ(bench.Register(0x18) >> 12 & 1, 0u);
}

// ---- LEDs

TEST(K30xLeds, EveryControllerBlinksForItsTimeAndLeavesTheLedsAsTheyWere) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        for (const VEK_INIT_FLAGS flags : {0u, kTrafficFlags}) {
            SCOPED_TRACE(testing::Message() << sample.Index << " flags " << flags);
            K30X_OPEN_BENCH bench(sample.DeviceId, "", flags);
            bench.Set(0xE00, 0x0706'0302);
            EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, 0, 300), VEK_INVALID_PARAMETER);
            const uint64_t ms = MillisecondsOf(
                [&] { EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, 1, 300), VEK_SUCCESS); });
            const bool toggles = sample.Index < 20 || sample.Index == 31 ||
                                 (sample.Index >= 53 && sample.Index <= 57);
            EXPECT_EQ(ms / 100, toggles ? 12u : 10u);
            EXPECT_EQ(bench.Register(0xE00), 0x0706'0302u);
            const uint32_t pins = bench.Register(0);
            EXPECT_EQ(VekSetLed(bench.Handle, 0), VEK_SUCCESS);
            EXPECT_EQ(bench.Register(0), pins) << "an LED on a pin is off already";
        }
    }
}

TEST(K30xLeds, WithoutAnNvmTheDefaultPatternsApply) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_QXV9), "", 0);
    bench.Set(0xE00, 0x0706'0302);
    EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, 1, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Hw()->mac.ledctl_mode1, 0x070F'0F02u);
    EXPECT_EQ(bench.Hw()->mac.ledctl_mode2, 0x070F'0E02u);
}

TEST(K30xLeds, ALongTimeDoesNotWrap) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475), "", 0);
    EXPECT_EQ(MillisecondsOf([&] { (void)VekBlinkAdapterLeds(bench.Handle, 4'295, 1); }) / 1000,
              4'295u);
}

TEST(K30xLeds, ThePortsFourCountThroughTheirPatterns) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475), "", 0);
    bench.Set(0xE00, 0x1234);
    MachineClearLog();
    EXPECT_EQ(MillisecondsOf([&] { (void)VekBlinkPortLeds(bench.Handle, 1, 3200); }) / 200, 48u);
    const std::vector<uint32_t> writes = LoggedWritesTo(0xE00);
    ASSERT_EQ(writes.size(), 49u);
    EXPECT_EQ(writes[1], 0x0E0E'0E0Fu);
    EXPECT_EQ(writes[16 + 10], 0x0F0E'0F0Eu);
    EXPECT_EQ(writes[48], 0x1234u);
}

TEST(K30xLeds, AK476BlinksWithItsPhy) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K476_G1, "phy=0x01410DD0");
    bench.Set(0xE00, 0x1234);
    bench.Set(0x8130, 0x55);
    DovraModelSetPhyRegister(bench.Device, 3, 16, 0x1777);
    DovraModelSetPhyRegister(bench.Device, 3, 18, 0x4B05);
    bench.PhyWrites();
    MachineClearLog();
    EXPECT_EQ(MillisecondsOf([&] { (void)VekBlinkPortLeds(bench.Handle, 1, 100); }) / 500, 19u);
    const REGISTER_WRITES writes = LOG_VIEW().Writes().At({0xE00, 0x8130}).Pairs();
    ASSERT_EQ(writes.size(), 22u);
    EXPECT_EQ(REGISTER_WRITES(writes.begin(), writes.begin() + 3),
              (REGISTER_WRITES{{0x8130, 0x3210}, {0xE00, 0xF}, {0xE00, 0xE}}));
    EXPECT_EQ(REGISTER_WRITES(writes.end() - 2, writes.end()),
              (REGISTER_WRITES{{0xE00, 0x1234}, {0x8130, 0x55}}));
    EXPECT_EQ(bench.PhyWrites(), "3.10=BB7B 3.12=4C05 3.10=1777 3.12=4B05");

    DovraModelFailPhyCommand(bench.Device, 3);  // an unread register is left alone
    (void)VekBlinkPortLeds(bench.Handle, 1, 100);
    EXPECT_EQ(bench.PhyWrites(), "3.12=4C05 3.12=4B05");
}

}  // namespace
