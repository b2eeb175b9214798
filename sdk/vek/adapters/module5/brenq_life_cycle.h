// Starting, stopping and resetting an adapter. Unless it is open for transmit and receive, start
// and stop only keep the flag brenq_hw::adapter_stopped.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Does nothing on a started adapter. After a failure the adapter is stopped and its queues are
// quiet; rings and buffers stay for the next start or the release.
VEK_STATUS _VekBrenqStartAdapter(VEK_ADAPTER_HANDLE handle);

// The adapter counts as stopped after a failure too. Rings and buffers stay.
VEK_STATUS _VekBrenqStopAdapter(VEK_ADAPTER_HANDLE handle);

// Resets the function, or the whole controller when that has a blank NVM and no firmware to talk
// to.
VEK_STATUS _VekBrenqResetAdapter(VEK_ADAPTER_HANDLE handle);

enum BRENQ_RESET_KIND : uint32_t {
    BRENQ_RESET_EMP = 4,  // the management processor, and all that it runs
    BRENQ_RESET_GLOBAL = 5,
    BRENQ_RESET_CORE = 6,
    BRENQ_RESET_PF = 7,
    BRENQ_RESET_VF = 8,  // not implemented
};

// Stops adapter and admin queue, resets, and starts them again. A failure leaves them stopped, also
// the refusal of the kind.
VEK_STATUS _VekBrenqPerformHardwareReset(VEK_ADAPTER_HANDLE handle, BRENQ_RESET_KIND kind);

// The reset alone; returns when it is over.
VEK_STATUS _VekBrenqTriggerReset(VEK_ADAPTER_HANDLE handle, BRENQ_RESET_KIND kind);

// Waits until the firmware is ready after a reset that it began by itself.
VEK_STATUS _VekBrenqWaitForEmpReset(VEK_ADAPTER_HANDLE handle);
