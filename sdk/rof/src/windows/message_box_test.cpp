#include "rof/message_box.h"

#include <gtest/gtest.h>

#include "rof/keyboard.h"
#include "rof/screen_style.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "windows/console_fixture.h"

namespace {

struct Box : testing::Test {
    Box() {
        console.Scribble();
        (void)RofSetCursorPos(3, 4);
        beneath = console.Snapshot();
    }
    ~Box() override {
        EXPECT_EQ(console.Snapshot(), beneath);
        EXPECT_EQ(MachineAllocations(), allocations);
    }

    COMPUTER computer;
    CONSOLE console;
    std::string beneath;
    uint32_t allocations = MachineAllocations();
};

TEST_F(Box, IsSizedToItsText) {
    console.Then([&] {
        EXPECT_EQ(console.Text(8, 32, 15), "\xC9" + Times(13, "\xCD") + "\xBB");
        EXPECT_EQ(console.Text(10, 32, 15), "\xBA 5%s         \xBA");
        EXPECT_EQ(console.Backgrounds(10, 32, 15), "1" + Times(13, "4") + "1");
        EXPECT_EQ(console.Text(12, 32, 15), "\xBA     OK      \xBA");
        EXPECT_EQ(console.Backgrounds(12, 32, 15), "147777777777441");
        EXPECT_EQ(console.Find("\xBC"), (CONSOLE::PLACE{14, 46}));
    });
    console.Press(kEnter);
    RofShowError("%d%%s", 5);
    EXPECT_EQ(RofGetBackground(), ROF_BLUE);
    EXPECT_EQ(RofMessageBox(nullptr, 0, 0), ROF_BOX_NO_TEXT);
}

TEST_F(Box, AnswersWithItsButtonAndNeverWithAnOldAnswer) {
    const struct {
        uint32_t kind;
        std::string keys;
        uint32_t result;
    } cases[] = {
        {0, kRight + kEnter, 0},
        {1, kTab + kEnter, 11},
        {2, kEnter, 7},
        {2, FunctionKey(3), 11},
        {3, kRight + kTab + kRight + kLeft + kEnter, 8},
        {3, kPageDown, 11},
        {4, kEnter, 9},
        {5, kRight + kEnter, 10},
        {5, kRight + kEsc, 11},
        {99, kEnter, 0},
    };
    for (const auto& c : cases) {
        console.Press(c.keys);
        EXPECT_EQ(RofMessageBox("Sure?", c.kind, 0), c.result) << c.kind;
        EXPECT_EQ(RofGetBoxResult(), c.result);  // as after an input box, whose text may be empty
    }
}

TEST_F(Box, InputContinuesBehindTheInitialText) {
    console.Then([&] {
        EXPECT_EQ(console.Text(12, 5, 3), "1F ");
        EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{12, 7}));
        EXPECT_EQ(console.Find("    OK      CANCEL  "), (CONSOLE::PLACE{14, 29}));
    });
    console.Press("x" + kTab).Then([&] {
        EXPECT_EQ(console.Backgrounds(12, 4, 70), "1" + Times(68, "7") + "1");
    });
    console.Press(kRight + kUp + "y" + kDown + kEnter);
    const char* answer = RofInputBox("Value", "1F", ROF_INPUT_TEXT, 0);
    EXPECT_STREQ(answer, "1Fxy");
    console.Press("a7" + kEnter + kEnter);
    EXPECT_STREQ(RofInputBox("Value", answer, ROF_INPUT_DIGITS, 0), "1Fxy7");
    console.Press(kEnter + kRight + kEnter);
    EXPECT_STREQ(RofInputBox("Value", "1F", ROF_INPUT_TEXT, 0), "");

    const std::string longer = std::string(70, 'a') + "bcdefgh";
    console.Press(kBackspace).Then([&] {
        EXPECT_EQ(console.Text(12, 4, 70), " " + longer.substr(9) + " ");
        EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{12, 73}));
    });
    console.Press("x" + kEnter + kEnter);
    EXPECT_EQ(RofInputBox("Value", (longer + "!").c_str(), ROF_INPUT_TEXT, 0), longer);
}

TEST_F(Box, ANoticeStaysUntilItIsHidden) {
    EXPECT_EQ(RofShowNotice("Wait", 0, 0, ROF_STYLE_COLOR, ROF_RED), VEK_SUCCESS);
    EXPECT_EQ(console.Text(9, 38, 8), "\xBA Wait \xBA");
    EXPECT_EQ(console.Backgrounds(9, 38, 8), "14444441");
    RofHideNotice();
    EXPECT_EQ(RofGetBackground(), ROF_BLUE);
}

