/*
 * Takes the utility through one run: banner, checks, command, message and exit code. ZmuRun tests
 * the system and the user's rights, starts the operating-system layer and ends it again; in
 * between, ZmuMain sets up ZmuSettings, lets RunCommandLine choose a command, and turns its status
 * into a message and an exit code. The settings are shared state: ZmuInit must fill them before
 * the options are read, since an option may change their flags, and ZmuExit empties them.
 */
#include "program.h"

#include <windows.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "inventory.h"
#include "link_mode.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

// Stands for a format and its four arguments, so it must come last in a printf-like call. It
// prints v2.28.01.06.
#define ZMU_VERSION_LINE "ZMU version: v%u.%.2u.%.2u.%.2u\n", 2u, 28u, 1u, 6u

ZMU_SETTINGS ZmuSettings;

namespace {

constexpr TULM_ADAPTER_FILTER kQsfpControllers[] = {
    {VEK_VENDOR_ID, VEK_DEVICE_R862_Q1, TULM_ANY_ID, TULM_ANY_ID},
    {VEK_VENDOR_ID, VEK_DEVICE_R862_Q2, TULM_ANY_ID, TULM_ANY_ID},
    {VEK_VENDOR_ID, VEK_DEVICE_R862_Q3, TULM_ANY_ID, TULM_ANY_ID},
};

// RunCommandLine gives the parser a copy, because the rows also take the results: a given /NIC
// number comes back in Maximum, in place of the 32.
constexpr ROF_COMMAND_OPTION_TABLE kOptions[] = {
    {.Name = "?", .Type = ROF_OPTION_FLAG},
    {.Name = "help", .Type = ROF_OPTION_FLAG},
    {.Name = "devices", .Type = ROF_OPTION_FLAG},
    {.Name = "exitcodes", .Type = ROF_OPTION_FLAG},
    {.Name = "h", .Type = ROF_OPTION_FLAG},
    {.Name = "info", .Type = ROF_OPTION_FLAG},
    {.Name = "nic", .Type = ROF_OPTION_NUMBER, .Minimum = 1, .Maximum = 32},
    {.Name = "debug_zr_driver", .Type = ROF_OPTION_FLAG},
    {.Name = "zrk", .Type = ROF_OPTION_FLAG},
    {.Name = "set", .Type = ROF_OPTION_STRING},
    {.Name = "version", .Type = ROF_OPTION_FLAG},
    {.Name = "END", .Type = ROF_OPTION_END},
};

// Two systems that only other builds of the library report.
constexpr VEK_OS_TYPE kSystemWithZrk = 4;
constexpr VEK_OS_TYPE kOldestKnownSystem = 5;

VEK_OS_TYPE OsType() {
    VEK_OS_TYPE type = VEK_OS_UNKNOWN;
    OsVersionInfo(&type);
    return type;
}

// The option's row when it was given, else null.
const ROF_COMMAND_OPTION_TABLE* Given(const ROF_COMMAND_OPTION_TABLE* options, const char* name) {
    uint32_t row = 0;
    return RofIsOptionPresent(name, options, &row) ? &options[row] : nullptr;
}

ZMU_STATUS RunAdapterCommand(const ROF_COMMAND_OPTION_TABLE* options) {
    const auto* info = Given(options, "info");
    const auto* set = Given(options, "set");
    const auto* nic = Given(options, "nic");
    if (info && set) return ZMU_INFO_AND_SET;
    if (info || set) {
        if (!nic) return ZMU_DEVICE_NOT_SELECTED;
        // /NIC counts from 1 and the index from 0, so /NIC=1 becomes index 0.
        const uint32_t index = static_cast<uint32_t>(nic->Maximum) - 1;
        return info ? ZmuDisplayLinkModeInfo(index) : ZmuSetLinkMode(index, RofGetOptionText(*set));
    }
    if (nic) return ZMU_COMMAND_MISSING;
    // An empty command line lists the devices and, even when that succeeds, ends with
    // ZMU_NO_ADAPTER_SELECTED.
    const ZMU_STATUS status = ZmuDisplayDevices();
    return status != ZMU_SUCCESS ? status : ZMU_NO_ADAPTER_SELECTED;
}

ZMU_STATUS RunCommandLine(int count, const char* const* arguments) {
    ROF_COMMAND_OPTION_TABLE options[std::size(kOptions)];
    memcpy(options, kOptions, sizeof options);
    const ROF_STATUS parsed = RofParseCommandLine(count, arguments, options);
    if (parsed != VEK_SUCCESS) return ZmuReportParseError(parsed);

    if (Given(options, "debug_zr_driver")) ZmuSettings.InitFlags = ZMU_EXCLUSIVE_USE;
    // Tested before the help, so "/zrk /HELP" is an error and shows no help.
    if (Given(options, "zrk") && OsType() != kSystemWithZrk) {
        printf("\nError: Bad command line parameter \"%s\"\n", "zrk");
        return ZMU_BAD_COMMAND_LINE;
    }

    // The order of these tests is the options' precedence: help, version, exit codes, devices,
    // then the adapter commands. "/SET=4x10 /NIC=1 /DEVICES" thus lists the devices and sets no
    // mode.
    if (Given(options, "h") || Given(options, "?") || Given(options, "help")) {
        ZmuDisplayHelp();
        return ZMU_SUCCESS;
    }
    if (Given(options, "version")) return ZMU_SUCCESS;  // the banner has shown it
    if (Given(options, "exitcodes")) {
        ZmuDisplayExitCodes();
        return ZMU_SUCCESS;
    }
    return Given(options, "devices") ? ZmuDisplayDevices() : RunAdapterCommand(options);
}

// SIGBREAK is Ctrl+Break, which Windows has besides the SIGINT of Ctrl+C.
void HandleInterrupts(void (*handler)(int)) {
    for (const int number : {SIGINT, SIGBREAK}) std::signal(number, handler);
}

void ReportFailedStart(VEK_STATUS status) {
    const VEK_OS_TYPE type = OsType();
    const bool known = type == kOldestKnownSystem || type == VEK_OS_WINDOWS_9X ||
                       (type >= VEK_OS_WINDOWS_NT4 && type <= VEK_OS_WINDOWS_X64);
    // An unknown system hides the status. On a known one, a status other than the three below
    // prints nothing.
    if (!known) {
        printf("\nError: OS layer initialization failed.\n");
    } else if (status == VEK_DRIVER_CONNECTION_FAILED) {
        printf("\nUnable to locate the driver component. Please reinstall program\n");
    } else if (status == VEK_INCORRECT_OS) {
        printf("\nThis program was built for a different version of Windows\n");
    } else if (status == VEK_ACCESS_DENIED) {
        printf(
            "\nInsufficient privileges. Please run this program from the Administrator account\n");
    }
}

}  // namespace

