#include <gtest/gtest.h>

#include <array>

#include "adapter.h"
#include "machine/model.h"
#include "machine/models/lorvex/mailbox_model.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci.h"

namespace {

using ADDRESS = std::array<uint8_t, 6>;

constexpr VEK_INIT_FLAGS kAllUses = 0xFF00'0000;

struct MESSAGE {
    LORVEX_MESSAGE Header;
    std::array<uint32_t, 2> Words;
};

std::vector<VEK_DEVICE_LOCATION> LocationsOf(VEK_ADAPTER_HANDLE port, uint32_t room = 256) {
    std::vector<VEK_DEVICE_LOCATION> locations(room);
    EXPECT_EQ(VekGetVirtualDeviceInfo(port, locations.data(), &room), VEK_SUCCESS);
    locations.resize(room);
    return locations;
}

TEST_FRAME FrameTo(VEK_ADAPTER_HANDLE receiver, uint32_t number = 0) {
    TEST_FRAME frame = TestFrame(60 + 7 * number % 1400, number);
    EXPECT_EQ(VekReadAdapterMacAddress(receiver, frame.data()), VEK_SUCCESS);
    return frame;
}

void ExpectDelivered(VEK_ADAPTER_HANDLE sender, VEK_ADAPTER_HANDLE receiver, uint32_t frames = 1) {
    for (uint32_t number = 0; number < frames; ++number) {
        const TEST_FRAME frame = FrameTo(receiver, number);
        ASSERT_EQ(VekTransmitDataAndConfirm(sender, frame.data(), frame.size(), 10, nullptr),
                  VEK_SUCCESS);
        ASSERT_EQ(ReceiveTestFrame(receiver), frame) << number;
    }
}

// A port in its MAC loopback, with 20 virtual functions.
struct VIRTUAL_BENCH : LORVEX_LOOPBACK_BENCH {
    explicit VIRTUAL_BENCH(uint16_t device = kLorvexV129)
        : LORVEX_LOOPBACK_BENCH({.Device = device}) {
        RequireSuccess(VekEnableVirtualDevices(Handle, 20, 1), "Enabling");
        Locations = LocationsOf(Handle);
    }
    ~VIRTUAL_BENCH() { ReleaseFunctions(); }

    VEK_ADAPTER_HANDLE OpenVirtual(uint32_t index, VEK_INIT_FLAGS flags = kAllUses) {
        VEK_ADAPTER_HANDLE& function = Functions.emplace_back();
        RequireSuccess(VekInitializeAdapter(&Locations.at(index), nullptr, &function, flags),
                       "Opening");
        return function;
    }

    VEK_ADAPTER_HANDLE StartVirtual(uint32_t index) {
        VEK_ADAPTER_HANDLE function = OpenVirtual(index);
        RequireSuccess(VekResetAdapter(function), "The reset");
        LorvexEnableUnits(function);
        return function;
    }

    void ReleaseFunctions() {
        for (VEK_ADAPTER_HANDLE function : std::exchange(Functions, {})) {
            EXPECT_EQ(VekReleaseAdapter(function), VEK_SUCCESS);
        }
    }

