/*
 * Plays the firmware's side of a function's two command queues. A write to a send tail rings the
 * doorbell, and after the set latency the slots from head to tail are served: a descriptor is read
 * by DMA, run, written back over itself and remembered, and then the head moves on. Events go the
 * other way, into receive slots that the host has armed. Ring positions live in the register
 * cells, everything else in state kept per function or per controller. Tests can also run commands
 * without a ring, fix their answers or freeze the firmware.
 */
#include "machine/models/brenq/core/admin_queue.h"

#include <algorithm>
#include <deque>
#include <optional>

#include "machine/models/brenq/command_model.h"

namespace brenq_model {
namespace {

constexpr uint32_t RING_ENABLED = Bit(31);
constexpr BITS RING_ENTRIES = {9, 0};

constexpr BYTES DESCRIPTOR_FLAGS = {0, 2};
constexpr uint16_t FLAG_HAS_BUFFER = 0x1000;
constexpr uint16_t FLAG_FIRMWARE_READS = 0x0400;
constexpr uint16_t FLAG_ERROR = 0x0004;
constexpr BYTES DESCRIPTOR_OPCODE = {2, 2};
constexpr BYTES DESCRIPTOR_RETURN_VALUE = {6, 2};
constexpr BYTES DESCRIPTOR_FIRST_PARAMETERS = {16, 8};
constexpr BYTES DESCRIPTOR_BUFFER_HIGH = {24, 4};
constexpr BYTES DESCRIPTOR_BUFFER_LOW = {28, 4};

constexpr uint32_t LARGEST_BUFFER = 4096;
constexpr size_t COMMANDS_REMEMBERED = 1024;

// Times counts down with each use, except that UINT32_MAX stands for an answer without end.
struct FIXED_ANSWER {
    uint16_t ReturnValue;
    uint32_t Times;
};

// Kept per controller, so freezing or fixing an answer through one function affects its siblings
// too.
struct FIRMWARE_SWITCHES {
    bool Frozen = false;
    std::map<uint16_t, FIXED_ANSWER> Answers;
};

struct QUEUES {
    std::deque<BRENQ_MODEL_COMMAND> History;
    // Shared by both queues of the function, so a command on one also holds off service of the
    // other.
    bool Serving = false;
    // Compared before and after a command to find out whether the command itself reset the
    // function.
    uint32_t Resets = 0;
    // By head register: the slot of a command that the firmware overlooked.
    std::map<uint32_t, uint32_t> Overlooked;
    // Outlives resets, after which ResetToolsQueue puts the other agent's ring back into the
    // registers.
    bool ToolsQueueForeign = false;
};

// 0 for a stopped ring.
uint32_t Entries(FUNCTION& function, const RING_REGISTERS& ring) {
    const uint32_t length = Cell(function, ring.Length);
    return length & RING_ENABLED ? RING_ENTRIES.Of(length) : 0;
}

// The slot at the head, if the host has handed it over.
std::optional<uint32_t> NextSlot(FUNCTION& function, const RING_REGISTERS& ring) {
    const uint32_t entries = Entries(function, ring);
    const uint32_t head = Cell(function, ring.Head);
    const uint32_t tail = Cell(function, ring.Tail);
    // A stopped ring has 0 entries, so any head fails the first test. Equal positions mean empty,
    // which limits a ring of 4 to 3 waiting slots.
    if (head >= entries || tail >= entries || head == tail) return std::nullopt;
    return head;
}

uint64_t SlotAddress(FUNCTION& function, const RING_REGISTERS& ring, uint32_t slot) {
    const uint64_t base =
        uint64_t{Cell(function, ring.BaseHigh)} << 32 | Cell(function, ring.BaseLow);
    return base + slot * sizeof(BRENQ_MODEL_DESCRIPTOR);
}

void PassSlot(FUNCTION& function, const RING_REGISTERS& ring, uint32_t slot) {
    // Wraps at the end: in a ring of 4, slot 3 is followed by 0.
    Cell(function, ring.Head) = slot + 1 < Entries(function, ring) ? slot + 1 : 0;
}

uint64_t BufferAddress(const BRENQ_MODEL_DESCRIPTOR& descriptor) {
    return Get(descriptor.Bytes, DESCRIPTOR_BUFFER_HIGH) << 32 |
           Get(descriptor.Bytes, DESCRIPTOR_BUFFER_LOW);
}

void SetReturnValue(BRENQ_MODEL_DESCRIPTOR& descriptor, uint16_t value) {
    Put(descriptor.Bytes, DESCRIPTOR_RETURN_VALUE, value);
    // The flag is added to those the descriptor already has. A value of 0 does not remove it.
    if (value != 0) Put(descriptor.Bytes, DESCRIPTOR_FLAGS, descriptor.Flags() | FLAG_ERROR);
}

// An oversized buffer is refused even if the firmware would not read it. Without data to read,
// Data stays empty and the fetch counts as done.
bool FetchData(FUNCTION& function, COMMAND& command) {
    if (command.Room() > LARGEST_BUFFER) return false;
    if (command.Room() == 0 || !(command.Request.Flags() & FLAG_FIRMWARE_READS)) return true;
    command.Data.resize(command.Room());
    return MachineDmaRead(function.Device, BufferAddress(command.Request), command.Data.data(),
                          command.Data.size());
}

bool DeliverReply(FUNCTION& function, const COMMAND& command) {
    // A reply longer than the host's buffer is cut to fit it.
    const size_t size = std::min<size_t>(command.Reply.size(), command.Room());
    return size == 0 || MachineDmaWrite(function.Device, BufferAddress(command.Request),
                                        command.Reply.data(), size);
}

std::optional<uint16_t> TakeFixedAnswer(CONTROLLER& controller, uint16_t opcode) {
    auto& answers = controller.State.Of<FIRMWARE_SWITCHES>().Answers;
    const auto found = answers.find(opcode);
    // A used-up entry stays in the map but no longer matches: with Times at 2, the third command
    // is run normally.
    if (found == answers.end() || found->second.Times == 0) return std::nullopt;
    if (found->second.Times != UINT32_MAX) found->second.Times--;
    return found->second.ReturnValue;
}

// The intercept comes first, then a fixed answer, then the command's own code. An intercept that
// takes the command must leave its return value in the answer.
uint16_t Execute(FUNCTION& function, COMMAND& command) {
    const auto& intercept = SwitchesOf(*function.Controller).Intercept;
    if (intercept && intercept(command)) return command.Answer.ReturnValue();
    const uint16_t opcode = command.Request.Opcode();
    if (const auto fixed = TakeFixedAnswer(*function.Controller, opcode)) return *fixed;
    const FIRMWARE_COMMAND* known = FindCommand(function, opcode);
    return known ? known->Run(function, &command) : BRENQ_MODEL_NOT_IMPLEMENTED;
}

uint16_t Run(FUNCTION& function, COMMAND& command, bool fails) {
    // Data is fetched before the failure is applied, so the history holds the data of a broken
    // command as well.
    if (!FetchData(function, command)) return BRENQ_MODEL_BAD_BUFFER;
    if (fails) return BRENQ_MODEL_BROKEN;
    const uint16_t result = Execute(function, command);
    // A reply that cannot be delivered turns the result into a bad buffer, although the command
    // has already taken effect.
    return DeliverReply(function, command) ? result : BRENQ_MODEL_BAD_BUFFER;
}

void Remember(FUNCTION& function, BRENQ_MODEL_COMMAND command) {
    auto& history = function.State.Of<QUEUES>().History;
    if (history.size() == COMMANDS_REMEMBERED) history.pop_front();
    history.push_back(std::move(command));
}

// False: the head stays where it is.
bool ServeSlot(FUNCTION& function, const ADMIN_QUEUE& queue, uint32_t slot) {
    QUEUES& state = function.State.Of<QUEUES>();
    const uint64_t address = SlotAddress(function, queue.Send, slot);
    COMMAND command = {{}, queue};
    if (!MachineDmaRead(function.Device, address, &command.Request, sizeof command.Request)) {
        return false;
    }
    command.OnToolsQueue = queue.Kind == QUEUE_KIND::TOOLS;
    // Starting from the request means that fields the command does not touch go back as they were
    // sent.
    command.Answer = command.Request;

    const bool fails = MachineCommandFails(function.Device, command.Request.Opcode(),
                                           Get(command.Request.Bytes, DESCRIPTOR_FIRST_PARAMETERS));
    if (fails && SwitchesOf(*function.Controller).Failure == BRENQ_MODEL_FAILURE::SILENCE) {
        // Filed under the head register, so the two queues of a function do not mix up their
        // slots. Such a command does not enter the history.
        state.Overlooked[queue.Send.Head] = slot;
        return false;
    }
    const uint32_t resets = state.Resets;
    SetReturnValue(command.Answer, Run(function, command, fails));
    // If the command reset the function, its ring is gone and nothing may be written to the old
    // address. The false result also keeps Serve from moving the freshly cleared head.
    const bool answered =
        state.Resets == resets &&
        MachineDmaWrite(function.Device, address, &command.Answer, sizeof command.Answer);
    Remember(function, std::move(command));
    return answered;
}

// An overlooked command is passed over once the host has sent another one behind it.
void PassOverlooked(FUNCTION& function, const RING_REGISTERS& ring) {
    // The note is removed whatever follows, so a doorbell without a new command gives the old one
    // a second try. In a ring of 4 with slot 1 overlooked, tail 2 serves slot 1 again, while tail
    // 3 moves the head on to slot 2.
    const auto overlooked = function.State.Of<QUEUES>().Overlooked.extract(ring.Head);
    if (!overlooked || NextSlot(function, ring) != overlooked.mapped()) return;
    const uint32_t behind = (overlooked.mapped() + 1) % Entries(function, ring);
    if (Cell(function, ring.Tail) != behind) PassSlot(function, ring, overlooked.mapped());
}

void Serve(FUNCTION& function, const ADMIN_QUEUE& queue) {
    CONTROLLER& controller = *function.Controller;
    QUEUES& state = function.State.Of<QUEUES>();
    if (state.Serving || controller.InReset || controller.State.Of<FIRMWARE_SWITCHES>().Frozen) {
        return;
    }
    state.Serving = true;  // a command may write a tail register
    PassOverlooked(function, queue.Send);
    // Head and tail are read anew in each round, so a command that arrives on this queue during
    // another one is served here, even though its own doorbell was turned away.
    while (const auto slot = NextSlot(function, queue.Send)) {
        if (!ServeSlot(function, queue, *slot)) break;
        PassSlot(function, queue.Send, *slot);
    }
    state.Serving = false;
}

void WriteSendTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The handler has to store the value itself, because NextSlot later takes the tail from the
    // cell.
    Cell(function, offset) = value;
    RingDoorbell(function, offset == kToolsQueue.Send.Tail ? kToolsQueue : kOwnQueue);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = kOwnQueue.Send.Tail, .Write = WriteSendTail},
};
constexpr REGISTER kToolsRegisters[] = {
    {.Offset = kToolsQueue.Send.Tail, .Write = WriteSendTail},
};

