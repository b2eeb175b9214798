#include "engine/traffic_tests.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <deque>
#include <set>
#include <thread>

#include "adapter.h"
#include "engine/engine.h"
#include "engine/engine_fixture.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/brenq/traffic_model.h"
#include "testing/trace_fixture.h"
#include "vek/link.h"

namespace {

using CHANGE = void(TULM_TXRX_PARAMETERS&);
void SamePacket(TULM_TXRX_PARAMETERS&) {}
void RandomRing(TULM_TXRX_PARAMETERS& p) {
    p.PacketFormat = TulmPacketFormat(2, 2), p.VerifyReceiveData = false;
}
void PacketByPacket(TULM_TXRX_PARAMETERS& p) {
    p.GenerateRandomPacketSize = true, p.MinRandomPacketSize = 80, p.MaxRandomPacketSize = 200;
}
void AllQueues(TULM_TXRX_PARAMETERS& p) { p.TxQueueNumber = TULM_ALL_QUEUES; }
void RandomData(TULM_TXRX_PARAMETERS& p) {
    p.PacketFormat = TulmPacketFormat(2, TULM_PATTERN_RANDOM);
}
void RandomDataToTheEnd(TULM_TXRX_PARAMETERS& p) {
    RandomData(p);
    p.ContinueAfterVerifyError = true;
}
void RandomDataByHardwareCount(TULM_TXRX_PARAMETERS& p) {
    RandomData(p);
    p.UseTulmHardwareStats = true;
}
void RandomDataOnAnyQueue(TULM_TXRX_PARAMETERS& p) {
    RandomData(p);
    p.RxQueueNumber = TULM_ALL_QUEUES;
}
void RandomRingOnAnyQueue(TULM_TXRX_PARAMETERS& p) {
    RandomRing(p);
    p.RxQueueNumber = TULM_ALL_QUEUES;
}
void AnotherReceiveQueueBeforeTheReset(TULM_TXRX_PARAMETERS& p) {
    p.RxQueueNumber = 1;
    p.DontResetAdapter = false;
}
void CustomDescriptor(TULM_TXRX_PARAMETERS& p) {
    p.UseCustomDescriptor = true;
    p.TransmitDescriptor[1] = 0x70;  // end of packet, report, insert the CRC
}
void VerifiedRandomRing(TULM_TXRX_PARAMETERS& p) { p.PacketFormat = TulmPacketFormat(2, 2); }

TULM_TXRX_PARAMETERS Changed(CHANGE* change, uint64_t packets) {
    TULM_TXRX_PARAMETERS parameters = TestPackets(packets);
    change(parameters);
    return parameters;
}

VEK_STATUS Start(TULM_TRAFFIC_TEST* test, ENGINE_BENCH& bench, TULM_TXRX_PARAMETERS parameters) {
    return test(bench.Adapter, &parameters, nullptr, nullptr, 0, nullptr, &bench.Stop);
}

uint32_t RingSize(const ENGINE_BENCH& bench) {
    uint32_t size = 0;
    EXPECT_EQ(VekGetTransmitDescriptorCount(bench.Handle, &size), VEK_SUCCESS);
    return size;
}

TEST(TransmitTest, EveryEnginePutsWholePacketsOnTheWire) {
    const struct {
        CHANGE* change;
        int packets;  // below 0: that many less than the ring holds
        bool exactly, all_alike;
    } cases[] = {
        {SamePacket, 10, true, true},       {SamePacket, 0, true, true},
        {SamePacket, -1, false, true},      {SamePacket, 3000, false, true},
        {PacketByPacket, 10, true, false},  {RandomRing, 10, true, false},
        {CustomDescriptor, 10, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        std::vector<TEST_FRAME> frames;
        bench.ConnectStation([&](const TEST_FRAME& frame) { frames.push_back(frame); });
        const uint32_t packets = c.packets + (c.packets < 0 ? RingSize(bench) : 0);
        EXPECT_EQ(Start(TulmTestTransmit, bench, Changed(c.change, packets)), VEK_SUCCESS);
        EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, frames.size());
        EXPECT_TRUE(c.exactly ? frames.size() == packets : frames.size() >= packets)
            << frames.size();
        EXPECT_EQ(std::set(frames.begin(), frames.end()).size(),
                  c.all_alike ? packets != 0 : packets);
        EXPECT_TRUE(!c.all_alike || packets == 0 || frames.at(0).size() == 100);
    }
}

TEST(TrafficTests, ATransmitThatCanNeverWorkOrAPacketThatCannotBeBuiltEndsTheTest) {
    const struct {
        TULM_TRAFFIC_TEST* test;
        CHANGE* change;
        VEK_STATUS without_transmit, without_packet;
    } cases[] = {
        {TulmTestTransmit, SamePacket, TULM_TRANSMIT_FAILURE, TULM_TRANSMIT_FAILURE},
        {TulmTestTransmit, PacketByPacket, VEK_INVALID_PARAMETER, VEK_INVALID_PARAMETER},
        {TulmTestTransmitAndReceive, SamePacket, TULM_SENDER_TEST_FAILED, TULM_SENDER_TEST_FAILED},
        {TulmTestTransmitAndReceive, PacketByPacket, VEK_NOT_IMPLEMENTED, VEK_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        TULM_TXRX_PARAMETERS parameters = Changed(c.change, TULM_NO_LIMIT);
        parameters.PacketFormat = TulmPacketFormat(30, 0);
        EXPECT_EQ(Start(c.test, bench, parameters), c.without_packet);
        bench.Handle->Table.TransmitData = nullptr;
        bench.Handle->Table.TransmitPackets = nullptr;
        EXPECT_EQ(Start(c.test, bench, Changed(c.change, TULM_NO_LIMIT)), c.without_transmit);
        EXPECT_EQ(bench.Counts(), "0 0 0 0");
    }
}

TEST(TransmitTest, AFullRingIsWaitedFor) {
    ENGINE_BENCH bench;
    BrenqModelHoldTransmit(bench.Device, true);
    uint32_t calls = 0;
    bench.OnProgress([&] { BrenqModelHoldTransmit(bench.Device, ++calls < 30); });
    EXPECT_EQ(Start(TulmTestTransmit, bench, Changed(PacketByPacket, 2 * RingSize(bench))),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, 2 * RingSize(bench));
}

TEST(CustomBlast, EachRecordOfTheFileHasTheWholeRoomAndAFamilyWithoutTheStoreSaysSo) {
    static std::vector<TEST_FRAME> payloads;
    payloads.clear();
    ENGINE_BENCH bench("brenq queues=4");
    bench.Handle->Table.ReadPacketBufferInfo = [](auto, const void* packet, uint32_t length) {
        payloads.emplace_back(static_cast<const uint8_t*>(packet) + 42,
                              static_cast<const uint8_t*>(packet) + length);
        return VEK_SUCCESS;
    };
    const std::string path =
        testing::TempDir() + "payloads" +
        std::to_string(std::hash<std::thread::id>{}(std::this_thread::get_id()));
    std::FILE* file = std::fopen(path.c_str(), "w");
    std::fputs("0a;\n1B 2c 3D;", file);
    std::fclose(file);
    TULM_TXRX_PARAMETERS parameters = TestPackets(3);
    parameters.PacketFormat = TulmPacketFormat(8, TULM_PATTERN_CUSTOM);
    const auto blast = [&] {
        return TulmTestCustomBlastTransmit(bench.Adapter, &parameters, nullptr, nullptr,
                                           path.c_str(), &bench.Stop);
    };
    EXPECT_EQ(blast(), VEK_NOT_IMPLEMENTED);
    std::remove(path.c_str());
    EXPECT_EQ(blast(), VEK_INVALID_PARAMETER);
    EXPECT_EQ(payloads, (std::vector<TEST_FRAME>{{0x0A}, {0x1B, 0x2C, 0x3D}, {0x0A}}));
    EXPECT_EQ(parameters.PacketSize, 100u);
}

TEST(TransmitWithConfirm, ShowsItsPhaseAndEndsWithAPacketThatStays) {
    ENGINE_BENCH bench;
    std::vector<int32_t> phases;
    bench.ConnectStation([&](const TEST_FRAME& frame) { phases.push_back(bench.Stop); });
    EXPECT_EQ(TulmTestTransmitWithConfirm(bench.Adapter, VEK_SPEED_40G, 3, &bench.Stop),
              VEK_SUCCESS);
    EXPECT_EQ(phases, (std::vector{4, 4, 4}));
    BrenqModelHoldTransmit(bench.Device, true);
    EXPECT_EQ(TulmTestTransmitWithConfirm(bench.Adapter, VEK_SPEED_40G, 3, &bench.Stop),
              VEK_TRANSMIT_TIMEOUT);
    BrenqModelPlugCable(bench.Device, false);
    EXPECT_EQ(TulmTestTransmitWithConfirm(bench.Adapter, VEK_SPEED_40G, 3, &bench.Stop),
              VEK_NO_LINK);
    EXPECT_EQ(bench.Stop, TULM_STOP);
}

TEST(Throughput, MeasuresFromCallToCall) {
    ENGINE_BENCH bench;
    const auto measure = [&] {
        EXPECT_EQ(VekGetAdapterStatisticsEx(bench.Handle, 1, 1), VEK_SUCCESS);
        EXPECT_EQ(TulmCalculateThroughput(bench.Adapter), VEK_SUCCESS);
    };
    measure();
    const uint64_t start = MachineTime();
    for (int i = 0; i < 50; ++i)
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(1250)), VEK_SUCCESS);
    VekDelayMicroseconds(5'000 - (MachineTime() - start));
    measure();
    const TULM_STATISTICS& statistics = bench.Adapter->Statistics;
    EXPECT_NEAR(statistics.TransmitBitsPerSecond, 100e6, 4e6);
    EXPECT_EQ(statistics.TotalMegabits, 2 * (statistics.TransmitBitsPerSecond >> 20));
    measure();
    EXPECT_EQ(statistics.TotalMegabits, 0u);
}

TEST(ReceiveTest, EndsAtTheFirstWrongFrameUnlessItIsToGoOn) {
    for (const bool goes_on : {false, true}) {
        ENGINE_BENCH bench;
        TULM_TXRX_PARAMETERS parameters = TestPackets(0);
        parameters.ContinueAfterVerifyError = goes_on;
        parameters.CalculatePacketDataCrc = true;
        parameters.VerifyPacketDataCrc = !goes_on;
        TEST_FRAME good(100);
        TulmBuildTestPacket(bench.Adapter, &parameters, nullptr, 0, nullptr, good.data());
        for (const TEST_FRAME& frame : {good, TestFrame(100), good}) bench.Inject(frame);
        bench.StopWhen([&] { return bench.Adapter->Statistics.PacketsReceived == 3; });
        EXPECT_EQ(TulmTestReceive(bench.Adapter, &parameters, nullptr, 0, nullptr, &bench.Stop),
                  goes_on ? VEK_SUCCESS : TULM_PACKET_VALIDATION_FAILED);
        EXPECT_EQ(bench.Counts(), goes_on ? "0 3 2 1" : "0 2 1 1");
    }
}

// For the tests that reset the adapter and never call back.
void InjectOnceReceiving(ENGINE_BENCH& bench, std::vector<TEST_FRAME> frames) {
    static std::vector<TEST_FRAME> pending;
    pending = std::move(frames);
    (void)VekUnregisterUserEventCallback(bench.Handle, VEK_EVENT_RECEIVE_UNIT);
    const auto inject = [](void* context) {
        for (const TEST_FRAME& frame : pending) static_cast<ENGINE_BENCH*>(context)->Inject(frame);
    };
    ASSERT_EQ(VekRegisterUserEventCallback(bench.Handle, inject, VEK_EVENT_RECEIVE_UNIT, &bench),
              VEK_SUCCESS);
}

TEST(ReceivePackets, TakesNoMoreThanItWasAskedFor) {
    ENGINE_BENCH bench;
    InjectOnceReceiving(bench, std::vector(7, TestFrame(60)));
    EXPECT_EQ(TulmTestReceivePackets(bench.Adapter, VEK_SPEED_40G, 5, &bench.Stop), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "0 5 0 0");
    EXPECT_EQ(bench.Stop, TULM_STOP);
}

TEST(PhasedTests, AStopDuringTheStartCountsButNotOneOfTheRunBefore) {
    ENGINE_BENCH bench;
    InjectOnceReceiving(bench, std::vector(2, TestFrame(60)));
    for (const bool stopped : {false, true}) {
        if (stopped) {
            const auto stop = [](void* word) { *static_cast<TULM_STOP_WORD*>(word) = TULM_STOP; };
            ASSERT_EQ(
                VekRegisterUserEventCallback(bench.Handle, stop, VEK_EVENT_START, &bench.Stop),
                VEK_SUCCESS);
        }
        bench.Stop = TULM_STOP;
        EXPECT_EQ(TulmTestReceivePackets(bench.Adapter, VEK_SPEED_40G, 2, &bench.Stop),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Adapter->Statistics.PacketsReceived, stopped ? 0u : 2u);
        EXPECT_EQ(TulmTestTransmitWithConfirm(bench.Adapter, VEK_SPEED_40G, 2, &bench.Stop),
                  stopped ? VEK_NO_LINK : VEK_SUCCESS);
        EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, stopped ? 0u : 2u);
    }
}

