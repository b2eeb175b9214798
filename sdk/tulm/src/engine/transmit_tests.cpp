// The tests that only send, and the throughput.
#include <algorithm>
#include <cstdio>

#include "engine/packet_source.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "packets/header_chain.h"
#include "packets/hex_text.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"
#include "vek/packet_state.h"

namespace {

constexpr VEK_CAPABILITY_MASK kTagOffloads =
    VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA;
constexpr uint32_t kDrainMs = 2;

// Of the confirmed transmit.
constexpr uint32_t kReceiverStartMs = 5'000;
constexpr uint32_t kRoomPolls = 10, kRoomPollMs = 2, kSpareEntries = 2;
constexpr uint32_t kLongConfirmPolls = 1'000;
constexpr uint32_t kBeforeStopMs = 1'000;

void Trace(const char* line) { VekDebugPrint(TULM_TRACE_PACKETS, "%s\n", line); }

VEK_STATUS QuitWithoutLink(const char* test) {
    return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR, "%s: Quitting because no link.\n",
                           test);
}

bool CanRepeatOnePacket(VEK_ADAPTER_HANDLE handle, const TULM_TXRX_PARAMETERS& parameters) {
    return !parameters.GenerateRandomPacketData && !parameters.GenerateRandomPacketSize &&
           VekGetTxDescriptorType(handle) == 0 && !parameters.UseCustomDescriptor &&
           (parameters.EnableOffloads == 0 || (parameters.EnableOffloads & kTagOffloads) != 0);
}

VEK_STATUS RepeatRing(const PACKET_SOURCE& source, TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    const uint64_t limit = source.Parameters->PacketsToSend;
    const RUN_COUNT count(adapter, source.Parameters);
    uint32_t ring = 0;
    (void)VekGetTransmitDescriptorCount(adapter->VekHandle, &ring);
    const uint32_t load = limit > ring ? TULM_WHOLE_RING : Low32(limit);
    const uint32_t queue = VekGetCurrentTxQueue(adapter->VekHandle);
    VEK_STATUS status = _TulmPreloadRing(source, load);
    if (status != VEK_SUCCESS) return status;

    RUN_BUDGET budget(count);
    _TulmDetermineAndRunTxRxCallback(adapter);
    while (!IsStopped(stop)) {
        uint32_t sent = budget.Next(load);
        status = _TulmSendPreloadedPackets(adapter, queue, &sent);
        if (status != VEK_SUCCESS) break;
        budget.Spend(sent);
        _TulmCountPreloadedPackets(adapter, source.Parameters, sent);
        _TulmDetermineAndRunTxRxCallback(adapter);
        if (count.HasSentEnough()) break;
    }
    return status;
}

bool BuildAndStore(PACKET_SOURCE& source) {
    source.Build();
    if (source.Length == 0) return false;
    const VEK_STATUS status =
        VekReadPacketBufferInfo(source.Adapter->VekHandle, source.Packet, source.Length);
    // Later packets may find the store full.
    return status != VEK_INVALID_PARAMETER || source.Builds > 1;
}

// These two are false when a packet could not be read or built, or when not even the first could be
// stored.
bool StoreGeneratedPackets(PACKET_SOURCE source, const TULM_STOP_WORD* stop) {
    for (uint64_t i = 0; i < source.Parameters->PacketsToSend && !IsStopped(stop); ++i) {
        if (!BuildAndStore(source)) return false;
    }
    return true;
}

bool StorePacketsFromFile(PACKET_SOURCE source, const char* path, uint8_t* payload,
                          const TULM_STOP_WORD* stop) {
    TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    const uint32_t header =
        _TulmGetHeaderLengthForPacketType(source.Adapter, PacketTypeOf(parameters->PacketFormat));
    std::FILE* file = path != nullptr ? std::fopen(path, "r") : nullptr;
    if (file == nullptr) return false;
    const uint32_t size = parameters->PacketSize;
    const uint32_t room = std::clamp(size, header, std::max(header, TULM_MAX_PACKET_SIZE)) - header;
    source.Data = payload;
    bool built = true;
    for (uint64_t i = 0; built && i < parameters->PacketsToSend && !IsStopped(stop); ++i) {
        source.DataLength = _TulmReadHexPacket(file, payload, room);
        parameters->PacketSize = std::max(source.DataLength + header, ETHERNET_BYTES);
        built = BuildAndStore(source);
    }
    std::fclose(file);
    parameters->PacketSize = size;
    return built;
}

void WaitForRoom(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t poll = 0; poll < kRoomPolls; ++poll) {
        uint32_t room = 0;
        (void)VekGetTransmitResourceCount(handle, &room);
        if (room > kSpareEntries) return;
        VekDelayMilliseconds(kRoomPollMs);
    }
}

