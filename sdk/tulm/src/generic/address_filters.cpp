#include "generic/address_filters.h"

#include <algorithm>
#include <array>

#include "generic/loopback_steps.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kMostFilters = 6;
constexpr uint32_t kArrivalMs = 500;

struct ADDRESS_KIND {
    uint8_t FirstByte;
    uint32_t PromiscuousMode;
    const char* Name;
};

constexpr ADDRESS_KIND kKinds[] = {
    {0, 1, "Unicast"},
    {1, 2, "Multicast"},
};

// Some adapters have fewer; a family that does not count them has enough.
uint32_t CountFilters(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = VekGetReceiveAddressCount(handle);
    return count != 0 ? std::min(count, kMostFilters) : kMostFilters;
}

void Trace(const char* text) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmGenericTestRxFilters: %s\n", text);
}

std::array<uint8_t, 6> AddressOf(const TULM_ADAPTER_NODE* adapter, const ADDRESS_KIND& kind,
                                 uint8_t number) {
    const uint8_t* own = adapter->MacAddress;
    return {kind.FirstByte, own[1], own[2], own[3], own[4], number};
}

// Leaves the last one, which no filter takes, in `packet`.
VEK_STATUS SendToEachAddress(TULM_ADAPTER_NODE* adapter, const ADDRESS_KIND& kind, uint32_t filters,
                             uint8_t* packet) {
    for (uint8_t number = 0; number <= filters; ++number) {
        const auto to = AddressOf(adapter, kind, number);
        TulmBuildPacketWithFormat(adapter, to.data(), TULM_HEADER_PLAIN, TULM_PATTERN_INCREMENTING,
                                  TULM_TEST_PACKET_SIZE, nullptr, 0, packet);
        const VEK_STATUS status = VekTransmitDataAndConfirm(adapter->VekHandle, packet,
                                                            TULM_TEST_PACKET_SIZE, 0, nullptr);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_DIAGNOSTICS,
                                   "_TulmGenericTestRxFilters: Unable to transmit packets - %s\n",
                                   VekDescribeStatus(status));
        }
        VekDebugPrint(
            VEK_TRACE_DIAGNOSTICS,
            "_TulmGenericTestRxFilters: Sent packet %d to %02x-%02x-%02x-%02x-%02x-%02x\n", number,
            to[0], to[1], to[2], to[3], to[4], to[5]);
    }
    return VEK_SUCCESS;
}

VEK_STATUS JudgeCount(uint32_t count, uint32_t expected) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmGenericTestRxFilters: Debug: Sent %d packets received %d packets\n",
                  expected, count);
    if (count > expected) {
        return FailTest(TULM_UNEXPECTED_PACKET,
                        "_TulmGenericTestRxFilters: Error: Received unexpected packets. Negative "
                        "test failure\n");
    }
    if (count < expected) {
        return VekTraceFailure(
            _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), TULM_TRACE_TEST_ERROR,
            "_TulmGenericTestRxFilters: Error: Sent %d packets but only received %d packets\n",
            expected, count);
    }
    Trace("All expected packets received");
    Trace("All expected dropped packets dropped.");
    return VEK_SUCCESS;
}

VEK_STATUS Drain(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    Trace("Getting packets from Rx buffers");
    const PACKET_BUFFER scratch(true, TULM_TEST_PACKET_SIZE);
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t length = scratch != nullptr ? TULM_TEST_PACKET_SIZE : 0;
        (void)VekReceiveData(handle, scratch, &length, nullptr);
    }
    return scratch != nullptr ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS TestKind(TULM_ADAPTER_NODE* adapter, const ADDRESS_KIND& kind, uint8_t* packet) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmGenericTestRxFilters: Starting %s RX Filter Test\n",
                  kind.Name);
    const uint32_t filters = CountFilters(handle);
    for (uint8_t number = 0; number < filters; ++number)
        (void)VekWriteReceiveAddress(handle, number, AddressOf(adapter, kind, number).data());
    EnableUnits(adapter);
    (void)VekSetPromiscuousMode(handle, 0);
    const VEK_STATUS sent = SendToEachAddress(adapter, kind, filters, packet);
    VekDelayMilliseconds(1);
    if (sent != VEK_SUCCESS) return sent;

    Trace("Checking that Promiscuous mode enabled receives all packets");
    (void)VekSetPromiscuousMode(handle, kind.PromiscuousMode);
    (void)VekTransmitData(handle, packet, TULM_TEST_PACKET_SIZE, nullptr);
    VekDelayMilliseconds(kArrivalMs);
    const uint32_t count = WaitingFrames(adapter);
    // One for each filter, and one that only the promiscuous mode takes.
    const VEK_STATUS verdict = JudgeCount(count, filters + 1);
    return VekFirstFailure(verdict, Drain(handle, count));
}

VEK_STATUS TestKinds(TULM_ADAPTER_NODE* adapter) {
    adapter->TestState = TULM_STATE_WAITING_FOR_LINK;
    if (!TulmWaitForValidLink(adapter, nullptr, 0))
        return FailTest(VEK_NO_LINK, "_TulmGenericTestRxFilters: Error, no link!\n");
    const PACKET_BUFFER packet(true, TULM_TEST_PACKET_SIZE);
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    adapter->TestState = TULM_STATE_TRANSMITTING;

    VEK_STATUS result = VEK_SUCCESS;
    for (const ADDRESS_KIND& kind : kKinds) {
        const VEK_STATUS status = TestKind(adapter, kind, packet);
        if (status != VEK_SUCCESS) result = status;
    }
    // The first of a table's entries is the adapter's own address, which 1 GbE takes from there at
    // the next reset. With the others the port would take frames for them until then. Without a
    // table this would add filters.
    if (VekGetReceiveAddressCount(adapter->VekHandle) != 0) {
        constexpr uint8_t kNoAddress[6] = {};
        (void)VekWriteReceiveAddress(adapter->VekHandle, 0, adapter->MacAddress);
        for (uint32_t entry = 1; entry < CountFilters(adapter->VekHandle); ++entry)
            (void)VekWriteReceiveAddress(adapter->VekHandle, entry, kNoAddress);
    }
    return result;
}

}  // namespace

void _TulmGetFilteredAddresses(const TULM_ADAPTER_NODE* adapter, uint8_t (*addresses)[6]) {
    static_assert(TULM_FILTERED_ADDRESSES == std::size(kKinds) * kMostFilters);
    for (const ADDRESS_KIND& kind : kKinds) {
        for (uint8_t number = 0; number < kMostFilters; ++number)
            std::ranges::copy(AddressOf(adapter, kind, number), *addresses++);
    }
}

VEK_STATUS _TulmGenericTestRxFilters(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD*) {
    (void)VekResetAdapter(adapter->VekHandle);
    SetDescriptorTypes(adapter, TULM_LEGACY_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    Trace("Starting RX Filter Test");
    (void)_TulmResetLinkToDefaultLoopback(adapter, nullptr);
    const VEK_STATUS status = TestKinds(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
