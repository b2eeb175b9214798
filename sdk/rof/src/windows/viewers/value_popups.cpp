#include "rof/value_popups.h"

#include <algorithm>
#include <cstring>

#include "rof/text.h"
#include "vek/os.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr uint32_t kMostBinaryDigits = 8;
constexpr int32_t kNibbleSpacing = 5;  // four bits and a blank
constexpr int32_t kLabelWidth = 5;     // "Bin: "
constexpr int32_t kLeastInnerWidth = 17;
constexpr int32_t kLastInnerColumn = 78;

char binary_text[kNibbleSpacing * kMostBinaryDigits];

struct PLACE {
    int32_t Row;
    int32_t Column;
};

PLACE CursorPlace() {
    uint8_t row = 0;
    uint8_t column = 0;
    (void)RofGetCursorPos(&row, &column);
    return {row, column};
}

// The column of a window's left edge that puts its right edge on the screen's.
int32_t RightmostColumn(int32_t inner_width) { return std::max(kLastInnerColumn - inner_width, 0); }

void InitField(ROF_CONTROL* field, int32_t kind, uint8_t width, const char* text) {
    (void)RofInitControl(field, kind, true);
    field->Width = width;
    field->EditOptions = ROF_EDIT_OPTION_ONLY_TEXT;  // another key would end the run, and save
    field->Escape = RofOnEscEvent;
    FormatText(field->Text, "%s", text);
}

void FrameAtCursor(ROF_CONTROL* field) {
    const PLACE cursor = CursorPlace();
    const int32_t top = std::min(cursor.Row, std::max(RofGetScreenRows() - 3, 0));
    const int32_t left = std::min(cursor.Column, RightmostColumn(field->Width));
    RofDrawStyledWindow(top, left, top + 2, left + field->Width + 1, nullptr);
    field->Row = RofPlace(top + 1);
    field->Column = RofPlace(left + 1);
}

// Turns the digits into upper case, up to the first character that is none; false if there is one.
bool NormalizeHex(char* text) {
    for (; RofIsHexDigit(*text); ++text) *text = RofToUpper(*text);
    return *text == '\0';
}

void PadWithZeros(char (&text)[ROF_TEXT_SIZE], size_t digits) {
    const size_t length = strlen(text);
    if (length >= digits || digits >= ROF_TEXT_SIZE) return;
    memmove(text + digits - length, text, length + 1);
    memset(text, '0', digits - length);
}

// False after Esc, whose event is not left for the screen below.
bool HandOut(const ROF_CONTROL& field, char* text) {
    if (RofGetPendingEvent() == ROF_EVENT_ESC) {
        RofSetPendingEvent(ROF_EVENT_NONE);
        return false;
    }
    strcpy(text, field.Text);
    return true;
}

bool MayEnd(ROF_CONTROL* field) {
    return RofGetPendingEvent() == ROF_EVENT_ESC || NormalizeHex(field->Text);
}

// ---- The binary popup: controls[0] is the hexadecimal field, 1 to `digits` are the nibbles

void GoOnFromNibble(ROF_CONTROL* nibble, ROF_EDIT_RESULT key) {
    RofSetPendingEvent(static_cast<uint16_t>(nibble->UserNumber));
}

void InitNibbles(ROF_CONTROL* controls, uint32_t digits, PLACE corner) {
    for (uint32_t i = 1; i <= digits; ++i) {
        ROF_CONTROL& nibble = controls[i];
        RofInitValueButton(&nibble, corner.Row + 2, controls[0].Column + kNibbleSpacing * (i - 1),
                           4, "");
        nibble.Left = &controls[i > 1 ? i - 1 : digits];
        nibble.Right = &controls[i < digits ? i + 1 : 1];
        nibble.Up = &controls[0];
        nibble.Accept = RofEditNibbleBits;
        nibble.OnFunctionKey = GoOnFromNibble;
        nibble.Escape = RofOnEscEvent;
        nibble.SecondUserPointer = &controls[0];
        nibble.UserNumber = i;
        nibble.Value = digits - i;
    }
    if (digits > 0) controls[0].Down = &controls[1];
}

