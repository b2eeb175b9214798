// The test that loads the ring with one packet, sends it over and over and takes it back. The
// cluster adapters need their own, because somebody has to collect each transmit's completion.
#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "entry/parameter_sets.h"
#include "module4/diagnostics/moxel_tests.h"
#include "module4/moxel_queues.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kQueue = 0;  // the only one

void Trace(const char* line) { VekDebugPrint(TULM_TRACE_PACKETS, "%s\n", line); }

// The ring holds one packet that is built once and sent again and again. Random sizes or random
// data would have to differ from packet to packet, so a single true condition sends the whole test
// down the packet-by-packet path.
bool NeedsWorkForEachPacket(VEK_ADAPTER_HANDLE handle, const TULM_TXRX_PARAMETERS& parameters) {
    return parameters.GenerateRandomPacketSize ||
           TulmDataPattern(parameters.PacketFormat) == TULM_PATTERN_RANDOM ||
           VekGetTxDescriptorType(handle) != 0 || parameters.EnableOffloads != 0 ||
           parameters.UseCustomDescriptor;
}

// *most: how many packets one step sends.
VEK_STATUS LoadRing(const PACKET_SOURCE& source, uint32_t* most) {
    // Kept in 64 bits until it is known to be below the ring's size, so Low32 cuts nothing off. A
    // run of 20 packets gives steps of 20, while a run of 1000 gives TULM_WHOLE_RING.
    const uint64_t wanted = source.Parameters->PacketsToSend;
    // If the count cannot be read and stays 0, no number is below it, and the whole ring is used.
    uint32_t ring = 0;
    (void)VekGetTransmitDescriptorCount(source.Adapter->VekHandle, &ring);
    *most = wanted < ring ? Low32(wanted) : TULM_WHOLE_RING;
    return _TulmPreloadRing(source, *most);
}

// Without `frame` the packets are only counted. False: one was bad, and that ends the test.
bool TakeWaitingPackets(const PACKET_SOURCE& sent, uint8_t* frame) {
    TULM_ADAPTER_NODE* adapter = sent.Adapter;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // The number is taken once. Frames that arrive during the loop wait for the next call, so the
    // loop ends even under steady traffic.
    for (uint32_t waiting = WaitingFrames(adapter); waiting != 0; --waiting) {
        (void)_VekMoxelWaitForNicCompletion(handle, _VekMoxelNicBaseId(handle), 1, 0,
                                            TULM_CONFIRM_POLLS);
        // Set again for each frame, because the receive call is given its address and can
        // overwrite it.
        uint32_t length = TULM_MAX_PACKET_SIZE;
        if (VekReceiveDataOnQueue(handle, kQueue, frame, frame != nullptr ? &length : nullptr,
                                  nullptr) != VEK_SUCCESS) {
            // A frame that could not be fetched still uses up its turn, so a failing receive
            // cannot hold the loop.
            continue;
        }
        if (frame == nullptr) {
            ++adapter->Statistics.PacketsReceived;  // otherwise the validation counts it
        } else if (!_TulmValidateReceivedPacket(adapter, sent.Parameters, frame, length,
                                                sent.Packet, sent.Length) &&
                   !sent.Parameters->ContinueAfterVerifyError) {
            // The frames behind the bad one stay where they are. With frame 7 of 20 damaged, the
            // counts end at 7 received, 6 good and 1 bad.
            return false;
        }
    }
    return true;
}

