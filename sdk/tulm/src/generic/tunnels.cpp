#include "generic/tunnels.h"

#include "generic/loopback_steps.h"
#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/offload_packet.h"
#include "tulm/test_support.h"
#include "tulm/tests.h"

namespace {

constexpr uint16_t kVxlanPort = 1023;
constexpr uint8_t kVxlanTunnelType = 0;
constexpr uint32_t kTunnelQueue = 1;
constexpr uint32_t kFilteredPackets = 500;
constexpr uint32_t kPacketsPerPass = 100;

// What a frame carries; the last is in no tunnel.
enum FRAME_KIND : uint32_t { INNER_TCP, INNER_UDP, INNER_SCTP, PLAIN_TCP, FRAME_KINDS };

struct TUNNEL {
    const char* Name;
    uint32_t PacketTypes[FRAME_KINDS];
    bool HasUdpPort;
    const char* OffloadTestName;  // as its last trace has it
};

constexpr TUNNEL kNvgre = {"NVGRE", {13, 14, 15, 6}, false, "NVGRE offload"};
constexpr TUNNEL kVxlan = {"VXLAN", {16, 17, 18, 6}, true, "VXLAN filtering"};

constexpr VEK_CAPABILITY_MASK kInnerOffloads[] = {
    VEK_CAPABILITY_TCP_CHECKSUM,
    VEK_CAPABILITY_UDP_CHECKSUM,
    VEK_CAPABILITY_SCTP_TX_CRC,
};

struct TUNNEL_TEST {
    const TUNNEL& Tunnel;
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    VEK_LINK_SETTINGS* Settings;
    TULM_STOP_WORD* Stop;
    uint8_t PortIndex = 0;
};

constexpr char kNoMemory[] = "Failed to allocate memory for received packets filters.\n";
constexpr char kTunnelFailed[] = " VekAddUdpTunnel: Failed to configure UDP tunnel";

void ChooseFrame(const TUNNEL_TEST& test, uint32_t kind) {
    uint64_t& format = test.Parameters->PacketFormat;
    format = TulmPacketFormat(test.Tunnel.PacketTypes[kind], TulmDataPattern(format));
}

VEK_STATUS StartOnFirstQueues(const TUNNEL_TEST& test) {
    SetDescriptorTypes(test.Adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    (void)VekSetCurrentTxQueue(test.Adapter->VekHandle, 0);
    (void)VekSetCurrentRxQueue(test.Adapter->VekHandle, 0);
    return _TulmStartAdapterForTest(test.Adapter, test.Parameters, test.Settings, true);
}

// A wait that was stopped is no failure: the test goes on, and sends nothing.
VEK_STATUS LoopLink(const TUNNEL_TEST& test, VEK_DEBUG_MASK categories) {
    const VEK_STATUS status = _TulmResetLinkToDefaultLoopback(test.Adapter, test.Settings);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(
            status, categories,
            " _TulmGenericTestIov: Could not setup loopback mode code 0x%08x - %s\n", status,
            VekDescribeStatus(status));
    }
    test.Adapter->TestState = TULM_STATE_WAITING_FOR_LINK;
    if (WaitForTestLink(test.Adapter, *test.Parameters, test.Stop) || IsStopped(test.Stop))
        return VEK_SUCCESS;
    return FailTest(VEK_NO_LINK, "Failed to get link\n");
}

// A family has either a list of tunnel ports or a register for one.
VEK_STATUS CheckPortOperation(VEK_STATUS status, const char* complaint) {
    if (status == VEK_SUCCESS || status == VEK_NOT_IMPLEMENTED) return VEK_SUCCESS;
    return FailTest(TULM_HARDWARE_CONFIGURATION_FAILED, complaint);
}

VEK_STATUS RemoveUdpPort(const TUNNEL_TEST& test) {
    if (!test.Tunnel.HasUdpPort) return VEK_SUCCESS;
    return CheckPortOperation(VekDelUdpTunnel(test.Adapter->VekHandle, test.PortIndex),
                              kTunnelFailed);
}

// After a failure there is nothing to remove.
VEK_STATUS AddUdpPort(TUNNEL_TEST& test) {
    if (!test.Tunnel.HasUdpPort) return VEK_SUCCESS;
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    VEK_STATUS status = CheckPortOperation(
        VekAddUdpTunnel(handle, kVxlanPort, kVxlanTunnelType, &test.PortIndex), kTunnelFailed);
    if (status != VEK_SUCCESS) return status;
    status = CheckPortOperation(
        VekSetVxlanUdpPort(handle, kVxlanPort),
        " _VekConfigureVxlanUdpPortHandle: Failed to configure UDP port for VXLAN");
    if (status != VEK_SUCCESS) (void)RemoveUdpPort(test);
    return status;
}

VEK_STATUS Send(const TUNNEL_TEST& test, const uint8_t* packet, uint32_t length) {
    if (SendOnCurrentQueue(test.Adapter, test.Parameters, packet, length) == VEK_SUCCESS)
        return VEK_SUCCESS;
    return FailTest(TULM_PACKET_NOT_SENT, "Failed to send packet.\n");
}

void ReleaseQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    (void)VekFreeReceiveResourcesPerQueue(handle, queue);
    (void)VekDisableRxQueue(handle, queue);
}

