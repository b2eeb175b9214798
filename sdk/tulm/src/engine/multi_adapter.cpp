// The adapters of the multi-adapter list send and receive in turn, all on the caller's thread.
#include <algorithm>
#include <span>

#include "engine/lock_step_cycle.h"
#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/stations.h"
#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "packets/layout.h"
#include "packets/test_packet.h"
#include "tulm/adapter_list.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t ROLE_NONE = 0, ROLE_BOTH = 1, ROLE_SENDS = 2, ROLE_RECEIVES = 3;
constexpr uint32_t kPieceBytes = 2048;
constexpr uint32_t kLargestPacket = 0x2FF0;
constexpr uint32_t kDefaultPacingUs = 100;

using ROW = TULM_MULTI_ADAPTER_ROW;

std::span<ROW> Rows() { return {TulmGetMultiAdapterTxRxList(), TulmGetMultiAdapterTxRxCount()}; }

bool TakesPart(const ROW& row) { return row.Role != ROLE_NONE; }

// The packet of each row.
struct ROW_PACKETS {
    ROW_PACKETS() = default;
    ROW_PACKETS(const ROW_PACKETS&) = delete;
    ~ROW_PACKETS() {
        for (uint8_t* packet : Bytes) VekFreeMemory(packet);
    }

    // The number of rows that got their buffer.
    uint32_t Allocate(uint32_t size) {
        uint32_t row = 0;
        while (row < Rows().size() && (Bytes[row] = VekAllocate<uint8_t>(size)) != nullptr) ++row;
        return row;
    }

    // False when the row's packet stays as it is.
    bool Build(uint32_t index, TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
               const uint8_t* data, uint8_t* packet) {
        if (Lengths[index] != 0 && !HasRandomData(*parameters)) return false;
        const ROW& row = Rows()[index];
        (void)_TulmsetIpSec(row.Adapter, parameters, Builds++);
        Lengths[index] = _TulmBuildTestPacket(row.Adapter, parameters, row.Destination, data_length,
                                              data, packet);
        return true;
    }

    uint8_t* Bytes[TULM_MAX_MULTI_ADAPTERS] = {};
    uint16_t Lengths[TULM_MAX_MULTI_ADAPTERS] = {};
    uint32_t Builds = 0;
};

struct ROW_COUNTS {
    explicit ROW_COUNTS(TULM_TXRX_PARAMETERS* parameters) {
        std::ranges::transform(Rows(), Of, [parameters](const ROW& row) {
            return RUN_COUNT(row.Adapter, parameters);
        });
    }

    RUN_COUNT Of[TULM_MAX_MULTI_ADAPTERS];
};

VEK_STATUS WaitForLinks(const TULM_TXRX_PARAMETERS& parameters, TULM_STOP_WORD* stop) {
    const auto rows = Rows();
    for (uint32_t i = 0; i < rows.size(); ++i) {
        if (!TakesPart(rows[i])) continue;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Polling for link on adapter %d\n", i);
        if (!WaitForTestLink(rows[i].Adapter, parameters, stop)) {
            return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                                   "Adapter %d does not have link, breaking\n", i);
        }
    }
    return std::ranges::any_of(rows, TakesPart) ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

void ReceivePieces(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS& parameters,
                   const uint8_t* expected, uint8_t* piece) {
    bool all_good = true;
    uint32_t flags = 0;
    for (bool first = true; (flags & TULM_RECEIVED_END_OF_PACKET) == 0; first = false) {
        uint32_t length = kPieceBytes;
        flags = 0;
        if (VekReceiveData(adapter->VekHandle, piece, &length, &flags) != VEK_SUCCESS) return;
        bool good =
            parameters.AcceptBroadcastPackets || !first ||
            (length >= ETHERNET_BYTES && std::memcmp(piece, adapter->MacAddress, MAC_BYTES) == 0);
        if (good && parameters.VerifyReceiveData) {
            if (_TulmDoPacketsCarryCrc(parameters))
                std::memcpy(piece + TEST_CRC, expected + TEST_CRC, CRC_BYTES);
            good = _TulmComparePacketData(adapter, piece, length, expected, kPieceBytes,
                                          parameters.PacketVerifyPercentage);
        }
        all_good = all_good && good;
    }
    ++(all_good ? adapter->Statistics.PacketsReceived : adapter->Statistics.BadPackets);
}

