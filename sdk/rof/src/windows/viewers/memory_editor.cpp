/*
 * Shows a memory buffer as a grid of hexadecimal cells on a text screen and lets the user edit,
 * page through, undo and save it. The layout is computed once from the arguments; then a loop
 * builds the cells of one page, runs the controls and handles the key that ended them, until a key
 * ends the editor. Cells point straight into the caller's buffer, so edits take effect at once,
 * and leaving without saving means copying back what was there at entry. The focused control lives
 * outside the editor's own state, so it is put aside while one editor runs over another.
 */
#include "rof/memory_editor.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "rof/control_layout.h"
#include "rof/message_box.h"
#include "rof/value_popups.h"
#include "vek/os.h"
#include "windows/viewers/viewer_support.h"

namespace {

// A buffer that needs more rows than this gets the paging buttons.
constexpr uint32_t kRowsWithoutPages = 16;
constexpr uint32_t kMostRows = 50;
constexpr int32_t kLeastWidth = 46;  // of the legends
constexpr int32_t kMostWidth = 79;
constexpr int32_t kMostWidthWithSubAddresses = 77;
// "[ESC]", "[F7]" and "[PGUP]" begin at character 23 of legend lines that are put at Left + 2,
// hence 25. The legends in DrawFrame and this number have to change together.
constexpr int32_t kSecondButtonColumn = 25;
constexpr int32_t kScreenKeyColumn = 50;

// In the console's code page.
constexpr char kSeparator = '\xB3';
constexpr char kUnprintable = '\xFA';

// Chosen once by ChooseLayout and constant while the editor runs. Top, Left, Bottom and Right are
// the lines of the frame itself, and CellSpacing is the distance from one cell's first digit to
// the next one's.
struct LAYOUT {
    uint32_t ElementBytes;
    uint32_t Columns;
    uint32_t AddressDigits;
    uint32_t AddressUnit;
    bool SubAddresses;
    bool Ascii;
    uint32_t CellSpacing;
    uint32_t Rows;  // of a page
    bool Paged;
    int32_t Top;
    int32_t Left;
    int32_t Bottom;
    int32_t Right;
};

// Count, Start and First are in elements. The buffer belongs to the caller; AtEntry and Cells are
// allocated by RunEditor and freed by RofEditMemoryBufferFull.
struct ROF_MEMORY_EDITOR {
    char Title[ROF_TEXT_SIZE];
    LAYOUT Layout;
    uint8_t* Buffer;
    uint8_t* AtEntry;  // a copy of the buffer
    uint32_t Count;
    // Only added to the addresses shown; it does not move the place in the buffer.
    uint32_t Start;
    // Index of the element in the page's first cell.
    uint32_t First;
    bool ReadOnly;
    // Stays true once a cell was changed, even when its page is left, until the buffer is
    // restored.
    bool Modified;
    ROF_SCREEN_KEY* Key;

