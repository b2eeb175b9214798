// What tests may do to the management firmware of a 1 GbE controller (K361 to K462).
// Its commands are MACHINE_COMMANDs of the log, by their first byte; one that fails ends without a
// valid status. The firmware's mode and cookie are set as registers.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/machine.h"

constexpr uint32_t DOVRA_MODEL_START_FIRMWARE = 0x100;  // in the log; when it fails, it never ends

// What the firmware puts at the start of the RAM for its next command; else it leaves the RAM
// alone.
void DovraModelSetNextReply(MACHINE_DEVICE* device, const std::vector<uint32_t>& words);
// The firmware that was last loaded and started (K461 and K462), up to its last written word.
std::vector<uint32_t> DovraModelLoadedFirmware(MACHINE_DEVICE* device);
