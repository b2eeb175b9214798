// What the forms of the lock-step test share: their targets, and the judgement of one cycle.
#pragma once
#include <cstdint>

#include "engine/packet_source.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"

constexpr uint32_t TULM_LOCK_STEP_POLLS = 500;

struct LOCK_STEP_TARGETS {
    const TULM_TXRX_PARAMETERS& Parameters;
    bool Received = !IsTarget(Parameters.PacketsToReceive);
    bool Sent = false;

    // A target that was met once stays met.
    bool AreMet(uint64_t sent, uint64_t received);
    bool AreMet(const RUN_COUNT& count) { return AreMet(count.Sent(), count.Received()); }
};

struct LOCK_STEP_RUN {
    PACKET_SOURCE Source;
    uint8_t* Frame;  // the receive buffer
    TULM_STOP_WORD* Stop;
    const TULM_SHARED<uint64_t>& PacketsReceived;  // the count that traces name
    const char* TracePrefix = "";
    VEK_SPIN_LOCK* Lock = nullptr;  // workers share the corrupt-packet area
    uint32_t Control = TULM_SEND_END_OF_PACKET;
    uint32_t Vlan = 0;

    // Looks at a poll's status and returns what it counts as.
    using VLAN_CHECK = VEK_STATUS(const LOCK_STEP_RUN& run, VEK_STATUS polled,
                                  uint32_t receive_status);

    // Polls until the packet that was sent has come back, or it is clear that it will not.
    VEK_STATUS AwaitPacket(uint32_t queue, VLAN_CHECK* check_vlan);
    // False when the write-back reports a CRC error that the parameters care about.
    bool PassesCrc(uint32_t receive_status) const;
    // A difference is not counted here: the frame may be somebody else's.
    bool Matches(uint32_t length, const uint8_t* expected, uint32_t expected_length,
                 bool from_start = false) const;
    void TraceBadFrame(bool ours) const;
    // The status of a cycle whose poll number `poll` found nothing, or that ran out of polls.
    VEK_STATUS GiveUp(uint32_t poll) const;
    // Whether a cycle with this status ends the run.
    bool IsEndedBy(VEK_STATUS status, bool continue_on_missing) const;
};

// _TulmCheckReceivedVlanTag, with the category in which it traces a right tag.
VEK_STATUS _TulmCheckVlanTag(const TULM_ADAPTER_NODE* adapter,
                             const TULM_TXRX_PARAMETERS* parameters, uint32_t control,
                             uint32_t receive_status, uint32_t vlan, VEK_DEBUG_MASK category);
