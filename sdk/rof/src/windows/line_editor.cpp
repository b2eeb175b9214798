#include "windows/line_editor.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "rof/text.h"
#include "vek/os.h"
#include "windows/drawing.h"

namespace {

constexpr struct {
    uint8_t Code;
    bool ExtendedOnly;
    ROF_EDIT_RESULT Result;
} kResults[] = {
    {ROF_KEY_ENTER, false, ROF_EDIT_ENTER},    {ROF_KEY_TAB, false, ROF_EDIT_TAB},
    {ROF_KEY_ESC, false, ROF_EDIT_ESC},        {ROF_KEY_UP, true, ROF_EDIT_UP},
    {ROF_KEY_DOWN, true, ROF_EDIT_DOWN},       {ROF_KEY_RIGHT, true, ROF_EDIT_RIGHT},
    {ROF_KEY_LEFT, true, ROF_EDIT_LEFT},       {ROF_KEY_HOME, true, ROF_EDIT_HOME},
    {ROF_KEY_END, true, ROF_EDIT_END},         {ROF_KEY_PAGE_DOWN, true, ROF_EDIT_PAGE_DOWN},
    {ROF_KEY_PAGE_UP, true, ROF_EDIT_PAGE_UP}, {ROF_KEY_DELETE, true, ROF_EDIT_DELETE},
    {ROF_KEY_INSERT, true, ROF_EDIT_INSERT},
};

struct PLACE {
    uint8_t Row;
    uint8_t Column;
};

struct LINE {
    char* Text;
    size_t Length;
    size_t Position;
    size_t Width;
    PLACE Start;
    bool ShowsPart = false;  // the text was longer than the field
};

PLACE Cursor() {
    PLACE place = {};
    (void)RofGetCursorPos(&place.Row, &place.Column);
    return place;
}

void MoveCursor(PLACE from, int columns) {
    const int column = std::clamp<int>(from.Column + columns, 0, ROF_SCREEN_COLUMNS);
    RofPutCursor({from.Row, static_cast<uint8_t>(column), RofIsCursorVisible()});
}

void ShowPart(const LINE& line) {
    const size_t first = line.Position - std::min(line.Position, line.Width);
    const int width = static_cast<int>(line.Width);
    char part[ROF_SCREEN_COLUMNS];
    FormatText(part, "%-*.*s", width, width, line.Text + first);
    RofPutText(line.Start.Row, line.Start.Column, part);
    MoveCursor(line.Start, static_cast<int>(line.Position - first));
}

void Echo(const char* text) {
    std::fputs(text, stdout);
    std::fflush(stdout);
}

bool IsInClass(char c, int32_t character_class) {
    switch (character_class) {
        case ROF_CLASS_DIGITS:
            return RofIsDecimalDigit(c);
        case ROF_CLASS_DIGITS_AND_DOT:
            return RofIsDecimalDigit(c) || c == '.';
        case ROF_CLASS_HEX:
        case ROF_CLASS_HEX_NO_BACKSPACE:
            return RofIsHexDigit(c);
        case ROF_CLASS_BITS:
            return c == '0' || c == '1';
        default:
            return true;
    }
}

void Backspace(LINE* line) {
    const PLACE cursor = Cursor();
    if (line->Position == 0 || (RofIsWindowMode() && cursor.Column == 0)) return;
    if (line->Position == line->Length) --line->Length;
    line->Text[--line->Position] = '\0';
    if (!RofIsWindowMode()) return Echo("\b \b");
    if (line->ShowsPart) return ShowPart(*line);
    // In the middle also what stands behind the gap, since the text ends there now.
    RofPutSpaces(cursor.Row, cursor.Column - 1,
                 std::max<int32_t>(line->Length - line->Position, 1));
    MoveCursor(cursor, -1);
}

void Type(LINE* line, char c) {
    char* typed = line->Text + line->Position++;
    *typed = c;
    line->Length = std::max(line->Length, line->Position);
    const char text[] = {c, '\0'};
    if (!RofIsWindowMode()) return Echo(text);
    if (line->ShowsPart) return ShowPart(*line);
    const PLACE cursor = Cursor();
    // With what stands behind a gap that this has filled.
    RofPutCutText(cursor.Row, cursor.Column, line->Text + line->Length - typed, typed);
    MoveCursor(cursor, 1);
}

void Step(LINE* line, int direction) {
    if (!RofIsWindowMode() || line->Position == (direction < 0 ? 0 : line->Length)) return;
    if (direction > 0 && line->Text[line->Position] == '\0') return;  // a gap
    line->Position += direction;
    if (line->ShowsPart) return ShowPart(*line);
    MoveCursor(Cursor(), direction);
}

// A hot key may show a page meanwhile, which leaves other colours and the cursor elsewhere.
ROF_KEY NextKey() {
    ROF_KEY key;
    if (RofIsWindowMode()) {
        const ROF_KEPT_COLORS colors;
        const ROF_KEPT_CURSOR cursor;
        (void)RofGetKey(&key);
    } else {
        (void)RofGetKey(&key);
    }
    return key;
}

ROF_EDIT_RESULT Edit(LINE* line, int32_t character_class, bool only_text, bool arrows_stay) {
    for (;;) {
        const ROF_KEY key = NextKey();
        ROF_EDIT_RESULT result;
        if (key.Code == ROF_KEY_BACKSPACE && character_class != ROF_CLASS_HEX_NO_BACKSPACE) {
            Backspace(line);
        } else if (RofGetKeyResult(key, &result)) {
            const bool is_arrow = result == ROF_EDIT_LEFT || result == ROF_EDIT_RIGHT;
            if (is_arrow && arrows_stay) {
                Step(line, result == ROF_EDIT_LEFT ? -1 : 1);
            } else if (!only_text || result < ROF_EDIT_F1) {
                return result;
            }
        } else if (line->Position < line->Width && key.Ordinary == 1 &&
                   IsInClass(key.Code, character_class)) {
            Type(line, key.Code);
        }
    }
}

}  // namespace

