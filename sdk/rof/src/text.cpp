#include "rof/text.h"

#include <cstring>

namespace {

constexpr uint32_t kHexDigitsOf64Bits = 16;

bool ConsistsOf(const char* text, bool (*is_digit)(char)) {
    if (text == nullptr || *text == '\0') return false;
    while (is_digit(*text)) ++text;
    return *text == '\0';
}

}  // namespace

char RofToLower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

char RofToUpper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

void RofStrUpper(char* text) {
    for (; *text != '\0'; ++text) *text = RofToUpper(*text);
}

void RofStrLower(char* text) {
    for (; *text != '\0'; ++text) *text = RofToLower(*text);
}

void RofReplaceChar(char* text, char from, char to) {
    for (; *text != '\0'; ++text) {
        if (*text == from) *text = to;
    }
}

void RofToBackslashes(char* path) { RofReplaceChar(path, '/', '\\'); }

int32_t RofStrCmpNoCase(const char* a, const char* b) {
    for (;; ++a, ++b) {
        const int32_t difference =
            static_cast<int8_t>(RofToLower(*a)) - static_cast<int8_t>(RofToLower(*b));
        if (difference != 0 || *a == '\0') return difference;
    }
}

bool RofIsDecimalDigit(char c) { return c >= '0' && c <= '9'; }

bool RofIsHexDigit(char c) {
    return RofIsDecimalDigit(c) || (RofToLower(c) >= 'a' && RofToLower(c) <= 'f');
}

bool RofIsPrintableChar(char c) { return c >= ' ' && c <= '~'; }

bool RofIsDecimalString(const char* text) { return ConsistsOf(text, RofIsDecimalDigit); }

bool RofIsHexString(const char* text) {
    if (text != nullptr && text[0] == '0' && RofToLower(text[1]) == 'x') text += 2;
    return ConsistsOf(text, RofIsHexDigit);
}

uint64_t RofHexToUint64N(const char* text, uint32_t length) {
    if (text == nullptr) return 0;
    uint64_t value = 0;
    uint32_t digit = 0;
    for (uint32_t i = 0; i < length && i < kHexDigitsOf64Bits; ++i) {
        if (RofIsDecimalDigit(text[i])) {
            digit = text[i] - '0';
        } else if (RofIsHexDigit(text[i])) {
            digit = RofToLower(text[i]) - 'a' + 10;
        }
        value = value * 16 + digit;
    }
    return value;
}

uint64_t RofHexToUint64(const char* text) {
    return text == nullptr ? 0 : RofHexToUint64N(text, static_cast<uint32_t>(strlen(text)));
}
