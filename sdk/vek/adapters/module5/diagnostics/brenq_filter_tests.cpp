/*
 * Tests the receive filters of the controller by sending packets out and back and looking at which
 * ones arrive, and supplies the filter setup and descriptor checks that the generic tests call.
 * Packets travel in a ROUND_TRIP, which is given its buffers, gets a packet built into it, and
 * then sends and receives on the current queues. Much of the state here outlasts a test, in
 * registers or in the firmware, so small guard objects and removal functions put it back on
 * success and on failure. The functions after the unnamed namespace are the entries of the
 * diagnostics table.
 */
#include "module5/diagnostics/brenq_filter_tests.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "engine/receive_checks.h"
#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "families/loopback.h"
#include "generic/address_filters.h"
#include "generic/link.h"
#include "generic/vlan.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_register_access.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_packet_types.h"
#include "module5/link/brenq_loopback.h"
#include "module5/traffic/brenq_filters.h"
#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/header_chain.h"
#include "packets/test_packet.h"
#include "registers/confirmed_read.h"

namespace {

// Turns the status into one of the Tulm kind, traces the text and hands the status back, so a
// caller can report and return in one statement. TestPortTag also passes in the result of a call
// that may have succeeded.
VEK_STATUS Fail(VEK_STATUS status, const char* text) {
    return VekTraceFailure(_TulmMakeStatus(status), TULM_TRACE_TEST_ERROR, "%s\n", text);
}

VEK_STATUS Pass(const char* text) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", text);
    return VEK_SUCCESS;
}

// One packet, out and back on the current queues.
struct ROUND_TRIP {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    // The packet to send and the frame that came back have separate buffers, so a received frame
    // cannot be mistaken for the one that was built. Either may be null for lack of memory, and a
    // test asks HasBuffers before it uses them.
    const PACKET_BUFFER Packet{}, Frame{};
    // Set by whoever builds Packet, and needed before Send.
    uint32_t Length = 0;

    bool HasBuffers() const { return Packet != nullptr && Frame != nullptr; }
    VEK_STATUS Send() const {
        return SendBuiltPacket(Adapter, Parameters, VekGetCurrentTxQueue(Adapter->VekHandle),
                               Packet, Length);
    }
    VEK_STATUS Receive() const {
        // Goes in as the size of the buffer and is passed by address, so it is set afresh for each
        // receive.
        uint32_t room = TULM_MAX_PACKET_SIZE;
        // Without this, the content of an earlier frame could remain and be checked in place of
        // the new one.
        std::memset(Frame, 0, room);
        return _TulmPollForAndReceivePacket(Adapter, Parameters,
                                            VekGetCurrentRxQueue(Adapter->VekHandle), Frame, &room,
                                            Stop, nullptr);
    }
};

// ---- Wake-up

constexpr uint64_t kMagicPacketFromChain = 0xFFFF'FFFF'FF37'000E;
constexpr uint32_t kAllWakeUpFilters = 0xF'00FF;
// Bit 1 of the wake-up reasons.
constexpr BIT_FIELD WOKEN_BY_MAGIC_PACKET = Bits(1, 1);
constexpr uint32_t kAfterLinkMs = 400;
constexpr uint32_t kAfterFiltersMs = 100;

// The registers that VekSetWakeUpFilter changes. They outlast the program, and the adapter would
// wake the computer by them.
struct SAVED_WAKE_UP {
    static constexpr uint32_t kRegisters[] = {0x6B400, 0xB8080, 0x6B200, 0x6C800};

