// The console of the text-mode interface: start and end, colours, cursor, printing, saved screens.
// One thread uses the whole interface. Rows and columns count from 0. Before start-up and in plain
// mode the screen has no rows: every cursor move is refused, and lists, forms and viewers take keys
// without being seen.
#pragma once
#include <cstdint>

#include "rof/status.h"

constexpr uint8_t ROF_SCREEN_COLUMNS = 80;
constexpr uint8_t ROF_MAX_SCREEN_ROWS = 50;
constexpr uint32_t ROF_SCREEN_CELLS = ROF_MAX_SCREEN_ROWS * ROF_SCREEN_COLUMNS;

constexpr int32_t ROF_BLACK = 0;
constexpr int32_t ROF_BLUE = 1;
constexpr int32_t ROF_CYAN = 3;
constexpr int32_t ROF_RED = 4;
constexpr int32_t ROF_BROWN = 6;
constexpr int32_t ROF_LIGHT_GREY = 7;
constexpr int32_t ROF_YELLOW = 14;
constexpr int32_t ROF_WHITE = 15;         // the last colour
constexpr int32_t ROF_STYLE_COLOR = 255;  // where an operation says so: the style's colour

struct ROF_SCREEN_CELL {
    int32_t Foreground;
    int32_t Background;
    char Character;
};

// ---- Start and end

// Window mode takes the whole screen; plain mode leaves output as it is. Both reset the style.
ROF_STATUS RofInitConsole(bool fifty_rows, bool window_mode);
ROF_STATUS RofInitWindowConsole(bool fifty_rows);
// Also closes the debug log. Row count and styles stay.
ROF_STATUS RofRestoreConsole(bool clear);
bool RofIsWindowMode();

// In plain mode the screen has rows from then on, unless the output goes to a file; a box on it
// leaves blanks in place of the lines that were printed.
ROF_STATUS RofSetScreenRows(bool fifty_rows);
uint8_t RofGetScreenRows();
bool RofIs50LineScreen();  // any row count but 25

// While they are caught, Ctrl+C, Ctrl+Break and an abort only set a flag. Catching clears it.
void RofCatchInterrupts(bool on);
void RofInterruptHandler(int signal_number);
bool RofWasInterrupted();
void RofClearInterrupted();

// ---- Colours and cursor

void RofClearScreen();
// 1, and no change, above ROF_WHITE.
ROF_STATUS RofSetForeground(int32_t color);
ROF_STATUS RofSetBackground(int32_t color);
int32_t RofGetForeground();
int32_t RofGetBackground();

// ROF_OUT_OF_RANGE, and no move, outside the screen.
ROF_STATUS RofSetCursorPos(uint8_t row, uint8_t column);
// The column is 80 after a text that reached the edge.
ROF_STATUS RofGetCursorPos(uint8_t* row, uint8_t* column);
void RofShowCursor(bool visible);
bool RofIsCursorVisible();

// ---- Printing, in the current colours. A text ends at the edge and holds no line break.

// Returns the cursor's new column. On a screen without rows the text may go on beyond the edge, up
// to 1519 characters, and has to end its lines itself.
__attribute__((format(gnu_printf, 1, 2))) uint8_t RofPrint(const char* format, ...);
// At most 79 characters. Both return the status of the move, and print only after it.
__attribute__((format(gnu_printf, 3, 4))) ROF_STATUS RofPrintAt(uint8_t row, uint8_t column,
                                                                const char* format, ...);
__attribute__((format(gnu_printf, 2, 3))) ROF_STATUS RofPrintCentered(uint8_t row,
                                                                      const char* format, ...);

// The status line is the last row but one; the cursor stays where it is. RofStatusPrint leaves the
// end of a longer text that stands there; RofStatusClear erases what it shows for the same
// arguments; RofStatusPrompt shows it until a key is pressed. On a screen without rows only the
// last of them prints its text, as a line.
__attribute__((format(gnu_printf, 1, 2))) void RofStatusPrint(const char* format, ...);
__attribute__((format(gnu_printf, 1, 2))) void RofStatusClear(const char* format, ...);
__attribute__((format(gnu_printf, 1, 2))) void RofStatusPrompt(const char* format, ...);

// `screen` has ROF_SCREEN_CELLS cells. Painting back leaves the colours of the top right cell,
// and the cursor where it is.
ROF_STATUS RofSaveScreen(ROF_SCREEN_CELL* screen);
ROF_STATUS RofRestoreScreen(const ROF_SCREEN_CELL* screen);
// Paints every cell again, over whatever was written past this library. The colours stay.
ROF_STATUS RofRefreshScreen();
