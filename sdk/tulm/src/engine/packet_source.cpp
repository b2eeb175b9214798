#include "engine/packet_source.h"

#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "packets/layout.h"
#include "packets/test_packet.h"

namespace {

constexpr const char* kSamePacketExplanation[] = {
    "This routine is used when one packet can be generated and",
    "transmitted over again - data pattern and size are fixed",
    "not random. The packet is built and the adapter's resources",
    "are filled with this packet. Then the adapter is told to",
    "keep transmitting as fast as possible (move tail to head - 1).",
};

VEK_STATUS LoadCopies(const PACKET_SOURCE& source, uint32_t* count) {
    const VEK_ADAPTER_HANDLE handle = source.Adapter->VekHandle;
    const auto load = [&] {
        return VekLoadPackets(handle, VekGetCurrentTxQueue(handle), source.Packet, source.Length,
                              source.Length, count);
    };
    const uint32_t wanted = *count;
    const VEK_STATUS status = load();
    if (status != VEK_SUCCESS || wanted == TULM_WHOLE_RING || *count >= wanted) return status;
    // A family keeps a few entries free, which the next pass would send as it finds them.
    *count = TULM_WHOLE_RING;
    return load();
}

}  // namespace

void PACKET_SOURCE::Build() {
    Length = _TulmBuildTestPacket(Adapter, Parameters, Destination, DataLength, Data, Packet);
    ++Builds;
}

void PACKET_SOURCE::Refresh(bool anew) {
    if (Builds != 0 && !anew) return;
    (void)_TulmsetIpSec(Adapter, Parameters, Builds);
    Build();
}

VEK_STATUS _TulmsetIpSec(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         uint32_t number) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (!VekIsOffloadEnabled(handle, VEK_CAPABILITY_IPSEC)) return VEK_SUCCESS;
    if (const uint32_t used = VekGetUsedIpSecSaCount(handle); used != 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "UsedSaCount in _TulmsetIpSec = %d\n", used);
        VEK_IPSEC_ASSOCIATION chosen;
        (void)VekSetCurrentIpSecSa(handle, static_cast<uint8_t>(number % used), &chosen);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Set Current IpSec Sa to %d in _TulmsetIpSec = %d\n",
                      number % used, number);
    }
    if ((parameters->EnableOffloads & VEK_CAPABILITY_IPSEC) != 0) {
        parameters->PacketFormat =
            TulmPacketFormat(TULM_HEADER_AH, TulmDataPattern(parameters->PacketFormat));
    }
    return VEK_SUCCESS;
}

void _TulmExplainSamePacketTest(const char* test) {
    VekTraceEntry(TULM_TRACE_PACKETS, test);
    for (const char* line : kSamePacketExplanation) VekDebugPrint(TULM_TRACE_PACKETS, "%s\n", line);
}

VEK_STATUS _TulmPreloadRing(const PACKET_SOURCE& source, uint32_t count) {
    if (source.Length == 0) return VEK_INVALID_PARAMETER;
    const bool none_wanted = count == 0;
    // Packets that the hardware's count has missed are sent anew, which only a whole ring allows.
    if (source.Parameters->UseTulmHardwareStats && !none_wanted) count = TULM_WHOLE_RING;
    const VEK_STATUS status =
        TulmDataPattern(source.Parameters->PacketFormat) == TULM_PATTERN_RANDOM_RING
            ? _TulmLoadPacketRing(source.Adapter, source.Parameters,
                                  GivenOr(source.Destination, TULM_BROADCAST))
            : LoadCopies(source, &count);
    VekDebugPrint(TULM_TRACE_PACKETS, "VekLoadPackets added %d packets\n", count);
    if (none_wanted) return VEK_SUCCESS;
    return status == VEK_SUCCESS && count == 0 ? VEK_RESOURCE_UNAVAILABLE : status;
}

VEK_STATUS _TulmSendPreloadedPackets(const TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                     uint32_t* count) {
    const VEK_STATUS status = VekTransmitPackets(adapter->VekHandle, queue, nullptr, 0, 0, count);
    if (status != VEK_SUCCESS) *count = 0;
    return status;
}

void _TulmCountPreloadedPackets(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                uint32_t count) {
    (void)_TulmCountTransmittedPackets(adapter, parameters, count);
    if (parameters->PacketPacingMicrosecondValue != 0)
        VekDelayMicroseconds(parameters->PacketPacingMicrosecondValue);
}