VEK_STATUS SendConfirmed(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         const TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    for (uint64_t i = 0; i < parameters->PacketsToSend && !IsStopped(stop); ++i) {
        VEK_STATUS status = VEK_INVALID_PARAMETER;
        if (TulmBuildTestPacket(adapter, parameters, TULM_BROADCAST, 0, nullptr, packet) != 0) {
            WaitForRoom(adapter->VekHandle);
            status = VekTransmitDataAndConfirm(adapter->VekHandle, packet, parameters->PacketSize,
                                               kLongConfirmPolls, nullptr);
        }
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "VekTransmitDataAndConfirm Failed code %x - %s\n", status,
                                   VekDescribeStatus(status));
        }
        (void)_TulmCountTransmittedPacket(adapter, parameters);
        VekDelayMicroseconds(parameters->PacketPacingMicrosecondValue);
    }
    return VEK_SUCCESS;
}

uint64_t BitsPerSecond(uint64_t bytes, uint64_t ticks) {
    const float rate = static_cast<float>(bytes) *
                       static_cast<float>(VekGetTimeStampsPerMillisecond()) * 1000.0f /
                       static_cast<float>(ticks);
    // A count that was cleared meanwhile has gone backwards, to a rate that no integer holds.
    return rate < 0x1p64f ? static_cast<uint64_t>(rate) * 8 : 0;
}

}  // namespace

VEK_STATUS _TulmGenericTestTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                                    uint16_t data_length, const uint8_t* data,
                                    TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    Trace("_TulmGenericTestTransmit: starting the adapter");
    if (_VekIsAdapterStopped(handle)) (void)VekStartAdapter(handle);
    Trace("_TulmGenericTestTransmit: enabling the transmitter");
    (void)VekSetTransmitUnit(handle, 1);
    destination = GivenOr(destination, TULM_BROADCAST);
    (void)VekSetChecksumOffload(handle, parameters->EnableOffloads);
    if (parameters->PacketFormat == TulmPacketFormat(TULM_HEADER_TEST, TULM_PATTERN_RANDOM) ||
        parameters->PacketFormat == TulmPacketFormat(TULM_HEADER_PLAIN, TULM_PATTERN_RANDOM)) {
        parameters->GenerateRandomPacketData = true;
    }
    adapter->TestState = TULM_STATE_TRANSMITTING;

    const bool random_ring = TulmDataPattern(parameters->PacketFormat) == TULM_PATTERN_RANDOM_RING;
    VEK_STATUS status;
    if (random_ring || CanRepeatOnePacket(handle, *parameters)) {
        Trace(random_ring ? "Using _TulmTransmitSamePacket for speed. Fast Random."
                          : "Using _TulmTransmitSamePacket for speed.");
        status = CallSlot(adapter, &SLOTS::TransmitSamePacket, parameters, destination, data_length,
                          data, stop);
    } else {
        Trace("Random packet or Random size. Using _TulmTransmit");
        status = _TulmTransmit(adapter, parameters, destination, data_length, data, stop);
    }
    VekDelayMilliseconds(kDrainMs);
    return status;
}

VEK_STATUS _TulmTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                         TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    Trace("Entering _TulmTransmit. Polling for link");
    if (!WaitForTestLink(adapter, *parameters, stop)) return QuitWithoutLink("_TulmTransmit");
    Trace("Adapter has link");
    if (parameters->ClearStatsCounts) (void)TulmClearAdapterStatistics(adapter);
    const PACKET_BUFFER packet;
    _TulmDetermineAndRunTxRxCallback(adapter);
    Trace("Starting tx loop");

    const RUN_COUNT count(adapter, parameters);
    RUN_BUDGET budget(count);
    PACKET_SOURCE source{adapter, parameters, destination, data_length, data, packet};
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    while (!IsStopped(stop) && packet != nullptr) {
        source.Refresh(HasAnythingRandom(*parameters));
        const uint32_t queue = SelectTransmitQueue(adapter, parameters);
        status = TraceFailedSend(SendBuiltPacket(adapter, parameters, queue, packet, source.Length),
                                 queue);
        budget.Spend(status == VEK_SUCCESS);
        if (CanNeverTransmit(status) || budget.IsSpent(stop)) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return status == VEK_SUCCESS || status == VEK_RESOURCE_UNAVAILABLE ? VEK_SUCCESS
                                                                       : VEK_INVALID_PARAMETER;
}