// Every piece has the bytes of the first, so that the receiver can compare each with its own.
void SendPieces(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, const uint8_t* piece,
                uint32_t length) {
    bool all_sent = true;
    while (length != 0) {
        const uint32_t size = std::min(length, kPieceBytes);
        length -= size;
        uint32_t control = length == 0 ? TULM_SEND_END_OF_PACKET : 0;
        if (VekTransmitData(adapter->VekHandle, piece, size, &control) != VEK_SUCCESS)
            all_sent = false;
    }
    if (all_sent) (void)_TulmCountTransmittedPacket(adapter, parameters);
    PauseAfterPacket(*parameters, kDefaultPacingUs);
}

// The status of the turn's receive, or TULM_PACKET_VALIDATION_FAILED.
VEK_STATUS TakeLockStepTurn(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                            const uint8_t* packet, uint32_t size, uint8_t* frame,
                            TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint32_t control = TULM_SEND_END_OF_PACKET;
    if (VekTransmitData(handle, packet, size, &control) == VEK_SUCCESS)
        (void)_TulmCountTransmittedPacket(adapter, parameters);
    PauseAfterPacket(*parameters);

    const uint32_t queue = VekGetCurrentRxQueue(handle);
    if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Expected packet not received.\n");
        return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    }
    uint32_t length = TULM_MAX_PACKET_SIZE;
    const VEK_STATUS status = VekReceiveDataOnQueue(handle, queue, frame, &length, nullptr);
    if (status != VEK_SUCCESS) return status;
    if (parameters->VerifyReceiveData &&
        !_TulmComparePacketData(adapter, frame, length, packet, size,
                                parameters->PacketVerifyPercentage)) {
        return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    ++adapter->Statistics.PacketsReceived;
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmLaunchMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                          const uint8_t* data, TULM_STOP_WORD* stop) {
    const auto rows = Rows();
    if (rows.empty() || !std::ranges::all_of(rows, &ROW::Adapter)) return VEK_INVALID_PARAMETER;
    for (const ROW& row : rows) {
        ApplyLinkSettings(row.Adapter, settings);
        (void)VekStartAdapter(row.Adapter->VekHandle);
        EnableUnits(row.Adapter);
        _TulmSelectTestQueue(row.Adapter, parameters, true);
        _TulmSelectTestQueue(row.Adapter, parameters, false);
    }
    const VEK_STATUS status = _TulmGenericMultipleAdapterTxRx(parameters, data_length, data, stop);
    for (const ROW& row : rows) (void)VekStopAdapter(row.Adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmGenericMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
                                           const uint8_t* data, TULM_STOP_WORD* stop) {
    const VEK_STATUS linked = WaitForLinks(*parameters, stop);
    if (linked != VEK_SUCCESS) return linked;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Adapters have link. Proceeding with the test.\n");
    const auto rows = Rows();
    parameters->PacketSize = std::min(parameters->PacketSize, kLargestPacket);
    const PACKET_BUFFER piece(true, kPieceBytes), packet;
    ROW_PACKETS packets;
    const uint32_t allocated = packets.Allocate(kPieceBytes);
    if (allocated != rows.size()) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "_TulmGenericMultipleAdapterTxRx: Allocation of TxPacket[%d] failed!\n",
                      allocated);
    }
    for (const ROW& row : rows) {
        (void)TulmClearAdapterStatistics(row.Adapter);
        DropWaitingFrames(row.Adapter);
        row.Adapter->TestState = TULM_STATE_EXCHANGING;
    }
    if (piece == nullptr || packet == nullptr || allocated != rows.size())
        return VEK_NOT_ENOUGH_SPACE;

    const ROW_COUNTS counts(parameters);
    for (uint32_t i = 0; !IsStopped(stop); i = (i + 1) % rows.size()) {
        TULM_ADAPTER_NODE* adapter = rows[i].Adapter;
        adapter->TestState = TULM_STATE_EXCHANGING;
        if (packets.Build(i, parameters, data_length, data, packet)) {
            std::memcpy(packets.Bytes[i], packet,
                        std::min<uint32_t>(packets.Lengths[i], kPieceBytes));
        }
        if (IsOneOf(rows[i].Role, ROLE_BOTH, ROLE_RECEIVES))
            ReceivePieces(adapter, *parameters, packets.Bytes[i], piece);
        if (IsOneOf(rows[i].Role, ROLE_BOTH, ROLE_SENDS)) {
            if (packets.Lengths[i] == 0) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
            SendPieces(adapter, parameters, packets.Bytes[i], packets.Lengths[i]);
        }
        // With a target of 0 only a row that has sent nothing ends the test.
        if (parameters->PacketsToSend == 0 ? counts.Of[i].Sent() == 0
                                           : counts.Of[i].HasSentEnough())
            break;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _TulmLaunchMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS* parameters,
                                                      uint32_t megabits_per_second,
                                                      TULM_STOP_WORD* stop) {
    if (parameters == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    for (const ROW& row : Rows()) {
        const VEK_STATUS status =
            _TulmSetupExternalLoopback(row.Adapter, megabits_per_second, parameters);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(
                status, VEK_TRACE_DIAGNOSTICS,
                "_TulmLaunchMultipleAdapterExternalLoopback: Setup External Failed\n");
        }
    }
    return _TulmGenericMultiTransmitAndReceiveLockStep(parameters, stop);
}

