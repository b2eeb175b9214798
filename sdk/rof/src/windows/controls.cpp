/*
 * Sets up, draws and runs the controls of a form: edit fields, buttons, progress bars and
 * spinners. RofInitControl fills in the handler pointers, which callers may then replace.
 * RofRunControls runs one control until a key ends it, and helpers turn that key into the control
 * to run next, or null at the end of the form. Two conventions hold throughout: a link to the
 * control itself means no neighbour, and a control that is still Highlighted after its Leave
 * handler has not let the user go. What a box has answered is kept in one variable shared by all
 * forms.
 */
#include "rof/controls.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "rof/screen_events.h"
#include "vek/os.h"
#include "windows/drawing.h"
#include "windows/line_editor.h"

namespace {

constexpr uint8_t kLongestText = ROF_TEXT_SIZE - 1;
constexpr uint8_t kDefaultWidth = 10;
constexpr uint8_t kProgressBarWidth = 78;
constexpr char kSpinnerPhases[] = "-\\|/";

// Frame styles of a progress bar.
constexpr uint8_t kBare = 1;
// The number of a frame style is also its height in rows, shadow included: 3 covers Row to Row +
// 2, 6 covers Row to Row + 5.
constexpr uint8_t kFramed = 3;
constexpr uint8_t kFramedWithShadow = 4;
constexpr uint8_t kPanel = 5;
constexpr uint8_t kPanelWithShadow = 6;

// Tells how each kind of field is edited. A kind without an entry, such as a button, is no edit
// field, and RofRunEditField returns at once.
constexpr struct EDITOR {
    int32_t Kind;
    int32_t CharacterClass;
    bool ArrowsStay;
} kEditors[] = {
    {ROF_CONTROL_TEXT, ROF_CLASS_ANY, false},
    {ROF_CONTROL_HEX_ARROWS, ROF_CLASS_HEX, true},
    {ROF_CONTROL_HEX_OVERTYPE_ARROWS, ROF_CLASS_HEX_NO_BACKSPACE, true},
    {ROF_CONTROL_HEX, ROF_CLASS_HEX, false},
    {ROF_CONTROL_TEXT_ARROWS, ROF_CLASS_ANY, true},
    {ROF_CONTROL_DECIMAL, ROF_CLASS_DIGITS, false},
    {ROF_CONTROL_DECIMAL_ARROWS, ROF_CLASS_DIGITS, true},
    {ROF_CONTROL_BITS, ROF_CLASS_BITS, false},
    {ROF_CONTROL_BITS_ARROWS, ROF_CLASS_BITS, true},
};

// Shared by all forms, so RofRunControls saves it while a control waits for keys. It outlives the
// form, for the caller to read.
uint32_t g_box_result;

const EDITOR* FindEditor(int32_t kind) {
    const EDITOR* editor = std::ranges::find(kEditors, kind, &EDITOR::Kind);
    return editor != std::ranges::end(kEditors) ? editor : nullptr;
}

// These three depend on the order of the ROF_EDIT_RESULT values: a new value put between the two
// ends of a range would count as part of it.
bool IsArrow(ROF_EDIT_RESULT key) { return key >= ROF_EDIT_UP && key <= ROF_EDIT_LEFT; }
bool IsFunctionKey(ROF_EDIT_RESULT key) { return key >= ROF_EDIT_F1 && key <= ROF_EDIT_F10; }
bool IsPagingKey(ROF_EDIT_RESULT key) { return key >= ROF_EDIT_HOME && key <= ROF_EDIT_PAGE_UP; }

// Null: there is none in that direction.
ROF_CONTROL* Neighbour(const ROF_CONTROL* control, ROF_EDIT_RESULT arrow) {
    ROF_CONTROL* link = arrow == ROF_EDIT_UP     ? control->Up
                        : arrow == ROF_EDIT_DOWN ? control->Down
                        : arrow == ROF_EDIT_LEFT ? control->Left
                                                 : control->Right;
    return link != control ? link : nullptr;
}

// In a ring of groups, the one before the control's own. A chain that runs into another ring has
// no such end; the walk stops when it meets a second one of half its speed.
ROF_CONTROL* PreviousGroup(ROF_CONTROL* control) {
    // In the ring A, B, C the walk from A goes to B and C and stops there, since the group after
    // the next is B, as it is for A. Links are compared, not controls, so another control with the
    // same Group ends the walk too. Without any group the control itself is the answer.
    ROF_CONTROL* target = control;
    ROF_CONTROL* slow = control;
    for (bool both = false; target->Group != nullptr && target->Group->Group != control->Group;
         both = !both) {
        target = target->Group;
        if (both) slow = slow->Group;
        if (target == slow) break;
    }
    return target;
}

// Page down goes to the handler of the next group and page up to that of the previous one; other
// keys stay with the control's own. The handler is given the control it belongs to.
void CallFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key) {
    if (key == ROF_EDIT_PAGE_DOWN && control->Group != nullptr) control = control->Group;
    if (key == ROF_EDIT_PAGE_UP) control = PreviousGroup(control);
    control->OnFunctionKey(control, key);
}

