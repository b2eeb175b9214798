// What tests may do to the IPsec engine of the K366.
#pragma once
#include "machine/machine.h"
#include "machine/parts/ipsec.h"

// What goes wrong with a frame that the port protects.
MACHINE_IPSEC_FAULT& DovraModelIpSecFault(MACHINE_DEVICE* device);
