#include "engine/lock_step.h"

#include <cstring>

#include "engine/lock_step_cycle.h"
#include "engine/receive_checks.h"
#include "entry/parameter_sets.h"
#include "packets/filter_packets.h"
#include "packets/offload_packet.h"

namespace {

constexpr VEK_CAPABILITY_MASK kRewritingOffloads =
    VEK_CAPABILITY_TSO | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_IPV4_CHECKSUM;
constexpr uint32_t kVlanIds = 4096;
constexpr uint32_t kToleratedMissingCycles = 10;
constexpr uint32_t kBatchPackets = 8;

struct CYCLE_END {
    VEK_STATUS Status;
    bool EndsRun = false;
};

// A run on the caller's thread.
struct RUN : LOCK_STEP_RUN {
    // The last failure, but for a failed receive call, which no form reports.
    VEK_STATUS Failure = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    // Without our packet: of the offload form in all, of the tolerant one in a row.
    uint32_t MissingCycles = 0;
    int64_t BurstBytes = 0;  // what the last burst sent

    // Of the offload form: what the packet must come back as, in one piece or in segments.
    uint8_t* Expected = nullptr;
    bool Segmented = false;
    uint32_t SegmentLengths[TULM_MAX_SEGMENTS] = {};
    uint32_t SegmentCount = 0;

    uint16_t BatchLengths[kBatchPackets] = {};
};

struct FORM {
    CYCLE_END (*Cycle)(RUN& run);
    const char* Name;
    const char* NameInSummary;
    bool ShortSummary = false;
    bool ParametersLast = false;  // printed behind the introduction
    bool Offloads = false;        // the hardware finishes the packets
    uint32_t Packets = 1;         // that the transmit buffer holds
};

void Trace(const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); }

VEK_STATUS RefuseMissingAdapter() {
    return VekTraceFailure(VEK_INVALID_PARAMETER, TULM_TRACE_TEST_ERROR,
                           "Invalid adapter node so test cannot be run\n");
}

void Introduce(const FORM& form, const TULM_TXRX_PARAMETERS& parameters) {
    VekTraceEntry(VEK_TRACE_DIAGNOSTICS, form.Name);
    Trace("This routine performs tx/rx in lock-step. This means");
    Trace("we TX one packet, poll for write-back to show packet is transmitted,");
    Trace("we poll hardware for a packet to receive, and we receive the packet");
    if (parameters.VerifyReceiveData)
        Trace("Then we byte compare the sent to the received packet.");
}

void TraceReturnCode(VEK_STATUS status) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "   Returning code 0x%08x - %s\n", status,
                  VekDescribeStatus(status));
}

void Summarise(const FORM& form, const TULM_STATISTICS& statistics, uint64_t to_send,
               VEK_STATUS status) {
    const auto line = [](const char* label, uint64_t count) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "   %s %d\n", label, Low32(count));
    };
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s Finish stats:\n", form.NameInSummary);
    if (form.ShortSummary) {
        line("PacketsSent =", statistics.PacketsSent);
        line("PacketsToSend:", to_send);
        line("PacketsReceived:", statistics.PacketsReceived);
    } else {
        line("PacketsSent:", statistics.PacketsSent);
        line("PacketsReceived:", statistics.PacketsReceived);
        line("PacketsToSend:", to_send);
        line("Verification Success:", statistics.VerificationSuccess);
    }
    line("Verification Errors:", statistics.VerificationErrors);
    TraceReturnCode(status);
}

CYCLE_END UnbuiltPacket() { return {_TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED), true}; }

bool WantsNewPacket(const PACKET_SOURCE& source) {
    return source.Builds == 0 || HasRandomDataOrSize(*source.Parameters);
}

VEK_STATUS SendOnChosenQueue(RUN& run) {
    const PACKET_SOURCE& source = run.Source;
    const uint32_t queue = SelectTransmitQueue(source.Adapter, source.Parameters);
    return TraceFailedSend(_TulmSendOnePacket(source.Adapter, source.Parameters, queue,
                                              source.Packet, source.Length, &run.Control),
                           queue);
}

// ---- The main form

