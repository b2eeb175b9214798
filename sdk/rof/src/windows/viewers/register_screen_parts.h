// The pieces of a register screen: what differs by its kind, the PHY panel, the names of its rows.
#pragma once
#include <cstdint>

#include "rof/register_screens.h"

struct ROF_SCREEN_KIND {
    ROF_REGISTER_KIND Kind;
    uint8_t StartRow;
    uint8_t ExtraRows;    // counted when the columns are chosen
    uint8_t OffsetWidth;  // with the "0x"
    uint8_t ValueWidth;
    uint8_t OffsetDigits;
    ROF_CONTROL_HANDLER* Accept;
    ROF_CONTROL_HANDLER* Leave;
    const char* DumpTitle;
};

// Null for a kind that has no screen.
const ROF_SCREEN_KIND* RofFindScreenKind(ROF_REGISTER_KIND kind);

// The lowest row of the screen on which a register stands. Help lines that it reaches are left out.
int32_t RofLastRegisterRow(const ROF_REGISTER_SCREEN* screen);

uint32_t RofShownOffset(const ROF_REGISTER_SCREEN* screen, const ROF_REGISTER_ROW* row);

// Identity of the PHY, its page and the keys that select another.
void RofDrawPhyPanel(const ROF_REGISTER_SCREEN* screen, uint16_t page);
// The name with its first integer conversion replaced by `index`; all else stands as it is.
void RofFormatRowName(char (&out)[ROF_TEXT_SIZE], const char* name, uint32_t index);
