#include "inventory.h"

#include <gtest/gtest.h>

#include "machine/models/brenq/brenq_model.h"
#include "program_fixture.h"

namespace {

const std::string kHead =
    "\nNIC Seg:Bus Ven-Dev   Mode    Adapter Name\n"
    "=== ======= ========= ======= ==================================================\n";
const std::string kFirstRow = " 1) 000:003 5456-1580 2x40    Tavro(R) Ethernet Adapter R862-Q1\n";
const std::string kSecondRow = " 2) 000:005 5456-1581 2x40    Tavro(R) Ethernet Adapter R862-Q2\n";

TEST(Devices, ShowsOneRowForEachQsfpControllerInTheOrderOfTheBus) {
    MachineStart((std::string("adapter 1:3:0.0 brenq device=0x1582\n"
                              "adapter 0:4:0.0 brenq device=0x1572\n"
                              "adapter 0:2:0.0 plain vendor=0x1234 device=0x1580\n") +
                  kTwoAdapters)
                     .c_str());
    const std::string list = kHead + kFirstRow + kSecondRow +
                             " 3) 001:003 5456-1582 2x40    Tavro(R) Ethernet Adapter R862-Q3\n";
    RUN run = RunUtility({"/DEVICES", "/NIC=2"});
    EXPECT_EQ(run.ExitCode, 0);
    EXPECT_EQ(run.Output, list);

    run = RunUtility({});
    EXPECT_EQ(run.ExitCode, 6);
    EXPECT_EQ(run.Output, list + "\nWarning: No adapter selected.\n");

    run = RunUtility({"/INFO", "/NIC=4"});
    EXPECT_EQ(run.ExitCode, 3);
    EXPECT_EQ(run.Output, "\nError: Index out of range.\n");
    EXPECT_EQ(MachineAllocations(), 0u);
}

TEST(Devices, AnAdapterInTroubleKeepsItsRowAndItsNumber) {
    const struct {
        const char* what;
        void (*prepare)();
        std::string row;
        int info_exit_code;
    } cases[] = {
        {"the second function stands in for the first",
         [] { MachineOtherProcessMarksInUse(MachineDevice("0:3:0.0"), true); }, kFirstRow, 0},
        {"both are in use",
         [] {
             MachineOtherProcessMarksInUse(MachineDevice("0:3:0.0"), true);
             MachineOtherProcessMarksInUse(MachineDevice("0:3:0.1"), true);
         },
         " 1) 000:003 5456-1580 Error: Adapter in use.\n", 2},
        {"the firmware is dead", [] { BrenqModelFreeze(MachineDevice("0:3:0.0"), true); },
         " 1) 000:003 5456-1580 Error: Cannot initialize adapter.\n", 2},
        {"no link modes", [] { BrenqModelSetWord(MachineDevice("0:3:0.0"), 0x2B, 0x2FFF); },
         " 1) 000:003 5456-1580 N/A     Tavro(R) Ethernet Adapter R862-Q1\n", 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        MachineStart(kTwoAdapters);
        c.prepare();
        const RUN run = RunUtility({"/DEVICES", "/debug_zr_driver"});
        EXPECT_EQ(run.ExitCode, 0);
        EXPECT_EQ(run.Output, kHead + c.row + kSecondRow);
        EXPECT_EQ(RunUtility({"/INFO", "/NIC=1", "/debug_zr_driver"}).ExitCode, c.info_exit_code);
        EXPECT_EQ(MachineAllocations(), 0u);
    }
}

TEST(Devices, AFailedScanIsNotAnEmptyComputer) {
    MachineStart("");
    RUN run = RunUtility({"/DEVICES"});
    EXPECT_EQ(run.ExitCode, 0);
    EXPECT_EQ(run.Output, kHead + "\nNo supported adapters detected.\n");

    MachineStart(kTwoAdapters);
    MachineFailService("SetupDiGetClassDevsA");
    run = RunUtility({"/DEVICES"});
    EXPECT_EQ(run.ExitCode, 2);
    EXPECT_EQ(run.Output, kHead + "\nError: Listing devices failed.\n");
    run = RunUtility({"/INFO", "/NIC=1"});
    EXPECT_EQ(run.ExitCode, 2);
    EXPECT_EQ(run.Output, "\nError: Cannot access the device.\n");
}

// Else the next one would take its number, and a /SET would change the wrong adapter.
TEST(Devices, NoAdapterDropsOutOfTheList) {
    for (uint32_t n = 1; n <= 16; ++n) {
        SCOPED_TRACE(n);
        MachineStart(kTwoAdapters);
        MachineFailService("RegOpenKeyExA", n);
        const RUN run = RunUtility({"/DEVICES"});
        EXPECT_EQ(run.Output.find(" 2) 000:005 ") == std::string::npos, run.ExitCode == 2);
    }
}

TEST(BaseDriverVersion, IsComparedWithTheSystemsMinimum) {
    const struct {
        const char* version;
        uint32_t os_type;
        bool supported;
    } cases[] = {
        {"1.3.17", 4, true},   {"1.3.16", 16, false}, {"1.3.20", 17, false}, {"1.4.0", 18, true},
        {"1.4.11", 15, false}, {"2.0.0", 14, true},   {"0.9.99", 13, false}, {"0.0.1", 12, true},
        {"1.3", 12, false},    {"none", 24, true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ZmuIsBaseDriverVersionSupported(c.version, c.os_type), c.supported) << c.version;
    }
}

}  // namespace
