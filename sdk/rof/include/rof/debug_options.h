// The screen that switches the trace's categories and chooses where it goes. Every change takes
// effect at once and stays in force after the screen.
#pragma once
#include <cstdint>

#include "rof/controls.h"

struct ROF_DEBUG_CATEGORY {
    const char* Name;
    uint64_t MaskBit;  // of a VEK_DEBUG_MASK
};

// A log that is open is closed first. `log_name` null: "debuglog.log". *to_file asks for the log,
// and tells afterwards whether it is the output; it may be null.
void RofDebugPrintOptions(const char* log_name, bool* to_file);
void RofDebugPrintOptionsEx(const char* log_name, bool* to_file,
                            const ROF_DEBUG_CATEGORY* categories, uint32_t count);

// Its handlers. The Value of a category's field is its mask bit.
void RofToggleDebugCategory(ROF_CONTROL* field);
void RofOnDebugEsc(ROF_CONTROL* control);
void RofOnDebugF6Button(ROF_CONTROL* control);
void RofOnDebugF7Button(ROF_CONTROL* control);
void RofOnDebugFunctionKey(ROF_CONTROL* control, ROF_EDIT_RESULT key);
void RofDrawDebugCategories(ROF_CONTROL* fields, uint32_t count);
