/*
 * Checks paged PHY access and the mPHY against a model of the hardware. The PHY tests go through
 * the library's public calls and compare either the model's registers or the logged bus writes
 * with what is expected, then make each PHY command fail in turn to see what is reported and what
 * is restored. The mPHY tests plant a script in the model's NVM, have it played, and look at the
 * resulting register writes or at whether frames still come back.
 */
#include <gtest/gtest.h>

#include "machine/models/dovra/phy_model.h"
#include "module0/link/k30x_loopback.h"
#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(K30xPhyPages, EachKindOfPhyIsReachedInItsOwnWay) {
    // `model_page` is where the model keeps the register. It differs from `page` where the PHY
    // uses only part of the number, as 0x102 cut to eight bits is page 2, and for the two wake-up
    // pages, which have windows of their own.
    const struct {
        VEK_MAC_TYPE index;
        uint32_t page, reg, model_page;
    } cases[] = {
        {K30X_K363, 0x102, 21, 2},
        {K30X_K461, 2, 21, 2},
        {K30X_K361, 0xF9, 23, 0xF9},
        {K30X_K364, 800, 0x123, DOVRA_MODEL_WAKEUP_WINDOW},
        {K30X_K364, 801, 0x45, DOVRA_MODEL_UPPER_WAKEUP_WINDOW},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", VEK_INIT_FLASH);  // PHY not identified yet
        EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, c.page, c.reg, 0x1234), VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, c.model_page, c.reg), 0x1234);
        // Another value than the one written above, so the read cannot pass by returning the old
        // one.
        DovraModelSetPhyRegister(bench.Device, c.model_page, c.reg, 0x0567);
        uint16_t value = 0;
        EXPECT_EQ(VekReadPhyRegister16Ex(bench.Handle, c.page, c.reg, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x0567);
    }
}

// Register and value of each MDIO write.
REGISTER_WRITES MdioWrites() {
    REGISTER_WRITES writes;
    for (const uint32_t command : LoggedWritesTo(0x20)) {
        // Bits 27 and 26 hold the operation, where 1 is a write, bits 20 to 16 the register and
        // the low half the data. 0x0436'0003 is thus a write of 3 to register 22.
        if ((command >> 26 & 3) == 1) writes.push_back({command >> 16 & 31, command & 0xFFFF});
    }
    return writes;
}

TEST(K30xPhyPages, AnM88GetsItsPageBack) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K363));
    // Both select registers start with a page other than 0 and different from each other, so the
    // writes that restore them can be told apart in the log.
    ASSERT_EQ(VekWritePhyRegister16(bench.Handle, 22, 5), VEK_SUCCESS);
    ASSERT_EQ(VekWritePhyRegister16(bench.Handle, 29, 7), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, 3, 28, 0xAB), VEK_SUCCESS);
    EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, 0x43, 29, 0xCD), VEK_SUCCESS);
    EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, 3, 32, 0xEF), VEK_INVALID_PARAMETER);
    // The page 0x43 arrives as 3, since the second select register takes six bits. The refused
    // register 32 leaves no write at all.
    EXPECT_EQ(MdioWrites(),
              (REGISTER_WRITES{{22, 3}, {28, 0xAB}, {22, 5}, {29, 3}, {29, 0xCD}, {29, 7}}));

    // Page 0 is both the former page and the one restored when it cannot be read, so the check
    // after each failing step can expect 0.
    ASSERT_EQ(VekWritePhyRegister16(bench.Handle, 22, 0), VEK_SUCCESS);
    const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n, true); };
    // The commands are the read of the former page, the selection, the data and the restore. The
    // first and the fourth may fail without a report: the read falls back to page 0, and the
    // restore is tried a second time.
    FailEachStep({.PassedOver = {1, 4}, .Switch = fail}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(VekWritePhyRegister16Ex(bench.Handle, 3, 28, 0xAB) == VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22), 0);
    });
}

TEST(K30xPhyPages, TheWakeUpWindowIsClosedAgainAndAFailureIsReported) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K364));
    // Both waker bits, 0x30, are set, so the log can show them being cleared and coming back.
    DovraModelSetPhyRegister(bench.Device, 769, 17, 0x31);
    MachineClearLog();
    ASSERT_EQ(VekWritePhyRegister16Ex(bench.Handle, 800, 9, 0xAB), VEK_SUCCESS);
    // Page 769, the wakers off, the window open, page 800, the address 9, the data, page 769 again
    // and the saved value. The pages appear shifted left by five.
    EXPECT_EQ(MdioWrites(), (REGISTER_WRITES{{31, 0x6020},
                                             {17, 0x01},
                                             {17, 0x05},
                                             {31, 0x6400},
                                             {17, 9},
                                             {18, 0xAB},
                                             {31, 0x6020},
                                             {17, 0x31}}));
    const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n, true); };
    // Commands 1, 5 and 8 are the page selections, whose results are not reported. The other steps
    // must show in the status.
    FailEachStep({.PassedOver = {1, 5, 8}, .Switch = fail}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(VekWritePhyRegister16Ex(bench.Handle, 800, 9, 1) == VEK_SUCCESS);
        // Whichever step fails, the control register must hold its first value again.
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 769, 17), 0x31);
    });
}

