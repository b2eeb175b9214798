#include "engine/lock_step.h"

#include <gtest/gtest.h>

#include <map>
#include <tuple>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/parts/frame.h"
#include "testing/fail_each_step_fixture.h"

namespace {

enum FORM { PLAIN, BURST, OFFLOAD, TOLERANT };
enum MISHAP { NONE, DROP, DAMAGE, BREAK, REPEAT, FOREIGN_FIRST, FOREIGN_ONLY, WRONG_FIRST, FLOOD };

VEK_STATUS RunForm(ENGINE_BENCH& bench, FORM form, TULM_TXRX_PARAMETERS parameters) {
    const uint8_t* own = bench.Adapter->MacAddress;
    if (form == TOLERANT) {
        return _TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance(
            bench.Adapter, &parameters, own, 0, nullptr, &bench.Stop);
    }
    if (form == BURST) parameters.BytesPerTransmit = 101;
    if (form == OFFLOAD) {
        parameters.EnableOffloads = VEK_CAPABILITY_IPV4_CHECKSUM;
        parameters.PacketFormat = TulmPacketFormat(8, TULM_PATTERN_INCREMENTING);
    }
    return TulmTransmitAndReceiveLockStep(bench.Adapter, &parameters, own, 0, nullptr, &bench.Stop);
}

// A loop in which something happens to the third frame.
void Arrange(ENGINE_BENCH& bench, MISHAP mishap) {
    if (mishap == DROP) return MachineDropFrame(bench.Device, 3);
    if (mishap == DAMAGE || mishap == BREAK)
        return MachineCorruptFrame(bench.Device, 3, 70, mishap == DAMAGE);
    if (mishap == REPEAT) return MachineRepeatFrame(bench.Device, 3);
    if (mishap == NONE) return;
    bench.ConnectStation([&bench, mishap, count = 0](const TEST_FRAME& frame) mutable {
        if (++count != 3) return bench.Inject(frame);
        const bool foreign = mishap == FOREIGN_FIRST || mishap == FOREIGN_ONLY;
        const TEST_FRAME other = FrameTo(foreign ? kForeignAddress : bench.Adapter->MacAddress);
        for (int i = 0; i < (mishap == FLOOD ? 500 : 1); ++i) bench.Inject(other);
        if (mishap != FOREIGN_ONLY) bench.Inject(frame);
    });
}

TEST(LockStep, EachFormJudgesWhatHappensToItsThirdFrame) {
    constexpr VEK_STATUS kMissing = TULM_PACKET_NOT_RECEIVED, kBad = TULM_PACKET_VALIDATION_FAILED;
    const struct {
        FORM form;
        MISHAP mishap;
        bool goes_on;
        VEK_STATUS status;
        const char* counts;
    } cases[] = {
        {PLAIN, NONE, false, VEK_SUCCESS, "6 6 6 0"},
        {PLAIN, DROP, false, kMissing, "3 2 2 0"},
        {PLAIN, DROP, true, VEK_SUCCESS, "6 5 5 0"},
        {PLAIN, BREAK, false, kMissing, "3 2 2 0"},
        {PLAIN, DAMAGE, false, kBad, "3 3 2 1"},
        {PLAIN, DAMAGE, true, VEK_SUCCESS, "6 6 5 1"},
        {PLAIN, REPEAT, false, VEK_SUCCESS, "6 6 6 0"},
        {PLAIN, FOREIGN_FIRST, false, VEK_SUCCESS, "6 6 6 0"},
        {PLAIN, FOREIGN_ONLY, false, kBad, "3 2 2 0"},
        {PLAIN, WRONG_FIRST, false, VEK_SUCCESS, "6 7 6 0"},
        {PLAIN, FLOOD, false, kBad, "3 502 2 1"},
        {BURST, NONE, false, VEK_SUCCESS, "6 6 6 0"},
        {BURST, DROP, false, VEK_SUCCESS, "6 5 5 0"},  // half a burst ends only its cycle
        {BURST, DAMAGE, false, VEK_SUCCESS, "6 5 5 0"},
        {BURST, FOREIGN_FIRST, false, VEK_SUCCESS, "6 6 6 0"},
        {BURST, FLOOD, false, kBad, "4 2 2 1"},
        {OFFLOAD, NONE, false, VEK_SUCCESS, "6 6 6 0"},
        {OFFLOAD, DROP, false, kMissing, "3 2 2 0"},
        {OFFLOAD, DAMAGE, false, kBad, "3 2 2 1"},
        {OFFLOAD, DAMAGE, true, VEK_SUCCESS, "6 5 5 1"},
        {OFFLOAD, FOREIGN_FIRST, false, VEK_SUCCESS, "6 6 6 0"},
        {OFFLOAD, FLOOD, false, kBad, "3 2 2 1"},
        {TOLERANT, DROP, false, kMissing, "3 2 2 0"},
        {TOLERANT, DAMAGE, false, kBad, "3 3 2 1"},
        {TOLERANT, FOREIGN_ONLY, false, VEK_SUCCESS, "6 5 5 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        if (c.mishap == FLOOD) {
            ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 1024, 0), VEK_SUCCESS);
            StartTraffic(bench.Handle);
        }
        Arrange(bench, c.mishap);
        // An earlier test has filled the ring.
        for (int i = 0; i < 100; ++i) bench.Inject(FrameTo(bench.Adapter->MacAddress));
        TULM_TXRX_PARAMETERS parameters = TestPackets(6);
        parameters.ContinueOnMissingPacket = parameters.ContinueAfterVerifyError = c.goes_on;
        EXPECT_EQ(RunForm(bench, c.form, parameters), c.status);
        EXPECT_EQ(bench.Counts(), c.counts);
    }
}

