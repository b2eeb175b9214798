#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/model.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kExtendedControl = 0x18;
constexpr uint32_t kInUse = 1u << 28;

TEST(LorvexOpening, EveryGenerationGetsItsSizesAndCapabilities) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t tx_queues, rx_queues, addresses, window, capabilities;
        bool sideband;
    } cases[] = {
        {kLorvexV128, "", 32, 64, 16, 0x20000, 0x10205D, false},
        {kLorvexV129, "", 128, 128, 128, 0x20000, 0xFFFE05D, false},
        {kLorvexV129, "revision=2", 128, 128, 128, 0x20000, 0x7FFFE05D, false},
        {kLorvexV344, "revision=2", 128, 128, 128, 0x20000, 0xFFFE05D, false},
        {kLorvexV345, "", 128, 128, 128, 0x40000, 0x5FFFE05D, false},
        {kLorvexV345X, "", 128, 128, 128, 0x40000, 0xFFFE05D, true},
        {kLorvexV345A, "", 128, 128, 128, 0x40000, 0xFFFE05D, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device, kTrafficFlags, c.settings);
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        EXPECT_EQ(_VekLorvexInterface(handle)->TxQueueCount, c.tx_queues);
        EXPECT_EQ(_VekLorvexInterface(handle)->RxQueueCount, c.rx_queues);
        EXPECT_EQ(VekGetReceiveAddressCount(handle), c.addresses);
        EXPECT_EQ(VekGetAdapterCapabilities(handle), c.capabilities);
        EXPECT_EQ(handle->Table.IsTimeSyncSupported(handle), c.device != kLorvexV128);
        EXPECT_EQ(VekIsSidebandAccessSupported(handle), c.sideband);
        EXPECT_EQ(handle->MaxFrameSize, 0x4000u);
        EXPECT_EQ(handle->Auxiliary.PhysicalAddress, bench.Device->Resources[3].Base);
        EXPECT_EQ(ModelRegister(bench.Device, kExtendedControl) & kInUse, kInUse);

        for (const uint32_t method : {1, 0}) {
            ASSERT_EQ(VekSetRegisterAccessMethod(handle, method, 0), VEK_SUCCESS);
            uint32_t value = 0;
            EXPECT_EQ(VekWriteMacRegister32(handle, c.window - 4, 0x1230 + method), VEK_SUCCESS);
            EXPECT_EQ(VekReadMacRegister32(handle, c.window - 4, &value), VEK_SUCCESS);
            EXPECT_EQ(value, 0x1230 + method);
            EXPECT_EQ(VekReadMacRegister32(handle, c.window - 3, &value), VEK_INVALID_MAC_REGISTER);
            EXPECT_EQ(VekWriteMacRegister32(handle, c.window - 3, 0), VEK_INVALID_MAC_REGISTER);
        }
        bench.Close();
        EXPECT_EQ(ModelRegister(bench.Device, kExtendedControl) & kInUse, 0u);
    }
}

TEST(LorvexOpening, AProgramThatOnlyReadsLeavesTheBaseDriversAdapterRunning) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device);
        ModelSetRegister(bench.Device, 0x3000, 1);
        MachineClearLog();
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        bench.Close();
        EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x18, 0x888, 0x3000, 0x1028, 0x6028}).Text(), "");
    }
}

TEST(LorvexOpening, TheFlagsChooseTheWayToTheRegisters) {
    LORVEX_ADAPTER_BENCH bench;
    EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_REGISTERS_BY_CONFIG_SPACE),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_CONFIG_SPACE), VEK_ADAPTER_INITIALIZATION_FAILED);

    ASSERT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_PCI_COMMAND), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x5C00, 7), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().In(2).Pairs(), (REGISTER_WRITES{{0, 0x5C00}, {4, 7}}));
    bench.Handle->IoBase = 0;
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x5C00, 8), VEK_IO_FAILURE);
    EXPECT_EQ(VekSetRegisterAccessMethod(bench.Handle, 0, 1), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekReadMacRegister32Value(bench.Handle, 0x5C00), 7u);
}

