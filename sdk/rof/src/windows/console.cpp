#include "rof/console.h"

#include <windows.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "rof/keyboard.h"
#include "vek/os.h"
#include "windows/drawing.h"

namespace {

constexpr uint8_t kShortScreenRows = 25;
constexpr uint8_t kStatusColumn = 1;
constexpr size_t kStatusLength = ROF_SCREEN_COLUMNS - 2;
constexpr size_t kLongestText = 1519;
constexpr int kSignals[] = {SIGINT, SIGABRT, SIGBREAK};

struct CONSOLE_STATE {
    bool WindowMode = true;
    uint8_t Rows = 0;
    int16_t Row = 0;  // in plain mode perhaps below the screen
    uint8_t Column = 0;
    bool CursorVisible = true;
    int32_t Foreground = 0;
    int32_t Background = 0;
    HANDLE Input = nullptr;
    HANDLE Output = nullptr;

    // As found at start-up.
    bool Taken = false;
    COORD BufferSize = {};
    int32_t FirstForeground = 0;
    int32_t FirstBackground = 0;
    DWORD InputMode = 0;
    DWORD OutputMode = 0;
};

CONSOLE_STATE g_console;
ROF_SCREEN_CELL g_shadow[ROF_SCREEN_CELLS];  // what was printed, so that the console is never read
volatile std::sig_atomic_t g_interrupted;

void BlankShadow() {
    std::ranges::fill(g_shadow, ROF_SCREEN_CELL{g_console.Foreground, g_console.Background, ' '});
}

// What lies below the largest screen counts as its last row.
uint8_t ScreenRow(int16_t row) { return std::min<int>(row, ROF_MAX_SCREEN_ROWS - 1); }

void GiveLooksBack() {
    RofUseColors(g_console.FirstForeground, g_console.FirstBackground);
    RofShowCursor(true);
}

void GiveModesBack() {
    SetConsoleMode(g_console.Input, g_console.InputMode);
    SetConsoleMode(g_console.Output, g_console.OutputMode);
    g_console.Taken = false;
}

void UseRows(bool fifty_rows) {
    g_console.Rows = fifty_rows ? ROF_MAX_SCREEN_ROWS : kShortScreenRows;
    const SMALL_RECT window = {0, 0, ROF_SCREEN_COLUMNS - 1,
                               static_cast<SHORT>(g_console.Rows - 1)};
    SetConsoleWindowInfo(g_console.Output, TRUE, &window);
}

ROF_STATUS TakeConsole(bool fifty_rows) {
    g_console.Input = GetStdHandle(STD_INPUT_HANDLE);
    g_console.Output = GetStdHandle(STD_OUTPUT_HANDLE);
    if (g_console.Input == INVALID_HANDLE_VALUE || g_console.Output == INVALID_HANDLE_VALUE) {
        return RofReport(ROF_INITIALIZATION_FAILED);
    }

    CONSOLE_SCREEN_BUFFER_INFO buffer = {};
    GetConsoleScreenBufferInfo(g_console.Output, &buffer);
    g_console.BufferSize = buffer.dwSize;
    g_console.Foreground = g_console.FirstForeground = buffer.wAttributes & 0xF;
    g_console.Background = g_console.FirstBackground = buffer.wAttributes >> 4 & 0xF;

    GetConsoleMode(g_console.Input, &g_console.InputMode);
    GetConsoleMode(g_console.Output, &g_console.OutputMode);
    SetConsoleMode(g_console.Input, g_console.InputMode & ~(ENABLE_LINE_INPUT | ENABLE_ECHO_INPUT));
    g_console.Taken = true;
    if (!g_console.WindowMode) return VEK_SUCCESS;

    // With wrapping, writing the last cell would scroll the screen.
    SetConsoleMode(g_console.Output, g_console.OutputMode & ~ENABLE_WRAP_AT_EOL_OUTPUT);
    // The system refuses a buffer that is smaller than the window.
    const SMALL_RECT& found = buffer.srWindow;
    const SMALL_RECT window = {0, 0,
                               std::min<SHORT>(found.Right - found.Left, ROF_SCREEN_COLUMNS - 1),
                               std::min<SHORT>(found.Bottom - found.Top, ROF_MAX_SCREEN_ROWS - 1)};
    SetConsoleWindowInfo(g_console.Output, TRUE, &window);
    SetConsoleScreenBufferSize(g_console.Output, {ROF_SCREEN_COLUMNS, ROF_MAX_SCREEN_ROWS});
    UseRows(fifty_rows);
    return VEK_SUCCESS;
}

ROF_SCREEN_STYLE PlainStyle(int32_t text, int32_t background) {
    return {.WindowBackground = background,
            .WindowForeground = text,
            .Frame = static_cast<uint8_t>(text),
            .FrameBackground = background,
            .FrameForeground = text,
            .ScreenFrame = 0,
            .ScreenFrameBackground = background,
            .ScreenFrameForeground = text,
            .Shadow = 0,
            .Panel = 0,
            .PanelBackground = background,
            .PanelForeground = text,
            .SelectionBackground = text,
            .SelectionForeground = background,
            .HotKeyForeground = background,
            .HotKeyBackground = text};
}

ROF_STATUS SetColor(int32_t* which, int32_t color) {
    if (color > ROF_WHITE) return VEK_INVALID_PARAMETER;
    *which = color;
    SetConsoleTextAttribute(g_console.Output,
                            (g_console.Foreground & 0xF) | (g_console.Background & 0xF) << 4);
    return VEK_SUCCESS;
}

// In plain mode other output moves the cursor, too. False: the output goes to a file.
bool FollowCursor() {
    CONSOLE_SCREEN_BUFFER_INFO buffer = {};
    if (!GetConsoleScreenBufferInfo(g_console.Output, &buffer)) return false;
    const COORD& cursor = buffer.dwCursorPosition;
    g_console.Row = cursor.Y;
    g_console.Column = std::min<int>(cursor.X, ROF_SCREEN_COLUMNS);
    return true;
}

// The whole text, whose lines it ends itself.
void WriteLines(const char* text) {
    DWORD written = 0;
    if (WriteConsoleA(g_console.Output, text, strlen(text), &written, nullptr)) {
        (void)FollowCursor();
        return;
    }
    fputs(text, stdout);
    fflush(stdout);  // it may be a question, and the file a pipe to the user's screen
    for (; *text != '\0'; ++text) {
        const int column = *text == '\n' ? 0 : g_console.Column + 1;
        g_console.Column = std::min<int>(column, ROF_SCREEN_COLUMNS);
    }
}

void Write(const char* text) {
    const bool in_lines =
        !g_console.WindowMode && (!FollowCursor() || strchr(text, '\n') != nullptr);
    if (g_console.Rows == 0 || in_lines) return WriteLines(text);
    const DWORD length = std::min<size_t>(strlen(text), ROF_SCREEN_COLUMNS - g_console.Column);
    DWORD written = 0;
    WriteConsoleA(g_console.Output, text, length, &written, nullptr);
    ROF_SCREEN_CELL* row = &g_shadow[ScreenRow(g_console.Row) * ROF_SCREEN_COLUMNS];
    for (DWORD i = 0; i < length; ++i) {
        row[g_console.Column++] = {g_console.Foreground, g_console.Background, text[i]};
    }
}

ROF_STATUS WriteAt(uint8_t row, uint8_t column, const char* text) {
    const ROF_STATUS status = RofSetCursorPos(row, column);
    if (status == VEK_SUCCESS) Write(text);
    return status;
}

enum STATUS_ACTION { SHOW, ERASE, PROMPT };

__attribute__((format(gnu_printf, 2, 0))) void UseStatusLine(STATUS_ACTION action,
                                                             const char* format,
                                                             va_list arguments) {
    char text[kStatusLength + 1];
    const size_t length = FormatTextList(text, sizeof text, format, arguments);
    const ROF_KEPT_CURSOR cursor;
    if (action != ERASE) RofPutText(g_console.Rows - 2, kStatusColumn, text);
    if (action == PROMPT && g_console.Rows == 0) RofPrint("%s\n", text);
    if (action == PROMPT) (void)RofGetKey(nullptr);
    if (action != SHOW) RofPutSpaces(g_console.Rows - 2, kStatusColumn, length);
}

}  // namespace

