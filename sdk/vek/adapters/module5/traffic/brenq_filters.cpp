/*
 * Decides which frames the main VSI takes in, through admin queue commands: address and VLAN
 * filters, three promiscuous modes, and the VSI's VLAN properties. Enabling VLAN filtering saves
 * the VSI's properties, writes its own and then adds the filters; disabling removes the filters
 * and puts the saved values back. The adapter record holds what links the calls: the enabled flag,
 * the last mode and first VLAN, and the saved properties. The properties are saved only while
 * filtering is off, since a later read would find those of the filtering itself.
 */
#include "module5/traffic/brenq_filters.h"

#include <cstring>

#include "adapter.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/traffic/brenq_main_vsi.h"
#include "module5/traffic/brenq_queues.h"

namespace {

constexpr VEK_DEBUG_MASK kTraceTraffic = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

constexpr uint32_t kFirmwareThatTellsAddress = 0x4'0001;  // on the tools queue; major << 16 | minor
constexpr uint32_t kLanAddress = 0;

// With a first VLAN of 1 the range ends at 127, just below kVlanLimit.
constexpr uint16_t kVlanRangeSize = 127;
constexpr uint32_t kVlanLimit = 128;

// The sections that every VLAN update names. The security section is added only where the two
// security bits are written as well.
constexpr uint16_t kVlanSections = BRENQ_VSI_SECTION_SWITCH | BRENQ_VSI_SECTION_VLAN;
constexpr uint8_t kWithoutPortVlan = 0x03;
constexpr uint8_t kWithPortVlan = 0x1F;
constexpr BIT_FIELD SECURITY_CHECK_VLAN_AND_ADDRESS = Bits(2, 1);

// Room for the larger of the two modes; only the first Count elements go to the firmware.
// VlanFilters does not check the count, so it must not exceed kVlanRangeSize.
struct VLAN_FILTERS {
    brenq_mac_vlan_element Elements[kVlanRangeSize];
    uint16_t Count;
};

bool MustReadAddressFromNvm(const brenq_hw& hw) {
    // Version 4.0 gives 0x40000 and falls below the limit, 4.1 gives 0x40001 and passes. The
    // version matters only on the tools queue.
    const uint32_t firmware = uint32_t{hw.aq.firmware_major} << 16 | hw.aq.firmware_minor;
    return hw.nvm.blank || (hw.aq.tools_queue && firmware < kFirmwareThatTellsAddress) ||
           VekIsDriverlessMode();
}

VEK_STATUS PromiscuousFailure(const char* kind) {
    return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, kTraceTraffic,
                           "_VekBrenqSetPromiscueousMode: Failed to set/remove %s filters", kind);
}

// Each command sets or clears its mode, so modes of 0 switch all three off. The first refusal ends
// the sequence and leaves the earlier modes as they were just set: with 7 and a refused unicast
// command, broadcast stays on and multicast keeps its former state.
VEK_STATUS SetPromiscuousModes(brenq_hw* hw, uint16_t seid, uint32_t modes) {
    const bool broadcast = (modes & BRENQ_PROMISCUOUS_BROADCAST) != 0;
    if (brenq_aq_set_vsi_broadcast(hw, seid, broadcast) != BRENQ_SUCCESS) {
        return PromiscuousFailure("broadcast");
    }
    const bool unicast = (modes & BRENQ_PROMISCUOUS_UNICAST) != 0;
    if (brenq_aq_set_vsi_unicast_promiscuous(hw, seid, unicast, nullptr, false) != BRENQ_SUCCESS) {
        return PromiscuousFailure("unicast");
    }
    const bool multicast = (modes & BRENQ_PROMISCUOUS_MULTICAST) != 0;
    const brenq_status result = brenq_aq_set_vsi_multicast_promiscuous(hw, seid, multicast);
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}

// One exact pair of address and VLAN per element: a first VLAN of 350 and a count of 127 give 350
// to 476. The order is fixed, so the same arguments build the same list again for the removal.
VLAN_FILTERS VlanFilters(const uint8_t* address, uint16_t first_vlan, uint16_t count) {
    VLAN_FILTERS filters = {{}, count};
    for (uint16_t i = 0; i < count; ++i) {
        filters.Elements[i] = _VekBrenqAddressFilter(address, first_vlan + i, BRENQ_MAC_VLAN_MATCH);
    }
    return filters;
}

VEK_STATUS UpdateVlanProperties(VEK_ADAPTER_HANDLE handle, uint16_t sections) {
    const brenq_status result = _VekBrenqUpdateMainVsi(handle, sections);
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_ERROR | VEK_TRACE_START,
                  "%s: Error - failed to setup VSI loopback (SC %d)\n",
                  "_VekBrenqSetupVlanFilteringEx", result);
    return VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS SaveVlanProperties(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    // The read names its VSI only through this record, so the seid has to be there first.
    brenq->MainVsi.seid = brenq->MainVsiSeid;
    if (_VekBrenqReadMainVsi(handle) != BRENQ_SUCCESS) return VEK_ADMINQ_COMMAND_FAILED;
    // The whole record is kept, though RestoreVlanProperties takes only the port VLAN and two
    // security bits from it.
    brenq->MainVsiBeforeFiltering = brenq->MainVsi.properties;
    return VEK_SUCCESS;
}