TEST(BridgeWait, FindsOnlyTheBridgeGroup) {
    ENGINE_BENCH bench;
    for (const uint8_t last : {1, 0}) {
        const uint8_t group[] = {0x01, 0x80, 0xC2, 0, 0, last};
        InjectOnceReceiving(bench, {TestFrame(60), FrameTo(group)});
        bool found = true;
        EXPECT_EQ(TulmWaitForBridgePacket(bench.Adapter, 5, &found, &bench.Stop), VEK_SUCCESS);
        EXPECT_EQ(found, last == 0);
    }
}

TEST(ReceiveDump, PrintsTheFirstWrongFrameAsFarAsItGoes) {
    for (const uint32_t damaged : {50, 12}) {  // the second is the length field
        ENGINE_BENCH bench;
        bench.Inject(TestFrame(100));  // left by an earlier test
        TULM_TXRX_PARAMETERS parameters{};
        parameters.MinRandomPacketSize = parameters.MaxRandomPacketSize = 114;
        MachineCorruptFrame(bench.Device, 3, damaged, true);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestReceiveDump(bench.Adapter, &parameters, nullptr, &bench.Stop),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(bench.Counts(), "3 3 2 1");
        EXPECT_EQ(trace.Count("\n    "), 13u);
    }
}

TEST(ReceiveDump, FailsWhenNothingComesBack) {
    ENGINE_BENCH bench;
    bench.ConnectStation([](const TEST_FRAME&) {});
    bench.StopWhen([&] { return bench.Adapter->Statistics.PacketsSent != 0; });
    TULM_TXRX_PARAMETERS parameters{};
    parameters.MinRandomPacketSize = parameters.MaxRandomPacketSize = 114;
    EXPECT_EQ(TulmTestReceiveDump(bench.Adapter, &parameters, nullptr, &bench.Stop),
              TULM_PACKET_NOT_RECEIVED);
}

