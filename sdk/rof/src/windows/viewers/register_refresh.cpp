// Reading, drawing and running the rows of a register screen.
#include <algorithm>

#include "rof/control_layout.h"
#include "vek/os.h"
#include "windows/viewers/register_access.h"
#include "windows/viewers/register_screen_parts.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr int32_t kHelpRow = 22;
constexpr int32_t kRightColumn = 79;
constexpr int32_t kRightColumnOfPhyScreen = 58;
constexpr uint32_t kGlobalRegisterBit = 1u << 31;  // of the switch family's offsets

// False at the first row that has no way of being read.
bool ReadRows(ROF_REGISTER_SCREEN* screen) {
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next) {
        const ROF_REGISTER_TARGET target = RofTargetOfRow(screen->Adapter, *row, screen->Kind);
        if (RofRegisterBits(target.Kind) == 0) return false;
        uint32_t value = 0;
        (void)RofReadRegister(target, &value);
        ROF_CONTROL& field = row->Field;
        FormatText(field.Text, "%0*X", field.Width,
                   RofGetBitField(value, row->FirstBit, row->BitCount));
        field.Foreground = RofGetHotKeyForeground();
        field.SecondUserPointer = screen->Adapter;
    }
    return true;
}

void MakeEditable(ROF_REGISTER_SCREEN* screen, const ROF_SCREEN_KIND& kind) {
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next) {
        ROF_CONTROL& field = row->Field;
        ROF_REGISTER_ROW* below = row->Next != nullptr ? row->Next : screen->FirstRow;
        (void)RofLinkControls(&field, &below->Field, true);
        field.Escape = RofOnExitEvent;
        field.OnFunctionKey = RofOnRowFunctionKey;
        field.Leave = kind.Leave;
        field.Accept = kind.Accept;  // a row is written as it was read, whatever its own kind
    }
}

// The odd row at the end has nothing beside it, and leads to the top of its own column.
void LinkColumns(ROF_REGISTER_SCREEN* screen) {
    const uint32_t half = screen->RowCount / 2;
    ROF_REGISTER_ROW* earlier = screen->FirstRow;  // `half` rows before `row`
    uint32_t index = 0;
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next, ++index) {
        if (index < half) continue;
        row->Field.Left = row->Field.Right = &earlier->Field;
        if (index < 2 * half) earlier->Field.Left = earlier->Field.Right = &row->Field;
        earlier = earlier->Next;
    }
}

void DrawRows(ROF_REGISTER_SCREEN* screen, const ROF_SCREEN_KIND& kind) {
    uint32_t index = 0;
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next, ++index) {
        if (row->ShowName) {
            char name[ROF_TEXT_SIZE];
            RofFormatRowName(name, row->Name, index);
            RofPutText(row->NameRow, row->NameColumn, name);
        }
        if (row->ShowOffset) {
            RofPutFormatted(row->OffsetRow, row->OffsetColumn, "0x%0*X", kind.OffsetDigits,
                            RofShownOffset(screen, row));
        }
        RofRedrawControl(&row->Field);
    }
}

void DrawLegend(const ROF_SCREEN_KEY* key, int32_t width) {
    char text[ROF_TEXT_SIZE] = "[F3] Dump to File  [F5] Refresh Screen  [ESC] Exit";
    if (key != nullptr) {
        FormatText(text, "[F3] Dump to File  [F5] Refresh Screen  %s %s [ESC] Exit", key->Label,
                   key->Description);
    }
    RofPutCutText(kHelpRow, 2, width, text);
}

}  // namespace

uint32_t RofShownOffset(const ROF_REGISTER_SCREEN* screen, const ROF_REGISTER_ROW* row) {
    const uint32_t offset = row->Offset + RofRegisterSelectors().OffsetBase;
    return screen->Kind == ROF_REGISTER_MAC_SHORT ? offset & ~kGlobalRegisterBit : offset;
}

ROF_STATUS RofRefreshRegisterScreen(ROF_REGISTER_SCREEN* screen) {
    if (screen->FirstRow == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    const ROF_SCREEN_KIND* kind = RofFindScreenKind(screen->Kind);
    const uint16_t page = RofRegisterSelectors().PhyPage;
    if (kind == nullptr || !ReadRows(screen)) return VEK_INVALID_PARAMETER;
    if (!screen->ReadOnly) {
        MakeEditable(screen, *kind);
        if (screen->Columns == 2) LinkColumns(screen);
    }

    const bool phy = screen->Kind == ROF_REGISTER_PHY;
    (void)RofPaintBackground();
    const int32_t last_row = RofLastRegisterRow(screen);
    const ROF_AREA inside =
        RofDrawStyledWindow(0, 0, std::max(last_row, kHelpRow) + 1,
                            phy ? kRightColumnOfPhyScreen : kRightColumn, screen->Title);
    RofUseWindowColors();
    if (phy) RofDrawPhyPanel(screen, page);
    DrawRows(screen, *kind);
    if (last_row < kHelpRow) DrawLegend(screen->ScreenKey, inside.Columns() - 1);
    if (!screen->ReadOnly) RofRunRegisterFields(&screen->FirstRow->Field);
    return VEK_SUCCESS;
}
