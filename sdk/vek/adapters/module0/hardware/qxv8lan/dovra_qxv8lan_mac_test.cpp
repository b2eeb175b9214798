// The MAC of the chipset LAN: reset, initialisation, filters and LEDs.
#include <gtest/gtest.h>

#include "module0/hardware/qxv8lan/dovra_qxv8lan_filters.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_fixture.h"

namespace {

using BENCH = DOVRA_CHIPSET_BENCH;

// The bytes go into the address registers lowest first: 0x3322'1102 in the low one, and 0x5544 in
// the high one with bit 31 set beside it.
constexpr uint8_t kAddress[] = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};

TEST(DovraChipsetMac, ResetsThePhyAlongWithItselfUnlessTheFirmwareObjects) {
    const struct {
        uint16_t device;
        bool blocked;
        bool firmware_holds_flag;
        // Register and value of each watched write, both in hexadecimal: w1008=10 is the 16 of the
        // packet buffer size.
        const char* writes;
    } cases[] = {
        {kQxv8, false, false,
         "w0=4 w1000=8 w1008=10 wF00=20 w0=84000004 wF00=20 wF00=0 w3004=50000"},
        {kQxv10, false, true, "w0=4 wF00=20 wF00=0 w0=84000004 w3004=50000"},
        {kZwb, true, false, "w0=4 wF00=20 w0=4000004 w5F50=65656565 w3004=50000"},
        {kZwb2, true, false, "w0=4 wF00=20 w0=4000004 w3C=8000000 w3004=50000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        // The PHY reset is allowed while bit 0x40 is set. With 0 in the register, the reset has to
        // go out as 0x0400'0004, without the PHY bit.
        bench.Set(0x5B54, c.blocked ? 0 : 0x40);
        // In the kQxv10 case the request wF00=20 is taken back by wF00=0, and the reset is still
        // written after it.
        DovraModelFirmwareHoldsFlag(bench.Device, c.firmware_holds_flag);
        bench.Hw->bus.type = dovra_bus_pci_express;
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        // The log is read after this call, so the expected writes also show that the link set-up
        // adds none to the watched registers.
        if (c.blocked) {
            EXPECT_EQ(dovra_setup_link(bench.Hw), DOVRA_SUCCESS);
        }
        EXPECT_EQ(LOG_VIEW()
                      .Writes()
                      .In(0)
                      .At({0x0, 0x20, 0x3C, 0xF00, 0x1000, 0x1008, 0x3004, 0x5F50})
                      .Text(),
                  c.writes);
        EXPECT_EQ(bench.Register(0x8) & 0x400, 0u);
    }
}

// Here the PHY is reset too. 0x80 in 0xF00 closes the gate and 0x20 asks for the flag, so A0 is
// both together, and both must precede the reset. The bus type is not set in this test, and no
// w0=4 comes first.
TEST(DovraChipsetMac, TheSecondZwbGatesThePhyConfigurationDuringItsReset) {
    BENCH bench(kZwb2);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(LOG_VIEW()
                    .Writes()
                    .In(0)
                    .At({0x0, 0xF00})
                    .Text()
                    .starts_with("wF00=80 wF00=A0 w0=84000000"));
    // Neither the gate nor the flag may be left behind when the reset returns.
    EXPECT_EQ(bench.Register(0xF00), 0u);
}

TEST(DovraChipsetMac, TheResetStopsAtAnUnreadableNvmAndIsShorterOnABoard) {
    {
        // Reading the K1 word fails, so dovra_reset_hw_qxv8lan has to return before it writes the
        // control register.
        BENCH bench(kZwb);
        DovraModelFailChipsetCycle(bench.Device, 2);
        EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_FAIL_NVM);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0x0}).Text(), "");
    }
    DOVRA_DEVICE_BENCH board(0x4530);
    ASSERT_EQ(dovra_init_mac_params(board.Hw), DOVRA_SUCCESS);
    ASSERT_EQ(dovra_init_phy_params(board.Hw), DOVRA_SUCCESS);
    // The accesses of the two parameter calls must not count, only those of the start.
    MachineClearLog();
    EXPECT_EQ(DovraStartLink(board.Hw), DOVRA_SUCCESS);
    // Reads are looked for as well as writes: on this device neither the interconnect bias nor the
    // LED register may be touched.
    EXPECT_EQ(LOG_VIEW().At({0x3004, 0xE00}).Text(), "");
}