VEK_STATUS Finish(const TUNNEL_TEST& test, const char* name, VEK_STATUS status) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Exiting %s test with status %d.\n", name, status);
    test.Adapter->TestState = TULM_STATE_IDLE;
    return status;
}

// ---- Filtering

struct BUILT_FRAME {
    const PACKET_BUFFER Bytes{};
    uint32_t Length = 0;
};

FRAME_KIND FilteredFrame(uint32_t number) {
    if (number % 7 == 0) return INNER_TCP;
    if (number % 5 == 0) return INNER_UDP;
    return number % 3 != 0 ? PLAIN_TCP : INNER_SCTP;
}

VEK_STATUS AddFilter(const TUNNEL_TEST& test) {
    return VekTraceFailure(
        TulmConfigureFiltersForTunneledPackets(test.Adapter, kTunnelQueue, test.Parameters),
        TULM_TRACE_TEST_ERROR, "Failed to configure filters.\n");
}

VEK_STATUS ExpectOnQueue(const TUNNEL_TEST& test, const BUILT_FRAME& frame, uint32_t queue,
                         RECEIVED_FRAME& received) {
    test.Parameters->RxQueueNumber = queue;
    (void)VekSetCurrentRxQueue(test.Adapter->VekHandle, queue);
    VEK_STATUS status = Send(test, frame.Bytes, frame.Length);
    if (status != VEK_SUCCESS) return status;
    status = received.Poll(test.Adapter, test.Parameters, queue, test.Stop);
    if (status == VEK_SUCCESS)
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Packet received in queue %d\n", queue);
    if (status != TULM_PACKET_NOT_RECEIVED) return status;
    if (IsStopped(test.Stop)) return VEK_SUCCESS;

    VekDebugPrint(TULM_TRACE_TEST_ERROR, "No packet received in %s filtering test.\n",
                  test.Tunnel.Name);
    status = received.Poll(test.Adapter, test.Parameters, 0, test.Stop);
    if (status != VEK_SUCCESS) return status;
    return FailTest(TULM_PACKET_NOT_RECEIVED, "Received in default queue instead.\n");
}

VEK_STATUS PrepareFiltering(TUNNEL_TEST& test) {
    VEK_STATUS status = StartOnFirstQueues(test);
    if (status != VEK_SUCCESS) return FailTest(status, "Failed to start adapter for test.\n");
    status = LoopLink(test, VEK_TRACE_DIAGNOSTICS);
    if (status != VEK_SUCCESS) return status;
    status = AddFilter(test);  // once more, since the start may have reset the adapter
    return status != VEK_SUCCESS ? status : AddUdpPort(test);
}

