/*
 * Runs the PHY code against a modelled adapter and checks the register traffic as well as the
 * results. A test changes the model's EEPROM, status or MDIO registers, makes the call and looks
 * at the status it returns. Logged writes are compared by content and order, or by number and last
 * entry, so an extra write fails a test too.
 */
#include "module4/moxel_phy.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "machine/parts/mdio_phy.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_fixture.h"

namespace {

using PHY_WRITES = std::vector<MACHINE_PHY_WRITE>;

TEST(MoxelPhy, EachPortHasItsOwnByteOfTheEeprom) {
    struct {
        uint32_t port, type, address, id;
    } const cases[] = {{0, 4, 8, 0x0151'5A00}, {1, 10, 9, 0}};
    for (const auto& c : cases) {
        MOXEL_BENCH bench(4, c.port);
        bench.SetWord(49, 0x040C);
        ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
        EXPECT_EQ(VekGetPhyAddress(bench.Handle), c.address);
        // Starts at 1 so that the 0 expected for port 1 proves that the call stored it.
        uint32_t id = 1;
        EXPECT_EQ(VekGetPhyId(bench.Handle, &id), VEK_SUCCESS);
        EXPECT_EQ(id, c.id);
        EXPECT_EQ(_VekMoxelInterface(bench.Handle)->PhyType, c.type);
        EXPECT_TRUE(_VekMoxelInterface(bench.Handle)->TenGigabitPhy);
    }
}

TEST(MoxelPhy, OnlyAStatusOfZeroMeansThatItDoesNotRespond) {
    MOXEL_BENCH bench;
    uint16_t value = 0;
    // Holds the two low status bits at 0. The single indirect write expected below has register 9
    // in its low half; the value 1 must not go out after the timeout.
    ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + 0x21F0, 3, 0);
    MachineClearLog();
    EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 9, 1), VEK_TIMEOUT);
    EXPECT_EQ(MoxelIndirectWrites(), (REGISTER_WRITES{{0x2084, 0x0406'0009}}));
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_TIMEOUT);
    ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + 0x21F0, 3, 2);
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x0151);
}

TEST(MoxelPhy, TheGigabitPhyIsSetUpInClause22) {
    MOXEL_BENCH bench(2, 1);
    EXPECT_EQ(bench.Indirect(0x2204), 4u);
    MACHINE_MDIO_PHY* phy = MoxelModelPhy(bench.Device);
    // Of 0x3FFF the reset clears bits 5 to 9 and sets 14 and 15, which gives 0xFC1F. Of 0x0300 it
    // drops bit 8, which leaves 0x0200.
    phy->Registers[4] = 0x3FFF;
    phy->Registers[9] = 0x0300;
    phy->Writes.clear();
    EXPECT_EQ(_VekMoxelResetPhy(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(phy->Writes, (PHY_WRITES{{0, 23, 0xB000},
                                       {0, 0, 0x8000},
                                       {0, 0, 0x1140},
                                       {0, 25, 0xFFEE},
                                       {0, 4, 0xFC1F},
                                       {0, 9, 0x0200}}));
    // The reset bit of register 0 now reads 1 for good, so the wait for it to clear runs out.
    phy->Forced[0] = {0x8000, 0x8000};
    EXPECT_EQ(_VekMoxelResetPhy(bench.Handle), VEK_TIMEOUT);

    uint16_t value = 0;
    // Clause 22 numbers registers with five bits, so 31 is the last one and 32 is refused.
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 32, &value), VEK_INVALID_PHY_REGISTER);
    EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, 0, 32, 0), VEK_INVALID_PHY_REGISTER);
}

TEST(MoxelPhy, AResetStartsTheFirmwareOnlyWithoutAHeartbeat) {
    struct {
        const char* what;
        uint16_t processor;
        uint32_t stuck_register;  // of device 3; reads 0
        VEK_STATUS status;
        // A reset of running firmware takes 5 writes. The dead case stops after 14, and the halted
        // one makes 14 + 5 = 19.
        size_t writes;
        MACHINE_PHY_WRITE last;
    } const cases[] = {
        {"running", 2, 0, VEK_SUCCESS, 5, {1, 0xC314, 0x63}},
        {"halted", 0, 0, VEK_SUCCESS, 19, {1, 0xC314, 0x63}},
        {"dead", 0, 0xD7EE, VEK_ADAPTER_INITIALIZATION_FAILED, 14, {1, 0xC300, 2}},
        {"never ready", 2, 0xD7FD, VEK_ADAPTER_INITIALIZATION_FAILED, 2, {3, 0xE854, 0x40}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MOXEL_BENCH bench(4, 1);
        MACHINE_MDIO_PHY* phy = MoxelModelPhy(bench.Device);
        phy->Registers[MachinePhyPlace(1, 0xC300)] = c.processor;
        phy->Forced[MachinePhyPlace(3, c.stuck_register)] = {0xFFFF, 0};
        EXPECT_EQ(_VekMoxelResetPhy(bench.Handle), c.status);
        ASSERT_EQ(phy->Writes.size(), c.writes);
        EXPECT_EQ(phy->Writes.back(), c.last);
        // Port 1 was reset, so the PHY of the device at 0:3:0.0 must show no writes.
        EXPECT_TRUE(MoxelModelPhy(MachineDevice("0:3:0.0"))->Writes.empty());
    }
}

}  // namespace
