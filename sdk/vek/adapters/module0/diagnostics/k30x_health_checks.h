// The tests of a 1 GbE adapter's power saving and thermal alarms, and of its mailbox.
#pragma once
#include "tulm/diagnostics.h"

// These two know the qnl PHY only. A PHY that does not power down is left with the request.
TULM_ADAPTER_OPERATION _TulmK30xTestPhyPowerDown;
// The cable is pulled between the call that prepares and the one that judges.
VEK_STATUS _TulmK30xTestLinkDisconnect(TULM_ADAPTER_NODE* adapter, bool prepare);

TULM_ADAPTER_OPERATION _TulmK30xTestOverheatingAlarms;  // leaves its thresholds programmed
TULM_ADAPTER_OPERATION _TulmK461TestDmac;               // leaves DMA coalescing on

VEK_STATUS _TulmK30xTestIovMailbox(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* virtual_function,
                                   TULM_STOP_WORD* stop);
