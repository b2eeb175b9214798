/*
 * Drives the register access routines against a simulated adapter and checks the status returned,
 * the value left in the caller's variable and the raw words logged at the device. The tests work
 * on a bench for one kind of PHY, and several then pin register bits to make the hardware
 * misbehave. Expected words are spelled out in full, so a moved field or an extra access shows up.
 */
#include "module0/hardware/phy/dovra_phy_access.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using DWORDS = std::vector<uint32_t>;

// The rows overlap to fix the order of the checks: the first sets the error bit 0x4000'0000 while
// completion is missing, the second returns register 7 along with the error bit, and in both the
// message of the earlier check is expected.
TEST(DovraMdio, RefusesEveryBadAnswer) {
    struct {
        uint32_t mask, bits;
        const char *read, *write;
    } const cases[] = {
        {0x5000'0000, 0x4000'0000, "Read did not complete", "Write did not complete"},
        {0x401F'0000, 0x4007'0000, "Error", "Error"},
        {0x001F'0000, 0x0007'0000, "Read offset error - requested 4, returned 7",
         "Write offset error - requested 4, returned 7"},
    };
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench("m88");
        ModelForceBits(bench.Device, 0x20, c.mask, c.bits);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        uint16_t value = 0xDEAD;
        EXPECT_EQ(dovra_read_phy_reg_mdic(bench.Hw, 4, &value), DOVRA_FAIL_PHY);
        EXPECT_EQ(value, 0xDEAD);
        EXPECT_EQ(dovra_write_phy_reg_mdic(bench.Hw, 4, 1), DOVRA_FAIL_PHY);
        EXPECT_TRUE(trace.Has("dovra_read_phy_reg_mdic: MDI " + std::string(c.read) + "\n"));
        EXPECT_TRUE(trace.Has("dovra_write_phy_reg_mdic: MDI " + std::string(c.write) + "\n"));
    }
}

// The page select still goes out, as the write of 0 to register 22. Register 0x40 does not fit the
// five register bits of an MDIO command, so the write itself must fail before it becomes a
// command.
TEST(DovraMdio, ARegisterAbove31ReachesNoPhy) {
    DOVRA_PHY_BENCH bench("K461");
    EXPECT_EQ(dovra_write_phy_reg_nz52t(bench.Hw, 0x40, 0x0800), DOVRA_FAIL_PHY);
    EXPECT_EQ(bench.Commands(), "1w22=0");
}

TEST(DovraMdio, WaitsAsLongAsPhyAndMacNeed) {
    struct {
        const char* kind;
        uint8_t revision;
        bool dead;
        uint64_t us;
    } const cases[] = {
        {"K367", 3, false, 50},  {"K367", 2, false, 10'050},   {"K467", 2, false, 50},
        {"K369", 3, false, 150}, {"K369", 3, true, 1920 * 51},
    };
    for (const auto& c : cases) {
        DOVRA_PHY_BENCH bench(c.kind);
        bench.Hw->revision_id = c.revision;
        // Holding this bit clear keeps the command from completing, so the write gives up after
        // 1920 * 51 = 97'920 microseconds.
        if (c.dead) ModelForceBits(bench.Device, 0x20, 0x1000'0000, 0);
        const uint64_t start = MachineTime();
        EXPECT_EQ(dovra_write_phy_reg_mdic(bench.Hw, 4, 1) != DOVRA_SUCCESS, c.dead);
        EXPECT_NEAR(MachineTime() - start, c.us, 10) << c.kind;
    }
}

// The unlocked entries report success but send nothing, so the values 1 to 3 are missing from the
// log.
TEST(DovraPhyAccess, WithoutASemaphoreOnlyTheLockedEntriesReachThePhy) {
    DOVRA_PHY_BENCH bench("ovq2");
    bench.Hw->phy.ops.acquire = nullptr;
    EXPECT_EQ(dovra_write_phy_reg_m88(bench.Hw, 4, 1), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_write_phy_reg_ovq(bench.Hw, 4, 2), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_write_vlsk_reg_generic(bench.Hw, 4, 3), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_write_phy_reg_ovq_locked(bench.Hw, 4, 4), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_write_vlsk_reg_locked(bench.Hw, 4, 5), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x20, 0x0424'0004}, {0x34, 0x0004'0005}}));
}

// The low five bits of the offset name the register, so 0x29 and 9 are the same one. Bit 21 marks
// a read, and an unmasked 0x29 would set it: 0x0029'0000 is the word that reads register 9.
TEST(DovraInterconnect, KeepsAWord) {
    DOVRA_PHY_BENCH bench("K273");
    uint16_t value = 0;
    EXPECT_EQ(dovra_write_vlsk_reg_generic(bench.Hw, 0x29, 0xBEEF), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_read_vlsk_reg_generic(bench.Hw, 9, &value), DOVRA_SUCCESS);
    EXPECT_EQ(value, 0xBEEF);
    EXPECT_EQ(LoggedOrder({0x8, 0x34}), "w34 r8 w34 r8 r34");
    EXPECT_EQ(LoggedWritesTo(0x34), (DWORDS{0x0009'BEEF, 0x0029'0000}));
    EXPECT_EQ(bench.Acquired, 2u);
}

