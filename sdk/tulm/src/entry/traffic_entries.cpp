// The packet tests on one adapter, and those between two stations at a speed of the caller's
// choice.
#include "tulm/traffic_entries.h"

#include "engine/engine.h"
#include "engine/stations.h"
#include "engine/traffic_tests.h"
#include "entry/parameter_sets.h"
#include "entry/test_frame.h"
#include "generic/generic.h"
#include "generic/link.h"
#include "tulm/test_support.h"
#include "vek/link.h"

namespace {

// The time a started adapter gets before the lock-step test first waits for its link.
constexpr uint32_t kLockStepStartMs = 1500;
// The size of the buffer that stands in for a destination the caller left out.
constexpr uint32_t kMacAddressSize = 6;

// The pause after each packet that a station at this speed can keep up with, in microseconds.
constexpr uint32_t kPacingAt10 = 500;
constexpr uint32_t kPacingAt100 = 300;
// Pacing also falls back to this for a speed that is neither 10 nor 100 Mb/s.
constexpr uint32_t kPacingAt1G = 2;

// The format carries more than the pattern, so the pattern is taken out of it before comparing.
bool WantsCustomData(const TULM_TXRX_PARAMETERS& parameters) {
    return TulmDataPattern(parameters.PacketFormat) == TULM_PATTERN_CUSTOM;
}

// These three treat half and full duplex alike; callers that care about the duplex compare the
// speed itself.
bool Is10(uint32_t speed) { return speed == VEK_SPEED_10M_HALF || speed == VEK_SPEED_10M; }
bool Is100(uint32_t speed) { return speed == VEK_SPEED_100M_HALF || speed == VEK_SPEED_100M; }
bool Is1G(uint32_t speed) { return speed == VEK_SPEED_1G_HALF || speed == VEK_SPEED_1G; }

// For example, VEK_SPEED_100M_HALF gives 300 and VEK_SPEED_1G gives 2.
uint32_t Pacing(uint32_t speed) {
    if (Is10(speed)) return kPacingAt10;
    return Is100(speed) ? kPacingAt100 : kPacingAt1G;
}

// What the tests between two stations send. Fields not set here are zero, so callers add their
// counts and pacing afterwards.
TULM_TXRX_PARAMETERS IeeeFrameParameters() {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketSize = 1024;
    parameters.PacketFormat = TULM_FORMAT_IEEE_TEST_FRAME;
    parameters.GenerateRandomPacketData = true;
    return parameters;
}

TULM_TXRX_PARAMETERS CommandedParameters() {
    TULM_TXRX_PARAMETERS parameters = IeeeFrameParameters();
    parameters.AcceptBroadcastPackets = true;
    parameters.DisableK1 = true;
    return parameters;
}

// Resets the adapter for a test at a speed of the caller's choice. `Settings` are those that the
// link had, with autonegotiation on and without the loopback of an earlier test.
struct SPEED_TEST {
    // The members are initialized before the body runs, so offloads and link settings are read
    // before the reset can change them.
    explicit SPEED_TEST(const TULM_ADAPTER_NODE* adapter) : Offloads(adapter), Own(adapter) {
        (void)VekResetAdapter(adapter->VekHandle);
        // Changed in Own and not just in the copy, so the settings kept there have no loopback
        // either. The copy has to come after this line. Autonegotiation is switched on in the copy
        // alone, and Own keeps what the link had.
        Own.Settings.LoopbackMode = TULM_LOOPBACK_NONE;
        Settings = Own.Settings;
        Settings.AutoNegEnabled = 1;
    }

    const SAVED_OFFLOADS Offloads;
    // Not const, because the constructor takes the loopback out of it.
    SAVED_LINK_SETTINGS Own;
    VEK_LINK_SETTINGS Settings;
};

// Only 10 Mb/s switches autonegotiation off. At higher speeds it stays as SPEED_TEST set it, on,
// and the forced speed is filled in beside the advertised one.
void AdvertiseAndForce(VEK_LINK_SETTINGS* settings, uint32_t speed) {
    settings->AutoNegAdvertisedSpeedDuplex = speed;
    settings->ForcedSpeedDuplex = speed;
    if (Is10(speed)) settings->AutoNegEnabled = 0;
}

VEK_STATUS RepeatLockStep(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                          const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                          TULM_STOP_WORD* stop) {
    // Spans all rounds, so the test state does not drop to idle between two of them.
    const TEST_IN_PROGRESS test(adapter);
    VEK_STATUS status;
    // Runs at least once. Another round follows only when a packet went missing, the caller wants
    // to go on after that, and no stop has come; other failures end it at once.
    do {
        status = CallSlot(adapter, &SLOTS::TestTransmitAndReceiveLockStep, parameters, destination,
                          data_length, data, stop);
    } while (status == TULM_PACKET_NOT_RECEIVED && parameters->ContinueOnMissingPacket &&
             !IsStopped(stop));
    return status;
}

}  // namespace

