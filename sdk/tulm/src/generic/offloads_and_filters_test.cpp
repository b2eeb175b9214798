// The tests of offloads and receive filters, through their entry points: on the 40 GbE adapter, and
// on other families for what that lacks.
#include <gtest/gtest.h>

#include <cstdlib>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "generic/checksum_offload.h"
#include "generic/tunnels.h"
#include "generic/vlan.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/brenq/feature_model.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/models/dovra/ipsec_model.h"
#include "machine/models/lorvex/flow_filter_model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/memory_model.h"
#include "machine/models/lorvex/traffic_model.h"
#include "machine/parts/wire.h"
#include "testing/trace_fixture.h"
#include "tulm/feature_entries.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/packet_state.h"

namespace {

using FEATURE = BRENQ_MODEL_FEATURE;

constexpr char kK366[] = "dovra device=0x46C0";
constexpr VEK_CAPABILITY_MASK kOffloadsAfterReset = 0x50;  // of the 10 GbE adapter

// The packets are the same in every run.
struct FEATURE_BENCH : ENGINE_BENCH {
    explicit FEATURE_BENCH(const char* family = "brenq")
        : ENGINE_BENCH(family, 1, "", kTrafficFlags | VEK_INIT_VSI_LOOPBACK) {
        TulmSeedRandom();
        std::srand(1);
        TulmShuffleRandomTable(Adapter, true);
        RequireSuccess(VekStopAdapter(Handle), "stopping");
    }
    VEK_STATUS Run(uint32_t test) {
        return TulmPerformDiagnosticTest(Adapter, nullptr, 0, test, &Stop, nullptr, nullptr);
    }
    uint64_t Sent() const { return Adapter->Statistics.PacketsSent; }
    std::vector<uint8_t> Address() const {
        std::vector<uint8_t> address(6);
        RequireSuccess(VekReadAdapterMacAddress(Handle, address.data()), "reading the address");
        return address;
    }
};

struct FEATURE_TEST {
    const char* Name;
    const char* Family;
    uint32_t Id;
    uint64_t Packets;  // that the engine sends; 0: they are not counted there
    VEK_STATUS WithoutMemory = VEK_NOT_ENOUGH_SPACE;
};

constexpr FEATURE_TEST kTests[] = {
    {"Vlan", "brenq", TULM_TEST_VLAN, 0},
    {"TxChecksum", "brenq", TULM_TEST_TX_CHECKSUM_OFFLOAD, 45'000, TULM_NO_TRANSMIT_RESOURCE},
    {"RxChecksum", "brenq", TULM_TEST_RX_CHECKSUM_OFFLOAD, 30'000},
    {"Rss", "brenq", TULM_TEST_RSS, 512},
    {"RxFilters", "brenq", TULM_TEST_RX_FILTERS, 0},
    {"RxFiltersOfK369", "dovra device=0x45C0", TULM_TEST_RX_FILTERS, 0},  // has five
    {"RxFiltersOfK302", "dovra device=0x4040", TULM_TEST_RX_FILTERS, 0},
    {"SctpTx", "brenq", TULM_TEST_SCTP_TX_CRC, 100},
    {"SctpRx", "brenq", TULM_TEST_SCTP_RX_CRC, 200},
    {"NvgreFiltering", "brenq", TULM_TEST_NVGRE_FILTERING, 500},
    {"VxlanFiltering", "brenq", TULM_TEST_VXLAN_FILTERING, 500},
    {"NvgreOffload", "brenq", TULM_TEST_NVGRE_OFFLOAD, 200},
    {"VxlanOffload", "brenq", TULM_TEST_VXLAN_OFFLOAD, 200},
    {"LinkSec", "lorvex", TULM_TEST_LINKSEC, 100},
    {"LinkSecOfK366", kK366, TULM_TEST_LINKSEC, 100},
    {"LinkSecOfQxv10", "dovra device=0x4540", TULM_TEST_LINKSEC, 100},
    {"IpSec", "lorvex", TULM_TEST_IPSEC, 1500},
    {"IpSecOfK366", kK366, TULM_TEST_IPSEC, 1500},
    {"IpSecWithTso", kK366, TULM_TEST_IPSEC_WITH_TSO, 1500},
    {"TimeSync", "lorvex", TULM_TEST_TIME_SYNC, 256},
    {"WakeUp", "lorvex", TULM_TEST_WAKE_UP_FILTERS, 3, VEK_ALLOCATION_FAILED},
    {"FiveTuple", "lorvex", TULM_TEST_FIVE_TUPLE_FILTERS, 256},
    {"FiveTupleOfK330", "dovra device=0x4700", TULM_TEST_FIVE_TUPLE_FILTERS, 16},
    {"FiveTupleOfK475", "dovra device=0x4740", TULM_TEST_FIVE_TUPLE_FILTERS, 16},
    {"Strandel", "lorvex", TULM_TEST_STRANDEL_FILTERS, 3 * 8191},
};

using OffloadOrFilterTest = testing::TestWithParam<FEATURE_TEST>;

TEST_P(OffloadOrFilterTest, PassesOnAHealthyAdapterAndLeavesItStopped) {
    FEATURE_BENCH bench(GetParam().Family);
    const std::vector<uint8_t> own = bench.Address();
    VEK_IPSEC_CONFIGURATION found{}, left{};
    (void)VekGetIpSecConfiguration(bench.Handle, &found);
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(bench.Run(GetParam().Id), VEK_SUCCESS) << trace.Text();
    (void)VekGetIpSecConfiguration(bench.Handle, &left);
    EXPECT_EQ(left.Count, found.Count);
    if (VekIsCapabilitySupported(bench.Handle, VEK_CAPABILITY_IPSEC)) {
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_IPSEC), VEK_SUCCESS);
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    }
    uint32_t wake_ups = 0;
    (void)VekGetWakeUpStatus(bench.Handle, &wake_ups);
    EXPECT_EQ(wake_ups, 0u);
    if (GetParam().Packets != 0) {
        EXPECT_EQ(bench.Sent(), GetParam().Packets);
    }
    EXPECT_TRUE(_VekIsAdapterStopped(bench.Handle));
    EXPECT_EQ(VekGetEnabledOffloads(bench.Handle) & ~kOffloadsAfterReset, 0u);
    EXPECT_EQ(TulmIsTestInProgress(bench.Adapter), TULM_STATE_IDLE);
    std::vector<uint8_t> other(6);
    (void)VekReadReceiveAddress(bench.Handle, 1, other.data(), nullptr, nullptr);
    EXPECT_EQ(other, std::vector<uint8_t>(6));
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Address(), own);
}

