// The bridge of a chipset with a LAN.
#pragma once
#include "machine/machine.h"

// Family "lpc": the bridge of a chipset, with the block in which the BIOS describes the flash.
// vscc= is that description; block=0: the bridge points nowhere, block=2: to where nothing is.
extern const MACHINE_MODEL kDovraLpcBridgeModel;
