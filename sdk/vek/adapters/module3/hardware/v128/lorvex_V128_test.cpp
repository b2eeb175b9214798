/*
 * Checks reset, start, module detection, address and VLAN filters, flow control, packet buffers
 * and port numbering of one adapter generation against a modelled device. A test usually prepares
 * model registers or EEPROM words, clears the log, calls the driver and compares the writes in the
 * order they were made. The log must be cleared after the preparation, because bringing up a bench
 * or an earlier reset may write the same registers.
 */
#include "module3/hardware/v128/lorvex_V128.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "vek/pci_ids.h"

namespace {

using DWORDS = std::vector<uint32_t>;

// Register 0x0 may also be written for other purposes, so only writes with bit 26 set count as
// resets.
size_t LoggedResets() {
    return std::ranges::count_if(LoggedWritesTo(0x0),
                                 [](uint32_t value) { return value & 1u << 26; });
}

TEST(V128, ResetsAsOftenAsItsRevisionAndTheBusNeed) {
    // Revision 0 needs ten resets where revision 1 needs one. A device that is slow to stop
    // mastering adds one to either, giving 11 and 2. A reset bit that sticks changes the status
    // but not the number of resets.
    struct {
        const char* revision;
        bool keeps_mastering;
        bool stuck;
        size_t resets;
    } const cases[] = {
        {"revision=1", false, false, 1}, {"revision=1", true, false, 2},
        {"revision=1", false, true, 1},  {"revision=0", false, false, 10},
        {"revision=0", true, false, 11}, {"revision=0", false, true, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.revision << " " << c.resets << " " << c.stuck);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1, c.revision);
        if (c.keeps_mastering) LorvexModelKeepMastering(bench.Device, false);
        if (c.stuck) ModelForceBits(bench.Device, 0x0, 1u << 26, 1u << 26);
        // With each bit reading as 1, the single write expected below shows which ones the reset
        // clears: 0xFFDB'FDBF lacks bits 21, 18, 9 and 6.
        ModelForceBits(bench.Device, 0x110B0, ~0u, ~0u);
        MachineClearLog();
        EXPECT_EQ(lorvex_reset_hw(bench.Hw), c.stuck ? LORVEX_FAIL_RESET : LORVEX_SUCCESS);
        EXPECT_EQ(LoggedResets(), c.resets);
        EXPECT_EQ(LoggedWritesTo(0x110B0), DWORDS{0xFFDB'FDBF});
        // This comes to no write on revision 0 and one on revision 1.
        EXPECT_EQ(LoggedWritesTo(0x5408).size(),
                  bench.Hw->revision_id);  // the addresses are cleared
        // The permanent address is loaded even in the rows where the reset itself fails.
        EXPECT_EQ(bench.Hw->mac.perm_addr[1], 0x54);
        // The request for an extra reset has to be used up, or the next reset would repeat it.
        EXPECT_EQ(bench.Hw->mac.reset_flags, 0);
    }
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1);
    // Here mastering never ends, unlike in the rows above where a further reset cures it. The
    // driver then gives up before it resets anything.
    LorvexModelKeepMastering(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(lorvex_reset_hw(bench.Hw), LORVEX_FAIL_TRANSACTIONS_PENDING);
    EXPECT_EQ(LoggedResets(), 0u);
}

TEST(V128, RestoresTheLinkModeAndTheAnalogCoreAtAReset) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_K1);
    lorvex_hw* hw = bench.Hw;
    // Returns register 0x24 first, then 0x0B, 0x0C and 0x0D.
    const auto analog = [&] {
        std::vector<uint8_t> values;
        for (const uint32_t reg : {0x24, 0x0B, 0x0C, 0x0D})
            EXPECT_EQ(lorvex_read_analog_reg8(hw, reg, &values.emplace_back()), LORVEX_SUCCESS);
        return values;
    };
    for (const uint32_t reg : {0x0B, 0x0C, 0x0D})
        ASSERT_EQ(lorvex_write_analog_reg8(hw, reg, 0xF0 | reg), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_reset_hw(hw), LORVEX_SUCCESS);
    // With 0 in register 0x24 the three others keep their high halves: 0xF0 | 0x0B is still 0xFB.
    EXPECT_EQ(analog(), (std::vector<uint8_t>{0, 0xFB, 0xFC, 0xFD}));
    EXPECT_EQ(hw->mac.saved_autoneg_control, 0xC000'8000);

    // A saved value that differs from the register makes the next reset write it back, which the
    // last check reads from the model.
    hw->mac.saved_autoneg_control = 0x4000'8000;
    ASSERT_EQ(lorvex_write_analog_reg8(hw, 0x24, 0x31), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_reset_hw(hw), LORVEX_SUCCESS);
    // Now that 0x24 held 0x31, the reset clears its bit 4, giving 0x21, and the high half of the
    // others, so 0xFB becomes 0x0B.
    EXPECT_EQ(analog(), (std::vector<uint8_t>{0x21, 0x0B, 0x0C, 0x0D}));
    EXPECT_EQ(ModelRegister(bench.Device, 0x42A0), 0x4000'8000u);
}

TEST(V128, StartsWithStrictOrderingAndACompletionTimeOut) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1);
    ASSERT_EQ(lorvex_reset_hw(bench.Hw), LORVEX_SUCCESS);
    // Bit 16 is set beforehand to show that the start removes it: the last value expected below is
    // 0x1000, with bit 12 set instead.
    ModelSetRegister(bench.Device, 0x11000, 0x1'0000);
    MachineClearLog();
    lorvex_enable_relaxed_ordering(bench.Hw);
    EXPECT_EQ(LoggedWrites().size(), 32u);
    ASSERT_EQ(lorvex_start_hw(bench.Hw), LORVEX_SUCCESS);
    // Two of the 32 registers stand for the rest. They take 0x800 and 0xA000 when relaxed ordering
    // is enabled, and 0 when the start turns it off again.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x723C, 0x223C, 0x11000}).Dwords(),
              (DWORDS{0x800, 0xA000, 0, 0, 0x1000}));
}

