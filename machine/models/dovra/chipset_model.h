// What tests may do to a chipset LAN (QXV8 to ZWBR) and to the flash that holds its NVM.
// The firmware's state is set as a register.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"

constexpr uint32_t DOVRA_MODEL_CHIPSET_FLASH_RESOURCE = 1;  // but for the ZWBR

// The LAN region: bank 0 in its first half, bank 1 in the second.
std::span<uint8_t> DovraModelChipsetFlash(MACHINE_DEVICE* device);
// The n-th cycle from now on ends with an error and without effect. So do its repeats, up to
// `times` cycles in all, until another cycle comes between. With 0 all is well again, and the
// answer is whether the failure came to pass.
bool DovraModelFailChipsetCycle(MACHINE_DEVICE* device, uint32_t n, uint32_t times = UINT32_MAX);
// The next cycle never ends.
void DovraModelHangChipsetFlash(MACHINE_DEVICE* device);
void DovraModelInvalidateFlashDescriptor(MACHINE_DEVICE* device);  // until the next reset

void DovraModelFirmwareHoldsFlag(MACHINE_DEVICE* device, bool holds);  // it does not read back
void DovraModelLockSharedAddresses(MACHINE_DEVICE* device, bool locked);

// How a pym PHY is found. On ZWBD and ZWBR one with bit 0 of 769.23 set listens to SMBus.
enum class DOVRA_MODEL_PHY_STATE {
    AWAKE,
    ASLEEP,  // answers nothing until its power is cycled
    SLOW,    // its identifier reads all ones without the slow mode of MDIO
};
void DovraModelSetPhyState(MACHINE_DEVICE* device, DOVRA_MODEL_PHY_STATE state);
