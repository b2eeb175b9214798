// Every screen in every theme, with 25 and 50 rows: nothing is printed on a frame, and none keeps
// the cursor hidden.
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "rof/debug_options.h"
#include "rof/file_browser.h"
#include "rof/memory_editor.h"
#include "rof/message_box.h"
#include "rof/register_screens.h"
#include "rof/value_popups.h"
#include "testing/empty_adapter_fixture.h"
#include "windows/console_fixture.h"

namespace {

struct SCREENS {
    // Looks at the present screen, and again after `keys`, which do not end it.
    SCREENS& Look(const std::string& keys = "") {
        const auto look = [this] {
            EXPECT_EQ(Console.BrokenFrame(), (CONSOLE::PLACE{-1, -1})) << Console.Screen();
        };
        Console.Then(look).Press(keys).Then(look);
        return *this;
    }
    void Leave(const std::string& keys = kEsc) { Console.Press(keys); }

    CONSOLE Console;
};

void ShowLists(SCREENS& screens) {
    const std::string longest(79, 'x');
    const ROF_MENU_ITEM menu[] = {{'O', "Open", longest.c_str()}, {0, "End", ""}};
    ROF_CONTROL_LIST list;
    uint8_t result = 0;
    screens.Look().Leave();
    RofRunMenu(&list, "[Menu]", menu, &result, true);

    for (const uint8_t visible_rows : {0, 5, 19, 20, 21, 22, 46, 60}) {
        for (const bool panel : {false, true}) {
            SCOPED_TRACE(visible_rows);
            RofDrawDesktop();
            ASSERT_EQ(RofInitControlList(&list), VEK_SUCCESS);
            (void)RofSetListLayout(&list, visible_rows, 0);
            (void)RofSetListPanel(&list, panel, ROF_WHITE, ROF_CYAN);
            for (int i = 0; i < 70; ++i) {
                (void)RofAddListItem(&list, longest.c_str() + i, false, 0, nullptr);
            }
            for (int i = 0; i < 70; ++i) {
                screens.Console.Then([&screens, &list, i] {
                    const ROF_CONTROL& item = *RofGetControlNode(&list, i)->Control;
                    ASSERT_LT(item.Row, RofGetScreenRows());
                    EXPECT_EQ(screens.Console.Backgrounds(item.Row, item.Column, 1),
                              RofGetSelectionBackground() == ROF_BLACK ? "0" : "7");
                });
                if (i < 69) screens.Console.Press(kDown);
            }
            screens.Look(kPageUp).Leave();
            EXPECT_EQ(RofRunList(&list, &result), VEK_SUCCESS);
            (void)RofDestroyControlList(&list);
        }
    }
}

void ShowBrowser(SCREENS& screens) {
    const std::string folder = std::string(50, 'a') + "/" + std::string(30, 'b') + "/";
    for (int i = 0; i < 30; ++i) screens.Console.WriteFile(folder + std::string(70 + i, 'f'));
    for (const bool no_manual_entry : {false, true}) {
        screens.Console.Press(kEnter + kDown + kEnter).Then([&screens] {
            EXPECT_TRUE(screens.Console.Shows("aa\\" + std::string(30, 'b') + "\\"));
        });
        screens.Look(Times(30, kDown)).Leave();
        EXPECT_EQ(RofBrowseForFile(nullptr, ROF_FILTER_BY_PATTERN, ROF_ORDER_DIRECTORIES_FIRST,
                                   nullptr, true, true, no_manual_entry),
                  nullptr);
    }
}

void ShowBoxes(SCREENS& screens) {
    for (uint32_t kind = 0; kind <= ROF_BOX_KIND_ABORT_RETRY_CANCEL; ++kind) {
        RofDrawDesktop();
        screens.Look(kTab).Leave();
        RofMessageBox("Hi", kind, ROF_BOX_COLOR_ERROR);
    }
    RofDrawDesktop();
    screens.Look(kBackspace).Look(kTab).Leave();
    RofInputBox("Value", std::string(79, 'v').c_str(), ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);

    RofDrawDesktop();
    ROF_WINDOW window = {3, 3, 7, 30, true};
    RofWindowPrintf(&window, "%s", std::string(400, 'w').c_str());
    EXPECT_EQ(screens.Console.BrokenFrame(), (CONSOLE::PLACE{-1, -1}));
}

void ShowViewers(SCREENS& screens, VEK_ADAPTER_HANDLE adapter) {
    const uint32_t most = RofIs50LineScreen() ? 96 : 46;
    ROF_SCREEN_KEY key = {};
    memset(key.Label, 'k', 60);
    for (const uint32_t count : {3u, 20u, 41u, 42u, 44u, most}) {
        SCOPED_TRACE(count);
        std::vector<ROF_REGISTER_ENTRY> rows(count);
        screens.Look(kUp).Leave();
        EXPECT_EQ(RofShowRegisterTable(adapter, rows.data(), count, &key, "MAC"), VEK_SUCCESS);
        if (count > most - 4) continue;
        const std::vector<uint32_t> registers(count);
        screens.Look(kUp).Leave();
        EXPECT_EQ(RofShowPhyRegisters(adapter, registers.data(), count, "PHY"), VEK_SUCCESS);
    }
    uint64_t buffer[64] = {};
    screens.Look().Leave();
    EXPECT_EQ(RofEditMemoryBuffer64(buffer, 64, 0, 0, false, "", nullptr, nullptr), VEK_SUCCESS);
    for (const char* description : {"More", "Writes the buffer to the adapter"}) {
        key = {nullptr, ROF_EDIT_F4, 0, "[F4]", "", 0};
        strcpy(key.Description, description);
        screens.Look().Leave();
        EXPECT_EQ(RofEditMemoryBufferEx(buffer, 64, 0, &key, 0, false, "", 8, 0, nullptr),
                  VEK_SUCCESS);
    }
    RofDrawDesktop();
    screens.Look().Leave();
    bool to_file = true;
    RofDebugPrintOptions("a/long/path/to/some/log.txt", &to_file);
    for (const uint8_t width : {2, 8, 16}) {
        char text[] = "0123456789ABCDEF";
        text[width] = '\0';
        RofDrawDesktop();
        (void)RofSetCursorPos(RofGetScreenRows() - 1, 70);
        screens.Look().Leave();
        EXPECT_FALSE(RofEditHexBinaryValue(text, width));
    }
}

TEST(Frames, StayWholeOnEveryScreen) {
    for (const CONSOLE::MODE mode : {CONSOLE::ROWS_25, CONSOLE::ROWS_50}) {
        for (const uint32_t theme : {ROF_THEME_SHADOW, ROF_THEME_FLAT, ROF_THEME_CYAN}) {
            SCOPED_TRACE(theme);
            EMPTY_ADAPTER adapter;
            SCREENS screens{.Console = CONSOLE(mode)};
            (void)RofSetColorTheme(theme);
            ShowLists(screens);
            ShowBrowser(screens);
            ShowBoxes(screens);
            ShowViewers(screens, adapter.Handle);
            EXPECT_TRUE(screens.Console.CursorIsVisible());
        }
    }
}

}  // namespace
