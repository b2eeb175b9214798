#include "module0/k30x_adapter.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr VEK_INIT_FLAGS kNvm = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM;
constexpr VEK_INIT_FLAGS kByConfig = VEK_INIT_REGISTERS_BY_CONFIG_SPACE;
constexpr VEK_INIT_FLAGS kByPorts = VEK_INIT_REGISTERS_BY_PORTS;

// Without its parameters, or through configuration space, the hardware code lacks operations.
TEST(K30xAdapter, EveryMacIndexServesEveryPurposeAndLeavesNothing) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        K30X_BENCH bench(sample.DeviceId);
        const bool has_window =
            K30xIsOneOf(sample.Index, 54u, 55u, 57u) || sample.Index >= K30X_K330;
        for (const VEK_INIT_FLAGS flags :
             {0u, kNvm, kTrafficFlags, kNvm | kByConfig, kTrafficFlags | kByConfig}) {
            SCOPED_TRACE(testing::Message() << sample.Index << std::hex << " flags " << flags);
            const VEK_STATUS status = bench.Open(flags);
            if ((flags & kByConfig) != 0 && !has_window) {
                EXPECT_EQ(status, VEK_ADAPTER_INITIALIZATION_FAILED);
            } else if ((flags & kByConfig) == 0 || sample.Index != K30X_ZWBR) {
                ASSERT_EQ(status, VEK_SUCCESS);
            }
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(VekGetMacType(bench.Handle), sample.Index);
                EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
                (void)VekResetLink(bench.Handle, nullptr, nullptr);
                EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            }
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
        }
    }
}

TEST(K30xAdapter, SettlesItsFlagsAndTheWayToItsRegisters) {
    constexpr VEK_STATUS kFailed = VEK_ADAPTER_INITIALIZATION_FAILED;
    const struct {
        const char* what;
        uint16_t device;
        const char* settings;
        VEK_INIT_FLAGS given;
        VEK_STATUS status;
        VEK_INIT_FLAGS kept;
    } cases[] = {
        {"traffic brings flash", VEK_DEVICE_K366_T1, "", 0x8000'0000, VEK_SUCCESS, 0xC000'0000},
        {"two ways at once", VEK_DEVICE_K330_T1, "", 6, VEK_INVALID_PARAMETER, 0},
        {"a virtual function", VEK_DEVICE_K366_V1, "", 0x6000'0810, VEK_SUCCESS, 0x10},
        {"ports", VEK_DEVICE_K361_T1, "", kByPorts, VEK_SUCCESS, kByPorts},
        {"no ports, but a window", VEK_DEVICE_K330_T1, "ports=0", kByPorts, VEK_SUCCESS, kByConfig},
        {"neither", VEK_DEVICE_K361_T1, "ports=0", kByPorts, kFailed, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_BENCH bench(c.device, c.settings);
        ASSERT_EQ(bench.Open(c.given), c.status);
        if (c.status != VEK_SUCCESS) continue;
        EXPECT_EQ(bench.Handle->InitFlags, c.kept);
    }
}

TEST(K30xAdapter, DeadMappedRegistersGiveWayToConfigurationSpace) {
    K30X_BENCH bench(VEK_DEVICE_K475_T1);
    MachineFail(MACHINE_READ, 1);
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_NE(bench.Handle->InitFlags & kByConfig, 0u);
    EXPECT_EQ(VekGetRegisterBaseAddress(bench.Handle, nullptr), nullptr);
    // The hardware code has its family's operations all the same.
    EXPECT_EQ(bench.Hw()->phy.id, VEK_PHY_ID_K475_INTERNAL);
    uint16_t word = 0;
    ASSERT_EQ(bench.Hw()->nvm.ops.read(bench.Hw(), 1, 1, &word), DOVRA_SUCCESS);
    EXPECT_EQ(word, DovraModelEepromWord(bench.Device, 1));

    ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, 2, 0), VEK_SUCCESS);
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x38, 1), VEK_NOT_ENABLED);
}

TEST(K30xAdapter, AChipsetWithoutMappedRegistersSaysThatItReachesNoPhy) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_ZWB2_T1, "", kByConfig);
    uint16_t value = 0;
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 2, &value), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
}

TEST(K30xAdapter, AK461WithoutMappedRegistersGetsNoSemaphoreForItsFlash) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K461_T1, "", kNvm | kByConfig);
    EXPECT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_NOT_ENABLED);
}

TEST(K30xAdapter, ASleepingZwbdIsRefused) {
    K30X_BENCH bench(VEK_DEVICE_ZWBD_T1);
    MachinePokeConfig(bench.Device, 0xCC, 1, 3);
    EXPECT_EQ(bench.Open(0), VEK_PCI_DEVICE_IN_D3_STATE);
}

