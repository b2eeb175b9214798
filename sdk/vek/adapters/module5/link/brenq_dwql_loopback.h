// The two loopbacks of the Dwql PHY. While one is on, the firmware leaves the PHY alone.
// Enabling waits some seconds for the link and answers whether it came; the caller disables the
// loopback again when it did not.
#pragma once
#include "vek/records.h"
#include "vek/status.h"

// *failure (may be null) receives the access that failed, after which "false" says nothing.
bool _VekBrenqIsExternalLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle,
                                            VEK_STATUS* failure = nullptr);
bool _VekBrenqEnableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqDisableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle);

bool _VekBrenqIsPhyLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle, VEK_STATUS* failure = nullptr);
bool _VekBrenqEnablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqDisablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle);
