/*
 * Checks the link code of one adapter generation against a modelled device. The tests set a
 * register, a PHY bit or the speeds of the far end in the model, call the driver through its
 * operations, and compare the results, the logged register writes and the time taken. Where one
 * bench serves several steps, what was forced earlier still holds in the later ones.
 */
#include "module3/hardware/v128/lorvex_V128_link.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "vek/pci_ids.h"

namespace {

TEST(V128Link, HasTheSpeedsAndLayersOfItsMode) {
    // 0x2080, 0x2100 and 0x2180 differ only in bits 8:7, which change the layer but not the speed;
    // the last has speed 0x80 and no layer.
    struct {
        uint32_t control;
        uint32_t speeds;
        bool autoneg;
        uint32_t layer;
    } const cases[] = {
        {0x0000, 0x20, false, 0x400},     {0x4200, 0x20, true, 0x200},
        {0x2080, 0x80, false, 0x80},      {0x2100, 0x80, false, 0x100},
        {0x2180, 0x80, false, 0},         {0x8000'8000, 0x80, true, 0x80},
        {0xC000'C000, 0xA0, true, 0x280}, {0xC000'6080, 0, false, 0},
    };
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_K1);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.control);
        ModelSetRegister(bench.Device, 0x42A0, c.control);
        // Both start out wrong for the row, so an output left unwritten shows up. The failing row
        // also expects 0 and false to be written.
        uint32_t speeds = 1;
        bool autoneg = !c.autoneg;
        EXPECT_EQ(lorvex_get_link_capabilities(bench.Hw, &speeds, &autoneg),
                  c.speeds != 0 ? LORVEX_SUCCESS : LORVEX_FAIL_LINK_SETUP);
        EXPECT_EQ(speeds, c.speeds);
        EXPECT_EQ(autoneg, c.autoneg);
        EXPECT_EQ(lorvex_get_supported_physical_layer(bench.Hw), c.layer);
    }
}

TEST(V128Link, AdvertisesOnTheBackplaneWhatTheFirstResetFound) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_K1);
    ASSERT_EQ(lorvex_init_hw(bench.Hw), LORVEX_SUCCESS);
    for (const uint32_t asked : {0x20, 0x80}) {
        // This port lacks speed 0x8. It is dropped without an error while another asked speed
        // remains, so 0x28 links at 0x20.
        ASSERT_EQ(lorvex_setup_link(bench.Hw, asked | 0x8, true), LORVEX_SUCCESS);
        uint32_t speed = 0;
        bool up = false;
        EXPECT_EQ(lorvex_check_link(bench.Hw, &speed, &up, false), LORVEX_SUCCESS);
        EXPECT_TRUE(up);
        EXPECT_EQ(speed, asked);
    }
    MachineClearLog();
    // With 0x8 alone nothing is left to advertise, and the refusal comes before any register is
    // written.
    EXPECT_EQ(lorvex_setup_link(bench.Hw, 0x8, true), LORVEX_FAIL_LINK_SETUP);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    // With no speed on offer, negotiation cannot finish. Waiting for it accounts for 4500 of the
    // 4550 ms; without waiting, the same dead link is no error.
    LorvexModelSetFarEnd(bench.Device, {.Speeds = {}});
    EXPECT_EQ(MillisecondsOf(
                  [&] { EXPECT_EQ(lorvex_setup_link(bench.Hw, 0x80, true), LORVEX_FAIL_AUTONEG); }),
              4550u);
    EXPECT_EQ(MillisecondsOf(
                  [&] { EXPECT_EQ(lorvex_setup_link(bench.Hw, 0x80, false), LORVEX_SUCCESS); }),
              50u);
    // Asking for 0x80 alone leaves bit 31 set and bit 30, which belongs to speed 0x20, clear.
    EXPECT_EQ(LoggedWritesTo(0x42A0).back() & 0xC000'F000, 0x8000'9000);
}

