// What tests may do to the flash of a 1 GbE controller; README.md has its settings.
// DovraModelFailEepromStep also counts each write or erase command of the K461's engine, which is
// then rejected, each check of a new firmware, which then finds it bad, and each software-sequenced
// cycle of a chipset, which then ends with an error.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"
#include "machine/parts/serial_flash.h"

std::span<uint8_t> DovraModelFlash(MACHINE_DEVICE* device);  // the whole part; empty: none
MACHINE_SERIAL_FLASH& DovraModelSerialFlash(MACHINE_DEVICE* device);

// Fills 256 bytes or more with a firmware that a K461 accepts; each seed gives another.
void DovraModelMakeFirmware(std::span<uint8_t> firmware, uint32_t seed);
// The firmware to which the shadow RAM points; empty if it is not whole.
std::span<uint8_t> DovraModelRunningFirmware(MACHINE_DEVICE* device);
void DovraModelSetAuthenticationTime(MACHINE_DEVICE* device, uint64_t microseconds);
