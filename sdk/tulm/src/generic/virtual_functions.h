// The test of virtual functions: two of them, switched on for the test and off again behind it.
#pragma once
#include "tulm/diagnostics.h"

// Each sends frames to itself, the port a message to the first, and the first a frame to the
// second. The port stays in its default loopback, and running.
TULM_HARDWARE_TEST _TulmGenericTestIov;

VEK_STATUS _TulmTestIovMailbox(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* virtual_function,
                               TULM_STOP_WORD* stop);

// Through the adapter's own switch. Leaves both functions stopped.
VEK_STATUS _TulmTestIovTwoVfTxRx(TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* receiver,
                                 TULM_STOP_WORD* stop);
