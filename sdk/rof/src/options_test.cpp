#include "rof/options.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using ROW = ROF_COMMAND_OPTION_TABLE;

struct OPTIONS {
    ROW Values[4] = {{"count", ROF_ITEM_DECIMAL, 0, 2, 9},
                     {"mask", ROF_ITEM_HEX},
                     {"name", ROF_ITEM_STRING},
                     {}};
    ROW Flags[4] = {
        {"red", ROF_OPTION_FLAG}, {"green", ROF_OPTION_FLAG}, {"blue", ROF_OPTION_FLAG}, {}};
    ROW Table[12] = {
        {"info", ROF_OPTION_FLAG},
        {"nic", ROF_OPTION_NUMBER, 0, 1, 32},
        {"set", ROF_OPTION_STRING},
        {"log", ROF_OPTION_OPTIONAL_STRING},
        {"hex", ROF_OPTION_HEX_NUMBER},
        {"on", ROF_OPTION_FLAG, 0, 0, 0, 0x3},
        {"off", ROF_OPTION_FLAG, 0, 0, 0, 0x2},
        {"values", ROF_OPTION_VALUE_LIST, 0, 2, 3, 0, Values},
        {"flags", ROF_OPTION_FLAG_LIST, 0, 1, 2, 0, Flags},
        {"any", ROF_OPTION_NUMBER},
        {"least", ROF_OPTION_NUMBER, 0, 5},
        {},
    };

    ROF_STATUS Parse(const std::vector<std::string>& words, const std::string& path = "zmu") {
        std::vector<const char*> arguments{path.c_str()};
        for (const std::string& word : words) arguments.push_back(word.c_str());
        return RofParseCommandLine(static_cast<int>(arguments.size()), arguments.data(), Table);
    }
};

std::string Present(const ROW* rows) {
    std::string text;
    for (const ROW* row = rows; row->Type != ROF_OPTION_END; ++row) {
        if (row->Present != 1) continue;
        text += std::string(text.empty() ? "" : " ") + row->Name;
        if (row->Type == ROF_OPTION_STRING || row->Type == ROF_OPTION_OPTIONAL_STRING ||
            row->Type == ROF_ITEM_STRING) {
            text += std::string(":") + (RofGetOptionText(*row) ? RofGetOptionText(*row) : "(none)");
        } else if (row->Type != ROF_OPTION_FLAG) {
            text += ":" + std::to_string(row->Maximum);
        }
        if (row->SubTable) text += "[" + Present(row->SubTable) + "]";
    }
    return text;
}

