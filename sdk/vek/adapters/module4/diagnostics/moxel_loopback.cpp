// The loopback tests of the 10 GbE cluster adapters: in the PHY and through a plug.
#include "entry/test_frame.h"
#include "families/loopback.h"
#include "module4/diagnostics/moxel_tests.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"
#include "tulm/tests.h"

namespace {

// The first try is included, so a test is repeated four times at most.
constexpr uint32_t kAttempts = 5;
// Upper bound of the random sizes in the preconfigured test.
constexpr uint32_t kLargestTestPacket = 1024;
constexpr uint32_t kNominalMegabits = 1000;

// Name opens the engine's trace lines, such as the "resetting and continuing" line that the tests
// count. ToBroadcast belongs together with AcceptBroadcastPackets, which the callers set: without
// it the adapter would not take its own frames back.
constexpr TULM_LOOPBACK_ENGINE kEngine = {
    .Name = "_TulmMoxelLoopback",
    .StatisticsSize = sizeof(VEK_MOXEL_STATISTICS),
    .ToBroadcast = true,
};

// True when all of `bits` are set. The status of the read is dropped, but `value` starts at 0, so
// a read that fails without storing anything counts as lanes that are not ready.
bool LanesShow(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t bits) {
    uint32_t value = 0;
    (void)VekReadIndirectRegister(handle, _VekMoxelLaneRegister(handle, reg), &value);
    return (value & bits) == bits;
}

}  // namespace

VEK_STATUS _TulmMoxelLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                              const uint8_t* data, TULM_STOP_WORD* stop) {
    // Null parameters are not refused here but passed on to the engine.
    if (parameters != nullptr) parameters->AcceptBroadcastPackets = true;
    return _TulmRunLoopbackEngine(kEngine, adapter, parameters, settings, data_length, data, stop);
}

// Each attempt clears the statistics, sets the mode, runs the engine and ends the loopback. A
// reset of the adapter stands between two attempts. The status of the last attempt is returned.
VEK_STATUS _TulmMoxelTestLoopbackInMode(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_LINK_SETTINGS present;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        (void)VekClearAdapterStatistics(handle);
        // True in the first attempt at most: afterwards `settings` points to `present`, and later
        // attempts use that one reading again.
        if (settings == nullptr) {
            (void)ReadLinkSettings(adapter, &present);
            settings = &present;
        }
        // Set anew each time, because _TulmEndLoopback was given the same record in the attempt
        // before. If the caller passed settings, it is the caller's record that changes.
        settings->LoopbackMode = mode;
        status = _TulmMoxelLoopback(adapter, parameters, settings, data_length, data, stop);
        _TulmEndLoopback(adapter, settings);
        // Only missing packets are worth another attempt. Success, a damaged packet or a failed
        // setup would not be helped by a reset and end the loop at once. A fifth attempt without
        // packets still resets the adapter before the status is returned.
        if (status != TULM_PACKET_NOT_RECEIVED || IsStopped(stop)) break;
        (void)VekResetAdapter(handle);
    }
    return status;
}

VEK_STATUS _TulmMoxelTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                     const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmMoxelTestLoopbackInMode(adapter, parameters, settings, data_length, data, stop,
                                        TULM_LOOPBACK_PHY);
}

// Reads the link settings before the test and gives them to _TulmEndLoopback afterwards, whether
// the test passed or not. The test works on its own parameters, so no parameters of a caller are
// changed.
VEK_STATUS _TulmMoxelPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool extended,
                                               TULM_STOP_WORD* stop) {
    VEK_LINK_SETTINGS kept;
    (void)ReadLinkSettings(adapter, &kept);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmMoxelPreconfiguredLoopbackTest\n");
    TULM_TXRX_PARAMETERS parameters = PreconfiguredLoopbackParameters();
    parameters.MaxRandomPacketSize = kLargestTestPacket;
    parameters.AcceptBroadcastPackets = true;
    const VEK_STATUS status =
        phy ? _TulmCallLoopbackEntry(adapter, "PHY", TulmTestPhyLoopback, parameters, stop)
            : _TulmCallLoopbackEntry(adapter, "MAC", TulmTestMacLoopback, parameters, stop);
    _TulmEndLoopback(adapter, &kept);
    return status;
}

VEK_STATUS _TulmMoxelPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      TULM_STOP_WORD* stop) {
    return _TulmMoxelPreconfiguredLoopbackTest(adapter, phy, false, stop);
}

VEK_STATUS _TulmMoxelTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                          const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                          TULM_STOP_WORD* stop) {
    // Both refusals come before `text` is touched, so a caller finds its old content there.
    if (counts == nullptr) return VEK_INVALID_PARAMETER;
    if (counts->At1Gbps == 0) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_ERROR | VEK_TRACE_ENTRY,
                               "Incorrect number of packets set for all supported speeds");
    }
    // Emptied first, so a run that writes no message leaves an empty string and not the text of an
    // earlier one.
    if (text != nullptr) text[0] = '\0';
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "External loopback at 10Gig running.\n");
    // The status goes through unchanged, and the line is for the trace on failure.
    return VekTraceFailure(
        _TulmMoxelExternalLoopbackAtSpeed(adapter, kNominalMegabits, counts->At1Gbps, text, stop),
        TULM_TRACE_TEST_ERROR, "External loopback at 10Gig failed. Quitting\n");
}

VEK_STATUS _TulmMoxelExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                             uint32_t packets, char* text, TULM_STOP_WORD* stop) {
    TULM_EXTERNAL_LOOPBACK_RUN run = {.Megabits = megabits,
                                      .ForcedSpeed = TULM_ANY_FORCED_SPEED,
                                      .Parameters = ExternalLoopbackParameters(packets)};
    // Set here because this path does not go through _TulmMoxelLoopback, which does it for the
    // other tests.
    run.Parameters.AcceptBroadcastPackets = true;
    return _TulmRunExternalLoopback(adapter, run, text, stop);
}

// Looks once and does not wait for the lanes to come up. If they are not in step, the second
// register is not read.
bool _TulmMoxelCheckLaneStatus(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)_VekReadMacRegister32Value(handle, MOXEL_RESET);
    return LanesShow(handle, MOXEL_LANE_SYNC, MOXEL_LANE_SYNC_ALL) &&
           LanesShow(handle, MOXEL_LANE_STATUS, MOXEL_LANE_STATUS_UP);
}