TEST(TransmitAndReceive, CountsAndJudgesWhatHappensToTheThirdFrame) {
    enum MISHAP { NONE, DROP, DAMAGE, REPEAT, UNPLUGGED, OVERTAKE };
    const struct {
        CHANGE* change;
        MISHAP mishap;
        VEK_STATUS status;
        const char* counts;
    } cases[] = {
        {SamePacket, NONE, VEK_SUCCESS, "6 6 6 0"},
        {SamePacket, DROP, VEK_SUCCESS, "6 5 5 0"},
        {SamePacket, REPEAT, VEK_SUCCESS, "6 7 7 0"},
        {SamePacket, DAMAGE, TULM_PACKET_VALIDATION_FAILED, "6 3 2 1"},
        {SamePacket, UNPLUGGED, TULM_PACKET_NOT_RECEIVED, "6 0 0 0"},
        {AllQueues, NONE, VEK_SUCCESS, "6 6 6 0"},
        {AnotherReceiveQueueBeforeTheReset, NONE, VEK_SUCCESS, "6 6 6 0"},
        {RandomRing, DAMAGE, VEK_SUCCESS, "6 6 0 0"},
        {RandomRingOnAnyQueue, NONE, VEK_SUCCESS, "6 6 0 0"},
        {PacketByPacket, NONE, VEK_SUCCESS, "6 6 6 0"},
        {PacketByPacket, DROP, VEK_SUCCESS, "6 5 5 0"},
        {PacketByPacket, DAMAGE, TULM_PACKET_VALIDATION_FAILED, "3 3 2 1"},
        {RandomDataToTheEnd, REPEAT, VEK_SUCCESS, "6 7 6 1"},
        {RandomDataToTheEnd, OVERTAKE, VEK_SUCCESS, "6 7 6 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench("brenq queues=4");
        for (const uint32_t enabled : {1, 2, 0})  // the frames come on the last
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, enabled), VEK_SUCCESS);
        if (c.mishap == DROP) MachineDropFrame(bench.Device, 3);
        if (c.mishap == REPEAT) MachineRepeatFrame(bench.Device, 3);
        if (c.mishap == DAMAGE) MachineCorruptFrame(bench.Device, 3, 70, true);
        if (c.mishap == UNPLUGGED) MachineDisconnect(bench.Device);
        TEST_FRAME on_the_way;  // for 30 ms, while a foreign one comes at once
        uint64_t frames = 0, sent = 0;
        if (c.mishap == OVERTAKE) {
            bench.ConnectStation([&](const TEST_FRAME& frame) {
                on_the_way = frame;
                sent = MachineTime();
                if (++frames == 3) bench.Inject(FrameTo(kForeignAddress));
            });
            bench.OnProgress([&] {
                if (!on_the_way.empty() && MachineTime() - sent >= 30'000)
                    bench.Inject(std::exchange(on_the_way, {}));
            });
        }
        EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, Changed(c.change, 6)), c.status);
        EXPECT_EQ(bench.Counts(), c.counts);
    }
}

