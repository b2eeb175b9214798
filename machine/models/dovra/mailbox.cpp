// The mailboxes of a port, the virtual functions at their other ends, and the port's driver.
#include <algorithm>
#include <array>
#include <utility>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/mailbox_model.h"
#include "machine/models/dovra/traffic.h"
#include "machine/models/dovra/virtual_functions.h"

namespace dovra_model {
namespace {

constexpr uint32_t MAILBOXES = 16;
constexpr uint32_t BUFFER_WORDS = 16;

constexpr uint32_t BUFFERS = 0x800;
constexpr uint32_t PORT_CONTROLS = 0xC00;
constexpr uint32_t VIRTUAL_CONTROL = 0xC40;
constexpr uint32_t RESET_DONE = Bit(7);
constexpr uint32_t RESET_RUNNING = Bit(6);
constexpr uint32_t PORT_ACKNOWLEDGED = Bit(5);
constexpr uint32_t PORT_WROTE = Bit(4);
constexpr uint32_t PORT_OWNS = Bit(3);
constexpr uint32_t VIRTUAL_OWNS = Bit(2);
constexpr uint32_t ACKNOWLEDGE = Bit(1);
constexpr uint32_t MESSAGE = Bit(0);
// Bit n says that virtual function n has sent a message, bit 16 + n that it has acknowledged one.
// Function 3 uses bits 3 and 19.
constexpr uint32_t CAUSES = 0xC80;
constexpr uint32_t RESETS = 0xC88;

constexpr uint32_t FIRST_COUNTER = 0xF10;  // of a virtual function; they outlast its reset
constexpr uint32_t COUNTERS = 12;

constexpr uint32_t CONTROL_RESET = Bit(26);
constexpr uint32_t STATUS_OF_LINK = Bit(7) | Bit(6) | Bit(1) | Bit(0);

constexpr uint32_t ANSWER_ACCEPTED = Bit(31);
constexpr uint32_t ANSWER_REFUSED = Bit(30);
constexpr uint32_t ANSWER_READY = Bit(29);
constexpr uint32_t RESET_MESSAGE = 1;

constexpr uint64_t kResetUs = 300;
constexpr uint64_t kAcknowledgeUs = 700;
constexpr uint64_t kAnswerUs = 2 * MILLISECOND;

// One buffer serves both directions, so a request and its answer lie in the same words. An Owner
// of 0 means that the buffer is free.
struct MAILBOX {
    std::array<uint32_t, BUFFER_WORDS> Words = {};
    uint32_t Owner = 0;        // PORT_OWNS or VIRTUAL_OWNS
    // They gather here until the virtual function reads its control register, which clears them.
    uint32_t Indications = 0;  // to the virtual function
    uint64_t ResetEndsAt = 0;
};

// Lives in the state of the port. A virtual function without a port has one in its own state, so
// that its registers still work.
struct PORT_SIDE {
    MAILBOX Mailboxes[MAILBOXES];
    DOVRA_MODEL_PORT_DRIVER Driver = DOVRA_MODEL_PORT_DRIVER::ACCEPTS;
    std::vector<std::vector<uint32_t>> Messages;
    // Used for one request; while it is empty, the driver makes its usual answer.
    std::vector<uint32_t> NextAnswer;
    // 0 if no failure is planned.
    uint32_t StepsToFailure = 0;
    bool Failed = false;
    bool RefusesBuffers = false;
};

struct VIRTUAL_SIDE {
    FUNCTION* Port = nullptr;  // null: it has none, and nobody hears it
    uint32_t Number = 0;
};

PORT_SIDE& PortSide(FUNCTION& port) { return port.State.Of<PORT_SIDE>(); }

// Counts down by one at each step and is true at the step that reaches 0: with 2, the first passes
// and the second fails. Steps are a claim of a buffer by either side, the start of Serve, and its
// turn to the answer. Failed stays set until DovraModelFailMailboxStep fetches it.
bool StepFails(PORT_SIDE& side) {
    if (side.StepsToFailure == 0 || --side.StepsToFailure != 0) return false;
    return side.Failed = true;
}

// A write without the side's own bit gives the buffer back.
void Arbitrate(PORT_SIDE& side, MAILBOX& mailbox, uint32_t who, uint32_t value) {
    if (!(value & who)) {
        // Clears only the caller's bit, so giving back a buffer that the other side holds changes
        // nothing.
        mailbox.Owner &= ~who;
        return;
    }
    // After a failure here no claim succeeds, on whichever mailbox, until a test plans anew. A
    // refused side gets no sign of it and must read the owner back.
    if (StepFails(side)) side.RefusesBuffers = true;
    if (mailbox.Owner == 0 && !side.RefusesBuffers) mailbox.Owner = who;
}

void StartReset(MAILBOX& mailbox) {
    // Words, owner and waiting indications are all wiped. RESET_DONE is there at once, so during
    // the first 300 microseconds the virtual function can read it together with RESET_RUNNING.
    mailbox = {.Indications = RESET_DONE, .ResetEndsAt = MachineTime() + kResetUs};
}

// ---- The port's driver

std::vector<uint32_t> AnswerTo(FUNCTION& port, uint32_t number, uint32_t request) {
    PORT_SIDE& side = PortSide(port);
    // A prepared answer goes before the driver's choice, even if the driver refuses, and is used
    // up by this.
    if (!side.NextAnswer.empty()) return std::exchange(side.NextAnswer, {});
    const bool accepts = side.Driver == DOVRA_MODEL_PORT_DRIVER::ACCEPTS;
    if (request != RESET_MESSAGE)
        return {request | ANSWER_READY | (accepts ? ANSWER_ACCEPTED : ANSWER_REFUSED)};
    if (!accepts) return {request | ANSWER_REFUSED};
    // The port's own address, with 0x80 + the function's number in its third byte.
    const uint64_t address = StationAddress(port);
    // Only the third byte differs from the port's address: with a low dword of 0x04030201,
    // function 2 gets 0x04820201.
    return {request | ANSWER_ACCEPTED,
            (static_cast<uint32_t>(address) & ~BITS{23, 16}.Mask()) | (0x80 + number) << 16,
            static_cast<uint32_t>(address >> 32)};
}

void Answer(FUNCTION& port, uint32_t number, const std::vector<uint32_t>& answer) {
    MAILBOX& mailbox = PortSide(port).Mailboxes[number];
    // While either side holds the buffer, writing would spoil its words, so the answer tries again
    // after another 2 ms, as often as needed.
    if (mailbox.Owner != 0)
        return After(port, kAnswerUs, [=, &port] { Answer(port, number, answer); });
    // Words beyond the sixteenth are dropped. After a shorter answer the rest of the request stays
    // in the buffer.
    std::copy_n(answer.begin(), std::min<size_t>(answer.size(), BUFFER_WORDS),
                mailbox.Words.begin());
    mailbox.Indications |= PORT_WROTE;
}

void Serve(FUNCTION& port, uint32_t number) {
    PORT_SIDE& side = PortSide(port);
    MAILBOX& mailbox = side.Mailboxes[number];
    // An absent driver is asked about first, so it uses up no step. A message that fails here is
    // neither recorded nor acknowledged, and its cause stays set.
    if (side.Driver == DOVRA_MODEL_PORT_DRIVER::ABSENT || StepFails(side)) return;
    Cell(port, CAUSES) &= ~(Bit(number) | Bit(MAILBOXES + number));
    side.Messages.emplace_back(mailbox.Words.begin(), mailbox.Words.end());
    mailbox.Indications |= PORT_ACKNOWLEDGED;
    // A failure at this point leaves a request that was acknowledged but gets no answer.
    if (StepFails(side)) return;
    // The answer is made now and only delivered later, as the virtual function may have changed
    // the words or a test the driver by then.
    After(port, kAnswerUs, [&port, number, answer = AnswerTo(port, number, mailbox.Words[0])] {
        Answer(port, number, answer);
    });
}

// ---- The port's registers

uint32_t ReadPortControl(FUNCTION& port, uint32_t offset) {
    return PortSide(port).Mailboxes[(offset - PORT_CONTROLS) / 4].Owner;
}

void WritePortControl(FUNCTION& port, uint32_t offset, uint32_t value) {
    MAILBOX& mailbox = PortSide(port).Mailboxes[(offset - PORT_CONTROLS) / 4];
    // Ownership is settled first, but the signals below do not depend on it: one write can give
    // the buffer back and announce the message in it.
    Arbitrate(PortSide(port), mailbox, PORT_OWNS, value);
    if (value & MESSAGE) mailbox.Indications |= PORT_WROTE;
    if (value & ACKNOWLEDGE) mailbox.Indications |= PORT_ACKNOWLEDGED;
}

uint32_t ReadPortWord(FUNCTION& port, uint32_t offset) {
    // The buffers lie one behind the other: offset 0x844 is word 17, which is word 1 of mailbox 1.
    const uint32_t index = (offset - BUFFERS) / 4;
    return PortSide(port).Mailboxes[index / BUFFER_WORDS].Words[index % BUFFER_WORDS];
}

void WritePortWord(FUNCTION& port, uint32_t offset, uint32_t value) {
    const uint32_t index = (offset - BUFFERS) / 4;
    MAILBOX& mailbox = PortSide(port).Mailboxes[index / BUFFER_WORDS];
    // The port may also write into a free buffer, while WriteVirtualWord needs ownership. A write
    // against the rule is dropped silently.
    if (mailbox.Owner != VIRTUAL_OWNS) mailbox.Words[index % BUFFER_WORDS] = value;
}

void ResetPort(FUNCTION& port, RESET kind) {
    for (MAILBOX& mailbox : PortSide(port).Mailboxes) {
        mailbox = {};
        // At power-on the mailboxes are just blank; after another reset each virtual function is
        // told of it.
        if (kind != RESET::POWER) StartReset(mailbox);
    }
}

constexpr REGISTER kPortRegisters[] = {
    {.Offset = BUFFERS,
     .Count = MAILBOXES * BUFFER_WORDS,
     .Read = ReadPortWord,
     .Write = WritePortWord},
    {.Offset = PORT_CONTROLS,
     .Count = MAILBOXES,
     .Read = ReadPortControl,
     .Write = WritePortControl},
    {.Offset = CAUSES, .ClearOnOne = ALL_BITS},
    {.Offset = RESETS, .ClearOnOne = ALL_BITS},
};

// ---- The virtual function's registers

VIRTUAL_SIDE& VirtualSide(FUNCTION& function) { return function.State.Of<VIRTUAL_SIDE>(); }

// The port, with what has become due on it; for a function without one, the function itself.
FUNCTION& Keeper(FUNCTION& function) {
    FUNCTION* port = VirtualSide(function).Port;
    return port != nullptr ? ENTRY(port->Device).Function : function;
}

MAILBOX& MailboxOf(FUNCTION& function) {
    return PortSide(Keeper(function)).Mailboxes[VirtualSide(function).Number];
}

uint32_t ReadVirtualControl(FUNCTION& function, uint32_t offset) {
    MAILBOX& mailbox = MailboxOf(function);
    // Reading takes the indications away, so the reader must keep those it has not handled yet.
    return mailbox.Owner | std::exchange(mailbox.Indications, 0) |
           (MachineTime() < mailbox.ResetEndsAt ? RESET_RUNNING : 0);
}

void WriteVirtualControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // This works without a port too: such a function can get the buffer, but its message goes
    // nowhere.
    Arbitrate(PortSide(Keeper(function)), MailboxOf(function), VIRTUAL_OWNS, value);
    FUNCTION* port = VirtualSide(function).Port;
    const uint32_t number = VirtualSide(function).Number;
    if (port == nullptr) return;
    if (value & ACKNOWLEDGE) Cell(*port, CAUSES) |= Bit(MAILBOXES + number);
    if (!(value & MESSAGE)) return;
    Cell(*port, CAUSES) |= Bit(number);
    // Serve reads the buffer when it runs, so what counts are the words that stand there 700
    // microseconds later.
    After(*port, kAcknowledgeUs, [port, number] { Serve(*port, number); });
}

uint32_t ReadVirtualWord(FUNCTION& function, uint32_t offset) {
    return MailboxOf(function).Words[(offset - BUFFERS) / 4];
}

void WriteVirtualWord(FUNCTION& function, uint32_t offset, uint32_t value) {
    MAILBOX& mailbox = MailboxOf(function);
    if (mailbox.Owner == VIRTUAL_OWNS) mailbox.Words[(offset - BUFFERS) / 4] = value;
}

void WriteDeviceControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Without the reset bit this is a plain register. With it the value is not stored, so the bit
    // does not read back as set.
    if (!(value & CONTROL_RESET)) return Store(function, offset, value);
    uint32_t counts[COUNTERS];
    // RestoreRegisters would wipe the counters, so they are carried across it.
    for (uint32_t i = 0; i < COUNTERS; i++) counts[i] = Cell(function, FIRST_COUNTER + 4 * i);
    RestoreRegisters(function);
    for (uint32_t i = 0; i < COUNTERS; i++) Cell(function, FIRST_COUNTER + 4 * i) = counts[i];
    ResetFunction(function, RESET::FUNCTION);
    StartReset(MailboxOf(function));
    const VIRTUAL_SIDE& side = VirtualSide(function);
    // Tells the port which function was reset; the mailbox alone informs just the virtual
    // function.
    if (side.Port != nullptr) Cell(*side.Port, RESETS) |= Bit(side.Number);
}

