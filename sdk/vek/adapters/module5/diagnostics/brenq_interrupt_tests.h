// The interrupt tests of the 40 GbE family. Both reset the adapter, and leave its MSI and MSI-X
// configuration as they found it.
#pragma once
#include "tulm/diagnostics.h"

// Fires the first vector in MSI mode and judges by the registers. Leaves the adapter stopped.
TULM_ADAPTER_OPERATION _TulmBrenqTestAdapterInterrupt;
// Only traces what it sees, and answers VEK_FEATURE_NOT_SUPPORTED.
TULM_ADAPTER_OPERATION _TulmBrenqTestAdapterMsiXInterrupts;