TEST(TransmitAndReceive, VerifyingTakesFramesThatComeLaterAndFailsWithoutAny) {
    for (const char* family : {"k20x", "dovra", "v12x", "lorvex", "moxel", "brenq queues=4"}) {
        for (CHANGE* change : {SamePacket, PacketByPacket, RandomData, RandomDataByHardwareCount,
                               RandomDataOnAnyQueue, VerifiedRandomRing}) {
            SCOPED_TRACE(family);
            ENGINE_BENCH bench(family);
            bench.Adapter->Functions.GetHardwareTransmitCount = [](TULM_ADAPTER_NODE* adapter,
                                                                   auto*) {
                adapter->Statistics.PacketsSent += 3;  // segments
                return VEK_SUCCESS;
            };
            std::deque<TEST_FRAME> on_the_way;
            uint64_t frames = 0;
            bench.ConnectStation([&](const TEST_FRAME& frame) {
                on_the_way.push_back(frame);
                ++frames;
            });
            uint32_t busy_ms = 250;  // once the callback takes longer than the test waits
            bench.OnProgress([&] {
                if (on_the_way.empty()) return;
                bench.Inject(on_the_way.front());
                on_the_way.pop_front();
                VekDelayMilliseconds(std::exchange(busy_ms, 0));
            });
            // What an earlier run has left in the rings is none of the next one's.
            const auto leave_frame = [&] {
                bench.Inject(TestFrame(100));
                (void)VekSetCurrentRxQueue(bench.Handle, 1);  // it waits on queue 0
            };
            for (int run = 0; run < 2; ++run) {
                leave_frame();
                (void)TulmClearAdapterStatistics(bench.Adapter);
                frames = 0;
                EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, Changed(change, 6)),
                          VEK_SUCCESS);
                EXPECT_EQ(bench.Adapter->Statistics.VerificationSuccess, frames);
            }
            bench.ConnectStation([](const TEST_FRAME&) {});
            leave_frame();
            EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, Changed(change, 6)),
                      TULM_PACKET_NOT_RECEIVED);
        }
    }
}

