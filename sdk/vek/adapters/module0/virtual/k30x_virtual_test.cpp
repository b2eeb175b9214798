#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "machine/model.h"
#include "machine/models/dovra/mailbox_model.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/traffic/k30x_traffic_fixture.h"
#include "module0/virtual/k30x_virtual_devices.h"
#include "module0/virtual/k30x_virtual_operations.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci.h"

namespace {

constexpr VEK_INIT_FLAGS kVirtualFlags = 0xFF00'0000;
using ADDRESS = std::array<uint8_t, 6>;

// A port in its loopback, with virtual functions that are on.
struct PORT_BENCH : K30X_OPEN_BENCH {
    explicit PORT_BENCH(uint32_t count = 2, const std::string& more = "")
        : K30X_OPEN_BENCH(VEK_DEVICE_K366_T1, "flash=0x100000", kTrafficFlags, more) {
        StartK30xTraffic(Handle);
        RequireSuccess(VekEnableVirtualDevices(Handle, count, 1), "Switching them on");
        RequireSuccess(VekGetVirtualDeviceInfo(Handle, Locations, &count), "Listing them");
    }
    ~PORT_BENCH() {
        for (VEK_ADAPTER_HANDLE function : Functions) (void)VekReleaseAdapter(function);
    }

    VEK_ADAPTER_HANDLE Start(uint32_t index) {
        VEK_ADAPTER_HANDLE& function = Functions[index];
        RequireSuccess(VekInitializeAdapter(&Locations[index], nullptr, &function, kVirtualFlags),
                       "Opening one");
        RequireSuccess(VekStartAdapter(function), "Starting it");
        RequireSuccess(VekSetTransmitUnit(function, 1), "Its transmit unit");
        RequireSuccess(VekSetReceiveUnit(function, 1), "Its receive unit");
        return function;
    }
    void Release(uint32_t index) {
        EXPECT_EQ(VekReleaseAdapter(std::exchange(Functions[index], nullptr)), VEK_SUCCESS);
    }
    uint32_t Config(uint32_t offset) { return MachinePeekConfig(Device, offset, 4); }

