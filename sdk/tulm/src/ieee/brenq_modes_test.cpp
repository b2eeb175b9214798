/*
 * Exercises the compliance test modes of the 40 GbE controllers against a modelled machine. The
 * cases run on benches of their own, since the model keeps its registers, PHY state and write log
 * from one call to the next. A case presets model state, calls a set-up, a stop or one of the
 * indirect-register services, and compares what the model then holds. Two tests let the nth
 * firmware command fail, to show what a call that breaks off in the middle leaves behind.
 */
#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "ieee/brenq_services.h"
#include "ieee/set_ups.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/brenq/phy_model.h"
#include "testing/log_fixture.h"

namespace {

using REGISTERS = std::map<uint32_t, uint32_t>;
// Indirect writes cut from either end of the write log when a mode's own writes are compared. A
// stop that makes more or fewer writes shifts that slice, so this number has to follow it.
constexpr size_t kWritesOfStop = 22;

// Takes the map by value, so the model's own registers stay as they are. Dropping zeros makes a
// register that was written to 0 equal to one that was not touched.
REGISTERS NotZero(REGISTERS registers) {
    std::erase_if(registers, [](const auto& entry) { return entry.second == 0; });
    return registers;
}

// The expected maps list what is not zero after the set-up, so a leftover that it fails to clear
// shows up as an extra entry.
TEST(IeeeBrenq, SerialPatterns) {
    struct {
        uint32_t test;
        REGISTERS registers;
    } const cases[] = {
        {31, {{0xC100, 0xE000'0001}}},
        {32, {{0xC100, 0xC000'0001}}},
        {34,
         {{0x9808, 0xFF},
          {0x980C, 0xAAAA'AAAA},
          {0x9810, 0xAAAA'AAAA},
          {0x9838, 0x40},
          {0x989C, 0x2000},
          {0x98A0, 1},
          {0xC100, 0x100'0001}}},
        {36, {{0x9808, 0xFF}, {0x9838, 0x5D}, {0x98A0, 7}, {0xC100, 0x100'0001}}},
        {41, {{0x9808, 0xFF}, {0x9838, 0x51}, {0x98A0, 7}, {0xC100, 0x100'0001}}},
        {46,
         {{0x9808, 0xFF},
          {0x9820, 66},
          {0x9838, 0x40},
          {0x989C, 0x6000},
          {0x98A0, 1},
          {0xC100, 0x100'0001}}},
        {47, {{0x98A0, 6}, {0xC100, 0x100'0001}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.test);
        ENGINE_BENCH bench;
        REGISTERS& registers = BrenqModelIndirect(bench.Device).Registers;
        // Leftovers for the set-up to clear: 0x7814 and 0x7A04 are the settings and the override
        // of lane 7 (0x0814 and 0x0A04 plus 0x1000 * 7). They and 0x9830 are missing from the
        // expected maps, so they must end at zero. In 0xC100 the top three bits and bit 24 start
        // set, and the tests differ in which of them stay.
        registers = {{0xC100, 0xE100'0001}, {0x9830, 9}, {0x7814, 0x7'FFFF}, {0x7A04, 1}};
        // All three low bits start set, which shows what a test does with each: 34 and 46 end at
        // 1, 36 and 41 at 7, and 47 at 6.
        if (c.test > 32) registers[0x98A0] = 7;
        TULM_IEEE_TEST_RECORD record{};
        // Word n belongs in 0x980C + 4 * n, so word 5 is expected in 0x9820 by test 46. With nine
        // words that test ends with 0x6000 in 0x989C, with two words, as in the next test, with
        // 0x2000.
        record.CustomWord[5] = 66;
        record.CustomWordCount = 9;
        ASSERT_EQ(IeeeSetupTest(bench.Adapter, c.test, &record), VEK_SUCCESS);
        EXPECT_EQ(NotZero(registers), c.registers);

        ASSERT_EQ(IeeeStopTest(bench.Adapter), VEK_SUCCESS);
        EXPECT_EQ(registers[0x9808] | registers[0x989C], 0u);
        // The stop has to clear bits 7:5 and 0 of 0x9838 but may leave the others: after test 36,
        // which sets 0x5D, bits 4:2 may remain.
        EXPECT_EQ((registers[0x9838] & 0xE1) | (registers[0x98A0] & 1), 0u);
        EXPECT_EQ(registers[0xC100] >> 29, 0u);
    }
}

// Compares the order of the writes and not just the final values: the pattern words, with zeros
// for those the caller did not give, come before the writes to 0x9808 and 0x98A0.
TEST(IeeeBrenq, SendsTheCallersTwoWordsOnTheCallersPort) {
    ENGINE_BENCH bench("brenq", 1, "adapter 0:3:0.1 brenq\n");
    TULM_ADAPTER_NODE* second = TulmGetNthAdapter(bench.List, 1);
    ASSERT_EQ(TulmInitializeAdapter(kTrafficFlags, second), VEK_SUCCESS);
    BRENQ_MODEL_INDIRECT& indirect = BrenqModelIndirect(bench.Device);
    // The stop is requested before the run, so the wait between set-up and stop ends at once and
    // the test needs no second thread.
    bench.Stop = TULM_STOP;
    ASSERT_EQ(TulmRunIeeeTestWithParameters(second, 46, 0x11, 0x22, &bench.Stop), VEK_SUCCESS);
    // Skips 22 writes and ten more at the front and 22 at the end, which leaves the fourteen of
    // the mode itself.
    const REGISTER_WRITES mode(indirect.Writes.begin() + kWritesOfStop + 10,
                               indirect.Writes.end() - kWritesOfStop);
    EXPECT_EQ(mode, (REGISTER_WRITES{{0xC900, 0},
                                     {0x989C, 0x2000},
                                     {0x980C, 0x11},
                                     {0x9810, 0x22},
                                     {0x9814, 0},
                                     {0x9818, 0},
                                     {0x981C, 0},
                                     {0x9820, 0},
                                     {0x9838, 0x40},
                                     {0x98A0, 0},
                                     {0x9808, 0xFF},
                                     {0x98A0, 1},
                                     {0x9838, 0x40},
                                     {0x98A0, 1}}));
}

// The register starts with all bits set, so each bit that a set-up or a stop clears can be seen.
TEST(IeeeBrenq, CopperPhys) {
    struct {
        const char* device;
        uint32_t test, page, reg;
        // Test 19 on 0xC501: clearing the old modes turns 0xFFFF into 0x1FFC, mode (19 - 15) << 13
        // = 0x8000 makes 0x9FFC, and the stop goes back to 0x1FFC. Test 27 clears bits 15:10,
        // which gives 0x03FF, and sets 0x9800, which gives 0x9BFF.
        uint16_t during, after;
        // Test 9 is refused, yet the old test modes are cleared and the debug mode is on by then.
        VEK_STATUS status;
        // Only the stop of device 0x37D1 ends the debug mode; with the other two it stays at 0x30.
        uint8_t debug_after;
    } const cases[] = {
        {"0x1589", 9, 29, 0xC501, 0x1FFC, 0x1FFC, TULM_TEST_MODE_NOT_SUPPORTED, 0x30},
        {"0x1589", 13, 29, 0xC501, 0x1FFD, 0x1FFC, VEK_SUCCESS, 0x30},
        {"0x1589", 19, 29, 0xC501, 0x9FFC, 0x1FFC, VEK_SUCCESS, 0x30},
        {"0x1586", 27, 1, 132, 0x9BFF, 0x03FF, VEK_SUCCESS, 0x30},
        {"0x37D1", 17, 1, 9, 0x5FFF, 0x1FFF, VEK_SUCCESS, 0},
        {"0x37D1", 17, 1, 16, 0xFFFF, 0xFBFF, VEK_SUCCESS, 0},
    };
    for (const auto& c : cases) {
        // Traces the index of the case, because the two cases of test 17 differ only in the
        // register.
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(std::string("brenq device=") + c.device);
        uint16_t& reg = BrenqModelPhyRegister(bench.Device, c.page, c.reg);
        reg = 0xFFFF;
        TULM_IEEE_TEST_RECORD record{};
        EXPECT_EQ(IeeeSetupBrenqTest(bench.Adapter, c.test, &record), c.status);
        EXPECT_EQ(reg, c.during);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0x30);
        EXPECT_EQ(IeeeStopTest(bench.Adapter), VEK_SUCCESS);
        EXPECT_EQ(reg, c.after);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, c.debug_after);
    }
}

// Address 0x20 is not one that the search tries, so test 35 falls back to the sideband, where the
// square wave length of 8 shows in 0x43EC. The stop searches for the I2C PHY again and therefore
// gives VEK_NOT_IMPLEMENTED in that case.
TEST(IeeeBrenq, TheSecondGenerationUsesAPhyOnI2cElseItsInternalOne) {
    for (const uint8_t address : {0xBE, 0xB0, 0x20}) {
        SCOPED_TRACE(int{address});
        const bool found = address != 0x20;
        ENGINE_BENCH bench("brenq device=0x37D0");
        MACHINE_I2C_COMBINED_DEVICE& phy = *BrenqModelI2cPins(bench.Device).Combined;
        // Register 0 holds the identifier that the search compares; without it even a right
        // address would not count.
        phy = {.Address = address, .Registers = {{0, 0x03E5}}};
        TULM_IEEE_TEST_RECORD record{};
        ASSERT_EQ(IeeeSetupTest(bench.Adapter, 35, &record), VEK_SUCCESS);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, found ? 0x30 : 0);
        EXPECT_EQ(BrenqModelSidebandRegister(bench.Device, 0, 0x43EC), found ? 0u : 8u);
        EXPECT_EQ(IeeeStopTest(bench.Adapter), found ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
        // Neither the set-up nor the stop may keep a claim on the flash or the PHY's flash.
        EXPECT_FALSE(bench.Handle->Flash.WriteOwned || bench.Handle->PhyFlash.Owned);
        if (!found) continue;
        // The map keeps the last value of each register: 0x1896 was 0x2000 before 0x2002, and
        // 0x188E was 0x0018 before 0x0019. Register 13 holds the reset that the stop writes; the
        // rest comes from the set-up.
        EXPECT_EQ(phy.Registers, (std::map<uint16_t, uint16_t>{{0, 0x03E5},
                                                               {13, 0xDEAD},
                                                               {0x1298, 0x0B04},
                                                               {0x188E, 0x0019},
                                                               {0x1892, 0x0022},
                                                               {0x1896, 0x2002},
                                                               {0x1898, 0xFF00},
                                                               {0x1899, 0xFF00},
                                                               {0x189A, 0},
                                                               {0x189B, 0},
                                                               {0x189C, 1}}));
    }
}

TEST(IeeeBrenq, AnIndirectReadIsRepeatedWhileTheFirmwareMovesTheWindow) {
    ENGINE_BENCH bench;
    BRENQ_MODEL_INDIRECT& indirect = BrenqModelIndirect(bench.Device);
    indirect.Registers[0x100] = 0x1234'5678;
    uint32_t value = 0;
    // Each attempt uses up one disturbance, so nine spoil all attempts but the tenth, which reads
    // bits 15:8 of 0x1234'5678, that is 0x56.
    indirect.Disturbances = 9;
    EXPECT_EQ(IeeeReadIndirectField(bench.Handle, 0x100, 15, 8, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x56u);
    indirect.Disturbances = 12;
    EXPECT_EQ(IeeeReadIndirectField(bench.Handle, 0x100, 31, 0, &value), VEK_SUCCESS);
    // Ten attempts leave two of the twelve, which proves the limit. The read still succeeds,
    // although the window never stayed.
    EXPECT_EQ(indirect.Disturbances, 2u);
}

// Fails the first command, then the second and so on, to cover every point at which a write can
// break off.
TEST(IeeeBrenq, AnIndirectWriteThatFailsDamagesNoRegister) {
    for (uint32_t n = 1;; ++n) {
        SCOPED_TRACE(n);
        ENGINE_BENCH bench;
        BRENQ_MODEL_INDIRECT& indirect = BrenqModelIndirect(bench.Device);
        indirect.Registers = {{0x100, 0x1234'5678}};
        MachineFail(MACHINE_COMMAND, n);
        const VEK_STATUS status = IeeeWriteIndirectField(bench.Handle, 0x100, 15, 8, 0xAB);
        // The register holds the whole old or the whole new value, and the status tells which.
        // Success is possible despite a failed command, since the read inside is repeated.
        EXPECT_EQ(NotZero(indirect.Registers),
                  (REGISTERS{{0x100, status == VEK_SUCCESS ? 0x1234'AB78 : 0x1234'5678}}));
        // No failure was used up, so n is past the last command of a write and all points have
        // been tried.
        if (!MachineFailed()) break;
    }
}

// Mode 0 and a mode without a row leave the registers alone and differ only in the status. Lane 7
// stands for the lanes, as it is the last one set.
TEST(IeeeBrenq, ConfiguresALinkMode) {
    struct {
        uint32_t mode;
        VEK_STATUS status;
        // Mode 17 clears 0x27BF'2000 and 0x30C from 0x3FFF'FFFF, which gives 0x1840'DCF3; setting
        // 0xC000'0000 and 0x0404'0400 gives 0xDC44'DCF3. Its row also clears one bit for each of
        // four lanes in both lane registers, hence 0xF0.
        uint32_t set_up, lanes, lane_bits;
    } const cases[] = {
        {0, VEK_SUCCESS, 0x3FFF'FFFF, 0, 0xFF},
        {10, VEK_NOT_IMPLEMENTED, 0x3FFF'FFFF, 0, 0xFF},
        {17, VEK_SUCCESS, 0xDC44'DCF3, 0x484, 0xF0},
        {13, VEK_SUCCESS, 0xD941'CAFF, 0x4'0020, 0xFF},
        {32, VEK_SUCCESS, 0xD850'DDFF, 0x2'0B50, 0xFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        ENGINE_BENCH bench;
        REGISTERS& registers = BrenqModelIndirect(bench.Device).Registers;
        registers = {{0xC004, 0xFF}, {0xC00C, 0xFF}};
        ModelSetRegister(bench.Device, 0x8'C260, 0x3FFF'FFFF);
        EXPECT_EQ(IeeeConfigureLinkMode(bench.Handle, c.mode, 0), c.status);
        EXPECT_EQ(ModelRegister(bench.Device, 0x8'C260), c.set_up);
        EXPECT_EQ(registers[0x7814], c.lanes);
        EXPECT_EQ(registers[0x7A04], c.lanes != 0);
        EXPECT_EQ(registers[0xC004], c.lane_bits);
        EXPECT_EQ(registers[0xC00C], c.lane_bits);
    }
}

// A failed switch to debug mode is ignored, so the port still gets its new value. A failed read or
// write keeps the old one.
TEST(IeeeBrenq, APortSetUpThatCannotBeReadStaysAndTheLanesAreSetAllTheSame) {
    constexpr uint32_t kOld = 0x3FFF'FFFF, kNew = 0xDC44'DCF3;
    uint32_t kept = 0;
    for (uint32_t n = 1; n <= 3; ++n) {  // debug mode, read, write
        SCOPED_TRACE(n);
        ENGINE_BENCH bench;
        ModelSetRegister(bench.Device, 0x8'C260, kOld);
        MachineFail(MACHINE_COMMAND, n);
        const VEK_STATUS status = IeeeConfigureLinkMode(bench.Handle, 17, 0);
        EXPECT_TRUE(MachineFailed());
        EXPECT_EQ(ModelRegister(bench.Device, 0x8'C260), status == VEK_SUCCESS ? kNew : kOld);
        EXPECT_EQ(BrenqModelIndirect(bench.Device).Registers[0x7814], 0x484u);
        kept += status != VEK_SUCCESS;
    }
    // Pins down that exactly two of the three failures reach the caller, which the comparison
    // inside the loop alone would not.
    EXPECT_EQ(kept, 2u);
}

}  // namespace