VEK_STATUS CheckVlan(const LOCK_STEP_RUN& run, VEK_STATUS polled, uint32_t receive_status) {
    if (polled != VEK_SUCCESS) return polled;
    return _TulmCheckReceivedVlanTag(run.Source.Adapter, run.Source.Parameters, run.Control,
                                     receive_status, run.Vlan);
}

CYCLE_END PlainCycle(RUN& run) {
    PACKET_SOURCE& source = run.Source;
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    if (WantsNewPacket(source) || parameters->EnableOffloads != 0) {
        (void)_TulmsetIpSec(adapter, parameters, source.Builds);
        (void)_TulmBuildFiveTupleTestPacket(adapter, parameters, source.Builds);
        source.Build();
    }
    if (source.Length == 0) return UnbuiltPacket();
    (void)_TulmSetNextVlanTag(adapter, parameters, &run.Control, &run.Vlan);
    VEK_STATUS status = SendOnChosenQueue(run);
    if (status != VEK_SUCCESS) return {status, true};
    status = run.AwaitPacket(VekGetCurrentRxQueue(adapter->VekHandle), CheckVlan);
    return {status, run.IsEndedBy(status, parameters->ContinueOnMissingPacket)};
}

// ---- The form that tolerates management traffic

CYCLE_END TolerantCycle(RUN& run) {
    PACKET_SOURCE& source = run.Source;
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    const TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    if (WantsNewPacket(source) || parameters->EnableOffloads != 0) source.Build();
    if (source.Length == 0) return UnbuiltPacket();
    VEK_STATUS status = SendOnChosenQueue(run);
    if (status != VEK_SUCCESS) return {status, true};

    uint32_t length = TULM_MAX_PACKET_SIZE;
    status =
        _TulmPollForAndReceivePacket(adapter, parameters, VekGetCurrentRxQueue(adapter->VekHandle),
                                     run.Frame, &length, run.Stop, nullptr);
    if (status == TULM_PACKET_NOT_RECEIVED)
        return {run.GiveUp(0), !parameters->ContinueOnMissingPacket};
    if (status == TULM_PACKET_VALIDATION_FAILED) {
        Trace("Unexpected packet detected, possibly MNG packet. Ignoring");
        if (++run.MissingCycles <= kToleratedMissingCycles) return {VEK_SUCCESS};
        return {run.GiveUp(0), true};
    }
    run.MissingCycles = 0;
    if (!parameters->VerifyReceiveData ||
        _TulmComparePacketData(adapter, run.Frame, length, source.Packet, source.Length,
                               parameters->PacketVerifyPercentage)) {
        return {VEK_SUCCESS};
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Corrupted packet #%d detected\n",
                  Low32(run.PacketsReceived));
    status = _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    return {status, !parameters->ContinueAfterVerifyError || run.IsEndedBy(status, true)};
}

// ---- The two forms that receive by themselves

// Success: go on to receive. With ContinueAfterVerifyError that is so after a later time-out, too.
VEK_STATUS WaitForFrames(RUN& run, uint32_t queue, uint32_t attempt, const char* form,
                         const char* of) {
    if (_TulmWaitForReceiveResources(run.Source.Adapter, queue, TULM_RECEIVE_WAIT_MS, run.Stop) !=
        0)
        return VEK_SUCCESS;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "_TulmGenericTestTransmitAndReceiveLockStep%s - RxResources = 0, timed out retry "
                  "%d %s %d\n",
                  form, attempt, of, TULM_LOCK_STEP_POLLS);
    run.Failure = run.GiveUp(attempt);
    return attempt != 0 && run.Source.Parameters->ContinueAfterVerifyError ? VEK_SUCCESS
                                                                           : run.Failure;
}

VEK_STATUS TraceFailedReceive(VEK_STATUS status) {
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR, "VekReceiveData failed with %x - %s\n",
                           status, VekDescribeStatus(status));
}

bool IsOurs(const RUN& run) {
    if (_TulmIsPacketForAdapterOnQueue0(run.Source.Adapter, run.Frame, run.Source.Parameters))
        return true;
    Trace("Packet is not destined for me or header is corrupted");
    return false;
}

