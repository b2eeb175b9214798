// File names taken apart, 64-bit numbers as text, and texts of hexadecimal words.
// Every output is terminated, and its buffer is the caller's to size.
#pragma once
#include <cstdint>

#include "rof/status.h"

// ---- Names. `out` needs no more room than the name has.

// Between the last '/' (without one: the last '\') and the last dot; 1 when there is no such dot.
ROF_STATUS RofGetBaseName(const char* path, char* out);
ROF_STATUS RofGetNameBeforeDot(const char* name, char* out);  // the first dot
ROF_STATUS RofGetExtension(const char* name, char* out);      // behind the last dot
char* RofReverseString(char* text);

// ---- Numbers. Each returns its buffer.

constexpr uint32_t ROF_NUMBER_TEXT_SIZE = 27;  // holds any of them; 17 do for hexadecimal

char* RofUint64ToHex16(char* buffer, uint64_t value);  // always 16 digits, in upper case
char* RofUint64ToDecimal(char* buffer, uint64_t value, bool grouped);
char* RofUint64ToText(char* buffer, uint64_t value, bool decimal, bool grouped);
char* RofUint64ToHex(char* buffer, uint64_t value);
char* RofUint64ToGroupedDecimal(char* buffer, uint64_t value);
// "1234567" gives "1,234,567". The two may be one buffer.
char* RofGroupThousands(char* destination, const char* digits);
// The characters are not checked.
uint64_t RofDecimalToUint64(const char* text);

// ---- Words of four hexadecimal digits among blanks, line ends and comments (';' to line feed)
// The text has *length characters and needs no terminator.

// True when the text is INVALID.
bool RofCheckHexWordText(const char* text, const uint32_t* length);
// A valid text is replaced by its 16-bit words in host order, and *length by their bytes.
void RofParseHexWordText(char* text, uint32_t* length);
