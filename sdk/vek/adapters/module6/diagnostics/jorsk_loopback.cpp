// The tests of the switch's host interface that move packets.
#include "engine/receive_checks.h"
#include "engine/test_steps.h"
#include "families/loopback.h"
#include "module6/diagnostics/jorsk_tests.h"
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_queues.h"
#include "tulm/test_support.h"

namespace {

// The statistics size is taken from this family's own record, so it follows jorsk_hw_stats when
// that type changes.
constexpr TULM_LOOPBACK_ENGINE kEngine = {
    .Name = "_TulmJorskLoopback",
    .StatisticsSize = sizeof(jorsk_hw_stats),
    .RepeatsGoodRun = true,
};

// Runs the switch loopback with the transmit mode set to push. The caller has already checked both
// pointers. There is no early return between setting the mode and putting it back, so a failed run
// restores it too; keep it that way when adding steps.
VEK_STATUS RunInPushMode(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Using generic preconfigured Switch loopback\n");
    TULM_TXRX_PARAMETERS parameters = LoopbackParameters();
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nPush Mode Switch Loopback Test Beginning\n");
    *stop = 0;
    // Constructed ahead of the reset and, since locals are destroyed in reverse order, released
    // after in_progress. Its scope therefore covers the whole run.
    const SAVED_OFFLOADS offloads(adapter);
    (void)VekResetAdapter(handle);
    SelectQueues(adapter, parameters);
    // It needs a name: an unnamed temporary would be destroyed at the end of this line, before the
    // run begins.
    const TEST_IN_PROGRESS in_progress(adapter);
    (void)TulmClearAdapterStatistics(adapter);

    VekTraceEntry(TULM_TRACE_TEST_ENTRY, "_TulmJorskTestPushMode");
    // Read after the reset, so what is put back below is the mode the adapter had at this point.
    const uint32_t kept_mode = VekGetTxMode(handle);
    (void)_VekJorskSetTxMode(handle, JORSK_PUSH_MODE);  // the start takes it to the queues
    const VEK_STATUS status = _TulmTestLoopbackInMode(
        _TulmJorskLoopback, adapter, &parameters, nullptr, 0, nullptr, stop, TULM_LOOPBACK_SWITCH);
    (void)_VekJorskSetTxMode(handle, kept_mode);

    // Verification errors turn only a success into a failure. A run that already failed keeps its
    // own status, which tells more about the cause.
    if (status == VEK_SUCCESS && adapter->Statistics.VerificationErrors != 0) {
        return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    return status;
}

}  // namespace

// Also handed as a callback to _TulmTestLoopbackInMode, both here and in push mode, so its
// signature has to stay that of TULM_LOOPBACK_TEST.
VEK_STATUS _TulmJorskLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                              const uint8_t* data, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    return _TulmRunLoopbackEngine(kEngine, adapter, parameters, settings, data_length, data, stop);
}

VEK_STATUS _TulmJorskTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    return _TulmTestLoopbackInMode(_TulmJorskLoopback, adapter, parameters, settings, data_length,
                                   data, stop, mode);
}

// Fixes the mode, because TULM_LOOPBACK_TEST has no argument for it.
VEK_STATUS _TulmJorskTestSwitchLoopback(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmJorskTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                  TULM_LOOPBACK_SWITCH);
}

// Gives the shared runner the general TulmTestLoopback, not this family's _TulmJorskTestLoopback.
VEK_STATUS _TulmJorskPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      bool tso, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_TEST_ENTRY);
    return _TulmRunPreconfiguredLoopback(adapter, nullptr, TulmTestLoopback, tso, stop);
}

VEK_STATUS _TulmJorskPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                               TULM_STOP_WORD* stop) {
    return _TulmJorskPerformPreconfiguredLoopbackTest(adapter, phy, false, stop);
}

VEK_STATUS _TulmJorskTestPushMode(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    // The null checks come before IsStopped gets the pointer. A stop request must be noticed here,
    // because RunInPushMode sets the word to 0 and would erase it; it is answered with
    // VEK_INVALID_PARAMETER like a null pointer.
    const bool can_run = adapter != nullptr && stop != nullptr && !IsStopped(stop);
    return TraceResult("Push Mode Switch Loopback Test ending",
                       can_run ? RunInPushMode(adapter, stop) : VEK_INVALID_PARAMETER);
}

// *good is written only just before VEK_SUCCESS is returned; after any other status it still holds
// what the caller put there. A missing buffer, a wait without result and a foreign packet all give
// TULM_PACKET_NOT_RECEIVED, while a failing receive call passes on its own status.
VEK_STATUS _TulmJorskCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                 TULM_TXRX_PARAMETERS* parameters,
                                                 TULM_STOP_WORD* stop, bool* good) {
    const VEK_STATUS missing = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    const PACKET_BUFFER frame;
    const uint32_t queue = VekGetCurrentRxQueue(adapter->VekHandle);
    if (frame == nullptr ||
        _TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) {
        return missing;
    }
    uint32_t length = TULM_MAX_PACKET_SIZE;
    VEK_JORSK_RX_DESCRIPTOR descriptor{};
    const VEK_STATUS status = VekReceiveDataAndDescriptorOnQueue(adapter->VekHandle, queue, frame,
                                                                 &length, nullptr, &descriptor);
    if (status != VEK_SUCCESS) return status;
    // The descriptor's verdict is of use only for the test's own packet; a stray one would answer
    // for other data.
    if (!_TulmIsPacketForAdapter(adapter, frame, parameters, queue)) return missing;

    // This bit has to be looked at first. If the hardware checked nothing, a clear
    // JORSK_RX_STATUS_SUMS_WRONG would otherwise pass for good checksums.
    if (GetBits(descriptor.Status, JORSK_RX_STATUS_SUMS_CHECKED) == 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "IPv4 checksum test failed to set IPCS in RX descriptor.\n");
        return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    *good = GetBits(descriptor.Status, JORSK_RX_STATUS_SUMS_WRONG) == 0;
    return VEK_SUCCESS;
}
