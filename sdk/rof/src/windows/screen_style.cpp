#include "rof/screen_style.h"

#include "vek/os.h"
#include "windows/drawing.h"

namespace {

ROF_SCREEN_STYLE g_default_style;
ROF_SCREEN_STYLE* g_style = &g_default_style;

void Take(int32_t* field, int32_t color) {
    if (color <= ROF_WHITE) *field = color;
}

void GivePanelTheWindowColors(ROF_SCREEN_STYLE* style) {
    style->PanelForeground = style->WindowForeground;
    style->PanelBackground = style->WindowBackground;
}

}  // namespace

ROF_STATUS RofInitScreenStyle(ROF_SCREEN_STYLE* style) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    style->WindowBackground = style->FrameBackground = style->HotKeyBackground = ROF_BLUE;
    style->WindowForeground = style->FrameForeground = ROF_WHITE;
    style->Frame = 1;
    style->ScreenFrame = style->Shadow = style->Panel = 0;
    style->SelectionBackground = ROF_LIGHT_GREY;
    style->SelectionForeground = ROF_BLACK;
    style->HotKeyForeground = ROF_YELLOW;
    return VEK_SUCCESS;
}

ROF_STATUS RofCreateScreenStyle(ROF_SCREEN_STYLE** style) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    *style = VekAllocate<ROF_SCREEN_STYLE>();
    return RofInitScreenStyle(*style);
}

ROF_STATUS RofDestroyScreenStyle(ROF_SCREEN_STYLE* style) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    if (style == g_style) g_style = &g_default_style;
    if (style != &g_default_style) VekFreeMemory(style);
    return VEK_SUCCESS;
}

ROF_STATUS RofCopyDefaultScreenStyle(ROF_SCREEN_STYLE* style) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    *style = g_default_style;
    return VEK_SUCCESS;
}

void RofResetScreenStyle() {
    g_style = &g_default_style;
    (void)RofInitScreenStyle(g_style);
}

ROF_STATUS RofSelectScreenStyle(ROF_SCREEN_STYLE* style) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    if (style->Panel == 0) GivePanelTheWindowColors(style);
    g_style = style;
    RofUseColors(style->WindowForeground, style->WindowBackground);
    return VEK_SUCCESS;
}

ROF_SCREEN_STYLE* RofGetScreenStyle() { return g_style; }

ROF_STATUS RofSetColorTheme(uint32_t theme) {
    (void)RofInitScreenStyle(g_style);
    if (theme > ROF_THEME_CYAN) return VEK_INVALID_PARAMETER;
    if (theme == ROF_THEME_CYAN) {
        g_style->WindowBackground = g_style->FrameBackground = g_style->HotKeyBackground = ROF_CYAN;
        g_style->SelectionForeground = ROF_WHITE;
        g_style->SelectionBackground = g_style->HotKeyForeground = ROF_BLACK;
    }
    return RofSetShadow(g_style, theme != ROF_THEME_FLAT);
}

ROF_STATUS RofSetWindowColors(ROF_SCREEN_STYLE* style, int32_t text, int32_t background) {
    if (style == nullptr || text > ROF_WHITE || background > ROF_WHITE)
        return VEK_INVALID_PARAMETER;
    style->WindowForeground = text;
    style->WindowBackground = background;
    return VEK_SUCCESS;
}

ROF_STATUS RofSetShadow(ROF_SCREEN_STYLE* style, bool on) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    style->Shadow = on;
    return VEK_SUCCESS;
}

ROF_STATUS RofSetPanel(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    style->Panel = on;
    if (on) {
        Take(&style->PanelForeground, text);
        Take(&style->PanelBackground, background);
    } else {
        GivePanelTheWindowColors(style);
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofSetScreenFrame(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    style->ScreenFrame = on;
    Take(&style->ScreenFrameForeground, text);
    Take(&style->ScreenFrameBackground, background);
    return VEK_SUCCESS;
}

ROF_STATUS RofSetFrame(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    style->Frame = on;
    Take(&style->FrameForeground, text);
    Take(&style->FrameBackground, background);
    return VEK_SUCCESS;
}

ROF_STATUS RofSetSelectionColors(ROF_SCREEN_STYLE* style, int32_t background, int32_t text) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    Take(&style->SelectionBackground, background);
    Take(&style->SelectionForeground, text);
    return VEK_SUCCESS;
}

ROF_STATUS RofSetHotKeyColors(ROF_SCREEN_STYLE* style, int32_t background, int32_t text) {
    if (style == nullptr) return VEK_INVALID_PARAMETER;
    Take(&style->HotKeyBackground,
         background == ROF_STYLE_COLOR ? style->SelectionBackground : background);
    Take(&style->HotKeyForeground, text == ROF_STYLE_COLOR ? style->SelectionForeground : text);
    return VEK_SUCCESS;
}

int32_t RofGetWindowBackground() { return g_style->WindowBackground; }
int32_t RofGetWindowForeground() { return g_style->WindowForeground; }
int32_t RofGetFrameBackground() { return g_style->FrameBackground; }
int32_t RofGetFrameForeground() { return g_style->FrameForeground; }
int32_t RofGetScreenFrameBackground() { return g_style->ScreenFrameBackground; }
int32_t RofGetScreenFrameForeground() { return g_style->ScreenFrameForeground; }
int32_t RofGetPanelBackground() { return g_style->PanelBackground; }
int32_t RofGetPanelForeground() { return g_style->PanelForeground; }
int32_t RofGetSelectionBackground() { return g_style->SelectionBackground; }
int32_t RofGetSelectionForeground() { return g_style->SelectionForeground; }
int32_t RofGetHotKeyBackground() { return g_style->HotKeyBackground; }
int32_t RofGetHotKeyForeground() { return g_style->HotKeyForeground; }