TEST(LockStep, ARunThatGoesOnAfterFailuresEndsWithItsLastCycle) {
    ENGINE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters = TestPackets(3);
    parameters.ContinueOnMissingPacket = parameters.ContinueAfterVerifyError = true;
    Arrange(bench, FOREIGN_ONLY);
    EXPECT_EQ(RunForm(bench, PLAIN, parameters), TULM_PACKET_VALIDATION_FAILED);

    MachineDisconnect(bench.Device);
    parameters.PacketsToSend = 0;
    EXPECT_EQ(RunForm(bench, OFFLOAD, parameters), TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, 3u + 11);
}

TEST(LockStep, TheTolerantFormEndsAfterElevenCyclesThatBroughtForeignFramesOnly) {
    const struct {
        uint64_t returned;  // each packet of this number
        VEK_STATUS status;
        const char* counts;
    } cases[] = {{11, VEK_SUCCESS, "22 2 2 0"}, {12, TULM_PACKET_NOT_RECEIVED, "11 0 0 0"}};
    for (const auto& c : cases) {
        ENGINE_BENCH bench;
        bench.ConnectStation([&, count = 0u](const TEST_FRAME& frame) mutable {
            bench.Inject(++count % c.returned == 0 ? frame : FrameTo(kForeignAddress));
        });
        TULM_TXRX_PARAMETERS parameters = TestPackets(2);
        parameters.PacketsToReceive = 2;
        EXPECT_EQ(RunForm(bench, TOLERANT, parameters), c.status);
        EXPECT_EQ(bench.Counts(), c.counts);
    }
}

TEST(LockStep, AStopEndsABurstBehindThePacketOnItsWay) {
    ENGINE_BENCH bench;
    bench.ConnectStation([&](const TEST_FRAME& frame) {
        if (bench.Adapter->Statistics.PacketsSent == 2) bench.Stop = TULM_STOP;
        bench.Inject(frame);
    });
    TULM_TXRX_PARAMETERS parameters = TestPackets(0);
    parameters.BytesPerTransmit = UINT32_MAX;
    EXPECT_EQ(_TulmGenericTestTransmitAndReceiveLockStepEx(
                  bench.Adapter, &parameters, bench.Adapter->MacAddress, 0, nullptr, &bench.Stop),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "3 3 3 0");
}

