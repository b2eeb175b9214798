/*
 * Keeps track of the one output that the trace goes to and of the one to offer next, both found by
 * going round the ring debugger, log file, syslog and passing over what the capabilities lack.
 * Starting fills the struct that each later switch reads and updates, so it comes first.
 */
#include "windows/viewers/debug_outputs.h"

#include "vek/os.h"
#include "windows/viewers/viewer_support.h"

namespace {

using enum ROF_DEBUG_OUTPUT;

// In the order of ROF_DEBUG_OUTPUT.
constexpr uint32_t kCapabilityBits[] = {0x2, 0x8, 0x10};
constexpr const char* kOnlyOutput[] = {
    "Only output to debug console is supported",
    "Only output to file is supported",
    "Only output to Syslog is supported",
};

bool Has(uint32_t capabilities, ROF_DEBUG_OUTPUT output) {
    return (capabilities & kCapabilityBits[static_cast<int>(output)]) != 0;
}

ROF_DEBUG_OUTPUT After(ROF_DEBUG_OUTPUT output) {
    return output == DEBUGGER ? LOG_FILE : output == LOG_FILE ? SYSLOG : DEBUGGER;
}

// The first of the other two that the system has, else `fallback`.
ROF_DEBUG_OUTPUT NextOutput(uint32_t capabilities, ROF_DEBUG_OUTPUT output,
                            ROF_DEBUG_OUTPUT fallback) {
    if (Has(capabilities, After(output))) return After(output);
    return Has(capabilities, After(After(output))) ? After(After(output)) : fallback;
}

}  // namespace

bool RofHasDebugOutputChoice(uint32_t capabilities) {
    return Has(capabilities, DEBUGGER) || Has(capabilities, SYSLOG);
}

ROF_DEBUG_OUTPUTS RofStartDebugOutput(uint32_t capabilities, const char* log_name, bool to_file) {
    if (VekIsDebugLogFileOpen()) (void)VekCloseDebugLogFile();
    // A request for the log wins even if its bit is missing: 0x02 with to_file starts in the file.
    const ROF_DEBUG_OUTPUT output =
        to_file || !RofHasDebugOutputChoice(capabilities) ? LOG_FILE : DEBUGGER;
    if (output == LOG_FILE) (void)VekOpenDebugLogFile(log_name);
    return {capabilities, log_name, output, NextOutput(capabilities, output, output)};
}

void RofSwitchDebugOutput(ROF_DEBUG_OUTPUTS* outputs) {
    const ROF_DEBUG_OUTPUT from = outputs->Current;
    const ROF_DEBUG_OUTPUT to = NextOutput(outputs->Capabilities, from, from);
    if (to == from) {
        RofTell(kOnlyOutput[static_cast<int>(from)]);
        return;
    }
    if (to == LOG_FILE) (void)VekOpenDebugLogFile(outputs->LogName);
    if (from == LOG_FILE) (void)VekCloseDebugLogFile();
    // A move between debugger and log leaves the syslog setting as it is.
    if (to == SYSLOG || from == SYSLOG) VekSetDebugPrintToSyslog(to == SYSLOG);
    outputs->Current = to;
    // Where nothing else is available, the output just left is offered.
    outputs->Offered = NextOutput(outputs->Capabilities, to, from);
}
