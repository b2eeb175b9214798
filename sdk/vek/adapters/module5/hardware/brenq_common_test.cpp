/*
 * Runs the setup, reset and register code against a modelled controller and compares return
 * values, register writes, firmware opcodes and elapsed time with literal numbers, so that a
 * changed constant or order shows up. A typical test creates a BRENQ_HW_BENCH, forces the register
 * values the code will read, makes the call and then looks at the log. Where one bench serves
 * several rounds, Forget clears the log between them. The last tests cover LEDs, alternate RAM and
 * the packet type table in the same way.
 */
#include "module5/hardware/brenq_common.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module5/hardware/brenq_alt_ram_commands.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/hardware/brenq_led_pins.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_packet_types.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// Looks at the log since the bench was made or last told to forget.
bool Wrote(uint32_t offset) { return !LoggedWritesTo(offset).empty(); }

// Fixes all 32 bits. The value holds while the code polls, which the cases of a stuck reset rely
// on, and forcing does not appear in the write log.
void Force(const BRENQ_HW_BENCH& bench, uint32_t offset, uint32_t value) {
    ModelForceBits(bench.Device, offset, ~0u, value);
}

TEST(BrenqMacType, FollowsTheDeviceId) {
    COMPUTER computer;
    // The types are 2 for discrete, 4 for integrated and 6 for unrecognised. The IDs lie on the
    // edges of the ranges and just outside them: 0x1572 and 0x158B are known, 0x1571 and 0x158C
    // are not, and 0x37CD falls into a gap.
    const std::pair<uint32_t, std::vector<uint16_t>> cases[] = {
        {2, {0x154B, 0x1572, 0x1574, 0x1580, 0x1587, 0x158B, 0xFAFA}},
        {4, {0x374C, 0x37CC, 0x37CE, 0x37D3, 0xF0A2}},
        {6, {0x154C, 0x1571, 0x1575, 0x157F, 0x158C, 0x37CD, 0x37D4, 0xF0A3}},
    };
    brenq_hw hw{};
    hw.device_id = 0x1580;
    // The vendor ID is still 0, so even a known device is refused and the type is not touched.
    EXPECT_EQ(brenq_set_mac_type(&hw), -11);
    EXPECT_EQ(hw.mac_type, 0u);
    hw.vendor_id = 0x5456;
    for (const auto& [mac_type, ids] : cases) {
        for (uint16_t id : ids) {
            hw.device_id = id;
            EXPECT_EQ(brenq_set_mac_type(&hw), 0);
            EXPECT_EQ(hw.mac_type, mac_type) << std::hex << id;
        }
    }
    // The structure still holds 0xF0A3, the last ID of the loop. Its type is unrecognised, so the
    // call must give up before it reads a register; there is no device behind this structure.
    EXPECT_EQ(brenq_init_shared_code(&hw), -11);
}

TEST(BrenqSharedCode, ReadsPortAndFunctionNumber) {
    BRENQ_HW_BENCH bench;
    // The neighbouring bits are set as well, so a missing mask would show: the low two bits of
    // 0xFE are port 2.
    Force(bench, 0x1C0480, 0xFE);
    Force(bench, 0x9C000, 0x10D);
    // The low four bits of 0x10D are 13, the low three are 5. Feature value 0x10 has just the bit
    // for wide numbers, 0xEF has all the low bits except that one.
    const std::pair<uint32_t, uint8_t> cases[] = {{0x10, 13}, {0xEF, 5}};
    for (auto [features, pf_number] : cases) {
        Force(bench, 0xBE4A8, features);
        EXPECT_EQ(brenq_init_shared_code(bench.Hw), 0);
        EXPECT_EQ(bench.Hw->port, 2);
        EXPECT_EQ(bench.Hw->pf_number, pf_number);
    }
}

