/*
 * Small helpers that clamp positions, set colours, print, and run a screen key's handler around
 * one shared focus pointer.
 */
#include "windows/viewers/viewer_support.h"

#include <algorithm>
#include <cstdarg>

#include "rof/message_box.h"
#include "vek/os.h"

uint8_t RofPlace(int64_t coordinate) {
    // Clamping comes before the cast: 300 becomes 255 and -1 becomes 0, while a bare cast would
    // turn 256 into 0 and bring it back onto the screen.
    return static_cast<uint8_t>(std::clamp<int64_t>(coordinate, 0, UINT8_MAX));
}

void RofInitValueButton(ROF_CONTROL* button, int64_t row, int64_t column, uint8_t width,
                        const char* text) {
    (void)RofInitControl(button, ROF_CONTROL_BUTTON, true);
    button->Row = RofPlace(row);
    button->Column = RofPlace(column);
    button->Width = width;
    button->Foreground = RofGetHotKeyForeground();
    FormatText(button->Text, "%s", text);
}

void RofUseWindowColors() { RofUseColors(RofGetWindowForeground(), RofGetWindowBackground()); }

void RofPutFormatted(int32_t row, int32_t column, const char* format, ...) {
    char text[ROF_TEXT_SIZE];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    RofPutText(row, column, text);
}

void RofBracketTitle(char (&out)[ROF_TEXT_SIZE], const char* title) {
    // A null title gives empty brackets with two blanks between them.
    FormatText(out, "[ %.75s ]", title != nullptr ? title : "");
}

void RofTell(const char* text) { RofMessageBox(text, ROF_BOX_KIND_OK, ROF_BOX_COLOR_NORMAL); }

bool RofRunScreenKey(ROF_SCREEN_KEY* key) {
    // The handler may open editors of its own, whose controls are gone when it returns.
    ROF_CONTROL* const focus = RofMemoryEditorFocus();
    // A key without a handler can still close the screen.
    if (key->Handler != nullptr) key->Handler(key);
    RofMemoryEditorFocus() = focus;
    return key->ClosesScreen == 1;
}

ROF_CONTROL*& RofMemoryEditorFocus() {
    // One pointer for the whole process, null at first; callers get a reference and write through
    // it.
    static ROF_CONTROL* focus;
    return focus;
}