TEST(V128Link, IsDownAsLongAsThePhySaysSo) {
    struct {
        const char* what;
        uint16_t device;
        uint32_t place;
        MACHINE_PHY_FORCED_BITS forced;
        bool wait;
        uint32_t speed;
        bool up;
        uint32_t seconds;
    } const cases[] = {
        {"nl without a link",
         VEK_DEVICE_V128_P1,
         MachinePhyPlace(1, 0xC79F),
         {1, 0},
         true,
         7,
         false,
         9},
        {"nl still adapting",
         VEK_DEVICE_V128_P1,
         MachinePhyPlace(1, 0xC00C),
         {1, 1},
         false,
         7,
         false,
         0},
        {"copper B has not negotiated",
         VEK_DEVICE_V128_T2,
         MachinePhyPlace(7, 1),
         {0x20, 0},
         false,
         0x80,
         false,
         5},
        {"copper A is not asked",
         VEK_DEVICE_V128_T1,
         MachinePhyPlace(7, 1),
         {0x20, 0},
         false,
         0x80,
         true,
         0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_READY_BENCH bench(c.device);
        ASSERT_EQ(lorvex_init_hw(bench.Hw), LORVEX_SUCCESS);
        LorvexModelPhy(bench.Device).Forced[c.place] = c.forced;
        // A pause of this length after a semaphore is released would blur the times measured
        // below.
        bench.Hw->eeprom.semaphore_delay = 0;
        // 7 is no real result: the nl rows expect to find it untouched, while the copper rows
        // expect 0x80 even when the link is down.
        uint32_t speed = 7;
        bool up = !c.up;
        // The division drops the remainder, so 0 means less than one second.
        EXPECT_EQ(MillisecondsOf([&] {
                      EXPECT_EQ(lorvex_check_link(bench.Hw, &speed, &up, c.wait), LORVEX_SUCCESS);
                  }) / 1000,
                  c.seconds);
        EXPECT_EQ(speed, c.speed);
        EXPECT_EQ(up, c.up);
    }
}

TEST(V128Link, ReadsNoWrongModuleByteThroughAFailingPhy) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V128_P1);
    lorvex_hw* hw = bench.Hw;
    uint8_t byte = 0;
    EXPECT_EQ(lorvex_read_i2c_eeprom(hw, 0, &byte), LORVEX_FAIL_PHY);  // not identified yet
    ASSERT_EQ(hw->phy.ops.init(hw), LORVEX_SUCCESS);
    // The value differs from byte 0 of the module, so a read from the wrong place cannot pass.
    LorvexModelModulePage(bench.Device, MACHINE_I2C_MODULE_MONITOR)[94] = 0x5A;
    FailEachStep({.Switch = [&](uint32_t n) { return LorvexModelFailMdioCycle(bench.Device, n); }},
                 [&](FAILING_STEP& step) {
                     // This good read leaves MACHINE_MODULE_SFP in `byte`, the value that a failed
                     // read must then preserve.
                     ASSERT_EQ(lorvex_read_i2c_eeprom(hw, 0, &byte), LORVEX_SUCCESS);
                     step.Arm();
                     const bool read =
                         hw->phy.ops.read_i2c_sff8472(hw, 94, &byte) == LORVEX_SUCCESS;
                     step.ExpectReported(read);
                     EXPECT_EQ(byte, read ? 0x5A : MACHINE_MODULE_SFP);
                     // The lock has to be given back on the failing paths as well.
                     EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
                 });

    // With both low bits held at 1 the read gives up after 1.0 to 1.1 s and reports an absent
    // module.
    LorvexModelPhy(bench.Device).Forced[MachinePhyPlace(1, 0xC30C)] = {3, 3};
    EXPECT_EQ(MillisecondsOf([&] {
                  EXPECT_EQ(lorvex_read_i2c_eeprom(hw, 0, &byte), LORVEX_FAIL_MODULE_ABSENT);
              }) / 100,
              10u);
    ModelForceBits(bench.Device, 0x10160, 0x40, 0x40);  // the firmware has this port's PHY
    // The PHY would still answer as above, so this different error shows that the lock is sought
    // first.
    EXPECT_EQ(lorvex_read_i2c_eeprom(hw, 0, &byte), LORVEX_FAIL_SEMAPHORE);
}

}  // namespace
