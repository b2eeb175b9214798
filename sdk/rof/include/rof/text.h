// Characters, numbers and comparison of texts, for ASCII and without regard to the locale.
#pragma once
#include <cstdint>

char RofToLower(char c);
char RofToUpper(char c);
// These four change the text in place.
void RofStrUpper(char* text);
void RofStrLower(char* text);
void RofReplaceChar(char* text, char from, char to);
void RofToBackslashes(char* path);
// The first difference after RofToLower, as signed bytes; 0 when equal.
int32_t RofStrCmpNoCase(const char* a, const char* b);

bool RofIsDecimalDigit(char c);
bool RofIsHexDigit(char c);
bool RofIsPrintableChar(char c);
// At least one digit and nothing else; a hexadecimal string may begin with "0x" or "0X".
bool RofIsDecimalString(const char* text);
bool RofIsHexString(const char* text);

// Converts 16 characters at most. One that is no digit repeats the digit before it, which is how
// the prefix "0x" passes. Null gives 0.
uint64_t RofHexToUint64N(const char* text, uint32_t length);
uint64_t RofHexToUint64(const char* text);
