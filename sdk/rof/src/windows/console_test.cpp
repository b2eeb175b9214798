/*
 * Runs the console layer on a simulated machine and compares what callers get back with the modes,
 * cells, colors and cursor that the machine then holds. A COMPUTER comes first in each test, and
 * where a CONSOLE follows, it picks the plain, the default or the 50-row mode. A call that waits
 * for a key blocks, so its keys and the checks of the open screen are queued with Press and Then
 * before it. Statuses are compared as well, since refused input must leave the screen and the
 * colors as they were.
 */
#include "machine/system/console.h"

#include <gtest/gtest.h>
#include <windows.h>

#include <csignal>

#include "rof/message_box.h"
#include "rof/window.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"
#include "windows/console_fixture.h"

namespace {

TEST(Console, IsTakenAndGivenBackAsFound) {
    const COMPUTER computer;
    MACHINE_CONSOLE& real = MachineConsole();
    // An odd attribute and a character below the 25th row mark the console as found: taking it
    // must replace both, and giving it back must bring the attribute 0x52 again.
    real.Attribute = 0x52;
    real.Cells[40][3].Character = 'x';
    ASSERT_EQ(RofInitWindowConsole(true), VEK_SUCCESS);
    // The second call meets modes that the first has already changed. Restoring must still lead to
    // 7 and 3, so the first saved state has to survive.
    ASSERT_EQ(RofInitWindowConsole(false), VEK_SUCCESS);
    EXPECT_EQ(real.InputMode, 1u);
    EXPECT_EQ(real.OutputMode, MACHINE_CONSOLE_PROCESSES);
    EXPECT_EQ(real.BufferColumns, ROF_SCREEN_COLUMNS);
    EXPECT_EQ(real.WindowColumns, ROF_SCREEN_COLUMNS);
    EXPECT_EQ(real.Cells[24][79].Attribute, 0x1F);
    EXPECT_EQ(real.Cells[40][3].Character, ' ');
    EXPECT_FALSE(RofIs50LineScreen());

    // SIGINT stands here twice because the C runtime drops a handler once it has been called; the
    // second one arrives only if the handler was installed again.
    for (const int number : {SIGINT, SIGINT, SIGABRT, SIGBREAK}) {
        EXPECT_FALSE(RofWasInterrupted());
        EXPECT_TRUE(MachineRaiseSignal(number));
        EXPECT_TRUE(RofWasInterrupted());
        RofClearInterrupted();
    }

    RofShowCursor(false);
    EXPECT_EQ(RofRestoreConsole(true), VEK_SUCCESS);
    EXPECT_EQ(real.InputMode, 7u);
    EXPECT_EQ(real.OutputMode, 3u);
    EXPECT_EQ(real.Cells[24][79].Attribute, 0x52);
    EXPECT_TRUE(real.CursorVisible);
    EXPECT_FALSE(MachineRaiseSignal(SIGINT));

    MachineFailService("GetStdHandle", 2);
    EXPECT_STREQ(VekGetStatusText(RofInitWindowConsole(false)),
                 "ROF library initialization failed");
}

TEST(Console, PlainModeHasNoRowsAndTheColorsOfTheUser) {
    const COMPUTER computer;
    ASSERT_EQ(RofInitWindowConsole(false), VEK_SUCCESS);
    // Hidden here so that the change to plain mode has a cursor to bring back.
    RofShowCursor(false);
    ASSERT_EQ(RofInitConsole(false, false), VEK_SUCCESS);
    EXPECT_TRUE(MachineConsole().CursorVisible);
    CONSOLE console(CONSOLE::PLAIN);
    EXPECT_EQ(RofSetCursorPos(0, 0), ROF_OUT_OF_RANGE);
    EXPECT_EQ(MachineConsole().OutputMode, 3u);
    EXPECT_EQ(RofGetWindowForeground(), 7);
    // The user's attribute 7 is foreground 7 on background 0; the selection turns it round, hence
    // 7 as background here and 0 as foreground of the hot key.
    EXPECT_EQ(RofGetSelectionBackground(), 7);
    EXPECT_EQ(RofGetHotKeyForeground(), 0);
    RofPrint("ab");
    (void)RofPaintBackground();
    EXPECT_EQ(MachineSystem().ScreenClears, 1u);
    uint8_t row = 0, column = 0;
    EXPECT_EQ(RofGetCursorPos(&row, &column), VEK_SUCCESS);
    EXPECT_EQ(column, 0);
    (void)RofSetForeground(ROF_RED);
    (void)RofRestoreConsole(false);
    EXPECT_EQ(MachineConsole().Attribute, 7);
}

TEST(Console, PlainModePrintsWholeLinesAlsoToAFile) {
    const COMPUTER computer;
    CONSOLE console(CONSOLE::PLAIN);
    const std::string line(49, 'x');
    for (int i = 0; i < 2; ++i) EXPECT_EQ(RofPrint("%s\n", line.c_str()), 0);
    EXPECT_EQ(console.Text(1, 0, 50), line + " ");
    EXPECT_EQ(RofPrint("Port"), 4);
    EXPECT_EQ(RofPrint(" %d", 0), 6);
    // Six columns are taken, so 74 of the 80 characters fill row 2 and six go to row 3. The
    // newline then leads to row 4, where "end" is found.
    EXPECT_EQ(RofPrint("%s\n", std::string(80, 'x').c_str()), 0);
    EXPECT_EQ(RofPrint("end"), 3);
    EXPECT_EQ(console.Text(2, 0, 8), "Port 0xx");
    EXPECT_EQ(console.Text(4, 0, 4), "end ");
    console.Then([&] { EXPECT_TRUE(console.Shows("endPress a key")); }).Press("x");
    RofStatusPrompt("Press a key");
    // For a file these two fail.
    const char* const of_consoles[] = {"WriteConsoleA", "GetConsoleScreenBufferInfo"};
    for (const char* service : of_consoles) MachineFailService(service);
    EXPECT_EQ(CONSOLE::PrintedBy([] {
                  EXPECT_EQ(RofPrint("\nPort"), 4);
                  // RofPrint answers the column it has reached, even when the console cannot be
                  // asked: 4 after "Port", 6 after " 0".
                  EXPECT_EQ(RofPrint(" %d", 0), 6);
                  EXPECT_EQ(RofSetScreenRows(true), VEK_SUCCESS);
                  RofShowMessage(" is up");
              }),
              "\nPort 0 is up\n");
    for (const char* service : of_consoles) MachineFailService(service, 0);
    EXPECT_EQ(RofSetScreenRows(true), VEK_SUCCESS);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(RofPrint("%s\n", line.c_str()), 0);
    EXPECT_EQ(console.Text(6, 0, 50), line + " ");
}

TEST(Console, PaintsTheRowsThatComeIntoSight) {
    const COMPUTER computer;
    CONSOLE console;
    EXPECT_EQ(RofSetScreenRows(true), VEK_SUCCESS);
    EXPECT_EQ(console.Backgrounds(49), std::string(80, '1'));
}

TEST(Console, PrintsLiterallyUpToTheEdgeAndNeverScrolls) {
    const COMPUTER computer;
    CONSOLE console(CONSOLE::ROWS_50);
    EXPECT_EQ(RofPrintCentered(0, "%s", "100%s %n %"), VEK_SUCCESS);
    EXPECT_EQ(RofSetForeground(16), VEK_INVALID_PARAMETER);
    EXPECT_EQ(RofSetBackground(ROF_RED), VEK_SUCCESS);
    EXPECT_EQ(RofSetCursorPos(49, 75), VEK_SUCCESS);
    // From column 75 five of the ten digits fit. The answer 80 is the column behind the edge, and
    // the next text finds no room there.
    EXPECT_EQ(RofPrint("0123456789"), 80);
    EXPECT_EQ(RofPrint("more"), 80);
    EXPECT_EQ(RofPrintAt(50, 0, "off"), ROF_OUT_OF_RANGE);
    EXPECT_EQ(console.Text(49, 74), " 01234");
    EXPECT_EQ(console.Backgrounds(49, 74), "144444");
    EXPECT_EQ(console.Foregrounds(49, 74), "ffffff");
    EXPECT_EQ(console.Find("100%s %n %"), (CONSOLE::PLACE{0, 35}));
    (void)RofPrintCentered(2, "%s", std::string(2000, 'x').c_str());
    EXPECT_EQ(console.Text(2), std::string(79, 'x') + " ");

    (void)RofSetCursorPos(3, 4);
    console.Then([&] { EXPECT_EQ(console.Text(48, 0, 6), " 5%d  "); }).Press("x");
    RofStatusPrompt("%d%%d", 5);
    EXPECT_EQ(console.Text(48), std::string(80, ' '));
    RofStatusPrint("abcd");
    // Clearing blanks as many cells as the formatted text is long: "12" has two characters, so
    // "ab" goes and "cd" stays.
    RofStatusClear("%d", 12);
    EXPECT_EQ(console.Text(48, 0, 6), "   cd ");
    EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{3, 4}));
}

