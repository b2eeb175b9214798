// Fan, temperature and mailbox of a 10 GbE port. The first two give VEK_NOT_IMPLEMENTED on a board
// that cannot tell.
#pragma once
#include "tulm/diagnostics.h"

TULM_ADAPTER_OPERATION _TulmLorvexTestFanFailure;
// On the board with a fan, that is what it checks.
TULM_ADAPTER_OPERATION _TulmLorvexCheckOverheat;

// The port reads back its own word from the first mailbox; the last two arguments are not read.
VEK_STATUS _TulmLorvexTestIovMailbox(TULM_ADAPTER_NODE* adapter,
                                     TULM_ADAPTER_NODE* virtual_function, TULM_STOP_WORD* stop);