VEK_STATUS _TulmGenericTransmitSamePacket(TULM_ADAPTER_NODE* adapter,
                                          TULM_TXRX_PARAMETERS* parameters,
                                          const uint8_t* destination, uint16_t data_length,
                                          const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    _TulmExplainSamePacketTest(__func__);
    (void)VekSetCurrentTxQueue(adapter->VekHandle, parameters->TxQueueNumber);
    if (!WaitForTestLink(adapter, *parameters, stop))
        return QuitWithoutLink("_TulmTransmitSamePacket");
    const PACKET_BUFFER packet;
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    PACKET_SOURCE source{adapter, parameters, destination, data_length, data, packet};
    source.Build();
    if (RepeatRing(source, stop) == VEK_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(TULM_TRACE_TEST_ERROR,
                  "_TulmTransmitSamePacket: Quitting because of transmit failure.\n");
    return _TulmMakeStatus(TULM_TRANSMIT_FAILURE);
}

VEK_STATUS _TulmGenericTestCustomBlastTransmit(TULM_ADAPTER_NODE* adapter,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               VEK_LINK_SETTINGS* settings,
                                               const uint8_t* destination, const char* payload_file,
                                               TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    Trace("_TulmGenericTestTransmit: starting the adapter");
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, false);
    const PACKET_BUFFER packet, payload;
    if (packet == nullptr || payload == nullptr) return VEK_INVALID_PARAMETER;
    const PACKET_SOURCE source{adapter, parameters, destination, 0, nullptr, packet};
    const bool built = TulmDataPattern(parameters->PacketFormat) == TULM_PATTERN_CUSTOM
                           ? StorePacketsFromFile(source, payload_file, payload, stop)
                           : StoreGeneratedPackets(source, stop);
    if (!built) return VEK_INVALID_PARAMETER;

    Trace("Setting All queues for RX and TX in Custom Blast mode");
    for (uint32_t queue = 0, queues = VekGetTxQueueCount(handle); queue < queues; ++queue) {
        (void)VekSetCurrentTxQueue(handle, queue);
    }
    (void)VekSetCurrentRxQueue(handle, parameters->RxQueueNumber);
    Trace("_TulmGenericTestTransmit: enabling the transmitter");
    (void)VekSetTransmitUnit(handle, 1);
    adapter->TestState = TULM_STATE_TRANSMITTING;
    Trace("Custom Packets Blasting Using _TulmCustomBlastTransmit");
    const VEK_STATUS status = CallSlot(adapter, &SLOTS::CustomBlastTransmit, parameters,
                                       GivenOr(destination, TULM_BROADCAST), stop);
    VekDelayMilliseconds(kDrainMs);
    return status;
}

VEK_STATUS _TulmCustomBlastTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    const uint8_t* destination, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    VekTraceEntry(TULM_TRACE_PACKETS);
    Trace("This routine is used when all the packets are preload from a file and ");
    Trace("transmitted over again accross multiple Q. ");
    if (!WaitForTestLink(adapter, *parameters, stop))
        return QuitWithoutLink("_TulmTransmitSamePacket");
    _TulmDetermineAndRunTxRxCallback(adapter);
    const uint32_t queues = VekGetTxQueueCount(adapter->VekHandle);
    while (!IsStopped(stop)) {
        for (uint32_t queue = 0; queue < queues; ++queue) {
            uint32_t count = 0;
            const VEK_STATUS status = VekAssignTransmitBuffers(adapter->VekHandle, queue, &count);
            if (CanNeverTransmit(status)) return status;
            if (status != VEK_SUCCESS) break;
            adapter->Statistics.PacketsSent += count;
            if (parameters->PacketPacingMicrosecondValue != 0)
                VekDelayMicroseconds(parameters->PacketPacingMicrosecondValue);
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS _TulmGenericTestTransmitWithConfirm(TULM_ADAPTER_NODE* adapter,
                                               VEK_LINK_SETTINGS* settings,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekStartAdapter(handle);
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekResetLink(handle, settings, nullptr);
    (void)VekSetTransmitUnit(handle, 1);
    const bool linked = _TulmWaitForLinkInPhases(adapter, stop);
    VekDelayMilliseconds(kReceiverStartMs);
    const VEK_STATUS status = linked ? SendConfirmed(adapter, parameters, stop) : VEK_NO_LINK;
    VekDelayMilliseconds(kBeforeStopMs);
    (void)VekStopAdapter(handle);
    return status;
}

VEK_STATUS _TulmCalculateThroughput(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    TULM_STATISTICS& s = adapter->Statistics;
    s.StopTime = VekGetTimeStamp();
    uint64_t transmitted = s.TransmittedBytes, received = s.ReceivedBytes;
    (void)TulmGetTransmittedByteCount(adapter, &transmitted);
    (void)TulmGetReceivedByteCount(adapter, &received);
    s.TransmittedBytes = transmitted;
    s.ReceivedBytes = received;
    s.TotalMegabits = 0;
    const uint64_t ticks = s.StopTime - s.StartTime;
    if (ticks == 0) return VEK_SUCCESS;

    s.TransmitBitsPerSecond = BitsPerSecond(transmitted - s.TransmittedBytesAtStart, ticks);
    s.ReceiveBitsPerSecond = BitsPerSecond(received - s.ReceivedBytesAtStart, ticks);
    s.TransmitMegabits = s.TransmitBitsPerSecond >> 20;
    s.ReceiveMegabits = s.ReceiveBitsPerSecond >> 20;
    s.TotalMegabits = s.TransmitMegabits + s.ReceiveMegabits;
    s.TransmittedBytesAtStart = transmitted;
    s.ReceivedBytesAtStart = received;
    s.StartTime = s.StopTime;
    return VEK_SUCCESS;
}
