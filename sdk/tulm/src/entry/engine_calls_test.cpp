// What entry points ask of the packet engine, and what they make of its answers.
#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "engine/engine.h"
#include "engine/engine_fixture.h"
#include "entry/test_frame.h"
#include "testing/trace_fixture.h"
#include "tulm/feature_entries.h"

namespace {

constexpr uint32_t kDefaultSpeeds = 0x280;

std::string Repeated(const std::string& text, int count) {
    return count == 0 ? "" : text + Repeated(text, count - 1);
}

struct WATCHED_ENGINE;
WATCHED_ENGINE* watched_engine;

// Notes resets, link resets and stops in Calls. The link stays as it is, whatever is asked for.
struct WATCHED_ENGINE : ENGINE_BENCH {
    explicit WATCHED_ENGINE(const std::string& more = "")
        : ENGINE_BENCH("brenq queues=2", 1, more) {
        watched_engine = this;
        Real = Handle->Table;
        Handle->Table.ResetAdapter = [](auto handle) {
            const std::string calls = watched_engine->Calls;
            const VEK_STATUS status = watched_engine->Real.ResetAdapter(handle);
            watched_engine->Calls = calls + "reset ";
            return status;
        };
        Handle->Table.StopAdapter = [](auto handle) {
            watched_engine->Calls += "stop ";
            return watched_engine->Real.StopAdapter(handle);
        };
        Handle->Table.ResetLink = [](auto, VEK_LINK_SETTINGS* settings, auto) {
            watched_engine->Settings.push_back(*settings);
            return VEK_SUCCESS;
        };
        Adapter->Functions.GetDefaultLinkSettings = [](auto, VEK_LINK_SETTINGS* settings) {
            settings->AutoNegEnabled = 1;
            settings->AutoNegAdvertisedSpeedDuplex = kDefaultSpeeds;
            return VEK_SUCCESS;
        };
    }
    ~WATCHED_ENGINE() { Handle->Table = Real; }

    // A responder that loses the first `lost` packets meant for it. With the first that it echoes,
    // the exchange has sent all that it wanted.
    void Respond(uint32_t lost) {
        ConnectStation([this, lost](const TEST_FRAME& frame) mutable {
            const bool probe = frame[0] == 0xFF;
            Calls += probe ? "search " : "exchange ";
            Times.push_back(MachineTime());
            if (!probe && lost != 0) return void(--lost);
            if (!probe) Adapter->AllPacketsSent += 100'000;
            Echo(frame);
        });
    }

