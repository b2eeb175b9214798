/*
 * Runs the whole utility on a simulated computer and compares its exit code and what it prints
 * behind the banner. A test starts the computer, may break something in it, and then calls
 * RunUtility; some also check that the run left no service or memory behind. Two tests look inside
 * a run, one by raising signals while the device is read and one through the debug log.
 */
#include "program.h"

#include <gtest/gtest.h>
#include <windows.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "machine/model.h"
#include "machine/system/console.h"
#include "program_fixture.h"

namespace {

TEST(Program, AnswersEveryKindOfCommandLine) {
    // "/info -nic 1" shows that case does not matter, that '-' works like '/', and that a value
    // may be the next word.
    const struct {
        std::vector<std::string> words;
        int exit_code;
        const char* output;
    } cases[] = {
        {{"/VERSION", "/DEVICES"}, 0, ""},
        {{"/NIC=1"}, 3, "\nError: Adapter selected without appropriate command (/INFO or /SET).\n"},
        {{"/INFO"}, 6, "\nError: Device not selected (use /NIC option).\n"},
        {{"/SET=4x10"}, 6, "\nError: Device not selected (use /NIC option).\n"},
        {{"/INFO", "/SET=4x10"}, 3, "\nError: /INFO and /SET requested at the same time.\n"},
        {{"/info", "-nic", "1"}, 0, "\nNo supported adapters detected.\n"},
        {{"/zrk", "/HELP"}, 3, "\nError: Bad command line parameter \"zrk\"\n"},
        {{"/FOO"}, 3, "\nError: Bad command line parameter \"/FOO\"\n"},
        {{"/NIC"}, 3, "\nError: Additional parameters were expected for \"nic\"\n"},
        {{"/NIC=1", "/NIC=2"},
         3,
         "\nError: Parameter \"nic\" was found on the command line more than once\n"},
        {{"/NIC=40", "/INFO"}, 3, "\n\nError: Index out of range.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.words[0]);
        // With no adapter present, /INFO with a valid number still ends in 0.
        MachineStart("");
        const RUN run = RunUtility(c.words);
        EXPECT_EQ(run.ExitCode, c.exit_code);
        EXPECT_EQ(run.Output, c.output);
        EXPECT_FALSE(MachineService().Exists);
        EXPECT_EQ(MachineAllocations(), 0u);
    }
}

TEST(Program, HelpComesBeforeAnyOtherCommand) {
    MachineStart(kTwoAdapters);
    for (const char* help : {"/?", "/h", "/HELP"}) {
        const RUN run = RunUtility({"/SET=4x10", "/NIC=1", "/EXITCODES", help});
        EXPECT_EQ(run.ExitCode, 0);
        // rfind from position 0 matches at the start alone: the help must be the first output.
        EXPECT_EQ(run.Output.rfind("\nOptions:\n    /HELP or /?\n", 0), 0u) << run.Output;
    }
    const RUN run = RunUtility({"/SET=4x10", "/NIC=1", "/DEVICES", "/EXITCODES"});
    EXPECT_EQ(run.ExitCode, 0);
    EXPECT_TRUE(run.Output.starts_with("\nExit Codes:\n     0x0  := ")) << run.Output;
}

TEST(Program, SaysWhyItCannotStart) {
    const std::string no_rights =
        "\nError: Administrator privileges are required to run the tool.\n";
    const std::string no_driver =
        "\nUnable to locate the driver component. Please reinstall program\n";
    // The two users are stopped by ZmuRun's own test of rights. A failing CheckTokenMembership
    // gets past it and shows up as the other message, the one ReportFailedStart prints for
    // VEK_ACCESS_DENIED.
    const struct {
        void (*prepare)();
        std::string output;
    } cases[] = {
        {[] { MachineSystem().Architecture = 6; },
         "\nError: Attempt to run the binary on a wrong operating system.\n"},
        {[] { MachineSystem().User = MACHINE_USER::ORDINARY; }, no_rights},
        {[] { MachineSystem().User = MACHINE_USER::UNELEVATED; }, no_rights},
        {[] { MachineFailService("CheckTokenMembership"); },
         "\nInsufficient privileges. Please run this program from the Administrator account\n"},
        {[] { MachineFailService("GetVersionExA", 3); },
         "\nError: OS layer initialization failed.\n"},
        {[] { MachineSystem().DriverInstalled = false; }, no_driver},
        {[] { MachineSystem().DriverVersion[1] = 2; },
         "\nDriver Mismatch Error - please reinstall the driver.\n"
         "Driver version is v1.2.2.7 - expected v1.3.2.7\n" +
             no_driver},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MachineStart(kTwoAdapters);
        // Changes the computer that was just started, so it must follow MachineStart.
        c.prepare();
        const RUN run = RunUtility({"/DEVICES"});
        EXPECT_EQ(run.ExitCode, 1);
        EXPECT_EQ(run.Output, c.output);
        EXPECT_FALSE(MachineService().Exists);
    }
}

TEST(Program, FinishesItsCommandWhenTheUserInterruptsIt) {
    // Static, because the model's functions are plain pointers and their lambdas cannot capture
    // locals.
    static uint32_t survived, ended;
    survived = ended = 0;
    const MACHINE_MODEL model = {
        .Family = "interrupter",
        .Create =
            [](const char*) {
                MACHINE_DEVICE* device = MachineNewDevice({.DeviceId = 0x1580});
                MachineAddResource(device, 0, MACHINE_RESOURCE_KIND::MEMORY64, 4 << 20);
                return device;
            },
        .Read = [](MACHINE_DEVICE*, uint32_t, uint64_t, uint32_t) -> uint64_t {
            // The signals arrive while a command is reading the device, which is when ZmuMain has
            // them ignored.
            for (const int number : {SIGINT, SIGBREAK}) {
                ++(MachineRaiseSignal(number) ? survived : ended);
            }
            return 0;
        },
        .Write = [](MACHINE_DEVICE*, uint32_t, uint64_t, uint32_t, uint64_t) {},
        .Reset = nullptr,
        .Free = nullptr,
    };
    MachineAddModel(&model);
    MachineStart("adapter 0:9:0.0 interrupter\n");
    EXPECT_EQ(RunUtility({"/DEVICES"}).ExitCode, 0);
    // Without this the next check would also pass if the device had never been read.
    EXPECT_GT(survived, 0u);
    EXPECT_EQ(ended, 0u);
    // ZmuMain has put the default handling back, so now the signal would end the program.
    EXPECT_FALSE(MachineRaiseSignal(SIGINT));
    // `model` is a local, so the computer that uses it is replaced before the model is removed.
    MachineStart("");
    MachineRemoveModel(&model);
}

TEST(Program, TracesIntoItsLogWhenAskedTo) {
    MachineStart(kTwoAdapters);
    setenv("ZR_DEBUG_LOG", "0x00088000", 1);
    const RUN run = RunUtility({"/SET=4x10", "/NIC=1"});
    // Otherwise later tests would write a log as well.
    unsetenv("ZR_DEBUG_LOG");
    std::stringstream log;
    log << std::ifstream("zmu.log").rdbuf();
    // The stream was a temporary and is closed by now, so the file can be deleted.
    remove("zmu.log");

    EXPECT_EQ(run.ExitCode, 0);
    size_t place = 0;
    for (const char* line : {
             "-------------Opening debuglog file-------------\n00008000:",
             ": ZMU version: v2.28.01.06\n",
             ": Entering ZmuMain\n",
             ": [002b] = 3000\n",
             ": Begin QSFP+ link mode change from 2x40 GbE to 4x10\n",
             ": Warning! Trying to reacquire flash ownership!\n",
             ": Warning! Trying to release flash ownership that was not acquired!\n",
             ": Entering ZmuExit\n",
         }) {
        // Each search starts where the last line was found, so the lines must appear in this
        // order; others may stand between them.
        place = log.str().find(line, place);
        ASSERT_NE(place, std::string::npos) << line;
    }
}

}  // namespace