TEST(ParseCommandLine, StoresTheValuesOfEveryType) {
    const struct {
        std::vector<std::string> words;
        const char* result;
    } cases[] = {
        {{}, ""},
        {{"-INFO", "/Nic=32"}, "info nic:32"},
        {{"/nic", "0x20"}, "nic:32"},
        {{"/nic", "=", "", "1f"}, "nic:31"},
        {{"/nic,10,/info"}, "info nic:10"},
        {{"/hex=10"}, "hex:16"},
        {{"/any=4294967295"}, "any:4294967295"},
        {{"/least=5"}, "least:5"},
        {{"/set=-x", "/log", "/info"}, "info set:-x log:(none)"},
        {{"/log=a b"}, "log:a b"},
        {{"/values=2,10,text"}, "values:3[count:2 mask:16 name:text]"},
        {{"/flags=BLUE,red", "/on"}, "on flags:2[red blue]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.result);
        OPTIONS options;
        EXPECT_EQ(options.Parse(c.words), VEK_SUCCESS);
        EXPECT_EQ(Present(options.Table), c.result);
    }
}

TEST(ParseCommandLine, SaysWhatIsWrongAndWhere) {
    const struct {
        std::vector<std::string> words;
        ROF_STATUS status;
        int32_t row, second_row;
        const char* token;
    } cases[] = {
        {{"/info", "/foo"}, ROF_INVALID_OPTION, -1, -1, "/foo"},
        {{"//info"}, ROF_INVALID_OPTION, -1, -1, "//info"},
        {{std::string(192, 'x')}, ROF_INVALID_OPTION, -1, -1, nullptr},
        {{"="}, ROF_INVALID_OPTION, -1, -1, nullptr},
        {{"/info", "5"}, ROF_INVALID_OPTION, 0, -1, "5"},
        {{"/INFO", "/info"}, ROF_DUPLICATE_OPTION, 0, 0, "/info"},
        {{"/on", "/off"}, ROF_CONFLICT, 6, 5, "/off"},
        {{"/nic=0"}, ROF_OUT_OF_RANGE, 1, -1, "0"},
        {{"/nic=33"}, ROF_OUT_OF_RANGE, 1, -1, "33"},
        {{"/nic=0x100000001"}, ROF_OUT_OF_RANGE, 1, -1, "0x100000001"},
        {{"/any=4294967297"}, ROF_OUT_OF_RANGE, 9, -1, "4294967297"},
        {{"/least=4"}, ROF_OUT_OF_RANGE, 10, -1, "4"},
        {{"/nic=00000000000000011"}, ROF_INVALID_OPTION, 1, -1, "00000000000000011"},
        {{"/nic"}, ROF_VALUE_MISSING, 1, -1, "/nic"},
        {{"/nic=-1"}, ROF_VALUE_MISSING, 1, -1, "-1"},
        {{"/nic=one"}, ROF_INVALID_OPTION, 1, -1, "one"},
        {{"/nic=1,2"}, ROF_INVALID_OPTION, 1, -1, "2"},
        {{"/nic==1"}, ROF_INVALID_OPTION, -1, -1, "/nic"},
        {{"/nic=1=2"}, ROF_INVALID_OPTION, -1, -1, "1"},
        {{"/set=/nic"}, ROF_VALUE_MISSING, 2, -1, "/nic"},
        {{"/set=a", "/foo"}, ROF_INVALID_OPTION, 2, -1, "/foo"},
        {{"/values=2"}, ROF_VALUE_MISSING, 7, -1, "2"},
        {{"/values=a,1"}, ROF_INVALID_OPTION, 7, -1, "a"},
        {{"/values=10,1"}, ROF_OUT_OF_RANGE, 7, -1, "10"},
        {{"/values=2,1,a,b"}, ROF_INVALID_OPTION, 7, -1, "b"},
        {{"/flags=red,RED"}, ROF_DUPLICATE_OPTION, 8, -1, "RED"},
        {{"/flags=pink"}, ROF_INVALID_OPTION, 8, -1, "pink"},
        {{"/flags=red,green,blue"}, ROF_OUT_OF_RANGE, 8, -1, "blue"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.words.back());
        EXPECT_EQ(OPTIONS().Parse(c.words), c.status);
        EXPECT_NE(VekGetStatusText(c.status), nullptr);
        int32_t row = 99, second_row = 99;
        const char* token = nullptr;
        EXPECT_EQ(RofGetLastParseError(&row, &second_row, &token), VEK_SUCCESS);
        EXPECT_EQ(row, c.row);
        EXPECT_EQ(second_row, c.second_row);
        EXPECT_STREQ(token, c.token);
    }
}

TEST(ParseCommandLine, RefusesAMalformedTable) {
    void (*const damages[])(OPTIONS&) = {
        [](OPTIONS& o) { o.Table[1].Name = nullptr; },
        [](OPTIONS& o) { o.Table[1].Name = "a-b"; },
        [](OPTIONS& o) { o.Table[1].Present = 1; },
        [](OPTIONS& o) { o.Table[1].Minimum = 33; },
        [](OPTIONS& o) { o.Table[1].Type = ROF_ITEM_DECIMAL; },
        [](OPTIONS& o) { o.Table[7].SubTable = nullptr; },
        [](OPTIONS& o) { o.Values[1].Type = ROF_OPTION_FLAG; },
        [](OPTIONS& o) { o.Flags[1].Name = "/green"; },
        [](OPTIONS& o) { o.Flags[1].Present = 1; },
    };
    for (const auto& damage : damages) {
        OPTIONS options;
        damage(options);
        EXPECT_EQ(options.Parse({"/info"}), ROF_TABLE_MALFORMED) << &damage - damages;
    }
}

TEST(ParseCommandLine, TakesAnyPathAndArgumentsOfEveryLength) {
    for (size_t length = 1; length < 600; ++length) {
        SCOPED_TRACE(length);
        const std::string text(length, 'x');
        OPTIONS options;
        EXPECT_EQ(options.Parse({"/set=" + text}, "/a,b=" + text),
                  length < 192 ? VEK_SUCCESS : ROF_INVALID_OPTION);
        EXPECT_EQ(Present(options.Table), length < 192 ? "set:" + text : "");
        EXPECT_EQ(OPTIONS().Parse(std::vector<std::string>(length + 1, "/info")),
                  length + 1 < 255 ? ROF_DUPLICATE_OPTION : ROF_INVALID_OPTION);
    }
}

TEST(ParseCommandLine, ASeparatorInAnyPlaceFailsOrChangesNothing) {
    const std::string line = "/nic=12,/info";
    for (const char separator : {',', '='}) {
        for (size_t place = 0; place <= line.size(); ++place) {
            const std::string changed = std::string(line).insert(place, 1, separator);
            SCOPED_TRACE(changed);
            const bool harmless =
                place == line.size() ||
                (separator == ',' && (place == 0 || place == 5 || place == 7 || place == 8));
            OPTIONS options;
            EXPECT_EQ(options.Parse({changed}) == VEK_SUCCESS, harmless);
            if (harmless) {
                EXPECT_EQ(Present(options.Table), "info nic:12");
            }
        }
    }
}

TEST(Text, ConvertsAndCompares) {
    EXPECT_EQ(RofHexToUint64("0x1F"), 0x1Fu);
    EXPECT_EQ(RofHexToUint64("1g2"), 0x112u);
    EXPECT_EQ(RofHexToUint64("123456789abcdef0f"), 0x123456789abcdef0u);
    EXPECT_EQ(RofStrCmpNoCase("info", "INFORMAT"), -'r');
    EXPECT_LT(RofStrCmpNoCase("\xE4", "a"), 0);
    for (const char c : {' ', '~'}) EXPECT_TRUE(RofIsPrintableChar(c));
    for (const char c : {'\x1F', '\x7F', '\xE4'}) EXPECT_FALSE(RofIsPrintableChar(c));
}

}  // namespace