bool RofGetKeyResult(const ROF_KEY& key, ROF_EDIT_RESULT* result) {
    if (key.Ordinary == 0 && key.Code >= ROF_KEY_F1 && key.Code <= ROF_KEY_F10) {
        *result = ROF_EDIT_RESULT(ROF_EDIT_F1 + key.Code - ROF_KEY_F1);
        return true;
    }
    for (const auto& row : kResults) {
        if (row.Code != key.Code || (row.ExtendedOnly && key.Ordinary != 0)) continue;
        *result = row.Result;
        return true;
    }
    return false;
}

ROF_EDIT_RESULT RofEditLine(char* text, uint8_t width, int32_t character_class, uint32_t options,
                            bool arrows_stay) {
    if (text == nullptr) return ROF_EDIT_ENTER;
    LINE line = {text, strlen(text), 0, std::min<size_t>(width, ROF_SCREEN_COLUMNS - 1), Cursor()};
    const bool cursor_was_visible = RofIsCursorVisible();
    if ((options & ROF_EDIT_OPTION_AT_END) != 0) {
        line.Position = line.Length;
        if (RofIsWindowMode()) MoveCursor(line.Start, line.Length);  // else it is there already
    }
    if (RofIsWindowMode()) {
        RofShowCursor(true);
        line.ShowsPart = line.Length > line.Width;
        if (line.ShowsPart) ShowPart(line);
    }
    const ROF_EDIT_RESULT result =
        Edit(&line, character_class, (options & ROF_EDIT_OPTION_ONLY_TEXT) != 0, arrows_stay);
    text[line.Length] = '\0';
    if (RofIsWindowMode()) RofShowCursor(cursor_was_visible);
    return result;
}