VEK_STATUS SendBurst(RUN& run) {
    const PACKET_SOURCE& source = run.Source;
    const VEK_ADAPTER_HANDLE handle = source.Adapter->VekHandle;
    _TulmSelectTestQueue(source.Adapter, source.Parameters, true);
    const int64_t wanted = source.Parameters->BytesPerTransmit;
    run.BurstBytes = 0;
    do {
        const bool more = wanted - run.BurstBytes > source.Length;
        uint32_t control = run.Control | (more ? TULM_SEND_MORE_FOLLOW : 0);
        const VEK_STATUS status =
            source.Parameters->ConfirmEveryTransmit
                ? VekTransmitDataAndConfirm(handle, source.Packet, source.Length,
                                            TULM_CONFIRM_POLLS, &control)
                : VekTransmitData(handle, source.Packet, source.Length, &control);
        if (status != VEK_SUCCESS) return TraceFailedSend(status);
        (void)_TulmCountTransmittedPacket(source.Adapter, source.Parameters);
        run.BurstBytes += source.Length;
    } while (run.BurstBytes < wanted && !IsStopped(run.Stop));
    PauseAfterPacket(*source.Parameters);
    return VEK_SUCCESS;
}

VEK_STATUS AwaitBurst(RUN& run) {
    const PACKET_SOURCE& source = run.Source;
    for (uint32_t attempt = 0; attempt < TULM_LOCK_STEP_POLLS; ++attempt) {
        VEK_STATUS status = WaitForFrames(run, 0, attempt, "Ex", "of");
        if (status != VEK_SUCCESS) return status;
        for (int64_t remaining = run.BurstBytes;;) {
            uint32_t length = TULM_MAX_PACKET_SIZE;
            status = VekReceiveData(source.Adapter->VekHandle, run.Frame, &length, nullptr);
            if (status != VEK_SUCCESS) return TraceFailedReceive(status);
            const bool ours = IsOurs(run);
            if (!ours || !run.Matches(length, source.Packet, source.Length)) {
                run.TraceBadFrame(ours);
                break;
            }
            ++source.Adapter->Statistics.PacketsReceived;
            remaining -= source.Length;
            if (remaining <= 0) return VEK_SUCCESS;
        }
    }
    return run.GiveUp(TULM_LOCK_STEP_POLLS);
}

CYCLE_END BurstCycle(RUN& run) {
    if (WantsNewPacket(run.Source)) run.Source.Build();
    if (run.Source.Length == 0) return UnbuiltPacket();
    VEK_STATUS status = SendBurst(run);
    if (status != VEK_SUCCESS) return {status, true};
    status = AwaitBurst(run);
    return {status, run.IsEndedBy(status, run.Source.Parameters->ContinueAfterVerifyError)};
}

void BuildOffloadPacket(RUN& run) {
    PACKET_SOURCE& source = run.Source;
    (void)_TulmsetIpSec(source.Adapter, source.Parameters, source.Builds++);
    source.Length =
        _TulmBuildOffloadTestPacket(source.Adapter, source.Parameters, source.Destination,
                                    source.DataLength, source.Data, source.Packet);
    run.SegmentCount = 0;
    if (source.Length == 0) return;
    if (VekIsOffloadEnabled(source.Adapter->VekHandle, VEK_CAPABILITY_TSO)) {
        const VEK_STATUS status =
            _TulmSegmentTsoPacket(source.Adapter, source.Packet, source.Length, run.Expected,
                                  run.SegmentLengths, &run.SegmentCount);
        if (status != VEK_SUCCESS) run.Failure = status;
    }
    run.Segmented = run.SegmentCount != 0;
    // The legacy type carries no offloads. What IPsec inserts cannot be expected here.
    if (_TulmNeedsOffloads(*source.Parameters, run.Segmented) &&
        !VekIsOffloadEnabled(source.Adapter->VekHandle, VEK_CAPABILITY_IPSEC)) {
        (void)VekSetTxDescriptorType(source.Adapter->VekHandle, TULM_EXTENDED_DESCRIPTORS);
    }
    if (run.Segmented) return;
    std::memcpy(run.Expected, source.Packet, source.Length);
    _TulmFinishOffloadTestPacket(source.Adapter, *source.Parameters, run.Expected, source.Length);
    run.SegmentLengths[0] = source.Length;
    run.SegmentCount = 1;
}

