#include "windows/drawing.h"

#include <algorithm>

namespace {

constexpr struct {
    ROF_STATUS Status;
    const char* Text;
} kStatusTexts[] = {
    {ROF_INITIALIZATION_FAILED, "ROF library initialization failed"},
    {ROF_OUT_OF_RANGE, "ROF Out of range error"},
    {ROF_ALLOCATION_FAILED, "ROF allocation failed"},
    {ROF_NO_KEYSTROKE, "No keystroke was read"},
    {ROF_USER_EXIT, "ROF user exit"},
};

bool MoveTo(int32_t row, int32_t column) {
    if (row < 0 || row > UINT8_MAX || column < 0 || column > UINT8_MAX) return false;
    return RofSetCursorPos(row, column) == VEK_SUCCESS;
}

}  // namespace

void RofUseColors(int32_t text, int32_t background) {
    (void)RofSetForeground(text);
    (void)RofSetBackground(background);
}

void RofPutText(int32_t row, int32_t column, const char* text) {
    if (MoveTo(row, column)) RofPrint("%s", text);
}

void RofPutCutText(int32_t row, int32_t column, int32_t width, const char* text) {
    if (width > 0 && MoveTo(row, column)) RofPrint("%.*s", width, text);
}

void RofPutSpaces(int32_t row, int32_t column, int32_t count) {
    if (MoveTo(row, column)) RofPrint("%*s", std::clamp<int32_t>(count, 0, ROF_SCREEN_COLUMNS), "");
}

ROF_AREA RofDrawStyledWindow(int32_t top, int32_t left, int32_t bottom, int32_t right,
                             const char* title) {
    const ROF_SCREEN_STYLE& style = *RofGetScreenStyle();
    const ROF_COLOR_PAIR frame = {style.FrameBackground, style.FrameForeground};
    const ROF_COLOR_PAIR panel = {style.PanelBackground, style.PanelForeground};
    const bool shadow = style.Shadow != 0;
    // A rectangle may reach one row and one column beyond the screen, and no further.
    if (shadow && bottom < RofGetScreenRows()) ++bottom;
    if (shadow && right < ROF_SCREEN_COLUMNS) ++right;
    const ROF_WINDOW window = {.Top = static_cast<uint8_t>(top),
                               .Left = static_cast<uint8_t>(left),
                               .Bottom = static_cast<uint8_t>(bottom),
                               .Right = static_cast<uint8_t>(right),
                               .Fill = true,
                               .Background = style.WindowBackground,
                               .Shadow = shadow,
                               .Title = title,
                               .Frame = style.Frame != 0 ? &frame : nullptr,
                               .Panel = style.Panel != 0 ? &panel : nullptr};
    (void)RofDrawWindow(&window);
    return RofInsideOf(window);
}

ROF_STATUS RofReport(ROF_STATUS status) {
    for (const auto& row : kStatusTexts) {
        if (row.Status == status) return VekRegisterStatus(status, row.Text);
    }
    return status;
}