// The foreign ring is enabled with 32 entries, while head and tail stay 0 from the clearing, so it
// looks idle.
void ResetToolsQueue(FUNCTION& function) {
    ClearQueue(function, kToolsQueue);
    if (!function.State.Of<QUEUES>().ToolsQueueForeign) return;
    for (const RING_REGISTERS& ring : {kToolsQueue.Send, kToolsQueue.Receive}) {
        Cell(function, ring.BaseLow) = static_cast<uint32_t>(BRENQ_MODEL_FOREIGN_RING);
        Cell(function, ring.BaseHigh) = static_cast<uint32_t>(BRENQ_MODEL_FOREIGN_RING >> 32);
        Cell(function, ring.Length) = RING_ENABLED | 32;
    }
}

bool CreateToolsQueue(FUNCTION& function) {
    function.State.Of<QUEUES>().ToolsQueueForeign = IsHeldByAnotherAgent(function, "tools-queue");
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // Counted here for both queues, as the tools queue's reset does not count.
    function.State.Of<QUEUES>().Resets++;
    ClearQueue(function, kOwnQueue);
}

}  // namespace

extern const TOPIC kAdminQueueTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kToolsQueueTopic = {
    .Registers = kToolsRegisters,
    .Create = CreateToolsQueue,
    .Reset = [](FUNCTION& function, RESET kind) { ResetToolsQueue(function); },
};