TEST(LorvexOpening, AnEarlyGenerationWhoseWindowIsDeadIsRefusedAndCanBeReleased) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        LORVEX_ADAPTER_BENCH bench(device);
        ModelForceBits(bench.Device, 0x8, UINT32_MAX, UINT32_MAX);
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        EXPECT_EQ(bench.Open(), VEK_ADAPTER_INITIALIZATION_FAILED);
        EXPECT_TRUE(
            trace.Has("_VekLorvexTestRegisterAccess: Cannot access to registers - the read "
                      "register value is 0xFFFFFFFF\n"));
    }
}

TEST(LorvexOpening, ALaterGenerationFallsBackToConfigurationSpace) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345A}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device);
        ModelForceBits(bench.Device, 0x8, UINT32_MAX, UINT32_MAX);
        ASSERT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_PORTS), VEK_SUCCESS);
        ModelForceBits(bench.Device, 0x8, 0, 0);
        EXPECT_EQ(bench.Handle->InitFlags, VEK_INIT_REGISTERS_BY_CONFIG_SPACE);
        EXPECT_EQ(VekGetRegisterBaseAddress(bench.Handle, nullptr), nullptr);
        EXPECT_EQ(bench.Handle->Flash.FlashBarAddress, 0u);
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x5C00, 7), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5C00), 7u);

        ModelForceBits(bench.Device, 0x10014, 2, 0);
        EXPECT_EQ(bench.Open(kTrafficFlags | VEK_INIT_REGISTERS_BY_CONFIG_SPACE),
                  VEK_ADAPTER_INITIALIZATION_FAILED);
    }
}

TEST(LorvexOpening, FromTheV344OnFlashAndShadowRamComeTogether) {
    EXPECT_EQ(LORVEX_OPEN_BENCH(kLorvexV129, VEK_INIT_SHADOW_RAM).Handle->InitFlags, 0x2000'0000u);
    EXPECT_EQ(LORVEX_OPEN_BENCH(kLorvexV344, VEK_INIT_SHADOW_RAM).Handle->InitFlags, 0x6000'0000u);
}

TEST(LorvexOpening, TheFlashWindowLiesBehindTheRegistersIfItHasASize) {
    const struct {
        uint16_t device;
        uint32_t reg, value, offset;
    } cases[] = {
        {kLorvexV129, 0x110F4, 0x100, 0x20000}, {kLorvexV344, 0x110F4, 0x2000, 0x20000},
        {kLorvexV344, 0x110F4, ~0x2700u, 0},    {kLorvexV345, 0x11048, 0x40, 0x40000},
        {kLorvexV345A, 0x11048, 0x4, 0x40000},  {kLorvexV345, 0x11048, ~0x1C4u, 0},
    };
    for (const auto& c : cases) {
        LORVEX_ADAPTER_BENCH bench(c.device);
        ModelForceBits(bench.Device, c.reg, UINT32_MAX, c.value);
        ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->Flash.FlashBarAddress,
                  c.offset == 0 ? 0 : bench.Device->Resources[0].Base + c.offset)
            << c.device << " " << c.value;
    }
}

TEST(LorvexOpening, OnlyAV344WithAWritableProbeGoesWithoutItsSemaphore) {
    for (const bool writable : {false, true}) {
        LORVEX_ADAPTER_BENCH bench(kLorvexV344, writable ? "probe=1" : "");
        ModelSetRegister(bench.Device, 0x5010, 0x1234);
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        EXPECT_EQ(_VekLorvexHw(bench.Handle)->mac.semaphore_bypass, writable);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5010), 0x1234u);
    }
}

TEST(LorvexOpening, AVirtualFunctionOnTheBusIsNeitherSetUpForTrafficNorReset) {
    ADAPTER_BENCH bench(LorvexLine("0:3:0.0", 0x10ED));
    MachineClearLog();
    ASSERT_EQ(bench.Open(VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_FLASH), VEK_SUCCESS);
    EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    EXPECT_EQ(VekGetAdapterCapabilities(bench.Handle), 0x10205Du);
}

}  // namespace
