#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/kit/inspect.h"
#include "machine/models/lorvex/embedded_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(LorvexPhyAccess, RegistersAreReachedAtThePhysAddress) {
    LORVEX_OPEN_BENCH bench(kLorvexV344, 0, "phy_address=5");
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint32_t id = 0;
    uint16_t value = 0;
    EXPECT_EQ(VekGetPhyId(handle, &id), VEK_SUCCESS);
    EXPECT_EQ(id, 0x0151'5900u);
    EXPECT_EQ(VekGetPhyAddress(handle), 5u);
    EXPECT_EQ(VekGetExternalPhyFirmwareVersion(handle, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x0402);

    LorvexModelPhy(bench.Device).Writes.clear();
    EXPECT_EQ(VekWritePhyRegister16(handle, 0x8001, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(VekWritePhyRegister16Ex(handle, 30, 0x8001, 0x5678), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelPhy(bench.Device).Writes,
              (std::vector<MACHINE_PHY_WRITE>{{1, 0x8001, 0x1234}, {30, 0x8001, 0x5678}}));
    EXPECT_EQ(VekReadPhyRegister16(handle, 0x8001, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x1234);

    LorvexModelFailMdioCycle(bench.Device, 1);
    EXPECT_EQ(VekReadPhyRegister16Ex(handle, 30, 0x8001, &value), VEK_HARDWARE_FAILURE);
    LorvexModelFailMdioCycle(bench.Device, 2);
    EXPECT_EQ(VekWritePhyRegister16(handle, 0x8001, 0), VEK_HARDWARE_FAILURE);

    EXPECT_EQ(VekSetPhyAddress(handle, 32), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetPhyAddress(handle, 6), VEK_SUCCESS);
    EXPECT_EQ(VekReadPhyRegister16(handle, 0x8001, &value), VEK_SUCCESS);
    EXPECT_EQ(value, MACHINE_MDIO_NOBODY_ANSWERS);
}

// Each call is the first one after an opening, which does not ask for the PHY of these ports.
TEST(LorvexPhyAccess, EveryFirstCallFindsThePhy) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device, "phy_address=5");
        uint16_t value = 0;
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        EXPECT_EQ(VekGetPhyAddress(bench.Handle), 5u);
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        EXPECT_EQ(VekGetExternalPhyFirmwareVersion(bench.Handle, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x0402);
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        EXPECT_EQ(VekSetPhyAddress(bench.Handle, 6), VEK_SUCCESS);
        EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_SUCCESS);
        EXPECT_EQ(value, MACHINE_MDIO_NOBODY_ANSWERS);
    }
}

TEST(LorvexPhyAccess, TheModuleAndTheAnalogBusesKeepTheirOwnBytes) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    EXPECT_EQ(VekWriteI2CEeprom8(handle, 0x80, 0x11), VEK_SUCCESS);
    EXPECT_EQ(VekWriteI2CByte(handle, 0x80, 0xA2, 0x22), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelModulePage(bench.Device, 0xA2)[0x80], 0x22);
    EXPECT_EQ(VekWriteI2CBlock(handle, 14, 0x80, 0x33), VEK_SUCCESS);
    EXPECT_EQ(VekWriteI2CBlock(handle, 13, 0x80, 0x44), VEK_SUCCESS);
    EXPECT_EQ(VekWriteI2CBlock(handle, 15, 0x80, 0x55), VEK_INVALID_PARAMETER);

    std::vector<uint8_t> bytes(3);
    EXPECT_EQ(VekReadI2CEeprom8(handle, 0x80, &bytes[0]), VEK_SUCCESS);
    EXPECT_EQ(VekReadI2CByte(handle, 0x80, 0xA2, &bytes[1]), VEK_SUCCESS);
    EXPECT_EQ(VekReadI2CBlock(handle, 14, 0x80, &bytes[2]), VEK_SUCCESS);
    EXPECT_EQ(bytes, (std::vector<uint8_t>{0x11, 0x22, 0x33}));
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);

    uint16_t word = 0;
    EXPECT_EQ(VekReadI2CCombined(handle, 0, &word, 0xBE), VEK_STATUS{0x7FFF'FFFF});
    EXPECT_EQ(VekGetExternalPhyFirmwareVersion(handle, &word), VEK_NOT_ENABLED);
}

TEST(LorvexPhyAccess, CombinedTransfersReachThePhyInFrontOfTheCage) {
    LORVEX_OPEN_BENCH bench(0x15AC, 0);
    uint16_t word = 0;
    EXPECT_EQ(VekWriteI2CCombined(bench.Handle, 0x1234, 0xBEEF, 0xBE), VEK_SUCCESS);
    EXPECT_EQ(VekReadI2CCombined(bench.Handle, 0x1234, &word, 0xBE), VEK_SUCCESS);
    EXPECT_EQ(word, 0xBEEF);
}

TEST(LorvexPhyAccess, ThePhysEepromIsOwnedWithTheNvm) {
    LORVEX_OPEN_BENCH bench(0x15AC, VEK_INIT_FLASH);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    EXPECT_EQ(handle->Table.AcquirePhyFlashOwnership(handle), VEK_SUCCESS);
    EXPECT_EQ(handle->Flash.WriteOwned, 1);
    EXPECT_NE(LorvexModelHeldLocks(bench.Device), 0u);
    EXPECT_EQ(handle->Table.ReleasePhyFlashOwnership(handle), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
}

TEST(LorvexPhyAccess, TheSidebandHasEightTargetsOf64K) {
    LORVEX_OPEN_BENCH bench(0x71C0, 0);
    uint32_t value = 0;
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0xFFFF, 7, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelSideband(bench.Device, 0xFFFF, 7), 0x1234u);
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0xFFFF, 7, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x1234u);

    MachineClearLog();
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0, 8, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0x1'0000, 0, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(LOG_VIEW().Text(), "");
    LorvexModelFailSidebandAccess(bench.Device, 1);
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0, 0, 0), VEK_MVRX_ACCESS_FAILED);
}

