// Control codes of DeviceIoControl.
#pragma once
#include <windows.h>

constexpr DWORD METHOD_BUFFERED = 0;
constexpr DWORD METHOD_IN_DIRECT = 1;
constexpr DWORD METHOD_OUT_DIRECT = 2;
constexpr DWORD METHOD_NEITHER = 3;
constexpr DWORD FILE_ANY_ACCESS = 0;
constexpr DWORD FILE_DEVICE_PHYSICAL_NETCARD = 0x17;

constexpr DWORD CTL_CODE(DWORD device_type, DWORD function, DWORD method, DWORD access) {
    return device_type << 16 | access << 14 | function << 2 | method;
}