    std::vector<VEK_DEVICE_LOCATION> Locations;
    std::vector<VEK_ADAPTER_HANDLE> Functions;
};

TEST(LorvexVirtual, EnablingSetsTheSwitchUpAndDisablingTakesItBack) {
    LORVEX_OPEN_BENCH bench;
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekGetNumOfSupportedVfs(bench.Handle), 64u);
    ModelSetRegister(bench.Device, 0x8120, 0xF1);
    ModelSetRegister(bench.Device, 0x898, 0x4010);
    const auto switches = [] {
        return LOG_VIEW()
            .Writes()
            .At({0x5818, 0x11000, 0x11050, 0x898, 0x51B0, 0x4900, 0x8120})
            .Pairs();
    };
    MachineClearLog();
    ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 100, 1), VEK_SUCCESS);
    EXPECT_EQ(switches(), (REGISTER_WRITES{{0x5818, 0xA},
                                           {0x11000, 3},
                                           {0x11050, 0x04C4'B402},
                                           {0x898, 0x8010},
                                           {0x51B0, 1},
                                           {0x4900, 0x40},
                                           {0x8120, 0xB},
                                           {0x4900, 0}}));
    EXPECT_EQ(LoggedWritesTo(0x11088).back(), 0x803F'0004u);
    EXPECT_EQ(MachinePeekConfig(bench.Device, 0x168, 2), 9u);
    for (const uint32_t function : {0, 31, 32, 63}) {
        ADDRESS address;
        uint64_t pools = 0;
        uint8_t valid = 0;
        EXPECT_EQ(VekReadReceiveAddress(bench.Handle, function + 1, address.data(), &pools, &valid),
                  VEK_SUCCESS);
        EXPECT_EQ(address[2], 0x56 + function + 1);
        EXPECT_EQ(pools, uint64_t{1} << function);
    }
    const std::vector<VEK_DEVICE_LOCATION> locations = LocationsOf(bench.Handle);
    EXPECT_EQ(locations.size(), 40u);
    EXPECT_EQ(LocationsOf(bench.Handle, 3).size(), 3u);
    for (const uint32_t function : {31, 32}) {
        VEK_ADAPTER_HANDLE handle = nullptr;
        EXPECT_EQ(VekInitializeAdapter(&locations[function], nullptr, &handle, kTrafficFlags),
                  function == 31 ? VEK_SUCCESS : VEK_ADAPTER_INITIALIZATION_FAILED);
        EXPECT_EQ(VekReleaseAdapter(handle), VEK_SUCCESS);
    }

    MachineClearLog();
    ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 3, 1), VEK_SUCCESS);
    EXPECT_EQ(MachinePeekConfig(bench.Device, 0x170, 2), 64u);
    ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 3, 0), VEK_SUCCESS);
    EXPECT_EQ(
        switches(),
        (REGISTER_WRITES{
            {0x11050, 0}, {0x898, 0x10}, {0x5818, 0}, {0x51B0, 0}, {0x8120, 9}, {0x11000, 0}}));
    EXPECT_EQ(MachinePeekConfig(bench.Device, 0x168, 2), 0u);
    EXPECT_EQ(MachinePeekConfig(bench.Device, 0x170, 2), 0u);
    EXPECT_EQ(LocationsOf(bench.Handle).size(), 0u);
}

TEST(LorvexVirtual, ALocationHasTheRecordOfItsPortsGeneration) {
    const struct {
        uint16_t port, function;
    } cases[] = {{kLorvexV129, 0x10ED}, {kLorvexV344, 0x1515}, {kLorvexV345, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.port);
        LORVEX_ADAPTER_BENCH bench(c.port);
        const VEK_ADAPTER_HANDLE port = bench.OpenAnother("0:3:0.1", 0);
        ASSERT_EQ(VekEnableVirtualDevices(port, 16, 1), VEK_SUCCESS);
        const VEK_DEVICE_LOCATION last = LocationsOf(port).at(15);
        EXPECT_EQ(last.Slot, 0x8000u | (48 + 30) << 8 | 3);
        EXPECT_EQ(VekGetVirtualLocation(last).ParentSlot, 0x2003u);
        VEK_DEVICE device = {};
        EXPECT_EQ(VekGetDeviceInformation(&last, &device),
                  c.function != 0 ? VEK_SUCCESS : VEK_INVALID_PCI_SLOT);
        EXPECT_EQ(+device.DeviceId, c.function);
        EXPECT_EQ(VekIsDeviceSupported(&last), c.function != 0);
    }
}

