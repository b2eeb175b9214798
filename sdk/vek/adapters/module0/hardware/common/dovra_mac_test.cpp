// Filters, bus, LEDs and the other services of the MAC.
#include "module0/hardware/common/dovra_mac.h"

#include <gtest/gtest.h>

#include "machine/model.h"
#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_eeprom_fixture.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/dovra_api.h"
#include "testing/log_fixture.h"

namespace {

// Entry 15 is at 0x5400 + 15 * 8 = 0x5478. Entries from 16 on lie in a second array, where entry
// 17 is at 0x54E8.
TEST(DovraFilters, ReceiveAddressesLieInTwoArrays) {
    DOVRA_BENCH bench("device=0x46C0");
    // The last two bytes, 0x44 and 0x55, land in the high register as 0x5544, with bit 31 marking
    // the entry valid. The zero address gets no valid bit.
    const uint8_t address[] = {0, 0, 0, 0, 0x44, 0x55}, none[6] = {};
    MachineClearLog();
    EXPECT_EQ(dovra_rar_set(bench.Hw, address, 15), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_rar_set(bench.Hw, none, 17), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "w5478=0 w547C=80005544 w54E8=0 w54EC=0");
    // Each write is followed by a read of register 8, which keeps the two halves in order. The
    // last two reads belong to entry 17, whose writes this filter leaves out.
    EXPECT_EQ(LoggedOrder({0x8, 0x5478, 0x547C}), "w5478 r8 w547C r8 r8 r8");
}

// Word 0x37 points to the alternate addresses, three words for each function. Function 2 with
// pointer 0x4A therefore reads from 0x4A + 6 = 0x50, and function 1 with pointer 0x50 from 0x53,
// where the low byte 0x01 marks a multicast address. From 0xFFFD, function 1 would reach 0x10000,
// which no longer fits in 16 bits. The last three types ignore a pointer that is good for others.
TEST(DovraFilters, TheAlternateAddressGoesIntoEntry0Only) {
    const struct {
        dovra_mac_type type;
        uint16_t function, pointer;
        dovra_status status;
        const char* writes;
    } cases[] = {
        {dovra_K361, 0, 0x50, DOVRA_SUCCESS, "w5400=33221100 w5404=80005544"},
        {dovra_K366, 2, 0x4A, DOVRA_SUCCESS, "w5400=33221100 w5404=80005544"},
        {dovra_K361, 1, 0x50, DOVRA_SUCCESS, ""},  // a multicast address
        {dovra_K361, 0, 0, DOVRA_SUCCESS, ""},
        {dovra_K361, 1, 0xFFFF, DOVRA_SUCCESS, ""},
        {dovra_K361, 1, 0xFFFD, DOVRA_FAIL_NVM, ""},  // not word 0
        {dovra_K307_b, 0, 0x50, DOVRA_SUCCESS, ""},
        {dovra_K363, 0, 0x50, DOVRA_SUCCESS, ""},
        {dovra_K330, 0, 0x50, DOVRA_SUCCESS, ""},
    };
    DOVRA_EEPROM_BENCH bench;
    // The low byte of a word comes first, so these words begin with the address 00:11:22:33:44:55.
    bench.Set(0x50, {0x1100, 0x3322, 0x5544, 0x1101});
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Hw->mac.type = c.type;
        bench.Hw->bus.func = c.function;
        bench.Set(0x37, {c.pointer});
        MachineClearLog();
        EXPECT_EQ(dovra_check_alt_mac_addr_generic(bench.Hw), c.status);
        EXPECT_EQ(LOG_VIEW().Writes().At({0x5400, 0x5404}).Text(), c.writes);
        // The copy in hw must not change; with the alternate address its last byte would be 0x55.
        EXPECT_EQ(bench.Hw->mac.addr[5], 0);
    }
}

// A table of 128 registers has 4096 bits, so the hash has 12 bits, taken from the last two bytes.
// Type 0 gives 0x56 << 4 | 0x34 >> 4 = 0x563; the other types shift further left and cut off the
// top. With 8 registers the hash is just the last byte, and smaller tables give 0.
TEST(DovraFilters, TheHashFollowsTableSizeAndFilterType) {
    const uint8_t address[] = {0x01, 0x00, 0x5E, 0x12, 0x34, 0x56};
    const uint32_t cases[][3] = {{128, 0, 0x563}, {128, 1, 0xAC6}, {128, 2, 0x58D}, {128, 3, 0x634},
                                 {32, 0, 0x158},  {8, 0, 0x56},    {4, 0, 0},       {0, 0, 0}};
    dovra_hw hw = {};
    for (const auto& [registers, type, hash] : cases) {
        hw.mac.mta_reg_count = registers;
        hw.mac.mc_filter_type = type;
        EXPECT_EQ(dovra_hash_mc_addr(&hw, address), hash) << registers << " " << type;
    }
}

