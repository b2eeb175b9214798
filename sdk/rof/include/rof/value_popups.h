// Small modal windows at the cursor that edit one value in hexadecimal, or also bit by bit.
// They answer true when the user has saved; `text` then holds the value in upper case, and has
// room for `width` digits. Backspace may have shortened it. After Esc it is as it was.
#pragma once
#include <cstdint>

#include "rof/controls.h"

bool RofHexPopup(char* text, uint8_t width);
bool RofPromptHexValue(char* text, uint8_t width);  // the same

// Shows the bits of as many digits as `text` has; above a width of 8 it is RofHexPopup.
// `field_kind` is ROF_CONTROL_HEX_ARROWS or ROF_CONTROL_HEX_OVERTYPE_ARROWS. False without memory.
bool RofHexBinaryPopup(char* text, uint8_t width, int32_t field_kind);
bool RofEditHexBinary(char* text, uint8_t width);  // these two with Backspace
bool RofEditHexBinaryValue(char* text, uint8_t width);
bool RofEditHexBinaryOvertype(char* text, uint8_t width);  // these two without
bool RofEditHexBinaryOvertypeValue(char* text, uint8_t width);

// Accept of that popup's groups of four bits. UserNumber counts them from 1 on the left, Value from
// 0 on the right; SecondUserPointer is the hexadecimal field. The popup goes on from this group,
// after Esc too.
void RofEditNibbleBits(ROF_CONTROL* nibble);
// Accept of a field whose UserPointer is a variable of Width / 2 bytes (1, 2, 4 or 8).
void RofEditBoundValue(ROF_CONTROL* field);

// Four bits for each digit, 8 digits at most; `grouped` puts blanks between the fours. Both return
// the same buffer at every call, the second null for null.
char* RofToBinaryText(uint32_t value, uint32_t digits, bool grouped);
char* RofHexTextToBinaryText(const char* text, bool grouped);
// Every character but '1' counts as a 0.
int32_t RofBinaryTextToUint(const char* text);
