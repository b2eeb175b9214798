// Laying out, drawing and running a list, the menu bar and a menu.
#include <algorithm>
#include <cstring>
#include <utility>

#include "rof/control_list.h"
#include "rof/text.h"
#include "vek/os.h"
#include "windows/drawing.h"

namespace {

constexpr uint32_t kMostListItems = 400;
constexpr uint32_t kMostBarItems = 50;
constexpr int kLastColumn = ROF_SCREEN_COLUMNS - 1;
constexpr int kLongestPadding = 78;
constexpr int kMarkRows = 2;
constexpr int kFootRows = 2;  // where descriptions stand by default
constexpr uint8_t kDescriptionWindowRows = 3;

constexpr char kEndMark[] = "---";
constexpr char kUpMark[] = " /\\";
constexpr char kDownMark[] = " \\/";

// From a border of the window to the items.
int Inset(const ROF_CONTROL_LIST* list) { return list->Panel ? 2 : 1; }

// At the foot of the screen, where the list does not reach.
int RowsTaken(const ROF_CONTROL_LIST* list) {
    // Descriptions reserve rows only if they stand in the last two rows and at least one item has
    // one. With 25 rows and DescriptionRow 23, rows is 2 and the window ends above row 23.
    const int rows = RofGetScreenRows() - list->DescriptionRow;
    if (rows > kFootRows || rows <= list->RowsTaken) return list->RowsTaken;
    for (const ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        if (node->Description != nullptr) return rows;
    }
    return list->RowsTaken;
}

// The items that fit on the screen beside borders and marks. Where they lead sideways, their owner
// has arranged them in columns.
uint32_t MostRows(const ROF_CONTROL_LIST* list, int mark_rows) {
    const ROF_CONTROL* first = list->First != nullptr ? list->First->Control : nullptr;
    // A first item whose Right link leads elsewhere means columns. All items then count as
    // fitting, since Count does not tell the number of rows.
    if (first == nullptr || first->Right != first) return list->Count;
    const int top = list->Centered ? 0 : std::max(list->Top - mark_rows / 2, 0);
    const int borders = 2 * Inset(list) + (list->Shadow ? 1 : 0);
    // On 25 rows with 2 taken, a centred list with panel and shadow has 25 - 2 - 0 - 5 = 18 rows,
    // or 16 beside the marks. At least one row is left, however low the screen.
    return std::max(RofGetScreenRows() - RowsTaken(list) - top - borders - mark_rows, 1);
}

// One item more than there are visible rows is shown without scrolling.
bool Scrolls(const ROF_CONTROL_LIST* list) {
    // With VisibleRows 10, 11 items are shown whole and 12 scroll. The screen is measured without
    // mark rows, because only a scrolling list needs them.
    return (list->VisibleRows != 0 && list->VisibleRows + 1u < list->Count) ||
           list->Count > MostRows(list, 0);
}

// The items of one page. Only a scrolling list gives up rows for the marks: where 18 items fit, 19
// scroll in pages of 16.
uint32_t PageRows(const ROF_CONTROL_LIST* list) {
    const uint32_t rows =
        list->VisibleRows != 0 ? std::min<uint32_t>(list->VisibleRows, list->Count) : list->Count;
    return Scrolls(list) ? std::min(rows, MostRows(list, kMarkRows)) : rows;
}

bool IsSameKey(uint32_t a, uint32_t b) {
    return RofToUpper(static_cast<char>(a)) == RofToUpper(static_cast<char>(b));
}

// ---- The window

size_t LongestItem(const ROF_CONTROL_LIST* list) {
    size_t length = 0;
    for (const ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        length = std::max(length, strlen(node->Control->Text));
    }
    return length;
}

// A title longer than every item gets two more columns: title 20 and items 12 give 22, but title
// 20 and items 20 give 20.
int RofGetListWidth(const ROF_CONTROL_LIST* list) {
    const size_t width = LongestItem(list);
    return strlen(list->Title) > width ? strlen(list->Title) + 2 : width;
}

// The window is filled in even when no frame is drawn, because items and marks are placed by it.
void LayOutWindow(const ROF_CONTROL_LIST* list, ROF_WINDOW* window, int width, int height) {
    const int rows = RofGetScreenRows();
    width = std::max<int>(width, list->MinimumWidth);
    if (Scrolls(list)) width = std::max<int>(width, strlen(kEndMark));
    // Frame and panel each add a column or row on every side, up to the size of the screen. Items
    // 20 wide and 5 high in a plain frame make 22 by 7, then 21 by 6 without a shadow, as Right is
    // Left + width.
    for (int borders = !list->Frame ? 0 : list->Panel ? 2 : 1; borders > 0; --borders) {
        width = std::min(width + 2, kLastColumn);
        height = std::min(height + 2, rows);
    }
    if (!list->Shadow) {  // the edges are inclusive; a shadow takes the extra column and row
        --width;
        --height;
    }
    const int marks = Scrolls(list) ? 1 : 0;
    height += marks * (list->Frame ? 2 : 4);

    // Rows kept free move a centred window up by half their number: 25 rows, height 8 and 3 rows
    // kept free give top 7 instead of 8. They are ignored when there is no room for them.
    const int kept_free = (rows - height - list->RowsKeptFree) / 2 >= 0 ? list->RowsKeptFree : 0;
    // Without a frame the items still begin below the window's first row.
    const int lowest = rows - RowsTaken(list) - height - (list->Frame ? 1 : 2);
    // With marks a window at a fixed Top begins one row higher, so that its first item, now below
    // the upper mark, keeps its row.
    const int top = list->Centered ? std::min((rows - height - kept_free) / 2 - marks, lowest)
                                   : list->Top - marks;
    window->Left = list->Centered ? (ROF_SCREEN_COLUMNS - width) / 2 : list->Left;
    window->Top = std::max(top, 0);
    window->Right = std::min(window->Left + width, kLastColumn + (list->Shadow ? 1 : 0));
    window->Bottom = window->Top + height;
    window->Fill = true;
    window->Background = list->ItemBackground;
    window->Shadow = list->Shadow;
    window->Title = list->Title[0] != '\0' ? list->Title : nullptr;
    window->Frame = list->FrameColors;
    window->Panel = list->Panel ? list->PanelColors : nullptr;
    if (list->Frame) (void)RofDrawWindow(window);
}

// The frame goes around the whole screen and is drawn first. Only then is the window changed to
// where the items belong, which is what RofRunList and the scroll marks read.
void LayOutFullScreen(const ROF_CONTROL_LIST* list, ROF_WINDOW* window, int width, int height) {
    const int rows = RofGetScreenRows();
    RofClearScreen();
    *window = {.Bottom = static_cast<uint8_t>(rows - 1),
               .Right = kLastColumn,
               .Fill = true,
               .Background = list->ItemBackground,
               .Frame = list->FrameColors};
    if (list->Frame) (void)RofDrawWindow(window);
    window->Bottom -= RowsTaken(list);
    // The lowest top at which everything still ends above the rows taken: Bottom 22 and 10 items
    // in a plain frame give 22 + 1 - 10 - 2 = 11.
    const int lowest =
        window->Bottom + 1 - height - 2 * Inset(list) - (Scrolls(list) ? kMarkRows : 0);
    window->Top = list->Centered ? std::max(std::min((rows - height) / 2, lowest), 0) : list->Top;
    window->Left = list->Centered ? (ROF_SCREEN_COLUMNS - width) / 2 : list->Left;
}

void RofLayoutList(const ROF_CONTROL_LIST* list, ROF_WINDOW* window) {
    const int width = std::min(RofGetListWidth(list), kLastColumn);
    // PageRows would be one short for a list that has one item more than VisibleRows and is shown
    // whole.
    const int height = Scrolls(list) ? PageRows(list) : list->Count;
    (list->FullScreen ? LayOutFullScreen : LayOutWindow)(list, window, width, height);
}

void RofDrawScrollMarks(const ROF_WINDOW* window, bool at_top, bool at_bottom) {
    // The marks are three characters wide, so they begin one column before the middle.
    const int column = (window->Right - window->Left) / 2 + window->Left - 1;
    const ROF_AREA inside = RofInsideOf(*window);
    RofUseColors(RofGetWindowForeground(), RofGetWindowBackground());
    RofPutText(inside.Top, column, at_top ? kEndMark : kUpMark);
    RofPutText(inside.Bottom, column, at_bottom && !at_top ? kEndMark : kDownMark);
}

// ---- Items

// Pads the text to the item's width, or shows as much of it.
void RofDrawListItem(ROF_CONTROL* item, bool hot_keys) {
    // The padding goes into the item's own Text, so lengths measured later include it. Text must
    // have room for Width or 78 characters, whichever is less, and the terminator.
    int length = strlen(item->Text);
    while (length < std::min<int>(item->Width, kLongestPadding)) item->Text[length++] = ' ';
    item->Text[length] = '\0';

    const char* const text = item->Text;
    const char* const end = text + std::min<int>(item->Width, length);
    // Finds the first character that matches the hot key in either case. Without a match, or with
    // hot_keys false, key reaches end and the text is printed in one piece.
    const char* key = text;
    while (key != end && !(hot_keys && IsSameKey(*key, item->HotKey))) ++key;

    const ROF_KEPT_COLORS colors;
    if (RofSetCursorPos(item->Row, item->Column) != VEK_SUCCESS) return;
    RofUseColors(item->Foreground, item->Background);
    RofPrint("%.*s", static_cast<int>(key - text), text);
    if (key == end) return;
    RofUseColors(RofGetHotKeyForeground(), RofGetHotKeyBackground());
    RofPrint("%c", *key);
    RofUseColors(item->Foreground, item->Background);
    RofPrint("%.*s", static_cast<int>(end - key - 1), key + 1);
}

// Lends the item its highlight colours for one drawing and puts the normal ones back, so that
// RofDrawListItem can later remove the bar. Within the bar the hot key has no colour of its own.
void RofHighlightItem(ROF_CONTROL* item) {
    RofShowCursor(false);
    if (!item->Visible) return;
    const int32_t text = std::exchange(item->Foreground, item->HighlightForeground);
    const int32_t background = std::exchange(item->Background, item->HighlightBackground);
    RofDrawListItem(item, false);
    item->Foreground = text;
    item->Background = background;
}

// Finds the description by the index that PrepareItem has put in Value. Showing and blanking use
// the same width, so blanking covers exactly what was shown.
void DrawDescription(const ROF_CONTROL_LIST* list, const ROF_CONTROL* item, bool show) {
    const ROF_CONTROL_NODE* node = RofGetControlNode(list, item->Value);
    if (node == nullptr || node->Description == nullptr) return;
    const ROF_KEPT_COLORS colors;
    const ROF_KEPT_CURSOR cursor;
    int width = strlen(node->Description);
    if (list->DescriptionWidth != 0) width = std::min<int>(width, list->DescriptionWidth);
    if (show) {
        RofUseColors(list->DescriptionForeground, list->DescriptionBackground);
        RofPutCutText(list->DescriptionRow, list->DescriptionColumn, width, node->Description);
    } else {
        RofUseColors(list->ItemForeground, list->ItemBackground);
        RofPutSpaces(list->DescriptionRow, list->DescriptionColumn, width);
    }
}

void RofShowItemDescription(const ROF_CONTROL_LIST* list, const ROF_CONTROL* item) {
    DrawDescription(list, item, true);
}

void RofClearItemDescription(const ROF_CONTROL_LIST* list, const ROF_CONTROL* item) {
    DrawDescription(list, item, false);
}

// The item ends at `last_column`.
void PrepareItem(const ROF_CONTROL_LIST* list, ROF_CONTROL* item, uint32_t index, bool on_panel,
                 int last_column) {
    // Column must be set before this. A text of 12 characters at column 70 with last column 77 is
    // cut to 78 - 70 = 8; an item that begins beyond the last column gets width 0 and prints
    // nothing.
    const int width = std::max<int>(item->Width, strlen(item->Text));
    item->Width = std::clamp(last_column + 1 - item->Column, 0, width);
    item->Foreground = on_panel ? list->PanelColors->Foreground : list->ItemForeground;
    item->Background = on_panel ? list->PanelColors->Background : list->ItemBackground;
    // Scrolling, descriptions and the result of the key loop rely on this index, so a Value set by
    // the owner is lost.
    item->Value = index;
    item->Accept = RofSetBoxResult;
}

// The row follows the screen height until the owner chooses another: 23 on 25 rows becomes 48 on
// 50 rows. This has to run before the layout, which reads DescriptionRow.
void PlaceDescriptions(ROF_CONTROL_LIST* list) {
    const uint8_t row = RofGetScreenRows() - kFootRows;
    if (list->DescriptionRow == list->DefaultDescriptionRow) list->DescriptionRow = row;
    list->DefaultDescriptionRow = row;
}

// The places that an earlier run has computed do not count: items, title and screen may have
// changed.
void PlaceItem(ROF_CONTROL_NODE* node, uint8_t row, uint8_t column) {
    ROF_CONTROL* item = node->Control;
    // A row that differs from the remembered one was set by the owner since the last run. If 5 was
    // computed and is still there, a new row replaces it; changed to 9 it stays 9, and changed to
    // 0 it is computed again.
    if (item->Row != node->LastPlace.Row) node->OwnersPlace.Row = item->Row;
    if (item->Column != node->LastPlace.Column) node->OwnersPlace.Column = item->Column;
    item->Row = node->OwnersPlace.Row != 0 ? node->OwnersPlace.Row : row;
    item->Column = node->OwnersPlace.Column != 0 ? node->OwnersPlace.Column : column;
}

// The key loop may have moved items, or called a handler that added or removed some.
void RememberPlaces(const ROF_CONTROL_LIST* list) {
    for (ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        node->LastPlace = {node->Control->Row, node->Control->Column};
    }
}

// ---- Scrolling

void RofHideListItems(ROF_CONTROL_LIST* list) {
    for (ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        node->Control->Visible = false;
    }
}

// True: other items are visible now. The first item always keeps the top row.
bool RofScrollList(ROF_CONTROL_LIST* list, const ROF_CONTROL* target, bool moving_up) {
    const uint32_t rows = PageRows(list);
    if (rows == list->Count || target->Visible) return false;
    // Going up, the target takes the first row of the page, otherwise the last. With pages of 10,
    // going down to item 14 shows items 5 to 14, and going up to item 4 shows 4 to 13.
    const uint32_t above = moving_up ? 0 : std::min(target->Value, rows - 1);
    RofHideListItems(list);
    // Hidden items keep their old Row, so the first item still tells the top row after it has
    // scrolled away.
    const uint8_t top_row = list->First->Control->Row;
    ROF_CONTROL_NODE* node = RofGetControlNode(list, target->Value - above);
    for (uint32_t i = 0; i < rows && node != nullptr; ++i, node = node->Next) {
        node->Control->Visible = true;
        node->Control->Row = top_row + i;
    }
    return true;
}

void RofRedrawList(ROF_CONTROL_LIST* list) {
    // Laying out draws a framed window anew and so removes the old items; without a frame their
    // rows are blanked one by one.
    RofLayoutList(list, &list->Window);
    const int width = LongestItem(list);
    bool last_is_visible = false;
    for (ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        ROF_CONTROL* item = node->Control;
        // After the loop this holds the state of the last item, which decides on the lower mark.
        last_is_visible = item->Visible;
        if (!last_is_visible) continue;
        if (!list->Frame) {  // a longer item may have stood in this row
            RofUseColors(item->Foreground, item->Background);
            RofPutSpaces(item->Row, item->Column, width);
        }
        RofDrawListItem(item, list->ItemHotKeys);
    }
    RofDrawScrollMarks(&list->Window, list->First->Control->Visible, last_is_visible);
}

// ---- Keys

// A hot key may choose an item that has not been highlighted, or its handler print elsewhere.
void PutCursorBehind(const ROF_CONTROL* item) {
    if (item->Visible) (void)RofSetCursorPos(item->Row, item->Column + item->Width);
}

// A handler's popup opens at the cursor, which a help page or another handler may have left in
// another row. In the item's own row it stays behind what they have printed there.
void ReturnToRowOf(const ROF_CONTROL* item) {
    if (RofIsWindowMode() && RofGetCursor().Row != item->Row) PutCursorBehind(item);
}

// The first matching entry wins. Its handler gets its own context and the index of the highlighted
// item.
bool RofDispatchListHotKey(ROF_CONTROL_LIST* list, const ROF_KEY& key, const ROF_CONTROL* item) {
    for (uint32_t i = 0; i < list->HotKeyCount; ++i) {
        const ROF_KEY& hot_key = list->HotKeys[i];
        // A code alone is not enough: special keys and characters share codes, and Ordinary tells
        // them apart.
        if (hot_key.Ordinary != key.Ordinary || !IsSameKey(hot_key.Code, key.Code)) continue;
        ReturnToRowOf(item);
        list->HotKeyHandlers[i](list->HotKeyContexts[i], item->Value);
        return true;
    }
    return false;
}

const ROF_CONTROL* FindItemByHotKey(const ROF_CONTROL_LIST* list, const ROF_KEY& key) {
    if (!list->ItemHotKeys || key.Ordinary != 1) return nullptr;
    for (const ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        // The key in the node chooses the item, while RofDrawListItem colours the one in the
        // control; both have to agree if the screen is to show the key that works.
        if (node->HotKey != 0 && IsSameKey(node->HotKey, key.Code)) return node->Control;
    }
    return nullptr;
}

// Stops early at a null link. An end item that links to itself just uses up the remaining steps.
ROF_CONTROL* Follow(ROF_CONTROL* item, ROF_CONTROL* ROF_CONTROL::*link, uint32_t steps) {
    for (; steps > 0 && item->*link != nullptr; --steps) item = item->*link;
    return item;
}

// Where a key leads, which may be the item itself; null for a key that does not move.
ROF_CONTROL* FindTarget(const ROF_CONTROL_LIST* list, ROF_CONTROL* item, const ROF_KEY& key) {
    if (key.Ordinary != 0) return nullptr;
    // One less than a page, so that one item stays in sight: with pages of 10, page down leads
    // from item 0 to 9 and then to 18, which shows 9 to 18.
    const uint32_t page = PageRows(list) - 1;
    if (key.Code == ROF_KEY_RIGHT) return Follow(item, &ROF_CONTROL::Right, 1);
    if (key.Code == ROF_KEY_LEFT) return Follow(item, &ROF_CONTROL::Left, 1);
    if (key.Code == ROF_KEY_DOWN) return Follow(item, &ROF_CONTROL::Down, 1);
    if (key.Code == ROF_KEY_UP) return Follow(item, &ROF_CONTROL::Up, 1);
    if (key.Code == ROF_KEY_PAGE_DOWN) return Follow(item, &ROF_CONTROL::Down, page);
    if (key.Code == ROF_KEY_PAGE_UP) return Follow(item, &ROF_CONTROL::Up, page);
    return nullptr;
}

// Scrolling redraws the visible items in normal colours, so the bar has to be drawn last. The old
// description is blanked before the new one takes its place, or the end of a longer text would
// remain. Moves sideways do not scroll.
void Move(ROF_CONTROL_LIST* list, ROF_CONTROL* from, ROF_CONTROL* to, uint8_t key) {
    const bool up = key == ROF_KEY_UP || key == ROF_KEY_PAGE_UP;
    const bool down = key == ROF_KEY_DOWN || key == ROF_KEY_PAGE_DOWN;
    if ((up || down) && RofScrollList(list, to, up)) RofRedrawList(list);
    RofClearItemDescription(list, from);
    if (from->Visible) RofDrawListItem(from, list->ItemHotKeys);
    RofShowItemDescription(list, to);
    RofHighlightItem(to);
}

// The description on the screen belongs to the highlighted item, even when a hot key has chosen
// another.
uint8_t Choose(const ROF_CONTROL_LIST* list, const ROF_CONTROL* current,
               const ROF_CONTROL* chosen) {
    RofClearItemDescription(list, current);
    PutCursorBehind(chosen);
    return chosen->Value;
}

// Returns the index of an item, ROF_LIST_CANCEL or ROF_LIST_REPAINT. Movement and Enter are tested
// before the hot keys of the list, which therefore cannot replace them but can take over Esc.
uint8_t RofListKeyLoop(ROF_CONTROL_LIST* list) {
    // A handler sets this to end the list; a value left from an earlier run must not end this one.
    list->EscapeThrough = false;
    if (list->Selected >= list->Count) list->Selected = 0;
    const ROF_CONTROL_NODE* selected = RofGetControlNode(list, list->Selected);
    if (selected == nullptr) {
        VekDebugPrint(VEK_TRACE_ERROR, "Error: Current selection item is invalid!");
        return ROF_LIST_CANCEL;
    }
    ROF_CONTROL* current = selected->Control;
    // The selection may lie beyond the first page, which is all that has been drawn so far.
    if (Scrolls(list) && RofScrollList(list, current, false)) RofRedrawList(list);
    RofShowItemDescription(list, current);
    RofHighlightItem(current);

    for (;;) {
        ROF_KEY key;
        (void)RofGetKey(&key);
        if (ROF_CONTROL* target = FindTarget(list, current, key)) {
            if (target != current) Move(list, current, target, key.Code);
            current = target;
        } else if (key.Code == ROF_KEY_ENTER) {
            return Choose(list, current, current);
        } else if (RofDispatchListHotKey(list, key, current)) {
            if (list->EscapeThrough) return ROF_LIST_CANCEL;
        } else if (key.Code == ROF_KEY_ESC) {
            PutCursorBehind(current);
            return ROF_LIST_CANCEL;
        } else if (key.Code == ROF_KEY_INSERT) {  // which is also the code of 'R'
            return ROF_LIST_REPAINT;
        } else if (const ROF_CONTROL* item = FindItemByHotKey(list, key)) {
            return Choose(list, current, item);
        }
    }
}

bool CanRun(const ROF_CONTROL_LIST* list, const uint8_t* result) {
    return list != nullptr && result != nullptr && list->PanelColors != nullptr;
}

// In window mode the cursor stays behind the last item, where the caller's next popup opens, but
// not before `column`: a text there would break the frame. Plain mode goes on below its last line.
void StayBesideItem(ROF_KEPT_CURSOR* kept, int column) {
    if (!RofIsWindowMode()) return;
    const ROF_CURSOR cursor = RofGetCursor();
    kept->Cursor.Row = cursor.Row;
    // Only the kept position changes; it takes effect when the caller's kept cursor is destroyed.
    // With the cursor at column 30, a column of 42 gives 42 and a column of 0 gives 30.
    kept->Cursor.Column = std::clamp<int>(column, cursor.Column, ROF_SCREEN_COLUMNS);
}

}  // namespace