    ROF_CONTROL* Cells;  // room for a page, row by row
    uint32_t CellCount;  // on this page: fewer at the end of the buffer
    ROF_CONTROL F5;
    ROF_CONTROL F6;
    ROF_CONTROL F7;
    ROF_CONTROL Esc;
    ROF_CONTROL PageDown;
    ROF_CONTROL PageUp;
    ROF_CONTROL KeyButton;
};

// ---- Geometry

// False when there is no layout for these arguments.
bool ChooseLayout(uint32_t count, uint32_t rows, uint32_t bits, ROF_EDITOR_FLAGS flags,
                  const ROF_SCREEN_KEY* key, LAYOUT* layout) {
    if (bits != 8 && bits != 16 && bits != 32 && bits != 64) return false;
    uint32_t digits = GetBits(flags, ROF_EDITOR_ADDRESS_DIGITS);
    // Other digit counts than 2, 3 and 4, including 0 for an unset field, give 8.
    if (digits < 2 || digits > 4) digits = 8;
    uint32_t columns = GetBits(flags, ROF_EDITOR_COLUMNS);
    // From here on the column count is not zero, which the divisions by it rely on.
    if (columns == 0) columns = bits == 8 ? 16 : bits == 16 ? 8 : 4;
    const bool ascii = GetBits(flags, ROF_EDITOR_ASCII) != 0;
    layout->ElementBytes = bits / 8;
    layout->Columns = columns;
    layout->AddressDigits = digits;
    layout->AddressUnit = GetBits(flags, ROF_EDITOR_ADDRESS_UNIT);
    layout->SubAddresses = bits == 32 && GetBits(flags, ROF_EDITOR_SUB_ADDRESSES) != 0;
    layout->Ascii = bits == 8 && ascii;
    // Two digits for each byte and a blank: 3 for 8 bits, 17 for 64.
    layout->CellSpacing = bits / 4 + 1;

    int32_t width = digits + 5 + columns * layout->CellSpacing;
    if (layout->SubAddresses) {
        layout->CellSpacing += digits + 1;
        width += (columns - 1) * (digits + 1);
        // Four columns with 8 address digits come to 49 + 27 = 76 and fit; five come to 94 and are
        // refused.
        if (width > kMostWidthWithSubAddresses) return false;
    }
    if (ascii) width += columns + 4;
    if (key != nullptr) {
        const size_t legend = strlen(key->Label) + 1 + strlen(key->Description);
        // The box grows to hold the key's legend, but not past kMostWidth; DrawFrame cuts off the
        // rest.
        width = std::max(width, kScreenKeyColumn + static_cast<int32_t>(legend) + 1);
    }
    width = std::clamp(width, kLeastWidth, kMostWidth);

    // Rounded up without a sum that could overflow: 100 elements in 16 columns need 6 + 1 rows.
    const uint32_t rows_needed = count / columns + (count % columns != 0);
    if (rows == 0) rows = std::min(rows_needed, kRowsWithoutPages);
    if (rows > kMostRows) {
        VekDebugPrint(VEK_TRACE_ERROR,
                      "Error: ROF screen rows %d > maximum %d. Some controls are not visible!",
                      rows, kMostRows);
        rows = kMostRows;
    }
    layout->Rows = rows;
    layout->Paged = rows_needed > std::min(rows, kRowsWithoutPages);

    // The cells begin at Top + 2. Below them come a blank line, three lines of buttons and the
    // lower edge, so 16 rows make a height of 22.
    const int32_t height = rows + 6;
    const bool centered = GetBits(flags, ROF_EDITOR_CENTERED) != 0;
    const int32_t screen_rows = RofGetScreenRows() == 50 ? 50 : 25;
    // A box taller than the screen starts at the top line instead of above it.
    layout->Top = centered ? std::max((screen_rows - height) / 2, 0) : 0;
    layout->Left = centered ? (ROF_SCREEN_COLUMNS - width) / 2 : 0;
    layout->Bottom = layout->Top + height;
    layout->Right = layout->Left + width;
    return true;
}

uint32_t PageSize(const LAYOUT& layout) { return layout.Rows * layout.Columns; }

int32_t CellColumn(const LAYOUT& layout, uint32_t column) {
    // The row address starts one column inside the frame with "0x"; with 8 digits it ends at Left
    // + 10, and the first cell follows at Left + 12 after a blank.
    return layout.Left + layout.AddressDigits + 4 + column * layout.CellSpacing;
}

// Calculated from the cell that would follow the last one in a row.
int32_t SeparatorColumn(const LAYOUT& layout) { return CellColumn(layout, layout.Columns) + 1; }

uint32_t AddressStep(const LAYOUT& layout) {
    return layout.AddressUnit == ROF_EDITOR_UNIT_BYTES ? layout.ElementBytes : 1;
}

// For 16-bit elements in 8 columns, with Start and First 0, row 2 is labelled 0x20 in bytes, 0x8
// in half rows and 0x10 otherwise.
uint32_t RowAddress(const ROF_MEMORY_EDITOR& editor, uint32_t row) {
    const LAYOUT& layout = editor.Layout;
    const bool half = layout.AddressUnit == ROF_EDITOR_UNIT_HALF_ROWS;
    const uint32_t per_row = half ? layout.Columns / 2 : layout.Columns;
    return (editor.Start + editor.First + row * per_row) * AddressStep(layout);
}

// ---- Elements

uint8_t* ElementAt(const ROF_MEMORY_EDITOR& editor, uint32_t index) {
    return editor.Buffer + size_t{index} * editor.Layout.ElementBytes;
}

// Widened before multiplying, because the number of bytes may not fit into 32 bits.
size_t BufferBytes(const ROF_MEMORY_EDITOR& editor) {
    return size_t{editor.Count} * editor.Layout.ElementBytes;
}

void FormatElement(char (&text)[ROF_TEXT_SIZE], const ROF_MEMORY_EDITOR& editor, uint32_t index) {
    unsigned long long value = 0;
    // Copying bytes asks for no alignment, and the zeroed upper bytes leave the value unsigned: 34
    // 12 becomes 1234.
    memcpy(&value, ElementAt(editor, index), editor.Layout.ElementBytes);  // low byte first
    FormatText(text, "%0*llX", static_cast<int>(2 * editor.Layout.ElementBytes), value);
}

// ---- Buttons

void InitButton(ROF_CONTROL* button, int32_t row, int32_t column, const char* text,
                ROF_CONTROL_HANDLER* accept) {
    RofInitValueButton(button, row, column, 0, text);
    // Measured on the button's own text, so the width follows the label, also that of a caller's
    // screen key.
    button->Width = static_cast<uint8_t>(strlen(button->Text));
    button->Accept = accept;
    button->Escape = RofOnEscEvent;
    button->OnFunctionKey = RofOnFunctionKeyEvent;
}

void LinkSideways(ROF_CONTROL* left, ROF_CONTROL* right) {
    (void)RofLinkControls(left, right, false);
}

// All links but those to cells, which change with the page.
void InitButtons(ROF_MEMORY_EDITOR* editor) {
    // Rows count up from the lower edge, so the buttons stay below the grid whatever its height.
    const int32_t bottom = editor->Layout.Bottom;
    const int32_t first = editor->Layout.Left + 2;
    const int32_t second = editor->Layout.Left + kSecondButtonColumn;
    InitButton(&editor->F5, bottom - 3, first, "[F5]", RofOnF5Button);
    InitButton(&editor->Esc, bottom - 3, second, "[ESC]", RofOnEscEvent);
    InitButton(&editor->F6, bottom - 2, first, "[F6]", RofOnF6Button);
    InitButton(&editor->F7, bottom - 2, second, "[F7]", RofOnF7Button);
    InitButton(&editor->PageDown, bottom - 1, first, "[PGDN]", RofOnPageDownButton);
    InitButton(&editor->PageUp, bottom - 1, second, "[PGUP]", RofOnPageUpButton);

    LinkSideways(&editor->F5, &editor->Esc);
    LinkSideways(&editor->Esc, &editor->F5);
    // With a screen key the ring of the upper button line runs from F5 over ESC to the key and
    // back to F5.
    if (editor->Key != nullptr) {
        InitButton(&editor->KeyButton, bottom - 3, editor->Layout.Left + kScreenKeyColumn,
                   editor->Key->Label, RofOnScreenKeyButton);
        editor->KeyButton.UserPointer = editor->Key;
        LinkSideways(&editor->Esc, &editor->KeyButton);
        LinkSideways(&editor->KeyButton, &editor->F5);
    }
    (void)RofLinkControls(&editor->Esc, &editor->F7, true);
    // A read-only editor leaves F6 out of the links and DrawFrame does not draw it, so the focus
    // cannot get there.
    if (!editor->ReadOnly) {
        LinkSideways(&editor->F6, &editor->F7);
        LinkSideways(&editor->F7, &editor->F6);
        (void)RofLinkControls(&editor->F5, &editor->F6, true);
    }
    if (editor->Layout.Paged) {
        LinkSideways(&editor->PageDown, &editor->PageUp);
        LinkSideways(&editor->PageUp, &editor->PageDown);
        (void)RofLinkControls(&editor->F7, &editor->PageUp, true);
        (editor->ReadOnly ? editor->F5 : editor->F6).Down = &editor->PageDown;
        editor->PageDown.Up = editor->ReadOnly ? &editor->F7 : &editor->F6;
    }
}

void DrawFrame(ROF_MEMORY_EDITOR* editor) {
    const LAYOUT& layout = editor->Layout;
    (void)RofPaintBackground();
    RofDrawStyledWindow(layout.Top, layout.Left, layout.Bottom, layout.Right, editor->Title);
    RofUseWindowColors();
    RofPutText(layout.Bottom - 3, layout.Left + 2, "[F5] - Refresh Screen  [ESC] - Exit No Save");
    RofPutText(layout.Bottom - 2, layout.Left + 2,
               editor->ReadOnly ? "                       [F7] - Save to File"
                                : "[F6] - Commit and Exit [F7] - Save to File");
    // The legends contain the button labels too, so the buttons are drawn after them and stay on
    // top.
    RofRedrawControl(&editor->F5);
    RofRedrawControl(&editor->Esc);
    if (!editor->ReadOnly) RofRedrawControl(&editor->F6);
    RofRedrawControl(&editor->F7);
    if (editor->Key != nullptr) {
        char legend[ROF_TEXT_SIZE];
        FormatText(legend, "%s %s", editor->Key->Label, editor->Key->Description);
        const int32_t column = layout.Left + kScreenKeyColumn;
        RofPutCutText(layout.Bottom - 3, column, layout.Right - column, legend);
        RofRedrawControl(&editor->KeyButton);
    }
    if (layout.Paged) {
        RofPutText(layout.Bottom - 1, layout.Left + 2, "[PGDN] - Page Down     [PGUP] - Page Up");
        RofRedrawControl(&editor->PageDown);
        RofRedrawControl(&editor->PageUp);
    }
}

// ---- The grid

// Without cells the buttons lead round among themselves.
void LinkButtonsToGrid(ROF_MEMORY_EDITOR* editor) {
    // Needed after each change of page, since the last row may then start at another cell. With 20
    // cells in 16 columns it starts at 19 / 16 * 16 = 16.
    const uint32_t columns = editor->Layout.Columns;
    ROF_CONTROL* top_left = editor->CellCount != 0 ? &editor->Cells[0] : &editor->F5;
    ROF_CONTROL* bottom_left = &editor->F5;
    if (editor->CellCount != 0)
        bottom_left = &editor->Cells[(editor->CellCount - 1) / columns * columns];

    if (editor->CellCount != 0) bottom_left->Down = &editor->F5;
    editor->F5.Up = editor->Esc.Up = bottom_left;
    const bool paged = editor->Layout.Paged;
    // The lowest button leads down to the first cell, which closes the circle through grid and
    // buttons.
    ROF_CONTROL* lowest = paged ? &editor->PageDown : editor->ReadOnly ? &editor->F5 : &editor->F6;
    (void)RofLinkControls(lowest, top_left, true);
    (paged ? editor->PageUp : editor->F7).Down = top_left;
}

void DrawCharacter(const ROF_MEMORY_EDITOR& editor, uint32_t position) {
    if (!editor.Layout.Ascii) return;
    const ROF_CONTROL& cell = editor.Cells[position];
    const uint8_t byte = *ElementAt(editor, cell.UserNumber);
    // Codes below the blank are control characters and get a dot instead; codes from 0x80 up are
    // shown as they are.
    RofPutFormatted(cell.Row, SeparatorColumn(editor.Layout) + 2 + position % editor.Layout.Columns,
                    "%c", byte >= ' ' ? byte : kUnprintable);
}

// With the element's present value.
void DrawCell(const ROF_MEMORY_EDITOR& editor, uint32_t position) {
    ROF_CONTROL& cell = editor.Cells[position];
    FormatElement(cell.Text, editor, cell.UserNumber);
    RofRedrawControl(&cell);
    DrawCharacter(editor, position);
}

void BuildCell(ROF_MEMORY_EDITOR* editor, uint32_t position) {
    const LAYOUT& layout = editor->Layout;
    const uint32_t row = position / layout.Columns;
    const uint32_t column = position % layout.Columns;
    const int32_t screen_row = layout.Top + 2 + row;
    const uint32_t address = RowAddress(*editor, row);
    const int32_t digits = layout.AddressDigits;
    // The address of a row is written once, with its first cell. With sub-addresses the other
    // cells carry their own: in a row at 0x10 counted in bytes, column 2 shows 0x10 + 2 * 4 =
    // 0x18.
    if (column == 0) {
        RofPutFormatted(screen_row, layout.Left + 1, "0x%0*X", digits, address);
        if (layout.Ascii) RofPutFormatted(screen_row, SeparatorColumn(layout), "%c", kSeparator);
    } else if (layout.SubAddresses) {
        RofPutFormatted(screen_row, CellColumn(layout, column) - digits - 1, "%4.4X",
                        address + column * AddressStep(layout));
    }

    ROF_CONTROL* cell = &editor->Cells[position];
    // This also clears the mark of an edit, so RofCollectMemoryChanges has to have run before a
    // page is built again.
    RofInitValueButton(cell, screen_row, CellColumn(layout, column),
                       static_cast<uint8_t>(2 * layout.ElementBytes), "");
    cell->UserNumber = editor->First + position;
    // The value popup works on the buffer itself through this pointer; there is no later step that
    // commits a page.
    cell->UserPointer = ElementAt(*editor, cell->UserNumber);
    cell->Accept = editor->ReadOnly ? RofOnReadOnlyCell : RofEditBoundValue;
    cell->Escape = RofOnEscEvent;
    cell->OnFunctionKey = RofOnFunctionKeyEvent;
    // Links go only to the cells on the left and above, which exist already because positions are
    // built in ascending order.
    if (column != 0) LinkSideways(cell - 1, cell);
    if (row != 0) (void)RofLinkControls(cell - layout.Columns, cell, true);
    DrawCell(*editor, position);
}

// Called for the first page and again whenever the key loop asks for one. It reuses the same array
// of cells, so a control's address stands for a position on the page, not for an element.
void RofBuildMemoryGrid(ROF_MEMORY_EDITOR* editor) {
    const LAYOUT& layout = editor->Layout;
    const uint32_t cells_before = editor->CellCount;
    // The inner minimum keeps the difference from wrapping when First lies beyond the end; the
    // page is then empty. With 100 elements and First at 96, four cells remain.
    editor->CellCount =
        std::min(editor->Count - std::min(editor->First, editor->Count), PageSize(layout));
    RofUseWindowColors();
    if (editor->CellCount < cells_before) {
        // Rows that the shorter page does not fill would keep old digits. The partly filled row is
        // blanked as well, so this comes before the cells are drawn.
        for (uint32_t row = editor->CellCount / layout.Columns; row < layout.Rows; ++row) {
            RofPutSpaces(layout.Top + 2 + row, layout.Left + 1, layout.Right - layout.Left - 1);
        }
    }
    for (uint32_t position = 0; position < editor->CellCount; ++position) {
        BuildCell(editor, position);
    }
    LinkButtonsToGrid(editor);

    ROF_CONTROL*& focus = RofMemoryEditorFocus();
    // A focus on a position that this page lacks would lead to a cell left over from the page
    // before. On a position that still exists it stays.
    for (uint32_t gone = editor->CellCount; gone < cells_before; ++gone) {
        if (focus == &editor->Cells[gone]) focus = nullptr;
    }
    if (focus == nullptr) focus = editor->CellCount != 0 ? &editor->Cells[0] : &editor->F5;
}

// ---- Keys

void RofCollectMemoryChanges(ROF_MEMORY_EDITOR* editor) {
    RofUseWindowColors();
    for (uint32_t i = 0; i < editor->CellCount; ++i) {
        if (!editor->Cells[i].Modified) continue;
        editor->Modified = true;
        DrawCharacter(*editor, i);  // the value popup has drawn only the digits
    }
}

// Every cell is drawn again: one that was edited before its page was left is no longer marked.
void RofRestoreMemoryBuffer(ROF_MEMORY_EDITOR* editor) {
    // The whole buffer goes back, not just this page; the other pages show it when they are built.
    memcpy(editor->Buffer, editor->AtEntry, BufferBytes(*editor));
    editor->Modified = false;
    RofUseWindowColors();
    for (uint32_t position = 0; position < editor->CellCount; ++position) {
        editor->Cells[position].Modified = false;
        DrawCell(*editor, position);
    }
}

void RofSaveMemoryBuffer(const ROF_MEMORY_EDITOR& editor) {
    const char* name = RofInputBox("              Enter Legal File Name for this OS              ",
                                   "", ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);
    // An empty answer saves nothing.
    if (name[0] == '\0') return;
    // An existing file of that name is overwritten.
    FILE* file = fopen(name, "w");
    if (file == nullptr) {
        RofTell("Could not open file for writing");
        return;
    }
    // Writes all elements of the buffer, with the edits made so far, whichever page is showing.
    for (uint32_t i = 0; i < editor.Count; ++i) {
        char text[ROF_TEXT_SIZE];
        FormatElement(text, editor, i);
        // The last element ends its line even in a short row: 20 elements in 16 columns give lines
        // of 16 and 4.
        const bool ends_line = (i + 1) % editor.Layout.Columns == 0 || i + 1 == editor.Count;
        fprintf(file, "%s%c", text, ends_line ? '\n' : ' ');
    }
    fclose(file);
}

// Each end of the buffer leads to the other.
void TurnPage(ROF_MEMORY_EDITOR* editor, bool down) {
    // With 600 elements and a page of 256, going down shows 0, 256, 512 and then 0 again; going up
    // from 0 shows 344, the last full page.
    const uint32_t page = PageSize(editor->Layout);
    if (down) {
        // Added in 64 bits, so that a large First cannot wrap and look like a place inside the
        // buffer.
        editor->First = uint64_t{editor->First} + page < editor->Count ? editor->First + page : 0;
    } else if (editor->First >= page) {
        editor->First -= page;
    } else {
        editor->First = editor->Count - std::min(page, editor->Count);
    }
}

// True: the page is to be shown, which may be another one. False: the editor ends.
bool RofRunMemoryEditorKeys(ROF_MEMORY_EDITOR* editor) {
    for (;;) {
        // Otherwise the key handled last would be found again after the next run.
        RofSetPendingEvent(ROF_EVENT_NONE);
        RofRunControls(RofMemoryEditorFocus());
        // Comes before any key is handled: restoring clears the marks, and so does building
        // another page.
        RofCollectMemoryChanges(editor);
        const uint16_t event = RofGetPendingEvent();
        const auto is = [event](uint64_t key) { return event == RofKeyEvent(key); };
        const bool down = is(ROF_EDIT_F9) || is(ROF_EDIT_PAGE_DOWN);
        const bool up = is(ROF_EDIT_F10) || is(ROF_EDIT_PAGE_UP);

        // ESC and F5 both undo the edits, but F5 stays on the page. F6 leaves with the edits in
        // place.
        if (is(ROF_EDIT_ESC) || is(ROF_EDIT_F5)) RofRestoreMemoryBuffer(editor);
        if (is(ROF_EDIT_ESC) || is(ROF_EDIT_F6)) return false;
        if (is(ROF_EDIT_F5)) continue;
        if (is(ROF_EDIT_F7)) {
            RofSaveMemoryBuffer(*editor);
        } else if (editor->Key != nullptr && is(editor->Key->Key)) {
            // The screen key is looked at after ESC, F5, F6 and F7 but before paging, so it can
            // take over F9 but not F7. When it ends the editor, edits are kept.
            if (RofRunScreenKey(editor->Key)) return false;
            DrawFrame(editor);  // the handler may have shown another screen, or changed the buffer
            return true;
        } else if ((down || up) && editor->Layout.Paged) {
            // The paging keys take the focus to their buttons, while F9 and F10 leave it where it
            // is.
            if (is(ROF_EDIT_PAGE_DOWN)) RofMemoryEditorFocus() = &editor->PageDown;
            if (is(ROF_EDIT_PAGE_UP)) RofMemoryEditorFocus() = &editor->PageUp;
            TurnPage(editor, down);
            return true;
        }
    }
}

ROF_STATUS RunEditor(ROF_MEMORY_EDITOR* editor) {
    // An empty buffer still asks for one byte and one cell, so that null means a failed
    // allocation.
    editor->AtEntry = VekAllocate<uint8_t>(std::max<size_t>(BufferBytes(*editor), 1));
    editor->Cells = VekAllocate<ROF_CONTROL>(std::max(PageSize(editor->Layout), 1u));
    if (editor->AtEntry == nullptr || editor->Cells == nullptr) {
        return RofReport(ROF_ALLOCATION_FAILED);
    }
    const ROF_KEPT_CURSOR cursor;
    // Has to be taken before the first key can change the buffer, because ESC and F5 go back to
    // it.
    memcpy(editor->AtEntry, editor->Buffer, BufferBytes(*editor));
    InitButtons(editor);
    DrawFrame(editor);
    // A hot key may have opened this editor over another one, which goes on from there.
    ROF_CONTROL* const focus_below = std::exchange(RofMemoryEditorFocus(), nullptr);
    do {
        RofBuildMemoryGrid(editor);
    } while (RofRunMemoryEditorKeys(editor));
    RofMemoryEditorFocus() = focus_below;
    return VEK_SUCCESS;
}

}  // namespace

