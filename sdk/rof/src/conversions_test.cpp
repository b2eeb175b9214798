#include "rof/conversions.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(Conversions, TakesNamesApart) {
    struct {
        const char *name, *base, *before_dot, *extension;  // base null: refused
    } const cases[] = {
        {"image.bin.old", "image.bin", "image", "old"},
        {"c:\\tools\\image.bin.old", "image.bin", "c:\\tools\\image", "old"},
        {"a/b\\c.txt", "b\\c", "a/b\\c", "txt"},
        {"v1.2\\plain", nullptr, "v1", "2\\plain"},
        {"plain", nullptr, "plain", ""},
        {".", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        char out[32] = "untouched";
        EXPECT_EQ(RofGetBaseName(c.name, out), c.base ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
        EXPECT_STREQ(out, c.base ? c.base : "untouched");
        EXPECT_EQ(RofGetNameBeforeDot(c.name, out), VEK_SUCCESS);
        EXPECT_STREQ(out, c.before_dot);
        EXPECT_EQ(RofGetExtension(c.name, out), VEK_SUCCESS);
        EXPECT_STREQ(out, c.extension);
    }
    EXPECT_EQ(RofGetBaseName("a.b", nullptr), VEK_INVALID_PARAMETER);
    char text[] = "abcd";
    EXPECT_STREQ(RofReverseString(text), "dcba");
}

TEST(Conversions, WritesAndReadsNumbers) {
    struct {
        uint64_t value;
        const char *grouped, *hex;
    } const cases[] = {
        {0, "0", "0000000000000000"},
        {999, "999", "00000000000003E7"},
        {1000, "1,000", "00000000000003E8"},
        {123'456'789'012, "123,456,789,012", "0000001CBE991A14"},
        {UINT64_MAX, "18,446,744,073,709,551,615", "FFFFFFFFFFFFFFFF"},
    };
    for (const auto& c : cases) {
        char text[ROF_NUMBER_TEXT_SIZE];
        EXPECT_STREQ(RofUint64ToGroupedDecimal(text, c.value), c.grouped);
        EXPECT_STREQ(RofUint64ToHex(text, c.value), c.hex);
        EXPECT_EQ(RofDecimalToUint64(RofUint64ToText(text, c.value, true, false)), c.value);
        EXPECT_STREQ(RofGroupThousands(text, text), c.grouped);
    }
}

TEST(Conversions, ReplacesOnlyAValidTextByItsWords) {
    struct {
        std::string text;
        const char* bytes;  // null: invalid
    } const cases[] = {
        {"1234 abCD\r\n; 5678 is no word\r\n", "\x34\x12\xCD\xAB"},
        {"12345678;\n9ABC", "\x34\x12\x78\x56\xBC\x9A"},
        {" \n", ""},
        {"1234 ABCD\n; open", nullptr},
        {"1234\tABCD", nullptr},
        {"1234;\t\n", nullptr},
        {"12 34", nullptr},
        {"1234 5", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        std::vector<char> buffer(c.text.begin(), c.text.end());
        uint32_t length = buffer.size();
        EXPECT_EQ(RofCheckHexWordText(buffer.data(), &length), c.bytes == nullptr);
        RofParseHexWordText(buffer.data(), &length);
        EXPECT_EQ(std::string(buffer.data(), length), c.bytes ? c.bytes : c.text);
    }
}

}  // namespace