    VEK_DEVICE_LOCATION Locations[8] = {};
    VEK_ADAPTER_HANDLE Functions[8] = {};
};

ADDRESS AddressOf(VEK_ADAPTER_HANDLE handle) {
    ADDRESS address = {};
    EXPECT_EQ(VekReadAdapterMacAddress(handle, address.data()), VEK_SUCCESS);
    return address;
}

TEST_FRAME FrameFor(VEK_ADAPTER_HANDLE receiver, uint32_t number = 0) {
    TEST_FRAME frame = TestFrame(100, number);
    std::ranges::copy(AddressOf(receiver), frame.begin());
    return frame;
}

TEST(K30xVirtualDevices, TakeTheFlashWindowAndGiveItBack) {
    PORT_BENCH bench(2);
    const uint32_t window = bench.Device->Resources[1].Base;
    const auto state = [&] {
        return std::vector{bench.Config(0x14), bench.Config(0x168), bench.Config(0x170),
                           bench.Config(0x184), bench.Config(0x190)};
    };
    EXPECT_EQ(state(), (std::vector<uint32_t>{0, 0x19, 2, window, window + 0x8000}));
    EXPECT_EQ(VekEnableVirtualDevices(bench.Handle, 4, 1), VEK_SUCCESS);
    EXPECT_EQ(state(), (std::vector<uint32_t>{0, 0x19, 4, window, window + 0x1'0000}));

    bench.Set(0x5818, 0xFF00);
    MachineClearLog();
    EXPECT_EQ(VekEnableVirtualDevices(bench.Handle, 4, 1), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Only(MACHINE_CONFIG_WRITE).Text(), "");
    EXPECT_EQ(bench.Register(0x5818), 3u);
    for (uint32_t entry = 0; entry < 16; ++entry) {
        EXPECT_EQ(bench.Register(0x5400 + 8 * entry), bench.Register(0x5400) + (entry % 8 << 16));
        EXPECT_EQ(bench.Register(0x5404 + 8 * entry) >> 18, 0x2000u | 1 << entry % 8);
    }
    EXPECT_EQ(bench.Register(0x5B00) & 1, 1u);
    EXPECT_EQ(bench.Register(0x18) & 0x4000, 0x4000u);

    EXPECT_EQ(VekEnableVirtualDevices(bench.Handle, 4, 0), VEK_SUCCESS);
    EXPECT_EQ(state(), (std::vector<uint32_t>{window, 0x18, 0, window, window + 0x1'0000}));
    EXPECT_EQ(bench.Register(0x5818), 0u);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 10});
}

TEST(K30xVirtualDevices, HideTheFlashAndAreNotTakenForIt) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, "flash=0x100000");
    constexpr uint32_t kOffset = 0x2808;  // also of a ring register
    ASSERT_EQ(VekFlashWriteEnable(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekWriteFlash8(bench.Handle, kOffset, 0x5A), VEK_SUCCESS);
    for (const bool in_next_program : {false, true}) {
        uint8_t value = 0;
        ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 2, 1), VEK_SUCCESS);
        if (in_next_program) {
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        }
        EXPECT_NE(VekReadFlash8(bench.Handle, kOffset, &value), VEK_SUCCESS);
        EXPECT_NE(VekWriteFlash8(bench.Handle, kOffset, 0), VEK_SUCCESS);
        ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 2, 0), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash8(bench.Handle, kOffset, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x5A);
    }
}

TEST(K30xVirtualDevices, NeedAFlashWindow) {
    for (const bool has_flash : {false, true}) {
        K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, has_flash ? "flash=0x100000" : "",
                              VEK_INIT_SHADOW_RAM);
        MachineClearLog();
        EXPECT_EQ(VekEnableVirtualDevices(bench.Handle, 2, !has_flash),
                  has_flash ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(LOG_VIEW().Only(MACHINE_CONFIG_WRITE).Text(), "");
        EXPECT_EQ(VekGetNumOfSupportedVfs(bench.Handle), has_flash ? 8u : 1u);
    }
}

TEST(K30xVirtualDevices, OfTheSecondPortHaveTheirOwnLocationsAndRecords) {
    PORT_BENCH bench(2, K30xAdapterLine("0:3:0.1", VEK_DEVICE_K366_T1, "flash=0x100000"));
    VEK_ADAPTER_HANDLE port = bench.OpenAnother("0:3:0.1", kTrafficFlags);
    ASSERT_EQ(VekEnableVirtualDevices(port, 4, 1), VEK_SUCCESS);
    VEK_DEVICE_LOCATION locations[4];
    uint32_t count = 3;
    EXPECT_EQ(VekGetVirtualDeviceInfo(port, locations + 1, &count), VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(count, 4u);
    ASSERT_EQ(VekGetVirtualDeviceInfo(port, locations, &count), VEK_SUCCESS);
    EXPECT_EQ(locations[3].Slot, PciSlot(0, 3, 22, 4));

    VEK_DEVICE device;
    ASSERT_EQ(VekGetDeviceInformation(&locations[3], &device), VEK_SUCCESS);
    const uint64_t window = RequireDevice("0:3:0.1")->Resources[1].Base;
    EXPECT_EQ(+device.DeviceId, VEK_DEVICE_K366_V1);
    EXPECT_EQ(+device.ResourceCount, 2u);
    EXPECT_EQ(+device.Resources[0].Base, window + 0xC000);
    EXPECT_EQ(+device.Resources[1].Base, window + 0x1'0000 + 0x1'8000);

    VEK_ADAPTER_HANDLE& function = bench.Functions[3];
    ASSERT_EQ(VekInitializeAdapter(&locations[3], nullptr, &function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekGetMacType(function), K30X_K366_VF);
    ADDRESS expected = AddressOf(port);
    expected[2] += 3;
    EXPECT_EQ(AddressOf(function), expected);
}

TEST(K30xVirtualDevices, ALocationThatCannotBeOneIsRefused) {
    PORT_BENCH bench(2, K30xAdapterLine("0:5:0.0", VEK_DEVICE_K475_T1));
    VEK_DEVICE device;
    for (const uint32_t slot : {PciSlot(0, 3, 15, 0), PciSlot(0, 3, 14, 1)}) {
        VEK_DEVICE_LOCATION location = bench.Locations[0];
        location.Slot = slot;
        EXPECT_EQ(VekGetDeviceInformation(&location, &device), VEK_INVALID_PCI_SLOT);
        VEK_ADAPTER_HANDLE handle = nullptr;
        EXPECT_EQ(VekInitializeAdapter(&location, nullptr, &handle, 0), VEK_INVALID_PCI_SLOT);
        (void)VekReleaseAdapter(handle);
    }
    for (const auto& [bus, status] :
         {std::pair{5, VEK_INVALID_PCI_SLOT}, {9, VEK_NOT_A_PCI_SLOT}}) {
        bench.Locations[0].InstanceId[4] = bus;
        EXPECT_EQ(VekGetDeviceInformation(&bench.Locations[0], &device), status);
    }
    VEK_DEVICE_IDS ids = {0x5456, VEK_DEVICE_K366_T1, 0, 0, 0};
    EXPECT_TRUE(_VekK30xIsVirtualizationMacType(&ids));
    ids.DeviceId = VEK_DEVICE_K365_T1;
    EXPECT_FALSE(_VekK30xIsVirtualizationMacType(&ids));
}

TEST(K30xVirtualFunction, FramesReachTheFunctionThatHasTheirAddress) {
    PORT_BENCH bench(8);
    VEK_ADAPTER_HANDLE first = bench.Start(0);
    VEK_ADAPTER_HANDLE last = bench.Start(7);
    for (const auto& [from, to] : {std::pair{first, last}, {last, first}}) {
        // The port's own pools, on and then off, take nothing from them.
        ASSERT_EQ(VekSetQuvixMode(bench.Handle, from == first), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(from, FrameFor(to)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(from), TEST_FRAME{});
        EXPECT_EQ(ReceiveTestFrame(to), FrameFor(to));
    }
    ASSERT_EQ(VekSetReceiveUnit(first, 0), VEK_SUCCESS);
    EXPECT_EQ(VekIsQueueEnabled(first, 0, 0), 0);
    EXPECT_EQ(VekIsQueueEnabled(first, 0, 1), 1);
    ExpectFramesTravel(first, last, {.Largest = 9014});
}

TEST(K30xVirtualFunction, TheFirstOneGivesThePortItsPoolBack) {
    PORT_BENCH bench;
    for (const bool releases : {false, true}) {
        VEK_ADAPTER_HANDLE function = bench.Start(0);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(function), TestFrame(60));
        if (!releases) {
            EXPECT_EQ(VekStopAdapter(function), VEK_SUCCESS);
        }
        if (releases) bench.Release(0);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 10});
        if (!releases) bench.Release(0);
    }
    for (const uint8_t on : {0, 1}) ASSERT_EQ(VekSetReceiveUnit(bench.Handle, on), VEK_SUCCESS);
    ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 2, 0), VEK_SUCCESS);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 10});
}

