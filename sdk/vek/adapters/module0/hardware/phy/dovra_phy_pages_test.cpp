/*
 * Checks which commands a PHY's register accessors send for each kind of PHY. The table kAccesses
 * pairs an offset with the page and register it must reach and with the exact commands; the first
 * two tests walk it, one comparing the commands and one making them fail in turn. The other tests
 * cover a caller that holds the wakeup window open itself and the extra step before a K368 is
 * powered down. A command reads as PHY address, r or w, decimal register number and, for a write,
 * the value in hexadecimal.
 */
#include "module0/hardware/phy/dovra_phy_pages.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// The page column holds these markers for registers behind an address and data port. Their numbers
// may exceed 31, as 0x85 and 0x21 do below.
constexpr uint32_t kWakeup = DOVRA_MODEL_WAKEUP_WINDOW;
constexpr uint32_t kDebug = DOVRA_MODEL_DEBUG_WINDOW;

// In `commands` a * stands for the read or write of the register itself.
constexpr struct {
    const char* kind;
    uint32_t offset;
    // Where the model must hold the value afterwards. How an offset splits depends on the kind:
    // 0x80'6405 on a K467 is page 800 and register 4 * 32 + 5 = 0x85, while 0x7'0015 on a K461 is
    // page 7 and register 0x15 = 21.
    uint32_t page, reg;
    const char* commands;
} kAccesses[] = {
    {"m88", 0x34, 0, 20, "1*20"},
    {"ovq", 15, 0, 15, "1*15"},
    {"ovq", 16, 0, 16, "1w31=10 1*16"},
    {"ovq", 0x11B1, 0x8D, 17, "1w31=11B1 1*17"},
    {"K461", 0x7'0015, 7, 21, "1w22=7 1*21"},
    {"qnl", 15, 0, 15, "2*15"},
    {"qnl", 16, 0, 16, "2w22=0 2*16"},
    {"qnl", 25, 0, 25, "1w31=0 1*25"},
    {"qnl", 2 * 32 + 25, 2, 25, "2w22=2 2*25"},
    {"qnl", 768 * 32 + 20, 768, 20, "1w31=6000 1*20"},
    {"qnl", 800 * 32 + 1, kWakeup, 1,
     "1w31=6020 1r17 1w17=4 1w31=6400 1w17=1 1*18 1w31=6020 1w17=0"},
    {"qnl2", 15, 0, 15, "1*15"},
    {"qnl2", 2 * 32 + 21, 2, 21, "1w22=2 1*21"},
    {"qnl2", 800 * 32, kWakeup, 0, "1w31=6020 1r17 1w17=4 1w31=6400 1w17=0 1*18 1w31=6020 1w17=0"},
    {"K367", 4, 0, 4, "2*4"},
    {"K367", 18, 0, 18, "1w31=0 2*18"},
    {"K367", 768 * 32, 768, 0, "1*0"},
    {"K367", 768 * 32 + 25, 768, 25, "1w31=0 1*25"},
    {"K369", 776 * 32 + 16, 776, 16, "1w31=6100 1*16"},
    {"K367", 767 * 32 + 1, kDebug, 0x21, "2w16=21 2*17"},
    {"K368", 0x43, kDebug, 3, "2w29=3 2*30"},
    {"K467", 0x80'6405, kWakeup, 0x85,
     "1w31=6020 1r17 1w17=4 1w31=6400 1w17=85 1*18 1w31=6020 1w17=0"},
};

TEST(DovraPhyPages, EveryAccessorReachesItsRegister) {
    for (const auto& c : kAccesses) {
        SCOPED_TRACE(std::string(c.kind) + " " + c.commands);
        DOVRA_PHY_BENCH bench(c.kind);
        std::string read = c.commands;
        std::string write = c.commands;
        const size_t star = read.find('*');
        read[star] = 'r';
        write[star] = 'w';
        // The search finds no space when the starred command is the last one, and min then picks
        // the end of the string. "1w31=10 1*16" becomes "1w31=10 1w16=1234".
        write.insert(std::min(write.find(' ', star), write.size()), "=1234");

        EXPECT_EQ(bench.Kind.Write(bench.Hw, c.offset, 0x1234), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Commands(), write);
        // Asks the model directly, because a write and a read that went to the same wrong register
        // would still agree with each other.
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, c.page, c.reg), 0x1234);
        uint16_t value = 0;
        EXPECT_EQ(bench.Kind.Read(bench.Hw, c.offset, &value), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Commands(), read);
        EXPECT_EQ(value, 0x1234);
        // One acquisition for the write and one for the read, however many commands each of them
        // takes.
        EXPECT_EQ(bench.Acquired, 2u);

        // Without the semaphore nothing may go out, not even a page selection.
        bench.AcquireStatus = DOVRA_FAIL_SWFW_SYNC;
        EXPECT_EQ(bench.Kind.Read(bench.Hw, c.offset, &value), DOVRA_FAIL_SWFW_SYNC);
        EXPECT_EQ(bench.Kind.Write(bench.Hw, c.offset, 0), DOVRA_FAIL_SWFW_SYNC);
        EXPECT_EQ(bench.Commands(), "");
    }
    EXPECT_EQ(dovra_qnl_page_phy_address(0, 31), 1u);
}

