// What the files of this layer share among themselves.
#pragma once
#include <cstdint>

// Set at start-up, on the main thread.
struct VEK_OS_SETTINGS {
    bool MapToUser;
    uint64_t ProcessId;
};
extern VEK_OS_SETTINGS _VekOsSettings;

// One request to the kernel driver; nothing is sent while the channel is closed.
void _VekSendToDriver(uint32_t code, void* envelope, uint32_t length);

void _VekClearTimerTable();