VEK_STATUS TulmTestTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                            VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                            uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_PACKETS);
    // Parameters and custom data are checked before the stop word is cleared, so a refusal here
    // leaves the caller's word as it was. A null adapter is noticed after the clearing.
    if (parameters == nullptr) return VEK_INVALID_PARAMETER;
    // A custom pattern has nothing to repeat without data, so both the pointer and a length are
    // required.
    if (WantsCustomData(*parameters) && (data == nullptr || data_length == 0))
        return VEK_INVALID_PARAMETER;
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(TULM_TRACE_PACKETS, "Setting queues: TX Queue: %d, RX Queue: %d\n",
                  parameters->TxQueueNumber, parameters->RxQueueNumber);
    // RunTest saves the offloads as well, but only after the start below. Saving them here covers
    // what the start changes.
    const SAVED_OFFLOADS offloads(adapter);
    SelectQueues(adapter, *parameters);
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, false);
    return RunTest(adapter, &SLOTS::TestTransmit, parameters, settings, destination, data_length,
                   data, word);
}

VEK_STATUS TulmTestTransmitAndReceive(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                                      uint16_t data_length, const uint8_t* data,
                                      TULM_STOP_WORD* stop) {
    VekTraceEntry();
    // Cleared before the arguments are checked, so the word reads 0 even when the call is refused.
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    SelectQueues(adapter, *parameters);
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    // The test runs whatever the start returned, because that status is dropped.
    return RunTest(adapter, &SLOTS::TestTransmitAndReceive, parameters, settings, destination,
                   data_length, data, word);
}

// Neither starts the adapter nor selects queues from the parameters. Custom data comes from the
// file, so the pattern requires a file name. A null adapter is caught by RunTest.
VEK_STATUS TulmTestCustomBlastTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                       VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                                       const char* payload_file, TULM_STOP_WORD* stop) {
    VekTraceEntry(TULM_TRACE_PACKETS, "TulmTestTransmit");
    const STOP_WORD word = ClearedStopWord(stop);
    if (parameters == nullptr || (WantsCustomData(*parameters) && payload_file == nullptr))
        return VEK_INVALID_PARAMETER;
    return RunTest(adapter, &SLOTS::TestCustomBlastTransmit, parameters, settings, destination,
                   payload_file, word);
}

VEK_STATUS TulmTestReceive(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                           VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                           TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    // A caller who keeps the adapter as it is also keeps its link: the settings are applied only
    // after a reset. The receive queue is selected in both cases.
    if (!parameters->DontResetAdapter) {
        (void)VekResetAdapter(adapter->VekHandle);
        ApplyLinkSettings(adapter, settings);
    }
    (void)VekSetCurrentRxQueue(adapter->VekHandle, parameters->RxQueueNumber);
    return RunTest(adapter, &SLOTS::TestReceive, parameters, settings, data_length, data, word);
}

VEK_STATUS TulmTestReceiveDump(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               uint8_t* destination, TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    SelectQueues(adapter, *parameters);
    // A local array, so it lasts until the slot has returned. What the slot writes there is
    // dropped when the caller gave no destination.
    uint8_t own[kMacAddressSize] = {};
    return RunTest(adapter, &SLOTS::TestReceiveDump, parameters, GivenOr(destination, own), word);
}

VEK_STATUS TulmTestTransmitAndReceiveLockStep(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters,
                                              VEK_LINK_SETTINGS* settings,
                                              const uint8_t* destination, uint16_t data_length,
                                              const uint8_t* data, TULM_STOP_WORD* stop) {
    // The stop word is required, because the result at the end is decided by it.
    if (adapter == nullptr || parameters == nullptr || stop == nullptr)
        return VEK_INVALID_PARAMETER;
    *stop = 0;
    // Asked this early, or a stop would make a test pass that the family does not have.
    if (adapter->Functions.TestTransmitAndReceiveLockStep == nullptr) return VEK_NOT_IMPLEMENTED;
    // Taken before the start, for the same reason as in TulmTestTransmit.
    const SAVED_OFFLOADS offloads(adapter);
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    // Done after the start, so that counts from the start itself do not remain in the statistics.
    if (parameters->ClearStatsCounts) (void)TulmClearAdapterStatistics(adapter);
    VekDelayMilliseconds(kLockStepStartMs);
    const VEK_STATUS status =
        _TulmWaitForValidLink(adapter, stop, 0, parameters->IgnoreLinkStatus)
            ? RepeatLockStep(adapter, parameters, destination, data_length, data, stop)
            : VEK_NO_LINK;
    // A stop by the caller counts as a pass, whatever the status was, even VEK_NO_LINK from a wait
    // that was cut short.
    return IsStopped(stop) ? VEK_SUCCESS : status;
}

