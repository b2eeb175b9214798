/*
 * Checks drawing and wrapping by reading characters and colours back from the console fixture. The
 * window tests set the style first and then compare single cells, so their expected strings follow
 * from the rectangle and the colour numbers. The wrapping test needs no console and runs a table
 * of cases.
 */
#include "rof/window.h"

#include <gtest/gtest.h>

#include "testing/computer_fixture.h"
#include "windows/console_fixture.h"

namespace {

// The computer is declared first, so it exists before the console and outlasts it.
struct Window : testing::Test {
    COMPUTER computer;
    CONSOLE console;
};

TEST_F(Window, HasFrameTitlePanelAndShadow) {
    (void)RofSetShadow(RofGetScreenStyle(), true);
    (void)RofSetFrame(RofGetScreenStyle(), true, 2, 3);
    (void)RofSetPanel(RofGetScreenStyle(), true, 4, 5);
    (void)RofSetBackground(9);
    RofClearScreen();
    // The shadow takes row 11 and column 19, so the frame ends at row 10 and column 18. The title
    // "%s" must appear as it stands.
    const ROF_WINDOW window = {5, 10, 11, 19, true, false, 0, false, "%s"};
    EXPECT_EQ(RofDrawWindow(&window), VEK_SUCCESS);
    EXPECT_EQ(RofGetBackground(), 9);
    EXPECT_EQ(console.Text(5, 9, 11), " \xC9\xCD\xCD%s\xCD\xCD\xCD\xBB ");
    EXPECT_EQ(console.Text(6, 9, 11), " \xBA       \xBA ");
    EXPECT_EQ(console.Text(10, 9, 11), " \xC8" + Times(7, "\xCD") + "\xBC ");
    EXPECT_EQ(console.Foregrounds(5, 9, 11), "f222222222f");
    // One digit per cell from column 9, one string per row from row 5: 9 is untouched, 3 frame, 1
    // body, 5 panel and 0 shadow.
    const char* backgrounds[] = {"933333333399", "931111111309", "931555551309", "931555551309",
                                 "931111111309", "933333333309", "990000000009", "999999999999"};
    for (int i = 0; i < 8; ++i) EXPECT_EQ(console.Backgrounds(5 + i, 9, 12), backgrounds[i]) << i;
}

TEST_F(Window, KeepsToItsRectangleAndToTheScreen) {
    const std::string empty = console.Snapshot();
    // Each rectangle breaks one limit: too narrow, too low in height, below row 25, beyond column
    // 80.
    for (const ROF_WINDOW& bad : {ROF_WINDOW{0, 5, 9, 6, true}, ROF_WINDOW{3, 0, 4, 9, true},
                                  ROF_WINDOW{0, 0, 26, 9, true}, ROF_WINDOW{0, 0, 9, 81, true}}) {
        EXPECT_EQ(RofDrawWindow(&bad), ROF_OUT_OF_RANGE);
    }
    const std::string title(200, 't');
    ROF_WINDOW window = {0, 0, 25, 80, true, false, 0, false, title.c_str()};
    // The work line cannot be allocated; the screen must stay empty.
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(RofDrawWindow(&window), 3u);
    EXPECT_EQ(console.Snapshot(), empty);
    EXPECT_EQ(RofDrawWindow(&window), VEK_SUCCESS);
    // The title is cut to 79 characters and starts at column 0, over the left corner. The right
    // corner falls on column 80, off the screen.
    EXPECT_EQ(console.Text(0), std::string(79, 't') + "\xCD");
    EXPECT_EQ(console.Text(24), "\xBA" + std::string(79, ' '));

    window = {2, 2, 5, 9, true};
    RofWindowPrintf(&window, "%s", "50%d of it and more");
    // The inside is 6 columns by 2 rows, so the rest of the text is dropped. "%d" comes from an
    // argument and is not formatted again.
    EXPECT_EQ(console.Text(3, 3, 6) + console.Text(4, 3, 6), "50%d  of it ");
    EXPECT_FALSE(console.Shows("and"));
    window = {22, 2, 30, 9, true};  // too low to be drawn, but its first lines are on the screen
    RofWindowPrintf(&window, "low");
    EXPECT_EQ(console.Text(23, 2, 5), " low ");
}

TEST_F(Window, TheDesktopHasTheScreenFrameOrIsTheProgramsOwn) {
    EXPECT_EQ(RofGetBottomRow(), 24);
    (void)RofSetShadow(RofGetScreenStyle(), true);
    (void)RofSetScreenFrame(RofGetScreenStyle(), true, 2, 4);
    (void)RofPaintBackground();
    EXPECT_EQ(RofGetBottomRow(), 23);
    EXPECT_EQ(console.Text(24, 78), "\xCD\xBC");
    // Column 78 has the body's background and column 79 the frame's: the whole screen gets no
    // shadow although it is switched on.
    EXPECT_EQ(console.Backgrounds(23, 78), "14");

    char mark[] = "own";
    (void)RofSetBackgroundPainter(
        [](void* text) { (void)RofPrintAt(1, 1, "%s", static_cast<char*>(text)); }, mark);
    (void)RofPaintBackground();
    EXPECT_TRUE(console.Shows("own"));
}

TEST(WrapText, BreaksAtSpacesAndLineFeeds) {
    // At most three lines are asked for, so "abcd" at width 1 loses its last letter.
    const struct {
        const char* text;
        uint16_t width;
        std::vector<std::string> lines;
    } cases[] = {
        {"abcdefgh", 5, {"abcde", "fgh"}},
        {"ab cd   ef gh", 5, {"ab cd", "ef gh"}},
        {"\r\none\n\ntwo\r\n", 9, {"one", "", "two\r"}},
        {"abcde\nf", 5, {"abcde", "f"}},
        {"a\n\n\n\n\nb", 5, {"a", "", ""}},
        {"abcd", 1, {"a", "b", "c"}},
        {"abc", 0, {}},
    };
    for (const auto& c : cases) {
        // Exactly width + 1 bytes each, the least that RofWrapText may be given.
        std::vector<std::vector<char>> buffers(3, std::vector<char>(c.width + 1));
        char* lines[] = {buffers[0].data(), buffers[1].data(), buffers[2].data()};
        // Preset to 99 to show that both outputs are reset, also at width 0.
        uint8_t count = 99;
        uint8_t longest = 99;
        RofWrapText(c.text, lines, &count, &longest, 3, c.width);
        EXPECT_EQ(std::vector<std::string>(lines, lines + count), c.lines) << c.text;
        size_t expected = 0;
        for (const std::string& line : c.lines) expected = std::max(expected, line.size());
        EXPECT_EQ(longest, expected) << c.text;
    }
}

}  // namespace