// The order decides which message a user sees: wrong system first, then missing rights, then a
// failed start. VekExitOsLayer is called after a failed start as well.
int ZmuRun(int count, const char* const* arguments) {
    ZmuDisplayBanner();
    if (!OsVersionInfo(nullptr)) {
        printf("\nError: Attempt to run the binary on a wrong operating system.\n");
        return ZMU_EXIT_START_FAILED;
    }
    if (VekCheckAdministratorRights() != VEK_SUCCESS) {
        printf("\nError: Administrator privileges are required to run the tool.\n");
        return ZMU_EXIT_START_FAILED;
    }

    const VEK_STATUS started = VekInitializeOsLayer();
    if (started != VEK_SUCCESS) ReportFailedStart(started);
    const int exit_code =
        started == VEK_SUCCESS ? ZmuMain(count, arguments) : ZMU_EXIT_START_FAILED;
    (void)VekExitOsLayer();
    return exit_code;
}

int ZmuMain(int count, const char* const* arguments) {
    // Ended in the middle of a command, the program would leave the controller's firmware with a
    // queue in memory that is gone, and the adapter refused to everybody until the next restart.
    HandleInterrupts(SIG_IGN);
    (void)ZmuOpenDebugLog();
    // Must follow the opening of the log to appear in it. The result of that opening is ignored:
    // without a log the command still runs.
    VekDebugPrint(VEK_TRACE_FRONT_END, ZMU_VERSION_LINE);
    ZmuTraceEntry();
    ZmuInit();
    const ZMU_STATUS status = RunCommandLine(count, arguments);
    if (const char* message = ZmuGetStatusMessage(status)) printf("\n%s\n", message);
    const int exit_code = ZmuGetExitCode(status);
    ZmuExit();
    // Comes after ZmuExit, so that an interrupt cannot end the program before the cleanup is
    // through.
    HandleInterrupts(SIG_DFL);
    return exit_code;
}

void ZmuInit() {
    ZmuTraceEntry();
    ZmuSettings = {kQsfpControllers, std::size(kQsfpControllers), ZMU_SHARED_USE};
}

void ZmuExit() {
    ZmuTraceEntry();
    (void)TulmClearUserAdapterFilter();
    ZmuSettings = {};
}

ZMU_STATUS ZmuOpenDebugLog() {
    constexpr char kLogName[] = "zmu.log";
    ZmuTraceEntry();
    // The variable's presence is enough here; its value is not looked at.
    if (getenv("ZR_DEBUG_LOG") == nullptr) return ZMU_SUCCESS;
    if (VekOpenDebugLogFile(kLogName) == VEK_SUCCESS) return ZMU_SUCCESS;
    fprintf(stderr, "Can't open debuglog file %s\n", kLogName);
    return ZMU_CANNOT_OPEN_FILE;
}

// RunUtility cuts the output behind "All rights reserved." and its line end, so this text must
// stay the banner's end.
void ZmuDisplayBanner() {
    ZmuTraceEntry();
    printf("Tavro(R) QSFP+ Configuration Utility\n");
    printf(ZMU_VERSION_LINE);
    printf(
        "Copyright (C) 2016 Tavro Corporation.\n"
        "Tavro is a trademark of Tavro Corporation. All rights reserved.\n");
}

// Does not mention h, debug_zr_driver and zrk, which kOptions holds too.
void ZmuDisplayHelp() {
    ZmuTraceEntry();
    printf(
        "\nOptions:\n"
        "    /HELP or /?\n"
        "       Displays command line help.\n"
        "    /VERSION\n"
        "       Displays tool version information.\n"
        "    /EXITCODES\n"
        "       Displays exit code help.\n"
        "    /DEVICES\n"
        "       Displays supported devices present in the system.\n"
        "    /NIC=X\n"
        "       Selects a specific adapter (1-32).\n"
        "    /INFO\n"
        "       Displays supported QSFP+ link modes. Use only with /NIC.\n"
        "    /SET=[LINK MODE]\n"
        "       Configures selected QSFP+ link mode. Use only with /NIC.\n");
}

// The row is not checked and must lie inside kOptions. Rows of RunCommandLine's copy match, as it
// has the same order.
const char* ZmuGetOptionName(int32_t row) { return kOptions[row].Name; }