// A single run of the slot: no wait for the link, no repeat after a missing packet, no clearing of
// statistics. The caller's stop word is optional and is passed on without being cleared.
VEK_STATUS TulmTransmitAndReceiveLockStep(TULM_ADAPTER_NODE* adapter,
                                          TULM_TXRX_PARAMETERS* parameters,
                                          const uint8_t* destination, uint16_t data_length,
                                          const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_OFFLOADS offloads(adapter);
    SelectQueues(adapter, *parameters);
    (void)_TulmStartAdapterForTest(adapter, parameters, nullptr, true);
    return RunTest(adapter, &SLOTS::TestTransmitAndReceiveLockStep, parameters, destination,
                   data_length, data, STOP_WORD(stop));
}

VEK_STATUS TulmTestTransmitWithConfirm(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                       uint32_t packet_count, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const STOP_WORD word = ClearedStopWord(stop);
    TULM_TXRX_PARAMETERS parameters = IeeeFrameParameters();
    parameters.PacketsToSend = packet_count;
    // Resets the adapter, and has to stay in scope until RunTest returns because `settings` refers
    // into it.
    SPEED_TEST speed_test(adapter);
    VEK_LINK_SETTINGS& settings = speed_test.Settings;
    // VEK_SPEED_1G_HALF is not among these and takes the other branch, like an unknown speed. 100
    // Mb/s and 1 Gb/s are only advertised; 10 Mb/s is also forced, with autonegotiation off.
    if (Is10(speed) || Is100(speed) || speed == VEK_SPEED_1G) {
        parameters.PacketPacingMicrosecondValue = Pacing(speed);
        settings.AutoNegAdvertisedSpeedDuplex = speed;
        if (Is10(speed)) AdvertiseAndForce(&settings, speed);
    } else {
        // No speed is forced, the link keeps the advertisement it had, and the pacing stays 0.
        settings.ForcedSpeedDuplex = 0;
    }
    return RunTest(adapter, &SLOTS::TestTransmitWithConfirm, &settings, &parameters, word);
}

VEK_STATUS TulmTestReceivePackets(TULM_ADAPTER_NODE* adapter, uint32_t speed, uint32_t packet_count,
                                  TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const STOP_WORD word = ClearedStopWord(stop);
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketsToReceive = packet_count;
    SPEED_TEST speed_test(adapter);
    VEK_LINK_SETTINGS& settings = speed_test.Settings;
    if (Is10(speed)) {
        // Keeps the duplex that the caller chose. The next two branches do not: 100 Mb/s is set to
        // half duplex and 1 Gb/s to full, whichever variant was asked for.
        AdvertiseAndForce(&settings, speed);
    } else if (Is100(speed)) {
        AdvertiseAndForce(&settings, VEK_SPEED_100M_HALF);
    } else if (Is1G(speed)) {
        AdvertiseAndForce(&settings, VEK_SPEED_1G);
    } else {
        settings.ForcedSpeedDuplex = 0;
    }
    return RunTest(adapter, &SLOTS::TestReceivePackets, &settings, &parameters, word);
}

// Goes straight to the engine and not through a slot, so it has to show the running test by
// itself. The same packet count is used for both directions.
VEK_STATUS TulmTestCommandedReceive(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                    uint32_t packet_count, TULM_STOP_WORD* stop,
                                    TULM_IEEE_STATISTICS* summary) {
    if (adapter == nullptr || summary == nullptr) return VEK_INVALID_PARAMETER;
    const STOP_WORD word = ClearedStopWord(stop);
    TULM_TXRX_PARAMETERS parameters = CommandedParameters();
    parameters.PacketsToSend = packet_count;
    parameters.PacketsToReceive = packet_count;
    SPEED_TEST speed_test(adapter);
    VEK_LINK_SETTINGS& settings = speed_test.Settings;
    // Passed on as given: an unusual speed is advertised without a check.
    settings.AutoNegAdvertisedSpeedDuplex = speed;
    const TEST_IN_PROGRESS test(adapter);
    return _TulmCommandedReceive(adapter, &settings, &parameters, word, summary);
}

