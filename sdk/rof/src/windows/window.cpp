/*
 * Draws framed windows on the text screen, wraps text into them and paints what lies behind them.
 * RofDrawWindow checks the rectangle, resolves the style on a copy, then paints shadow, frame and
 * body; RofWindowPrintf wraps its text first, has the window drawn and prints over it. Drawing and
 * RofInsideOf both ask HasShadow about the caller's record, which keeps the text inside the frame.
 * The background painter and its context are shared by the whole process and kept without a lock.
 */
#include "rof/window.h"

#include <algorithm>
#include <cstring>

#include "vek/os.h"
#include "windows/drawing.h"
#include "windows/text_lines.h"

namespace {

// Double lines of code page 437.
constexpr char kTopLeft = '\xC9';
constexpr char kTopRight = '\xBB';
constexpr char kBottomLeft = '\xC8';
constexpr char kBottomRight = '\xBC';
constexpr char kHorizontal = '\xCD';
constexpr char kVertical[] = "\xBA";

// For a window from column 0 to 80 the corners stand at indexes 0 and 80 and the terminator at 81,
// which makes 82 bytes.
constexpr uint32_t kWorkLineSize = ROF_SCREEN_COLUMNS + 2;  // the right edge may be column 80
constexpr uint8_t kRowsAroundMessage = 10;

ROF_BACKGROUND_PAINTER* g_painter;
void* g_painter_context;

bool IsWholeScreen(const ROF_WINDOW& window) {
    return window.Top == 0 && window.Left == 0 && window.Right == ROF_SCREEN_COLUMNS - 1 &&
           window.Bottom == RofGetScreenRows() - 1;
}

// The smallest windows have none: nothing would be left inside their frames.
bool HasShadow(const ROF_WINDOW& window) {
    const bool on = window.UseStyle ? RofGetScreenStyle()->Shadow != 0 : window.Shadow;
    // The shadow takes the last row and column of the rectangle. With Top 5 and Bottom 8 the frame
    // ends at row 7 and one row stays inside; Bottom 7 would leave none.
    const bool has_room = window.Bottom > window.Top + 2 && window.Right > window.Left + 2;
    return on && has_room && !IsWholeScreen(window);
}

// The window is left pointing to `frame` and `panel`, so both must live as long as it is used.
// Call this before the shadow shrinks the window: on 25 rows, a rectangle ending at row 25 and
// column 80 would shrink to 24 and 79 and pass for the whole screen.
void TakeStyle(ROF_WINDOW* window, ROF_COLOR_PAIR* frame, ROF_COLOR_PAIR* panel) {
    const ROF_SCREEN_STYLE& style = *RofGetScreenStyle();
    const bool whole = IsWholeScreen(*window);
    *frame = whole ? ROF_COLOR_PAIR{style.ScreenFrameBackground, style.ScreenFrameForeground}
                   : ROF_COLOR_PAIR{style.FrameBackground, style.FrameForeground};
    *panel = {style.PanelBackground, style.PanelForeground};
    window->Frame = (whole ? style.ScreenFrame : style.Frame) != 0 ? frame : nullptr;
    window->Panel = !whole && style.Panel != 0 ? panel : nullptr;
    window->Background = style.WindowBackground;
    window->Fill = true;
}

// Expects the rectangle already shrunk by one, so that row Bottom + 1 and column Right + 1 are
// still the caller's.
void DrawShadow(const ROF_WINDOW& window) {
    (void)RofSetBackground(ROF_BLACK);
    for (int row = window.Top + 1; row <= window.Bottom; ++row) {
        RofPutSpaces(row, window.Right + 1, 1);
    }
    // Without a frame the body begins at Left + 1 instead of Left, and the shadow moves along with
    // it.
    const int first = window.Left + (window.Frame != nullptr ? 1 : 2);
    RofPutSpaces(window.Bottom + 1, first, window.Right + 2 - first);
}

// Writes `line` up to index `span` but no terminator, so the buffer must hold zeros behind that.
void DrawFrame(const ROF_WINDOW& window, char* line) {
    const size_t span = window.Right - window.Left;
    RofUseColors(window.Frame->Foreground, window.Frame->Background);
    memset(line, kHorizontal, span);
    line[0] = kBottomLeft;
    line[span] = kBottomRight;
    RofPutText(window.Bottom, window.Left, line);

    // The horizontal run is still in the buffer, so only the corners change. The bottom edge went
    // first because the title now overwrites part of the run.
    line[0] = kTopLeft;
    line[span] = kTopRight;
    if (window.Title != nullptr) {
        const size_t length = std::min(strlen(window.Title), span - 1);
        // An odd remainder goes to the right: with span 8 and a title of 2 it starts at index 3,
        // with two line characters before it and three behind.
        memcpy(line + (span - length) / 2, window.Title, length);
    }
    RofPutText(window.Top, window.Left, line);

    for (int row = window.Top + 1; row < window.Bottom; ++row) {
        RofPutText(row, window.Left, kVertical);
        RofPutText(row, window.Right, kVertical);
    }
}

void DrawBody(const ROF_WINDOW& window) {
    const int inset = window.Frame != nullptr ? 1 : 0;
    // With a frame this is the space between the two sides; without one it reaches from Left + 1
    // to Right, and column Left is not painted.
    const int width = window.Right - window.Left - inset;
    (void)RofSetBackground(window.Background);
    for (int row = window.Top + inset; row <= window.Bottom - inset; ++row) {
        RofPutSpaces(row, window.Left + 1, width);
    }

    // The panel stays one cell inside a framed body, so small windows go without it.
    if (window.Panel == nullptr || width <= 4 || window.Bottom - window.Top <= 4) return;
    (void)RofSetBackground(window.Panel->Background);
    for (int row = window.Top + 2; row <= window.Bottom - 2; ++row) {
        RofPutSpaces(row, window.Left + 2, width - 2);
    }
}

// Of the line that begins here, with `rest` characters to go.
size_t LineLength(const char* text, size_t rest, size_t width) {
    size_t chunk = rest;
    if (rest > width) {
        // The character just behind the width is looked at too, so a word that exactly fills the
        // line stays whole: "ab cd   ef" at width 5 gives "ab cd".
        chunk = width;
        while (chunk > 0 && text[chunk] != ' ') --chunk;
        // No blank to break at: the word is cut at the width, since a length of 0 would not
        // advance the caller.
        if (chunk == 0) chunk = width;
    }
    // A line feed inside the chunk ends the line sooner.
    return std::find(text, text + chunk, '\n') - text;
}

}  // namespace

