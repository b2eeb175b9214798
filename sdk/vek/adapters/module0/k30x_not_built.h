// Routines of the 1 GbE module that are called but not written yet. Each one that gets written
// leaves this file and k30x_not_built.cpp, and its callers include its own header.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- PHY scripts, power, security, time and firmware

VEK_STATUS _VekK30xSetMphyGbeMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle);
bool _VekK461SetPhyLoopback(VEK_ADAPTER_HANDLE handle, uint16_t speed);
void _VekK30xSetupExternalLoopbackPhyType3(VEK_ADAPTER_HANDLE handle);
void _VekK30xSetupExternalLoopbackPhyType4(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetDefaultLinkSecConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);
VEK_STATUS _VekK30xSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);
VEK_STATUS _VekK30xSetupTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);
uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length);
