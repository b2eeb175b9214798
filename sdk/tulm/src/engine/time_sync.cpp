#include "engine/time_sync.h"

#include <algorithm>

#include "engine/receive_checks.h"
#include "engine/test_steps.h"
#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/header_chain.h"
#include "packets/header_parsing.h"

namespace {

constexpr uint32_t kMessageBytes =
    ETHERNET_BYTES + PTP_BYTES + IPV4_BYTES + TCP_BYTES + sizeof(uint64_t);
constexpr uint32_t kTimestampReads = 6, kTimestampWaitUs = 100;
constexpr uint32_t kSendTries = 11;
constexpr VEK_SCALED_TIME kLargestRateError = {64, 3};
constexpr uint64_t kNanosecondsPerSecond = 1'000'000'000;

struct MESSAGE {
    uint8_t Type;
    uint16_t SequenceId;
    bool Stamped;    // the receive time stamp is this message's
    uint64_t Value;  // 0 when the frame has none
};

void Trace(const char* line) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", line); }

uint32_t High32(uint64_t value) { return Low32(value >> 32); }

// For the difference of two times. These two controllers keep the seconds in the high half.
uint64_t Ticks(const TULM_ADAPTER_NODE* adapter, uint64_t time) {
    return IsOneOf(VekGetMacType(adapter->VekHandle), TULM_MAC_K461, TULM_MAC_K462)
               ? High32(time) * kNanosecondsPerSecond + Low32(time)
               : time;
}

void DumpState(const TULM_ADAPTER_NODE* adapter, const TULM_TIMESYNC_PARAMETERS* timesync) {
    if (timesync->ClockOut) (void)VekDumpTimeSyncState(adapter->VekHandle);
}

VEK_STATUS RefuseMissingAdapter() {
    return VekTraceFailure(VEK_INVALID_PARAMETER, TULM_TRACE_TEST_ERROR,
                           "Invalid adapter node so test cannot be run\n");
}

void Begin(TULM_ADAPTER_NODE* adapter, const TULM_TIMESYNC_PARAMETERS* timesync,
           TULM_STOP_WORD* stop) {
    _TulmDetermineAndRunTxRxCallback(adapter);
    adapter->TestState = TULM_STATE_EXCHANGING;
    DumpState(adapter, timesync);
    WaitForTestLink(adapter, timesync->Parameters, stop);
}

// False for a frame that is not valid or no PTP message.
bool ReadMessage(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                 const uint8_t* frame, uint32_t length, MESSAGE* message) {
    if (!_TulmValidateReceivedPacket(adapter, &timesync->Parameters, frame, length, nullptr, 0))
        return false;
    uint16_t stamped_id = 0;
    const VEK_STATUS id_status = VekGetRxTimestampSequenceId(adapter->VekHandle, &stamped_id);
    timesync->ReceiveTimestamp = 0;
    (void)VekGetRxTimestamp(adapter->VekHandle, &timesync->ReceiveTimestamp);

    uint32_t link_type;
    const uint32_t offset = _TulmGetPtpHeaderOffset(frame, &link_type, length);
    if (!IsOneOf(link_type, TULM_HEADER_PTP, TULM_HEADER_VLAN_PTP) || offset + PTP_BYTES > length)
        return false;
    uint8_t header[PTP_BYTES];
    std::memcpy(header, frame + offset, sizeof header);
    _TulmSwapPtpHeaderToHost(header);
    message->Type = header[0] & 0xF;
    message->SequenceId = Get16(header + PTP_SEQUENCE);
    // The number travels low byte first here, and the register may have taken it for the reverse.
    message->Stamped = id_status == VEK_NOT_IMPLEMENTED || stamped_id == message->SequenceId ||
                       stamped_id == GetBig16(header + PTP_SEQUENCE);

    uint64_t chain;
    const uint32_t payload =
        _TulmClassifyReceivedPacket(frame, static_cast<uint16_t>(length), &chain);
    message->Value = 0;
    if (payload + sizeof message->Value <= length)
        std::memcpy(&message->Value, frame + payload, sizeof message->Value);
    return true;
}

// Repeats a message until the hardware has stamped it; a Sync gets a new number each time.
bool SendStamped(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync, uint8_t type) {
    for (uint32_t tries = 0; tries < kSendTries; ++tries) {
        DumpState(adapter, timesync);
        if (type == TULM_PTP_SYNC) ++timesync->SequenceId;
        (void)_TulmSendTimesyncMessage(adapter, timesync, type, timesync->SequenceId, 0);
        if (timesync->TransmitTimestamp != 0) return true;
    }
    return false;
}

void AnswerAsMaster(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                    const MESSAGE& message) {
    if (message.Type != TULM_PTP_DELAY_REQUEST || !message.Stamped) return;
    ++timesync->DelayReqReceived;
    if (timesync->ReceiveTimestamp == 0) return;
    (void)_TulmSendTimesyncMessage(adapter, timesync, TULM_PTP_DELAY_RESPONSE, timesync->SequenceId,
                                   timesync->ReceiveTimestamp);
    ++timesync->DelayRespSent;
}

void SendSync(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync) {
    if (!SendStamped(adapter, timesync, TULM_PTP_SYNC)) return;
    ++timesync->SyncSent;
    (void)_TulmSendTimesyncMessage(adapter, timesync, TULM_PTP_FOLLOW_UP, timesync->SequenceId,
                                   timesync->TransmitTimestamp);
    ++timesync->FollowUpSent;
}

// Times come from the wire, so the sums are unsigned and may wrap.
void StepClock(const TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync) {
    const uint64_t t1 = timesync->T1, t2 = timesync->T2, t3 = timesync->T3, t4 = timesync->T4;
    if (t1 == 0 || t2 == 0 || t3 == 0 || t4 == 0) return;
    const uint64_t origin = Ticks(adapter, t1);
    const uint64_t there = Ticks(adapter, t2) - origin;
    const uint64_t back = Ticks(adapter, t4) - Ticks(adapter, t3);
    timesync->PathDelay = static_cast<int64_t>(there + back) / 2;
    (void)VekGetSystemTime(adapter->VekHandle, &timesync->SystemTime);
    const auto adjustment = static_cast<int64_t>(t1 + timesync->PathDelay - t2);
    if (!timesync->NoAdjust) (void)VekAdjustSystemTime(adapter->VekHandle, adjustment);
    if (timesync->Samples != nullptr)
        timesync->Samples[timesync->SampleCount++] = {adjustment, origin};
    VekDebugPrint(VEK_TRACE_TIME_SYNC, "Timesync, %d,%u,%d,%u,%d,%u,%d,%u,%d\n", High32(t1),
                  Low32(t1), High32(t2), Low32(t2), High32(t3), Low32(t3), High32(t4), Low32(t4),
                  Low32(timesync->PathDelay));
}

void AnswerAsSlave(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                   const MESSAGE& message) {
    const bool current = message.SequenceId == timesync->SequenceId;
    if (message.Type == TULM_PTP_DELAY_RESPONSE && current && message.Stamped) {
        timesync->T4 = message.Value;
        ++timesync->DelayRespReceived;
        StepClock(adapter, timesync);
    } else if (message.Type == TULM_PTP_SYNC && message.Stamped) {
        timesync->T1 = 0;
        timesync->SequenceId = message.SequenceId;
        ++timesync->SyncReceived;
        timesync->T2 = timesync->ReceiveTimestamp;
    } else if (message.Type == TULM_PTP_FOLLOW_UP && current) {
        timesync->T1 = message.Value;
        ++timesync->FollowUpReceived;
        timesync->T4 = 0;
        if (!SendStamped(adapter, timesync, TULM_PTP_DELAY_REQUEST)) return;
        timesync->T3 = timesync->TransmitTimestamp;
        ++timesync->DelayReqSent;
    }
}

void CorrectRate(const TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync) {
    const uint32_t count = timesync->SampleCount;
    uint64_t sum = 0;
    for (uint32_t i = 0; i < count; ++i) sum += timesync->Samples[i].Offset;
    const uint64_t span = timesync->Samples[count - 1].T1 - timesync->Samples[0].T1;
    const int64_t average = static_cast<int64_t>(sum) / count;
    const uint64_t size = average < 0 ? 0 - static_cast<uint64_t>(average) : average;
    if (size < _VekDivideScaledTimeValues(&timesync->ClockPeriod, &kLargestRateError) &&
        !timesync->NoAdjust) {
        DumpState(adapter, timesync);
        (void)VekSetTimeIncrement(adapter->VekHandle, span / count, average);
    }
    VekDebugPrint(VEK_TRACE_TIME_SYNC, "Adjustment Buffer, %d,%u,%d,%u\n", High32(span),
                  Low32(span), High32(sum), Low32(sum));
    timesync->SampleCount = 0;
}

}  // namespace