    VEK_ADAPTER_FUNCTION_TABLE Real;
    std::string Calls;
    std::vector<VEK_LINK_SETTINGS> Settings;
    std::vector<uint64_t> Times;
    const TRACE_RECORDER Trace{VEK_TRACE_DIAGNOSTICS};
};

TEST(NetworkTest, StartsOverOnlyAfterAMissingPacketAndAtMostFiveTimes) {
    const struct {
        uint32_t lost;
        bool retry;
        int restarts;
        VEK_STATUS status;
    } cases[] = {
        {1, false, 0, TULM_PACKET_NOT_RECEIVED},
        {1, true, 1, VEK_SUCCESS},
        {9, true, 5, TULM_PACKET_NOT_RECEIVED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WATCHED_ENGINE watched;
        watched.Respond(c.lost);
        EXPECT_EQ(TulmRunNetworkTest(watched.Adapter, nullptr, 0, c.retry, &watched.Stop),
                  c.status);
        EXPECT_EQ(watched.Calls,
                  "reset search " + Repeated("exchange reset ", c.restarts) + "exchange stop ");
        EXPECT_EQ(watched.Trace.Count("PacketsToSend: 20000\n"), c.restarts + 1u);
        if (c.restarts != 5) continue;
        const auto& at = watched.Times;
        EXPECT_NEAR((at[6] - at[5]) - (at[5] - at[4]), 3'000'000, 10'000);
    }

    WATCHED_ENGINE watched;
    watched.Respond(0);
    MachineCorruptFrame(watched.Device, 2, 70, true);
    EXPECT_EQ(TulmRunNetworkTest(watched.Adapter, nullptr, 0, true, &watched.Stop),
              TULM_PACKET_VALIDATION_FAILED);
    EXPECT_EQ(watched.Calls, "reset search exchange stop ");
}

TEST(NetworkTest, SearchesThreeTimesAtTheSpeedsOfItsCaller) {
    WATCHED_ENGINE watched;
    MachineDisconnect(watched.Device);
    const uint32_t speeds = 0x80;
    EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, TULM_TEST_NETWORK, nullptr,
                                        &speeds, nullptr),
              TULM_RESPONDER_NOT_FOUND);
    EXPECT_EQ(std::exchange(watched.Calls, ""), Repeated("reset reset stop reset ", 3));
    EXPECT_EQ(watched.Settings.back().AutoNegAdvertisedSpeedDuplex, speeds);
    EXPECT_EQ(watched.Settings.back().AutoNegEnabled, 1);
    EXPECT_EQ(TulmIsTestInProgress(watched.Adapter), TULM_STATE_SEARCHING);

    watched.Respond(0);
    EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, TULM_TEST_NETWORK, nullptr,
                                        nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(watched.Calls, "reset search exchange stop ");
    EXPECT_TRUE(watched.Trace.Has("PacketsToSend: 5000\n"));
    EXPECT_EQ(watched.Settings.back().AutoNegAdvertisedSpeedDuplex, kDefaultSpeeds);
}

TEST(NetworkTest, GoesThroughTheKnownSpeedsUntilOneFailsAndPutsTheLinkBack) {
    const struct CASE {
        uint32_t speeds;
        VEK_STATUS known;
        uint32_t lost;
        VEK_STATUS status;
        std::vector<uint32_t> packets, advertised;
        uint32_t last_forced;
    } cases[] = {
        {0x12F1,
         VEK_SUCCESS,
         0,
         VEK_SUCCESS,
         {2000, 15000, 15000, 60000},
         {1, 0x20, 0x80, 0x200},
         0},
        {0x508, VEK_SUCCESS, 0, VEK_SUCCESS, {5000, 15000, 30000}, {8, 0x400, 0x100}, 0x400},
        {0x280, VEK_SUCCESS, 1, TULM_PACKET_NOT_RECEIVED, {15000}, {0x80}, 0},
        {0xFFFF, VEK_SUCCESS, 0, TULM_NO_COMMON_SPEED, {}, {}, 0},
        {0x280, VEK_TIMEOUT, 0, VEK_TIMEOUT, {}, {}, 0},
    };
    static const CASE* current;
    for (const CASE& c : cases) {
        SCOPED_TRACE(&c - cases);
        current = &c;
        WATCHED_ENGINE watched;
        watched.Respond(c.lost);
        watched.Handle->Table.GetLinkSettings = [](auto, VEK_LINK_SETTINGS* settings) {
            settings->LoopbackMode = TULM_LOOPBACK_EXTERNAL;
            return VEK_SUCCESS;
        };
        watched.Handle->Table.GetLinkCapabilities = [](auto, uint32_t* speeds) {
            *speeds = current->speeds;
            return current->known;
        };
        EXPECT_EQ(TulmTestMultispeedNetwork(watched.Adapter, 0, false, &watched.Stop), c.status);
        EXPECT_EQ(watched.Calls, Repeated("reset search exchange stop ", c.packets.size()));
        ASSERT_EQ(watched.Settings.size(), c.packets.size() + 1);
        for (size_t i = 0; i < c.packets.size(); ++i) {
            EXPECT_TRUE(watched.Trace.Has("PacketsToSend: " + std::to_string(c.packets[i]) + "\n"));
            EXPECT_EQ(watched.Settings[i].AutoNegAdvertisedSpeedDuplex, c.advertised[i]);
        }
        EXPECT_EQ(watched.Settings.back().LoopbackMode, TULM_LOOPBACK_EXTERNAL);
        EXPECT_TRUE(c.packets.empty() ||
                    watched.Settings.end()[-2].ForcedSpeedDuplex == c.last_forced);
    }
}

TEST(EngineCalls, TheIovTestGetsOneMoreTryAfterAReset) {
    WATCHED_ENGINE watched;
    watched.Handle->Table.SetTxDescriptorType = [](auto, auto) { return VEK_SUCCESS; };
    watched.Handle->Table.SetRxDescriptorType = [](auto, auto) { return VEK_SUCCESS; };
    EXPECT_EQ(TulmTestIovTransmitAndReceive(watched.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_EQ(std::exchange(watched.Calls, ""), "reset stop ");
    EXPECT_EQ(watched.Counts(), "500 500 500 0");
    MachineDisconnect(watched.Device);
    EXPECT_EQ(TulmTestIovTransmitAndReceive(watched.Adapter, nullptr), TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(watched.Calls, "reset reset stop ");
}

TEST(EngineCalls, CommandedStationsTakeBroadcastsAndOnlyTheTransmitterInsistsOnFullDuplex) {
    const struct {
        uint32_t speed, advertised, pacing;
    } cases[] = {{1, 2, 500}, {4, 8, 300}, {0x80, 0x80, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.speed);
        WATCHED_ENGINE watched;
        const TEST_FRAME broadcast = TestFrame(60);
        watched.ConnectStation([&](const TEST_FRAME& frame) {
            EXPECT_EQ(TulmIsTestInProgress(watched.Adapter), TULM_STATE_TESTING);
            watched.Times.push_back(MachineTime());
            watched.Inject(CommandFrame(broadcast.data(), 3));
        });
        watched.OnProgress([&] { watched.Inject(CommandFrame(broadcast.data(), 5, 3)); });
        EXPECT_EQ(TulmTestCommandedTransmit(watched.Adapter, c.speed, nullptr), VEK_SUCCESS);
        EXPECT_NEAR(watched.Times.at(1) - watched.Times.at(0), c.pacing + 5, 5);

        watched.OnProgress([] {});
        TULM_IEEE_STATISTICS summary;
        EXPECT_EQ(TulmTestCommandedReceive(watched.Adapter, c.speed, 9, nullptr, &summary),
                  VEK_SUCCESS);
        EXPECT_EQ(summary.PacketsExpected, 9u);
        std::vector<uint32_t> advertised;
        for (const VEK_LINK_SETTINGS& settings : watched.Settings)
            advertised.push_back(settings.AutoNegAdvertisedSpeedDuplex);
        EXPECT_EQ(advertised, (std::vector{c.advertised, kDefaultSpeeds, c.speed, kDefaultSpeeds}));
        EXPECT_EQ(watched.Calls, Repeated("reset reset stop ", 2));
    }
}

TEST(EngineCalls, ThePeerIsOpenForTheTestOnly) {
    ENGINE_BENCH bench("brenq queues=2", 1, "adapter 0:9:0.0 brenq queues=2\n");
    MachineConnect(bench.Device, MachineDevice("0:9:0.0"));
    MachineCorruptFrame(bench.Device, 50, 60, true);
    const uint32_t allocations = MachineAllocations();
    EXPECT_EQ(TulmTestPeerSenderResponder(bench.Adapter,
                                          &TulmGetNthAdapter(bench.List, 1)->Location, &bench.Stop),
              TULM_PACKET_VALIDATION_FAILED);
    EXPECT_EQ(bench.Counts(), "50 50 49 1");
    EXPECT_LE(MachineAllocations(), allocations);
    EXPECT_FALSE(MachineIsInUse(MachineDevice("0:9:0.0")));
    VEK_LINK_SETTINGS settings;
    EXPECT_EQ(ReadLinkSettings(bench.Adapter, &settings), VEK_SUCCESS);
    EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, kDefaultSpeeds);
}

TEST(EngineCalls, TheAdapterIsStartedAsEachTestNeedsIt) {
    WATCHED_ADAPTER watched;
    watched.Adapter->Functions.GetDefaultLinkSettings = [](auto, VEK_LINK_SETTINGS* settings) {
        settings->AutoNegAdvertisedSpeedDuplex = kDefaultSpeeds;
        return VEK_SUCCESS;
    };
    watched.Adapter->VekHandle->Table.SetReceiveUnit = [](auto, auto) {
        WATCHED_ADAPTER::Current().Note("units");
        return VEK_SUCCESS;
    };
    Watch<&SLOTS::TestLink>();
    EXPECT_EQ(TulmTestLink(watched.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "reset link(0) TEST");

    Watch<&SLOTS::TestTransmit>();
    Watch<&SLOTS::TestTransmitAndReceive>();
    TULM_TXRX_PARAMETERS parameters{};
    for (TULM_TRAFFIC_TEST* test : {TulmTestTransmit, TulmTestTransmitAndReceive}) {
        EXPECT_EQ(test(watched.Adapter, &parameters, nullptr, nullptr, 0, nullptr, nullptr),
                  VEK_SUCCESS);
    }
    EXPECT_EQ(watched.TakeCalls(), "tx(0) rx(0) reset TEST tx(0) rx(0) reset units TEST");

    Watch<&SLOTS::TestFiveTupleFilters>();
    watched.Adapter->VekHandle->Capabilities = VEK_CAPABILITY_FIVE_TUPLE;
    EXPECT_EQ(TulmTestFiveTupleFilters(watched.Adapter, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, kDefaultSpeeds);
    EXPECT_EQ(watched.Settings.LoopbackMode, TULM_LOOPBACK_MAC);
}

TEST(EngineCalls, TheBuilderGetsADestinationAndALengthThatFitsAPacket) {
    const struct {
        const uint8_t* destination;
        uint32_t length;
        uint8_t first_byte;
        uint32_t data_used;
    } cases[] = {
        {kStationAddress, 100, 2, 100},
        {nullptr, 20'000, 255, 16384},
        {nullptr, 0x1'0040, 255, 64},  // only the low 16 bits count
    };
    WATCHED_ENGINE watched;
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketFormat = TulmPacketFormat(1, TULM_PATTERN_CUSTOM);
    parameters.PacketSize = TULM_MAX_PACKET_SIZE;
    std::vector<uint8_t> packet(TULM_MAX_PACKET_SIZE);
    for (const auto& c : cases) {
        std::vector<uint8_t> data(c.data_used);
        data[0] = 1;  // shows in the payload where the data begins again
        EXPECT_EQ(TulmBuildTestPacket(watched.Adapter, &parameters, c.destination, c.length,
                                      data.data(), packet.data()),
                  TULM_MAX_PACKET_SIZE);
        EXPECT_EQ(packet[0], c.first_byte);
        for (uint32_t i = 14; i < packet.size(); ++i) {
            ASSERT_EQ(packet[i], (i - 14) % c.data_used == 0) << i;
        }
    }
    EXPECT_EQ(TulmBuildTestPacket(watched.Adapter, &parameters, nullptr, 100, nullptr, nullptr), 0);
}

}  // namespace
