// Stops an adapter's base network driver for the time of an exclusive use, and starts it again:
// by a private object identifier (OID) or, when the driver refuses that, by its WMI methods.
// An adapter of which no device opens counts as stopped and as started.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"
#include "winnt_wdm/library/adapter_os.h"

// Sets details->InUse, whatever the outcome.
VEK_STATUS _VekStopBaseDriver(VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details);
// Clears it on success.
VEK_STATUS _VekStartBaseDriver(VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details);

// False only when the system says that no driver is bound.
bool _VekMayHaveBaseDriver(const VEK_DEVICE_LOCATION& location);
// Without a driver these only keep InUse.
VEK_STATUS _VekStopBaseDriverIfLoaded(VEK_ADAPTER_HANDLE adapter);
bool _VekStartBaseDriverIfLoaded(VEK_ADAPTER_HANDLE adapter);

// Whether the base driver says that the link is up.
bool _VekGetNdisLinkState(VEK_ADAPTER_HANDLE adapter, const OsDeviceDetails* details);

// Opens the adapter by its GUID, else by `path`. `answer` may be null, and changes only when the
// driver has answered.
VEK_STATUS _VekIssueWindowsOid(VEK_ADAPTER_HANDLE adapter, const char* path, uint32_t oid,
                               uint32_t* answer);

// A third way to stop and start, which Windows does not have: VEK_NOT_IMPLEMENTED.
VEK_STATUS _VekBaseDriverStopStartStub(VEK_ADAPTER_HANDLE adapter, bool stop);
VEK_STATUS _VekBaseDriverStopStub(VEK_ADAPTER_HANDLE adapter);
VEK_STATUS _VekBaseDriverStartStub(VEK_ADAPTER_HANDLE adapter);
