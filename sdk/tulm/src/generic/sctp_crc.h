// Tests of the SCTP CRC offload. The family's CheckSctpCrcOffload judges each packet.
#pragma once
#include "tulm/diagnostics.h"

TULM_FEATURE_TEST _TulmGenericTestSctpTxCrcOffload;
TULM_FEATURE_TEST _TulmGenericTestSctpRxCrcOffload;
