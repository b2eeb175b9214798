// Lets a test break one feature of a 40 GbE function's data path, and leave all else working.
#pragma once
#include "machine/machine.h"

enum class BRENQ_MODEL_FEATURE {
    NONE,
    TAG_STRIPPING,        // the tag stays in the frame
    VLAN_FILTER,          // every VLAN passes
    ADDRESS_FILTERS,      // every destination passes
    PROMISCUOUS_UNICAST,  // the mode lets nothing more pass
    PROMISCUOUS_MULTICAST,
    IP_INSERTION,  // the checksum goes out as the host wrote it
    TRANSPORT_INSERTION,
    IP_CHECK,  // no checksum is found wrong
    TRANSPORT_CHECK,
    HASH,           // its highest bit is wrong
    PACKET_TYPE,    // TCP is not told from other IP
    REDIRECTION,    // the hash chooses no queue
    CLOUD_FILTERS,  // they steer nothing
};

// One at a time, until the next call; it outlasts every reset.
void BrenqModelBreakFeature(MACHINE_DEVICE* device, BRENQ_MODEL_FEATURE feature);
