// The utility as a process of its own, on a computer on disk.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "program_fixture.h"

namespace {

namespace fs = std::filesystem;

struct Process : testing::Test {
    Process() { EXPECT_NE(mkdtemp(folder.data()), nullptr); }
    ~Process() override { fs::remove_all(folder); }

    // Runs in the computer's folder, with the utility in $ZMU; gives both outputs.
    RUN Shell(const std::string& script) {
        setenv("ZMU", (fs::read_symlink("/proc/self/exe").parent_path() / "zmu").c_str(), 1);
        setenv("ZMU_MACHINE", folder.c_str(), 1);
        FILE* pipe = popen(("exec 2>&1; cd \"$ZMU_MACHINE\" || exit; " + script).c_str(), "r");
        std::string output;
        for (int c; (c = fgetc(pipe)) != EOF;) output += static_cast<char>(c);
        const int status = pclose(pipe);
        return {WEXITSTATUS(status), output};
    }

    std::string folder = testing::TempDir() + "zmu-XXXXXX";
};

TEST_F(Process, AWrongDescriptionEndsItBeforeItsFirstLine) {
    std::ofstream(folder + "/machine.txt") << "# two\n\nadapter 0:3:0.0 brenq imag=a\n";
    const RUN run = Shell("\"$ZMU\" /HELP");
    EXPECT_EQ(run.ExitCode, 125);
    EXPECT_EQ(run.Output, "machine.txt:3: unknown setting \"imag\"\n");
}

TEST_F(Process, ALogThatCannotBeOpenedStopsNothing) {
    const RUN run = Shell("mkdir zmu.log; ZR_DEBUG_LOG=0x00008000 \"$ZMU\" /VERSION >/dev/null");
    EXPECT_EQ(run.ExitCode, 0);
    EXPECT_EQ(run.Output, "Can't open debuglog file zmu.log\n");
}

TEST_F(Process, OneThatEndsDoesNotTakeTheDriverFromOneThatStarts) {
    std::ofstream(folder + "/machine.txt") << "# no adapters\n";
    const RUN run = Shell(
        "for process in 1 2 3; do"
        "    for round in $(seq 30); do \"$ZMU\" /VERSION >/dev/null || echo failed; done &"
        "done; wait");
    EXPECT_EQ(run.Output, "");
}

}  // namespace