// False: the control's handler keeps the user on it.
bool Leave(ROF_CONTROL* control) {
    // The standard handlers clear Highlighted. One that refuses, perhaps because of a wrong entry,
    // leaves it set.
    control->Leave(control);
    return !control->Highlighted;
}

// These three answer the control that is run next, or null when the form has ended.

ROF_CONTROL* Move(ROF_CONTROL* control, ROF_EDIT_RESULT arrow) {
    // Without a neighbour the Leave handler is not even called, so the control stays as it is
    // drawn.
    if (Neighbour(control, arrow) == nullptr || !Leave(control)) return control;
    ROF_CONTROL* neighbour = Neighbour(control, arrow);  // the handler may have changed the links
    return neighbour != nullptr ? neighbour : control;
}

ROF_CONTROL* AfterEditField(ROF_CONTROL* field, ROF_EDIT_RESULT key) {
    const bool has_escape = field->Escape != RofNoAction;
    if (key == ROF_EDIT_ENTER || key == ROF_EDIT_TAB) {
        // Enter and Tab go on to the right or, failing that, down, and reach Accept only in a
        // field with neither neighbour or with AcceptEnds set.
        if (!field->AcceptEnds && (field->Right != field || field->Down != field)) {
            const bool to_right = Neighbour(field, ROF_EDIT_RIGHT) != nullptr;
            return Move(field, to_right ? ROF_EDIT_RIGHT : ROF_EDIT_DOWN);
        }
        if (Leave(field)) field->Accept(field);
    } else if (key == ROF_EDIT_ESC && has_escape) {
        if (Leave(field)) field->Escape(field);
    } else if ((IsFunctionKey(key) && has_escape) || IsPagingKey(key)) {
        if (Leave(field)) CallFunctionKey(field, key);
    } else if (key != ROF_EDIT_NO_CONTROL) {
        return field;
    }
    return nullptr;
}

ROF_CONTROL* AfterButton(ROF_CONTROL* button, ROF_EDIT_RESULT key) {
    // The button is run again and is still highlighted, so nothing is drawn anew.
    if (key == ROF_EDIT_ESC && button->Escape == RofNoAction) return button;
    // Leaving comes before the handlers, so that they find the button in its normal colors and may
    // open a screen of their own.
    button->Leave(button);
    if (key == ROF_EDIT_ENTER) {
        button->Accept(button);
    } else if (key == ROF_EDIT_ESC) {
        button->Escape(button);
    } else {
        CallFunctionKey(button, key);
    }
    return nullptr;
}

// Undoes itself when called twice, so both callers look at Highlighted first; one call too many
// would leave the button in the wrong colors.
void SwapColors(ROF_CONTROL* control) {
    std::swap(control->Foreground, control->HighlightForeground);
    std::swap(control->Background, control->HighlightBackground);
}

uint32_t EditOptions(const ROF_CONTROL* field) {
    // For a plain text field the options count only if TextHasOptions is set; other kinds use them
    // as they are.
    return field->Kind != ROF_CONTROL_TEXT || field->TextHasOptions ? field->EditOptions : 0;
}