TEST(TransmitAndReceive, DestinationsTakeTurnsAndSoonOnlyThoseThatAnswerAreWaitedFor) {
    ENGINE_BENCH bench;
    std::vector<int> third_bytes;
    bench.ConnectStation([&](const TEST_FRAME& frame) {
        third_bytes.push_back(frame[2]);
        if (frame[2] != 1 && third_bytes.size() != 3) bench.Inject(frame);
    });
    TULM_TXRX_PARAMETERS parameters = Changed(RandomData, 300);
    parameters.NumberOfDestinationAddresses = 3;
    const uint64_t start = MachineTime();
    EXPECT_EQ(TulmTestTransmitAndReceive(bench.Adapter, &parameters, nullptr, kStationAddress, 0,
                                         nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_LT(MachineTime() - start, 3'000'000);
    EXPECT_EQ(bench.Counts(), "300 199 199 0");
    third_bytes.resize(4);
    EXPECT_EQ(third_bytes, (std::vector{0, 1, 2, 0}));
}

TEST(TransmitAndReceive, DamagedRandomPacketsHardlyHoldUpATestThatGoesOn) {
    ENGINE_BENCH bench;
    bench.ConnectStation([&](TEST_FRAME frame) {
        frame.back() ^= 1;
        bench.Inject(frame);
    });
    const uint64_t start = MachineTime();
    EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, Changed(RandomDataToTheEnd, 20)),
              VEK_SUCCESS);
    EXPECT_LT(MachineTime() - start, 3'000'000);
    EXPECT_EQ(bench.Counts(), "20 20 0 20");
}

