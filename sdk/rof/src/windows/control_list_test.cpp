/*
 * Types keys into lists, menus and menu bars on a simulated console and checks what the user sees
 * and what the caller gets. The fixture owns the computer, the console and one list: Build fills
 * the list, Press and Then queue keys and checks, and Run or a menu call works them off, so the
 * checks see the screen while the list is open. After each test the fixture destroys the list and
 * compares the number of allocations with that at the start.
 */
#include "rof/control_list.h"

#include <gtest/gtest.h>

#include "machine/system/console.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/os.h"
#include "windows/console_fixture.h"

namespace {

// The last row ends the table and is no item. "100%s" would show if a description were ever used
// as a format.
constexpr ROF_MENU_ITEM kMenu[] = {
    {'O', "Open", "Opens it"}, {'R', "Read", "100%s"}, {'X', "Exit", "Leaves"}, {0, "End", ""}};

struct List : testing::Test {
    ~List() override {
        (void)RofDestroyControlList(&list);
        EXPECT_EQ(MachineAllocations(), allocations);
    }

    void Build(int count, uint8_t visible_rows) {
        (void)RofDestroyControlList(&list);
        // Init overwrites the list without freeing, which is why the old one is destroyed before
        // it. The desktop is drawn to hide what earlier runs left on the screen.
        RofDrawDesktop();
        ASSERT_EQ(RofInitControlList(&list), VEK_SUCCESS);
        (void)RofSetListLayout(&list, visible_rows, 0);
        for (int i = 0; i < count; ++i) {
            // Gives names of equal width: 7 becomes "107" and then "#07".
            const std::string text = std::to_string(100 + i).replace(0, 1, "#");
            ASSERT_EQ(RofAddListItem(&list, text.c_str(), false, 0, nullptr), VEK_SUCCESS);
        }
    }

    // The rows inside the frame, with a star behind the highlighted one.
    std::string Inside() const {
        const ROF_WINDOW& w = list.Window;
        std::string text;
        // Top, Bottom, Left and Right are the frame itself, so the inside starts one further in
        // and is Right - Left - 1 wide. Background 7 in its first column marks the selection.
        for (int row = w.Top + 1; row < w.Bottom; ++row) {
            text += console.Text(row, w.Left + 1, w.Right - w.Left - 1);
            text += console.Backgrounds(row, w.Left + 1, 1) == "7" ? "*" : "|";
        }
        return text;
    }

    void PressAndSee(const std::string& keys, const char* inside) {
        // Only the pointer is captured and it is read during a later Run, so the text must live
        // until then, as a literal does.
        console.Press(keys).Then([this, inside] { EXPECT_EQ(Inside(), inside); });
    }

    int Run(const std::string& keys) {
        console.Press(keys);
        // A value that no test expects, so a run that leaves the result unwritten is noticed.
        uint8_t result = 77;
        EXPECT_EQ(RofRunList(&list, &result), VEK_SUCCESS);
        return result;
    }

