#include "pci/pci_services.h"

#include <gtest/gtest.h>

#include <tuple>

#include "machine/model.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kCommandByte = 4;

struct PLAIN_ADAPTER : EMPTY_ADAPTER {
    PLAIN_ADAPTER() : EMPTY_ADAPTER("adapter 0:3:0.0 plain\n") {}

    MACHINE_DEVICE* Device = MachineDevice("0:3:0.0");
};

TEST(MsiX, TheTableIsFoundBehindAnyOfTheSixBaseAddresses) {
    constexpr uint32_t kCapability = 0x70;
    const struct {
        uint32_t table;
        uint64_t address;
    } cases[] = {{0x2000 | 3, 0x77'A000'000C}, {0x2000 | 5, 0xB000'0000}};
    for (const auto& c : cases) {
        PLAIN_ADAPTER adapter;
        adapter.Table.GetOffloadCapabilities = [](VEK_ADAPTER_HANDLE) { return 0xFFu; };
        MachinePokeConfig(adapter.Device, 0x1C, 4, 0xA000'000C);
        MachinePokeConfig(adapter.Device, 0x20, 4, 0x77);
        MachinePokeConfig(adapter.Device, 0x24, 4, 0xB000'0000);
        MachinePokeConfig(adapter.Device, kCapability + 4, 4, c.table);
        uint32_t vectors = 0, offset = 0, capability = 0;
        uint64_t address = 0;
        uint8_t found = 0;
        const auto ask = [&] {
            EXPECT_EQ(_VekGenericGetMsixInformation(adapter.Handle, &vectors, &address, &offset,
                                                    &capability, &found),
                      VEK_SUCCESS);
            return std::tuple(found, vectors, address, offset, capability);
        };
        EXPECT_EQ(ask(), std::tuple(1, 0xFFu, c.address, 0x2000u, kCapability));
        MachinePokeConfig(adapter.Device, kCapability, 1, PCI_CAPABILITY_VPD);
        EXPECT_EQ(ask(), std::tuple(0, 0u, 0u, 0u, 0u));
        EXPECT_EQ(_VekGenericGetMsiCapability(adapter.Handle, &capability, &found), VEK_SUCCESS);
        EXPECT_EQ(std::tuple(found, capability), std::tuple(1, 0x50u));
    }
}

TEST(PciCommandRegister, GainsItsBitsAndLosesNoneNorAnyStatus) {
    const struct {
        uint32_t before;
        uint8_t enable_io;
        uint32_t after;
    } cases[] = {{0x0400, 0, 0x0406}, {0x0402, 1, 0x0407}, {0x0006, 0, 0x0006}};
    for (const auto& c : cases) {
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 4, 0x2000'0000 | c.before, 0xFFFF,
                            0x2000'0000);
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        EXPECT_EQ(VekUpdatePciCommandRegister(&adapter.Handle->Location, c.enable_io), VEK_SUCCESS);
        EXPECT_EQ(_VekReadPciConfig16(adapter.Handle, kCommandByte), c.after);
        EXPECT_EQ(_VekReadPciConfig16(adapter.Handle, kCommandByte + 2), 0x2000);
        EXPECT_EQ(trace.Count("Updating PCI command register"), c.before != c.after);
        EXPECT_EQ(_VekWritePciConfig16(adapter.Handle, kCommandByte + 2, 0x2000), VEK_SUCCESS);
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 4), c.after);
    }
}

TEST(PciCommandRegister, LosesNoBitWithALostRequest) {
    // Address and data of the read, then of the write.
    FailEachStep({.Event = MACHINE_REQUEST, .Last = 4}, [](FAILING_STEP& step) {
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 2, 0x0400, 0xFFFF);
        step.Arm();
        const VEK_STATUS status = VekUpdatePciCommandRegister(&adapter.Handle->Location, 0);
        EXPECT_TRUE(step.Disarm());
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 2),
                  status == VEK_SUCCESS ? 0x0406u : 0x0400u);
    });
}

TEST(PciCommandRegister, AFailedAccessIsReportedAndChangesNothing) {
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        PLAIN_ADAPTER adapter;
        MachineDefineConfig(adapter.Device, kCommandByte, 2, 0x0400, 0xFFFF, 0);
        step.Arm();
        const VEK_STATUS status = VekUpdatePciCommandRegister(&adapter.Handle->Location, 0);
        const bool failed = step.Disarm();
        EXPECT_EQ(MachinePeekConfig(adapter.Device, kCommandByte, 2),
                  status == VEK_SUCCESS ? 0x0406u : 0x0400u);
        if (failed) return;
        EXPECT_EQ(status, VEK_SUCCESS);
        EXPECT_GT(step.Number, 2u);
    });
}

TEST(DmaMemory, ALoopOfAllocationsNamesItsPlaceOnce) {
    EMPTY_ADAPTER adapter;
    const TRACE_RECORDER trace(VEK_TRACE_MEMORY);
    for (const uint32_t line : {11, 11, 12}) {
        void* memory = VekAllocateDeviceDmaMemory(adapter.Handle, 64, 16, nullptr, "here", line);
        ASSERT_NE(memory, nullptr);
        VekFreeDeviceDmaMemory(adapter.Handle, memory);
    }
    EXPECT_EQ(trace.Count("allocation called from file here line"), 2u);
    ASSERT_EQ(VekReleaseAdapter(adapter.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekAllocateDeviceDmaMemory(adapter.Handle, 64, 16, nullptr), nullptr);
}

}  // namespace
