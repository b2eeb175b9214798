#include "engine/run_count.h"

#include <algorithm>

#include "engine/receive_checks.h"
#include "engine/test_steps.h"

namespace {

constexpr uint32_t kLastFramesMs = 200;

uint64_t AllReceived(const TULM_ADAPTER_NODE* adapter) {
    return adapter->ClearedPacketsReceived + adapter->Statistics.PacketsReceived;
}

}  // namespace

RUN_COUNT::RUN_COUNT(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters)
    : Adapter(adapter), Parameters(parameters) {
    _TulmSkipHardwareCount(adapter, parameters);
    SentBefore = adapter->AllPacketsSent;
    ReceivedBefore = AllReceived(adapter);
}

uint64_t RUN_COUNT::Sent() const { return Adapter->AllPacketsSent - SentBefore; }

uint64_t RUN_COUNT::Received() const {
    // Another thread that clears the statistics makes the sum too small for a moment.
    return std::max(AllReceived(Adapter), ReceivedBefore) - ReceivedBefore;
}

bool RUN_COUNT::HasSentEnough() const { return HasReachedLimit(Sent(), Parameters->PacketsToSend); }

bool RUN_COUNT::LacksFrames() const { return Parameters->VerifyReceiveData && Received() == 0; }

bool RUN_COUNT::AwaitsFrames(LAST_GOOD_FRAME* last, const TULM_STOP_WORD* stop) const {
    const uint64_t received = Received(), good = Adapter->Statistics.GoodPackets;
    const uint64_t now = VekGetTimeStamp();
    if (good != last->Number) *last = {good, now};
    return Parameters->VerifyReceiveData && received < Sent() &&
           now - last->TimeStamp < kLastFramesMs * VekGetTimeStampsPerMillisecond() &&
           (received == 0 || !IsStopped(stop));
}

void RUN_COUNT::TakeBackLostPackets() {
    const uint64_t sent = Sent();
    SentBefore += sent - std::min(sent, Received());  // of a segmented packet several come back
    Adapter->Statistics.PacketsSent = Adapter->Statistics.PacketsReceived;
}

RUN_BUDGET::RUN_BUDGET(const RUN_COUNT& count)
    : Count(count), Left(count.Parameters->PacketsToSend) {}

uint32_t RUN_BUDGET::Next(uint32_t most) {
    if (Left == 0) {
        // The hardware may count later. What it never counts, because its count was cleared just
        // when the packets left, is sent anew.
        const uint64_t sent = Count.Sent(), now = VekGetTimeStamp();
        if (sent != LastSent || LastChange == 0) {
            LastSent = sent;
            LastChange = now;
        } else if (now - LastChange > kLastFramesMs * VekGetTimeStampsPerMillisecond()) {
            Left = Count.Parameters->PacketsToSend - sent;
            LastChange = 0;
        }
    }
    return Low32(std::min<uint64_t>(most, Left));
}

void RUN_BUDGET::Spend(uint32_t packets) {
    if (Count.Parameters->PacketsToSend != TULM_NO_LIMIT) Left -= std::min<uint64_t>(packets, Left);
}

bool RUN_BUDGET::IsSpent(const TULM_STOP_WORD* stop) {
    while (!Count.HasSentEnough() && Next(1) == 0 && !IsStopped(stop))
        (void)_TulmCountTransmittedPackets(Count.Adapter, Count.Parameters, 0);
    return Count.HasSentEnough();
}

VEK_STATUS _TulmCountTransmittedPackets(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters, uint32_t packets) {
    TULM_SHARED<uint64_t>& shown = adapter->Statistics.PacketsSent;
    const auto count = [adapter](uint64_t sent) {
        adapter->AllPacketsSent += sent;
        if (TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, 0)) row->PacketsSent += sent;
    };
    if (parameters->UseTulmHardwareStats) {
        const uint64_t before = shown;
        const VEK_STATUS status = CallSlot(adapter, &SLOTS::GetHardwareTransmitCount, parameters);
        if (status != VEK_NOT_IMPLEMENTED) {
            const uint64_t now = shown;
            count(now < before ? now : now - before);  // a smaller one has been cleared meanwhile
            return status;
        }
    }
    count(packets);
    shown += packets;
    return VEK_SUCCESS;
}

void _TulmSkipHardwareCount(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) {
    if (parameters->UseTulmHardwareStats)
        (void)CallSlot(adapter, &SLOTS::GetHardwareTransmitCount, parameters);
}
