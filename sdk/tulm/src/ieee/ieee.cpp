/*
 * Runs the IEEE compliance tests: picks the set-up and the stop for an adapter and sends the
 * traffic a test asks for. A run goes from the set-up, which fills a record, through the traffic
 * that the record describes, to a wait for the caller's stop word and then the stop. The stop word
 * is the only way to end a running test, so another thread must set it, or the caller beforehand.
 * The record belongs to one run; the stop gets only the adapter and finds out anew what it has to
 * undo.
 */
#include "ieee/ieee.h"

#include <optional>

#include "engine/engine.h"
#include "entry/test_frame.h"
#include "ieee/set_ups.h"
#include "packets/test_packet.h"
#include "tulm/test_support.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

// These three are told apart by their exact MAC and not by their module, because their set-up
// differs from that of the rest of the family.
constexpr VEK_MAC_TYPE kMacV345X = VekMakeMacType(VEK_MODULE_LORVEX, 5);
constexpr VEK_MAC_TYPE kMacV345A = VekMakeMacType(VEK_MODULE_LORVEX, 6);
constexpr VEK_MAC_TYPE kMacR863 = VekMakeMacType(VEK_MODULE_BRENQ, 3);

// The three bits above the lower 13 of the slot word: 0x2000 means function 1.
constexpr BIT_FIELD LOCATION_FUNCTION = Bits(15, 13);

constexpr uint32_t LANE_TESTS = 0x42B8;
// Lane 0 has bit 25, lane 3 has bit 28.
constexpr uint32_t LANE_TESTS_FIRST_ENABLE = 1u << 25;
constexpr uint32_t kLanes = 4;

constexpr uint32_t kRandomPattern = 1;
// Together with the pause this limits the tries for one packet to about 2 ms, after which the stop
// word is looked at again.
constexpr uint32_t kSendAttempts = 20;
constexpr uint32_t kSendPauseUs = 100;

void WaitForStop(const TULM_STOP_WORD* stop) {
    while (!IsStopped(stop)) VekDelayMicroseconds(1);
}

// -1: no module claims the adapter.
int32_t ModuleOf(const TULM_ADAPTER_NODE* adapter) {
    VEK_DEVICE_LOCATION location{};
    if (VekGetDeviceLocation(adapter->VekHandle, &location) != VEK_SUCCESS) return -1;
    return VekGetMacTypeFromLocation(&location);
}

// For the length of a test. A stop leaves the PHYs of these families at the test's speed or in
// their loopback, so their link is set up again.
std::optional<SAVED_LINK_SETTINGS> SaveTwistedPairLink(const TULM_ADAPTER_NODE* adapter,
                                                       uint32_t test) {
    // -1 equals neither module, so an adapter that no module claims has nothing saved.
    const int32_t module = ModuleOf(adapter);
    if (test == IEEE_STOP || (module != VEK_MODULE_K30X && module != VEK_MODULE_K20X)) return {};
    // Built in place inside the optional, so there is no temporary object of this type that would
    // end before the test does.
    return std::optional<SAVED_LINK_SETTINGS>(std::in_place, adapter);
}

// Returns the set-up to call and, as a side effect, notes the I2C address that IeeeSetupI2cPhyTest
// needs. A PHY on I2C takes precedence over the PHY identifier.
IEEE_SET_UP* SetUpOfEmbedded(TULM_ADAPTER_NODE* adapter, uint32_t phy,
                             TULM_IEEE_TEST_RECORD* record) {
    if (IeeeFindI2cPhyAddress(adapter, &record->I2cPhyAddress) == VEK_SUCCESS) {
        return IeeeSetupI2cPhyTest;
    }
    const bool copper = phy == VEK_PHY_ID_V345X || phy == VEK_PHY_ID_V345A;
    return copper ? IeeeSetupLorvexTest : IeeeSetupSidebandTest;
}

// The size in the record is replaced by the size really built, which is what gets sent and what
// the next build starts from. A size of 0 means failure.
bool BuildPacket(TULM_ADAPTER_NODE* adapter, TULM_IEEE_TEST_RECORD* record, uint8_t* packet) {
    record->PacketSize = _TulmBuildPacketWithFormat(adapter, nullptr, record->PacketType,
                                                    record->DataPattern, record->PacketSize,
                                                    record->Payload, record->PayloadLength, packet);
    return record->PacketSize != 0;
}

