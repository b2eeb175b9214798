#include "rof/memory_editor.h"

#include <numeric>
#include <vector>

#include "machine/system/firmware.h"
#include "module5/brenq_fixture.h"
#include "rof/keyboard.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

using PLACE = CONSOLE::PLACE;

std::vector<uint8_t> CountingBytes(size_t count) {
    std::vector<uint8_t> bytes(count);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

TEST(MemoryEditor, LaysOutWhatItsFlagsAskFor) {
    struct {
        uint32_t bits, count, start;
        ROF_EDITOR_FLAGS flags;
        PLACE place;
        const char* second_row;
        PLACE corner;
    } const cases[] = {
        {8, 256, 0, 0, {3, 1}, "0x00000010 10 11 12", {22, 61}},
        {8,
         40,
         0x100,
         0x5203,
         {3, 1},
         "0x112 12 13 14 15 16 17 18 19 1A 1B 1C 1D 1E 1F 20 21 22 23  \xB3 \xFA",
         {9, 79}},
        {16, 16, 4, 0x2022, {11, 17}, "0x0C 1110 1312", {16, 63}},
        {16, 16, 0, 0x44, {3, 1}, "0x0004 1110", {8, 49}},
        {32,
         8,
         0,
         0x80,
         {3, 1},
         "0x00000010 13121110 0014     17161514 0018     1B1A1918",
         {8, 76}},
        {64, 8, 1, 0, {3, 1}, "0x00000028 2726252423222120 2F", {8, 79}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.second_row);
        COMPUTER computer;
        CONSOLE console;
        std::vector<uint8_t> bytes = CountingBytes(c.count * c.bits / 8);
        console
            .Then([&] {
                EXPECT_EQ(console.Find(c.second_row), c.place) << console.Screen();
                EXPECT_EQ(console.Find("\xBC"), c.corner);
                EXPECT_TRUE(console.Shows("[ Memory Buffer ]"));
                EXPECT_EQ(console.Find("[F6] - Commit and Exit [F7] - Save to File").Row,
                          c.corner.Row - 2);
                EXPECT_FALSE(console.Shows("[PGDN]"));
            })
            .Press(kEsc);
        EXPECT_EQ(RofEditMemoryBufferFull(bytes.data(), c.count, c.start, 0, nullptr, 0, false,
                                          nullptr, c.bits, c.flags, nullptr),
                  VEK_SUCCESS);
    }
    uint32_t dwords[5] = {};
    EXPECT_EQ(RofEditMemoryBufferEx(dwords, 5, 0, nullptr, 0, false, "", 32, 0x580, nullptr),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(RofEditMemoryBufferEx(dwords, 5, 0, nullptr, 0, false, "", 24, 0, nullptr),
              VEK_INVALID_PARAMETER);
}

TEST(MemoryEditor, KeepsEditsOnlyWhenTheyAreCommitted) {
    const std::string commit = FunctionKey(6), next = FunctionKey(9), back = FunctionKey(10);
    struct {
        const char* what;
        bool read_only;
        std::string keys;
        int changed;  // the element that has become 0xA0000000; -1: none
    } const cases[] = {
        {"across pages", false, kRight + kDown + Edit("a") + kPageDown + commit, 5},
        {"Esc", false, Edit("a") + next + kEsc, -1},
        {"refresh", false, Edit("a") + next + FunctionKey(5) + commit, -1},
        {"same value", false, Edit("0") + commit, -1},
        {"round to the last page", false, back + Edit("a") + commit, 128},
        {"round to the first page", false, Times(4, next) + Edit("a") + commit, 64},
        {"buttons", false, kPageDown + kEnter + kDown + Edit("a") + kUp + kUp + kEnter, 128},
        {"read-only", true, Edit("a") + commit, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        COMPUTER computer;
        CONSOLE console;
        std::vector<uint32_t> buffer(192), expected(192);
        if (c.changed >= 0) expected[c.changed] = 0xA000'0000;
        bool modified = c.changed < 0;
        console.Press(c.keys);
        EXPECT_EQ(
            RofEditMemoryBuffer32(buffer.data(), 192, 0, 0, c.read_only, "", nullptr, &modified),
            VEK_SUCCESS);
        EXPECT_EQ(modified, c.changed >= 0);
        EXPECT_EQ(buffer, expected);
    }
}

TEST(MemoryEditor, HasPagesForWhatIsNotShown) {
    COMPUTER computer;
    CONSOLE console;
    struct {
        uint32_t first, rows, first_of_next_page;
    } const cases[] = {{0, 4, 16}, {32, 0, 0}};
    for (const auto& c : cases) {
        std::vector<uint32_t> buffer(64), expected(64);
        expected[c.first_of_next_page] = 0xA000'0000;
        console.Press(FunctionKey(9) + Edit("a") + FunctionKey(6));
        EXPECT_EQ(
            RofEditMemoryBuffer32(buffer.data(), 64, c.first, c.rows, false, "", nullptr, nullptr),
            VEK_SUCCESS);
        EXPECT_EQ(buffer, expected);
    }
}

TEST(MemoryEditor, ShowsAndSavesABufferThatEndsInsideARow) {
    COMPUTER computer;
    CONSOLE console;
    std::vector<uint8_t> bytes = CountingBytes(35);
    const ROF_EDITOR_FLAGS two_columns = 0x4202;
    console.Press(Times(5, kDown) + Edit("ff"));
    console.Then([&] { EXPECT_TRUE(console.Shows("0x0A FF 0B  \xB3 \xFF\xFA")); });
    console.Press(FunctionKey(9)).Then([&] {
        EXPECT_EQ(console.Text(3, 1, 10), "0x22 22   ");
        EXPECT_EQ(console.Text(4, 1, 10), "          ");
    });
    console.Press(kDown + Edit("ee") + FunctionKey(7) + Answer("b.txt") + FunctionKey(9));
    console.Then([&] { EXPECT_TRUE(console.Shows("0x0A FF 0B")); }).Press(FunctionKey(5));
    console.Then([&] { EXPECT_TRUE(console.Shows("0x0A 0A 0B")); });
    console.Press(FunctionKey(7) + Answer("no\\b.txt"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Could not open file for writing")); });
    console.Press(kEnter + kEsc);
    EXPECT_EQ(RofEditMemoryBuffer8(bytes.data(), 35, 0, 0, false, "", &two_columns, nullptr),
              VEK_SUCCESS);
    const std::string file = console.ReadFile("b.txt");
    EXPECT_TRUE(file.starts_with("00 01\n02 03\n04 05\n06 07\n08 09\nFF 0B\n")) << file;
    EXPECT_TRUE(file.ends_with("\n20 21\nEE\n")) << file;
}

TEST(MemoryEditor, TheCallersKeyOrAHotKeyMayOpenAnotherEditor) {
    COMPUTER computer;
    CONSOLE console;
    // Without it, F9 would turn the page.
    ROF_SCREEN_KEY key = {nullptr, ROF_EDIT_F9, 0, "[F9]", "More", 0};
    key.Handler = [](ROF_SCREEN_KEY* self) {
        uint16_t word = 0;
        bool modified = false;
        EXPECT_EQ(RofEditMemoryBuffer16(&word, 1, 0, 0, false, "", nullptr, &modified),
                  VEK_SUCCESS);
        self->ClosesScreen = modified;
    };
    const auto press_key = [](void* screen_key) {
        auto* pressed = static_cast<ROF_SCREEN_KEY*>(screen_key);
        pressed->Handler(pressed);
    };
    (void)RofRegisterHotKey(ROF_KEY_F1, press_key, &key);
    uint64_t values[8] = {};
    console.Then([&] { EXPECT_EQ(console.Find("[F9] More"), (PLACE{4, 50})); });
    std::string before;
    console.Then([&] { before = console.Snapshot(); }).Press(FunctionKey(9) + kEsc);
    console.Then([&] { EXPECT_EQ(console.Snapshot(), before); });
    console.Press(FunctionKey(1) + kEsc + kHome + Edit("f") + kDown + kLeft + kEnter + Edit("1") +
                  FunctionKey(6));
    EXPECT_EQ(RofEditMemoryBuffer64WithKey(values, 8, 0, &key, 1, false, "", nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(values[0], 0xF000'0000'0000'0000);
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST(MemoryEditor, SurvivesRandomKeysInAnyShape) {
    COMPUTER computer;
    CONSOLE console;
    const LEFTOVER_CHECK check;
    uint32_t seed = 0;
    for (const uint32_t count : {0, 1, 37, 700}) {
        for (const uint32_t bits : {8, 16, 32, 64}) {
            std::vector<uint8_t> bytes(std::max(count * bits / 8, 1u));
            const uint32_t rows = ++seed % 3 * 30, first = seed % 5 * 9;
            const ROF_EDITOR_FLAGS flags = seed * 0x9E37 & 0x7F7F;
            console.Survive(RandomKeys(seed, 150), kEsc, [&] {
                EXPECT_EQ(RofEditMemoryBufferEx(bytes.data(), count, first, nullptr, rows, false,
                                                "%n", bits, flags, nullptr),
                          VEK_SUCCESS);
            });
        }
    }
    EXPECT_EQ(check.Leftovers(), "");
}

TEST(ConfigEditors, WriteBackOnlyTheDwordsThatHaveChanged) {
    BRENQ_BENCH bench;
    CONSOLE console;
    const VEK_DEVICE_LOCATION location = LocationOfFunction(bench.Device);
    const std::string edits =
        Times(3, kRight) + Edit("00800010") + kLeft + kLeft + Edit("00100002");
    const auto written = [&](auto editor, bool read_only, const std::string& keys) {
        console.Press(keys);
        MachineClearLog();
        editor(location, read_only);
        return LOG_VIEW().Only(MACHINE_CONFIG_WRITE).Pairs();
    };
    console.Then([&] { EXPECT_EQ(console.Find("0x00000000 15805456"), (PLACE{3, 16})); });
    EXPECT_EQ(written(RofEditPciConfigSpace, false, edits + kEsc), REGISTER_WRITES{});
    EXPECT_EQ(written(RofEditPciConfigSpace, true, edits + FunctionKey(6)), REGISTER_WRITES{});
    EXPECT_EQ(written(RofEditPciConfigSpace, false, edits + FunctionKey(6)),
              (REGISTER_WRITES{{0x4, 0x0010'0002}, {0xC, 0x0080'0010}}));
    console.Press(kRight + Edit("00100006") + kRight + kRight + Edit("00000010"));
    console.Then([] { MachineFail(MACHINE_REQUEST, 1); }).Press(FunctionKey(6));
    console.Then([&] { EXPECT_TRUE(console.Shows(VekDescribeStatus(VEK_IO_FAILURE))); });
    EXPECT_EQ(written(RofEditPciConfigSpace, false, kEnter), (REGISTER_WRITES{{0xC, 0x10}}));
    console.Then([&] { EXPECT_EQ(console.Find("0x0000 15805456 0004 "), (PLACE{3, 11})); });
    EXPECT_EQ(written(RofEditPciExpressConfigSpace, false,
                      FunctionKey(9) + kRight + Edit("12345678") + kPageUp + FunctionKey(6)),
              (REGISTER_WRITES{{0x104, 0x1234'5678}}));
}

TEST(ConfigEditors, SayWhyTheyShowNothing) {
    BRENQ_BENCH bench;
    CONSOLE console;
    const auto expect_box = [&](const char* text) {
        console.Then([&console, text] { EXPECT_TRUE(console.Shows(text)) << console.Screen(); })
            .Press(kEnter);
    };
    for (uint32_t n = 1; n <= 4; ++n) {
        MachineFail(MACHINE_ALLOCATION, n);
        expect_box(n <= 2 ? "Error allocating memory for PCI Device Read"
                          : "Error attempting to show the PCI Raw Registers");
        RofEditPciConfigSpace(LocationOfFunction(bench.Device), false);
    }
}

TEST(ConfigEditors, WarnOfAPciAdapterAndNeedTheMappedWindow) {
    COMPUTER computer("adapter 0:3:0.0 v12x\n");
    CONSOLE console;
    MachineMcfgTable().clear();
    console.Then([&] { EXPECT_TRUE(console.Shows("Warning: This Adapter does not contain")); })
        .Press(kEnter);
    console
        .Then([&] { EXPECT_TRUE(console.Shows("does not support OS independent memory mapping")); })
        .Press(kEnter);
    RofEditPciExpressConfigSpace(BareLocation(3), false);
}

}  // namespace
