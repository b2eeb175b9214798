// What a handle of OpenThreadToken or OpenProcessToken stands for.
#pragma once
#include <windows.h>

struct PLATFORM_TOKEN {
    DWORD Access;
};
