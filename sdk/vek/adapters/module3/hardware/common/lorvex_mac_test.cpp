/*
 * Runs the generic set-up, start, stop and bus code of a port against a modelled adapter. Each
 * test builds a bench, presets registers, EEPROM words or configuration space, calls into the
 * driver, then checks the returned status, the fields of the hardware structure and the registers
 * left behind. Where the order or number of accesses matters, the test consults the machine's log
 * as well. Tests that loop over devices or settings build a new bench for every case.
 */
#include "module3/hardware/common/lorvex_mac.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"

namespace {

// The first start must fail and the second succeed on the same bench, so a rejected mode leaves
// nothing behind that blocks a later start.
TEST(LorvexMac, StartsOnlyWithValidFlowControl) {
    // The quirk is expected with bits 0 to 6 set and bit 7 clear (0x7F), and not with bit 7 alone
    // (0x80).
    const struct {
        const char* settings;
        uint16_t capabilities;
        bool quirk;
    } cases[] = {{"", 0x7F, true}, {"", 0x80, false}, {"device=0x10C7", 0, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.capabilities);
        LORVEX_GENERIC_BENCH bench(c.settings);
        bench.SetWords(0x2C, {c.capabilities});
        // The 7 is there to be wiped: reading 0 below proves that the registers are cleared even
        // though the start then fails.
        for (uint32_t reg : {0xA1FC, 0xF1FC, 0xF3FC, 0x40F4}) bench.Set(reg, 7);
        bench.Hw->fc.requested_mode = lorvex_fc_mode{9};
        EXPECT_EQ(lorvex_start_hw(bench.Hw), LORVEX_FAIL_CONFIG);
        EXPECT_TRUE(bench.Hw->adapter_stopped);
        for (uint32_t reg : {0xA1FC, 0xF1FC, 0xF3FC, 0x40F4}) EXPECT_EQ(bench.Register(reg), 0u);
        EXPECT_EQ(bench.Register(0x18), 0x10000u);

        bench.Hw->fc.requested_mode = lorvex_fc_none;
        EXPECT_EQ(lorvex_start_hw(bench.Hw), 0);
        EXPECT_FALSE(bench.Hw->adapter_stopped);
        EXPECT_EQ(bench.Hw->fiber_link_quirk, c.quirk);
    }
}

TEST(LorvexMac, AFailedResetIsNotFollowedByAStart) {
    LORVEX_GENERIC_BENCH bench;
    bench.Hw->mac.ops.reset_hw = [](lorvex_hw*) { return LORVEX_FAIL_RESET; };
    EXPECT_EQ(lorvex_init_hw(bench.Hw), LORVEX_FAIL_RESET);
    EXPECT_TRUE(bench.Hw->adapter_stopped);
}

// The expected list is found by probing, not written down: a register counts if it starts at 0,
// holds a written value for one read and reads 0 on the next. The driver must then read exactly
// those.
TEST(LorvexMac, ReadsEveryCounterOfItsGenerationAndNothingElse) {
    for (const char* settings : {"device=0x10C7", "device=0x10FB"}) {
        SCOPED_TRACE(settings);
        LORVEX_GENERIC_BENCH bench(settings);
        std::vector<uint64_t> counters;
        for (uint32_t reg = 0x1000; reg < 0xD000; reg += 4) {
            // These may clear on reading too, but the clearing call is not expected to touch them,
            // so they are left out before the probe.
            const bool only_in_statistics =
                reg == 0x4120 || (reg >= 0x3FC0 && reg < 0x3FE0 && bench.Hw->device_id == 0x10FB);
            if (only_in_statistics || bench.Register(reg) != 0) continue;
            bench.Set(reg, 0x4000'0001);
            if (bench.Register(reg) == 0x4000'0001 && bench.Register(reg) == 0) {
                counters.push_back(reg);
            }
        }
        EXPECT_EQ(lorvex_clear_hw_cntrs(bench.Hw), 0);
        std::vector<uint64_t> read = LOG_VIEW().Reads().Places();
        // The probe collected its list in ascending order; the driver may read in whatever order
        // it likes.
        std::ranges::sort(read);
        EXPECT_EQ(read, counters);
    }
}

// With a fixed link the PHY is neither identified nor sent a command. Otherwise each counter's
// command, such as 0x4003E810, is written once; the bool serves as the expected count, 0 or 1.
TEST(LorvexMac, ClearsTheCountersOfAnIntegratedPhy) {
    for (const bool board : {false, true}) {
        LORVEX_GENERIC_BENCH bench("device=0x7100");
        bench.Hw->mac.fixed_link_platform = board;
        bench.Hw->mac.semaphore_bypass = true;
        EXPECT_EQ(lorvex_clear_hw_cntrs(bench.Hw), 0);
        EXPECT_EQ(bench.Hw->phy.id != 0, !board);
        for (uint32_t counter : {0xE810, 0xE811, 0xE820, 0xE821}) {
            EXPECT_EQ(std::ranges::count(LoggedWritesTo(0x425C), 0x4003'0000 | counter), !board);
        }
    }
}

TEST(LorvexMac, PreparesAndStopsAllQueues) {
    LORVEX_GENERIC_BENCH bench;
    for (uint32_t reg : {0x223C, 0x140C, 0x1FCC, 0xD00C, 0x7FCC, 0x1FE8, 0xDFE8, 0x7FE8}) {
        bench.Set(reg, 0x0200'FFFF);
    }
    bench.Set(0x3000, 1);
    bench.Set(0x800, 1);
    EXPECT_EQ(lorvex_start_hw_queues(bench.Hw), 0);
    // 0xFFFF becoming 0x5FFF means that bits 13 and 15 are cleared and the rest kept; at 0x7FCC
    // only bit 11 goes.
    for (uint32_t reg : {0x223C, 0x140C, 0x1FCC, 0xD00C}) {
        EXPECT_EQ(bench.Register(reg), 0x0200'5FFFu);
    }
    EXPECT_EQ(bench.Register(0x7FCC), 0x0200'F7FFu);
    EXPECT_EQ(LoggedWritesTo(0x4904).back(), 127u);

    MachineClearLog();
    // Set to false first, so that finding it true afterwards shows that the stop itself set it.
    bench.Hw->adapter_stopped = false;
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(lorvex_stop_adapter(bench.Hw), 0); }), 2u);
    EXPECT_TRUE(bench.Hw->adapter_stopped);
    EXPECT_EQ(LoggedOrder({0x3000, 0x888, 0x800, 0x7FE8, 0xDFE8, 0x0}),
              "r3000 w3000 w888 r800 w7FE8 rDFE8 wDFE8 w0");
    // This register is written without being read, so its low half is lost. The other two keep
    // their 0xFFFF while bit 25 gives way to bit 26.
    EXPECT_EQ(bench.Register(0x7FE8), 0x0400'0000u);
    EXPECT_EQ(bench.Register(0x1FE8), 0x0400'FFFFu);
    EXPECT_EQ(bench.Register(0xDFE8), 0x0400'FFFFu);
    EXPECT_EQ(bench.Hw->mac.reset_flags, 0);
}

// The request for another reset is raised in all four cases, even where the status is 0, so a
// caller can't rely on the status alone.
TEST(LorvexMac, AsksForAnotherResetWhenMasteringGoesOn) {
    const struct {
        const char* settings;
        bool pending;
        int status;
    } cases[] = {
        {"", false, 0}, {"", true, -12}, {"device=0x7100", true, -12}, {"device=0x1306", true, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        LORVEX_GENERIC_BENCH bench(c.settings);
        LorvexModelKeepMastering(bench.Device, c.pending);
        EXPECT_EQ(lorvex_disable_pcie_master(bench.Hw), c.status);
        EXPECT_EQ(bench.Hw->mac.reset_flags, 1);
    }
}

TEST(LorvexMac, ReadsItsConfigurationSpace) {
    LORVEX_GENERIC_BENCH bench;
    // Pairs of time-out code and expected polls: code 9 gives 5720 polls of 100 microseconds,
    // which is 572 ms.
    const std::pair<uint32_t, uint32_t> timeouts[] = {{0, 880},    {0x16, 1430}, {9, 5720},
                                                      {10, 22000}, {13, 88000},  {14, 37400}};
    for (const auto& [code, polls] : timeouts) {
        MachinePokeConfig(bench.Device, 0xC8, 2, code);
        EXPECT_EQ(lorvex_pcie_timeout_poll_count(bench.Hw), polls);
    }
    // The low four bits select the speed and the six above them the width: 0x1083 is code 3 and
    // width 8. In 0x104 neither code 4 nor width 16 is recognised, so both come out as 0.
    const uint32_t links[][3] = {
        {0x1083, 8, 8000}, {0x42, 4, 5000}, {0x11, 1, 2500}, {0x104, 0, 0}};
    for (const auto& [word, width, speed] : links) {
        MachinePokeConfig(bench.Device, 0xB2, 2, word);
        EXPECT_EQ(lorvex_get_bus_info(bench.Hw), 0);
        const lorvex_bus_info& bus = bench.Hw->bus;
        EXPECT_EQ(std::tie(bus.type, bus.width, bus.speed), std::tuple(3u, width, speed));
    }
    // The field holds the count less one in its low 11 bits: 0x8009 gives 9 + 1 = 10, with bit 15
    // ignored. 0x7FF would be 2048 and is cut to the limit of the type.
    MachinePokeConfig(bench.Device, 0x72, 2, 0x8009);
    EXPECT_EQ(lorvex_get_pcie_msix_count_generic(bench.Hw), 10);
    MachinePokeConfig(bench.Device, 0x72, 2, 0x7FF);
    EXPECT_EQ(lorvex_get_pcie_msix_count_generic(bench.Hw), 64);
    MachinePokeConfig(bench.Device, 0x62, 2, 0x7FF);
    bench.Hw->mac.type = lorvex_mac_V128;
    EXPECT_EQ(lorvex_get_pcie_msix_count_generic(bench.Hw), 19);
    bench.Hw->mac.type = lorvex_mac_V129_vf;
    EXPECT_EQ(lorvex_get_pcie_msix_count_generic(bench.Hw), 1);
}

TEST(LorvexMac, KnowsItsPortInstanceAndAddress) {
    LORVEX_GENERIC_BENCH bench("device=0x15CE", "adapter 0:3:0.1 lorvex device=0x15CE\n");
    lorvex_hw* second = bench.AttachHw("0:3:0.1");
    ASSERT_EQ(lorvex_init_ops_generic(second), 0);
    bench.SetWords(0x45, {0x10});
    // Bit 30 swaps the functions, so the second port reports function 0 while its lan_id stays 1.
    bench.Set(0x15FEC, 1u << 30);
    EXPECT_EQ(lorvex_get_bus_info(second), 0);
    EXPECT_EQ(second->bus.lan_id, 1);
    EXPECT_EQ(second->bus.func, 0);
    EXPECT_EQ(second->bus.instance_id, 1);
    std::vector<uint8_t> address(6);
    EXPECT_EQ(lorvex_get_mac_addr(second, address.data()), 0);
    EXPECT_EQ(address, (std::vector<uint8_t>{0x02, 0x54, 0x56, 3, 0, 1}));
}

}  // namespace