uint32_t ReadStatus(FUNCTION& function, uint32_t offset) {
    if (VirtualSide(function).Port == nullptr) return 0;
    // Goes through the port's own handler, which works out the link at each read. Only link, speed
    // and duplex are passed on; without a port the link is down.
    return ReadRegister(Keeper(function), STATUS) & STATUS_OF_LINK;
}

bool CreateVirtual(FUNCTION& function) {
    VIRTUAL_SIDE& side = VirtualSide(function);
    side.Number = MachineNumberSetting(function.Device, "vf", 0, MAILBOXES - 1);
    const char* place = MachineTextSetting(function.Device, "port");
    // The setting is optional: without it the function exists alone.
    if (place == nullptr) return true;
    MACHINE_DEVICE* port = MachineDevice(place);
    // The other device must be of the same model and have its data before FunctionOf may be used
    // on it. Only three types have mailboxes to offer.
    if (port != nullptr && port->Model == function.Device->Model && port->Data != nullptr) {
        const uint32_t type = TypeOf(FunctionOf(port));
        if (type == K366 || type == K475 || type == K476) side.Port = &FunctionOf(port);
    }
    if (side.Port != nullptr) JoinPort(function, *side.Port, side.Number);
    if (side.Port == nullptr)
        MachineRefuse("no earlier line has a port with mailboxes at %s", place);
    return side.Port != nullptr;
}

