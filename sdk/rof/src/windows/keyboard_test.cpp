#include "rof/keyboard.h"

#include <gtest/gtest.h>

#include <cstring>

#include "rof/console.h"
#include "rof/screen_events.h"
#include "testing/computer_fixture.h"
#include "windows/console_fixture.h"

namespace {

struct Keyboard : testing::Test {
    COMPUTER computer;
    CONSOLE console;

    std::vector<int> Get(int count) {
        std::vector<int> keys;
        for (ROF_KEY key; count-- > 0; keys.push_back(key.Ordinary * 256 + key.Code)) {
            EXPECT_EQ(RofGetKey(&key), VEK_SUCCESS);
        }
        return keys;
    }
};

TEST_F(Keyboard, PlaysBackWhatWasRecordedUpToF1) {
    console.MakeFolder("keys");
    ASSERT_EQ(RofStartKeyRecording("C:\\Keys\\a.txt"), VEK_SUCCESS);
    EXPECT_EQ(RofStartKeyPlayback("missing"), VEK_INVALID_PARAMETER);
    console.Press("a" + kUp + kEsc + "\xFF" + FunctionKey(1) + "b");
    EXPECT_EQ(Get(6), (std::vector{353, 72, 27, 511, 59, 354}));
    EXPECT_EQ(console.ReadFile("keys/a.txt"), "353\n72\n27\n511\n");

    ASSERT_EQ(RofStartKeyPlayback("keys/a.txt"), VEK_SUCCESS);
    console.Press("c");
    EXPECT_EQ(MillisecondsOf([&] {
                  EXPECT_EQ(Get(5), (std::vector{353, 72, 27, 511, 355}));
              }),
              800u);

    ASSERT_EQ(RofStartKeyPlayback("keys/a.txt"), VEK_SUCCESS);
    ROF_KEY key;
    EXPECT_EQ(RofPollKey(&key), VEK_SUCCESS);
    EXPECT_EQ(key.Code, 'a');
    console.Press(FunctionKey(1));
    EXPECT_EQ(RofPollKey(&key), VEK_SUCCESS);
    EXPECT_EQ(RofPollKey(&key), ROF_NO_KEYSTROKE);
}

TEST_F(Keyboard, ADamagedRecordEndsAtTheKeyboard) {
    const struct {
        std::string file;
        std::vector<int> keys;
    } cases[] = {
        {"", {378}},
        {"353\n0\n354", {353, 354, 378}},
        {"353\nx\n354\n", {353, 378}},
        {std::string("\0\xFF\n", 3), {378}},
    };
    for (const auto& c : cases) {
        console.WriteFile("k", c.file);
        ASSERT_EQ(RofStartKeyPlayback("k"), VEK_SUCCESS);
        console.Press("z");
        EXPECT_EQ(Get(c.keys.size()), c.keys) << c.file;
    }
}

TEST_F(Keyboard, HotKeysAreSwallowedAndTheFirstEntryFires) {
    int fired[2] = {};
    const auto count = [](void* counter) { ++*static_cast<int*>(counter); };
    (void)RofRegisterHotKey(ROF_KEY_HOME, nullptr, nullptr);
    (void)RofRegisterHotKey(ROF_KEY_UP, count, &fired[0]);
    console.Press(kHome + kUp + "H");  // the letter has the code of Up
    EXPECT_EQ(Get(1), std::vector{256 + 'H'});
    EXPECT_EQ(RofUnregisterHotKey(ROF_KEY_HOME), VEK_SUCCESS);
    (void)RofRegisterHotKey(ROF_KEY_UP, count, &fired[1]);
    console.Press(kUp + kHome);
    EXPECT_EQ(Get(1), std::vector<int>{ROF_KEY_HOME});
    EXPECT_EQ(fired[0], 1);
    EXPECT_EQ(fired[1], 1);

    ROF_KEY key;
    const auto wait = [](void* callers) { (void)RofGetKey(static_cast<ROF_KEY*>(callers)); };
    (void)RofRegisterHotKey(ROF_KEY_F1, wait, &key);
    console.Press(Times(2, FunctionKey(1) + "a") + "b");
    EXPECT_EQ(RofGetKey(&key), VEK_SUCCESS);
    EXPECT_EQ(key.Code, 'b');
    const auto end = [](void*) { RofSetPendingEvent(ROF_EVENT_EXIT); };
    (void)RofRegisterHotKey(ROF_KEY_F1, end, nullptr);
    console.Press(FunctionKey(1));
    EXPECT_EQ(RofPollKey(&key), VEK_SUCCESS);
    EXPECT_EQ(RofGetPendingEvent(), ROF_EVENT_EXIT);
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { throw "to the main loop"; }, nullptr);
    for (int i = 0; i < 2; ++i) {
        console.Press(FunctionKey(1));
        EXPECT_THROW((void)RofGetKey(&key), const char*);
    }
    (void)RofUnregisterHotKey(ROF_KEY_F1);

