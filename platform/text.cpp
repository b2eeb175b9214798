// Between UTF-8 and UTF-16. What is malformed becomes the replacement character.
#include <algorithm>
#include <bit>

#include "platform/handles.h"

namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr char32_t kLastCharacter = 0x10'FFFF;
constexpr char32_t kHighSurrogates = 0xD800;
constexpr char32_t kLowSurrogates = 0xDC00;
constexpr char32_t kSurrogateBits = 10;
constexpr char32_t kSurrogateMask = (1 << kSurrogateBits) - 1;
constexpr char32_t kFirstOfPairs = 0x1'0000;
// The first character that needs one, two and three bytes behind the leading one.
constexpr char32_t kFirstWithTail[] = {0x80, 0x800, 0x1'0000};

bool IsAmong(char32_t surrogates, char32_t unit) { return (unit & ~kSurrogateMask) == surrogates; }

bool IsSurrogate(char32_t unit) {
    return IsAmong(kHighSurrogates, unit) || IsAmong(kLowSurrogates, unit);
}

char32_t TakeCharacter(std::string_view& text) {
    const uint8_t lead = text.front();
    text.remove_prefix(1);
    const int length = std::countl_one(lead);
    if (length == 0) return lead;
    if (length == 1 || length > 4) return kReplacement;
    char32_t character = lead & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        if (text.empty() || (text.front() & 0xC0) != 0x80) return kReplacement;
        character = character << 6 | (text.front() & 0x3F);
        text.remove_prefix(1);
    }
    const bool valid = character >= kFirstWithTail[length - 2] && character <= kLastCharacter &&
                       !IsSurrogate(character);
    return valid ? character : kReplacement;
}

char32_t TakeCharacter(std::u16string_view& wide) {
    const char32_t first = wide.front();
    wide.remove_prefix(1);
    if (!IsSurrogate(first)) return first;
    if (!IsAmong(kHighSurrogates, first) || wide.empty() ||
        !IsAmong(kLowSurrogates, wide.front())) {
        return kReplacement;
    }
    const char32_t second = wide.front();
    wide.remove_prefix(1);
    return kFirstOfPairs + ((first & kSurrogateMask) << kSurrogateBits | (second & kSurrogateMask));
}

// A length of -1 takes the text with its terminating zero. A size of 0 asks for the size needed.
// A buffer that is too small is filled and left without a terminating zero.
template <typename FROM, typename TO, typename CONVERT>
int Convert(const FROM* from, int length, TO* to, int size, CONVERT convert) {
    if (from == nullptr || length == 0 || size < 0 || (to == nullptr && size != 0)) {
        return PlatformFail(ERROR_INVALID_PARAMETER);
    }
    const size_t count = length > 0 ? length : std::char_traits<FROM>::length(from) + 1;
    const std::basic_string<TO> converted = convert({from, count});
    const int needed = converted.size();
    std::copy_n(converted.begin(), std::min(size, needed), to);
    return size == 0 || needed <= size ? needed : PlatformFail(ERROR_INSUFFICIENT_BUFFER);
}

}  // namespace

std::u16string PlatformWiden(std::string_view text) {
    std::u16string wide;
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        if (character < kFirstOfPairs) {
            wide.push_back(character);
            continue;
        }
        wide.push_back(kHighSurrogates | (character - kFirstOfPairs) >> kSurrogateBits);
        wide.push_back(kLowSurrogates | (character & kSurrogateMask));
    }
    return wide;
}

std::string PlatformNarrow(std::u16string_view wide) {
    std::string text;
    while (!wide.empty()) {
        const char32_t character = TakeCharacter(wide);
        int tail = std::ranges::upper_bound(kFirstWithTail, character) - kFirstWithTail;
        const uint8_t length_bits = tail == 0 ? 0 : 0xFF80 >> tail;
        text.push_back(length_bits | character >> 6 * tail);
        while (tail-- > 0) text.push_back(0x80 | (character >> 6 * tail & 0x3F));
    }
    return text;
}

int MultiByteToWideChar(UINT code_page, DWORD flags, LPCSTR text, int length, LPWSTR wide,
                        int wide_size) {
    if (PlatformRefuses(__func__)) return 0;
    return Convert(text, length, wide, wide_size, PlatformWiden);
}

int WideCharToMultiByte(UINT code_page, DWORD flags, LPCWSTR wide, int length, LPSTR text,
                        int text_size, LPCSTR default_character, BOOL* used_default) {
    if (PlatformRefuses(__func__)) return 0;
    if (used_default != nullptr) *used_default = FALSE;
    return Convert(wide, length, text, text_size, PlatformNarrow);
}
