// What the code of the two outside vendors' PHYs shares.
#pragma once
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr VEK_DEBUG_MASK EXTERNAL_PHY_TRACE = VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE;

// "Entering: <the calling function>".
void _VekTraceExternalPhyEntry(const char* function = __builtin_FUNCTION());

// PHY flash ownership for the length of an operation.
struct PHY_FLASH_LOAN {
    VEK_STATUS Status;
    bool Taken;  // false after a failure, and when the operation's caller holds it
};

PHY_FLASH_LOAN _VekBorrowPhyFlash(VEK_ADAPTER_HANDLE handle);
// Gives back only what was taken.
VEK_STATUS _VekReturnPhyFlash(VEK_ADAPTER_HANDLE handle, PHY_FLASH_LOAN loan);
