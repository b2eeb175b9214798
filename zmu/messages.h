// How a command ends: its status, and the message and exit code for each.
#pragma once
#include <cstdint>

#include "rof/options.h"
#include "vek/flags.h"

enum [[nodiscard]] ZMU_STATUS : uint32_t{
    ZMU_SUCCESS = 0,
    ZMU_CANNOT_ACCESS_DEVICE = 1,
    ZMU_INVALID_IMAGE = 2,
    ZMU_MODIFICATION_NOT_SUPPORTED = 3,
    ZMU_MODE_NOT_SUPPORTED = 4,
    ZMU_STRUCTURE_TOO_OLD = 5,
    ZMU_MODIFICATION_FAILED = 6,
    ZMU_ADAPTER_IN_USE = 7,
    ZMU_CANNOT_INITIALIZE_ADAPTER = 8,
    ZMU_CANNOT_RELEASE_ADAPTER = 9,
    ZMU_DEVICE_NOT_SELECTED = 10,
    ZMU_INDEX_OUT_OF_RANGE = 11,
    ZMU_COMMAND_MISSING = 12,
    ZMU_NO_ADAPTER_SELECTED = 13,
    ZMU_INFO_AND_SET = 14,
    ZMU_BAD_COMMAND_LINE = 15,  // its message has been printed
    ZMU_OUT_OF_MEMORY = 16,
    ZMU_NO_BASE_DRIVER = 17,
    ZMU_BASE_DRIVER_TOO_OLD = 18,
    ZMU_LISTING_FAILED = 19,
    ZMU_NO_ADAPTERS = 20,
    ZMU_CANNOT_OPEN_FILE = 21,
};

constexpr int ZMU_EXIT_START_FAILED = 1;

const char* ZmuGetStatusMessage(ZMU_STATUS status);  // null: nothing is to be printed
int ZmuGetExitCode(ZMU_STATUS status);
void ZmuDisplayExitCodes();

// Says what was wrong with the command line that was parsed last.
ZMU_STATUS ZmuReportParseError(ROF_STATUS status);

// Traces the calling function's entry.
void ZmuTraceEntry(const char* function = __builtin_FUNCTION());
// Whether a library operation failed; if so, traces its name and the status.
bool ZmuFailed(const char* operation, VEK_STATUS status);
// Traces that an operation gave nothing to work with, and answers ZMU_CANNOT_ACCESS_DEVICE.
ZMU_STATUS ZmuCannotAccess(const char* operation);
