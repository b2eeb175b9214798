// The first 10 GbE adapter of the simulated computer, and what tests may change in it and see of
// it.
//
// Settings in machine.txt, beside those of every family (default: device=0x6000):
//   flashid=0xMMDD   the flash part's maker and device (default 0xBFD5); its size is 128 KB
//   optics=TEXT      the five characters of the optics' vendor (default TAVRO)
#pragma once
#include <cstdint>
#include <span>

#include "machine/kit/inspect.h"
#include "machine/machine.h"
#include "machine/parts/eeprom.h"
#include "machine/parts/mdio_phy.h"

extern const MACHINE_MODEL kV12xModel;

MACHINE_EEPROM& V12xModelEeprom(MACHINE_DEVICE* device);
// Changes a word at once, and the checksum with it.
void V12xModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// The n-th EEPROM write from now on takes a second; 0: none. True: the one before did.
bool V12xModelStallEepromWrite(MACHINE_DEVICE* device, uint32_t n);
std::span<uint8_t> V12xModelFlash(MACHINE_DEVICE* device);

MACHINE_MDIO_PHY& V12xModelOptics(MACHINE_DEVICE* device);
void V12xModelPlugCable(MACHINE_DEVICE* device, bool plugged);  // at first it is
// In dwords: the receive area, then the transmit area.
std::span<uint32_t> V12xModelPacketBuffer(MACHINE_DEVICE* device);
