// Small things that the code for flash modules and whole images shares.
#pragma once
#include <cstdarg>

#include "vek/os.h"
#include "vek/status.h"

// Hands the status on, and traces the message if it is a failure.
__attribute__((format(printf, 2, 3))) inline VEK_STATUS TraceFlashFailure(VEK_STATUS status,
                                                                          const char* format, ...) {
    if (status == VEK_SUCCESS || !VekIsTraceEnabled(VEK_TRACE_FLASH)) return status;
    char message[256];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(message, sizeof message, format, arguments);
    va_end(arguments);
    VekDebugPrint(VEK_TRACE_FLASH, "%s", message);
    return status;
}
