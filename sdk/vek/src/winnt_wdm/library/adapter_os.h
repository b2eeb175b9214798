// The operating system's share in an open adapter: its context in the kernel driver, its device
// path, the in-use mark, interrupts and DMA memory. Handles are not validated here.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Owned by the adapter structure, from _VekInitializeAdapterOs to _VekReleaseAdapterOs.
struct OsDeviceDetails {
    char DevicePath[260];  // empty when none was found
    bool InUse;            // this process has marked the adapter and stopped its base driver
    uint64_t DriverContext;
};

// Comes before the family module's initialisation. `record` is a VEK_DEVICE or a PCI_DEVICE. For
// exclusive use it marks the adapter and stops its base driver. After a failure no mark of ours
// stands, but the details may exist: _VekReleaseAdapterOs frees them.
VEK_STATUS _VekInitializeAdapterOs(const VEK_DEVICE_LOCATION& location, const void* record,
                                   VEK_ADAPTER_HANDLE adapter, uint32_t flags);
VEK_STATUS _VekPostInitializeAdapterOs(VEK_ADAPTER_HANDLE adapter);

// Undoes the initialisation and always succeeds; a second call, or one with null, does nothing.
VEK_STATUS _VekReleaseAdapterOs(VEK_ADAPTER_HANDLE adapter);

// Creates the driver context and looks for the device path.
VEK_STATUS _VekGetOsDeviceDetails(const VEK_DEVICE_LOCATION& location, OsDeviceDetails* details);

// The path of the network interface, into 256 characters.
VEK_STATUS _VekGetOsDeviceSymbolicLink(const VEK_DEVICE_LOCATION& location, char* link);

// The name that the user sees. When *length is too small, it becomes the size needed.
VEK_STATUS _VekGetAdapterConnectionName(const VEK_DEVICE_LOCATION* location, char* name,
                                        uint32_t* length);

// Reads a value of at most `size` bytes of wide text and gives it as UTF-8 in 256 characters.
// VEK_INVALID_PARAMETER, with the text empty, when key or value cannot be read.
VEK_STATUS _VekReadLocalMachineRegistryString(const char* path, const char* name, char* text,
                                              uint32_t size);

// The mark is seen by all processes. False when the kernel driver refuses.
bool _VekMarkAdapterInUseOs(VEK_ADAPTER_HANDLE adapter, const VEK_DEVICE_LOCATION& location,
                            bool in_use);

VEK_STATUS _VekInitializeInterruptsOs(VEK_ADAPTER_HANDLE adapter);
VEK_STATUS _VekUninitializeInterruptsOs(VEK_ADAPTER_HANDLE adapter);
bool _VekHasInterruptOccurredOs(VEK_ADAPTER_HANDLE adapter);

void* _VekAllocateDmaMemoryOs(VEK_ADAPTER_HANDLE adapter, uint32_t size, uint32_t alignment,
                              uint64_t* physical_address);
void _VekFreeDmaMemoryOs(VEK_ADAPTER_HANDLE adapter, void* memory);

// Whether the NVM is reached through the base driver; never on Windows.
bool _VekIsDriverlessModeOs();
