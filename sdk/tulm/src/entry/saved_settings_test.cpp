#include "entry/saved_settings.h"

#include <gtest/gtest.h>

#include "engine/engine_fixture.h"
#include "engine/stations.h"
#include "tulm/feature_entries.h"
#include "vek/link.h"

namespace {

constexpr uint8_t kTcpPacket = 6;

TEST_FRAME BuildTcpPacket(const ENGINE_BENCH& bench) {
    TULM_TXRX_PARAMETERS parameters = TestPackets(1);
    parameters.PacketFormat = TulmPacketFormat(kTcpPacket, TULM_PATTERN_INCREMENTING);
    TEST_FRAME packet(TULM_MAX_PACKET_SIZE);
    packet.resize(TulmBuildTestPacket(bench.Adapter, &parameters, kStationAddress, 0, nullptr,
                                      packet.data()));
    return packet;
}

using CALL = VEK_STATUS (*)(ENGINE_BENCH& bench, TULM_TXRX_PARAMETERS* parameters);

// On an adapter that inserts TCP checksums. Then the TCP packet that was built before is sent.
std::vector<TEST_FRAME> FramesOf(CALL call, bool described) {
    ENGINE_BENCH bench;
    std::vector<TEST_FRAME> frames;
    bench.ConnectStation([&](TEST_FRAME frame) {
        frames.push_back(frame);
        bench.Echo(frame);
    });
    TEST_FRAME packet = BuildTcpPacket(bench);
    packet[50] = packet[51] = 0;
    const VEK_ADAPTER_CONFIGURATION none{};
    if (!described) (void)VekSetAdapterConfiguration(bench.Handle, &none);
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TCP_CHECKSUM), VEK_SUCCESS);
    TULM_TXRX_PARAMETERS parameters = TestPackets(3);
    parameters.EnableOffloads = VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_IPV4_CHECKSUM;
    parameters.ConfirmEveryTransmit = true;
    EXPECT_EQ(call(bench, &parameters), VEK_SUCCESS);

    StartTraffic(bench.Handle);
    EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), VEK_CAPABILITY_TCP_CHECKSUM);
    EXPECT_EQ(SendTestFrame(bench.Handle, packet), VEK_SUCCESS);
    EXPECT_EQ(frames.back() == packet, !described);
    frames.pop_back();
    return frames;
}

TEST(SavedSettings, OffloadsTouchNoFrameWithoutHeadersAndStillFinishTheLastPacket) {
    const struct {
        const char* what;
        CALL call;
    } cases[] = {
        {"transmit",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS* p) {
             return TulmTestTransmit(b.Adapter, p, nullptr, kStationAddress, 0, nullptr, &b.Stop);
         }},
        {"exchange",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS* p) {
             return TulmTestTransmitAndReceive(b.Adapter, p, nullptr, b.Adapter->MacAddress, 0,
                                               nullptr, &b.Stop);
         }},
        {"lock step",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS* p) {
             return TulmTransmitAndReceiveLockStep(b.Adapter, p, b.Adapter->MacAddress, 0, nullptr,
                                                   &b.Stop);
         }},
        {"search for a responder",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS*) {
             uint8_t responder[6];
             return TulmFindResponder(b.Adapter, responder, nullptr, &b.Stop);
         }},
        {"plug",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS*) {
             const TULM_EXTERNAL_LOOPBACK_COUNTS counts = {0, 0, 0, 0, 3, 3};
             return TulmPerformDiagnosticTest(b.Adapter, nullptr, 0, TULM_TEST_EXTERNAL_LOOPBACK,
                                              &b.Stop, &counts, nullptr);
         }},
        {"several adapters",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS* p) {
             EXPECT_EQ(TulmAddMultiAdapterTxRx(b.Adapter, kStationAddress, 2), VEK_SUCCESS);
             return TulmTestMultipleAdapterTxRx(p, nullptr, 0, nullptr, &b.Stop);
         }},
        {"command",
         [](ENGINE_BENCH& b, TULM_TXRX_PARAMETERS*) {
             return TulmSendCommandPacket(b.Adapter, kStationAddress, TULM_COMMAND_STOP, nullptr,
                                          0);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const std::vector<TEST_FRAME> frames = FramesOf(c.call, true);
        EXPECT_NE(frames.size(), 0u);
        EXPECT_EQ(frames, FramesOf(c.call, false));
    }
}