TEST(K30xAdapter, AnyAllocationMayFail) {
    for (const uint16_t device : {VEK_DEVICE_K390_T1, VEK_DEVICE_K366_T1}) {
        K30X_BENCH bench(device);
        uint32_t refusals = 0;
        FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status = bench.Open();
            if (!step.Disarm()) {
                EXPECT_EQ(status, VEK_SUCCESS);
            }
            refusals += status == VEK_ALLOCATION_FAILED;
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
        });
        EXPECT_GE(refusals, 3u);
    }
}

TEST(K30xAdapter, KnowsItsQueuesOffloadsAndLargestFrame) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t transmit, receive, capabilities, frame;
    } cases[] = {
        {VEK_DEVICE_K302_F1, "", 1, 1, 0, 16367},
        {VEK_DEVICE_K361_T1, "", 2, 1, 0x2055, 16367},
        {VEK_DEVICE_K364_T1, "", 2, 2, 0x1'2055, 16367},
        {VEK_DEVICE_QXV8_T1, "", 1, 1, 0x2055, 9216},
        {VEK_DEVICE_QXV8_T1, "phy=0x00154210", 1, 1, 0x2055, 1500},
        {VEK_DEVICE_QXV10_T1, "", 2, 2, 0x1'6055, 9216},  // by early receive, with 6 KB
        {VEK_DEVICE_QXV10_T2, "", 1, 1, 0x1'6055, 9216},
        {VEK_DEVICE_ZWB1_T5, "", 1, 1, 0x6055, 8175},  // the model's own 8 KB for transmit
        {VEK_DEVICE_ZWBR_T1, "", 2, 2, 0x2055, 9216},
        {VEK_DEVICE_K365_T1, "", 4, 4, 0x2055, 9216},
        {VEK_DEVICE_K366_T1, "", 16, 16, 0x0809'E055, 9216},
        {VEK_DEVICE_K475_T1, "", 8, 8, 0x0D65'2055, 9216},
        {VEK_DEVICE_K461_T1, "", 4, 4, 0x0D61'2055, 9216},
        {VEK_DEVICE_K462_T1, "", 2, 2, 0x0D61'2055, 9216},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device << " " << c.settings);
        K30X_OPEN_BENCH bench(c.device, c.settings);
        EXPECT_EQ(_VekK30xInterface(bench.Handle)->TxQueueCount, c.transmit);
        EXPECT_EQ(_VekK30xInterface(bench.Handle)->RxQueueCount, c.receive);
        EXPECT_EQ(VekGetAdapterCapabilities(bench.Handle), c.capabilities);
        EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), c.capabilities & 0x50);
        EXPECT_EQ(bench.Handle->MaxFrameSize, c.frame);
        EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), c.capabilities & 0x50);
    }
}

TEST(K30xAdapter, TheModeOfAnOutsidePhyChoosesTheMedia) {
    const struct {
        uint16_t mode, fiber_register, value;
        VEK_STATUS status;
        uint32_t media;
    } cases[] = {
        {1, 5, 0, VEK_PHY_MODE_NOT_SUPPORTED, 0},
        {2, 5, 0x8000, VEK_SUCCESS, VEK_MEDIA_FIBER},
        {2, 17, 0x400, VEK_SUCCESS, VEK_MEDIA_COPPER},
        {3, 17, 0x400, VEK_SUCCESS, VEK_MEDIA_FIBER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.mode << " " << c.fiber_register);
        K30X_BENCH bench(VEK_DEVICE_K476_T1, "phy=0x01410C90");
        DovraModelSetPhyRegister(bench.Device, 2, 16, c.mode << 7);
        DovraModelSetPhyRegister(bench.Device, 1, c.fiber_register, c.value);
        ASSERT_EQ(bench.Open(), c.status);
        if (c.status != VEK_SUCCESS) continue;
        EXPECT_EQ(VekGetMediaType(bench.Handle), c.media);
    }
}

TEST(K30xAdapter, OnlyAnAdapterForTrafficIsMarkedAndShutDown) {
    const struct {
        uint16_t device;
        uint32_t reg, bit;
    } cases[] = {
        {VEK_DEVICE_K307_T1, 0x5820, 1u << 27},
        {VEK_DEVICE_K363_T1, 0x5B50, 1u << 3},
        {VEK_DEVICE_K364_T1, 0x5B50, 1u << 3},
        {VEK_DEVICE_K462_T1, 0x18, 1u << 28},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        K30X_OPEN_BENCH bench(c.device, "", kNvm);
        MachineClearLog();
        bench.Close();
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

        const auto marked = [&] {
            const uint32_t value = bench.Register(c.reg);
            bench.Set(c.reg, value);  // a look at the semaphore takes it
            EXPECT_TRUE(c.reg != 0x5B50 || (value & 1) == 0);
            return (value & c.bit) != 0;
        };
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        EXPECT_TRUE(marked());
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(marked());
        bench.Close();
        EXPECT_FALSE(marked());
    }
}

}  // namespace
