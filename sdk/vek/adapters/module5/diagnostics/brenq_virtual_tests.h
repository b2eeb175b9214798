// The tests of the virtual functions (VF) of a 40 GbE port. They leave no VF behind.
#pragma once
#include "tulm/diagnostics.h"

// A message from VF 0 to the port and one back. It cannot pass with the module's own mailbox
// operations, of which the VF's send does nothing.
TULM_ADAPTER_OPERATION _TulmBrenqTestIovMailbox;
TULM_HARDWARE_TEST _TulmBrenqTestIov;

// Eight packets from the transmit queue of VF 1 to the receive queue of VF 2; the caller has given
// both their rings. The port stays in MAC loopback. No slot holds it.
TULM_HARDWARE_TEST _TulmBrenqTestVfToVfCommunication;