TEST(LorvexVirtual, FunctionsExchangeFramesWithThePortAndEachOther) {
    for (const uint16_t device : {kLorvexV129, kLorvexV344}) {
        SCOPED_TRACE(device);
        VIRTUAL_BENCH bench(device);
        const VEK_ADAPTER_HANDLE low = bench.StartVirtual(1);
        const VEK_ADAPTER_HANDLE high = bench.StartVirtual(19);  // its queue is beyond the 64th
        EXPECT_EQ(VekGetMacType(high), 0x30064u);
        ExpectDelivered(bench.Handle, high, 3);
        ExpectDelivered(high, bench.Handle, 2);
        ExpectDelivered(low, high, 700);
        EXPECT_EQ(ReceiveTestFrame(low), TEST_FRAME{});

        ASSERT_EQ(VekStopAdapter(high), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(low, FrameTo(high)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(high), TEST_FRAME{});
        LorvexEnableUnits(high);
        ExpectDelivered(low, high, 300);

        VEK_LORVEX_STATISTICS statistics;
        EXPECT_EQ(VekGetAdapterStatistics(high, &statistics, 1599), VEK_NOT_ENOUGH_SPACE);
        ASSERT_EQ(VekGetAdapterStatistics(high, &statistics, sizeof statistics), VEK_SUCCESS);
        EXPECT_EQ(statistics.Counters[58], 1003u);
        EXPECT_EQ(statistics.Counters[81], 2u);
        EXPECT_EQ(statistics.Counters[63], 64u + 71);
        // Frames that wait meanwhile are counted already.
        const uint64_t bytes = statistics.Counters[79];
        ASSERT_EQ(SendTestFrame(low, FrameTo(high)), VEK_SUCCESS);
        for (const uint32_t size : {60, 0}) {
            ASSERT_EQ(VekGetAdapterStatistics(high, &statistics, sizeof statistics), VEK_SUCCESS);
            EXPECT_EQ(statistics.Counters[79], bytes + 64);
            EXPECT_EQ(ReceiveTestFrame(high).size(), size);
        }
        ModelSetRegister(bench.Device, 0x8300 + 4 * 19, 1);
        ASSERT_EQ(VekGetAdapterStatistics(high, &statistics, sizeof statistics), VEK_SUCCESS);
        EXPECT_EQ(statistics.Counters[61], 0x1'0000'0001u);
    }
}

TEST(LorvexVirtual, CarryTrafficAgainWhenTheyAreEnabledAgain) {
    VIRTUAL_BENCH bench;
    const VEK_ADAPTER_HANDLE other_port = bench.OpenAnother("0:3:0.1", 0);
    EXPECT_EQ(LocationsOf(other_port).size(), 0u);
    for (int round = 0; round < 2; ++round) {
        const VEK_ADAPTER_HANDLE function = bench.StartVirtual(1);
        ExpectDelivered(bench.Handle, function, 3);
        ExpectDelivered(function, bench.Handle);

        ModelSetRegister(bench.Device, 0x8300 + 4, 0);  // as a reset of the port leaves it
        ASSERT_EQ(VekResetAdapter(function), VEK_SUCCESS);
        VEK_LORVEX_STATISTICS statistics;
        ASSERT_EQ(VekGetAdapterStatistics(function, &statistics, sizeof statistics), VEK_SUCCESS);
        EXPECT_EQ(statistics.Counters[81], 0u);

        LorvexEnableUnits(function);
        ExpectDelivered(function, bench.Handle);
        bench.ReleaseFunctions();
        const VEK_ADAPTER_HANDLE next = bench.StartVirtual(1);
        ASSERT_EQ(VekGetAdapterStatistics(next, &statistics, sizeof statistics), VEK_SUCCESS);
        EXPECT_EQ(statistics.Counters[81], 0u) << "somebody else's";

        bench.ReleaseFunctions();
        ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 20, 0), VEK_SUCCESS);
        LorvexEnableUnits(bench.Handle);
        ExpectDelivered(bench.Handle, bench.Handle);
        ASSERT_EQ(VekEnableVirtualDevices(bench.Handle, 20, 1), VEK_SUCCESS);
    }
}

