// A chipset's whole flash, by cycles whose opcodes software chooses from a menu of eight.
// Offsets count bytes from the start of the part, so these reach the platform's own firmware too.
// The opening installs none of them; _VekK30xIdentifySpiFlashByCycles fills the menu.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Also clears the result of the last cycle.
VEK_STATUS _VekK30xWaitSpiCycleIdle(VEK_ADAPTER_HANDLE handle);
// Starts the cycle that the registers describe; the polls are a microsecond apart.
VEK_STATUS _VekK30xRunSpiCycle(VEK_ADAPTER_HANDLE handle, uint32_t polls);

VEK_STATUS _VekK30xSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekK30xSpiWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekK30xSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSpiEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);
// Does nothing unless the result of an earlier cycle stands.
VEK_STATUS _VekK30xSpiWriteStatusRegister(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSpiFlashWriteEnable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSpiFlashWriteDisable(VEK_ADAPTER_HANDLE handle);

// With the opcode that the menu's entry 5 holds.
VEK_STATUS _VekK30xReadFlashIdViaCycle(VEK_ADAPTER_HANDLE handle, uint16_t* id);
// Applies the part's row. Its size is taken as 64 KB until the descriptor has been read.
VEK_STATUS _VekK30xIdentifySpiFlashByCycles(VEK_ADAPTER_HANDLE handle);
// Takes the size from the descriptor. Where the chipset has found none, installs the cycles first.
VEK_STATUS _VekK30xReadSpiFlashDescriptor(VEK_ADAPTER_HANDLE handle);
void _VekK30xInstallChipsetSpiFlashOps(VEK_ADAPTER_HANDLE handle);
