#include "rof/control_layout.h"

#include <algorithm>

#include "vek/os.h"
#include "windows/viewers/viewer_support.h"

namespace {

// Controls that are linked as they come, the last one back to the first.
struct RING {
    void Add(ROF_CONTROL* control) {
        if (First == nullptr) First = Last = control;
        (void)RofLinkControls(Last, control, Vertical);
        (void)RofLinkControls(control, First, Vertical);
        Last = control;
    }

    bool Vertical;
    ROF_CONTROL* First = nullptr;
    ROF_CONTROL* Last = nullptr;
};

// The index at a position of a column; ROF_LAYOUT_END behind its last.
uint8_t EntryAt(const uint8_t* table, uint32_t column, uint32_t position) {
    for (; table[0] != ROF_LAYOUT_END; table += 2) {
        if (table[1] == column && position-- == 0) break;
    }
    return table[0];
}

void LinkInReadingOrder(const ROF_CONTROL_LIST* list, const uint8_t* table, uint32_t columns) {
    RING ring = {.Vertical = false};
    for (uint32_t position = 0; position < ROF_LAYOUT_MAX_ROWS; ++position) {
        for (uint32_t column = 1; column <= columns; ++column) {
            const uint8_t index = EntryAt(table, column, position);
            if (index == ROF_LAYOUT_END || index == ROF_LAYOUT_EMPTY_ROW) continue;
            if (const ROF_CONTROL_NODE* node = RofGetControlNode(list, index)) {
                ring.Add(node->Control);
            } else {
                VekDebugPrint(VEK_TRACE_ERROR,
                              "Error: Invalid reference to one of the control points!");
            }
        }
    }
}

void PlaceColumn(const ROF_CONTROL_LIST* list, const uint8_t* table, uint32_t column,
                 uint8_t spacing) {
    RING ring = {.Vertical = true};
    int32_t row = list->Top + 1;
    for (uint32_t position = 0; position < ROF_LAYOUT_MAX_ROWS; ++position) {
        const uint8_t index = EntryAt(table, column, position);
        if (index == ROF_LAYOUT_END) return;
        if (index == ROF_LAYOUT_EMPTY_ROW) {
            ++row;
        } else if (const ROF_CONTROL_NODE* node = RofGetControlNode(list, index)) {
            node->Control->Row = RofPlace(row++);
            node->Control->Column = RofPlace(list->Left + 1 + (column - 1) * spacing);
            ring.Add(node->Control);
        }
    }
}

}  // namespace

ROF_STATUS RofLinkControls(ROF_CONTROL* first, ROF_CONTROL* second, bool vertical) {
    if (first == nullptr || second == nullptr) return VEK_INVALID_PARAMETER;
    (vertical ? first->Down : first->Right) = second;
    (vertical ? second->Up : second->Left) = first;
    return VEK_SUCCESS;
}

void RofArrangeControlColumns(ROF_CONTROL_LIST* list, uint8_t spacing, const uint8_t* table) {
    if (list == nullptr || table == nullptr) return;
    uint8_t columns = 0;
    for (const uint8_t* pair = table; pair[0] != ROF_LAYOUT_END; pair += 2) {
        columns = std::max(columns, pair[1]);
    }
    LinkInReadingOrder(list, table, columns);
    for (uint32_t column = 1; column <= columns; ++column) {
        PlaceColumn(list, table, column, spacing);
    }
}
