// Keystrokes, global hot keys, recording and playback, and the editor of one line.
#pragma once
#include <cstdint>

#include "rof/status.h"

struct ROF_KEY {
    uint8_t Code;      // the character, or the scan code of an extended key
    uint8_t Ordinary;  // 1: a character; 0: an extended key, or Esc
};

constexpr uint8_t ROF_KEY_BACKSPACE = 8;
constexpr uint8_t ROF_KEY_TAB = 9;
constexpr uint8_t ROF_KEY_ENTER = 13;
constexpr uint8_t ROF_KEY_ESC = 27;
constexpr uint8_t ROF_KEY_F1 = 59;  // the others follow
constexpr uint8_t ROF_KEY_F8 = 66;
constexpr uint8_t ROF_KEY_F10 = 68;
constexpr uint8_t ROF_KEY_HOME = 71;
constexpr uint8_t ROF_KEY_UP = 72;
constexpr uint8_t ROF_KEY_PAGE_UP = 73;
constexpr uint8_t ROF_KEY_LEFT = 75;
constexpr uint8_t ROF_KEY_RIGHT = 77;
constexpr uint8_t ROF_KEY_END = 79;
constexpr uint8_t ROF_KEY_DOWN = 80;
constexpr uint8_t ROF_KEY_PAGE_DOWN = 81;
constexpr uint8_t ROF_KEY_INSERT = 82;
constexpr uint8_t ROF_KEY_DELETE = 83;

// The keyboard alone: waiting, and not waiting (ROF_NO_KEYSTROKE and a cleared key).
ROF_STATUS RofReadKey(ROF_KEY* key);
ROF_STATUS RofReadKeyIfAny(ROF_KEY* key);
// Waits for the next key that is no hot key, from the playback or else the keyboard, and records.
// `key` may be null.
ROF_STATUS RofGetKey(ROF_KEY* key);
// Does not wait and does not record; a hot key is handled and returned as well.
ROF_STATUS RofPollKey(ROF_KEY* key);

// ---- Hot keys: 25 at most, and only extended keys and Esc fire, but not in their own handlers

using ROF_HOT_KEY_HANDLER = void(void* context);

struct ROF_HOT_KEY {
    char Code;  // 0: free
    ROF_HOT_KEY_HANDLER* Handler;
    void* Context;
};

// A null handler swallows the key. ROF_OUT_OF_RANGE: the table is full, or lacks the key.
ROF_STATUS RofRegisterHotKey(char code, ROF_HOT_KEY_HANDLER* handler, void* context);
ROF_STATUS RofUnregisterHotKey(char code);

// ---- Record files: a line for each key, with Ordinary * 256 + Code in decimal

// Each ends what is going on, unless its file cannot be opened (1). F1 ends a recording.
ROF_STATUS RofStartKeyRecording(const char* path);
ROF_STATUS RofStartKeyPlayback(const char* path);
ROF_STATUS RofStopKeyRecording();  // or the playback
ROF_STATUS RofRecordKey(const ROF_KEY* key);
// ROF_NO_KEYSTROKE, with the key as it was, for a 0 and at the end. What is no number is the end.
ROF_STATUS RofReadPlaybackKey(ROF_KEY* key);

// ---- The line editor

enum ROF_EDIT_RESULT : uint32_t {  // the key that ended the input
    ROF_EDIT_ENTER = 0,
    ROF_EDIT_TAB = 1,
    ROF_EDIT_ESC = 2,
    ROF_EDIT_UP = 3,
    ROF_EDIT_DOWN = 4,
    ROF_EDIT_RIGHT = 5,
    ROF_EDIT_LEFT = 6,
    ROF_EDIT_F1 = 7,
    ROF_EDIT_F2 = 8,
    ROF_EDIT_F3 = 9,
    ROF_EDIT_F4 = 10,
    ROF_EDIT_F5 = 11,
    ROF_EDIT_F6 = 12,
    ROF_EDIT_F7 = 13,
    ROF_EDIT_F8 = 14,
    ROF_EDIT_F9 = 15,
    ROF_EDIT_F10 = 16,
    ROF_EDIT_HOME = 17,
    ROF_EDIT_END = 18,
    ROF_EDIT_PAGE_DOWN = 19,
    ROF_EDIT_PAGE_UP = 20,
    ROF_EDIT_DELETE = 21,
    ROF_EDIT_INSERT = 22,
    ROF_EDIT_NO_CONTROL = 23,  // from the runners of controls only
};

constexpr int32_t ROF_CLASS_DIGITS = 0;
constexpr int32_t ROF_CLASS_DIGITS_AND_DOT = 1;
constexpr int32_t ROF_CLASS_HEX = 2;
constexpr int32_t ROF_CLASS_HEX_NO_BACKSPACE = 3;
constexpr int32_t ROF_CLASS_BITS = 4;
constexpr int32_t ROF_CLASS_ANY = 5;

constexpr uint32_t ROF_EDIT_OPTION_AT_END = 1;     // else typing begins over the first character
constexpr uint32_t ROF_EDIT_OPTION_ONLY_TEXT = 2;  // keys from ROF_EDIT_F1 on do nothing

// Edits the text, which the caller has shown at the cursor and which has room for `width` + 1
// characters. Typing overwrites. Backspace in the middle leaves a gap, at which the text ends
// unless the next character fills it; until then the rest is not shown. With `arrows_stay` Left and
// Right move within the text. Of a text that is longer than `width`, window mode shows the part
// before the cursor. A text that plain mode has printed needs ROF_EDIT_OPTION_AT_END, since the
// cursor stands behind it.
ROF_EDIT_RESULT RofEditLine(char* text, uint8_t width, int32_t character_class, uint32_t options,
                            bool arrows_stay);