TEST(DovraPhyPages, AFailedStepIsReportedWritesNowhereElseAndLeavesNoWindowOpen) {
    for (const auto& c : kAccesses) {
        SCOPED_TRACE(c.commands);
        const auto check = [&](DOVRA_PHY_BENCH& bench, uint32_t failed) {
            for (const MACHINE_PHY_WRITE& write : DovraModelTakePhyWrites(bench.Device)) {
                // Page selections, port addresses and window control carry other values. Only the
                // payload is checked for where it went.
                if (write.Value != 0x1234) continue;
                EXPECT_EQ(write, (MACHINE_PHY_WRITE{c.page, c.reg, 0x1234}));
            }
            // The wakeup sequence has eight commands, and the last two select page 769 and write
            // the old value back. When one of those fails, the old value cannot be expected there.
            if (failed >= 7) return;  // the closing itself
            EXPECT_EQ(DovraModelPhyRegister(bench.Device, 769, 17), 0x0131);
        };
        for (const bool read : {false, true}) {
            const auto access = [&](DOVRA_PHY_BENCH& bench) {
                // The window bit, bit 2, is clear in 0x0131 and both wake source bits, 5 and 4,
                // are set, so a window left open or sources left off would show.
                bench.Set({{769, 17, 0x0131}});
                uint16_t value = 0;
                return read ? bench.Kind.Read(bench.Hw, c.offset, &value)
                            : bench.Kind.Write(bench.Hw, c.offset, 0x1234);
            };
            DovraFailEachPhyCommand(c.kind, 0, access, {}, check);
        }
    }
}

TEST(DovraPhyPages, ACallerMayKeepTheWindowOpenAndThePageSelected) {
    DOVRA_PHY_BENCH bench("K367");
    dovra_hw* hw = bench.Hw;
    bench.Set({{769, 17, 0x0131}});
    // Neither refused call may send a command: the list compared further down starts with the
    // successful opening.
    EXPECT_EQ(dovra_enable_phy_wakeup_reg_access_qnl(hw, nullptr), DOVRA_FAIL_PARAM);
    EXPECT_EQ(dovra_disable_phy_wakeup_reg_access_qnl(hw, nullptr), DOVRA_FAIL_PARAM);
    uint16_t saved = 0;
    uint16_t value = 0;
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_enable_phy_wakeup_reg_access_qnl(hw, &saved), DOVRA_SUCCESS);
    // The window is open and its page selected, so this access consists of the port address and
    // the data alone.
    EXPECT_EQ(dovra_write_phy_reg_page_pym(hw, 800 * 32 + 5, 7), DOVRA_SUCCESS);
    // Changed between two accesses to page 800, of which just one may give the message counted
    // below.
    ModelSetRegister(bench.Device, 0xF10, 0x40);
    EXPECT_EQ(dovra_read_phy_reg_page_pym(hw, 800 * 32 + 5, &value), DOVRA_SUCCESS);
    EXPECT_EQ(value, 7);
    EXPECT_EQ(dovra_disable_phy_wakeup_reg_access_qnl(hw, &saved), DOVRA_SUCCESS);
    // Opening turns 0x0131 into 0x0105: bits 5 and 4 go off and bit 2 goes on. Closing writes the
    // saved 0x0131 back.
    EXPECT_EQ(bench.Commands(),
              "1w31=6020 1r17 1w17=105 1w31=6400 1w17=5 1w18=7 1w17=5 1r18 1w31=6020 1w17=131");
    EXPECT_EQ(trace.Count("_qnl: Attempting to access page 800 while gig enabled.\n"), 1u);

    EXPECT_EQ(dovra_read_phy_reg_pym_locked(hw, 778 * 32 + 16, &value), DOVRA_SUCCESS);
    // Uses the page that the locked read has left selected, hence one selection for two reads.
    EXPECT_EQ(dovra_read_phy_reg_page_pym(hw, 778 * 32 + 17, &value), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Commands(), "1w31=6140 1r16 1r17");
    EXPECT_TRUE(
        trace.Has("__dovra_read_phy_reg_pym: reading PHY page 778 (or 0x6140 shifted) reg 0x11\n"));
    EXPECT_EQ(bench.Acquired, 0u);
}

TEST(DovraPhyPages, ALaterK368IsPreparedForPowerDown) {
    // The first row meets all conditions for the extra step: a K368, an id ending in 1, register 0
    // at address 2, and bit 11, power-down, in the value. Each other row misses one of them and
    // must give the plain write.
    struct {
        const char* kind;
        uint32_t id, offset;
        uint16_t value;
        const char* commands;
    } const cases[] = {
        {"K368", 0x004DD201, 0, 0x0800, "2w29=3 2w30=7EFF 2w0=800"},
        {"K368", 0x004DD200, 0, 0x0800, "2w0=800"},
        {"K368", 0x004DD201, 0, 0x1000, "2w0=1000"},
        {"K368", 0x004DD201, 4, 0x0800, "2w4=800"},
        {"K368", 0x004DD201, 768 * 32, 0x0800, "1w0=800"},
        {"K367", 0x01515801, 0, 0x0800, "2w0=800"},
    };
    for (const auto& c : cases) {
        const auto write = [&](DOVRA_PHY_BENCH& bench) {
            return dovra_write_phy_reg_pym(bench.Hw, c.offset, c.value);
        };
        DovraFailEachPhyCommand(c.kind, c.id, write, {}, [&](auto& bench, uint32_t failed) {
            // The list is complete only in run 0, where no command fails.
            if (failed != 0) return;
            EXPECT_EQ(bench.Commands(), c.commands);
        });
    }
}

}  // namespace
