#include "messages.h"

#include <cstdio>

#include "program.h"
#include "vek/os.h"

namespace {

struct OUTCOME {
    ZMU_STATUS Status;
    int ExitCode;
    const char* Message;
};

constexpr OUTCOME kOutcomes[] = {
    {ZMU_SUCCESS, 0x0, nullptr},
    {ZMU_CANNOT_ACCESS_DEVICE, 0x2, "Error: Cannot access the device."},
    {ZMU_INVALID_IMAGE, 0x5, "Error: Invalid image on the adapter."},
    {ZMU_MODIFICATION_NOT_SUPPORTED, 0x5,
     "QSFP+ Configuration modification is not supported by this adapter."},
    {ZMU_MODE_NOT_SUPPORTED, 0x4,
     "Error: The chosen configuration is not supported by this adapter."},
    {ZMU_STRUCTURE_TOO_OLD, 0xA,
     "Error: QSFP+ configuration for selected adapter not supported by this utility version."},
    {ZMU_MODIFICATION_FAILED, 0x5, "Error: QSFP+ configuration modification failed."},
    {ZMU_ADAPTER_IN_USE, 0x2, "Error: Adapter in use."},
    {ZMU_CANNOT_INITIALIZE_ADAPTER, 0x2, "Error: Cannot initialize adapter."},
    {ZMU_CANNOT_RELEASE_ADAPTER, 0x2, "Error: Cannot release adapter."},
    {ZMU_DEVICE_NOT_SELECTED, 0x6, "Error: Device not selected (use /NIC option)."},
    {ZMU_INDEX_OUT_OF_RANGE, 0x3, "Error: Index out of range."},
    {ZMU_COMMAND_MISSING, 0x3,
     "Error: Adapter selected without appropriate command (/INFO or /SET)."},
    {ZMU_NO_ADAPTER_SELECTED, 0x6, "Warning: No adapter selected."},
    {ZMU_INFO_AND_SET, 0x3, "Error: /INFO and /SET requested at the same time."},
    {ZMU_BAD_COMMAND_LINE, 0x3, nullptr},
    {ZMU_OUT_OF_MEMORY, 0x7, "Error: Cannot allocate memory."},
    {ZMU_NO_BASE_DRIVER, 0x8,
     "Error: Base driver is not available for this adapter. Please ensure the driver is correctly "
     "attached to the device."},
    {ZMU_BASE_DRIVER_TOO_OLD, 0x9,
     "Error: Current driver version doesn't support features required by this utility. Please "
     "install newer driver version.."},
    {ZMU_LISTING_FAILED, 0x2, "Error: Listing devices failed."},
    {ZMU_NO_ADAPTERS, 0x0, "No supported adapters detected."},
    {ZMU_CANNOT_OPEN_FILE, 0x0, "Cannot open file."},
};

OUTCOME OutcomeOf(ZMU_STATUS status) {
    for (const OUTCOME& outcome : kOutcomes) {
        if (outcome.Status == status) return outcome;
    }
    return {status, 0x3, "Internal error: unknown."};
}

// `option` and `token` are null where the parser knows none.
void DescribeParseError(ROF_STATUS status, const char* option, const char* token) {
    if (status == ROF_INVALID_OPTION && token != nullptr) {
        printf("\nError: Bad command line parameter \"%s\"", token);
    } else if (status == ROF_INVALID_OPTION) {
        printf("\nError: A parameter starting with / or - was not recognized");
    } else if (status == ROF_VALUE_MISSING) {
        printf("\nError: Additional parameters were expected");
        if (option != nullptr) printf(" for \"%s\"", option);
    } else if (status == ROF_TABLE_MALFORMED) {
        printf("\nError: ROF_COMMAND_OPTION_TABLE was set up incorrectly");
    } else if (status == ROF_CONFLICT) {
        printf("\nError: Two conflicting parameters such as /WOLE and /WOLD were detected");
        if (option != nullptr) printf("\nError in parameter \"%s\"", option);
    } else if (status == ROF_DUPLICATE_OPTION && option != nullptr) {
        printf("\nError: Parameter \"%s\" was found on the command line more than once", option);
    } else if (status == ROF_DUPLICATE_OPTION) {
        printf("\nError: Duplicate parameters present\n");
    } else if (status != ROF_OUT_OF_RANGE) {
        printf("\nError: General error in command line");
    }
}

}  // namespace

const char* ZmuGetStatusMessage(ZMU_STATUS status) {
    ZmuTraceEntry();
    return OutcomeOf(status).Message;
}

int ZmuGetExitCode(ZMU_STATUS status) {
    ZmuTraceEntry();
    return OutcomeOf(status).ExitCode;
}

void ZmuDisplayExitCodes() {
    ZmuTraceEntry();
    printf(
        "\nExit Codes:\n"
        "     0x0  := Requested action executed successfully.\n"
        "     0x1  := Insufficient privileges to run the utility.\n"
        "     0x2  := Invalid adapter selected.\n"
        "     0x3  := Bad command line parameter.\n"
        "     0x4  := Unsupported link mode selected.\n"
        "     0x5  := Adapter does not support link mode selection.\n"
        "     0x6  := No adapter selected.\n"
        "     0x7  := Memory allocation error.\n"
        "     0x8  := Base driver is not available for this adapter.\n"
        "             Please ensure the driver is correctly attached to the device.\n"
        "     0x9  := Current driver version doesn't support features required\n"
        "             by this utility. Please install newer driver version.\n"
        "     0xA  := QSFP+ configuration for selected adapter not supported\n"
        "             by this utility version.\n");
}

ZMU_STATUS ZmuReportParseError(ROF_STATUS status) {
    ZmuTraceEntry();
    int32_t row = ROF_NO_ROW;
    int32_t second_row = ROF_NO_ROW;
    const char* token = nullptr;
    (void)RofGetLastParseError(&row, &second_row, &token);
    DescribeParseError(status, row == ROF_NO_ROW ? nullptr : ZmuGetOptionName(row), token);
    printf("\n");
    return status == ROF_OUT_OF_RANGE ? ZMU_INDEX_OUT_OF_RANGE : ZMU_BAD_COMMAND_LINE;
}

void ZmuTraceEntry(const char* function) { VekTraceEntry(VEK_TRACE_FRONT_END, function); }

bool ZmuFailed(const char* operation, VEK_STATUS status) {
    if (status == VEK_SUCCESS) return false;
    VekDebugPrint(VEK_TRACE_FRONT_END, "Error: %s - %s\n", operation, VekDescribeStatus(status));
    return true;
}

ZMU_STATUS ZmuCannotAccess(const char* operation) {
    VekDebugPrint(VEK_TRACE_FRONT_END, "Error: %s\n", operation);
    return ZMU_CANNOT_ACCESS_DEVICE;
}