TEST(K30xVirtualFunction, ReceivesAfterEveryKindOfRestart) {
    PORT_BENCH bench;
    VEK_ADAPTER_HANDLE function = bench.Start(1);
    const std::function<VEK_STATUS()> restarts[] = {
        [&] {
            EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 0), VEK_SUCCESS);
            return VekSetReceiveUnit(bench.Handle, 1);
        },
        [&] { return VekSetReceiveUnit(bench.Handle, 0); },
        [&] { return VekSetReceiveUnit(function, 0); },
        [&] { return VekStopAdapter(function); },
        [&] { return VekResetAdapter(function); },
    };
    for (const auto& restart : restarts) {
        for (uint32_t i = 0; i < 3; ++i) (void)SendTestFrame(function, FrameFor(function));
        EXPECT_EQ(ReceiveTestFrame(function), FrameFor(function));
        EXPECT_EQ(restart(), VEK_SUCCESS);
        EXPECT_EQ(VekStartAdapter(function), VEK_SUCCESS);
        EXPECT_EQ(VekSetTransmitUnit(function, 1), VEK_SUCCESS);
        EXPECT_EQ(VekSetReceiveUnit(function, 1), VEK_SUCCESS);
        ExpectFramesTravel(function, function, {.Frames = 100});
    }
    EXPECT_EQ(VekFreeReceiveResources(function), VEK_SUCCESS);
    EXPECT_EQ(VekAllocateReceiveResources(function, 0, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetReceiveUnit(function, 1), VEK_SUCCESS);
    EXPECT_EQ(VekSetCurrentRxQueue(function, 0), VEK_SUCCESS);
    ExpectFramesTravel(function, function, {.Frames = 100});
}