TEST(TransmitAndReceive, ForeignFramesDoNotProlongATestThatHasLostItsOwn) {
    for (const char* family : {"moxel", "brenq"}) {
        SCOPED_TRACE(family);
        ENGINE_BENCH bench(family);
        uint64_t frames = 0, last_foreign = 0;
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            if (++frames % 2 == 0) bench.Inject(frame);
        });
        bench.OnProgress([&] {
            if (MachineTime() - last_foreign < 100'000) return;
            last_foreign = MachineTime();
            bench.Inject(TestFrame(100));
        });
        TULM_TXRX_PARAMETERS parameters = TestPackets(200);
        parameters.ContinueAfterVerifyError = true;
        const uint64_t start = MachineTime();
        EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, parameters), VEK_SUCCESS);
        EXPECT_LT(MachineTime() - start, 3'000'000);
    }
}

// Stores 1 into the bench's stop word from another thread, once `ready` says so.
struct STOPPER {
    STOPPER(ENGINE_BENCH& bench, std::function<bool()> ready)
        : Thread([&bench, ready, this] {
              while (!Over && !ready()) std::this_thread::yield();
              bench.Stop = TULM_STOP;
          }) {}
    ~STOPPER() {
        Over = true;
        Thread.join();
    }

    TULM_SHARED<bool> Over = false;
    std::thread Thread;
};

TEST(TrafficThreads, TheWorkersResultsAreTheResult) {
    const struct {
        uint32_t damaged, refused_thread;
        VEK_STATUS status;
        bool unplugged = false;
    } cases[] = {
        {0, 0, VEK_SUCCESS},
        {7, 0, TULM_PACKET_VALIDATION_FAILED},
        {0, 1, VEK_THREAD_CREATION_FAILED},
        {0, 2, VEK_THREAD_CREATION_FAILED},
        {0, 0, TULM_PACKET_NOT_RECEIVED, true},
    };
    for (CHANGE* change : {SamePacket, PacketByPacket}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(&c - cases);
            ENGINE_BENCH bench;
            TULM_TXRX_PARAMETERS parameters =
                Changed(change, c.refused_thread != 0 ? TULM_NO_LIMIT : 20);
            parameters.Threads = 2;
            MachineCorruptFrame(bench.Device, c.damaged, 70, true);
            MachineFailService("CreateThread", c.refused_thread);
            if (c.unplugged) MachineDisconnect(bench.Device);
            const TULM_STATISTICS& counts = bench.Adapter->Statistics;
            const STOPPER stopper(bench, [&] {
                return (c.unplugged ? counts.PacketsSent : counts.GoodPackets) == 20;
            });
            EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, parameters), c.status);
        }
    }
}

