/*
 * Tests the virtual functions of the adapter by exchanging mailbox messages with one, and by
 * sending packets from one to another. Both tests bring up their virtual functions, hand them to a
 * helper that does the exchange, and release them whatever it returns. The packet test fills eight
 * buffers, sends them on the queue of the first function, waits on the queue of the second, and
 * compares lengths and leading bytes. Failures are printed where they're found, and a failed
 * release replaces the status reached so far.
 */
#include "module5/diagnostics/brenq_virtual_tests.h"

#include <algorithm>
#include <cstring>

#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "module5/link/brenq_link.h"
#include "module5/link/brenq_loopback.h"
#include "packets/layout.h"
#include "packets/test_packet.h"

namespace {

constexpr uint32_t kVfFlags = 0xFF00'0000;
constexpr char kMailboxTest[] = "_TulmBrenqTestIovMailbox";
constexpr char kTrafficTest[] = "_TulmBrenqTestVfToVfCommunication";

constexpr uint8_t kMessage[] = {1, 2, 3, 5, 8, 13, 21, 34, 55, 89};

constexpr uint32_t kPackets = 8;
constexpr uint8_t kAddress[] = {0xAB, 0xCD, 0xEF, 0xAB, 0xCD, 0xEF};
constexpr uint8_t kPayload[] = {1, 1, 2, 3, 5, 8, 13, 21};

// Gives every fault the same TULM_IOV_TEST_FAILED, so only the printed text tells them apart.
VEK_STATUS Fail(const char* test, const char* what) {
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s: %s", test, what);
    return _TulmMakeStatus(TULM_IOV_TEST_FAILED);
}

// A failure here outweighs `status`.
VEK_STATUS Release(VEK_VF_RECORD* vf, const char* test, VEK_STATUS status) {
    if (VekVfReleaseAdapter(vf) == VEK_SUCCESS) return status;
    return Fail(test, "failed to release virtual adapter");
}

// Length goes into a receive as the room in Bytes, 64, and comes out as the size of the message.
// An inbox must therefore be fresh for each receive.
struct INBOX {
    uint8_t Bytes[64] = {};
    uint16_t Length = sizeof Bytes;

    bool HasTheMessage() const {
        // The length is checked first, so a short message can't match by its beginning alone.
        return Length == sizeof kMessage && std::memcmp(Bytes, kMessage, Length) == 0;
    }
};

// What went wrong, or null.
const char* ExchangeMessages(VEK_ADAPTER_HANDLE handle, VEK_VF_RECORD* vf) {
    if (VekVfSendMessageToPf(vf, kMessage, sizeof kMessage) != VEK_SUCCESS) {
        return "failed to send message from VF to PF";
    }
    INBOX inbox;
    // Takes the handle of the physical function, not the virtual one, and fetches what the virtual
    // function has just sent, whatever its name suggests.
    if (VekVfReceiveMessageFromPf(handle, inbox.Bytes, &inbox.Length) != VEK_SUCCESS) {
        return "PF failed to receive message from VF";
    }
    if (!inbox.HasTheMessage()) return "Incorrect message received from VF";

    // Brings the length back from 10 to 64 and wipes the first message, which has the same bytes
    // and could otherwise pass for the second.
    inbox = {};
    if (VekVfSendMessageToPfWithBuffer(vf, 0, kMessage, sizeof kMessage) != VEK_SUCCESS) {
        return "failed to send message from PF to VF";
    }
    if (VekVfReceiveMessageFromPfWithBuffer(vf, inbox.Bytes, &inbox.Length) != VEK_SUCCESS) {
        return "VF failed to receive message from PF";
    }
    return inbox.HasTheMessage() ? nullptr : "Incorrect message received from PF";
}

// One block holds all packets, with slot i starting at i * TULM_MAX_PACKET_SIZE. Area may be null
// after a failed allocation and has to be checked before At is used.
struct PACKETS {
    const PACKET_BUFFER Area{true, kPackets* TULM_MAX_PACKET_SIZE};
    uint32_t Lengths[kPackets] = {};

    uint8_t* At(uint32_t i) const { return Area.Bytes + i * TULM_MAX_PACKET_SIZE; }
};

VEK_STATUS SendPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const PACKETS& packets) {
    for (uint32_t i = 0; i < kPackets; ++i) {
        const VEK_STATUS status =
            VekTransmitDataOnQueue(handle, queue, packets.At(i), packets.Lengths[i], nullptr);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                               "%s: Failed to send packet #%u using TQ:%u", kTrafficTest, i, queue);
    }
    return VEK_SUCCESS;
}

// Takes every packet off the queue before it judges the contents, so a wrong length doesn't leave
// the rest waiting there. The bytes are compared only if all lengths were right. The caller must
// keep count within kPackets, the number of slots.
VEK_STATUS ReceiveAndCompare(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t count,
                             const PACKETS& sent, PACKETS* received) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < count; ++i) {
        // Set again for each packet, because the call reads it as the room in the slot and the
        // comparison below reads it as the length received.
        uint32_t& length = received->Lengths[i] = TULM_MAX_PACKET_SIZE;
        (void)VekReceiveDataOnQueue(handle, queue, received->At(i), &length, nullptr);
        if (length != sent.Lengths[i]) {
            status = Fail(kTrafficTest, "Incorrect received packet length\n");
        }
    }
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; ++i) {
        if (std::memcmp(received->At(i), sent.At(i), sizeof kPayload) != 0) {
            status = Fail(kTrafficTest, "Incorrect packet data received\n");
        }
    }
    return status;
}

