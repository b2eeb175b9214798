// A row's name comes from the caller's table and is never handed to printf as a format.
#include <algorithm>
#include <cstring>

#include "rof/text.h"
#include "vek/os.h"
#include "windows/viewers/register_screen_parts.h"

namespace {

constexpr int kMostDigits = 2 * ROF_TEXT_SIZE;  // of which no more than a line is shown

struct CONVERSION {
    bool Has(char flag) const { return std::find(Flags, FlagsEnd, flag) != FlagsEnd; }

    const char* Flags;
    const char* FlagsEnd;
    int Width;
    int Precision;  // -1: none
    char Letter;
    const char* End;
};

int TakeNumber(const char** next) {
    int number = 0;
    for (; RofIsDecimalDigit(**next); ++*next) {
        number = std::min(number * 10 + (**next - '0'), kMostDigits);
    }
    return number;
}

// `next` stands behind the percent sign.
bool ParseConversion(const char* next, CONVERSION* conversion) {
    conversion->Flags = next;
    conversion->FlagsEnd = next += strspn(next, "-+ #0");
    conversion->Width = TakeNumber(&next);
    conversion->Precision = -1;
    if (*next == '.') {
        ++next;
        conversion->Precision = TakeNumber(&next);
    }
    conversion->Letter = *next;
    conversion->End = next + 1;
    return *next != '\0' && strchr("diuxX", *next) != nullptr;
}

const char* PrefixOf(const CONVERSION& conversion, uint32_t value) {
    if (conversion.Letter == 'd' || conversion.Letter == 'i') {
        return conversion.Has('+') ? "+" : conversion.Has(' ') ? " " : "";
    }
    return conversion.Letter != 'u' && conversion.Has('#') && value != 0 ? "0x" : "";
}

void FormatNumber(char (&out)[ROF_TEXT_SIZE], const CONVERSION& conversion, uint32_t value) {
    const char* prefix = PrefixOf(conversion, value);
    int digits = conversion.Precision;
    if (digits < 0) {
        const bool zeros = conversion.Has('0') && !conversion.Has('-');
        digits = std::max(zeros ? conversion.Width - static_cast<int>(strlen(prefix)) : 1, 1);
    }
    char number[sizeof "0x" + kMostDigits];
    FormatText(number, RofToLower(conversion.Letter) == 'x' ? "%s%.*x" : "%s%.*u", prefix, digits,
               value);
    if (conversion.Letter == 'X') RofStrUpper(number);
    FormatText(out, "%*s", conversion.Has('-') ? -conversion.Width : conversion.Width, number);
}

}  // namespace

void RofFormatRowName(char (&out)[ROF_TEXT_SIZE], const char* name, uint32_t index) {
    for (const char* sign = strchr(name, '%'); sign != nullptr;
         sign = strchr(sign + (sign[1] == '%' ? 2 : 1), '%')) {
        CONVERSION conversion;
        if (!ParseConversion(sign + 1, &conversion)) continue;
        char number[ROF_TEXT_SIZE];
        FormatNumber(number, conversion, index);
        FormatText(out, "%.*s%s%s", static_cast<int>(sign - name), name, number, conversion.End);
        return;
    }
    FormatText(out, "%s", name);
}
