#include "module0/k30x_life_cycle.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module0/k30x_fixture.h"
#include "module0/k30x_packet_buffer_split.h"
#include "testing/log_fixture.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t RESET = 1u << 26;
constexpr uint32_t RELOAD = 1u << 13;

size_t WritesWith(uint32_t offset, uint32_t bit) {
    return std::ranges::count_if(LoggedWritesTo(offset), [&](uint32_t v) { return v & bit; });
}

TEST(K30xStart, TakesItsStepsInOrder) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K361_T1);
    MachineClearLog();
    EXPECT_GT(MillisecondsOf([&] { ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS); }), 515u);
    const struct {
        const char* what;
        MACHINE_EVENT event;
        uint32_t offset, mask, bits;
    } steps[] = {
        {"transmit off", MACHINE_WRITE, 0x400, 2, 0},
        {"receive off", MACHINE_WRITE, 0x100, 2, 0},
        {"interrupts masked", MACHINE_WRITE, 0xD8, ~0u, ~0u},
        {"address, low", MACHINE_READ, 0x5400, 0, 0},
        {"address, high", MACHINE_READ, 0x5404, 0, 0},
        {"reset", MACHINE_WRITE, 0, RESET, RESET},
        {"packet buffer", MACHINE_WRITE, 0x1000, ~0u, 32},
        {"driver loaded", MACHINE_WRITE, 0x18, 1u << 28 | RELOAD, 1u << 28},
        {"NVM reloaded", MACHINE_WRITE, 0x18, RELOAD, RELOAD},
        {"initialisation", MACHINE_WRITE, 0x5200, ~0u, 0},
        {"receive off again", MACHINE_WRITE, 0x100, 2, 0},
        {"receive ring", MACHINE_WRITE, 0x2800, 0, 0},
        {"transmit ring", MACHINE_WRITE, 0x3800, 0, 0},
        {"transmit defaults", MACHINE_WRITE, 0x410, ~0u, 0x0060'2008},
        {"receive defaults", MACHINE_WRITE, 0x100, 0, 0},
    };
    const LOG_VIEW log;
    auto row = log.Rows.begin();
    for (const auto& step : steps) {
        row = std::find_if(row, log.Rows.end(), [&](const MACHINE_LOG_ROW& r) {
            return r.Event == step.event && r.Place == step.offset &&
                   (r.Value & step.mask) == step.bits;
        });
        ASSERT_NE(row++, log.Rows.end()) << step.what;
    }
}

TEST(K30xStart, InitialisesTheHardwareOnceUntilAReset) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS); }), 0u);
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(WritesWith(0, RESET), 1u);

    bench.Handle->LinkSettings.AutoNegEnabled = 0;
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(WritesWith(0, RESET), 2u);
    EXPECT_EQ(bench.Handle->LinkSettings.AutoNegEnabled, 1);
    EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), 0x50u);
    EXPECT_EQ(bench.Handle->Stopped, 0);

    for (const VEK_INIT_FLAGS flags : {0u, 0xD000'0000, 0x9000'0000}) {
        ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
        MachineClearLog();
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(WritesWith(0, RESET), 0u) << std::hex << flags;
    }
}

TEST(K30xHardwareReset, ReloadsTheNvmAtFirstAndAtTheReleaseButNeverOnAK365) {
    for (const VEK_MAC_TYPE index : {K30X_K366, K30X_K365}) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(index));
        const auto reloads = [&](uint8_t mode) {
            MachineClearLog();
            EXPECT_EQ(_VekK30xPerformHardwareReset(bench.Handle, mode), VEK_SUCCESS);
            return WritesWith(0x18, RELOAD) != 0;
        };
        EXPECT_EQ(reloads(0), index != K30X_K365);
        bench.Handle->HardwareInitialized = 1;
        EXPECT_FALSE(reloads(0));
        EXPECT_EQ(reloads(1), index != K30X_K365);
    }
}

TEST(K30xReset, LeavesWhatSingleControllersNeed) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t offset, mask, bits;
    } cases[] = {
        {VEK_DEVICE_K390_T1, "", 0x1'7FFC, ~0u, 0},
        {VEK_DEVICE_K361_F1, "", 0x24, ~0u, 0x400},
        {VEK_DEVICE_K330_S1, "", 0x4208, 0x5'0000, 0x1'0000},
        {VEK_DEVICE_ZWBR_T1, "", 0x5BBC, 0x2000, 0x2000},
        {VEK_DEVICE_ZWBR_T1, "", 0x3840, 0x3000'0000, 0x2000'0000},
        {VEK_DEVICE_K461_T1, "revision=0", 0x1514, 0x10, 0x10},
        {VEK_DEVICE_K462_T1, "revision=0", 0xE028, 0x1F'0000, 0x2'0000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device << " " << c.offset);
        K30X_OPEN_BENCH bench(c.device, c.settings);
        MachineClearLog();
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        const std::vector<uint32_t> written = LoggedWritesTo(c.offset);
        ASSERT_FALSE(written.empty());
        EXPECT_EQ(written.back() & c.mask, c.bits);
    }
}