    // A single failed read makes Known false for good, since the results are combined with a
    // logical and.
    explicit SAVED_WAKE_UP(VEK_ADAPTER_HANDLE handle) : Handle(handle) {
        for (size_t i = 0; i < std::size(kRegisters); ++i)
            Known &=
                _VekReadConfirmedMacRegister32(handle, kRegisters[i], &Values[i]) == VEK_SUCCESS;
    }
    // Restores the registers only when all of them were read. Otherwise the zeros of a failed read
    // would be written over real settings. The wake-up status is cleared in either case, so the
    // test packet does not remain recorded as a reason to wake.
    ~SAVED_WAKE_UP() {
        for (size_t i = 0; i < std::size(kRegisters) && Known; ++i)
            (void)_VekBrenqWriteRegisterViaAdminQ(Handle, kRegisters[i], Values[i]);
        (void)VekClearWakeUpStatus(Handle);
    }
    // A copy would write the registers back a second time, possibly after somebody else had
    // changed them.
    SAVED_WAKE_UP(const SAVED_WAKE_UP&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    uint32_t Values[std::size(kRegisters)] = {};
    bool Known = true;
};

void BuildMagicPacket(ROUND_TRIP& trip) {
    trip.Parameters->PacketFormat = kMagicPacketFromChain;
    (void)_TulmClearPacketHeaders(trip.Adapter);
    // The header list was emptied just before, so headers from an earlier test do not get into
    // this packet. The build then stores the length that Send needs.
    for (const uint32_t type :
         {TULM_HEADER_TCP, TULM_HEADER_IPV4, TULM_HEADER_PTP, TULM_HEADER_ETHERNET}) {
        _TulmAddPacketHeader(trip.Adapter, type);
    }
    trip.Length =
        _TulmBuildPacketFromHeaderChain(trip.Adapter, trip.Parameters, nullptr, 0, trip.Packet);
}

// Gives each known failure its own message. Other results, such as one from a stopped wait, go
// back to the caller as they are.
VEK_STATUS LoopMagicPacket(const ROUND_TRIP& trip) {
    VEK_STATUS status = trip.Send();
    if (status != VEK_SUCCESS) {
        return Fail(status, "TulmTestWakeUpFilters: Error, packet did not transmit.");
    }
    status = trip.Receive();
    if (status == TULM_PACKET_NOT_RECEIVED) {
        return Fail(status, "TulmTestWakeUpFilters: Packet was not received.");
    }
    if (status == TULM_PACKET_VALIDATION_FAILED) {
        return Fail(status, "TulmTestWakeUpFilters: Packet validation error.");
    }
    if (status != VEK_SUCCESS) return status;
    return Pass("TulmTestWakeUpFilters: Test successfully received packet.");
}

// The steps depend on their order: link, packet, saved registers, filters, cleared status,
// traffic, reasons. Every return after the registers were saved also restores them, through the
// destructor of `saved`.
VEK_STATUS WakeByMagicPacket(ROUND_TRIP& trip) {
    const VEK_ADAPTER_HANDLE handle = trip.Adapter->VekHandle;
    if (!trip.HasBuffers()) return VEK_ALLOCATION_FAILED;
    if (!WaitForTestLink(trip.Adapter, *trip.Parameters, trip.Stop)) return VEK_NO_LINK;
    // A pause between the link coming up and the first change to the filters.
    VekDelayMilliseconds(kAfterLinkMs);
    BuildMagicPacket(trip);
    // Has to stand before VekSetWakeUpFilter, or it would save the values of the test instead of
    // the earlier ones.
    const SAVED_WAKE_UP saved(handle);
    VEK_STATUS status = VekSetWakeUpFilter(handle, kAllWakeUpFilters);
    // Old reasons are wiped before the packet goes out, so a bit found later comes from this
    // packet.
    if (status == VEK_SUCCESS) status = VekClearWakeUpStatus(handle);
    if (status != VEK_SUCCESS) return status;

    VekDelayMilliseconds(kAfterFiltersMs);
    status = LoopMagicPacket(trip);
    if (status != VEK_SUCCESS) return status;
    // Starts at zero because the status of the query is ignored: if the query stores nothing, the
    // test reports that no wake-up was detected.
    uint32_t reasons = 0;
    (void)VekGetWakeUpStatus(handle, &reasons);
    if (GetBits(reasons, WOKEN_BY_MAGIC_PACKET) != 0) {
        return Pass("TulmTestWakeUpFilters: Filter check for MAG / MC / BC passed!");
    }
    // Reached when the packet came back intact but the magic packet bit is not set, so receiving
    // the packet alone does not pass the test.
    return Fail(TULM_WAKE_UP_NOT_DETECTED,
                "TulmTestWakeUpFilters: Error, filter check fail for MAG / MC / BC.");
}

// ---- VLAN

// The caller's VLAN filter outlives a reset. It is off while this lives: the tests set up their own
// filters, which would take some of the caller's away.
struct PAUSED_VLAN_FILTER {
    // Remembers the state before changing it. A filter that was off is left alone by both the
    // constructor and the destructor.
    explicit PAUSED_VLAN_FILTER(VEK_ADAPTER_HANDLE handle)
        : Handle(handle), On(VekIsVlanEnabled(handle, 1) != 0) {
        if (On) (void)VekSetVlanFilter(Handle, 0);
    }
    ~PAUSED_VLAN_FILTER() {
        if (On) (void)VekSetVlanFilter(Handle, 1);
    }
    PAUSED_VLAN_FILTER(const PAUSED_VLAN_FILTER&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    const bool On;
};

// A VLAN ID has 12 bits, which gives 4096 values.
constexpr uint32_t kVlanIds = 4096;
// The negative check costs a wait for a packet that should not come, so it is done only for tags
// divisible by 50.
constexpr uint32_t kTagsPerNegativeCase = 50;
// Two addresses of 6 bytes, the 4 bytes of the tag and the 2 bytes of the type.
constexpr uint32_t kTaggedHeaderBytes = 18;
// The tag's own type takes bytes 12 and 13, and the value with the VLAN ID follows it.
constexpr uint32_t kTagOffset = 14;

// Wraps at the end and leaves out 0: 0 gives 1, 4094 gives 4095, and 4095 gives 0 and so 1.
// Counting from 0 to 4095 therefore uses tags 1 to 4095 and then 1 again.
uint16_t TagAfter(uint32_t number) { return std::max((number + 1) % kVlanIds, 1u); }

// Works on a copy, so the byte swap does not change the received frame. All 16 bits are returned,
// so a nonzero priority would also differ from the plain ID that TestPortTag expects.
uint16_t TagOf(const uint8_t* frame) {
    uint8_t header[kTaggedHeaderBytes];
    std::memcpy(header, frame, sizeof header);
    _TulmSwapVlanHeaderByteOrder(header);
    uint16_t tag;
    std::memcpy(&tag, header + kTagOffset, sizeof tag);
    return tag;
}

// Moves the port to the next tag while the filter still admits the old one, so after tag 50 the
// packet goes out with 51 and must be dropped.
VEK_STATUS CheckOtherTagIsDropped(const ROUND_TRIP& trip, uint16_t tag) {
    if (_VekBrenqChangeVlanTag(trip.Adapter->VekHandle, TagAfter(tag)) != VEK_SUCCESS) {
        return Fail(TULM_HARDWARE_CONFIGURATION_FAILED,
                    "Error, can't change VLAN tag for negative test case.");
    }
    // A packet that never left proves nothing by not arriving.
    const VEK_STATUS sent = trip.Send();
    // Returns the failure of the send, or success when nothing arrived. Any other result of
    // Receive counts as an arrival, even one that reports an error.
    if (sent != VEK_SUCCESS || trip.Receive() == TULM_PACKET_NOT_RECEIVED) return sent;
    return Fail(TULM_UNEXPECTED_PACKET,
                "Error in VLAN Filtering. Received packet that shouldn't be received.");
}

// Sets up filter and port tag, sends one untagged packet and expects it back with the tag that the
// port inserted. On success it releases the configuration itself; when it fails on the way,
// TestPortTags does that.
VEK_STATUS TestPortTag(const ROUND_TRIP& trip, uint16_t tag) {
    const VEK_ADAPTER_HANDLE handle = trip.Adapter->VekHandle;
    VEK_STATUS status = _VekBrenqSetupVlanFilteringEx(handle, 1, BRENQ_VLAN_PORT, tag);
    if (status != VEK_SUCCESS) return Fail(status, "Error, can't configure VLAN filtering.");
    (void)trip.Send();
    // The result of the send is not looked at, because a packet that did not leave shows up here
    // as one that did not arrive.
    status = trip.Receive();
    if (status != VEK_SUCCESS)
        return Fail(status, "Error in VLAN Filtering.  Packet not received.");
    if (TagOf(trip.Frame) != tag) {
        return Fail(TULM_VLAN_VALIDATION_FAILED, "Error in VLAN Filtering. VLAN tag is incorrect.");
    }
    // Holds for 50, 100 and so on up to 4050, which makes 81 of the tags.
    if (tag % kTagsPerNegativeCase == 0) status = CheckOtherTagIsDropped(trip, tag);
    if (status != VEK_SUCCESS) return status;
    return Fail(_VekBrenqSetupVlanFilteringEx(handle, 0, BRENQ_VLAN_PORT, tag),
                "Error, can't release VLAN configuration.");
}

VEK_STATUS TestPortTags(ROUND_TRIP& trip) {
    if (!trip.HasBuffers()) return _TulmMakeStatus(TULM_NO_TRANSMIT_RESOURCE);
    TULM_ADAPTER_NODE* adapter = trip.Adapter;
    // A stop ends the loop between two tags, and the function then returns success for the tags
    // tested so far.
    for (uint32_t i = 0; i < trip.Parameters->PacketsToSend && !IsStopped(trip.Stop); ++i) {
        adapter->TestState = TULM_STATE_EXCHANGING;
        trip.Length = _TulmBuildTestPacket(adapter, trip.Parameters, adapter->MacAddress, 0,
                                           nullptr, trip.Packet);
        // The pass number becomes the tag through TagAfter, and the release below has to use the
        // same tag.
        const VEK_STATUS status = TestPortTag(trip, TagAfter(i));
        if (status == VEK_SUCCESS) continue;
        (void)_VekBrenqSetupVlanFilteringEx(adapter->VekHandle, 0, BRENQ_VLAN_PORT, TagAfter(i));
        return status;
    }
    return VEK_SUCCESS;
}

// ---- Quvix

constexpr uint32_t kPools = 10;
constexpr uint16_t kPoolVlan = 1;

// Pool k gets the address derived from the port's own with k, and its packets go to queue k.
// `count` must not exceed kPools, the size of the array; RemovePools checks this for the number
// that comes from outside. All the filters go to the firmware in one command.
bool ChangePoolFilters(VEK_ADAPTER_HANDLE handle, const uint8_t* base, uint32_t count, bool add) {
    brenq_mac_vlan_element filters[kPools] = {};
    for (uint32_t k = 0; k < count; ++k) {
        (void)_VekDeriveMacAddress(base, k, filters[k].address);
        filters[k].vlan_id = kPoolVlan;
        // The filter is matched by address and VLAN both when it is added and when it is removed.
        // The queue belongs to the adding alone, so a removal leaves the flag out and the queue at
        // 0.
        filters[k].flags = BRENQ_MAC_VLAN_MATCH | (add ? BRENQ_MAC_VLAN_TO_QUEUE : 0);
        filters[k].queue = add ? k : 0;
    }
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const auto change = add ? brenq_aq_add_mac_vlan_filters : brenq_aq_remove_mac_vlan_filters;
    const bool changed = _VekBrenqFirmwareResult(handle, [&] {
                             return change(&brenq->Hw, brenq->MainVsiSeid, filters, count, nullptr);
                         }) == BRENQ_SUCCESS;
    // The first pool has the port's own address, and has taken its place in the VLAN filter.
    if (!add && VekIsVlanEnabled(handle, kPoolVlan) != 0) (void)VekSetVlanFilter(handle, 1);
    return changed;
}

// These two give what went wrong, or null.
const char* AddPools(VEK_ADAPTER_HANDLE handle, const uint8_t* base) {
    if (!ChangePoolFilters(handle, base, kPools, true)) return "Unable to create MAC/VLAN filters";
    // Selecting a queue for receive is what prepares it, so each pool's queue is selected once.
    // Afterwards the last one, 9, is the current queue.
    for (uint32_t queue = 0; queue < kPools; ++queue) {
        if (VekSetCurrentRxQueue(handle, queue) == VEK_SUCCESS) continue;
        // The filters are already in the firmware, so they are withdrawn before the failure is
        // reported.
        ChangePoolFilters(handle, base, kPools, false);
        return "Unable to enable RX queue for Quvix";
    }
    return nullptr;
}

const char* RemovePools(VEK_ADAPTER_HANDLE handle, const uint8_t* base, uint32_t count) {
    // The number is checked before the call because it would otherwise index past the filter
    // array. Whatever the result, the receive resources are freed and queue 0 is selected again,
    // and only then is the failure reported.
    const bool removed = count <= kPools && ChangePoolFilters(handle, base, count, false);
    (void)VekFreeReceiveResources(handle);
    (void)VekSetCurrentTxQueue(handle, 0);
    (void)VekSetCurrentRxQueue(handle, 0);
    return removed ? nullptr : "Unable to remove MAC/VLAN filters";
}

// ---- Addresses

// The firmware would keep them, also for the next program. The port's own may be one of them.
void RemoveTestedAddresses(const TULM_ADAPTER_NODE* adapter) {
    uint8_t addresses[TULM_FILTERED_ADDRESSES][6];
    _TulmGetFilteredAddresses(adapter, addresses);
    brenq_mac_vlan_element filters[TULM_FILTERED_ADDRESSES] = {};
    uint32_t count = 0;
    for (const auto& address : addresses) {
        // Removing the port's own address would leave it deaf to its normal traffic after the
        // test.
        if (std::ranges::equal(address, adapter->MacAddress)) continue;
        // `count` grows only for addresses that are kept in the list, so the filters stand without
        // gaps at the front of the array.
        filters[count++] =
            _VekBrenqAddressFilter(address, 0, BRENQ_MAC_VLAN_MATCH | BRENQ_MAC_VLAN_ANY_VLAN);
    }
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(adapter->VekHandle);
    (void)_VekBrenqFirmwareResult(adapter->VekHandle, [&] {
        return brenq_aq_remove_mac_vlan_filters(&brenq->Hw, brenq->MainVsiSeid, filters, count);
    });
}

// ---- Tunnels

constexpr uint16_t kByInnerAddressToQueue = 0x008A;
constexpr uint16_t kTunnelQueue = 1;

// Adding and removing build the same filter from the same constants, because the firmware finds
// the filter to remove by its content. A change to one field therefore applies to both directions.
VEK_STATUS ChangeTunnelFilter(VEK_ADAPTER_HANDLE handle, bool add) {
    brenq_cloud_filter_element filter{};
    std::ranges::copy(TULM_BROADCAST, filter.second_address);
    filter.flags = kByInnerAddressToQueue;
    filter.queue = kTunnelQueue;
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const auto change = add ? brenq_aq_add_cloud_filters : brenq_aq_remove_cloud_filters;
    const brenq_status result = _VekBrenqFirmwareResult(
        handle, [&] { return change(&brenq->Hw, brenq->MainVsiSeid, &filter, 1); });
    // Callers learn only that the configuration failed; the firmware's own code is not passed on.
    return result == BRENQ_SUCCESS ? VEK_SUCCESS
                                   : _TulmMakeStatus(TULM_HARDWARE_CONFIGURATION_FAILED);
}

VEK_STATUS TraceTunnelFilter(VEK_STATUS status) {
    return VekTraceFailure(
        status, VEK_TRACE_INIT,
        "_TulmBrenqConfigureFiltersForTunneledPackets: Cloud filter enablement failed\n");
}

// ---- Receive descriptors: their second quadword

constexpr BIT_FIELD RX_PACKET_TYPE = Bits(37, 30);
constexpr BIT_FIELD RX_CHECKSUM_ERRORS = Bits(24, 22);
// Two bits: the descriptor is written back, and it is the last one of its packet.
constexpr BIT_FIELD RX_DONE_AND_LAST = Bits(1, 0);

// Eight words of 4 bytes make a descriptor of 32 bytes.
constexpr uint32_t kDescriptorDwords = 8;
// 14 bytes of Ethernet, 20 of IPv4 without options, and 8 of SCTP with its two ports and the
// verification tag; 14 + 20 + 8 = 42.
constexpr uint32_t kSctpCrcOffset = 42;  // in an untagged IPv4 packet

// The second quadword consists of words 2 and 3 with word 2 as the low half, so bits 1 to 0 come
// from word 2 and bit 37 is bit 5 of word 3.
uint64_t StatusOf(const uint32_t* descriptor) {
    return uint64_t{descriptor[3]} << 32 | descriptor[2];
}

VEK_STATUS CheckInsertedCrc(const uint8_t* frame, uint32_t expected, bool reported_wrong) {
    uint32_t crc = 0;
    // Puts the bytes together with the first as the highest, whatever the byte order of the
    // machine: 12 34 56 78 becomes 0x12345678.
    for (uint32_t i = 0; i < sizeof crc; ++i) crc = crc << 8 | frame[kSctpCrcOffset + i];
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nPacketChecksum in Rx'd buffer = %08X\n", crc);
    // Both checks are needed: the controller must have found no error on receive, and the value in
    // the frame must be the expected one.
    if (!reported_wrong && crc == expected) return Pass("SCTP Tx CRC offload passed.");
    return VekTraceFailure(Fail(TULM_PACKET_VALIDATION_FAILED, "SCTP CRC offload failed."),
                           TULM_TRACE_TEST_ERROR, "Checksum = %08X.  Expected checksum = %08X.\n",
                           crc, expected);
}

}  // namespace

VEK_STATUS _TulmBrenqTestWakeUpFilters(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                       VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running Brenq Wake Up Filters Test\n");
    // Declared outside the condition because `settings` may point to it until the end of the
    // function.
    VEK_LINK_SETTINGS defaults{};
    if (settings == nullptr) {
        (void)_TulmGetTestLinkSettings(adapter, &defaults);
        defaults.LoopbackMode = adapter->DefaultLoopbackMode;
        settings = &defaults;
    }
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    (void)_TulmResetLinkToDefaultLoopback(adapter, settings);

    ROUND_TRIP trip{adapter, parameters, stop};
    // The saved registers are written back when this call returns, thus before the adapter is
    // stopped. Their restoring goes through the admin queue and needs the adapter running.
    const VEK_STATUS status = WakeByMagicPacket(trip);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmBrenqTestVlan(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    // Lives until the generic test has returned, so the caller's filter comes back on whatever the
    // result.
    const PAUSED_VLAN_FILTER paused(adapter->VekHandle);
    return _TulmGenericTestVlan(adapter, parameters, settings, stop);
}

// Tests the tag that the port inserts and filters by, over the internal switch. It overwrites the
// caller's format, packet count and VLAN fields in `parameters`. The clean-up after TestPortTags
// runs for a failure too, and the status is returned only after it.
VEK_STATUS _TulmBrenqTestPortVlan(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const PAUSED_VLAN_FILTER paused(handle);
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(handle);
    parameters->DontResetAdapter = true;
    (void)VekSetTxDescriptorType(handle, 0);
    (void)VekSetRxDescriptorType(handle, 0);
    parameters->PacketFormat = TULM_FORMAT_ETHERNET;
    // One packet for each value of a VLAN ID; TestPortTags takes its number of passes from here.
    parameters->PacketsToSend = kVlanIds;
    parameters->VlanFilteringEnabled = true;
    // TagOf reads the tag from the received frame, so the controller must not take it out.
    parameters->VlanStrippingEnabled = false;

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running VLAN test with disabled VIDs\n");
    (void)VekResetAdapter(handle);
    // Set after the reset above, so that the reset does not undo it.
    _VekBrenqSetLoopbackMode(handle, TULM_LOOPBACK_SWITCH);
    // The answer is not used: without a link, the first packet fails to arrive and ends the test.
    WaitForTestLink(adapter, *parameters, stop);
    (void)VekReadAdapterMacAddress(handle, adapter->MacAddress);
    EnableUnits(adapter);
    (void)VekSetPromiscuousMode(handle, 0);

    ROUND_TRIP trip{adapter, parameters, stop};
    const VEK_STATUS status = TestPortTags(trip);

    _TulmDisableUnits(adapter);
    _VekBrenqSetLoopbackMode(handle, handle->LinkSettings.LoopbackMode);  // as it was
    (void)VekSetPromiscuousMode(handle, BRENQ_PROMISCUOUS_UNICAST | BRENQ_PROMISCUOUS_MULTICAST |
                                            BRENQ_PROMISCUOUS_BROADCAST);
    (void)VekStopAdapter(handle);
    adapter->TestState = TULM_STATE_IDLE;
    return status;
}

// The addresses are removed even when the generic test fails, and the status returned is that of
// the test.
VEK_STATUS _TulmBrenqTestRxFilters(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = _TulmGenericTestRxFilters(adapter, stop);
    RemoveTestedAddresses(adapter);
    return status;
}

// One function for both directions. With `enable` it tells the caller what it set up, 10 addresses
// in 10 pools of one queue each; without it, it takes the number of addresses to remove from the
// caller, who should pass back the same value.
VEK_STATUS _TulmBrenqSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                       uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                       bool enable) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint8_t base[sizeof adapter->MacAddress] = {};
    if (VekReadAdapterMacAddress(handle, base) != VEK_SUCCESS) {
        return Fail(TULM_HARDWARE_CONFIGURATION_FAILED, "Unable to get MAC address");
    }
    if (enable) {
        *addresses = *pools = kPools;
        *queues_per_pool = 1;
        *spread = 1;
    }
    // Both helpers return the text of the fault, or null for success, which the next statement
    // turns into a status.
    const char* fault = enable ? AddPools(handle, base) : RemovePools(handle, base, *addresses);
    return fault != nullptr ? Fail(TULM_HARDWARE_CONFIGURATION_FAILED, fault) : VEK_SUCCESS;
}