void DrawBinaryFrame(PLACE corner, int32_t inner_width, uint32_t digits) {
    const auto [top, left] = corner;
    RofDrawStyledWindow(top, left, top + 6, left + inner_width + 1, nullptr);
    RofUseWindowColors();
    RofPutText(top + 1, left + 1, "Hex: ");
    RofPutText(top + 2, left + 1, "Bin: ");
    RofPutText(top + 3, left + 1, "Bit# ");
    RofPutText(top + 5, left + 1,
               inner_width <= 24   ? "ENT=save ESC=quit"
               : inner_width <= 39 ? "[ENTER]=save   [ESC]=quit"
                                   : "[ENTER] on hex=save  [ESC]=quit no save");
    for (uint32_t i = 0; i < digits; ++i) {
        RofPutFormatted(top + 3, left + 1 + kLabelWidth + kNibbleSpacing * i, "  %.2u ",
                        4 * (digits - 1 - i));
    }
}

void DrawValue(ROF_CONTROL* controls, uint32_t digits) {
    RofRedrawControl(&controls[0]);
    const char* hex = controls[0].Text;
    const size_t length = strlen(hex);
    for (uint32_t i = 1; i <= digits; ++i) {
        const uint32_t weight = controls[i].Value;
        const uint64_t digit = weight < length ? RofHexToUint64N(hex + length - weight - 1, 1) : 0;
        strcpy(controls[i].Text, RofToBinaryText(static_cast<uint32_t>(digit), 1, false));
        RofRedrawControl(&controls[i]);
    }
}

void RunBinaryPopup(ROF_CONTROL* controls, uint32_t digits) {
    RofSetPendingEvent(ROF_EVENT_NONE);
    for (;;) {
        DrawValue(controls, digits);
        const uint16_t focus = RofGetPendingEvent();
        RofSetPendingEvent(ROF_EVENT_NONE);
        RofRunControls(&controls[focus <= digits ? focus : 0]);
        const uint16_t event = RofGetPendingEvent();
        const bool on_nibble = event >= 1 && event <= digits;
        if (!on_nibble && MayEnd(&controls[0])) return;
    }
}

template <typename T>
void StoreAs(void* variable, uint64_t value) {
    const T narrow = static_cast<T>(value);
    memcpy(variable, &narrow, sizeof narrow);
}

void StoreBoundValue(const ROF_CONTROL& field) {
    if (field.UserPointer == nullptr) return;
    const uint64_t value = RofHexToUint64(field.Text);
    if (field.Width == 2) StoreAs<uint8_t>(field.UserPointer, value);
    if (field.Width == 4) StoreAs<uint16_t>(field.UserPointer, value);
    if (field.Width == 8) StoreAs<uint32_t>(field.UserPointer, value);
    if (field.Width == 16) StoreAs<uint64_t>(field.UserPointer, value);
}

}  // namespace

bool RofHexPopup(char* text, uint8_t width) {
    const ROF_KEPT_SCREEN screen;
    ROF_CONTROL field;
    InitField(&field, ROF_CONTROL_HEX_ARROWS, width, text);
    FrameAtCursor(&field);
    do {
        RofSetPendingEvent(ROF_EVENT_NONE);  // an Esc that ended an earlier screen
        RofRunControls(&field);
    } while (!MayEnd(&field));
    return HandOut(field, text);
}

bool RofPromptHexValue(char* text, uint8_t width) { return RofHexPopup(text, width); }