TEST(DovraFilters, AMulticastListReplacesTheTableFromTheTop) {
    DOVRA_BENCH bench("device=0x4340");
    bench.Hw->mac.mta_reg_count = 8;
    // A leftover from an earlier list, which has to be gone from register 3 afterwards.
    bench.Hw->mac.mta_shadow[3] = 1;
    // The last bytes are the hashes here: 0x01 and 0x1F are bits 1 and 31 of register 0, and 0xE0
    // is bit 0 of register 7.
    const uint8_t list[] = {1, 0, 0, 0, 0, 0x01, 1, 0, 0, 0, 0, 0x1F, 1, 0, 0, 0, 0, 0xE0};
    MachineClearLog();
    dovra_update_mc_addr_list_generic(bench.Hw, list, 3);
    EXPECT_EQ(LOG_VIEW().Writes().Text(),
              "w521C=1 w5218=0 w5214=0 w5210=0 w520C=0 w5208=0 w5204=0 w5200=80000002");
}

TEST(DovraBus, ThePciStatusTellsKindSpeedAndWidth) {
    // Bit 0x2000 tells the kind and 0x1000 the width. The speed comes from 0x0800 for kind 1 and
    // from 0xC000 for kind 2, so 0xD800 and 0xA800 also set the bits that must be ignored.
    const uint32_t cases[][4] = {{0x0000, 1, 1, 9},  {0xD800, 1, 2, 10}, {0x2000, 2, 2, 9},
                                 {0x7000, 2, 3, 10}, {0xA800, 2, 5, 9},  {0xE000, 2, 8, 9}};
    DOVRA_BENCH bench("device=0x41C0",
                      "adapter 0:3:0.1 dovra device=0x41C0\nadapter 0:4:0.0 dovra device=0x41C0\n");
    for (const auto& [status, type, speed, width] : cases) {
        ModelForceBits(bench.Device, 0x8, 0xF800, status);
        EXPECT_EQ(dovra_get_bus_info_pci_generic(bench.Hw), DOVRA_SUCCESS);
        const dovra_bus_info& bus = bench.Hw->bus;
        EXPECT_EQ((std::vector<uint32_t>{bus.type, bus.speed, bus.width}),
                  (std::vector{type, speed, width}));
    }
    // Both adapters show the same function bits in the status, yet the expected answers differ, so
    // the status alone must not decide.
    for (const auto& [place, function] : {std::pair("0:3:0.1", 1), std::pair("0:4:0.0", 0)}) {
        ModelForceBits(MachineDevice(place), 0x8, 0xC, 0x4);
        dovra_hw* hw = bench.AttachHw(place);
        dovra_set_lan_id_multi_port_pci(hw);
        EXPECT_EQ(hw->bus.func, function);
    }
}

// Bits 3:2 of the command hold the burst and bits 6:5 of the status its limit. 0x5D holds 3 and
// comes down to 2 even though the status allows 3; 0x59 with a limit of 1 becomes 0x55; 0x51 is
// already below its limit and stays.
TEST(DovraBus, ThePcixBurstIsOnlyLowered) {
    const uint32_t cases[][3] = {
        {0x5D, 0x60, 0x59}, {0x59, 0x60, 0x59}, {0x59, 0x20, 0x55}, {0x51, 0x40, 0x51}};
    DOVRA_BENCH bench("device=0x41C0");
    bench.Hw->bus.type = dovra_bus_pci_x;
    for (const auto& [command, status, expected] : cases) {
        MachinePokeConfig(bench.Device, 0xE6, 2, command);
        MachinePokeConfig(bench.Device, 0xEA, 2, status);
        dovra_pcix_mmrbc_workaround_generic(bench.Hw);
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0xE6, 2), expected);
    }
}

