/*
 * Shows boxes that wait for an answer, and notices that stay until they are taken down. The calls
 * for messages and input keep the screen and pass through RofShowBox, which wraps the text, draws
 * the window and hands over to RofRunBoxButtons. There a small form of controls runs, whose
 * handlers leave the answer in a shared box result; it is reset before the form starts and read
 * after it ends. A notice has no controls: RofShowNotice stores screen, cursor and colours in
 * variables of this file, and RofHideNotice puts them back, so there can be only one at a time.
 */
#include "rof/message_box.h"

#include <algorithm>
#include <cstdio>

#include "vek/os.h"
#include "windows/drawing.h"
#include "windows/text_lines.h"

namespace {

// Enough for the largest set of buttons as well as for an input field with its two buttons.
constexpr int kMostControls = 3;
// Every label is padded to this width, and SetUpButtons places the buttons by it without gaps.
constexpr int kButtonWidth = 10;
constexpr size_t kLongestMessage = 1500;
constexpr char kNoMemory[] = "Error: Memory allocation for GUI object failed!";

struct BUTTON {
    const char* Label;
    uint32_t Result;
};
constexpr BUTTON kOk = {"    OK    ", ROF_BOX_OK};
constexpr BUTTON kCancel = {"  CANCEL  ", ROF_BOX_CANCEL};
constexpr BUTTON kYes = {"    YES   ", ROF_BOX_YES};
constexpr BUTTON kNo = {"    NO    ", ROF_BOX_NO};
constexpr BUTTON kAbort = {"  ABORT   ", ROF_BOX_ABORT};
constexpr BUTTON kRetry = {"  RETRY   ", ROF_BOX_RETRY};

constexpr struct BUTTON_SET {
    uint32_t Kind;
    int Count;
    BUTTON Buttons[kMostControls];
} kButtonSets[] = {
    {ROF_BOX_KIND_OK, 1, {kOk}},
    {ROF_BOX_KIND_OK_CANCEL, 2, {kOk, kCancel}},
    {ROF_BOX_KIND_YES_NO, 2, {kYes, kNo}},
    {ROF_BOX_KIND_YES_NO_CANCEL, 3, {kYes, kNo, kCancel}},
    {ROF_BOX_KIND_ABORT_RETRY, 2, {kAbort, kRetry}},
    {ROF_BOX_KIND_ABORT_RETRY_CANCEL, 3, {kAbort, kRetry, kCancel}},
    {ROF_BOX_KIND_TEXT_INPUT, 2, {kOk, kCancel}},
    {ROF_BOX_KIND_DECIMAL_INPUT, 2, {kOk, kCancel}},
};

ROF_SCREEN_CELL g_under_notice[ROF_SCREEN_CELLS];
ROF_CURSOR g_cursor_under_notice = {0, 0, true};
ROF_COLOR_PAIR g_colors_under_notice = {ROF_STYLE_COLOR, ROF_STYLE_COLOR};  // none yet
char g_input[ROF_TEXT_SIZE];

const BUTTON_SET& ButtonsOf(uint32_t kind) {
    const BUTTON_SET* set = std::ranges::find(kButtonSets, kind, &BUTTON_SET::Kind);
    // An unknown kind gets the first set, so the one with OK alone has to stay in front.
    return set != std::ranges::end(kButtonSets) ? *set : kButtonSets[0];
}

void SetUpButtons(ROF_CONTROL* buttons, const BUTTON_SET& set, int row, int column, int width,
                  ROF_COLOR_PAIR colors) {
    // Centres the row: two buttons in a width of 40 begin 10 columns further right.
    column += (width - kButtonWidth * set.Count) / 2;
    for (int i = 0; i < set.Count; ++i) {
        ROF_CONTROL* button = &buttons[i];
        (void)RofInitControl(button, ROF_CONTROL_BUTTON, true);
        FormatText(button->Text, "%s", set.Buttons[i].Label);
        button->Value = set.Buttons[i].Result;
        button->Row = row;
        button->Column = column + i * kButtonWidth;
        button->Foreground = colors.Foreground;
        button->Background = colors.Background;
        button->Accept = RofSetBoxResult;
        button->Escape = RofCancelBox;
        if (i > 0) button->Left = button - 1;
        if (i + 1 < set.Count) button->Right = button + 1;
    }
}

// OK and CANCEL stand behind the field and are set up.
void SetUpField(ROF_CONTROL* field, uint32_t kind, int row, int column, int width,
                const char* text) {
    (void)RofInitControl(
        field, kind == ROF_BOX_KIND_TEXT_INPUT ? ROF_CONTROL_TEXT : ROF_CONTROL_DECIMAL, true);
    FormatText(field->Text, "%s", text != nullptr ? text : "");
    // The field stands out from the box even while a button is highlighted.
    field->Background = field->HighlightBackground;
    field->EditOptions = ROF_EDIT_OPTION_AT_END;
    field->TextHasOptions = true;
    field->Row = row;
    field->Column = column + 1;
    field->Width = width - 2;
    field->Escape = RofCancelBox;
    // The controls lie side by side in one array, and ok->Right is CANCEL, so Up leads from both
    // buttons to the field.
    ROF_CONTROL* ok = field + 1;
    field->Right = field->Down = ok;
    ok->Left = ok->Up = ok->Right->Up = field;
}

// `background` is that of the box.
ROF_COLOR_PAIR TextColors(int32_t background) {
    // A colour pair begins with the background. With a panel the text stands on that, so the
    // background of the box does not count.
    return RofGetScreenStyle()->Panel != 0
               ? ROF_COLOR_PAIR{RofGetPanelBackground(), RofGetPanelForeground()}
               : ROF_COLOR_PAIR{background, RofGetWindowForeground()};
}

void PutLines(const ROF_TEXT_LINES& text, int row, int column, ROF_COLOR_PAIR colors) {
    RofUseColors(colors.Foreground, colors.Background);
    for (int i = 0; i < text.Count; ++i) RofPutText(row + i, column, text.Lines[i]);
}

int TextWidth(int longest, uint32_t kind, bool input) {
    if (input) return ROF_MESSAGE_WIDTH;
    if (kind == ROF_BOX_KIND_OK && longest < kButtonWidth) return kButtonWidth;
    // Leaves room for two buttons even above a single one. With OK alone, a text of 8 gives 10 and
    // one of 15 gives 20; three buttons need at least 30.
    return std::max(longest, std::max(ButtonsOf(kind).Count, 2) * kButtonWidth);
}

// True: the screen has no rows, and the text has been printed in place of a window.
bool PrintWithoutRows(const char* text) {
    if (RofGetMessageLineLimit() != 0) return false;
    std::printf("%s\n", text != nullptr ? text : "");
    std::fflush(stdout);
    return true;
}

uint32_t ShowOverScreen(const char* text, uint32_t kind, uint32_t color_kind, char* buffer) {
    const ROF_KEPT_SCREEN screen;  // a hot key may open another box over this one
    return RofShowBox(text, kind, color_kind, buffer != nullptr, buffer);
}

// The 0 in the attribute says that the arguments come as a va_list, so the compiler checks only
// the format string.
__attribute__((format(gnu_printf, 2, 0))) void ShowFormatted(uint32_t color_kind,
                                                             const char* format,
                                                             va_list arguments) {
    char text[kLongestMessage + 1];
    FormatTextList(text, sizeof text, format, arguments);
    RofMessageBox(text, ROF_BOX_KIND_OK, color_kind);
}

void ReportLackOfMemory() {
    static bool reporting = false;  // the error box may find no memory either
    VekDebugPrint(VEK_TRACE_ERROR, "%s", kNoMemory);
    if (reporting) return;
    reporting = true;
    // If the error box gets no memory, RofShowBox calls this function again; the flag then ends
    // the recursion after a second trace line.
    RofShowError("%s", kNoMemory);
    reporting = false;
}

}  // namespace