// Of a text longer than the field, the part where editing begins.
void PutPaddedText(const ROF_CONTROL* field) {
    const size_t length = strlen(field->Text);
    const bool at_end = (EditOptions(field) & ROF_EDIT_OPTION_AT_END) != 0;
    // With 12 characters in a field of 10, editing at the end shows the text from its third
    // character on. The format below then pads or cuts to exactly the width.
    const char* part = field->Text + (at_end && length > field->Width ? length - field->Width : 0);
    char text[ROF_SCREEN_COLUMNS + 1];
    FormatText(text, "%-*.*s", field->Width, field->Width, part);
    RofPutText(field->Row, field->Column, text);
}

bool HasShadow(const ROF_CONTROL* bar) {
    return bar->FrameStyle == kFramedWithShadow || bar->FrameStyle >= kPanelWithShadow;
}

void DrawProgressFrame(const ROF_CONTROL* bar) {
    // The window merely points to these two pairs, so both must live until it has been drawn.
    const ROF_COLOR_PAIR frame =
        bar->UseStyleColors ? ROF_COLOR_PAIR{RofGetFrameBackground(), RofGetFrameForeground()}
                            : ROF_COLOR_PAIR{bar->HighlightBackground, bar->HighlightForeground};
    const ROF_COLOR_PAIR panel = {bar->Background, bar->Foreground};
    const ROF_WINDOW window = {
        .Top = bar->Row,
        .Left = bar->Column,
        .Bottom = static_cast<uint8_t>(bar->Row + bar->FrameStyle - 1),
        .Right = static_cast<uint8_t>(bar->Column + bar->Width - 1),
        .Fill = true,
        .Background = bar->UseStyleColors ? RofGetWindowBackground() : bar->Background,
        .Shadow = HasShadow(bar),
        .Frame = &frame,
        .Panel = bar->FrameStyle >= kPanel ? &panel : nullptr};
    (void)RofDrawWindow(&window);
}

}  // namespace

// Clears the whole control, so position, text and links are set after this call. Every handler
// gets at least an empty function except the two that run before a control, which is why
// RofRunControls checks just those for null.
ROF_STATUS RofInitControl(ROF_CONTROL* control, int32_t kind, bool use_style) {
    if (control == nullptr || kind < 0 || kind > ROF_CONTROL_BITS_ARROWS) {
        return VEK_INVALID_PARAMETER;
    }
    *control = {};
    control->Kind = kind;
    control->Width = kDefaultWidth;
    control->FrameStyle = kBare;
    control->Left = control->Right = control->Up = control->Down = control;
    control->Run = control->Leave = control->Accept = control->Escape = RofNoAction;
    control->OnFunctionKey = RofNoFunctionKey;
    control->UseStyleColors = use_style;
    control->Visible = true;

    // A progress bar takes the window colors even without the style.
    const bool window_colors = use_style || kind == ROF_CONTROL_PROGRESS_BAR;
    control->Foreground = window_colors ? RofGetWindowForeground() : RofGetForeground();
    control->Background = window_colors ? RofGetWindowBackground() : RofGetBackground();
    control->HighlightForeground = RofGetSelectionForeground();
    control->HighlightBackground = RofGetSelectionBackground();

    if (kind == ROF_CONTROL_PROGRESS_BAR) {
        control->FrameStyle = RofGetScreenStyle()->Shadow != 0 ? kFramedWithShadow : kFramed;
        control->Width = kProgressBarWidth;
        control->Draw = control->Accept = RofDrawProgressBar;
    } else if (kind == ROF_CONTROL_SPINNER) {
        control->HighlightForeground = use_style ? RofGetFrameForeground() : RofGetForeground();
        control->HighlightBackground = use_style ? RofGetFrameBackground() : RofGetBackground();
        control->Width = 1;
        control->Text[0] = kSpinnerPhases[0];
        control->Draw = RofDrawSpinner;
        // Accept of a spinner draws it, and each drawing moves it on by one phase.
        control->Accept = RofRedrawControl;
    } else {
        control->Run = RofRunControls;
        control->Draw = kind == ROF_CONTROL_BUTTON ? RofDrawButton : RofDrawEditField;
        control->Leave = kind == ROF_CONTROL_BUTTON ? RofButtonLeave : RofEditFieldLeave;
    }
    return VEK_SUCCESS;
}

