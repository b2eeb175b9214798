/*
 * Checks speed decoding, the empty-cage rule and the LED register against a model whose link and
 * module can be changed. The link tests compare the reported pair and the time spent waiting. The
 * LED test compares the complete list of register writes, so an extra or misplaced write fails it
 * too.
 */
#include "module3/hardware/common/lorvex_link.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"

namespace {

// Starts from a link and an impossible speed, so a check that leaves either of them unwritten
// shows up.
std::pair<bool, uint32_t> Link(lorvex_hw* hw, bool wait = false) {
    std::pair<bool, uint32_t> link = {true, 0xDEAD};
    EXPECT_EQ(lorvex_check_link(hw, &link.second, &link.first, wait), 0);
    return link;
}

TEST(LorvexLink, DecodesTheSpeed) {
    // The same 2,500 megabits give 0x80 on one device and 0x400 on another, since the bit for
    // non-standard speeds counts only from the V345 on. Likewise 10 megabits have a speed of their
    // own on just two of the devices.
    const struct {
        const char* settings;
        uint32_t megabits, speed;
    } cases[] = {
        {"", 10'000, 0x80},
        {"", 1'000, 0x20},
        {"", 100, 0x8},
        {"", 0, 0},
        {"device=0x7100", 2'500, 0x80},
        {"device=0x1306", 2'500, 0x400},
        {"device=0x1306", 5'000, 0x800},
        {"device=0x15C8", 10, 0},
        {"device=0x7207", 10, 0x2},
        {"device=0x7208", 10, 0x2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings + (" " + std::to_string(c.megabits)));
        LORVEX_GENERIC_BENCH bench(c.settings);
        LorvexModelSetLink(bench.Device, c.megabits);
        EXPECT_EQ(Link(bench.Hw), std::pair(c.megabits != 0, c.speed));
        const uint64_t waited =
            MillisecondsOf([&] { EXPECT_EQ(Link(bench.Hw, true).first, c.megabits != 0); });
        // Without link the wait uses up its polls: 90 of them at 100 ms each.
        EXPECT_EQ(waited, c.megabits != 0 ? 0u : 9'000u);
    }
}

TEST(LorvexLink, AnEmptyCageMeansNoLinkWhereTheMacMayErr) {
    for (const char* settings : {"device=0x10FB", "device=0x15AC", "device=0x7202"}) {
        SCOPED_TRACE(settings);
        LORVEX_GENERIC_BENCH bench(settings);
        LorvexModelSetLink(bench.Device, 10'000);
        bench.Hw->fiber_link_quirk = true;
        EXPECT_EQ(Link(bench.Hw), std::pair(true, 0x80u));
        LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::NONE);
        EXPECT_EQ(Link(bench.Hw), std::pair(false, 0u));
        // The cage is still empty, but for a medium other than fiber it is not looked at, so the
        // link counts again.
        bench.Hw->phy.media_type = 2;
        EXPECT_TRUE(Link(bench.Hw).first);
    }
}

TEST(LorvexLed, ChangesOnlyItsOwnByte) {
    LORVEX_GENERIC_BENCH bench;
    bench.Set(0x200, 0x1171'3344);
    bench.Set(0x42A0, 0x100);
    EXPECT_EQ(lorvex_led_on(bench.Hw, 2), 0);
    EXPECT_EQ(lorvex_led_off(bench.Hw, 3), 0);
    // Index 4 is the first one out of range. The list of writes below has nothing from these four
    // calls.
    for (auto led :
         {lorvex_led_on, lorvex_led_off, lorvex_blink_led_start, lorvex_blink_led_stop}) {
        EXPECT_EQ(led(bench.Hw, 4), LORVEX_FAIL_RANGE);
    }
    LorvexModelSetLink(bench.Device, 10'000);
    // With link the blinking needs one write, to the LED register. The start without link below
    // writes the control register first.
    EXPECT_EQ(lorvex_blink_led_start(bench.Hw, 0), 0);
    LorvexModelSetLink(bench.Device, 0);
    EXPECT_EQ(lorvex_blink_led_start(bench.Hw, 2), 0);
    EXPECT_EQ(lorvex_blink_led_stop(bench.Hw, 2), 0);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x200, 0x117E'3344},
                                               {0x200, 0x1F7E'3344},
                                               {0x200, 0x1F7E'33C0},
                                               {0x42A0, 0x1101},
                                               {0x200, 0x1FF0'33C0},
                                               {0x42A0, 0x1100},
                                               {0x200, 0x1F74'33C0}}));
}

}  // namespace