// Has to run before the list is laid out, which avoids the rows in RowsTaken. With bottom row 23
// and a shadow the window covers rows 19 to 21, so 6 of 25 rows are taken.
void RofDrawDescriptionWindow(ROF_CONTROL_LIST* list, const char* title) {
    const int shadow = list->Shadow ? 1 : 0;  // it reaches neither help line nor screen frame
    const int bottom = RofGetBottomRow() - shadow;
    const int top = bottom - kDescriptionWindowRows;
    const ROF_AREA inside = RofDrawStyledWindow(top, 2, bottom - 1, 78 - shadow, title);
    list->DescriptionRow = inside.Top;
    list->DescriptionColumn = inside.Left;
    list->DescriptionWidth = inside.Columns();
    list->RowsTaken = RofGetScreenRows() - top;
}

ROF_STATUS RofRunList(ROF_CONTROL_LIST* list, uint8_t* result) {
    if (!CanRun(list, result)) return VEK_INVALID_PARAMETER;
    const ROF_KEPT_COLORS colors;
    ROF_KEPT_CURSOR cursor;
    PlaceDescriptions(list);
    RofLayoutList(list, &list->Window);
    const int inset = Inset(list);
    const uint8_t first_row = list->Window.Top + inset + (Scrolls(list) ? 1 : 0);
    const int last_column =
        list->Frame ? RofInsideOf(list->Window).Right + 1 - inset : kLastColumn - 1;

    ROF_CONTROL* previous = nullptr;
    ROF_CONTROL_NODE* node = list->First;
    for (uint32_t i = 0; node != nullptr && i < kMostListItems; ++i, node = node->Next) {
        ROF_CONTROL* item = node->Control;
        PlaceItem(node, first_row + i, list->Window.Left + inset);
        // A full screen list has no panel drawn behind it, so its items keep the list's own
        // colours.
        PrepareItem(list, item, i, list->Frame && list->Panel && !list->FullScreen, last_column);
        // Only links that still lead to the item itself are joined, so an arrangement made by the
        // owner stays. The two ends are not joined to each other.
        if (previous != nullptr && item->Up == item) {
            item->Up = previous;
            if (previous->Down == previous) previous->Down = item;
        }
        item->Visible = !Scrolls(list) || i < PageRows(list);
        if (item->Visible) RofDrawListItem(item, list->ItemHotKeys);
        previous = item;
    }
    if (Scrolls(list)) RofDrawScrollMarks(&list->Window, true, false);
    *result = RofListKeyLoop(list);
    // Scrolling has changed rows, which the next run would otherwise take for the owner's choice.
    RememberPlaces(list);
    StayBesideItem(&cursor, list->FullScreen ? 0 : list->Window.Right + 1);
    return VEK_SUCCESS;
}

