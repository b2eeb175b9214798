/*
 * Runs the adapter's hardware routines against a modelled device and checks what they return,
 * which registers they touch and what they leave in port.Hw. A test builds a LORVEX_PORT for a
 * device id, plants storage words, register values or faults in the model, and then makes the call
 * under test. Where the log matters, MachineClearLog comes after the set-up, so that only the
 * accesses of the call itself are compared. The log is then read as a sequence of steps, as the
 * values written to one register, or as the text of the writes.
 */
#include "module3/hardware/v129/lorvex_V129.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using DWORDS = std::vector<uint32_t>;

// Uppercase and without a prefix, because the results are compared with literals such as "wA5FC"
// and "word2B".
std::string Hex(uint64_t value) {
    return (std::ostringstream() << std::hex << std::uppercase << value).str();
}

// The log's accesses without semaphores and flushes, and with each transfer on MDIO, I2C and the
// EEPROM's word register as one word.
std::vector<std::string> Steps() {
    std::vector<std::string> steps;
    for (const MACHINE_LOG_ROW& row : LOG_VIEW().Rows) {
        const bool writes = row.Event == MACHINE_WRITE;
        if (!writes && row.Event != MACHINE_READ) continue;
        const std::set<uint64_t> left_out = {0x8, 0x4260, 0x10140, 0x10148, 0x10160};
        std::string step = (writes ? "w" : "r") + Hex(row.Place);
        if (left_out.contains(row.Place)) continue;
        if (row.Place == 0x425C) {
            // Only a write with bit 26 or 27 set counts, so the other accesses of the same
            // transfer add no step. Bits 25 to 21 give the number in the step's name.
            if (!writes || (row.Value >> 26 & 3) == 0) continue;
            step = "mdio" + Hex(row.Value >> 21 & 31);
        } else if (row.Place == 0x10014) {
            if (!writes) continue;
            // The word's address starts at bit 2, so a write of 0xAC or 0xAD gives "word2B".
            step = "word" + Hex(row.Value >> 2);
        } else if (row.Place == 0x28 || row.Place == 0x10150) {
            step = "module";
        } else if (writes && (row.Place == 0 || row.Place == 0x888)) {
            // Only these two registers show their values, since the order test has to tell "w0=4"
            // from "w0=C".
            step += "=" + Hex(row.Value);
        }
        // Equal neighbours become one step. A polling loop or a long run of module accesses
        // therefore counts once, and the comparison does not depend on how often a register was
        // polled.
        if (steps.empty() || steps.back() != step) steps.push_back(step);
    }
    return steps;
}

// Compares the first part of the log step by step and then only looks for landmarks in the long
// tables that follow.
TEST(LorvexV129, FirstResetKeepsItsOrder) {
    std::vector<std::string> expected = {"r3000", "w888=FFFFFFFF", "r800"};
    const auto add = [&](std::vector<std::string> steps) {
        expected.insert(expected.end(), steps.begin(), steps.end());
    };
    for (uint32_t q = 0; q < 128; ++q) add({"w" + Hex(0x6028 + 0x40 * q)});
    for (uint32_t q = 0; q < 128; ++q) {
        // The control registers lie in two ranges: queue 63 is at 0x1FE8, and queue 64 starts the
        // second range at 0xD028.
        const std::string control = Hex(q < 64 ? 0x1028 + 0x40 * q : 0xD028 + 0x40 * (q - 64));
        add({"r" + control, "w" + control});
    }
    add({"w0=4"});
    for (uint32_t address = 0; address < 32; ++address) add({"mdio" + Hex(address)});
    add({"module", "word2B", "r42A0", "r0", "w0=C", "r0", "r42A0", "r42A8", "r5404", "r5400"});

    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    MachineClearLog();
    // The whole reset may take from 52 to 68 ms, so a lost delay fails here just as an added one
    // does.
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS); }), 60,
                8);
    std::vector<std::string> steps = Steps();
    // Must hold before the loop, which indexes steps by the length of expected. It is strict
    // because the tables have to follow.
    ASSERT_GT(steps.size(), expected.size());
    // Stops at the first difference, since one missing step would shift all later ones and bury
    // the cause.
    for (size_t i = 0; i < expected.size(); ++i) ASSERT_EQ(steps[i], expected[i]) << "step " << i;

    std::vector<uint8_t> offsets;
    // Takes bytes 1, 4, 7 and so on, which works as long as each module read puts three bytes on
    // the bus with the offset in the middle.
    for (size_t i = 1; i < port.Bus().Received.size(); i += 3)
        offsets.push_back(port.Bus().Received[i]);
    EXPECT_EQ(offsets, (std::vector<uint8_t>{0, 6, 3, 8, 37, 38, 39}));

    // The tables, each by its first and its last register.
    auto at = steps.begin() + expected.size();
    for (const char* step :
         {"w5408", "wA5FC", "w5090", "w5200", "w53FC", "wF400", "wF5FC", "word28", "word27"}) {
        // Each search starts where the last one ended, so the landmarks must appear in this order
        // while other steps may lie between them.
        at = std::find(at, steps.end(), step);
        ASSERT_NE(at, steps.end()) << step;
    }
    // The read of word 0x27 has to be the very last step of the reset.
    EXPECT_EQ(at + 1, steps.end());
    EXPECT_EQ(port.Hw->mac.rar_entry_count, 128u);
    // With the low byte first these are the words 0x5402, 0x0356 and 0, the same that the test of
    // the protected blocks reads for its first block.
    EXPECT_EQ(std::vector(port.Hw->mac.perm_addr, port.Hw->mac.perm_addr + 6),
              (std::vector<uint8_t>{0x02, 0x54, 0x56, 3, 0, 0}));
}

