#include "engine/engine.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "engine/hardware_tests.h"
#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "machine/kit/inspect.h"
#include "testing/trace_fixture.h"

namespace {

TEST(Engine, QueuesTakeTurnsAndADisabledReceiveQueueHasNone) {
    for (const uint32_t queues : {8, 4}) {  // the turns go on from adapter to adapter
        ENGINE_BENCH bench("brenq queues=" + std::to_string(queues));
        TULM_TXRX_PARAMETERS parameters{};
        parameters.TxQueueNumber = parameters.RxQueueNumber = TULM_ALL_QUEUES;
        const uint32_t enabled = queues - 2;  // and queue 0
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, enabled), VEK_SUCCESS);
        _TulmSelectTestQueue(bench.Adapter, &parameters, true);
        _TulmSelectTestQueue(bench.Adapter, &parameters, false);
        for (int turn = 0; turn < 8; ++turn) {
            const uint32_t before = VekGetCurrentTxQueue(bench.Handle);
            const uint32_t received = VekGetCurrentRxQueue(bench.Handle);
            _TulmSelectTestQueue(bench.Adapter, &parameters, true);
            EXPECT_EQ(VekGetCurrentTxQueue(bench.Handle), (before + 1) % queues);
            _TulmSelectTestQueue(bench.Adapter, &parameters, false);
            EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), enabled - received);
        }
    }
}

TEST(Engine, ThePollSkipsFramesForOthersUnlessItIsStopped) {
    ENGINE_BENCH bench;
    TULM_TXRX_PARAMETERS parameters{};
    TEST_FRAME buffer(TULM_MAX_PACKET_SIZE);
    uint32_t length;
    const auto poll = [&] {
        length = buffer.size();
        return _TulmPollForAndReceivePacket(bench.Adapter, &parameters, 0, buffer.data(), &length,
                                            &bench.Stop, nullptr);
    };
    TEST_FRAME ours = FrameTo(bench.Adapter->MacAddress);
    ours.resize(300);
    for (const TEST_FRAME& frame : {FrameTo(kForeignAddress), TestFrame(60), ours})
        bench.Inject(frame);
    EXPECT_EQ(poll(), VEK_SUCCESS);
    EXPECT_EQ(length, 300u);
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(poll(), TULM_PACKET_NOT_RECEIVED); }), 220, 20);

    parameters.RestrictToExpectedSource = true;
    parameters.ExpectedSourceAddress[5] = 1;
    bench.Inject(ours);
    EXPECT_EQ(poll(), TULM_PACKET_VALIDATION_FAILED);

    parameters = {};
    parameters.AcceptBroadcastPackets = true;
    bench.Inject(FrameTo(kForeignAddress));
    bench.Inject(TestFrame(60));
    bench.Stop = TULM_STOP;
    EXPECT_EQ(poll(), TULM_PACKET_VALIDATION_FAILED);
    EXPECT_EQ(poll(), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "0 2 0 0");
}

TEST(Engine, TheDumpOfTheParametersLinesTheirValuesUp) {
    COMPUTER computer("");
    const TRACE_RECORDER trace(VEK_TRACE_TRANSMIT);
    const TULM_TXRX_PARAMETERS parameters = TestPackets(7);
    _TulmPrintTxrxParameters(&parameters);
    EXPECT_TRUE(trace.Has("TxrxParameters->PacketsToSend.................. 7\n"));
    EXPECT_TRUE(trace.Has("TxrxParameters->PacketFormat................... 0xff020000\n"));
    EXPECT_EQ(trace.Count("TxrxParameters->"), 51u);
}

TEST(ReceiveChecks, AComparisonSamplesFromByte44AndKeepsTheLastFailure) {
    const struct {
        uint32_t damaged, percentage, length;
        bool equal;
    } cases[] = {
        {43, 100, 100, true}, {44, 100, 100, false}, {45, 30, 100, true}, {47, 30, 100, false},
        {45, 0, 100, false},  {45, 150, 100, false}, {96, 100, 96, true},
    };
    ENGINE_BENCH bench;
    const TEST_FRAME sent = TestFrame(100);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TEST_FRAME received = sent;
        received[c.damaged] ^= 1;
        EXPECT_EQ(_TulmComparePacketData(bench.Adapter, received.data(), c.length, sent.data(), 100,
                                         c.percentage),
                  c.equal);
        const TULM_CORRUPT_PACKET_AREA* area = TulmGetCorruptedPacket(bench.Adapter);
        ASSERT_EQ(area == nullptr, c.equal);
        if (c.equal) continue;
        EXPECT_EQ(area->BadOffset, c.damaged);
        EXPECT_EQ(area->ReceivedPacket[c.damaged], received[c.damaged]);
    }
    EXPECT_EQ(bench.Counts(), "0 0 3 4");
}