ROF_STATUS RofInitConsole(bool fifty_rows, bool window_mode) {
    if (g_console.Taken) {  // so that another start finds what the first one has found
        GiveLooksBack();
        GiveModesBack();
    }
    g_console.WindowMode = window_mode;
    if (!window_mode) g_console.Rows = 0;
    RofCatchInterrupts(true);
    const ROF_STATUS status = TakeConsole(fifty_rows);
    RofResetScreenStyle();
    if (window_mode) {
        (void)RofSelectScreenStyle(RofGetScreenStyle());
        RofClearScreen();
    } else {
        *RofGetScreenStyle() = PlainStyle(g_console.FirstForeground, g_console.FirstBackground);
        BlankShadow();
    }
    return status;
}

ROF_STATUS RofInitWindowConsole(bool fifty_rows) { return RofInitConsole(fifty_rows, true); }

ROF_STATUS RofRestoreConsole(bool clear) {
    RofCatchInterrupts(false);
    GiveLooksBack();
    if (clear) RofClearScreen();
    if (VekIsDebugLogFileOpen()) (void)VekCloseDebugLogFile();
    GiveModesBack();
    return VEK_SUCCESS;
}

bool RofIsWindowMode() { return g_console.WindowMode; }

ROF_STATUS RofSetScreenRows(bool fifty_rows) {
    if (!g_console.WindowMode && !FollowCursor()) return VEK_SUCCESS;  // a file has no rows
    UseRows(fifty_rows);
    // The rows that come into sight have been filled, but not painted.
    return fifty_rows && g_console.Taken && g_console.WindowMode ? RofRefreshScreen() : VEK_SUCCESS;
}