// The bit depends on the link: 0x400'0000 is written only when the link is checked and found up,
// and 0x8 otherwise. In the last row the model also makes the reset run twice, and the second run
// must use the same bit.
TEST(LorvexV129, ResetChoosesItsBitAndRepeatsOnRequest) {
    struct {
        bool checks_link;
        uint32_t link;
        bool again;
        DWORDS resets;
    } const cases[] = {
        {false, 10'000, false, {0x8}},
        {true, 0, false, {0x8}},
        {true, 10'000, true, {0x400'0000, 0x400'0000}},
    };
    for (const auto& c : cases) {
        LORVEX_PORT port(VEK_DEVICE_V129_K1);
        port.Hw->reset_without_link_check = !c.checks_link;
        LorvexModelSetLink(port.Device, c.link);
        if (c.again) LorvexModelKeepMastering(port.Device, false);
        MachineClearLog();
        EXPECT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        DWORDS resets;
        for (const uint32_t value : LoggedWritesTo(0)) {
            // A plain 4 is the write that precedes the reset, so it is left out. Bit 2 is removed
            // from the others, which turns 0xC into the 0x8 of the table.
            if (value != 4) resets.push_back(value & ~4u);
        }
        EXPECT_EQ(resets, c.resets);
        EXPECT_EQ(port.Hw->mac.reset_flags, 0);
    }
}

// Each row breaks one thing and states how far the reset still gets. Only pending transactions
// keep the reset bit from being written; an empty cage is no failure at all.
TEST(LorvexV129, ResetGoesAsFarAsItsFailureAllows) {
    struct {
        const char* what;
        void (*spoil)(LORVEX_PORT& port);
        int status;
        bool resets, loads_addresses;
    } const cases[] = {
        {"transactions pending", [](LORVEX_PORT& p) { LorvexModelKeepMastering(p.Device, true); },
         -12, false, false},
        {"reset bit sticks", [](LORVEX_PORT& p) { ModelForceBits(p.Device, 0, 0x8, 0x8); }, -15,
         true, true},
        {"no SFP+ module", [](LORVEX_PORT& p) { LorvexModelModulePage(p.Device)[0] = 1; }, -19,
         true, true},
        {"empty cage",
         [](LORVEX_PORT& p) { LorvexModelPlugModule(p.Device, LORVEX_MODEL_MODULE::NONE); }, 0,
         true, true},
        {"link mode cannot be restored",
         [](LORVEX_PORT& p) {
             // With this flag set the reset takes the link mode for already saved and restores it.
             // The forced zero bits in 0x42B0 then make that fail, before the addresses are
             // loaded.
             p.Hw->mac.saved_autoneg_control_valid = true;
             ModelForceBits(p.Device, 0x42B0, 0xF'0000, 0);
         },
         -15, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORT port(VEK_DEVICE_V129_P1);
        c.spoil(port);
        MachineClearLog();
        EXPECT_EQ(lorvex_reset_hw(port.Hw), c.status);
        // A last write of 4 means that the reset ended before it wrote its reset bit. At least
        // that 4 is in the log in every row, so back() has an element.
        EXPECT_EQ(LoggedWritesTo(0).back() != 4, c.resets);
        EXPECT_EQ(port.Hw->mac.perm_addr[0] != 0, c.loads_addresses);
    }
}

// The first reset saves the link mode, and the second has to bring it back after the test has
// changed both the saved values and the register.
TEST(LorvexV129, LaterResetsRestoreTheSavedLinkModeUnlessManagementUsesAnother) {
    for (const bool managed : {false, true}) {
        LORVEX_PORT port(VEK_DEVICE_V129_P1);
        LorvexModelPlugModule(port.Device, LORVEX_MODEL_MODULE::DUAL_RATE);
        if (managed) port.PassManagementTraffic();
        ModelForceBits(port.Device, 0x42A8, 0x7000'0055, 0x7000'0055);
        ASSERT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        EXPECT_EQ(port.Hw->mac.saved_autoneg_control, 0x6000u);
        // The bits 0x7000'0000 were forced on in the register but must not be part of what is
        // saved.
        EXPECT_EQ(port.Hw->mac.saved_autoneg_control2, 0x2'0055u);
        // A mask of 0 ends the forcing, so the second reset works on a register that holds what is
        // written to it.
        ModelForceBits(port.Device, 0x42A8, 0, 0);

        port.Hw->mac.saved_autoneg_control = 0x1000'6000;
        port.Hw->mac.saved_autoneg_control2 = 0x0102'00AA;
        ModelSetRegister(port.Device, 0x42A0, 0x4000);
        ASSERT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        // Unmanaged, the saved 0x6000 returns with 0x1000 added, giving 0x7000. Under management
        // the 0x4000 that stands in the register wins over the saved mode and gives 0x5000. The
        // upper half comes from the saved value both times.
        EXPECT_EQ(ModelRegister(port.Device, 0x42A0), managed ? 0x1000'5000u : 0x1000'7000u);
        // Only the upper half is restored: of the saved 0x0102'00AA the 0xAA stays out.
        EXPECT_EQ(ModelRegister(port.Device, 0x42A8), 0x0102'0000u);
    }
}

// Word 0x28 points to the three words of the address. They go to entry 127, and the entry count
// falls from 128 to 127.
TEST(LorvexV129, TheStorageAddressKeepsTheLastEntry) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    port.SetWords(0x28, {0x400});
    port.SetWords(0x400, {0x5402, 0x1156, 0x3322});
    // The second round shows that another reset does not lower the count again to 126.
    for (uint32_t reset = 0; reset < 2; ++reset) {
        ASSERT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        EXPECT_EQ(port.Hw->mac.rar_entry_count, 127u);
        EXPECT_EQ(ModelRegister(port.Device, 0xA5F8), 0x1156'5402u);
        // The last word of the address, 0x3322, with bit 31 set to make the entry valid.
        EXPECT_EQ(ModelRegister(port.Device, 0xA5FC), 0x8000'3322u);
        EXPECT_EQ(ModelRegister(port.Device, 0xA600 + 8 * 127), 0u);
    }
}

// Word 0x2B leads to a list of pairs, in which module type 3 points to the script. The script's
// first word is skipped, and the following ones go to 0x14F00 until 0xFFFF ends them.
TEST(LorvexV129, TheModulesScriptRunsOnceUnderTheLock) {
    struct {
        const char* what;
        uint16_t at;
        void (*spoil)(LORVEX_PORT& port);
        int status;
        const char* writes;
    } const cases[] = {
        {"good", 0x400, nullptr, 0, "w10160=8 w14F00=1234 w14F00=56 w10160=0 w42A0=6000"},
        {"without an end", 0x7FD, nullptr, -3, "w10160=8 w14F00=1234 w14F00=56 w10160=0"},
        {"no restart", 0x400, [](LORVEX_PORT& p) { ModelForceBits(p.Device, 0x42B0, 0xF'0000, 0); },
         -30, "w10160=8 w14F00=1234 w14F00=56 w10160=0 w42A0=6000"},
        {"lock refused", 0x400, [](LORVEX_PORT& p) { p.FirmwareHolds(0x8); }, -16, "w10160=0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORT port(VEK_DEVICE_V129_P1, "words=2048");
        port.SetWords(0x2B, {0x300});
        port.SetWords(0x301, {3, c.at, 0xFFFF});
        port.SetWords(c.at, {0x9999, 0x1234, 0x0056});
        // The module is set up before the fault is planted, so the fault can only show in the
        // reset.
        ASSERT_EQ(port.Hw->phy.ops.init(port.Hw), LORVEX_SUCCESS);
        if (c.spoil) c.spoil(port);
        MachineClearLog();
        EXPECT_EQ(lorvex_reset_hw(port.Hw), c.status);
        const std::string writes = LOG_VIEW().Writes().At({0x10160, 0x14F00, 0x42A0}).Text();
        // Compares the log up to the first write of 0xF000 to 0x42A0. Without such a write find
        // gives npos, and substr keeps the whole text.
        EXPECT_EQ(writes.substr(0, writes.find(" w42A0=F000")), c.writes);
        MachineClearLog();
        // The fault is still in place here, yet the reset succeeds and sends nothing: the script
        // is not tried again, even after a failure.
        EXPECT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        EXPECT_EQ(LoggedWritesTo(0x14F00), DWORDS{});
    }
}

// Clearing the log after the reset leaves only the writes of lorvex_start_hw to be compared.
// Revision 0 stands for the first silicon.
TEST(LorvexV129, OnlyLaterSiliconSetsFlowControlUpAndAsksForAFlap) {
    for (const bool first_silicon : {false, true}) {
        LORVEX_PORT port(VEK_DEVICE_V129_P1, first_silicon ? "revision=0" : "");
        ASSERT_EQ(lorvex_reset_hw(port.Hw), LORVEX_SUCCESS);
        MachineClearLog();
        EXPECT_EQ(lorvex_start_hw(port.Hw), LORVEX_SUCCESS);
        EXPECT_FALSE(port.Hw->adapter_stopped);
        EXPECT_EQ(port.Hw->phy.media_type, LORVEX_MEDIA_FIBER);
        EXPECT_EQ(port.Hw->mac.laser_flap_pending, !first_silicon);
        EXPECT_EQ(LoggedWritesTo(0x18), DWORDS{0x1'0000});
        EXPECT_EQ(LoggedWritesTo(0x4984), DWORDS(128, 0));
        EXPECT_EQ(LoggedWritesTo(0x4218).empty(), first_silicon);
        // The bool serves as a count: one write on first silicon, none on later.
        EXPECT_EQ(LoggedWritesTo(0x2F08).size(), first_silicon);
        EXPECT_EQ(lorvex_read_pci_cfg(port.Hw, 0xC8), first_silicon ? 5 : 0);
    }
}

// The rows go through the fields that decide. On C1, bits 8 and 7 of control choose among 0x1000,
// 0x80, 0x100 and nothing. On K1, the upper half of control counts only with some values of bits
// 15 to 13: 0xC001 there still gives 0 with 0xE000 or 0xA000 below it.
TEST(LorvexV129, ThePhysicalLayerFollowsPhyModeAndModule) {
    struct {
        uint16_t device;
        uint32_t control, control2, layer;
    } const cases[] = {
        {VEK_DEVICE_V129_T2, 0x6000, 0, 0x7},        {VEK_DEVICE_V129_P1, 0x0000, 0, 0x8},
        {VEK_DEVICE_V129_P1, 0x4200, 0, 0x600},      {VEK_DEVICE_V129_P1, 0x6000, 0x2'0000, 0x8},
        {VEK_DEVICE_V129_K1, 0x6000, 0, 0x800},      {VEK_DEVICE_V129_K1, 0x6000, 0x1'0000, 0},
        {VEK_DEVICE_V129_C1, 0x2000, 0, 0x1000},     {VEK_DEVICE_V129_C1, 0x2080, 0, 0x80},
        {VEK_DEVICE_V129_C1, 0x2100, 0, 0x100},      {VEK_DEVICE_V129_C1, 0x2180, 0, 0},
        {VEK_DEVICE_V129_K1, 0x4001'8000, 0, 0xA00}, {VEK_DEVICE_V129_K1, 0x8000'C000, 0, 0x80},
        {VEK_DEVICE_V129_K1, 0xC001'E000, 0, 0},     {VEK_DEVICE_V129_K1, 0xC001'A000, 0, 0},
    };
    for (const auto& c : cases) {
        LORVEX_PORT port(c.device);
        ModelSetRegister(port.Device, 0x42A0, c.control);
        ModelSetRegister(port.Device, 0x42A8, c.control2);
        EXPECT_EQ(lorvex_get_supported_physical_layer(port.Hw), c.layer) << "row " << &c - cases;
    }
}

TEST(LorvexV129, ReceiveSwitchesWhileTheSecurityPathStands) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    MachineClearLog();
    EXPECT_EQ(lorvex_enable_rx_dma(port.Hw, 0x3), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_enable_rx_dma(port.Hw, 0x2), LORVEX_SUCCESS);
    // Each switch is enclosed by 2 and 0 written to 0x8D00. The arguments 0x3 and 0x2 arrive as 1
    // and 0, so bit 1 is not passed on.
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "w8D00=2 w3000=1 w8D00=0 w8D00=2 w3000=0 w8D00=0");
}

TEST(LorvexV129, AnalogRegistersKeepTheirOwnValues) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    uint8_t value = 0;
    EXPECT_EQ(lorvex_write_analog_reg8(port.Hw, 0x86, 0xA5), LORVEX_SUCCESS);
    // The write to a second register makes sure that the read below addresses 0x86 again and does
    // not just return the value written last.
    EXPECT_EQ(lorvex_write_analog_reg8(port.Hw, 0x87, 0x11), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_read_analog_reg8(port.Hw, 0x86, &value), LORVEX_SUCCESS);
    EXPECT_EQ(value, 0xA5);
}

// The address field of 0x10014 ends at word 0x3FFF. A request that reaches 0x4000 must avoid that
// register altogether, even for the word 0x3FFF in the same buffer.
TEST(LorvexV129, WordsBeyondTheRegistersReachComeThroughTheLines) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1, "words=32768");
    port.SetWords(0x3FFE, {1, 2, 3});
    for (const uint16_t last : {0x3FFF, 0x4000}) {
        uint16_t words[3] = {};
        MachineClearLog();
        EXPECT_EQ(lorvex_read_eeprom_buffer(port.Hw, last - 1, 2, words), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_read_eeprom(port.Hw, last, &words[2]), LORVEX_SUCCESS);
        const int first = last - 0x3FFE;
        EXPECT_EQ(std::vector<int>(words, words + 3), (std::vector{first, first + 1, first + 1}));
        // Two words from the buffer and one single read make three writes for 0x3FFF. For 0x4000
        // there are none.
        EXPECT_EQ(LoggedWritesTo(0x10014).size(), last == 0x3FFF ? 3u : 0u);
    }
}

TEST(LorvexV129, FirmwareChecksFollowTwoPointers) {
    struct {
        uint16_t firmware, module, word;
        bool link_manager;
        int version_status;
    } const cases[] = {
        {0x400, 0x500, 0x8000, true, 0},     {0x400, 0x500, 6, false, 0},
        {0x400, 0x500, 5, false, -24},       {0x400, 0xFFFF, 0x8000, false, -24},
        {0, 0x500, 0x8000, false, -24},      {0x400, 0xF000, 0x8000, false, -24},
        {0xFFFE, 0x500, 0x8000, false, -24},  // must not wrap to word 0
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        LORVEX_PORT port(VEK_DEVICE_V129_P1);
        // These are bait for the rows with the pointers 0 and 0xFFFE: a check that followed them
        // would land on words 0, 2 or 4 and find a valid module.
        port.SetWords(0, {c.module, 0, c.module, 0, c.module});
        port.SetWords(0xF, {c.firmware});
        // The pointer stands at both offsets, 2 and 4, and the word below at offsets 1 and 7 of
        // the module, so that one table serves both checks. A version of 6 passes and 5 does not,
        // while the link manager needs 0x8000.
        port.SetWords(0x402, {c.module, 0, c.module});
        port.SetWords(0x501, {c.word, 0, 0, 0, 0, 0, c.word});
        EXPECT_EQ(lorvex_verify_lesm_fw_enabled_V129(port.Hw), c.link_manager);
        EXPECT_EQ(lorvex_verify_fw_version_V129(port.Hw), LORVEX_SUCCESS) << "no fiber yet";
        port.Hw->phy.media_type = LORVEX_MEDIA_FIBER;
        EXPECT_EQ(lorvex_verify_fw_version_V129(port.Hw), c.version_status);
    }
}

// A call without blocks only counts them, a second call describes them, and the words arrive in
// memory that the caller has attached to each block.
TEST(LorvexV129, TheProtectedBlocksHoldBothPortsAddresses) {
    LORVEX_PORT port(VEK_DEVICE_V129_P1);
    EXPECT_EQ(lorvex_get_protected_blocks(port.Hw, nullptr, nullptr, ~0u, nullptr, 0), -32);
    uint16_t count = 0;
    EXPECT_EQ(lorvex_get_protected_blocks(port.Hw, nullptr, &count, ~0u, nullptr, 0), 0);
    EXPECT_EQ(count, 10);  // five of the sections are absent

    lorvex_protected_block blocks[2] = {};
    std::vector<uint16_t> words(6);
    count = 2;
    ASSERT_EQ(lorvex_get_protected_blocks(port.Hw, blocks, &count, 0x1, nullptr, 0), 0);
    blocks[0].data = &words[0];
    blocks[1].data = &words[3];
    EXPECT_EQ(lorvex_read_protected_blocks(port.Hw, blocks, count, nullptr, 0), 0);
    // Both addresses differ only in the last byte, the upper half of the third word: 0 for one
    // port and 1 for the other.
    EXPECT_EQ(words, (std::vector<uint16_t>{0x5402, 0x0356, 0, 0x5402, 0x0356, 0x100}));
}

}  // namespace
