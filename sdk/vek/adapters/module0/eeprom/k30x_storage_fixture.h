// A 1 GbE adapter for the tests of its EEPROM and flash, and views of what the model stores.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "machine/models/dovra/flash_model.h"
#include "module0/k30x_fixture.h"
#include "testing/fail_each_step_fixture.h"

using NVM_WORDS = std::vector<uint16_t>;
using FLASH_BYTES = std::vector<uint8_t>;

constexpr VEK_INIT_FLAGS kStorageFlags = VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH;

struct K30X_STORAGE_BENCH : K30X_BENCH {
    // Opened with kStorageFlags, and with its EEPROM detected, unless `open` is false.
    explicit K30X_STORAGE_BENCH(VEK_MAC_TYPE index, const std::string& settings = "",
                                bool open = true);
    void OpenAndDetect();

    // Of a serial EEPROM, or of the committed NVM of a K363 or K364.
    NVM_WORDS Words(uint32_t first, uint32_t count);
    // Keeps the first checksum right.
    void SetWord(uint32_t word, uint16_t value);
    FLASH_BYTES Flash(uint32_t offset, uint32_t length);
    // Through the library.
    NVM_WORDS Read(uint32_t first, uint32_t count);
    FLASH_BYTES Address(uint32_t kind = 0);
};

FLASH_BYTES K30xPattern(uint32_t length, uint32_t seed = 0);
// The steps of DovraModelFailEepromStep, of the function 0:3:0.0.
FAILURE_PLAN NvmSteps(uint32_t stride);
