// What the opening asks the firmware: capabilities and the layout of the internal switch.
// The answers are kept in the private area.
#pragma once
#include "vek/records.h"
#include "vek/status.h"

enum BRENQ_CAPABILITY_KIND { BRENQ_DEVICE_CAPABILITIES, BRENQ_FUNCTION_CAPABILITIES };

// Starts the admin queue and asks. Succeeds with nothing learnt where the adapter is of use
// without its firmware, or where another agent holds the tools queue for now.
VEK_STATUS _VekBrenqInitializeAdminQAndCapabilities(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqDiscoverCapabilities(VEK_ADAPTER_HANDLE handle, BRENQ_CAPABILITY_KIND kind);

// The next two are for the adapter's own admin queue, not the tools queue.
VEK_STATUS _VekBrenqGetSwitchConfiguration(VEK_ADAPTER_HANDLE handle);

// Declares the alternate RAM complete, and resets the controller when the firmware asks for it.
VEK_STATUS _VekBrenqCloseAltRamConfiguration(VEK_ADAPTER_HANDLE handle);
