// Links between controls, and the items of a list side by side in columns.
#pragma once
#include <cstdint>

#include "rof/control_list.h"

// `second` lies below or to the right of `first`, and each leads to the other. 1 for a null one.
ROF_STATUS RofLinkControls(ROF_CONTROL* first, ROF_CONTROL* second, bool vertical);

constexpr uint8_t ROF_LAYOUT_EMPTY_ROW = 254;
constexpr uint8_t ROF_LAYOUT_END = 255;
constexpr uint32_t ROF_LAYOUT_MAX_ROWS = 19;  // further entries of a column are passed over

// `table` holds pairs of an item's index (or ROF_LAYOUT_EMPTY_ROW) and a column, counted from 1,
// and then ROF_LAYOUT_END. The items are placed inside the Top and Left of a list that is not
// Centered, in columns that begin `spacing` apart; the frame needs a MinimumWidth for them. Up and
// Down go round a column, Left and Right round all items in reading order.
void RofArrangeControlColumns(ROF_CONTROL_LIST* list, uint8_t spacing, const uint8_t* table);
