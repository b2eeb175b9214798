// The rows of a register screen, and where each of them stands.
#include <algorithm>
#include <bit>
#include <cstring>

#include "rof/message_box.h"
#include "vek/os.h"
#include "windows/viewers/register_screen_parts.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr uint32_t kMostRowsOfOneColumn = 20;
constexpr uint32_t kMostWidth = 75;

// clang-format off
constexpr ROF_SCREEN_KIND kScreenKinds[] = {
    {ROF_REGISTER_MAC,         2, 0,  7, 8, 5, RofEditRowMac,        RofLeaveRowMac,        "MAC Registers"},
    {ROF_REGISTER_MAC_SHORT,   2, 0,  7, 8, 4, RofEditRowMac,        RofLeaveRowMacShort,   "MAC Registers"},
    {ROF_REGISTER_INDIRECT,    2, 0,  7, 8, 5, RofEditRowIndirect,   RofLeaveRowIndirect,   "MAC Registers"},
    {ROF_REGISTER_PCI,         2, 0,  7, 8, 5, RofEditRowPci,        RofLeaveRowPci,        "Pci Registers"},
    {ROF_REGISTER_PCI_EXPRESS, 2, 0,  7, 8, 5, RofEditRowPciExpress, RofLeaveRowPciExpress, "Pci(e) Registers"},
    {ROF_REGISTER_MIXED,       2, 0,  7, 8, 5, RofEditRowMixed,      RofLeaveRowMixed,      "Register Contents"},
    {ROF_REGISTER_PHY,         4, 2,  6, 4, 4, RofEditRowPhy,        RofLeaveRowPhy,        "PHY Registers"},
    {ROF_REGISTER_EEPROM,      4, 2,  6, 4, 4, RofEditRowEeprom,     RofLeaveRowEeprom,     "Eeprom Values"},
    {ROF_REGISTER_ANALOG,      2, 0,  6, 2, 4, RofEditRowAnalog,     RofLeaveRowAnalog,     "Analog Registers"},
    {ROF_REGISTER_MPHY,        2, 0, 11, 8, 8, RofEditRowMphy,       RofLeaveRowMphy,       "mPHY Registers"},
    {ROF_REGISTER_MVRX,        2, 0, 11, 8, 8, RofEditRowMvrx,       RofLeaveRowMvrx,       "MVRX SB Registers"},
};
// clang-format on

ROF_CONTROL_HANDLER* AcceptOfRow(ROF_REGISTER_KIND kind) {
    const ROF_SCREEN_KIND* own = RofFindScreenKind(kind);
    const bool as_mac =
        own == nullptr || kind == ROF_REGISTER_MIXED || kind == ROF_REGISTER_INDIRECT;
    return as_mac ? RofEditRowMac : own->Accept;
}

uint8_t MixedValueWidth(const ROF_REGISTER_ROW& row) {
    uint8_t natural = 8;
    if (row.Kind == ROF_REGISTER_PHY || row.Kind == ROF_REGISTER_EEPROM) natural = 4;
    if (row.Kind == ROF_REGISTER_ANALOG) natural = 2;
    const uint8_t digits = RofBitCountToDigits(row.BitCount);
    return digits == 0 || digits > natural ? natural : digits;
}

// With the "0x".
uint32_t LongestOffset(const ROF_REGISTER_SCREEN* screen) {
    uint32_t bits = 0;
    for (const ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next) {
        bits |= row->ShowOffset ? RofShownOffset(screen, row) : 0;
    }
    return 2 + (std::bit_width(bits) + 3) / 4;
}

void RofPlaceRows(ROF_REGISTER_SCREEN* screen, const ROF_SCREEN_KIND& kind,
                  const uint32_t (&name_widths)[2]) {
    const uint32_t half = screen->RowCount / 2;
    const uint32_t right_start = kind.OffsetWidth + kind.ValueWidth + name_widths[0] + 6;
    uint32_t index = 0;
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next, ++index) {
        const bool right = screen->Columns != 1 && index >= half;
        const uint32_t name_column = right ? right_start : 2;
        const uint32_t offset_column = name_column + name_widths[right] + 1;
        ROF_CONTROL& field = row->Field;
        field.Width = kind.ValueWidth;
        field.Row = RofPlace(kind.StartRow + (right ? index - half : index));
        field.Column = RofPlace(offset_column + kind.OffsetWidth + 1);
        row->NameRow = row->OffsetRow = field.Row;
        row->NameColumn = RofPlace(name_column);
        row->OffsetColumn = RofPlace(offset_column);
    }
}

// Values end in one column, however wide they are.
void RofPlaceMixedRows(ROF_REGISTER_SCREEN* screen, const ROF_SCREEN_KIND& kind,
                       const uint32_t (&name_widths)[2]) {
    RofPlaceRows(screen, kind, name_widths);
    for (ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next) {
        ROF_CONTROL& field = row->Field;
        field.Width = MixedValueWidth(*row);
        field.Column = RofPlace(field.Column + kind.ValueWidth - field.Width);
    }
}

}  // namespace

const ROF_SCREEN_KIND* RofFindScreenKind(ROF_REGISTER_KIND kind) {
    for (const ROF_SCREEN_KIND& known : kScreenKinds) {
        if (known.Kind == kind) return &known;
    }
    return nullptr;
}

ROF_REGISTER_SCREEN* RofCreateRegisterScreen(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_KIND kind,
                                             uint32_t columns, const char* title,
                                             ROF_SCREEN_KEY* key, bool read_only) {
    auto* screen = VekAllocate<ROF_REGISTER_SCREEN>(1);
    if (screen == nullptr) return nullptr;
    screen->Adapter = adapter;
    screen->Kind = kind;
    screen->Columns = columns;
    screen->ReadOnly = read_only;
    screen->ScreenKey = key;
    RofBracketTitle(screen->Title, title);
    return screen;
}