TEST(SavedSettings, ATestLeavesNoOtherOffloadsThanItFound) {
    const struct {
        const char* family;
        uint32_t test;
        VEK_CAPABILITY_MASK found;
    } cases[] = {
        {"brenq", TULM_TEST_RX_CHECKSUM_OFFLOAD, VEK_CAPABILITY_TCP_CHECKSUM},
        {"brenq", TULM_TEST_VLAN, VEK_CAPABILITY_TCP_CHECKSUM},
        {"brenq", TULM_TEST_WAKE_UP_FILTERS, VEK_CAPABILITY_TCP_CHECKSUM},
        {"brenq", TULM_TEST_INTERRUPT, VEK_CAPABILITY_TCP_CHECKSUM},
        {"lorvex", TULM_TEST_RX_FILTERS, VEK_CAPABILITY_TCP_CHECKSUM},
        {"brenq", TULM_TEST_MAC_LOOPBACK, VEK_CAPABILITY_TCP_CHECKSUM},
        {"jorsk", TULM_TEST_SWITCH_LOOPBACK, VEK_CAPABILITY_TCP_CHECKSUM},
        {"jorsk", TULM_TEST_PUSH_MODE, VEK_CAPABILITY_TCP_CHECKSUM},
        {"lorvex", TULM_TEST_RSC, VEK_CAPABILITY_TCP_CHECKSUM},
        {"lorvex", TULM_TEST_BCN_RX_SHORT, VEK_CAPABILITY_TCP_CHECKSUM},
        {"lorvex", TULM_TEST_RX_QUEUES, 0},  // it uses RSS
        {"dovra device=0x4740", TULM_TEST_EEE, VEK_CAPABILITY_RX_CHECKSUM},
        {"dovra device=0x47C0", TULM_TEST_DMAC, VEK_CAPABILITY_RX_CHECKSUM},
        {"dovra device=0x46C0", TULM_TEST_TDR, VEK_CAPABILITY_RX_CHECKSUM},
        {"dovra device=0x4740", TULM_TEST_EXTERNAL_LOOPBACK, VEK_CAPABILITY_RSS},
    };
    const TULM_EXTERNAL_LOOPBACK_COUNTS counts = {100, 100, 100, 0, 0, 0};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.family) + " " + std::to_string(c.test));
        ENGINE_BENCH bench(c.family, 1, "", kTrafficFlags | VEK_INIT_VSI_LOOPBACK);
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, c.found), VEK_SUCCESS);
        EXPECT_EQ(TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, c.test, &bench.Stop, &counts,
                                            nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), c.found);
    }
}

TEST(SavedSettings, AFilterTestLeavesTheCallersFilters) {
    for (const char* family : {"lorvex", "dovra device=0x4740"}) {
        SCOPED_TRACE(family);
        ENGINE_BENCH bench(family);
        std::vector<VEK_FIVE_TUPLE_FILTER> tuples(
            VekGetFilterCapability(bench.Handle, VEK_FILTER_FIVE_TUPLE));
        VEK_FIVE_TUPLE_CONFIGURATION configuration{};
        configuration.Filters = tuples.data();
        tuples.at(0).DestinationPort = 4321;
        ASSERT_EQ(VekSetFiveTupleFilterConfiguration(bench.Handle, &configuration, 1), VEK_SUCCESS);
        EXPECT_EQ(TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, TULM_TEST_FIVE_TUPLE_FILTERS,
                                            &bench.Stop, nullptr, nullptr),
                  VEK_SUCCESS);
        tuples.assign(tuples.size(), {});
        ASSERT_EQ(VekGetFiveTupleFilterConfiguration(bench.Handle, &configuration), VEK_SUCCESS);
        EXPECT_EQ(+tuples[0].DestinationPort, 4321);
        EXPECT_EQ(+tuples[1].DestinationPort, 0);
    }
}

