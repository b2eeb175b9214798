// The mailboxes of a port, the virtual functions at their other ends, and the port's driver.
#include <algorithm>
#include <utility>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/mailbox_model.h"

namespace lorvex_model {
namespace {

// Carries messages between a port and its 64 virtual functions, and can play the port's driver as
// well. A virtual function takes the lock, fills the sixteen words and sets MESSAGE; after a delay
// Serve copies and acknowledges them, and after another Answer writes the reply and indicates it.
// Lock, indications and reset times are kept in PORT_SIDE on the port, while the words and causes
// are ordinary cells of it. A virtual function with a PCI function of its own holds no mailbox
// state: its accesses are translated and sent through the port's registers.
constexpr uint32_t MAILBOXES = 64;
constexpr uint32_t MAILBOX_WORDS = 16;

// In the port's space.
constexpr uint32_t FUNCTION_CONTROLS = 0x300;
constexpr uint32_t FUNCTION_CONTROL_RESET = Bit(26);
constexpr uint32_t LOW_RESETS_OF_V129 = 0x600;
constexpr uint32_t HIGH_RESETS_OF_V129 = 0x1C0;
constexpr uint32_t RESETS = 0x700;
constexpr uint32_t CAUSES = 0x710;
constexpr uint32_t CAUSE_ACKNOWLEDGED = Bit(16);
constexpr uint32_t CAUSE_MESSAGE = Bit(0);
constexpr uint32_t LINKS = 0x42A4;
constexpr uint32_t PORT_CONTROLS = 0x4B00;
constexpr uint32_t VIRTUAL_CONTROLS = 0x4C00;
constexpr uint32_t RESET_DONE = Bit(7);
constexpr uint32_t RESET_RUNNING = Bit(6);
constexpr uint32_t PORT_ACKNOWLEDGED = Bit(5);
constexpr uint32_t PORT_WROTE = Bit(4);
constexpr uint32_t PORT_OWNS = Bit(3);
constexpr uint32_t VIRTUAL_OWNS = Bit(2);
constexpr uint32_t ACKNOWLEDGE = Bit(1);
constexpr uint32_t MESSAGE = Bit(0);
constexpr uint32_t FIRST_ADDRESS = 0x5400;
constexpr uint32_t WORDS = 0x1'3000;  // plain storage

// In a virtual function's.
constexpr uint32_t OWN_LINKS = 0x10;
constexpr uint32_t OWN_WORDS = 0x200;
constexpr uint32_t OWN_MAILBOX_CONTROL = 0x2FC;

constexpr uint32_t ANSWER_ACCEPTED = Bit(31);
constexpr uint32_t ANSWER_REFUSED = Bit(30);
constexpr uint32_t ANSWER_READY = Bit(29);
constexpr uint32_t RESET_MESSAGE = 1;

constexpr uint64_t kResetUs = 300;
constexpr uint64_t kAcknowledgeUs = 700;
constexpr uint64_t kAnswerUs = 2 * MILLISECOND;

struct MAILBOX {
    // 0 while neither side holds the lock.
    uint32_t Owner = 0;                 // PORT_OWNS or VIRTUAL_OWNS
    // Collected until the virtual function reads its control register, which clears them.
    uint32_t Indications = RESET_DONE;  // to the virtual function
    uint64_t ResetEndsAt = 0;
};

struct PORT_SIDE {
    MAILBOX Mailboxes[MAILBOXES];
    uint64_t Resets = 0;  // a bit for each virtual function
    LORVEX_MODEL_PORT_DRIVER Driver = LORVEX_MODEL_PORT_DRIVER::ACCEPTS;
    std::vector<std::vector<uint32_t>> Messages;
    // Empty means that the answer is worked out from the message and the driver's setting.
    std::vector<uint32_t> NextAnswer;
};

PORT_SIDE& PortSide(FUNCTION& port) { return port.State.Of<PORT_SIDE>(); }

std::atomic<uint32_t>& Word(FUNCTION& port, uint32_t number, uint32_t index) {
    // Word 3 of function 2 is cell 2 * 16 + 3 = 35, at 0x1'308C.
    return Cell(port, WORDS + 4 * (MAILBOX_WORDS * number + index));
}

std::atomic<uint32_t>& Causes(FUNCTION& port, uint32_t number) {
    // One register serves sixteen functions, messages in its low half and acknowledgements in its
    // high half. Function 18 uses bits 2 and 18 of the register at 0x714.
    return Cell(port, CAUSES + 4 * (number / 16));
}

// A write without the side's own bit gives the lock back.
void Arbitrate(MAILBOX& mailbox, uint32_t who, uint32_t value) {
    // Only the writer's own bit is cleared, so a side cannot release the other's lock. A request
    // for a lock that is taken changes nothing, and the side has to read the register back to
    // learn whether it got it.
    if (!(value & who)) {
        mailbox.Owner &= ~who;
    } else if (mailbox.Owner == 0) {
        mailbox.Owner = who;
    }
}

// ---- The port's driver

std::vector<uint32_t> AnswerTo(FUNCTION& port, uint32_t number, uint32_t request) {
    PORT_SIDE& side = PortSide(port);
    // The exchange empties the prepared answer, so it serves for one message only.
    if (!side.NextAnswer.empty()) return std::exchange(side.NextAnswer, {});
    const uint32_t verdict =
        side.Driver == LORVEX_MODEL_PORT_DRIVER::ACCEPTS ? ANSWER_ACCEPTED : ANSWER_REFUSED;
    // Request 5 is answered with 0xA000'0005 when accepted. The answer to a reset goes without
    // ANSWER_READY but carries three more words.
    if (request != RESET_MESSAGE) return {request | ANSWER_READY | verdict};
    // For function 2, a port address whose low register is 0x3322'1100 gives 0x3382'1100. Taking
    // bits 15:0 of the high register leaves out its valid bit.
    return {request | verdict,
            (Cell(port, FIRST_ADDRESS) & ~BITS{23, 16}.Mask()) | (0x80 + number) << 16,
            BITS{15, 0}.Of(Cell(port, FIRST_ADDRESS + 4).load()), LORVEX_MODEL_FILTER_TYPE};
}

void Answer(FUNCTION& port, uint32_t number, const std::vector<uint32_t>& answer) {
    MAILBOX& mailbox = PortSide(port).Mailboxes[number];
    // While either side holds the lock the answer is put off by another 2 ms, as often as needed,
    // so it cannot overwrite a message in the making. The lambda copies the answer, since the
    // reference would not outlive this call.
    if (mailbox.Owner != 0)
        return After(port, kAnswerUs, [=, &port] { Answer(port, number, answer); });
    // Words beyond the sixteenth are dropped, and a shorter answer leaves the rest of the old
    // message in place.
    for (uint32_t i = 0; i < std::min<size_t>(answer.size(), MAILBOX_WORDS); i++)
        Word(port, number, i) = answer[i];
    // Set after the words, so that a virtual function that sees it finds the complete answer.
    mailbox.Indications |= PORT_WROTE;
}

void Serve(FUNCTION& port, uint32_t number) {
    PORT_SIDE& side = PortSide(port);
    // Returns before the causes are cleared, so that a test playing the driver finds them still
    // set.
    if (side.Driver == LORVEX_MODEL_PORT_DRIVER::ABSENT) return;
    Causes(port, number) &= ~((CAUSE_MESSAGE | CAUSE_ACKNOWLEDGED) << number % 16);
    std::vector<uint32_t>& message = side.Messages.emplace_back(MAILBOX_WORDS);
    for (uint32_t i = 0; i < MAILBOX_WORDS; i++) message[i] = Word(port, number, i);
    side.Mailboxes[number].Indications |= PORT_ACKNOWLEDGED;
    if (side.Driver == LORVEX_MODEL_PORT_DRIVER::ONLY_ACKNOWLEDGES) return;
    // The answer is settled here and not when the delay ends: a prepared answer is used up now,
    // and a later change of the driver's setting does not affect this message.
    After(port, kAnswerUs, [&port, number, answer = AnswerTo(port, number, message[0])] {
        Answer(port, number, answer);
    });
}

// ---- The port's registers

uint32_t ReadPortControl(FUNCTION& port, uint32_t offset) {
    return PortSide(port).Mailboxes[(offset - PORT_CONTROLS) / 4].Owner;
}

void WritePortControl(FUNCTION& port, uint32_t offset, uint32_t value) {
    // The offset selects the mailbox: 0x4B08 is that of function 2.
    MAILBOX& mailbox = PortSide(port).Mailboxes[(offset - PORT_CONTROLS) / 4];
    Arbitrate(mailbox, PORT_OWNS, value);
    // The two indications do not depend on the lock; they are passed on even if the port does not
    // hold it.
    if (value & MESSAGE) mailbox.Indications |= PORT_WROTE;
    if (value & ACKNOWLEDGE) mailbox.Indications |= PORT_ACKNOWLEDGED;
}

uint32_t ReadVirtualControl(FUNCTION& port, uint32_t offset) {
    MAILBOX& mailbox = PortSide(port).Mailboxes[(offset - VIRTUAL_CONTROLS) / 4];
    // Reading clears the indications, so a polling driver must keep the bits it has seen. After
    // power-on the first read gives 0x80 and the next 0. RESET_RUNNING is worked out from the time
    // and is not cleared by reading.
    return mailbox.Owner | std::exchange(mailbox.Indications, 0) |
           (MachineTime() < mailbox.ResetEndsAt ? RESET_RUNNING : 0);
}

void WriteVirtualControl(FUNCTION& port, uint32_t offset, uint32_t value) {
    const uint32_t number = (offset - VIRTUAL_CONTROLS) / 4;
    Arbitrate(PortSide(port).Mailboxes[number], VIRTUAL_OWNS, value);
    if (value & ACKNOWLEDGE) Causes(port, number) |= CAUSE_ACKNOWLEDGED << number % 16;
    if (!(value & MESSAGE)) return;
    Causes(port, number) |= CAUSE_MESSAGE << number % 16;
    // The words are read when the 700 us are over, not now; what is written to them in between
    // becomes part of the message.
    After(port, kAcknowledgeUs, [&port, number] { Serve(port, number); });
}

void WriteFunctionControl(FUNCTION& port, uint32_t offset, uint32_t value) {
    if (!(value & FUNCTION_CONTROL_RESET)) return;
    const uint32_t number = (offset - FUNCTION_CONTROLS) / 4;
    // Members not named take their defaults, so the lock is dropped, old indications vanish and
    // RESET_DONE is set.
    PortSide(port).Mailboxes[number] = {.ResetEndsAt = MachineTime() + kResetUs};
    // The 64-bit one is needed for functions from 32 on.
    PortSide(port).Resets |= uint64_t{1} << number;
}

// The V129 shows the resets at other places than where they are cleared.
uint32_t ReadResets(FUNCTION& port, uint32_t offset) {
    const bool at_place_of_v129 = offset == LOW_RESETS_OF_V129 || offset == HIGH_RESETS_OF_V129;
    // The inequality works both ways: a V129 reads 0 at 0x700 and 0x704, and the other types read
    // 0 at 0x600 and 0x1C0.
    if (at_place_of_v129 != (TypeOf(port) == V129)) return 0;
    // The result is cut to 32 bits; function 33 shows as bit 1 of the upper register.
    return PortSide(port).Resets >> (offset == RESETS || offset == LOW_RESETS_OF_V129 ? 0 : 32);
}

void ClearResets(FUNCTION& port, uint32_t offset, uint32_t value) {
    // Ones clear, zeros leave a bit alone. The value is widened first, because shifting 32 bits by
    // 32 is undefined.
    PortSide(port).Resets &= ~(uint64_t{value} << (offset == RESETS ? 0 : 32));
}

void ResetPort(FUNCTION& port, RESET kind) {
    PortSide(port).Resets = 0;
    for (MAILBOX& mailbox : PortSide(port).Mailboxes) {
        // Releases each lock and indicates a finished reset; after power-on no running phase is
        // shown. The driver's setting, its messages and a prepared answer survive.
        mailbox = {.ResetEndsAt = kind == RESET::POWER ? 0 : MachineTime() + kResetUs};
    }
}

constexpr REGISTER kPortRegisters[] = {
    {.Offset = FUNCTION_CONTROLS, .Count = MAILBOXES, .Write = WriteFunctionControl},
    {.Offset = LOW_RESETS_OF_V129, .Read = ReadResets},
    {.Offset = HIGH_RESETS_OF_V129, .Read = ReadResets},
    {.Offset = RESETS, .Count = 2, .Read = ReadResets, .Write = ClearResets},
    {.Offset = CAUSES, .Count = 4, .ClearOnOne = ALL_BITS},
    {.Offset = PORT_CONTROLS,
     .Count = MAILBOXES,
     .Read = ReadPortControl,
     .Write = WritePortControl},
    {.Offset = VIRTUAL_CONTROLS,
     .Count = MAILBOXES,
     .Read = ReadVirtualControl,
     .Write = WriteVirtualControl},
};

// ---- The registers of a virtual function that is a PCI function of its own

struct VIRTUAL_SIDE {
    MACHINE_DEVICE* Port = nullptr;  // null: it has none, and these registers read 0
    uint32_t Number = 0;
};

// For function 2, CONTROL becomes 0x308, the mailbox control 0x4C08 and the word at 0x204 becomes
// 0x1'3084. The links register is common to all functions, so the number plays no part in it.
uint32_t PlaceInPort(uint32_t offset, uint32_t number) {
    if (offset == CONTROL) return FUNCTION_CONTROLS + 4 * number;
    if (offset == OWN_LINKS) return LINKS;
    if (offset == OWN_MAILBOX_CONTROL) return VIRTUAL_CONTROLS + 4 * number;
    return WORDS + 4 * MAILBOX_WORDS * number + (offset - OWN_WORDS);
}

uint32_t ReadInPort(FUNCTION& function, uint32_t offset) {
    const VIRTUAL_SIDE& side = function.State.Of<VIRTUAL_SIDE>();
    if (side.Port == nullptr) return 0;
    // Goes through the port's register handlers, so reading the mailbox control here clears the
    // indications just as a read in the port's space does.
    return ReadRegister(ENTRY(side.Port).Function, PlaceInPort(offset, side.Number));
}

void WriteInPort(FUNCTION& function, uint32_t offset, uint32_t value) {
    const VIRTUAL_SIDE& side = function.State.Of<VIRTUAL_SIDE>();
    if (side.Port == nullptr) return;
    WriteRegister(ENTRY(side.Port).Function, PlaceInPort(offset, side.Number), value);
}

void WriteOwnWord(FUNCTION& function, uint32_t offset, uint32_t value) {
    const VIRTUAL_SIDE& side = function.State.Of<VIRTUAL_SIDE>();
    // Words written without the lock are dropped, which protects a message or answer of the port's
    // side.
    if (side.Port != nullptr &&
        PortSide(FunctionOf(side.Port)).Mailboxes[side.Number].Owner == VIRTUAL_OWNS) {
        WriteInPort(function, offset, value);
    }
}

bool CreateVirtual(FUNCTION& function) {
    VIRTUAL_SIDE& side = function.State.Of<VIRTUAL_SIDE>();
    side.Number = MachineNumberSetting(function.Device, "vf", 0, MAILBOXES - 1);
    const char* place = MachineTextSetting(function.Device, "port");
    // Without a port the function is still created; its accesses to the port are then skipped.
    if (place == nullptr) return true;
    MACHINE_DEVICE* port = MachineDevice(place);
    // The tests run from left to right, so FunctionOf is asked only about a device of the same
    // model that already has its data.
    if (port != nullptr && port->Model == function.Device->Model && port->Data != nullptr) {
        const uint32_t type = TypeOf(FunctionOf(port));
        if (type != V128 && !IsVirtual(type)) side.Port = port;
    }
    if (side.Port == nullptr)
        MachineRefuse("no earlier line has a port with mailboxes at %s", place);
    return side.Port != nullptr;
}

constexpr REGISTER kVirtualRegisters[] = {
    {.Offset = CONTROL, .Write = WriteInPort},
    {.Offset = OWN_LINKS, .ReadOnly = ALL_BITS, .Read = ReadInPort},
    {.Offset = OWN_WORDS, .Count = MAILBOX_WORDS, .Read = ReadInPort, .Write = WriteOwnWord},
    {.Offset = OWN_MAILBOX_CONTROL, .Read = ReadInPort, .Write = WriteInPort},
};

}  // namespace

extern const TOPIC kMailboxTopic = {.Registers = kPortRegisters, .Reset = ResetPort};
extern const TOPIC kVirtualFunctionTopic = {.Registers = kVirtualRegisters,
                                            .Create = CreateVirtual};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelSetPortDriver(MACHINE_DEVICE* port, LORVEX_MODEL_PORT_DRIVER driver) {
    const ENTRY entry(port);
    PortSide(entry.Function).Driver = driver;
}

std::vector<std::vector<uint32_t>> LorvexModelTakeMessages(MACHINE_DEVICE* port) {
    const ENTRY entry(port);
    return std::exchange(PortSide(entry.Function).Messages, {});
}

void LorvexModelSetNextAnswer(MACHINE_DEVICE* port, const std::vector<uint32_t>& words) {
    const ENTRY entry(port);
    PortSide(entry.Function).NextAnswer = words;
}

bool LorvexModelIsMailboxLocked(MACHINE_DEVICE* port, uint32_t number) {
    const ENTRY entry(port);
    return PortSide(entry.Function).Mailboxes[number].Owner != 0;
}
