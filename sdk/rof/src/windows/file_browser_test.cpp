#include "rof/file_browser.h"

#include <gtest/gtest.h>

#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "windows/console_fixture.h"

namespace {

struct Browser : testing::Test {
    Browser() {
        for (const char* file : {"top.txt", "work/b%s.txt", "work/A.cfg"}) console.WriteFile(file);
        console.Scribble();
        beneath = console.Snapshot();
    }
    ~Browser() override {
        EXPECT_EQ(console.Snapshot(), beneath);
        EXPECT_STREQ(RofGetCurrentDirectory(), "C:\\");
        EXPECT_EQ(MachineAllocations(), allocations);
    }

    static std::string Browse(bool enter = true, bool no_manual_entry = false) {
        const char* path =
            RofBrowseForFile(nullptr, ROF_FILTER_BY_PATTERN, ROF_ORDER_DIRECTORIES_FIRST, nullptr,
                             enter, true, no_manual_entry);
        return path != nullptr ? path : "null";
    }

    COMPUTER computer;
    CONSOLE console;
    std::string beneath;
    uint32_t allocations = MachineAllocations();
};

TEST_F(Browser, WalksThroughDirectoriesAndComesBack) {
    console.Press(kEnter).Then([&] {
        EXPECT_EQ(console.Find("[ Open File... ]"), (CONSOLE::PLACE{10, 31}));
        EXPECT_EQ(console.Text(11, 25, 3) + console.Text(12, 25, 6) + console.Text(13, 25, 7),
                  ".. A.cfg b%s.txt");
        EXPECT_EQ(console.Find("[Current Directory and Controls]").Row, 21);
        EXPECT_EQ(console.Text(22, 3, 28), "[F8] Manual Entry  C:\\work\\ ");
    });
    console.Press(kPageDown + kEnter);
    EXPECT_EQ(Browse(), "C:\\work\\b%s.txt");
    console.Press(kEnter + kEnter + "R" + kDown + kEnter);
    EXPECT_EQ(Browse(), "C:\\top.txt");
    console.Press(kEnter + kEsc);
    EXPECT_EQ(Browse(), "null");
    console.Press(kEnter);
    EXPECT_EQ(Browse(false), "C:\\work");
    const char* nothing[] = {"z", nullptr};
    EXPECT_EQ(RofBrowseForFile("", 0, 0, nothing, true, true, false), nullptr);
}

TEST_F(Browser, TakesATypedNameAsItIs) {
    console.Press(kEnter + FunctionKey(8) + "a/b" + kEnter + kEnter);
    EXPECT_EQ(Browse(), "a/b");
    console.Press(FunctionKey(8) + "a" + kEsc);
    EXPECT_EQ(Browse(), "null");
    console.Press(FunctionKey(8)).Then([&] { EXPECT_TRUE(console.Shows("[Current Directory]")); });
    console.Press(kEsc);
    EXPECT_EQ(Browse(true, true), "null");
}

TEST_F(Browser, OffersTheFirst254Entries) {
    for (int i = 100; i < 400; ++i) console.WriteFile(std::to_string(i));
    console.Press(kInsert + Times(25, kPageDown) + kEnter);
    EXPECT_EQ(Browse(), "C:\\352");
}

TEST_F(Browser, NeverGivesAnotherFileWithoutMemory) {
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        std::string path;
        step.Arm();
        console.Survive(kEnter + kDown + kEnter, kEsc, [&] { path = Browse(); });
        EXPECT_TRUE(path == "C:\\work\\A.cfg" || (step.Disarm() && path == "null")) << path;
        console.Scribble();  // there may have been no room to save the screen
    });
}

TEST_F(Browser, SurvivesAnyKeysAndPaths) {
    const std::string folder = Times(125, "%n") + "/";
    console.WriteFile(Times(4, folder) + Times(255, "f"));
    console.WriteFile(Times(6, folder) + "deep");
    console.Press(kEnter + Times(3, kUp + kEnter) + kPageDown + kEnter);
    EXPECT_EQ(Browse(), "C:\\" + Times(4, Times(125, "%n") + "\\") + Times(17, "f"));
    for (uint32_t seed = 0; seed < 30; ++seed) {
        console.Survive(Times(seed % 7, kEnter) + RandomKeys(seed, 40), kEsc, [&] { Browse(); });
    }
}

}  // namespace