uint8_t RofGetScreenRows() { return g_console.Rows; }

bool RofIs50LineScreen() { return g_console.Rows != kShortScreenRows; }

void RofCatchInterrupts(bool on) {
    for (const int number : kSignals) std::signal(number, on ? RofInterruptHandler : SIG_DFL);
    if (on) RofClearInterrupted();
}

// The system has put the default handling back before it calls a handler.
void RofInterruptHandler(int signal_number) {
    RofCatchInterrupts(true);
    g_interrupted = 1;
}

bool RofWasInterrupted() { return g_interrupted != 0; }

void RofClearInterrupted() { g_interrupted = 0; }

void RofClearScreen() {
    BlankShadow();
    if (!g_console.WindowMode) return VekClearScreen();
    DWORD written = 0;
    FillConsoleOutputCharacterA(g_console.Output, ' ',
                                g_console.BufferSize.X * g_console.BufferSize.Y, {0, 0}, &written);
    for (uint8_t row = 0; row < g_console.Rows; ++row) RofPutSpaces(row, 0, ROF_SCREEN_COLUMNS);
    (void)RofSetCursorPos(0, 0);
}

ROF_STATUS RofSetForeground(int32_t color) { return SetColor(&g_console.Foreground, color); }

ROF_STATUS RofSetBackground(int32_t color) { return SetColor(&g_console.Background, color); }

int32_t RofGetForeground() { return g_console.Foreground; }

int32_t RofGetBackground() { return g_console.Background; }

ROF_STATUS RofSetCursorPos(uint8_t row, uint8_t column) {
    if (row >= g_console.Rows || column >= ROF_SCREEN_COLUMNS) return RofReport(ROF_OUT_OF_RANGE);
    SetConsoleCursorPosition(g_console.Output, {column, row});
    g_console.Row = row;
    g_console.Column = column;
    return VEK_SUCCESS;
}

