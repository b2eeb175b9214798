// Lets a test break one offload of a 10 GbE port, or one thing that it says of received frames, and
// leave all else working.
#pragma once
#include "machine/machine.h"

enum class LORVEX_MODEL_OFFLOAD {
    NONE,
    COALESCING,        // every segment arrives on its own
    JOINED_PAYLOAD,    // the last byte of a joined frame is wrong
    FCOE_CRC,          // neither CRC nor end of frame is appended
    FCOE_CRC_VALUE,    // the CRC is wrong
    FCOE_REDIRECTION,  // every exchange arrives on queue 0
    RECEPTION,         // every frame is lost
    QUEUE_CHOICE,      // even and odd queues have changed places
    NFS_RECOGNITION,   // no frame is NFS
    NFS_DISTINCTION,   // every frame is
    IP_CHECK,          // no IPv4 header is looked at
    SCTP_RECOGNITION,  // SCTP is not told from other IP
    SCTP_CRC_ERRORS,   // every CRC is found right
    SCTP_CRC_VALUE,    // every CRC is found wrong
};

// One at a time, until the next call; it outlasts every reset.
void LorvexModelBreakOffload(MACHINE_DEVICE* device, LORVEX_MODEL_OFFLOAD offload);