VEK_STATUS _TulmBrenqConfigureFiltersForTunneledPackets(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                                        TULM_TXRX_PARAMETERS* parameters) {
    return TraceTunnelFilter(ChangeTunnelFilter(adapter->VekHandle, true));
}

// The counterpart of the function above: it removes the filter instead of adding it. The status
// returned is that of the first removal.
VEK_STATUS _TulmBrenqConfigureFiltersForTunneledPacketsEx(TULM_ADAPTER_NODE* adapter,
                                                          uint32_t queue,
                                                          TULM_TXRX_PARAMETERS* parameters) {
    const VEK_STATUS status = ChangeTunnelFilter(adapter->VekHandle, false);
    (void)ChangeTunnelFilter(adapter->VekHandle, false);
    return TraceTunnelFilter(status);
}

// `good` is written only when the status is success, so a caller must look at the status first. A
// checksum error that the controller reports is not a failure here but makes `good` false.
VEK_STATUS _TulmBrenqCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                 TULM_TXRX_PARAMETERS* parameters,
                                                 TULM_STOP_WORD* stop, bool* good) {
    const VEK_STATUS missing = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    const PACKET_BUFFER frame;
    if (frame == nullptr) return VEK_ALLOCATION_FAILED;
    const uint32_t queue = VekGetCurrentRxQueue(adapter->VekHandle);
    if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) {
        return missing;
    }
    uint32_t descriptor[kDescriptorDwords] = {};
    uint32_t length = TULM_MAX_PACKET_SIZE;
    const VEK_STATUS status = VekReceiveDataAndDescriptorOnQueue(adapter->VekHandle, queue, frame,
                                                                 &length, nullptr, descriptor);
    if (status != VEK_SUCCESS) return status;
    // A packet meant for somebody else is treated like one that did not arrive.
    if (!_TulmIsPacketForAdapter(adapter, frame, parameters, queue)) return missing;
    if (GetBits(StatusOf(descriptor), RX_DONE_AND_LAST) == 0) {
        return Fail(TULM_PACKET_VALIDATION_FAILED,
                    "IPv4 checksum test failed to set IPCS in RX descriptor.");
    }
    *good = GetBits(StatusOf(descriptor), RX_CHECKSUM_ERRORS) == 0;
    return VEK_SUCCESS;
}