    COMPUTER computer;
    CONSOLE console;
    // Members are initialized in order. Standing after the computer and the console, the count
    // includes what these have allocated, and only the list can change the balance.
    uint32_t allocations = MachineAllocations();
    ROF_CONTROL_LIST list = {};
};

TEST_F(List, ScrollsByRowsAndPages) {
    Build(10, 3);
    PressAndSee(kUp, "---|#00*#01|#02| \\/|");
    // Three steps down reach item 3, and the rows move by just one to keep it in sight.
    PressAndSee(Times(3, kDown), " /\\|#01|#02|#03* \\/|");
    // A page is two items, one less than the visible rows: 3, 5, 7, 9, where it stops. Going back,
    // 9 leads to 7 without scrolling, and one step up to 6 then moves the rows by one.
    PressAndSee(kPageDown, " /\\|#03|#04|#05* \\/|");
    PressAndSee(Times(3, kPageDown), " /\\|#07|#08|#09*---|");
    PressAndSee(kPageUp + kUp, " /\\|#06*#07|#08| \\/|");
    EXPECT_EQ(Run(kEnter), 6);

    PressAndSee("", "---|#00*#01|#02| \\/|");  // a second run finds every item in its row
    EXPECT_EQ(Run(kInsert), ROF_LIST_REPAINT);
    (void)RofSetListSelection(&list, 7);
    PressAndSee("", " /\\|#05|#06|#07* \\/|");
    EXPECT_EQ(Run(kEsc), ROF_LIST_CANCEL);

    Build(4, 3);
    // Four items with three visible rows are shown in full, without the rows for the arrows, but a
    // page still goes from 0 to 2.
    PressAndSee(kPageDown, "#00|#01|#02*#03|");
    EXPECT_EQ(Run(kEnter), 2);
    EXPECT_EQ(RofRemoveListItem(&list, 1), VEK_SUCCESS);
    EXPECT_EQ(RofRemoveListItem(&list, 3), VEK_INVALID_PARAMETER);
    // Item #02 was added with index 2 and now answers 1: the result is the present place in the
    // list, not the one at the time of adding.
    EXPECT_EQ(Run(kDown + kEnter), 1);

    Build(0, 0);
    // An empty list ends by itself; no key is queued for it.
    EXPECT_EQ(Run(""), ROF_LIST_CANCEL);
}

TEST_F(List, IsLaidOutAnewForEachRun) {
    Build(4, 0);
    PressAndSee("", "#00*#01|#02|#03|");
    EXPECT_EQ(Run(kEsc), ROF_LIST_CANCEL);
    const struct {
        const char* what;
        std::function<void()> change;
        const char* inside;
    } cases[] = {
        {"an item less", [&] { (void)RofRemoveListItem(&list, 1); }, "#00*#02|#03|"},
        {"more items", [&] { (void)RofAddListItem(&list, "#four", false, 0, nullptr); },
         "#00  *#02  |#03  |#four|"},
        {"a longer title", [&] { (void)RofSetListTitle(&list, "[Title]"); },
         "#00      *#02      |#03      |#four    |"},
        {"a longer screen", [&] { (void)RofSetScreenRows(true); },
         "#00      *#02      |#03      |#four    |"},
        {"a page of the items", [&] { (void)RofSetListLayout(&list, 2, 0); },
         "   ---   |#00      *#02      |    \\/   |"},
    };
    // The changes add up, one case building on the one before. Each run also ends three items
    // further down, so the next one shows that neither the old place nor the old layout is kept.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        c.change();
        RofDrawDesktop();
        PressAndSee("", c.inside);
        EXPECT_EQ(Run(Times(3, kDown) + kEsc), ROF_LIST_CANCEL);
    }

    RofGetControlNode(&list, 0)->Control->Row = 5;  // the owner's choice holds from now on
    for (int run = 0; run < 2; ++run) {
        console.Then([&] { EXPECT_EQ(console.Find("#00").Row, 5); });
        EXPECT_EQ(Run(Times(3, kDown) + kEsc), ROF_LIST_CANCEL);
    }
}

TEST_F(List, DoesNotCoverItsDescriptions) {
    const std::string description(70, 'd');
    for (const bool full_screen : {false, true}) {
        // With their frame, 22 items take 24 rows, 0 to 23, and so would lie on the description in
        // row 23 of a short screen.
        Build(22, 0);
        (void)RofSetListColors(&list, full_screen, true, 0, 0);
        for (uint32_t i = 0; i < list.Count; ++i) {
            (void)RofSetItemDescription(&list, i, description.c_str());
        }
        for (const bool fifty_rows : {false, true}) {
            (void)RofSetScreenRows(fifty_rows);
            RofDrawDesktop();
            // More steps than there are items; the selection stops at the last one, 21.
            console.Press(Times(30, kDown)).Then([&] {
                EXPECT_EQ(console.Find(description), (CONSOLE::PLACE{fifty_rows ? 48 : 23, 2}));
                EXPECT_TRUE(console.Shows("#21")) << console.Screen();
                EXPECT_EQ(console.BrokenFrame(), (CONSOLE::PLACE{-1, -1})) << console.Screen();
            });
            EXPECT_EQ(Run(kEnter), 21);
        }
    }
}

