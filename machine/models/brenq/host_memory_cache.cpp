// The way from a queue's number to its context in host memory. Nothing is kept on the chip.
#include "machine/models/brenq/queues.h"
#include "machine/models/brenq/traffic_model.h"

namespace brenq_model {
namespace {

constexpr uint32_t SEGMENT_COMMAND = 0xC'0000;
constexpr uint32_t COMMAND_STORE = Bit(31);
constexpr BITS COMMAND_SEGMENT = {11, 0};
constexpr uint32_t SEGMENT_LOW = 0xC'0100;
constexpr uint32_t SEGMENT_HIGH = 0xC'0200;

// In a segment's or a page's descriptor, below the address.
constexpr uint64_t DESCRIPTOR_VALID = Bit(0);
constexpr uint64_t DESCRIPTOR_DIRECT = Bit(1);

constexpr uint64_t PAGE_BYTES = 4096;
constexpr uint64_t SEGMENT_BYTES = 512 * PAGE_BYTES;
constexpr uint64_t AREA_UNIT = 512;

struct AREA {
    uint32_t SizeExponent;
    uint32_t Base;  // this and the next: one register a function
    uint32_t Count;
};
constexpr AREA TRANSMIT_AREA = {0xC'2004, 0xC'6200, 0xC'6300};
constexpr AREA RECEIVE_AREA = {0xC'200C, 0xC'6400, 0xC'6500};
constexpr BITS SIZE_EXPONENT = {5, 0};

constexpr uint32_t MOST_QUEUE_CONTEXTS = 0xC'2008;
constexpr uint32_t FCOE_CONTEXT_EXPONENT = 0xC'2010;
constexpr uint32_t MOST_FCOE_CONTEXTS = 0xC'2014;
constexpr uint32_t FCOE_FILTER_EXPONENT = 0xC'2018;

struct CACHE {
    std::map<uint64_t, uint64_t> Segments;  // the descriptors of the valid ones
};

uint64_t SegmentDescriptor(FUNCTION& function, uint64_t index) {
    const auto& segments = function.State.Of<CACHE>().Segments;
    const auto found = segments.find(index);
    return found == segments.end() ? 0 : found->second;
}

void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & COMMAND_STORE)) return;
    auto& segments = function.State.Of<CACHE>().Segments;
    const uint64_t descriptor =
        uint64_t{Cell(function, SEGMENT_HIGH)} << 32 | Cell(function, SEGMENT_LOW);
    segments.erase(COMMAND_SEGMENT.Of(value));
    if (descriptor & DESCRIPTOR_VALID) segments[COMMAND_SEGMENT.Of(value)] = descriptor;
}

uint64_t AddressIn(uint64_t descriptor) { return descriptor / PAGE_BYTES * PAGE_BYTES; }

// 0: no memory is behind this byte of the cache space.
uint64_t BusAddress(FUNCTION& function, uint64_t place) {
    const uint64_t segment = SegmentDescriptor(function, place / SEGMENT_BYTES);
    if (segment == 0) return 0;
    place %= SEGMENT_BYTES;
    if (segment & DESCRIPTOR_DIRECT) return AddressIn(segment) + place;
    uint64_t page = 0;
    MachineDmaRead(function.Device, AddressIn(segment) + place / PAGE_BYTES * sizeof page, &page,
                   sizeof page);
    return page & DESCRIPTOR_VALID ? AddressIn(page) + place % PAGE_BYTES : 0;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SEGMENT_COMMAND, .Write = WriteCommand},
    {.Offset = TRANSMIT_AREA.SizeExponent, .PowerOnValue = 7, .ReadOnly = ALL_BITS},
    {.Offset = MOST_QUEUE_CONTEXTS, .PowerOnValue = MOST_QUEUES, .ReadOnly = ALL_BITS},
    {.Offset = RECEIVE_AREA.SizeExponent, .PowerOnValue = 5, .ReadOnly = ALL_BITS},
    {.Offset = FCOE_CONTEXT_EXPONENT, .PowerOnValue = 6, .ReadOnly = ALL_BITS},
    {.Offset = MOST_FCOE_CONTEXTS, .PowerOnValue = 0x1'0000, .ReadOnly = ALL_BITS},
    {.Offset = FCOE_FILTER_EXPONENT, .PowerOnValue = 6, .ReadOnly = ALL_BITS},
};

void Reset(FUNCTION& function, RESET kind) { function.State.Of<CACHE>().Segments.clear(); }

}  // namespace

extern const TOPIC kHostMemoryCacheTopic = {.Registers = kRegisters, .Reset = Reset};

uint64_t FetchContext(FUNCTION& function, QUEUE_KIND kind, uint32_t queue,
                      std::span<uint64_t> words) {
    const AREA& area = kind == QUEUE_KIND::TRANSMIT ? TRANSMIT_AREA : RECEIVE_AREA;
    const uint32_t own = 4 * function.Number;
    if (queue >= Cell(function, area.Count + own)) return 0;
    const uint64_t place = Cell(function, area.Base + own) * AREA_UNIT +
                           (uint64_t{queue} << SIZE_EXPONENT.Of(Cell(function, area.SizeExponent)));
    const uint64_t address = BusAddress(function, place);
    if (address == 0) return 0;
    return MachineDmaRead(function.Device, address, words.data(), words.size_bytes()) ? address : 0;
}

}  // namespace brenq_model

using namespace brenq_model;

std::vector<uint8_t> BrenqModelQueueContext(MACHINE_DEVICE* device, uint32_t queue, bool transmit) {
    std::vector<uint64_t> words(transmit ? 16 : 4);
    const QUEUE_KIND kind = transmit ? QUEUE_KIND::TRANSMIT : QUEUE_KIND::RECEIVE;
    if (FetchContext(ENTRY(device).Function, kind, queue, words) == 0) return {};
    const auto* bytes = reinterpret_cast<const uint8_t*>(words.data());
    return {bytes, bytes + words.size() * sizeof(uint64_t)};
}

BRENQ_MODEL_SEGMENT BrenqModelSegment(MACHINE_DEVICE* device, uint32_t index) {
    const uint64_t descriptor = SegmentDescriptor(ENTRY(device).Function, index);
    if (descriptor == 0) return BRENQ_MODEL_SEGMENT::INVALID;
    return descriptor & DESCRIPTOR_DIRECT ? BRENQ_MODEL_SEGMENT::DIRECT
                                          : BRENQ_MODEL_SEGMENT::PAGED;
}
