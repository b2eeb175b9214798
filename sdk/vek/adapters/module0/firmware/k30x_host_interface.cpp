#include "module0/firmware/k30x_host_interface.h"

#include <initializer_list>

#include "module0/hardware/common/dovra_manageability.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"

namespace {

// The header: command, length of the data, a reserved byte, checksum.
constexpr uint16_t kHeaderBytes = 4;
constexpr uint32_t kChecksumByte = 3;
constexpr uint32_t kBufferBytes = 256;

constexpr uint8_t COMMAND_NOTHING = 0x00;
constexpr uint8_t COMMAND_SELF_TEST = 0x2F;

constexpr uint32_t kPulseMs = 2;

bool HasFirmware(VEK_ADAPTER_HANDLE handle) { return _VekK30xHw(handle)->mac.asf_firmware_present; }

dovra_status Send(VEK_ADAPTER_HANDLE handle, uint8_t command) {
    uint32_t buffer[kBufferBytes / 4] = {};
    auto* bytes = reinterpret_cast<uint8_t*>(buffer);
    bytes[0] = command;
    bytes[kChecksumByte] = _VekK30xComputeHostInterfaceChecksum(bytes, kHeaderBytes);
    return dovra_host_interface_command(_VekK30xHw(handle), buffer, sizeof buffer);
}

}  // namespace

VEK_STATUS _VekK30xHostInterfaceCommand(VEK_ADAPTER_HANDLE handle, uint8_t command) {
    const bool done = HasFirmware(handle) && Send(handle, command) == DOVRA_SUCCESS;
    return done ? VEK_SUCCESS : VEK_HOST_INTERFACE_COMMAND_FAILURE;
}

VEK_STATUS _VekK30xHostInterfaceSelfTest(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekK30xHostInterfaceCommand(handle, COMMAND_NOTHING);
    if (status != VEK_SUCCESS) return status;
    return VEK_STATUS{static_cast<uint32_t>(Send(handle, COMMAND_SELF_TEST))};
}

void _VekK30xPulseManageabilityLoopback(VEK_ADAPTER_HANDLE handle) {
    if (!HasFirmware(handle)) return;
    for (const uint32_t value : {DOVRA_HICR_FIRMWARE_RESET_EN, DOVRA_HICR_FIRMWARE_RESET}) {
        _VekK30xWriteRegister(handle, DOVRA_HICR, value);
        VekDelayMilliseconds(kPulseMs);
    }
}

uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length) {
    uint8_t checksum = 0;
    for (uint16_t i = 0; i < length; ++i) checksum -= bytes[i];
    return checksum;
}
