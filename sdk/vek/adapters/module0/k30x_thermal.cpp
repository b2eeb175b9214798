/*
 * Turns the thermal status register and the sensors' alarm-enable bits into a yes-or-no answer or
 * a state code, and copies out the sensor data that the hardware code gathers. The two register
 * checks run under the hardware semaphore and write their output only once it is held. The data
 * copy takes no semaphore here.
 */
#include "module0/k30x_thermal.h"

#include <cstring>

#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"

namespace {

constexpr uint32_t THERMAL_STATUS = 0x8110;
constexpr uint32_t THERMAL_STATUS_ALARMS = 0x2020'2000;
constexpr uint32_t THERMAL_STATUS_LINK_THROTTLED = 0x2;
constexpr uint32_t THERMAL_STATUS_POWERED_DOWN = 0x1;

constexpr uint32_t SENSOR_ALARM_ENABLE = 0x0100'0000;
// Each sensor has its own configuration register but shares the status; the three alarm bits
// together make up THERMAL_STATUS_ALARMS.
constexpr struct {
    uint32_t Configuration;
    uint32_t Alarm;  // in the status
} kSensors[] = {{0x8104, 0x2000'0000}, {0x8108, 0x0020'0000}, {0x810C, 0x0000'2000}};

// The action's return value is dropped, so it has to answer through its captures. On either early
// return it has not run.
template <typename Action>
VEK_STATUS UnderSemaphore(VEK_ADAPTER_HANDLE handle, Action action) {
    if (handle->PrivateData == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    dovra_hw* hw = _VekK30xHw(handle);
    if (dovra_get_hw_semaphore_generic(hw) != DOVRA_SUCCESS) return VEK_RESOURCE_UNAVAILABLE;
    action();
    dovra_put_hw_semaphore_generic(hw);
    return VEK_SUCCESS;
}

// Powered down outranks throttled, and both outrank alarms: a status of 3 gives
// K475_THERMAL_POWERED_DOWN. An alarm counts only if its own sensor enables it, so 0x2000'0000
// with only 0x8108 enabled is still normal.
uint32_t ReadState(VEK_ADAPTER_HANDLE handle) {
    const uint32_t status = _VekReadMacRegister32Value(handle, THERMAL_STATUS);
    if (status & THERMAL_STATUS_POWERED_DOWN) return K475_THERMAL_POWERED_DOWN;
    if (status & THERMAL_STATUS_LINK_THROTTLED) return K475_THERMAL_LINK_THROTTLED;
    uint32_t enabled = 0;
    for (const auto& sensor : kSensors) {
        if (_VekReadMacRegister32Value(handle, sensor.Configuration) & SENSOR_ALARM_ENABLE) {
            enabled |= sensor.Alarm;
        }
    }
    return status & enabled ? K475_THERMAL_ALARM : K475_THERMAL_NORMAL;
}

}  // namespace

VEK_STATUS _VekK475CheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated) {
    return UnderSemaphore(handle, [&] {
        *overheated =
            (_VekReadMacRegister32Value(handle, THERMAL_STATUS) & THERMAL_STATUS_ALARMS) != 0;
    });
}

VEK_STATUS _VekK475GetThermalState(VEK_ADAPTER_HANDLE handle, uint32_t* state) {
    if (state == nullptr) return VEK_INVALID_PARAMETER;
    // Settled before the semaphore is asked for, so such a port gets its answer even while the
    // semaphore is taken.
    if (VekGetMediaType(handle) != VEK_MEDIA_COPPER) {
        *state = K475_THERMAL_NOT_COPPER;
        return VEK_SUCCESS;
    }
    return UnderSemaphore(handle, [&] { *state = ReadState(handle); });
}

VEK_STATUS _VekK475ReadThermalData(VEK_ADAPTER_HANDLE handle, void* record) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering _VekK475ReadThermalData");
    dovra_hw* hw = _VekK30xHw(handle);
    if (dovra_get_thermal_sensor_data(hw) != DOVRA_SUCCESS || record == nullptr) {
        return VEK_NOT_IMPLEMENTED;
    }
    // The record must have room for the whole sensor array.
    memcpy(record, hw->mac.thermal_sensors, sizeof hw->mac.thermal_sensors);
    return VEK_SUCCESS;
}