ROF_STATUS RofDrawWindow(const ROF_WINDOW* window) {
    if (window == nullptr) return VEK_INVALID_PARAMETER;
    // At least one row and one column must remain between the edges. Bottom and Right may lie one
    // past the last row and column of the screen.
    if (window->Right <= window->Left + 1 || window->Bottom <= window->Top + 1 ||
        window->Bottom > RofGetScreenRows() || window->Right > ROF_SCREEN_COLUMNS) {
        return RofReport(ROF_OUT_OF_RANGE);
    }
    // Allocated before anything is painted, so a failure leaves the screen as it was.
    char* line = VekAllocate<char>(kWorkLineSize);
    if (line == nullptr) return ROF_NO_WORK_MEMORY;

    const ROF_KEPT_COLORS colors;
    ROF_WINDOW drawn = *window;
    ROF_COLOR_PAIR frame;
    ROF_COLOR_PAIR panel;
    if (drawn.UseStyle) TakeStyle(&drawn, &frame, &panel);
    if (HasShadow(*window)) {
        --drawn.Right;
        --drawn.Bottom;
        DrawShadow(drawn);
    }
    if (drawn.Frame != nullptr) DrawFrame(drawn, line);
    if (drawn.Fill) DrawBody(drawn);
    VekFreeMemory(line);
    return VEK_SUCCESS;
}

// For rows 5 to 11 and columns 10 to 19 with a shadow this gives rows 6 to 9 and columns 11 to 17.
// Nothing is checked here: a tiny window yields an empty area.
ROF_AREA RofInsideOf(const ROF_WINDOW& window) {
    const int shadow = HasShadow(window) ? 1 : 0;
    return {window.Top + 1, window.Left + 1, window.Bottom - shadow - 1, window.Right - shadow - 1};
}

