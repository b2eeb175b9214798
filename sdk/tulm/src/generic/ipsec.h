// Tests of the engine that protects and checks frames for IPsec. Each gives the adapter security
// associations of its own, which stay in its tables, sends 1500 packets that take them in turn, and
// ends at the first that fails. The enabled offloads are put back, also in the parameters.
#pragma once
#include "tulm/diagnostics.h"

// AH and ESP.
TULM_FEATURE_TEST _TulmGenericTestIpSec;
// AH only, in large packets that the hardware cuts into segments.
TULM_FEATURE_TEST _TulmGenericTestIpSecWithTso;