uint32_t RofMessageBox(const char* text, uint32_t kind, uint32_t color_kind) {
    return text != nullptr ? ShowOverScreen(text, kind, color_kind, nullptr) : ROF_BOX_NO_TEXT;
}

void RofShowMessage(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    ShowFormatted(ROF_BOX_COLOR_NORMAL, format, arguments);
    va_end(arguments);
}

void RofShowError(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    ShowFormatted(ROF_BOX_COLOR_ERROR, format, arguments);
    va_end(arguments);
}

char* RofInputBox(const char* prompt, const char* initial, uint32_t mode, uint32_t color_kind) {
    char text[ROF_TEXT_SIZE];  // either argument may be the previous answer
    FormatText(text, "%s", initial != nullptr ? initial : "");
    // Any other mode gives a box with OK but no field, and OK then returns the initial text.
    const uint32_t kind = mode == ROF_INPUT_DIGITS ? ROF_BOX_KIND_DECIMAL_INPUT
                          : mode == ROF_INPUT_TEXT ? ROF_BOX_KIND_TEXT_INPUT
                                                   : ROF_BOX_KIND_OK;
    const bool accepted = ShowOverScreen(prompt, kind, color_kind, text) == ROF_BOX_OK;
    // The answer lasts until the next call. A cancelled box and an accepted empty field both give
    // an empty string.
    FormatText(g_input, "%s", accepted ? text : "");
    return g_input;
}

