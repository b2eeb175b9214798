#include "module3/hardware/common/lorvex_flow_control.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"

namespace {

struct PORT {
    const char* settings;
    uint32_t media;
};

constexpr PORT kFiber = {"device=0x10FB", LORVEX_MEDIA_FIBER};
constexpr PORT kBackplane = {"device=0x10FC", LORVEX_MEDIA_BACKPLANE};
constexpr PORT kCopper = {"device=0x7087", LORVEX_MEDIA_COPPER};

struct BENCH : LORVEX_GENERIC_BENCH {
    BENCH(PORT port, lorvex_fc_mode mode) : LORVEX_GENERIC_BENCH(port.settings) {
        Hw->phy.media_type = port.media;
        Hw->fc.requested_mode = mode;
        Hw->fc.fc_autoneg_off = false;
        Hw->fc.pause_time = 0x680;
        LorvexModelSetLink(Device, 1'000);
        Set(0x4218, 0x1A0);
    }

    uint16_t CopperAdvertisement() {
        uint16_t value = 0;
        EXPECT_EQ(Hw->phy.ops.read_phy_reg(Hw, 0x10, 7, &value), 0);
        return value;
    }
};

TEST(LorvexFlowControl, ResolvesTheModeWithThePartner) {
    // By the requested mode; the partner offers nothing, symmetric, asymmetric, both.
    const uint32_t resolved[5][4] = {
        {0, 0, 0, 0}, {0, 1, 1, 1}, {0, 0, 0, 2}, {0, 3, 1, 3}, {0, 3, 1, 3},
    };
    for (const PORT& port : {kFiber, kBackplane, kCopper}) {
        BENCH bench(port, lorvex_fc_none);
        bench.Set(0x42B0, 1);
        for (uint32_t i = 0; i < 20; ++i) {
            SCOPED_TRACE(port.settings + (" " + std::to_string(i)));
            bench.Hw->fc.requested_mode = lorvex_fc_mode{i / 4};
            ASSERT_EQ(lorvex_setup_fc(bench.Hw), 0);
            const bool symmetric = i & 1, asymmetric = i & 2;
            LorvexModelSetPartner(bench.Device, {true, symmetric, asymmetric});
            LorvexModelSetFarEnd(bench.Device,
                                 {.SymmetricPause = symmetric, .AsymmetricPause = asymmetric});
            MachineDelay(5'000'000);
            ASSERT_EQ(lorvex_fc_enable(bench.Hw), 0);
            const uint32_t mode = resolved[i / 4][i % 4];
            EXPECT_TRUE(bench.Hw->fc.fc_was_autonegged);
            EXPECT_EQ(bench.Hw->fc.current_mode, mode);
            EXPECT_EQ(bench.Register(0x4294), mode & 1 ? 0xAu : 2u);
            EXPECT_EQ(bench.Register(0x3D00), mode & 2 ? 8u : 0u);
        }
    }
}

TEST(LorvexFlowControl, TakesTheRequestedModeWithoutANegotiation) {
    const struct {
        const char* what;
        PORT port;
        void (*spoil)(BENCH& bench);
    } cases[] = {
        {"switched off", kFiber, [](BENCH& b) { b.Hw->fc.fc_autoneg_off = true; }},
        {"no link", kCopper, [](BENCH& b) { LorvexModelSetLink(b.Device, 0); }},
        {"10 Gb/s", kFiber, [](BENCH& b) { LorvexModelSetLink(b.Device, 10'000); }},
        {"timed out", kFiber, [](BENCH& b) { ModelForceBits(b.Device, 0x420C, 1 << 18, ~0u); }},
        {"not complete", kBackplane,
         [](BENCH& b) { ModelForceBits(b.Device, 0x42A4, 1u << 31, 0); }},
        {"forced partner", kBackplane, [](BENCH& b) { ModelForceBits(b.Device, 0x4324, 0x40, 0); }},
        {"PHY unreadable", kCopper, [](BENCH& b) { LorvexModelFailMdioCycle(b.Device, 1); }},
        {"unlisted device", kCopper, [](BENCH& b) { b.Hw->device_id = 0x7180; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BENCH bench(c.port, lorvex_fc_tx_pause);
        bench.Hw->fc.fc_was_autonegged = true;
        c.spoil(bench);
        lorvex_fc_autoneg(bench.Hw);
        EXPECT_FALSE(bench.Hw->fc.fc_was_autonegged);
        EXPECT_EQ(bench.Hw->fc.current_mode, lorvex_fc_tx_pause);
    }
}

TEST(LorvexFlowControl, AdvertisesOnTheBackplaneAndGivesTheLockBack) {
    BENCH bench(kBackplane, lorvex_fc_rx_pause);
    bench.Set(0x42A0, 0x1000'0004);
    bench.Set(0x4208, 0x4'0001);
    bench.Hw->fc.strict_ieee = true;
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), -13);
    bench.Hw->fc.requested_mode = lorvex_fc_tx_pause;
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), 0);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{0x4218, 0x120}, {0x4208, 1}, {0x42A0, 0x2000'1004}}));

    bench.Hw->mac.ops.read_autoneg_control = [](lorvex_hw* hw, bool* locked, uint32_t*) {
        *locked = true;
        return lorvex_acquire_swfw_semaphore(hw, 8);
    };
    bench.Hw->fc.requested_mode = lorvex_fc_mode{5};
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), -4);
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    bench.Set(0x10160, 0x100);
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), -16);
}

TEST(LorvexFlowControl, LeavesAnUnreadableOrUnlistedPhyAlone) {
    BENCH bench(kCopper, lorvex_fc_full);
    ASSERT_EQ(lorvex_setup_fc(bench.Hw), 0);
    const uint16_t before = bench.CopperAdvertisement();
    EXPECT_EQ(before & 0xC00, 0xC00);
    bench.Hw->fc.requested_mode = lorvex_fc_none;
    LorvexModelFailMdioCycle(bench.Device, 1);
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), 0);
    bench.Hw->device_id = 0x7180;
    EXPECT_EQ(lorvex_setup_fc(bench.Hw), 0);
    EXPECT_EQ(bench.CopperAdvertisement(), before);
}