VEK_STATUS AwaitSegments(RUN& run) {
    const PACKET_SOURCE& source = run.Source;
    const VEK_ADAPTER_HANDLE handle = source.Adapter->VekHandle;
    uint32_t segment = 0, offset = 0;
    for (uint32_t attempt = 0; attempt < TULM_LOCK_STEP_POLLS; ++attempt) {
        const uint32_t queue = VekGetCurrentRxQueue(handle);
        VEK_STATUS status = WaitForFrames(run, queue, attempt, "WithTxOffload", "or");
        if (status != VEK_SUCCESS) return status;
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0;
        status = VekReceiveDataOnQueue(handle, queue, run.Frame, &length, &flags);
        if (status != VEK_SUCCESS) return TraceFailedReceive(status);

        const bool ours = IsOurs(run);
        const bool good =
            ours && run.PassesCrc(flags) &&
            run.Matches(length, run.Expected + offset, run.SegmentLengths[segment], run.Segmented);
        if (!good) {
            run.TraceBadFrame(ours);
            continue;
        }
        ++source.Adapter->Statistics.PacketsReceived;
        offset += run.SegmentLengths[segment];
        if (++segment >= run.SegmentCount) return VEK_SUCCESS;
    }
    return run.GiveUp(TULM_LOCK_STEP_POLLS);
}

CYCLE_END OffloadCycle(RUN& run) {
    const PACKET_SOURCE& source = run.Source;
    if (WantsNewPacket(source)) BuildOffloadPacket(run);
    if (source.Length == 0) return UnbuiltPacket();
    const uint32_t queue = VekGetCurrentTxQueue(source.Adapter->VekHandle);
    VEK_STATUS status = _TulmSendOnePacket(source.Adapter, source.Parameters, queue, source.Packet,
                                           source.Length, &run.Control);
    if (status != VEK_SUCCESS) return {TraceFailedSend(status), true};
    status = AwaitSegments(run);
    if (status == TULM_PACKET_VALIDATION_FAILED) TraceReturnCode(status);
    if (status == TULM_PACKET_NOT_RECEIVED) ++run.MissingCycles;
    return {status, run.IsEndedBy(status, source.Parameters->ContinueOnMissingPacket &&
                                              run.MissingCycles <= kToleratedMissingCycles)};
}

// ---- The form that sends a batch

uint8_t* BatchPacket(const RUN& run, uint32_t i) {
    return run.Source.Packet + i * TULM_MAX_PACKET_SIZE;
}

bool BuildBatch(RUN& run) {
    PACKET_SOURCE source = run.Source;
    for (uint32_t i = 0; i < kBatchPackets; ++i) {
        (void)_TulmsetIpSec(source.Adapter, source.Parameters, source.Builds);
        (void)_TulmBuildFiveTupleTestPacket(source.Adapter, source.Parameters, source.Builds);
        source.Packet = BatchPacket(run, i);
        source.Build();
        if (source.Length == 0) return false;
        run.BatchLengths[i] = source.Length;
    }
    run.Source.Builds = source.Builds;
    return true;
}

// A frame that is not the next of the batch begins a new pass, which waits for the same packet.
CYCLE_END AwaitBatch(RUN& run, uint32_t queue) {
    TULM_ADAPTER_NODE* adapter = run.Source.Adapter;
    const TULM_TXRX_PARAMETERS* parameters = run.Source.Parameters;
    VEK_STATUS result = VEK_SUCCESS;
    for (uint32_t pass = 0, next = 0; next < kBatchPackets;) {
        if (pass == TULM_LOCK_STEP_POLLS) return {run.GiveUp(pass)};
        if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, run.Stop) == 0) {
            VekDebugPrint(TULM_TRACE_TEST_ERROR, "RxResources = 0, timed out retry %d of %d\n",
                          pass, TULM_LOCK_STEP_POLLS);
            result = run.GiveUp(pass);
            if (pass++ == 0 || !parameters->ContinueAfterVerifyError || IsStopped(run.Stop)) break;
            continue;
        }
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0;
        const VEK_STATUS status =
            VekReceiveDataOnQueue(adapter->VekHandle, queue, run.Frame, &length, &flags);
        if (status != VEK_SUCCESS) return {TraceFailedReceive(status), true};

        const bool ours = _TulmIsPacketForAdapter(adapter, run.Frame, parameters, queue);
        if (ours && run.PassesCrc(flags) &&
            run.Matches(length, BatchPacket(run, next), run.BatchLengths[next])) {
            result = VekFirstFailure(result, CheckVlan(run, status, flags));
            ++adapter->Statistics.PacketsReceived;
            ++next;
            continue;
        }
        run.TraceBadFrame(ours);
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Status = %x.\n", status);
        ++pass;
    }
    return {result};
}

