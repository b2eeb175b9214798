// The two loopbacks of the Dwql PHY. While one is on, the firmware leaves the PHY alone.
// Enabling waits some seconds for the link and answers whether it came; the caller disables the
// loopback again when it did not.
#pragma once
#include "vek/records.h"

bool _VekBrenqIsExternalLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqEnableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqDisableExternalLoopbackDwql(VEK_ADAPTER_HANDLE handle);

bool _VekBrenqIsPhyLoopbackDwqlEnabled(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqEnablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle);
bool _VekBrenqDisablePhyLoopbackDwql(VEK_ADAPTER_HANDLE handle);
