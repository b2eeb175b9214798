// The tests that send packets and take them back on the same adapter, on one thread or on two.
#include <algorithm>
#include <bitset>
#include <cstring>

#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "packets/layout.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kJoinPollMs = 100;
constexpr uint32_t kFramePollUs = 5;
constexpr uint32_t kNextFrameMs = 50;    // longer than a frame is on its way
constexpr uint32_t kAddresses = 256;     // derived addresses that are told apart
constexpr uint32_t kRoundsToAnswer = 2;  // a single packet may be lost

// One side of a test, whether it runs on a thread of its own or not.
struct TULM_WORKER_CONTEXT {
    PACKET_SOURCE Source;  // the packet to send, or the one that is expected
    TULM_STOP_WORD* Stop;
    const RUN_COUNT& Count;
    uint8_t* Frame = nullptr;  // receiving: the buffer
    RUN_BUDGET Budget{Count};  // sending
    uint32_t LoadCount = 0;    // from a preloaded ring
    uint32_t NextAddress = 0;  // or packet by packet
    VEK_STATUS Result = VEK_SUCCESS;
};

bool EndsPreloadedSending(VEK_STATUS status) {
    return status == VEK_HARDWARE_FAILURE || CanNeverTransmit(status);
}

VEK_STATUS SendFromRing(TULM_WORKER_CONTEXT& sender) {
    TULM_ADAPTER_NODE* adapter = sender.Source.Adapter;
    TULM_TXRX_PARAMETERS* parameters = sender.Source.Parameters;
    if (parameters->TxQueueNumber == TULM_ALL_QUEUES)
        _TulmSelectTestQueue(adapter, parameters, true);
    uint32_t count = sender.Budget.Next(sender.LoadCount);
    const VEK_STATUS status =
        _TulmSendPreloadedPackets(adapter, VekGetCurrentTxQueue(adapter->VekHandle), &count);
    if (EndsPreloadedSending(status)) return status;
    sender.Budget.Spend(count);
    _TulmCountPreloadedPackets(adapter, parameters, count);
    return status;
}

VEK_STATUS BuildAndSend(TULM_WORKER_CONTEXT& sender) {
    PACKET_SOURCE& source = sender.Source;
    source.Refresh(HasAnythingRandom(*source.Parameters));
    const uint32_t queue = SelectTransmitQueue(source.Adapter, source.Parameters);
    if (const uint32_t addresses = source.Parameters->NumberOfDestinationAddresses; addresses > 1) {
        (void)_VekDeriveMacAddress(GivenOr(source.Destination, TULM_BROADCAST), sender.NextAddress,
                                   source.Packet);
        sender.NextAddress = (sender.NextAddress + 1) % addresses;
    }
    const VEK_STATUS status =
        SendBuiltPacket(source.Adapter, source.Parameters, queue, source.Packet, source.Length);
    sender.Budget.Spend(status == VEK_SUCCESS);
    return status;
}

// Validates a frame if one waits. False: it was bad, and that ends the test.
bool ReceiveAndValidate(const TULM_WORKER_CONTEXT& receiver) {
    const PACKET_SOURCE& expected = receiver.Source;
    const TULM_TXRX_PARAMETERS* parameters = expected.Parameters;
    uint32_t length = TULM_MAX_PACKET_SIZE;
    return VekReceiveData(expected.Adapter->VekHandle, receiver.Frame, &length, nullptr) !=
               VEK_SUCCESS ||
           _TulmValidateReceivedPacket(expected.Adapter, parameters, receiver.Frame, length,
                                       expected.Packet, expected.Length) ||
           !parameters->VerifyReceiveData || parameters->ContinueAfterVerifyError;
}

bool DropFrame(const TULM_ADAPTER_NODE* adapter) {
    return VekReceiveData(adapter->VekHandle, nullptr, nullptr, nullptr) == VEK_SUCCESS;
}

