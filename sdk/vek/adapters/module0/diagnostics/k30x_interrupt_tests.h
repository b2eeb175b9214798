// The interrupt tests of the 1 GbE family. They poll; no handler runs.
#pragma once
#include "tulm/diagnostics.h"

// Each cause in the cause register, then as an MSI message. Both leave the adapter stopped.
TULM_ADAPTER_OPERATION _TulmK30xTestInterrupt;
// Passes on an adapter without vectors.
TULM_ADAPTER_OPERATION _TulmK30xTestMsiXInterrupts;

// Whether the kernel driver sees the adapter's line. No slot holds it.
bool _TulmK30xTestInterruptPropagation(TULM_ADAPTER_NODE* adapter);