// The first callback comes while the test waits for its link.
TEST_P(OffloadOrFilterTest, SendsNothingOnceItIsStopped) {
    FEATURE_BENCH bench(GetParam().Family);
    // The first phase of the VLAN test is a loopback test of 5000 packets, with its own rules.
    const uint64_t first_phase = GetParam().Id == TULM_TEST_VLAN ? 5000 : 0;
    bench.StopWhen([&] { return bench.Sent() >= first_phase; });
    EXPECT_EQ(bench.Run(GetParam().Id), VEK_SUCCESS);
    EXPECT_EQ(bench.Sent(), first_phase);
    EXPECT_TRUE(_VekIsAdapterStopped(bench.Handle));
}

INSTANTIATE_TEST_SUITE_P(Each, OffloadOrFilterTest, testing::ValuesIn(kTests),
                         [](const auto& row) { return row.param.Name; });

TEST(OffloadsAndFilters, EachBrokenFeatureIsFoundAndNoTunnelStaysBehind) {
    constexpr VEK_STATUS kInvalid = TULM_PACKET_VALIDATION_FAILED;
    const struct {
        FEATURE Broken;
        uint32_t Test;
        VEK_STATUS Status;
        const char* Text;
    } cases[] = {
        {FEATURE::TAG_STRIPPING, TULM_TEST_VLAN, TULM_VLAN_VALIDATION_FAILED, ""},
        {FEATURE::VLAN_FILTER, TULM_TEST_VLAN, kInvalid, "with a disabled VLAD ID"},
        {FEATURE::IP_INSERTION, TULM_TEST_TX_CHECKSUM_OFFLOAD, kInvalid, "Checksum = 0x0000.  Exp"},
        {FEATURE::TRANSPORT_INSERTION, TULM_TEST_TX_CHECKSUM_OFFLOAD, kInvalid, "offload failure"},
        {FEATURE::IP_CHECK, TULM_TEST_RX_CHECKSUM_OFFLOAD, kInvalid, "failed to set IPE bit"},
        {FEATURE::HASH, TULM_TEST_RSS, kInvalid, "0 Hardware Hash 99d908af Expected Hash 19d908af"},
        {FEATURE::PACKET_TYPE, TULM_TEST_RSS, kInvalid, "wrong RSSTYPE"},
        {FEATURE::REDIRECTION, TULM_TEST_RSS, kInvalid, "erroneously received in queue 0"},
        {FEATURE::ADDRESS_FILTERS, TULM_TEST_RX_FILTERS, TULM_UNEXPECTED_PACKET, "Negative test"},
        {FEATURE::PROMISCUOUS_UNICAST, TULM_TEST_RX_FILTERS, TULM_PACKET_NOT_RECEIVED,
         "received 6"},
        {FEATURE::PROMISCUOUS_MULTICAST, TULM_TEST_RX_FILTERS, TULM_PACKET_NOT_RECEIVED,
         "received 6"},
        {FEATURE::TRANSPORT_INSERTION, TULM_TEST_SCTP_TX_CRC, kInvalid, ""},
        {FEATURE::TRANSPORT_CHECK, TULM_TEST_SCTP_RX_CRC, kInvalid, ""},
        {FEATURE::CLOUD_FILTERS, TULM_TEST_NVGRE_FILTERING, TULM_PACKET_NOT_RECEIVED,
         "default queue"},
        {FEATURE::CLOUD_FILTERS, TULM_TEST_VXLAN_FILTERING, TULM_PACKET_NOT_RECEIVED,
         "in VXLAN filt"},
        {FEATURE::IP_CHECK, TULM_TEST_NVGRE_OFFLOAD, kInvalid, "Rx offload failed"},
        {FEATURE::TRANSPORT_CHECK, TULM_TEST_VXLAN_OFFLOAD, kInvalid, "Rx offload failed"},
        {FEATURE::IP_INSERTION, TULM_TEST_VXLAN_OFFLOAD, kInvalid, "Tx offload failed"},
        {FEATURE::TRANSPORT_INSERTION, TULM_TEST_NVGRE_OFFLOAD, kInvalid, "Tx offload failed"},
    };
    FEATURE_BENCH bench;  // one for all: each test has to run after another one failed
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        BrenqModelBreakFeature(bench.Device, c.Broken);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(bench.Run(c.Test), c.Status);
        EXPECT_NE(trace.Text().find(c.Text), std::string::npos) << trace.Text();
        EXPECT_TRUE(_VekIsAdapterStopped(bench.Handle));
        EXPECT_TRUE(BrenqModelSwitch(bench.Device).Tunnels.empty());
        EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vsis.front().CloudFilters.empty());
    }
}