TEST(BrenqReset, WaitsForWhatItMust) {
    using B = BRENQ_HW_BENCH&;
    // The time limits follow from the polls. The simulated device needs its 2000 ms of settling
    // and at most one pause of 501 ms. With one module ready, all 200 polls of 10 ms pass before
    // the reset goes on. A stuck function takes 200 polls of 1 ms. The lower limits leave room for
    // one pause fewer than there are polls.
    const struct {
        const char* what;
        const char* settings;
        void (*prepare)(B bench);
        int32_t status;
        bool resets_function;
        uint64_t least_ms, most_ms;
    } cases[] = {
        {"healthy", "", [](B) {}, 0, true, 0, 200},
        {"FPGA", "device=0x154B", [](B) {}, 0, true, 2000, 2502},
        {"delay of 0", "", [](B b) { Force(b, 0xB8180, 0); }, 0, true, 0, 200},
        {"a global reset runs", "", [](B b) { brenq_write_register(b.Hw, 0xB8190, 2); }, 0, false,
         100, 7000},
        {"it never ends", "",
         [](B b) {
             // A delay of 3 allows 60 polls of 100 ms. That makes 5900 ms with 59 pauses and 6000
             // ms with 60.
             Force(b, 0xB8180, 3);
             Force(b, 0xB8188, 2);
         },
         -15, false, 5900, 6001},
        {"nor with a delay of 0", "",
         [](B b) {
             // The poll count must not drop to 0 here: one read is made, with at most one pause of
             // 100 ms.
             Force(b, 0xB8180, 0);
             Force(b, 0xB8188, 1);
         },
         -15, false, 0, 101},
        {"one module ready", "", [](B b) { Force(b, 0xB6008, 0x10); }, 0, true, 1990, 2200},
        {"none ready", "", [](B b) { Force(b, 0xB6008, 0xE7); }, -15, false, 1990, 2001},
        {"function stuck", "", [](B b) { Force(b, 0x92400, 1); }, -15, true, 199, 201},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_HW_BENCH bench(c.settings);
        c.prepare(bench);
        const uint64_t ms = MillisecondsOf([&] { EXPECT_EQ(brenq_pf_reset(bench.Hw), c.status); });
        EXPECT_GE(ms, c.least_ms);
        EXPECT_LE(ms, c.most_ms);
        // A reset that times out early, or a global reset that was seen running, must leave the
        // function's own reset register alone.
        EXPECT_EQ(Wrote(0x92400), c.resets_function);
        EXPECT_EQ(Wrote(0x78E8C), bench.Hw->simulated_link);
    }
}

TEST(BrenqQuiesce, SilencesInterruptsBeforeQueues) {
    BRENQ_HW_BENCH bench;
    // Three VF interrupts and four PF interrupts. Less two each, that leaves one and two indexed
    // registers.
    Force(bench, 0xBE494, 3 << 13 | 4 << 2);
    Force(bench, 0x1C0400, 0x8080'007F);  // queues 127 and 128
    // First and last are both 5, a range of one VF.
    Force(bench, 0x1C0500, 0x8000'0505);
    // Old contents in the announcement registers. The queue number 0x7FF must be replaced and not
    // merged, while bit 16 must survive: 0x000107FF becomes 0x4001007F.
    Force(bench, 0xE6500, 0x0001'07FF);
    Force(bench, 0xE6504, 0x0000'07FF);
    brenq_quiesce_hw(bench.Hw);
    // The exact order counts. Both queues are announced before either is disabled, 127 as the last
    // of the first register and 128 as number 0 of the second, while the disabling writes start at
    // index 0.
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{
                                  {0x38800, 0},
                                  {0x34800, 0x18},
                                  {0x34804, 0x18},
                                  {0x38500, 0x7FF},
                                  {0x35000, 0x7FF},
                                  {0x35004, 0x7FF},
                                  {0x2A800, 0x7FF},
                                  {0x25000, 0x7FF},
                                  {0xE6500, 0x4001'007F},
                                  {0xE6504, 0x4000'0000},
                                  {0x3C000, 0},
                                  {0x100000, 0},
                                  {0x3A000, 0},
                                  {0x120000, 0},
                                  {0x3C004, 0},
                                  {0x100004, 0},
                                  {0x3A004, 0},
                                  {0x120004, 0},
                              }));

    // The first pair has ranges without the valid bit, the second has valid ranges that end before
    // they start. Both must count as empty.
    const std::pair<uint32_t, uint32_t> without_queues_and_vfs[] = {{0x0080'007F, 0x0000'0505},
                                                                    {0x8001'0003, 0x8000'0103}};
    for (auto [queues, vfs] : without_queues_and_vfs) {
        // Counts of one, where taking away two would wrap. Only the two registers outside the
        // indexed sets may be written.
        Force(bench, 0xBE494, 1 << 13 | 1 << 2);
        Force(bench, 0x1C0400, queues);
        Force(bench, 0x1C0500, vfs);
        bench.Forget();
        brenq_quiesce_hw(bench.Hw);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x38800, 0}, {0x38500, 0x7FF}}));
    }
}

TEST(BrenqPredisable, CountsFromTheFunctionsFirstQueue) {
    BRENQ_HW_BENCH bench;
    // 64 + 66 is queue 130, which lies in the second announcement register, so a forgotten base
    // would mark queue 66 instead.
    bench.Hw->function_capabilities.base_queue = 64;
    brenq_set_tx_queue_predisable(bench.Hw, 66, false);
    EXPECT_TRUE(BrenqModelIsQueuePredisabled(bench.Device, 130));
    brenq_set_tx_queue_predisable(bench.Hw, 66, true);
    EXPECT_FALSE(BrenqModelIsQueuePredisabled(bench.Device, 130));
}