TEST_F(List, WithoutAFrameLeavesNoEndsOfLongerItems) {
    Build(10, 3);
    list.Frame = false;
    // Changes the text behind the list's back: the width stored when the item was added is still
    // 3. Its longer end must also vanish when the item scrolls out of sight.
    FormatText(RofGetControlNode(&list, 1)->Control->Text, "a longer item");
    console.Press(kDown).Then([&] { EXPECT_TRUE(console.Shows("a longer item")); });
    console.Press(Times(4, kDown)).Then([&] { EXPECT_FALSE(console.Shows("item")); });
    EXPECT_EQ(Run(kEsc), ROF_LIST_CANCEL);
}

TEST_F(List, ItsHotKeysGetTheCurrentItem) {
    Build(3, 0);
    std::vector<uint32_t> seen;
    (void)RofAddListHotKey(
        &list, [](void* to, uint32_t i) { static_cast<std::vector<uint32_t>*>(to)->push_back(i); },
        'b', &seen);
    const auto end = [](void* own, uint32_t) {
        static_cast<ROF_CONTROL_LIST*>(own)->EscapeThrough = true;
    };
    while (RofAddListExtendedHotKey(&list, end, ROF_KEY_F8, &list) == VEK_SUCCESS) continue;
    // The 'b' and 25 times F8 fill the table; the loop above ends when the next one is refused.
    EXPECT_EQ(list.HotKeyCount, 26u);
    EXPECT_EQ(Run("b" + kDown + "B" + FunctionKey(8)), ROF_LIST_CANCEL);  // F8 has the code of B
    EXPECT_EQ(Run("b" + kDown + kEnter), 1);  // no hot key has ended this run
    // The first run gives 0 for 'b' and 1 for 'B', since case does not matter here; F8 adds
    // nothing. The last 0 is from the second run.
    EXPECT_EQ(seen, (std::vector<uint32_t>{0, 1, 0}));
}

TEST_F(List, AMenuShowsHotKeysAndDescriptions) {
    uint8_t selection = 1;
    console.Then([&] {
        EXPECT_EQ(console.Text(9, 35, 10), "\xC9[Menu]\xCD\xCD\xBB");
        // The literal is split because the E of "Exit" is a hexadecimal digit and would be read as
        // part of the escape.
        EXPECT_EQ(console.Text(12, 35, 10),
                  "\xBA"
                  "Exit    \xBA");
        // The second letter is colored: the hot key 'X' is found in "Exit" whatever its case.
        EXPECT_EQ(console.Foregrounds(12, 36, 4), "feff");
        EXPECT_EQ(console.Find("[Action Description]").Row, 21);
        EXPECT_EQ(console.Text(22, 3, 8), "100%s   ");
    });
    console.Press(kUp).Then([&] { EXPECT_EQ(console.Text(22, 3, 8), "Opens it"); }).Press("x");
    EXPECT_EQ(RofRunMenu(&list, "[Menu]", kMenu, &selection, true), 2);
    EXPECT_EQ(console.Text(22, 3, 8), "        ");

    console.Press("r");
    EXPECT_EQ(RofRunMenu(&list, "[Menu]", kMenu, &selection, false), 1);
    // Capital R asks for a repaint instead of choosing "Read" as 'r' does. The spoiled corner must
    // be blank again afterwards.
    console.Then([] { MachineConsole().Cells[0][0].Character = '!'; }).Press("R");
    EXPECT_EQ(RofRunMenu(&list, "[Menu]", kMenu, &selection, false), ROF_LIST_REPAINT);
    EXPECT_EQ(console.Text(0, 0, 1), " ");

    const ROF_MENU_ITEM twins[] = {{'a', "a1", ""}, {'a', "a2", ""}, {0, "End", ""}};
    console.Then([&] { EXPECT_TRUE(console.Shows("Duplicated 'a' HotKey detected !!!")); });
    // Enter closes the message about the twins; then the key chooses the first of them.
    console.Press(kEnter + "A");
    EXPECT_EQ(RofRunMenu(&list, nullptr, twins, &selection, false), 0);
}

