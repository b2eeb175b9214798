/*
 * Carries out changes of the offloads by comparing the wanted mask with the enabled one and
 * running the matching rows of a table. The rows reach the MAC, the time synchronization or RSS,
 * through firmware commands and register updates. FCoE filtering has a path of its own, and the
 * functions at the end give fixed answers or plain numbers. The mask of enabled offloads is only
 * read here, so it must still hold the old state when a change arrives.
 */
#include "module5/traffic/brenq_offloads.h"

#include <tuple>

#include "adapter.h"
#include "module5/brenq_port_access.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_link_commands.h"
#include "module5/hardware/brenq_port_registers.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/traffic/brenq_rss.h"
#include "module5/traffic/brenq_time_sync.h"

namespace {

// Offloads for which the MAC is set to append the CRC to sent frames. RSS is among them, so
// enabling it alone configures the MAC too.
constexpr VEK_CAPABILITY_MASK kNeedCrc =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_TSO | VEK_CAPABILITY_SCTP_TX_CRC | VEK_CAPABILITY_RSS;
constexpr VEK_CAPABILITY_MASK kOtherReceiveChecksums = 0x40 | 0x80;
constexpr VEK_CAPABILITY_MASK kReceiveChecks =
    VEK_CAPABILITY_RX_CHECKSUM | kOtherReceiveChecksums | VEK_CAPABILITY_SCTP_RX_CRC;

constexpr uint16_t kMaxFrameSize = 0x3000;
constexpr uint32_t kMacSettleMs = 100;

constexpr BIT_FIELD FILTER_CONTROL_FCOE = BRENQ_FILTER_CONTROL_SECOND_ENABLE;
constexpr BIT_FIELD HASHED_KINDS_HIGH_FCOE = Bits(5, 4);
constexpr uint32_t FCOE_RECEIVE_CONTROL = 0x269BA4;
constexpr BIT_FIELD FCOE_RECEIVE_CONTROL_OFF = Bits(2, 2);
constexpr uint32_t FCOE_HASH_CONTROL = 0x245700;
constexpr BIT_FIELD FCOE_HASH_CONTROL_SECOND = Bits(7, 5);
constexpr BIT_FIELD FCOE_HASH_CONTROL_FIRST = Bits(3, 1);
constexpr uint32_t kFirstVsiSeid = 512;
// One register of four bytes for each VSI: seid 576 is 64 past the first, which gives 0x206100. A
// seid below kFirstVsiSeid would wrap around, so the caller has to rule it out.
constexpr uint32_t VSI_FILTERS(uint32_t seid) { return 0x206000 + 4 * (seid - kFirstVsiSeid); }
constexpr BIT_FIELD VSI_FILTERS_FCOE = Bits(11, 11);

// The register is updated even if the firmware refused the MAC configuration, and the first of the
// two failures is returned. Which register holds the switch depends on Is40GbCapable.
VEK_STATUS EnableTransmitOffloads(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS configured = _VekBrenqConfigureMac(handle, true);
    const VEK_STATUS status = VekPlayRegisterStep(
        handle, _VekBrenqInterface(handle)->Is40GbCapable
                    ? Update(BRENQ_MAC_10G_CONTROL, BRENQ_MAC_10G_CONTROL_OFFLOADS, 1)
                    : Update(BRENQ_MAC_OFFLOADS, BRENQ_MAC_OFFLOADS_ON, 1));
    VekDelayMilliseconds(kMacSettleMs);
    return VekFirstFailure(configured, status);
}

VEK_STATUS EnableReceiveChecks(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekBrenqConfigureMac(handle, false);
    VekDelayMilliseconds(kMacSettleMs);
    return status;
}

// A row runs once if at least one of its offloads changes in its direction, however many of them
// do.
struct OFFLOAD_STEP {
    bool WhenEnabled;  // else when disabled
    VEK_CAPABILITY_MASK Offloads;
    VEK_STATUS (*Run)(VEK_ADAPTER_HANDLE handle);
};

// The rows run in this order, so the MAC is configured before RSS is set up. The row that does
// nothing still counts as handled: dropping the receive checks while adding an offload without a
// row then succeeds.
constexpr OFFLOAD_STEP kOffloadSteps[] = {
    {true, kNeedCrc, EnableTransmitOffloads},
    {true, kReceiveChecks, EnableReceiveChecks},
    {true, VEK_CAPABILITY_TIME_SYNC,
     [](VEK_ADAPTER_HANDLE handle) { return _VekBrenqEnableTimeSync(handle, false, true); }},
    {true, VEK_CAPABILITY_RSS,
     [](VEK_ADAPTER_HANDLE handle) { return _VekBrenqSetupRss(handle, 1); }},
    {false, VEK_CAPABILITY_TIME_SYNC,
     [](VEK_ADAPTER_HANDLE handle) { return _VekBrenqEnableTimeSync(handle, false, false); }},
    {false, kReceiveChecks, [](VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }},
    {false, VEK_CAPABILITY_RSS,
     [](VEK_ADAPTER_HANDLE handle) { return _VekBrenqSetupRss(handle, 0); }},
};

// All but the kind of packet, its payload's length and the mark of a change.
auto HeaderLayout(const VEK_ADAPTER_CONFIGURATION& c) {
    // The tuple holds references, so two layouts compare without copying, but neither may outlive
    // its record.
    return std::tie(c.MacHeaderLength, c.IpHeaderLength, c.Ipv4, c.L4HeaderLength, c.L4Protocol,
                    c.LlcSnap, c.TcpChecksumOffset, c.TcpHeaderOffset, c.Reserved1, c.SegmentSize,
                    c.Reserved2, c.EspTrailerLength, c.FcoeFrameLength, c.OuterIpHeaderLength,
                    c.TunnelLength);
}

VEK_STATUS HashFcoe(VEK_ADAPTER_HANDLE handle, bool on) {
    brenq_hw* hw = _VekBrenqHw(handle);
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        // Read and written back through the same queue, so the other kinds keep their bits: 1
        // becomes 0x31 when switched on, and 1 again when switched off.
        const uint32_t kinds = brenq_read_rx_control(hw, BRENQ_HASHED_KINDS_HIGH);
        const uint64_t fcoe = on ? MaxBits(HASHED_KINDS_HIGH_FCOE) : 0;
        brenq_write_rx_control(hw, BRENQ_HASHED_KINDS_HIGH,
                               PutBits(kinds, HASHED_KINDS_HIGH_FCOE, fcoe));
        return VEK_SUCCESS;
    });
}

