// The tests of filters and virtual functions, and the family's part in the generic ones.
#include "module5/diagnostics/brenq_filter_tests.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/kit/inspect.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_adapter.h"
#include "module5/diagnostics/brenq_diagnostics_fixture.h"
#include "module5/diagnostics/brenq_virtual_tests.h"
#include "module5/link/brenq_loopback.h"
#include "testing/trace_fixture.h"
#include "tulm/feature_entries.h"
#include "tulm/tests.h"

namespace {

using DEVICE = MACHINE_DEVICE*;

BRENQ_MODEL_VSI& MainVsi(DEVICE device) { return BrenqModelSwitch(device).Vsis.front(); }

// The firmware takes the port VLAN `from` for `to`.
void MistakePortVlan(DEVICE device, uint8_t from, uint8_t to) {
    BrenqModelSwitches(device).Intercept = [=](BRENQ_MODEL_COMMAND& command) {
        const uint16_t opcode = command.Request.Opcode();
        if (opcode == 0x0211 && command.Data[8] == from) command.Data[8] = to;
        return false;
    };
}

TEST(BrenqFilterTests, EachDefectIsFoundAndLeavesNoFilterOrLoopback) {
    const struct {
        uint32_t test;
        void (*defect)(DEVICE);
        VEK_STATUS status;
        const char* text;
    } cases[] = {
        {TULM_TEST_WAKE_UP_FILTERS, [](DEVICE d) { ModelForceBits(d, 0x6B600, 2, 0); },
         TULM_WAKE_UP_NOT_DETECTED, "filter check fail for MAG / MC / BC.\n"},
        {TULM_TEST_WAKE_UP_FILTERS, [](DEVICE d) { BrenqModelLoseEveryFrame(d, 1); },
         TULM_PACKET_NOT_RECEIVED, "TulmTestWakeUpFilters: Packet was not received.\n"},
        {TULM_TEST_PORT_VLAN, [](DEVICE d) { MistakePortVlan(d, 3, 4); }, TULM_PACKET_NOT_RECEIVED,
         "Error in VLAN Filtering.  Packet not received.\n"},
        {TULM_TEST_PORT_VLAN, [](DEVICE d) { MistakePortVlan(d, 3, 0); },
         TULM_VLAN_VALIDATION_FAILED, "VLAN tag is incorrect.\n"},
        {TULM_TEST_PORT_VLAN, [](DEVICE d) { MistakePortVlan(d, 51, 50); }, TULM_UNEXPECTED_PACKET,
         "Received packet that shouldn't be received.\n"},
        {TULM_TEST_RX_FILTERS, [](DEVICE d) { BrenqModelLoseEveryFrame(d, 1); },
         TULM_PACKET_NOT_RECEIVED,
         "_TulmGenericTestRxFilters: Error: Sent 7 packets but only received 0 packets\n"},
        {TULM_TEST_IOV, [](DEVICE) {}, TULM_IOV_TEST_FAILED,
         "PF failed to receive message from VF"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        ENGINE_BENCH bench;
        const size_t filters = MainVsi(bench.Device).AddressFilters.size();
        c.defect(bench.Device);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(
            TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, c.test, nullptr, nullptr, nullptr),
            c.status);
        EXPECT_TRUE(trace.Has(c.text));
        EXPECT_EQ(MainVsi(bench.Device).AddressFilters.size(), filters);
        EXPECT_EQ(BrenqModelSwitch(bench.Device).Vsis.size(), 1u);
        uint32_t mode = 0;
        EXPECT_EQ(_VekBrenqGetLoopbackMode(bench.Handle, &mode), VEK_SUCCESS);
        EXPECT_EQ(mode, TULM_LOOPBACK_NONE);
    }
}

TEST(BrenqFilterTests, APortThatFiltersVlansPassesTheFilterTestsAndStillFiltersThem) {
    for (const uint32_t test : {TULM_TEST_PORT_VLAN, TULM_TEST_VLAN, TULM_TEST_QUVIX}) {
        SCOPED_TRACE(test);
        ENGINE_BENCH bench;
        EXPECT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
        const size_t filters = MainVsi(bench.Device).AddressFilters.size();
        bench.StopWhen([&] { return bench.Adapter->Statistics.PacketsSent >= 60; });
        EXPECT_EQ(TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, test, &bench.Stop, nullptr,
                                            nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(MainVsi(bench.Device).AddressFilters.size(), filters);
        EXPECT_EQ(VekIsVlanEnabled(bench.Handle, 1), 1);
    }
}

TEST(BrenqFilterTests, AfterTheWakeUpTestNoMagicPacketWakesTheComputer) {
    constexpr uint32_t WAKE_FILTERS = 0x6B400;
    BRENQ_DIAGNOSTICS_BENCH bench;
    const uint32_t found = ModelRegister(bench.Device, WAKE_FILTERS);
    EXPECT_EQ(TulmRunWakeUpFilterTest(bench.Adapter, &bench.Stop), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, WAKE_FILTERS), found);
    uint32_t reasons = 0;
    EXPECT_EQ(VekGetWakeUpStatus(bench.Handle, &reasons), VEK_SUCCESS);
    EXPECT_EQ(reasons, 0u);
}

TEST(BrenqFilterTests, TheMailboxTestComparesWhatThePortReceives) {
    for (const uint8_t last : {88, 89}) {
        ENGINE_BENCH bench;
        const uint8_t message[] = {1, 2, 3, 5, 8, 13, 21, 34, 55, last};
        BRENQ_MODEL_DESCRIPTOR event;
        event.Put(8, 4, 1);
        ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, event, message));
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(TulmTestIov(bench.Adapter, &bench.Stop), TULM_IOV_TEST_FAILED);
        EXPECT_TRUE(trace.Has(last == 89 ? "VF failed to receive message from PF"
                                         : "Incorrect message received from VF"));
    }
}

