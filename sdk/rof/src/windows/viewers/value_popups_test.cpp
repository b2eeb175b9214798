#include "rof/value_popups.h"

#include <cstring>

#include "rof/console.h"
#include "rof/keyboard.h"
#include "rof/screen_events.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

TEST(ValuePopups, GiveWhatWasEnteredAndTheScreenBack) {
    const std::string third_nibble = kDown + kRight + kRight + kEnter;
    std::string other_keys = kHome + kEnd + kPageUp + kPageDown + kInsert + kDelete;
    for (int key = 1; key <= 10; ++key) other_keys += FunctionKey(key);
    struct {
        const char* what;
        bool (*popup)(char*, uint8_t);
        const char* text;
        std::string keys;
        const char* result;  // null: not saved
    } const cases[] = {
        {"upper case", RofPromptHexValue, "1234", "ag" + kEnter, "A234"},
        {"Esc", RofHexPopup, "1234", "a" + kEsc, nullptr},
        {"sent back", RofHexPopup, "x234", kEnter + "5" + kEnter, "5234"},
        {"Esc, whatever the text", RofHexPopup, "x234", kEnter + kEsc, nullptr},
        {"Esc in the binary popup, whatever the text", RofEditHexBinary, "123 ", kEsc, nullptr},
        {"other keys leave the popup open", RofHexPopup, "00000000",
         "12" + other_keys + "34" + kEnter, "12340000"},
        {"other keys on field, nibble and bits", RofEditHexBinary, "1234",
         "a" + other_keys + third_nibble + "11" + other_keys + "00" + kEnter + other_keys + kRight +
             kEnter + "1" + kEnter + kUp + kTab,
         "A2CC"},
        {"wide", RofEditHexBinary, "000000001", kDown + "f" + kEnter, "F00000001"},
        {"Esc on a nibble", RofEditHexBinary, "1234", "a" + kDown + kEsc, nullptr},
        {"focus stays on the nibble", RofEditHexBinary, "1234",
         third_nibble + "1111" + kEnter + Edit("0") + kUp + kEnter, "1274"},
        {"nibbles wrap", RofEditHexBinary, "1234", kDown + kLeft + Edit("1") + kUp + kEnter,
         "123C"},
        {"Esc in the nibble editor", RofEditHexBinary, "1234",
         "ffff" + third_nibble + "0" + kEsc + kUp + kEnter, "FFFF"},
        {"Esc in the nibble editor saves nothing", RofEditHexBinary, "1234",
         kDown + Edit("1111") + kRight + kEnter + kEsc + kEsc, nullptr},
        {"short text", RofEditHexBinary, "1234", "12" + kBackspace + kEnter, "1"},
        {"short text is padded for a nibble", RofEditHexBinary, "1234",
         "12" + kBackspace + kDown + Edit("1010") + kUp + kEnter, "A001"},
        {"no Backspace", RofEditHexBinaryOvertypeValue, "1234", "9" + kBackspace + kEnter, "9234"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        COMPUTER computer;
        CONSOLE console;
        console.Scribble();
        ASSERT_EQ(RofSetCursorPos(3, 10), VEK_SUCCESS);
        const std::string before = console.Snapshot();
        char text[ROF_TEXT_SIZE];
        strcpy(text, c.text);
        RofSetPendingEvent(ROF_EVENT_ESC);  // as the memory editor leaves it
        console.Press(c.keys);
        EXPECT_EQ(c.popup(text, strlen(text)), c.result != nullptr);
        EXPECT_STREQ(text, c.result ? c.result : c.text);
        EXPECT_EQ(RofGetPendingEvent(), ROF_EVENT_NONE);
        EXPECT_EQ(console.Snapshot(), before);
    }
}

TEST(ValuePopups, OpenOverEachOther) {
    using POPUP = bool (*)(char*, uint8_t);
    for (POPUP popup : {RofHexPopup, RofEditHexBinary}) {
        const COMPUTER computer;
        CONSOLE console;
        console.Scribble();
        const std::string before = console.Snapshot();
        const auto open_another = [](void* same) {
            char text[ROF_TEXT_SIZE] = "00";
            EXPECT_TRUE((*static_cast<POPUP*>(same))(text, 2));
            EXPECT_STREQ(text, "F0");
            RofSetPendingEvent(ROF_EVENT_ESC);  // with which most other screens end
        };
        (void)RofRegisterHotKey(ROF_KEY_F1, open_another, &popup);
        console.Press("1" + FunctionKey(1) + "f" + kEnter + "2" + kEnter);
        char text[ROF_TEXT_SIZE] = "0000";
        EXPECT_TRUE(popup(text, 4));
        EXPECT_STREQ(text, "1200");
        EXPECT_EQ(console.Snapshot(), before);
        (void)RofUnregisterHotKey(ROF_KEY_F1);
    }
}

TEST(ValuePopups, TheBinaryPopupStaysOnTheScreen) {
    struct {
        const char* text;
        uint8_t row, column;
        int top, left, right;
        const char *bits, *numbers, *legend;
    } const cases[] = {
        {"A5C3", 2, 5, 2, 5, 31, "Bin: 1010 0101 1100 0011", "Bit#   12   08   04   00",
         "[ENTER]=save   [ESC]=quit"},
        {"1F000000", 19, 70, 18, 33, 79, "Bin: 0001 1111 0000", "Bit#   28   24",
         "[ENTER] on hex=save  [ESC]=quit no save"},
        {"81", 0, 59, 0, 61, 79, "Bin: 1000 0001", "Bit#   04   00", "ENT=save ESC=quit"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        COMPUTER computer;
        CONSOLE console;
        ASSERT_EQ(RofSetCursorPos(c.row, c.column), VEK_SUCCESS);
        console
            .Then([&] {
                EXPECT_EQ(console.Find("\xC9"), (CONSOLE::PLACE{c.top, c.left}));
                EXPECT_EQ(console.Find("\xBC"), (CONSOLE::PLACE{c.top + 6, c.right}));
                EXPECT_EQ(console.Find(std::string("Hex: ") + c.text),
                          (CONSOLE::PLACE{c.top + 1, c.left + 1}));
                EXPECT_EQ(console.Find(c.bits), (CONSOLE::PLACE{c.top + 2, c.left + 1}));
                EXPECT_EQ(console.Find(c.numbers), (CONSOLE::PLACE{c.top + 3, c.left + 1}));
                EXPECT_EQ(console.Find(c.legend), (CONSOLE::PLACE{c.top + 5, c.left + 1}));
                EXPECT_EQ(console.Backgrounds(c.top + 1, c.left + 5, 3), "177");
                EXPECT_EQ(console.Foregrounds(c.top + 2, c.left + 5, 6), "feeeef");
            })
            .Press(kEsc);
        char text[ROF_TEXT_SIZE];
        strcpy(text, c.text);
        EXPECT_FALSE(RofEditHexBinaryValue(text, strlen(text)));
        MachineFail(MACHINE_ALLOCATION, 1);
        EXPECT_FALSE(RofEditHexBinaryValue(text, strlen(text)));
    }
}

TEST(ValuePopups, BinaryTexts) {
    EXPECT_STREQ(RofToBinaryText(5, 1, true), "0101");
    EXPECT_STREQ(RofToBinaryText(0x1F, 2, false), "00011111");
    EXPECT_STREQ(RofToBinaryText(0x8000'0001, 12, true), "1000 0000 0000 0000 0000 0000 0000 0001");
    EXPECT_STREQ(RofHexTextToBinaryText("1f", true), "0001 1111");
    EXPECT_EQ(RofHexTextToBinaryText(nullptr, true), nullptr);
    EXPECT_EQ(RofBinaryTextToUint("1x10"), 10);
}

}  // namespace
