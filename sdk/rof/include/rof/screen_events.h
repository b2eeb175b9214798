// The pending event, through which a control's handler tells its screen why RofRunControls has
// returned, and the extra key that a caller may add to a screen.
#pragma once
#include <cstdint>

#include "rof/controls.h"

constexpr uint16_t ROF_EVENT_NONE = 0;
constexpr uint16_t ROF_EVENT_EXIT = 0x00FE;  // of register screens and single-register editors
constexpr uint16_t ROF_EVENT_KEY_BASE = 0xF100;

// A key in a popup, the memory editor or the debug options: Esc is 0xF102.
constexpr uint16_t RofKeyEvent(uint64_t edit_result) {
    return static_cast<uint16_t>(ROF_EVENT_KEY_BASE + edit_result);
}
// A key on a row of a register screen: F1 is 0xF100, F2 0xF200.
constexpr uint16_t RofRowKeyEvent(ROF_EDIT_RESULT key) {
    return static_cast<uint16_t>((key + 0xEA) * 256);
}
constexpr uint16_t ROF_EVENT_ESC = RofKeyEvent(ROF_EDIT_ESC);

uint16_t RofGetPendingEvent();
// A form or box keeps its own event: one that a hot key sets over it does not reach the program.
void RofSetPendingEvent(uint16_t event);

struct ROF_SCREEN_KEY {
    void (*Handler)(ROF_SCREEN_KEY* key);  // the screen is drawn again after it
    uint64_t Key;        // a scan code on register screens, a ROF_EDIT_RESULT in the memory editor
    uint64_t EventCode;  // on register screens: the RofRowKeyEvent of the same key
    char Label[ROF_TEXT_SIZE];
    char Description[ROF_TEXT_SIZE];
    uint8_t ClosesScreen;  // 1: after the handler, which may set it
};

// These set the RofKeyEvent of their key.
void RofOnEscEvent(ROF_CONTROL* control);
void RofOnFunctionKeyEvent(ROF_CONTROL* control, ROF_EDIT_RESULT key);
void RofOnF5Button(ROF_CONTROL* control);
void RofOnF6Button(ROF_CONTROL* control);
void RofOnF7Button(ROF_CONTROL* control);
void RofOnPageDownButton(ROF_CONTROL* control);
void RofOnPageUpButton(ROF_CONTROL* control);
void RofOnScreenKeyButton(ROF_CONTROL* control);  // UserPointer: the ROF_SCREEN_KEY

void RofOnExitEvent(ROF_CONTROL* control);
void RofOnRowFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key);
