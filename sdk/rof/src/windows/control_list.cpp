// Building a list; running it stands in list_runner.cpp.
#include "rof/control_list.h"

#include <cstring>
#include <initializer_list>

#include "rof/message_box.h"
#include "vek/os.h"
#include "windows/drawing.h"

namespace {

// A node owns its description and its control. The node goes last because both pointers are read
// from it.
void FreeNode(ROF_CONTROL_NODE* node) {
    VekFreeMemory(node->Description);
    VekFreeMemory(node->Control);
    VekFreeMemory(node);
}

// The pointer to the node with this index, which is at most the count.
ROF_CONTROL_NODE** LinkTo(ROF_CONTROL_LIST* list, uint32_t index) {
    // Answering the link instead of the node spares special cases: index 0 gives First itself,
    // even in an empty list, and the count gives the empty Next at the end where a new node is
    // hung in.
    ROF_CONTROL_NODE** link = &list->First;
    for (; index > 0; --index) link = &(*link)->Next;
    return link;
}

// A link to the control itself means that there is no neighbour. Without this step the arrow keys
// could lead to a control that has been freed.
void ForgetNeighbour(ROF_CONTROL* control, const ROF_CONTROL* gone) {
    for (ROF_CONTROL** link : {&control->Left, &control->Right, &control->Up, &control->Down}) {
        if (*link == gone) *link = control;
    }
}

// The two halves are chosen separately: text 4 with ROF_STYLE_COLOR as background gives 4 on the
// background of the style. The pair holds the background first, the parameters the text.
ROF_COLOR_PAIR OrFromStyle(int32_t text, int32_t background, ROF_COLOR_PAIR style) {
    return {background == ROF_STYLE_COLOR ? style.Background : background,
            text == ROF_STYLE_COLOR ? style.Foreground : text};
}

ROF_STATUS AddHotKey(ROF_CONTROL_LIST* list, ROF_LIST_HOT_KEY_HANDLER* handler, ROF_KEY key,
                     void* context) {
    if (list == nullptr || handler == nullptr) return VEK_INVALID_PARAMETER;
    if (list->HotKeyCount >= ROF_MAX_LIST_HOT_KEYS) return RofReport(ROF_OUT_OF_RANGE);
    // Handler, key and context stand in three parallel arrays under one index, so the count may go
    // up only with the last of them.
    list->HotKeyHandlers[list->HotKeyCount] = handler;
    list->HotKeys[list->HotKeyCount] = key;
    list->HotKeyContexts[list->HotKeyCount++] = context;
    return VEK_SUCCESS;
}

// Looks only at the rows before this one, so of two equal keys the second is reported. A key of 0
// means none and does not count as repeated; 'a' and 'A' count as different.
bool RepeatsHotKey(const ROF_MENU_ITEM* table, const ROF_MENU_ITEM* row) {
    for (; row->HotKey != 0 && table != row; ++table) {
        if (table->HotKey == row->HotKey) return true;
    }
    return false;
}

}  // namespace

// Overwrites the list without freeing anything, so a list that has been in use must go through
// RofDestroyControlList first. Colors, frame, panel and shadow are copied from the style selected
// at this moment.
ROF_STATUS RofInitControlList(ROF_CONTROL_LIST* list) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    *list = {};
    list->FrameColors = VekAllocate<ROF_COLOR_PAIR>();
    list->PanelColors = VekAllocate<ROF_COLOR_PAIR>();
    // Destroying frees whichever of the two was allocated and leaves both pointers null, which
    // RofSetListFrame and RofSetListPanel refuse.
    if (list->FrameColors == nullptr || list->PanelColors == nullptr) {
        (void)RofDestroyControlList(list);
        return RofReport(ROF_ALLOCATION_FAILED);
    }
    const ROF_SCREEN_STYLE& style = *RofGetScreenStyle();
    list->Frame = style.Frame != 0;
    list->Panel = style.Panel != 0;
    list->Shadow = style.Shadow != 0;
    list->Centered = true;
    list->ItemForeground = list->DescriptionForeground = style.WindowForeground;
    list->ItemBackground = list->DescriptionBackground = style.WindowBackground;
    *list->FrameColors = {style.FrameBackground, style.FrameForeground};
    *list->PanelColors = {style.PanelBackground, style.PanelForeground};
    // The last row but one: 23 on a screen of 25 rows, 48 on one of 50.
    list->DescriptionRow = list->DefaultDescriptionRow = RofGetScreenRows() - 2;
    list->DescriptionColumn = 2;
    return VEK_SUCCESS;
}

