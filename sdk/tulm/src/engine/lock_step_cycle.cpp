#include "engine/lock_step_cycle.h"

#include <cstring>

#include "engine/receive_checks.h"

bool LOCK_STEP_TARGETS::AreMet(uint64_t sent, uint64_t received) {
    if (!Received && received >= Parameters.PacketsToReceive) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "RxDone - PacketsSent = %d/%d\n", Low32(received),
                      Low32(Parameters.PacketsToReceive));
        Received = true;
    }
    if (IsTarget(Parameters.PacketsToSend) && sent >= Parameters.PacketsToSend) Sent = true;
    return Received && Sent;
}

VEK_STATUS LOCK_STEP_RUN::AwaitPacket(uint32_t queue, VLAN_CHECK* check_vlan) {
    std::memset(Frame, 0, TULM_MAX_PACKET_SIZE);
    for (uint32_t poll = 0; poll < TULM_LOCK_STEP_POLLS; ++poll) {
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0;
        const VEK_STATUS polled = _TulmPollForAndReceivePacket(Source.Adapter, Source.Parameters,
                                                               queue, Frame, &length, Stop, &flags);
        const VEK_STATUS status = check_vlan(*this, polled, flags);
        if (polled == TULM_PACKET_NOT_RECEIVED) {
            if (status == VEK_SUCCESS) return status;  // it had to be filtered out
            VekDebugPrint(TULM_TRACE_TEST_ERROR, "%sRxResources = 0, timed out retry %d of %d\n",
                          TracePrefix, poll, TULM_LOCK_STEP_POLLS);
            return GiveUp(poll);
        }
        if (PassesCrc(flags) && Matches(length, Source.Packet, Source.Length)) return status;
        TraceBadFrame(true);
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Status = %x.\n", status);
        if (status != VEK_SUCCESS) return status;
    }
    return GiveUp(TULM_LOCK_STEP_POLLS);
}

bool LOCK_STEP_RUN::PassesCrc(uint32_t receive_status) const {
    if (!Source.Parameters->StopOnDescWbError || (receive_status & TULM_RECEIVED_CRC_ERROR) == 0)
        return true;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "Descriptor write-back shows a CRC error! Stopping the loop\n");
    return false;
}

bool LOCK_STEP_RUN::Matches(uint32_t length, const uint8_t* expected, uint32_t expected_length,
                            bool from_start) const {
    if (!Source.Parameters->VerifyReceiveData) return true;
    TULM_PACKET_COMPARISON* const compare =
        from_start ? _TulmComparePacketDataFromStart : _TulmComparePacketData;
    const uint32_t tag = from_start ? 0 : _TulmGetTakenTagLength(Source.Adapter, Source.Parameters);
    const SPIN_LOCK_HELD held(Lock);
    if (compare(Source.Adapter, Frame, length, expected + tag, expected_length - tag,
                Source.Parameters->PacketVerifyPercentage))
        return true;
    Source.Adapter->Statistics.VerificationErrors -= 1;
    return false;
}

void LOCK_STEP_RUN::TraceBadFrame(bool ours) const {
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "Corrupted packet #%d or it wasnt ours we sent, MyPacket = %d\n",
                  Low32(PacketsReceived), ours);
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "The packet may have arrived from an external source.\n");
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "We'll attempt to receive again to see if other packets are pending.\n");
}

VEK_STATUS LOCK_STEP_RUN::GiveUp(uint32_t poll) const {
    if (poll == 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Expected packet is not received. No data corruption occurred, but packet is "
                      "missing\n");
        return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Incrementing packet validation error count\n");
    ++Source.Adapter->Statistics.VerificationErrors;
    return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
}

bool LOCK_STEP_RUN::IsEndedBy(VEK_STATUS status, bool continue_on_missing) const {
    if (status == TULM_PACKET_NOT_RECEIVED) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Expected packet not received, total rx packets so far: %d\n",
                      Low32(PacketsReceived));
        return !continue_on_missing;
    }
    if (status != TULM_PACKET_VALIDATION_FAILED && status != TULM_VLAN_VALIDATION_FAILED)
        return false;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Breaking due to corrupted packet\n");
    return !Source.Parameters->ContinueAfterVerifyError;
}

VEK_STATUS _TulmCheckVlanTag(const TULM_ADAPTER_NODE* adapter,
                             const TULM_TXRX_PARAMETERS* parameters, uint32_t control,
                             uint32_t receive_status, uint32_t vlan, VEK_DEBUG_MASK category) {
    if (parameters->VlanFilteringEnabled && VekIsVlanEnabled(adapter->VekHandle, vlan) == 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Received VLAN packet with disabled VLAN ID\n");
        return _TulmMakeStatus(TULM_VLAN_VALIDATION_FAILED);
    }
    if (!parameters->VlanStrippingEnabled) return VEK_SUCCESS;
    const uint32_t sent = control >> 16, received = receive_status >> 16;
    if (sent != received) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Error in expected VLAN tag in received packet.  Expected = 0x%04X, Received "
                      "= 0x%04X\n",
                      sent, received);
        return _TulmMakeStatus(TULM_VLAN_VALIDATION_FAILED);
    }
    VekDebugPrint(category, "Received packet and stripped VLAN tag: 0x%04X\n", received);
    return VEK_SUCCESS;
}