void RofRunControls(ROF_CONTROL* control) {
    while (control != nullptr) {
        if (control->BeforeRun != nullptr) control->BeforeRun(control);
        if (control->SecondBeforeRun != nullptr) control->SecondBeforeRun(control);
        const bool is_button = control->Kind == ROF_CONTROL_BUTTON;
        // Screens that a hot key opens meanwhile leave an event and a result that are none of ours.
        const uint16_t event = RofGetPendingEvent();
        const uint32_t box_result = g_box_result;
        const ROF_EDIT_RESULT key = is_button ? RofRunButton(control) : RofRunEditField(control);
        // Must come before the key is acted on: Accept and Escape handlers set the box result
        // themselves, and restoring it later would wipe that out.
        RofSetPendingEvent(event);
        g_box_result = box_result;
        if (IsArrow(key)) {
            control = Move(control, key);
        } else {
            control = is_button ? AfterButton(control, key) : AfterEditField(control, key);
        }
    }
}

ROF_EDIT_RESULT RofRunEditField(ROF_CONTROL* control) {
    const EDITOR* editor = control != nullptr ? FindEditor(control->Kind) : nullptr;
    if (editor == nullptr) return ROF_EDIT_NO_CONTROL;
    const ROF_KEPT_COLORS colors;
    RofShowCursor(true);
    RofUseColors(control->HighlightForeground, control->HighlightBackground);
    PutPaddedText(control);
    control->Highlighted = true;
    // The text is compared as a whole, so typing something and taking it back does not count as a
    // change. Modified is only set here, not cleared.
    char before[ROF_TEXT_SIZE];
    memcpy(before, control->Text, sizeof before);

    const uint32_t options = EditOptions(control);
    size_t column = control->Column;
    // In plain mode the line editor leaves the cursor where it finds it.
    if (!RofIsWindowMode() && (options & ROF_EDIT_OPTION_AT_END) != 0) {
        // A text of 12 characters at column 70 would put the cursor in column 82; the next step
        // holds it at 79, the last one.
        column += std::min<size_t>(strlen(control->Text), control->Width);
        column = std::min<size_t>(column, ROF_SCREEN_COLUMNS - 1);
    }
    (void)RofSetCursorPos(control->Row, column);
    const ROF_EDIT_RESULT result = RofEditLine(control->Text, control->Width,
                                               editor->CharacterClass, options, editor->ArrowsStay);
    if (strcmp(before, control->Text) != 0) control->Modified = true;
    return result;
}

ROF_EDIT_RESULT RofRunButton(ROF_CONTROL* control) {
    if (control == nullptr) return ROF_EDIT_NO_CONTROL;
    RofShowCursor(false);
    // A button that is run again without having been left is highlighted already; swapping once
    // more would turn it back.
    if (!control->Highlighted) {
        SwapColors(control);
        RofDrawButton(control);
        control->Highlighted = true;
    }
    for (;;) {
        ROF_KEY key;
        (void)RofGetKey(&key);
        ROF_EDIT_RESULT result;
        if (!RofGetKeyResult(key, &result)) continue;
        if (result == ROF_EDIT_INSERT || result == ROF_EDIT_DELETE) continue;
        // Tab counts as the arrow to the right. Arrows without a neighbour are swallowed below, so
        // the button waits for another key.
        if (result == ROF_EDIT_TAB) result = ROF_EDIT_RIGHT;
        if (!IsArrow(result) || Neighbour(control, result) != nullptr) return result;
    }
}

void RofDrawEditField(ROF_CONTROL* control) {
    if (control == nullptr) return;
    const ROF_KEPT_COLORS colors;
    RofShowCursor(true);
    RofUseColors(control->Foreground, control->Background);
    PutPaddedText(control);
}

void RofDrawButton(ROF_CONTROL* control) {
    if (control == nullptr) return;
    const ROF_KEPT_COLORS colors;
    // Leaves room in Text for the terminating null after the padding.
    control->Width = std::min(control->Width, kLongestText);
    const size_t length = strlen(control->Text);
    if (length < control->Width) {
        // The blanks stay in Text: "OK" with width 10 is ten characters long from now on. A longer
        // text is not cut.
        memset(control->Text + length, ' ', control->Width - length);
        control->Text[control->Width] = '\0';
    }
    RofUseColors(control->Foreground, control->Background);
    RofPutText(control->Row, control->Column, control->Visible ? control->Text : "");
}

