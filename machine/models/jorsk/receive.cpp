// From the switch into a receive queue: the maps of logical ports, the VLAN table, receive-side
// scaling, and the descriptors. A frame for which there is no room is dropped whole.
#include <algorithm>

#include "machine/models/jorsk/controller.h"
#include "machine/parts/rss_hash.h"

namespace jorsk_model {
namespace {

constexpr uint32_t DECODERS = 8;
constexpr uint32_t MAPS = Word(0x30);
constexpr BITS MAP_MASK = {31, 16};
constexpr BITS MAP_GLORT = {15, 0};
constexpr uint32_t DECODER_WORDS = Word(0x38);
constexpr BITS DECODER_RSS_BITS = {26, 24};
constexpr BITS DECODER_FIRST_QUEUE = {23, 16};
constexpr BITS DECODER_CLASS_BITS = {15, 14};
constexpr BITS DECODER_FIRST_VSI = {13, 7};
constexpr BITS DECODER_VSI_BITS = {6, 4};
constexpr BITS DECODER_QUEUE_BITS = {3, 0};

constexpr uint32_t VSIS = 65;
// Each VSI has its own tables. Its key uses 10 of the 16 words set apart, its RSS table packs 128
// one-byte entries into 32 words, and its VLAN table has a bit for each of 128 * 32 = 4096 ids.
constexpr uint32_t RssKey(uint32_t vsi) { return Word(0x800 + 16 * vsi); }
constexpr uint32_t RssTable(uint32_t vsi) { return Word(0x1000 + 32 * vsi); }
constexpr uint32_t RssControl(uint32_t vsi) { return Word(0x2100 + vsi); }
constexpr uint32_t VlanTable(uint32_t vsi) { return Word(0x1'4000 + 128 * vsi); }
constexpr uint32_t RSS_KEY_BYTES = 40;
constexpr uint32_t RSS_ENTRIES = 128;
constexpr BITS VLAN_ID = {11, 0};

constexpr uint32_t CONTROL_ENABLE = Bit(0);
constexpr uint32_t BUFFERS = Word(9);
constexpr BITS BUFFERS_SIZE = {7, 0};  // in units of 256 bytes
constexpr uint32_t PACKETS_RECEIVED = Word(10);
constexpr uint32_t PACKETS_DROPPED = Word(11);
constexpr uint32_t BYTES_RECEIVED = Word(12);
constexpr uint32_t PORT = Word(14);

constexpr uint32_t DESCRIPTOR_BYTES = 32;
// Bit numbers run through the descriptor's 64-bit words: 128 is bit 0 of the third word, and the
// status at 64 is the bottom of the second.
constexpr BITS DESCRIPTOR_GLORT = {143, 128};
constexpr BITS DESCRIPTOR_VLAN = {127, 112};
constexpr BITS DESCRIPTOR_LENGTH = {111, 96};
constexpr BITS DESCRIPTOR_STATUS = {79, 64};
constexpr BITS DESCRIPTOR_HASH = {63, 32};
constexpr BITS DESCRIPTOR_RSS_TYPE = {3, 0};

constexpr uint32_t STATUS_IP_WRONG = Bit(15);
constexpr uint32_t STATUS_TRANSPORT_WRONG = Bit(14);
constexpr uint32_t STATUS_TRANSPORT_CHECKED = Bit(4);
constexpr uint32_t STATUS_IP_CHECKED = Bit(3);
constexpr uint32_t STATUS_LAST = Bit(1);
constexpr uint32_t STATUS_DONE = Bit(0);

// The first that fits the frame and is switched on counts.
constexpr struct {
    uint32_t Control;
    MACHINE_NETWORK Network;
    bool Tcp;
    uint32_t Type;
} kHashedKinds[] = {
    {Bit(0), MACHINE_NETWORK::IPV4, true, 1},
    {Bit(1), MACHINE_NETWORK::IPV4, false, 2},
    {Bit(5), MACHINE_NETWORK::IPV6, true, 3},
    {Bit(4), MACHINE_NETWORK::IPV6, false, 5},
};

// A type of 0 means that no hash was taken. The defaults are the route of a frame that no map
// matches.
struct ROUTE {
    uint32_t Queue = 0;
    uint32_t Vsi = 0;
    uint32_t RssType = 0;
    uint32_t Hash = 0;
};

uint32_t LowBits(uint32_t value, uint32_t bits) { return value & (Bit(bits) - 1); }

// The lowest byte of a word comes first: n = 6 is bits 23 to 16 of the table's second word.
uint8_t ByteOfTable(FUNCTION& function, uint32_t table, uint32_t n) {
    return static_cast<uint8_t>(Cell(function, table + Word(n / 4)) >> 8 * (n % 4));
}

void Hash(FUNCTION& function, std::span<const uint8_t> frame, const MACHINE_HEADERS& headers,
          ROUTE* route) {
    const uint32_t control = Cell(function, RssControl(route->Vsi));
    // The TCP row of each network stands before the general one, so a TCP frame falls back to the
    // general kind when its own bit is off. If no row fits, the type and hash stay 0.
    for (const auto& kind : kHashedKinds) {
        if (!(control & kind.Control) || headers.Network != kind.Network) continue;
        if (kind.Tcp && headers.Transport != MACHINE_TRANSPORT::TCP) continue;
        uint8_t key[RSS_KEY_BYTES];
        for (uint32_t n = 0; n < RSS_KEY_BYTES; n++)
            key[n] = ByteOfTable(function, RssKey(route->Vsi), n);
        route->Hash = MachineRssHash(key, frame, headers, kind.Tcp);
        route->RssType = kind.Type;
        return;
    }
}

// The highest map that matches decides; without one the frame goes to queue 0.
ROUTE RouteOf(FUNCTION& function, uint32_t glort, std::span<const uint8_t> frame,
              const MACHINE_HEADERS& headers) {
    // Runs from 7 down to 0; the test comes before the decrement, so the unsigned counter ends the
    // loop properly.
    for (uint32_t n = DECODERS; n-- > 0;) {
        const uint32_t map = Cell(function, MAPS + Word(n));
        // A map of 0 has an empty mask and matches each glort, hiding the maps below it. One such
        // as 0x0000'FFFF matches none, because a glort masked with 0 cannot be 0xFFFF.
        if ((glort & MAP_MASK.Of(map)) != MAP_GLORT.Of(map)) continue;
        const uint32_t decoder = Cell(function, DECODER_WORDS + Word(n));
        const uint32_t queue_bits = DECODER_QUEUE_BITS.Of(decoder);
        const uint32_t rss_bits = DECODER_RSS_BITS.Of(decoder);
        // With 2 queue bits and 1 VSI bit, glort 0x4B05 gives port 5. Its upper part, 5 >> 2 = 1,
        // selects the second VSI from the decoder's first.
        const uint32_t port = LowBits(glort, queue_bits + DECODER_VSI_BITS.Of(decoder));

        // The remainder keeps the VSI within the tables. It must be known before Hash, which reads
        // that VSI's control word and key.
        ROUTE route = {.Vsi = (DECODER_FIRST_VSI.Of(decoder) + (port >> queue_bits)) % VSIS};
        Hash(function, frame, headers, &route);
        // A frame without a hash takes entry 0, and so the first of its port's queues.
        const uint32_t entry = route.RssType != 0 ? ByteOfTable(function, RssTable(route.Vsi),
                                                                route.Hash % RSS_ENTRIES)
                                                  : 0;
        // The whole port number goes above the RSS bits: port 5 with 3 RSS bits and entry 6 gives
        // 5 << 3 | 6 = 46. The class bits then shift this further, leaving a run of queues for
        // each result.
        const uint32_t spread = port << rss_bits | LowBits(entry, rss_bits);
        route.Queue =
            (DECODER_FIRST_QUEUE.Of(decoder) + (spread << DECODER_CLASS_BITS.Of(decoder))) % QUEUES;
        return route;
    }
    return {};
}

// "Checked" and "wrong" are separate bits, so a frame of another protocol, with neither, can be
// told from one whose checksum is right. The done bit is left to Deliver, which sets it in each
// descriptor.
uint32_t StatusOf(std::span<const uint8_t> frame, const MACHINE_HEADERS& headers) {
    uint32_t status = STATUS_LAST;
    if (headers.Network == MACHINE_NETWORK::IPV4) {
        status |= STATUS_IP_CHECKED;
        if (MachineIsIpChecksumWrong(frame, headers)) status |= STATUS_IP_WRONG;
    }
    if (headers.Transport == MACHINE_TRANSPORT::TCP ||
        headers.Transport == MACHINE_TRANSPORT::UDP) {
        status |= STATUS_TRANSPORT_CHECKED;
        if (MachineIsTransportChecksumWrong(frame, headers)) status |= STATUS_TRANSPORT_WRONG;
    }
    return status;
}

// Into as many buffers as it takes; `last` is what the last descriptor says beyond its length.
bool Deliver(FUNCTION& function, uint32_t queue, std::span<const uint8_t> frame,
             std::span<const uint64_t, 4> last) {
    MACHINE_RING ring = RingOf(function, queue, DESCRIPTOR_BYTES);
    const size_t room = BUFFERS_SIZE.Of(Cell(function, queue + BUFFERS)) * 256;
    // Tested before anything is written: 3000 bytes in buffers of 2048 need two descriptors, and
    // with one the frame is refused untouched. A buffer size of 0 leaves no room either, which
    // keeps a length of 0, and so an endless loop, out of the code below.
    if (frame.size() > room * MachineRingOwned(ring)) return false;
    while (!frame.empty()) {
        const size_t length = std::min(room, frame.size());
        uint64_t buffer[1];
        if (!MachineRingFetch(ring, 0, buffer) ||
            !MachineDmaWrite(function.Device, buffer[0], frame.data(), length)) {
            return false;
        }
        frame = frame.subspan(length);
        uint64_t words[4] = {};
        // The routing, hash and checksum results go into the final descriptor alone. Of 3000 bytes
        // the first descriptor reports 2048 and done; the second adds these to its 952.
        if (frame.empty()) std::ranges::copy(last, words);
        DESCRIPTOR_STATUS.Add(words, STATUS_DONE);
        DESCRIPTOR_LENGTH.Add(words, length);
        // The word with the status is the last to arrive.
        MachineRingWriteBack(ring, 0, std::span(words).last<2>(), 2);
        MachineRingWriteBack(ring, 0, std::span(words).first<2>());
        MachineRingAdvance(&ring);
        // The head register follows after each descriptor, so it agrees with the ring even if a
        // later buffer fails.
        Cell(function, queue + QUEUE_HEAD) = ring.Head;
    }
    return true;
}

constexpr REGISTER kRegisters[] = {
    KeptOfEachQueue(RECEIVE_QUEUES + QUEUE_BASE_LOW, QUEUE_BASE_LOW_BITS),
    KeptOfEachQueue(RECEIVE_QUEUES + QUEUE_BYTES, QUEUE_BYTES_BITS),
    KeptOfEachQueue(RECEIVE_QUEUES + PORT, QUEUE_PORT_BITS),
};

// Whatever the kind of reset, the queues are off afterwards, and Receive discards frames for them
// until the driver enables them again.
void Reset(FUNCTION& function, RESET kind) {
    for (uint32_t number = 0; number < QUEUES; number++) {
        Cell(function, RECEIVE_QUEUES + number * QUEUE_STRIDE + QUEUE_CONTROL) &= ~CONTROL_ENABLE;
    }
}

}  // namespace

extern const TOPIC kReceiveTopic = {.Registers = kRegisters, .Reset = Reset};

// A frame has to pass the receive switch, the queue's enable bit and, if tagged, the VLAN table.
// One stopped at these is not counted; the drop counter is for those that Deliver could not place.
void Receive(FUNCTION& function, uint32_t glort, uint16_t tag, std::span<const uint8_t> frame) {
    if ((Cell(function, DMA_CONTROL) & DMA_CONTROL_RECEIVE) == 0) return;
    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    const ROUTE route = RouteOf(function, glort, frame, headers);
    const uint32_t queue = RECEIVE_QUEUES + route.Queue * QUEUE_STRIDE;
    if ((Cell(function, queue + QUEUE_CONTROL) & CONTROL_ENABLE) == 0) return;

    uint64_t last[4] = {};
    DESCRIPTOR_RSS_TYPE.Add(last, route.RssType);
    DESCRIPTOR_HASH.Add(last, route.Hash);
    DESCRIPTOR_STATUS.Add(last, StatusOf(frame, headers));
    DESCRIPTOR_GLORT.Add(last, glort);
    if (tag != 0) {
        const uint32_t vlan = VLAN_ID.Of(uint32_t{tag});
        // VLAN 100 is bit 4 of word 3. The id is the tag's low 12 bits, while the descriptor gets
        // the whole tag. Untagged frames skip this test.
        if ((Cell(function, VlanTable(route.Vsi) + Word(vlan / 32)) & Bit(vlan % 32)) == 0) return;
        DESCRIPTOR_VLAN.Add(last, tag);
    }
    if (Deliver(function, queue, frame, last)) {
        CountFrame(function, queue + PACKETS_RECEIVED, queue + BYTES_RECEIVED, frame.size());
    } else {
        Cell(function, queue + PACKETS_DROPPED)++;
    }
}

}  // namespace jorsk_model
