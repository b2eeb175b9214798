// The 10 GbE cluster adapter as tests see it.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"

struct MACHINE_MDIO_PHY;

extern const MACHINE_MODEL kMoxelModel;

// Added to an indirect register's address for the functions of kit/inspect.h.
constexpr uint32_t MOXEL_MODEL_INDIRECT = 0x1'0000;

// The Place of a MACHINE_COMMAND is the opcode of a control command, whose Value is its first two
// dwords; one that fails has no effect and reports an error, where it reports at all. Or it is one
// of these, with the address as Value; one that fails has no effect and stays busy for longer than
// anybody waits. Reads of the flash and of its status are not logged.
constexpr uint32_t MOXEL_MODEL_EEPROM_READ = 0xE1;
constexpr uint32_t MOXEL_MODEL_EEPROM_WRITE = 0xE2;
constexpr uint32_t MOXEL_MODEL_FLASH = 0xF00;  // plus the part's opcode

std::span<uint8_t> MoxelModelEeprom(MACHINE_DEVICE* device);  // each word low byte first
std::span<uint8_t> MoxelModelFlash(MACHINE_DEVICE* device);
// The flash controller's FIFO holds something until the status register is written.
void MoxelModelClogFlashFifo(MACHINE_DEVICE* device);
MACHINE_MDIO_PHY* MoxelModelPhy(MACHINE_DEVICE* device);
// How many of the four objects that control commands create the function has.
uint32_t MoxelModelQueueObjects(MACHINE_DEVICE* device);