VEK_STATUS EnableFcoeFiltering(VEK_ADAPTER_HANDLE handle) {
    const uint32_t seid = _VekBrenqInterface(handle)->MainVsiSeid;
    if (seid < kFirstVsiSeid) return VEK_NOT_ENABLED;  // the switch is not known
    (void)VekPlayRegisterStep(handle, Update(BRENQ_FILTER_CONTROL, FILTER_CONTROL_FCOE, 1));
    // A failure here ends the call before the FCoE registers and the VSI's filter bit are touched.
    const VEK_STATUS status = HashFcoe(handle, true);
    if (status != VEK_SUCCESS) return status;
    // Each update changes its own field only: the receive control goes from 0xFF to 0xFB, and the
    // hash control from 0xFF to 0x11 once both fields are cleared.
    const REGISTER_STEP steps[] = {
        Update(FCOE_RECEIVE_CONTROL, FCOE_RECEIVE_CONTROL_OFF, 0),
        Update(FCOE_HASH_CONTROL, FCOE_HASH_CONTROL_FIRST, 0),
        Update(FCOE_HASH_CONTROL, FCOE_HASH_CONTROL_SECOND, 0),
        Update(VSI_FILTERS(seid), VSI_FILTERS_FCOE, 1),
    };
    return VekPlayRegisterSteps(handle, steps);
}

}  // namespace

VEK_STATUS _VekBrenqConfigureMac(VEK_ADAPTER_HANDLE handle, bool crc) {
    const brenq_status result = _VekBrenqFirmwareResult(handle, [&] {
        return brenq_aq_set_mac_config(_VekBrenqHw(handle), kMaxFrameSize, crc, 0);
    });
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_ERROR, "Error - failed to set mac config (SC %d)\n", result);
    return VEK_ADMINQ_COMMAND_FAILED;
}

// From 0x10 to 0x14 only 0x04 counts as changed, so the rows for 0x10 do not run again.
VEK_STATUS _VekBrenqSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t mask) {
    const VEK_CAPABILITY_MASK before = VekGetEnabledOffloads(handle);
    bool applied = (mask & ~before) == 0;  // most offloads end by not being described any more
    VEK_STATUS status = VEK_SUCCESS;
    for (const OFFLOAD_STEP& step : kOffloadSteps) {
        const VEK_CAPABILITY_MASK changed = step.WhenEnabled ? mask & ~before : before & ~mask;
        if ((changed & step.Offloads) == 0) continue;
        applied = true;
        // A failed step does not stop the later ones; the first failure is what the caller gets.
        status = VekFirstFailure(status, step.Run(handle));
    }
    return applied ? status : VEK_FEATURE_NOT_SUPPORTED;
}

VEK_STATUS _VekBrenqSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                            const VEK_ADAPTER_CONFIGURATION* configuration) {
    if (configuration == nullptr) return VEK_INVALID_PARAMETER;
    // Has to come before the copy, which overwrites the layout to compare with.
    const bool changed = HeaderLayout(*configuration) != HeaderLayout(handle->Configuration);
    handle->Configuration = *configuration;
    // Without a new layout, the mark is whatever the caller's record holds.
    if (changed) handle->Configuration.Changed = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 0) return EnableFcoeFiltering(handle);
    (void)HashFcoe(handle, false);
    return VEK_NOT_IMPLEMENTED;
}

// Every bit is set; an added offload that has no step is turned down only by
// _VekBrenqSetChecksumOffload.
uint32_t _VekBrenqGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) { return UINT32_MAX; }

uint32_t _VekBrenqGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind) { return 0; }

VEK_STATUS _VekBrenqSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                   uint16_t ether_type, uint8_t enable) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekBrenqSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count) {
    return VEK_NOT_IMPLEMENTED;
}

uint32_t _VekBrenqGetPfNumber(VEK_ADAPTER_HANDLE handle) { return _VekBrenqHw(handle)->pf_number; }

// Queue 2 of a function whose first queue is 64 is the controller's queue 66.
uint32_t _VekBrenqGetAbsoluteQueueIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t kind) {
    return queue + _VekBrenqInterface(handle)->FirstQueue;
}
