/*
 * Drives the debug options screens with scripted keys and checks what they draw and what they
 * leave behind: the print mask, the log file and the flag for it. Keys and checks are queued on
 * the console first and are used up by the call that opens the screen, so a check in Then runs
 * while the screen is up. The walk through the outputs is tested without that screen, directly on
 * the functions that start and switch them.
 */
#include "rof/debug_options.h"

#include "rof/keyboard.h"
#include "vek/os.h"
#include "windows/viewers/debug_outputs.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

TEST(DebugOptions, ToggleCategories) {
    // Each mask is what becomes of a starting mask of 1. In "across", six steps down and one to
    // the right toggle bit 19, and the next Right comes back to bit 6, which makes 0x8'0041.
    struct {
        const char* what;
        std::string keys;
        VEK_DEBUG_MASK mask;
    } const cases[] = {
        {"off", kEnter, 0},
        {"across", Times(6, kDown) + kRight + kEnter + kRight + kEnter, 0x8'0041},
        {"the end of the right column", kLeft + Times(12, kDown) + kEnter, 0x8000'0001},
        {"up over both buttons", Times(3, kUp) + kEnter, 0x1001},
        {"F6 clears", FunctionKey(6), 0},
        {"and then sets", FunctionKey(6) + FunctionKey(2) + Times(13, kDown) + kEnter, 0xFFFF'FFFF},
        {"a hot key opens it again", FunctionKey(1) + kEsc + kHome + kEnter, 0},
    };
    (void)RofRegisterHotKey(
        ROF_KEY_F1, [](void*) { RofDebugPrintOptions(nullptr, nullptr); }, nullptr);
    // The hot key has to be registered by now, because the last case presses F1 while the screen
    // is already open.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        COMPUTER computer;
        CONSOLE console;
        console.Scribble();
        VekSetDebugPrintMask(1);
        console.Press(c.keys)
            .Then([&] {
                EXPECT_EQ(console.Text(2, 4, 8), c.mask & 1 ? "(*) Appl" : "( ) Appl");
                EXPECT_EQ(console.Text(24), std::string(80, ' '));
                EXPECT_EQ(console.Text(8, 44, 9), c.mask & 0x8'0000 ? "(*) Flash" : "( ) Flash");
                if (c.mask & 1) {
                    EXPECT_EQ(console.Foregrounds(2, 4, 3), "fef");
                }
            })
            .Press(kEsc);
        RofDebugPrintOptions(nullptr, nullptr);
        EXPECT_EQ(VekGetDebugPrintMask(), c.mask);
    }
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST(DebugOptions, SendTheTraceToTheLogAndBack) {
    COMPUTER computer;
    CONSOLE console;
    ASSERT_EQ(VekOpenDebugLogFile("old.log"), VEK_SUCCESS);
    bool to_file = false;
    console
        .Then([&] {
            // The screen has closed old.log, since to_file came in as false.
            EXPECT_FALSE(VekIsDebugLogFileOpen());
            EXPECT_EQ(console.Text(22, 4, 36), "[F7]    - Send debug output to file ");
        })
        .Press(kEnter + FunctionKey(7))
        .Then([&] {
            EXPECT_TRUE(console.Shows("(Mode: Output to File debuglog.log)"));
            EXPECT_TRUE(console.Shows("- Send debug output to debugger"));
        })
        .Press(kEsc);
    RofDebugPrintOptions(nullptr, &to_file);
    EXPECT_TRUE(to_file);
    VekDebugPrint(VEK_TRACE_BASIC, "marker\n");

    // Printf conversions in category and file names have to come out as plain text.
    const ROF_DEBUG_CATEGORY own[] = {{"%n", 2}};
    console.Then([&] { EXPECT_TRUE(console.Shows("File %s.log)")); }).Press(kUp + kEnter);
    // The three blanks wipe the tail of the file line, which has 29 characters against 26 here.
    console.Then([&] { EXPECT_TRUE(console.Shows("(Mode: Output to Debugger)   ")); }).Press(kEsc);
    RofDebugPrintOptionsEx("%s.log", &to_file, own, 1);
    EXPECT_FALSE(to_file);
    EXPECT_FALSE(VekIsDebugLogFileOpen());
    // to_file was still true from the first screen, so this one opened its log at once and closed
    // it on the switch.
    EXPECT_TRUE(console.HasFile("%s.log"));
    EXPECT_NE(console.ReadFile("debuglog.log").find("marker"), std::string::npos);
}

TEST(DebugOptions, WalkThroughTheOutputsOfOtherSystems) {
    struct {
        uint32_t capabilities;
        bool to_file;
        // One pair for the start and one after each switch. With 0x10 the start is D offering S,
        // the first switch goes to S, and the second stays there and shows the refusal.
        const char* walk;  // present and offered output: Debugger, File, Syslog
        const char* refusal;
    } const cases[] = {
        {0x1A, false, "DF FS SD DF ", nullptr},
        {0x18, false, "DF FS SF FS ", nullptr},
        {0x12, true, "FS SD DS SD ", nullptr},
        {0x10, false, "DS SD SD ", "Only output to Syslog is supported"},
        {0x08, false, "FF FF ", "Only output to file is supported"},
        {0x02, true, "FD DF DF ", "Only output to debug console is supported"},
    };
    for (const auto& c : cases) {
        COMPUTER computer;
        CONSOLE console;
        // Queued before the switches, because the box waits for a key.
        if (c.refusal) console.Then([&] { EXPECT_TRUE(console.Shows(c.refusal)); }).Press(kEnter);
        ROF_DEBUG_OUTPUTS outputs = RofStartDebugOutput(c.capabilities, "a.log", c.to_file);
        for (std::string walk;; RofSwitchDebugOutput(&outputs)) {
            walk += {"DFS"[int(outputs.Current)], "DFS"[int(outputs.Offered)], ' '};
            EXPECT_EQ(VekIsDebugLogFileOpen(), outputs.Current == ROF_DEBUG_OUTPUT::LOG_FILE);
            // The continue still runs the switch in the loop header, so four pairs take three
            // switches.
            if (walk.size() < strlen(c.walk)) continue;
            EXPECT_EQ(walk, c.walk);
            break;
        }
    }
}

TEST(DebugOptions, SurviveRandomKeysWithAnyNumberOfCategories) {
    COMPUTER computer;
    CONSOLE console;
    // With 0 the vector is empty, and its data() may be null.
    for (const uint32_t count : {0, 15, 17, 600}) {
        const std::vector<ROF_DEBUG_CATEGORY> categories(count, {"%n", 1});
        console.Survive(RandomKeys(count, 300), kEsc, [&] {
            RofDebugPrintOptionsEx(nullptr, nullptr, categories.data(), count);
        });
    }
}

}  // namespace