// Leaves the box on the screen when it returns; ShowOverScreen is what restores the screen behind
// it.
uint32_t RofShowBox(const char* text, uint32_t kind, uint32_t color_kind, bool input,
                    char* buffer) {
    RofResetBoxResult();  // a box that cannot be shown is cancelled, too
    if (PrintWithoutRows(text)) return ROF_BOX_CANCEL;
    ROF_TEXT_LINES lines(RofGetMessageLineLimit(), ROF_MESSAGE_WIDTH);
    if (lines.Block == nullptr) {
        ReportLackOfMemory();
        return ROF_BOX_CANCEL;  // nobody has seen the question
    }
    RofWrapMessageText(text, lines.Lines, &lines.Count, &lines.Longest);

    const ROF_SCREEN_STYLE& style = *RofGetScreenStyle();
    const ROF_COLOR_PAIR frame = {style.FrameBackground, style.FrameForeground};
    const int width = TextWidth(lines.Longest, kind, input);
    const int panel_room = style.Panel != 0 ? 2 : 0;
    ROF_WINDOW window;
    // Three lines on 25 rows without a panel: Top is (25 - 10) / 2 = 7, the text stands in rows 9
    // to 11, the buttons in row 13, and Bottom is 15. An input box has its field in row 13, its
    // buttons in row 15 and Bottom 17.
    window.Top = (RofGetScreenRows() - (lines.Count + 7)) / 2;
    window.Left = (ROF_SCREEN_COLUMNS - width) / 2 - 3;
    window.Bottom = window.Top + lines.Count + (input ? 7 : 5) + panel_room;
    window.Right = window.Left + width + 4 + panel_room;
    window.Fill = true;
    window.Background = color_kind == ROF_BOX_COLOR_ERROR     ? ROF_RED
                        : color_kind == ROF_BOX_COLOR_WARNING ? ROF_BROWN
                                                              : style.WindowBackground;
    const ROF_COLOR_PAIR colors = TextColors(window.Background);
    window.Shadow = style.Shadow != 0;
    window.Frame = &frame;
    // The window only points to the colour pairs, so they have to live until it is drawn.
    window.Panel = style.Panel != 0 ? &colors : nullptr;
    (void)RofDrawWindow(&window);
    PutLines(lines, window.Top + 2, window.Left + 2, colors);
    return RofRunBoxButtons(kind, window.Top + lines.Count + 3, window.Left + 2, width + panel_room,
                            colors.Foreground, colors.Background, buffer);
}

