// The configuration manager. A device node is the DevInst of a device set's member.
#pragma once
#include <windows.h>

using DEVINST = DWORD;
using CONFIGRET = DWORD;
using REGDISPOSITION = ULONG;

constexpr CONFIGRET CR_SUCCESS = 0x00;
constexpr CONFIGRET CR_INVALID_FLAG = 0x04;
constexpr CONFIGRET CR_INVALID_DEVNODE = 0x05;
constexpr CONFIGRET CR_NO_SUCH_REGISTRY_KEY = 0x2E;
constexpr REGDISPOSITION RegDisposition_OpenExisting = 1;
constexpr ULONG CM_REGISTRY_SOFTWARE = 1;

CONFIGRET CM_Open_DevNode_Key(DEVINST node, REGSAM access, ULONG profile,
                              REGDISPOSITION disposition, HKEY* key, ULONG flags);
