// Windows with frame, title, panel and shadow; the desktop behind them; wrapping of texts.
#pragma once
#include <cstdint>

#include "rof/screen_style.h"

struct ROF_COLOR_PAIR {
    int32_t Background;
    int32_t Foreground;
};

// The rectangle includes its corners; a shadow takes its last row and column. Three rows or columns
// have no shadow.
struct ROF_WINDOW {
    uint8_t Top = 0;
    uint8_t Left = 0;
    uint8_t Bottom = 0;
    uint8_t Right = 0;
    bool UseStyle = false;  // the current style takes the place of all below but the title
    bool Fill = false;
    int32_t Background = 0;
    bool Shadow = false;
    const char* Title = nullptr;            // shown in the frame
    const ROF_COLOR_PAIR* Frame = nullptr;  // null: none
    const ROF_COLOR_PAIR* Panel = nullptr;  // null: none; only its background counts
};

// ROF_OUT_OF_RANGE for a bad rectangle, ROF_NO_WORK_MEMORY. The console's colours stay.
ROF_STATUS RofDrawWindow(const ROF_WINDOW* window);
// Sets the window's Fill, draws it, and wraps the text into it in the console's colours.
__attribute__((format(gnu_printf, 2, 3))) void RofWindowPrintf(ROF_WINDOW* window,
                                                               const char* format, ...);

void RofDrawDesktop();
// The row of help lines: the last one inside the screen's frame.
uint8_t RofGetBottomRow();

// Every full-screen page begins with RofPaintBackground: the program's painter, else the desktop.
using ROF_BACKGROUND_PAINTER = void(void* context);
ROF_STATUS RofSetBackgroundPainter(ROF_BACKGROUND_PAINTER* painter, void* context);
ROF_STATUS RofClearBackgroundPainter();
ROF_STATUS RofPaintBackground();

// Breaks at spaces and line feeds. `lines` are `maximum` zeroed buffers of `width` + 1 characters;
// what does not fit into them is dropped.
void RofWrapText(const char* text, char* const* lines, uint8_t* count, uint8_t* longest,
                 int32_t maximum, uint16_t width);

constexpr uint16_t ROF_MESSAGE_WIDTH = 70;
// Into RofGetMessageLineLimit lines of ROF_MESSAGE_WIDTH.
void RofWrapMessageText(const char* text, char* const* lines, uint8_t* count, uint8_t* longest);
uint8_t RofGetMessageLineLimit();  // ten less than the screen has rows, or 0
