// The tests of what the firmware of a 40 GbE adapter serves: the NVM and the admin queue.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The shadow RAM's signature and checksum. Leaves the adapter stopped.
TULM_ADAPTER_OPERATION _TulmBrenqTestEeprom;
// Updates the checksum twice, so that the shadow RAM is written to each bank of the flash.
TULM_ADAPTER_OPERATION _TulmBrenqTestShadowRam;

// ---- No slot holds these

// Compares the registers that a reset loads from the NVM with their values there; a few may
// differ. The first resets the whole controller.
TULM_ADAPTER_OPERATION _TulmBrenqTestResetAndCheckNvmAutoLoad;
// VEK_INVALID_PARAMETER for any reset but the global and the core one.
VEK_STATUS _TulmBrenqVerifyNvmAutoLoad(VEK_ADAPTER_HANDLE handle, uint32_t reset_kind);
// A word that cannot be read ends it with that read's status.
VEK_STATUS _TulmBrenqVerifyNvmAutoLoadModule(VEK_ADAPTER_HANDLE handle, uint32_t pointer_word);

// Has the firmware echo commands through rings of two entries, and resets the adapter.
TULM_ADAPTER_OPERATION _TulmBrenqTestAdminQueue;