TEST(LorvexFlowControl, WritesWaterMarksAndTimers) {
    BENCH bench(kFiber, lorvex_fc_full);
    lorvex_fc_info& fc = bench.Hw->fc;
    fc.current_mode = lorvex_fc_full;
    fc.high_water[7] = 0x30;
    for (const uint32_t low : {0, 0x30}) {
        fc.low_water[7] = low;
        EXPECT_EQ(lorvex_fc_enable(bench.Hw), -13);
    }
    fc.low_water[7] = 0x20;
    fc.pause_time = 0;
    EXPECT_EQ(lorvex_fc_enable(bench.Hw), -13);
    fc.pause_time = 0x680;
    fc.fc_autoneg_off = true;
    fc.requested_mode = lorvex_fc_default;
    EXPECT_EQ(lorvex_fc_enable(bench.Hw), -4);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    fc.requested_mode = lorvex_fc_tx_pause;
    bench.Set(0x4294, 0x1FFD);
    bench.Set(0x3D00, 0x34);
    EXPECT_EQ(lorvex_fc_enable(bench.Hw), 0);
    const REGISTER_WRITES expected = {
        {0x4294, 0x1003},      {0x3D00, 0x2C},        {0x3220, 0},           {0x3260, 0x7'A000},
        {0x3264, 0},           {0x323C, 0x8000'8000}, {0x327C, 0x8000'C000}, {0x3200, 0x0680'0680},
        {0x320C, 0x0680'0680}, {0x32A0, 0x340},
    };
    for (const auto& [reg, value] : expected) EXPECT_EQ(LoggedWritesTo(reg), std::vector{value});
}

}  // namespace
