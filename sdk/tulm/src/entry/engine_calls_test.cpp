// What entry points ask of the packet engine, and what they make of its answers. The engine's
// routines at the end of this file replace the library's in this test program.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "adapters/adapter_fixture.h"
#include "engine/engine.h"
#include "entry/test_frame.h"
#include "generic/generic.h"
#include "tulm/feature_entries.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

constexpr uint32_t kDefaultSpeeds = 0x280;
constexpr uint8_t kResponder[] = {2, 0, 0, 0, 0, 7};

struct WATCHED_ENGINE;
WATCHED_ENGINE* engine;  // null: the stand-ins answer as the library's routines do

// The engine's routines note themselves in Calls, and those that run a test take their results
// from Results; the last one stays.
struct WATCHED_ENGINE : WATCHED_ADAPTER {
    explicit WATCHED_ENGINE(std::deque<VEK_STATUS> results = {VEK_SUCCESS}) : Results(results) {
        engine = this;
    }
    ~WATCHED_ENGINE() { engine = nullptr; }

    VEK_STATUS Run(const std::string& call) {
        Note(call);
        Times.push_back(MachineTime());
        const VEK_STATUS status = Results.front();
        if (Results.size() > 1) Results.pop_front();
        return status;
    }

    std::deque<VEK_STATUS> Results;
    std::vector<uint64_t> Times;
    TULM_STOP_WORD StopWord = 0;
};

std::string Repeated(const std::string& text, int count) {
    return count == 0 ? "" : text + Repeated(text, count - 1);
}

TEST(NetworkTest, StartsOverOnlyAfterAMissingPacketAndAtMostFiveTimes) {
    const struct {
        std::deque<VEK_STATUS> results;  // of the search, then of the exchanges
        bool retry;
        int restarts;
    } cases[] = {
        {{VEK_SUCCESS, TULM_PACKET_NOT_RECEIVED}, false, 0},
        {{VEK_SUCCESS, VEK_NO_LINK}, true, 0},
        {{VEK_SUCCESS, TULM_PACKET_NOT_RECEIVED, VEK_SUCCESS}, true, 1},
        {{VEK_SUCCESS, TULM_PACKET_NOT_RECEIVED}, true, 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WATCHED_ENGINE watched(c.results);
        EXPECT_EQ(TulmRunNetworkTest(watched.Adapter, nullptr, 0, c.retry, &watched.StopWord),
                  c.results.back());
        EXPECT_EQ(watched.Calls, "start(units) search " +
                                     Repeated("exchange(20000) start(units) ", c.restarts) +
                                     "exchange(20000) stop");
        for (size_t i = 1; i < watched.Times.size(); ++i) {
            EXPECT_NEAR((watched.Times[i] - watched.Times[i - 1]) / 1000, i == 6 ? 3000 : 0, 10);
        }
    }
}

TEST(NetworkTest, SearchesThreeTimesAtTheSpeedsOfItsCaller) {
    WATCHED_ENGINE watched({TULM_RESPONDER_NOT_FOUND});
    const uint32_t speeds = 0x80;
    EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, TULM_TEST_NETWORK, nullptr,
                                        &speeds, nullptr),
              TULM_RESPONDER_NOT_FOUND);
    EXPECT_EQ(watched.TakeCalls() + " ", Repeated("start(units) search stop reset ", 3));
    EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, speeds);
    EXPECT_EQ(watched.Settings.AutoNegEnabled, 1);
    EXPECT_EQ(TulmIsTestInProgress(watched.Adapter), TULM_STATE_SEARCHING);

    watched.Results = {VEK_SUCCESS};
    EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, TULM_TEST_NETWORK, nullptr,
                                        nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(watched.Calls, "start(units) search exchange(5000) stop");
    EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, kDefaultSpeeds);
}