    for (char code = 1; code <= 23; ++code) EXPECT_EQ(RofRegisterHotKey(code, count, fired), 0u);
    EXPECT_EQ(RofRegisterHotKey(24, count, fired), ROF_OUT_OF_RANGE);
    for (int code = 1; code < 128; ++code) {
        while (RofUnregisterHotKey(code) == VEK_SUCCESS) continue;
    }
}

TEST_F(Keyboard, EditsALine) {
    const struct {
        const char* what;
        const char* before;
        int32_t character_class;
        uint32_t options;
        bool arrows_stay;
        std::string keys;
        const char* after;
        const char* shown;
        uint32_t result;
    } cases[] = {
        {"digits, up to the width", "", 0, 0, false, "1a.23456\r", "1234", "1234 ", 0},
        {"a dot", "", 1, 0, false, "1a.2\t", "1.2", "1.2  ", 1},
        {"overwrites", "abc", 2, 0, false, "gF" + kEsc, "Fbc", "Fbc  ", 2},
        {"no Backspace", "abc", 3, 1, false, "\b" + kLeft, "abc", "abc  ", 6},
        {"bits", "", 4, 0, false, "012" + kRight, "01", "01   ", 5},
        {"from the end", "abc", 5, 1, false, "\b" + FunctionKey(10), "ab", "ab   ", 16},
        {"no step over the end", "abc", 5, 1, true, "\b" + kRight + "%" + kPageUp, "ab%", "ab%  ",
         20},
        {"a gap is filled", "abcd", 5, 1, true, kLeft + kLeft + "\bX" + kHome, "aXcd", "aXcd ", 17},
        {"no step over a gap", "abcd", 5, 1, true, kLeft + kLeft + "\b" + kRight + "X\r", "aXcd",
         "aXcd ", 0},
        {"a gap ends the text", "abcd", 5, 1, true, kLeft + "\b" + kDelete, "ab", "ab   ", 21},
        {"not in front", "a", 5, 0, true, kLeft + "\bHP" + kDown, "HP", "HP   ", 4},
        {"a hot key prints elsewhere", "a", 5, 1, true, FunctionKey(1) + "bc\r", "abc", "abc  ", 0},
    };
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { (void)RofPrintAt(20, 0, "Help"); }, nullptr);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        char text[5];
        strcpy(text, c.before);
        (void)RofPrintAt(3, 10, "%-5s", text);
        (void)RofSetCursorPos(3, 10);
        RofShowCursor(false);
        console.Then([&] { EXPECT_TRUE(console.CursorIsVisible()); }).Press(c.keys);
        EXPECT_EQ(RofEditLine(text, 4, c.character_class, c.options, c.arrows_stay), c.result);
        EXPECT_STREQ(text, c.after);
        EXPECT_EQ(console.Text(3, 10, 5), c.shown);
        EXPECT_FALSE(console.CursorIsVisible());
    }
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST_F(Keyboard, EditsWhatPlainModeHasPrinted) {
    ASSERT_EQ(RofInitConsole(false, false), VEK_SUCCESS);
    (void)RofSetScreenRows(false);
    char text[] = "abc";
    (void)RofPrintAt(5, 0, "%s", text);
    console.Then([&] { EXPECT_EQ(console.Cursor(), (CONSOLE::PLACE{5, 3})); }).Press("\bd\r");
    EXPECT_EQ(CONSOLE::PrintedBy([&] {
                  (void)RofEditLine(text, 3, ROF_CLASS_ANY, ROF_EDIT_OPTION_AT_END, false);
              }),
              "\b \bd");
    EXPECT_STREQ(text, "abd");
}

}  // namespace