ROF_STATUS RofGetCursorPos(uint8_t* row, uint8_t* column) {
    if (row == nullptr || column == nullptr) return VEK_INVALID_PARAMETER;
    const ROF_CURSOR cursor = RofGetCursor();
    *row = ScreenRow(cursor.Row);
    *column = cursor.Column;
    return VEK_SUCCESS;
}

void RofShowCursor(bool visible) {
    g_console.CursorVisible = visible;
    CONSOLE_CURSOR_INFO cursor = {};
    if (!GetConsoleCursorInfo(g_console.Output, &cursor)) return;
    cursor.bVisible = visible;
    SetConsoleCursorInfo(g_console.Output, &cursor);
}

bool RofIsCursorVisible() { return g_console.CursorVisible; }

ROF_CURSOR RofGetCursor() {
    if (!g_console.WindowMode) (void)FollowCursor();
    return {g_console.Row, g_console.Column, g_console.CursorVisible};
}

void RofPutCursor(const ROF_CURSOR& cursor) {
    const uint8_t column = std::min<uint8_t>(cursor.Column, ROF_SCREEN_COLUMNS - 1);
    if (cursor.Row < g_console.Rows) {
        (void)RofSetCursorPos(cursor.Row, column);
        g_console.Column = cursor.Column;
    } else if (!g_console.WindowMode && g_console.Rows != 0) {
        SetConsoleCursorPosition(g_console.Output, {column, cursor.Row});
    }
    RofShowCursor(cursor.Visible);
}

uint8_t RofPrint(const char* format, ...) {
    char text[kLongestText + 1];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    Write(text);
    return g_console.Column;
}

ROF_STATUS RofPrintAt(uint8_t row, uint8_t column, const char* format, ...) {
    char text[ROF_SCREEN_COLUMNS];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    return WriteAt(row, column, text);
}

ROF_STATUS RofPrintCentered(uint8_t row, const char* format, ...) {
    char text[ROF_SCREEN_COLUMNS];
    va_list arguments;
    va_start(arguments, format);
    const size_t length = FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    return WriteAt(row, (ROF_SCREEN_COLUMNS - length) / 2, text);
}

void RofStatusPrint(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    UseStatusLine(SHOW, format, arguments);
    va_end(arguments);
}

void RofStatusClear(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    UseStatusLine(ERASE, format, arguments);
    va_end(arguments);
}

void RofStatusPrompt(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    UseStatusLine(PROMPT, format, arguments);
    va_end(arguments);
}

ROF_STATUS RofSaveScreen(ROF_SCREEN_CELL* screen) {
    if (screen == nullptr) return VEK_INVALID_PARAMETER;
    std::ranges::copy(g_shadow, screen);  // the screen may have more rows when it is painted back
    return VEK_SUCCESS;
}

ROF_STATUS RofRestoreScreen(const ROF_SCREEN_CELL* screen) {
    if (screen == nullptr) return VEK_INVALID_PARAMETER;
    const ROF_KEPT_CURSOR cursor;
    for (int row = g_console.Rows - 1; row >= 0; --row) {
        // In plain mode lines wrap, so that writing the buffer's last cell would scroll it.
        const bool scrolls = !g_console.WindowMode && row == g_console.BufferSize.Y - 1;
        for (int column = 0; column < ROF_SCREEN_COLUMNS - (scrolls ? 1 : 0); ++column) {
            const ROF_SCREEN_CELL& cell = screen[row * ROF_SCREEN_COLUMNS + column];
            const char text[] = {cell.Character, '\0'};
            RofUseColors(cell.Foreground, cell.Background);
            (void)WriteAt(row, column, text);
        }
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofRefreshScreen() {
    static ROF_SCREEN_CELL screen[ROF_SCREEN_CELLS];
    const ROF_KEPT_COLORS colors;
    (void)RofSaveScreen(screen);
    return RofRestoreScreen(screen);
}
