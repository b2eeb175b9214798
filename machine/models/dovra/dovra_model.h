// The model of the 1 GbE controllers, and what tests may do to its EEPROM, fiber and semaphore.
// README.md has the settings; machine/kit/inspect.h reaches the registers.
#pragma once
#include <cstdint>

#include "machine/kit/inspect.h"
#include "machine/machine.h"

extern const MACHINE_MODEL kDovraModel;

// ---- Serial EEPROM

// With nvm=flash these are the committed words; one that is set is in the shadow RAM too.
uint32_t DovraModelEepromWords(MACHINE_DEVICE* device);
uint16_t DovraModelEepromWord(MACHINE_DEVICE* device, uint32_t word);
void DovraModelSetEepromWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// Makes the n-th step from now on fail. The steps: the grant, which never comes; with SPI then the
// part, which stays busy; a Microwire write, an access through a word register, a commit and the
// firmware's patch, which never end. With 0 all is well again, and the answer is whether the
// failure came to pass.
bool DovraModelFailEepromStep(MACHINE_DEVICE* device, uint32_t n);

// ---- Fiber and SerDes

enum class DOVRA_MODEL_PARTNER {
    NEGOTIATING,  // at first
    FORCED,       // in sync, but sends no /C/
    GARBLED,      // the same, with invalid symbols
    OUT_OF_SYNC,  // a signal and no more
    DARK,
};
void DovraModelSetPartner(MACHINE_DEVICE* device, DOVRA_MODEL_PARTNER partner);

// ---- Software semaphore

void DovraModelStickSemaphore(MACHINE_DEVICE* device, bool stuck);          // bit 0 stays set
void DovraModelFirmwareHoldsSemaphore(MACHINE_DEVICE* device, bool holds);  // bit 1 stays clear