TEST(TrafficThreads, AHardwareFailureFailsThePreloadedSender) {
    static TULM_STOP_WORD* stop;
    for (const uint32_t threads : {1, 2}) {
        ENGINE_BENCH bench;
        stop = &bench.Stop;
        bench.Handle->Table.TransmitPackets = [](auto...) {
            *stop = TULM_STOP;  // for the receiving worker
            return VEK_HARDWARE_FAILURE;
        };
        TULM_TXRX_PARAMETERS parameters = TestPackets(TULM_NO_LIMIT);
        parameters.Threads = threads;
        EXPECT_EQ(Start(TulmTestTransmitAndReceive, bench, parameters), TULM_SENDER_TEST_FAILED);
    }
}

TEST(TrafficThreads, EveryEndlessTestEndsWhenAnotherThreadStopsIt) {
    using RUN = std::function<VEK_STATUS(ENGINE_BENCH&, TULM_TXRX_PARAMETERS*)>;
    const auto traffic = [](TULM_TRAFFIC_TEST* test, CHANGE* change, uint32_t threads) -> RUN {
        return [=](ENGINE_BENCH& bench, TULM_TXRX_PARAMETERS* parameters) {
            change(*parameters);
            parameters->Threads = threads;
            return test(bench.Adapter, parameters, nullptr, bench.Adapter->MacAddress, 0, nullptr,
                        &bench.Stop);
        };
    };
    const auto time_sync = [](bool slave) -> RUN {
        return [=](ENGINE_BENCH& bench, TULM_TXRX_PARAMETERS*) {
            TULM_TIMESYNC_PARAMETERS timesync{};
            timesync.Slave = slave;
            timesync.ClockPeriod = {1600, 1};
            timesync.SamplesPerCorrection = 2;
            return TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop);
        };
    };
    const RUN runs[] = {
        time_sync(false),
        time_sync(true),
        traffic(TulmTestTransmit, SamePacket, 0),
        traffic(TulmTestTransmit, PacketByPacket, 0),
        traffic(TulmTestTransmitAndReceive, SamePacket, 0),
        traffic(TulmTestTransmitAndReceive, AllQueues, 2),
        traffic(TulmTestTransmitAndReceive, PacketByPacket, 0),
        traffic(TulmTestTransmitAndReceive, PacketByPacket, 2),
        traffic(TulmTestTransmitAndReceiveLockStep, PacketByPacket, 0),
        [](ENGINE_BENCH& b, auto* p) {
            return TulmTestReceive(b.Adapter, p, nullptr, 0, nullptr, &b.Stop);
        },
        [](ENGINE_BENCH& b, auto* p) {
            return TulmTestReceiveDump(b.Adapter, p, nullptr, &b.Stop);
        },
        [](ENGINE_BENCH& b, auto* p) { return TulmTestResponder(b.Adapter, p, nullptr, &b.Stop); },
        [](ENGINE_BENCH& b, auto*) { return TulmTestReceivePackets(b.Adapter, 0, 5, &b.Stop); },
        [](ENGINE_BENCH& b, auto*) {
            return TulmTestTransmitWithConfirm(b.Adapter, 0, ~0u, &b.Stop);
        },
        [](ENGINE_BENCH& b, auto*) {
            return TulmTestCommandedTransmit(b.Adapter, VEK_SPEED_40G, &b.Stop);
        },
        [](ENGINE_BENCH& b, auto*) {
            return TulmTestSender(b.Adapter, ~0u, nullptr, 0, nullptr, &b.Stop);
        },
    };
    for (const RUN& run : runs) {
        SCOPED_TRACE(&run - runs);
        ENGINE_BENCH bench("brenq queues=4");
        if (&run == std::end(runs) - 1) bench.ConnectResponder();
        TULM_TXRX_PARAMETERS parameters = TestPackets(TULM_NO_LIMIT);
        const auto start = std::chrono::steady_clock::now();
        const STOPPER stopper(bench, [&] {
            if (std::chrono::steady_clock::now() - start > std::chrono::milliseconds(50))
                bench.Stop = TULM_STOP;
            return false;
        });
        (void)run(bench, &parameters);
        EXPECT_EQ(bench.Stop, TULM_STOP);
        EXPECT_EQ(bench.Adapter->TestState, TULM_STATE_IDLE);
    }
}

}  // namespace