TEST(BrenqPxeMode, IsLeftByCommandWhereThereIsAQueue) {
    const struct {
        const char* settings;
        bool queue;
        std::vector<uint16_t> opcodes;
        bool written;
    } cases[] = {
        {"", true, {0x0110}, true}, {"", false, {}, false}, {"device=0x154B", true, {}, true}};
    for (const auto& c : cases) {
        BRENQ_HW_BENCH bench(c.settings);
        // The command is answered with an error. The call has no result to report it, and the
        // register is still expected to be written.
        BrenqModelAnswer(bench.Device, 0x0110, 9);
        if (!c.queue) brenq_adminq_disable(bench.Hw);
        brenq_leave_pxe_mode(bench.Hw);
        EXPECT_EQ(bench.Opcodes(), c.opcodes);
        EXPECT_EQ(Wrote(0x12A500), c.written);
    }
}

TEST(BrenqDefaults, NeedALoadedNvmOnTheFirstGeneration) {
    BRENQ_HW_BENCH bench;
    bench.Hw->pf_number = 3;
    // Below API 1.5 the receive-control default is written directly, which is why 0x246280 appears
    // in the log below.
    bench.Hw->aq.api_minor = 4;
    // Only the low four bits may change: 0xFE becomes 0xF1 and 0x10 becomes 0x11.
    Force(bench, 0x442F0, 0xFE);
    Force(bench, 0xAE080, 0x10);
    EXPECT_EQ(brenq_configure_hw(bench.Hw), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xB8180, 8},
                                               {0xC080C, 0x10003},
                                               {0xC0C0C, 3},
                                               {0xC0B0C, 0x8000'0000},
                                               {0x442F0, 0xF1},
                                               {0xAE080, 0x11},
                                               {0x246280, 2}}));
    // Each value has just one of the two NVM bits, and neither is enough alone.
    for (uint32_t status : {0x0000'0001, 0x0200'0000}) {
        Force(bench, 0xB6100, status);
        EXPECT_EQ(brenq_configure_hw(bench.Hw), -1);
    }
    // The NVM status still holds the value that has just failed, but an integrated controller is
    // not asked for it.
    bench.Hw->mac_type = BRENQ_MAC_INTEGRATED;
    EXPECT_EQ(brenq_configure_hw(bench.Hw), 0);
}

TEST(BrenqRxControl, FallsBackToTheRegister) {
    // Return value 8 asks for another try, 9 does not. Five refusals are survived by the sixth
    // command; after six the tries are used up and the register is accessed. With 9 a single
    // command is followed by direct access.
    const struct {
        uint16_t api_major, api_minor, retval;
        uint32_t refusals;
        size_t commands;
        bool direct;
    } cases[] = {
        {1, 4, 0, 0, 0, true},  {1, 5, 0, 0, 1, false}, {2, 0, 0, 0, 1, false},
        {1, 5, 8, 5, 6, false}, {1, 5, 8, 6, 6, true},  {1, 5, 9, 1, 1, true},
    };
    BRENQ_HW_BENCH bench;
    // Changes in each round, so a read that returned what an earlier round wrote would be noticed.
    uint32_t value = 0x100;
    for (const auto& c : cases) {
        SCOPED_TRACE(++value);
        bench.Hw->aq.api_major = c.api_major;
        bench.Hw->aq.api_minor = c.api_minor;
        BrenqModelAnswer(bench.Device, 0x0206, c.retval, c.refusals);
        BrenqModelAnswer(bench.Device, 0x0207, c.retval, c.refusals);
        bench.Forget();
        brenq_write_rx_control(bench.Hw, 0x1C0AC0, value);
        EXPECT_EQ(brenq_read_rx_control(bench.Hw, 0x1C0AC0), value);
        // One write and one read, each with the same number of commands.
        EXPECT_EQ(bench.Opcodes().size(), 2 * c.commands);
        EXPECT_EQ(Wrote(0x1C0AC0), c.direct);
    }
}