CYCLE_END BatchCycle(RUN& run) {
    TULM_ADAPTER_NODE* adapter = run.Source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = run.Source.Parameters;
    if ((WantsNewPacket(run.Source) || parameters->EnableOffloads != 0) && !BuildBatch(run)) {
        return UnbuiltPacket();
    }
    (void)_TulmSetNextVlanTag(adapter, parameters, &run.Control, &run.Vlan);
    const uint32_t queue = SelectTransmitQueue(adapter, parameters);
    for (uint32_t i = 0; i < kBatchPackets; ++i) {
        const VEK_STATUS status = _TulmSendOnePacket(
            adapter, parameters, queue, BatchPacket(run, i), run.BatchLengths[i], &run.Control);
        if (status != VEK_SUCCESS) return {TraceFailedSend(status, queue), true};
    }
    const CYCLE_END end = AwaitBatch(run, queue);
    return {end.Status,
            end.EndsRun || run.IsEndedBy(end.Status, parameters->ContinueOnMissingPacket)};
}

// ---- The run

constexpr FORM kPlain = {
    .Cycle = PlainCycle,
    .Name = "_TulmGenericTestTransmitAndReceiveLockStep",
    .NameInSummary = "_TulmGenericTransmitAndReceiveLockStep",
};
constexpr FORM kBurst = {
    .Cycle = BurstCycle,
    .Name = "_TulmGenericTestTransmitAndReceiveLockStepEx",
    .NameInSummary = "_TulmGenericTransmitAndReceiveLockStepEx",
    .ShortSummary = true,
};
constexpr FORM kTolerant = {
    .Cycle = TolerantCycle,
    .Name = "_TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance",
    .NameInSummary = "_TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance",
};
constexpr FORM kOffload = {
    .Cycle = OffloadCycle,
    .Name = "_TulmGenericTestTransmitAndReceiveLockStepWithTxOffload",
    .NameInSummary = "_TulmGenericTestTransmitAndReceiveLockStepWithTxOffload",
    .ShortSummary = true,
    .ParametersLast = true,
    .Offloads = true,
};

VEK_STATUS RunCycles(const FORM& form, PACKET_SOURCE source, TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    if (!WaitForTestLink(adapter, *source.Parameters, stop)) {
        return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                               "Quitting because no valid link or loopback state.\n");
    }
    DropWaitingFrames(adapter);
    _TulmDetermineAndRunTxRxCallback(adapter);
    adapter->TestState = TULM_STATE_EXCHANGING;
    const PACKET_BUFFER packet(true, form.Packets * TULM_MAX_PACKET_SIZE), frame,
        expected(form.Offloads, TULM_SEGMENT_AREA_BYTES);
    if (packet == nullptr || frame == nullptr || (form.Offloads && expected == nullptr))
        return VEK_NOT_ENOUGH_SPACE;
    _TulmDetermineAndRunTxRxCallback(adapter);
    adapter->TestState = TULM_STATE_EXCHANGING;

    const TULM_STATISTICS& statistics = adapter->Statistics;
    source.Packet = packet;
    RUN run{{source, frame, stop, statistics.PacketsReceived}};
    run.Expected = expected;
    LOCK_STEP_TARGETS targets{*source.Parameters};
    const RUN_COUNT count(adapter, source.Parameters);
    CYCLE_END end{run.Failure};
    while (!IsStopped(stop)) {
        _TulmDetermineAndRunTxRxCallback(adapter);
        end = form.Cycle(run);
        if (end.EndsRun) return end.Status;
        if (end.Status == TULM_PACKET_NOT_RECEIVED || end.Status == TULM_PACKET_VALIDATION_FAILED ||
            end.Status == TULM_VLAN_VALIDATION_FAILED) {
            run.Failure = end.Status;
        }
        if (targets.AreMet(count)) break;
    }
    return end.Status == VEK_SUCCESS ? VEK_SUCCESS : run.Failure;
}