// Makes one pass even when it is stopped from the start.
VEK_STATUS SendUntilStopped(TULM_ADAPTER_NODE* adapter, TULM_IEEE_TEST_RECORD* record,
                            uint8_t* packet, const TULM_STOP_WORD* stop) {
    if (!BuildPacket(adapter, record, packet)) return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
    VEK_STATUS status = VEK_SUCCESS;
    do {
        // A send that fails, for example because no descriptor is free, is tried again with the
        // same packet.
        const bool sent = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kSendAttempts, kSendPauseUs, [&] {
            uint32_t control = TULM_SEND_END_OF_PACKET;
            status = VekTransmitData(adapter->VekHandle, packet, record->PacketSize, &control);
            return status == VEK_SUCCESS;
        });
        // Only a packet that went out is replaced by a new random one; other patterns send the
        // first packet again and again.
        if (sent && record->DataPattern == kRandomPattern &&
            !BuildPacket(adapter, record, packet)) {
            return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
        }
    } while (!IsStopped(stop));
    // The status of the last attempt; failures of earlier packets are not reported.
    return status;
}

// The two unit modes only turn a unit on and return at once. Packets are sent here until the stop,
// and a mode that is none of these needs no traffic.
VEK_STATUS RunTraffic(TULM_ADAPTER_NODE* adapter, TULM_IEEE_TEST_RECORD* record,
                      const TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (record->TrafficMode == IEEE_TRAFFIC_TRANSMIT_UNIT) return VekSetTransmitUnit(handle, 1);
    if (record->TrafficMode == IEEE_TRAFFIC_RECEIVE_UNIT) return VekSetReceiveUnit(handle, 1);
    if (record->TrafficMode != IEEE_TRAFFIC_PACKETS) return VEK_SUCCESS;

    (void)VekSetTransmitUnit(handle, 1);
    // The builder raises a size that does not hold the headers.
    auto* packet = static_cast<uint8_t*>(VekAllocateMemory(TULM_MAX_PACKET_SIZE));
    if (packet == nullptr) return VEK_ALLOCATION_FAILED;
    const SAVED_DESCRIPTION description(adapter);
    const VEK_STATUS status = SendUntilStopped(adapter, record, packet, stop);
    // The status is returned only after this, so the buffer is freed however the sending ended.
    VekFreeMemory(packet);
    return status;
}

}  // namespace

// Takes the port number from the PCI function. The location starts zeroed, so a failed call that
// leaves it alone gives port 0.
uint32_t IeeeGetPort(const TULM_ADAPTER_NODE* adapter) {
    VEK_DEVICE_LOCATION location{};
    (void)VekGetDeviceLocation(adapter->VekHandle, &location);
    return GetBits(uint32_t{location.Slot}, LOCATION_FUNCTION);
}

// The result is that of the stop alone. If the set-up fails, no traffic is sent, but the run still
// waits for the stop word and then stops the adapter.
VEK_STATUS IeeeRunTest(TULM_ADAPTER_NODE* adapter, uint32_t test, TULM_STOP_WORD* stop) {
    VekTraceEntry();
    // Must come before the set-up changes the link. It lives until the function returns and thus
    // past IeeeStopTest.
    const auto link = SaveTwistedPairLink(adapter, test);
    TULM_IEEE_TEST_RECORD record{};
    (void)TulmClearAdapterStatistics(adapter);
    if (IeeeSetupTest(adapter, test, &record) == VEK_SUCCESS) {
        (void)IeeeTransmitReceive(adapter, &record, stop);
    }
    WaitForStop(stop);
    return IeeeStopTest(adapter);
}

// For patterns made of the caller's two words. No packets are sent, and after a failed set-up it
// goes straight to the stop without waiting.
VEK_STATUS IeeeRunTestWithParameters(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t first,
                                     uint32_t second, TULM_STOP_WORD* stop) {
    const auto link = SaveTwistedPairLink(adapter, test);
    TULM_IEEE_TEST_RECORD record{};
    record.CustomWord[0] = first;
    record.CustomWord[1] = second;
    record.CustomWordCount = 2;
    if (IeeeSetupTest(adapter, test, &record) == VEK_SUCCESS) WaitForStop(stop);
    return IeeeStopTest(adapter);
}

