// The control queue of the RDMA protocol engine, its commands and its host memory cache.
#include "machine/models/brenq/protocol_engine.h"

#include <bit>

namespace brenq_model {
namespace {

constexpr uint32_t ENGINE_STATUS = 0xB'81A0;
constexpr uint32_t DOORBELL = 0x8000;
constexpr uint32_t TAIL = 0x8080;
constexpr uint32_t TAIL_ERROR = Bit(31);
constexpr uint32_t READY = 0x8100;
constexpr uint32_t CONTEXT_LOW = 0x8180;
constexpr uint32_t CONTEXT_HIGH = 0x8200;
constexpr uint32_t ERROR_CODES = 0x8880;
constexpr uint32_t REFUSED = 0xFFFF'8001;  // major and minor code

constexpr BITS CONTEXT_RING_SIZE = Field(0, 11, 8);

enum OPCODE : uint8_t {
    CREATE_QUEUE_PAIR = 0x00,
    DESTROY_QUEUE_PAIR = 0x02,
    CREATE_COMPLETION_QUEUE = 0x03,
    DESTROY_COMPLETION_QUEUE = 0x05,
    REGISTER_REGION = 0x0A,
    DEALLOCATE_TAG = 0x0D,
    MANAGE_ADDRESS = 0x0E,
    ALLOCATE_ADDRESS = 0x14,
    CREATE_COMPLETION_EVENTS = 0x16,
    DESTROY_COMPLETION_EVENTS = 0x18,
    CREATE_ASYNCHRONOUS_EVENTS = 0x19,
    DESTROY_ASYNCHRONOUS_EVENTS = 0x1B,
    UPDATE_SEGMENTS = 0x1F,
    QUERY = 0x20,
    COMMIT = 0x21,
};
constexpr BITS QUEUE_PAIR_ID = Field(3, 17, 0);
constexpr BITS COMPLETION_QUEUE_ID = Field(3, 16, 0);
constexpr BITS WIDE_ENTRIES = Field(3, 61, 61);
constexpr BITS EVENT_QUEUE_ID = Field(3, 7, 0);
constexpr BITS REGION_LENGTH = Field(1, 45, 0);
constexpr BITS TAG_INDEX = Field(2, 31, 8);
constexpr BITS ADDRESS_DELETE = Field(3, 62, 62);
constexpr BITS ADDRESS_INDEX = Field(3, 5, 0);
constexpr BITS SEGMENTS_FUNCTION = Field(2, 5, 0);
constexpr BITS SEGMENTS_IN_BUFFER = Field(3, 3, 0);
constexpr BITS SEGMENT_INDEX = {11, 0};
constexpr uint32_t SEGMENT_STORE = Bit(31);
constexpr uint64_t DESCRIPTOR_VALID = Bit(0), DESCRIPTOR_DIRECT = Bit(1);

constexpr uint32_t CONTROL_COMPLETIONS = 0, ASYNCHRONOUS_EVENTS = 256;
constexpr uint32_t QUEUE_PAIRS = 0, COMPLETION_QUEUES = 1, PORT_VECTOR = 5, PAGE_LISTS = 14,
                   OBJECT_TYPES = 15;
constexpr uint64_t PAGE_BYTES = 4096, PAGES_PER_SEGMENT = 512, BASE_UNIT = 512;

struct AREA {
    uint64_t Base = 0;
    uint32_t Count = 0;
};

struct CONTROL {
    uint64_t Context = 0;
    uint64_t Value = 0;  // for the completions
    ENGINE_RING Commands;
    uint64_t AddressesInUse = 0;
    std::array<AREA, OBJECT_TYPES> Areas;
    std::map<uint32_t, uint64_t> EventQueues;
    std::map<std::pair<uint32_t, uint32_t>, uint64_t>
        Segments;  // the valid ones, by function and index
};
CONTROL& ControlOf(FUNCTION& function) { return function.State.Of<CONTROL>(); }

uint64_t RoundUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit * unit; }
uint64_t PageOf(uint64_t descriptor) { return descriptor / PAGE_BYTES * PAGE_BYTES; }

uint64_t ObjectBytes(FUNCTION& function, uint32_t type) {
    if (type == PORT_VECTOR) return 8192;
    if (type == 8 || type == 10) return 4;
    if (type == PAGE_LISTS) return 8;
    const uint64_t row =
        function.State.Of<BRENQ_MODEL_ENGINE>().Capabilities[type < PORT_VECTOR ? type + 1 : type];
    return uint64_t{1} << (row >> 32 & 63);
}

// The engine has no memory of its own for an object.
bool HasBacking(FUNCTION& function, uint32_t type, uint32_t index) {
    const CONTROL& control = ControlOf(function);
    const uint64_t page =
        (control.Areas[type].Base + index * ObjectBytes(function, type)) / PAGE_BYTES;
    const auto segment = control.Segments.find({function.Number, page / PAGES_PER_SEGMENT});
    if (index >= control.Areas[type].Count || segment == control.Segments.end()) return false;
    uint64_t descriptor = segment->second;
    if (descriptor & DESCRIPTOR_DIRECT) return true;
    return MachineDmaRead(function.Device, PageOf(descriptor) + page % PAGES_PER_SEGMENT * 8,
                          &descriptor, 8) &&
           (descriptor & DESCRIPTOR_VALID);
}

bool Commit(FUNCTION& function, uint64_t buffer, bool own) {
    uint64_t rows[OBJECT_TYPES], end = 0;
    if (!MachineDmaRead(function.Device, buffer, rows, sizeof rows)) return false;
    for (uint32_t type = 0; type < OBJECT_TYPES; ++type) {
        const AREA area = {RoundUp(end, type == PAGE_LISTS ? PAGE_BYTES : BASE_UNIT),
                           static_cast<uint32_t>(rows[type])};
        end = area.Base + (type == PORT_VECTOR ? 1 : area.Count) * ObjectBytes(function, type);
        rows[type] = area.Base / BASE_UNIT << 32 | area.Count;
        if (own) ControlOf(function).Areas[type] = area;
    }
    return MachineDmaWrite(function.Device, buffer, rows, sizeof rows);
}

bool UpdateSegments(FUNCTION& function, const uint64_t* q) {
    uint64_t pairs[2 * (3 + 15)] = {q[0], q[1], q[4] >> 63 ? q[4] : 0, q[5], q[6] >> 63 ? q[6] : 0,
                                    q[7]};
    const uint64_t more = SEGMENTS_IN_BUFFER.Of(q);
    if (more != 0 && !MachineDmaRead(function.Device, q[2] / 64 * 64, pairs + 6, 16 * more))
        return false;
    for (uint32_t i = 0; i < std::size(pairs); i += 2) {
        if (!(pairs[i] & SEGMENT_STORE)) continue;
        const std::pair<uint32_t, uint32_t> key = {SEGMENTS_FUNCTION.Of(q),
                                                   SEGMENT_INDEX.Of(&pairs[i])};
        ControlOf(function).Segments.erase(key);
        if (pairs[i + 1] & DESCRIPTOR_VALID) ControlOf(function).Segments[key] = pairs[i + 1];
    }
    return true;
}

bool CarryOut(FUNCTION& function, const uint64_t* q, uint64_t* returned) {
    CONTROL& control = ControlOf(function);
    ENGINE_OBJECTS& objects = EngineObjectsOf(function);
    switch (ELEMENT_OPCODE.Of(q)) {
        case CREATE_QUEUE_PAIR:
            return HasBacking(function, QUEUE_PAIRS, QUEUE_PAIR_ID.Of(q)) &&
                   CreateQueuePair(function, QUEUE_PAIR_ID.Of(q), q[2], q[5]);
        case DESTROY_QUEUE_PAIR:
            objects.QueuePairs.erase(QUEUE_PAIR_ID.Of(q));
            return true;
        case CREATE_COMPLETION_QUEUE:
            if (!HasBacking(function, COMPLETION_QUEUES, COMPLETION_QUEUE_ID.Of(q))) return false;
            objects.CompletionQueues[COMPLETION_QUEUE_ID.Of(q)] = {
                {q[4], static_cast<uint32_t>(q[0]), WIDE_ENTRIES.Of(q) ? 64u : 32u}, q[5]};
            return true;
        case DESTROY_COMPLETION_QUEUE:
            objects.CompletionQueues.erase(COMPLETION_QUEUE_ID.Of(q));
            return true;
        case REGISTER_REGION:
            objects.Regions[TAG_INDEX.Of(q)] = {q[0], REGION_LENGTH.Of(q), q[4]};
            return true;
        case DEALLOCATE_TAG:
            objects.Regions.erase(TAG_INDEX.Of(q));
            return true;
        case MANAGE_ADDRESS:
            control.AddressesInUse &= ~(ADDRESS_DELETE.Of(q) << ADDRESS_INDEX.Of(q));
            return true;
        case ALLOCATE_ADDRESS:
            *returned = std::countr_one(control.AddressesInUse);
            control.AddressesInUse |= control.AddressesInUse + 1;
            return *returned < 64;
        case CREATE_COMPLETION_EVENTS:
            control.EventQueues[EVENT_QUEUE_ID.Of(q)] = q[4];
            return true;
        case DESTROY_COMPLETION_EVENTS:
            control.EventQueues.erase(EVENT_QUEUE_ID.Of(q));
            return true;
        case CREATE_ASYNCHRONOUS_EVENTS:
            control.EventQueues[ASYNCHRONOUS_EVENTS] = q[4];
            return true;
        case DESTROY_ASYNCHRONOUS_EVENTS:
            control.EventQueues.erase(ASYNCHRONOUS_EVENTS);
            return true;
        case UPDATE_SEGMENTS:
            return UpdateSegments(function, q);
        case QUERY:
            return MachineDmaWrite(function.Device, q[4],
                                   function.State.Of<BRENQ_MODEL_ENGINE>().Capabilities.data(),
                                   128);
        case COMMIT:
            return Commit(function, q[4], q[2] == function.Number);
    }
    return true;
}

void Report(FUNCTION& function, uint32_t slot, bool done, uint64_t returned) {
    const CONTROL& control = ControlOf(function);
    if (!done && !EngineObjectsOf(function).CompletionQueues.contains(CONTROL_COMPLETIONS)) {
        Cell(function, TAIL) |= TAIL_ERROR;
        Cell(function, ERROR_CODES) = REFUSED;
    }
    std::array<uint64_t, 4> entry = {0, control.Value, returned, done ? 0 : REFUSED};
    COMPLETION_INDEX.Add(entry.data(), slot);
    COMPLETION_ERROR.Add(entry.data(), !done);
    WriteCompletion(function, CONTROL_COMPLETIONS, entry);
    Cell(function, TAIL) = (Cell(function, TAIL) & TAIL_ERROR) | control.Commands.Next;
}

void WriteDoorbell(FUNCTION& function, uint32_t offset, uint32_t head) {
    ENGINE_RING& ring = ControlOf(function).Commands;
    BRENQ_MODEL_ENGINE& switches = function.State.Of<BRENQ_MODEL_ENGINE>();
    std::array<uint64_t, 8> q;
    while (ring.Size != 0 && ring.Next != head &&
           MachineDmaRead(function.Device, ring.NextAddress(), q.data(), sizeof q) &&
           ELEMENT_VALID.Of(q.data()) == ring.Polarity) {
        switches.LastCommand = q;
        uint64_t returned = 0;
        const bool done =
            !MachineCommandFails(function.Device,
                                 BRENQ_MODEL_ENGINE_COMMAND + ELEMENT_OPCODE.Of(q.data()), q[3]) &&
            CarryOut(function, q.data(), &returned);
        const uint32_t slot = ring.Next;
        ring.Advance();
        if (switches.UntilLostCompletion == 0 || --switches.UntilLostCompletion != 0)
            Report(function, slot, done, returned);
    }
}

void WriteContextLow(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    CONTROL& control = ControlOf(function);
    control.Context = uint64_t{Cell(function, CONTEXT_HIGH)} << 32 | value;
    control.Commands = {};
    uint64_t q[8];
    const bool ready =
        control.Context != 0 && MachineDmaRead(function.Device, control.Context, q, sizeof q);
    Cell(function, READY) = ready;
    if (!ready) return;
    control.Commands = {q[1], 2u << CONTEXT_RING_SIZE.Of(q), 64};
    control.Value = q[3];
    Cell(function, TAIL) = 0;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = ENGINE_STATUS, .PowerOnValue = 1},
    {.Offset = DOORBELL, .Write = WriteDoorbell},
    {.Offset = TAIL, .ReadOnly = ALL_BITS},
    {.Offset = READY, .ReadOnly = ALL_BITS},
    {.Offset = CONTEXT_LOW, .Write = WriteContextLow},
};