TEST(DovraBus, MasteringAndSnoopingAreForPciExpressOnly) {
    DOVRA_BENCH bench("device=0x4340");
    ModelSetRegister(bench.Device, 0x5B00, 0x1FF);
    const auto run = [&] {
        MachineClearLog();
        EXPECT_EQ(dovra_disable_pcie_master(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_enable_pcie_master_generic(bench.Hw), DOVRA_SUCCESS);
        dovra_set_pcie_no_snoop_generic(bench.Hw, 0);
        dovra_set_pcie_no_snoop_generic(bench.Hw, 0x5);
        return LOG_VIEW().Writes().Text();
    };
    // The bus type has not been read yet, so the same calls must succeed without writing.
    EXPECT_EQ(run(), "");
    EXPECT_EQ(dovra_get_bus_info_pcie_generic(bench.Hw), DOVRA_SUCCESS);
    // The snoop value 0 writes nothing. The value 5 replaces the low six bits of 0x1FF, which
    // gives 0x1C5.
    EXPECT_EQ(run(), "w0=4 w0=0 w5B00=1C5");
    // With this status bit held on, the controller seems to be mastering still, so the wait runs
    // out.
    ModelForceBits(bench.Device, 0x8, 0x8'0000, 0x8'0000);
    EXPECT_EQ(dovra_disable_pcie_master(bench.Hw), DOVRA_FAIL_MASTER_PENDING);
}

// Each hex digit of the NVM word is the code of one LED, the lowest for LED 0, whose control is
// the lowest byte of register 0xE00. The words 0x0000 and 0xFFFF both fall back to the same
// defaults.
TEST(DovraLeds, TheNvmCodesGiveThePatterns) {
    const struct {
        uint16_t codes;
        std::vector<uint32_t> off_on_blink;
    } cases[] = {
        {0x0000, {0x0F0F'4703, 0x0E0F'4703, 0x8E0F'4703}},
        {0xFFFF, {0x0F0F'4703, 0x0E0F'4703, 0x8E0F'4703}},
        {0x5432, {0x0E0E'4703, 0x0E06'0F0E, 0x8E06'8E8E}},
        {0xA756, {0x020F'0E0E, 0x0206'0E0F, 0x0206'0E0F}},
    };
    DOVRA_EEPROM_BENCH bench;
    dovra_hw* hw = bench.Hw;
    hw->phy.media_type = dovra_media_copper;
    hw->nvm.ops.valid_led_default = dovra_valid_led_default_generic;
    // Setup is refused until it is itself the installed operation, as it is from the next line on.
    EXPECT_EQ(dovra_setup_led_generic(hw), DOVRA_FAIL_CONFIG);
    hw->mac.ops.setup_led = dovra_setup_led_generic;
    // An inverted LED is lit by 0x0F, not 0x0E. That is why code 0x5432 makes LED 1 blink with
    // 0x8E, while code 0xA756 leaves its 0x0E alone.
    ModelSetRegister(bench.Device, 0xE00, 0x0206'4703);  // LED 1 is inverted
    for (const auto& c : cases) {
        bench.Set(4, {c.codes});
        MachineClearLog();
        for (auto step :
             {dovra_id_led_init_generic, dovra_setup_led_generic, dovra_led_on_generic,
              dovra_blink_led_generic, dovra_led_off_generic, dovra_cleanup_led_generic}) {
            EXPECT_EQ(step(hw), DOVRA_SUCCESS);
        }
        std::vector<uint32_t> expected = c.off_on_blink;
        // Six steps make five writes, since reading the codes does not touch the register.
        // Switching off repeats the first pattern, and cleanup restores the original value.
        expected.insert(expected.end(), {expected[0], 0x0206'4703});
        EXPECT_EQ(LoggedWritesTo(0xE00), expected) << c.codes;
    }

    hw->phy.media_type = dovra_media_fiber;
    ModelSetRegister(bench.Device, 0xE00, 0xC1E3);
    MachineClearLog();
    for (auto step : {dovra_setup_led_generic, dovra_led_off_generic, dovra_led_on_generic,
                      dovra_blink_led_generic, dovra_cleanup_led_generic}) {
        EXPECT_EQ(step(hw), DOVRA_SUCCESS);
    }
    // On fiber, on and off go through a pin in register 0, where the set bit 0x4'0000 means off.
    // Setup changes just the byte of LED 0, from 0xE3 to 0x2F.
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "wE00=C12F w0=440000 w0=400000 wE00=8E wE00=C1E3");
}

TEST(DovraSemaphore, KeepsTheOtherPortAndTheFirmwareApart) {
    DOVRA_BENCH bench("device=0x46C0", "adapter 0:3:0.1 dovra device=0x46C0\n");
    dovra_hw* second = bench.AttachHw("0:3:0.1");
    // 200 reads at 50 us make the 10 ms expected below.
    second->nvm.word_size = 199;
    ASSERT_EQ(dovra_get_hw_semaphore_generic(bench.Hw), DOVRA_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(
        MillisecondsOf([&] { EXPECT_EQ(dovra_get_hw_semaphore_generic(second), DOVRA_FAIL_NVM); }),
        10u);
    // A port that is refused SMBI must not write, or it would end the other port's hold.
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "");
    dovra_put_hw_semaphore_generic(bench.Hw);

    DovraModelFirmwareHoldsSemaphore(bench.Device, true);
    EXPECT_EQ(dovra_get_hw_semaphore_generic(second), DOVRA_FAIL_NVM);
    DovraModelFirmwareHoldsSemaphore(bench.Device, false);
    // Succeeds only if the failed call of the second port gave SMBI back after the firmware had
    // kept it from the other bit.
    EXPECT_EQ(dovra_get_hw_semaphore_generic(bench.Hw), DOVRA_SUCCESS);
    dovra_put_hw_semaphore_generic(bench.Hw);
    DovraModelStickSemaphore(bench.Device, true);
    EXPECT_EQ(dovra_get_hw_semaphore_generic(bench.Hw), DOVRA_FAIL_NVM);
}

TEST(DovraMac, WaitsForTheLoadAfterAResetAndForAByteRegister) {
    DOVRA_BENCH bench("device=0x4340", "adapter 0:3:0.1 dovra device=0x4340\n");
    dovra_hw* second = bench.AttachHw("0:3:0.1");
    // Changed after attaching, so the address read below shows that the reset loaded the NVM
    // again. Its last byte is 0x54 because the second port flips the lowest bit of 0x55.
    DovraModelSetEepromWord(bench.Device, 2, 0x5544);
    dovra_write_reg(second, DOVRA_CTRL, DOVRA_CTRL_RESET);
    EXPECT_EQ(
        MillisecondsOf([&] { EXPECT_EQ(dovra_get_auto_rd_done_generic(second), DOVRA_SUCCESS); }),
        2u);
    EXPECT_EQ(dovra_read_mac_addr(second), DOVRA_SUCCESS);
    EXPECT_EQ(std::vector(second->mac.addr, second->mac.addr + 6),
              (std::vector<uint8_t>{0x02, 0x54, 0x56, 3, 0x44, 0x54}));
    // Holds the load bit at zero, so the wait must run out.
    ModelForceBits(bench.Device, 0x10, 0x200, 0);
    EXPECT_EQ(dovra_get_auto_rd_done_generic(bench.Hw), DOVRA_FAIL_RESET);

    EXPECT_EQ(dovra_write_8bit_ctrl_reg(bench.Hw, 0x5B48, 0x12, 0x34), DOVRA_FAIL_PHY);
    // The value has arrived although the ready bit was missing and the call failed.
    EXPECT_EQ(ModelRegister(bench.Device, 0x5B48), 0x1234u);
    ModelForceBits(bench.Device, 0x5B48, 0x8000'0000, 0x8000'0000);
    EXPECT_EQ(dovra_write_8bit_ctrl_reg(bench.Hw, 0x5B48, 0x12, 0x34), DOVRA_SUCCESS);
}

TEST(DovraMac, SpacingGrowsUnderCollisionsAndEndsInLightTraffic) {
    // Collisions, packets and the expected spacing. Growth needs 4 * 251 = 1004 to exceed the
    // packets, and more than 1000 packets. Rounds that meet one condition keep the 50, the limit
    // holds at 80, and the last round meets neither and ends the spacing.
    const uint32_t rounds[][3] = {{900, 1000, 0},  {251, 1004, 0},  {251, 1001, 40},
                                  {251, 1001, 50}, {900, 1000, 50}, {0, 1001, 50},
                                  {900, 1001, 60}, {900, 1001, 70}, {900, 1001, 80},
                                  {900, 1001, 80}, {0, 1000, 0}};
    DOVRA_BENCH bench("device=0x4100");
    // Must survive the first reset, which is made while the adaptive mode is off.
    ModelSetRegister(bench.Device, 0x458, 7);
    dovra_reset_adaptive(bench.Hw);
    EXPECT_EQ(ModelRegister(bench.Device, 0x458), 7u);
    bench.Hw->mac.adaptive_ifs = true;
    dovra_reset_adaptive(bench.Hw);
    for (const auto& round : rounds) {
        bench.Hw->mac.collision_delta = round[0];
        bench.Hw->mac.tx_packet_delta = round[1];
        dovra_update_adaptive(bench.Hw);
        EXPECT_EQ(ModelRegister(bench.Device, 0x458), round[2]) << &round - rounds;
    }
}

TEST(DovraMac, AutomaticCrossoverNeedsNegotiation) {
    // Negotiation, mode, expected status and the mode afterwards. Modes 0 and 3 turn into 1
    // without negotiation, while the fixed mode 2 is accepted.
    const int cases[][4] = {{0, 0, -3, 1}, {0, 3, -3, 1}, {0, 2, 0, 2}, {1, 0, 0, 0}};
    dovra_hw hw = {};
    for (const auto& [autoneg, mode, status, after] : cases) {
        hw.mac.autoneg = autoneg;
        hw.phy.mdix_mode = mode;
        EXPECT_EQ(dovra_validate_mdi_setting_generic(&hw), status);
        EXPECT_EQ(hw.phy.mdix_mode, after);
    }
}

}  // namespace
