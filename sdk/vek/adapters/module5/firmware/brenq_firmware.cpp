#include "module5/firmware/brenq_firmware.h"

#include <iterator>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_alt_ram_commands.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_HARDWARE_CODE;
constexpr size_t kVersionTextRoom = 64;
constexpr uint32_t kAltRamDwords = 2048;

VEK_STATUS FormatFirmwareVersion(brenq_hw* hw, char* text) {
    const uint32_t mode = brenq_read_register(hw, BRENQ_DEBUG_MODE);
    const char* suffix = GetBits(mode, BRENQ_DEBUG_MODE_DIRECT_ACCESS) != 0 ? "DBG" : "";
    uint16_t major = 0;
    uint16_t minor = 0;
    uint16_t api_major = 0;
    uint16_t api_minor = 0;
    if (brenq_aq_get_firmware_version(hw, nullptr, &major, &minor, &api_major, &api_minor) !=
        BRENQ_SUCCESS) {
        VekDebugPrint(kTrace, "Failed to fetch firmware version\n");
        return VEK_ADMINQ_COMMAND_FAILED;
    }
    FormatText(text, kVersionTextRoom, "FW:%d.%d API:%d.%d %s", major, minor, api_major, api_minor,
               suffix);
    return VEK_SUCCESS;
}

VEK_STATUS TraceAltRamRead(VEK_STATUS status, const char* function, uint32_t address) {
    if (status == VEK_ALT_RAM_READ_FAILED) {
        VekDebugPrint(kTrace, "%s: read failed at address: %x", function, address);
    }
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    text[0] = '\0';
    return _VekBrenqWithToolsAdminQ(
        handle, [&] { return FormatFirmwareVersion(_VekBrenqHw(handle), text); });
}

VEK_STATUS _VekBrenqGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    uint16_t word = 0;
    const bool works = (brenq->AdminQInitialized && brenq->AdminQRunning) ||
                       (VekIsDriverlessMode() && VekReadEeprom16(handle, 0, &word) == VEK_SUCCESS);
    *status = works ? 0 : 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqAddUdpTunnel(VEK_ADAPTER_HANDLE handle, uint16_t port, uint8_t type,
                                 uint8_t* index) {
    uint8_t added = 0;
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_CONFIGURATION_FAILED, [&] {
        return brenq_aq_add_udp_tunnel(_VekBrenqHw(handle), port, type, &added);
    });
    if (status != VEK_SUCCESS) return status;
    _VekBrenqInterface(handle)->HasUdpTunnel[added] = true;
    if (index != nullptr) *index = added;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqDelUdpTunnel(VEK_ADAPTER_HANDLE handle, uint8_t index) {
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_CONFIGURATION_FAILED, [&] {
        return brenq_aq_delete_udp_tunnel(_VekBrenqHw(handle), index);
    });
    if (status == VEK_SUCCESS) _VekBrenqInterface(handle)->HasUdpTunnel[index] = false;
    return status;
}

void _VekBrenqDeleteOwnUdpTunnels(VEK_ADAPTER_HANDLE handle) {
    const auto& tunnels = _VekBrenqInterface(handle)->HasUdpTunnel;
    for (size_t index = 0; index < std::size(tunnels); ++index) {
        if (tunnels[index]) (void)_VekBrenqDelUdpTunnel(handle, static_cast<uint8_t>(index));
    }
}

VEK_STATUS _VekBrenqReadAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_ALT_RAM_READ_FAILED, [&] {
        return brenq_aq_alt_ram_read(_VekBrenqHw(handle), address, BRENQ_ALT_RAM_NO_ADDRESS, value,
                                     nullptr);
    });
    return TraceAltRamRead(status, __func__, address);
}

VEK_STATUS _VekBrenqWriteAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value) {
    return _VekBrenqRunFirmwareCommand(handle, VEK_ALT_RAM_WRITE_FAILED, [&] {
        return brenq_aq_alt_ram_write(_VekBrenqHw(handle), address, value, BRENQ_ALT_RAM_NO_ADDRESS,
                                      0);
    });
}

VEK_STATUS _VekBrenqReadAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                               uint32_t* buffer) {
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_ALT_RAM_READ_FAILED, [&] {
        return brenq_aq_alt_ram_read_block(_VekBrenqHw(handle), address, count, buffer);
    });
    return TraceAltRamRead(status, __func__, address);
}

VEK_STATUS _VekBrenqWriteAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                                uint32_t* buffer) {
    return _VekBrenqRunFirmwareCommand(handle, VEK_ALT_RAM_WRITE_FAILED, [&] {
        return brenq_aq_alt_ram_write_block(_VekBrenqHw(handle), address, count, buffer);
    });
}

VEK_STATUS _VekBrenqGetAltRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    *size = kAltRamDwords;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated) {
    VekTraceEntry();
    return VEK_RESOURCE_UNAVAILABLE;
}