uint32_t COMMAND::Room() const { return Request.Flags() & FLAG_HAS_BUFFER ? Request.Length() : 0; }

// Returns null for a size of 0 as well as for one beyond the host's buffer. The bytes start as
// zeros, so a command needs to fill in only what differs.
uint8_t* COMMAND::NewReply(uint32_t size) {
    if (size == 0 || size > Room()) return nullptr;
    Reply.assign(size, 0);
    return Reply.data();
}

void RingDoorbell(FUNCTION& function, const ADMIN_QUEUE& queue) {
    if (Entries(function, queue.Send) == 0) return;
    // The queue is copied into the job, which may run after the caller has returned. Serve checks
    // for a reset or a freeze again at that time.
    After(function, SwitchesOf(*function.Controller).CommandLatency,
          [&function, queue] { Serve(function, queue); });
}

void ClearQueue(FUNCTION& function, const ADMIN_QUEUE& queue) {
    for (const RING_REGISTERS& ring : {queue.Send, queue.Receive}) {
        for (uint32_t reg : {ring.BaseLow, ring.BaseHigh, ring.Length, ring.Head, ring.Tail}) {
            Cell(function, reg) = 0;
        }
    }
    // A slot number noted for the old ring must not make the firmware skip a command in the next
    // one.
    function.State.Of<QUEUES>().Overlooked.erase(queue.Send.Head);
}

