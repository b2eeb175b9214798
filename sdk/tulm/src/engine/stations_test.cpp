#include "engine/stations.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/parts/frame.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"
#include "vek/link.h"

namespace {

constexpr uint8_t kBroadcast[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

TEST_FRAME From(const uint8_t* source, TEST_FRAME frame) {
    std::copy_n(source, 6, frame.begin() + 6);
    return frame;
}

TEST(Sender, PassesWhenMoreThanAQuarterComesBackAndPacesItsSecondAttempt) {
    const struct {
        uint32_t silent_probes, first, second;  // echoes in each attempt of 100 packets
        VEK_STATUS status;
        uint32_t sent;
    } cases[] = {
        {0, 26, 0, VEK_SUCCESS, 100},
        {90, 25, 26, VEK_SUCCESS, 200},  // found after the restart
        {0, 25, 25, TULM_TOO_MANY_MISSING_PACKETS, 200},
        {360, 0, 0, TULM_RESPONDER_NOT_FOUND, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        uint32_t probes = 0, sent = 0;
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            bench.Inject(FrameTo(bench.Adapter->MacAddress));  // no test packet, so no echo
            if (frame[0] == 0xFF) return probes++ < c.silent_probes ? void() : bench.Echo(frame);
            EXPECT_EQ(frame[5], kStationAddress[5]);
            if (sent % 100 < (sent < 100 ? c.first : c.second)) bench.Echo(frame);
            ++sent;
        });
        EXPECT_EQ(TulmTestSender(bench.Adapter, 100, nullptr, 0, nullptr, &bench.Stop), c.status);
        EXPECT_EQ(sent, c.sent);
        EXPECT_EQ(probes, std::min(c.silent_probes + 1, 360u));
    }
}

TEST(Sender, CountsTheEchoesOfItsOwnRunAlsoWhenTheyComeLater) {
    ENGINE_BENCH bench;
    bool echoes = true;
    std::vector<TEST_FRAME> on_the_way;
    bench.ConnectStation([&](const TEST_FRAME& frame) {
        if (echoes || frame[0] == 0xFF) on_the_way.push_back(frame);
    });
    bench.OnProgress([&] {
        for (const TEST_FRAME& frame : std::exchange(on_the_way, {})) bench.Echo(frame);
        // Too late to keep the test from its result.
        if (bench.Counts() == (echoes ? "10 10 0 0" : "10 0 0 0")) bench.Stop = TULM_STOP;
    });
    const auto send = [&] {
        return TulmTestSender(bench.Adapter, 10, nullptr, 0, nullptr, &bench.Stop);
    };
    EXPECT_EQ(send(), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "10 10 0 0");
    TULM_TXRX_PARAMETERS parameters = TestPackets(1);
    TEST_FRAME old(100);
    TulmBuildTestPacket(bench.Adapter, &parameters, nullptr, 0, nullptr, old.data());
    for (int i = 0; i < 20; ++i) bench.Echo(old);
    echoes = false;
    EXPECT_EQ(send(), TULM_TOO_MANY_MISSING_PACKETS);
    EXPECT_EQ(bench.Counts(), "10 0 0 0");
}

// What the responder sends when these frames, and then a stop command, arrive one by one.
std::vector<TEST_FRAME> Answers(ENGINE_BENCH& bench, std::vector<TEST_FRAME> frames,
                                TULM_TXRX_PARAMETERS parameters = {}) {
    std::vector<TEST_FRAME> answers;
    bench.ConnectStation([&](const TEST_FRAME& frame) { answers.push_back(frame); });
    frames.push_back(CommandFrame(kBroadcast, TULM_COMMAND_STOP));
    size_t next = 0;
    bench.OnProgress([&] {
        if (next < frames.size()) bench.Inject(frames[next++]);
    });
    EXPECT_EQ(_TulmGenericTestResponder(bench.Adapter, &parameters, nullptr, &bench.Stop),
              VEK_SUCCESS);
    EXPECT_EQ(std::exchange(bench.Stop, 0), TULM_STOP);
    return answers;
}

TEST(Responder, EchoesFramesAndObeysCommands) {
    ENGINE_BENCH bench;
    const uint8_t* own = bench.Adapter->MacAddress;
    const auto answer = [&](uint32_t command, uint64_t data) {
        return From(own, CommandFrame(kStationAddress, command, data));
    };
    EXPECT_EQ(Answers(bench, {FrameTo(own), CommandFrame(own, 4), CommandFrame(own, 1),
                              CommandFrame(own, 6), CommandFrame(own, 9, 5)}),
              (std::vector{From(own, FrameTo(kStationAddress)), answer(6, 0), answer(9, 5)}));
    EXPECT_EQ(bench.Counts(), "1 1 0 0");

    bench.Adapter->Functions.GetIeeeStatistics = [](auto*, TULM_IEEE_STATISTICS* statistics) {
        statistics->GoodPacketsReceived = 8;
        return VEK_SUCCESS;
    };
    TULM_TXRX_PARAMETERS parameters{};
    parameters.SmartEchoDisabled = true;
    EXPECT_EQ(Answers(bench, {CommandFrame(own, 6), FrameTo(own)}, parameters),
              (std::vector{answer(6, 7), FrameTo(own)}));

    parameters.AddFabricTag = true;
    const TEST_FRAME tagged = Answers(bench, {FrameTo(own)}, parameters).at(0);
    EXPECT_EQ(TEST_FRAME(tagged.begin() + 8, tagged.end()), FrameTo(own));
}

TEST(Responder, AnswersOnAFamilyThatHandsOutNoDescriptors) {
    ENGINE_BENCH bench("moxel");
    EXPECT_EQ(Answers(bench, {FrameTo(bench.Adapter->MacAddress)}).size(), 1u);
}

TEST(Responder, EchoesRandomFramesAndNeverTakesOneForTheCommandBeforeIt) {
    ENGINE_BENCH bench;
    const TEST_FRAME clear = CommandFrame(kBroadcast, TULM_COMMAND_CLEAR_STATISTICS);
    std::vector<TEST_FRAME> frames = {clear};
    for (uint32_t size = 14; size < 100; ++size) frames.push_back(TestFrame(size, size));
    frames.push_back(clear);  // the echoes before it are no less good
    EXPECT_EQ(Answers(bench, frames).size(), frames.size() - 2);
}

TEST(ResponderThreads, AnswersTheNetworkTestOfAnotherStation) {
    ENGINE_BENCH bench("brenq", 2);
    MachineConnect(bench.Devices[0], bench.Devices[1]);
    TULM_STOP_WORD responder_stop = 0;
    std::thread station([&] {
        TULM_TXRX_PARAMETERS parameters{};
        EXPECT_EQ(TulmTestResponder(bench.Adapters[1], &parameters, nullptr, &responder_stop),
                  VEK_SUCCESS);
    });
    EXPECT_EQ(TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, TULM_TEST_NETWORK, &bench.Stop,
                                        nullptr, nullptr),
              VEK_SUCCESS);
    responder_stop = TULM_STOP;
    MachineAway(true);
    station.join();
    MachineAway(false);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, 5000u);
    EXPECT_EQ(bench.Adapter->Statistics.VerificationErrors, 0u);
}

