#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "machine/machine.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"

namespace {

std::string TakeDebuggerText() {
    const std::string text = MachineDebuggerText();
    MachineClearDebuggerText();
    return text;
}

std::string TakeFile(const char* path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    remove(path);
    return text.str();
}

TEST(Trace, TakesItsMaskFromTheEnvironmentThenTheRegistry) {
    const struct {
        const char* value;
        const char* computer;
        uint32_t mask;
        bool complaint;
    } cases[] = {
        {"0X0000fFF0", "", 0xFFF0, false},
        {"0x0000400g", "", 0x4000, false},
        {"0x4000", "", 0, true},
        {"0x00000000", "", 0, true},
        {"1x00004000", "", 0, true},
        {"0x00004000000000000000", "", 0, true},
        {"", "", 0, true},
        {"0x00010000", "registry Software\\Tavro\\SDK DebugPrint 64", 64, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        setenv("ZR_DEBUG_LOG", c.value, 1);
        COMPUTER computer(c.computer);
        unsetenv("ZR_DEBUG_LOG");
        EXPECT_EQ(VekGetDebugPrintMask(), c.mask);
        EXPECT_EQ(TakeDebuggerText().starts_with("Env. variable debug mask incorrect"),
                  c.complaint);
    }
}

TEST(Trace, HandsOnAnyStatusAndTellsOnlyOfFailures) {
    enum OTHER_STATUS : int32_t {};
    COMPUTER computer;
    VekSetDebugPrintMask(VEK_TRACE_INIT);
    EXPECT_EQ(VekTraceFailure(VEK_SUCCESS, VEK_TRACE_INIT, "success\n"), VEK_SUCCESS);
    EXPECT_EQ(VekTraceFailure(VEK_TIMEOUT, VEK_TRACE_OS, "off\n"), VEK_TIMEOUT);
    EXPECT_EQ(TakeDebuggerText(), "");
    EXPECT_EQ(VekTraceFailure(OTHER_STATUS{-3}, VEK_TRACE_INIT, "%s %d\n", "word", 7), -3);
    EXPECT_TRUE(TakeDebuggerText().ends_with(": word 7\n"));
}

TEST(Trace, StampsAndCutsItsLines) {
    COMPUTER computer;
    // Stamps count from the first line of the process, which an earlier computer may have stamped.
    VekDelayMilliseconds(3'600'000);
    VekSetDebugPrintMask(VEK_TRACE_ENTRY);
    VekDebugPrint(VEK_TRACE_OS, "off\n");
    VekDebugPrintNoMask("off\n");
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "%d\n", 1);
    VekDelayMilliseconds(70'000);
    VekDebugPrint(VEK_TRACE_ENTRY, "%d\n", 2);
    unsigned first = 0, second = 0;
    ASSERT_EQ(
        sscanf(TakeDebuggerText().c_str(), "00010200:%5u: 1\n00010000:%5u: 2", &first, &second), 2);
    EXPECT_NEAR(static_cast<uint16_t>(second - first), 4464, 1);

    const std::string long_text(1000, 'x');
    VekSetDebugPrintMask(VEK_TRACE_BASIC);
    VekDebugPrint(VEK_TRACE_BASIC, "%s", long_text.c_str());
    EXPECT_EQ(TakeDebuggerText().size(), 567u);
    VekDebugPrintNoMask("%s", long_text.c_str());
    EXPECT_EQ(TakeDebuggerText(), long_text.substr(0, 519));
}

TEST(Trace, MasksStack) {
    COMPUTER computer;
    for (uint32_t i = 1; i <= 255; ++i) ASSERT_EQ(VekPushDebugPrintMask(i), VEK_SUCCESS);
    EXPECT_EQ(VekPushDebugPrintMask(0x100), VEK_DEBUG_STACK_FULL);
    EXPECT_EQ(VekPopDebugPrintMask(), 255u);
    VekSetDebugPrintMask(0x3);

    uint32_t depth = 99;
    EXPECT_EQ(VekPushDebugPrintMaskIfEnabled(0x6, 0x10, &depth, 1), VEK_SUCCESS);
    EXPECT_EQ(VekPopDebugPrintMaskIfEnabled(0x6, depth), 0u);
    EXPECT_EQ(VekPushDebugPrintMaskIfEnabled(0x2, 0x10, &depth, 1), VEK_SUCCESS);
    EXPECT_EQ(VekPopDebugPrintMaskIfEnabled(0x2, depth), 0x13u);
    EXPECT_EQ(VekPopDebugPrintMask(), 0x3u);
    EXPECT_EQ(VekGetDebugPrintMask(), 0x3u);
}

TEST(Trace, TheUserLogReplacesTheDebuggerAndEndsTheSdkLog) {
    const std::string opening = "-------------Opening debuglog file-------------\n";
    const std::string closing = "-------------Closing debuglog file-------------\n";
    COMPUTER computer;
    VekSetDebugPrintMask(VEK_TRACE_BASIC);
    ASSERT_EQ(VekOpenSdkLogFile(), VEK_SUCCESS);
    VekSetSdkLogMask(VEK_TRACE_LINK);
    VekDebugPrint(VEK_TRACE_LINK, "both\n");
    const std::string line = TakeDebuggerText();
    EXPECT_TRUE(line.ends_with(": both\n"));

    EXPECT_EQ(VekOpenDebugLogFile("no/such/folder"), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_FALSE(VekIsDebugLogFileOpen());
    ASSERT_EQ(VekOpenDebugLogFile("user.log"), VEK_SUCCESS);
    EXPECT_TRUE(VekIsDebugLogFileOpen());
    EXPECT_EQ(VekOpenDebugLogFile("other.log"), VEK_RESOURCE_UNAVAILABLE);
    VekDebugPrint(VEK_TRACE_LINK, "neither\n");
    VekDebugPrintNoMask("file\n");
    EXPECT_EQ(VekCloseDebugLogFile(), VEK_SUCCESS);
    VekDebugPrintNoMask("debugger\n");
    EXPECT_EQ(TakeFile("ZRSDK.LOG"), opening + line + closing);
    EXPECT_EQ(TakeFile("user.log"), opening + "file\n" + closing);
    EXPECT_EQ(TakeDebuggerText(), "debugger\n");
}

}  // namespace
