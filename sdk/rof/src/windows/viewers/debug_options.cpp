#include "rof/debug_options.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "rof/control_layout.h"
#include "vek/os.h"
#include "windows/viewers/debug_outputs.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr ROF_DEBUG_CATEGORY kCategories[] = {
    {"Application Prints", VEK_TRACE_BASIC},
    {"MAC Register Reads", VEK_TRACE_MAC_READ},
    {"MAC Register Writes", VEK_TRACE_MAC_WRITE},
    {"Transmit Setup Flow", VEK_TRACE_TRANSMIT},
    {"Receive Setup Flow", VEK_TRACE_RECEIVE},
    {"TX/RX Looping Flow", VEK_TRACE_DESCRIPTORS},
    {"Shared Code", VEK_TRACE_HARDWARE_CODE},
    {"PHY Register Reads", VEK_TRACE_PHY_READ},
    {"PHY Register Writes", VEK_TRACE_PHY_WRITE},
    {"Initialization Flow", VEK_TRACE_INIT},
    {"Adapter Release Flow", VEK_TRACE_RELEASE},
    {"Adapter Reset Flow", VEK_TRACE_START},
    {"Link Reset Flow", VEK_TRACE_LINK},
    {"Get Link Flow", VEK_TRACE_LOOPBACK},
    {"OS Specific Trace", VEK_TRACE_OS},
    {"App Function Trace", VEK_TRACE_FRONT_END},
    {"SDK Function Trace", VEK_TRACE_ENTRY},
    {"Kernel Level Debug", VEK_TRACE_DRIVER},
    {"EEPROM Access Flow", VEK_TRACE_EEPROM},
    {"Flash Access Flow", VEK_TRACE_FLASH},
    {"Diagnostic Test Debug", VEK_TRACE_DIAGNOSTICS},
    {"Memory Allocation Debug", VEK_TRACE_MEMORY},
    {"Bus Scan Flow", VEK_TRACE_PCI},
    {"Diagnostic Failures", VEK_TRACE_ERROR},
    {"Timesync SV Test Logs", VEK_TRACE_TIME_SYNC},
    {"Reserved For User", 0x8000'0000},
};

// In the order of ROF_DEBUG_OUTPUT.
constexpr const char* kOffers[] = {
    "- Send debug output to debugger                               ",
    "- Send debug output to file                                   ",
    "- Send debug output to syslog                                 ",
};

constexpr uint32_t kMostRowsOfOneColumn = 15;
constexpr int32_t kLegendColumn = 4;
constexpr int32_t kRightColumn = 78;  // of the frame
constexpr uint16_t kToggledEvent = ROF_EVENT_KEY_BASE;

ROF_CONTROL* focus;  // from which the screen goes on

void FocusWithEvent(ROF_CONTROL* control, uint16_t event) {
    focus = control;
    RofSetPendingEvent(event);
}

void DrawMark(const ROF_CONTROL& field, const char* mark) {
    RofUseColors(RofGetHotKeyForeground(), RofGetWindowBackground());
    RofPutText(field.Row, field.Column - 3, mark);
    RofUseWindowColors();
}

void InitControl(ROF_CONTROL* control, int64_t row, int32_t column, const char* text,
                 ROF_CONTROL_HANDLER* accept) {
    (void)RofInitControl(control, ROF_CONTROL_BUTTON, true);
    FormatText(control->Text, "%s", text);
    control->Width = static_cast<uint8_t>(strlen(control->Text));
    control->Row = RofPlace(row);
    control->Column = RofPlace(column);
    control->Accept = accept;
    control->Escape = RofOnDebugEsc;
    control->OnFunctionKey = RofOnDebugFunctionKey;
}

void InitButton(ROF_CONTROL* button, int32_t row, const char* text, ROF_CONTROL_HANDLER* accept) {
    InitControl(button, row, kLegendColumn, text, accept);
    button->Foreground = RofGetHotKeyForeground();
    button->Background = RofGetHotKeyBackground();
}

// `f7` is null on a screen without that button.
void InitFields(ROF_CONTROL* fields, const ROF_DEBUG_CATEGORY* categories, uint32_t count,
                ROF_CONTROL* f6, ROF_CONTROL* f7) {
    if (f7 != nullptr) (void)RofLinkControls(f6, f7, true);
    if (count == 0) return;
    const uint32_t on_left = count > kMostRowsOfOneColumn ? count / 2 : count;
    for (uint32_t i = 0; i < count; ++i) {
        ROF_CONTROL* field = &fields[i];
        const bool right = i >= on_left;
        const uint32_t row = right ? i - on_left : i;
        InitControl(field, 2 + row, right ? 48 : 8, categories[i].Name, RofToggleDebugCategory);
        field->UserNumber = i;
        field->Value = static_cast<uint32_t>(categories[i].MaskBit);
        field->Down = f6;
        if (row != 0) (void)RofLinkControls(field - 1, field, true);
        if (right && row == 0) field->Up = f7 != nullptr ? f7 : &fields[count - 1];
        if (right && row < on_left) {
            (void)RofLinkControls(&fields[row], field, false);
            (void)RofLinkControls(field, &fields[row], false);
        }
    }
    f6->Up = &fields[on_left - 1];
    (void)RofLinkControls(f7 != nullptr ? f7 : f6, &fields[0], true);
}

