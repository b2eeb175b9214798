#include "rof/controls.h"

#include <gtest/gtest.h>

#include <cstring>

#include "testing/computer_fixture.h"
#include "windows/console_fixture.h"

namespace {

std::string g_calls;

void Note(const ROF_CONTROL* control, const std::string& what) {
    g_calls += what + std::to_string(control->Value) + " ";
}

// Field 0 has field 1 below it, which has button 2 to its right; the groups form a ring.
struct Controls : testing::Test {
    COMPUTER computer;
    CONSOLE console;
    ROF_CONTROL form[3];

    void Build() {
        g_calls.clear();
        for (int i = 0; i < 3; ++i) {
            ROF_CONTROL& c = form[i];
            ASSERT_EQ(RofInitControl(&c, i < 2 ? ROF_CONTROL_DECIMAL : ROF_CONTROL_BUTTON, true),
                      0u);
            c.Row = c.Value = i;
            c.Width = 3;
            c.Group = &form[(i + 1) % 3];
            c.Accept = [](ROF_CONTROL* control) { Note(control, "accept"); };
            c.OnFunctionKey = [](ROF_CONTROL* control, ROF_EDIT_RESULT key) {
                Note(control, std::to_string(key) + "at");
            };
        }
        form[0].Down = &form[1];
        form[1].Right = &form[2];
        form[2].Left = &form[1];
        form[1].Escape = [](ROF_CONTROL* control) { Note(control, "escape"); };
    }
};

TEST_F(Controls, AFormEndsInTheHandlerOfItsKey) {
    const struct {
        std::string keys;
        const char* calls;
        void (*change)(ROF_CONTROL* form) = [](ROF_CONTROL*) {};
    } cases[] = {
        {kEnter + kTab + kTab + kRight + kEsc + kInsert + kEnter, "accept2 "},
        {kEsc + FunctionKey(5) + kUp + kDelete + kDown + kEsc, "escape1 "},
        {kDown + kRight + kLeft + FunctionKey(5), "11at1 "},
        {kDown + kRight + FunctionKey(5), "11at2 "},
        {kHome, "17at0 "},
        {kPageDown, "19at1 "},
        {kPageUp, "20at2 "},
        {kPageUp, "20at2 ", [](ROF_CONTROL* f) { f[2].Group = &f[2]; }},
        {kEnter, "accept0 ", [](ROF_CONTROL* f) { f[0].AcceptEnds = true; }},
        {kTab, "accept0 ", [](ROF_CONTROL* f) { f[0].Down = &f[0]; }},
        {kDown + kEnd, "run0 run0 ",
         [](ROF_CONTROL* f) {
             f[0].Leave = RofNoAction;
             f[0].BeforeRun = [](ROF_CONTROL* control) { Note(control, "run"); };
         }},
    };
    for (const auto& c : cases) {
        Build();
        c.change(form);
        console.Press(c.keys);
        RofRunControls(form);
        EXPECT_EQ(g_calls, c.calls);
    }
}

TEST_F(Controls, OnlyTheCurrentControlIsHighlighted) {
    Build();
    strcpy(form[2].Text, "b");
    const auto colors = [&] {
        return console.Backgrounds(0, 0, 4) + console.Backgrounds(1, 0, 4) +
               console.Backgrounds(2, 0, 4);
    };
    console.Press("1x2").Then([&] { EXPECT_EQ(colors(), "777111111111"); });
    console.Press(kEnter + kEnter).Then([&] { EXPECT_EQ(colors(), "111111117771"); });
    console.Press(kEnter);
    RofRunControls(form);
    EXPECT_EQ(colors(), "111111111111");
    EXPECT_EQ(console.Text(0, 0, 3), "12 ");
    EXPECT_TRUE(form[0].Modified);
    EXPECT_FALSE(form[1].Modified);
    EXPECT_EQ(RofInitControl(form, 12, true), VEK_INVALID_PARAMETER);
    EXPECT_STREQ(form[0].Text, "12");
}

TEST_F(Controls, ProgressAndBusyIndicatorStayWithinTheirWidth) {
    ROF_CONTROL bar;
    (void)RofInitControl(&bar, ROF_CONTROL_PROGRESS_BAR, true);
    bar.Value = 50;
    bar.Accept(&bar);
    EXPECT_EQ(console.Backgrounds(1, 0, 78), "1" + Times(38, "7") + Times(39, "1"));
    EXPECT_EQ(console.Find("50"), (CONSOLE::PLACE{1, 39}));
    bar.Value = 0xFFFF'FFFF;
    bar.FrameStyle = 9;
    bar.Accept(&bar);
    EXPECT_EQ(console.Backgrounds(2, 0, 78), "11" + Times(73, "7") + "110");
    EXPECT_EQ(console.Find("100"), (CONSOLE::PLACE{2, 39}));

    ROF_CONTROL spinner;
    (void)RofInitControl(&spinner, ROF_CONTROL_SPINNER, true);
    spinner.Row = 9;
    std::string seen;
    for (int i = 0; i < 5; ++i) {
        spinner.Accept(&spinner);
        seen += console.Text(9, 0, 1);
    }
    EXPECT_EQ(seen, "\\|/-\\");
    spinner.Width = 255;
    spinner.Value = 78;
    RofDrawSpinner(&spinner);
    EXPECT_EQ(console.Text(9), Times(79, ".") + " ");
    RofDrawSpinner(&spinner);
    EXPECT_EQ(console.Text(9), Times(80, " "));
}

}  // namespace