VEK_STATUS EndFiltering(const TUNNEL_TEST& test) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    (void)TulmConfigureFiltersForTunneledPacketsEx(test.Adapter, kTunnelQueue, test.Parameters);
    const VEK_STATUS status = RemoveUdpPort(test);
    if (status != VEK_SUCCESS) return status;
    ReleaseQueue(handle, 0);
    ReleaseQueue(handle, kTunnelQueue);
    (void)VekSetChecksumOffload(handle, 0);
    (void)VekStopAdapter(handle);
    return VEK_SUCCESS;
}

VEK_STATUS RunFiltering(TUNNEL_TEST& test) {
    BUILT_FRAME frames[FRAME_KINDS];
    RECEIVED_FRAME received;
    if (received.Bytes == nullptr) return FailTest(VEK_NOT_ENOUGH_SPACE, kNoMemory);
    for (const BUILT_FRAME& frame : frames) {
        if (frame.Bytes == nullptr) return FailTest(VEK_NOT_ENOUGH_SPACE, kNoMemory);
    }
    VEK_STATUS status = AddFilter(test);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t kind = 0; kind < FRAME_KINDS; ++kind) {
        ChooseFrame(test, kind);
        frames[kind].Length = TulmBuildTestPacket(test.Adapter, test.Parameters, nullptr, 0,
                                                  nullptr, frames[kind].Bytes);
    }
    status = PrepareFiltering(test);
    if (status != VEK_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting %s filtering test\n", test.Tunnel.Name);
    test.Adapter->TestState = TULM_STATE_TESTING;
    for (uint32_t i = 0; i < kFilteredPackets && status == VEK_SUCCESS && !IsStopped(test.Stop);
         ++i) {
        const FRAME_KIND kind = FilteredFrame(i);
        status = ExpectOnQueue(test, frames[kind], kind == PLAIN_TCP ? 0 : kTunnelQueue, received);
    }
    const VEK_STATUS ended = EndFiltering(test);
    return ended != VEK_SUCCESS ? ended : status;
}

VEK_STATUS TestFiltering(TUNNEL_TEST test) {
    return Finish(test, "NVGRE filtering", RunFiltering(test));
}

// ---- Checksums

void KeepWrong(uint8_t* field, uint16_t right) {
    if (Get16(field) == right) Put16(field, right == 1 ? 2 : 1);
}

// What the builder leaves in a checksum field for the hardware can happen to be the right checksum:
// for UDP with incrementing data it is at one of the lengths that the test draws.
void KeepInnerChecksumsWrong(TULM_ADAPTER_NODE* adapter, FRAME_KIND kind, uint8_t* packet,
                             uint32_t length) {
    const TULM_HEADER_SLOT* slots = adapter->PacketContext->Slots;  // transport, IPv4, the others
    const uint16_t count = _TulmCountPacketHeaders(adapter->PacketContext);
    uint8_t* ip = packet;
    for (uint32_t slot = 2; slot < count; ++slot) ip += slots[slot].Length;
    uint8_t* transport = ip + slots[1].Length;

    (void)_TulmApplyPacketHeaders(adapter, count, packet);
    KeepWrong(ip + IPV4_CHECKSUM, _TulmSumIpv4Header(ip));
    if (kind == INNER_TCP) {
        KeepWrong(transport + TCP_CHECKSUM,
                  _TulmSumTcp(ip, false, transport, packet + length - transport, TCP_SUM_FULL));
    } else if (kind == INNER_UDP) {
        KeepWrong(transport + UDP_CHECKSUM, _TulmSumUdp(ip, false, transport, false));
    }
    (void)_TulmWritePacketHeaders(adapter, count, packet);
}

