// Lets a test break one offload of a 10 GbE port, and leave all else working.
#pragma once
#include "machine/machine.h"

enum class LORVEX_MODEL_OFFLOAD {
    NONE,
    COALESCING,       // every segment arrives on its own
    JOINED_PAYLOAD,   // the last byte of a joined frame is wrong
    FCOE_CRC,         // neither CRC nor end of frame is appended
    FCOE_CRC_VALUE,   // the CRC is wrong
    FCOE_REDIRECTION  // every exchange arrives on queue 0
};

// One at a time, until the next call; it outlasts every reset.
void LorvexModelBreakOffload(MACHINE_DEVICE* device, LORVEX_MODEL_OFFLOAD offload);