VEK_STATUS Run(const FORM& form, const PACKET_SOURCE& source, TULM_STOP_WORD* stop) {
    if (source.Adapter == nullptr) return RefuseMissingAdapter();
    if (!form.ParametersLast) _TulmPrintTxrxParameters(source.Parameters);
    Introduce(form, *source.Parameters);
    if (form.ParametersLast) _TulmPrintTxrxParameters(source.Parameters);
    const VEK_STATUS status = RunCycles(form, source, stop);
    Summarise(form, source.Adapter->Statistics, source.Parameters->PacketsToSend, status);
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStep(TULM_ADAPTER_NODE* adapter,
                                                      TULM_TXRX_PARAMETERS* parameters,
                                                      const uint8_t* destination,
                                                      uint16_t data_length, const uint8_t* data,
                                                      TULM_STOP_WORD* stop) {
    VekTraceEntry();
    if (adapter == nullptr) return RefuseMissingAdapter();
    const FORM& form = _TulmUseTxOffloadLockStep(adapter, parameters) ? kOffload
                       : parameters->BytesPerTransmit != 0            ? kBurst
                                                                      : kPlain;
    return Run(form, {adapter, parameters, destination, data_length, data, nullptr}, stop);
}

VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStepEx(TULM_ADAPTER_NODE* adapter,
                                                        TULM_TXRX_PARAMETERS* parameters,
                                                        const uint8_t* destination,
                                                        uint16_t data_length, const uint8_t* data,
                                                        TULM_STOP_WORD* stop) {
    return Run(kBurst, {adapter, parameters, destination, data_length, data, nullptr}, stop);
}

VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStepWithTxOffload(
    TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, const uint8_t* destination,
    uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    return Run(kOffload, {adapter, parameters, destination, data_length, data, nullptr}, stop);
}

VEK_STATUS _TulmGenericTestTransmitAndReceiveLockStepWithMngTolerance(
    TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, const uint8_t* destination,
    uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    return Run(kTolerant, {adapter, parameters, destination, data_length, data, nullptr}, stop);
}

VEK_STATUS _TulmRunLockStepInBatches(const char* name, const char* name_in_summary,
                                     const PACKET_SOURCE& source, TULM_STOP_WORD* stop) {
    if (source.Adapter == nullptr) return RefuseMissingAdapter();
    const FORM batches = {.Cycle = BatchCycle,
                          .Name = name,
                          .NameInSummary = name_in_summary,
                          .Packets = kBatchPackets};
    return Run(_TulmUseTxOffloadLockStep(source.Adapter, source.Parameters) ? kOffload : batches,
               source, stop);
}

bool _TulmUseTxOffloadLockStep(const TULM_ADAPTER_NODE* adapter,
                               const TULM_TXRX_PARAMETERS* parameters) {
    return parameters->VerifyReceiveData &&
           (VekGetEnabledOffloads(adapter->VekHandle) & kRewritingOffloads) != 0;
}

VEK_STATUS _TulmSetNextVlanTag(const TULM_ADAPTER_NODE* adapter,
                               const TULM_TXRX_PARAMETERS* parameters, uint32_t* control,
                               uint32_t* vlan) {
    if (!parameters->VlanFilteringEnabled && !parameters->VlanStrippingEnabled) return VEK_SUCCESS;
    bool found = false;
    for (uint32_t step = 0; step < kVlanIds && !found; ++step) {
        *vlan = *vlan < kVlanIds - 1 ? *vlan + 1 : 0;
        found =
            !parameters->VlanFilteringEnabled || VekIsVlanEnabled(adapter->VekHandle, *vlan) != 0;
    }
    if (!found) *vlan = 0;
    *control = *vlan << 16 | ((*control | TULM_SEND_INSERT_TAG) & 0xFFFF);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmCheckReceivedVlanTag(const TULM_ADAPTER_NODE* adapter,
                                     const TULM_TXRX_PARAMETERS* parameters, uint32_t control,
                                     uint32_t receive_status, uint32_t vlan) {
    return _TulmCheckVlanTag(adapter, parameters, control, receive_status, vlan,
                             VEK_TRACE_DIAGNOSTICS | VEK_TRACE_DESCRIPTORS);
}