bool RofHexBinaryPopup(char* text, uint8_t width, int32_t field_kind) {
    if (width > kMostBinaryDigits) return RofHexPopup(text, width);
    const auto digits = static_cast<uint32_t>(strnlen(text, ROF_TEXT_SIZE - 1));
    ROF_CONTROL* controls = VekAllocate<ROF_CONTROL>(digits + 1);
    if (controls == nullptr) return false;
    const ROF_KEPT_SCREEN screen;

    int32_t inner_width = kLabelWidth + kNibbleSpacing * digits;
    PLACE corner = CursorPlace();
    if (inner_width + corner.Column + 7 > 79) corner.Column = RightmostColumn(inner_width);
    if (corner.Row + 6 >= RofGetScreenRows()) corner.Row = std::max(RofGetScreenRows() - 7, 0);
    inner_width = std::max(inner_width, kLeastInnerWidth);
    corner.Column = std::min(corner.Column, RightmostColumn(inner_width));

    ROF_CONTROL& field = controls[0];
    InitField(&field,
              field_kind == ROF_CONTROL_HEX_OVERTYPE_ARROWS ? field_kind : ROF_CONTROL_HEX_ARROWS,
              width, text);
    field.Row = RofPlace(corner.Row + 1);
    field.Column = RofPlace(corner.Column + 1 + kLabelWidth);
    field.Foreground = RofGetHotKeyForeground();
    field.AcceptEnds = true;
    InitNibbles(controls, digits, corner);
    DrawBinaryFrame(corner, inner_width, digits);
    RunBinaryPopup(controls, digits);

    const bool saved = HandOut(field, text);
    VekFreeMemory(controls);
    return saved;
}

bool RofEditHexBinary(char* text, uint8_t width) {
    return RofHexBinaryPopup(text, width, ROF_CONTROL_HEX_ARROWS);
}

bool RofEditHexBinaryValue(char* text, uint8_t width) { return RofEditHexBinary(text, width); }

bool RofEditHexBinaryOvertype(char* text, uint8_t width) {
    return RofHexBinaryPopup(text, width, ROF_CONTROL_HEX_OVERTYPE_ARROWS);
}

bool RofEditHexBinaryOvertypeValue(char* text, uint8_t width) {
    return RofEditHexBinaryOvertype(text, width);
}

void RofEditNibbleBits(ROF_CONTROL* nibble) {
    auto* owner = static_cast<ROF_CONTROL*>(nibble->SecondUserPointer);
    PadWithZeros(owner->Text, nibble->UserNumber + nibble->Value);

    const ROF_KEPT_SCREEN screen;
    ROF_CONTROL field;
    InitField(&field, ROF_CONTROL_BITS_ARROWS, nibble->Width, nibble->Text);
    FrameAtCursor(&field);
    do {
        RofRunControls(&field);
    } while (field.Text[strspn(field.Text, "01")] != '\0');

    // After Esc the digit stays: the nibble does not show what has just been typed above it.
    if (HandOut(field, nibble->Text)) {
        const bool lower_case = owner->Text[0] >= 'a' && owner->Text[0] <= 'z';
        const char* digits = lower_case ? "0123456789abcdef" : "0123456789ABCDEF";
        owner->Text[strlen(owner->Text) - nibble->Value - 1] =
            digits[RofBinaryTextToUint(nibble->Text) & 0xF];
    }
    // After Esc too: without an event the popup would end, and save a half-edited value.
    RofSetPendingEvent(static_cast<uint16_t>(nibble->UserNumber));
}

void RofEditBoundValue(ROF_CONTROL* field) {
    char before[ROF_TEXT_SIZE];
    strcpy(before, field->Text);
    RofEditHexBinaryValue(field->Text, field->Width);
    if (strcmp(before, field->Text) != 0) {
        // Drawing would pad a short text with blanks, and "12  " is read back as 0x1222.
        PadWithZeros(field->Text, field->Width);
        field->Modified = true;
        StoreBoundValue(*field);
    }
    RofRedrawControl(field);
    RofMemoryEditorFocus() = field;
}

char* RofToBinaryText(uint32_t value, uint32_t digits, bool grouped) {
    memset(binary_text, 0, sizeof binary_text);
    char* next = binary_text;
    for (uint32_t bit = 4 * std::min(digits, kMostBinaryDigits); bit-- > 0;) {
        *next++ = (value >> bit & 1) != 0 ? '1' : '0';
        if (grouped && bit % 4 == 0 && bit != 0) *next++ = ' ';
    }
    return binary_text;
}

char* RofHexTextToBinaryText(const char* text, bool grouped) {
    if (text == nullptr) return nullptr;
    return RofToBinaryText(static_cast<uint32_t>(RofHexToUint64(text)),
                           static_cast<uint32_t>(strlen(text)), grouped);
}

int32_t RofBinaryTextToUint(const char* text) {
    uint32_t value = 0;
    for (; *text != '\0'; ++text) value = value << 1 | (*text == '1');
    return static_cast<int32_t>(value);
}
