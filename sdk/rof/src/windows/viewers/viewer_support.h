// What the viewers share for setting up their controls and printing around them.
#pragma once
#include <cstdint>

#include "rof/controls.h"
#include "rof/screen_events.h"
#include "windows/drawing.h"

// A row or column as a control holds it. What lies off the screen stays off it, and does not wrap.
uint8_t RofPlace(int64_t coordinate);
// A button in the style's colours, with the text colour of hot keys. `text` is cut to fit.
void RofInitValueButton(ROF_CONTROL* button, int64_t row, int64_t column, uint8_t width,
                        const char* text);

void RofUseWindowColors();
// As RofPutText.
__attribute__((format(gnu_printf, 3, 4))) void RofPutFormatted(int32_t row, int32_t column,
                                                               const char* format, ...);
// "[ title ]", with 75 characters of the title at most.
void RofBracketTitle(char (&out)[ROF_TEXT_SIZE], const char* title);
// A box with an OK button.
void RofTell(const char* text);

// Calls the key's handler; true when the screen is to end.
bool RofRunScreenKey(ROF_SCREEN_KEY* key);

// The control from which the memory editor goes on; RofEditBoundValue moves it.
ROF_CONTROL*& RofMemoryEditorFocus();