TEST(ScreenStyle, SettersTakeWhatIsAColor) {
    const COMPUTER computer;
    CONSOLE console;
    EXPECT_EQ(RofGetPanelForeground(), ROF_WHITE);
    ROF_SCREEN_STYLE* style = nullptr;
    ASSERT_EQ(RofCreateScreenStyle(&style), VEK_SUCCESS);
    EXPECT_EQ(RofSetWindowColors(style, 2, 5), VEK_SUCCESS);
    EXPECT_EQ(RofSetWindowColors(style, 3, 16), VEK_INVALID_PARAMETER);
    (void)RofSetSelectionColors(style, 9, 16);
    (void)RofSetHotKeyColors(style, ROF_STYLE_COLOR, 16);
    (void)RofSelectScreenStyle(style);
    // The refused pair 3 and 16 has left 2 and 5 in force. The selection colors are judged one by
    // one: 9 is taken and 16 is not.
    EXPECT_EQ((std::vector{RofGetForeground(), RofGetPanelBackground(), RofGetHotKeyBackground(),
                           RofGetHotKeyForeground(), RofGetSelectionForeground()}),
              (std::vector{2, 5, 9, 14, 0}));
    EXPECT_EQ(RofSetColorTheme(ROF_THEME_CYAN), VEK_SUCCESS);
    EXPECT_EQ((std::vector<int>{style->Shadow, style->FrameBackground, style->SelectionForeground}),
              (std::vector{1, 3, 15}));
    (void)RofDestroyScreenStyle(style);
    EXPECT_EQ(RofGetWindowBackground(), ROF_BLUE);
}

}  // namespace
