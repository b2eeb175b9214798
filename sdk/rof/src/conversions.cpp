#include "rof/conversions.h"

#include <algorithm>
#include <cstring>

#include "rof/text.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kDigitsOfWord = 4;
constexpr uint32_t kDigitsOf64Bits = 16;

void CopyPiece(char* out, const char* start, size_t length) {
    memmove(out, start, length);
    out[length] = '\0';
}

}  // namespace

ROF_STATUS RofGetBaseName(const char* path, char* out) {
    if (path == nullptr || out == nullptr) return VEK_INVALID_PARAMETER;
    const char* separator = strrchr(path, '/');
    if (separator == nullptr) separator = strrchr(path, '\\');
    const char* name = separator != nullptr ? separator + 1 : path;
    const char* dot = strrchr(name, '.');
    if (dot == nullptr) return VEK_INVALID_PARAMETER;
    CopyPiece(out, name, dot - name);
    return VEK_SUCCESS;
}

ROF_STATUS RofGetNameBeforeDot(const char* name, char* out) {
    CopyPiece(out, name, strcspn(name, "."));
    return VEK_SUCCESS;
}

ROF_STATUS RofGetExtension(const char* name, char* out) {
    const char* dot = strrchr(name, '.');
    const char* extension = dot != nullptr ? dot + 1 : "";
    CopyPiece(out, extension, strlen(extension));
    return VEK_SUCCESS;
}

char* RofReverseString(char* text) {
    std::reverse(text, text + strlen(text));
    return text;
}

char* RofUint64ToHex16(char* buffer, uint64_t value) {
    FormatText(buffer, kDigitsOf64Bits + 1, "%016llX", static_cast<unsigned long long>(value));
    return buffer;
}

char* RofUint64ToDecimal(char* buffer, uint64_t value, bool grouped) {
    char digits[ROF_NUMBER_TEXT_SIZE];
    FormatText(digits, "%llu", static_cast<unsigned long long>(value));
    return grouped ? RofGroupThousands(buffer, digits) : strcpy(buffer, digits);
}

char* RofUint64ToText(char* buffer, uint64_t value, bool decimal, bool grouped) {
    return decimal ? RofUint64ToDecimal(buffer, value, grouped) : RofUint64ToHex16(buffer, value);
}

char* RofUint64ToHex(char* buffer, uint64_t value) {
    return RofUint64ToText(buffer, value, false, false);
}

char* RofUint64ToGroupedDecimal(char* buffer, uint64_t value) {
    return RofUint64ToText(buffer, value, true, true);
}

char* RofGroupThousands(char* destination, const char* digits) {
    const size_t count = strlen(digits);
    size_t place = count == 0 ? 0 : count + (count - 1) / 3;
    destination[place] = '\0';
    for (size_t copied = 0; copied < count; ++copied) {
        if (copied != 0 && copied % 3 == 0) destination[--place] = ',';
        destination[--place] = digits[count - 1 - copied];
    }
    return destination;
}

uint64_t RofDecimalToUint64(const char* text) {
    uint64_t value = 0;
    for (; *text != '\0'; ++text) value = value * 10 + static_cast<uint64_t>(*text - '0');
    return value;
}

bool RofCheckHexWordText(const char* text, const uint32_t* length) {
    if (text == nullptr || length == nullptr) return false;
    bool in_comment = false;
    uint32_t digits = 0;
    for (uint32_t i = 0; i < *length; ++i) {
        const char c = text[i];
        const bool line_end = c == '\r' || c == '\n';
        if (in_comment) {
            if (!line_end && !RofIsPrintableChar(c)) return true;
            in_comment = c != '\n';
        } else if (RofIsHexDigit(c)) {
            ++digits;
        } else {
            if (digits % kDigitsOfWord != 0) return true;
            if (!line_end && c != ' ' && c != ';') return true;
            in_comment = c == ';';
        }
    }
    return in_comment || digits % kDigitsOfWord != 0;
}

void RofParseHexWordText(char* text, uint32_t* length) {
    if (text == nullptr || length == nullptr || RofCheckHexWordText(text, length)) return;
    uint32_t stored = 0;
    for (uint32_t i = 0; i < *length;) {
        if (text[i] == ';') {
            while (text[i] != '\n') ++i;
        } else if (RofIsHexDigit(text[i])) {
            const auto word = static_cast<uint16_t>(RofHexToUint64N(text + i, kDigitsOfWord));
            memcpy(text + stored, &word, sizeof word);
            stored += sizeof word;
            i += kDigitsOfWord;
        } else {
            ++i;
        }
    }
    *length = stored;
}
