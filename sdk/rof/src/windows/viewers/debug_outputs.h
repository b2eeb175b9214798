// Where the trace goes, and the order in which F7 of the debug options walks through the places.
// `capabilities` are those of VekGetDebugPrintOutputCapabilities.
#pragma once
#include <cstdint>

enum class ROF_DEBUG_OUTPUT { DEBUGGER, LOG_FILE, SYSLOG };

struct ROF_DEBUG_OUTPUTS {
    uint32_t Capabilities;
    const char* LogName;
    ROF_DEBUG_OUTPUT Current;
    ROF_DEBUG_OUTPUT Offered;  // what the screen announces for F7
};

// Whether there is any output but the log.
bool RofHasDebugOutputChoice(uint32_t capabilities);
// Closes a log that is open, and opens this one when it is asked for or there is no choice.
ROF_DEBUG_OUTPUTS RofStartDebugOutput(uint32_t capabilities, const char* log_name, bool to_file);
// To the next output that the system has; without one it says so in a box.
void RofSwitchDebugOutput(ROF_DEBUG_OUTPUTS* outputs);
