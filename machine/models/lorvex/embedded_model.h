// What tests may do to the parts that only the V345X and V345A have. Their board constants are
// changed with ModelForceBits.
#pragma once
#include <cstdint>

#include "machine/machine.h"

// ---- The internal PHYs, by sideband address: 0x4000 up for port 0, 0x8000 up for port 1

uint32_t LorvexModelSideband(MACHINE_DEVICE* device, uint32_t address, uint32_t target = 0);
void LorvexModelSetSideband(MACHINE_DEVICE* device, uint32_t address, uint32_t value,
                            uint32_t target = 0);
// How often this port's has taken its settings over.
uint32_t LorvexModelInternalPhyRestarts(MACHINE_DEVICE* device);
// The n-th access from now on ends with error code 0x5A, or is refused by the firmware. With 0
// none, and the answer is whether the failure came to pass.
bool LorvexModelFailSidebandAccess(MACHINE_DEVICE* device, uint32_t n);

// ---- The PHY token of the V345A

bool LorvexModelHoldsToken(MACHINE_DEVICE* device);
void LorvexModelKeepToken(MACHINE_DEVICE* device, uint32_t requests);  // so many find it busy

// ---- The CS4227 of the V345X's SFP+ board; its registers are those of LorvexModelI2cBus

struct LORVEX_MODEL_CS4227 {
    uint64_t BootMs = 600;  // from the rise of its reset line
    bool EepromLoads = true;
    uint32_t Resets = 0;  // so far
};
LORVEX_MODEL_CS4227& LorvexModelCs4227(MACHINE_DEVICE* device);
