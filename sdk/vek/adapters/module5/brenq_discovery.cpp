#include "module5/brenq_discovery.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_life_cycle.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_alt_ram_commands.h"
#include "module5/hardware/brenq_capabilities.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint16_t kFirstCapabilityBufferSize = 1536;

constexpr uint32_t kFlex10ModeWithAltRam = 1;
constexpr BIT_FIELD FLEX10_STATUS_ALT_RAM_OPEN = Bits(0, 0);

constexpr uint16_t kMaxSwitchElements = 31;

struct SWITCH_CONFIGURATION {
    brenq_switch_config_header Header;
    brenq_switch_element Elements[kMaxSwitchElements];
};
static_assert(sizeof(SWITCH_CONFIGURATION) == 512);

// Null for the version that this code was written for.
const char* ApiVersionNote(const brenq_adminq_info& aq) {
    if (aq.api_major > BRENQ_API_MAJOR) {
        return "The application for the device stopped because the NVM image is newer than "
               "expected.\nYou must install the most recent version of the network software.\n";
    }
    if (aq.api_major < BRENQ_API_MAJOR || aq.api_minor < BRENQ_API_MINOR) {
        return "The application for the device detected an older version of the NVM image than "
               "expected.\nPlease update the NVM image.\n";
    }
    if (aq.api_minor > BRENQ_API_MINOR) {
        return "The application for the device detected a newer version of the NVM image than "
               "expected.\nPlease install the most recent version of the network software.\n";
    }
    return nullptr;
}

void ReportApiVersion(const brenq_adminq_info& aq) {
    VekDebugPrintNoMask("Detected AQ API version: %d.%d, SW supported version: %d.%d.\n",
                        aq.api_major, aq.api_minor, BRENQ_API_MAJOR, BRENQ_API_MINOR);
    const char* note = ApiVersionNote(aq);
    if (note != nullptr) VekDebugPrintNoMask("%s", note);
}

// A tools queue in use may be free later; a blank or damaged NVM can be written without firmware.
bool CanGoOnWithoutAdminQ(VEK_ADAPTER_HANDLE handle, VEK_STATUS failure) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const bool for_nvm_only = handle->InitFlags == (VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH);
    return failure == VEK_TOOLS_ADMINQ_IN_USE || brenq->Hw.nvm.blank ||
           (for_nvm_only && brenq->DirectRegisterAccess);
}

// *length: the size of the buffer to ask with in, the size that the firmware needs out.
VEK_STATUS ListCapabilities(brenq_hw* hw, uint16_t list, uint16_t* length) {
    void* buffer = VekAllocateMemory(*length);
    if (buffer == nullptr) return VEK_ALLOCATION_FAILED;
    const brenq_status result = brenq_aq_list_capabilities(hw, buffer, *length, length, list);
    VekFreeMemory(buffer);
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}

bool MayHaveOpenAltRam(const brenq_hw& hw) {
    return hw.device_id == VEK_DEVICE_R862_K1 || hw.device_id == VEK_DEVICE_R862_K2;
}

bool IsAltRamOpen(const brenq_hw_capabilities& device) {
    return GetBits(device.flex10_status, FLEX10_STATUS_ALT_RAM_OPEN) != 0;
}

VEK_STATUS CloseAltRamIfReportedOpen(VEK_ADAPTER_HANDLE handle) {
    const brenq_hw* hw = _VekBrenqHw(handle);
    const brenq_hw_capabilities& device = hw->device_capabilities;
    const bool flex10 = (device.flex10_enabled || device.flex10_second_flag) &&
                        device.flex10_mode == kFlex10ModeWithAltRam;
    if (!MayHaveOpenAltRam(*hw) || !flex10 || !IsAltRamOpen(device)) return VEK_SUCCESS;

    const VEK_STATUS status = _VekBrenqCloseAltRamConfiguration(handle);
    if (status != VEK_SUCCESS) return status;
    if (_VekBrenqDiscoverCapabilities(handle, BRENQ_DEVICE_CAPABILITIES) != VEK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Device Capability discovery failed after closing Alt RAM config\n");
    }
    return IsAltRamOpen(device) ? VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                                                  "Closing AltRAM configuration failed.\n")
                                : VEK_SUCCESS;
}

// The firmware builds the switch only once the alternate RAM is complete.
VEK_STATUS DiscoverSwitch(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = CloseAltRamIfReportedOpen(handle);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqGetSwitchConfiguration(handle);
    if (status != VEK_SUCCESS && MayHaveOpenAltRam(*_VekBrenqHw(handle))) {
        status = _VekBrenqCloseAltRamConfiguration(handle);
        if (status != VEK_SUCCESS) return status;
        status = _VekBrenqGetSwitchConfiguration(handle);
    }
    return status == VEK_SUCCESS
               ? status
               : VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                                 "Switch configuration discovery failed\n");
}

VEK_STATUS SwitchCommandStatus(const brenq_hw& hw, brenq_status result) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "%s: get switch config failed %d aq_err=%x\n",
                  "_VekBrenqGetSwitchConfiguration", result, hw.aq.last_send_retval);
    return VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS SaveSwitchConfiguration(VEK_BRENQ_ADAPTER_INTERFACE* brenq,
                                   const SWITCH_CONFIGURATION& configuration) {
    VekFreeMemory(brenq->SwitchConfiguration);
    brenq->SwitchConfiguration = nullptr;
    if (configuration.Header.reported == 0) return VEK_SUCCESS;

    const uint32_t size =
        sizeof configuration.Header + configuration.Header.reported * sizeof(brenq_switch_element);
    void* copy = VekAllocateMemory(size);
    if (copy == nullptr) return VEK_ALLOCATION_FAILED;
    std::memcpy(copy, &configuration, size);
    brenq->SwitchConfiguration = static_cast<brenq_switch_config_header*>(copy);
    return VEK_SUCCESS;
}

