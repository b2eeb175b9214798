// What of the engine a 40 GbE adapter cannot show.
#include <gtest/gtest.h>

#include <set>

#include "engine/engine.h"
#include "engine/engine_fixture.h"
#include "engine/hardware_tests.h"
#include "engine/lock_step.h"
#include "engine/traffic_tests.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "tulm/feature_entries.h"
#include "tulm/tests.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/pci_ids.h"

namespace {

constexpr char kV128[] = "lorvex device=0x10C7";
constexpr char kV129[] = "lorvex device=0x10FB";

// Every frame comes back, and is kept.
struct TAPPED_BENCH : ENGINE_BENCH {
    explicit TAPPED_BENCH(const std::string& adapter) : ENGINE_BENCH(adapter) {
        ConnectStation([this](TEST_FRAME frame) {
            Frames.push_back(frame);
            Inject(frame);
        });
        RequireSuccess(VekSetTransmitUnit(Handle, 1), "The transmit unit");
        RequireSuccess(VekSetReceiveUnit(Handle, 1), "The receive unit");
    }

    VEK_STATUS LockStep(TULM_TXRX_PARAMETERS parameters) {
        return _TulmGenericTestTransmitAndReceiveLockStep(Adapter, &parameters, Adapter->MacAddress,
                                                          0, nullptr, &Stop);
    }

    uint32_t Dword(uint32_t frame, uint32_t offset) const {
        const uint8_t* bytes = &Frames.at(frame).at(offset);
        return bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    }

    std::vector<TEST_FRAME> Frames;
};

TEST(FifoTest, FindsAStuckBitOfThePacketBuffer) {
    constexpr uint32_t kReceiveWindow = 0x3610, kDwords = 64;
    ENGINE_BENCH bench(kV129);
    EXPECT_EQ(_TulmFifoPatternTest(bench.Adapter, kDwords, &bench.Stop), VEK_SUCCESS);
    ModelForceBits(bench.Device, kReceiveWindow + 4, 0x100, 0);
    EXPECT_EQ(_TulmFifoPatternTest(bench.Adapter, 1, &bench.Stop), VEK_SUCCESS);
    EXPECT_EQ(_TulmGenericTestFifo(bench.Adapter, &bench.Stop), TULM_FIFO_TEST_FAILED);
}

TEST(Engine, OnlyTheFirstSiliconOfAK461SendsInStepsOf128Bytes) {
    const struct {
        uint32_t revision, asked, sent;
    } cases[] = {{0, 100, 128}, {0, 383, 256}, {0, 384, 384}, {1, 383, 383}};
    for (const auto& c : cases) {
        TAPPED_BENCH bench("dovra device=" + std::to_string(VEK_DEVICE_K461_T1) +
                           " revision=" + std::to_string(c.revision));
        ASSERT_TRUE(_TulmWaitForValidLink(bench.Adapter, &bench.Stop, 0, false));
        TULM_TXRX_PARAMETERS parameters = TestPackets(1);
        const TEST_FRAME packet = TestFrame(400);
        EXPECT_EQ(
            _TulmSendOnePacket(bench.Adapter, &parameters, 0, packet.data(), c.asked, nullptr),
            VEK_SUCCESS);
        EXPECT_EQ(bench.Frames, std::vector<TEST_FRAME>{TEST_FRAME(&packet[0], &packet[c.sent])});
    }
}

TEST(CustomBlast, TheStoredPacketsLeaveAgainAndAgainUntilTheStop) {
    TAPPED_BENCH bench(kV128);
    bench.ConnectStation([&](TEST_FRAME frame) {
        bench.Frames.push_back(frame);
        if (bench.Frames.size() == 1000) bench.Stop = TULM_STOP;
    });
    uint32_t total = 8 * VekGetTxQueueCount(bench.Handle);
    TULM_TXRX_PARAMETERS parameters = TestPackets(total);
    parameters.PacketFormat = TulmPacketFormat(8, TULM_PATTERN_RANDOM);
    const auto blast = [&] {
        return TulmTestCustomBlastTransmit(bench.Adapter, &parameters, nullptr, nullptr, nullptr,
                                           &bench.Stop);
    };
    EXPECT_EQ(blast(), VEK_INVALID_PARAMETER);  // there is no store yet
    ASSERT_EQ(VekAllocateTxBlastResources(bench.Handle, 200, &total), VEK_SUCCESS);
    EXPECT_EQ(blast(), VEK_SUCCESS);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, bench.Frames.size());
    // A hand-over sends seven of eight, and two random packets may be the same.
    const size_t different = std::set(bench.Frames.begin(), bench.Frames.end()).size();
    EXPECT_GT(different, total / 8 * 7);
    EXPECT_LE(different, total);
}

TEST(Loopback, APlugHelpsNoModeThatTheAdapterLacksButIsEnoughForAnExternalOne) {
    const struct {
        const char* adapter;
        uint32_t mode;
        VEK_STATUS status;
    } cases[] = {
        {"dovra", TULM_LOOPBACK_SWITCH, TULM_LOOPBACK_SETUP_FAILED},
        {"dovra", TULM_LOOPBACK_PCS, TULM_LOOPBACK_SETUP_FAILED},
        {kV128, TULM_LOOPBACK_EXTERNAL, VEK_SUCCESS},
        {kV129, TULM_LOOPBACK_EXTERNAL, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.adapter);
        VEK_LINK_SETTINGS settings{};
        settings.Size = sizeof settings;
        ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        settings.LoopbackMode = c.mode;
        TULM_TXRX_PARAMETERS parameters = TestPackets(20);
        EXPECT_EQ(TulmTestLoopback(bench.Adapter, &parameters, &settings, 0, nullptr, nullptr),
                  c.status);
        EXPECT_EQ(bench.Counts(), c.status == VEK_SUCCESS ? "20 20 20 0" : "0 0 0 0");
        EXPECT_EQ(settings.LoopbackMode, c.mode);  // for the next test
    }
}

TEST(LockStep, TheIpSecAssociationsTakeTurns) {
    constexpr uint32_t kProtocol = 23, kSpi = 38, kAh = 51, kEsp = 50, kEspSpi = 34;
    TAPPED_BENCH bench(kV129);
    std::vector<VEK_IPSEC_ASSOCIATION> rows(VekGetMaxIpSecSaCount(bench.Handle));
    VEK_IPSEC_CONFIGURATION configuration{};
    configuration.Associations = rows.data();
    ASSERT_EQ(VekGetIpSecConfiguration(bench.Handle, &configuration), VEK_SUCCESS);
    configuration.Count = 3;
    ASSERT_EQ(TulmGenerateIpSecAssociations(bench.Adapter, &configuration), VEK_SUCCESS);
    TULM_TXRX_PARAMETERS parameters = TestPackets(6);
    parameters.PacketSize = 200;
    parameters.EnableOffloads = VEK_CAPABILITY_IPSEC;
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_IPSEC), VEK_SUCCESS);
    EXPECT_EQ(bench.LockStep(parameters), VEK_SUCCESS);
    ASSERT_EQ(bench.Frames.size(), 6u);
    // The empty row behind the last counts as used.
    for (uint32_t n = 0; n < 6; ++n) {
        const bool ah = rows[n % 4].Mode == 0;
        EXPECT_EQ(bench.Frames[n][kProtocol], ah ? kAh : kEsp) << n;
        EXPECT_EQ(bench.Dword(n, ah ? kSpi : kEspSpi), rows[n % 4].Spi) << n;
    }
}

}  // namespace
