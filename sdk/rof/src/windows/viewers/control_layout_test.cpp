#include "rof/control_layout.h"

#include <vector>

#include "windows/viewers/viewer_fixture.h"

namespace {

TEST(ControlLayout, ArrangesAListInColumnsThatTheArrowsGoRound) {
    COMPUTER computer;
    CONSOLE console;
    // Item 9 does not exist; item 3 would be the twentieth of its column.
    std::vector<uint8_t> table = {0, 1, 9, 1, 1, 1, 254, 2, 2, 2, 4, 0};
    for (int i = 0; i < 19; ++i) table.insert(table.end(), {254, 3});
    table.insert(table.end(), {3, 3, 255});
    ROF_CONTROL_LIST list;
    ASSERT_EQ(RofInitControlList(&list), VEK_SUCCESS);
    list.Top = 3;
    list.Left = 5;
    ROF_CONTROL* items[5];
    for (uint32_t i = 0; i < 5; ++i) {
        ASSERT_EQ(RofAddListItem(&list, "item", false, 0, nullptr), VEK_SUCCESS);
        items[i] = RofGetControlNode(&list, i)->Control;
    }
    RofArrangeControlColumns(&list, 20, table.data());

    struct {
        int row, column, left, right, up, down;
    } const expected[] = {
        {4, 6, 1, 2, 1, 1}, {5, 6, 2, 0, 0, 0}, {5, 26, 0, 1, 2, 2},
        {0, 0, 3, 3, 3, 3}, {0, 0, 4, 4, 4, 4},
    };
    for (int i = 0; i < 5; ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(items[i]->Row, expected[i].row);
        EXPECT_EQ(items[i]->Column, expected[i].column);
        EXPECT_EQ(items[i]->Left, items[expected[i].left]);
        EXPECT_EQ(items[i]->Right, items[expected[i].right]);
        EXPECT_EQ(items[i]->Up, items[expected[i].up]);
        EXPECT_EQ(items[i]->Down, items[expected[i].down]);
    }
    EXPECT_EQ(RofLinkControls(items[0], nullptr, true), VEK_INVALID_PARAMETER);
    EXPECT_EQ(RofDestroyControlList(&list), VEK_SUCCESS);
}

}  // namespace
