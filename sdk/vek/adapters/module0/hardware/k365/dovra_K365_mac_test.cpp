/*
 * Tests reset, initialisation, FIFO flush and switches on a modelled port, chiefly by comparing
 * the logged register writes with a text such as w100=0, the offset and value in hex. The order of
 * the writes is part of what is checked. Tables of cases set types side by side that must behave
 * differently, and some steps are made to fail to show that the code still gets to its end.
 */
#include "module0/hardware/k365/dovra_K365_mac.h"

#include <gtest/gtest.h>

#include "module0/hardware/k365/dovra_K365_fixture.h"

namespace {

using DWORDS = std::vector<uint32_t>;

// The expected writes are the same whether or not the device answers; only the traces differ. The
// first case writes 0x5B00 as well, since its reset also sets the completion time-out.
TEST(DovraK365Reset, GoesToItsEndWhateverDoesNotAnswer) {
    const struct {
        const char* settings;
        const char* writes;
        bool reads_after_reset;
    } cases[] = {
        {"device=0x46C0", "w0=44 w5B00=1000 wD8=FFFFFFFF w100=0 w400=8 w0=4000044 wD8=FFFFFFFF",
         false},
        {"device=0x4709", "w0=44 wD8=FFFFFFFF w100=0 w400=8 w0=4000040 w8=100000 wD8=FFFFFFFF",
         true},
        {"device=0x470A", "w0=44 wD8=FFFFFFFF w100=0 w400=8 w0=4000040 w8=100000 wD8=FFFFFFFF",
         false},
    };
    for (const auto& c : cases) {
        for (const bool deaf : {false, true}) {
            SCOPED_TRACE(c.settings);
            K365_BENCH bench(c.settings);
            bench.Set(0x0, 0x40);
            bench.Set(0x5B00, 0x1'0000);
            // A deaf device keeps its bus master busy and never reports that the load is done.
            // With a mask of 0 nothing is forced, so the other run sees the model's normal
            // answers.
            ModelForceBits(bench.Device, 0x8, deaf ? 0x8'0000 : 0, 0x8'0000);
            ModelForceBits(bench.Device, 0x10, deaf ? 0x200 : 0, 0);
            const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
            EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
            EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x8, 0xD8, 0x100, 0x400, 0x5B00}).Text(),
                      c.writes);
            // The read of 0x8 straight after the reset is the flush. The K366 reset has none, and
            // the last device must not be read at that moment.
            EXPECT_EQ(LoggedOrder({0x0, 0x8, 0x10}).find("w0 r8 r10") != std::string::npos,
                      c.reads_after_reset);
            EXPECT_EQ(trace.Has("PCI-E Master disable polling has failed.\n"), deaf);
            EXPECT_EQ(trace.Has("Auto Read Done did not complete\n"), deaf);
        }
    }
}

// The first value has a time-out of 2 and the second has capability version 2 with a time-out of
// 0. Neither may get a new time-out, so only the resend bit, 10000, goes away.
TEST(DovraK365Reset, ACompletionTimeOutThatIsThereStays) {
    K365_BENCH bench("device=0x4680");
    for (const uint32_t control : {0x1'2000, 0x5'0000}) {
        bench.Set(0x5B00, control);
        EXPECT_EQ(dovra_set_pcie_completion_timeout(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0x5B00), control - 0x1'0000);
    }
}

// The three cases are a K365 without an NVM, one with an NVM, and another type without one. Only
// the first may write the script, and in the order of its table.
TEST(DovraK365Reset, OnlyAK365WithoutAnNvmRunsTheScript) {
    const struct {
        const char* settings;
        uint32_t present;
        const char* writes;
    } cases[] = {
        {"device=0x4680", 0,
         "w24=C w24=178 w24=1B23 w24=2315 w5B48=1400 w5B48=1000 w5B44=EC w5B44=61DF w5B44=3405 "
         "w5B44=2F81 w5B4C=247 w5B4C=1400 w5B4C=1000"},
        {"device=0x4680", 0x100, ""},
        {"device=0x46C0", 0, ""},
    };
    for (const auto& c : cases) {
        K365_BENCH bench(c.settings);
        ModelForceBits(bench.Device, 0x10, 0x100, c.present);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().At({0x24, 0x5B44, 0x5B48, 0x5B4C}).Text(), c.writes);
        EXPECT_FALSE(trace.Has("did not indicate ready"));
    }
}