TEST(DualAdapter, EachLegOfTheWayIsChecked) {
    const struct {
        int spoiler;  // the adapter whose third frame is hit
        bool damage;
        VEK_STATUS status;
        const char *sender, *responder;
    } cases[] = {
        {-1, false, VEK_SUCCESS, "5 5 5 0", "5 5 0 0"},
        {0, false, TULM_PACKET_NOT_RECEIVED, "3 2 2 0", "2 2 0 0"},
        {1, false, TULM_PACKET_NOT_RECEIVED, "3 2 2 0", "3 3 0 0"},
        {0, true, TULM_PACKET_VALIDATION_FAILED, "3 3 2 1", "3 3 0 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench("brenq", 2);
        MachineConnect(bench.Devices[0], bench.Devices[1]);
        if (c.damage) {
            MachineCorruptFrame(bench.Devices[c.spoiler], 3, 70, true);
        } else if (c.spoiler >= 0) {
            MachineDropFrame(bench.Devices[c.spoiler], 3);
        }
        const TEST_FRAME frame = FrameTo(bench.Adapter->MacAddress);
        bench.Inject(From(bench.Adapters[1]->MacAddress, frame));  // left by an earlier test
        bench.OnProgress([&] {
            if (c.status == VEK_SUCCESS) bench.Inject(From(kForeignAddress, frame));
        });
        TULM_TXRX_PARAMETERS parameters = TestPackets(5);
        parameters.RestrictToExpectedSource = true;
        EXPECT_EQ(TulmTestDualAdapterSenderResponder(bench.Adapters[0], bench.Adapters[1],
                                                     &parameters, nullptr, 0, nullptr, nullptr),
                  c.status);
        EXPECT_EQ(bench.Counts(0), c.sender);
        EXPECT_EQ(bench.Counts(1), c.responder);
    }
}

TEST(PeerTest, RetriesAMissingPacketButNotADamagedOne) {
    const struct CASE {
        uint32_t speeds, dropped, damaged;
        VEK_STATUS status;
        size_t runs;
    } cases[] = {
        {VEK_SPEED_10M, 9, 0, VEK_SUCCESS, 2},
        {VEK_SPEED_10M | VEK_SPEED_100M, 0, 509, TULM_PACKET_VALIDATION_FAILED, 2},
        {VEK_SPEED_1G, 0, 0, TULM_NO_COMMON_SPEED, 0},
    };
    static const CASE* current;
    for (const CASE& c : cases) {
        SCOPED_TRACE(&c - cases);
        current = &c;
        ENGINE_BENCH bench("k20x", 2);
        MachineConnect(bench.Devices[0], bench.Devices[1]);
        bench.Handle->Table.GetLinkCapabilities = [](auto, uint32_t* speeds) {
            return *speeds = current->speeds, VEK_SUCCESS;
        };
        MachineDropFrame(bench.Device, c.dropped);
        MachineCorruptFrame(bench.Device, c.damaged, 70, true);
        TULM_TXRX_PARAMETERS parameters = TestPackets(0);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(_TulmGenericTestPeerSenderResponder(bench.Adapters[0], bench.Adapters[1],
                                                      &parameters, &bench.Stop),
                  c.status);
        EXPECT_EQ(trace.Count("Calling TulmTestDualAdapterSenderResponder"), c.runs);
    }
}

TEST(PeerTest, LeavesEachPortItsFlowControl) {
    ENGINE_BENCH bench("brenq", 2);
    MachineConnect(bench.Devices[0], bench.Devices[1]);
    constexpr uint32_t kOwn[] = {VEK_FLOW_CONTROL_BOTH, VEK_FLOW_CONTROL_NONE};
    VEK_LINK_SETTINGS settings{};
    for (const uint32_t i : {0, 1}) {
        ASSERT_EQ(VekGetLinkSettings(bench.Adapters[i]->VekHandle, &settings), VEK_SUCCESS);
        settings.AutoNegAdvertisedFlowControl = kOwn[i];
        ASSERT_EQ(VekResetLink(bench.Adapters[i]->VekHandle, &settings, nullptr), VEK_SUCCESS);
    }
    EXPECT_TRUE(
        _TulmLinkBothAdaptersAtSpeed(bench.Adapters[0], bench.Adapters[1], &settings, &bench.Stop));
    for (const uint32_t i : {0, 1}) {
        ASSERT_EQ(VekGetLinkSettings(bench.Adapters[i]->VekHandle, &settings), VEK_SUCCESS);
        EXPECT_EQ(settings.AutoNegAdvertisedFlowControl, kOwn[i]);
    }
}

TEST(CommandedTransmit, SendsWhatWasAskedForWithTheStopCommandLast) {
    for (const uint32_t asked : {4, 0}) {
        ENGINE_BENCH bench;
        std::vector<TEST_FRAME> frames;
        bench.ConnectStation([&](const TEST_FRAME& frame) { frames.push_back(frame); });
        bench.OnProgress([&] {
            if (bench.Stop != 4) return;
            bench.Inject(TestFrame(60));
            bench.Inject(CommandFrame(kBroadcast, TULM_COMMAND_TRANSMIT, asked));
        });
        EXPECT_EQ(TulmTestCommandedTransmit(bench.Adapter, VEK_SPEED_40G, &bench.Stop),
                  VEK_SUCCESS);
        ASSERT_EQ(frames.size(), std::max(asked, 1u));
        EXPECT_EQ(frames.back(),
                  From(bench.Adapter->MacAddress, CommandFrame(kBroadcast, TULM_COMMAND_STOP)));
        EXPECT_EQ(bench.Stop, TULM_STOP);

        frames.clear();
        BrenqModelPlugCable(bench.Device, false);
        EXPECT_EQ(TulmTestCommandedTransmit(bench.Adapter, VEK_SPEED_40G, &bench.Stop),
                  VEK_NO_LINK);
        EXPECT_TRUE(frames.empty());
    }
}

TEST(CommandedReceive, CountsUpToTheStopCommandOrItsTarget) {
    for (const uint32_t arriving : {3, 12}) {
        ENGINE_BENCH bench;
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            EXPECT_EQ(frame, From(bench.Adapter->MacAddress,
                                  CommandFrame(kBroadcast, TULM_COMMAND_TRANSMIT, 9)));
            for (uint32_t i = 0; i < arriving; ++i) bench.Inject(TestFrame(20));
            bench.Inject(CommandFrame(kBroadcast, TULM_COMMAND_STOP));
        });
        TULM_IEEE_STATISTICS summary{};
        EXPECT_EQ(TulmTestCommandedReceive(bench.Adapter, VEK_SPEED_40G, 9, &bench.Stop, &summary),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Adapter->Statistics.PacketsReceived, std::min(arriving + 1, 9u));
        EXPECT_EQ(summary.PacketsExpected, 9u);
        EXPECT_EQ(summary.GoodPacketsReceived, std::min(arriving + 1, 9u));
    }
}

