// A record of the 1 GbE hardware code with the generic NVM routines that fit its simulated EEPROM.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "module0/hardware/dovra_fixture.h"
#include "testing/fail_each_step_fixture.h"

struct DOVRA_EEPROM_BENCH : DOVRA_BENCH {
    // Microwire if `settings` say "nvm=microwire", else SPI; with request and grant.
    explicit DOVRA_EEPROM_BENCH(const std::string& settings = "device=0x4340",
                                const std::string& others = "");

    std::vector<uint16_t> Words() const;
    void Set(uint32_t offset, const std::vector<uint16_t>& words);
    FAILURE_PLAN FailingSteps() const;  // those of DovraModelFailEepromStep
};