VEK_STATUS RecordMainVsi(VEK_BRENQ_ADAPTER_INTERFACE* brenq, const brenq_switch_element& vsi) {
    brenq->MainVsiSeid = vsi.seid;
    brenq->MainVsi.seid = vsi.seid;
    const brenq_status result = brenq_aq_get_vsi_params(&brenq->Hw, &brenq->MainVsi);
    brenq->MainVsi.uplink_seid = vsi.uplink_seid;
    return SwitchCommandStatus(brenq->Hw, result);
}

// Virtual functions have VSIs too, which a program that is killed leaves behind. The port's is the
// one that its function names or that was found before, else the last. Null: there is none.
const brenq_switch_element* FindMainVsi(const VEK_BRENQ_ADAPTER_INTERFACE& brenq,
                                        std::span<const brenq_switch_element> elements) {
    const brenq_switch_element* main_vsi = nullptr;
    for (const brenq_switch_element& element : elements) {
        if (element.type != BRENQ_ELEMENT_VSI) continue;
        main_vsi = &element;
        if (element.seid == brenq.MainVsiSeid || element.seid == brenq.MainVsi.seid) break;
    }
    return main_vsi;
}

void RecordElement(VEK_BRENQ_ADAPTER_INTERFACE* brenq, const brenq_switch_element& element) {
    switch (element.type) {
        case BRENQ_ELEMENT_MAC:
            brenq->MacSeid = element.seid;
            break;
        case BRENQ_ELEMENT_PF:
            brenq->PfSeid = element.seid;
            brenq->MainVsiSeid = element.uplink_seid;
            VekDebugPrint(VEK_TRACE_INIT, "%%t pf_seid=%d main_vsi_seid=%d\n", brenq->PfSeid,
                          brenq->MainVsiSeid);
            break;
        case BRENQ_ELEMENT_VEB:
            brenq->VebSeid = element.seid;
            brenq->VebUplinkSeid = static_cast<uint16_t>(brenq->PfSeid);
            brenq->VebPresent = true;
            break;
    }
}

}  // namespace

VEK_STATUS _VekBrenqInitializeAdminQAndCapabilities(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_adminq_info& aq = brenq->Hw.aq;
    if ((handle->InitFlags & VEK_INIT_ACCEPT_NEWER_FIRMWARE) != 0) aq.accept_newer_api = true;
    const VEK_STATUS status = VekInitializeAdminQ(handle, aq.receive_entries);
    ReportApiVersion(aq);
    if (status != VEK_SUCCESS) return CanGoOnWithoutAdminQ(handle, status) ? VEK_SUCCESS : status;

    if (_VekBrenqDiscoverCapabilities(handle, BRENQ_DEVICE_CAPABILITIES) != VEK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Device Capability discovery failed\n");
    }
    if (_VekBrenqDiscoverCapabilities(handle, BRENQ_FUNCTION_CAPABILITIES) != VEK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "PF Capability discovery failed\n");
    }
    if (!brenq->AdminQInitialized || aq.tools_queue) return VEK_SUCCESS;
    return DiscoverSwitch(handle);
}

VEK_STATUS _VekBrenqDiscoverCapabilities(VEK_ADAPTER_HANDLE handle, BRENQ_CAPABILITY_KIND kind) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const uint16_t list = kind == BRENQ_DEVICE_CAPABILITIES ? BRENQ_AQ_LIST_DEVICE_CAPABILITIES
                                                            : BRENQ_AQ_LIST_FUNCTION_CAPABILITIES;
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        uint16_t length = kFirstCapabilityBufferSize;
        const VEK_STATUS status = ListCapabilities(hw, list, &length);
        if (status != VEK_ADMINQ_COMMAND_FAILED) return status;
        // A failure for another reason names no length; an empty list would pass for an answer.
        if (length == 0) length = kFirstCapabilityBufferSize;
        return ListCapabilities(hw, list, &length);
    });
}

VEK_STATUS _VekBrenqGetSwitchConfiguration(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    SWITCH_CONFIGURATION configuration{};
    uint16_t start_seid = 0;
    const brenq_status result =
        brenq_aq_get_switch_config(&brenq->Hw, &configuration, sizeof configuration, &start_seid);
    brenq->VebPresent = false;
    if (result != BRENQ_SUCCESS) return SwitchCommandStatus(brenq->Hw, result);

    brenq_switch_config_header& header = configuration.Header;
    VekDebugPrint(VEK_TRACE_INIT, "%s: header: %d reported %d total\n", __func__, header.reported,
                  header.total);
    header.reported = std::min(header.reported, kMaxSwitchElements);
    const VEK_STATUS saved = SaveSwitchConfiguration(brenq, configuration);
    const std::span elements(configuration.Elements, header.reported);
    for (const brenq_switch_element& element : elements) RecordElement(brenq, element);
    const brenq_switch_element* main_vsi = FindMainVsi(*brenq, elements);
    const VEK_STATUS recorded = main_vsi != nullptr ? RecordMainVsi(brenq, *main_vsi) : VEK_SUCCESS;
    return recorded != VEK_SUCCESS ? recorded : saved;
}

VEK_STATUS _VekBrenqCloseAltRamConfiguration(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s.\n", __func__);
    bool reset_needed = false;
    if (brenq_aq_alt_ram_finish_config(_VekBrenqHw(handle), 0, &reset_needed) != BRENQ_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Can't finish AltRAM configuration.\n");
    }
    if (reset_needed) (void)_VekBrenqPerformHardwareReset(handle, BRENQ_RESET_GLOBAL);
    return VEK_SUCCESS;
}