// First sends step by step and takes back what has arrived after each step, then waits for the
// stragglers, and last decides whether too little came back. `most` is what LoadRing chose, and
// the ring must already be loaded.
VEK_STATUS Exchange(const PACKET_SOURCE& source, uint32_t most, uint8_t* frame,
                    TULM_STOP_WORD* stop) {
    TULM_ADAPTER_NODE* adapter = source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = source.Parameters;
    const RUN_COUNT count(adapter, parameters);
    RUN_BUDGET budget(count);
    _TulmDetermineAndRunTxRxCallback(adapter);
    // A stop before the first packet is a success. Going on would reach the check for missing
    // frames with nothing sent.
    if (IsStopped(stop)) return VEK_SUCCESS;
    while (!IsStopped(stop)) {
        // Goes in as the number to send and comes back as the number sent. The budget and the
        // statistics use the latter.
        uint32_t sent = budget.Next(most);
        const VEK_STATUS status = _TulmSendPreloadedPackets(adapter, kQueue, &sent);
        // These failures would repeat for ever. After others the loop tries again, with the budget
        // reduced by what was really sent.
        if (CanNeverTransmit(status) || status == VEK_HARDWARE_FAILURE) return status;
        budget.Spend(sent);
        _TulmCountPreloadedPackets(adapter, parameters, sent);
        if (!TakeWaitingPackets(source, frame)) {
            return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        }
        if (count.HasSentEnough()) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    LAST_GOOD_FRAME last;
    while (count.AwaitsFrames(&last, stop)) {
        (void)_TulmWaitForReceiveResources(adapter, kQueue, TULM_RECEIVE_WAIT_MS, stop);
        if (!TakeWaitingPackets(source, frame))
            return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    // Some lost frames are no failure: 968 back out of 1000 still succeed, while none back out of
    // 100 gives TULM_PACKET_NOT_RECEIVED.
    if (!count.LacksFrames()) return VEK_SUCCESS;
    return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), TULM_TRACE_TEST_ERROR,
                           "No packet was received\n");
}

}  // namespace

VEK_STATUS _TulmMoxelTransmitAndReceiveSamePacket(TULM_ADAPTER_NODE* adapter,
                                                  TULM_TXRX_PARAMETERS* parameters,
                                                  const uint8_t* destination, uint16_t data_length,
                                                  const uint8_t* data, TULM_STOP_WORD* stop) {
    Trace("Entering _TulmMoxelTransmitAndReceiveSamePacket before clearing stats");
    (void)TulmClearAdapterStatistics(adapter);
    Trace("Entering _TulmMoxelTransmitAndReceiveSamePacket after clearing stats");
    // Has to come before PacketFormat is overwritten below, since the check for random data reads
    // the caller's format.
    if (NeedsWorkForEachPacket(adapter->VekHandle, *parameters)) {
        Trace("Entering _TulmMoxelTransmitAndReceive instead of bulk transmit");
        return _TulmTransmitAndReceivePacketByPacket(adapter, parameters, destination, data_length,
                                                     data, stop);
    }
    _TulmExplainSamePacketTest(__func__);
    // Written into the caller's parameters, whatever queues were asked for.
    parameters->TxQueueNumber = parameters->RxQueueNumber = kQueue;
    _TulmSelectTestQueue(adapter, parameters, true);
    if (!WaitForTestLink(adapter, *parameters, stop)) {
        return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                               "_TulmTransmitAndReceive: Quitting because no link.\n");
    }

    // Without verification no frame buffer is needed, and its null pointer is what tells
    // TakeWaitingPackets to count only.
    const bool verify = parameters->VerifyReceiveData;
    const PACKET_BUFFER packet, frame(verify);
    parameters->PacketFormat = TULM_FORMAT_TCP;
    if (packet == nullptr || (verify && frame == nullptr)) return VEK_NOT_ENOUGH_SPACE;
    // Frames left from earlier traffic would otherwise be counted and compared as if this test had
    // sent them.
    DropWaitingFrames(adapter);
    // A second build need not give the same bytes, so the packet is its own reference.
    PACKET_SOURCE source{adapter, parameters, destination, data_length, data, packet};
    source.Build();
    uint32_t most = 0;
    const VEK_STATUS status = LoadRing(source, &most);
    // If the ring could not be loaded, nothing has been sent and the packet counts stay at 0.
    return status != VEK_SUCCESS ? status : Exchange(source, most, frame, stop);
}
