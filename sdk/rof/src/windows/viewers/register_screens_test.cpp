#include "rof/register_screens.h"

#include <cstring>
#include <numeric>

#include "module5/phy/brenq_phy_fixture.h"
#include "rof/keyboard.h"
#include "rof/register_editors.h"
#include "windows/viewers/register_screen_parts.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

using PLACE = CONSOLE::PLACE;

TEST(RegisterScreens, ChangeOneBitOfAMacRegisterAndDumpWhatTheyShow) {
    BRENQ_OPEN_BENCH bench;
    VIEWER_CONSOLE console;
    ModelSetRegister(bench.Device, 0x24, 5);
    ModelSetRegister(bench.Device, 0xE10, 0x12CD'5678);
    ROF_REGISTER_ENTRY rows[] = {{0x24, 7, 28, 1, ROF_REGISTER_PHY, "bit %d"},
                                 {0xE10, 0, 16, 8, 0, "byte %02x"}};
    MachineClearLog();
    console.Then([&] {
        EXPECT_EQ(console.Find("[ 100% ]").Row, 0);
        EXPECT_EQ(console.Text(2, 2, 26), "bit 0     0x00024 00000000");
        EXPECT_EQ(console.Text(3, 2, 26), "byte 01   0x00E10 000000CD");
        EXPECT_EQ(console.Backgrounds(2, 19, 10), "1777777771");
        EXPECT_EQ(console.Foregrounds(3, 19, 10), "feeeeeeeef");
        EXPECT_EQ(console.Find("[F3] Dump to File  [F5] Refresh Screen  [ESC] Exit"),
                  (PLACE{22, 2}));
    });
    console.Press(kUp + Edit("") + kDown + Edit("0000000f"));
    console.Then([&] { EXPECT_EQ(console.Text(2, 20, 8), "00000001"); }).Press(FunctionKey(5));
    console.Press(FunctionKey(3) + Answer("no\\folder.txt"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Cannot open file for writing.")); });
    console.Press(kEnter + FunctionKey(3) + kEsc + FunctionKey(3) + Answer("dump.txt") + kEsc);
    EXPECT_EQ(RofShowMacRegisters(bench.Handle, rows, 2, "100%"), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x24, 0x1000'0005}}));
    EXPECT_EQ(console.ReadFile("dump.txt"),
              "MAC Registers\nOffset   Value     Description\n"
              "0x00024  00000001  bit %d\n0x00E10  000000CD  byte %02x\n");
}

TEST(RegisterScreens, AMixedScreenWritesEveryRowAsItsOwnKind) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    VIEWER_CONSOLE console;
    BrenqModelSetWord(bench.Device, 0x20, 0x1234);
    bench.Phy(3, 0x100) = 0xBEEF;
    // Stands for a manageability checksum, which the EEPROM's own has to cover.
    bench.Handle->Table.VerifyOrUpdateManageabilityChecksums = [](auto handle, auto, auto, auto) {
        return VekWriteEeprom16(handle, 0x21, 0x7777);
    };
    const ROF_REGISTER_ENTRY rows[] = {
        {0x20, 0, 4, 4, ROF_REGISTER_EEPROM, "a"},
        {0x100, 3, 0, 0, ROF_REGISTER_PHY, "b"},
        {15, 0, 0, 8, ROF_REGISTER_PCI, "c"},
        {3, 0, 0, 8, ROF_REGISTER_PCI_EXPRESS, "d"},
    };
    console.Then([&] {
        EXPECT_EQ(console.Text(2, 2, 18), "a 0x00020        3");
        EXPECT_EQ(console.Text(3, 2, 18), "b 0x00100     BEEF");
    });
    console.Press(Edit("a") + kDown + Edit("c") + kDown + Edit("2b") + kDown + Edit("20") + kEsc);
    MachineClearLog();
    EXPECT_EQ(RofShowRegisterTable(bench.Handle, rows, 4, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelWord(bench.Device, 0x20), 0x12A4);
    EXPECT_EQ(BrenqModelWord(bench.Device, 0x21), 0x7777);
    EXPECT_EQ(BrenqModelWord(bench.Device, 0x3F), BrenqModelChecksum(bench.Device));
    EXPECT_EQ(bench.Phy(3, 0x100), 0xCEEF);
    const LOG_VIEW config = LOG_VIEW().Only(MACHINE_CONFIG_WRITE);
    ASSERT_EQ(config.Places(), (std::vector<uint64_t>{0x3C, 0x0C}));
    EXPECT_EQ(config.Dwords()[0] & 0xFF, 0x2Bu);
    EXPECT_EQ(config.Dwords()[1] & 0xFF, 0x20u);
}

TEST(RegisterScreens, EachKindOfScreenShowsWritesAndDumpsItsOwnRegisters) {
    struct {
        ROF_REGISTER_KIND kind;
        uint32_t place;
        const char *shown, *dump;
    } const cases[] = {
        {ROF_REGISTER_MAC_SHORT, 0x24, "n 0x0024  0000005A",
         "MAC Registers\nOffset   Value     Description\n0x00024  7000005A  n\n"},
        {ROF_REGISTER_INDIRECT, IndirectAt(0x24), "n 0x00024 0000005A",
         "MAC Registers\nOffset   Value     Description\n0x00024  7000005A  n\n"},
        {ROF_REGISTER_MPHY, MphyAt(0x24), "n 0x00000024  0000005A",
         "mPHY Registers\nOffset      Value\n0x00000024  7000005A\n"},
        {ROF_REGISTER_ANALOG, AnalogAt(2, 0x24), "n 0x0024 5A",
         "Analog Registers\nOffset   Value     Description\n0x00024  7A  n\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        ALL_KINDS_ADAPTER adapter;
        VIEWER_CONSOLE console;
        RofRegisterSelectors().PhyPage = 2;
        RofRegisterSelectors().OffsetBase = 0x20;
        ModelSetRegister(adapter.Device, c.place, 0x5A);
        const ROF_REGISTER_ENTRY row = {4, 0, 0, 0, ROF_REGISTER_PHY, "n"};  // kind of no account
        console.Then([&] { EXPECT_EQ(console.Find(c.shown), (PLACE{2, 2})); });
        console.Press(Edit("7") + FunctionKey(3) + Answer("d") + kEsc);
        MachineClearLog();
        EXPECT_EQ(RofRunRegisterScreen(adapter.Handle, &row, 1, "", c.kind, nullptr, false),
                  VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(),
                  (REGISTER_WRITES{{c.place, c.kind == ROF_REGISTER_ANALOG ? 0x7A : 0x7000'005A}}));
        EXPECT_EQ(console.ReadFile("d"), c.dump);
    }
}

TEST(RegisterScreens, ShowAndDumpTheKindsOfThe40GbEAdapter) {
    const std::string named = "\nOffset   Value     Description\n";
    struct {
        ROF_REGISTER_ENTRY row;
        ROF_REGISTER_KIND kind;
        const char* shown;
        int first_row;
        std::string dump;
    } const cases[] = {
        {{0x1E2000, 0, 0, 0, ROF_REGISTER_MAC, "n"},
         ROF_REGISTER_MAC,
         "n 0x1E2000 00000000",
         2,
         "MAC Registers" + named + "0x1E2000  00000000  n\n"},
        {{0, 0, 0, 16, ROF_REGISTER_PCI, "n"},
         ROF_REGISTER_PCI,
         "n 0x00000 00005456",
         2,
         "Pci Registers" + named + "0x00000  00005456  n\n"},
        {{0, 0, 16, 16, ROF_REGISTER_PCI_EXPRESS, "n"},
         ROF_REGISTER_PCI_EXPRESS,
         "n 0x00000 000037D0",
         2,
         "Pci(e) Registers" + named + "0x00000  000037D0  n\n"},
        {{0x2A, 0, 0, 0, ROF_REGISTER_EEPROM, "n"},
         ROF_REGISTER_EEPROM,
         "n 0x002A 12AB",
         4,
         "Eeprom Values" + named + "0x0002A  12AB  n\n"},
        {{0x2A, 0, 0, 8, ROF_REGISTER_EEPROM, "n"},
         ROF_REGISTER_MIXED,
         "n 0x0002A       AB",
         2,
         "Register Contents" + named + "0x0002A  AB  n\n"},
        {{0x10, 5, 0, 0, ROF_REGISTER_MVRX, "n"},
         ROF_REGISTER_MVRX,
         "n 0x00000010  00000077",
         2,
         "MVRX SB Registers\nOffset      Value\n0x00000010  00000077\n"},
    };
    BRENQ_PHY_BENCH bench(kIntegratedAdapter);
    VIEWER_CONSOLE console;
    BrenqModelSetWord(bench.Device, 0x2A, 0x12AB);
    BrenqModelSidebandRegister(bench.Device, 5, 0x10) = 0x77;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        console.Then([&] { EXPECT_EQ(console.Find(c.shown), (PLACE{c.first_row, 2})); });
        console.Press(FunctionKey(3) + Answer("d") + kEsc);
        EXPECT_EQ(RofRunRegisterScreen(bench.Handle, &c.row, 1, "", c.kind, nullptr, true),
                  VEK_SUCCESS);
        EXPECT_EQ(console.ReadFile("d"), c.dump);
    }
}

TEST(RegisterScreens, WriteNeitherAShortTextNorBitsBesideOnesThatCouldNotBeRead) {
    ALL_KINDS_ADAPTER adapter;
    VIEWER_CONSOLE console;
    const ROF_REGISTER_ENTRY rows[] = {
        {kNoSuchRegister, 0, 4, 1, ROF_REGISTER_MPHY, "bit"},
        {kNoSuchRegister + 1, 0, 0, 0, ROF_REGISTER_MPHY, "all"},
        {0x24, 0, 0, 0, ROF_REGISTER_MAC, "short"},
    };
    for (int attempt = 0; attempt < 2; ++attempt) {
        console.Press(Edit("1")).Then(
            [&] { EXPECT_TRUE(console.Shows(VekDescribeStatus(VEK_IO_FAILURE))); });
        console.Press(kEnter).Then([&] { EXPECT_TRUE(console.Shows("0x000F0        0")); });
    }
    console.Press(kDown + Edit("1") + kDown + Edit("12345678" + kBackspace));
    console.Then([&] { EXPECT_TRUE(console.Shows("The value '1234567 ' is invalid.")); });
    console.Press(kEnter + kEsc + kEnter);  // leaving the field complains once more
    MachineClearLog();
    EXPECT_EQ(RofShowRegisterTable(adapter.Handle, rows, 3, nullptr, ""), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{MphyAt(kNoSuchRegister + 1), 0x1000'0000}}));
}

TEST(RegisterScreens, AFailedWriteIsReportedAndTheWordIsReadAgain) {
    BRENQ_OPEN_BENCH bench;
    const ROF_REGISTER_ENTRY row = {0x2A, 0, 12, 4, ROF_REGISTER_EEPROM, "n"};
    int reports = 0;
    FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
        VIEWER_CONSOLE console;
        BrenqModelSetWord(bench.Device, 0x2A, 0x12AB);
        bool reported = false;
        console.Press(kEnter + "7").Then([&] { step.Arm(); }).Press(kEnter).Then([&] {
            (void)step.Disarm();
            reported = console.Shows("    OK    ");
            if (reported) console.Press(kEnter);
            console.Then([&] {
                char shown[16];
                FormatText(shown, "n 0x0002A %8X", BrenqModelWord(bench.Device, 0x2A) >> 12);
                EXPECT_TRUE(console.Shows(shown)) << console.Screen();
                console.Press(kEsc);
            });
        });
        EXPECT_EQ(RofShowRegisterTable(bench.Handle, &row, 1, nullptr, ""), VEK_SUCCESS);
        reports += reported;
        if (reported) return;
        EXPECT_EQ(BrenqModelWord(bench.Device, 0x2A), 0x72AB);
        EXPECT_EQ(BrenqModelWord(bench.Device, 0x3F), BrenqModelChecksum(bench.Device));
    });
    EXPECT_GE(reports, 4);  // ownership and command, of the word and of the checksum
}

TEST(RegisterScreens, ThePhyScreenSelectsPageAddressAndOffset) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    VIEWER_CONSOLE console;
    bench.Phy(3, 0x112) = 0x4321;
    uint32_t registers[19];
    std::iota(registers, registers + 19, 0);
    console.Press(FunctionKey(7) + Answer("3") + FunctionKey(9) + Answer("110")).Then([&] {
        const char* const panel[] = {"PHY Address:  0x0000000D", "PHY OUI:      0x005456",
                                     "PHY Model:    0x13",       "PHY Revision: 0x0",
                                     "PHY Vendor:   Tavro ",     "  ",
                                     "PHY Page:     0x3",        "  ",
                                     "Available PHY Addresses:", "Port0:        0x0000000C",
                                     "Port1:        0x0000000D"};
        int row = 4;
        for (const char* line : panel) EXPECT_EQ(console.Text(row++, 33, strlen(line)), line);
        EXPECT_EQ(console.Text(6, 3, 25), "0x0112 4321   0x011B 0000");
        EXPECT_EQ(console.Find("\xBC"), (PLACE{23, 58}));
    });
    // The editor that a hot key opens begins on a page of its own.
    const auto edit_another = [](void* handle) {
        (void)RofEditPhyRegister(static_cast<VEK_ADAPTER_HANDLE>(handle), nullptr);
    };
    (void)RofRegisterHotKey(ROF_KEY_F1, edit_another, bench.Handle);
    console.Press(kRight + kDown + kDown + kRight + FunctionKey(1) + kEsc + Edit("a"));
    console.Press(FunctionKey(3) + Answer("p"));
    console.Press(FunctionKey(8) + Answer("c") + FunctionKey(7) + kEsc)
        .Then([&] {
            EXPECT_TRUE(console.Shows("PHY Address:  0x0000000C"));
            EXPECT_TRUE(console.Shows("PHY Page:     0x0"));
        })
        .Press(kEsc);
    EXPECT_EQ(RofShowPhyRegisters(bench.Handle, registers, 19, "PHY"), VEK_SUCCESS);
    (void)RofUnregisterHotKey(ROF_KEY_F1);
    EXPECT_EQ(bench.Phy(3, 0x112), 0xA321);
    EXPECT_TRUE(console.ReadFile("p").starts_with(
        "PHY Registers\nOffset   Value\n0x00110  0000\n0x00111  0000\n0x00112  A321\n"));
}

TEST(RegisterScreens, ThePhyPanelNamesTheVendorAndWritesToOnePhyOnly) {
    struct {
        uint32_t id;
        std::string vendor;
        bool version_read, version_shown, page_cleared;
    } const cases[] = {
        {0x0015'4100, "Tavro", false, false, true},
        {0x0015'4110, "Tavro", false, false, false},
        {0x0141'0CC0, "Tavro-M", false, false, false},
        {0x0013'0000, "Tavro-L1", false, false, false},
        {0x00A1'0000, "Tavro-Tn", true, true, false},
        {0x03A1'0000, "Tavro-AQ", true, true, false},
        {0x0342'0000, "Tavro-Al", true, true, false},
        {0x004D'0000, "Tavro-Ath", true, false, false},
        {0x002B'0100, "Other 002b", false, false, false},
    };
    static uint32_t id;
    static bool version_read;
    static REGISTER_WRITES writes;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id);
        EMPTY_ADAPTER adapter;
        VIEWER_CONSOLE console;
        id = c.id;
        version_read = false;
        writes.clear();
        adapter.Table.GetPhyAddress = [](auto) { return 1u; };
        adapter.Table.GetPhyId = [](auto, uint32_t* value) {
            *value = id;
            return VEK_SUCCESS;
        };
        adapter.Table.GetExternalPhyFirmwareVersion = [](auto, uint16_t* version) {
            version_read = true;
            *version = 0x1AB;
            return VEK_SUCCESS;
        };
        adapter.Table.WritePhyRegister16 = [](auto, uint32_t reg, uint16_t value) {
            writes.push_back({reg, value});
            return VEK_SUCCESS;
        };
        console.Then([&] {
            EXPECT_EQ(console.Find("PHY Vendor:   " + c.vendor + " "), (PLACE{8, 33}));
            EXPECT_EQ(console.Text(9, 33, 18),
                      c.version_shown ? "PHY Rev:      01ab" : Times(18, " "));
            EXPECT_FALSE(console.Shows("Available PHY Addresses:"));
        });
        console.Press(kEsc);
        const uint32_t reg = 0;
        EXPECT_EQ(RofViewPhyRegisters(adapter.Handle, &reg, 1, ""), VEK_SUCCESS);
        EXPECT_EQ(version_read, c.version_read);
        EXPECT_EQ(writes, (c.page_cleared ? REGISTER_WRITES{{31, 0}} : REGISTER_WRITES{}));
    }
}

TEST(RegisterScreens, ThePageFollowsAWriteToThePageRegister) {
    for (const bool filtered : {false, true}) {
        BRENQ_PHY_BENCH bench(kCopperAdapter);
        VIEWER_CONSOLE console;
        bench.Handle->Table.GetPhyType = [](auto) { return 4u; };
        if (filtered) {
            bench.Handle->Table.FilterPhyRegisterValue = [](auto, uint16_t reg, uint16_t* value) {
                *value &= 0xFF;
                return uint8_t{reg == 22};
            };
        }
        const uint32_t reg = 22;
        console.Press(Edit("1207") + kEsc);
        EXPECT_EQ(RofShowPhyRegisters(bench.Handle, &reg, 1, ""), VEK_SUCCESS);
        EXPECT_EQ(bench.Phy(1, 22), 0x1207);
        EXPECT_EQ(RofRegisterSelectors().PhyPage, filtered ? 7 : 1);
    }
}

TEST(RegisterScreens, AReadOnlyPhyScreenWithoutAPhyKnowsOnlyItsFunctionKeys) {
    EMPTY_ADAPTER adapter;
    VIEWER_CONSOLE console;
    const uint32_t registers[18] = {};
    console.Press(kDown + Edit("B") + FunctionKey(7) + Answer("5")).Then([&] {
        EXPECT_EQ(console.Find("No PHY Found"), (PLACE{4, 33}));
        EXPECT_FALSE(console.Shows("PHY Page"));
        EXPECT_EQ(console.Text(21, 3, 11), "0x0000 0000");
    });
    for (const int key : {8, 9}) {
        console.Press(FunctionKey(key))
            .Then([&] { EXPECT_TRUE(console.Shows("Not Supported by this adapter")); })
            .Press(kEnter);
    }
    console.Press(kEsc);
    EXPECT_EQ(RofViewPhyRegisters(adapter.Handle, registers, 18, ""), VEK_SUCCESS);
    EXPECT_EQ(RofRegisterSelectors().PhyPage, 5);
}

TEST(RegisterScreens, RunTheCallersKey) {
    for (const bool read_only : {false, true}) {
        BRENQ_OPEN_BENCH bench;
        VIEWER_CONSOLE console;
        static int calls;
        static VEK_ADAPTER_HANDLE adapter;
        calls = 0;
        adapter = bench.Handle;
        ROF_SCREEN_KEY key = {nullptr, 62, 0xF400, "[F4]", "%s", 0};
        key.Handler = [](ROF_SCREEN_KEY* self) {
            EXPECT_EQ(RofEditMvrxRegister(adapter, nullptr), VEK_SUCCESS);
            self->ClosesScreen = ++calls == 2;
        };
        const ROF_REGISTER_ENTRY row = {0x24, 0, 0, 0, ROF_REGISTER_MAC, ""};
        console.Then([&] { EXPECT_TRUE(console.Shows("Refresh Screen  [F4] %s [ESC] Exit")); });
        console.Press(FunctionKey(4) + kEsc + FunctionKey(7) + FunctionKey(4) + kEsc);
        EXPECT_EQ(
            RofRunRegisterScreen(bench.Handle, &row, 1, "", ROF_REGISTER_MAC, &key, read_only),
            VEK_SUCCESS);
        EXPECT_EQ(calls, 2);
    }
}

TEST(RegisterScreens, RefuseWhatTheyCannotShow) {
    EMPTY_ADAPTER adapter;
    VIEWER_CONSOLE console;
    ROF_REGISTER_ENTRY rows[21] = {};
    memset(rows[0].Name, 'a', 30);
    memset(rows[10].Name, 'b', 31);
    console.Then(
        [&] { EXPECT_TRUE(console.Shows("exceeds horizontal columns by 20 characters")); });
    console.Press(kEnter + kEsc);
    EXPECT_EQ(RofViewMacRegisters(adapter.Handle, rows, 21, ""), ROF_SCREEN_TOO_WIDE);
    EXPECT_EQ(RofViewMacRegisters(adapter.Handle, rows, 20, ""), VEK_SUCCESS);

    std::vector<ROF_REGISTER_ENTRY> many(47);
    console.Then([&] { EXPECT_TRUE(console.Shows("exceeds vertical rows by 1 lines")); });
    console.Press(kEnter + kEsc);
    EXPECT_EQ(RofShowMacRegisters(adapter.Handle, many.data(), 47, ""), ROF_OUT_OF_RANGE);
    EXPECT_EQ(RofShowMacRegisters(adapter.Handle, many.data(), 46, ""), VEK_SUCCESS);

    EXPECT_EQ(RofShowMacRegisters(adapter.Handle, rows, 1, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(RofShowIndirectRegisters(adapter.Handle, nullptr, 1, ""), VEK_INVALID_PARAMETER);
    EXPECT_EQ(RofShowMacRegisters(adapter.Handle, rows, 0, ""), ROF_ALLOCATION_FAILED);
    EXPECT_EQ(RofRunRegisterScreen(adapter.Handle, rows, 1, "", 5, nullptr, false),
              VEK_INVALID_PARAMETER);
    rows[1].Kind = 12;
    EXPECT_EQ(RofShowRegisterTable(adapter.Handle, rows, 2, nullptr, ""), VEK_INVALID_PARAMETER);
}

TEST(RegisterScreens, ANameIsNoFormat) {
    const char* const cases[][2] = {
        {"Q[%d]", "Q[26]"},  {"%-4u|", "26  |"},           {"%#06X", "0X001A"},
        {"%+5.3i", " +026"}, {"%s%n %x %d", "%s%n 1a %d"}, {"%%d %ld %", "%%d %ld %"},
    };
    char out[ROF_TEXT_SIZE];
    for (const auto& [name, expected] : cases) {
        RofFormatRowName(out, name, 26);
        EXPECT_STREQ(out, expected);
    }
    RofFormatRowName(out, "%099999999999d", 26);
    EXPECT_EQ(out, std::string(79, '0'));
}

TEST(RegisterScreens, BitFieldsEndWithTheRegister) {
    EXPECT_EQ(RofGetBitField(0x8765'4321, 0, 32), 0x8765'4321);
    EXPECT_EQ(RofGetBitField(0x8765'4321, 28, 200), 8u);
    EXPECT_EQ(RofSetBitField(0x8765'4321, 0xFF, 28, 8), 0xF765'4321);
    EXPECT_EQ(RofSetBitField(5, 1, 32, 1), 5u);
}

TEST(RegisterScreens, SurviveRandomKeys) {
    for (uint32_t seed = 0; seed < 4; ++seed) {
        ALL_KINDS_ADAPTER adapter;
        VIEWER_CONSOLE console;
        const uint32_t registers[42] = {};
        const std::string keys = RandomKeys(seed, 300);
        console.Survive(keys, kEsc, [&] {
            EXPECT_EQ(RofShowMphyAccessRegisters(adapter.Handle, nullptr, 6, "%n"), VEK_SUCCESS);
        });
        console.Survive(keys, kEsc, [&] {
            EXPECT_EQ(
                RofShowPhyRegisters(adapter.Handle, registers, 42, std::string(200, 't').c_str()),
                VEK_SUCCESS);
        });
    }
}

}  // namespace
