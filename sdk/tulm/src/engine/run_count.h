// How far a run of a test has got. It counts from its own start, whatever the adapter's statistics
// show by then, and goes on when somebody clears them.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// What RUN_COUNT::AwaitsFrames remembers from call to call.
struct LAST_GOOD_FRAME {
    uint64_t Number = UINT64_MAX;
    uint64_t TimeStamp = 0;
};

struct RUN_COUNT {
    RUN_COUNT() = default;
    // The run begins here.
    RUN_COUNT(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters);

    uint64_t Sent() const;
    uint64_t Received() const;
    bool HasSentEnough() const;  // by PacketsToSend
    bool LacksFrames() const;    // VerifyReceiveData has had none to verify
    // After the last packet: whether VerifyReceiveData has to wait for frames that are still on
    // their way. Not when no good one has come for 200 ms, of which *last keeps track: a network
    // has foreign frames all the time. Nor once the run is stopped, unless it lacks frames.
    bool AwaitsFrames(LAST_GOOD_FRAME* last, const TULM_STOP_WORD* stop) const;
    // Packets that never came back count as not sent, in the statistics, too.
    void TakeBackLostPackets();

    TULM_ADAPTER_NODE* Adapter = nullptr;
    TULM_TXRX_PARAMETERS* Parameters = nullptr;
    uint64_t SentBefore = 0, ReceivedBefore = 0;
};

// How many packets a run may still send, also while the hardware has not counted the last ones.
struct RUN_BUDGET {
    explicit RUN_BUDGET(const RUN_COUNT& count);

    uint32_t Next(uint32_t most);
    void Spend(uint32_t packets);
    // For a run that sends packet by packet. Waits for the hardware's count where that decides.
    bool IsSpent(const TULM_STOP_WORD* stop);

    const RUN_COUNT& Count;
    uint64_t Left;
    uint64_t LastSent = 0, LastChange = 0;  // as a time stamp
};

// The hardware's count, if `parameters` choose it, takes the place of `packets`.
VEK_STATUS _TulmCountTransmittedPackets(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters, uint32_t packets);
// What the hardware has counted until now is no packet of a run, if `parameters` choose its count.
void _TulmSkipHardwareCount(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters);
