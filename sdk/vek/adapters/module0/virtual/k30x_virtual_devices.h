// The virtual functions of a K366 as its port sees them: switching them on, and the locations and
// device records by which they are opened.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_VIRTUAL_WINDOW_SIZE = 0x4000;  // of the registers, and of the vector table
constexpr uint32_t K30X_LAST_VIRTUAL_INDEX = 14;

// ---- The caller has validated the port's handle

// As many as the controller has and its flash window has room for.
uint32_t _VekK30xGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle);
// On, they get the addresses of the flash window, and each a receive address and a pool;
// VEK_RESOURCE_UNAVAILABLE without that window. A port without the capability stays as it is.
VEK_STATUS _VekK30xEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count, uint8_t enable);
// *count is the room, and becomes the number that are on. VEK_NOT_ENOUGH_SPACE, with no location
// stored, when `locations` is null or too short.
VEK_STATUS _VekK30xGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                        uint32_t* count);

// ---- Locations

bool _VekK30xIsVirtualDevice(const VEK_DEVICE_LOCATION* location);
// Above K30X_LAST_VIRTUAL_INDEX where no virtual function can be.
uint32_t _VekK30xVirtualIndexOf(const VEK_DEVICE_LOCATION& location);
VEK_STATUS _VekK30xGetVirtualDeviceInformation(VEK_DEVICE_LOCATION location, VEK_DEVICE* device);

// Whether the device is a K366 or a later one.
bool _VekK30xIsVirtualizationMacType(const VEK_DEVICE_IDS* ids);