TEST(SavedSettings, TheLinkTestLeavesThePortItsFlowControl) {
    for (const char* family : {"dovra device=0x4140", "v12x"}) {
        SCOPED_TRACE(family);
        ENGINE_BENCH bench(family);
        VEK_LINK_STATE before{}, after{};
        EXPECT_TRUE(bench.HasLink());
        EXPECT_EQ(VekGetLinkState(bench.Handle, &before), VEK_SUCCESS);
        EXPECT_EQ(TulmTestLink(bench.Adapter, nullptr), VEK_SUCCESS);
        EXPECT_TRUE(bench.HasLink());
        EXPECT_EQ(VekGetLinkState(bench.Handle, &after), VEK_SUCCESS);
        EXPECT_EQ(after.LinkFlowControl, before.LinkFlowControl);
    }
}

TEST(SavedSettings, AReceiveQueueThatWasOffStaysOff) {
    for (const char* family : {"brenq", "lorvex"}) {
        SCOPED_TRACE(family);
        ENGINE_BENCH bench(family);
        for (const uint32_t queue : {1, 0})
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
        {
            const SAVED_DESCRIPTOR_TYPES types(bench.Adapter);
            ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 1), VEK_SUCCESS);
            ASSERT_EQ(VekDisableRxQueue(bench.Handle, 1), VEK_SUCCESS);
        }
        EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), 0u);
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 0, 0), 1);
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 1, 0), 0);
    }
}

TEST(SavedSettings, APortThatWasInALoopbackIsThereAgain) {
    const struct {
        const char* family;
        uint32_t test;
    } cases[] = {
        {"lorvex", TULM_TEST_VLAN},
        {"lorvex", TULM_TEST_BCN_RX_SHORT},
        {"lorvex", TULM_TEST_RSC},
        {"dovra device=0x46C0", TULM_TEST_VLAN},
        {"dovra device=0x46C0", TULM_TEST_BCN_RX_SHORT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.family) + " " + std::to_string(c.test));
        ENGINE_BENCH bench(c.family);
        VEK_LINK_SETTINGS settings{};
        EXPECT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        settings.LoopbackMode = TULM_LOOPBACK_MAC;
        (void)VekResetLink(bench.Handle, &settings, nullptr);
        EXPECT_EQ(TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, c.test, &bench.Stop, nullptr,
                                            nullptr),
                  VEK_SUCCESS);
        VEK_LINK_STATE state{};
        EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
        EXPECT_EQ(state.LoopbackMode, TULM_LOOPBACK_MAC);
    }
}

// Whichever speeds a loopback was asked for with, or the port has refused before.
TEST(SavedSettings, APortIsOnTheWireAgainAfterALoopbackWithSpeedsThatItLacks) {
    for (const char* family : {"lorvex", "lorvex device=0x7100", "brenq", "jorsk"}) {
        for (const uint32_t speeds : {0u, VEK_SPEED_100M_HALF}) {
            SCOPED_TRACE(std::string(family) + " " + std::to_string(speeds));
            ENGINE_BENCH bench(family);
            const auto expect_wire = [&] {
                VEK_LINK_STATE state{};
                EXPECT_TRUE(bench.HasLink());
                EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
                EXPECT_EQ(state.LoopbackMode, TULM_LOOPBACK_NONE);
            };
            VEK_LINK_SETTINGS settings{};
            settings.Size = sizeof settings;
            settings.AutoNegEnabled = 1;
            settings.AutoNegAdvertisedSpeedDuplex = speeds;
            settings.LoopbackMode = bench.Adapter->DefaultLoopbackMode;
            TULM_TXRX_PARAMETERS parameters = TestPackets(20);
            EXPECT_EQ(TulmTestLoopback(bench.Adapter, &parameters, &settings, 0, nullptr, nullptr),
                      VEK_SUCCESS);
            expect_wire();

            settings.LoopbackMode = TULM_LOOPBACK_NONE;
            if (VekResetLink(bench.Handle, &settings, nullptr) != VEK_INVALID_PARAMETER) continue;
            EXPECT_EQ(TulmTestVlan(bench.Adapter, nullptr, nullptr), VEK_SUCCESS);
            expect_wire();
        }
    }
}

}  // namespace