TEST(DovraK365Mac, TheAlternateAddressComesFirst) {
    K365_BENCH bench("device=0x46C0");
    // Word 0x37 points to the alternate address, and the loop below stores its three words at
    // 0x100.
    DovraModelSetEepromWord(bench.Device, 0x37, 0x100);
    for (const uint32_t i : {0, 1, 2})
        DovraModelSetEepromWord(bench.Device, 0x100 + i, 0x1100 + 2 * i);
    FailEachStep(bench.FailingNvmSteps(), [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(dovra_read_mac_addr(bench.Hw) == DOVRA_SUCCESS);
        // Words are stored low byte first, so byte 4 of the address is the low byte of 1104, which
        // is 4. If the armed step really failed, the address must not have been filled in.
        EXPECT_EQ(bench.Hw->mac.perm_addr[4], step.Disarm() ? 0 : 4);
    });
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    // A reset must bring the alternate address back into the port's first address register, with
    // the first word in the lower half.
    EXPECT_EQ(bench.Register(0x5400), 0x1102'1100u);
}

// The offsets mark the ends of the tables. On the first device the address registers are cleared
// up to 547C, and 54E0 and the unicast table are left alone. The second has 32 address entries,
// the last ending at 555C, and 128 unicast words ending at A1FC.
TEST(DovraK365Mac, TheInitialisationEmptiesTablesAndCounters) {
    const struct {
        const char* settings;
        DWORDS cleared, kept;
        size_t vlan_writes;
    } cases[] = {
        {"device=0x4680", {0x53FC, 0x547C, 0x402C, 0x4120}, {0xA000, 0x54E0}, 1},
        {"device=0x4745", {0x5200, 0x555C, 0xA000, 0xA1FC, 0x4138}, {0xA200, 0x5560}, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K365_BENCH bench(c.settings);
        for (const DWORDS& offsets : {c.cleared, c.kept}) {
            for (const uint32_t offset : offsets) bench.Set(offset, 0x77);
        }
        // A failure to read this word must not turn up in the result of the initialisation.
        DovraModelFailEepromStep(bench.Device, 1);  // the LED word
        EXPECT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
        for (const uint32_t offset : c.cleared) EXPECT_EQ(bench.Register(offset), 0u) << offset;
        for (const uint32_t offset : c.kept) EXPECT_EQ(bench.Register(offset), 0x77u) << offset;
        // The PCS counter is read once on the SerDes port and not at all on the other.
        EXPECT_EQ(LOG_VIEW().At({0x4228}).Rows.size(), c.vlan_writes == 10 ? 1u : 0u);
        EXPECT_EQ(bench.Hw->dev_spec.K365.mtu, 1500u);
        dovra_write_vfta(bench.Hw, 5, 0x1234);
        EXPECT_EQ(LoggedWritesTo(0x57FC), DWORDS(c.vlan_writes, 0));
        // Entry 5 lies at 5600 plus 4 times 5. It is written once by the clearing and once by the
        // call above, and each of these counts ten times on a K475.
        EXPECT_EQ(LoggedWritesTo(0x5614).size(), 2 * c.vlan_writes);
        EXPECT_EQ(bench.Register(0x5614), 0x1234u);
    }
}

// Only the first case has both the right type and firmware that receives frames. The other two
// still set the IPv6 extension bit, which turns 40000 into 50000. Queue 3 starts as 2000005, so
// the writes show it going to 5 and back, while the queues that were off stay off.
TEST(DovraK365Mac, TheFifoIsFlushedOnlyOnAManagedK365AndAllIsPutBack) {
    const struct {
        const char* settings;
        uint32_t management;
        const char* writes;
    } cases[] = {
        {"device=0x4680", 0x2'0000,
         "w5008=50000 w2828=0 w2928=0 w2A28=0 w2B28=5 w5008=10000 w5004=0 w100=8020 w100=8022 "
         "w2828=0 w2928=0 w2A28=0 w2B28=2000005 w100=8006 w5004=2600 w5008=50000"},
        {"device=0x4680", 0, "w5008=50000"},
        {"device=0x46C0", 0x2'0000, "w5008=50000"},
    };
    for (const auto& c : cases) {
        K365_BENCH bench(c.settings);
        const REGISTER_WRITES before = {{0x5820, c.management},
                                        {0x5008, 0x4'0000},
                                        {0x5004, 0x2600},
                                        {0x100, 0x8006},
                                        {0x2B28, 0x200'0005}};
        for (const auto& [offset, value] : before) bench.Set(offset, value);
        dovra_rx_fifo_flush_K365(bench.Hw);
        EXPECT_EQ(LOG_VIEW().Writes().Text(), c.writes);
    }
    K365_BENCH bench("device=0x4680");
    bench.Set(0x5820, 0x2'0000);
    // The second queue can never be seen as off, so the poll runs its full 10 ms. The flush then
    // goes on with its 2 ms of draining, 12 ms in all.
    ModelForceBits(bench.Device, 0x2928, 0x200'0000, 0x200'0000);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(MillisecondsOf([&] { dovra_rx_fifo_flush_K365(bench.Hw); }), 12u);
    EXPECT_TRUE(trace.Has("dovra_rx_fifo_flush_K365: Queue disable timed out after 10ms\n"));
}

// The calls share one register, so each expected value shows that the other call's bits were kept:
// F7F7 is added under the loopback bit and is still there when that bit goes.
TEST(DovraK365Mac, TheSwitchExemptsOnlyThePortsOwnPool) {
    const std::pair<const char*, const char*> cases[] = {
        {"device=0x46C0", "w3500=80000000 w3500=8000F7F7 w3500=F7F7 w3500=0 w581C=40000000"},
        {"device=0x4783", "w5ACC=80000000 w5ACC=8000F7F7 w5ACC=F7F7 w5ACC=0 w581C=40000000"},
        {"device=0x4700", "w581C=40000000"},
    };
    for (const auto& [settings, writes] : cases) {
        K365_BENCH bench(settings);
        dovra_set_vm_loopback_pf(bench.Hw, true);
        dovra_set_spoof_check_pf(bench.Hw, true, 3);
        dovra_set_vm_loopback_pf(bench.Hw, false);
        dovra_set_spoof_check_pf(bench.Hw, false, 3);
        dovra_set_vm_replication_pf(bench.Hw, true);
        EXPECT_EQ(LOG_VIEW().Writes().Text(), writes);
    }
    // Code 10 is the last in the table, and 11 is the first unknown one.
    EXPECT_EQ(dovra_rx_buffer_size_K330(10), 140);
    EXPECT_EQ(dovra_rx_buffer_size_K330(11), 0);
}

}  // namespace