void RofDrawProgressBar(ROF_CONTROL* control) {
    if (control == nullptr) return;
    // Limited before drawing because the style also gives the height of the frame.
    control->FrameStyle = std::min(control->FrameStyle, kPanelWithShadow);
    if (control->FrameStyle >= kFramed) DrawProgressFrame(control);
    RofDrawProgressFill(control);
}

void RofDrawProgressFill(ROF_CONTROL* control) {
    if (control == nullptr) return;
    const int inset = control->FrameStyle >= kPanel ? 2 : control->FrameStyle >= kFramed ? 1 : 0;
    // A standard bar with shadow is 78 wide with an inset of 1, which leaves 78 - 2 - 1 = 75
    // cells. At 50 percent 37 of them are filled, and the label "50" starts at cell 38.
    const int width = control->Width - 2 * inset - (HasShadow(control) ? 1 : 0);
    const int percent = std::min(control->Value, 100u);
    char label[sizeof "100"];
    const int label_length = FormatText(label, "%d", percent);
    const int label_start = (control->Width - label_length) / 2;

    const ROF_KEPT_COLORS colors;
    for (int i = 0; i < width; ++i) {
        const bool filled = i < width * percent / 100;
        RofUseColors(filled ? control->HighlightForeground : control->Foreground,
                     filled ? control->HighlightBackground : control->Background);
        const bool under_label = i >= label_start && i < label_start + label_length;
        // Drawn cell by cell, so the colors can change in the middle of the label.
        const char cell[] = {under_label ? label[i - label_start] : ' ', '\0'};
        RofPutText(control->Row + inset, control->Column + inset + i, cell);
    }
}

void RofDrawSpinner(ROF_CONTROL* control) {
    if (control == nullptr) return;
    const uint32_t width = std::min(control->Width, kLongestText);
    // The value moves on before drawing and wraps round: one column goes through the phases 0 to
    // 3, while a width of 5 has six steps, from no dot to five.
    if (++control->Value > (width == 1 ? strlen(kSpinnerPhases) - 1 : width)) control->Value = 0;
    if (width == 1) {
        control->Text[0] = kSpinnerPhases[control->Value];
    } else {
        memset(control->Text, ' ', width);
        memset(control->Text, '.', control->Value);
        control->Text[width] = '\0';
    }
    const ROF_KEPT_COLORS colors;
    RofUseColors(control->Foreground, control->Background);
    RofPutText(control->Row, control->Column, control->Text);
}

void RofRedrawControl(ROF_CONTROL* control) {
    if (control != nullptr) control->Draw(control);
}

void RofEditFieldLeave(ROF_CONTROL* control) {
    if (control == nullptr) return;
    RofShowCursor(false);
    // Clearing this is what lets the user go; a handler of one's own that accepts the entry must
    // do it too.
    control->Highlighted = false;
    RofDrawEditField(control);
}

void RofButtonLeave(ROF_CONTROL* control) {
    if (control == nullptr || !control->Highlighted) return;
    SwapColors(control);
    RofDrawButton(control);
    control->Highlighted = false;
}

// Also serves as a mark: AfterEditField and AfterButton compare Escape with its address to see
// whether Esc does anything. Another empty function in its place would make Esc end the form.
void RofNoAction(ROF_CONTROL* control) {}

void RofNoFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key) {}

void RofSetBoxResult(ROF_CONTROL* control) {
    if (control == nullptr) return;
    g_box_result = control->Value;
    // As Accept of a button this comes after the button has been left; RofButtonLeave then sees
    // that it is no longer highlighted and returns.
    control->Leave(control);
}

void RofCancelBox(ROF_CONTROL* control) {
    // Done even for a null control, so it can also be called without a form.
    RofResetBoxResult();
    if (control != nullptr) control->Leave(control);
}

void RofResetBoxResult() { g_box_result = ROF_BOX_CANCEL; }

uint32_t RofGetBoxResult() { return g_box_result; }