// Takes the frames that wait. False: one was bad, and that ends the test.
bool TakeFrames(const TULM_WORKER_CONTEXT& receiver) {
    TULM_ADAPTER_NODE* adapter = receiver.Source.Adapter;
    for (uint32_t waiting = WaitingFrames(adapter); waiting != 0; --waiting) {
        if (receiver.Source.Parameters->VerifyReceiveData) {
            if (!ReceiveAndValidate(receiver)) return false;
        } else if (DropFrame(adapter)) {
            ++adapter->Statistics.PacketsReceived;
        }
    }
    return true;
}

// Those that take turns.
uint32_t ReceiveQueues(const TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters) {
    if (parameters->RxQueueNumber != TULM_ALL_QUEUES) return 1;
    return std::max(VekGetRxQueueCount(adapter->VekHandle), 1u);
}

// The current receive queue stays the same, whatever the parameters name: preloaded packets are
// taken from it alone.
void DropOldFrames(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters) {
    if (parameters->RxQueueNumber != TULM_ALL_QUEUES) return DropWaitingFrames(adapter);
    const uint32_t current = VekGetCurrentRxQueue(adapter->VekHandle);
    for (uint32_t left = ReceiveQueues(adapter, parameters); left != 0; --left) {
        _TulmSelectTestQueue(adapter, parameters, false);
        DropWaitingFrames(adapter);
    }
    (void)VekSetCurrentRxQueue(adapter->VekHandle, current);
}

bool HasPassed(uint32_t milliseconds, uint64_t start) {
    return VekGetTimeStamp() - start >= milliseconds * VekGetTimeStampsPerMillisecond();
}

// Where all receive queues take turns, the one that has the frame is current then; without a frame
// it stays the one that was.
void AwaitFrame(const TULM_WORKER_CONTEXT& receiver, uint32_t milliseconds) {
    TULM_ADAPTER_NODE* adapter = receiver.Source.Adapter;
    const TULM_TXRX_PARAMETERS* parameters = receiver.Source.Parameters;
    const uint32_t current = VekGetCurrentRxQueue(adapter->VekHandle);
    const uint64_t start = VekGetTimeStamp();
    // A frame may have come while the progress callback took longer than that, on any queue.
    uint32_t last_looks = ReceiveQueues(adapter, parameters);
    while (WaitingFrames(adapter) == 0 && last_looks != 0) {
        last_looks -= HasPassed(milliseconds, start);
        if (parameters->RxQueueNumber == TULM_ALL_QUEUES)
            _TulmSelectTestQueue(adapter, parameters, false);
        _TulmDetermineAndRunTxRxCallback(adapter);
        VekDelayMicroseconds(kFramePollUs);
    }
    if (parameters->RxQueueNumber == TULM_ALL_QUEUES && WaitingFrames(adapter) == 0)
        (void)VekSetCurrentRxQueue(adapter->VekHandle, current);
}

VEK_STATUS FailWithoutFrames() {
    return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), TULM_TRACE_TEST_ERROR,
                           "No packet was received\n");
}

