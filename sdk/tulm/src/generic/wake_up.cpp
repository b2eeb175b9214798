/*
 * Sends three frames to the port itself with all wake-up filters on, and checks that none raises a
 * cause that does not fit it. For each frame TestFrames builds it, sets the filters, clears the
 * old causes, sends, waits for the frame to return and lets CheckCauses compare. The clearing has
 * to come before the send, or causes of the previous frame would be blamed on this one. Filters
 * and causes are cleared again at the end, whatever the result.
 */
#include "generic/wake_up.h"

#include "generic/loopback_steps.h"

namespace {

constexpr uint32_t WAKE_MAGIC_PACKET = 0x02, WAKE_EXACT_ADDRESS = 0x04;
constexpr uint32_t WAKE_MULTICAST = 0x08, WAKE_BROADCAST = 0x10;
constexpr uint32_t kEveryFilter = 0xF'00FF;  // four flexible ones and the eight basic causes
constexpr uint16_t kMagicPattern = 14;

struct WAKE_UP_FRAME {
    uint16_t Pattern;
    bool ToAdapter;
    // What the frame may raise, not what it must: a cause outside fails the test, a missing one
    // does not.
    uint32_t AllowedCauses;
    const char* Name;
};

// The masks come to 0x1A, 0x06 and 0x18. The two magic frames differ in their destination, so only
// the one sent to the adapter may report an exact address.
constexpr WAKE_UP_FRAME kFrames[] = {
    {kMagicPattern, false, WAKE_MAGIC_PACKET | WAKE_MULTICAST | WAKE_BROADCAST, "MAG / MC / BC"},
    {kMagicPattern, true, WAKE_MAGIC_PACKET | WAKE_EXACT_ADDRESS, "MAG / EX"},
    {TULM_PATTERN_RANDOM, false, WAKE_MULTICAST | WAKE_BROADCAST, "BC / MC"},
};

VEK_STATUS CheckCauses(VEK_ADAPTER_HANDLE handle, const WAKE_UP_FRAME& frame) {
    uint32_t causes = 0;
    const VEK_STATUS status = VekGetWakeUpStatus(handle, &causes);
    if (status != VEK_SUCCESS) return status;
    // For the frame with mask 0x06, causes 0x02 pass, while 0x0A leaves 0x08 and fails. No cause
    // at all passes too.
    if ((causes & ~frame.AllowedCauses) != 0) {
        return VekTraceFailure(_TulmMakeStatus(TULM_WAKE_UP_NOT_DETECTED), TULM_TRACE_TEST_ERROR,
                               "TulmTestWakeUpFilters: Error, filter check fail for %s.\n",
                               frame.Name);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TulmTestWakeUpFilters: Filter check for %s passed!\n",
                  frame.Name);
    return VEK_SUCCESS;
}

VEK_STATUS TestFrames(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                      TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr) return VEK_ALLOCATION_FAILED;

    for (const WAKE_UP_FRAME& frame : kFrames) {
        if (IsStopped(stop)) break;
        const uint16_t length = BuildPtpFrame(adapter, parameters, frame.Pattern, packet);
        // Writes over the destination address at the start of the frame. The frame is built anew
        // in each round, so this does not reach the next one.
        if (frame.ToAdapter) std::memcpy(packet, adapter->MacAddress, MAC_BYTES);
        VEK_STATUS status = VekSetWakeUpFilter(handle, kEveryFilter);
        if (status == VEK_SUCCESS) status = VekClearWakeUpStatus(handle);
        if (status != VEK_SUCCESS) return status;

        status = SendOnCurrentQueue(adapter, parameters, packet, length);
        if (status != VEK_SUCCESS)
            return FailTest(status, "TulmTestWakeUpFilters: Error, packet did not transmit.\n");
        status = received.PollCurrentQueue(adapter, parameters, stop);
        // A stop can end the poll early, so a missing frame counts as a failure only without one.
        if (status == TULM_PACKET_NOT_RECEIVED)
            return FailUnlessStopped(stop, status,
                                     "TulmTestWakeUpFilters: Packet was not received.\n");
        if (status != VEK_SUCCESS)
            return FailTest(status, "TulmTestWakeUpFilters: Packet validation error.\n");
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "TulmTestWakeUpFilters: Test successfully received packet.\n");
        status = CheckCauses(handle, frame);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

// The results of start and loopback are not looked at. If either leaves the port without traffic,
// it shows in TestFrames as a frame that was not sent or not received.
VEK_STATUS TulmTestWakeUpFilters(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running Wake Up Filters Test\n");
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    EnterLoopback(adapter, parameters, settings, stop);
    const VEK_STATUS status = TestFrames(adapter, parameters, stop);
    // Else any broadcast could wake the computer later on.
    (void)VekSetWakeUpFilter(adapter->VekHandle, 0);
    (void)VekClearWakeUpStatus(adapter->VekHandle);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
