// The tests of a 1 GbE adapter's NVM.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Checksum and signatures. On a chipset LAN with a good checksum it also changes a word of the
// network-boot configuration and puts it back.
TULM_ADAPTER_OPERATION _TulmK30xTestEeprom;

// Whether the BIOS has told the chipset how to erase its flash. What cannot be judged passes.
TULM_ADAPTER_OPERATION _TulmK30xValidateQxvFlashConfiguration;
// 0 when it is not programmed, -1 when it cannot be read.
int32_t _TulmK30xReadQxvVscc(TULM_ADAPTER_NODE* adapter);

// Commits another first word of the MAC address, then the old one. Leaves the adapter reset.
TULM_ADAPTER_OPERATION _TulmK461TestShadowRam;