TEST_F(List, AMenuLeavesTheHelpLineOfTheBackground) {
    (void)RofSetBackgroundPainter(
        [](void*) {
            RofDrawDesktop();
            (void)RofPrintAt(RofGetBottomRow(), 1, "F1 - Help");
        },
        nullptr);
    for (const uint32_t theme : {ROF_THEME_SHADOW, ROF_THEME_FLAT}) {
        (void)RofSetColorTheme(theme);
        uint8_t selection = 0;
        console.Then([&] { EXPECT_EQ(console.Find("F1 - Help").Row, 24); }).Press(kEsc);
        RofRunMenu(&list, "[Menu]", kMenu, &selection, true);
    }
}

TEST_F(List, AMenuWithoutMemoryNeverChoosesAnotherItem) {
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        uint8_t selection = 0;
        step.Arm();
        console.Survive("x", kEsc, [&] { RofRunMenu(&list, "", kMenu, &selection, true); });
        // 'x' chooses item 2. The one other outcome let through is a cancelled menu, and then
        // Disarm must answer true as well.
        EXPECT_TRUE(selection == 2 || (step.Disarm() && selection == ROF_LIST_CANCEL));
    });
}

TEST_F(List, TheMenuBarLiesOnTheTopRow) {
    Build(3, 0);
    (void)RofSetListPanel(&list, true, 0, 3);
    // The selection goes 0, 1, 2 and stays at 2, then back to 1; the key down changes nothing in a
    // bar.
    console.Press(Times(3, kRight) + kLeft + kDown + kEnter);
    uint8_t result = 77;
    EXPECT_EQ(RofRunMenuBar(&list, &result), VEK_SUCCESS);
    EXPECT_EQ(result, 1);
    EXPECT_EQ(console.Text(0, 0, 15), " #00  #01  #02 ");
    EXPECT_EQ(console.Backgrounds(0), "333333777" + Times(71, "3"));

    RofClearScreen();
    console.Press(kEsc);
    EXPECT_EQ(RofRunList(&list, &result), VEK_SUCCESS);
    // Run as a list again, the same items must stand below each other and not where the bar had
    // put them.
    EXPECT_EQ(console.Find("#02").Column, console.Find("#01").Column);
}

TEST_F(List, LeavesTheCursorBesideTheChosenItem) {
    Build(3, 0);
    uint8_t result = 0;
    const struct {
        const char* what;
        std::function<void()> run;
        std::string keys;
        const char* item;
        int column;
    } cases[] = {
        {"a list", [&] { (void)RofRunList(&list, &result); }, kDown + kEnter, "#01", 43},
        {"a list that is left", [&] { (void)RofRunList(&list, &result); }, kDown + kEsc, "#01", 43},
        {"a list that is left after a hot key",
         [&] {
             const auto print = [](void*, uint32_t) { (void)RofPrintAt(0, 0, "Help"); };
             (void)RofAddListHotKey(&list, print, 'h', nullptr);
             (void)RofRunList(&list, &result);
         },
         kDown + "h" + kEsc, "#01", 43},
        {"a menu bar", [&] { (void)RofRunMenuBar(&list, &result); }, kRight + kEnter, "#01", 9},
        {"a menu, by a hot key",
         [&] {
             ROF_CONTROL_LIST menu;
             RofRunMenu(&menu, "[Menu]", kMenu, &result, true);
         },
         "x", "Exit", 45},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RofDrawDesktop();
        console.Press(c.keys);
        result = 0;
        c.run();
        // The menu's frame ends in column 44, so 45 is the first cell beside it; in the bar, #01
        // fills columns 6 to 8 and the cursor stands in 9. Text printed there by the caller must
        // leave the frame whole.
        EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{console.Find(c.item).Row, c.column}));
        EXPECT_TRUE(console.CursorIsVisible());
        RofPrint("Text");
        EXPECT_EQ(console.BrokenFrame(), (CONSOLE::PLACE{-1, -1})) << console.Screen();
    }
}