TEST(K30xVirtualFunction, ExchangesMessagesWithItsPort) {
    PORT_BENCH bench;
    VEK_ADAPTER_HANDLE function = bench.Start(1);
    struct MESSAGE {
        uint16_t Mailbox, Length;
        std::array<uint32_t, 2> Words;
    };
    MESSAGE request = {9, 2, {0x11, 0x22}};
    MESSAGE answer = {9, 1, {}};
    EXPECT_EQ(VekWriteMailbox(function, &request), VEK_SUCCESS);
    EXPECT_EQ(VekReadMailbox(function, &answer), VEK_SUCCESS);
    EXPECT_EQ(answer.Words[0], 0xA000'0011u);

    DovraModelSetPortDriver(bench.Device, DOVRA_MODEL_PORT_DRIVER::ABSENT);
    const auto waits = [](auto operation, VEK_ADAPTER_HANDLE handle, MESSAGE* message) {
        return MillisecondsOf([&] { EXPECT_EQ(operation(handle, message), VEK_TIMEOUT); });
    };
    MESSAGE seen = {1, 2, {}};
    EXPECT_NEAR(waits(VekReadMailbox, bench.Handle, &seen), 1000, 5);
    EXPECT_NEAR(waits(VekReadMailbox, function, &answer), 500, 5);
    EXPECT_NEAR(waits(VekWriteMailbox, function, &request), 2500, 6);
    EXPECT_EQ(VekReadMailbox(bench.Handle, &seen), VEK_SUCCESS);
    EXPECT_EQ(seen.Words, request.Words);
    seen.Words[0] = 0x33;
    EXPECT_EQ(VekWriteMailbox(bench.Handle, &seen), VEK_SUCCESS);
    EXPECT_EQ(VekReadMailbox(function, &answer), VEK_SUCCESS);
    EXPECT_EQ(answer.Words[0], 0x33u);
    seen.Length = 17;
    EXPECT_EQ(VekWriteMailbox(bench.Handle, &seen), VEK_TIMEOUT);
}

TEST(K30xVirtualFunction, HasASmallWindowAndOneKindOfDescriptor) {
    PORT_BENCH bench;
    VEK_ADAPTER_HANDLE function = bench.Start(1);
    const TRACE_RECORDER trace(VEK_TRACE_MAC_READ | VEK_TRACE_START);
    uint32_t value = 0;
    EXPECT_EQ(_VekK30xVirtWriteRegisterThroughParent(function, 0x3FFC, 0x55), VEK_SUCCESS);
    EXPECT_EQ(VekWriteAuxiliaryRegister32(function, 0xFFF, 0x66), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(function, 0x3FFF, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x55u);
    EXPECT_EQ(VekReadAuxiliaryRegister32(function, 0xFFF, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x66u);
    EXPECT_EQ(_VekK30xVirtReadRegisterThroughParent(function, 0x2808, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 64u * 16);
    EXPECT_EQ(bench.Register(0x5B88), 0u);
    EXPECT_EQ(VekReadMacRegister32(function, 0x2818, &value), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(function, 0x4000, &value), VEK_INVALID_MAC_REGISTER);
    EXPECT_EQ(VekWriteMacRegister32(function, 0x4000, 0), VEK_INVALID_MAC_REGISTER);
    EXPECT_EQ(trace.Count("Read of illegal register offset"), 2u);

    EXPECT_EQ(VekSetTxDescriptorType(function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetRxDescriptorType(function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekGetTxDescriptorType(function) + VekGetRxDescriptorType(function), 2u);
    EXPECT_TRUE(trace.Has(
        "_VekK30xVirtSetTxDescriptorType forcing advanced descriptor type. 0 was requested.\n"));
}

TEST(K30xVirtualFunction, SeesItsPortsLinkAndEachChangeOnce) {
    PORT_BENCH bench;
    VEK_ADAPTER_HANDLE function = bench.Start(0);
    VekHasLinkStatusChanged(function);
    for (const bool up : {false, true}) {
        DovraModelSetCopperPartner(bench.Device, {.Present = up});
        MachineDelay(100'000);
        EXPECT_EQ(VekHasLinkStatusChanged(function), 1);
        EXPECT_EQ(VekHasLinkStatusChanged(function), 0);
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(function, nullptr, &state), VEK_SUCCESS);
        EXPECT_EQ(state.LinkEstablished, up);
    }
}

TEST(K30xVirtualFunction, CountsBeyond32BitsAndFromItsOpeningOrAClearingOn) {
    PORT_BENCH bench;
    VEK_ADAPTER_HANDLE function = bench.Start(0);
    VEK_K30X_STATISTICS totals;
    ASSERT_EQ(VekWriteMacRegister32(function, 0xF34, 0xFFFF'FFF0), VEK_SUCCESS);
    EXPECT_EQ(VekGetAdapterStatistics(function, &totals, sizeof totals - 1), VEK_NOT_ENOUGH_SPACE);
    TEST_FRAME multicast = TestFrame(100);
    multicast[5] = 0;
    ASSERT_EQ(SendTestFrame(function, multicast), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, FrameFor(function)), VEK_SUCCESS);
    ASSERT_EQ(VekResetAdapter(function), VEK_SUCCESS);
    ASSERT_EQ(VekGetAdapterStatistics(function, &totals, sizeof totals), VEK_SUCCESS);
    VEK_K30X_STATISTICS expected = {};
    expected.Counters[43] = expected.Counters[29] = expected.Counters[28] = 1;
    expected.Counters[42] = expected.Counters[26] = 2;
    expected.Counters[40] = expected.Counters[30] = 208;
    expected.Counters[41] = expected.Counters[31] = 0xFFFF'FFF0ull + 104;
    EXPECT_TRUE(std::ranges::equal(totals.Counters, expected.Counters));

    EXPECT_EQ(VekSetReceiveUnit(function, 1), VEK_SUCCESS);
    EXPECT_EQ(VekClearAdapterStatistics(function), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, FrameFor(function)), VEK_SUCCESS);
    ASSERT_EQ(VekGetAdapterStatistics(function, &totals, sizeof totals), VEK_SUCCESS);
    expected = {};
    expected.Counters[42] = expected.Counters[26] = 1;
    expected.Counters[40] = expected.Counters[30] = 104;
    EXPECT_TRUE(std::ranges::equal(totals.Counters, expected.Counters));

    bench.Release(0);
    ASSERT_EQ(VekGetAdapterStatistics(bench.Start(0), &totals, sizeof totals), VEK_SUCCESS);
    expected = {};
    EXPECT_TRUE(std::ranges::equal(totals.Counters, expected.Counters)) << "somebody else's";
}

// The bench fails the test for memory or mappings that stay, and for DMA to freed memory.
TEST(K30xVirtualFunction, PortAndFunctionsGoInAnyOrder) {
    std::string order = "01dp";  // the two functions, switching them off, the port
    do {
        if (order.find('p') < order.find('d')) continue;
        SCOPED_TRACE(order);
        for (const bool switches_off : {true, false}) {
            PORT_BENCH bench;
            bench.Start(0);
            bench.Start(1);
            for (const char step : order) {
                for (VEK_ADAPTER_HANDLE from :
                     {bench.Handle, bench.Functions[0], bench.Functions[1]}) {
                    if (from != nullptr) (void)SendTestFrame(from, TestFrame(100));
                }
                if (step == 'p') bench.Close();
                if (step == 'd' && switches_off) (void)VekEnableVirtualDevices(bench.Handle, 2, 0);
                if (step <= '1') bench.Release(step - '0');
            }
        }
    } while (std::ranges::next_permutation(order).found);
}

TEST(K30xVirtualFunction, AnOpeningOrStartWithoutMemoryLeavesNothing) {
    PORT_BENCH bench;
    const LEFTOVER_CHECK check;
    FailEachStep(
        {.Event = MACHINE_ALLOCATION, .Stride = 9, .StrideFrom = 30}, [&](FAILING_STEP& step) {
            VEK_ADAPTER_HANDLE function = nullptr;
            step.Arm();
            if (VekInitializeAdapter(&bench.Locations[1], nullptr, &function, kVirtualFlags) ==
                VEK_SUCCESS) {
                (void)VekStartAdapter(function);
                (void)VekSetReceiveUnit(function, 1);
            }
            step.Disarm();
            (void)VekReleaseAdapter(function);
            (void)SendTestFrame(bench.Handle, TestFrame(100));
            EXPECT_EQ(check.Leftovers(), "");
        });
}

}  // namespace
