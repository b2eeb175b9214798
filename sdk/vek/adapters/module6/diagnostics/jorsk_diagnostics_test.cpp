#include <gtest/gtest.h>

#include "families/listed_tests_fixture.h"
#include "machine/kit/inspect.h"
#include "machine/models/jorsk/jorsk_model.h"
#include "module6/diagnostics/jorsk_tests.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_queues.h"
#include "vek/link.h"
#include "vek/operations.h"

namespace {

using BENCH = LISTED_TESTS_BENCH;

bool IsLooped(const BENCH& bench) { return (ModelRegister(bench.Device, 4) & 4) != 0; }

// And keeps the base module's checksum right.
void ChangeFlashByte(BENCH& bench, uint32_t offset, uint8_t more) {
    const std::span<uint8_t> bytes = JorskModelFlash(bench.Device).Bytes;
    bytes[offset] += more;
    const uint32_t checksum = (bytes[126] | bytes[127] << 8) + more;
    bytes[126] = static_cast<uint8_t>(checksum);
    bytes[127] = static_cast<uint8_t>(checksum >> 8);
}

TEST(JorskDiagnostics, AHealthyAdapterPassesItsWholeList) {
    BENCH bench("jorsk");
    EXPECT_EQ(bench.Listed(), (TEST_IDS{3, 20, 21, 19, 17, 56, 44, 41, 22, 61, 11, 63}));
    for (const uint32_t test : bench.Listed()) {
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << test;
        EXPECT_FALSE(IsLooped(bench)) << test;
        EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), 0u) << test;
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS) << test;
    }
    EXPECT_EQ(VekGetTxMode(bench.Handle), JORSK_PULL_MODE);
}

TEST(JorskDiagnostics, ListsTheFlashTestOnlyWithTheSwitchsRegisters) {
    for (const auto& [adapter, status] :
         {std::pair{"jorsk", VEK_NOT_ENOUGH_SPACE}, {"jorsk bar4=0", VEK_SUCCESS}}) {
        BENCH bench(adapter);
        TEST_IDS tests(11);
        uint32_t count = 11;
        EXPECT_EQ(bench.Adapter->Functions.GetSupportedTests(bench.Adapter, &count, tests.data()),
                  status);
        EXPECT_EQ(count, status == VEK_SUCCESS ? 11u : 12u);
    }
}

TEST(JorskDiagnostics, FindsDefects) {
    const LISTED_DEFECT defects[] = {
        {"a dead vector", [](BENCH& b) { JorskModelVectorDefects(b.Device).Dead = 255; },
         TULM_TEST_MSIX_INTERRUPTS, TULM_INTERRUPT_TEST_FAILED,
         "(vector enabled): Failed. (Vector: 255)\n"},
        {"a mask that does not hold",
         [](BENCH& b) { JorskModelVectorDefects(b.Device).Unmaskable = 9; },
         TULM_TEST_MSIX_INTERRUPTS, TULM_INTERRUPT_TEST_FAILED,
         "(vector blocked): Failed. (Vector: 9)\n"},
        {"loopback refused", [](BENCH& b) { ModelForceBits(b.Device, 4, 4, 0); },
         TULM_TEST_SWITCH_LOOPBACK, TULM_LOOPBACK_SETUP_FAILED, "could not be established\n"},
        {"the first frame lost", [](BENCH& b) { MachineDropFrame(b.Device, 1); },
         TULM_TEST_MAC_LOOPBACK, TULM_PACKET_NOT_RECEIVED},
        {"a damaged frame", [](BENCH& b) { MachineCorruptFrame(b.Device, 7, 80); },
         TULM_TEST_PUSH_MODE, TULM_PACKET_VALIDATION_FAILED},
        {"registers that read all ones", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x5'0000); },
         TULM_TEST_SWITCH_LOOPBACK, VEK_TRANSMIT_TIMEOUT},
        {"the same, and no packets", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x5'0000); },
         TULM_TEST_LINK, TULM_ADAPTER_NOT_READY},
        {"a changed flash byte", [](BENCH& b) { JorskModelFlash(b.Device).Bytes[0x4100] ^= 1; },
         TULM_TEST_FLASH, TULM_FLASH_TEST_FAILED, "checksums were incorrect\n"},
        {"a bank bit that points elsewhere", [](BENCH& b) { ChangeFlashByte(b, 11, 1); },
         TULM_TEST_FLASH, TULM_FLASH_TEST_FAILED},
        {"the size byte behind the pointer", [](BENCH& b) { ChangeFlashByte(b, 4, 1); },
         TULM_TEST_FLASH, VEK_SUCCESS},
    };
    EXPECT_EQ(FirstDefectMissed("jorsk", defects), "");
}

