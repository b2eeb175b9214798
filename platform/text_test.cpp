#include <gtest/gtest.h>

#include "platform/handles.h"

namespace {

TEST(Text, ConvertsBothWaysAndReplacesWhatIsMalformed) {
    const std::string text = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80";
    const std::u16string wide = u"a\u00E9\u20AC\U0001F600";
    EXPECT_EQ(PlatformWiden(text), wide);
    EXPECT_EQ(PlatformNarrow(wide), text);
    EXPECT_EQ(PlatformWiden("\x80-\xC0\x80-\xE2\x82"), u"\uFFFD-\uFFFD-\uFFFD");
    EXPECT_EQ(PlatformNarrow(wide.substr(3, 1)), "\xEF\xBF\xBD");
}

TEST(Text, CountsTheTerminatingZeroAndStaysInsideTheBuffer) {
    WCHAR wide[3];
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", -1, nullptr, 0), 4);
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", 3, wide, 3), 3);
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", -1, wide, 3), 0);
    EXPECT_EQ(GetLastError(), DWORD{ERROR_INSUFFICIENT_BUFFER});
}

}  // namespace