void RofWindowPrintf(ROF_WINDOW* window, const char* format, ...) {
    if (window == nullptr) return;
    char text[1500];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);

    const ROF_AREA inside = RofInsideOf(*window);
    const int rows = inside.Rows();
    const int columns = inside.Columns();
    if (rows <= 0 || columns <= 0 || rows > ROF_MAX_SCREEN_ROWS || columns > ROF_SCREEN_COLUMNS) {
        return;
    }
    ROF_TEXT_LINES lines(rows, columns);
    if (lines.Block == nullptr) return;
    // Stays set in the caller's record; the filled body wipes the text printed before.
    window->Fill = true;
    RofWrapText(text, lines.Lines, &lines.Count, &lines.Longest, rows, columns);
    // Only lack of memory stops the printing. A window refused as out of range still gets its
    // text, without a frame.
    if (RofDrawWindow(window) == ROF_NO_WORK_MEMORY) return;
    // Goes through all rows, not just lines.Count, so the unused lines must be empty strings.
    for (int i = 0; i < rows; ++i) RofPutText(inside.Top + i, inside.Left, lines.Lines[i]);
}

void RofDrawDesktop() {
    RofUseColors(RofGetWindowForeground(), RofGetWindowBackground());
    RofClearScreen();
    if (RofGetScreenStyle()->ScreenFrame == 0) return;
    (void)RofSetBackground(RofGetScreenFrameBackground());
    RofPutSpaces(RofGetScreenRows() - 1, ROF_SCREEN_COLUMNS - 1, 1);
    (void)RofSetBackground(RofGetWindowBackground());
    // This rectangle counts as the whole screen, so it takes the screen frame's colours and has
    // neither shadow nor panel.
    const ROF_WINDOW whole_screen = {.Bottom = static_cast<uint8_t>(RofGetScreenRows() - 1),
                                     .Right = ROF_SCREEN_COLUMNS - 1,
                                     .UseStyle = true};
    (void)RofDrawWindow(&whole_screen);
}

// The last row free for use: of 25 rows, 23 with a screen frame and 24 without.
uint8_t RofGetBottomRow() {
    return RofGetScreenRows() - (RofGetScreenStyle()->ScreenFrame == 1 ? 2 : 1);
}

// Only the pointers are kept, so `context` must stay valid until the painter is replaced or
// cleared.
ROF_STATUS RofSetBackgroundPainter(ROF_BACKGROUND_PAINTER* painter, void* context) {
    g_painter = painter;
    g_painter_context = context;
    return VEK_SUCCESS;
}

ROF_STATUS RofClearBackgroundPainter() { return RofSetBackgroundPainter(nullptr, nullptr); }

ROF_STATUS RofPaintBackground() {
    // A painter of the program's own wins over the desktop, also in window mode.
    if (g_painter != nullptr) {
        g_painter(g_painter_context);
    } else if (RofIsWindowMode()) {
        RofDrawDesktop();
    } else {
        RofClearScreen();
    }
    return VEK_SUCCESS;
}

void RofWrapText(const char* text, char* const* lines, uint8_t* count, uint8_t* longest,
                 int32_t maximum, uint16_t width) {
    *count = *longest = 0;
    if (text == nullptr || width == 0) return;
    // The line count is returned in 8 bits.
    maximum = std::min<int32_t>(maximum, UINT8_MAX);
    const char* const end = text + strlen(text);
    // Leading line ends make no empty lines. A carriage return further on is kept as text.
    text += strspn(text, "\r\n");
    while (text != end && *count < maximum) {
        const size_t length = LineLength(text, end - text, width);
        // Each buffer needs width + 1 bytes, for a full line and its terminator.
        char* line = lines[(*count)++];
        memcpy(line, text, length);
        line[length] = '\0';
        *longest = std::clamp<size_t>(length, *longest, UINT8_MAX);

        text += length;
        // The first separator belongs to the line just stored. Further blanks vanish, and each
        // further line feed stores an empty line while there is room: "one\n\ntwo" gives "one", ""
        // and "two".
        if (*text == ' ' || *text == '\n') ++text;
        for (; *text == ' ' || *text == '\n'; ++text) {
            if (*text == '\n' && *count < maximum) lines[(*count)++][0] = '\0';
        }
    }
}

void RofWrapMessageText(const char* text, char* const* lines, uint8_t* count, uint8_t* longest) {
    RofWrapText(text, lines, count, longest, RofGetMessageLineLimit(), ROF_MESSAGE_WIDTH);
}

// 25 rows allow 15 lines; with 10 rows or fewer the limit is 0 and no line is stored.
uint8_t RofGetMessageLineLimit() { return std::max(RofGetScreenRows() - kRowsAroundMessage, 0); }
