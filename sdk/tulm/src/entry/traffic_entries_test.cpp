#include "tulm/traffic_entries.h"

#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "entry/test_frame.h"
#include "tulm/test_support.h"

namespace {

// The link is up from this time of the machine on, and shows this loopback mode.
void SetLink(WATCHED_ADAPTER& watched, uint64_t up_at, uint32_t loopback = TULM_LOOPBACK_NONE) {
    static uint64_t time;
    static uint32_t mode;
    time = up_at;
    mode = loopback;
    watched.Adapter->VekHandle->Table.GetLinkState = [](auto, VEK_LINK_STATE* state) {
        state->LinkEstablished = MachineTime() >= time;
        state->LoopbackMode = mode;
        return VEK_SUCCESS;
    };
}

constexpr uint64_t kNever = UINT64_MAX;

TEST(TrafficTests, CustomDataMustBeThereBeforeAnythingIsTouched) {
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::TestTransmit>();
    Watch<&SLOTS::TestCustomBlastTransmit>();
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketFormat = TulmPacketFormat(2, TULM_PATTERN_CUSTOM);
    const uint8_t data[1] = {};
    TULM_STOP_WORD stop = TULM_STOP;
    EXPECT_EQ(TulmTestTransmit(watched.Adapter, &parameters, nullptr, nullptr, 0, data, &stop),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(stop, TULM_STOP);
    EXPECT_EQ(TulmTestCustomBlastTransmit(watched.Adapter, &parameters, nullptr, nullptr, nullptr,
                                          nullptr),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(watched.Calls, "");
    EXPECT_EQ(TulmTestTransmit(watched.Adapter, &parameters, nullptr, nullptr, 1, data, &stop),
              VEK_SUCCESS);
    EXPECT_TRUE(watched.Calls.ends_with("TEST"));
}

TEST(TrafficTests, TheReceiverResetsItsLinkOnlyWithTheAdapter) {
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::TestReceive>();
    TULM_TXRX_PARAMETERS parameters{};
    parameters.RxQueueNumber = 5;
    VEK_LINK_SETTINGS settings{};
    EXPECT_EQ(TulmTestReceive(watched.Adapter, &parameters, &settings, 0, nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "reset link(0) rx(5) TEST");
    parameters.DontResetAdapter = true;
    EXPECT_EQ(TulmTestReceive(watched.Adapter, &parameters, &settings, 0, nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "rx(5) TEST");
}

TEST(TrafficTests, ASpeedBecomesLinkSettingsAndPacing) {
    constexpr uint32_t kept = 0x77;
    const struct {
        decltype(TulmTestReceivePackets)* run;
        uint32_t speed;
        std::vector<uint32_t> negotiated_advertised_forced_pacing;
    } cases[] = {
        {TulmTestTransmitWithConfirm, 0, {1, kept, 0, 0}},
        {TulmTestTransmitWithConfirm, 2, {0, 2, 2, 500}},
        {TulmTestTransmitWithConfirm, 8, {1, 8, kept, 300}},
        {TulmTestTransmitWithConfirm, 16, {1, kept, 0, 0}},
        {TulmTestTransmitWithConfirm, 32, {1, 32, kept, 2}},
        {TulmTestReceivePackets, 1, {0, 1, 1, 0}},
        {TulmTestReceivePackets, 8, {1, 4, 4, 0}},
        {TulmTestReceivePackets, 16, {1, 32, 32, 0}},
        {TulmTestReceivePackets, 0x80, {1, kept, 0, 0}},
    };
    WATCHED_ADAPTER watched;
    watched.AdapterSettings.AutoNegAdvertisedSpeedDuplex = kept;
    watched.AdapterSettings.ForcedSpeedDuplex = kept;
    watched.AdapterSettings.LoopbackMode = TULM_LOOPBACK_MAC;  // left by another test
    Watch<&SLOTS::TestTransmitWithConfirm>();
    Watch<&SLOTS::TestReceivePackets>();
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ASSERT_EQ(c.run(watched.Adapter, c.speed, 10, nullptr), VEK_SUCCESS);
        const VEK_LINK_SETTINGS& link = watched.Settings;
        EXPECT_EQ((std::vector<uint32_t>{link.AutoNegEnabled, link.AutoNegAdvertisedSpeedDuplex,
                                         link.ForcedSpeedDuplex,
                                         watched.Parameters.back().PacketPacingMicrosecondValue}),
                  c.negotiated_advertised_forced_pacing);
        EXPECT_EQ(link.LoopbackMode, TULM_LOOPBACK_NONE);
        EXPECT_EQ(watched.TakeCalls(), "reset TEST link(0)");
    }
}

TEST(TrafficTests, LockStepGoesOnAfterAMissingPacketUntilItIsStopped) {
    const struct {
        uint64_t link;
        bool go_on;
        VEK_STATUS status;
        size_t runs;
    } cases[] = {
        {0, false, TULM_PACKET_NOT_RECEIVED, 1},
        {0, true, VEK_SUCCESS, 4},
        {kNever, true, VEK_NO_LINK, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WATCHED_ADAPTER watched;
        SetLink(watched, c.link);
        Watch<&SLOTS::TestTransmitAndReceiveLockStep>();
        TULM_STOP_WORD stop = TULM_STOP;
        watched.Answer = [&] {
            if (watched.Parameters.size() == 4) stop = TULM_STOP;
            return watched.Parameters.size() < 9 ? TULM_PACKET_NOT_RECEIVED : VEK_TIMEOUT;
        };
        TULM_TXRX_PARAMETERS parameters{};
        parameters.ContinueOnMissingPacket = c.go_on;
        EXPECT_EQ(TulmTestTransmitAndReceiveLockStep(watched.Adapter, &parameters, nullptr, nullptr,
                                                     0, nullptr, &stop),
                  c.status);
        EXPECT_EQ(watched.Parameters.size(), c.runs);
    }
}

TEST(TrafficTests, TheWaitForALinkEndsWithItWithTheTimeOrWithAStop) {
    const struct {
        uint64_t up_after;  // milliseconds
        uint32_t loopback;
        uint32_t timeout;
        bool stop_at_once;
        bool valid;
        uint64_t takes;
    } cases[] = {
        {2950, TULM_LOOPBACK_NONE, 0, false, true, 4000},
        {99'000, TULM_LOOPBACK_NONE, 0, false, false, 20'000},
        {99'000, TULM_LOOPBACK_EXTERNAL, 500, false, false, 500},
        {99'000, TULM_LOOPBACK_SWITCH, 500, false, true, 1100},
        {99'000, TULM_LOOPBACK_NONE, 0, true, false, 100},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WATCHED_ADAPTER watched;
        TULM_STOP_WORD stop = 0;
        const auto stop_test = [](void* word) { *static_cast<TULM_STOP_WORD*>(word) = TULM_STOP; };
        if (c.stop_at_once)
            (void)TulmRegisterProgressCallback(watched.Adapter, stop_test, 60'000, &stop);
        const uint64_t start = MachineTime();
        SetLink(watched, start + c.up_after * 1000, c.loopback);
        EXPECT_EQ(TulmWaitForValidLink(watched.Adapter, &stop, c.timeout), c.valid);
        EXPECT_NEAR((MachineTime() - start) / 1000, c.takes, 10);
    }
}

TEST(TrafficTests, TimesyncRunsInItsRoleAlsoWithoutTheClockPin) {
    WATCHED_ADAPTER watched;
    TULM_TIMESYNC_PARAMETERS timesync{};
    watched.Adapter->VekHandle->Capabilities = VEK_CAPABILITY_TIME_SYNC;
    EXPECT_EQ(TulmTestTimesyncMode(watched.Adapter, &timesync, nullptr), TULM_TEST_NOT_SUPPORTED);

    watched.Adapter->VekHandle->Capabilities |= VEK_CAPABILITY_TIME_SYNC_ROLES;
    Watch<&SLOTS::TestTimesyncSlaveMode>();
    EXPECT_EQ(TulmTestTimesyncMode(watched.Adapter, &timesync, nullptr), VEK_NOT_IMPLEMENTED);
    timesync.Slave = 1;
    timesync.ClockPeriod = {8, 3};
    timesync.ClockOut = true;  // without a frequency
    EXPECT_EQ(TulmTestTimesyncMode(watched.Adapter, &timesync, nullptr), VEK_SUCCESS);
    EXPECT_FALSE(timesync.ClockOut);
}

TEST(MultiQueue, MarksQueuesWithinTheTableAndClearsTheirCounts) {
    WATCHED_ADAPTER watched;
    TULM_ADAPTER_NODE* adapter = watched.Adapter;
    EXPECT_EQ(TulmEnableMultiQueueReceive(adapter, 0), VEK_INVALID_PARAMETER);
    adapter->QueueCounters = VekAllocate<TULM_QUEUE_COUNTER>(adapter->QueueCounterCount = 3);
    TULM_QUEUE_COUNTER& last = adapter->QueueCounters[2];

    EXPECT_EQ(TulmEnableMultiQueueReceive(adapter, 3), VEK_INVALID_PARAMETER);
    EXPECT_EQ(TulmEnableMultiQueueReceive(adapter, TULM_ALL_QUEUES), VEK_SUCCESS);
    last.PacketsReceived = 9;
    EXPECT_EQ(TulmGetQueuePacketCount(adapter, 2), 9u);
    EXPECT_EQ(TulmGetQueuePacketCount(adapter, 3), 0u);
    EXPECT_EQ(TulmClearAdapterStatistics(adapter), VEK_SUCCESS);
    EXPECT_EQ(TulmGetQueuePacketCount(adapter, 2), 0u);
    EXPECT_TRUE(last.InUse);

    EXPECT_EQ(TulmEnableMultiQueueReceive(adapter, TULM_NO_QUEUES), VEK_SUCCESS);
    TULM_STOP_WORD stop = TULM_STOP;
    EXPECT_EQ(TulmMultiQueueReceive(adapter, nullptr, &stop), VEK_INVALID_PARAMETER);
}

TEST(TrafficTests, AnAdapterThatIsNotReadyForIovIsStoppedAndAPeerInUseLeftAlone) {
    WATCHED_ADAPTER watched;
    watched.ResetStatus = VEK_ADAPTER_RESET_FAILED;
    EXPECT_EQ(TulmTestIovTransmitAndReceive(watched.Adapter, nullptr), TULM_ADAPTER_NOT_READY);
    EXPECT_EQ(watched.TakeCalls(), "reset stop");

    const MACHINE_DEVICE* peer = MachineDevice("0:3:0.1");
    MachineOtherProcessMarksInUse(peer, true);
    TULM_STOP_WORD stop = 0;
    EXPECT_EQ(TulmTestPeerSenderResponder(watched.Adapter,
                                          &TulmGetNthAdapter(watched.List, 1)->Location, &stop),
              VEK_ADAPTER_IN_USE);
    EXPECT_TRUE(MachineIsInUse(peer));
}

}  // namespace
