// Vertical selection lists, the menu bar, and menus from a table.
// Operations answer 1 for a null argument or an index that names no item.
#pragma once
#include <cstdint>

#include "rof/controls.h"
#include "rof/window.h"

// The result of a run is one byte: the index of the chosen item, 0 to 253, or one of these two. So
// only the first 254 items of a longer list can be told apart.
constexpr uint8_t ROF_LIST_REPAINT = 254;  // Insert or an upper-case R
constexpr uint8_t ROF_LIST_CANCEL = 255;
constexpr uint32_t ROF_MAX_LIST_CHOICES = ROF_LIST_REPAINT;

constexpr uint32_t ROF_MAX_LIST_HOT_KEYS = 26;
using ROF_LIST_HOT_KEY_HANDLER = void(void* context, uint32_t index);

struct ROF_LIST_PLACE {
    uint8_t Row;
    uint8_t Column;
};

struct ROF_CONTROL_NODE {
    ROF_CONTROL* Control;  // a button
    char* Description;     // may be null
    ROF_CONTROL_NODE* Next;
    char HotKey;
    ROF_LIST_PLACE OwnersPlace;  // 0: each run computes it
    ROF_LIST_PLACE LastPlace;    // where the last run left the control
};

struct ROF_CONTROL_LIST {
    ROF_CONTROL_NODE* First;
    uint32_t Count;
    uint8_t VisibleRows;  // 0: all. With two items more, or too many for the screen, it scrolls
    uint8_t Selected;     // highlighted first
    bool ItemHotKeys;
    bool FullScreen;
    bool Frame;
    bool Panel;
    bool Shadow;
    bool Centered;  // else at Top and Left
    uint8_t Top;
    uint8_t Left;
    uint8_t DescriptionRow;         // a list does not cover descriptions in the last two rows
    uint8_t DefaultDescriptionRow;  // as long as DescriptionRow is the same, it follows the screen
    uint8_t DescriptionColumn;
    uint8_t DescriptionWidth;  // 0: up to the screen's edge
    uint8_t RowsKeptFree;      // below a centred list
    uint8_t RowsTaken;         // at the foot of the screen, which the list does not cover
    uint8_t MinimumWidth;
    ROF_COLOR_PAIR* FrameColors;
    ROF_COLOR_PAIR* PanelColors;
    int32_t ItemForeground;
    int32_t ItemBackground;
    int32_t DescriptionForeground;
    int32_t DescriptionBackground;
    ROF_WINDOW Window;  // the layout's result
    ROF_LIST_HOT_KEY_HANDLER* HotKeyHandlers[ROF_MAX_LIST_HOT_KEYS];
    ROF_KEY HotKeys[ROF_MAX_LIST_HOT_KEYS];
    void* HotKeyContexts[ROF_MAX_LIST_HOT_KEYS];
    uint32_t HotKeyCount;
    bool EscapeThrough;  // a hot key's handler sets it to end this run with ROF_LIST_CANCEL
    char Title[ROF_TEXT_SIZE];
};

struct ROF_MENU_ITEM {
    char HotKey;       // 0: none
    const char* Text;  // "End" ends the table
    const char* Description;
};

// ---- Building. Texts are copied, and cut to 79 characters.

// In the current style, centred. After a failure there is nothing to destroy.
ROF_STATUS RofInitControlList(ROF_CONTROL_LIST* list);
ROF_STATUS RofDestroyControlList(ROF_CONTROL_LIST* list);

// `index` may be null.
ROF_STATUS RofAddListItem(ROF_CONTROL_LIST* list, const char* text, bool select, char hot_key,
                          uint8_t* index);
ROF_STATUS RofRemoveListItem(ROF_CONTROL_LIST* list, uint8_t index);
ROF_STATUS RofSetItemDescription(ROF_CONTROL_LIST* list, uint32_t index, const char* text);
// Stops at the first item that cannot be added, so that every index is that of its row.
ROF_STATUS RofAddMenuItems(ROF_CONTROL_LIST* list, const ROF_MENU_ITEM* table,
                           bool with_descriptions);

ROF_CONTROL_NODE* RofGetControlNode(const ROF_CONTROL_LIST* list, uint32_t index);
// `text` has ROF_TEXT_SIZE characters.
ROF_STATUS RofGetListItemText(const ROF_CONTROL_LIST* list, uint32_t index, char* text);
uint32_t RofGetListCount(const ROF_CONTROL_LIST* list);

ROF_STATUS RofSetListSelection(ROF_CONTROL_LIST* list, uint8_t index);
ROF_STATUS RofSetListTitle(ROF_CONTROL_LIST* list, const char* title);
ROF_STATUS RofSetListLayout(ROF_CONTROL_LIST* list, uint8_t visible_rows, uint8_t minimum_width);
ROF_STATUS RofSetListHotKeys(ROF_CONTROL_LIST* list, bool on);  // those of the items
ROF_STATUS RofSetDescriptionPos(ROF_CONTROL_LIST* list, uint8_t row, uint8_t column);
ROF_STATUS RofSetDescriptionColors(ROF_CONTROL_LIST* list, int32_t text, int32_t background);
ROF_STATUS RofSetListColors(ROF_CONTROL_LIST* list, bool full_screen, bool use_style,
                            int32_t background, int32_t text);
// The colours may be ROF_STYLE_COLOR.
ROF_STATUS RofSetListFrame(ROF_CONTROL_LIST* list, bool on, int32_t text, int32_t background);
ROF_STATUS RofSetListPanel(ROF_CONTROL_LIST* list, bool on, int32_t text, int32_t background);

// Keys of the whole list, in any case. The handler is given the index of the current item. One that
// removes items has to end the run.
ROF_STATUS RofAddListHotKey(ROF_CONTROL_LIST* list, ROF_LIST_HOT_KEY_HANDLER* handler, char key,
                            void* context);
ROF_STATUS RofAddListExtendedHotKey(ROF_CONTROL_LIST* list, ROF_LIST_HOT_KEY_HANDLER* handler,
                                    char key, void* context);

// ---- Running. What was drawn stays on the screen. In window mode the cursor then stands beside
// the chosen item, outside the list's frame.

// An item keeps a row, a column and links that its owner has given it. All else is laid out anew
// for each run.
ROF_STATUS RofRunList(ROF_CONTROL_LIST* list, uint8_t* result);
ROF_STATUS RofRunMenuBar(ROF_CONTROL_LIST* list, uint8_t* result);
// Builds, runs and destroys `list`. *selection is the item highlighted first, and then the result,
// which is returned too: ROF_LIST_REPAINT when the screen has been repainted and the menu is to be
// run again, ROF_LIST_CANCEL also without memory.
uint8_t RofRunMenu(ROF_CONTROL_LIST* list, const char* title, const ROF_MENU_ITEM* table,
                   uint8_t* selection, bool with_description);