VEK_STATUS _TulmGenericMultiTransmitAndReceiveLockStep(TULM_TXRX_PARAMETERS* parameters,
                                                       TULM_STOP_WORD* stop) {
    const auto rows = Rows();
    for (uint32_t i = 0; i < rows.size(); ++i) {
        _TulmSelectTestQueue(rows[i].Adapter, parameters, true);
        _TulmSelectTestQueue(rows[i].Adapter, parameters, false);
        rows[i].NoLink = !WaitForTestLink(rows[i].Adapter, *parameters, stop);
        if (rows[i].NoLink != 0) {
            return VekTraceFailure(
                VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                "_TulmGenericMultiTransmitAndReceiveLockStep: No link adapter %d.\n", i);
        }
        DropWaitingFrames(rows[i].Adapter);
    }
    if (std::ranges::none_of(rows, TakesPart)) return VEK_INVALID_PARAMETER;
    const PACKET_BUFFER frame;
    ROW_PACKETS packets;
    if (frame == nullptr || packets.Allocate(TULM_MAX_PACKET_SIZE) != rows.size())
        return VEK_INVALID_PARAMETER;

    const ROW_COUNTS counts(parameters);
    LOCK_STEP_TARGETS targets{*parameters};
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    bool all_match = true;
    for (uint32_t i = 0; !IsStopped(stop); i = (i + 1) % rows.size()) {
        if (!TakesPart(rows[i])) continue;
        TULM_ADAPTER_NODE* adapter = rows[i].Adapter;
        adapter->TestState = TULM_STATE_EXCHANGING;
        packets.Build(i, parameters, 0, nullptr, packets.Bytes[i]);
        if (packets.Lengths[i] == 0) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        status = TakeLockStepTurn(adapter, parameters, packets.Bytes[i], packets.Lengths[i], frame,
                                  stop);
        all_match = all_match && status != TULM_PACKET_VALIDATION_FAILED;
        if (targets.AreMet(counts.Of[i])) break;
    }
    if (!all_match) return TULM_PACKET_VALIDATION_FAILED;
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}
