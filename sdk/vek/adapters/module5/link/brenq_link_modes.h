// The PHY's types as the library's link modes and physical layers. Every mode that is looked at
// gets its name into the library's registry.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_link_commands.h"
#include "vek/records.h"
#include "vek/status.h"

// Of the link as it is; VEK_LINK_MODE_UNKNOWN also after a failure.
uint32_t _VekBrenqGetLinkMode(VEK_ADAPTER_HANDLE handle);
// Restricts the PHY to the types of one mode. An unknown mode is an invalid parameter.
VEK_STATUS _VekBrenqSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
// Lifts that restriction if none of the types that it left runs at the configuration's speeds.
void _VekBrenqOfferTypesForSpeeds(VEK_ADAPTER_HANDLE handle, brenq_phy_config* config);
// `modes` has room for VEK_MAX_LINK_MODES. A mode with two PHY types may be listed twice.
VEK_STATUS _VekBrenqGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                         uint32_t* count);

// One bit for every physical layer that the PHY can run; 0 after a failure.
VEK_STATUS _VekBrenqGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* layers);