TEST(K30xInterrupts, EachControllerMasksAllThatItHas) {
    const struct {
        VEK_MAC_TYPE index;
        uint8_t enable;
        const char* log;
    } cases[] = {
        {K30X_K302, 0, "wD8=FFFFFFF7"},
        {K30X_K364, 0, "wD8=FFFFFFFF w5B68=1F"},
        {K30X_K365, 0, "wD8=FFFFFFFF w1528=FFFFFFFF w5B68=3FF"},
        {K30X_K461, 0, "wD8=FFFFFFFF w1528=FFFFFFFF w5B68=1FFFFFF"},
        {K30X_K461, 1, "wD0=FFFFFFFF"},
        {K30X_K461, 2, ""},
    };
    for (const auto& c : cases) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        MachineClearLog();
        EXPECT_EQ(_VekK30xSetInterrupts(bench.Handle, c.enable), VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Text(), c.log);
    }
}

TEST(K30xInterrupts, ReachTheHostOnlyWhileTheyAreUnmasked) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
    ASSERT_EQ(VekInitializeInterrupts(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0xC8, 1), VEK_SUCCESS);
    EXPECT_FALSE(VekHasInterruptOccurred(bench.Handle));
    ASSERT_EQ(VekSetInterrupts(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_TRUE(VekHasInterruptOccurred(bench.Handle));
    ASSERT_EQ(VekUninitializeInterrupts(bench.Handle), VEK_SUCCESS);
}

TEST(K30xInterrupts, TheAuxiliaryRegionSteersEachVectorsMessage) {
    const struct {
        VEK_MAC_TYPE index;
        REGISTER_WRITES trigger;  // of vector 2
    } cases[] = {
        {K30X_K364, {{0xE4, 0xA0}, {0xD0, 1 << 21}, {0xC8, 1 << 21}}},
        {K30X_K365, {{0x1608, 0x100}, {0x1524, 0x100}, {0x1520, 0x100}}},
        {K30X_K366, {{0x1524, 4}, {0x1520, 4}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        uint64_t address = 0;
        auto* word = static_cast<uint32_t*>(VekAllocateContiguousMemory(4, 4, &address));
        ASSERT_EQ(VekWritePciConfig16(bench.Handle->Location, 0x72, 0x8000), VEK_SUCCESS);
        const uint32_t entry[] = {static_cast<uint32_t>(address),
                                  static_cast<uint32_t>(address >> 32), 0x1234, 1};
        for (uint32_t i = 0; i < 4; ++i) {
            ASSERT_EQ(VekWriteAuxiliaryRegister32(bench.Handle, 8 + i, entry[i]), VEK_SUCCESS);
        }
        for (const auto& [offset, value] : c.trigger) {
            ASSERT_EQ(VekWriteMacRegister32(bench.Handle, offset, value), VEK_SUCCESS);
        }
        EXPECT_EQ(*word, 0u);
        ASSERT_EQ(VekWriteAuxiliaryRegister32(bench.Handle, 11, 0), VEK_SUCCESS);
        EXPECT_EQ(*word, 0x1234u);
        VekFreeContiguousMemory(word);
    }
}

TEST(K30xPacketBufferSplit, FollowsControllerAndMode) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t mode;
        REGISTER_WRITES writes;
        uint32_t frame;
    } cases[] = {
        {VEK_DEVICE_K305_T1, "", 0, {{0x1000, 40}}, 16367},
        {VEK_DEVICE_K305_T1, "ports=0", 0, {}, 16367},
        {VEK_DEVICE_QXV9_T1, "", 0, {{0x2008, 0x100}, {0x1000, 6}}, 9216},
        {VEK_DEVICE_K361_T1, "", 1, {{0x1000, 8}}, 8175},
        {VEK_DEVICE_K361_T1, "", 2, {{0x1000, 40}}, 8175},
        {VEK_DEVICE_K365_B1, "", 1, {}, 9216},
        {VEK_DEVICE_K366_T1, "", 1, {}, 9216},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device << " mode " << c.mode);
        K30X_OPEN_BENCH bench(c.device, c.settings, 0);
        MachineClearLog();
        EXPECT_EQ(_VekK30xRepartitionFifo(bench.Handle, c.mode), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), c.writes);
        EXPECT_EQ(bench.Handle->MaxFrameSize, c.frame);
    }

    K30X_OPEN_BENCH bench(VEK_DEVICE_K305_T1, "", 0);
    bench.Set(0x1000, 0);
    EXPECT_EQ(_VekK30xGetMaxFrameSize(bench.Handle), 16367u);
    EXPECT_EQ(bench.Handle->MaxFrameSize, 16367u);
}

}  // namespace