TEST(CommandFrame, HoldsSeventyBytesOfData) {
    ENGINE_BENCH bench;
    const TEST_FRAME data(71, 0xEE);
    EXPECT_EQ(TulmSendCommandPacket(bench.Adapter, kBroadcast, 9, data.data(), 71),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(TulmSendCommandPacket(bench.Adapter, kBroadcast, 9, data.data(), 70), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle).at(99), 0xEE);
}

TEST(MultiAdapter, SixteenAdaptersTakeTurnsInPairs) {
    ENGINE_BENCH bench("brenq queues=2", 16);
    for (uint32_t i = 0; i < 16; ++i) {
        MachineConnect(bench.Devices[i], bench.Devices[i ^ 1]);
        const uint32_t role = i == 14 ? 2 : i == 15 ? 3 : 1;
        ASSERT_EQ(
            TulmAddMultiAdapterTxRx(bench.Adapters[i], bench.Adapters[i ^ 1]->MacAddress, role),
            VEK_SUCCESS);
    }
    MachineDropFrame(bench.Devices[2], 3);
    MachineCorruptFrame(bench.Devices[4], 3, 70, true);
    MachineCorruptFrame(bench.Devices[6], 3, 5, true);
    bench.Inject(FrameTo(bench.Adapter->MacAddress));  // left by an earlier test
    TULM_TXRX_PARAMETERS parameters = TestPackets(10);
    parameters.PacketFormat = TulmPacketFormat(6, TULM_PATTERN_INCREMENTING);
    EXPECT_EQ(TulmTestMultipleAdapterTxRx(&parameters, nullptr, 0, nullptr, &bench.Stop),
              VEK_SUCCESS);
    const std::pair<uint32_t, const char*> expected[] = {
        {0, "10 9 9 0"}, {1, "9 9 9 0"},  {3, "9 8 8 0"},  {5, "9 8 8 1"},
        {7, "9 8 8 0"},  {14, "9 0 0 0"}, {15, "0 9 9 0"},
    };
    for (const auto& [adapter, counts] : expected)
        EXPECT_EQ(bench.Counts(adapter), counts) << adapter;
    EXPECT_EQ(bench.Adapters[7]->Statistics.BadPackets, 1u);
}

