// The names under which the network stack knows an adapter.
#pragma once
#include <windows.h>
// The system's other headers build on that one.
#include <cfgmgr32.h>
#include <setupapi.h>

#include <cstdint>

#include "vek/status.h"

constexpr uint32_t VEK_NETWORK_TEXT_SIZE = 260;

// `instance_id` as in a location. The outputs hold VEK_NETWORK_TEXT_SIZE characters and are empty
// for what cannot be read; the last two may be null. VEK_INVALID_PARAMETER: no network interface
// has this identifier.
VEK_STATUS _VekGetAdapterNetCfgInstanceFromRegistry(const char* instance_id, char* guid,
                                                    char* description, char* friendly_name);

// A text of the driver's key; empty after VEK_ADAPTER_INITIALIZATION_FAILED. `size` is at least 1.
VEK_STATUS _VekReadDriverRegistryValueString(HDEVINFO set, SP_DEVINFO_DATA* member,
                                             const char* name, uint32_t size, char* text);
VEK_STATUS _VekReadDriverRegistryValueStringByCfgMgr32(DEVINST node, const char* name,
                                                       uint32_t size, char* text);

// Changes 'A' to 'Z' only.
VEK_STATUS _VekStringToLower(char* text);