TEST_F(List, AHotKeyFindsTheCursorInTheRowOfItsItem) {
    Build(3, 0);
    // Static because the handler is passed as a plain function pointer and so cannot capture
    // anything; hence it is also cleared first.
    static std::vector<CONSOLE::PLACE> found;
    found.clear();
    const auto edit = [](void* screen, uint32_t) {
        found.push_back(static_cast<const CONSOLE*>(screen)->Cursor());
        RofPrint("Ok");
    };
    (void)RofAddListHotKey(&list, edit, 'e', &console);
    (void)RofAddListHotKey(
        &list, [](void*, uint32_t) { (void)RofPrintAt(0, 0, "Menu"); }, 'm', nullptr);
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { (void)RofPrintAt(0, 0, "Help"); }, nullptr);
    (void)Run(kDown + FunctionKey(1) + "eeme" + kEsc);
    (void)RofUnregisterHotKey(ROF_KEY_F1);
    const auto [row, column] = console.Find("#01");
    // The cursor starts behind the three characters of #01. "Ok" moves it on by two for the next
    // 'e', while 'm' prints elsewhere and so makes the list put it back to 3.
    EXPECT_EQ(found, (std::vector<CONSOLE::PLACE>{
                         {row, column + 3}, {row, column + 5}, {row, column + 3}}));
}

TEST(PlainList, LeavesTheCursorBelowTheLastLine) {
    const COMPUTER computer;
    CONSOLE console(CONSOLE::PLAIN);
    (void)RofSetScreenRows(false);
    RofPrint("Port 0\n");
    console.Press(kEnter);
    ROF_CONTROL_LIST list;
    uint8_t selection = 0;
    RofRunMenu(&list, "[Menu]", kMenu, &selection, true);
    EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{1, 0}));
}

TEST_F(List, SurvivesAnyKeysInAnyLayout) {
    for (uint32_t seed = 0; seed < 64; ++seed) {
        // The bits of the seed choose the layout. Every ninth seed takes 450 items, more than an
        // 8-bit result can number, and the visible rows go from 0 to 30.
        Build(seed % 9 == 0 ? 450 : seed, seed % 7 * 5);
        (void)RofAddListItem(&list, Times(seed, "%n").c_str(), seed % 3 == 0, '%', nullptr);
        (void)RofSetListColors(&list, (seed & 1) != 0, true, 0, 0);
        list.Frame = (seed & 2) != 0;
        list.Panel = (seed & 4) != 0;
        list.Shadow = (seed & 8) != 0;
        list.Centered = (seed & 16) != 0;
        list.ItemHotKeys = true;
        // Goes up to 189, far beyond the 80 columns.
        list.Left = seed * 3;
        uint8_t result = 0;
        console.Survive(RandomKeys(seed, 40), kEsc, [&] {
            for (int i = 0; i < 4; ++i)
                (void)(seed < 56 ? RofRunList : RofRunMenuBar)(&list, &result);
        });
        // The result is either an item of the list or one of the special values from
        // ROF_LIST_REPAINT upwards.
        EXPECT_TRUE(result < list.Count || result >= ROF_LIST_REPAINT);
    }
}

}  // namespace
