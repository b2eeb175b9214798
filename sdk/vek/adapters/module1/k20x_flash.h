// Finding and mapping the parallel flash of a 100 Mb adapter; the core's routines then work on it.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillFlashSlots(VEK_ADAPTER_FUNCTION_TABLE* table);

// Stores the flash's address. A mini-PCI board shows it only with its expansion ROM switched on.
VEK_STATUS _VekK20xDetectFlash(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device);
// An unknown part is no failure: it gets the ID 0 and no window.
VEK_STATUS _VekK20xMapAndIdFlash(VEK_ADAPTER_HANDLE handle);
void _VekK20xReleaseFlash(VEK_ADAPTER_HANDLE handle);  // undoes both