// All entries of the editor end here. The arguments are checked before anything is allocated or
// drawn, and an unsupported element size or a grid too wide for sub-addresses is returned as an
// invalid parameter.
ROF_STATUS RofEditMemoryBufferFull(void* buffer, uint32_t count, uint32_t start, uint32_t first,
                                   ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                   const char* title, uint32_t element_bits, ROF_EDITOR_FLAGS flags,
                                   bool* modified) {
    // Set first, so that it is also defined when the call fails.
    if (modified != nullptr) *modified = false;
    // Zeroed, so that the first page finds no cells before it and a failed allocation reports no
    // change.
    ROF_MEMORY_EDITOR editor = {};
    if (buffer == nullptr || !ChooseLayout(count, rows, element_bits, flags, key, &editor.Layout)) {
        return VEK_INVALID_PARAMETER;
    }
    RofBracketTitle(editor.Title, title != nullptr ? title : "Memory Buffer");
    editor.Buffer = static_cast<uint8_t*>(buffer);
    editor.Count = count;
    editor.Start = start;
    editor.First = first;
    editor.Layout.Paged |= first != 0;  // else nothing leads to the elements before it
    editor.ReadOnly = read_only;
    editor.Key = key;

    const ROF_STATUS status = RunEditor(&editor);
    if (modified != nullptr) *modified = editor.Modified;
    VekFreeMemory(editor.Cells);
    VekFreeMemory(editor.AtEntry);
    return status;
}

// Accepting a read-only cell opens no popup; it only makes the cell the place where the key loop
// starts again.
void RofOnReadOnlyCell(ROF_CONTROL* cell) { RofMemoryEditorFocus() = cell; }
