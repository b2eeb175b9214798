// Screen styles: the colour schemes that windows and controls draw with. One is current.
// Setters answer 1 for a null style and pass over a colour above ROF_WHITE.
// The console itself takes changed window colours with RofSelectScreenStyle or the next desktop.
#pragma once
#include <cstdint>

#include "rof/console.h"

struct ROF_SCREEN_STYLE {
    int32_t WindowBackground;
    int32_t WindowForeground;
    uint8_t Frame;
    int32_t FrameBackground;
    int32_t FrameForeground;
    uint8_t ScreenFrame;  // around the desktop
    int32_t ScreenFrameBackground;
    int32_t ScreenFrameForeground;
    uint8_t Shadow;
    uint8_t Panel;  // an inner area of every window
    int32_t PanelBackground;
    int32_t PanelForeground;
    int32_t SelectionBackground;
    int32_t SelectionForeground;
    int32_t HotKeyForeground;
    int32_t HotKeyBackground;
};

constexpr uint32_t ROF_THEME_SHADOW = 0;
constexpr uint32_t ROF_THEME_FLAT = 1;
constexpr uint32_t ROF_THEME_CYAN = 2;

// White on blue with frames. The colours of screen frame and panel stay as they were.
ROF_STATUS RofInitScreenStyle(ROF_SCREEN_STYLE* style);
// 1 and a null style without memory.
ROF_STATUS RofCreateScreenStyle(ROF_SCREEN_STYLE** style);
// The default style takes the place of a current one.
ROF_STATUS RofDestroyScreenStyle(ROF_SCREEN_STYLE* style);
ROF_STATUS RofCopyDefaultScreenStyle(ROF_SCREEN_STYLE* style);
// Initialises the default style and makes it current, without applying its colours.
void RofResetScreenStyle();
// The style is not copied. Its window colours become the console's.
ROF_STATUS RofSelectScreenStyle(ROF_SCREEN_STYLE* style);
ROF_SCREEN_STYLE* RofGetScreenStyle();
// Initialises the current style first, also for an unknown theme, which answers 1.
ROF_STATUS RofSetColorTheme(uint32_t theme);

// Takes both colours or, answering 1, none.
ROF_STATUS RofSetWindowColors(ROF_SCREEN_STYLE* style, int32_t text, int32_t background);
ROF_STATUS RofSetShadow(ROF_SCREEN_STYLE* style, bool on);
// A panel that is off takes the window's colours.
ROF_STATUS RofSetPanel(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background);
ROF_STATUS RofSetScreenFrame(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background);
ROF_STATUS RofSetFrame(ROF_SCREEN_STYLE* style, bool on, int32_t text, int32_t background);
// These two take the background first. For hot keys ROF_STYLE_COLOR is the selection's colour.
ROF_STATUS RofSetSelectionColors(ROF_SCREEN_STYLE* style, int32_t background, int32_t text);
ROF_STATUS RofSetHotKeyColors(ROF_SCREEN_STYLE* style, int32_t background, int32_t text);

// Of the current style.
int32_t RofGetWindowBackground();
int32_t RofGetWindowForeground();
int32_t RofGetFrameBackground();
int32_t RofGetFrameForeground();
int32_t RofGetScreenFrameBackground();
int32_t RofGetScreenFrameForeground();
int32_t RofGetPanelBackground();
int32_t RofGetPanelForeground();
int32_t RofGetSelectionBackground();
int32_t RofGetSelectionForeground();
int32_t RofGetHotKeyBackground();
int32_t RofGetHotKeyForeground();