TEST_F(Box, OpensOverAnotherBoxOrANotice) {
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { RofShowMessage("Help"); }, nullptr);
    console.Press("ab" + FunctionKey(1)).Then([&] { EXPECT_TRUE(console.Shows("Help")); });
    console.Press(FunctionKey(1));  // closes its own page
    console.Then([&] { EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{12, 7})); });
    console.Press("cd" + kEnter + kEnter);
    EXPECT_STREQ(RofInputBox("Value", nullptr, ROF_INPUT_TEXT, 0), "abcd");

    console.Press(FunctionKey(1) + kEnter + kEnd);
    EXPECT_EQ(RofMessageBox("Sure?", ROF_BOX_KIND_YES_NO, 0), ROF_BOX_CANCEL);

    EXPECT_EQ(RofShowNotice("Wait", 0, 0, ROF_STYLE_COLOR, ROF_STYLE_COLOR), VEK_SUCCESS);
    console.Press(kEnter);
    RofShowError("Failed");
    EXPECT_TRUE(console.Shows("Wait"));
    RofHideNotice();
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST_F(Box, GivesBackAScreenThatHasGrownMeanwhile) {
    (void)RofSetScreenRows(true);
    (void)RofRefreshScreen();
    const std::string longer = console.Snapshot();
    (void)RofSetScreenRows(false);
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { (void)RofSetScreenRows(true); }, nullptr);
    console.Press(FunctionKey(1) + kEnter);
    RofShowMessage("Done");
    EXPECT_EQ(console.Snapshot(), longer);
    (void)RofSetScreenRows(false);
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST_F(Box, TriesOneErrorBoxWithoutMemory) {
    MachineFail(MACHINE_ALLOCATION, 1);
    console.Then([&] { EXPECT_TRUE(console.Shows("Memory allocation for GUI object failed!")); });
    console.Press(kEnter);
    EXPECT_EQ(RofMessageBox("Sure?", ROF_BOX_KIND_YES_NO, 0), ROF_BOX_CANCEL);
    MachineFailService("HeapAlloc");
    EXPECT_EQ(RofMessageBox("Sure?", ROF_BOX_KIND_OK_CANCEL, 0), ROF_BOX_CANCEL);
}

TEST_F(Box, NeverAcceptsAnInputUnaskedWithoutMemory) {
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        std::string answer;
        step.Arm();
        console.Survive("2" + kEnter + kEnter, kEsc,
                        [&] { answer = RofInputBox("Value", "1", ROF_INPUT_TEXT, 0); });
        EXPECT_TRUE(answer == "12" || (step.Disarm() && answer.empty())) << answer;
    });
}

TEST_F(Box, SurvivesAnyKeysAndTexts) {
    for (uint32_t seed = 0; seed < 28; ++seed) {
        (void)RofSetShadow(RofGetScreenStyle(), seed % 3 == 0);
        (void)RofSetPanel(RofGetScreenStyle(), seed % 5 < 2, 2, 3);
        const std::string text = Times(seed * seed, seed % 2 == 0 ? "%s%n" : "a %n\n");
        console.Survive(RandomKeys(seed, 60), kEsc, [&] {
            RofMessageBox(text.c_str(), seed % 14, seed % 4);
            RofInputBox(text.c_str(), text.c_str(), seed % 3, 0);
            (void)RofShowNotice(text.c_str(), seed, seed * 9, ROF_STYLE_COLOR, ROF_STYLE_COLOR);
            RofHideNotice();
        });
    }
}

TEST(PlainBox, LeavesAScreenWithRowsAsItWas) {
    for (const bool fifty_rows : {false, true}) {
        SCOPED_TRACE(fifty_rows);
        const COMPUTER computer;
        CONSOLE console(CONSOLE::PLAIN);
        (void)RofSetScreenRows(fifty_rows);
        (void)RofPrintAt(RofGetScreenRows() - 1, 0, "%s", std::string(79, 'x').c_str());
        (void)RofPrintAt(24, 79, "x");
        for (int i = 0; i < 5; ++i) RofPrint("\n");  // with 25 rows the cursor is below them
        const std::string before = console.Snapshot();
        console.Then([&] { EXPECT_EQ(console.Cursor().Column, console.Find("1F").Column + 2); });
        console.Press(kEnter + kEnter);
        (void)CONSOLE::PrintedBy([] { RofInputBox("Value", "1F", ROF_INPUT_TEXT, 0); });
        EXPECT_EQ(console.Snapshot(), before);

        ROF_SCREEN_CELL screen[ROF_SCREEN_CELLS];
        const std::string text = console.Screen();
        (void)RofSaveScreen(screen);
        RofClearScreen();
        (void)RofRestoreScreen(screen);
        EXPECT_EQ(console.Screen(), text);
    }
}

TEST(PlainBox, PrintsItsTextAndCancels) {
    const COMPUTER computer;
    CONSOLE console(CONSOLE::PLAIN);
    uint32_t result = 0;
    EXPECT_EQ(CONSOLE::PrintedBy([&] { result = RofMessageBox("5%s?", 2, 0); }), "5%s?\n");
    EXPECT_EQ(result, ROF_BOX_CANCEL);
    EXPECT_EQ(RofGetBoxResult(), ROF_BOX_CANCEL);
    EXPECT_EQ(CONSOLE::PrintedBy([] { (void)RofShowNotice("Wait", 0, 0, 255, 255); }), "Wait\n");
}

}  // namespace