// Serves two tests and tells them apart by the enabled offloads. With SCTP CRC insertion on, it
// checks the CRC that the controller put into the frame; otherwise it checks whether the receive
// side noticed that a CRC was damaged on purpose.
VEK_STATUS _TulmBrenqCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                         uint32_t expected_crc, const uint8_t* frame,
                                         bool damaged) {
    const uint64_t status = StatusOf(descriptor);
    // The packet type is an 8-bit index into the table, whose entry says whether the controller
    // recognized SCTP. Both status bits must be set as well, so the field has to read 3.
    if (GetBits(brenq_ptype_table[GetBits(status, RX_PACKET_TYPE)], BRENQ_PACKET_TYPE_SCTP) == 0 ||
        GetBits(status, RX_DONE_AND_LAST) != MaxBits(RX_DONE_AND_LAST)) {
        return Fail(TULM_PACKET_VALIDATION_FAILED, "SCTP packet is not recognized.");
    }
    const bool reported_wrong = GetBits(status, RX_CHECKSUM_ERRORS) != 0;
    if ((VekGetEnabledOffloads(adapter->VekHandle) & VEK_CAPABILITY_SCTP_TX_CRC) != 0) {
        return CheckInsertedCrc(frame, expected_crc, reported_wrong);
    }
    const char* check =
        damaged ? "TestPass1: SCTP CRC error bit set" : "TestPass 0: SCTP CRC error bit not set";
    // The error flag has to equal `damaged`: a damaged packet without the flag fails, and so does
    // an intact packet with it.
    if (reported_wrong != damaged) {
        return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED),
                               TULM_TRACE_TEST_ERROR, "%s failed.\n", check);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s passed.\n", check);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmBrenqTestMultipleRxQueues(TULM_ADAPTER_NODE* adapter,
                                          TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    // The table has an entry for this test, so a caller gets a definite refusal.
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _TulmBrenqNotImplemented(TULM_ADAPTER_NODE* adapter) { return VEK_NOT_IMPLEMENTED; }
