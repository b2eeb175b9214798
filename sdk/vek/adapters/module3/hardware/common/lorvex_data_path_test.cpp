/*
 * Runs the data path functions against a model of the controller and judges them by the registers
 * they leave, the writes they log and the time they take. Where writes are compared, the log is
 * cleared after the model has been prepared, so the expected lists hold nothing but the writes of
 * the calls under test.
 */
#include "module3/hardware/common/lorvex_data_path.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/lorvex_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci_ids.h"

namespace {

TEST(DataPath, KeepsTheVirtualSwitchOffWhileReceiveIs) {
    struct {
        uint16_t device;
        uint32_t switching;
        REGISTER_WRITES writes;
    } const cases[] = {
        {VEK_DEVICE_V129_P1,
         0x11,
         {{0x8220, 0x10}, {0x3000, 0x2}, {0x3000, 0x3}, {0x8220, 0x11}, {0x3000, 0x3}}},
        {VEK_DEVICE_V129_P1, 0x10, {{0x3000, 0x2}, {0x3000, 0x3}, {0x3000, 0x3}}},
        {VEK_DEVICE_V128_F1, 0x11, {{0x3000, 0x2}, {0x3000, 0x3}, {0x3000, 0x3}}},
    };
    // The four controls mean off, off, on, on. With 0x11 in 0x8220, the first clears bit 0 there
    // before receive stops, the second writes nothing, the third starts receive and then puts 0x11
    // back, and the fourth writes 0x3000 alone.
    for (const auto& c : cases) {
        LORVEX_READY_BENCH bench(c.device);
        ModelSetRegister(bench.Device, 0x3000, 0x3);
        ModelSetRegister(bench.Device, 0x8220, c.switching);
        MachineClearLog();
        for (const uint32_t control : {0xF0, 0xF0, 0xF1, 0xF1})
            EXPECT_EQ(lorvex_enable_rx_dma_generic(bench.Hw, control), LORVEX_SUCCESS);
        EXPECT_EQ(LoggedWrites(), c.writes);
    }
}

TEST(DataPath, WaitsForTheSecurityBlockButGoesOnWithoutIt) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    const auto disable = [&] { EXPECT_EQ(lorvex_disable_sec_rx_path(bench.Hw), LORVEX_SUCCESS); };
    EXPECT_EQ(MillisecondsOf(disable), 1u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x8D04), 1u);
    EXPECT_EQ(lorvex_enable_sec_rx_path(bench.Hw), LORVEX_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x8D00), 0u);
    // With bit 0 held at 0 the path never reports itself empty, so the wait runs to its limit and
    // still has to succeed.
    ModelForceBits(bench.Device, 0x8D04, 1, 0);
    EXPECT_EQ(MillisecondsOf(disable), 40u);
    EXPECT_EQ(trace.Count("security path fully disabled.  Continuing with init.\n"), 1u);
}

// The sizes share out 512 KB for receive and 160 KB for transmit. Of three weighted buffers the
// first gets 512 * 5 / 12 = 213 and the others half of the remaining 299, so 149. Transmit gets
// 163840 / 3 = 54613 bytes, which is 53 whole KB, and the threshold lies 10 below.
TEST(DataPath, SplitsThePacketBuffers) {
    struct {
        const char* what;
        uint32_t count;
        uint32_t headroom;
        uint32_t strategy;
        std::vector<uint32_t> receive_kb;
        uint32_t transmit;
        uint32_t threshold;
    } const cases[] = {
        {"none counts as one", 0, 12, 0, {500}, 0x28000, 150},
        {"weighted", 4, 0, 1, {160, 160, 96, 96}, 40960, 30},
        {"weighted, an odd number", 3, 0, 1, {213, 149, 149}, 54613, 43},
        {"another strategy", 2, 0, 2, {7, 7}, 0x14000, 70},
        {"more than there are", 20, 0, 0, {64, 64, 64, 64, 64, 64, 64, 64}, 0x5000, 10},
        {"more headroom than space", 1, 513, 0, {0}, 0x28000, 150},
    };
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Nine registers are preset although there are eight buffers: the ninth must keep its 7 <<
        // 10, while unused ones among the eight must drop to 0.
        for (uint32_t i = 0; i < 9; ++i) {
            for (const uint32_t base : {0x3C00, 0xCC00, 0x4950})
                ModelSetRegister(bench.Device, base + 4 * i, 7 << 10);
        }
        bench.Hw->mac.ops.setup_rx_packet_buffers(bench.Hw, c.count, c.headroom, c.strategy);
        for (uint32_t i = 0; i < 9; ++i) {
            const bool used = i < c.receive_kb.size();
            const uint32_t unused = i < 8 ? 0 : 7 << 10;
            EXPECT_EQ(ModelRegister(bench.Device, 0x3C00 + 4 * i),
                      used ? c.receive_kb[i] << 10 : unused);
            EXPECT_EQ(ModelRegister(bench.Device, 0xCC00 + 4 * i), used ? c.transmit : unused);
            EXPECT_EQ(ModelRegister(bench.Device, 0x4950 + 4 * i), used ? c.threshold : unused);
        }
    }
}

TEST(DataPath, RelaxesTheOrderingOfEveryQueueAndTellsThePriorities) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    MachineClearLog();
    lorvex_enable_relaxed_ordering(bench.Hw);
    EXPECT_EQ(LoggedWrites().size(), 256u);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x7FCC, 0x223C, 0x140C, 0xDFCC}).Dwords(),
              (std::vector<uint32_t>{0x800, 0xA000, 0xA000, 0xA000}));

    // The map holds three bits per priority, so one octal digit each with priority 0 lowest. The
    // top byte is set to show that it is ignored.
    ModelSetRegister(bench.Device, 0x3020, 0xFF00'0000 | 070123456);
    std::vector<uint8_t> map(8);
    lorvex_get_user_priority_tc_map(bench.Hw, map.data());
    EXPECT_EQ(map, (std::vector<uint8_t>{6, 5, 4, 3, 2, 1, 0, 7}));
}

TEST(DataPath, FlushesTransactionsOnlyBeforeASecondReset) {
    LORVEX_BENCH bench;
    ModelSetRegister(bench.Device, 0x4240, 0x1);
    ModelSetRegister(bench.Device, 0x11050, 0x2);
    const auto flush = [&] { lorvex_flush_pending_transactions(bench.Hw); };
    MachineClearLog();
    // The log is not cleared after this call, so the exact list below also proves that it wrote
    // nothing while the flag was unset.
    flush();
    bench.Hw->mac.reset_flags = 1;
    EXPECT_EQ(MillisecondsOf(flush), 3u);
    EXPECT_EQ(
        LoggedWrites(),
        (REGISTER_WRITES{{0x4240, 0x8001}, {0x11050, 0x4000'0002}, {0x11050, 0x2}, {0x4240, 0x1}}));
    LorvexModelKeepMastering(bench.Device, true);
    EXPECT_GE(MillisecondsOf(flush), 3u + 88);
}

}  // namespace