TEST(LockStep, NoFormPassesWithoutLinkMemoryOrAPacket) {
    for (const FORM form : {PLAIN, BURST, TOLERANT, OFFLOAD}) {
        SCOPED_TRACE(form);
        ENGINE_BENCH bench;
        FailEachStep({.Event = MACHINE_ALLOCATION, .Last = 2}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status = RunForm(bench, form, TestPackets(1));
            step.Disarm();
            EXPECT_EQ(status, VEK_NOT_ENOUGH_SPACE);
        });
        VekFreeMemory(std::exchange(bench.Adapter->PacketContext, nullptr));
        EXPECT_EQ(RunForm(bench, form, TestPackets(1)), TULM_PACKET_VALIDATION_FAILED);
        BrenqModelPlugCable(bench.Device, false);
        EXPECT_EQ(RunForm(bench, form, TestPackets(1)), VEK_NO_LINK);
        EXPECT_EQ(bench.Counts(), "0 0 0 0");
    }
}

TEST(LockStep, TheHardwaresSegmentsEqualThoseMadeInSoftware) {
    ENGINE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters = TestPackets(20);
    parameters.EnableOffloads = VEK_CAPABILITY_TSO;
    parameters.PacketFormat = TulmPacketFormat(6, TULM_PATTERN_RANDOM);
    parameters.GenerateRandomPacketSize = true;
    parameters.MinRandomPacketSize = 1600;
    parameters.MaxRandomPacketSize = 2000;
    const uint32_t segment_size = 500;
    ASSERT_EQ(VekSetTsoConfiguration(bench.Handle, &segment_size), VEK_SUCCESS);
    EXPECT_EQ(RunForm(bench, PLAIN, parameters), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "20 80 80 0");
}

TEST(LockStep, ThePacketsThatTheHardwareFinishesAreRightOnTheWire) {
    constexpr uint8_t kTcpOnIpv6 = 5, kTcp = 6, kUdp = 8;
    constexpr VEK_CAPABILITY_MASK kIp = VEK_CAPABILITY_IPV4_CHECKSUM;
    for (const char* family : {"brenq", "lorvex", "dovra device=0x46C0"}) {
        for (const auto& [type, offloads, size] :
             {std::tuple{kTcp, kIp | VEK_CAPABILITY_TCP_CHECKSUM, 100u},
              {kTcp, VEK_CAPABILITY_TSO, 100u},
              {kTcp, VEK_CAPABILITY_TSO, 54u},  // without payload
              {kTcpOnIpv6, VEK_CAPABILITY_TCP_CHECKSUM, 100u},
              {kUdp, kIp | VEK_CAPABILITY_UDP_CHECKSUM, 100u}}) {
            SCOPED_TRACE(std::string(family) + " " + std::to_string(offloads));
            ENGINE_BENCH bench(family);
            // At 40 GbE there is one type only. Those on IPv6 are built whole.
            const uint32_t descriptors = family != std::string("brenq") && type != kTcpOnIpv6 &&
                                         VekIsCapabilitySupported(bench.Handle, offloads);
            bench.ConnectStation([&](const TEST_FRAME& frame) {
                EXPECT_EQ(VekGetTxDescriptorType(bench.Handle), descriptors);
                const MACHINE_HEADERS headers = MachineParseFrame(frame);
                EXPECT_NE(headers.Transport, MACHINE_TRANSPORT::OTHER);
                EXPECT_FALSE(MachineIsIpChecksumWrong(frame, headers));
                EXPECT_FALSE(MachineIsTransportChecksumWrong(frame, headers));
                bench.Inject(frame);
            });
            TULM_TXRX_PARAMETERS parameters = TestPackets(3);
            parameters.EnableOffloads = offloads;
            parameters.PacketSize = size;
            parameters.PacketFormat = TulmPacketFormat(type, TULM_PATTERN_INCREMENTING);
            EXPECT_EQ(RunForm(bench, PLAIN, parameters), VEK_SUCCESS);
            EXPECT_EQ(bench.Counts(), "3 3 3 0");
            EXPECT_EQ(VekGetTxDescriptorType(bench.Handle), 0u);
        }
    }
}

TEST(LockStep, EveryPacketGetsTheNextTagAndMustBringItBack) {
    ENGINE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters = TestPackets(4);
    parameters.VlanStrippingEnabled = true;
    uint32_t control = 0xFFFF'0001, vlan = 4094;
    for (const uint32_t expected : {0x0FFF'0005u, 0x0000'0005u}) {
        EXPECT_EQ(_TulmSetNextVlanTag(bench.Adapter, &parameters, &control, &vlan), VEK_SUCCESS);
        EXPECT_EQ(control, expected);
    }
    parameters.VlanFilteringEnabled = true;
    ASSERT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(RunForm(bench, PLAIN, parameters), VEK_SUCCESS);
    bench.ConnectStation([&](TEST_FRAME frame) {
        frame[15] = 1;
        bench.Inject(frame);
    });
    EXPECT_EQ(RunForm(bench, PLAIN, parameters), TULM_VLAN_VALIDATION_FAILED);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, 6u);
}

