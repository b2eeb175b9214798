/*
 * Drives a modelled K302 through the driver's general calls and checks register values, the order
 * of writes and the state left behind. The fixture loads the parameters but resets nothing, so a
 * test decides for itself how far to bring the controller up. Tests that compare writes clear the
 * log first, because writes from the set-up would otherwise be counted too. Registers, EEPROM
 * words and the link partner are changed in the model directly, without passing through the
 * driver.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "machine/model.h"
#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

struct K302 : DOVRA_BENCH {
    explicit K302(const char* settings = "") : DOVRA_BENCH(settings) {
        EXPECT_EQ(dovra_setup_init_funcs(Hw, true), DOVRA_SUCCESS);
    }
    uint32_t Register(uint32_t offset) { return ModelRegister(Device, offset); }
    bool HasLink() { return Register(0x8) & 2; }
};

TEST(DovraK302, TakesItsParametersInOrderAndOnlyWhenAsked) {
    DOVRA_BENCH bench;
    // The plain bench has not asked for parameters yet, so the NVM description is still blank.
    EXPECT_EQ(bench.Hw->nvm.word_size, 0);
    const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
    ASSERT_EQ(dovra_setup_init_funcs(bench.Hw, true), DOVRA_SUCCESS);
    size_t at = 0;
    for (const char* name : {"mac_params_K302", "nvm_params_K302", "phy_params_K302", "null_ops"}) {
        // Searching on from the last hit makes the order count. After a miss the position is npos,
        // so the later names fail too.
        at = trace.Text().find(name, at);
        EXPECT_NE(at, std::string::npos) << name;
    }
}

TEST(DovraK302, GoesFromResetToALinkWithTheAddressOfItsNvm) {
    K302 k302;
    // The low byte of a word comes first, so 0x1100 holds the address bytes 00 and 11.
    uint16_t words[] = {0x1100, 0x3322, 0x5544};
    ASSERT_EQ(dovra_write_nvm(k302.Hw, 0, 3, words), DOVRA_SUCCESS);
    // Writing words leaves the checksum alone, so validation fails until the update.
    EXPECT_EQ(dovra_validate_nvm_checksum(k302.Hw), DOVRA_FAIL_NVM);
    ASSERT_EQ(dovra_update_nvm_checksum(k302.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_validate_nvm_checksum(k302.Hw), DOVRA_SUCCESS);

    ASSERT_EQ(dovra_reset_hw(k302.Hw), DOVRA_SUCCESS);
    EXPECT_FALSE(k302.HasLink());
    ASSERT_EQ(dovra_read_mac_addr(k302.Hw), DOVRA_SUCCESS);
    const uint8_t expected[] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55};
    uint8_t loaded[6] = {};
    dovra_get_mac_addr(k302.Hw, loaded);
    EXPECT_TRUE(std::ranges::equal(loaded, expected));
    EXPECT_TRUE(std::ranges::equal(k302.Hw->mac.addr, expected));

    // 0x48 and 0xB4 belong to address entries 1 and 14, as 0x40 + 14 * 8 + 4 = 0xB4. 0x200 to
    // 0x3FC and 0x600 to 0x7FC are the ends of two tables of 128 registers. Filling them with 0x77
    // first keeps a register that was zero anyway from passing unnoticed.
    const uint32_t cleared[] = {0x38,  0x48,  0xB4,  0x200,  0x3FC,  0x600,
                                0x7FC, 0x160, 0x168, 0x4000, 0x40EC, 0x40F4};
    for (uint32_t offset : cleared) ModelSetRegister(k302.Device, offset, 0x77);
    k302.Hw->fc.pause_time = 0x680;
    MachineClearLog();
    ASSERT_EQ(dovra_init_hw(k302.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(k302.HasLink());
    for (uint32_t offset : cleared) EXPECT_EQ(k302.Register(offset), 0u) << offset;
    // 0xB8 would be entry 15; it is asked for but absent from the expected text, which shows that
    // the loop ends at entry 14. The value 680 for 0x170 is the pause_time set above.
    EXPECT_EQ(
        LOG_VIEW().Writes().At({0x40, 0x44, 0xB8, 0x400, 0x178, 0x28, 0x2C, 0x30, 0x170}).Text(),
        "w40=33221100 w44=80005544 w400=3F000 w178=800001A0 w28=C28001 w2C=100 w30=8808 w170=680");
}

TEST(DovraK302, HasItsFiltersAtTheOldOffsets) {
    K302 k302;
    const uint8_t address[] = {0x01, 0x00, 0x5E, 0x00, 0x00, 0x03};
    MachineClearLog();
    EXPECT_EQ(dovra_rar_set(k302.Hw, address, 3), DOVRA_SUCCESS);
    dovra_write_vfta(k302.Hw, 5, 0x77);
    // Entry 3 lies at 0x40 + 3 * 8 = 0x58 and VLAN word 5 at 0x600 + 5 * 4 = 0x614. The closing r8
    // is the flush after the VLAN write.
    EXPECT_EQ(LoggedOrder({0x8, 0x58, 0x5C, 0x614}), "w58 w5C w614 r8");
    dovra_update_mc_addr_list(k302.Hw, address, 1);
    // The address ends in 00 03 and hashes to bit 48: register 48 / 32 = 1, at 0x204, and bit 16
    // in it, which is 0x10000.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x58, 0x5C, 0x614, 0x204}).Text(),
              "w58=5E0001 w5C=80000300 w614=77 w204=10000");
}

TEST(DovraK302, AnUnreadableNvmIsReportedAndTheCountersAreStillCleared) {
    K302 k302;
    // The link set-up reads its flow control default from the NVM, so a lock that cannot be taken
    // fails dovra_init_hw as well.
    k302.Hw->nvm.ops.acquire = [](dovra_hw*) { return DOVRA_FAIL_SWFW_SYNC; };
    EXPECT_EQ(dovra_read_mac_addr(k302.Hw), DOVRA_FAIL_SWFW_SYNC);
    ModelSetRegister(k302.Device, 0x40EC, 0x77);
    EXPECT_EQ(dovra_init_hw(k302.Hw), DOVRA_FAIL_SWFW_SYNC);
    EXPECT_FALSE(k302.HasLink());
    EXPECT_EQ(k302.Register(0x40EC), 0u);
}

TEST(DovraK302, NeverSendsPauseFrames) {
    const std::pair<uint16_t, dovra_fc_mode> cases[] = {{0x0000, dovra_fc_none},
                                                        {0x1000, dovra_fc_rx_pause},
                                                        {0x2000, dovra_fc_none},
                                                        {0x3000, dovra_fc_rx_pause}};
    K302 k302;
    for (const auto& [word, mode] : cases) {
        DovraModelSetEepromWord(k302.Device, 0x0F, word);
        // Asking for the full mode each time shows that the EEPROM word decides, and that sending
        // is then taken out: 0x3000 ends as dovra_fc_rx_pause.
        k302.Hw->fc.requested_mode = dovra_fc_full;
        EXPECT_EQ(dovra_setup_link(k302.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(k302.Hw->fc.current_mode, mode) << word;
    }
}

TEST(DovraK302, Revision2ResetsWithoutMemoryWriteAndInvalidate) {
    // 0x06 is 0x16 without the bit 0x10. Reset and initialization both clear and restore it, which
    // makes four writes; a command word without the bit gets two clears and no restore. The first
    // 0 in receive_control comes from the reset, and the 1 and 0 after it from holding the
    // receiver in reset on revision 2.
    const struct {
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint16_t command;
        std::vector<uint32_t> commands;
        std::vector<uint32_t> receive_control;
    } cases[] = {
        {"revision=2", VEK_INIT_PCI_COMMAND, 0x16, {0x06, 0x16, 0x06, 0x16}, {0, 1, 0}},
        {"revision=2", VEK_INIT_PCI_COMMAND, 0x06, {0x06, 0x06}, {0, 1, 0}},
        {"revision=2", 0, 0x16, {}, {0, 1, 0}},
        {"revision=3", VEK_INIT_PCI_COMMAND, 0x16, {}, {0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K302 k302(c.settings);
        k302.Handle->InitFlags = c.flags;
        k302.Hw->bus.pci_cmd_word = c.command;
        MachineClearLog();
        EXPECT_EQ(dovra_reset_hw(k302.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_init_hw(k302.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Only(MACHINE_CONFIG_WRITE).At({4}).Dwords(), c.commands);
        EXPECT_EQ(LoggedWritesTo(0x100), c.receive_control);
    }
}

TEST(DovraK302, ForcesTheLinkOnlyWhileThePartnerDoesNotNegotiate) {
    K302 k302;
    DovraModelSetPartner(k302.Device, DOVRA_MODEL_PARTNER::DARK);
    const std::string trace =
        HardwareTraceOf([&] { EXPECT_EQ(dovra_init_hw(k302.Hw), DOVRA_SUCCESS); });
    EXPECT_NE(trace.find("dovra_setup_fiber_serdes_link_generic: No signal detected\n"),
              trace.npos);
    EXPECT_EQ(dovra_check_for_link(k302.Hw), DOVRA_SUCCESS);
    // A check without a signal does not count as a failed negotiation.
    EXPECT_FALSE(k302.Hw->mac.autoneg_failed);

    DovraModelSetPartner(k302.Device, DOVRA_MODEL_PARTNER::FORCED);
    // The first check with a signal but no negotiation just takes note of it; the second one
    // forces the link.
    EXPECT_EQ(dovra_check_for_link(k302.Hw), DOVRA_SUCCESS);
    EXPECT_FALSE(k302.HasLink());
    EXPECT_EQ(dovra_check_for_link(k302.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(k302.HasLink());
    // The top bit is gone, so auto-negotiation is off while the link is forced. It is back in
    // 0x800001A0 below.
    EXPECT_EQ(k302.Register(0x178), 0x1A0u);
    EXPECT_EQ(k302.Register(0x0), 0x0808'0041u);  // receives pause frames

    DovraModelSetPartner(k302.Device, DOVRA_MODEL_PARTNER::NEGOTIATING);
    EXPECT_EQ(dovra_check_for_link(k302.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(k302.Register(0x178), 0x8000'01A0u);
    EXPECT_EQ(k302.Register(0x0) & 0x40, 0u);

    DovraModelSetPartner(k302.Device, DOVRA_MODEL_PARTNER::FORCED);
    const uint64_t start = MachineTime();
    EXPECT_EQ(dovra_setup_link(k302.Hw), DOVRA_SUCCESS);
    // The set-up waits in vain for negotiation before it forces the link, and that wait makes up
    // nearly all of this time.
    EXPECT_NEAR(MachineTime() - start, 505'000, 4'000);
    EXPECT_TRUE(k302.HasLink());
    EXPECT_FALSE(k302.Hw->mac.autoneg_failed);
}

TEST(DovraK302, LightsItsLedWithAHighPinAndStopsOnce) {
    K302 k302;
    EXPECT_EQ(dovra_led_on(k302.Hw), DOVRA_SUCCESS);
    // 0x40'0000 stays set in both states, while 0x4'0000 follows the LED.
    EXPECT_EQ(k302.Register(0x0) & 0x44'0000, 0x44'0000u);
    EXPECT_EQ(dovra_led_off(k302.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(k302.Register(0x0) & 0x44'0000, 0x40'0000u);

    bool stopped = false;
    MachineClearLog();
    dovra_stop_adapter(k302.Hw, &stopped);
    dovra_stop_adapter(k302.Hw, &stopped);
    // Register 0x0 is written once for two calls, so the second call finds the adapter stopped and
    // does not reset it again.
    EXPECT_EQ(LOG_VIEW().Writes().Order({0xD8, 0x100, 0x400, 0x0, 0x18}),
              "wD8 wD8 w100 w400 w0 w18 wD8");
}

}  // namespace