// For a run whose last packets may have left only now.
VEK_STATUS JudgeLastFrames(const TULM_WORKER_CONTEXT& receiver) {
    LAST_GOOD_FRAME last;
    while (receiver.Count.AwaitsFrames(&last, receiver.Stop)) {
        AwaitFrame(receiver, TULM_RECEIVE_WAIT_MS);
        if (!TakeFrames(receiver)) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    return receiver.Count.LacksFrames() ? FailWithoutFrames() : VEK_SUCCESS;
}

void _TulmReceiveWorker(void* context) {
    auto& receiver = *static_cast<TULM_WORKER_CONTEXT*>(context);
    TULM_ADAPTER_NODE* adapter = receiver.Source.Adapter;
    while (!IsStopped(receiver.Stop) && receiver.Result == VEK_SUCCESS) {
        if (!receiver.Source.Parameters->VerifyReceiveData) {
            if (DropFrame(adapter)) ++adapter->Statistics.GoodPackets;
        } else if (!ReceiveAndValidate(receiver)) {
            receiver.Result = _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        }
    }
}

void _TulmPreloadedTransmitWorker(void* context) {
    auto& sender = *static_cast<TULM_WORKER_CONTEXT*>(context);
    while (!IsStopped(sender.Stop)) {
        if (EndsPreloadedSending(SendFromRing(sender))) {
            sender.Result = _TulmMakeStatus(TULM_SENDER_TEST_FAILED);
            return;
        }
        if (sender.Count.HasSentEnough()) return;
    }
}

void _TulmBuildAndSendWorker(void* context) {
    auto& sender = *static_cast<TULM_WORKER_CONTEXT*>(context);
    while (!IsStopped(sender.Stop)) {
        _TulmSelectTestQueue(sender.Source.Adapter, sender.Source.Parameters, false);
        sender.Result = TraceFailedSend(BuildAndSend(sender));
        if (CanNeverTransmit(sender.Result) || sender.Budget.IsSpent(sender.Stop)) return;
    }
}

void Join(const VEK_THREAD& thread, uint32_t number) {
    while (VekIsThreadRunning(&thread)) VekDelayMilliseconds(kJoinPollMs);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Thread %d ended\n", number);
}

VEK_STATUS RunOnTwoThreads(VEK_THREAD_ROUTINE* send, TULM_WORKER_CONTEXT sender,
                           TULM_WORKER_CONTEXT receiver) {
    // Building a packet writes into the parameters.
    TULM_TXRX_PARAMETERS receive_parameters = *receiver.Source.Parameters;
    receiver.Source.Parameters = &receive_parameters;

    VEK_THREAD sending{}, receiving{};
    VEK_STATUS started = VekCreateThread(send, &sender, &sending);
    if (started == VEK_SUCCESS) {
        started = VekCreateThread(_TulmReceiveWorker, &receiver, &receiving);
        if (started != VEK_SUCCESS) *sender.Stop = TULM_STOP;
        Join(sending, 0);
        if (started == VEK_SUCCESS) Join(receiving, 1);
    }
    *sender.Stop = TULM_STOP;
    const VEK_STATUS status =
        VekFirstFailure(started, VekFirstFailure(receiver.Result, sender.Result));
    // An earlier stop says nothing about the wire.
    return status == VEK_SUCCESS && sender.Count.HasSentEnough() ? JudgeLastFrames(receiver)
                                                                 : status;
}

bool NeedsWorkForEachPacket(VEK_ADAPTER_HANDLE handle, const TULM_TXRX_PARAMETERS& parameters) {
    const uint16_t pattern = TulmDataPattern(parameters.PacketFormat);
    // Nobody knows which entry of a random ring a frame comes from.
    if (pattern == TULM_PATTERN_RANDOM_RING) return parameters.VerifyReceiveData;
    return parameters.GenerateRandomPacketSize || pattern == TULM_PATTERN_RANDOM ||
           VekGetTxDescriptorType(handle) != 0 || parameters.UseCustomDescriptor ||
           parameters.EnableOffloads != 0;
}

VEK_STATUS Preload(const TULM_WORKER_CONTEXT& sender) {
    const PACKET_SOURCE& source = sender.Source;
    if (source.Parameters->TxQueueNumber != TULM_ALL_QUEUES)
        return _TulmPreloadRing(source, sender.LoadCount);
    for (uint32_t left = VekGetTxQueueCount(source.Adapter->VekHandle); left != 0; --left) {
        _TulmSelectTestQueue(source.Adapter, source.Parameters, true);
        const VEK_STATUS status = _TulmPreloadRing(source, TULM_WHOLE_RING);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS ExchangeFromRing(TULM_WORKER_CONTEXT& sender, const TULM_WORKER_CONTEXT& receiver) {
    TULM_ADAPTER_NODE* adapter = sender.Source.Adapter;
    VEK_STATUS status = VEK_SUCCESS;
    if (IsStopped(sender.Stop)) return status;  // while it waited for the link
    while (!IsStopped(sender.Stop)) {
        status = SendFromRing(sender);
        if (EndsPreloadedSending(status)) return _TulmMakeStatus(TULM_SENDER_TEST_FAILED);
        if (!TakeFrames(receiver)) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        if (sender.Count.HasSentEnough()) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    if (status != VEK_SUCCESS && status != VEK_RESOURCE_UNAVAILABLE) return status;
    return JudgeLastFrames(receiver);
}

// Waits for the packet that has just left. False: a frame was bad, and that ends the test.
bool TakeAnswer(const TULM_WORKER_CONTEXT& receiver) {
    const TULM_STATISTICS& statistics = receiver.Source.Adapter->Statistics;
    const uint64_t start = VekGetTimeStamp();
    uint32_t wait_ms = TULM_RECEIVE_WAIT_MS;
    uint64_t bad;
    do {
        AwaitFrame(receiver, wait_ms);
        bad = statistics.BadPackets;
        if (!ReceiveAndValidate(receiver)) return false;
        // Behind a foreign frame comes the right one. Left for the next pass, it would be compared
        // with the next packet, and so would all that follow. Behind a damaged one comes nothing.
        wait_ms = kNextFrameMs;
    } while (statistics.BadPackets != bad && HasAnythingRandom(*receiver.Source.Parameters) &&
             !HasPassed(TULM_RECEIVE_WAIT_MS, start));
    return true;
}

VEK_STATUS ExchangePacketByPacket(TULM_WORKER_CONTEXT& sender, uint8_t* frame) {
    TULM_ADAPTER_NODE* adapter = sender.Source.Adapter;
    const TULM_TXRX_PARAMETERS* parameters = sender.Source.Parameters;
    // An adapter may filter out most of the derived addresses, and need not be waited for then.
    std::bitset<kAddresses> answers;
    const uint64_t trials =
        kRoundsToAnswer * uint64_t{std::max(parameters->NumberOfDestinationAddresses, 1u)};
    uint64_t sent = 0;  // the hardware may count more, such as the segments of a packet
    while (!IsStopped(sender.Stop)) {
        const uint32_t address = std::min(sender.NextAddress, kAddresses - 1);
        const VEK_STATUS status = BuildAndSend(sender);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(TULM_TRACE_TEST_ERROR, "_TulmSendOnePacket failed code %08x, %s\n",
                          status, VekDescribeStatus(status));
            if (CanNeverTransmit(status)) return status;
        }
        _TulmSelectTestQueue(adapter, parameters, false);
        // Some packets hold random bytes, so a frame is compared with the one that has just left.
        const TULM_WORKER_CONTEXT receiver{sender.Source, sender.Stop, sender.Count, frame};
        const uint64_t received = sender.Count.Received();
        sent += status == VEK_SUCCESS;
        const bool expects = status == VEK_SUCCESS && parameters->VerifyReceiveData &&
                             (answers[address] || sent <= trials);
        if (!(expects ? TakeAnswer(receiver) : ReceiveAndValidate(receiver)))
            return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        if (expects && sender.Count.LacksFrames()) return FailWithoutFrames();
        if (expects && sender.Count.Received() != received) answers.set(address);
        if (sender.Budget.IsSpent(sender.Stop)) break;
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmGenericTestTransmitAndReceive(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters,
                                              VEK_LINK_SETTINGS* settings,
                                              const uint8_t* destination, uint16_t data_length,
                                              const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->TestState = TULM_STATE_EXCHANGING;
    return _TulmTransmitAndReceiveSamePacket(
        adapter, parameters, GivenOr(destination, TULM_BROADCAST), data_length, data, stop);
}

VEK_STATUS _TulmGenericTransmitAndReceiveSamePacket(TULM_ADAPTER_NODE* adapter,
                                                    TULM_TXRX_PARAMETERS* parameters,
                                                    const uint8_t* destination,
                                                    uint16_t data_length, const uint8_t* data,
                                                    TULM_STOP_WORD* stop) {
    VekTraceEntry();
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekSetChecksumOffload(handle, parameters->EnableOffloads);
    if (NeedsWorkForEachPacket(handle, *parameters)) {
        return _TulmTransmitAndReceivePacketByPacket(adapter, parameters, destination, data_length,
                                                     data, stop);
    }
    _TulmExplainSamePacketTest(__func__);
    _TulmSelectTestQueue(adapter, parameters, true);
    if (!WaitForTestLink(adapter, *parameters, stop)) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "_TulmTransmitAndReceive: Quitting because no link.\n");
        return IsStopped(stop) ? VEK_SUCCESS : VEK_NO_LINK;
    }

    const bool verify = parameters->VerifyReceiveData;
    const PACKET_BUFFER packet, frame(verify);
    if (packet == nullptr || (verify && frame == nullptr)) return VEK_NOT_ENOUGH_SPACE;
    DropOldFrames(adapter, parameters);
    const RUN_COUNT count(adapter, parameters);
    TULM_WORKER_CONTEXT sender{
        {adapter, parameters, destination, data_length, data, packet}, stop, count};
    sender.Source.Build();
    // The ring has copies of its own, so the packet stays as it is and can be the expected one.
    const TULM_WORKER_CONTEXT receiver{sender.Source, stop, count, frame};

    uint32_t ring = 0;
    (void)VekGetTransmitDescriptorCount(handle, &ring);
    const uint64_t wanted = parameters->PacketsToSend;
    sender.LoadCount = wanted < ring ? Low32(wanted) : TULM_WHOLE_RING;
    if (Preload(sender) != VEK_SUCCESS) return _TulmMakeStatus(TULM_SENDER_TEST_FAILED);
    _TulmDetermineAndRunTxRxCallback(adapter);
    if (parameters->Threads > 1)
        return RunOnTwoThreads(_TulmPreloadedTransmitWorker, sender, receiver);
    return ExchangeFromRing(sender, receiver);
}

VEK_STATUS _TulmTransmitAndReceivePacketByPacket(TULM_ADAPTER_NODE* adapter,
                                                 TULM_TXRX_PARAMETERS* parameters,
                                                 const uint8_t* destination, uint16_t data_length,
                                                 const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    if (IsOneOf(TulmDataPattern(parameters->PacketFormat), TULM_PATTERN_RANDOM,
                TULM_PATTERN_RANDOM_RING))
        parameters->GenerateRandomPayloadData = true;
    if (!WaitForTestLink(adapter, *parameters, stop)) return VEK_NO_LINK;
    if (parameters->ClearStatsCounts) (void)TulmClearAdapterStatistics(adapter);
    const bool threads = parameters->Threads > 1;
    const PACKET_BUFFER frame, packet, expected(threads);
    if (frame == nullptr || packet == nullptr || (threads && expected == nullptr))
        return VEK_NOT_ENOUGH_SPACE;
    // Choosing a queue for the first time makes its ring, which no thread may be reading then.
    if (parameters->RxQueueNumber != TULM_ALL_QUEUES)
        _TulmSelectTestQueue(adapter, parameters, false);
    DropOldFrames(adapter, parameters);
    const RUN_COUNT count(adapter, parameters);
    TULM_WORKER_CONTEXT sender{
        {adapter, parameters, destination, data_length, data, packet}, stop, count};
    _TulmDetermineAndRunTxRxCallback(adapter);
    adapter->TestState = TULM_STATE_EXCHANGING;
    if (!threads) return ExchangePacketByPacket(sender, frame);

    // A second build need not give the same bytes, so the receiving side has a copy of the first.
    sender.Source.Refresh(true);
    TULM_WORKER_CONTEXT receiver{sender.Source, stop, count, frame};
    receiver.Source.Packet = expected;
    std::memcpy(expected, packet, TULM_MAX_PACKET_SIZE);
    return RunOnTwoThreads(_TulmBuildAndSendWorker, sender, receiver);
}

VEK_STATUS _TulmTransmitAndReceiveSamePacket(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters,
                                             const uint8_t* destination, uint16_t data_length,
                                             const uint8_t* data, TULM_STOP_WORD* stop) {
    return CallSlot(adapter, &SLOTS::TransmitAndReceiveSamePacket, parameters, destination,
                    data_length, data, stop);
}

VEK_STATUS _TulmSetupExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits_per_second,
                                      TULM_TXRX_PARAMETERS* parameters) {
    return CallSlot(adapter, &SLOTS::SetupExternalLoopback, megabits_per_second, parameters);
}

VEK_STATUS _TulmLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                         TULM_STOP_WORD* stop) {
    return CallSlot(adapter, &SLOTS::Loopback, parameters, settings, data_length, data, stop);
}