void DrawOutputs(const ROF_DEBUG_OUTPUTS& outputs) {
    constexpr char kExit[] = "[ESC]   - Exit with current options. (Mode: Output to";
    constexpr int32_t kWidth = kRightColumn - kLegendColumn;
    char file[ROF_TEXT_SIZE];
    RofUseWindowColors();
    RofPutSpaces(19, kLegendColumn, kWidth);  // a file's name may have been longer
    switch (outputs.Current) {
        case ROF_DEBUG_OUTPUT::DEBUGGER:
            RofPutFormatted(19, kLegendColumn, "%s Debugger)         ", kExit);
            break;
        case ROF_DEBUG_OUTPUT::LOG_FILE:
            FormatText(file, "%s File %s)", kExit, outputs.LogName);
            RofPutCutText(19, kLegendColumn, kWidth, file);
            break;
        case ROF_DEBUG_OUTPUT::SYSLOG:
            RofPutFormatted(19, kLegendColumn, "%s Syslog)           ", kExit);
            break;
    }
    if (RofHasDebugOutputChoice(outputs.Capabilities)) {
        RofPutText(22, 12, kOffers[static_cast<int>(outputs.Offered)]);
    }
}

void RunScreen(ROF_DEBUG_OUTPUTS* outputs, ROF_CONTROL* fields,
               const ROF_DEBUG_CATEGORY* categories, uint32_t count) {
    const bool has_f7 = RofHasDebugOutputChoice(outputs->Capabilities);
    ROF_CONTROL f6;
    ROF_CONTROL f7;
    InitButton(&f6, 21, "[F6]", RofOnDebugF6Button);
    InitButton(&f7, 22, "[F7]", RofOnDebugF7Button);
    InitFields(fields, categories, count, &f6, has_f7 ? &f7 : nullptr);

    const ROF_KEPT_CURSOR cursor;
    (void)RofPaintBackground();
    RofDrawStyledWindow(0, 0, 23, kRightColumn, "[Debug Print Options]");
    DrawOutputs(*outputs);
    RofPutText(20, kLegendColumn, "[ENTER] - Toggle debug print option On/Off (On = *)");
    RofPutText(21, kLegendColumn, "[F6]    - Toggle all options On/Off");
    RofRedrawControl(&f6);
    if (has_f7) RofRedrawControl(&f7);
    RofDrawDebugCategories(fields, count);

    ROF_CONTROL* const focus_below = focus;  // of the same screen, if a hot key opened this one
    FocusWithEvent(count != 0 ? &fields[0] : &f6, ROF_EVENT_NONE);
    while (RofGetPendingEvent() != ROF_EVENT_ESC) {
        RofRunControls(focus);
        if (RofGetPendingEvent() == RofKeyEvent(ROF_EDIT_F6)) {
            VekSetDebugPrintMask(VekGetDebugPrintMask() == 0 ? UINT32_MAX : 0);
            RofDrawDebugCategories(fields, count);
        } else if (RofGetPendingEvent() == RofKeyEvent(ROF_EDIT_F7)) {
            RofSwitchDebugOutput(outputs);
            DrawOutputs(*outputs);
        }
    }
    focus = focus_below;
}

}  // namespace

void RofDebugPrintOptions(const char* log_name, bool* to_file) {
    RofDebugPrintOptionsEx(log_name, to_file, kCategories, std::size(kCategories));
}

void RofDebugPrintOptionsEx(const char* log_name, bool* to_file,
                            const ROF_DEBUG_CATEGORY* categories, uint32_t count) {
    uint32_t capabilities = 0;
    (void)VekGetDebugPrintOutputCapabilities(&capabilities);
    ROF_DEBUG_OUTPUTS outputs =
        RofStartDebugOutput(capabilities, log_name != nullptr ? log_name : "debuglog.log",
                            to_file != nullptr && *to_file);

    ROF_CONTROL* fields = VekAllocate<ROF_CONTROL>(std::max(count, 1u));
    if (fields != nullptr) {
        RunScreen(&outputs, fields, categories, count);
    } else {
        RofTell("Could not allocate memory for Screen Controls");
    }
    VekFreeMemory(fields);
    if (to_file != nullptr) *to_file = outputs.Current == ROF_DEBUG_OUTPUT::LOG_FILE;
}

void RofToggleDebugCategory(ROF_CONTROL* field) {
    FocusWithEvent(field, kToggledEvent);
    const VEK_DEBUG_MASK mask = VekGetDebugPrintMask();
    const bool was_on = (mask & field->Value) != 0;
    VekSetDebugPrintMask(was_on ? mask & ~field->Value : mask | field->Value);
    DrawMark(*field, was_on ? " " : "*");
}

void RofOnDebugEsc(ROF_CONTROL* control) { RofSetPendingEvent(ROF_EVENT_ESC); }
void RofOnDebugF6Button(ROF_CONTROL* control) { FocusWithEvent(control, RofKeyEvent(ROF_EDIT_F6)); }
void RofOnDebugF7Button(ROF_CONTROL* control) { FocusWithEvent(control, RofKeyEvent(ROF_EDIT_F7)); }

void RofOnDebugFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key) {
    if (key == ROF_EDIT_F6 || key == ROF_EDIT_F7) {
        FocusWithEvent(control, RofKeyEvent(key));
    } else {
        RofSetPendingEvent(ROF_EVENT_NONE);
    }
}

void RofDrawDebugCategories(ROF_CONTROL* fields, uint32_t count) {
    RofUseWindowColors();
    for (ROF_CONTROL* field = fields; field != fields + count; ++field) {
        RofPutText(field->Row, field->Column - 4, "( ) ");
        if ((VekGetDebugPrintMask() & field->Value) != 0) DrawMark(*field, "*");
        RofRedrawControl(field);
    }
}
