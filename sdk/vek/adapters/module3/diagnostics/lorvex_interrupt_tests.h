// The tests that a 10 GbE port's interrupt causes reach the host's memory as messages. They leave
// the MSI and MSI-X capabilities and the MSI-X table as they were.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// By MSI; passes on a function without it. Leaves the adapter stopped.
TULM_ADAPTER_OPERATION _TulmLorvexTestInterrupt;
// VEK_FEATURE_NOT_SUPPORTED without vectors. Leaves the adapter reset.
TULM_ADAPTER_OPERATION _TulmLorvexTestMsiXInterrupts;
