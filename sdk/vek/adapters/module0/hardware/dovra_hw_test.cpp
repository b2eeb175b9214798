/*
 * Checks how the common layer of the 1 GbE code recognises devices, prepares its operation tables
 * and answers for empty slots. Each test starts from a zeroed dovra_hw, so a slot is empty until
 * the test or dovra_setup_init_funcs fills it. Stub operations record their calls or turn a field
 * into a status, which shows what the wrapper did before it called them.
 */
#include "module0/hardware/dovra_hw.h"

#include <gtest/gtest.h>

#include "module0/hardware/dovra_api.h"
#include "module0/module0.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

// expected[i] is the number of device ids that belong to type i + 1, counted over all 65536 ids.
// found has one slot more, so the type itself is the index and slot 0 stays out of the comparison.
TEST(DovraRecognition, KnowsEveryTypeByItsDevices) {
    const uint32_t expected[] = {1, 2, 4,  5, 2, 3, 3, 7, 3, 4, 2,  1, 12, 4,  3, 3, 1,
                                 4, 8, 12, 6, 6, 2, 8, 9, 7, 9, 13, 8, 4,  10, 3, 2, 2};
    uint32_t found[1 + std::size(expected)] = {};
    dovra_hw hw = {};
    for (uint32_t id = 0; id <= 0xFFFF; ++id) {
        hw.device_id = id;
        if (dovra_set_mac_type(&hw) == DOVRA_SUCCESS) ++found[hw.mac.type];
    }
    EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), found + 1));
}

TEST(DovraRecognition, HandsTwoDevicesOnAsTheirSiblings) {
    dovra_hw hw = {};
    PCI_DEVICE header = {};
    header.DeviceId = 0x4501;
    EXPECT_EQ(_VekK30xGetMacIdFromPci(&header, &hw), 51u);
    EXPECT_EQ(hw.device_id, 0x4500);
    header.DeviceId = 0x4730;
    EXPECT_EQ(_VekK30xGetMacIdFromPci(&header, &hw), 64u);
    EXPECT_EQ(hw.device_id, 0x4731);
    header.DeviceId = 0x1580;
    EXPECT_EQ(_VekK30xGetMacIdFromPci(&header, &hw), 0u);
}

TEST(DovraSetUp, RefusesWhatItCannotServe) {
    dovra_hw hw = {};
    EXPECT_EQ(dovra_setup_init_funcs(&hw, false), DOVRA_FAIL_MAC_INIT);
    // The device is known now, but hw_addr is still null, which gives a different failure from
    // that of an unknown device.
    hw.device_id = VEK_DEVICE_K461_T1;
    EXPECT_EQ(dovra_setup_init_funcs(&hw, false), DOVRA_FAIL_CONFIG);

    EXPECT_EQ(dovra_init_nvm_params(&hw), DOVRA_FAIL_CONFIG);
    EXPECT_EQ(hw.nvm.write_delay_ms, 0u);
    // The stub returns the negated delay, so -10 shows that write_delay_ms was set to 10 before
    // the slot was called. With the empty slot it stayed 0.
    hw.nvm.ops.init_nvm_params = [](dovra_hw* h) {
        return dovra_status{-static_cast<int32_t>(h->nvm.write_delay_ms)};
    };
    EXPECT_EQ(dovra_init_nvm_params(&hw), -10);
}

TEST(DovraSetUp, GoesThroughTheParametersInOrderUntilOneFails) {
    const struct {
        const char* failing;
        const char* calls;
    } cases[] = {
        {"", "mac nvm phy mbx "},     {"mac ", "mac "},
        {"nvm ", "mac nvm "},         {"phy ", "mac nvm phy "},
        {"mbx ", "mac nvm phy mbx "},
    };
    // Static, because a lambda that captures cannot become the plain function pointer that a slot
    // holds.
    static std::string calls, failing;
    static const auto note = [](const char* block) {
        calls += block;
        return dovra_status{failing == block ? -77 : 0};
    };
    dovra_hw hw = {};
    hw.mac.ops.init_mac_params = [](dovra_hw*) { return note("mac "); };
    hw.nvm.ops.init_nvm_params = [](dovra_hw*) { return note("nvm "); };
    hw.phy.ops.init_phy_params = [](dovra_hw*) { return note("phy "); };
    hw.mbx.ops.init_mbx_params = [](dovra_hw*) { return note("mbx "); };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.failing);
        calls = "";
        failing = c.failing;
        EXPECT_EQ(dovra_init_all_params(&hw), failing.empty() ? 0 : -77);
        EXPECT_EQ(calls, c.calls);
    }
}

TEST(DovraSetUp, EveryTypeBelongsToASubFamily) {
    dovra_hw hw = {};
    // A null address would itself give DOVRA_FAIL_CONFIG.
    hw.hw_addr = &hw;
    for (uint32_t id = 0; id <= 0xFFFF; ++id) {
        hw.device_id = id;
        EXPECT_NE(dovra_setup_init_funcs(&hw, false), DOVRA_FAIL_CONFIG) << id;
    }
}

TEST(DovraApi, OnlySomeEmptySlotsAreFailures) {
    dovra_hw hw = {};
    uint16_t word = 0xDEAD;
    EXPECT_EQ(dovra_read_nvm(&hw, 0, 1, &word), DOVRA_FAIL_CONFIG);
    EXPECT_EQ(dovra_write_nvm(&hw, 0, 1, &word), DOVRA_SUCCESS);
    EXPECT_FALSE(dovra_check_mng_mode(&hw));
    EXPECT_EQ(dovra_power_up_phy(&hw), DOVRA_FAIL_CONFIG);
    hw.phy.ops.power_up = [](dovra_hw* h) { h->phy.id = 7; };
    // The status carries the id that power_up left behind, so 7 shows that setup_link runs second
    // and that its status is the one returned.
    hw.mac.ops.setup_link = [](dovra_hw* h) { return static_cast<dovra_status>(h->phy.id); };
    EXPECT_EQ(dovra_power_up_phy(&hw), 7);
}

}  // namespace