// The other port could not reach its PHY.
TEST(LorvexPhyAccess, ALostRequestKeepsNoToken) {
    LORVEX_OPEN_BENCH bench(kLorvexV345A, 0, "", kDriverMode);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        uint16_t value = 0;
        (void)VekReadPhyRegister16(bench.Handle, 2, &value);
        step.Disarm();
        EXPECT_FALSE(LorvexModelHoldsToken(bench.Device));
    });
}

// Both ports reach their modules through these pins; one that still asks keeps the other one out.
TEST(LorvexPhyAccess, ALostRequestLeavesThePinsOfASharedBusAsTheyWere) {
    for (const uint16_t device : {0x7085, 0x15AC}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device, "", kDriverMode);
        bench.Device = MachineDevice("0:3:0.1");
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        const uint32_t pins = ModelRegister(bench.Device, 0x20);
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            step.Arm();
            uint8_t value = 0;
            (void)VekReadI2CByte(bench.Handle, 0, 0xA0, &value);
            step.Disarm();
            EXPECT_EQ(ModelRegister(bench.Device, 0x20), pins);
        });
    }
}

TEST(LorvexPhyAccess, ALostRequestSpoilsNoByteOfAModule) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0, "", kDriverMode);
    auto& module = LorvexModelModulePage(bench.Device);
    module[0x41] = 0x5A;
    auto expected = module;
    expected[0x42] = 0xD7;
    FailEachStep({.Event = MACHINE_REQUEST, .Stride = 3}, [&](FAILING_STEP& step) {
        module[0x42] = 0;
        step.Arm();
        uint8_t value = 0;
        const VEK_STATUS status = VekReadI2CByte(bench.Handle, 0x41, 0xA0, &value);
        EXPECT_TRUE(value == 0x5A || status != VEK_SUCCESS);
        EXPECT_EQ(VekWriteI2CByte(bench.Handle, 0x42, 0xA0, 0xD7), VEK_SUCCESS);
        step.Disarm();
        EXPECT_EQ(module, expected);
    });
}

}  // namespace
