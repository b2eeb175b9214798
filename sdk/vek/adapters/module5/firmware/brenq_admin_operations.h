// The adapter's admin queue: starting and stopping it, sharing the tools queue with other agents,
// and passing descriptors through. One thread drives an adapter at a time.
//
// An adapter opened for NVM access only talks to the firmware on the tools queue, whose registers
// are zero while nobody holds it. Whatever sends a command therefore runs between an acquire and a
// release, best through _VekBrenqWithToolsAdminQ. On the adapter's own queue both do nothing.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"
#include "vek/records.h"
#include "vek/status.h"

// Starts the queues if need be and takes the tools queue; calls nest. Never waits: a queue that
// another agent holds is "Resource is unavailable".
VEK_STATUS _VekBrenqAcquireToolsAdminQ(VEK_ADAPTER_HANDLE handle);

// The outermost release hands the tools queue back. "Resource is unavailable" when there is
// nothing of ours to hand back, which callers need not test.
VEK_STATUS _VekBrenqReleaseToolsAdminQ(VEK_ADAPTER_HANDLE handle);

// Whether a command would reach the firmware through rings of ours. Another agent may have taken
// the tools queue while we had it, and would find its old commands started again.
bool _VekBrenqHoldsAdminQ(VEK_ADAPTER_HANDLE handle);

// Runs `work`, which returns a VEK_STATUS, with the tools queue held. When the queue cannot be
// taken that is the result, and `work` does not run.
template <typename Work>
VEK_STATUS _VekBrenqWithToolsAdminQ(VEK_ADAPTER_HANDLE handle, Work work) {
    const VEK_STATUS acquired = _VekBrenqAcquireToolsAdminQ(handle);
    if (acquired != VEK_SUCCESS) return acquired;
    const VEK_STATUS status = work();
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    return status;
}

// The same for a `command` of the hardware code, which returns the family's status: whatever is
// not 0 becomes `failure`.
template <typename Command>
VEK_STATUS _VekBrenqRunFirmwareCommand(VEK_ADAPTER_HANDLE handle, VEK_STATUS failure,
                                       Command command) {
    return _VekBrenqWithToolsAdminQ(handle, [&] { return command() == 0 ? VEK_SUCCESS : failure; });
}

// The same for a caller who needs the family's status.
template <typename Command>
brenq_status _VekBrenqFirmwareResult(VEK_ADAPTER_HANDLE handle, Command command) {
    brenq_status result = BRENQ_QUEUE_UNUSABLE;
    (void)_VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED,
                                      [&] { return result = command(); });
    return result;
}

// Starts both queues with `entries` slots each. The tools queue is handed back at once.
VEK_STATUS _VekBrenqInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries);

// Hands the tools queue back, however deeply it is held, and frees the rings.
VEK_STATUS _VekBrenqStopAdminQ(VEK_ADAPTER_HANDLE handle);

// Sends a descriptor of 32 bytes; the firmware's answer replaces descriptor and buffer. With
// `asynchronous` 1 the command is only put into the ring, for the next one to take along.
VEK_STATUS _VekBrenqSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                      uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                      uint8_t asynchronous);

// Reclaims the send slots that the firmware has finished with.
VEK_STATUS _VekBrenqCleanupAdminQ(VEK_ADAPTER_HANDLE handle);

// Takes one event. Once the queue could be asked the outputs are written, with zeros when there
// was no event. `buffer` and `pending` may be null.
VEK_STATUS _VekBrenqReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                       uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                       uint32_t* pending);

// Waits up to 80 s (200 s on an FPGA) for the event of the NVM update with these arguments, in
// bytes, and drops all other events. Fails too when the event says that the update failed.
VEK_STATUS _VekBrenqWaitForNvmUpdateCompletion(VEK_ADAPTER_HANDLE handle, uint8_t module,
                                               uint32_t offset, uint16_t length);