VEK_STATUS IeeeSetupTest(TULM_ADAPTER_NODE* adapter, uint32_t test, TULM_IEEE_TEST_RECORD* record) {
    VekTraceEntry();
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_DEVICE_LOCATION location{};
    const VEK_STATUS located = VekGetDeviceLocation(handle, &location);
    const int32_t module = ModuleOf(adapter);
    const VEK_MAC_TYPE mac = VekGetMacType(handle);
    uint32_t phy = 0;
    (void)VekGetPhyId(handle, &phy);

    // The stop as a test number: its own result is dropped, and the caller learns only whether the
    // adapter could be located.
    if (test == IEEE_STOP) {
        (void)IeeeStopTest(adapter);
        return located;
    }
    // Has to come before the checks of the module, as these MACs belong to two of the modules
    // below and would get the family's general set-up.
    if (mac == kMacR863 || mac == kMacV345X || mac == kMacV345A) {
        return SetUpOfEmbedded(adapter, phy, record)(adapter, test, record);
    }
    if (module == VEK_MODULE_K30X) return IeeeSetupGigabitTest(adapter, test, record);
    if (module == VEK_MODULE_K20X) return IeeeSetupFastEthernetTest(adapter, test, record);
    if (module == VEK_MODULE_LORVEX) return IeeeSetupLorvexTest(adapter, test, record);
    if (module == VEK_MODULE_BRENQ) return IeeeSetupBrenqTest(adapter, test, record);
    // Also reached by an adapter that no module claims.
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS IeeeTransmitReceive(TULM_ADAPTER_NODE* adapter, TULM_IEEE_TEST_RECORD* record,
                               TULM_STOP_WORD* stop) {
    VekTraceEntry();
    // Returns early for the unit modes and after a failure; the wait below makes the call last
    // until the stop in those cases too.
    const VEK_STATUS status = RunTraffic(adapter, record, stop);
    while (!IsStopped(stop)) VekDelayMilliseconds(1);
    return status;
}

VEK_STATUS IeeeStopTest(TULM_ADAPTER_NODE* adapter) {
    VekTraceEntry();
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_DEVICE_IDS ids{};
    (void)VekGetDeviceIds(handle, &ids);
    const uint16_t device = ids.DeviceId;
    // Done in addition to the stop of the module, which follows below.
    if (device == VEK_DEVICE_V345X_K2) (void)IeeeStopSidebandTest(adapter);
    // These devices end here. Without an I2C PHY they give VEK_NOT_IMPLEMENTED and the stop of
    // their module is not called.
    if (device == VEK_DEVICE_R863_P3 || device == VEK_DEVICE_R863_P4 ||
        device == VEK_DEVICE_R863_P5 || device == VEK_DEVICE_R863_P6) {
        return IeeeStopI2cPhyTest(adapter);
    }
    const int32_t module = ModuleOf(adapter);
    if (module == VEK_MODULE_K30X) return IeeeStopTwistedPairTest(adapter);
    if (module == VEK_MODULE_LORVEX) return IeeeStopLorvexTest(adapter);
    if (module == VEK_MODULE_BRENQ) return IeeeStopBrenqTest(adapter);
    // What remains is the one family without a stop function: both of its units are turned on
    // again, as a test may have changed them.
    if (module != VEK_MODULE_K20X) return VEK_NOT_IMPLEMENTED;
    (void)VekSetTransmitUnit(handle, 1);
    return VekSetReceiveUnit(handle, 1);
}

// Writes one byte, 0 or 1, for each of the four lanes, so `enables` must have room for four. An
// adapter of another family leaves it untouched.
VEK_STATUS IeeeGetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint8_t* enables) {
    if (VekGetPhyType(handle) != VEK_MODULE_LORVEX) return VEK_NOT_IMPLEMENTED;
    uint32_t value = 0;
    (void)VekReadMacRegister32(handle, LANE_TESTS, &value);
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
        enables[lane] = (value & LANE_TESTS_FIRST_ENABLE << lane) != 0;
    }
    return VEK_SUCCESS;
}

// `enables` packs one byte for each lane, lane 0 lowest, and any value but 0 turns the lane on:
// 0x0001'0001 sets bits 25 and 27 and clears 26 and 28. The register's other bits are written back
// as they were read.
VEK_STATUS IeeeSetLaneTestEnables(VEK_ADAPTER_HANDLE handle, uint32_t enables) {
    if (VekGetPhyType(handle) != VEK_MODULE_LORVEX) return VEK_NOT_IMPLEMENTED;
    uint32_t value = 0;
    (void)VekReadMacRegister32(handle, LANE_TESTS, &value);
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
        const uint32_t bit = LANE_TESTS_FIRST_ENABLE << lane;
        value = (enables >> 8 * lane & 0xFF) != 0 ? value | bit : value & ~bit;
    }
    (void)VekWriteMacRegister32(handle, LANE_TESTS, value);
    return VEK_SUCCESS;
}