VEK_STATUS TulmTestCommandedTransmit(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                     TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const STOP_WORD word = ClearedStopWord(stop);
    TULM_TXRX_PARAMETERS parameters = CommandedParameters();
    // Uses the caller's speed, which gives the same pause for both duplexes: 500 at 10 Mb/s, 300
    // at 100 Mb/s and 2 otherwise.
    parameters.PacketPacingMicrosecondValue = Pacing(speed);
    parameters.ConfirmEveryTransmit = true;
    SPEED_TEST speed_test(adapter);
    VEK_LINK_SETTINGS& settings = speed_test.Settings;
    settings.AutoNegAdvertisedSpeedDuplex = speed;
    // Half duplex becomes full at 10 and 100 Mb/s: VEK_SPEED_10M_HALF is advertised as
    // VEK_SPEED_10M. Other speeds keep the value set above.
    if (Is10(speed)) settings.AutoNegAdvertisedSpeedDuplex = VEK_SPEED_10M;
    if (Is100(speed)) settings.AutoNegAdvertisedSpeedDuplex = VEK_SPEED_100M;
    const TEST_IN_PROGRESS test(adapter);
    return _TulmCommandedTransmit(adapter, &settings, &parameters, word);
}

VEK_STATUS TulmTestSender(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                          VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                          TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // The settings go onto the adapter as it stands, with no reset before them.
    ApplyLinkSettings(adapter, settings);
    return RunTest(adapter, &SLOTS::TestSender, packet_count, settings, data_length, data, word);
}

VEK_STATUS TulmTestResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const STOP_WORD word = ClearedStopWord(stop);
    if (adapter == nullptr || parameters == nullptr) return VEK_INVALID_PARAMETER;
    SelectQueues(adapter, *parameters);
    return RunTest(adapter, &SLOTS::TestResponder, parameters, settings, word);
}

VEK_STATUS TulmTestTimesyncMode(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                                TULM_STOP_WORD* stop) {
    if (adapter == nullptr || timesync == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // Checked before anything is changed, so an adapter without time stamping keeps its queues and
    // clock.
    if (!VekIsCapabilitySupported(handle,
                                  VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_TIME_SYNC_ROLES)) {
        return _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
    }
    SelectQueues(adapter, timesync->Parameters);
    (void)VekSetTimeSyncMasterMode(handle, timesync->Slave);
    (void)VekSetTimeSyncClockPeriod(handle, &timesync->ClockPeriod);
    // A request on the way in and an answer on the way out: it turns false when the clock output
    // could not be set. The test runs either way.
    if (timesync->ClockOut) {
        timesync->ClockOut =
            VekSetTimeSyncSdpClockOut(handle, &timesync->ClockOutPeriod, 1) == VEK_SUCCESS;
    }
    const SAVED_OFFLOADS saved_offloads(adapter);
    const SAVED_DESCRIPTOR_TYPES saved_types(adapter);
    // The parameters belong to the caller, so the offloads changed for this test are put back
    // before returning. The two saved objects above take care of the adapter's side.
    const VEK_CAPABILITY_MASK offloads = timesync->Parameters.EnableOffloads;
    // Queues stamp only when the start finds the offload on, and some only extended descriptors.
    timesync->Parameters.EnableOffloads |= VEK_CAPABILITY_TIME_SYNC;
    (void)VekSetChecksumOffload(handle, timesync->Parameters.EnableOffloads);
    (void)VekSetTxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
    (void)_TulmStartAdapterForTest(adapter, &timesync->Parameters, nullptr, true);
    // Both slots take the same arguments, so one call serves either role.
    const auto slot =
        timesync->Slave == 0 ? &SLOTS::TestTimesyncMasterMode : &SLOTS::TestTimesyncSlaveMode;
    const VEK_STATUS status = RunTest(adapter, slot, timesync, STOP_WORD(stop));
    timesync->Parameters.EnableOffloads = offloads;
    return status;
}

// Without an adapter there is no link to wait for, so the answer is false. The last argument keeps
// the link status from being ignored.
bool TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout) {
    return adapter != nullptr && _TulmWaitForValidLink(adapter, STOP_WORD(stop), timeout, false);
}

VEK_STATUS TulmWaitForBridgePacket(TULM_ADAPTER_NODE* adapter, uint32_t timeout, bool* found,
                                   TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    // Covers the whole wait, whichever way it ends.
    const SAVED_OFFLOADS offloads(adapter);
    return _TulmWaitForBridgePacket(adapter, timeout, found, stop);
}

uint32_t TulmTestTimeToLink(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                            TULM_STOP_WORD* stop) {
    // A missing adapter gives 0, since the return value is a time and has no room for a status.
    return adapter != nullptr ? _TulmTestTimeToLink(adapter, settings, stop) : 0;
}
