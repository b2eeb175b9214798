// Messages between a 1 GbE port and its virtual functions. A message is a uint16_t mailbox number,
// a uint16_t length in dwords, then the dwords. Every failure of the hardware is VEK_TIMEOUT.
// The caller has validated the handle.
#pragma once
#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message);
// Waits a second for a request, and leaves its indication standing.
VEK_STATUS _VekK30xReadMailbox(VEK_ADAPTER_HANDLE handle, void* message);

// A virtual function has one mailbox, whatever the message says. The write waits 2.5 seconds for
// the acknowledgement, the read half a second for a message.
VEK_STATUS _VekK30xVirtWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message);
VEK_STATUS _VekK30xVirtReadMailbox(VEK_ADAPTER_HANDLE handle, void* message);
