// The table of operations of a 10 GbE port.
#pragma once
#include "vek/flags.h"
#include "vek/records.h"

// Chooses by the adapter's MAC type, IDs and PCI function, and by the register path in `flags`.
// A slot that the controller does not get keeps what it held.
void _VekLorvexFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);
