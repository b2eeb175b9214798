// The 100 Mb adapter of the simulated computer, and what tests may change in it and see of it.
//
// Settings in machine.txt, beside those of every family (defaults: device=0x5000 revision=8):
//   words=N          of the EEPROM: 64 or 256 (default: 256 from device 0x5140 on, else 64)
//   flashid=0xMMDD   the flash part's maker and device (default 0xBFD5); its size is 128 KB
//   phy=ID           the PHY's identifier (default: one that the library does not know)
//   subvendor=0x0E11 subsystem=0xB0E1   the fiber board
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "machine/kit/inspect.h"
#include "machine/machine.h"
#include "machine/parts/eeprom.h"
#include "machine/parts/mdio_phy.h"

extern const MACHINE_MODEL kK20xModel;

// What command blocks have told the controller since its last software reset.
struct K20X_MODEL_SET_UP {
    std::array<uint8_t, 6> Address = {};
    std::array<uint8_t, 32> Configuration = {};
};
const K20X_MODEL_SET_UP& K20xModelSetUp(MACHINE_DEVICE* device);
// From the n-th unit command on (0: none) the command register stays busy until the next call,
// which runs that command unless a reset has come since. True: one was stuck.
bool K20xModelStickAtCommand(MACHINE_DEVICE* device, uint32_t n);

// What the self test, which revisions below 8 lack, will answer.
struct K20X_MODEL_SELF_TEST {
    uint32_t RomSignature = 1;
    uint32_t FailuresLeft = 0;
};
K20X_MODEL_SELF_TEST& K20xModelSelfTest(MACHINE_DEVICE* device);

MACHINE_MDIO_PHY& K20xModelPhy(MACHINE_DEVICE* device);
// What the cable tester of a yal PHY reads, one after the other, on the first (0) or the second
// pair; the last reading stays. Bits 8:0 are the distance, bit 9 is open and bit 10 short.
std::vector<uint16_t>& K20xModelCableReadings(MACHINE_DEVICE* device, uint32_t pair);
void K20xModelPlugCable(MACHINE_DEVICE* device, bool plugged);  // at first it is

MACHINE_EEPROM& K20xModelEeprom(MACHINE_DEVICE* device);
// Changes a word at once, and the checksum with it.
void K20xModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value);
// The n-th EEPROM write from now (0: none) takes 10 s. True: one has since the last call.
bool K20xModelSlowDownWrite(MACHINE_DEVICE* device, uint32_t n);
std::span<uint8_t> K20xModelFlash(MACHINE_DEVICE* device);