// Every frame leaves its checksums to the hardware. Unless they are `inserted`, they go out wrong.
VEK_STATUS ExchangeOffloadedFrames(const TUNNEL_TEST& test, bool inserted, uint8_t* packet,
                                   RECEIVED_FRAME& received) {
    const VEK_ADAPTER_HANDLE handle = test.Adapter->VekHandle;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kPacketsPerPass && !IsStopped(test.Stop); ++i) {
        const FRAME_KIND kind = i % 5 == 0 ? INNER_TCP : i % 3 == 0 ? INNER_UDP : INNER_SCTP;
        (void)VekSetChecksumOffload(handle, VEK_CAPABILITY_IPV4_CHECKSUM | kInnerOffloads[kind]);
        ChooseFrame(test, kind);
        const uint16_t length =
            _TulmBuildOffloadTestPacket(test.Adapter, test.Parameters, nullptr, 0, nullptr, packet);
        if (!inserted) {
            (void)VekSetChecksumOffload(handle, 0);
            if (length != 0) KeepInnerChecksumsWrong(test.Adapter, kind, packet, length);
        }
        status = Send(test, packet, length);
        if (status != VEK_SUCCESS) return status;

        status = received.PollCurrentQueue(test.Adapter, test.Parameters, test.Stop);
        if (status == TULM_PACKET_NOT_RECEIVED) {
            if (IsStopped(test.Stop)) return VEK_SUCCESS;
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "No packet received in %s offload test.\n", test.Tunnel.Name);
        }
        const uint32_t errors = received.Flags & TULM_RECEIVED_CHECKSUM_ERRORS;
        if (errors == (inserted ? 0 : TULM_RECEIVED_CHECKSUM_ERRORS)) continue;
        return FailTest(TULM_PACKET_VALIDATION_FAILED,
                        inserted ? "Tx offload failed - checksum corruption detected.\n"
                                 : "Rx offload failed - no checksum corruption detected.\n");
    }
    return status;
}

VEK_STATUS RunOffloadPass(TUNNEL_TEST& test, bool inserted, uint8_t* packet,
                          RECEIVED_FRAME& received) {
    (void)StartOnFirstQueues(test);
    VEK_STATUS status = LoopLink(test, TULM_TRACE_TEST_ERROR);
    if (status != VEK_SUCCESS) return status;
    RefreshMacAddress(test.Adapter);
    test.Adapter->TestState = TULM_STATE_TESTING;
    status = AddUdpPort(test);
    if (status != VEK_SUCCESS) return status;

    status = ExchangeOffloadedFrames(test, inserted, packet, received);
    test.Adapter->TestState = TULM_STATE_IDLE;
    ReleaseQueue(test.Adapter->VekHandle, 0);
    (void)VekSetChecksumOffload(test.Adapter->VekHandle, 0);
    return VekFirstFailure(status, RemoveUdpPort(test));
}

VEK_STATUS RunOffloadPasses(TUNNEL_TEST& test) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    if (packet == nullptr || received.Bytes == nullptr)
        return FailTest(VEK_NOT_ENOUGH_SPACE, kNoMemory);
    VEK_STATUS status = RunOffloadPass(test, false, packet, received);
    if (status == VEK_SUCCESS && !IsStopped(test.Stop))
        status = RunOffloadPass(test, true, packet, received);
    (void)VekStopAdapter(test.Adapter->VekHandle);
    return status;
}

VEK_STATUS TestOffload(TUNNEL_TEST test) {
    return Finish(test, test.Tunnel.OffloadTestName, RunOffloadPasses(test));
}

}  // namespace

VEK_STATUS _TulmGenericTestNvgreFiltering(TULM_ADAPTER_NODE* adapter,
                                          TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return TestFiltering({kNvgre, adapter, parameters, settings, stop});
}

VEK_STATUS _TulmGenericTestNvgreOffload(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return TestOffload({kNvgre, adapter, parameters, settings, stop});
}

VEK_STATUS _TulmGenericTestVxlanFiltering(TULM_ADAPTER_NODE* adapter,
                                          TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return TestFiltering({kVxlan, adapter, parameters, settings, stop});
}

VEK_STATUS _TulmGenericTestVxlanOffload(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return TestOffload({kVxlan, adapter, parameters, settings, stop});
}