ROF_STATUS RofRunMenuBar(ROF_CONTROL_LIST* list, uint8_t* result) {
    if (!CanRun(list, result)) return VEK_INVALID_PARAMETER;
    const ROF_KEPT_COLORS colors;
    ROF_KEPT_CURSOR cursor;
    PlaceDescriptions(list);
    const int inset = RofGetScreenStyle()->ScreenFrame != 0 ? 1 : 0;
    if (list->Panel) {
        (void)RofSetBackground(list->PanelColors->Background);
        RofPutSpaces(inset, inset, ROF_SCREEN_COLUMNS - 2 * inset);
    }

    size_t column = 1;
    ROF_CONTROL* previous = nullptr;
    ROF_CONTROL_NODE* node = list->First;
    for (uint32_t i = 0; node != nullptr && i < kMostBarItems; ++i, node = node->Next) {
        ROF_CONTROL* item = node->Control;
        item->Row = inset;
        // Held at 255 rather than wrapped round to a column on the screen, as 300 would be to 44.
        // PrepareItem then gives the item width 0.
        item->Column = std::min<size_t>(column, UINT8_MAX);
        PrepareItem(list, item, i, list->Panel, kLastColumn - 1);
        if (previous != nullptr) {
            item->Left = previous;
            previous->Right = item;
        }
        RofDrawListItem(item, list->ItemHotKeys);
        // The drawing has padded Text, so a width set by the owner counts: a text of 4 with width
        // 8 at column 1 puts the next item at 1 + 8 + 2 = 11.
        column += strlen(item->Text) + 2;
        previous = item;
    }
    *result = RofListKeyLoop(list);
    RememberPlaces(list);
    StayBesideItem(&cursor, 0);
    return VEK_SUCCESS;
}

