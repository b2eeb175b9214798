// The test of receive-side scaling: redirection table, queue, hash and type of each packet.
#pragma once
#include "tulm/diagnostics.h"

// The family's table must hold n modulo the number of queues in entry n. VEK_INVALID_PARAMETER for
// an adapter that does not tell its queues. Leaves receive resources to queue 0 only.
TULM_FEATURE_TEST _TulmGenericTestRssOffload;