ROF_STATUS RofDestroyControlList(ROF_CONTROL_LIST* list) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    while (ROF_CONTROL_NODE* node = list->First) {
        // First moves on before the node is freed, since Next lies in the node.
        list->First = node->Next;
        FreeNode(node);
    }
    list->Count = 0;
    list->Selected = 0;
    VekFreeMemory(list->FrameColors);
    VekFreeMemory(list->PanelColors);
    list->FrameColors = list->PanelColors = nullptr;
    return VEK_SUCCESS;
}

ROF_STATUS RofAddListItem(ROF_CONTROL_LIST* list, const char* text, bool select, char hot_key,
                          uint8_t* index) {
    if (list == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    // Nothing below sets Next or Description, so the end of the chain depends on VekAllocate
    // giving cleared memory.
    ROF_CONTROL_NODE* node = VekAllocate<ROF_CONTROL_NODE>();
    if (node == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    ROF_CONTROL* control = node->Control = VekAllocate<ROF_CONTROL>();
    // RofInitControl refuses a null control, so this check also catches a failed allocation of the
    // control.
    if (RofInitControl(control, ROF_CONTROL_BUTTON, true) != VEK_SUCCESS) {
        FreeNode(node);
        return VEK_INVALID_PARAMETER;
    }
    control->Width = FormatText(control->Text, "%s", text);
    control->Value = list->Count;
    control->HotKey = static_cast<uint8_t>(hot_key);
    node->HotKey = hot_key;
    *LinkTo(list, list->Count) = node;
    // The count is still the index of the new item here; it is raised after the last use.
    if (select) list->Selected = list->Count;
    if (index != nullptr) *index = list->Count;
    ++list->Count;
    return VEK_SUCCESS;
}

// The node is taken out of the chain first, then the remaining controls drop their links to it,
// and it is freed last because that walk still compares with its control.
ROF_STATUS RofRemoveListItem(ROF_CONTROL_LIST* list, uint8_t index) {
    ROF_CONTROL_NODE* removed = RofGetControlNode(list, index);
    if (removed == nullptr) return VEK_INVALID_PARAMETER;
    *LinkTo(list, index) = removed->Next;
    --list->Count;
    for (ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        ForgetNeighbour(node->Control, removed->Control);  // an earlier run has linked the items
    }
    FreeNode(removed);
    return VEK_SUCCESS;
}

ROF_STATUS RofSetItemDescription(ROF_CONTROL_LIST* list, uint32_t index, const char* text) {
    ROF_CONTROL_NODE* node = RofGetControlNode(list, index);
    if (node == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    // The buffer is allocated with the first description and reused by later ones, so a new text
    // may have any length up to ROF_TEXT_SIZE.
    if (node->Description == nullptr) node->Description = VekAllocate<char>(ROF_TEXT_SIZE);
    if (node->Description == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    FormatText(node->Description, ROF_TEXT_SIZE, "%s", text);
    return VEK_SUCCESS;
}

// The table must end with a row whose text is "End". A repeated hot key is shown to the user, but
// its item is added all the same. When adding fails, the items before it stay in the list.
ROF_STATUS RofAddMenuItems(ROF_CONTROL_LIST* list, const ROF_MENU_ITEM* table,
                           bool with_descriptions) {
    if (list == nullptr || table == nullptr) return VEK_INVALID_PARAMETER;
    for (const ROF_MENU_ITEM* row = table; strcmp(row->Text, "End") != 0; ++row) {
        if (RepeatsHotKey(table, row)) {
            RofShowMessage("Duplicated '%c' HotKey detected !!!", row->HotKey);
        }
        const ROF_STATUS status = RofAddListItem(list, row->Text, false, row->HotKey, nullptr);
        if (status != VEK_SUCCESS) return status;
        // The item just added has the index Count - 1. A description that fails is given up and
        // the item stays.
        if (with_descriptions) (void)RofSetItemDescription(list, list->Count - 1, row->Description);
    }
    return VEK_SUCCESS;
}

ROF_CONTROL_NODE* RofGetControlNode(const ROF_CONTROL_LIST* list, uint32_t index) {
    // The count of a null list is 0, so this comparison turns away a null list too;
    // RofSetListSelection relies on the same.
    if (index >= RofGetListCount(list)) return nullptr;
    ROF_CONTROL_NODE* node = list->First;
    for (; index > 0; --index) node = node->Next;
    return node;
}

ROF_STATUS RofGetListItemText(const ROF_CONTROL_LIST* list, uint32_t index, char* text) {
    const ROF_CONTROL_NODE* node = RofGetControlNode(list, index);
    if (node == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    FormatText(text, ROF_TEXT_SIZE, "%s", node->Control->Text);
    return VEK_SUCCESS;
}

uint32_t RofGetListCount(const ROF_CONTROL_LIST* list) { return list != nullptr ? list->Count : 0; }

ROF_STATUS RofSetListSelection(ROF_CONTROL_LIST* list, uint8_t index) {
    if (index >= RofGetListCount(list)) return VEK_INVALID_PARAMETER;
    list->Selected = index;
    return VEK_SUCCESS;
}

ROF_STATUS RofSetListTitle(ROF_CONTROL_LIST* list, const char* title) {
    if (list == nullptr || title == nullptr) return VEK_INVALID_PARAMETER;
    FormatText(list->Title, "%s", title);
    return VEK_SUCCESS;
}

ROF_STATUS RofSetListLayout(ROF_CONTROL_LIST* list, uint8_t visible_rows, uint8_t minimum_width) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    list->VisibleRows = visible_rows;
    list->MinimumWidth = minimum_width;
    return VEK_SUCCESS;
}

ROF_STATUS RofSetListHotKeys(ROF_CONTROL_LIST* list, bool on) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    list->ItemHotKeys = on;
    return VEK_SUCCESS;
}

// The limit depends on the present screen: row 30 is taken with 50 rows and refused with 25.
// DefaultDescriptionRow keeps the value from initialization.
ROF_STATUS RofSetDescriptionPos(ROF_CONTROL_LIST* list, uint8_t row, uint8_t column) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    if (row >= RofGetScreenRows() || column >= ROF_SCREEN_COLUMNS) {
        return RofReport(ROF_OUT_OF_RANGE);
    }
    list->DescriptionRow = row;
    list->DescriptionColumn = column;
    return VEK_SUCCESS;
}

ROF_STATUS RofSetDescriptionColors(ROF_CONTROL_LIST* list, int32_t text, int32_t background) {
    if (list == nullptr || text > ROF_WHITE) return VEK_INVALID_PARAMETER;
    list->DescriptionForeground = text;
    list->DescriptionBackground = background;
    return VEK_SUCCESS;
}

// Recolors the items that are in the list now; those added later get the colors that
// RofInitControl gives them. Full screen turns the shadow off, and a later call without it does
// not turn the shadow on again.
ROF_STATUS RofSetListColors(ROF_CONTROL_LIST* list, bool full_screen, bool use_style,
                            int32_t background, int32_t text) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    list->FullScreen = full_screen;
    if (full_screen) list->Shadow = false;
    list->ItemForeground = use_style ? RofGetWindowForeground() : text;
    list->ItemBackground = use_style ? RofGetWindowBackground() : background;
    if (!use_style) {
        list->Window.Background = background;
        list->Window.UseStyle = false;
    }
    for (ROF_CONTROL_NODE* node = list->First; node != nullptr; node = node->Next) {
        node->Control->Foreground = list->ItemForeground;
        node->Control->Background = list->ItemBackground;
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofSetListFrame(ROF_CONTROL_LIST* list, bool on, int32_t text, int32_t background) {
    if (list == nullptr || list->FrameColors == nullptr) return VEK_INVALID_PARAMETER;
    list->Frame = on;
    if (on) {
        *list->FrameColors =
            OrFromStyle(text, background, {RofGetFrameBackground(), RofGetFrameForeground()});
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofSetListPanel(ROF_CONTROL_LIST* list, bool on, int32_t text, int32_t background) {
    if (list == nullptr || list->PanelColors == nullptr) return VEK_INVALID_PARAMETER;
    list->Panel = on;
    if (on) {
        *list->PanelColors =
            OrFromStyle(text, background, {RofGetPanelBackground(), RofGetPanelForeground()});
    }
    return VEK_SUCCESS;
}

ROF_STATUS RofAddListHotKey(ROF_CONTROL_LIST* list, ROF_LIST_HOT_KEY_HANDLER* handler, char key,
                            void* context) {
    // The second half of the key tells characters, 1, from extended keys, 0. Without it F8 would
    // be taken for the letter B, which has the same code.
    return AddHotKey(list, handler, {static_cast<uint8_t>(key), 1}, context);
}

ROF_STATUS RofAddListExtendedHotKey(ROF_CONTROL_LIST* list, ROF_LIST_HOT_KEY_HANDLER* handler,
                                    char key, void* context) {
    return AddHotKey(list, handler, {static_cast<uint8_t>(key), 0}, context);
}
