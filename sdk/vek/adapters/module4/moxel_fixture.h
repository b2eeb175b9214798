// A bench with 10 GbE cluster adapters: two ports at 0:3:0.0 and 0:3:0.1, one more at 0:5:0.0.
#pragma once
#include <string>

#include "machine/models/moxel/moxel_model.h"
#include "testing/log_fixture.h"
#include "testing/traffic_fixture.h"

constexpr VEK_INIT_FLAGS kMoxelFlags = kTrafficFlags | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM;

struct MOXEL_BENCH : ADAPTER_BENCH {
    // Opens port `port` of the first controller. `more` are further lines of machine.txt.
    explicit MOXEL_BENCH(uint32_t phy = 4, uint32_t port = 0, const std::string& more = "");

    uint16_t Word(uint32_t word) const;  // of the EEPROM
    void SetWord(uint32_t word, uint16_t value);
    uint32_t Indirect(uint32_t reg) const;
};

// Started, with both units on.
void StartMoxelTraffic(VEK_ADAPTER_HANDLE handle, uint32_t loopback_mode = 0);

// The writes to indirect registers since MachineClearLog, by their addresses.
REGISTER_WRITES MoxelIndirectWrites();