TEST(DovraI2c, ReachesAPhyWithItsBytesSwapped) {
    DOVRA_PHY_BENCH bench("gen2", 0, "phy_bus=i2c phy_address=6");
    dovra_hw* hw = bench.Hw;
    uint16_t value = 0;
    hw->phy.addr = 6;
    EXPECT_EQ(dovra_write_phy_reg_i2c(hw, 27, 0x8084), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Writes(), "27=8084");
    EXPECT_EQ(dovra_read_phy_reg_i2c(hw, 3, &value), DOVRA_SUCCESS);
    EXPECT_EQ(value, 0x0DD0);
    for (const uint32_t address : {0, 8}) {
        hw->phy.addr = address;
        EXPECT_EQ(dovra_write_phy_reg_i2c(hw, 27, 0), DOVRA_FAIL_CONFIG);
    }
    // Address 6 and register 27 give 0x061B, and 0x8084 goes out swapped as 0x8480. The read adds
    // 0x0800'0000. Addresses 0 and 8 are refused before a command, so they add no word here.
    EXPECT_EQ(LoggedWritesTo(0x1028), (DWORDS{0x061B'8480, 0x0E03'0000}));

    hw->phy.addr = 5;
    EXPECT_EQ(dovra_read_phy_reg_i2c(hw, 3, &value), DOVRA_FAIL_PHY);
    EXPECT_EQ(dovra_write_phy_reg_i2c(hw, 3, 0), DOVRA_FAIL_PHY);
    hw->phy.addr = 6;
    ModelForceBits(bench.Device, 0x1028, 0x2000'0000, 0);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_read_phy_reg_i2c(hw, 2, &value), DOVRA_FAIL_PHY);
    EXPECT_TRUE(trace.Has("dovra_read_phy_reg_i2c: I2CCMD Read did not complete\n"));
    EXPECT_EQ(value, 0x0DD0);
}

// The module is accessed in 16-bit words: reading offset 0x101 brings 0x33 along from the next
// byte, and the write sends it back beside the new byte, as 0x335A. When the read fails, no write
// may follow.
TEST(DovraSfp, AByteWriteKeepsItsNeighbour) {
    DovraFailEachPhyCommand(
        "gen2", 0,
        [](DOVRA_PHY_BENCH& bench) {
            DovraModelModule(bench.Device)[0xA2] = {0x11, 0x22, 0x33};
            return dovra_write_sfp_data_byte(bench.Hw, 0x101, 0x5A);
        },
        {},
        [](DOVRA_PHY_BENCH& bench, uint32_t failed) {
            EXPECT_EQ(DovraModelModule(bench.Device)[0xA2][2], 0x33);
            EXPECT_EQ(LoggedWritesTo(0x1028),
                      failed == 1 ? DWORDS{0x0901'0000} : (DWORDS{0x0901'0000, 0x0101'335A}));
            if (failed != 0) return;
            uint8_t byte = 0;
            EXPECT_EQ(dovra_read_sfp_data_byte(bench.Hw, 0x101, &byte), DOVRA_SUCCESS);
            EXPECT_EQ(byte, 0x5A);
        });
}

TEST(DovraSfp, RefusesAnOffsetAbove511AndAWriteThatIsNeverSeenToEnd) {
    DOVRA_PHY_BENCH bench("gen2");
    DovraModelModule(bench.Device) = MachineI2cModule(MACHINE_MODULE_SFP);
    uint8_t byte = 0;
    EXPECT_EQ(dovra_read_sfp_data_byte(bench.Hw, 512, &byte), DOVRA_FAIL_PHY);
    EXPECT_EQ(dovra_write_sfp_data_byte(bench.Hw, 512, 0), DOVRA_FAIL_PHY);
    EXPECT_TRUE(LoggedWrites().empty());
    // Every poll, the last one too, finds the read done.
    ModelForceBits(bench.Device, 0x1028, 0x2800'0000, 0x2800'0000);
    EXPECT_EQ(dovra_write_sfp_data_byte(bench.Hw, 511, 0), DOVRA_FAIL_PHY);
}

// The write finds access open and leaves 0x8000'0000 behind; the read meets that lock and has to
// write 0xC000'0000 first. Offset bits above 15 are dropped, so 0x7'1234 and 0x1234 are one
// register.
TEST(DovraMphy, IsOpenedWhenLockedAndAlwaysLeftLocked) {
    DOVRA_PHY_BENCH bench("K330");
    uint32_t value = 0;
    EXPECT_EQ(dovra_write_phy_reg_mphy(bench.Hw, 0x7'1234, 0xCAFE'F00D, true), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_read_phy_reg_mphy(bench.Hw, 0x1234, &value, true), DOVRA_SUCCESS);
    EXPECT_EQ(value, 0xCAFE'F00D);
    EXPECT_EQ(LoggedWritesTo(0x24),
              (DWORDS{0x2000'1234, 0x8000'0000, 0xC000'0000, 0xC000'1234, 0x8000'0000}));

    ModelForceBits(bench.Device, 0x24, 0x1'0000, 0x1'0000);
    MachineClearLog();
    EXPECT_EQ(dovra_write_phy_reg_mphy(bench.Hw, 0x1234, 0, false), DOVRA_FAIL_PHY);
    EXPECT_TRUE(LoggedWrites().empty());
}

}  // namespace
