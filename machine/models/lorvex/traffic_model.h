// What tests may do to the rings of a 10 GbE port. Head and tail registers die with ModelForceBits.
#pragma once
#include "machine/machine.h"

// While held, the port fetches no transmit descriptor; afterwards it sends all that is waiting.
void LorvexModelHoldTransmit(MACHINE_DEVICE* device, bool held);
