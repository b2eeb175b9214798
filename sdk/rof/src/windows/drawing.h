// What the screens of the interface share for drawing, where a refused move or colour only means
// that a piece is not drawn.
#pragma once
#include <cstdint>

#include "rof/window.h"

struct ROF_CONTROL_LIST;

void RofUseColors(int32_t text, int32_t background);
// Literally, up to the edge, in the console's colours; nothing when the place is off the screen.
void RofPutText(int32_t row, int32_t column, const char* text);
void RofPutSpaces(int32_t row, int32_t column, int32_t count);
// The same, but no more than `width` characters.
void RofPutCutText(int32_t row, int32_t column, int32_t width, const char* text);

struct ROF_CURSOR {
    int16_t Row;     // in plain mode perhaps below the screen
    uint8_t Column;  // 80 behind a text that reached the edge
    bool Visible;
};
ROF_CURSOR RofGetCursor();
void RofPutCursor(const ROF_CURSOR& cursor);

// The cells inside a window's frame, those at the corners included.
struct ROF_AREA {
    int32_t Rows() const { return Bottom - Top + 1; }
    int32_t Columns() const { return Right - Left + 1; }

    int32_t Top;
    int32_t Left;
    int32_t Bottom;
    int32_t Right;
};
ROF_AREA RofInsideOf(const ROF_WINDOW& window);
// A window whose frame has these corners in every style; a shadow lies beyond. `title` may be null.
ROF_AREA RofDrawStyledWindow(int32_t top, int32_t left, int32_t bottom, int32_t right,
                             const char* title);

// The window at the foot of the screen for the descriptions of a list's items. The list is told
// where it lies, and keeps above it.
void RofDrawDescriptionWindow(ROF_CONTROL_LIST* list, const char* title);

// Gives the console its colours back at the end of the block.
struct ROF_KEPT_COLORS {
    ROF_KEPT_COLORS() = default;
    ROF_KEPT_COLORS(const ROF_KEPT_COLORS&) = delete;
    ~ROF_KEPT_COLORS() { RofUseColors(Foreground, Background); }

    const int32_t Foreground = RofGetForeground();
    const int32_t Background = RofGetBackground();
};

// The same for the cursor: place and visibility.
struct ROF_KEPT_CURSOR {
    ROF_KEPT_CURSOR() = default;
    ROF_KEPT_CURSOR(const ROF_KEPT_CURSOR&) = delete;
    ~ROF_KEPT_CURSOR() { RofPutCursor(Cursor); }

    ROF_CURSOR Cursor = RofGetCursor();
};

// The same for the whole screen, with colours and cursor. Another one may be kept meanwhile.
struct ROF_KEPT_SCREEN {
    ROF_KEPT_SCREEN() { (void)RofSaveScreen(Cells); }
    ROF_KEPT_SCREEN(const ROF_KEPT_SCREEN&) = delete;
    ~ROF_KEPT_SCREEN() { (void)RofRestoreScreen(Cells); }

    const ROF_KEPT_COLORS Colors;
    const ROF_KEPT_CURSOR Cursor;
    ROF_SCREEN_CELL Cells[ROF_SCREEN_CELLS];
};

// Returns a status of rof/status.h, with its text registered.
ROF_STATUS RofReport(ROF_STATUS status);