TEST(ReceiveChecks, TheDataCrcCoversWhatTheTestHeaderSaysAndOnlyThatTypeHasOne) {
    const struct {
        const char* what;
        uint8_t type;
        uint32_t length, damaged;
        bool good;
    } cases[] = {
        {"as built", 2, 50, 99, true},
        {"padded", 2, 60, 55, true},
        {"damaged", 2, 50, 49, false},
        {"cut", 2, 49, 99, false},
        {"a length field far beyond the frame", 2, 50, 36, false},
        {"TCP", 6, 60, 49, true},
    };
    ENGINE_BENCH bench;
    for (const auto& c : cases) {
        TULM_TXRX_PARAMETERS parameters{};
        parameters.PacketSize = 50;
        parameters.PacketFormat = TulmPacketFormat(c.type, TULM_PATTERN_RANDOM);
        parameters.CalculatePacketDataCrc = parameters.VerifyPacketDataCrc = true;
        TEST_FRAME frame(100);
        ASSERT_NE(
            TulmBuildTestPacket(bench.Adapter, &parameters, nullptr, 0, nullptr, frame.data()), 0);
        frame[c.damaged] ^= 0xFF;
        frame = TEST_FRAME(frame.begin(), frame.begin() + c.length);
        EXPECT_EQ(_TulmValidateReceivedPacket(bench.Adapter, &parameters, frame.data(), c.length,
                                              nullptr, 0),
                  c.good)
            << c.what;
    }
    EXPECT_EQ(bench.Adapter->Statistics.DataCrcSuccess, 2u);
    EXPECT_EQ(bench.Adapter->Statistics.BadPackets, 3u);
}

constexpr uint32_t kScratch = 0x1000;  // plain storage in the 40 GbE model
constexpr uint32_t kBeyondTheWindow = 0x7000'0000;

TEST(RegisterTable, AFailedRowFailsTheTestAndAPassedOneIsOnlyWrittenAgain) {
    ENGINE_BENCH bench;
    TULM_REGISTER_TEST_ROW rows[] = {
        {kBeyondTheWindow, 0xFFFF, 0, 0, 0, 0, 0, false, false},
        {kScratch, 0xFFFF, 0x00FF, 0, 0x00FF, 0, 10, true, false},
        {kScratch, 0xF0, 0x30, 0, 0xFF, 0x123, 0, true, false},
    };
    EXPECT_EQ(TulmTestRegistersFromTable(bench.Adapter, rows, 3, nullptr),
              TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ((std::vector{rows[0].Passed, rows[1].Passed, rows[2].Passed}),
              (std::vector{false, true, false}));
    EXPECT_EQ(rows[2].ReadValue, 0x23u);
    rows[1].WriteMask = 0xF;
    EXPECT_EQ(TulmTestRegistersFromTable(bench.Adapter, rows + 1, 1, nullptr), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, kScratch), 0xFu);
}

TEST(RegisterTable, APhyRegisterGetsItsValueBackAlsoWhenTheReadFails) {
    static uint32_t reads_left;
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::ReadPhyRegister16Ex) read;
    ENGINE_BENCH bench("k20x");
    read = bench.Handle->Table.ReadPhyRegister16Ex;
    bench.Handle->Table.ReadPhyRegister16Ex = [](auto handle, auto page, auto reg, auto* value) {
        return reads_left-- == 0 ? VEK_TIMEOUT : read(handle, page, reg, value);
    };
    uint16_t before = 0, after = 0;
    ASSERT_EQ(VekReadPhyRegister16(bench.Handle, 4, &before), VEK_SUCCESS);
    for (const uint32_t good_reads : {9, 1}) {
        TULM_REGISTER_TEST_ROW rows[2] = {{4, 0x01E0, 0x0020, 0, 0x0021, 0, 0, true, false}};
        rows[1] = rows[0];
        reads_left = good_reads;
        EXPECT_EQ(_TulmTestPhyRegistersFromTable(bench.Adapter, rows, 2, &bench.Stop),
                  good_reads == 9 ? VEK_SUCCESS : TULM_REGISTER_TEST_FAILED);
        EXPECT_EQ(rows[1].ReadValue, good_reads == 9 ? before : 0);
        ASSERT_EQ(VekReadPhyRegister16(bench.Handle, 4, &after), VEK_SUCCESS);
        EXPECT_EQ(after, before);
    }
}

TEST(BlockTest, FindsAStuckBitAndARegisterThatCannotBeRead) {
    ENGINE_BENCH bench;
    EXPECT_EQ(_TulmBlockPatternTest(bench.Adapter, kScratch, ~0u, ~0u, 8, &bench.Stop), 0u);
    ModelForceBits(bench.Device, kScratch + 8, 0x1, 0);
    EXPECT_EQ(_TulmBlockPatternTest(bench.Adapter, kScratch, ~0u, ~0u, 8, &bench.Stop), 1u);
    EXPECT_EQ(_TulmBlockPatternTest(bench.Adapter, kScratch, ~1u, ~0u, 1, &bench.Stop), 1u);
    EXPECT_EQ(_TulmBlockMemoryTest(bench.Adapter, kBeyondTheWindow, 0, ~0u, 3, 4, &bench.Stop), 3u);
}

TEST(EepromTest, FailsForAWrongChecksumAndForAnEepromThatCannotBeRead) {
    ENGINE_BENCH bench("v12x");
    EXPECT_EQ(_TulmGenericTestEepromChecksum(bench.Adapter, 0x3F), VEK_SUCCESS);
    EXPECT_EQ(_TulmGenericTestEepromChecksum(bench.Adapter, 0), TULM_EEPROM_TEST_FAILED);
    bench.Handle->Table.ReadEeprom16 = nullptr;
    bench.Handle->Table.CalculateEepromChecksum = nullptr;
    EXPECT_EQ(_TulmGenericTestEepromChecksum(bench.Adapter, 0x3F), TULM_EEPROM_TEST_FAILED);
}

}  // namespace
