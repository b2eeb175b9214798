// A named mutex is a mark of the machine: it keeps other processes out, not other threads, and is
// freed with its process.
#pragma once
#include <windows.h>

#include <string>

struct PLATFORM_MUTEX {
    std::string Mark;
};

DWORD PlatformWaitForMutex(const PLATFORM_MUTEX& mutex, DWORD milliseconds);