VEK_STATUS _TulmSendTimesyncMessage(TULM_ADAPTER_NODE* adapter, TULM_TIMESYNC_PARAMETERS* timesync,
                                    uint8_t type, uint16_t sequence_id, uint64_t value) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    timesync->TransmitTimestamp = 0;
    const PACKET_BUFFER packet;
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    (void)VekClearTxTimestamp(handle);
    (void)_TulmClearPacketHeaders(adapter);
    _TulmAddPacketHeader(adapter, TULM_HEADER_TCP);
    _TulmAddPacketHeader(adapter, TULM_HEADER_IPV4);
    _TulmAddPtpHeader(adapter, type, sequence_id);
    _TulmAddPacketHeader(adapter, TULM_HEADER_ETHERNET);

    // Whatever pattern and size the caller has chosen, the message must carry its value.
    TULM_TXRX_PARAMETERS shape = timesync->Parameters;
    shape.PacketFormat = TulmPacketFormat(TULM_HEADER_PTP, TULM_PATTERN_CUSTOM);
    shape.PacketSize = std::max(shape.PacketSize, kMessageBytes);
    shape.GenerateRandomPacketSize = false;
    const uint16_t length = _TulmBuildPacketFromHeaderChain(
        adapter, &shape, reinterpret_cast<const uint8_t*>(&value), sizeof value, packet);

    const uint32_t queue = SelectTransmitQueue(adapter, &timesync->Parameters);
    const VEK_STATUS status =
        SendBuiltPacket(adapter, &timesync->Parameters, queue, packet, length);
    for (uint32_t read = 0; read < kTimestampReads; ++read) {
        if (VekGetTxTimestamp(handle, &timesync->TransmitTimestamp) != VEK_NO_TIMESTAMP) break;
        VekDelayMicroseconds(kTimestampWaitUs);
    }
    return status;
}

