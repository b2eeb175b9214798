// A byte-wide flash part, which a device model shows in a window: commands are writes to it.
// The part works on bytes that it is given and reads the machine's clock. It takes no lock: call it
// under the lock of the model that owns it.
#pragma once
#include <cstdint>

enum class MACHINE_PARALLEL_FLASH_MODE : uint8_t {
    DATA,
    ID,
    ERASE_PREPARED,
    PROGRAM_PREPARED,
    LOADING_PAGE,  // until the next read, or a pause
    PULSING,       // until the verify command
};

// What the part is in the middle of; only parallel_flash.cpp looks inside.
struct MACHINE_PARALLEL_FLASH_STATE {
    MACHINE_PARALLEL_FLASH_MODE Mode;
    uint32_t Keys;  // received of the two before a command
    uint32_t Page;
    bool Toggle;
    uint64_t LastWrite;
    uint64_t BusyUntil;
};

// Fill in Bytes, Size and Id, and of the rest what differs from a common part.
struct MACHINE_PARALLEL_FLASH {
    uint8_t* Bytes = nullptr;
    uint32_t Size = 0;  // addresses wrap
    uint16_t Id = 0;    // maker << 8 | device
    // The older family: no keys and no toggle bit, but a setup and a verify command for each pulse.
    bool SetupCommands = false;
    uint32_t PageSize = 1;      // bytes that one program command takes
    uint64_t ProgramTime = 80;  // microseconds; not of the older family
    uint64_t EraseTime = 100'000;
    MACHINE_PARALLEL_FLASH_STATE State = {};
};

uint8_t MachineParallelFlashRead(MACHINE_PARALLEL_FLASH* flash, uint32_t address);
void MachineParallelFlashWrite(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint8_t value);

// An access of up to 8 bytes to a window: one cycle for each byte, the lowest first.
uint64_t MachineParallelFlashLoad(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint32_t bytes);
void MachineParallelFlashStore(MACHINE_PARALLEL_FLASH* flash, uint32_t address, uint32_t bytes,
                               uint64_t value);