// ---- The mPHY

uint32_t Mphy(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    uint32_t value = 0;
    EXPECT_EQ(VekReadMphyRegister(handle, address, &value), VEK_SUCCESS);
    return value;
}

// Word 0x27 points to the script, and the words follow from there.
void StoreScript(K30X_BENCH& bench, uint32_t at, const std::vector<uint16_t>& words) {
    DovraModelSetEepromWord(bench.Device, 0x27, at);
    for (const uint16_t word : words) DovraModelSetEepromWord(bench.Device, at++, word);
}

TEST(K30xMphy, TheOpeningPlaysTheScriptOfTheNvm) {
    // Not opened yet: the script has to be in the NVM before the opening that plays it. Its first
    // word counts the words behind the two leading ones, here nine groups of three. A group is a
    // number, a low half and a high half.
    K30X_BENCH bench(VEK_DEVICE_K476_K1);
    // clang-format off
    StoreScript(bench, 0x200, {
        27, 0,
        900, 1, 1,                            // no address before it
        9, 0x0011, 0,    900, 0x5678, 0x1234,
        9, 0xC012, 0,    900, 0x0002, 0,      // without the write flag
        9, 0x0013, 0,    9, 0x0014, 0,        // the second is used up by the first
        900, 3, 0,
        9, 0x0000, 0x5000,
        900, 4, 0,                            // behind the end
    });
    // clang-format on
    MachineClearLog();
    ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM), VEK_SUCCESS);
    // Only two data words get through: 0x5678 and 0x1234 join to 0x1234'5678, and then comes 2.
    // The values 1 and 3 have no address of their own before them, and 4 lies behind the counted
    // words.
    EXPECT_EQ(LoggedWritesTo(0xE10), (std::vector<uint32_t>{0x1234'5678, 2}));
    const std::vector<uint32_t> controls = LoggedWritesTo(0x24);
    ASSERT_EQ(controls.size(), 6u);
    // The mask keeps the write flag and the address. The first address carries the flag; 0x12
    // below is expected without it.
    EXPECT_EQ(controls[0] & 0x2000'FFFF, 0x2000'0011u);
    EXPECT_EQ(controls[3] & 0x2000'FFFF, 0x12u);
    EXPECT_EQ(controls[5], 0x5000'0000u);
    EXPECT_EQ(Mphy(bench.Handle, 0x11), 0x1234'5678u);
    EXPECT_EQ(Mphy(bench.Handle, 0x12), 2u);

    // With bit 16 stuck at 1, neither a read nor a write can finish, and each call must report
    // that with its own status.
    ModelForceBits(bench.Device, 0x24, 0x1'0000, 0x1'0000);
    uint32_t value = 0;
    EXPECT_EQ(VekReadMphyRegister(bench.Handle, 0, &value), VEK_MPHY_READ_FAILED);
    EXPECT_EQ(VekSetMphyGbeMode(bench.Handle), VEK_MPHY_WRITE_FAILED);
    EXPECT_EQ(VekSetMphyQueltLoopback(bench.Handle), VEK_MPHY_WRITE_FAILED);
}

TEST(K30xMphy, AScriptEndsWithTheNvm) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K476_K1, "", VEK_INIT_SHADOW_RAM);
    // The script claims 65,535 words but only five follow before the NVM ends, and its last group
    // lacks the high half. The incomplete data must not be written, and the time limit shows that
    // the claimed length is not walked through.
    StoreScript(bench, DovraModelEepromWords(bench.Device) - 7, {0xFFFF, 0, 9, 0x11, 0, 900, 5});
    MachineClearLog();
    EXPECT_LT(MillisecondsOf([&] { EXPECT_EQ(VekSetMphyGbeMode(bench.Handle), VEK_SUCCESS); }),
              50u);
    EXPECT_TRUE(LoggedWritesTo(0xE10).empty());
}

TEST(K30xMphy, TheLoopbackSetsTheFastModeFirst) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K476_K1);
    MachineClearLog();
    EXPECT_EQ(VekSetMphyQueltLoopback(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x24).back(), 0x5000'0000u);
    EXPECT_EQ(Mphy(bench.Handle, 0x15), 0x1306'1A20u);
    EXPECT_EQ(Mphy(bench.Handle, 0x24), 0x1E00'001Cu);
    EXPECT_EQ(Mphy(bench.Handle, 0x04), 0x0060'0770u);
}

TEST(K30xMphy, FramesComeBackUntilTheScriptUndoesTheLoopback) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K476_K1, "", kTrafficFlags | VEK_INIT_SHADOW_RAM);
    // Two groups, hence the length 6. They write 0x0060'0700 to mPHY register 4, where the
    // loopback sets 0x0060'0770, so the bits 0x70 go off again.
    StoreScript(bench, 0x200, {6, 0, 9, 4, 0, 900, 0x0700, 0x0060});
    StartK30xTraffic(bench.Handle, K30X_LOOPBACK_MPHY);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 10});
    EXPECT_EQ(VekSetMphyGbeMode(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    // The frame is still sent, but an empty one is what arrives: nothing came back.
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TEST_FRAME{});
}

}  // namespace
