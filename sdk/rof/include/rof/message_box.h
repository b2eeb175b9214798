// Modal boxes over the current screen, and notices that stay while the program works.
// A box may open over another box or a notice, but a notice has to be hidden before the next one.
// The cursor comes back with the screen. On a screen without rows both print their text on standard
// output, and a box answers ROF_BOX_CANCEL.
#pragma once
#include <cstdint>

#include "rof/console.h"
#include "rof/controls.h"

// Any other kind is ROF_BOX_KIND_OK.
constexpr uint32_t ROF_BOX_KIND_OK = 0;
constexpr uint32_t ROF_BOX_KIND_OK_CANCEL = 1;
constexpr uint32_t ROF_BOX_KIND_YES_NO = 2;
constexpr uint32_t ROF_BOX_KIND_YES_NO_CANCEL = 3;
constexpr uint32_t ROF_BOX_KIND_ABORT_RETRY = 4;
constexpr uint32_t ROF_BOX_KIND_ABORT_RETRY_CANCEL = 5;
constexpr uint32_t ROF_BOX_KIND_TEXT_INPUT = 12;
constexpr uint32_t ROF_BOX_KIND_DECIMAL_INPUT = 13;

// Results, beside ROF_BOX_CANCEL, which every key gives that closes a box without a button.
constexpr uint32_t ROF_BOX_OK = 0;
constexpr uint32_t ROF_BOX_NO_TEXT = 6;
constexpr uint32_t ROF_BOX_YES = 7;
constexpr uint32_t ROF_BOX_NO = 8;
constexpr uint32_t ROF_BOX_ABORT = 9;
constexpr uint32_t ROF_BOX_RETRY = 10;

constexpr uint32_t ROF_BOX_COLOR_NORMAL = 0;
constexpr uint32_t ROF_BOX_COLOR_ERROR = 1;
constexpr uint32_t ROF_BOX_COLOR_WARNING = 2;

constexpr uint32_t ROF_INPUT_DIGITS = 0;
constexpr uint32_t ROF_INPUT_TEXT = 2;  // any other mode shows no field

uint32_t RofMessageBox(const char* text, uint32_t kind, uint32_t color_kind);
__attribute__((format(gnu_printf, 1, 2))) void RofShowMessage(const char* format, ...);
__attribute__((format(gnu_printf, 1, 2))) void RofShowError(const char* format, ...);

// Typing continues behind `initial`, which may be null; Enter moves to OK, a second one accepts.
// Returns the one input buffer of ROF_TEXT_SIZE characters, empty unless OK was chosen.
// RofGetBoxResult then tells an empty answer from a cancelled box.
char* RofInputBox(const char* prompt, const char* initial, uint32_t mode, uint32_t color_kind);

// `top` or `left` 0: centred. The colours may be ROF_STYLE_COLOR.
ROF_STATUS RofShowNotice(const char* text, uint8_t top, uint8_t left, int32_t text_color,
                         int32_t background);
void RofHideNotice();

// The core of the boxes; neither saves the screen. `buffer` is null or has ROF_TEXT_SIZE
// characters. Without memory for the text the first tries an error box and answers ROF_BOX_CANCEL;
// without memory for the buttons both answer ROF_ALLOCATION_FAILED.
uint32_t RofShowBox(const char* text, uint32_t kind, uint32_t color_kind, bool input, char* buffer);
uint32_t RofRunBoxButtons(uint32_t kind, uint8_t row, uint8_t column, uint8_t width,
                          int32_t text_color, int32_t background, char* buffer);