TEST(LorvexVirtual, ThePortSendsAndReceivesBeforeWhileAndAfterItHasThem) {
    for (const uint16_t device : {kLorvexV129, kLorvexV344}) {
        SCOPED_TRACE(device);
        VIRTUAL_BENCH bench(device);
        const VEK_ADAPTER_HANDLE port = bench.Handle;
        for (int round = 0; round < 2; ++round) {
            ExpectDelivered(port, port, 3);
            for (const uint32_t index : {0, 1}) {
                const VEK_ADAPTER_HANDLE function = bench.StartVirtual(index);
                ASSERT_EQ(VekSetResourceCalculationMethod(function, 4, 1), VEK_SUCCESS);
                ASSERT_EQ(VekResetAdapter(function), VEK_SUCCESS);
            }
            if (round == 0) bench.ReleaseFunctions();
            ASSERT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
            ExpectDelivered(port, port, 100);
            bench.ReleaseFunctions();
            ExpectDelivered(port, port, 100);
            ASSERT_EQ(VekEnableVirtualDevices(port, 20, 1), VEK_SUCCESS);
        }
    }
}

TEST(LorvexVirtual, GetTheirFramesWhileThePortHasRssWhichSpreadsAgainWithoutThem) {
    for (const bool rss_first : {true, false}) {
        SCOPED_TRACE(rss_first);
        VIRTUAL_BENCH bench;
        const VEK_ADAPTER_HANDLE port = bench.Handle;
        if (rss_first) {
            ASSERT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
        }
        for (int i = 0; i < 2; ++i) ASSERT_EQ(VekSetupRss(port, 1), VEK_SUCCESS);
        ASSERT_EQ(VekEnableVirtualDevices(port, 20, 1), VEK_SUCCESS);
        const VEK_ADAPTER_HANDLE function = bench.StartVirtual(3);
        const TEST_FRAME for_all = LorvexIpFrame(MACHINE_TRANSPORT::UDP, 20);  // 0x323E8FC2
        TEST_FRAME frame = for_all;
        ASSERT_EQ(VekReadAdapterMacAddress(function, frame.data()), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(port, frame), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(function), frame);

        if (!rss_first) {
            ASSERT_EQ(VekSetupRss(port, 0), VEK_SUCCESS);
            ExpectDelivered(port, function, 3);
            ASSERT_EQ(VekSetupRss(port, 1), VEK_SUCCESS);
        }
        bench.ReleaseFunctions();
        ASSERT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(port, 2), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(port, for_all), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(port, 2), for_all);
    }
}

TEST(LorvexVirtual, KeepTheirPoolsFromThePortsPoolsAndTrafficClasses) {
    VIRTUAL_BENCH bench;
    const VEK_ADAPTER_HANDLE port = bench.Handle;
    const VEK_ADAPTER_HANDLE function = bench.StartVirtual(3);
    const VEK_ADAPTER_HANDLE next = bench.StartVirtual(4);
    uint32_t classes = 0;
    for (const uint8_t enable : {1, 0}) {
        const VEK_STATUS status = enable ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS;
        EXPECT_EQ(VekSetQuvixMode(port, enable), status);
        EXPECT_EQ(VekSetFifoSize(port, enable, &classes), status);
        LorvexEnableUnits(port);
        ExpectDelivered(port, function, 3);
        ExpectDelivered(function, next, 3);

        ADDRESS address = {};
        ASSERT_EQ(VekReadAdapterMacAddress(function, address.data()), VEK_SUCCESS);
        ASSERT_EQ(VekWriteReceiveAddressEntry(port, address.data(), 4), VEK_SUCCESS);
        ExpectDelivered(next, function, 3);
        EXPECT_EQ(ReceiveTestFrame(port), TEST_FRAME{});
    }
    ASSERT_EQ(VekResetAdapter(port), VEK_SUCCESS);  // after which they have no pools
    EXPECT_EQ(VekSetQuvixMode(port, 1), VEK_SUCCESS);
    EXPECT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5818), 8u) << "the port's own";
}

