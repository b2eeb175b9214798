// What tests may do to the controllers K365 to K462. Their module and the thermal sensor are
// in DovraModelModule, their partner in DovraModelSetPartner; DovraModelFailEepromStep also counts
// each write of the shadow RAM and each update of the flash, which then never ends.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"
#include "machine/parts/i2c_bus.h"

constexpr uint8_t DOVRA_MODEL_THERMAL_SENSOR = 0xF8;  // on the first port of the K475

MACHINE_I2C_BUS& DovraModelI2cBus(MACHINE_DEVICE* device);

// ---- K461 and K462

std::span<uint8_t> DovraModelServerFlash(MACHINE_DEVICE* device);  // begins with two 4 KB banks
uint16_t DovraModelShadowWord(MACHINE_DEVICE* device, uint32_t word);
void DovraModelSetShadowWord(MACHINE_DEVICE* device, uint32_t word,
                             uint16_t value);  // and its bank
// Stores the dword as it is, also where a real part's bits could not fall again.
void DovraModelSetOneTimeDword(MACHINE_DEVICE* device, uint32_t index, uint32_t value);
// The PHY's PLL is unconfigured until so many load requests with its bit have been carried out.
void DovraModelStopPll(MACHINE_DEVICE* device, uint32_t loads);
