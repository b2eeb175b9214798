// What tests may do to the bypass controller of the boards 0x155C and 0x155D, which both ports
// reach.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "machine/machine.h"

struct LORVEX_MODEL_BYPASS {
    uint32_t Pages[2] = {0x4, 0};  // bits 28:0; bits 3:2 of the first are its state, and read only
    std::array<uint8_t, 256> Eeprom = {};  // byte 1 says where the event log starts
    uint8_t NewestEntry = 0;               // of that log
    bool IgnoresWrites = false;
    std::vector<uint32_t> Commands = {};  // of all whole frames
};

// Handed out without the models' lock: change it while no other thread works.
LORVEX_MODEL_BYPASS& LorvexModelBypass(MACHINE_DEVICE* device);
