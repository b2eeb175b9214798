/*
 * Checks the VLAN filter and the stripping of tags with frames that the port sends to itself. Both
 * tests set up filter, descriptors and parameters, and run the common loopback test on a copy of
 * those parameters. The filter test then goes on to a second part, which sends a frame on each
 * disabled ID and passes if nothing comes back. That part resets the adapter and therefore sets up
 * loopback and filter anew. Both tests switch the filter off at their end.
 */
#include "generic/vlan.h"

#include "generic/loopback_steps.h"
#include "packets/test_packet.h"
#include "tulm/tests.h"

namespace {

constexpr uint32_t kVlanIds = 4096;
constexpr uint32_t kStrippedPackets = 10;

// Respects a caller that wants no reset. The flag is then set for the loopback test that follows,
// so that it does not reset the adapter and undo the filter and descriptor settings made in
// between.
void ResetOnce(const TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) {
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(adapter->VekHandle);
    parameters->DontResetAdapter = true;
}

// The lock-step cycle tags each packet and checks the tag that comes back.
VEK_STATUS TestEnabledIds(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS parameters,
                          TULM_STOP_WORD* stop) {
    if (IsStopped(stop)) return VEK_SUCCESS;  // the loopback test would clear the word
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running VLAN test with enabled VIDs\n");
    const VEK_STATUS status = TulmTestLoopback(adapter, &parameters, nullptr, 0, nullptr, stop);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "VLAN Loopback function testing enabled VIDs returned %08x\n", status);
    return status;
}

// Sends everything first and polls once at the end, as a single frame that gets through is enough
// to fail. Any answer but TULM_PACKET_NOT_RECEIVED counts as a failure, a receive error included.
VEK_STATUS SendOnDisabledIds(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             TULM_STOP_WORD* stop, uint8_t* packet, RECEIVED_FRAME& received) {
    // One frame serves for all IDs, since the tag is passed with each send.
    const uint32_t length =
        _TulmBuildTestPacket(adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
    for (uint32_t id = 0; id < kVlanIds; ++id) {
        if (IsStopped(stop)) return VEK_SUCCESS;
        if (VekIsVlanEnabled(adapter->VekHandle, id) != 0) continue;
        // The ID sits in the upper half of the word and the flags in the lower: ID 5 gives
        // 0x0005'0000 plus the flags.
        const VEK_STATUS status =
            SendOnCurrentQueue(adapter, parameters, packet, length,
                               id << 16 | TULM_SEND_INSERT_TAG | TULM_SEND_END_OF_PACKET);
        if (status != VEK_SUCCESS) return status;
    }
    if (received.PollCurrentQueue(adapter, parameters, stop) == TULM_PACKET_NOT_RECEIVED)
        return VEK_SUCCESS;
    return FailTest(TULM_PACKET_VALIDATION_FAILED,
                    "Error in VLAN Filtering.  Packet received with a disabled VLAD ID.\n");
}

VEK_STATUS TestDisabledIds(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                           VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running VLAN test with disabled VIDs\n");
    (void)VekResetAdapter(adapter->VekHandle);
    // The result is judged only after the set-up. If a stop was the reason for no link,
    // SendOnDisabledIds still gets called, and returns success before its first send.
    const bool linked = EnterLoopback(adapter, parameters, settings, stop);
    (void)VekSetVlanFilter(adapter->VekHandle, 1);
    // Follows the reset, because the frames are built with the address stored in the adapter.
    RefreshMacAddress(adapter);
    EnableUnits(adapter);
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) {
        VekDebugPrint(VEK_TRACE_ERROR, "Can't allocade buffer for Tx or Rx packet.\n");
        return _TulmMakeStatus(TULM_NO_TRANSMIT_RESOURCE);
    }
    // Without link nothing comes back either, and that must not pass for filtering.
    const VEK_STATUS status = linked || IsStopped(stop)
                                  ? SendOnDisabledIds(adapter, parameters, stop, packet, received)
                                  : VEK_NO_LINK;
    SwitchUnitsOff(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

}  // namespace

// The second part is left out after a failure or a stop, but the filter is switched off in either
// case.
VEK_STATUS _TulmGenericTestVlan(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    ResetOnce(adapter, parameters);
    SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    parameters->PacketFormat = TULM_FORMAT_VLAN;
    (void)VekSetVlanFilter(adapter->VekHandle, 1);
    // As many packets as there are IDs, 0 to 4095.
    parameters->PacketsToSend = kVlanIds;
    parameters->VlanFilteringEnabled = true;
    parameters->VlanStrippingEnabled = true;

    VEK_STATUS status = TestEnabledIds(adapter, *parameters, stop);
    if (status == VEK_SUCCESS && !IsStopped(stop))
        status = TestDisabledIds(adapter, parameters, settings, stop);
    (void)VekSetVlanFilter(adapter->VekHandle, 0);
    return status;
}

// Differs from the filter test in its plain Ethernet format, its ten packets and the missing
// second part.
VEK_STATUS _TulmGenericTestVlanStripping(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS*,
                                         TULM_STOP_WORD* stop) {
    ResetOnce(adapter, parameters);
    (void)VekSetVlanFilter(adapter->VekHandle, 1);
    SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    parameters->PacketFormat = TULM_FORMAT_ETHERNET;
    parameters->PacketsToSend = kStrippedPackets;
    parameters->VlanFilteringEnabled = false;
    parameters->VlanStrippingEnabled = true;

    const VEK_STATUS status = TestEnabledIds(adapter, *parameters, stop);
    (void)VekSetVlanFilter(adapter->VekHandle, 0);
    return status;
}
