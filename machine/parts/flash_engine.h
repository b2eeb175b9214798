// A controller's flash command engine with its part: software writes a count and a command, then
// moves the data four bytes at a time. The engine works on bytes that it is given and reads the
// machine's clock. It takes no lock: call it under the lock of the model that owns it.
#pragma once
#include <cstdint>

enum class MACHINE_FLASH_ENGINE_REGISTER { CONTROL, DATA, COUNT };

// What the engine is in the middle of; only flash_engine.cpp looks inside.
struct MACHINE_FLASH_ENGINE_STATE {
    uint32_t Command;
    bool Accepted;
    uint32_t Count;
    uint32_t Moved;
    uint64_t BusyUntil;
};

// Fill in Bytes and Size, a multiple of 4 KB.
struct MACHINE_FLASH_ENGINE {
    uint8_t* Bytes = nullptr;
    uint32_t Size = 0;      // a command for an address beyond is rejected
    uint64_t StepTime = 4;  // microseconds after a command and after every four bytes
    uint64_t EraseTime = 3'000;
    uint64_t EraseAllTime = 0;    // 0: the engine has no command that erases the whole part
    bool WriteProtected = false;  // only reading is accepted
    MACHINE_FLASH_ENGINE_STATE State = {};
};

// While the engine is busy it rejects commands, drops data and gives all ones for them.
uint32_t MachineFlashEngineRead(MACHINE_FLASH_ENGINE* engine, MACHINE_FLASH_ENGINE_REGISTER reg);
void MachineFlashEngineWrite(MACHINE_FLASH_ENGINE* engine, MACHINE_FLASH_ENGINE_REGISTER reg,
                             uint32_t value);
