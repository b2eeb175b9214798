/*
 * Runs the link search against a modelled dual-rate module and a far end with chosen speeds, and
 * checks the attempts, their order and the state left behind. The attempts are seen by putting a
 * recorder in place of mac.ops.setup_mac_link, which passes each call on to the real operation. A
 * second test looks at the rate bits in the module's own memory.
 */
#include "module3/hardware/common/lorvex_multispeed_fiber.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/pci_ids.h"

namespace {

std::vector<uint32_t> tried;
// The operation is a plain function pointer, which a lambda fits only without captures, so the
// recorder reaches its list and the real operation through globals.
lorvex_status (*setup_mac_link)(lorvex_hw*, uint32_t, bool);

TEST(MultispeedFiber, TriesTheSpeedsFromTheTopAndReturnsThere) {
    // Masks use 0x80 for 10 Gb/s and 0x20 for 1 Gb/s, while far_end is in Mb/s. Without a partner,
    // 0xA0 gives 0x80, 0x20 and then 0x80 again for the return to the top.
    struct {
        const char* what;
        uint32_t asked;
        std::set<uint32_t> far_end;
        std::vector<uint32_t> tried;
        uint32_t advertised;
        bool up;
    } const cases[] = {
        {"up already", 0xA8, {10'000}, {}, 0xA0, true},
        {"a slow partner", 0xA0, {1'000}, {0x80, 0x20}, 0xA0, true},
        {"up, but too fast", 0x20, {1'000, 10'000}, {0x20}, 0x20, true},
        {"no partner", 0xA0, {}, {0x80, 0x20, 0x80}, 0xA0, false},
        {"no partner, one speed", 0x80, {}, {0x80}, 0x80, false},
        {"nothing that it can do", 0x8, {}, {}, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
        lorvex_hw* hw = bench.Hw;
        LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::DUAL_RATE);
        ASSERT_EQ(lorvex_init_hw(hw), LORVEX_SUCCESS);
        LorvexModelSetFarEnd(bench.Device, {.Speeds = c.far_end});
        tried.clear();
        setup_mac_link = hw->mac.ops.setup_mac_link;
        // Installed after lorvex_init_hw, so a link set-up made there is not recorded.
        hw->mac.ops.setup_mac_link = [](lorvex_hw* port, uint32_t speed, bool wait) {
            tried.push_back(speed);
            return setup_mac_link(port, speed, wait);
        };
        EXPECT_EQ(lorvex_setup_mac_link_multispeed_fiber(hw, c.asked, false), LORVEX_SUCCESS);
        EXPECT_EQ(tried, c.tried);
        EXPECT_EQ(hw->phy.advertised_speeds, c.advertised);
        uint32_t speed = 0;
        bool up = false;
        EXPECT_EQ(lorvex_check_link(hw, &speed, &up, false), LORVEX_SUCCESS);
        EXPECT_EQ(up, c.up);
    }
}

TEST(MultispeedFiber, SelectsTheRateInBothBytesOfTheModule) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_F1);
    auto& monitor = LorvexModelModulePage(bench.Device, MACHINE_I2C_MODULE_MONITOR);
    // Bit 3 is clear and two others are set, which have to survive both changes.
    monitor[118] = 0x41;
    lorvex_set_soft_rate_select_speed(bench.Hw, 0x80);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    lorvex_set_soft_rate_select_speed(bench.Hw, 0xA0);
    EXPECT_TRUE(trace.Has("lorvex_set_soft_rate_select_speed: Invalid fixed module speed\n"));
    // Byte 110 went from 0 to 0x08 and byte 118 from 0x41 to 0x49; the refused 0xA0 changed
    // neither.
    EXPECT_EQ(monitor[110] << 8 | monitor[118], 0x0849);
    lorvex_set_soft_rate_select_speed(bench.Hw, 0x20);
    EXPECT_EQ(monitor[110] << 8 | monitor[118], 0x0041);

    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::NONE);
    lorvex_set_soft_rate_select_speed(bench.Hw, 0x20);
    EXPECT_TRUE(trace.Has(": Failed to read Rx Rate Select RS0\n"));
    // One trace means that the failure on RS0 ended the call before RS1.
    EXPECT_EQ(trace.Count("Rx Rate Select"), 1u);
}

}  // namespace
