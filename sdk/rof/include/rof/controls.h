// Edit fields, buttons, progress bar and busy indicator. A form is a set of controls joined by
// their neighbour links; its owner initialises them, places them and replaces handlers.
// A control points to itself, so it must not be moved after RofInitControl.
#pragma once
#include <cstdint>

#include "rof/keyboard.h"

// In the kinds that end in _ARROWS, Left and Right move within the text, not to a neighbour.
constexpr int32_t ROF_CONTROL_TEXT = 0;  // passes over its EditOptions
constexpr int32_t ROF_CONTROL_HEX_ARROWS = 1;
constexpr int32_t ROF_CONTROL_HEX_OVERTYPE_ARROWS = 2;  // without Backspace
constexpr int32_t ROF_CONTROL_HEX = 3;
constexpr int32_t ROF_CONTROL_TEXT_ARROWS = 4;
constexpr int32_t ROF_CONTROL_DECIMAL = 5;
constexpr int32_t ROF_CONTROL_DECIMAL_ARROWS = 6;
constexpr int32_t ROF_CONTROL_BUTTON = 7;
constexpr int32_t ROF_CONTROL_PROGRESS_BAR = 8;
constexpr int32_t ROF_CONTROL_SPINNER = 9;
constexpr int32_t ROF_CONTROL_BITS = 10;
constexpr int32_t ROF_CONTROL_BITS_ARROWS = 11;

constexpr uint32_t ROF_TEXT_SIZE = 80;  // with the terminator

struct ROF_CONTROL;
using ROF_CONTROL_HANDLER = void(ROF_CONTROL* control);
using ROF_FUNCTION_KEY_HANDLER = void(ROF_CONTROL* control, ROF_EDIT_RESULT key);

struct ROF_CONTROL {
    int32_t Kind;
    uint32_t EditOptions;  // of RofEditLine
    uint8_t Row;
    uint8_t Column;
    uint8_t Width;
    // Of a progress bar: 1 and 2 bare, 3 framed, 5 with a panel too; 4 and 6 add a shadow.
    uint8_t FrameStyle;
    uint32_t Value;  // result of a button, index of an item, percentage, phase
    uint32_t UserNumber;
    void* UserPointer;
    char Text[ROF_TEXT_SIZE];
    uint32_t HotKey;
    int32_t Foreground;  // a highlighted button holds the two pairs swapped
    int32_t Background;
    int32_t HighlightForeground;
    int32_t HighlightBackground;
    ROF_CONTROL* Left;  // the control itself: no neighbour
    ROF_CONTROL* Right;
    ROF_CONTROL* Up;
    ROF_CONTROL* Down;
    ROF_CONTROL* Group;  // whose OnFunctionKey gets Page Down; Page Up walks the chain of groups
    ROF_CONTROL_HANDLER* BeforeRun;  // may be null
    ROF_CONTROL_HANDLER* Run;
    ROF_CONTROL_HANDLER* Leave;  // keeps the user in an edit field by leaving it highlighted
    ROF_CONTROL_HANDLER* Draw;
    ROF_CONTROL_HANDLER* SecondBeforeRun;  // may be null
    ROF_CONTROL_HANDLER* Accept;
    ROF_CONTROL_HANDLER* Escape;  // RofNoAction: Esc is ignored, in an edit field F1 to F10 too
    ROF_FUNCTION_KEY_HANDLER* OnFunctionKey;  // also Home, End and the page keys
    bool UseStyleColors;
    bool Highlighted;
    bool Modified;  // set by an edit, cleared by the owner
    void* SecondUserPointer;
    bool Visible;         // of a button
    bool AcceptEnds;      // Enter and Tab in an edit field accept, and do not move on
    bool TextHasOptions;  // a ROF_CONTROL_TEXT heeds its EditOptions after all
};

// 1, with the record untouched, for an unknown kind.
ROF_STATUS RofInitControl(ROF_CONTROL* control, int32_t kind, bool use_style);
// Runs the form from this control on, until an Accept, Escape or OnFunctionKey has been called.
void RofRunControls(ROF_CONTROL* control);
ROF_EDIT_RESULT RofRunEditField(ROF_CONTROL* control);
ROF_EDIT_RESULT RofRunButton(ROF_CONTROL* control);

// The console's colours stay. A button's text is padded to its width in the record itself.
void RofDrawEditField(ROF_CONTROL* control);
void RofDrawButton(ROF_CONTROL* control);
void RofDrawProgressBar(ROF_CONTROL* control);
void RofDrawProgressFill(ROF_CONTROL* control);  // without the frame
void RofDrawSpinner(ROF_CONTROL* control);       // one step further
void RofRedrawControl(ROF_CONTROL* control);

void RofEditFieldLeave(ROF_CONTROL* control);
void RofButtonLeave(ROF_CONTROL* control);
void RofNoAction(ROF_CONTROL* control);
void RofNoFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key);

// ---- The one result of the box that is running

constexpr uint32_t ROF_BOX_CANCEL = 11;

// Accept and Escape of a box: the control's value or ROF_BOX_CANCEL, then the control's Leave.
void RofSetBoxResult(ROF_CONTROL* control);
void RofCancelBox(ROF_CONTROL* control);
void RofResetBoxResult();  // to ROF_BOX_CANCEL
uint32_t RofGetBoxResult();
