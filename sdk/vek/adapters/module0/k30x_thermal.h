// The temperature of a K475 or K476. The caller has validated the handle.
// VEK_RESOURCE_UNAVAILABLE, with the output untouched: the hardware semaphore was not granted.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K475_THERMAL_NORMAL = 0;
constexpr uint32_t K475_THERMAL_LINK_THROTTLED = 1;
constexpr uint32_t K475_THERMAL_POWERED_DOWN = 2;
constexpr uint32_t K475_THERMAL_ALARM = 3;
constexpr uint32_t K475_THERMAL_NOT_COPPER = 4;

// Any alarm counts, enabled or not.
VEK_STATUS _VekK475CheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);
VEK_STATUS _VekK475GetThermalState(VEK_ADAPTER_HANDLE handle, uint32_t* state);
// Three dovra_thermal_sensor records. VEK_NOT_IMPLEMENTED but on the first port of a K475.
VEK_STATUS _VekK475ReadThermalData(VEK_ADAPTER_HANDLE handle, void* record);