TEST(BrenqHmcSize, AlignsEveryArea) {
    EXPECT_EQ(brenq_lan_hmc_total_size(0, 0, 0, 0), 0u);
    // 64 * 128 is 8192 and 64 * 32 is 2048. Both are multiples of 512 already, so nothing may be
    // added.
    EXPECT_EQ(brenq_lan_hmc_total_size(64, 64, 0, 0), 10240u);
    EXPECT_EQ(brenq_lan_hmc_total_size(5, 17, 8, 9), 1024u + 1024 + 512 + 1024);
    // The product needs more than 32 bits.
    EXPECT_EQ(brenq_lan_hmc_total_size(0x8000'0000, 0, 0, 0), 0x40'0000'0000u);
}

TEST(BrenqLed, IsTheFirstFreeOneOfThePort) {
    BRENQ_HW_BENCH bench;
    bench.Hw->port = 1;
    // A reference into the hardware structure, so the changes here reach the code under test.
    auto& is_led = bench.Hw->function_capabilities.led_pins;
    std::ranges::fill(is_led, true);
    is_led[22] = false;
    // From pin 21: too low, no LED, of no port, of another port, three reserved modes, two free.
    uint32_t offset = 0x88100 + 4 * 21;
    for (uint32_t control :
         {0x1081, 0x1081, 0x1089, 0x1082, 0xA081, 0xD081, 0xE081, 0x3881, 0x4081}) {
        Force(bench, offset, control);
        offset += 4;
    }
    // Pins 28 and 29 are both free and the lower one wins. Its register is 0x88100 + 4 * 28 =
    // 0x88170, and 3 is the mode in bits 12 to 15 of 0x3881.
    EXPECT_EQ(brenq_led_get(bench.Hw), 3u);
    brenq_led_set(bench.Hw, 15, true);
    brenq_led_set(bench.Hw, 12, true);
    brenq_led_set(bench.Hw, 0x31, false);

    // With no LED pin left, reading gives 0 and setting must write nothing, so the log holds just
    // the three writes from above.
    std::ranges::fill(is_led, false);
    EXPECT_EQ(brenq_led_get(bench.Hw), 0u);
    brenq_led_set(bench.Hw, 15, true);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{0x88170, 0xF881}, {0x88170, 0xC081}, {0x88170, 0x11081}}));
}

TEST(BrenqMultiFunction, ConfiguresEveryFunctionAndResetsTheCore) {
    BRENQ_HW_BENCH bench;
    Force(bench, 0x1C0AB4, 0xE3);
    Force(bench, 0xBE4C0, 0);
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 1), 0);
    Force(bench, 0xBE4C0, 2);
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 2), -4);
    bench.Hw->pf_number = 1;
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 1), 0);
    // None of the three calls so far may have sent a command, whether it returned success or an
    // error.
    EXPECT_TRUE(bench.Opcodes().empty());

    bench.Hw->pf_number = 0;
    // Each of the two commands fails once. The remaining writes and the closing command must be
    // sent all the same, the call must report the error, and the global reset must not be started.
    BrenqModelAnswer(bench.Device, 0x0900, 9, 1);
    BrenqModelAnswer(bench.Device, 0x0904, 9, 1);
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 1), -53);
    EXPECT_EQ(bench.Opcodes(), (std::vector<uint16_t>{0x0900, 0x0900, 0x0900, 0x0904}));
    EXPECT_FALSE(Wrote(0xB8190));

    // The prepared refusals are used up, so the same call now succeeds and goes on to the global
    // reset.
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 1), 0);
    EXPECT_TRUE(Wrote(0xB8190));
    const std::span<uint32_t> ram = BrenqModelAlternateRam(bench.Device);
    // Each function has 64 words of this memory, so these are words 12 and 13 of function 2.
    EXPECT_EQ(ram[128 + 12], 0x8000'0000u);
    EXPECT_EQ(ram[128 + 13], 0x8000'0003u);

    // The top bit marks a word as valid. Word 14 has it and word 15 does not; the value is
    // returned with the bit still in it.
    ram[64 + 14] = 0x8000'0014;
    ram[64 + 15] = 0x15;
    bench.Hw->pf_number = 1;
    uint32_t word14 = 0, word15 = 0;
    // Both start with the opposite of the expected answer, so the call has to write them.
    bool valid14 = false, valid15 = true;
    EXPECT_EQ(brenq_read_pf_alternate_words(bench.Hw, &word15, &word14, &valid14, &valid15), 0)
        << "the queue works again after the reset";
    EXPECT_EQ(std::tuple(word14, valid14, word15, valid15),
              std::tuple(0x8000'0014u, true, 0x15u, false));

    bench.Hw->pf_number = 0;
    // Only one module reports ready. brenq_pf_reset accepts that after its wait, but here the call
    // has to fail.
    Force(bench, 0xB6008, 0x10);
    EXPECT_EQ(brenq_init_mfp_altram(bench.Hw, 1), -37);
}

TEST(BrenqPacketTypes, EveryRowStandsInItsPlace) {
    COMPUTER computer;
    const std::string trace = HardwareTraceOf(brenq_internally_validate_ptype_table);
    // Makes sure that the check ran at all. Without it an empty trace would pass the next line
    // too.
    EXPECT_NE(trace.find("Table size:  0x100\n"), std::string::npos);
    EXPECT_EQ(trace.find("Row"), std::string::npos);
}

}  // namespace