// Needs both virtual functions up, since the queue numbers come from them: the sender's for
// transmitting and the receiver's for receiving.
VEK_STATUS ExchangePackets(TULM_ADAPTER_NODE* adapter, VEK_VF_RECORD* sender,
                           VEK_VF_RECORD* receiver, TULM_STOP_WORD* stop) {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketFormat = TulmPacketFormat(TULM_HEADER_PLAIN, TULM_PATTERN_CUSTOM);
    parameters.PacketSize = TULM_MIN_FRAME_SIZE;
    parameters.ContinueOnMissingPacket = true;
    parameters.VerifyReceiveData = true;
    (void)VekVfGetCurrentTxQueue(sender, &parameters.TxQueueNumber);
    (void)VekVfGetCurrentRxQueue(receiver, &parameters.RxQueueNumber);

    PACKETS sent, received;
    if (sent.Area == nullptr || received.Area == nullptr) return VEK_ALLOCATION_FAILED;
    for (uint32_t i = 0; i < kPackets; ++i) {
        sent.Lengths[i] = _TulmBuildTestPacket(adapter, &parameters, kAddress, sizeof kPayload,
                                               kPayload, sent.At(i));
        // Puts the same address into bytes 6 to 11, the source field of the Ethernet header.
        std::memcpy(sent.At(i) + sizeof kAddress, kAddress, sizeof kAddress);
    }
    // With one queue pair for both directions the packets wouldn't pass from one virtual function
    // to another, and the test would prove nothing.
    if (parameters.TxQueueNumber == parameters.RxQueueNumber) {
        return Fail(kTrafficTest, "Transmit and receive queues belong to the same QP!\n");
    }
    VEK_STATUS status = SendPackets(adapter->VekHandle, parameters.TxQueueNumber, sent);
    if (status != VEK_SUCCESS) return status;

    const uint32_t queue = parameters.RxQueueNumber;
    const uint32_t count = _TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop);
    if (count == 0) {
        return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), TULM_TRACE_TEST_ERROR,
                               "%s: No packet received \n", kTrafficTest);
    }
    // A wrong count is noted, but the packets that did come are still taken and compared: five if
    // five came, and eight if nine came, as there are no more slots. The count's failure stays the
    // one reported.
    if (count != kPackets) status = Fail(kTrafficTest, "Incorrect number of packets received\n");
    return VekFirstFailure(status, ReceiveAndCompare(adapter->VekHandle, queue,
                                                     std::min(count, kPackets), sent, &received));
}

}  // namespace

VEK_STATUS _TulmBrenqTestIovMailbox(TULM_ADAPTER_NODE* adapter) {
    VEK_VF_RECORD* vf = nullptr;
    if (VekVfInitializeAdapter(adapter->VekHandle, 0, &vf, kVfFlags) != VEK_SUCCESS) {
        return Fail(kMailboxTest, "failed to initialize virtual adapter");
    }
    const char* fault = ExchangeMessages(adapter->VekHandle, vf);
    // The fault is printed before the release begins, so the cause comes first in the trace.
    return Release(vf, kMailboxTest, fault != nullptr ? Fail(kMailboxTest, fault) : VEK_SUCCESS);
}

VEK_STATUS _TulmBrenqTestIov(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    return _TulmBrenqTestIovMailbox(adapter);
}

VEK_STATUS _TulmBrenqTestVfToVfCommunication(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_LINK_SETTINGS settings{};
    (void)_VekBrenqGetLinkSettings(handle, &settings);
    // Frames are turned back inside the port, so the traffic needs neither a cable nor a partner.
    _VekBrenqSetLoopbackMode(handle, TULM_LOOPBACK_MAC);

    VEK_VF_RECORD *sender = nullptr, *receiver = nullptr;
    if (VekVfInitializeAdapter(handle, 1, &sender, kVfFlags) != VEK_SUCCESS) {
        return Fail(kTrafficTest, "failed to initialize virtual adapter #1");
    }
    if (VekVfInitializeAdapter(handle, 2, &receiver, kVfFlags) != VEK_SUCCESS) {
        // The first virtual function is already up at this point and would be left behind by a
        // plain return.
        return Release(sender, kTrafficTest,
                       Fail(kTrafficTest, "failed to initialize virtual adapter #2"));
    }
    // The exchange is an argument of Release, so it's over before the sender goes. The receiver is
    // released afterwards in any case, and the status passes through both calls unless one of them
    // fails.
    const VEK_STATUS status =
        Release(sender, kTrafficTest, ExchangePackets(adapter, sender, receiver, stop));
    return Release(receiver, "_TulmGenericTestVfToVfCommunication", status);
}
