// A virtual function: its reset, and the physical function's queues as it reaches them through the
// queue maps. A queue that belongs to somebody else reads as all ones and takes no write.
#include <optional>

#include "machine/models/jorsk/controller.h"

namespace jorsk_model {
namespace {

// Lets a virtual function use queue registers that are really its parent's. ReadQueue and
// WriteQueue pass each offset to Translate, which looks up the queue in the parent's map and
// checks its owner register, and then they repeat the access on the parent. Create sets the index
// that chooses the function's part of the map and its owner number.
constexpr uint32_t CONTROL = Word(0);
constexpr uint32_t CONTROL_RESET = Bit(3);

// Of the physical function.
constexpr uint32_t TRANSMIT_MAP = Word(0x2800);
constexpr uint32_t RECEIVE_MAP = Word(0x3000);
constexpr uint32_t MAP_ENTRIES = 2048;
constexpr uint32_t OWNER_IS_VIRTUAL = 0x40;

struct DIRECTION {
    uint32_t Queues;
    uint32_t Map;
    uint32_t OwnerRegister;
    BITS Owner;
    uint32_t Protected;  // the bits of that register which only the physical function changes
};

// A virtual function can change nothing in the transmit owner register, but in the receive one
// everything except the owner itself.
constexpr DIRECTION kTransmit = {TRANSMIT_QUEUES, TRANSMIT_MAP, Word(7), {6, 0}, ALL_BITS};
constexpr DIRECTION kReceive = {RECEIVE_QUEUES, RECEIVE_MAP, Word(6), {8, 2}, BITS{8, 2}.Mask()};

const DIRECTION& DirectionOf(uint32_t offset) {
    return offset >= TRANSMIT_QUEUES ? kTransmit : kReceive;
}

// The physical function's register behind `offset`.
std::optional<uint32_t> Translate(const ENDPOINT& endpoint, uint32_t offset) {
    if (endpoint.Parent == nullptr) return {};
    FUNCTION& parent = *endpoint.Parent;
    const DIRECTION& direction = DirectionOf(offset);
    // Each function has a slice of the map, 256 entries long with up to 8 virtual functions and 32
    // with more. Queue 5 of function 3 is thus entry 773 or entry 101.
    const uint32_t stride = EndpointOf(parent).VirtualFunctions <= 8 ? 256 : 32;
    const uint32_t number = (offset - direction.Queues) / QUEUE_STRIDE;
    const uint32_t entry = endpoint.Index * stride + number;
    // A number past the slice would reach into that of the next function.
    if (number >= stride || entry >= MAP_ENTRIES) return {};

    // The remainder keeps the queue in range whatever the map holds.
    const uint32_t mapped = Cell(parent, direction.Map + Word(entry)) % QUEUES;
    const uint32_t queue = direction.Queues + mapped * QUEUE_STRIDE;
    const uint32_t owner = direction.Owner.Of(Cell(parent, queue + direction.OwnerRegister));
    // The owner is the index with bit 6 set: function 5 must find 0x45 here.
    if (owner != (OWNER_IS_VIRTUAL | endpoint.Index)) return {};
    return queue + offset % QUEUE_STRIDE;
}

uint32_t ReadQueue(FUNCTION& function, uint32_t offset) {
    const ENDPOINT& endpoint = EndpointOf(function);
    const std::optional target = Translate(endpoint, offset);
    return target ? ReadRegister(*endpoint.Parent, *target, function.Lanes) : ALL_BITS;
}

void WriteQueue(FUNCTION& function, uint32_t offset, uint32_t value) {
    const ENDPOINT& endpoint = EndpointOf(function);
    const std::optional target = Translate(endpoint, offset);
    if (!target) return;
    const DIRECTION& direction = DirectionOf(offset);
    const uint32_t kept =
        offset % QUEUE_STRIDE == direction.OwnerRegister ? direction.Protected : 0;
    // Taking the protected bits out of the lanes leaves them as the parent has them, while the
    // rest of the write goes through.
    WriteRegister(*endpoint.Parent, *target, value, function.Lanes & ~kept);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (value & CONTROL_RESET) ResetFunction(function, RESET::FUNCTION);
    Store(function, offset, value);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .ReadOnly = ~CONTROL_RESET, .Write = WriteControl},
    {.Offset = RECEIVE_QUEUES, .Count = QUEUES * 64, .Read = ReadQueue, .Write = WriteQueue},
    {.Offset = TRANSMIT_QUEUES, .Count = QUEUES * 64, .Read = ReadQueue, .Write = WriteQueue},
};

bool Create(FUNCTION& function) {
    // Function 1 gets index 0. Function 0 gets it too, as the subtraction would wrap.
    const uint32_t usual = function.Number != 0 ? function.Number - 1 : 0;
    EndpointOf(function).Index = static_cast<uint32_t>(
        MachineNumberSetting(function.Device, "vf", usual, VIRTUAL_FUNCTIONS - 1));
    return true;
}

}  // namespace

extern const TOPIC kVirtualFunctionTopic = {.Registers = kRegisters, .Create = Create};

}  // namespace jorsk_model