TEST(OffloadsAndFilters, EachBrokenFeatureOfThe10GbeAdapterIsFound) {
    const struct {
        uint32_t Register, Mask, Value;
        uint32_t Test;
        VEK_STATUS Status;
        const char* Text;
    } cases[] = {
        {0x5188, 0x01, 0, TULM_TEST_TIME_SYNC, TULM_TIME_SYNC_TEST_FAILED, ""},
        {0x5810, 0x04, 0x04, TULM_TEST_WAKE_UP_FILTERS, TULM_WAKE_UP_NOT_DETECTED,
         "for MAG / MC / BC."},
        {0x5810, 0x10, 0x10, TULM_TEST_WAKE_UP_FILTERS, TULM_WAKE_UP_NOT_DETECTED, "for MAG / EX."},
        {0x5810, 0x02, 0x02, TULM_TEST_WAKE_UP_FILTERS, TULM_WAKE_UP_NOT_DETECTED, "for BC / MC."},
        {0x5C00 + 4 * (0x2F / 4), 0xFF00'0000, 0, TULM_TEST_RSS, TULM_HARDWARE_CONFIGURATION_FAILED,
         "calcualated Rx Queue 15, In Hw 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        FEATURE_BENCH bench("lorvex");
        ModelForceBits(bench.Device, c.Register, c.Mask, c.Value);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(bench.Run(c.Test), c.Status);
        EXPECT_NE(trace.Text().find(c.Text), std::string::npos) << trace.Text();
    }
}

TEST(OffloadsAndFilters, AnAdapterThatSendsNothingFailsEachTest) {
    const struct {
        uint32_t Test;
        VEK_STATUS Status;
    } cases[] = {
        {TULM_TEST_TX_CHECKSUM_OFFLOAD, TULM_PACKET_VALIDATION_FAILED},
        {TULM_TEST_RX_CHECKSUM_OFFLOAD, TULM_PACKET_NOT_RECEIVED},
        {TULM_TEST_SCTP_TX_CRC, TULM_PACKET_VALIDATION_FAILED},
        {TULM_TEST_VXLAN_FILTERING, TULM_PACKET_NOT_SENT},
        {TULM_TEST_VXLAN_OFFLOAD, TULM_PACKET_NOT_SENT},
    };
    FEATURE_BENCH bench;
    BrenqModelHoldTransmit(bench.Device, true);
    for (const auto& c : cases) EXPECT_EQ(bench.Run(c.Test), c.Status) << c.Test;
}

TEST(OffloadsAndFilters, AStopWhileAFrameIsMissingIsNoFailure) {
    // Progress is called in the wait for a frame that should arrive on queue 0.
    constexpr struct {
        uint32_t Test, FrameToQueue0 = 1;
    } kCases[] = {{TULM_TEST_TX_CHECKSUM_OFFLOAD},
                  {TULM_TEST_RX_CHECKSUM_OFFLOAD},
                  {TULM_TEST_LINKSEC},
                  {TULM_TEST_RSS, 13},
                  {TULM_TEST_SCTP_TX_CRC},
                  {TULM_TEST_SCTP_RX_CRC},
                  {TULM_TEST_TIME_SYNC},
                  {TULM_TEST_WAKE_UP_FILTERS},
                  {TULM_TEST_IPSEC},
                  {TULM_TEST_FIVE_TUPLE_FILTERS},
                  {TULM_TEST_STRANDEL_FILTERS, 128},
                  {TULM_TEST_FCOE}};
    FEATURE_BENCH bench("lorvex");
    for (const auto [test, frame] : kCases) {
        SCOPED_TRACE(TulmGetTestName(test));
        (void)TulmClearAdapterStatistics(bench.Adapter);
        MachineDropFrame(bench.Device, frame);
        bench.StopWhen([&, frame] { return bench.Sent() >= frame; });
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS);
        EXPECT_EQ(bench.Sent(), frame);
    }
}