TEST(V128, RefusesAModuleThatItsPhyHasNoScriptFor) {
    struct {
        LORVEX_MODEL_MODULE module;
        bool scripts;
        lorvex_status status;
        uint32_t layer;
    } const cases[] = {
        {LORVEX_MODEL_MODULE::SR, true, LORVEX_SUCCESS, 0x40},
        {LORVEX_MODEL_MODULE::LR, false, LORVEX_FAIL_MODULE_UNSUPPORTED, 0x10},
        {LORVEX_MODEL_MODULE::PASSIVE_CABLE, true, LORVEX_FAIL_MODULE_UNSUPPORTED, 0x8},
        {LORVEX_MODEL_MODULE::NONE, true, LORVEX_FAIL_MODULE_ABSENT, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.layer);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V128_P1);
        LorvexModelPlugModule(bench.Device, c.module);
        // A zero in this EEPROM word leaves the driver without any scripts, so even an optical
        // module is refused.
        if (!c.scripts) bench.SetWords(0x2B, {0});
        EXPECT_EQ(bench.Hw->phy.ops.init(bench.Hw), c.status);
        // The layer describes what is plugged in, so a refused module still has one.
        EXPECT_EQ(lorvex_get_supported_physical_layer(bench.Hw), c.layer);
        // A refused or absent module must not make the reset fail.
        EXPECT_EQ(lorvex_reset_hw(bench.Hw), LORVEX_SUCCESS);
    }
}

TEST(V128, KeepsOnePoolForEachAddressAndVlan) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1);
    lorvex_hw* hw = bench.Hw;
    // The pool is in bits 21:18, here all ones. Setting 0x15 keeps only its low four bits, 5,
    // which gives 0x8014'1234. The first clear gives 0x8000'1234 and the second finds nothing to
    // write.
    ModelSetRegister(bench.Device, 0x547C, 0x803C'1234);
    ModelSetRegister(bench.Device, 0xA20C, ~0u);
    MachineClearLog();
    EXPECT_EQ(lorvex_set_quvix(hw, 15, 0x15), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_clear_quvix(hw, 15, 1), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_clear_quvix(hw, 15, 1), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_set_quvix(hw, 16, 1), LORVEX_FAIL_ARGUMENT);
    EXPECT_EQ(lorvex_clear_quvix(hw, 16, 1), LORVEX_FAIL_ARGUMENT);
    // VLAN 100 is bit 4 of filter word 3, at 0xA00C. Its pool is the four bits from bit 16 of
    // 0xA20C, so pool 6 turns 0xFFFF'FFFF into 0xFFF6'FFFF. The pool is written before the filter
    // bit.
    EXPECT_EQ(lorvex_set_vfta(hw, 100, 6, true, false), LORVEX_SUCCESS);
    // VLAN 4088 is bit 24 of the last filter word, 127. Pool 0x12 is cut to 2.
    EXPECT_EQ(lorvex_set_vfta(hw, 4088, 0x12, true, false), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_set_vfta(hw, 100, 0, false, false), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_set_vfta(hw, 4096, 0, true, false), LORVEX_FAIL_RANGE);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x547C, 0x8014'1234},
                                               {0x547C, 0x8000'1234},
                                               {0xA20C, 0xFFF6'FFFF},
                                               {0xA00C, 0x10},
                                               {0xA9FC, 2},
                                               {0xA1FC, 1u << 24},
                                               {0xA20C, 0xFFF0'FFFF},
                                               {0xA00C, 0}}));
    // Clearing covers the pools as well as the filter bits.
    EXPECT_EQ(lorvex_clear_vfta(hw), LORVEX_SUCCESS);
    for (const uint32_t reg : {0xA1FC, 0xA20C, 0xA9FC})
        EXPECT_EQ(ModelRegister(bench.Device, reg), 0u);
}

