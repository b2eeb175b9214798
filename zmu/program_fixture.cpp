/*
 * Captures the standard output of one ZmuRun and returns it, with the banner cut off, next to the
 * exit code.
 */
#include "program_fixture.h"

#include <gtest/gtest.h>

#include "program.h"
#include "vek/os.h"

RUN RunUtility(const std::vector<std::string>& words) {
    // The pointers added below refer to `words` and last as long as it does.
    std::vector<const char*> arguments = {"C:\\Tools\\zmu.exe"};
    for (const std::string& word : words) arguments.push_back(word.c_str());
    testing::internal::CaptureStdout();
    const int exit_code = ZmuRun(static_cast<int>(arguments.size()), arguments.data());
    const std::string output = testing::internal::GetCapturedStdout();
    (void)VekCloseDebugLogFile();
    VekSetDebugPrintMask(0);

    const std::string banner_end = "All rights reserved.\n";
    return {exit_code, output.substr(output.find(banner_end) + banner_end.size())};
}