TEST(JorskDiagnostics, TheFlashTestComparesWithTheActiveBank) {
    BENCH bench("jorsk");
    bench.Handle->Table.VerifyEepromChecksum = [](VEK_ADAPTER_HANDLE) { return VEK_SUCCESS; };
    const std::span<uint8_t> bytes = JorskModelFlash(bench.Device).Bytes;
    bytes[11] = 1;
    EXPECT_EQ(_TulmJorskTestFlash(bench.Adapter), TULM_FLASH_TEST_FAILED);
    std::copy_n(&bytes[25], 3, &bytes[1]);
    EXPECT_EQ(_TulmJorskTestFlash(bench.Adapter), VEK_SUCCESS);
    bench.Handle->Table.ReadFlash32 = nullptr;
    EXPECT_EQ(_TulmJorskTestFlash(bench.Adapter), TULM_FLASH_TEST_FAILED);
}

TEST(JorskDiagnostics, TheRegisterTestNamesAStuckRegisterAndSkipsNoLine) {
    BENCH bench("jorsk");
    ModelForceBits(bench.Device, 4 * (0x800D + 64 * 255), 0x8000, 0x8000);
    uint32_t failing = 0;
    EXPECT_EQ(TulmTestRegisters(bench.Adapter, &failing, nullptr), TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(failing, 0x800Du + 64 * 255);

    MachineFail(MACHINE_ALLOCATION, 100);
    EXPECT_EQ(_TulmJorskTestAdapterRegisters(bench.Adapter, &failing, &bench.Stop),
              VEK_ALLOCATION_FAILED);
    EXPECT_EQ(bench.Adapter->RegisterScript, nullptr);
}

TEST(JorskDiagnostics, AVectorWithoutMemoryNeverPasses) {
    BENCH bench("jorsk");
    for (const auto& [enabled, status] :
         {std::pair{true, TULM_INTERRUPT_TEST_FAILED}, {false, VEK_ALLOCATION_FAILED}}) {
        MachineFail(MACHINE_ALLOCATION, 1);
        EXPECT_EQ(_TulmJorskTestAdapterMsiXSingleInterrupt(bench.Adapter, 3, enabled), status);
    }
    EXPECT_EQ(bench.Run(TULM_TEST_MSIX_INTERRUPTS), VEK_SUCCESS);
    for (const auto& [word, value] : {std::pair{0u, 0u}, {1u, 0u}, {3u, 1u}}) {
        EXPECT_EQ(ModelRegister(bench.Device, 4 * (0x1'1000 + 4 * 255 + word)), value);
    }
    uint32_t control = ~0u;
    EXPECT_EQ(VekReadPciConfig32(bench.Adapter->Location, 0xB0 / 4, &control), VEK_SUCCESS);
    EXPECT_EQ(control >> 31, 0u);
}

TEST(JorskDiagnostics, TheLoopbackRestartsUpToItsLimit) {
    for (const auto& [losses, status] :
         {std::pair{3u, VEK_SUCCESS}, {4u, TULM_PACKET_NOT_RECEIVED}}) {
        BENCH bench("jorsk");
        TULM_TXRX_PARAMETERS parameters = TestPackets(100);
        // Each run begins with a wait for the link, and then loses its third frame.
        uint32_t left = losses;
        uint64_t armed_at = UINT64_MAX;
        bench.OnProgress([&] {
            const TULM_STATISTICS& counts = bench.Adapter->Statistics;
            if (left == 0 || counts.PacketsSent != counts.PacketsReceived) return;
            if (armed_at != UINT64_MAX && counts.PacketsSent < armed_at + 2) return;
            MachineDropFrame(bench.Device, 3);
            armed_at = counts.PacketsSent;
            --left;
        });
        EXPECT_EQ(TulmTestSwitchLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
                  status);
        EXPECT_EQ(left, 0u);
        EXPECT_FALSE(IsLooped(bench));
    }
}

TEST(JorskDiagnostics, TheSwitchTakesTheFabricTagOffThePacketsOfATestOnly) {
    BENCH bench("jorsk");
    TULM_TXRX_PARAMETERS parameters = TestPackets(20);
    parameters.AddFabricTag = true;
    EXPECT_EQ(TulmTestSwitchLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "20 20 20 0");
    StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_SWITCH);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3, .Burst = 3});
}

TEST(JorskDiagnostics, AStopEndsThePushModeTest) {
    BENCH bench("jorsk");
    uint32_t mode = JORSK_PULL_MODE;
    bench.StopWhen([&] {
        mode = _VekJorskGetQueueTxMode(bench.Handle, 0);
        return bench.Adapter->Statistics.PacketsSent != 0;
    });
    EXPECT_EQ(bench.Run(TULM_TEST_PUSH_MODE), VEK_SUCCESS);
    EXPECT_EQ(mode, JORSK_PUSH_MODE);
    EXPECT_LT(bench.Adapter->Statistics.PacketsSent, 5000u);
    EXPECT_EQ(TulmTestPushMode(bench.Adapter, &bench.Stop), VEK_INVALID_PARAMETER);
}

TEST(JorskDiagnostics, ReadsTheChecksumVerdictAndTheQueuesCounters) {
    BENCH bench("jorsk");
    StartTrafficInLoopback(bench.Handle, TULM_LOOPBACK_SWITCH);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Handle, 1, 1), VEK_SUCCESS);
    TULM_TXRX_PARAMETERS parameters = TestPackets(1);
    const uint8_t* own = bench.Adapter->MacAddress;
    struct {
        const char* What;
        const uint8_t* To;
        uint8_t PacketType;
        uint32_t DamagedByte;  // 0: none
        VEK_STATUS Status;
    } const cases[] = {
        {"sound", own, 6, 0, VEK_SUCCESS},
        {"IP header damaged", own, 6, 22, VEK_SUCCESS},
        {"TCP data damaged", own, 6, 80, VEK_SUCCESS},
        {"no IP", own, 2, 0, TULM_PACKET_VALIDATION_FAILED},
        {"for another station", kForeignAddress, 6, 0, TULM_PACKET_NOT_RECEIVED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        TEST_FRAME frame(TULM_MAX_PACKET_SIZE);
        frame.resize(TulmBuildPacketWithFormat(bench.Adapter, c.To, c.PacketType, 0, 100, nullptr,
                                               0, frame.data()));
        MachineCorruptFrame(bench.Device, c.DamagedByte != 0, c.DamagedByte);
        ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
        bool good = c.DamagedByte != 0;
        EXPECT_EQ(bench.Adapter->Functions.CheckReceiveChecksumOffload(bench.Adapter, &parameters,
                                                                       &bench.Stop, &good),
                  c.Status);
        EXPECT_EQ(good, c.Status == VEK_SUCCESS && c.DamagedByte == 0);
    }
    uint64_t sent = 0, received = 0;
    EXPECT_EQ(TulmGetTransmittedByteCount(bench.Adapter, &sent), VEK_SUCCESS);
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &received), VEK_SUCCESS);
    EXPECT_EQ(bench.Adapter->Functions.GetHardwareTransmitCount(bench.Adapter, &parameters),
              VEK_SUCCESS);
    EXPECT_EQ(std::tuple(sent, received, uint64_t{bench.Adapter->Statistics.PacketsSent}),
              std::tuple(500u, 500u, 5u));
}

}  // namespace