BRENQ_MODEL_DESCRIPTOR NewEvent(uint16_t opcode, uint16_t return_value) {
    BRENQ_MODEL_DESCRIPTOR event;
    Put(event.Bytes, DESCRIPTOR_OPCODE, opcode);
    SetReturnValue(event, return_value);
    return event;
}

// Writes the data first, then the descriptor, and moves the head last, so a host that sees the
// head move finds a complete event. On failure the head stays and the slot can be tried again.
bool PostEvent(FUNCTION& function, const ADMIN_QUEUE& queue, BRENQ_MODEL_DESCRIPTOR event,
               std::span<const uint8_t> data) {
    const auto slot = NextSlot(function, queue.Receive);
    if (!slot) return false;
    const uint64_t address = SlotAddress(function, queue.Receive, *slot);
    BRENQ_MODEL_DESCRIPTOR armed;
    if (!MachineDmaRead(function.Device, address, &armed, sizeof armed)) return false;
    // An event written without this flag disarms its slot until the host prepares it again.
    if (!(armed.Flags() & FLAG_HAS_BUFFER)) return false;

    const size_t size = std::min<size_t>(data.size(), armed.Length());
    if (size != 0 && !MachineDmaWrite(function.Device, BufferAddress(armed), data.data(), size)) {
        return false;
    }
    // Gives the full size even if the data was cut: 3000 bytes for a slot of 2048 write 2048 and
    // report 3000.
    Put(event.Bytes, DESCRIPTOR_LENGTH, data.size());
    if (!MachineDmaWrite(function.Device, address, &event, sizeof event)) return false;
    PassSlot(function, queue.Receive, *slot);
    return true;
}

}  // namespace brenq_model

