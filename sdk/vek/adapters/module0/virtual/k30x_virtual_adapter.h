// The life of a 1 GbE virtual function that is opened as an adapter of its own. It keeps a second
// adapter open on its port, so the caller's handle of that port may be released before it.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// A failure leaves either nothing, or a filled table whose ReleaseAdapter gives back what there is.
VEK_STATUS _VekK30xVirtInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                         VEK_ADAPTER_HANDLE* handle, uint32_t init_flags);

// ---- The caller has validated the handle

void _VekK30xFillVirtFunctionTable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xVirtReleaseAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xVirtStartAdapter(VEK_ADAPTER_HANDLE handle);  // leaves both units off
VEK_STATUS _VekK30xVirtStopAdapter(VEK_ADAPTER_HANDLE handle);   // takes 500 ms
VEK_STATUS _VekK30xVirtResetAdapter(VEK_ADAPTER_HANDLE handle);
// Always true, also when no driver of the port answers.
bool _VekK30xVirtInitHardware(VEK_ADAPTER_HANDLE handle);