TEST(LockStepWorkers, AnAllocationThatFailsLeavesNothing) {
    ENGINE_BENCH bench;
    VEK_SPIN_LOCK lock{};
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        step.Arm();
        TULM_THREAD_CONTEXT* contexts = _TulmAllocateThreadContexts(bench.Adapter, &lock, 3);
        step.ExpectReported(contexts != nullptr);
        if (contexts != nullptr) _TulmFreeThreadContexts(bench.Adapter, contexts, 3);
        EXPECT_EQ(bench.Adapter->ThreadQueues, nullptr);
    });
}

constexpr uint32_t kSourceHost = 29;  // the last byte of the IPv4 source, which is not compared

std::map<uint32_t, uint8_t> HostsThatReachEachQueue(ENGINE_BENCH& bench, uint32_t queues) {
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    for (uint32_t queue = 0; queue < queues; ++queue) {
        EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        EXPECT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
    }
    TEST_FRAME frame(100);
    TulmBuildPacketWithFormat(bench.Adapter, bench.Adapter->MacAddress, 6, 0, 100, nullptr, 0,
                              frame.data());
    std::map<uint32_t, uint8_t> hosts;
    for (uint8_t host = 0; host < 200; ++host) {
        frame[kSourceHost] = host;
        bench.Inject(frame);
        for (uint32_t queue = 0; queue < queues; ++queue) {
            if (!ReceiveTestFrame(bench.Handle, queue).empty()) hosts[queue] = host;
        }
    }
    return hosts;
}

TEST(LockStepThreads, EachWorkerHasItsQueueAndAddress) {
    for (const uint32_t refused : {0, 3}) {
        SCOPED_TRACE(refused);
        ENGINE_BENCH bench;
        TULM_TXRX_PARAMETERS parameters = TestPackets(300);
        parameters.PacketFormat = TulmPacketFormat(6, TULM_PATTERN_RANDOM);
        parameters.GenerateRandomPacketSize = parameters.EnableThreadedTxrx = true;
        parameters.MaxRandomPacketSize = 1000;
        parameters.Threads = 4;
        const uint32_t count = _TulmGetTxRxThreadCount(&bench.Handle, &parameters);
        ASSERT_EQ(count, 4u);

        VEK_SPIN_LOCK lock{};
        TULM_THREAD_CONTEXT* contexts = _TulmAllocateThreadContexts(bench.Adapter, &lock, count);
        for (uint32_t i = 0; i < count; ++i) {
            contexts[i] = {bench.Adapter, &parameters, kStationAddress, i, 0, nullptr, {},
                           &bench.Stop,   VEK_SUCCESS, contexts[i].Lock};
        }
        const auto hosts = HostsThatReachEachQueue(bench, count);
        bench.ConnectStation([&](TEST_FRAME frame) {
            std::swap_ranges(&frame[0], &frame[6], &frame[6]);
            frame[kSourceHost] =
                hosts.at(static_cast<uint8_t>(frame[2] - bench.Adapter->MacAddress[2]));
            bench.Inject(frame);
        });
        MachineFailService("CreateThread", refused);
        EXPECT_EQ(_TulmRunTxRxThreads(_TulmGenericTransmitReceiveThread, contexts, count),
                  refused == 0 ? VEK_SUCCESS : VEK_THREAD_CREATION_FAILED);
        EXPECT_EQ(contexts[1].Result, VEK_SUCCESS);
        _TulmFreeThreadContexts(bench.Adapter, contexts, count);
        const TULM_STATISTICS& statistics = bench.Adapter->Statistics;
        EXPECT_GE(statistics.PacketsSent, 300u);
        EXPECT_EQ(statistics.PacketsReceived, statistics.PacketsSent);
        EXPECT_EQ(statistics.VerificationSuccess, statistics.PacketsSent);
    }
}

}  // namespace
