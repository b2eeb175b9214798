// What frames add to a port's counters. The registers themselves are listed in mac.cpp.
#include <algorithm>

#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

// Turns frames that are sent, received or lost into additions to the counter registers. CountSent
// and CountReceived add to the port's totals, pass the register addresses of their direction to
// CountGood, and end with the queue's own counters. CountLost shares CountArrival with
// CountReceived, so a lost frame shows among the arrivals but not in the byte and size counters of
// good frames.
constexpr uint32_t CHECK_SEQUENCE_ERRORS = 0x4000;
constexpr uint32_t MISSED = 0x3FA0;  // of traffic class 0
constexpr uint32_t TOO_LONG = 0x40AC;
constexpr uint32_t ALL_RECEIVED_BYTES = 0x40C0;
constexpr uint32_t ALL_RECEIVED = 0x40D0;
constexpr uint32_t ALL_SENT = 0x40D4;

constexpr uint32_t QUEUE_RECEIVED = 0x1030;  // the first 16 queues have these five, 0x40 apart
constexpr uint32_t QUEUE_RECEIVED_BYTES = 0x1034;
constexpr uint32_t QUEUE_SENT = 0x6030;
constexpr uint32_t QUEUE_SENT_BYTES_OF_V128 = 0x6034;
constexpr uint32_t QUEUE_SENT_BYTES = 0x8700;  // 8 apart
constexpr uint32_t COUNTED_QUEUES = 16;

constexpr uint32_t CHECK_SEQUENCE_BYTES = 4;
constexpr uint32_t kLargestOfClass[] = {64, 127, 255, 511, 1023};  // the sixth has the rest

// Register addresses. GoodBytes is the lower of a pair, and BySize the first of six that lie 4
// apart.
struct DIRECTION {
    uint32_t Good;
    uint32_t GoodBytes;
    uint32_t BySize;
    uint32_t Multicasts;
    uint32_t Broadcasts;
};

constexpr DIRECTION kReceiving = {0x4074, 0x4088, 0x405C, 0x407C, 0x4078};
constexpr DIRECTION kSending = {0x4080, 0x4090, 0x40D8, 0x40F0, 0x40F4};

void Add(FUNCTION& function, uint32_t counter, uint32_t count = 1) {
    Cell(function, counter).fetch_add(count, std::memory_order_relaxed);
}

// The V128 counts in the upper register of a pair alone.
void AddToPair(FUNCTION& function, uint32_t low, uint32_t count) {
    if (TypeOf(function) == V128) return Add(function, low + 4, count);
    // A wrap of the lower register shows as a sum below the old value: 0xFFFFFFF0 plus 0x20 gives
    // 0x10, so one is carried into the upper.
    const uint32_t before = Cell(function, low).fetch_add(count, std::memory_order_relaxed);
    if (before + count < before) Add(function, low + 4);
}

uint32_t SizeOnWire(std::span<const uint8_t> frame) { return frame.size() + CHECK_SEQUENCE_BYTES; }

bool IsBroadcast(std::span<const uint8_t> frame) {
    // The length is tested first, as first(6) needs six bytes to be there.
    return frame.size() >= 6 && std::ranges::count(frame.first(6), 0xFF) == 6;
}

void CountGood(FUNCTION& function, const DIRECTION& direction, std::span<const uint8_t> frame) {
    const uint32_t size = SizeOnWire(frame);
    Add(function, direction.Good);
    AddToPair(function, direction.GoodBytes, size);
    // The bounds are inclusive: 60 bytes make 64 on the wire and class 0, 61 make 65 and class 1.
    // Above 1023 the search ends behind the table, which gives 5, the sixth register.
    const uint32_t size_class = std::ranges::lower_bound(kLargestOfClass, size) - kLargestOfClass;
    Add(function, direction.BySize + 4 * size_class);
    // The lowest bit of the first byte marks a group address; other frames are done here.
    if (frame.empty() || !(frame[0] & 1)) return;
    Add(function, IsBroadcast(frame) ? direction.Broadcasts : direction.Multicasts);
}

void CountArrival(FUNCTION& function, std::span<const uint8_t> frame) {
    Add(function, ALL_RECEIVED);
    AddToPair(function, ALL_RECEIVED_BYTES, SizeOnWire(frame));
}

}  // namespace

void CountSent(FUNCTION& function, std::span<const uint8_t> frame, uint32_t queue) {
    Add(function, ALL_SENT);
    CountGood(function, kSending, frame);
    // Frames of higher queues are in the port's totals by now and have no counters of their own.
    if (queue >= COUNTED_QUEUES) return;
    Add(function, QUEUE_SENT + 0x40 * queue);
    // For queue 3 this is 0x60F4 on the V128 and 0x8718 on the others.
    Add(function,
        TypeOf(function) == V128 ? QUEUE_SENT_BYTES_OF_V128 + 0x40 * queue
                                 : QUEUE_SENT_BYTES + 8 * queue,
        SizeOnWire(frame));
}

void CountReceived(FUNCTION& function, std::span<const uint8_t> frame, uint32_t queue) {
    CountArrival(function, frame);
    CountGood(function, kReceiving, frame);
    // The V128 takes a broadcast for a multicast as well, and a missed frame for a good one.
    if (TypeOf(function) == V128 && IsBroadcast(frame)) Add(function, kReceiving.Multicasts);
    if (queue >= COUNTED_QUEUES) return;
    Add(function, QUEUE_RECEIVED + 0x40 * queue);
    Add(function, QUEUE_RECEIVED_BYTES + 0x40 * queue, SizeOnWire(frame));
}

void CountLost(FUNCTION& function, std::span<const uint8_t> frame, LOSS reason) {
    CountArrival(function, frame);
    if (reason == LOSS::BAD_CHECK_SEQUENCE) Add(function, CHECK_SEQUENCE_ERRORS);
    if (reason == LOSS::TOO_LONG) Add(function, TOO_LONG);
    // A filtered frame leaves no trace beyond its arrival.
    if (reason != LOSS::NO_DESCRIPTOR) return;
    Add(function, MISSED);
    if (TypeOf(function) == V128) Add(function, kReceiving.Good);
}

}  // namespace lorvex_model
