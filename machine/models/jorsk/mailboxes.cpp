// The mailboxes between a physical function and its virtual ones. The memory is the physical
// function's, and either side can write both halves.
#include "machine/models/jorsk/controller.h"

namespace jorsk_model {
namespace {

constexpr uint32_t MAILBOX_WORDS = 16;
constexpr uint32_t PHYSICAL_MEMORY = Word(0x1'8000);
constexpr uint32_t PHYSICAL_CONTROLS = Word(0x1'8800);
constexpr uint32_t RESET_EVENTS = Word(0x1'8846);  // a bit for each virtual function
constexpr uint32_t VIRTUAL_CONTROL = Word(0x10);
constexpr uint32_t VIRTUAL_MEMORY = Word(0x20);

// The write first acts on the function's own side, then signals the virtual function whose parent
// and index fit the register. A write to PHYSICAL_CONTROLS + Word(3) reaches the child with index
// 3; without such a child the signal is lost.
void WritePhysicalControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    ControlMailbox(function, offset, value);
    for (FUNCTION* other : function.Controller->Functions) {
        const ENDPOINT& endpoint = EndpointOf(*other);
        if (endpoint.Parent == &function && PHYSICAL_CONTROLS + Word(endpoint.Index) == offset) {
            SignalMailbox(*other, VIRTUAL_CONTROL, value);
        }
    }
}

void WriteVirtualControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    ControlMailbox(function, offset, value);
    const ENDPOINT& endpoint = EndpointOf(function);
    // Without a parent the write has changed this side's own bits and there is nobody to signal.
    if (endpoint.Parent == nullptr) return;
    SignalMailbox(*endpoint.Parent, PHYSICAL_CONTROLS + Word(endpoint.Index), value);
}

// A virtual function's 16 words are a window on its parent's memory, so nothing has to be copied
// between the two. For index 2, its word 5 is word 2 * 16 + 5 = 37 of the parent's. A function
// without a parent uses cells of its own.
std::atomic<uint32_t>& MemoryCell(FUNCTION& function, uint32_t offset) {
    const ENDPOINT& endpoint = EndpointOf(function);
    if (endpoint.Parent == nullptr) return Cell(function, offset);
    const uint32_t memory = PHYSICAL_MEMORY + Word(endpoint.Index * MAILBOX_WORDS);
    return Cell(*endpoint.Parent, memory + offset - VIRTUAL_MEMORY);
}

uint32_t ReadMemory(FUNCTION& function, uint32_t offset) { return MemoryCell(function, offset); }

void WriteMemory(FUNCTION& function, uint32_t offset, uint32_t value) {
    MemoryCell(function, offset) = value;
}

void ResetVirtualSide(FUNCTION& function, RESET kind) {
    Cell(function, VIRTUAL_CONTROL) = 0;
    const ENDPOINT& endpoint = EndpointOf(function);
    // The parent hears of a function reset but not of the other kinds. Index 40 sets bit 8 of the
    // second event word.
    if (kind != RESET::FUNCTION || endpoint.Parent == nullptr) return;
    Cell(*endpoint.Parent, RESET_EVENTS + Word(endpoint.Index / 32)) |= Bit(endpoint.Index % 32);
}

constexpr REGISTER kPhysicalRegisters[] = {
    {.Offset = PHYSICAL_CONTROLS, .Count = VIRTUAL_FUNCTIONS, .Write = WritePhysicalControl},
    {.Offset = RESET_EVENTS, .Count = VIRTUAL_FUNCTIONS / 32, .ClearOnOne = ALL_BITS},
};

constexpr REGISTER kVirtualRegisters[] = {
    {.Offset = VIRTUAL_CONTROL, .Write = WriteVirtualControl},
    {.Offset = VIRTUAL_MEMORY, .Count = MAILBOX_WORDS, .Read = ReadMemory, .Write = WriteMemory},
};

}  // namespace

void ControlMailbox(FUNCTION& function, uint32_t control, uint32_t value) {
    std::atomic<uint32_t>& cell = Cell(function, control);
    // The written value is a set of commands and is not stored. A one clears a signal from the
    // peer; zeros leave it standing.
    cell &= ~(value & (MAILBOX_PEER_REQUESTED | MAILBOX_PEER_ACKNOWLEDGED));
    if (value & MAILBOX_INTERRUPT_ON) cell |= MAILBOX_INTERRUPT_ON;
    // Off is handled after on, so a value with both bits leaves the interrupt off.
    if (value & MAILBOX_INTERRUPT_OFF) cell &= ~MAILBOX_INTERRUPT_ON;
}

void SignalMailbox(FUNCTION& peer, uint32_t control, uint32_t value) {
    const uint32_t signals = (value & MAILBOX_REQUEST ? MAILBOX_PEER_REQUESTED : 0) |
                             (value & MAILBOX_ACKNOWLEDGE ? MAILBOX_PEER_ACKNOWLEDGED : 0);
    // The sender's request is the peer's "peer requested". The old value serves for the test
    // below, as the signals do not touch the interrupt bit. A signal that was already pending
    // raises the interrupt again.
    const uint32_t before = Cell(peer, control).fetch_or(signals);
    if (signals != 0 && (before & MAILBOX_INTERRUPT_ON)) MachineRaiseInterrupt(peer.Device);
}

extern const TOPIC kPhysicalMailboxesTopic = {.Registers = kPhysicalRegisters};
extern const TOPIC kVirtualMailboxTopic = {
    .Registers = kVirtualRegisters,
    .Reset = ResetVirtualSide,
};

}  // namespace jorsk_model
