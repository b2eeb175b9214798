/*
 * Runs the physical function's operations on a bench and compares the register writes, their order
 * and the values kept in `hw` with literal numbers. Register numbers are spelled out rather than
 * taken from the constants, so a wrong constant shows up too. Each test opens its own bench, but
 * steps within a test may build on the registers left by earlier ones.
 */
#include "module6/hardware/jorsk_pf.h"

#include <gtest/gtest.h>

#include "module6/hardware/jorsk_common.h"
#include "module6/jorsk_fixture.h"

namespace {

TEST(JorskPf, InitialisationFollowsTheBus) {
    struct {
        const char* settings;
        uint32_t dma_control;
        uint8_t timer_scale;
        uint16_t total_vfs;
    } const cases[] = {
        {"generation=1", 0x380'8111, 2, 7},
        {"generation=2 ari=1", 0x400'8111, 1, 64},
        {"", 0x480'8111, 0, 7},
        {"generation=4", 0x8111, 0, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        JORSK_OPEN_BENCH bench(c.settings);
        bench.Hw()->mac.default_vlan = 0x123;
        ASSERT_EQ(jorsk_call_init_hw(bench.Hw()), JORSK_SUCCESS);
        const REGISTER_WRITES writes = bench.Writes();
        // Nine writes for decoder 0 and the eight maps, 258 for the moderators (257 links and the
        // start), four for each queue and three for the DMA units.
        ASSERT_EQ(writes.size(), 9u + 258 + 4 * 256 + 3);
        // The tail shows queue 255, with VLAN 0x123 in its assignment, and then that the DMA units
        // are enabled last.
        EXPECT_EQ(REGISTER_WRITES(writes.end() - 7, writes.end()),
                  (REGISTER_WRITES{{0xBFCC, 0x5'07F8},
                                   {0xBFC7, 0x1123'003F},
                                   {0xBFC3, 0x2A20},
                                   {0x7FC3, 0xA220},
                                   {0x20C5, 0x30'0FF6},
                                   {0x20C6, 0x39},
                                   {0x20C3, c.dma_control}}));
        // Map 7, the last one, must match nothing.
        EXPECT_EQ(bench.Register(0x37), 0xFFFFu);
        EXPECT_EQ(bench.Register(0x12800 + 2 * 255), 254u);
        EXPECT_EQ(bench.Hw()->mac.timer_scale, c.timer_scale);
        EXPECT_EQ(bench.Hw()->iov.total_vfs, c.total_vfs);
    }
}

TEST(JorskPf, ResetTakesTheMapsAwayBeforeItStopsTheQueues) {
    JORSK_OPEN_BENCH bench;
    // Queue 255 starts enabled in both directions with other bits set as well; stopping it must
    // clear only the enable bits, 0x4000 and 1.
    bench.SetRegister(0xBFC6, 0x1000'4000);
    bench.SetRegister(0x7FC6, 0xFD);
    ASSERT_EQ(jorsk_call_reset_hw(bench.Hw()), JORSK_SUCCESS);
    const REGISTER_WRITES writes = bench.Writes();
    // Three writes quiet the interrupts, two maps of 2048 entries are cleared, each queue is
    // stopped in both directions, and the DMA reset and mailbox reset follow.
    ASSERT_EQ(writes.size(), 3u + 2 * 2048 + 2 * 256 + 2);
    EXPECT_EQ(
        REGISTER_WRITES(writes.begin(), writes.begin() + 5),
        (REGISTER_WRITES{{7, 0x5555'5555}, {0x12800, 0}, {0x12000, 0}, {0x2800, 0}, {0x3000, 0}}));
    EXPECT_EQ(REGISTER_WRITES(writes.end() - 4, writes.end()),
              (REGISTER_WRITES{
                  {0xBFC6, 0x1000'0000}, {0x7FC6, 0xFC}, {0x20C3, 0x2000'0000}, {0x18842, 0x600}}));
}

TEST(JorskPf, WaitsAThousandTimesForAQueueUnlessItIsGone) {
    JORSK_OPEN_BENCH bench;
    // The control registers of queue 1 read as all ones, like those of a missing device, so the
    // enable bits they show must not be waited for.
    bench.ForceBits(0x8046, UINT32_MAX, UINT32_MAX);
    bench.ForceBits(0x4046, UINT32_MAX, UINT32_MAX);
    const auto time_of = [&](jorsk_status expected) {
        const uint64_t start = MachineTime();
        EXPECT_EQ(jorsk_disable_queues_generic(bench.Hw(), 2), expected);
        return MachineTime() - start;
    };
    const uint64_t at_once = time_of(JORSK_SUCCESS);
    bench.ForceBits(0x4046, UINT32_MAX, 1);
    // Subtracting the quick run removes the shared cost and one round of polling, which leaves 999
    // rounds.
    EXPECT_EQ(time_of(JORSK_FAIL_QUEUES_RUNNING) - at_once, 999u * 3);  // a pause and two reads
}

TEST(JorskPf, ReadsItsAddressOnlyBetweenItsMarkers) {
    using BYTES = std::vector<uint8_t>;
    const auto address_of = [](const JORSK_BENCH& bench) {
        EXPECT_EQ(jorsk_call_read_mac_addr(bench.Hw()), JORSK_SUCCESS);
        return BYTES(bench.Hw()->mac.permanent_address, bench.Hw()->mac.permanent_address + 6);
    };
    EXPECT_EQ(address_of(JORSK_OPEN_BENCH("platform=1")), (BYTES{0, 0xDE, 0xAD, 0xBE, 0xEF, 0xFF}));
    JORSK_OPEN_BENCH bench;
    EXPECT_EQ(address_of(bench), (BYTES{2, 0x54, 0x56, 3, 0, 0}));
    // Clears one bit in each marker in turn, since a single wrong bit must be enough for a
    // refusal.
    for (const auto& [reg, bit] : REGISTER_WRITES{{0x29, 0x80}, {0x28, 0x100'0000}}) {
        bench.ForceBits(reg, bit, 0);
        EXPECT_EQ(jorsk_call_read_mac_addr(bench.Hw()), JORSK_FAIL_MAC_ADDRESS);
        // Lifts the override, so that the next round has only its own marker broken.
        bench.ForceBits(reg, 0, 0);
    }
}

TEST(JorskPf, ChangesARangeOfVlansWithinOneTable) {
    struct {
        uint32_t vlans;
        uint8_t vsi;
        bool set;
        bool accepted;
        REGISTER_WRITES writes;
    } const steps[] = {
        {0x3'0000 | 30, 1, true, true, {{0x14080, 0xC000'0000}, {0x14081, 3}}},
        {0x3'0000 | 30, 1, true, true, {}},
        {0x40'0000 | 31, 1, true, true, {{0x14081, 0xFFFF'FFFF}, {0x14082, 0xFFFF'FFFF}}},
        {0x1'8000 | 33, 1, false, true, {{0x14081, 0xFFFF'FFF9}}},
        {0x1'0000 | 4094, 64, true, true, {{0x1607F, 0xC000'0000}}},
        {0x2'0000 | 4094, 1, true, false, {}},
        {4096, 1, true, false, {}},
        {4096 << 16, 1, true, false, {}},
        {1, 65, true, false, {}},
    };
    JORSK_OPEN_BENCH bench;
    for (const auto& s : steps) {
        SCOPED_TRACE(&s - steps);
        // Leaves in the log only what this step writes, so an empty list proves that nothing was
        // touched.
        MachineClearLog();
        EXPECT_EQ(jorsk_call_update_vlan_table(bench.Hw(), s.vlans, s.vsi, s.set),
                  s.accepted ? JORSK_SUCCESS : JORSK_FAIL_PARAMETER);
        EXPECT_EQ(bench.Writes(), s.writes);
    }
}

TEST(JorskPf, ADecoderSpreadsGlortsAndClassesUpToTheLastQueue) {
    JORSK_OPEN_BENCH bench;
    // Sixteen queues would be covered, but only 250 to 255 exist: hence six rounds of three
    // writes, plus decoder and map.
    jorsk_dglort_description d = {0x7010, 250, 5, 2, 1, 1, 1, 1, 2, true};
    ASSERT_EQ(jorsk_call_configure_dglort_map(bench.Hw(), &d), JORSK_SUCCESS);
    EXPECT_EQ(bench.Writes().size(), 3u * 6 + 2);
    for (uint32_t i = 0; i < 6; ++i) {
        EXPECT_EQ(bench.Register(0x800D + 64 * (250 + i)), 0x7010 + i / 4);
        EXPECT_EQ(bench.Register(0x400E + 64 * (250 + i)), 0x7010 + i / 4);
        EXPECT_EQ(bench.Register(0x8007 + 64 * (250 + i)), i % 2 << 7);
    }
    EXPECT_EQ(bench.Register(0x3A), 0x09FA'4291u);
    // VSI, queue and shared lengths of 1, 1 and 2 free four bits, which makes the mask 0xFFF0.
    EXPECT_EQ(bench.Register(0x32), 0xFFF0'7010u);

    // Far more free bits than a glort has must drop the mask instead of shifting by 202.
    d.shared_length = 200;
    ASSERT_EQ(jorsk_call_configure_dglort_map(bench.Hw(), &d), JORSK_SUCCESS);
    EXPECT_EQ(bench.Register(0x32), 0x7010u);
    // Decoder 0 goes without a mask even though only one bit is free.
    d = {0x7010, 0, 0, 0, 0, 0, 0, 1, 0, false};
    MachineClearLog();
    ASSERT_EQ(jorsk_call_configure_dglort_map(bench.Hw(), &d), JORSK_SUCCESS);
    EXPECT_EQ(bench.Writes().size(), 3u * 2 + 2);
    EXPECT_EQ(bench.Register(0x30), 0x7010u);

    // Each row exceeds exactly one limit by one.
    const jorsk_dglort_description refused[] = {
        {0, 256, 0, 0, 0, 0, 0, 0, 0, false}, {0, 0, 65, 0, 0, 0, 0, 0, 0, false},
        {0, 0, 0, 8, 0, 0, 0, 0, 0, false},   {0, 0, 0, 0, 8, 0, 0, 0, 0, false},
        {0, 0, 0, 0, 0, 4, 0, 0, 0, false},   {0, 0, 0, 0, 0, 0, 7, 0, 0, false},
        {0, 0, 0, 0, 0, 0, 0, 9, 0, false},
    };
    for (const auto& wrong : refused) {
        EXPECT_EQ(jorsk_call_configure_dglort_map(bench.Hw(), &wrong), JORSK_FAIL_PARAMETER);
    }
}

TEST(JorskPf, TakesEachFaultOnce) {
    JORSK_OPEN_BENCH bench;
    // Both words name virtual function 5, but the second also has the bit for the physical
    // function, which must win and give 0.
    for (const auto& [source, function] : REGISTER_WRITES{{0x8542, 6}, {0xC542, 0}}) {
        for (uint32_t n = 0; n < 3; ++n) bench.SetRegister(28 + n, 1 + n);
        bench.SetRegister(31, source);
        jorsk_fault_record fault = {};
        // 24 is not the start of a fault group; the call must fail and leave the fault for the
        // next one.
        EXPECT_EQ(jorsk_call_get_fault(bench.Hw(), 24, &fault), JORSK_FAIL_PARAMETER);
        ASSERT_EQ(jorsk_call_get_fault(bench.Hw(), 28, &fault), JORSK_SUCCESS);
        EXPECT_EQ(fault.address, 0x2'0000'0001u);
        EXPECT_EQ(fault.details, 3u);
        EXPECT_EQ(fault.type, 0x42);
        EXPECT_EQ(fault.function, function);
        EXPECT_EQ(jorsk_call_get_fault(bench.Hw(), 28, &fault), JORSK_FAIL_PARAMETER);
    }
}

}  // namespace
