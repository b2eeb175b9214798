#include "engine/run_count.h"

#include <algorithm>

#include "engine/receive_checks.h"
#include "engine/test_steps.h"

namespace {

constexpr uint32_t kLastFramesMs = 200;

uint64_t AllSent(const TULM_ADAPTER_NODE* adapter) {
    return adapter->HiddenPacketsSent + adapter->Statistics.PacketsSent;
}

uint64_t AllReceived(const TULM_ADAPTER_NODE* adapter) {
    return adapter->HiddenPacketsReceived + adapter->Statistics.PacketsReceived;
}

// Another thread that clears the statistics makes a sum too small for a moment.
uint64_t Growth(uint64_t sum, uint64_t before) {
    return static_cast<uint64_t>(std::max(static_cast<int64_t>(sum - before), INT64_C(0)));
}

// *counted: by how much the hardware's count has grown. Zero after a failure.
VEK_STATUS TakeHardwareCount(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             uint64_t* counted) {
    TULM_SHARED<uint64_t>& shown = adapter->Statistics.PacketsSent;
    const uint64_t before = shown;
    const VEK_STATUS status = CallSlot(adapter, &SLOTS::GetHardwareTransmitCount, parameters);
    const uint64_t now = shown;
    // A smaller count has been cleared meanwhile.
    *counted = now < before ? now : now - before;
    adapter->HiddenPacketsSent += before - now;
    return status;
}

}  // namespace

RUN_COUNT::RUN_COUNT(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters)
    : Adapter(adapter), Parameters(parameters) {
    _TulmSkipHardwareCount(adapter, parameters);
    SentBefore = AllSent(adapter);
    ReceivedBefore = AllReceived(adapter);
}

uint64_t RUN_COUNT::Sent() const { return Growth(AllSent(Adapter), SentBefore); }

uint64_t RUN_COUNT::Received() const { return Growth(AllReceived(Adapter), ReceivedBefore); }

bool RUN_COUNT::HasSentEnough() const { return HasReachedLimit(Sent(), Parameters->PacketsToSend); }

void RUN_COUNT::TakeBackLostPackets() {
    const uint64_t sent = Sent();
    SentBefore += sent - std::min(sent, Received());  // of a segmented packet several come back
    TULM_STATISTICS& shown = Adapter->Statistics;
    Adapter->HiddenPacketsSent += shown.PacketsSent - shown.PacketsReceived;
    shown.PacketsSent = shown.PacketsReceived;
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

VEK_STATUS _TulmCountTransmittedPackets(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters, uint32_t packets) {
    TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, 0);
    if (parameters->UseTulmHardwareStats) {
        uint64_t counted = 0;
        const VEK_STATUS status = TakeHardwareCount(adapter, parameters, &counted);
        if (status != VEK_NOT_IMPLEMENTED) {
            adapter->HiddenPacketsSent += counted;
            if (row != nullptr) row->PacketsSent += counted;
            return status;
        }
    }
    if (row != nullptr) row->PacketsSent += packets;
    adapter->Statistics.PacketsSent += packets;
    return VEK_SUCCESS;
}

void _TulmSkipHardwareCount(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) {
    uint64_t counted = 0;
    if (parameters->UseTulmHardwareStats) (void)TakeHardwareCount(adapter, parameters, &counted);
}