uint8_t RofRunMenu(ROF_CONTROL_LIST* list, const char* title, const ROF_MENU_ITEM* table,
                   uint8_t* selection, bool with_description) {
    if (selection == nullptr) return ROF_LIST_CANCEL;
    // The result is set in advance, so that an early return leaves the caller with a cancelled
    // menu.
    const uint8_t first = std::exchange(*selection, ROF_LIST_CANCEL);
    ROF_KEPT_CURSOR cursor;
    if (with_description) (void)RofPaintBackground();
    if (RofInitControlList(list) != VEK_SUCCESS) return ROF_LIST_CANCEL;
    list->ItemHotKeys = true;
    if (with_description) {
        RofDrawDescriptionWindow(list, "[Action Description]");
        list->RowsKeptFree = kDescriptionWindowRows;
    } else {
        list->FrameColors->Background = ROF_BLACK;
    }
    (void)RofSetListTitle(list, title);
    if (RofAddMenuItems(list, table, with_description) == VEK_SUCCESS) {
        (void)RofSetListSelection(list, first);
        (void)RofRunList(list, selection);
        // RofRunList has left the cursor beside the menu; without this call the outer kept cursor
        // would take it back to where it stood before.
        StayBesideItem(&cursor, 0);
    }
    (void)RofDestroyControlList(list);
    if (*selection == ROF_LIST_REPAINT) (void)RofRefreshScreen();
    return *selection;
}