TEST(OffloadsAndFilters, NoTestPassesWithoutItsBuffers) {
    for (const FEATURE_TEST& test : kTests) {
        if (test.Id == TULM_TEST_VLAN) continue;  // its first buffers are the loopback test's
        SCOPED_TRACE(test.Name);
        FEATURE_BENCH bench(test.Family);
        // These callbacks come in the wait for the link; some tests allocate before that.
        bench.OnProgress([] { MachineFail(MACHINE_ALLOCATION, 1); });
        if (test.Id >= TULM_TEST_NVGRE_FILTERING || test.Id == TULM_TEST_STRANDEL_FILTERS ||
            test.Id == TULM_TEST_IPSEC || test.Id == TULM_TEST_IPSEC_WITH_TSO) {
            MachineFail(MACHINE_ALLOCATION, 1);
        }
        EXPECT_EQ(bench.Run(test.Id), test.WithoutMemory);
    }
}

TEST(FlowFilterTests, FindEveryDefectAndPassOnceItIsGone) {
    constexpr char kK330[] = "dovra device=0x4700", kLorvex[] = "lorvex";
    constexpr uint32_t kFlows = 150;  // more than there are queues
    constexpr uint32_t kTuple = TULM_TEST_FIVE_TUPLE_FILTERS, kFlow = TULM_TEST_STRANDEL_FILTERS;
    const auto write = [](uint32_t offset, uint32_t value) {
        return [=](FEATURE_BENCH& bench) {
            bench.OnProgress([=, &bench] { ModelSetRegister(bench.Device, offset, value); });
        };
    };
    const auto misdirect = [](uint32_t filter) {
        return [=](auto& bench) { LorvexModelMisdirectFlowFilter(bench.Device, filter); };
    };
    const auto lose = [](uint32_t frame) {
        return [=](auto& bench) { MachineDropFrame(bench.Device, frame); };
    };
    const auto send_to_a_stranger = [&](uint32_t frame) {
        return [=](FEATURE_BENCH& bench) {
            MachineCorruptFrame(bench.Device, frame, 5, true);
            write(0x5080, 0x700)(bench);  // takes every address
        };
    };
    const auto hold = [](auto& bench) { LorvexModelHoldTransmit(bench.Device, true); };
    const struct {
        const char* Family;
        uint32_t Test;
        std::function<void(FEATURE_BENCH&)> Break;
        VEK_STATUS Status;
        uint64_t Sent;
        const char* Text;
    } cases[] = {
        {kK330, kTuple, write(0x59F4, 0x1002'0111), TULM_PACKET_NOT_RECEIVED, 11, "in 5 Tuple"},
        {kLorvex, kTuple, write(0xE824, 3 << 21), TULM_PACKET_NOT_RECEIVED, 19, "in 5 Tuple"},
        {kLorvex, kTuple, lose(20), TULM_PACKET_NOT_RECEIVED, 20, "in 5 Tuple"},
        {kLorvex, kTuple, send_to_a_stranger(20), TULM_PACKET_VALIDATION_FAILED, 256, ""},
        {kLorvex, kTuple, hold, TULM_TRANSMIT_FAILURE, 0, ""},
        {kLorvex, kFlow, misdirect(7), TULM_PACKET_NOT_RECEIVED, 7,
         "Missed count 1, Packet count 12 \n"},
        {kLorvex, kFlow, misdirect(kFlows + 7), TULM_PACKET_NOT_RECEIVED, kFlows + 13,
         "Received in default queue instead \n"},
        {kLorvex, kFlow, lose(20), TULM_PACKET_NOT_RECEIVED, 20, "No packet received in Strandel"},
        {kLorvex, kFlow, send_to_a_stranger(20), TULM_PACKET_VALIDATION_FAILED, 20, ""},
        {kLorvex, kFlow, hold, VEK_NOT_ENOUGH_SPACE, 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        FEATURE_BENCH bench(c.Family);
        if (c.Test == kFlow)
            bench.Handle->Table.GetFilterCapability = [](auto, auto) { return kFlows; };
        c.Break(bench);
        {
            const TRACE_RECORDER trace(VEK_TRACE_ERROR);
            EXPECT_EQ(bench.Run(c.Test), c.Status);
            EXPECT_EQ(bench.Sent(), c.Sent);
            EXPECT_NE(trace.Text().find(c.Text), std::string::npos) << trace.Text();
        }
        bench.OnProgress([] {});
        if (c.Family == kLorvex) LorvexModelHoldTransmit(bench.Device, false);
        EXPECT_EQ(bench.Run(c.Test), VEK_SUCCESS);
    }
}

void ExpectIpSecFailure(FEATURE_BENCH& bench, uint32_t test, const char* text) {
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(bench.Run(test), TULM_PACKET_VALIDATION_FAILED);
    EXPECT_TRUE(trace.Has(text)) << trace.Text();
    EXPECT_FALSE(VekIsOffloadEnabled(bench.Handle, VEK_CAPABILITY_IPSEC));
}

// The first frame is AH, the second ESP. A segment that does not match is passed over, so that in
// the end one is missing.
TEST(IpSecTest, FindsEachDefectOfTheEngine) {
    using DEFECT = MACHINE_IPSEC_DEFECT;
    const struct {
        uint32_t Test;
        MACHINE_IPSEC_FAULT Fault;
        const char* Text;
    } cases[] = {
        {TULM_TEST_IPSEC, {DEFECT::UNCHECKED, 1}, "Receive Flags 0008"},
        {TULM_TEST_IPSEC, {DEFECT::GARBLED, 1}, "IpSec offload failure.\n"},
        {TULM_TEST_IPSEC, {DEFECT::GARBLED, 2}, "Receive Flags 65537\n"},
        {TULM_TEST_IPSEC, {DEFECT::LOST, 700}, "No packet received in Ipsec offload test.\n"},
        {TULM_TEST_IPSEC_WITH_TSO, {DEFECT::UNCHECKED, 9}, "IpSec offload  along with TSo fail"},
        {TULM_TEST_IPSEC_WITH_TSO, {DEFECT::GARBLED, 9}, "No packet received in TX checksum"},
        {TULM_TEST_IPSEC_WITH_TSO, {DEFECT::LOST, 1501}, "No packet received in TX checksum"},
    };
    FEATURE_BENCH bench(kK366);  // one for all: each test has to run after another one failed
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        DovraModelIpSecFault(bench.Device) = c.Fault;
        ExpectIpSecFailure(bench, c.Test, c.Text);
    }
    EXPECT_EQ(bench.Run(TULM_TEST_IPSEC_WITH_TSO), VEK_SUCCESS);
}

TEST(IpSecTest, FindsAGarbledFrameOfThe10GbeAdapter) {
    FEATURE_BENCH bench("lorvex");
    LorvexModelIpSecFault(bench.Device) = {MACHINE_IPSEC_DEFECT::GARBLED, 2};
    ExpectIpSecFailure(bench, TULM_TEST_IPSEC, "Receive Flags 65537\n");
}

TEST(IpSecTest, FindsThatTheReceiverKnowsNoAssociation) {
    FEATURE_BENCH bench(kK366);
    static decltype(bench.Handle->Table.SetChecksumOffload) whole;
    whole = bench.Handle->Table.SetChecksumOffload;
    bench.Handle->Table.SetChecksumOffload = [](VEK_ADAPTER_HANDLE handle, uint32_t mask) {
        const VEK_STATUS status = whole(handle, mask);
        (void)VekWriteMacRegister32(handle, 0xB430, 0x7);  // clears the table, engines on
        return status;
    };
    ExpectIpSecFailure(bench, TULM_TEST_IPSEC, "Receive Flags 00000001\n");
}

// More segments than the test has room for, so that it compares whole packets.
TEST(IpSecTest, APacketThatIsNotSegmentedHereHasToComeBackWhole) {
    FEATURE_BENCH bench(kK366);
    const uint32_t segment_size = 40;
    ASSERT_EQ(VekSetTsoConfiguration(bench.Handle, &segment_size), VEK_SUCCESS);
    ExpectIpSecFailure(bench, TULM_TEST_IPSEC_WITH_TSO, "IpSec offload along with Tso failure.\n");
}

TEST(LinkSecTest, FindsAReceiverThatChecksNothing) {
    FEATURE_BENCH bench("lorvex");
    bench.Handle->LinkSec.ReceiveMode = 0;
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(bench.Run(TULM_TEST_LINKSEC), TULM_PACKET_VALIDATION_FAILED);
    EXPECT_TRUE(trace.Has("LinkSec offload failure.\n"));
    EXPECT_FALSE(VekIsOffloadEnabled(bench.Handle, VEK_CAPABILITY_LINKSEC));
}

TEST(FcoeTest, FailsOnAnAdapterThatAppendsNoCrc) {
    FEATURE_BENCH bench;
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(bench.Run(TULM_TEST_FCOE), TULM_PACKET_VALIDATION_FAILED);
    EXPECT_TRUE(trace.Has("Fcoe Crc does not match.\n"));
}

TEST(VlanTest, TheShortOneLooksAtTheStrippingOnly) {
    FEATURE_BENCH bench;
    bench.Adapter->Functions.TestVlan = _TulmGenericTestVlanStripping;
    BrenqModelBreakFeature(bench.Device, FEATURE::VLAN_FILTER);
    EXPECT_EQ(bench.Run(TULM_TEST_VLAN), VEK_SUCCESS);
    BrenqModelBreakFeature(bench.Device, FEATURE::TAG_STRIPPING);
    EXPECT_EQ(bench.Run(TULM_TEST_VLAN), TULM_VLAN_VALIDATION_FAILED);
    EXPECT_FALSE(VekIsVlanEnabled(bench.Handle, 1));
}

TEST(VlanTest, SilenceWithoutALinkIsNoFiltering) {
    FEATURE_BENCH bench;
    BrenqModelLink(bench.Device).Plugged = false;
    VEK_LINK_SETTINGS no_loopback{};  // only the second phase takes these
    EXPECT_EQ(TulmTestVlan(bench.Adapter, &no_loopback, nullptr), VEK_NO_LINK);
}

TEST(TunnelOffloadTest, PassesAtTheLengthWhereThePseudoHeadersSumIsTheRightUdpChecksum) {
    FEATURE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketSize = 1414;
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(_TulmGenericTestNvgreOffload(bench.Adapter, &parameters, nullptr, &bench.Stop),
              VEK_SUCCESS)
        << trace.Text();
}

TEST(TxChecksumTest, ChoosesFormatsByTheTagsAsked) {
    const struct {
        VEK_CAPABILITY_MASK Asked;
        uint32_t LastType;
    } cases[] = {{0, 8}, {0x3000'0000, 48}, {0x2000'0001, 50}, {0x4000'0000, 51}, {0x4000'0001, 8}};
    FEATURE_BENCH bench;
    for (const auto& c : cases) {
        TULM_TXRX_PARAMETERS parameters{};
        parameters.EnableOffloads = c.Asked;
        EXPECT_EQ(
            _TulmGenericTestTxChecksumOffload(bench.Adapter, &parameters, nullptr, &bench.Stop),
            VEK_SUCCESS);
        EXPECT_EQ(parameters.PacketFormat, 0xFFFF'FFFF'FF00'0001 | c.LastType << 16);
    }
}

TEST(MultiQueueReceive, CountsOnTheMarkedQueuesUntilItIsStopped) {
    ENGINE_BENCH bench;
    auto& filters = BrenqModelSwitch(bench.Device).Vsis.front().AddressFilters;
    for (uint8_t queue = 1; queue <= 3; ++queue) {
        filters.push_back(
            {.Address = {2, 0, 0, 0, 0, queue}, .Vlan = 0, .Flags = 0xC, .Queue = queue});
    }
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 2), VEK_SUCCESS);
    for (const uint32_t queue : {1, 3})
        ASSERT_EQ(TulmEnableMultiQueueReceive(bench.Adapter, queue), VEK_SUCCESS);
    bool sent = false;
    bench.StopWhen([&] {
        if (sent || VekGetCurrentRxQueue(bench.Handle) != 3) return sent;
        for (const uint8_t queue : {3, 1, 2, 3})
            bench.Inject(FrameTo(std::array<uint8_t, 6>{2, 0, 0, 0, 0, queue}.data()));
        sent = true;
        return false;
    });
    EXPECT_EQ(TulmMultiQueueReceive(bench.Adapter, nullptr, &bench.Stop), VEK_SUCCESS);
    for (const auto& [queue, count] : {std::pair{1u, 1u}, {2, 0}, {3, 2}})
        EXPECT_EQ(TulmGetQueuePacketCount(bench.Adapter, queue), count) << queue;
    EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), 0u);
}

TEST(MultiQueueReceive, CountsAgainOnAnAdapterWithOneQueue) {
    ENGINE_BENCH bench("dovra");
    ASSERT_TRUE(bench.HasLink());
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(TulmEnableMultiQueueReceive(bench.Adapter, 0), VEK_SUCCESS);
    for (uint32_t run = 0; run < 2; ++run) {
        bench.Stop = 0;
        bench.Inject(FrameTo(bench.Adapter->MacAddress));
        bench.StopWhen([&, start = MachineTime()] {
            return TulmGetQueuePacketCount(bench.Adapter, 0) != 0 ||
                   MachineTime() - start > 5'000'000;
        });
        EXPECT_EQ(TulmMultiQueueReceive(bench.Adapter, nullptr, &bench.Stop), VEK_SUCCESS);
        EXPECT_EQ(TulmGetQueuePacketCount(bench.Adapter, 0), 1u) << run;
    }
}

}  // namespace
