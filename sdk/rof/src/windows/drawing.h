// What the screens of the interface share for drawing, where a refused move or colour only means
// that a piece is not drawn.
#pragma once
#include <cstdint>

#include "rof/window.h"

void RofUseColors(int32_t text, int32_t background);
// Literally, up to the edge, in the console's colours; nothing when the place is off the screen.
void RofPutText(int32_t row, int32_t column, const char* text);
void RofPutSpaces(int32_t row, int32_t column, int32_t count);
// A window in the current style. `title` may be null.
void RofDrawStyledWindow(int32_t top, int32_t left, int32_t bottom, int32_t right,
                         const char* title);

// Gives the console its colours back at the end of the block.
struct ROF_KEPT_COLORS {
    ROF_KEPT_COLORS() = default;
    ROF_KEPT_COLORS(const ROF_KEPT_COLORS&) = delete;
    ~ROF_KEPT_COLORS() { RofUseColors(Foreground, Background); }

    const int32_t Foreground = RofGetForeground();
    const int32_t Background = RofGetBackground();
};

// Returns a status of rof/status.h, with its text registered.
ROF_STATUS RofReport(ROF_STATUS status);
