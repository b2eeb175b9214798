// The base driver's management methods that stop and start an adapter.
// Every call initialises COM for itself, and fails on a thread that has it initialised the same
// way.
#pragma once
#include "vek/records.h"
#include "vek/status.h"

struct IWbemLocator;
struct IWbemServices;

struct VEK_WMI_CONNECTION {
    IWbemLocator* Locator;
    IWbemServices* Services;
    bool InitializedCom;
};

// The record starts as zeros, and is so again after VEK_INITIALIZATION_FAILED or the disconnect.
VEK_STATUS _VekWmiConnectNamespace(VEK_WMI_CONNECTION* connection);
void _VekWmiDisconnectNamespace(VEK_WMI_CONNECTION* connection);

// VEK_IOCTL_FAILED when the method could not be called, or failed.
VEK_STATUS _VekWmiStopStartDriver(VEK_ADAPTER_HANDLE adapter, bool stop);
VEK_STATUS _VekWmiStopDriver(VEK_ADAPTER_HANDLE adapter);
VEK_STATUS _VekWmiStartDriver(VEK_ADAPTER_HANDLE adapter);
