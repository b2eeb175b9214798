// Defects of the MSI and MSI-X messages of any model that is built from the kit. They outlast
// every reset.
#pragma once
#include <cstdint>

#include "machine/machine.h"

struct MODEL_MESSAGE_DEFECTS {
    uint32_t LostFrom = 0;     // the n-th message from now on and all later ones; 0: none
    uint32_t FlippedBits = 0;  // of every message's data
    bool IgnoresMasks = false;
};

void ModelSetMessageDefects(MACHINE_DEVICE* device, const MODEL_MESSAGE_DEFECTS& defects);
// Messages that have reached the host's memory.
uint32_t ModelMessagesDelivered(MACHINE_DEVICE* device);