TEST(DovraChipsetMac, InitialisesTheBitsOfItsTypeAlsoWithoutALink) {
    // The values of each case below stand in this order.
    const uint32_t registers[] = {0x18,   0x3828, 0x3928, 0x3840, 0x3940,
                                  0x5008, 0x100C, 0x5B00, 0x527C, 0x4124};
    const struct {
        uint16_t device;
        bool keep_bits;
        std::vector<uint32_t> values;
    } cases[] = {
        {kQxv8,
         false,
         {0x42'0000, 0x141'001F, 0x141'001F, 0x3D80'0000, 0x5500'0000, 0x3'00C0, 0, 0x3F, 0, 0}},
        {kRqk,
         false,
         {0x52'0000, 0x141'001F, 0x141'001F, 0x0D80'0000, 0x5500'0000, 0xC0, 0x1'0000, 0xFFFF'FFC0,
          0, 0}},
        {kRqk, true, {0x02'0000, 0x101'001F, 0x101'001F, 0, 0, 0, 0, 0xFFFF'FFC0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        // With the bits kept, 0x18 shows only the relaxed-ordering bit, 0x02'0000, and the queues
        // lack 0x40'0000, while the thresholds are still set.
        bench.Hw->mac.keep_hw_bits = c.keep_bits;
        bench.Hw->bus.type = dovra_bus_pci_express;
        // The seed has to vanish in three ways: new thresholds at 0x3828, a zeroed multicast entry
        // at 0x527C, and a counter cleared by reading at 0x4124.
        for (const uint32_t reg : {0x3828, 0x527C, 0x4124}) bench.Set(reg, 0x3E'0020);
        // A sleeping PHY makes the link set-up fail. The registers must hold their final values
        // all the same, and the failure must still come out at the end.
        DovraModelSetPhyState(bench.Device, DOVRA_MODEL_PHY_STATE::ASLEEP);
        EXPECT_EQ(dovra_init_hw(bench.Hw), DOVRA_FAIL_PHY);
        std::vector<uint32_t> values;
        for (const uint32_t reg : registers) values.push_back(bench.Register(reg));
        EXPECT_EQ(values, c.values);
    }
}

TEST(DovraChipsetMac, ClearsTheCountersOfAPymPhyToo) {
    BENCH bench(kZwb2);
    dovra_clear_hw_cntrs(bench.Hw);
    std::vector<uint32_t> registers;
    // The register number sits in bits 20 to 16 of a command. Register 31 selects the page and
    // comes once, ahead of the counters; 22 is not among them.
    for (const uint32_t command : LoggedWritesTo(0x20)) registers.push_back(command >> 16 & 31);
    EXPECT_EQ(registers,
              (std::vector<uint32_t>{31, 16, 17, 18, 19, 20, 21, 23, 24, 25, 26, 27, 28, 29, 30}));
    // The page goes into the data shifted by five bits: 778 * 32 = 24896, or 0x6140.
    EXPECT_EQ(LoggedWritesTo(0x20).front() & 0xFFFF, 778u << 5);
}

TEST(DovraChipsetFilters, WritesOnlyTheAddressesThatTheFirmwareLeaves) {
    const struct {
        uint16_t device;
        uint32_t index;
        // 0 sets no limit, so index 11 is written on kDmk. With 3 on the same device, index 3 is
        // still written and index 4 is refused without a write.
        uint32_t free_entries;
        // A lock does not keep the writes out of the log. They have no effect, and the call has to
        // notice that and fail.
        bool locked;
        bool succeeds;
        const char* writes;
    } cases[] = {
        {kZwb, 6, 0, false, true, "w5430=33221102 w5434=80005544"},
        {kZwb2, 0, 0, true, true, "w5400=33221102 w5404=80005544"},
        {kZwb2, 4, 1, false, true, "wF00=20 w5450=33221102 w5454=80005544 wF00=0"},
        {kZwb2, 4, 0, true, false, "wF00=20 w5450=33221102 w5454=80005544 wF00=0"},
        {kZwb2, 5, 0, false, false, ""},
        {kDmk, 11, 0, false, true, "wF00=A0 w5458=33221102 w545C=80005544 wF00=80"},
        {kDmk, 3, 3, true, false, "wF00=A0 w5418=33221102 w541C=80005544 wF00=80"},
        {kDmk, 4, 3, false, false, ""},
        {kRqk, 1, 1, false, false, ""},
        {kRqk, 12, 0, false, false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        bench.Set(0x5B54, c.free_entries << 7);
        DovraModelLockSharedAddresses(bench.Device, c.locked);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(dovra_rar_set(bench.Hw, kAddress, c.index),
                  c.succeeds ? DOVRA_SUCCESS : DOVRA_FAIL_CONFIG);
        EXPECT_EQ(LOG_VIEW().Writes().Text(), c.writes);
        // Only the kZwb2 case reports the lock; the locked kDmk case fails without this message.
        // Index 4 there is SHRA[3], at 0x5450.
        EXPECT_EQ(trace.Has("SHRA[3] might be locked by Qerin - FWSM=0x00000000\n"),
                  c.device == kZwb2 && c.index == 4 && c.locked);
    }
}

TEST(DovraChipsetFilters, ThePhyGetsACopyOfTheMulticastTable) {
    BENCH bench(kZwb2);
    const uint8_t address[] = {0x01, 0x00, 0x5E, 0x00, 0xC0, 0xFF};  // the table's last bit
    // The 7 is a stale word that the copy must overwrite with 0, and the 0x10 in 769.17 must be
    // back at the end.
    bench.SetPhy({{DOVRA_MODEL_WAKEUP_WINDOW, 128, 7}, {769, 17, 0x10}});
    dovra_update_mc_addr_list(bench.Hw, address, 1);
    EXPECT_EQ(bench.Register(0x527C), 0x8000'0000u);
    const std::string writes = bench.PhyWrites();
    // The PHY takes 16 bits at a time, so the 64 words from 128 to 191 hold 32 registers. The last
    // one, 0x8000'0000, lands as 0 in word 190 and 8000 in word 191.
    EXPECT_TRUE(writes.starts_with("769.17=4 wake128=0 ")) << writes;
    EXPECT_TRUE(writes.ends_with(" wake190=0 wake191=8000 769.17=10")) << writes;
}

TEST(DovraChipsetFilters, SwitchesJumboFramesWhileThePhyDoesNotReceive) {
    BENCH bench(kZwb2);
    // Entry 0 lacks bit 31 and entry 1 has it. So only entry 1 gets a CRC, at 0x5F54, and the PHY
    // receives zeros for entry 0.
    bench.Set(0x5404, 0);
    bench.Set(0x5408, 0x3322'1102);
    bench.Set(0x540C, 0x8000'5544);
    bench.Set(0x5F04, 0x4001);
    bench.SetPhy({{769, 20, 1}, {769, 16, 0x2400}, {776, 20, 0x8003}});
    EXPECT_EQ(dovra_sdy_jumbo_workaround_qxv8lan(bench.Hw, true), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x5F50, 0x5F54, 0x5F04, 0x100}).Text(),
              "w5F54=288AD9C w5F04=38001 w100=4000000");
    const std::string writes = bench.PhyWrites();
    // 769.20 is written first, with 0x4000 added, and last, back to its old value, so everything
    // between happens with reception off.
    EXPECT_TRUE(writes.starts_with("769.20=4001 769.17=4 wake16=")) << writes;
    EXPECT_NE(writes.find("wake19=0 wake20=1102 wake21=3322 wake22=5544 wake23=8000"), writes.npos);
    EXPECT_TRUE(writes.ends_with(
        "wake35=0 769.17=0 769.23=6E0 769.16=400 776.20=807F 776.23=F100 770.17=400 769.20=1"))
        << writes;
    EXPECT_EQ(bench.Interconnect(1), 1);

    EXPECT_EQ(dovra_sdy_jumbo_workaround_qxv8lan(bench.Hw, false), DOVRA_SUCCESS);
    // Only the writes since the previous PhyWrites() are expected here, and switching off copies
    // no addresses.
    EXPECT_EQ(bench.PhyWrites(),
              "769.20=4001 769.23=0 769.16=2400 776.20=8023 776.23=7E00 770.17=0 769.20=1");
    EXPECT_EQ(bench.Register(0x5F04), 1u);
    EXPECT_EQ(bench.Register(0x100), 0u);
    EXPECT_EQ(bench.Interconnect(1), 0);
    EXPECT_EQ(bench.Interconnect(16), 0xB00);

    DovraModelFailPhyCommand(bench.Device, 8);  // the second write
    // The error must come back, and no write may follow the one that failed.
    EXPECT_EQ(dovra_sdy_jumbo_workaround_qxv8lan(bench.Hw, false), DOVRA_FAIL_PHY);
    EXPECT_EQ(bench.PhyWrites(), "769.20=4001");
}

TEST(DovraChipsetLeds, AreDrivenWhereTheyAreWired) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t speed;
        uint16_t codes;
        // An empty text means that this side must not be written at all.
        const char* phy;  // set-up, on, off, clean-up
        const char* mac;
    } cases[] = {
        {kQxv8, "", 1000, 0x1182, "", "wE00=F21 wE00=E0E wE00=F21 wE00=8421"},
        {kQxv8, "phy=0x00154200", 100, 0x1111, "27=27 27=26 27=0", "wE00=8421"},
        {kZwb, "", 1000, 0xFFFF, "768.30=A941 768.30=A841 768.30=A941 768.30=8421", ""},
        {kDmk, "", 0, 0x5F63, "768.30=441 768.30=442 768.30=541 768.30=8421", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device, c.settings);
        // A copy, because the write takes a pointer to words it could change, and the cases are
        // constant.
        uint16_t codes = c.codes;
        ASSERT_EQ(dovra_write_nvm(bench.Hw, 4, 1, &codes), DOVRA_SUCCESS);
        bench.SetPartner(c.speed, true);
        // A recognisable value from before the LED set-up: the clean-up has to bring back 8421,
        // whether the LEDs are driven by the MAC or the PHY.
        bench.Set(0xE00, 0x8421);
        for (const auto step :
             {dovra_id_led_init, dovra_setup_led, dovra_led_on, dovra_led_off, dovra_cleanup_led}) {
            EXPECT_EQ(step(bench.Hw), DOVRA_SUCCESS);
        }
        EXPECT_EQ(bench.PhyWrites(), c.phy);
        EXPECT_EQ(LOG_VIEW().Writes().At({0xE00}).Text(), c.mac);
    }
}

}  // namespace