ROF_REGISTER_SCREEN* RofCreateRegisterScreenPlain(VEK_ADAPTER_HANDLE adapter,
                                                  ROF_REGISTER_KIND kind, uint32_t columns,
                                                  const char* title, bool read_only) {
    return RofCreateRegisterScreen(adapter, kind, columns, title, nullptr, read_only);
}

ROF_STATUS RofFreeRegisterScreen(ROF_REGISTER_SCREEN* screen) {
    if (screen == nullptr) return VEK_SUCCESS;
    while (ROF_REGISTER_ROW* row = screen->FirstRow) {
        screen->FirstRow = row->Next;
        VekFreeMemory(row);
    }
    VekFreeMemory(screen);
    return VEK_SUCCESS;
}

ROF_STATUS RofAddRegisterRow(ROF_REGISTER_SCREEN* screen, uint32_t offset, uint32_t page,
                             uint8_t first_bit, uint8_t bit_count, ROF_REGISTER_KIND kind,
                             const char* name, bool show_offset, bool show_name) {
    auto* row = VekAllocate<ROF_REGISTER_ROW>(1);
    if (row == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    FormatText(row->Name, "%.79s", name != nullptr ? name : "");
    row->ShowName = show_name;
    row->Offset = offset;
    row->ShowOffset = show_offset;
    row->Page = page;
    row->FirstBit = first_bit;
    row->BitCount = bit_count;
    row->Kind = kind;
    (void)RofInitControl(&row->Field, ROF_CONTROL_BUTTON, true);
    row->Field.UserNumber = offset;
    row->Field.UserPointer = row;
    row->Field.SecondUserPointer = screen->Adapter;
    row->Field.Accept = AcceptOfRow(kind);

    ROF_REGISTER_ROW** end = &screen->FirstRow;
    for (; *end != nullptr; end = &(*end)->Next) row->Previous = *end;
    *end = row;
    ++screen->RowCount;
    return VEK_SUCCESS;
}

ROF_STATUS RofAddMacRegisterRow(ROF_REGISTER_SCREEN* screen, uint32_t offset, const char* name,
                                bool show_offset, bool show_name) {
    return RofAddRegisterRow(screen, offset, 0, 0, 0, ROF_REGISTER_MAC, name, show_offset,
                             show_name);
}

int32_t RofLastRegisterRow(const ROF_REGISTER_SCREEN* screen) {
    int32_t last = 0;
    for (const ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next) {
        last = std::max<int32_t>(last, row->Field.Row);
    }
    return last;
}

uint32_t RofGetRowNameWidth(const ROF_REGISTER_SCREEN* screen, uint32_t start, uint32_t end) {
    size_t width = 0;
    uint32_t index = 0;
    for (const ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next, ++index) {
        if (start == end || (index >= start && index < end)) {
            width = std::max(width, strlen(row->Name));
        }
    }
    return static_cast<uint32_t>(width);
}

ROF_STATUS RofLayoutRegisterScreen(ROF_REGISTER_SCREEN* screen) {
    bool names = false;
    bool offsets = false;
    uint32_t count = 0;
    for (const ROF_REGISTER_ROW* row = screen->FirstRow; row != nullptr; row = row->Next, ++count) {
        names |= row->ShowName;
        offsets |= row->ShowOffset;
    }
    const ROF_SCREEN_KIND* known = RofFindScreenKind(screen->Kind);
    ROF_SCREEN_KIND kind = known != nullptr ? *known : ROF_SCREEN_KIND{};
    const bool one_column = screen->Columns == 0 ? count + kind.ExtraRows <= kMostRowsOfOneColumn
                                                 : screen->Columns == 1;
    const uint32_t columns = one_column ? 1 : 2;
    const uint32_t name_widths[2] = {
        RofGetRowNameWidth(screen, 0, one_column ? 0 : count / 2),
        one_column ? 0 : RofGetRowNameWidth(screen, count / 2, count),
    };

    const uint32_t width = 4 + (names ? name_widths[0] + name_widths[1] : 0) +
                           columns * ((offsets ? kind.OffsetWidth : 0) + kind.ValueWidth);
    if (width > kMostWidth) {
        RofShowError("Internal Error: Screen exceeds horizontal columns by %u characters",
                     width - kMostWidth);
        return VekRegisterStatus(ROF_SCREEN_TOO_WIDE,
                                 "ROF screen size exceeds maximum horizontal resolution");
    }
    // Some 40 GbE registers have offsets of six digits. These take what is left of the width.
    const uint32_t most = kind.OffsetWidth + (kMostWidth - width) / columns;
    kind.OffsetWidth = std::clamp<uint32_t>(LongestOffset(screen), kind.OffsetWidth, most);
    // Inside a frame that ends on the last row. The longest lists begin one row higher.
    const auto rows = static_cast<int32_t>(one_column ? count : count - count / 2);
    const int32_t too_many = kind.StartRow + rows - (RofGetScreenRows() - 1);
    if (too_many > 1) {
        RofShowError("Internal Error: Screen exceeds vertical rows by %d lines", too_many - 1);
        return RofReport(ROF_OUT_OF_RANGE);
    }
    if (too_many == 1) --kind.StartRow;
    screen->RowCount = count;
    screen->Columns = columns;
    (screen->Kind == ROF_REGISTER_MIXED ? RofPlaceMixedRows : RofPlaceRows)(screen, kind,
                                                                            name_widths);
    return VEK_SUCCESS;
}
