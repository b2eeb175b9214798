// The device-installation interface: sets of devices, their identifiers, properties and keys.
#pragma once
#include <windows.h>

using HDEVINFO = void*;

struct SP_DEVINFO_DATA {
    DWORD cbSize;
    GUID ClassGuid;
    DWORD DevInst;
    ULONG_PTR Reserved;
};

constexpr DWORD DIGCF_PRESENT = 0x02;
constexpr DWORD DIGCF_ALLCLASSES = 0x04;
constexpr DWORD DIGCF_DEVICEINTERFACE = 0x10;
constexpr DWORD SPDRP_FRIENDLYNAME = 12;
constexpr DWORD SPDRP_LOCATION_INFORMATION = 13;
constexpr DWORD DICS_FLAG_GLOBAL = 1;
constexpr DWORD DIREG_DRV = 2;

// Knows all devices of an enumerator, and those with an interface of the LAN class.
HDEVINFO SetupDiGetClassDevsA(const GUID* class_guid, LPCSTR enumerator, HWND parent, DWORD flags);
BOOL SetupDiDestroyDeviceInfoList(HDEVINFO set);
BOOL SetupDiEnumDeviceInfo(HDEVINFO set, DWORD index, SP_DEVINFO_DATA* member);
BOOL SetupDiGetDeviceInstanceIdA(HDEVINFO set, SP_DEVINFO_DATA* member, LPSTR id, DWORD size,
                                 PDWORD needed);
BOOL SetupDiGetDeviceRegistryPropertyA(HDEVINFO set, SP_DEVINFO_DATA* member, DWORD property,
                                       PDWORD type, PBYTE data, DWORD size, PDWORD needed);
// INVALID_HANDLE_VALUE after a failure.
HKEY SetupDiOpenDevRegKey(HDEVINFO set, SP_DEVINFO_DATA* member, DWORD scope, DWORD profile,
                          DWORD key_type, REGSAM access);