// The firmware would keep those of the filtering, also for the next program: the port would go on
// stripping tags.
VEK_STATUS RestoreVlanProperties(VEK_ADAPTER_HANDLE handle) {
    // Reading afresh keeps whatever else has changed in these sections since the save; only the
    // fields below go back to their old values.
    if (_VekBrenqReadMainVsi(handle) != BRENQ_SUCCESS) return VEK_ADMINQ_COMMAND_FAILED;
    const brenq_vsi_properties& before = _VekBrenqInterface(handle)->MainVsiBeforeFiltering;
    brenq_vsi_properties& properties = _VekBrenqMainVsiProperties(handle);
    properties.port_vlan_flags = before.port_vlan_flags;
    properties.port_vlan_id = before.port_vlan_id;
    properties.security_flags =
        PutBits(properties.security_flags, SECURITY_CHECK_VLAN_AND_ADDRESS,
                GetBits(before.security_flags, SECURITY_CHECK_VLAN_AND_ADDRESS));
    // The security section goes along in both modes, because the range mode has changed bits in
    // it.
    return UpdateVlanProperties(handle, kVlanSections | BRENQ_VSI_SECTION_SECURITY);
}

// When for_good is false, StartVlanFiltering follows and writes the properties anew, so they are
// not restored in between. The filters must name the same VLANs as those added before.
VEK_STATUS StopVlanFiltering(VEK_ADAPTER_HANDLE handle, VLAN_FILTERS* filters, bool for_good) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const brenq_status removed = brenq_aq_remove_mac_vlan_filters(
        &brenq->Hw, brenq->MainVsiSeid, filters->Elements, filters->Count);
    // The properties go back even if the firmware refused to remove the filters; that refusal is
    // reported at the end.
    const VEK_STATUS status = for_good ? RestoreVlanProperties(handle) : VEK_SUCCESS;
    // Filtering still counts as enabled here, so the next call to disable it tries the restoring
    // again.
    if (status != VEK_SUCCESS) return status;
    brenq->VlanFilteringEnabled = false;
    if (removed == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(kTraceTraffic, "Unable to disable VLAN tagging\n");
    return VEK_ADMINQ_COMMAND_FAILED;
}

// Works on the properties held in MainVsi, which SaveVlanProperties has read when filtering was
// off. The port mode takes its VLAN from the first and only filter.
VEK_STATUS StartVlanFiltering(VEK_ADAPTER_HANDLE handle, VLAN_FILTERS* filters, bool port_vlan) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_vsi_properties& properties = brenq->MainVsi.properties;
    if (port_vlan) {
        properties.port_vlan_flags = kWithPortVlan;
        properties.port_vlan_id = filters->Elements[0].vlan_id;
    } else {
        properties.port_vlan_flags = kWithoutPortVlan;
        properties.security_flags =
            PutBits(properties.security_flags, SECURITY_CHECK_VLAN_AND_ADDRESS,
                    MaxBits(SECURITY_CHECK_VLAN_AND_ADDRESS));
    }
    const VEK_STATUS status = UpdateVlanProperties(
        handle, port_vlan ? kVlanSections : kVlanSections | BRENQ_VSI_SECTION_SECURITY);
    // The filters are added only after the firmware has taken the properties, and filtering counts
    // as enabled only when both succeeded.
    brenq->VlanFilteringEnabled =
        status == VEK_SUCCESS &&
        brenq_aq_add_mac_vlan_filters(&brenq->Hw, brenq->MainVsiSeid, filters->Elements,
                                      filters->Count) == BRENQ_SUCCESS;
    // _VekBrenqEndVlanFiltering rebuilds the list of filters from these two values. They are set
    // after a failure too, but are not used while the flag is false.
    brenq->VlanFilteringMode = port_vlan ? BRENQ_VLAN_PORT : BRENQ_VLAN_RANGE;
    brenq->FirstFilteredVlan = filters->Elements[0].vlan_id;
    // A refused command must not leave the port with the VLAN properties of a filtering that is
    // off. The call fails in any case, so the result of restoring them is dropped.
    if (brenq->VlanFilteringEnabled) return VEK_SUCCESS;
    (void)RestoreVlanProperties(handle);
    return VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS TagFailure(const char* verb, brenq_status result) {
    return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, VEK_TRACE_ERROR,
                           "%s: Error - failed to %s VSI configuration (SC %d)\n",
                           "_VekBrenqChangeVlanTag", verb, result);
}

}  // namespace

brenq_mac_vlan_element _VekBrenqAddressFilter(const uint8_t* address, uint16_t vlan,
                                              uint16_t flags) {
    // Fields that are not set below go to the firmware as zero.
    brenq_mac_vlan_element filter{};
    std::memcpy(filter.address, address, sizeof filter.address);
    filter.vlan_id = vlan;
    filter.flags = flags;
    return filter;
}

