// Frames into receive rings. A queue's head lies in its context, so a new context starts it anew.
#include "machine/models/brenq/queues.h"
#include "machine/parts/frame.h"

namespace brenq_model {
namespace {

constexpr uint32_t RECEIVE_TAIL = 0x12'8000;
constexpr uint32_t BAD_FRAMES = 0x25'6BE0;
constexpr uint32_t KEEP_BAD_FRAMES = Bit(31);

// The context.
constexpr BITS HEAD = {12, 0};
constexpr BITS RING = {88, 32};
constexpr BITS RING_LENGTH = {101, 89};
constexpr BITS BUFFER_SIZE = {108, 102};
constexpr BITS LONG_DESCRIPTORS = {116, 116};
constexpr BITS DROPS_CHECK_SEQUENCE = {117, 117};
constexpr BITS LONGEST_FRAME = {187, 174};

// A descriptor as it is written back.
constexpr BITS TAG = {31, 16};
constexpr BITS HASH = {63, 32};
constexpr BITS DONE = {64, 64};
constexpr BITS LAST = {64 + 1, 64 + 1};
constexpr BITS HAS_TAG = {64 + 2, 64 + 2};
constexpr BITS HASHED = {64 + 13, 64 + 12};
constexpr uint64_t HASH_IS_VALID = 3;
constexpr BITS DAMAGED = {64 + 19, 64 + 19};
constexpr BITS WRONG_IP_CHECKSUM = {64 + 22, 64 + 22};
constexpr BITS WRONG_TRANSPORT_CHECKSUM = {64 + 23, 64 + 23};
constexpr BITS WRONG_OUTER_IP_CHECKSUM = {64 + 24, 64 + 24};
constexpr BITS PACKET_TYPE = {64 + 37, 64 + 30};
constexpr BITS LENGTH = {64 + 51, 64 + 38};

// By MACHINE_NETWORK, then by MACHINE_TRANSPORT.
constexpr uint8_t kPacketTypes[3][4] = {{0, 0, 0, 0}, {23, 26, 23, 0x43}, {89, 92, 89, 0x63}};

// Holds the long form of 32 bytes. The fields above all lie in the first two words, so the short
// form loses nothing.
struct DESCRIPTOR {
    uint64_t Words[4] = {};
};

// Of a tunnelled frame the inner checksums are judged, and the outer IP header's. The outer UDP
// checksum is not.
void JudgeChecksums(FUNCTION& function, const FRAME& frame, const MACHINE_HEADERS& outer,
                    uint64_t* words) {
    const auto tunnel = TunnelOf(function, frame, outer);
    const MACHINE_HEADERS& headers = tunnel ? tunnel->Inner : outer;
    if (Works(function, BRENQ_MODEL_FEATURE::IP_CHECK)) {
        WRONG_IP_CHECKSUM.Add(words, MachineIsIpChecksumWrong(frame.Bytes, headers));
        // Set only for a tunnelled frame; otherwise the outer header is the one already judged
        // above.
        WRONG_OUTER_IP_CHECKSUM.Add(words, tunnel && MachineIsIpChecksumWrong(frame.Bytes, outer));
    }
    if (Works(function, BRENQ_MODEL_FEATURE::TRANSPORT_CHECK))
        WRONG_TRANSPORT_CHECKSUM.Add(words, MachineIsTransportChecksumWrong(frame.Bytes, headers));
}

// Fills in all but the length, which the caller knows only once tag and check sequence are
// settled.
DESCRIPTOR Describe(FUNCTION& function, const FRAME& frame, const MACHINE_HEADERS& headers) {
    DESCRIPTOR descriptor;
    uint64_t* words = descriptor.Words;
    DONE.Add(words, 1);
    LAST.Add(words, 1);
    DAMAGED.Add(words, frame.Damaged);
    JudgeChecksums(function, frame, headers, words);
    const MACHINE_TRANSPORT transport = Works(function, BRENQ_MODEL_FEATURE::PACKET_TYPE)
                                            ? headers.Transport
                                            : MACHINE_TRANSPORT::OTHER;
    PACKET_TYPE.Add(words,
                    kPacketTypes[static_cast<int>(headers.Network)][static_cast<int>(transport)]);
    if (frame.Hash) {
        // Without the feature the hash is still marked valid but has its top bit flipped: 0x1234
        // becomes 0x8000'1234.
        HASH.Add(words, *frame.Hash ^ (Works(function, BRENQ_MODEL_FEATURE::HASH) ? 0 : Bit(31)));
        HASHED.Add(words, HASH_IS_VALID);
    }
    if (frame.StripTag && headers.Tagged) {
        TAG.Add(words, headers.Tag);
        HAS_TAG.Add(words, 1);
    }
    return descriptor;
}

// The word with the done bit goes last.
void WriteBack(FUNCTION& function, uint64_t address, const DESCRIPTOR& descriptor, bool is_long) {
    constexpr uint32_t HALF = sizeof descriptor / 2;
    if (is_long) MachineDmaWrite(function.Device, address + HALF, &descriptor.Words[2], HALF);
    MachineDmaWrite(function.Device, address, descriptor.Words, HALF);
}

}  // namespace

// Until the frame is written to its buffer, each refusal leaves host memory and head as they were,
// so the next frame tries the same descriptor.
RECEPTION ReceiveFrame(FUNCTION& function, uint32_t queue, const FRAME& frame) {
    if (frame.Damaged && !(Cell(function, BAD_FRAMES) & KEEP_BAD_FRAMES)) return RECEPTION::DAMAGED;
    if (!IsQueueOn(function, QUEUE_KIND::RECEIVE, queue)) return RECEPTION::QUEUE_OFF;
    uint64_t context[4] = {};
    const uint64_t context_address = FetchContext(function, QUEUE_KIND::RECEIVE, queue, context);
    const uint64_t head = HEAD.Of(context);
    // Also catches a context left all zero, whose ring length is 0, and so keeps the remainder
    // taken below from dividing by zero.
    if (head >= RING_LENGTH.Of(context)) return RECEPTION::QUEUE_OFF;
    // Head equal to tail means the host has given no free descriptors.
    if (head == Cell(function, RECEIVE_TAIL + 4 * queue)) return RECEPTION::NO_BUFFER;

    DESCRIPTOR descriptor = Describe(function, frame, MachineParseFrame(frame.Bytes));
    std::span<const uint8_t> bytes = frame.Bytes;
    std::vector<uint8_t> changed;
    // A changed copy is made only if the tag goes or the check sequence stays; otherwise the
    // frame's own bytes are used.
    if (HAS_TAG.Of(descriptor.Words) || !DROPS_CHECK_SEQUENCE.Of(context)) {
        // The check sequence is made while the tag is still in the frame, then cut off again if
        // the queue drops it.
        changed = MachineWithCheckSequence(frame.Bytes, frame.Damaged);
        if (DROPS_CHECK_SEQUENCE.Of(context)) changed.resize(bytes.size());
        if (HAS_TAG.Of(descriptor.Words)) MachineRemoveTag(changed);
        bytes = changed;
    }
    // The smaller limit counts, against the size after those changes. A buffer size of 16 is 2048
    // bytes, so a longest frame of 1522 decides.
    if (bytes.size() >
        std::min(LONGEST_FRAME.Of(context), BUFFER_SIZE.Of(context) * CONTEXT_UNIT)) {
        return RECEPTION::TOO_LONG;
    }
    LENGTH.Add(descriptor.Words, bytes.size());

    const bool is_long = LONG_DESCRIPTORS.Of(context);
    // Descriptors take 32 bytes or 16, so head 5 lies 160 or 80 bytes into the ring.
    const uint64_t slot =
        RING.Of(context) * CONTEXT_UNIT + head * sizeof descriptor / (is_long ? 1 : 2);
    uint64_t buffer = 0;
    // The descriptor's first word holds the buffer address until the write-back overwrites it, so
    // it must be read first.
    if (!MachineDmaRead(function.Device, slot, &buffer, sizeof buffer) ||
        !MachineDmaWrite(function.Device, buffer, bytes.data(), bytes.size())) {
        return RECEPTION::NO_BUFFER;
    }
    // The head occupies the lowest bits of the word, so subtracting it clears the field and leaves
    // its neighbours alone. In a ring of 512, head 511 is followed by 0.
    context[0] -= head;
    HEAD.Add(context, (head + 1) % RING_LENGTH.Of(context));
    // Only the first word goes back, and before the descriptor, so a host that sees the done bit
    // finds the head already moved.
    MachineDmaWrite(function.Device, context_address, context, sizeof context[0]);
    WriteBack(function, slot, descriptor, is_long);
    return RECEPTION::STORED;
}

}  // namespace brenq_model