TEST(LorvexVirtual, TakeThePlaceOfThePortsPoolsAndClasses) {
    for (const uint32_t queues_per_pool : {0, 2, 4}) {
        SCOPED_TRACE(queues_per_pool);
        VIRTUAL_BENCH bench;
        const VEK_ADAPTER_HANDLE port = bench.Handle;
        ASSERT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
        uint32_t classes = 0;
        const VEK_MULTIPLE_RX_QUEUE_CONFIGURATION hashing = {1, queues_per_pool, 0};
        ASSERT_EQ(VekSetupRss(port, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetMultipleRxQueueConfiguration(port, &hashing), VEK_SUCCESS);
        ASSERT_EQ(VekSetFifoSize(port, 1, &classes), VEK_SUCCESS);
        ASSERT_EQ(VekSetQuvixMode(port, 1), VEK_SUCCESS);
        ASSERT_EQ(VekEnableVirtualDevices(port, 20, 1), VEK_SUCCESS);
        // From the queue of the last class.
        ASSERT_EQ(VekSetCurrentRxQueue(port, 0), VEK_SUCCESS);
        LorvexEnableUnits(port);
        ExpectDelivered(port, port, 3);
        const VEK_ADAPTER_HANDLE function = bench.StartVirtual(3);
        ExpectDelivered(port, function, 3);
        for (uint8_t source_port = 0; source_port < 8; ++source_port) {
            TEST_FRAME frame = LorvexIpFrame(MACHINE_TRANSPORT::TCP, 20);
            frame[35] = source_port;  // for another hash
            ASSERT_EQ(VekReadAdapterMacAddress(function, frame.data()), VEK_SUCCESS);
            ASSERT_EQ(SendTestFrame(port, frame), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(function), frame);
        }

        // An entry without a function is the port's.
        const ADDRESS address = {2, 0, 0, 0, 0, 1};
        ASSERT_EQ(VekWriteReceiveAddressEntry(port, address.data(), 30), VEK_SUCCESS);
        TEST_FRAME frame = TestFrame(60);
        std::ranges::copy(address, frame.begin());
        ASSERT_EQ(SendTestFrame(port, frame), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(port), frame);
    }
}

TEST(LorvexVirtual, AQueueThatThePortHasDisabledStaysOff) {
    for (const bool before : {true, false}) {
        SCOPED_TRACE(before);
        VIRTUAL_BENCH bench;
        const VEK_ADAPTER_HANDLE port = bench.Handle;
        const auto disable = [&] {
            ASSERT_EQ(VekSetTransmitUnit(port, 0), VEK_SUCCESS);
            ASSERT_EQ(VekDisableRxQueue(port, 0), VEK_SUCCESS);
        };
        if (before) disable();
        (void)bench.StartVirtual(0);
        bench.ReleaseFunctions();
        if (!before) disable();
        ASSERT_EQ(VekEnableVirtualDevices(port, 20, 0), VEK_SUCCESS);
        for (const uint8_t transmit : {0, 1}) EXPECT_FALSE(VekIsQueueEnabled(port, 0, transmit));
        LorvexEnableUnits(port);
        ExpectDelivered(port, port, 100);
    }
}

TEST(LorvexVirtual, MessagesArriveOnceInEitherDirection) {
    VIRTUAL_BENCH bench;
    for (const uint16_t index : {2, 18}) {
        SCOPED_TRACE(index);
        const VEK_ADAPTER_HANDLE function = bench.OpenVirtual(index);
        MESSAGE sent = {{index, 2}, {0xDEAD'BEEF, index}};
        LorvexModelSetPortDriver(bench.Device, LORVEX_MODEL_PORT_DRIVER::ONLY_ACKNOWLEDGES);
        EXPECT_EQ(VekWriteMailbox(function, &sent), VEK_SUCCESS);

        LorvexModelSetPortDriver(bench.Device, LORVEX_MODEL_PORT_DRIVER::ABSENT);
        for (const auto& [from, to] :
             {std::pair{bench.Handle, function}, {function, bench.Handle}}) {
            ++sent.Words[1];
            // The function waits for an acknowledgement, which this thread cannot give meanwhile.
            EXPECT_EQ(VekWriteMailbox(from, &sent), from == function ? VEK_TIMEOUT : VEK_SUCCESS);
            MESSAGE received = {{index, 2}, {}};
            EXPECT_EQ(VekReadMailbox(to, &received), VEK_SUCCESS);
            EXPECT_EQ(received.Words, sent.Words);
            EXPECT_EQ(MillisecondsOf([&] {
                          EXPECT_EQ(VekReadMailbox(to, &received), VEK_TIMEOUT);
                      }) / 100,
                      50u);
        }
    }
}

TEST(LorvexVirtual, AStartAsksThePortsDriverForTheAddressAndDoesWithoutIt) {
    using DRIVER = LORVEX_MODEL_PORT_DRIVER;
    const struct {
        const char* what;
        VEK_INIT_FLAGS flags;
        DRIVER driver;
        bool reset_stays;
        uint32_t requests;
        uint8_t third_byte;
    } cases[] = {
        {"accepted", kAllUses, DRIVER::ACCEPTS, false, 1, 0x83},
        {"refused", kAllUses, DRIVER::REFUSES, false, 1, 0x56 + 4},
        {"no driver", kAllUses, DRIVER::ABSENT, false, 0, 0x56 + 4},
        {"the reset never ends", kAllUses, DRIVER::ACCEPTS, true, 0, 0x56 + 4},
        {"opened for traffic alone", VEK_INIT_TRANSMIT_RECEIVE, DRIVER::ACCEPTS, false, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        VIRTUAL_BENCH bench;
        LorvexModelSetPortDriver(bench.Device, c.driver);
        if (c.reset_stays) ModelForceBits(bench.Device, 0x4C00 + 4 * 3, 0x40, 0x40);
        const VEK_ADAPTER_HANDLE function = bench.OpenVirtual(3, c.flags);
        const TRACE_RECORDER trace(VEK_TRACE_START);
        for (int start = 0; start < 2; ++start) ASSERT_EQ(VekStartAdapter(function), VEK_SUCCESS);
        EXPECT_EQ(trace.Count("Adapter is already started"), 1u);
        EXPECT_EQ(VekGetDebugPrintMask(), VEK_TRACE_START);
        EXPECT_EQ(LorvexModelTakeMessages(bench.Device).size(), c.requests);
        EXPECT_EQ(_VekLorvexHw(function)->mac.addr[2], c.third_byte);
        LorvexEnableUnits(function);
        ExpectDelivered(function, function);
    }
}

TEST(LorvexVirtual, QueuesAndLinkAnswerAsThoseOfAFunction) {
    VIRTUAL_BENCH bench;
    const VEK_ADAPTER_HANDLE function = bench.OpenVirtual(1, 0);
    EXPECT_EQ(VekSetTxDescriptorType(function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekGetTxDescriptorType(function), 1u);
    EXPECT_EQ(VekSetCurrentTxQueue(function, 1), VEK_INVALID_PARAMETER);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_NE(VekSetCurrentTxQueue(function, 0), VEK_SUCCESS);
    EXPECT_FALSE(VekIsQueueEnabled(function, 0, 1));
    EXPECT_EQ(VekSetCurrentTxQueue(function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetCurrentRxQueue(function, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetCurrentRxQueue(function, 0), VEK_INVALID_HANDLE);
    LorvexEnableUnits(function);
    ExpectDelivered(function, function);
    EXPECT_EQ(VekFreeReceiveResources(function), VEK_SUCCESS);
    EXPECT_EQ(VekAllocateReceiveResources(function, 16, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetReceiveUnit(function, 1), VEK_SUCCESS);
    EXPECT_EQ(VekSetCurrentRxQueue(function, 0), VEK_SUCCESS);
    ExpectDelivered(function, function, 20);

    VEK_LINK_STATE state = {};
    LorvexModelSetLink(bench.Device, 10'000);
    EXPECT_EQ(VekGetLinkState(function, &state), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(state.LinkEstablished, state.LinkSpeedDuplex, state.MediaType),
              std::tuple(1, 0x80u, 5u));
    (void)VekHasLinkStatusChanged(function);
    for (const uint32_t bit : {0x80, 0}) {
        ModelForceBits(bench.Device, 0x42A4, 0x80, bit);
        EXPECT_EQ(VekHasLinkStatusChanged(function), 1);
        EXPECT_EQ(VekHasLinkStatusChanged(function), 0);
    }
}

// The bench fails the test for any access to freed memory. Function 0 shares its queues with the
// port, and the port's release programs every transmit queue once more.
TEST(LorvexVirtual, EitherSideMayBeReleasedFirst) {
    for (const uint32_t index : {0, 1}) {
        SCOPED_TRACE(index);
        {
            VIRTUAL_BENCH bench;
            const VEK_ADAPTER_HANDLE function = bench.StartVirtual(index);
            const TEST_FRAME frame = FrameTo(function);
            bench.ReleaseFunctions();
            LorvexEnableUnits(bench.Handle);
            EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), index == 0 ? frame : TEST_FRAME{});
            ExpectDelivered(bench.Handle, bench.Handle);
        }
        VIRTUAL_BENCH bench;
        const VEK_ADAPTER_HANDLE function = bench.StartVirtual(index);
        bench.Close();
        ModelSetRegister(bench.Device, 0x4240, ModelRegister(bench.Device, 0x4240) | 1u << 15);
        (void)SendTestFrame(function, TestFrame(60));
        LorvexEnableUnits(function);
        EXPECT_EQ(SendTestFrame(function, TestFrame(60)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(function).empty(), index != 0);  // the switch is off
    }
}

TEST(LorvexVirtual, AFailedOpeningOrStartLeavesNothingBehind) {
    VIRTUAL_BENCH bench;
    FailEachStep(
        {.Event = MACHINE_ALLOCATION, .Stride = 37, .StrideFrom = 40}, [&](FAILING_STEP& step) {
            const LEFTOVER_CHECK check;
            VEK_ADAPTER_HANDLE function = nullptr;
            step.Arm();
            VEK_STATUS status =
                VekInitializeAdapter(&bench.Locations[1], nullptr, &function, kAllUses);
            if (status == VEK_SUCCESS) status = VekStartAdapter(function);
            const bool failed = step.Disarm();
            EXPECT_TRUE(failed || status == VEK_SUCCESS);
            // An adapter without the records of its rings opens, and has no resources.
            if (status == VEK_SUCCESS && _VekLorvexInterface(function)->TxRings != nullptr &&
                _VekLorvexInterface(function)->RxRings != nullptr) {
                LorvexEnableUnits(function);
                ExpectDelivered(function, function);
            }
            (void)VekReleaseAdapter(function);
            EXPECT_EQ(check.Leftovers(), "");
        });

    VEK_DEVICE_LOCATION before_the_first = bench.Locations[0];
    before_the_first.Slot -= 2 << 8;
    VEK_ADAPTER_HANDLE& function = bench.Functions.emplace_back();
    EXPECT_EQ(VekInitializeAdapter(&before_the_first, nullptr, &function, kAllUses),
              VEK_ADAPTER_INITIALIZATION_FAILED);
}

}  // namespace
