#include "rof/directory.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "platform/handles.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "windows/console_fixture.h"

namespace {

struct Directory : testing::Test {
    Directory() {
        for (const char* file : {"work/b.txt", "work/A.cfg", "work/c.LOG", "work/Bin/x"}) {
            console.WriteFile(file);
        }
    }
    ~Directory() override {
        EXPECT_EQ(MachineAllocations(), allocations);
        EXPECT_EQ(PlatformHandleCount(), handles);
    }

    static std::string Names(const char* path, uint32_t filter, uint32_t order,
                             const char* const* patterns = nullptr) {
        ROF_DIRECTORY_ENTRY* list = nullptr;
        const uint32_t count = RofListDirectory(path, &list, filter, order, patterns);
        EXPECT_EQ(list == nullptr, count == 0);
        std::string names;
        for (uint32_t i = 0; i < count; ++i) names.append(list[i].Name) += ' ';
        RofFreeDirectoryList(list, count);
        return names;
    }

    static uint32_t Change(std::string path) { return RofChangeDirectory(path.data()); }

    COMPUTER computer;
    CONSOLE console;
    uint32_t allocations = MachineAllocations();
    size_t handles = PlatformHandleCount();
};

TEST_F(Directory, IsFilteredAndSorted) {
    const struct {
        const char* path;
        uint32_t filter;
        uint32_t order;
        const char* patterns[3];
        const char* names;
    } cases[] = {
        {"work", 0, 0, {"!."}, ".. Bin A.cfg b.txt c.LOG "},
        {"work/", 0, 1, {}, "A.cfg b.txt c.LOG . .. Bin "},
        {"C:\\WORK\\", 0, 2, {}, ". Bin A.cfg b.txt c.LOG .. "},
        {"work", 0, 3, {"!*.log"}, "A.cfg b.txt . Bin .. "},
        {"work", 0, 4, {"b*", "a*"}, "A.cfg b.txt Bin "},
        {"work", 1, 5, {"b*"}, "Bin "},
        {"work", 2, 0, {"b*"}, "b.txt "},
        {"work", 3, 0, {"b*"}, ".. b.txt "},
        {"work", 4, 0, {"b*"}, ". b.txt "},
        {"work", 5, 0, {"z"}, ". .. "},
        {"", 0, 0, {}, "work "},
        {"C:\\", 5, 0, {}, ""},
        {"missing", 0, 0, {}, ""},
        {"work", 6, 0, {}, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(Names(c.path, c.filter, c.order, c.patterns), c.names);
}

TEST_F(Directory, IsWholeOrEmptyWithoutMemory) {
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        step.Arm();
        const std::string names = Names("work", 2, 4);
        EXPECT_EQ(names, step.Disarm() ? "" : "A.cfg b.txt c.LOG ");
    });
    MachineFailService("FindFirstFileA", 2);
    EXPECT_EQ(Names("work", 2, 4), "");
}

TEST_F(Directory, YieldsNoMoreThanTheFirstPassCounted) {
    ROF_DIRECTORY_ENTRY* list = nullptr;
    const uint32_t count = RofGetDirectoryList(
        "work", &list,
        [](const void*, const ROF_DIRECTORY_ENTRY*) {
            (void)RofCreateDirectory("work\\new");
            return 1;
        },
        nullptr, nullptr);
    EXPECT_EQ(count, 6u);
    RofFreeDirectoryList(list, count);
    EXPECT_EQ(Names("work", 1, 4), ". .. Bin new ");
}

TEST_F(Directory, TheCurrentOneEndsInABackslashWhereItFits) {
    EXPECT_EQ(Change("work\\"), 0u);
    EXPECT_EQ(Change("b.txt"), 1u);
    EXPECT_STREQ(RofGetCurrentDirectory(), "C:\\work\\");
    EXPECT_EQ(Change("C:\\"), 0u);
    EXPECT_STREQ(RofGetCurrentDirectory(), "C:\\");

    const std::string deep = Times(5, std::string(203, 'd') + "/");
    console.MakeFolder(deep + "e/f");
    EXPECT_EQ(Change(deep), 0u);
    EXPECT_EQ(std::string(RofGetCurrentDirectory()).substr(1021), "d\\");
    console.MakeFolder("d" + deep);
    EXPECT_EQ(Change("\\d" + deep), 0u);
    EXPECT_EQ(std::string(RofGetCurrentDirectory()).substr(1021), "dd");
    EXPECT_EQ(Change("\\" + deep + "e/f"), 0u);
    EXPECT_STREQ(RofGetCurrentDirectory(), "");
}

TEST_F(Directory, NoPathLeadsOffTheDrive) {
    for (const char* path : {"..\\..\\up", "/absolute", "C:work/../../../round"}) {
        std::FILE* file = std::fopen(path, "w");
        ASSERT_NE(file, nullptr) << path;
        std::fclose(file);
    }
    for (const char* path : {"D:\\other", "a?", "work", ""}) {
        EXPECT_EQ(std::fopen(path, "r"), nullptr) << path;
    }
    EXPECT_EQ(Names("\\", 2, 4), "absolute round up ");
}

TEST_F(Directory, WildcardsMatch) {
    const struct {
        std::string name;
        std::string pattern;
        bool matches;
    } cases[] = {
        {"aXbYc", "a*b*c", true},
        {"abc", "a*b*c", true},
        {"abcb", "a*b*c", false},
        {"a", "a*", true},
        {"", "*", true},
        {"a", "a?", true},
        {"abc", "a?", false},
        {"a", "*a?", true},
        {"ba", "*a?", false},  // the star leaves a character for the question mark
        {"a", "a??*?", true},
        {"ab", "a", false},
        {"a", "ab", false},
        {"A.TXT", "*.txt", false},
        {"a.log", "!*.log", false},
        {Times(200, "a"), Times(40, "*a") + "b", false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(RofWildcardMatch(c.name.c_str(), c.pattern.c_str()), c.matches) << c.pattern;
    }
}

}  // namespace