TEST(NetworkTest, GoesThroughTheKnownSpeedsUntilOneFailsAndPutsTheLinkBack) {
    const struct CASE {
        uint32_t speeds;
        VEK_STATUS known;
        std::deque<VEK_STATUS> results;
        std::vector<uint32_t> packets;
        uint32_t last_advertised, last_forced;
    } cases[] = {
        {0x12F1, VEK_SUCCESS, {VEK_SUCCESS}, {2000, 15000, 15000, 60000}, 0x200, 0},
        {0x508, VEK_SUCCESS, {VEK_SUCCESS}, {5000, 15000, 30000}, 0x100, 0x400},
        {0x280, VEK_SUCCESS, {VEK_SUCCESS, VEK_NO_LINK}, {15000}, 0x80, 0},
        {0xFFFF, VEK_SUCCESS, {VEK_SUCCESS}, {}, 0, 0},
        {0x280, VEK_TIMEOUT, {VEK_TIMEOUT}, {}, 0, 0},
    };
    static const CASE* current;
    for (const CASE& c : cases) {
        SCOPED_TRACE(&c - cases);
        current = &c;
        WATCHED_ENGINE watched(c.results);
        watched.AdapterSettings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
        watched.Adapter->VekHandle->Table.GetLinkCapabilities = [](auto, uint32_t* speeds) {
            *speeds = current->speeds;
            return current->known;
        };
        EXPECT_EQ(TulmTestMultispeedNetwork(watched.Adapter, 0, false, &watched.StopWord),
                  c.results.back());
        std::string calls;
        for (const uint32_t packets : c.packets) {
            calls += "start(units) search exchange(" + std::to_string(packets) + ") stop ";
        }
        EXPECT_EQ(watched.Calls, calls + "link(4)");
        EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, c.last_advertised);
        EXPECT_EQ(watched.Settings.ForcedSpeedDuplex, c.last_forced);
    }
}

TEST(EngineCalls, TheIovTestGetsOneMoreTryAfterAReset) {
    WATCHED_ENGINE watched({VEK_NO_LINK, TULM_PACKET_NOT_RECEIVED, VEK_SUCCESS});
    VEK_ADAPTER_FUNCTION_TABLE& table = watched.Adapter->VekHandle->Table;
    table.SetTransmitUnit = [](auto, auto) { return VEK_SUCCESS; };
    table.SetReceiveUnit = [](auto, auto) { return VEK_SUCCESS; };
    table.SetRxDescriptorType = [](auto, auto) { return VEK_SUCCESS; };
    EXPECT_EQ(TulmTestIovTransmitAndReceive(watched.Adapter, nullptr), TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(watched.TakeCalls(), "reset lockstep reset lockstep stop");
    EXPECT_EQ(TulmTestIovTransmitAndReceive(watched.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "reset lockstep stop");
    EXPECT_EQ(watched.Parameters.back().PacketsToSend, 500u);
    EXPECT_FALSE(watched.Parameters.back().ContinueOnMissingPacket);
}

TEST(EngineCalls, CommandedStationsTakeBroadcastsAndOnlyTheTransmitterInsistsOnFullDuplex) {
    const struct {
        uint32_t speed, advertised, pacing;
    } cases[] = {{1, 2, 500}, {4, 8, 300}, {0x80, 0x80, 2}};
    WATCHED_ENGINE watched;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.speed);
        EXPECT_EQ(TulmTestCommandedTransmit(watched.Adapter, c.speed, nullptr), VEK_SUCCESS);
        EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, c.advertised);
        EXPECT_EQ(watched.Parameters.back().PacketPacingMicrosecondValue, c.pacing);
        TULM_IEEE_STATISTICS summary;
        EXPECT_EQ(TulmTestCommandedReceive(watched.Adapter, c.speed, 9, nullptr, &summary),
                  VEK_SUCCESS);
        EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, c.speed);
        EXPECT_EQ(watched.Parameters.back().PacketsToReceive, 9u);
        EXPECT_EQ(watched.TakeCalls(), "reset transmit reset receive");
    }
    EXPECT_TRUE(
        std::ranges::all_of(watched.Parameters, &TULM_TXRX_PARAMETERS::AcceptBroadcastPackets));
}

TEST(EngineCalls, ThePeerIsOpenForTheTestOnly) {
    WATCHED_ENGINE watched({VEK_NO_LINK});
    const uint32_t allocations = MachineAllocations();
    EXPECT_EQ(
        TulmTestPeerSenderResponder(watched.Adapter, &TulmGetNthAdapter(watched.List, 1)->Location,
                                    &watched.StopWord),
        VEK_NO_LINK);
    EXPECT_EQ(watched.Calls, "peer");
    EXPECT_EQ(MachineAllocations(), allocations);
    EXPECT_FALSE(MachineIsInUse(MachineDevice("0:3:0.1")));
}