TEST(MultiAdapter, TheLockStepServesTheRowsThatTakePart) {
    ENGINE_BENCH bench("brenq queues=2", 3);
    TULM_TXRX_PARAMETERS parameters = TestPackets(4);
    const auto run = [&] {
        return TulmTestMultipleAdapterExternalLoopback(&parameters, 1000, &bench.Stop);
    };
    EXPECT_EQ(run(), VEK_INVALID_PARAMETER);
    for (uint32_t i = 0; i < 3; ++i) {
        MachineConnect(bench.Devices[i], bench.Devices[i]);
        ASSERT_EQ(TulmAddMultiAdapterTxRx(bench.Adapters[i], bench.Adapters[i]->MacAddress, i),
                  VEK_SUCCESS);
        EXPECT_EQ(run(), VEK_NOT_IMPLEMENTED);
        bench.Adapters[i]->Functions.SetupExternalLoopback = [](auto...) { return VEK_SUCCESS; };
        if (i == 0) {
            EXPECT_EQ(run(), VEK_INVALID_PARAMETER);
        }
    }
    MachineDropFrame(bench.Devices[2], 2);
    MachineInjectFrame(bench.Devices[1], MachineWithCheckSequence(TestFrame(100)));  // left over
    EXPECT_EQ(run(), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(0) + ", " + bench.Counts(1) + ", " + bench.Counts(2),
              "0 0 0 0, 4 4 4 0, 3 2 2 0");

    for (const uint32_t i : {1, 2})
        ASSERT_EQ(TulmClearAdapterStatistics(bench.Adapters[i]), VEK_SUCCESS);
    MachineCorruptFrame(bench.Devices[1], 2, 70, true);
    EXPECT_EQ(run(), TULM_PACKET_VALIDATION_FAILED);
    EXPECT_EQ(bench.Counts(1) + ", " + bench.Counts(2), "4 3 3 1, 3 3 3 0");
    BrenqModelPlugCable(bench.Devices[2], false);
    EXPECT_EQ(run(), VEK_NO_LINK);
    EXPECT_EQ(TulmGetMultiAdapterTxRxList()[2].NoLink, 1u);
}

}  // namespace