VEK_STATUS _VekBrenqAddAddressToVsi(VEK_ADAPTER_HANDLE handle, uint16_t seid,
                                    const uint8_t* address) {
    // The flag for any VLAN makes the filter match whatever the tag says; the 0 only fills the
    // field.
    brenq_mac_vlan_element filter =
        _VekBrenqAddressFilter(address, 0, BRENQ_MAC_VLAN_MATCH | BRENQ_MAC_VLAN_ANY_VLAN);
    return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        return brenq_aq_add_mac_vlan_filters(_VekBrenqHw(handle), seid, &filter, 1);
    });
}

// The whole choice is made while the tools queue is at hand, as it depends on the kind of queue
// and its firmware version. A refusal by the firmware is a failure and does not lead to the NVM.
VEK_STATUS _VekBrenqReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    brenq_hw* hw = _VekBrenqHw(handle);
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        if (MustReadAddressFromNvm(*hw)) {
            return VekReadMacAddressFromNvm(handle, kLanAddress, address);
        }
        const brenq_status result = brenq_read_lan_mac_address(hw, address);
        return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
    });
}

VEK_STATUS _VekBrenqWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                        const uint8_t* address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return _VekBrenqAddAddressToVsi(handle, _VekBrenqInterface(handle)->MainVsi.seid, address);
}

VEK_STATUS _VekBrenqSetPromiscueousMode(VEK_ADAPTER_HANDLE handle, uint32_t modes) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(
        handle, [&] { return SetPromiscuousModes(&brenq->Hw, brenq->MainVsiSeid, modes); });
    // After a failure some modes may already be on, so the adapter counts as promiscuous then,
    // even if the caller asked for 0.
    brenq->IsPromiscuous = modes != 0 || status != VEK_SUCCESS;
    return status;
}

// Only an enable of exactly 1 enables; other values disable, which succeeds without a command when
// filtering is off. Enabling twice removes and adds again, but keeps the properties saved the
// first time.
VEK_STATUS _VekBrenqSetupVlanFilteringEx(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint8_t mode,
                                         uint16_t first_vlan) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    (void)VekSetRxDescriptorType(handle, BRENQ_RX_DESCRIPTORS_32_BYTES);
    uint8_t address[BRENQ_MAC_ADDRESS_BYTES] = {};
    const VEK_STATUS status = VekReadAdapterMacAddress(handle, address);
    if (status != VEK_SUCCESS) return status;

    const bool port_vlan = mode == BRENQ_VLAN_PORT;
    VLAN_FILTERS filters = VlanFilters(address, first_vlan, port_vlan ? 1 : kVlanRangeSize);
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        VEK_STATUS stopped = VEK_SUCCESS;
        if (_VekBrenqInterface(handle)->VlanFilteringEnabled) {
            // The list comes from this call's arguments, not from those of the call that enabled
            // filtering.
            stopped = StopVlanFiltering(handle, &filters, enable != 1);
        } else if (enable == 1) {
            const VEK_STATUS saved = SaveVlanProperties(handle);
            if (saved != VEK_SUCCESS) return saved;
        }
        if (enable != 1) return stopped;
        // Filtering starts even if the old filters could not be removed, but the caller still
        // learns of that failure.
        return VekFirstFailure(stopped, StartVlanFiltering(handle, &filters, port_vlan));
    });
}

void _VekBrenqEndVlanFiltering(VEK_ADAPTER_HANDLE handle) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    // The stored mode and VLAN give back the very list that was added: after the port mode with
    // VLAN 350, one filter for 350.
    if (!brenq->VlanFilteringEnabled) return;
    (void)_VekBrenqSetupVlanFilteringEx(handle, 0, brenq->VlanFilteringMode,
                                        brenq->FirstFilteredVlan);
}

VEK_STATUS _VekBrenqSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return _VekBrenqSetupVlanFilteringEx(handle, enable, BRENQ_VLAN_RANGE, 1);
}

// Looks at the number and the flag alone: 127 passes while filtering is on, and 128 gives 0 in
// either state.
uint8_t _VekBrenqIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan) {
    return vlan < kVlanLimit && _VekBrenqInterface(handle)->VlanFilteringEnabled;
}

VEK_STATUS _VekBrenqChangeVlanTag(VEK_ADAPTER_HANDLE handle, uint16_t vlan) {
    brenq_status result = _VekBrenqReadMainVsi(handle);
    if (result != BRENQ_SUCCESS) return TagFailure("read", result);
    // The other fields were read just before, so the update writes them back unchanged.
    // FirstFilteredVlan stays too: after a change from 350 to 351, the filter to remove is still
    // the one for 350.
    _VekBrenqMainVsiProperties(handle).port_vlan_id = vlan;
    result = _VekBrenqUpdateMainVsi(handle, kVlanSections);
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : TagFailure("setup", result);
}