TEST(EngineCalls, TheAdapterIsStartedAsEachTestNeedsIt) {
    WATCHED_ENGINE watched;
    Watch<&SLOTS::TestLink>();
    EXPECT_EQ(TulmTestLink(watched.Adapter, nullptr), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "start TEST");
    EXPECT_EQ(watched.Settings.AutoNegAdvertisedSpeedDuplex, kDefaultSpeeds);

    Watch<&SLOTS::TestTransmit>();
    Watch<&SLOTS::TestTransmitAndReceive>();
    TULM_TXRX_PARAMETERS parameters{};
    for (TULM_TRAFFIC_TEST* test : {TulmTestTransmit, TulmTestTransmitAndReceive}) {
        EXPECT_EQ(test(watched.Adapter, &parameters, nullptr, nullptr, 0, nullptr, nullptr),
                  VEK_SUCCESS);
    }
    EXPECT_EQ(watched.TakeCalls(), "tx(0) rx(0) start TEST tx(0) rx(0) start(units) TEST");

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
        {kResponder, 100, 2, 100},
        {nullptr, 20'000, 255, 16384},
        {nullptr, 0x1'0040, 255, 64},  // only the low 16 bits count
    };
    WATCHED_ENGINE watched;
    ASSERT_EQ(_TulmAllocatePacketContext(watched.Adapter), VEK_SUCCESS);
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

VEK_STATUS RunStation(const char* call, TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                      TULM_TXRX_PARAMETERS* parameters) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    EXPECT_EQ(TulmIsTestInProgress(adapter), TULM_STATE_TESTING);
    engine->See(settings);
    engine->See(parameters);
    return engine->Run(call);
}

}  // namespace

VEK_STATUS _TulmStartAdapterForTest(TULM_ADAPTER_NODE*, TULM_TXRX_PARAMETERS*,
                                    VEK_LINK_SETTINGS* settings, bool enable_units) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    engine->See(settings);
    engine->Note(enable_units ? "start(units)" : "start");
    return VEK_SUCCESS;
}

VEK_STATUS _TulmGetTestLinkSettings(TULM_ADAPTER_NODE*, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    settings->AutoNegAdvertisedSpeedDuplex = kDefaultSpeeds;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmFindResponder(TULM_ADAPTER_NODE*, uint8_t* responder, VEK_LINK_SETTINGS*,
                              TULM_STOP_WORD*) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    std::ranges::copy(kResponder, responder);
    return engine->Run("search");
}

VEK_STATUS _TulmTransmitAndReceiveLockStepWithDefaults(
    TULM_ADAPTER_NODE* adapter, uint32_t packet_count, VEK_LINK_SETTINGS*, uint16_t, const uint8_t*,
    uint32_t packet_format, const uint8_t* destination, TULM_STOP_WORD*) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    EXPECT_EQ(TulmIsTestInProgress(adapter), TULM_STATE_RESPONDER_FOUND);
    adapter->TestState = TULM_STATE_EXCHANGING;
    EXPECT_EQ(packet_format, 0xFF020001);
    EXPECT_TRUE(std::equal(kResponder, std::end(kResponder), destination));
    return engine->Run("exchange(" + std::to_string(packet_count) + ")");
}

VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStep(TULM_ADAPTER_NODE* adapter,
                                                      TULM_TXRX_PARAMETERS* parameters,
                                                      const uint8_t* destination, uint16_t,
                                                      const uint8_t*, TULM_STOP_WORD*) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    EXPECT_EQ(destination, adapter->MacAddress);
    engine->See(parameters);
    return engine->Run("lockstep");
}

VEK_STATUS _TulmCommandedReceive(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD*,
                                 TULM_IEEE_STATISTICS*) {
    return RunStation("receive", adapter, settings, parameters);
}

VEK_STATUS _TulmCommandedTransmit(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD*) {
    return RunStation("transmit", adapter, settings, parameters);
}

VEK_STATUS _TulmGenericTestPeerSenderResponder(TULM_ADAPTER_NODE*, TULM_ADAPTER_NODE* peer,
                                               TULM_TXRX_PARAMETERS*, TULM_STOP_WORD*) {
    if (engine == nullptr) return VEK_NOT_IMPLEMENTED;
    EXPECT_NE(peer->PacketContext, nullptr);
    return engine->Run("peer");
}