uint32_t RofRunBoxButtons(uint32_t kind, uint8_t row, uint8_t column, uint8_t width,
                          int32_t text_color, int32_t background, char* buffer) {
    ROF_CONTROL* controls = VekAllocate<ROF_CONTROL>(kMostControls);
    if (controls == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    const BUTTON_SET& set = ButtonsOf(kind);
    const bool input = kind == ROF_BOX_KIND_TEXT_INPUT || kind == ROF_BOX_KIND_DECIMAL_INPUT;
    if (input) {
        SetUpButtons(controls + 1, set, row + 2, column, width, {background, text_color});
        SetUpField(controls, kind, row, column, width, buffer);
    } else {
        SetUpButtons(controls, set, row, column, width, {background, text_color});
    }
    for (int i = 0; i < (input ? kMostControls : set.Count); ++i) RofRedrawControl(&controls[i]);

    RofResetBoxResult();  // function and paging keys end the form without setting it
    controls->Run(controls);
    const uint32_t result = RofGetBoxResult();
    // The text has to be copied before the controls are freed. Without OK the buffer stays as it
    // was; it must hold ROF_TEXT_SIZE bytes.
    if (input && result == ROF_BOX_OK && buffer != nullptr) {
        FormatText(buffer, ROF_TEXT_SIZE, "%s", controls->Text);
    }
    VekFreeMemory(controls);
    return result;
}

ROF_STATUS RofShowNotice(const char* text, uint8_t top, uint8_t left, int32_t text_color,
                         int32_t background) {
    (void)RofSaveScreen(g_under_notice);  // RofHideNotice follows after a failure too
    g_cursor_under_notice = RofGetCursor();
    g_colors_under_notice = {RofGetBackground(), RofGetForeground()};
    if (PrintWithoutRows(text)) return VEK_SUCCESS;
    ROF_TEXT_LINES lines(RofGetMessageLineLimit(), ROF_MESSAGE_WIDTH);
    if (lines.Block == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    RofWrapMessageText(text, lines.Lines, &lines.Count, &lines.Longest);

    const ROF_SCREEN_STYLE& style = *RofGetScreenStyle();
    const ROF_COLOR_PAIR frame = {style.FrameBackground, style.FrameForeground};
    const ROF_COLOR_PAIR panel = {style.PanelBackground, style.PanelForeground};
    const int inset = style.Panel != 0 ? 1 : 0;
    ROF_WINDOW window;
    // Zero asks for the centre, so a notice cannot be placed in row 0 or column 0 on request.
    window.Top = top != 0 ? top : (RofGetScreenRows() - lines.Count - 7) / 2;
    window.Left = left != 0 ? left : (ROF_SCREEN_COLUMNS - lines.Longest) / 2;
    window.Shadow = style.Shadow != 0;
    // Counts the text, two borders, two rows for a panel and one for a shadow. Three plain lines
    // give Top + 4, with the text in Top + 1 to Top + 3.
    window.Bottom = window.Top + lines.Count + 1 + 2 * inset + (window.Shadow ? 1 : 0);
    window.Right = window.Left + lines.Longest + 3 + inset;
    window.Fill = true;
    window.Background = background != ROF_STYLE_COLOR ? background : style.WindowBackground;
    window.Frame = style.Frame != 0 ? &frame : nullptr;
    window.Panel = style.Panel != 0 ? &panel : nullptr;
    (void)RofDrawWindow(&window);

    ROF_COLOR_PAIR colors = TextColors(window.Background);
    // Colours given by the caller are set last, so each of them overrides the panel's as well.
    if (text_color != ROF_STYLE_COLOR) colors.Foreground = text_color;
    if (background != ROF_STYLE_COLOR) colors.Background = background;
    PutLines(lines, window.Top + 1 + inset, window.Left + 2, colors);
    return VEK_SUCCESS;
}

void RofHideNotice() {
    {
        // The block ends before the stored colours are set, because the destructor of this object
        // puts back the colours it found and would undo them at the end of the function.
        const ROF_KEPT_COLORS colors;
        (void)RofRestoreScreen(g_under_notice);
    }
    RofUseColors(g_colors_under_notice.Foreground, g_colors_under_notice.Background);
    RofPutCursor(g_cursor_under_notice);
}