using namespace brenq_model;

uint64_t BRENQ_MODEL_DESCRIPTOR::Get(uint32_t at, uint32_t size) const {
    return kit::Get(Bytes, {at, size});
}

void BRENQ_MODEL_DESCRIPTOR::Put(uint32_t at, uint32_t size, uint64_t value) {
    kit::Put(Bytes, {at, size}, value);
}

BRENQ_MODEL_SWITCHES& BrenqModelSwitches(MACHINE_DEVICE* device) {
    return SwitchesOf(ENTRY(device).Controller);
}

// Goes straight to Execute, so a freeze, a reset in progress, the latency and failures set for
// commands do not apply. Intercepts and fixed answers still do.
BRENQ_MODEL_DESCRIPTOR BrenqModelRunCommand(MACHINE_DEVICE* device,
                                            const BRENQ_MODEL_DESCRIPTOR& request,
                                            std::span<uint8_t> buffer) {
    const ENTRY entry(device);
    COMMAND command = {{}, kOwnQueue};
    command.Request = command.Answer = request;
    // The request's length and the size of the span both limit the data and the reply, and the
    // smaller one wins.
    buffer = buffer.first(std::min<size_t>(buffer.size(), command.Room()));
    if (request.Flags() & FLAG_FIRMWARE_READS) command.Data.assign(buffer.begin(), buffer.end());
    SetReturnValue(command.Answer, Execute(entry.Function, command));
    std::copy_n(command.Reply.begin(), std::min(command.Reply.size(), buffer.size()),
                buffer.begin());
    Remember(entry.Function, command);
    return command.Answer;
}

std::vector<BRENQ_MODEL_COMMAND> BrenqModelCommands(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    const auto& history = entry.Function.State.Of<QUEUES>().History;
    return {history.begin(), history.end()};
}

std::vector<uint16_t> BrenqModelOpcodes(MACHINE_DEVICE* device) {
    std::vector<uint16_t> opcodes;
    for (const auto& command : BrenqModelCommands(device)) {
        opcodes.push_back(command.Request.Opcode());
    }
    return opcodes;
}

void BrenqModelForgetCommands(MACHINE_DEVICE* device) {
    ENTRY(device).Function.State.Of<QUEUES>().History.clear();
}

void BrenqModelAnswer(MACHINE_DEVICE* device, uint16_t opcode, uint16_t return_value,
                      uint32_t times) {
    const ENTRY entry(device);
    // Replaces an earlier answer for the same opcode, including what was left of its count.
    entry.Controller.State.Of<FIRMWARE_SWITCHES>().Answers[opcode] = {return_value, times};
}

void BrenqModelFreeze(MACHINE_DEVICE* device, bool frozen) {
    const ENTRY entry(device);
    entry.Controller.State.Of<FIRMWARE_SWITCHES>().Frozen = frozen;
    // Thawing serves at once what has piled up in both queues of every function. When freezing,
    // Serve returns without doing anything.
    for (FUNCTION* function : entry.Controller.Functions) {
        Serve(*function, kOwnQueue);
        Serve(*function, kToolsQueue);
    }
}

bool BrenqModelPostEvent(MACHINE_DEVICE* device, bool tools_queue, BRENQ_MODEL_DESCRIPTOR event,
                         std::span<const uint8_t> data) {
    return PostEvent(ENTRY(device).Function, tools_queue ? kToolsQueue : kOwnQueue, event, data);
}

void BrenqModelOtherAgentHoldsToolsQueue(MACHINE_DEVICE* device, bool holds) {
    const ENTRY entry(device);
    entry.Function.State.Of<QUEUES>().ToolsQueueForeign = holds;
    // Makes the change visible at once. When the other agent lets go, the registers are left
    // cleared, and the host has to set up its ring again.
    ResetToolsQueue(entry.Function);
}
