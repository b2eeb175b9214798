// Runs the utility inside a test, on the computer that the test has started.
#pragma once
#include <string>
#include <vector>

// Two adapters of two functions each.
constexpr char kTwoAdapters[] =
    "adapter 0:3:0.0 brenq\n"
    "adapter 0:3:0.1 brenq\n"
    "adapter 0:5:0.0 brenq device=0x1581\n"
    "adapter 0:5:0.1 brenq device=0x1581\n";

struct RUN {
    int ExitCode;
    std::string Output;  // behind the banner
};

RUN RunUtility(const std::vector<std::string>& words);