void Reset(FUNCTION& function, RESET kind) {
    ControlOf(function) = {};
    EngineObjectsOf(function) = {};
    Cell(function, READY) = Cell(function, TAIL) = 0;
}

}  // namespace

extern const TOPIC kProtocolEngineTopic = {.Registers = kRegisters, .Reset = Reset};

void WriteCompletion(FUNCTION& function, uint32_t queue, std::array<uint64_t, 4> entry) {
    const auto found = EngineObjectsOf(function).CompletionQueues.find(queue);
    if (found == EngineObjectsOf(function).CompletionQueues.end()) return;
    ENGINE_RING& ring = found->second.Entries;
    ELEMENT_VALID.Add(entry.data(), ring.Polarity);
    MachineDmaWrite(function.Device, ring.NextAddress(), entry.data(), sizeof entry);
    ring.Advance();
}

}  // namespace brenq_model

using namespace brenq_model;

BRENQ_MODEL_ENGINE& BrenqModelEngine(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<BRENQ_MODEL_ENGINE>();
}

uint32_t BrenqModelTouchEngineMemory(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    const CONTROL& control = ControlOf(entry.Function);
    const ENGINE_OBJECTS& objects = EngineObjectsOf(entry.Function);
    std::vector<uint64_t> known = {control.Context, control.Commands.Address};
    for (const auto& [id, address] : control.EventQueues) known.push_back(address);
    for (const auto& [id, queue] : objects.CompletionQueues)
        known.insert(known.end(), {queue.Entries.Address, queue.Shadow});
    for (const auto& [id, pair] : objects.QueuePairs)
        known.insert(known.end(),
                     {pair.ContextAddress, pair.Shadow, pair.Sends.Address, pair.Receives.Address});
    for (const auto& [index, region] : objects.Regions) known.push_back(region.Physical);
    for (const auto& [key, descriptor] : control.Segments) {
        known.push_back(PageOf(descriptor));
        uint64_t pages[PAGES_PER_SEGMENT] = {};
        if (!(descriptor & DESCRIPTOR_DIRECT))
            MachineDmaRead(device, PageOf(descriptor), pages, sizeof pages);
        for (const uint64_t page : pages)
            known.push_back(page & DESCRIPTOR_VALID ? PageOf(page) : 0);
    }
    std::erase(known, 0);
    uint8_t byte;
    for (const uint64_t address : known) MachineDmaRead(device, address, &byte, 1);
    return known.size();
}