TEST(BrenqFilterTests, EightPacketsGoFromOneVirtualFunctionToAnother) {
    const struct {
        uint32_t lost, earlier_frames;
        VEK_STATUS status;
    } cases[] = {
        {0, 0, VEK_SUCCESS},
        {1, 0, TULM_PACKET_NOT_RECEIVED},
        {8, 0, TULM_IOV_TEST_FAILED},
        {0, 2, TULM_IOV_TEST_FAILED},
    };
    constexpr uint8_t kAddress[] = {0xAB, 0xCD, 0xEF, 0xAB, 0xCD, 0xEF};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 2), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 3), VEK_SUCCESS);
        // The test gives its functions no address, so somebody else must steer its packets.
        BRENQ_MODEL_ADDRESS_FILTER filter = {{}, 0, 0x0D, 3};
        std::memcpy(filter.Address, kAddress, sizeof kAddress);
        MainVsi(bench.Device).AddressFilters.push_back(filter);
        for (uint32_t i = 0; i < c.earlier_frames; ++i) bench.Inject(FrameTo(kAddress));
        BrenqModelLoseEveryFrame(bench.Device, c.lost);
        EXPECT_EQ(_TulmBrenqTestVfToVfCommunication(bench.Adapter, &bench.Stop), c.status);
        EXPECT_EQ(_VekBrenqInterface(bench.Handle)->FirstVf, nullptr);
    }
}

TEST(BrenqFilterTests, QuvixFiltersSteerByAddressAndDoNotOutlastAFailedSetUp) {
    ENGINE_BENCH bench;
    const auto& filters = MainVsi(bench.Device).AddressFilters;
    const size_t before = filters.size();
    uint32_t addresses = 0;
    const auto set_up = [&](bool enable) {
        return TulmSetupQuvixForTest(bench.Adapter, &addresses, nullptr, nullptr, nullptr, enable);
    };
    ASSERT_EQ(set_up(true), VEK_SUCCESS);
    uint8_t last[6];
    std::memcpy(last, bench.Adapter->MacAddress, sizeof last);
    last[2] += 9;
    bench.Inject(FrameTo(last));
    uint32_t waiting = 0;
    EXPECT_EQ(VekGetReceiveResourceCountOnQueue(bench.Handle, 9, &waiting), VEK_SUCCESS);
    EXPECT_EQ(waiting, 1u);

    addresses = 11;
    EXPECT_EQ(set_up(false), TULM_HARDWARE_CONFIGURATION_FAILED);
    addresses = 10;
    EXPECT_EQ(set_up(false), VEK_SUCCESS);
    EXPECT_EQ(filters.size(), before);

    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(set_up(true), TULM_HARDWARE_CONFIGURATION_FAILED);
    EXPECT_EQ(filters.size(), before);
}

TEST(BrenqFilterTests, TheTunnelFilterIsAddedOnceAndRemovedTwice) {
    ENGINE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters{};
    ASSERT_EQ(TulmConfigureFiltersForTunneledPackets(bench.Adapter, 5, &parameters), VEK_SUCCESS);
    std::vector<uint8_t> element(64);
    std::fill_n(&element[6], 6, 0xFF);
    element[30] = 0x8A;
    element[40] = 1;
    EXPECT_EQ(MainVsi(bench.Device).CloudFilters, std::vector(1, element));

    BrenqModelAnswer(bench.Device, 0x025D, BRENQ_MODEL_BUSY, 1);
    EXPECT_EQ(TulmConfigureFiltersForTunneledPacketsEx(bench.Adapter, 5, &parameters),
              TULM_HARDWARE_CONFIGURATION_FAILED);
    EXPECT_TRUE(MainVsi(bench.Device).CloudFilters.empty());
}

TEST(BrenqFilterTests, TheSctpCheckJudgesTypeErrorBitsAndCrc) {
    constexpr uint64_t kSctp = uint64_t{0x43} << 30 | 3, kTcp = uint64_t{26} << 30 | 3;
    const struct {
        uint64_t status;
        bool inserting, damaged;
        uint32_t crc;
        bool passes;
    } cases[] = {
        {kSctp, true, false, 0x01020304, true},
        {kSctp, true, false, 0x04030201, false},
        {kSctp | 1 << 24, true, true, 0x01020304, false},
        {kTcp, true, false, 0x01020304, false},
        {kSctp - 2, false, false, 0, false},
        {kSctp, false, false, 0, true},
        {kSctp, false, true, 0, false},
        {kSctp | 1 << 22, false, true, 0, true},
        {kSctp | 1 << 23, false, false, 0, false},
    };
    ENGINE_BENCH bench;
    uint8_t frame[46] = {};
    std::memcpy(frame + 42, "\1\2\3\4", 4);
    for (const auto& c : cases) {
        bench.Handle->EnabledOffloads = c.inserting ? VEK_CAPABILITY_SCTP_TX_CRC : 0;
        const uint32_t descriptor[] = {0, 0, uint32_t(c.status), uint32_t(c.status >> 32)};
        EXPECT_EQ(_TulmBrenqCheckSctpCrcOffload(bench.Adapter, descriptor, c.crc, frame, c.damaged),
                  c.passes ? VEK_SUCCESS : TULM_PACKET_VALIDATION_FAILED)
            << &c - cases;
    }
}

}  // namespace