VEK_STATUS _TulmGenericTestTimesyncMasterMode(TULM_ADAPTER_NODE* adapter,
                                              TULM_TIMESYNC_PARAMETERS* timesync,
                                              TULM_STOP_WORD* stop) {
    VekTraceEntry(VEK_TRACE_DIAGNOSTICS);
    Trace("This routine performs timesync in master mode.  This means");
    Trace("that we transmit sync and follow_up packets at a specified");
    Trace("interval.  We also respond to delay request packets");
    if (adapter == nullptr) return RefuseMissingAdapter();
    const PACKET_BUFFER frame;
    if (frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    Begin(adapter, timesync, stop);

    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint64_t interval =
        _VekDivideScaledTimeValues(&timesync->ClockPeriod, &timesync->SyncInterval);
    uint64_t last_sync = 0;
    VEK_STATUS status = VEK_SUCCESS;
    while (!IsStopped(stop)) {
        DumpState(adapter, timesync);
        _TulmDetermineAndRunTxRxCallback(adapter);
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0, descriptor[8];
        status = VekReceiveDataAndDescriptor(handle, frame, &length, &flags, descriptor);
        MESSAGE message;
        if (status == VEK_SUCCESS && ReadMessage(adapter, timesync, frame, length, &message))
            AnswerAsMaster(adapter, timesync, message);

        (void)VekGetSystemTime(handle, &timesync->SystemTime);
        if (Ticks(adapter, timesync->SystemTime) - Ticks(adapter, last_sync) <= interval) continue;
        SendSync(adapter, timesync);
        (void)VekGetSystemTime(handle, &last_sync);
    }
    return status;
}

VEK_STATUS _TulmGenericTestTimesyncSlaveMode(TULM_ADAPTER_NODE* adapter,
                                             TULM_TIMESYNC_PARAMETERS* timesync,
                                             TULM_STOP_WORD* stop) {
    VekTraceEntry(VEK_TRACE_DIAGNOSTICS);
    Trace("This routine performs timesync in slave mode.  This means");
    Trace("that we transmit delay request packets periodically, and ");
    Trace("respond to sync events.");
    VekDebugPrint(VEK_TRACE_TIME_SYNC,
                  "Timesync, T1 Hi, T1 Lo, T2 Hi, T2 Lo, T3 Hi, T3 Lo, T4 Hi, T4 Lo, Delay\n");
    VekDebugPrint(VEK_TRACE_TIME_SYNC, "Adjustment Buffer, Hi Time, Lo Time, Hi Adj, Lo Adj\n");
    if (adapter == nullptr) return RefuseMissingAdapter();
    const PACKET_BUFFER frame;
    if (frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const uint32_t samples = timesync->SamplesPerCorrection;
    timesync->SampleCount = 0;
    timesync->Samples = samples != 0 ? VekAllocate<TULM_TIMESYNC_SAMPLE>(samples) : nullptr;
    if (samples != 0 && timesync->Samples == nullptr) return VEK_NOT_ENOUGH_SPACE;
    Begin(adapter, timesync, stop);

    VEK_STATUS status = VEK_SUCCESS;
    while (!IsStopped(stop)) {
        DumpState(adapter, timesync);
        _TulmDetermineAndRunTxRxCallback(adapter);
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0;
        status = VekReceiveData(adapter->VekHandle, frame, &length, &flags);
        MESSAGE message;
        if (status == VEK_SUCCESS && ReadMessage(adapter, timesync, frame, length, &message))
            AnswerAsSlave(adapter, timesync, message);
        if (samples != 0 && timesync->SampleCount == samples) CorrectRate(adapter, timesync);
    }
    VekFreeMemory(timesync->Samples);
    timesync->Samples = nullptr;
    return status;
}
