// A virtual function as an adapter of its own. It opens its port a second time and reaches its
// registers through that handle, so the port's other handles may be released before it.
#pragma once
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

// Leaves the adapter stopped, and nothing behind after a failure.
VEK_STATUS _VekLorvexVirtInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                           VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
VEK_STATUS _VekLorvexVirtReleaseAdapter(VEK_ADAPTER_HANDLE handle);
void _VekLorvexVirtFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);