TEST(V128, ObeysPauseFramesOnlyAt10Gigabits) {
    struct {
        const char* what;
        uint32_t megabits;
        lorvex_fc_mode requested;
        uint16_t pause_time;
        uint32_t low_water;
        lorvex_status status;
        DWORDS written;
    } const cases[] = {
        {"full",
         10'000,
         lorvex_fc_full,
         0x680,
         2,
         LORVEX_SUCCESS,
         {0xA001, 0x9, 0, 0x8000'0800, 0x8000'1000, 0x0680'0680, 0x340}},
        {"full at 1 Gb/s",
         1'000,
         lorvex_fc_full,
         0x680,
         2,
         LORVEX_SUCCESS,
         {0x2001, 0x9, 0, 0x8000'0800, 0x8000'1000, 0x0680'0680, 0x340}},
        {"receive at 1 Gb/s",
         1'000,
         lorvex_fc_rx_pause,
         2,
         0,
         LORVEX_SUCCESS,
         {0x2001, 0x1, 0, 0, 0, 0x2'0002, 1}},
        {"receive without a link",
         0,
         lorvex_fc_rx_pause,
         2,
         0,
         LORVEX_SUCCESS,
         {0xA001, 0x1, 0, 0, 0, 0x2'0002, 1}},
        {"no pause time", 10'000, lorvex_fc_full, 0, 2, LORVEX_FAIL_FLOW_CONTROL_CONFIG, {}},
        {"equal water marks",
         10'000,
         lorvex_fc_tx_pause,
         2,
         4,
         LORVEX_FAIL_FLOW_CONTROL_CONFIG,
         {}},
        {"no mode", 10'000, lorvex_fc_default, 2, 2, LORVEX_FAIL_CONFIG, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1);
        LorvexModelSetLink(bench.Device, c.megabits);
        // Both registers start with flow control bits that the driver has to replace: 0xC001
        // becomes 0xA001 at 10 Gb/s, but 0x2001 at 1 Gb/s, where bit 15 goes too. Without a link
        // the result is that of 10 Gb/s.
        ModelSetRegister(bench.Device, 0x5080, 0xC001);
        ModelSetRegister(bench.Device, 0x3D00, 0x19);
        lorvex_fc_info& fc = bench.Hw->fc;
        fc.requested_mode = fc.current_mode = c.requested;
        fc.pause_time = c.pause_time;
        // Water marks are shifted left by ten and get bit 31: low 2 gives 0x8000'0800 and high 4
        // gives 0x8000'1000. They must differ. The pause time fills both halves of its register,
        // and half of it, 0x340 for 0x680, goes to 0x32A0.
        fc.low_water[7] = c.low_water;
        fc.high_water[7] = 4;
        MachineClearLog();
        EXPECT_EQ(lorvex_fc_enable(bench.Hw), c.status);
        EXPECT_EQ(LOG_VIEW()
                      .Writes()
                      .At({0x5080, 0x3D00, 0x3260, 0x3258, 0x3298, 0x320C, 0x32A0})
                      .Dwords(),
                  c.written);
    }
}

TEST(V128, SizesAllPacketBuffersAndWritesTheWholeReceiveControl) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_F1);
    MachineClearLog();
    // A count of 0 writes nothing. Strategy 1 gives the neighbours 0x3C0C and 0x3C10 different
    // sizes, 0x14000 and 0xC000; strategy 2 gives both 0x10000.
    for (const auto& [count, strategy] : {std::pair{0, 1}, {1, 1}, {1, 2}})
        bench.Hw->mac.ops.setup_rx_packet_buffers(bench.Hw, count, 9, strategy);
    EXPECT_EQ(lorvex_enable_rx_dma(bench.Hw, 0x3), LORVEX_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x3C0C, 0x3C10, 0xCC1C, 0x3000}).Dwords(),
              (DWORDS{0x14000, 0xC000, 0xA000, 0x10000, 0x10000, 0xA000, 0x3}));
}

TEST(V128, CallsItsSecondPortFunction0WhenTheFirstIsDisabled) {
    LORVEX_READY_BENCH bench("device=0x10C7", "adapter 0:3:0.1 lorvex device=0x10C7\n");
    lorvex_hw* second = bench.AttachReadyHw("0:3:0.1");
    for (const auto& [word, function] :
         {std::pair<uint16_t, int>{0x6, 0}, {0x3, 1}, {0xA, 1}, {0x0, 1}}) {
        // Of these words only 0x6 turns the second port into function 0. Its lan_id stays 1
        // throughout, so code that means the physical port must not use the function number.
        bench.SetWords(LorvexModelNvmWord(bench.Device, 6) + 5, {word});
        second->mac.ops.set_lan_id(second);
        EXPECT_EQ(second->bus.func, function) << word;
        EXPECT_EQ(second->bus.lan_id, 1);
    }
}

}  // namespace