constexpr REGISTER kVirtualRegisters[] = {
    {.Offset = CONTROL, .Write = WriteDeviceControl},
    {.Offset = STATUS, .Read = ReadStatus},
    {.Offset = BUFFERS, .Count = BUFFER_WORDS, .Read = ReadVirtualWord, .Write = WriteVirtualWord},
    {.Offset = VIRTUAL_CONTROL, .Read = ReadVirtualControl, .Write = WriteVirtualControl},
};

}  // namespace

// Does the joining of CreateVirtual without its checks: the caller must bring a port with
// mailboxes and a number below 16.
void AttachToPort(FUNCTION& function, FUNCTION& port, uint32_t number) {
    VirtualSide(function) = {&port, number};
    JoinPort(function, port, number);
}

extern const TOPIC kMailboxTopic = {.Registers = kPortRegisters, .Reset = ResetPort};
extern const TOPIC kVirtualFunctionTopic = {.Registers = kVirtualRegisters,
                                            .Create = CreateVirtual};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelSetPortDriver(MACHINE_DEVICE* port, DOVRA_MODEL_PORT_DRIVER driver) {
    const ENTRY entry(port);
    PortSide(entry.Function).Driver = driver;
}

std::vector<std::vector<uint32_t>> DovraModelTakeMessages(MACHINE_DEVICE* port) {
    // The list is left empty, so each message is handed out once.
    return std::exchange(PortSide(ENTRY(port).Function).Messages, {});
}

void DovraModelSetNextAnswer(MACHINE_DEVICE* port, const std::vector<uint32_t>& words) {
    const ENTRY entry(port);
    // Holds for the next request that is served; an empty list restores the usual answer.
    PortSide(entry.Function).NextAnswer = words;
}

bool DovraModelFailMailboxStep(MACHINE_DEVICE* port, uint32_t n) {
    const ENTRY entry(port);
    PORT_SIDE& side = PortSide(entry.Function);
    // With n = 3 the third step from now fails, and 0 plans none. Buffers can be claimed again
    // from here on. The result tells whether the failure planned before has happened, and asking
    // resets that.
    side.StepsToFailure = n;
    side.RefusesBuffers = false;
    return std::exchange(side.Failed, false);
}

bool DovraModelIsMailboxOwned(MACHINE_DEVICE* port, uint32_t number) {
    // True for either side; the number must be below 16.
    return PortSide(ENTRY(port).Function).Mailboxes[number].Owner != 0;
}
